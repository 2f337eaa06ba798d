#include "network_services/asio_client/client/auth/token_exchange.h"

#include <string>

#include <oxu/runtime/text/base64.h>

#include "network_services/http/secret_memory.h"
#include "oxu/runtime/sync/thread.h"
#include "oxu/threading/io_context/task.h"

namespace network_casablanca {

using namespace oxu;

namespace {

// Each of its messages bears this name, also inside those of Negotiate.
bool IsNtlm(string_view_t token) {
  std::string bytes;
  text::Base64Decode({token.data(), token.size()}, bytes);
  return bytes.find("NTLMSSP") != bytes.npos;
}

}  // namespace

TokenExchange::TokenExchange(const Parameters& parameters)
    : negotiate_(parameters.negotiate),
      authenticator_(parameters.tracer, parameters.credentials, negotiate_,
                     parameters.impersonation),
      token_(authenticator_.FirstStep("HTTP", parameters.host)),
      is_ntlm_(IsNtlm(token_)) {}

Step<std::unique_ptr<TokenExchange>> TokenExchange::Begin(const Parameters& parameters) {
  std::unique_ptr<TokenExchange> exchange;
  const Completion<> made;
  const Thread thread([&exchange, &parameters, made] {
    try {
      exchange = std::make_unique<TokenExchange>(parameters);
      made.Set();
    } catch (...) {
      made.Fail(std::current_exception());
    }
  });
  co_await made.GetTask();
  co_return std::move(exchange);
}

bool TokenExchange::TakeChallenge(const Headers& headers, string_view_t name) {
  const string_view_t challenge =
      network_services::GetAuthChallengeToken(headers, name, negotiate_);
  if (stage_ != Stage::kOffering || challenge.empty()) return false;
  token_ = challenge;
  stage_ = Stage::kChallenged;
  return true;
}

void TokenExchange::AddHeader(Headers& headers, string_view_t name) {
  if (stage_ == Stage::kDone) return;
  if (stage_ == Stage::kChallenged) {
    stage_ = Stage::kDone;
    token_ = authenticator_.SecondStep(token_);
  }
  if (token_.empty()) return;
  string_t value(negotiate_ ? "Negotiate " : "NTLM ",
                 network_services::http_client::SecretMemory());
  value += token_;
  headers.push_back({string_t(name), std::move(value)});
}

}  // namespace network_casablanca
