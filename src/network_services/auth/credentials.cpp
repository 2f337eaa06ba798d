#include "network_services/auth/credentials.h"

#include <oxu/runtime/exception.h>

namespace network_services {
namespace {

void TraceDecrypting(oxu::TracerRef tracer) {
  oxu::Trace(tracer, oxu::kTraceInfo)
      << "httpcli GetPlaintextAuth: using IMemoryCryptor and encryptedUserName, encryptedPassword";
}

// The module's cryptor has no code for what another process has encrypted.
template <class Text>
Text Open(oxu::IMemoryCryptor& cryptor, Text (oxu::IMemoryCryptor::*decrypt)(oxu::byte_range_t),
          oxu::byte_range_t block) {
  try {
    return (cryptor.*decrypt)(block);
  } catch (const oxu::exception& error) {
    if (error.GetResultCode() != oxu::eExceptionWithoutResult) throw;
    throw oxu::ResultCodeException(oxu::ePasswordInvalid,
                                   u"The IMemoryCryptor can't open the credentials");
  }
}

oxu::secure_wstring_t OpenWide(oxu::IMemoryCryptor& cryptor, oxu::byte_range_t block) {
  return Open(cryptor, &oxu::IMemoryCryptor::DecryptWideString, block);
}

oxu::secure_wstring_t Widened(const oxu::secure_string_t& text) {
  oxu::secure_wstring_t wide;
  oxu::ThrowIfFailed(
      oxu::text::ConvertEx<oxu::text::Utf8CharConverter, oxu::text::Utf16CharConverter>(text,
                                                                                        wide));
  return wide;
}

}  // namespace

PlaintextAuth GetPlaintextAuth(oxu::TracerRef tracer, oxu::IMemoryCryptor* cryptor,
                               const ProxyAuthentication& auth) {
  // A record that names its user only in the clear would turn into the current user.
  if (cryptor && (!auth.encryptedUserName.empty() || auth.userName.empty())) {
    TraceDecrypting(tracer);
    return {oxu::wstring_t(OpenWide(*cryptor, auth.encryptedUserName)),
            OpenWide(*cryptor, auth.encryptedPassword)};
  }
  oxu::Trace(tracer, oxu::kTraceInfo)
      << "httpcli GetPlaintextAuth: using plaintext userName, password";
  return {auth.userName, oxu::secure_wstring_t(oxu::wstring_view_t(auth.password))};
}

PlaintextAuth GetPlaintextAuth(oxu::TracerRef tracer, oxu::IMemoryCryptor* cryptor,
                               oxu::byte_range_t encrypted_user_name,
                               oxu::byte_range_t encrypted_password) {
  if (!cryptor) oxu::ThrowCheckResultFailed(oxu::eNotSupported);
  TraceDecrypting(tracer);
  const auto open = [&](oxu::byte_range_t block) {
    return Widened(Open(*cryptor, &oxu::IMemoryCryptor::DecryptString, block));
  };
  return {oxu::wstring_t(open(encrypted_user_name)), open(encrypted_password)};
}

bool HasCredentials(oxu::IMemoryCryptor* cryptor, const ProxyAuthentication& auth) {
  return !auth.userName.empty() || (cryptor && !auth.encryptedUserName.empty() &&
                                    !OpenWide(*cryptor, auth.encryptedUserName).empty());
}

bool HaveSameCredentials(oxu::IMemoryCryptor* cryptor, const ProxyAuthentication& a,
                         const ProxyAuthentication& b) {
  const auto open = [&](const ProxyAuthentication& auth) {
    return HasCredentials(cryptor, auth) ? GetPlaintextAuth(nullptr, cryptor, auth)
                                         : PlaintextAuth();
  };
  const PlaintextAuth first = open(a), second = open(b);
  return first.userName == second.userName && first.password == second.password;
}

}  // namespace network_services
