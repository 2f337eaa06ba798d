// Who runs: the process, its program, and the user that a thread acts for.
#pragma once

#include <sys/types.h>

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "platform/errors/error.h"

namespace oxu::platform {

// Costs no system call.
std::uint32_t CurrentProcessId();

// The full path of the program's file.
Error ProgramPath(std::u16string* path);

// A user that a thread opens and creates files for.
struct UserIdentity {
  uid_t user = 0;
  gid_t group = 0;
  std::vector<gid_t> groups;

  bool operator==(const UserIdentity&) const = default;
};

// From now on the system checks the calling thread's file accesses against this user, and files
// that it creates belong to that user; other threads are not touched. Only a process with the right
// to change its users can do it: kAccessDenied, and the thread acts as before.
Error ImpersonateUser(const UserIdentity& identity);

// The calling thread acts for the process's own user again.
Error RevertToProcess();

// Whom the calling thread acts for; none when it is the process's own user.
const std::optional<UserIdentity>& ImpersonatedUser();

// For as long as it lives, the thread that made it acts for the process's own user; also one that
// the host has given another user for its file accesses (setfsuid).
class ActAsProcess {
 public:
  ActAsProcess();
  ActAsProcess(const ActAsProcess&) = delete;
  ActAsProcess& operator=(const ActAsProcess&) = delete;
  ~ActAsProcess();

 private:
  const std::optional<UserIdentity> former_;
  std::optional<uid_t> host_user_;  // where it isn't the process's
  std::optional<gid_t> host_group_;
};

}  // namespace oxu::platform
