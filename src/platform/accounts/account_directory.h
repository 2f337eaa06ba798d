// The users and groups that this computer knows. Texts are UTF-8. Any thread may do anything.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/accounts/directory_search.h"
#include "platform/accounts/sid.h"

namespace oxu::platform {

// Further error numbers, of accounts.
inline constexpr Error kNoSuchSession{1168};
inline constexpr Error kNoneMapped{1332};
inline constexpr Error kNotAMember{1377};
inline constexpr Error kAlreadyAMember{1378};
inline constexpr Error kServerUnavailable{1722};
inline constexpr Error kBadAccountName{2202};
inline constexpr Error kGroupNotFound{2220};
inline constexpr Error kUserNotFound{2221};
inline constexpr Error kGroupExists{2223};
inline constexpr Error kUserExists{2224};
inline constexpr Error kGroupIsPrimary{2234};
inline constexpr Error kPasswordRefused{2245};

struct Account {
  enum Use { kUser = 1, kGroup = 2, kDomain = 3, kAlias = 4, kWellKnownGroup = 5, kComputer = 9 };

  Sid sid;
  Use use = kUser;
  std::string name = {};
  std::string domain = {};
  std::string display_name = {};  // may be empty
  std::string profile = {};       // the home folder of a person; a service has none
};

class AccountDirectory {
 public:
  // The computer's name up to its first dot: the domain of its users.
  virtual std::string HostName() = 0;

  // Both: kNoneMapped. A name may have "domain\" in front; without one, users come before groups.
  // The domain is the one that accounts are told with, or that of a directory which this computer
  // has joined.
  virtual Error FindByName(std::string_view name, Account* account) = 0;
  virtual Error FindBySid(const Sid& sid, Account* account) = 0;

  virtual Error ListUsers(std::vector<Account>* users) = 0;
  virtual Error ListGroups(std::vector<Account>* groups) = 0;
  // Both count a user's primary group too. Groups, here and below, may have their domain in front.
  virtual Error ListMembers(const std::string& group, std::vector<Account>* members) = 0;
  virtual Error ListGroupsOf(const Sid& user, std::vector<Sid>* groups) = 0;

  virtual Error FindSessionUser(std::uint32_t session, Account* user) = 0;
  // In ticks since 1601, where logins are recorded.
  virtual std::optional<std::uint64_t> LastLogin(const Sid& user) = 0;

  // Changes take root. `server` is empty or one of this computer's own domains; any other is
  // kServerUnavailable. A new name must be that of neither a user nor a group.
  virtual Error AddGroup(std::string_view server, const std::string& name) = 0;
  virtual Error AddUser(std::string_view server, const std::string& name,
                        std::string_view password) = 0;
  virtual Error DeleteGroup(std::string_view server, const std::string& name) = 0;
  virtual Error DeleteUser(std::string_view server, const std::string& name) = 0;
  virtual Error SetPassword(std::string_view server, const std::string& name,
                            std::string_view password) = 0;
  virtual Error AddMember(const std::string& group, const Sid& user) = 0;
  virtual Error DeleteMember(const std::string& group, const Sid& user) = 0;

  // As SearchLdapDirectory.
  virtual Error SearchDomain(const std::string& domain, const char* filter,
                             std::unique_ptr<DirectorySearch>* search) = 0;

 protected:
  ~AccountDirectory() = default;
};

// Reads through the name service switch, and changes through the system's account tools.
AccountDirectory& SystemAccountDirectory();

}  // namespace oxu::platform
