// Finds, makes and deletes principals.
#pragma once

#include "security_services/principal_impl.h"

namespace oxu::security {

class PrincipalProviderImpl
    : public ObjectBase,
      public Implements<IPrincipalProvider, IPrincipalManagement, ISessionPrincipalProvider> {
 public:
  explicit PrincipalProviderImpl(IServiceLocator* locator,
                                 AccountDirectory& accounts = platform::SystemAccountDirectory())
      : ObjectBase(locator), accounts_(accounts) {}

  result_t GetPrincipal(const wstring_t& name, const wstring_t& domain, IPrincipal** out) override;
  result_t GetPrincipalBySid(const SecurityIdentifier& identifier, const wstring_t& domain,
                             IPrincipal** out) override;
  result_t CreatePrincipalEnumerator(const wstring_t& domain, std::uint32_t filter,
                                     IPrincipalEnumerator** out) override;

  result_t CreateLocalGroup(const wstring_t& name, const wstring_t& domain,
                            IPrincipal** out) override;
  result_t CreatePrincipalUser(const wstring_t& name, const wstring_t& domain,
                               const wstring_t& password, const wstring_t& hint, void* unused,
                               IPrincipal** out) override;
  result_t DeletePrincipal(const wstring_t& name, const wstring_t& domain) override;
  result_t Reserved(void*, void*) override { return eNotImplemented; }
  result_t ChangePassword(const wstring_t& name, const wstring_t& domain, const wstring_t& password,
                          const wstring_t& hint) override;

  result_t GetSessionPrincipal(std::uint32_t session, IPrincipal** out) override;

 private:
  template <class Enumerator, class... Arguments>
  result_t CreateEnumerator(IPrincipalEnumerator** out, const Arguments&... arguments);

  result_t Create(PrincipalFacts facts, IPrincipal** out);
  void DropHint(const wstring_t& hint) const;

  AccountDirectory& accounts_;
};

}  // namespace oxu::security
