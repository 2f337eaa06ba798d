// A host with the module, and requests through its public interfaces in a line each.
#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <functional>
#include <future>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include <oxu/host/host.h>
#include <oxu/network_services/http/http_client_factory.h>
#include <oxu/network_services/proxy/proxy_settings_provider.h>

#include "support/ca/test_ca.h"
#include "support/collecting_tracer.h"
#include "support/servers/nginx.h"
#include "support/servers/scripted_server.h"
#include "support/wait_for.h"

namespace network_services::http_client {

using namespace oxu;

// A body in memory, which a test may look at while it is written.
class TextIO : public Implements<IIO> {
 public:
  explicit TextIO(std::string text = {}) : text_(std::move(text)) {}
  std::string text() const;

  result_t Read(void* buffer, std::uint32_t size, std::uint32_t* read) override;
  result_t Write(const void* data, std::uint32_t size, std::uint32_t* written) override;
  result_t Seek(SeekOrigin origin, std::int64_t offset, std::uint64_t* position) override;
  result_t GetPosition(std::uint64_t* position) override;
  result_t GetSize(std::uint64_t* size) override;
  result_t SetSize(std::uint64_t size) override;
  result_t Flush() override { return sOk; }

  std::uint32_t most_at_once = 0xFFFFFFFF;
  result_t failure = sOk;  // of reads and writes

 private:
  mutable std::mutex mutex_;
  std::string text_;
  std::size_t position_ = 0;
};

using Headers = std::vector<std::pair<std::string, std::string>>;

struct Answer {
  std::optional<std::string> Header(std::string_view name) const;  // in any case of letters

  result_t result = eNotInitialized;
  int status = 0;
  std::string body = {};
  std::string content_type = {};
  Headers headers = {};
  std::string redirect_url = {};
  std::string effective_url = {};
  std::string connection = {};  // "host endpoint", as it was told before the result
};

// A request's callback in the three newer forms.
class Outcome : public Implements<IHttpRequestCallbackA, IHttpRequestCallbackB,
                                  IHttpRequestCallbackC, IExtendedRequestInfoCallback> {
 public:
  result_t RequestCompleted(result_t result, const HttpResponseView* response) override;
  result_t OnExtendedRequestInfo(const ConnectionInfo* connection) override;

  bool HasCompleted() const { return calls_ > 0; }
  int calls() const { return calls_; }
  // Waits for it. Fails the test when it doesn't come.
  Answer Get();

  ObjectPtr<TextIO> output = MakeObject<TextIO>();
  std::function<void()> inside_callback;

 private:
  std::atomic<int> calls_ = 0;
  Answer answer_;
  std::promise<void> completed_;
  std::shared_future<void> completion_ = completed_.get_future();
};

struct Ask {
  RequestType type = RequestType::kGet;
  std::optional<std::string> body = {};
  Headers headers = {};
  std::uint32_t redirects = 0;
  std::uint32_t timeout_ms = 0;
  const char* accept_encoding = "";
  HttpAuthorizationView authorization = {};
  const char* address = nullptr;
  std::uint32_t options = 0;
  ObjectPtr<IIO> input = {};        // in place of `body`
  ObjectPtr<Outcome> outcome = {};  // in place of a new one
};

struct Pending {
  // Waits for the callback and for the operation.
  Answer Get() const;

  ObjectPtr<Outcome> outcome;
  ObjectPtr<IHttpAsyncOperation2> operation;
  result_t started;
};

using Client = ObjectPtr<IHttpRequestSender4>;

Pending Start(const Client& client, const std::string& url, const Ask& ask = {});
inline Answer Send(const Client& client, const std::string& url, const Ask& ask = {}) {
  return Start(client, url, ask).Get();
}

std::string RandomBytes(std::size_t count);

// Servers' scripts.
ScriptedServer::Script AnswerWith(int status, std::string body = {}, std::string headers = {});
void Stall(ScriptedServer::Connection& peer);

struct Stack {
  const char* name;
  FactoryClass factory;             // of the current interfaces
  FactoryClass deprecated_factory;  // of IHttpClient
};

inline constexpr Stack kLibcurl{"Libcurl", CLSID_AdvancedHttpClientFactoryForUpdaterOld,
                                CLSID_AdvancedHttpClientFactoryOld};
inline constexpr Stack kOwnStack{"OwnStack", CLSID_HttpClientFactoryPplImpl,
                                 CLSID_HttpClientFactoryPplImpl};

// Its end checks that no object of the module is left.
class ClientTest : public testing::Test {
 protected:
  explicit ClientTest(const Stack& stack = kLibcurl);
  ~ClientTest() override;

  bool OnLibcurl() const { return stack_.factory == kLibcurl.factory; }

  // Trusts root_ alone, and asks the system for addresses.
  HttpClientConfig Config() const;
  result_t TryMakeClient(const HttpClientConfig& config, Client& client);
  Client MakeClient(const HttpClientConfig& config);
  Client MakeClient() { return MakeClient(Config()); }
  ObjectPtr<IHttpClient> MakeOlderClient();

  // On loopback, with its credentials encrypted as the host's cryptor demands.
  ProxySettings ProxyAt(std::uint16_t port, ProxyAuthType type = kProxyAuthAny,
                        std::u16string_view user = {}, std::u16string_view password = {}) const;

  static Nginx::Options NginxWith(const TestCertificate& certificate, std::string directives = {});
  static ScriptedServer::Tls TlsWith(const TestCertificate& certificate);

  const Stack stack_;
  const TestCertificate root_ = TestCertificate::Root();
  const std::vector<std::uint8_t> root_der_ = root_.Der();
  const CertificateBlob root_blob_{root_der_, kCertificateDer};
  const ObjectPtr<CollectingTracer> tracer_ = MakeObject<CollectingTracer>();
  std::optional<host::Host> host_;
  ObjectPtr<IHttpClientFactory3> factory_;  // made with the first client
};

// What callers may rely on whichever stack they get. stacks.cpp names the stacks.
class EitherStack : public ClientTest, public testing::WithParamInterface<Stack> {
 protected:
  EitherStack() : ClientTest(GetParam()) {}
};

// A result in a failure's message, by its name.
MATCHER_P(EndsWith, code, "ends with " + std::string(HttpsErrorText(code))) {
  *result_listener << "ends with " << HttpsErrorText(arg.result) << ", status " << arg.status;
  return arg.result == code;
}
MATCHER_P(HasStatus, status, "") {
  *result_listener << "ends with " << HttpsErrorText(arg.result) << ", status " << arg.status;
  return arg.result == sOk && arg.status == status;
}
inline void PrintTo(const Answer& answer, std::ostream* out) { *out << answer.body.substr(0, 80); }
inline void PrintTo(const Stack& stack, std::ostream* out) { *out << stack.name; }

}  // namespace network_services::http_client
