#include "platform/files/ownership.h"

#include <linux/capability.h>
#include <sys/fsuid.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cstdint>

namespace oxu::platform {
namespace {

using Capabilities = __user_cap_data_struct;

// Those of the calling thread that concern files and users.
Capabilities OwnCapabilities() {
  __user_cap_header_struct header{_LINUX_CAPABILITY_VERSION_3, 0};
  Capabilities words[_LINUX_CAPABILITY_U32S_3] = {};
  syscall(SYS_capget, &header, words);
  return words[0];
}

constexpr std::uint32_t Bit(int capability) { return 1u << capability; }

}  // namespace

uid_t FileUser() {
  uid_t real, user, saved;
  getresuid(&real, &user, &saved);
  const Capabilities own = OwnCapabilities();
  const bool can_change = real != user || saved != user || own.effective & Bit(CAP_SETUID);
  // Root has these in effect only as long as it acts for itself.
  constexpr std::uint32_t kOfRoot = Bit(CAP_CHOWN) | Bit(CAP_DAC_OVERRIDE) |
                                    Bit(CAP_DAC_READ_SEARCH) | Bit(CAP_FOWNER) | Bit(CAP_FSETID);
  const bool is_root = user == 0 && own.effective & kOfRoot &&
                       (own.permitted & kOfRoot) == (own.effective & kOfRoot);
  if (!can_change || is_root) return user;
  return static_cast<uid_t>(setfsuid(static_cast<uid_t>(-1)));  // changes nothing
}

gid_t FileGroup() { return static_cast<gid_t>(setfsgid(static_cast<gid_t>(-1))); }

bool GiveFile(const File& file, uid_t owner, gid_t group) {
  struct stat present;
  if (fstat(file.descriptor(), &present) != 0) return false;
  const bool has_group = present.st_gid == group;
  const bool may_give_away = OwnCapabilities().effective & Bit(CAP_CHOWN);
  const bool is_given = may_give_away && (present.st_uid != owner || !has_group) &&
                        fchown(file.descriptor(), owner, group) == 0;
  return is_given || has_group ||
         ((may_give_away || group == FileGroup() || group_member(group)) &&
          fchown(file.descriptor(), static_cast<uid_t>(-1), group) == 0);
}

}  // namespace oxu::platform
