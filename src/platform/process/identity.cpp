#include "platform/process/identity.h"

#include <sys/fsuid.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cstdlib>

#include "platform/errors/native_error.h"
#include "platform/files/ownership.h"
#include "platform/files/path.h"

namespace oxu::platform {
namespace {

thread_local std::optional<UserIdentity> impersonated;
thread_local std::vector<gid_t> process_groups;  // while the thread impersonates

std::vector<gid_t> CurrentGroups() {
  for (;;) {
    const int count = getgroups(0, nullptr);
    std::vector<gid_t> groups(static_cast<std::size_t>(count));
    const int got = getgroups(count, groups.data());
    if (got == count) return groups;
  }
}

// The C library sets the groups of all threads; the system itself those of one.
bool SetGroups(const std::vector<gid_t>& groups) {
  return groups == CurrentGroups() || syscall(SYS_setgroups, groups.size(), groups.data()) == 0;
}

// The system's calls answer the former id and never a failure.
bool SetUser(uid_t user) {
  setfsuid(user);
  return static_cast<uid_t>(setfsuid(user)) == user;
}
bool SetGroup(gid_t group) {
  setfsgid(group);
  return static_cast<gid_t>(setfsgid(group)) == group;
}

}  // namespace

Error ProgramPath(std::u16string* path) {
  std::string native(256, '\0');
  for (;;) {
    const ssize_t length = readlink("/proc/self/exe", native.data(), native.size());
    if (length < 0) return LastError().number();
    if (static_cast<std::size_t>(length) < native.size()) {
      *path = WidePath({native.data(), static_cast<std::size_t>(length)});
      return kNoError;
    }
    native.resize(native.size() * 2);
  }
}

Error ImpersonateUser(const UserIdentity& identity) {
  if (const Error error = RevertToProcess()) return error;
  process_groups = CurrentGroups();
  impersonated = identity;
  if (SetGroups(identity.groups) && SetGroup(identity.group) && SetUser(identity.user)) {
    return kNoError;
  }
  (void)RevertToProcess();
  return kAccessDenied;
}

Error RevertToProcess() {
  if (!impersonated) return kNoError;
  const bool reverted = SetUser(geteuid()) & SetGroup(getegid()) & SetGroups(process_groups);
  if (!reverted) return kAccessDenied;
  impersonated.reset();
  return kNoError;
}

const std::optional<UserIdentity>& ImpersonatedUser() { return impersonated; }

// Another thread may change the process's user at any moment, as services do once they have
// started. Then this one's is changed too, and must stay so.
ActAsProcess::ActAsProcess() : former_(impersonated) {
  (void)RevertToProcess();
  const uid_t user = geteuid();
  const gid_t group = getegid();
  if (const uid_t own = FileUser(); own != user) host_user_ = own, setfsuid(user);
  if (const gid_t own = FileGroup(); own != group) host_group_ = own, setfsgid(group);
}

ActAsProcess::~ActAsProcess() {
  const bool is_restored = (!host_group_ || SetGroup(*host_group_)) &&
                           (!host_user_ || SetUser(*host_user_)) &&
                           (!former_ || ImpersonateUser(*former_) == kNoError);
  // Going on with the rights of the process where a user's are expected would be worse than the
  // end.
  if (!is_restored) std::abort();
}

}  // namespace oxu::platform
