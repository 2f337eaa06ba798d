#include "security_services/principal_provider_impl.h"

#include <oxu/runtime/text/secure_string.h>

#include "oxu/runtime/trace/failed_call.h"
#include "security_services/directory_enumerator.h"
#include "security_services/local_enumerator.h"

namespace oxu::security {
namespace {

// UTF-8, wiped when it is no longer needed.
class NarrowPassword {
 public:
  explicit NarrowPassword(wstring_view_t password) : bytes_(password.size() * 3) {
    ThrowIfFailed(text::ConvertInto<text::Utf16CharConverter, text::Utf8CharConverter>(
        password, reinterpret_cast<char*>(bytes_.data()), bytes_.size(), &size_));
  }

  operator std::string_view() const {
    return {reinterpret_cast<const char*>(bytes_.data()), size_};
  }

 private:
  secure_bytes_t bytes_;
  std::size_t size_ = 0;
};

}  // namespace

result_t PrincipalProviderImpl::GetPrincipal(const wstring_t& name, const wstring_t& domain,
                                             IPrincipal** out) {
  return Guarded(tracer(), nullptr, [&] {
    Account account;
    const result_t result = GetPrincipalIdByName(accounts_, JoinName(name, domain), &account);
    return Failed(result) ? result : Create({account.sid, name, domain}, out);
  });
}

result_t PrincipalProviderImpl::GetPrincipalBySid(const SecurityIdentifier& identifier,
                                                  const wstring_t& domain, IPrincipal** out) {
  return Guarded(tracer(), nullptr, [&] {
    const std::optional<Sid> sid = Sid::FromBytes(identifier);
    return sid ? Create({.sid = *sid, .domain = domain}, out) : eInvalidArgument;
  });
}

template <class Enumerator, class... Arguments>
result_t PrincipalProviderImpl::CreateEnumerator(IPrincipalEnumerator** out,
                                                 const Arguments&... arguments) {
  ObjectPtr<Enumerator> enumerator;
  const result_t result =
      Object<Enumerator>::CreateInstance(GetServiceLocator(), enumerator, accounts_, arguments...);
  if (Succeeded(result)) *out = enumerator.relinquish();
  return result;
}

result_t PrincipalProviderImpl::CreatePrincipalEnumerator(const wstring_t& domain,
                                                          std::uint32_t filter,
                                                          IPrincipalEnumerator** out) {
  return Guarded(tracer(), nullptr, [&] {
    const bool local = domain.empty() || Narrow(domain) == accounts_.HostName();
    return local ? CreateEnumerator<LocalEnumerator>(out, filter)
                 : CreateEnumerator<DirectoryEnumerator>(out, domain, filter);
  });
}

result_t PrincipalProviderImpl::CreateLocalGroup(const wstring_t& name, const wstring_t& domain,
                                                 IPrincipal** out) {
  return Guarded(tracer(), nullptr, [&] {
    const result_t result = TraceIfFailed(
        tracer(), ConvertNetApiStatus(accounts_.AddGroup(Narrow(domain), Narrow(name))),
        "detail::ConvertNetApiStatus( ::NetLocalGroupAdd(lpcwDomainName, 0, "
        "(LPBYTE)&localGroupInfo, 0))");
    if (Failed(result)) return result;
    return TraceIfFailed(tracer(), GetPrincipal(name, domain, out),
                         "principalImpl->Init(groupName, domainName)");
  });
}

result_t PrincipalProviderImpl::CreatePrincipalUser(const wstring_t& name, const wstring_t& domain,
                                                    const wstring_t& password,
                                                    const wstring_t& hint, void*,
                                                    IPrincipal** out) {
  return Guarded(tracer(), nullptr, [&] {
    const result_t result = TraceIfFailed(
        tracer(),
        ConvertNetApiStatus(
            accounts_.AddUser(Narrow(domain), Narrow(name), NarrowPassword(password))),
        "detail::ConvertNetApiStatus( ::NetUserAdd(lpcwDomainName, 1, (LPBYTE)&userInfo, "
        "&dwError))");
    if (Failed(result)) return result;
    DropHint(hint);
    return TraceIfFailed(tracer(), GetPrincipal(name, domain, out),
                         "principalImpl->Init(userName, domainName)");
  });
}

result_t PrincipalProviderImpl::DeletePrincipal(const wstring_t& name, const wstring_t& domain) {
  return Guarded(tracer(), nullptr, [&] {
    Account account;
    if (Failed(GetPrincipalIdByName(accounts_, JoinName(name, domain), &account))) return eNotFound;
    std::uint32_t type = 0;
    const result_t result = TraceIfFailed(tracer(), PrincipalTypeOf(account, &type),
                                          "detail::GetPrincipalType(principal, principalType)");
    if (Failed(result)) return result;
    return ConvertNetApiStatus(type == kPrincipalUser
                                   ? accounts_.DeleteUser(Narrow(domain), Narrow(name))
                                   : accounts_.DeleteGroup(Narrow(domain), Narrow(name)));
  });
}

result_t PrincipalProviderImpl::ChangePassword(const wstring_t& name, const wstring_t& domain,
                                               const wstring_t& password, const wstring_t& hint) {
  return Guarded(tracer(), nullptr, [&] {
    const result_t result =
        TraceIfFailed(tracer(),
                      ConvertNetApiStatus(accounts_.SetPassword(Narrow(domain), Narrow(name),
                                                                NarrowPassword(password))),
                      "detail::ChangePrincipalPassword(principalName, domainName, newPassword)");
    if (Succeeded(result)) DropHint(hint);
    return result;
  });
}

result_t PrincipalProviderImpl::GetSessionPrincipal(std::uint32_t session, IPrincipal** out) {
  return Guarded(tracer(), nullptr, [&] {
    Account user;
    const result_t result = Win32ErrorToResult(accounts_.FindSessionUser(session, &user));
    if (result == eNoneMapped) {
      TraceIfFailed(tracer(), result,
                    "oxu::security::GetPrincipalIdByName(principalName, principalId)");
    }
    if (Failed(result)) return result;
    return Create({user.sid, text::ToWideLossy(user.name), text::ToWideLossy(user.domain)}, out);
  });
}

result_t PrincipalProviderImpl::Create(PrincipalFacts facts, IPrincipal** out) {
  return TraceIfFailed(
      tracer(), CreatePrincipal(GetServiceLocator(), accounts_, std::move(facts), out),
      "oxu::Object<PrincipalImpl>::CreateInstance(GetServiceLocator(), principalImpl.Ref())");
}

// The system has no place for one.
void PrincipalProviderImpl::DropHint(const wstring_t& hint) const {
  if (hint.empty()) return;
  Trace(tracer(), kTraceInfo)
      << "PrincipalProviderImpl::CreatePrincipalUser: set password hint error - "
      << ResultCodeWithText{eNotImplemented};
}

}  // namespace oxu::security
