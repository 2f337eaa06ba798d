#include "security_services/principal_impl.h"

#include <algorithm>

#include "oxu/runtime/file/attributes.h"
#include "oxu/runtime/file/path.h"
#include "oxu/runtime/trace/failed_call.h"
#include "security_services/group_member_enumerator.h"

namespace oxu::security {

PrincipalFacts FactsOf(const Account& account) {
  PrincipalFacts facts{.sid = account.sid,
                       .name = text::ToWideLossy(account.name),
                       .domain = text::ToWideLossy(account.domain),
                       .display_name = text::ToWideLossy(account.display_name)};
  if (facts.display_name.empty()) facts.display_name = JoinName(facts.name, facts.domain);
  std::uint32_t type;
  if (Succeeded(PrincipalTypeOf(account, &type))) facts.type = type;
  return facts;
}

result_t PrincipalImpl::QueryInterface(iid_t id, void** out) {
  std::uint32_t type;
  if (id == IPrincipalGroup::Id && (Failed(GetPrincipalType(&type)) || type != kPrincipalGroup)) {
    return eNoInterface;
  }
  return Implements::QueryInterface(id, out);
}

result_t PrincipalImpl::GetDisplayName(wstring_t* name) {
  return Guarded(tracer(), nullptr, [&] {
    if (Account account; facts_.display_name.empty() && Succeeded(Find(&account))) {
      facts_.display_name = text::ToWideLossy(account.display_name);
    }
    if (facts_.display_name.empty()) {
      if (const result_t result = LearnName(); Failed(result)) return result;
      facts_.display_name = JoinName(facts_.name, facts_.domain);
    }
    name->assign(facts_.display_name);
    return sOk;
  });
}

result_t PrincipalImpl::GetPrincipalName(wstring_t* name) {
  return Guarded(tracer(), nullptr, [&] {
    const result_t result = LearnName();
    if (Succeeded(result)) name->assign(facts_.name);
    return result;
  });
}

result_t PrincipalImpl::GetDomainName(wstring_t* domain) {
  return Guarded(tracer(), nullptr, [&] {
    const result_t result = LearnName();
    if (Succeeded(result)) domain->assign(facts_.domain);
    return result;
  });
}

result_t PrincipalImpl::GetSecurityIdentifier(SecurityIdentifier* identifier) {
  return Guarded(tracer(), nullptr, [&] {
    const std::vector<std::uint8_t> bytes = facts_.sid.ToBytes();
    identifier->clear();
    identifier->append(bytes.begin(), bytes.end());
  });
}

result_t PrincipalImpl::GetPrincipalType(std::uint32_t* type) {
  return Guarded(tracer(), nullptr, [&] {
    if (facts_.type) {
      *type = *facts_.type;
      return sOk;
    }
    Account account;
    result_t result = Find(&account);
    if (Succeeded(result)) result = PrincipalTypeOf(account, type);
    if (Succeeded(result)) facts_.type = *type;
    return result;
  });
}

result_t PrincipalImpl::ContainsPrincipal(const SecurityIdentifier& identifier, bool* contains) {
  return Guarded(tracer(), nullptr, [&] {
    const std::optional<Sid> other = Sid::FromBytes(identifier);
    if (!other) return eInvalidArgument;
    const Sid& own = facts_.sid;
    const bool everyone = own == Sid{platform::kWorldAuthority, {0}};
    const bool nobody = own == Sid{platform::kNullAuthority, {0}};
    const bool of_domain = own.authority == platform::kNtAuthority && own.parts.size() > 1 &&
                           own.parts[0] == platform::kDomainPart;
    *contains = everyone || own == *other;
    return *contains || nobody || of_domain ? sOk : HasMember(*other, contains);
  });
}

result_t PrincipalImpl::GetProfileTime(std::uint64_t* time) {
  if (!facts_.profile_folder) return eNotSupported;
  if (facts_.profile_folder->empty()) return eInvalidPathName;
  return Guarded(tracer(), nullptr, [&] {
    wstring_t hive = *facts_.profile_folder;
    filesystem::AppendPath(hive, u"ntuser.dat");
    filesystem::FileAttributesData data;
    result_t result = filesystem::GetAttributesData(hive, &data);
    // A home folder of this system has no such file, and other users may not look for it.
    if (result == eFileNotFound || result == eAccessDenied) {
      if (const std::optional<std::uint64_t> login = accounts_.LastLogin(facts_.sid)) {
        *time = *login;
        return sOk;
      }
      result = filesystem::GetAttributesData(*facts_.profile_folder, &data);
    }
    if (Succeeded(result)) *time = data.last_write_time.ticks;
    return result;
  });
}

result_t PrincipalImpl::AddMember(IPrincipal* member) {
  return ChangeMembership(member, &AccountDirectory::AddMember,
                          "detail::ConvertNetApiStatus( ::NetLocalGroupAddMembers(0, "
                          "(LPCWSTR)groupName.c_str(), 0, (LPBYTE)&localGroupMemberInfo, 1))");
}

result_t PrincipalImpl::DeleteMember(IPrincipal* member) {
  return ChangeMembership(member, &AccountDirectory::DeleteMember,
                          "detail::ConvertNetApiStatus( ::NetLocalGroupDelMembers(0, "
                          "(LPCWSTR)groupName.c_str(), 0, (LPBYTE)&localGroupMemberInfo, 1))");
}

result_t PrincipalImpl::EnumerateMembers(std::uint32_t filter, IPrincipalEnumerator** out) {
  return Guarded(tracer(), nullptr, [&] {
    constexpr char kInit[] =
        "enumeratorObject->Init(m_domainName.domain, principalsFilter, "
        "static_cast<IPrincipal*>(this))";
    std::string group;
    result_t result = TraceIfFailed(tracer(), GetLocalGroupName(&group), kInit);
    if (Failed(result)) return result;

    ObjectPtr<GroupMemberEnumerator> members;
    result = TraceIfFailed(
        tracer(),
        Object<GroupMemberEnumerator>::CreateInstance(GetServiceLocator(), members, accounts_,
                                                      std::move(group), filter),
        "(oxu::Object<PrincipalEnumeratorImpl<detail::LocalGroupPrincipalEnumeratorHelper> "
        ">::CreateInstance(GetServiceLocator(), enumeratorObject.Ref()))");
    if (Succeeded(result)) result = TraceIfFailed(tracer(), members->Reset(), kInit);
    if (Succeeded(result)) *out = members.relinquish();
    return result;
  });
}

result_t PrincipalImpl::Find(Account* account) const {
  return Win32ErrorToResult(accounts_.FindBySid(facts_.sid, account));
}

result_t PrincipalImpl::LearnName() {
  if (!facts_.name.empty()) return sOk;
  Account account;
  if (const result_t result = Find(&account); Failed(result)) return result;
  facts_.domain = text::ToWideLossy(account.domain);
  facts_.name = text::ToWideLossy(account.name);
  return sOk;
}

// By identifiers: most users have a group that bears their own name.
result_t PrincipalImpl::HasMember(const Sid& member, bool* contains) const {
  Account account;
  if (const result_t result = Find(&account); Failed(result)) return result;
  if (const auto error = accounts_.FindBySid(member, &account)) return Win32ErrorToResult(error);

  std::vector<Sid> groups;
  switch (const platform::Error error = accounts_.ListGroupsOf(member, &groups)) {
    case platform::kNoError:
      *contains = std::ranges::count(groups, facts_.sid) != 0;
      return sOk;
    case platform::kAccessDenied:
    case platform::kNotEnoughMemory:
    case platform::kInvalidParameter:
      return Win32ErrorToResult(error);
    default:
      return ePlatform;
  }
}

// The name that the identifier has now. A group of a directory must not pass for the local one that
// happens to be called the same.
result_t PrincipalImpl::GetLocalGroupName(std::string* name) const {
  Account account;
  const result_t result = Find(&account);
  if (Failed(result)) return result == eNoneMapped ? eNotFound : result;
  if (account.use == Account::kWellKnownGroup) return eNotFound;
  *name = account.domain + '\\' + account.name;
  return sOk;
}

result_t PrincipalImpl::ChangeMembership(IPrincipal* member, MembershipChange change,
                                         const char* step) {
  if (!member) return eInvalidArgument;
  return Guarded(tracer(), nullptr, [&] {
    std::string group;
    result_t result =
        TraceIfFailed(tracer(), GetLocalGroupName(&group), "this->GetPrincipalName(groupName)");
    if (Failed(result)) return result;

    SecurityIdentifier identifier;
    result = TraceIfFailed(tracer(), member->GetSecurityIdentifier(&identifier),
                           "principal->GetSecurityIdentifier(sid)");
    if (Failed(result)) return result;
    const std::optional<Sid> sid = Sid::FromBytes(identifier);
    if (!sid) return eInvalidArgument;
    return TraceIfFailed(tracer(), ConvertNetApiStatus((accounts_.*change)(group, *sid)), step);
  });
}

result_t CreatePrincipal(IServiceLocator* locator, AccountDirectory& accounts, PrincipalFacts facts,
                         IPrincipal** out) {
  ObjectPtr<PrincipalImpl> principal;
  const result_t result =
      Object<PrincipalImpl>::CreateInstance(locator, principal, accounts, std::move(facts));
  if (Succeeded(result)) *out = principal.relinquish();
  return result;
}

}  // namespace oxu::security
