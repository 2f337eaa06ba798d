#include "security_services/account_lookup.h"

#include <oxu/runtime/text/text_convert.h>

namespace oxu::security {

wstring_t JoinName(wstring_view_t name, wstring_view_t domain) {
  return domain.empty() ? wstring_t(name) : wstring_t(domain) + u"\\" + name;
}

result_t GetPrincipalIdByName(AccountDirectory& accounts, wstring_view_t joined_name,
                              Account* account) {
  if (joined_name.empty()) return eInvalidArgument;
  const std::string name = Narrow(joined_name);
  platform::Error error = accounts.FindByName(name, account);
  if (!error && !joined_name.contains(u'\\') &&
      (account->use == Account::kDomain || account->use == Account::kComputer)) {
    error = accounts.FindByName(name + '\\' + name, account);
  }
  return Win32ErrorToResult(error);
}

result_t PrincipalTypeOf(const Account& account, std::uint32_t* type) {
  switch (account.use) {
    case Account::kUser:
      *type = kPrincipalUser;
      return sOk;
    case Account::kGroup:
    case Account::kAlias:
    case Account::kWellKnownGroup:
      *type = kPrincipalGroup;
      return sOk;
    default:
      return eNotFound;
  }
}

result_t ConvertNetApiStatus(std::uint32_t status) {
  switch (status) {
    case platform::kServerUnavailable:
    case platform::kGroupNotFound:
    case platform::kUserNotFound:
      return eNotFound;
    case platform::kBadAccountName:
    case 2351:  // no name of a computer
      return eInvalidArgument;
    case 2203:  // a malformed password
    case platform::kPasswordRefused:
      return ePasswordInvalid;
    case platform::kGroupExists:
    case platform::kUserExists:
      return eAlreadyExists;
    case 2226:  // for the primary domain controller only
    case platform::kGroupIsPrimary:
    case 2452:  // the last administrator
      return eUnspecified;
  }
  return Win32ErrorToResult(status);
}

std::string Narrow(wstring_view_t name) { return std::string(text::ToUtf8(name)); }

}  // namespace oxu::security
