// Searching the accounts of a domain.
#pragma once

#include <memory>
#include <string>

#include "platform/errors/error.h"

namespace oxu::platform {

// What an entry lacks is empty.
struct DirectoryRow {
  std::string object_sid = {};  // bytes
  std::string user_principal_name = {};
  std::string sam_account_name = {};
  std::string display_name = {};
  std::string common_name = {};
  bool is_group = false;
};

// A page was empty, and more are to come.
inline constexpr Error kMoreData{234};

class DirectorySearch {
 public:
  virtual ~DirectorySearch() = default;

  // kNoMoreItems at the end, or kMoreData.
  virtual Error Next(DirectoryRow* row) = 0;
};

// Searches the whole default naming context of the LDAP server of that name, in pages of 200. Binds
// with the Kerberos ticket of the process, and only if the connection is sealed by it.
// kInvalidParameter for anything but a host name.
Error SearchLdapDirectory(const std::string& host, const char* filter,
                          std::unique_ptr<DirectorySearch>* search);

}  // namespace oxu::platform
