// NTLM and Negotiate for a host that speaks HTTP itself, and the host's say in whose credentials
// the module uses.
#pragma once

#include <oxu/runtime/class_id.h>
#include <oxu/runtime/crypto.h>
#include <oxu/runtime/object.h>
#include <oxu/runtime/text/basic_string.h>
#include <oxu/runtime/value/range.h>

namespace network_services {

// One exchange, for one thread at a time. Tokens are in Base64, without the name of the scheme.
struct IHttpAuthenticator : oxu::Interface<0x371F56BA> {
  virtual oxu::result_t GetInitialToken(oxu::string_t* token) = 0;
  virtual oxu::result_t ProcessChallenge(oxu::range_t<const char*> challenge,
                                         oxu::string_t* response) = 0;
};

struct IHttpAuthProvider : oxu::Interface<0x34D95390> {
  // `user` is "DOMAIN\user", a bare name, or empty for the credentials that the current user has.
  // The password is wide text, encrypted by the IMemoryCryptor. With Negotiate the call may wait
  // for the Kerberos server.
  virtual oxu::result_t CreateAuthenticator(oxu::range_t<const char16_t*> user,
                                            oxu::byte_range_t encrypted_password, bool negotiate,
                                            oxu::range_t<const char*> service_class,
                                            oxu::range_t<const char*> host,
                                            IHttpAuthenticator** authenticator) = 0;
};

// Its authenticators need IMemoryCryptor, and use IUserImpersonator or ITokenProvider.
inline constexpr oxu::DirectClass CLSID_HttpAuthProvider{0x13F7059B};

// An optional service of the host: makes the calling thread act for the user whose credentials
// shall be taken, and ends that.
struct IUserImpersonator : oxu::Interface<0x7BD1C982> {
  virtual oxu::result_t Impersonate() = 0;
  virtual oxu::result_t Revert() = 0;
};

struct IUserToken : oxu::Interface<oxu::IObject::Id> {
  virtual oxu::result_t Impersonate() = 0;
};

struct IImpersonationReverter : oxu::Interface<oxu::IObject::Id> {
  virtual oxu::result_t Revert() = 0;
};

// The same in two objects; used when there is no IUserImpersonator.
struct ITokenProvider : oxu::Interface<0xE5DB9697> {
  virtual oxu::result_t GetUserToken(IUserToken** token) = 0;
  virtual oxu::result_t Reserved4() = 0;
  virtual oxu::result_t Reserved5() = 0;
  virtual oxu::result_t GetReverter(IImpersonationReverter** reverter) = 0;
};

}  // namespace network_services
