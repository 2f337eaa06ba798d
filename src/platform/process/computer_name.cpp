/*
 * Reads the host name into a zeroed buffer with room for the longest name and its terminator.
 */
#include "platform/process/computer_name.h"

#include <limits.h>
#include <unistd.h>

namespace oxu::platform {

std::string ComputerName() {
  char name[HOST_NAME_MAX + 1] = {};
  return gethostname(name, sizeof name) == 0 ? name : "";
}

}  // namespace oxu::platform
