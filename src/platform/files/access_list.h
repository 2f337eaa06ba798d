// The access control lists of files, as POSIX 1003.1e has them.
#pragma once

#include <linux/posix_acl.h>

#include <cstdint>
#include <map>
#include <utility>

#include "platform/errors/error.h"
#include "platform/files/file.h"

namespace oxu::platform {

// Rights (4 to read, 2 to write, 1 to execute) by the kind of an entry and its user or group, in
// the order that the kernel wants.
using AccessList = std::map<std::pair<std::uint16_t, std::uint32_t>, std::uint16_t>;

namespace acl {

inline constexpr std::uint32_t kNobodyNamed = 0xFFFFFFFF;
inline constexpr AccessList::key_type kOwner{ACL_USER_OBJ, kNobodyNamed};
inline constexpr AccessList::key_type kOwningGroup{ACL_GROUP_OBJ, kNobodyNamed};
inline constexpr AccessList::key_type kMask{ACL_MASK, kNobodyNamed};  // due when anybody is named
inline constexpr AccessList::key_type kOthers{ACL_OTHER, kNobodyNamed};

}  // namespace acl

// Of a file that has none, the one that its permissions amount to.
Error ReadAccessList(const File& file, AccessList* list);

// Sets the permissions too, and ends what the file has inherited from its folder. kNotSupported
// when the list names anybody and the file system keeps no lists.
Error WriteAccessList(const File& file, const AccessList& list);

}  // namespace oxu::platform
