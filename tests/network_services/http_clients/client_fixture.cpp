/*
 * Carries requests to a client made by the host's factory and turns what comes back into plain
 * values. Start makes parameters of an Ask, hands the client a TextIO for the output and an
 * Outcome for the callback, and returns a Pending. Outcome copies the response while the callback
 * runs and then fulfils a promise, for which Pending::Get waits before it waits for the operation.
 * ClientTest owns the host and the factory, and gives them up in that order's reverse before it
 * waits for the module's objects to go.
 */
#include "client_fixture.h"

#include <strings.h>

#include <random>
#include <thread>

namespace network_services::http_client {

namespace {

std::string ToText(TextRange text) { return {text.begin(), text.end()}; }

}  // namespace

std::string TextIO::text() const {
  const std::lock_guard lock(mutex_);
  return text_;
}

// At the end of the text copy gives 0, which tells the reader that the body is over. A small
// most_at_once makes the reader come back for the rest.
result_t TextIO::Read(void* buffer, std::uint32_t size, std::uint32_t* read) {
  const std::lock_guard lock(mutex_);
  if (Failed(failure)) return failure;
  *read = text_.copy(static_cast<char*>(buffer), std::min(size, most_at_once), position_);
  position_ += *read;
  return sOk;
}

result_t TextIO::Write(const void* data, std::uint32_t size, std::uint32_t* written) {
  const std::lock_guard lock(mutex_);
  if (Failed(failure)) return failure;
  *written = std::min(size, most_at_once);
  // Overwrites what is there and grows the text at its end: "xy" written at position 2 of "abc"
  // gives "abxy".
  text_.replace(position_, *written, static_cast<const char*>(data), *written);
  position_ += *written;
  return sOk;
}

result_t TextIO::Seek(SeekOrigin origin, std::int64_t offset, std::uint64_t* position) {
  const std::lock_guard lock(mutex_);
  position_ = offset + (origin == kSeekBegin ? 0 : origin == kSeekEnd ? text_.size() : position_);
  if (position) *position = position_;
  return sOk;
}

// Leaves the locking to Seek, since mutex_ can't be locked twice by one thread.
result_t TextIO::GetPosition(std::uint64_t* position) { return Seek(kSeekCurrent, 0, position); }

result_t TextIO::GetSize(std::uint64_t* size) {
  const std::lock_guard lock(mutex_);
  *size = text_.size();
  return sOk;
}

result_t TextIO::SetSize(std::uint64_t size) {
  const std::lock_guard lock(mutex_);
  text_.resize(size);
  return sOk;
}

std::optional<std::string> Answer::Header(std::string_view name) const {
  for (const auto& [key, value] : headers) {
    if (strcasecmp(key.c_str(), std::string(name).c_str()) == 0) return value;
  }
  return std::nullopt;
}

result_t Outcome::RequestCompleted(result_t result, const HttpResponseView* response) {
  // A second call fails the test but leaves answer_ alone, which the waiting thread may be reading
  // by then.
  if (++calls_ > 1) {
    ADD_FAILURE() << "completed twice";
    return sOk;
  }
  EXPECT_EQ(response != nullptr, result == sOk);
  answer_.result = result;
  answer_.body = output->text();
  if (response) {
    answer_.status = response->statusCode;
    answer_.content_type = ToText(response->contentType);
    answer_.redirect_url = ToText(response->redirectUrl);
    answer_.effective_url = ToText(response->effectiveUrl);
    for (const auto& [name, value] : response->headers) {
      answer_.headers.emplace_back(ToText(name), ToText(value));
    }
  }
  // Runs before the promise is fulfilled, so Get still waits meanwhile. The function is taken out
  // first, which drops what it has captured once it has run.
  if (inside_callback) std::exchange(inside_callback, nullptr)();
  completed_.set_value();
  return sOk;
}

result_t Outcome::OnExtendedRequestInfo(const ConnectionInfo* connection) {
  answer_.connection =
      ToText(connection->host) + " " + network::IpEndpointToString(connection->endpoint).c_str();
  return sOk;
}

Answer Outcome::Get() {
  if (completion_.wait_for(kPatience) == std::future_status::ready) return answer_;
  ADD_FAILURE() << "the request does not complete";
  // The empty answer has the result eNotInitialized, so a comparison with an expected result fails
  // too.
  return {};
}

Answer Pending::Get() const {
  if (Failed(started)) return {.result = started};
  const Answer answer = outcome->Get();
  // Without an answer in time the operation is cancelled, or the wait below could last as long
  // again.
  if (!outcome->HasCompleted()) operation->Cancel();
  EXPECT_EQ(operation->TimedWait(kPatience.count() * 1000), sOk);
  return answer;
}

Pending Start(const Client& client, const std::string& url, const Ask& ask) {
  std::vector<HttpHeaderView> headers;
  // These are views into ask, which must live until SendRequestAsync returns.
  for (const auto& [name, value] : ask.headers) headers.push_back({name, value});
  HttpRequestParamsView params;
  params.headers = headers;
  params.connectTimeout = params.requestTimeout = ask.timeout_ms;
  params.maxRedirectsCount = ask.redirects;
  params.acceptEncoding = ask.accept_encoding;
  params.authorization = ask.authorization;
  if (ask.address) params.endpoint = ip_endpoint_t(ParseIpAddressOrThrow(ask.address), 0);
  params.options = ask.options;

  // A body given as text lives in this local pointer, which is gone when Start returns; the
  // request has to hold its own reference.
  const ObjectPtr<IIO> input = ask.body ? MakeObject<TextIO>(*ask.body) : ask.input;
  Pending pending{ask.outcome ? ask.outcome : MakeObject<Outcome>(), nullptr, sOk};
  pending.started =
      client->SendRequestAsync(url, params, ask.type, input.get(), pending.outcome->output.get(),
                               pending.outcome.get(), pending.operation.Ref());
  return pending;
}

std::string RandomBytes(std::size_t count) {
  std::string bytes(count, 0);
  // The count is also the seed, so equal counts give equal bytes in each run and a failure can be
  // repeated.
  std::minstd_rand random(count);
  for (char& byte : bytes) byte = static_cast<char>(random());
  return bytes;
}

ScriptedServer::Script AnswerWith(int status, std::string body, std::string headers) {
  // Captures copies, as the script runs on after this call has returned.
  return AnswerRequests([=](const auto&) { return HttpAnswer(status, body, headers); });
}

void Stall(ScriptedServer::Connection& peer) {
  peer.ReadRequest();
  peer.WaitForClose();
}

ClientTest::ClientTest(const Stack& stack) : stack_(stack) {
  host_.emplace(host::HostOptions{.tracer = tracer_});
  tracer_->Echo(std::getenv("OXU_TEST_TRACE"));
  // Whatever the variables of the process say, no request leaves this machine.
  host_->Withhold(IProxySettingsProvider::Id);
  host_->Withhold(proxy_settings_provider::IProxySettingsProvider::Id);
}

ClientTest::~ClientTest() {
  const host::Module module;
  // Members would go only after this body, and the wait below would then wait for objects that
  // they still hold. Other threads may release theirs a little later, hence a wait and not a
  // single look.
  factory_.reset();
  host_.reset();
  WaitFor([&] { return module.CanUnload(); });
}

HttpClientConfig ClientTest::Config() const {
  HttpClientConfig config;
  // A range of one blob inside the fixture, so a configuration must not outlive its test.
  config.caCertificates = {&root_blob_, &root_blob_ + 1};
  config.dnsUsage = kDnsSystemResolver;
  return config;
}

result_t ClientTest::TryMakeClient(const HttpClientConfig& config, Client& client) {
  // Made only now, so that a test can first provide or withhold services of the host.
  if (!factory_) factory_ = host_->Make<IHttpClientFactory3>(stack_.factory);
  return factory_->CreateHttpClientEx(config, client.Ref());
}

Client ClientTest::MakeClient(const HttpClientConfig& config) {
  Client client;
  ThrowIfFailed(TryMakeClient(config, client));
  return client;
}

ObjectPtr<IHttpClient> ClientTest::MakeOlderClient() {
  ObjectPtr<IHttpClient> client;
  ThrowIfFailed(host_->Make<IDeprecatedHttpClientFactory>(stack_.deprecated_factory)
                    ->CreateHttpClient(client.Ref()));
  return client;
}

ProxySettings ClientTest::ProxyAt(std::uint16_t port, ProxyAuthType type, std::u16string_view user,
                                  std::u16string_view password) const {
  ProxySettings proxy;
  proxy.proxyHost = u"127.0.0.1";
  proxy.proxyPort = port;
  proxy.proxyAuth.authType = type;
  // Without a user both encrypted fields stay empty and the cryptor isn't needed.
  if (user.empty()) return proxy;
  const auto encrypt = [&](std::u16string_view text) {
    return host_->Get<IMemoryCryptor>()->EncryptWideString({text.data(), text.size()});
  };
  proxy.proxyAuth.encryptedUserName = encrypt(user);
  proxy.proxyAuth.encryptedPassword = encrypt(password);
  return proxy;
}

Nginx::Options ClientTest::NginxWith(const TestCertificate& certificate, std::string directives) {
  return {.certificates = certificate.ChainPem(),
          .key = certificate.KeyPem(),
          .directives = std::move(directives)};
}

ScriptedServer::Tls ClientTest::TlsWith(const TestCertificate& certificate) {
  return {certificate.ChainPem(), certificate.KeyPem()};
}

}  // namespace network_services::http_client
