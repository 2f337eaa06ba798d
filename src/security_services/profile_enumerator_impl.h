// The users who have a profile on this computer, as the registry lists them.
#pragma once

#include <optional>
#include <string>
#include <unordered_map>

#include <oxu/serialization/storage.h>

#include "security_services/principal_impl.h"

namespace oxu::security {

class ProfileEnumeratorImpl : public ObjectBase, public Implements<IPrincipalEnumerator> {
 public:
  explicit ProfileEnumeratorImpl(IServiceLocator* locator,
                                 AccountDirectory& accounts = platform::SystemAccountDirectory());

  result_t GetCurrent(IPrincipal** out) override;
  result_t MoveNext() override;
  result_t Reset() override;

 private:
  // None for a service's profile, an incomplete one, and one whose account is gone.
  std::optional<PrincipalFacts> ReadProfile(IStorage& profile) const;

  AccountDirectory& accounts_;
  std::unordered_map<std::string, Account> users_;  // by their identifiers' texts
  ObjectPtr<IStorage> list_;
  std::uint32_t count_ = 0;
  std::uint32_t next_ = 0;
  std::optional<PrincipalFacts> current_;
};

}  // namespace oxu::security
