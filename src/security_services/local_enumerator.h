// The groups of this computer, and then its users.
#pragma once

#include <vector>

#include "oxu/runtime/object/object.h"
#include "security_services/account_lookup.h"

namespace oxu::security {

class LocalEnumerator : public ObjectBase, public Implements<IPrincipalEnumerator> {
 public:
  LocalEnumerator(IServiceLocator* locator, AccountDirectory& accounts, std::uint32_t filter);

  result_t GetCurrent(IPrincipal** out) override;
  result_t MoveNext() override;
  // Reads the accounts anew.
  result_t Reset() override;

 private:
  // sFalse when none is left.
  result_t ReadNextList();

  AccountDirectory& accounts_;
  const std::uint32_t filter_;
  std::uint32_t unread_ = 0;  // of the filter
  std::vector<Account> list_;
  std::size_t next_ = 0;  // the current entry is the one before it
};

}  // namespace oxu::security
