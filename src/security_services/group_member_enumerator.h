// The members of a group of this computer.
#pragma once

#include <string>
#include <vector>

#include "oxu/runtime/object/object.h"
#include "security_services/account_lookup.h"

namespace oxu::security {

class GroupMemberEnumerator : public ObjectBase, public Implements<IPrincipalEnumerator> {
 public:
  // Empty until the first Reset.
  GroupMemberEnumerator(IServiceLocator* locator, AccountDirectory& accounts, std::string group,
                        std::uint32_t filter)
      : ObjectBase(locator), accounts_(accounts), group_(std::move(group)), filter_(filter) {}

  result_t GetCurrent(IPrincipal** out) override;
  result_t MoveNext() override;
  // Reads the members anew.
  result_t Reset() override;

 private:
  AccountDirectory& accounts_;
  const std::string group_;
  const std::uint32_t filter_;
  std::vector<Account> members_;
  std::size_t next_ = 0;
  ObjectPtr<IPrincipal> current_;
};

}  // namespace oxu::security
