#include "platform/files/access_rights.h"

#include <endian.h>
#include <fcntl.h>
#include <linux/limits.h>
#include <linux/posix_acl.h>
#include <linux/posix_acl_xattr.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <cstring>
#include <map>
#include <string>

#include "platform/errors/native_error.h"

namespace oxu::platform {
namespace {

constexpr char kAccessList[] = "system.posix_acl_access";

// Rights by the kind of an entry and its user or group, in the order that the kernel wants.
using AccessList = std::map<std::pair<std::uint16_t, std::uint32_t>, std::uint16_t>;

constexpr AccessList::key_type kOwner{ACL_USER_OBJ, ACL_UNDEFINED_ID};
constexpr AccessList::key_type kOwningGroup{ACL_GROUP_OBJ, ACL_UNDEFINED_ID};
constexpr AccessList::key_type kMask{ACL_MASK, ACL_UNDEFINED_ID};
constexpr AccessList::key_type kOthers{ACL_OTHER, ACL_UNDEFINED_ID};

// Of a file that has none, the one that its permissions amount to.
Error ReadAccessList(const File& file, mode_t mode, AccessList* list) {
  std::string bytes(XATTR_SIZE_MAX, '\0');
  const ssize_t size = fgetxattr(file.descriptor(), kAccessList, bytes.data(), bytes.size());
  if (size < 0 && errno != ENODATA && errno != ENOTSUP) return LastError().number();
  *list = {{kOwner, mode >> 6 & 7}, {kOwningGroup, mode >> 3 & 7}, {kOthers, mode & 7}};
  posix_acl_xattr_entry entry;
  for (ssize_t at = sizeof(posix_acl_xattr_header); at < size; at += sizeof entry) {
    std::memcpy(&entry, &bytes[at], sizeof entry);
    (*list)[{le16toh(entry.e_tag), le32toh(entry.e_id)}] = le16toh(entry.e_perm);
  }
  return kNoError;
}

// Sets the permissions too, and ends what the file has inherited from its folder.
bool WriteAccessList(File& file, const AccessList& list) {
  const posix_acl_xattr_header header{htole32(POSIX_ACL_XATTR_VERSION)};
  std::string bytes(reinterpret_cast<const char*>(&header), sizeof header);
  for (const auto& [who, rights] : list) {
    const posix_acl_xattr_entry entry{htole16(who.first), htole16(rights), htole32(who.second)};
    bytes.append(reinterpret_cast<const char*>(&entry), sizeof entry);
  }
  return fsetxattr(file.descriptor(), kAccessList, bytes.data(), bytes.size(), 0) == 0;
}

// The owner and the group that a file had keep their rights by entries of their own.
void HandOver(AccessList& list, const struct stat& former, const struct stat& present) {
  const auto is_masked = [](const auto& entry) {
    return entry.first != kOwner && entry.first != kMask && entry.first != kOthers;
  };
  const std::uint16_t former_mask = list.contains(kMask) ? list[kMask] : 7;
  for (auto& entry : list) {
    if (is_masked(entry)) entry.second &= former_mask;
  }
  if (present.st_uid != former.st_uid) list[{ACL_USER, former.st_uid}] = list[kOwner];
  if (present.st_gid != former.st_gid) {
    list[{ACL_GROUP, former.st_gid}] |= list[kOwningGroup];
    list[kOwningGroup] &= list[kOthers];
  }
  std::uint16_t mask = 0;
  for (const auto& entry : list) {
    if (is_masked(entry)) mask |= entry.second;
  }
  list[kMask] = mask;
}

}  // namespace

Error CopyAccessRights(const File& from, File& to) {
  struct stat model, made;
  if (fstat(from.descriptor(), &model) != 0) return LastError().number();
  const bool same_group = fchown(to.descriptor(), model.st_uid, model.st_gid) == 0 ||
                          fchown(to.descriptor(), static_cast<uid_t>(-1), model.st_gid) == 0;
  if (fstat(to.descriptor(), &made) != 0) return LastError().number();
  AccessList list;
  if (const Error error = ReadAccessList(from, model.st_mode, &list)) return error;
  const bool has_list = list.contains(kMask);
  if (!same_group || made.st_uid != model.st_uid) HandOver(list, model, made);
  if (WriteAccessList(to, list)) return kNoError;
  if (has_list) return LastError().number();

  // A file system without such lists, or one that doesn't know the former owner.
  fremovexattr(to.descriptor(), kAccessList);
  mode_t mode = model.st_mode & 0777;
  if (!same_group) mode &= 0707 | (mode & 07) << 3;
  return fchmod(to.descriptor(), mode) == 0 ? kNoError : LastError().number();
}

Error CheckWriteAccess(const File& file) {
  const int result = faccessat(file.descriptor(), "", W_OK, AT_EACCESS | AT_EMPTY_PATH);
  return result == 0 ? kNoError : LastError().number();
}

}  // namespace oxu::platform
