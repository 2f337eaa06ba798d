/*
 * Switches the compression flag of an open file, as a mere request whose failure isn't told.
 */
#include "platform/files/file_compression.h"

#include <linux/fs.h>
#include <sys/ioctl.h>

namespace oxu::platform {

void RequestCompression(const File& file, bool compressed) {
  int flags = 0;
  if (ioctl(file.descriptor(), FS_IOC_GETFLAGS, &flags) != 0) return;
  // The flags are set all together, so the others are carried over.
  const int wanted = compressed ? flags | FS_COMPR_FL : flags & ~FS_COMPR_FL;
  if (wanted != flags) ioctl(file.descriptor(), FS_IOC_SETFLAGS, &wanted);
}

}  // namespace oxu::platform
