#include "platform/accounts/name_service.h"

#include <grp.h>
#include <pwd.h>

#include <memory>
#include <mutex>

#include "platform/accounts/account_directory.h"
#include "platform/errors/native_error.h"
#include "platform/process/process_wide.h"

namespace oxu::platform {
namespace {

UserEntry Copy(const passwd& user) {
  const std::string comment = user.pw_gecos ? user.pw_gecos : "";
  return {user.pw_name, user.pw_uid, user.pw_gid, comment.substr(0, comment.find(',')),
          user.pw_dir ? user.pw_dir : ""};
}

GroupEntry Copy(const group& entry) {
  GroupEntry copy{entry.gr_name, entry.gr_gid, {}};
  for (char** member = entry.gr_mem; member && *member; ++member) copy.members.push_back(*member);
  return copy;
}

struct PositionLock : std::mutex {};

// For all the functions that take their keys, a record, a buffer for its texts, and where to point
// at the record if there is one.
template <class Record, class Entry, class Function, class... Key>
Error Ask(Entry* entry, Function function, Key... key) {
  constexpr std::size_t kLargestBuffer = 64 << 20;
  for (std::string buffer(1024, '\0');; buffer.resize(buffer.size() * 4)) {
    Record record, *found = nullptr;
    const int failure = function(key..., &record, buffer.data(), buffer.size(), &found);
    if (found) {
      *entry = Copy(record);
      return kNoError;
    }
    if (failure == 0 || failure == ENOENT || failure == ESRCH) return kNoneMapped;
    if (failure != ERANGE || buffer.size() >= kLargestBuffer) return TranslateErrno(failure);
  }
}

template <class Record, class Entry, class Next>
Error ReadAll(std::vector<Entry>* entries, void (*begin)(), Next next, void (*end)()) {
  const LibraryUse use(LibraryLock::kAccounts);
  if (!use) return kBusy;
  const std::lock_guard position(ProcessWide<PositionLock>());
  begin();
  const struct Closer {
    ~Closer() { end(); }
    void (*end)();
  } closer{end};

  entries->clear();
  for (Entry entry;; entries->push_back(std::move(entry))) {
    if (const Error error = Ask<Record>(&entry, next))
      return error == kNoneMapped ? kNoError : error;
  }
}

// Or the system would look for its beginning only.
bool HasNul(const std::string& name) { return name.find('\0') != name.npos; }

}  // namespace

Error FindUser(const std::string& name, UserEntry* user) {
  return HasNul(name) ? kNoneMapped : Ask<passwd>(user, getpwnam_r, name.c_str());
}

Error FindUser(uid_t id, UserEntry* user) { return Ask<passwd>(user, getpwuid_r, id); }

Error FindGroup(const std::string& name, GroupEntry* entry) {
  return HasNul(name) ? kNoneMapped : Ask<group>(entry, getgrnam_r, name.c_str());
}

Error FindGroup(gid_t id, GroupEntry* entry) { return Ask<group>(entry, getgrgid_r, id); }

Error ReadUsers(std::vector<UserEntry>* users) {
  return ReadAll<passwd>(users, setpwent, getpwent_r, endpwent);
}

Error ReadGroups(std::vector<GroupEntry>* groups) {
  return ReadAll<group>(groups, setgrent, getgrent_r, endgrent);
}

std::vector<gid_t> GroupsOf(const UserEntry& user) {
  std::vector<gid_t> groups;
  for (int count = 32;;) {
    groups.resize(count);
    const int room = count;
    if (getgrouplist(user.name.c_str(), user.group, groups.data(), &count) >= 0) {
      groups.resize(count);
      return groups;
    }
    if (count <= room) throw std::bad_alloc();
  }
}

}  // namespace oxu::platform
