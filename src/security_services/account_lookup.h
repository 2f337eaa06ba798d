// Between the names and identifiers of callers and the accounts of the system.
#pragma once

#include <cstdint>

#include <oxu/security_services/principals.h>

#include "platform/accounts/account_directory.h"

namespace oxu::security {

using platform::Account;
using platform::AccountDirectory;
using platform::Sid;

// "domain\name", or the name alone when there is no domain.
wstring_t JoinName(wstring_view_t name, wstring_view_t domain);

// The bare name of a computer or a domain stands for the account of that name in it.
result_t GetPrincipalIdByName(AccountDirectory& accounts, wstring_view_t joined_name,
                              Account* account);

// eNotFound for an account that is neither a user nor a group.
result_t PrincipalTypeOf(const Account& account, std::uint32_t* type);

// What the outcome of a change of accounts means to callers.
result_t ConvertNetApiStatus(std::uint32_t status);

// As the system takes names.
std::string Narrow(wstring_view_t name);

}  // namespace oxu::security
