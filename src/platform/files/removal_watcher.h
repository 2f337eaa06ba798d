// Hearing of files that are deleted from folders, by any process.
#pragma once

#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "platform/errors/error.h"
#include "platform/files/file.h"

namespace oxu::platform {

// One queue for any number of folders. Any thread may take notices; Add and Remove are for one at a
// time.
class RemovalWatcher {
 public:
  static constexpr int kNoWatch = -1;
  // Those of the folders on a path, of which the last is meant.
  using Watches = std::vector<int>;

  struct Notice {
    enum Kind {
      kRemoved,   // the file `name`; a renaming is no removal
      kOverflow,  // notices have been lost, of any folder where there is no watch
      kMoved,     // a path may lead to another folder now, and is to be added again
    };
    Kind kind;
    int watch;
    std::u16string name;
  };

  Error Open();

  // Instead of the former watches, if any. All paths of one folder give it the same watch, as long as
  // it lives; kNoWatch when there is no such folder.
  Error Add(std::u16string_view folder, Watches* watches);
  void Remove(const Watches& watches);

  // Can be read while there are notices.
  int descriptor() const { return queue_.descriptor(); }

  // Some of those that there are. Never waits.
  std::vector<Notice> Take();

 private:
  File queue_;
  std::map<int, int> uses_;  // by watch
};

}  // namespace oxu::platform
