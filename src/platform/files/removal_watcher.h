// Hearing of files that are deleted from folders, by any process.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "platform/errors/error.h"
#include "platform/files/file.h"

namespace oxu::platform {

// One queue for any number of folders. Any thread may call it.
class RemovalWatcher {
 public:
  static constexpr int kNoWatch = -1;

  struct Notice {
    enum Kind {
      kRemoved,   // the file `name`; a renaming is no removal
      kOverflow,  // notices have been lost, of any folder where there is no watch
    };
    Kind kind;
    int watch;
    std::u16string name;
  };

  Error Open();

  // All paths of one folder give the same watch, as long as it lives, and one Remove ends it.
  Error Add(std::u16string_view folder, int* watch);
  void Remove(int watch);

  // Can be read while there are notices.
  int descriptor() const { return queue_.descriptor(); }

  // Some of those that there are. Never waits.
  std::vector<Notice> Take();

 private:
  File queue_;
};

}  // namespace oxu::platform
