/*
 * Reads and writes a file's access list as the extended attribute that the kernel offers for it: a
 * header with a version, then entries in little-endian order. Reading starts from the permission
 * bits and lets the entries of the attribute replace them. Writing falls back on the bits where
 * the file system has no lists.
 */
#include "platform/files/access_list.h"

#include <endian.h>
#include <linux/limits.h>
#include <linux/posix_acl_xattr.h>
#include <sys/stat.h>
#include <sys/xattr.h>

#include <cerrno>
#include <cstring>
#include <string>

#include "platform/errors/native_error.h"

namespace oxu::platform {
namespace {

constexpr char kAccessListName[] = "system.posix_acl_access";

}  // namespace

Error ReadAccessList(const File& file, AccessList* list) {
  struct stat status;
  if (fstat(file.descriptor(), &status) != 0) return LastError().number();
  std::string bytes(XATTR_SIZE_MAX, '\0');
  ssize_t size = fgetxattr(file.descriptor(), kAccessListName, bytes.data(), bytes.size());
  if (size < 0 && errno == EBADF) {  // it is open for its facts only
    // This link leads to the open file itself, whatever has become of its name.
    const std::string same = "/proc/self/fd/" + std::to_string(file.descriptor());
    size = getxattr(same.c_str(), kAccessListName, bytes.data(), bytes.size());
  }
  if (size < 0 && errno != ENODATA && errno != ENOTSUP) return LastError().number();
  // Mode 0640 gives 6, 4 and 0. In a file with a mask the middle bits are the mask; the
  // attribute's entry for the owning group then replaces them.
  const mode_t mode = status.st_mode;
  *list = {
      {acl::kOwner, mode >> 6 & 7}, {acl::kOwningGroup, mode >> 3 & 7}, {acl::kOthers, mode & 7}};
  posix_acl_xattr_entry entry;
  // Without an attribute the size is -1 and the loop doesn't run.
  for (ssize_t at = sizeof(posix_acl_xattr_header); at < size; at += sizeof entry) {
    std::memcpy(&entry, &bytes[at], sizeof entry);
    (*list)[{le16toh(entry.e_tag), le32toh(entry.e_id)}] = le16toh(entry.e_perm);
  }
  return kNoError;
}

Error WriteAccessList(const File& file, const AccessList& list) {
  const posix_acl_xattr_header header{htole32(POSIX_ACL_XATTR_VERSION)};
  std::string bytes(reinterpret_cast<const char*>(&header), sizeof header);
  for (const auto& [who, rights] : list) {
    const posix_acl_xattr_entry entry{htole16(who.first), htole16(rights), htole32(who.second)};
    bytes.append(reinterpret_cast<const char*>(&entry), sizeof entry);
  }
  const int descriptor = file.descriptor();
  if (fsetxattr(descriptor, kAccessListName, bytes.data(), bytes.size(), 0) == 0) return kNoError;
  if (errno != ENOTSUP) return LastError().number();
  if (list.contains(acl::kMask)) return kNotSupported;
  // The caller's list must have these three entries, or at() throws.
  const int mode =
      list.at(acl::kOwner) << 6 | list.at(acl::kOwningGroup) << 3 | list.at(acl::kOthers);
  return fchmod(descriptor, static_cast<mode_t>(mode)) == 0 ? kNoError : LastError().number();
}

}  // namespace oxu::platform
