#include "network_services/auth/authenticator.h"

#include <cstdio>

#include <oxu/runtime/exception.h>
#include <oxu/runtime/text/base64.h>

namespace network_services {
namespace {

namespace platform = oxu::platform;
namespace text = oxu::text;

std::string StatusText(platform::SecurityStatus status) {
  char number[11];
  std::snprintf(number, sizeof number, "0x%x", static_cast<unsigned>(status));
  return std::string("SECURITY_STATUS: ") + number;
}

std::string Encoded(const platform::SecurityToken& token) {
  std::string encoded;
  text::Base64Encode(token.data(), token.size(), encoded);
  return encoded;
}

platform::ExplicitUser ToExplicitUser(const PlaintextAuth& auth) {
  platform::ExplicitUser user;
  const oxu::string_t name = text::ToUtf8(auth.userName);
  user.name.assign(name.begin(), name.end());
  if (const std::size_t backslash = user.name.find('\\'); backslash != user.name.npos) {
    user.domain = user.name.substr(0, backslash);
    user.name.erase(0, backslash + 1);
  }
  oxu::ThrowIfFailed(text::ConvertEx<text::Utf16CharConverter, text::Utf8CharConverter>(
      auth.password, user.password));
  return user;
}

}  // namespace

platform::SecurityCredentials MakeNtlmCredentialsHandleInCurrentUser(oxu::TracerRef tracer,
                                                                     const PlaintextAuth& auth,
                                                                     bool negotiate) {
  const auto package =
      negotiate ? platform::SecurityPackage::kNegotiate : platform::SecurityPackage::kNtlm;
  if (!auth.userName.empty()) {
    oxu::Trace(tracer, oxu::kTraceDebug) << "MakeNtlmCredentialsHandleInCurrentUser with creds";
    return {package, ToExplicitUser(auth)};
  }
  platform::SecurityCredentials credentials;
  if (const platform::SecurityStatus status = credentials.AcquireForCurrentUser(package)) {
    oxu::ThrowCheckFailedWithMessage("Can't make NTLM creds with result: " + StatusText(status));
  }
  return credentials;
}

TwoStepAuthenticatorHelper::TwoStepAuthenticatorHelper(oxu::TracerRef tracer,
                                                       const PlaintextAuth& auth, bool negotiate,
                                                       const ImpersonationHelper& impersonation)
    : negotiate_(negotiate) {
  ScopedImpersonator as_user(impersonation);
  credentials_ = MakeNtlmCredentialsHandleInCurrentUser(tracer, auth, negotiate);
  as_user.Revert();
  if (!credentials_.is_valid()) {
    oxu::ThrowCheckFailedWithMessage(
        "Credentials handle is invalid. Can't create TwoStepAuthenticatorHelper");
  }
}

std::string TwoStepAuthenticatorHelper::FirstStep(oxu::string_view_t service_class,
                                                  oxu::string_view_t host) {
  if (context_.is_begun()) {
    oxu::ThrowCheckFailedWithMessage("First step of authentication was already called");
  }
  target_.assign(service_class.begin(), service_class.end());
  if (!service_class.empty() || !host.empty()) target_.append("/").append(host.begin(), host.end());

  platform::SecurityToken token;
  const platform::SecurityStatus status =
      context_.Initiate(credentials_, target_, context_.kUnprotected, {}, &token);
  if (status != platform::kSecurityOk && status != platform::kContinueNeeded) {
    Fail("Can't do first step of authentication with result: ", status);
  }
  return Encoded(token);
}

std::string TwoStepAuthenticatorHelper::SecondStep(oxu::string_view_t challenge) {
  if (!context_.is_begun()) {
    oxu::ThrowCheckFailedWithMessage(
        "First step should be successfull before second step of authentication");
  }
  platform::SecurityToken received;
  text::Base64Decode({challenge.data(), challenge.size()}, received);

  platform::SecurityToken token;
  const platform::SecurityStatus status =
      context_.Initiate(credentials_, target_, context_.kUnprotected, received, &token);
  // Where Negotiate has chosen NTLM, all that it still awaits is the server's acknowledgement.
  const bool said_all = negotiate_ && status == platform::kContinueNeeded && !token.empty();
  if (status != platform::kSecurityOk && !said_all) {
    Fail("Can't do second step of authentication with result: ", status);
  }
  return Encoded(token);
}

void TwoStepAuthenticatorHelper::Fail(const char* what, platform::SecurityStatus status,
                                      oxu::SourcePosition at) const {
  const std::string& reason = context_.reason();
  oxu::ThrowCheckFailedWithMessage(
      what + StatusText(status) + (reason.empty() ? "" : " (" + reason + ")"), at);
}

oxu::string_view_t GetAuthChallengeToken(std::span<const http_client::HttpHeaderItem> headers,
                                         oxu::string_view_t name, bool negotiate) {
  const std::string_view scheme = negotiate ? "Negotiate " : "NTLM ";
  for (const auto& header : headers) {
    const std::string_view value(header.Value.data(), header.Value.size());
    if (text::EqualsIgnoreCaseAscii(header.Name, name) && value.starts_with(scheme)) {
      return value.substr(scheme.size());
    }
  }
  return {};
}

}  // namespace network_services
