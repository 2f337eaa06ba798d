// A user or a group. What its maker didn't know of it is looked up when it is asked for.
#pragma once

#include <optional>

#include "oxu/runtime/object/object.h"
#include "security_services/account_lookup.h"

namespace oxu::security {

// What is unknown is empty.
struct PrincipalFacts {
  Sid sid;
  wstring_t name = {};
  wstring_t domain = {};
  wstring_t display_name = {};
  std::optional<std::uint32_t> type = {};
  std::optional<wstring_t> profile_folder = {};
};

// All that the account tells, so that nothing is looked up later.
PrincipalFacts FactsOf(const Account& account);

class PrincipalImpl : public ObjectBase, public Implements<IPrincipal, IPrincipalGroup> {
 public:
  PrincipalImpl(IServiceLocator* locator, AccountDirectory& accounts, PrincipalFacts facts)
      : ObjectBase(locator), accounts_(accounts), facts_(std::move(facts)) {}

  // Only a group has IPrincipalGroup.
  result_t QueryInterface(iid_t id, void** out) override;

  result_t GetDisplayName(wstring_t* name) override;
  result_t GetPrincipalName(wstring_t* name) override;
  result_t GetDomainName(wstring_t* domain) override;
  result_t GetSecurityIdentifier(SecurityIdentifier* identifier) override;
  result_t GetPrincipalType(std::uint32_t* type) override;
  result_t ContainsPrincipal(const SecurityIdentifier& identifier, bool* contains) override;
  result_t GetProfileTime(std::uint64_t* time) override;

  result_t AddMember(IPrincipal* member) override;
  result_t DeleteMember(IPrincipal* member) override;
  result_t EnumerateMembers(std::uint32_t filter, IPrincipalEnumerator** out) override;

 private:
  using MembershipChange = platform::Error (AccountDirectory::*)(const std::string&, const Sid&);

  result_t Find(Account* account) const;
  result_t LearnName();
  result_t HasMember(const Sid& member, bool* contains) const;
  result_t GetLocalGroupName(std::string* name) const;
  result_t ChangeMembership(IPrincipal* member, MembershipChange change, const char* step);

  AccountDirectory& accounts_;
  PrincipalFacts facts_;
};

// Stores a new principal.
result_t CreatePrincipal(IServiceLocator* locator, AccountDirectory& accounts, PrincipalFacts facts,
                         IPrincipal** out);

}  // namespace oxu::security
