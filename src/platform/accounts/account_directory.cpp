#include "platform/accounts/account_directory.h"

#include <algorithm>
#include <unordered_map>
#include <unordered_set>

#include <oxu/runtime/text/string_view.h>

#include "platform/accounts/account_tools.h"
#include "platform/accounts/logins.h"
#include "platform/accounts/name_service.h"
#include "platform/process/computer_name.h"

namespace oxu::platform {
namespace {

using text::EqualsIgnoreCaseAscii;

constexpr char kGroupDomain[] = "Unix Group";

// Accounts that every identifier's reader expects, and no table of this system has.
constexpr struct {
  std::uint64_t authority;
  std::uint32_t part;
  const char* domain;
  const char* name;
} kWellKnown[] = {
    {kNullAuthority, 0, "", "NULL SID"},
    {kWorldAuthority, 0, "", "Everyone"},
    {kNtAuthority, 18, "NT AUTHORITY", "SYSTEM"},
    {kNtAuthority, 19, "NT AUTHORITY", "LOCAL SERVICE"},
    {kNtAuthority, 20, "NT AUTHORITY", "NETWORK SERVICE"},
};

Sid UserSid(uid_t id) { return {kUnixAuthority, {kUnixUserPart, id}}; }
Sid GroupSid(gid_t id) { return {kUnixAuthority, {kUnixGroupPart, id}}; }

bool IsUnixSid(const Sid& sid, std::uint32_t kind) {
  return sid.authority == kUnixAuthority && sid.parts.size() == 2 && sid.parts[0] == kind;
}

Error FindUserBySid(const Sid& sid, UserEntry* user) {
  return IsUnixSid(sid, kUnixUserPart) ? FindUser(sid.parts[1], user) : kNoneMapped;
}

bool IsPerson(const UserEntry& user) {
  constexpr uid_t kFirstPerson = 1000, kNobody = 65534;
  return user.id == 0 || (user.id >= kFirstPerson && user.id != kNobody);
}

// What a failed look for an account means to an operation on it.
Error Missing(Error error, Error meaning) { return error == kNoneMapped ? meaning : error; }

bool IsUsablePassword(std::string_view password) {
  constexpr std::size_t kLongest = 511;  // what PAM takes
  return !password.empty() && password.size() <= kLongest &&
         password.find_first_of(std::string_view("\n\0", 2)) == password.npos;
}

class SystemAccounts final : public AccountDirectory {
 public:
  std::string HostName() override {
    const std::string name = ComputerName();
    return name.substr(0, name.find('.'));
  }

  Error FindByName(std::string_view joined, Account* account) override {
    const std::size_t separator = joined.find('\\');
    const bool bare = separator == joined.npos;
    const std::string name(bare ? joined : joined.substr(separator + 1));
    const auto in = [&](std::string_view domain) {
      return bare || EqualsIgnoreCaseAscii(joined.substr(0, separator), domain);
    };
    const std::string host = HostName();

    Error error = kNoneMapped;
    if (UserEntry user; in(host) && !(error = FindUser(name, &user))) *account = Describe(user);
    if (error != kNoneMapped) return error;
    if (GroupEntry group; (in(host) || in(kGroupDomain)) && !(error = FindGroup(name, &group))) {
      *account = Describe(group);
    }
    if (error != kNoneMapped) return error;

    for (const auto& known : kWellKnown) {
      if (in(known.domain) && EqualsIgnoreCaseAscii(name, known.name)) {
        return FindBySid({known.authority, {known.part}}, account);
      }
    }
    if (EqualsIgnoreCaseAscii(joined, host)) return DescribeComputer(account);
    const std::string entry = EntryName(joined);
    if (entry == name) return kNoneMapped;
    if (UserEntry user; !(error = FindUser(entry, &user))) *account = Describe(user);
    if (error != kNoneMapped) return error;
    if (GroupEntry group; !(error = FindGroup(entry, &group))) *account = Describe(group);
    return error;
  }

  Error FindBySid(const Sid& sid, Account* account) override {
    if (IsUnixSid(sid, kUnixUserPart)) {
      UserEntry user;
      const Error error = FindUser(sid.parts[1], &user);
      if (!error) *account = Describe(user);
      return error;
    }
    if (IsUnixSid(sid, kUnixGroupPart)) {
      GroupEntry group;
      const Error error = FindGroup(sid.parts[1], &group);
      if (!error) *account = Describe(group);
      return error;
    }
    for (const auto& known : kWellKnown) {
      if (sid != Sid{known.authority, {known.part}}) continue;
      *account = {sid, Account::kWellKnownGroup, known.name, known.domain};
      return kNoError;
    }
    const bool may_be_computer = sid.authority == kNtAuthority && sid.parts.size() == 4;
    return may_be_computer && !DescribeComputer(account) && account->sid == sid ? kNoError
                                                                                : kNoneMapped;
  }

  Error ListUsers(std::vector<Account>* users) override { return List(ReadUsers, users); }
  Error ListGroups(std::vector<Account>* groups) override { return List(ReadGroups, groups); }

  Error ListMembers(const std::string& name, std::vector<Account>* members) override {
    GroupEntry group;
    if (const Error error = FindGroup(EntryName(name), &group)) {
      return Missing(error, kGroupNotFound);
    }
    std::vector<UserEntry> users;
    if (const Error error = ReadUsers(&users)) return error;

    members->clear();
    std::unordered_set<std::string> told;
    const auto tell = [&](const UserEntry& user) {
      if (told.insert(user.name).second) members->push_back(Describe(user));
    };
    std::unordered_map<std::string_view, const UserEntry*> by_name;
    for (const UserEntry& user : users) {
      by_name.emplace(user.name, &user);
      if (user.group == group.id) tell(user);
    }
    for (const std::string& member : group.members) {
      if (const auto known = by_name.find(member); known != by_name.end()) {
        tell(*known->second);
        continue;
      }
      // A directory may tell of its users only when it is asked for them.
      UserEntry user;
      const Error error = FindUser(member, &user);
      if (error && error != kNoneMapped) return error;
      if (!error) tell(user);
    }
    return kNoError;
  }

  Error ListGroupsOf(const Sid& sid, std::vector<Sid>* groups) override {
    UserEntry user;
    if (const Error error = FindUserBySid(sid, &user)) return Missing(error, kUserNotFound);
    groups->clear();
    for (const gid_t group : GroupsOf(user)) groups->push_back(GroupSid(group));
    return kNoError;
  }

  Error FindSessionUser(std::uint32_t session, Account* account) override {
    UserEntry user;
    const Error error = FindUserOfSession(session, &user);
    if (!error) *account = Describe(user);
    return error;
  }

  std::optional<std::uint64_t> LastLogin(const Sid& user) override {
    return IsUnixSid(user, kUnixUserPart) ? ReadLastLogin(user.parts[1]) : std::nullopt;
  }

  Error AddGroup(std::string_view server, const std::string& name) override {
    if (const Error error = CheckNew(server, name)) return error;
    return RunAccountTool({"/usr/sbin/groupadd", "--", name.c_str()},
                          {{3, kBadAccountName}, {9, kGroupExists}});
  }

  Error AddUser(std::string_view server, const std::string& name,
                std::string_view password) override {
    if (const Error error = CheckNew(server, name)) return error;
    if (!IsUsablePassword(password)) return kPasswordRefused;
    Error error = RunAccountTool(
        {"/usr/sbin/useradd", "--no-create-home", "--no-user-group", "--", name.c_str()},
        {{3, kBadAccountName}, {9, kUserExists}, {19, kBadAccountName}});
    if (error) return error;
    // The account is locked until it has its password.
    if ((error = SetPassword(server, name, password))) (void)DeleteUser(server, name);
    return error;
  }

  Error DeleteGroup(std::string_view server, const std::string& name) override {
    if (const Error error = CheckChange(server, name)) return error;
    return RunAccountTool({"/usr/sbin/groupdel", "--", name.c_str()},
                          {{6, kGroupNotFound}, {8, kGroupIsPrimary}});
  }

  Error DeleteUser(std::string_view server, const std::string& name) override {
    if (const Error error = CheckChange(server, name)) return error;
    return RunAccountTool({"/usr/sbin/userdel", "--", name.c_str()},
                          {{6, kUserNotFound}, {8, kBusy}});
  }

  Error SetPassword(std::string_view server, const std::string& name,
                    std::string_view password) override {
    if (const Error error = CheckChange(server, name)) return error;
    UserEntry user;
    if (const Error error = FindUser(name, &user)) return Missing(error, kUserNotFound);
    if (!IsUsablePassword(password)) return kPasswordRefused;
    return RunAccountTool({"/usr/sbin/chpasswd"}, {{1, kPasswordRefused}},
                          {name, ":", password, "\n"});
  }

  Error AddMember(const std::string& group, const Sid& user) override {
    return SetMembership(group, user, true);
  }
  Error DeleteMember(const std::string& group, const Sid& user) override {
    return SetMembership(group, user, false);
  }

  Error SearchDomain(const std::string& domain, const char* filter,
                     std::unique_ptr<DirectorySearch>* search) override {
    return SearchLdapDirectory(domain, filter, search);
  }

 private:
  // The system has the domain of a joined directory's accounts in their names, and none for its
  // own.
  std::string EntryName(std::string_view joined) {
    const std::size_t separator = joined.find('\\');
    const std::string_view domain = joined.substr(0, separator);
    const bool own = separator != joined.npos && (EqualsIgnoreCaseAscii(domain, HostName()) ||
                                                  EqualsIgnoreCaseAscii(domain, kGroupDomain));
    return std::string(own ? joined.substr(separator + 1) : joined);
  }
  static Account Named(Account account, const std::string& entry) {
    const std::size_t separator = entry.find('\\');
    if (separator != entry.npos) account.domain = entry.substr(0, separator);
    account.name = entry.substr(separator + 1);
    return account;
  }
  Account Describe(const UserEntry& user) {
    return Named({UserSid(user.id), Account::kUser, "", HostName(), user.full_name,
                  IsPerson(user) ? user.home : ""},
                 user.name);
  }
  static Account Describe(const GroupEntry& group) {
    return Named({GroupSid(group.id), Account::kAlias, "", kGroupDomain}, group.name);
  }
  Error DescribeComputer(Account* account) {
    *account = {{}, Account::kDomain, HostName(), HostName()};
    return GetMachineSid(&account->sid) ? kNoneMapped : kNoError;
  }

  template <class Entry>
  Error List(Error (*read)(std::vector<Entry>*), std::vector<Account>* accounts) {
    std::vector<Entry> entries;
    const Error error = read(&entries);
    accounts->clear();
    for (const Entry& entry : entries) accounts->push_back(Describe(entry));
    return error;
  }

  Error CheckChange(std::string_view server, const std::string& name) {
    if (!server.empty() && !EqualsIgnoreCaseAscii(server, HostName()) &&
        !EqualsIgnoreCaseAscii(server, kGroupDomain)) {
      return kServerUnavailable;
    }
    if (!IsPlainAccountName(name)) return kBadAccountName;
    return MayChangeAccounts() ? kNoError : kAccessDenied;
  }

  Error CheckNew(std::string_view server, const std::string& name) {
    if (const Error error = CheckChange(server, name)) return error;
    Account known;
    if (const Error error = FindByName(name, &known)) return Missing(error, kNoError);
    if (known.use == Account::kDomain) return kNoError;
    return known.use == Account::kUser ? kUserExists : kGroupExists;
  }

  Error SetMembership(const std::string& group_name, const Sid& sid, bool member) {
    const std::string name = EntryName(group_name);
    if (const Error error = CheckChange("", name)) return error;
    if (IsUnixSid(sid, kUnixGroupPart)) return kNotSupported;
    GroupEntry group;
    UserEntry user;
    if (const Error error = FindGroup(name, &group)) return Missing(error, kGroupNotFound);
    if (const Error error = FindUserBySid(sid, &user)) return Missing(error, kUserNotFound);

    const bool primary = user.group == group.id;
    const bool listed = std::ranges::count(group.members, user.name) != 0;
    if (member && (primary || listed)) return kAlreadyAMember;
    if (!member && primary) return kGroupIsPrimary;
    if (!member && !listed) return kNotAMember;
    // Between these the group's table keeps its members, and a directory's users may have any name.
    if (user.name.find_first_of(",:\n") != user.name.npos) return kBadAccountName;
    // It stands where it can't be an option.
    return RunAccountTool(
        {"/usr/bin/gpasswd", member ? "--add" : "--delete", user.name.c_str(), "--", name.c_str()},
        {});
  }
};

}  // namespace

AccountDirectory& SystemAccountDirectory() {
  static constinit SystemAccounts accounts;
  return accounts;
}

}  // namespace oxu::platform
