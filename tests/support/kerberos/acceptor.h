// The server's side of one exchange by NTLM or Negotiate, for the users of kerberos_realm.h.
#pragma once

#include <stdexcept>
#include <string>
#include <string_view>

#include <oxu/runtime/text/base64.h>

#include "platform/security/security_package.h"

class Acceptor {
 public:
  explicit Acceptor(oxu::platform::SecurityPackage package) {
    if (credentials_.AcquireForServer(package) != oxu::platform::kSecurityOk) {
      throw std::runtime_error("the server has no credentials");
    }
  }

  // Answers the client's token with its own, both in Base64.
  std::string Take(std::string_view token) {
    oxu::platform::SecurityToken received;
    oxu::platform::SecurityToken answer;
    oxu::text::Base64Decode(token, received);
    status_ = context_.Accept(credentials_, received, &answer);
    std::string text;
    oxu::text::Base64Encode(answer.data(), answer.size(), text);
    return text;
  }

  oxu::platform::SecurityStatus status() const { return status_; }

 private:
  oxu::platform::SecurityCredentials credentials_;
  oxu::platform::SecurityContext context_;
  oxu::platform::SecurityStatus status_ = oxu::platform::kContinueNeeded;
};
