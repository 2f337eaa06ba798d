/*
 * Carries owner, group, permissions and access list from one file to another. Ownership is settled
 * first and read back, because HandOver has to rewrite the list when the new file's owner or group
 * differs. Plain permission bits are the way out only for a model without a mask.
 */
#include "platform/files/access_rights.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include "platform/errors/native_error.h"
#include "platform/files/access_list.h"
#include "platform/files/ownership.h"

namespace oxu::platform {
namespace {

using acl::kMask;
using acl::kOthers;
using acl::kOwner;
using acl::kOwningGroup;

// The owner and the group that a file had keep their rights by entries of their own.
void HandOver(AccessList& list, const struct stat& former, const struct stat& present) {
  const auto is_masked = [](const auto& entry) {
    return entry.first != kOwner && entry.first != kMask && entry.first != kOthers;
  };
  // The old mask goes into the entries themselves, since the new one may be wider: with mask 4, an
  // entry of 6 becomes 4.
  const std::uint16_t former_mask = list.contains(kMask) ? list[kMask] : 7;
  for (auto& entry : list) {
    if (is_masked(entry)) entry.second &= former_mask;
  }
  if (present.st_uid != former.st_uid) list[{ACL_USER, former.st_uid}] = list[kOwner];
  if (present.st_gid != former.st_gid) {
    // Added, not assigned: the former group may have an entry already.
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
  const bool same_group = GiveFile(to, model.st_uid, model.st_gid);
  if (fstat(to.descriptor(), &made) != 0) return LastError().number();
  AccessList list;
  if (const Error error = ReadAccessList(from, &list)) return error;
  const bool has_list = list.contains(kMask);
  if (!same_group || made.st_uid != model.st_uid) HandOver(list, model, made);
  const Error error = WriteAccessList(to, list);
  if (!error || has_list) return error;

  // A file system without such lists, or one that doesn't know the former owner.
  mode_t mode = model.st_mode & 0777;
  // The group keeps only what others have too: 0664 becomes 0664 & 0747, which is 0644.
  if (!same_group) mode &= 0707 | (mode & 07) << 3;
  if (fchmod(to.descriptor(), mode) != 0) return LastError().number();
  return same_group ? kNoError : kNotSupported;
}

Error CheckWriteAccess(const File& file) {
  // The empty path means the descriptor's own file, and AT_EACCESS asks for the effective ids, as
  // opening would.
  const int result = faccessat(file.descriptor(), "", W_OK, AT_EACCESS | AT_EMPTY_PATH);
  return result == 0 ? kNoError : LastError().number();
}

}  // namespace oxu::platform
