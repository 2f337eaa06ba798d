// New content on its way to a file's place, for the sources of this folder only.
#pragma once

#include <string>
#include <string_view>

#include "platform/errors/error.h"
#include "platform/files/file.h"

namespace oxu::platform {

// It has no name until it is whole, where the file system allows that. A process that is killed
// while it has one leaves it behind.
class Draft {
 public:
  // For the file `target` of an open folder.
  Draft(int folder, const std::string& target) : folder_(folder), target_(target) {}
  Draft(const Draft&) = delete;
  Draft& operator=(const Draft&) = delete;
  // Removes what hasn't been published.
  ~Draft();

  // Only its owner can read it.
  Error Create();
  File& file() { return file_; }

  // Puts it in the place of the target, which is the old file or the new one at every moment, and
  // returns when all has reached the device.
  Error Publish();

 private:
  // One that nobody can foresee.
  Error TakeName();

  const int folder_;
  const std::string& target_;
  std::string name_;  // empty while it has none
  File file_;
};

}  // namespace oxu::platform
