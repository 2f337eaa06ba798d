#include "network_services/auth/credentials.h"

#include <oxu/runtime/exception.h>

namespace network_services {
namespace {

void TraceDecrypting(oxu::TracerRef tracer) {
  oxu::Trace(tracer, oxu::kTraceInfo)
      << "httpcli GetPlaintextAuth: using IMemoryCryptor and encryptedUserName, encryptedPassword";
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
    return {oxu::wstring_t(cryptor->DecryptWideString(auth.encryptedUserName)),
            cryptor->DecryptWideString(auth.encryptedPassword)};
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
  return {oxu::wstring_t(Widened(cryptor->DecryptString(encrypted_user_name))),
          Widened(cryptor->DecryptString(encrypted_password))};
}

bool HasCredentials(oxu::IMemoryCryptor* cryptor, const ProxyAuthentication& auth) {
  return !auth.userName.empty() || (cryptor && !auth.encryptedUserName.empty() &&
                                    !cryptor->DecryptWideString(auth.encryptedUserName).empty());
}

}  // namespace network_services
