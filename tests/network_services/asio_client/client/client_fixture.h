// A client on services that the test can look into.
#pragma once

#include <future>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include <gmock/gmock.h>
#include <boost/asio/post.hpp>

#include <oxu/network_services/http/http_errors.h>

#include "network_services/asio_client/client/http_client.h"
#include "oxu/runtime/crypto/memory_cryptor.h"
#include "oxu/runtime/io/buffer_io.h"
#include "oxu/runtime/io/memory_io.h"
#include "oxu/runtime/trace/boundary.h"
#include "oxu/threading/io_context/io_context_thread_pool.h"
#include "support/ca/test_ca.h"
#include "support/failing_memory/failing_memory.h"
#include "support/kerberos/kerberos_realm.h"
#include "support/servers/scripted_server.h"
#include "support/test_services.h"

namespace network_casablanca {

using namespace oxu;
using namespace network_services;
using testing::ElementsAre;
using testing::StartsWith;
using Peer = ScriptedServer::Connection;
using Seen = ScriptedServer::Request;

inline std::string Std(string_view_t text) { return {text.begin(), text.end()}; }

// Filled on the I/O thread, read by the test.
template <class Item>
class Log {
 public:
  void Add(Item item) {
    const std::lock_guard guard(mutex_);
    items_.push_back(std::move(item));
  }
  std::vector<Item> Take() {
    const std::lock_guard guard(mutex_);
    return std::exchange(items_, {});
  }

 private:
  std::mutex mutex_;
  std::vector<Item> items_;
};

struct Outcome {
  result_t result = sOk;
  int status = 0;
  std::string body;
  HttpResponse response;
};

class ClientFixture : public testing::Test {
 protected:
  // A request that is under way.
  class Fetching {
   public:
    Fetching(ClientFixture& test, RequestSettings request, const CancellationToken& stop) {
      const auto output = MakeObject<BufferIO>();
      output->Init(*body_);
      request.body.output = CreateIioOutputStream(output.get(), test.io_->GetScheduler());
      task_ = test.client().AddRequest(std::move(request), stop);
    }

    Outcome Wait() const {
      Outcome outcome;
      outcome.result = Guarded([&] {
        outcome.response = GetResult(task_);
        outcome.status = outcome.response->statusCode;
        GetResult(outcome.response->bodyDone);
      });
      outcome.body.assign(body_->begin(), body_->end());
      return outcome;
    }

   private:
    std::unique_ptr<bytes_t> body_ = std::make_unique<bytes_t>();
    Task<HttpResponse> task_;
  };

  ClientFixture() { settings_.caCertificates = {&root_blob_, &root_blob_ + 1}; }

  // Made from the settings as they are at its first use.
  HttpClient& client() {
    if (!client_) client_ = CreateHttpClient(services_.locator.get(), io_, settings_);
    return *client_;
  }

  Fetching Start(RequestSettings request, const CancellationToken& stop = {}) {
    return {*this, std::move(request), stop};
  }
  Outcome Fetch(RequestSettings request) { return Start(std::move(request)).Wait(); }
  Outcome Fetch(const std::string& url) { return Fetch(Get(url)); }

  static RequestSettings Get(const std::string& url) { return {RequestType::kGet, url}; }
  RequestSettings Put(const std::string& url, ObjectPtr<IIO> body) {
    RequestSettings request(RequestType::kPut, url);
    request.body.input = CreateIioInputStream(body.get(), io_->GetScheduler());
    return request;
  }
  RequestSettings Put(const std::string& url, std::string body) {
    return Put(url, MakeObject<MemoryIO>(std::move(body)));
  }

  // Gives the host a cryptor.
  HttpAuthorization Credentials(ProxyAuthType type, const char* user, const char* password) {
    const ObjectPtr<IMemoryCryptor> cryptor = MakeObject<MemoryCryptor>(nullptr);
    services_.locator->Set(cryptor);
    return {type, cryptor->EncryptString(user), cryptor->EncryptString(password)};
  }

  ScriptedServer::Tls Tls(const CertificateOptions& options = {}) const {
    const TestCertificate certificate = root_.Issue(options);
    return {certificate.ChainPem(), certificate.KeyPem()};
  }

  static ScriptedServer::Script Always(std::string answer) {
    return AnswerRequests([answer](const Seen&) { return answer; });
  }
  static std::string Redirect(const std::string& location, int status = 302) {
    return HttpAnswer(status, "moved", "Location: " + location + "\r\n");
  }

  // Has an allocation of the I/O thread fail, after that many. Gives how many were left before that
  // one, and less than 0 when it has failed.
  int LetFail(int after) {
    std::promise<int> former;
    boost::asio::post(io_->GetIoContext(),
                      [&] { former.set_value(std::exchange(allocations_left, after)); });
    return former.get_future().get();
  }

  // Which of its three messages an NTLM header carries; 0 for none.
  static int NtlmMessage(const std::optional<std::string>& value) {
    if (value && value->starts_with("NTLM TlRMTVNTUAAB")) return 1;
    return value && value->starts_with("NTLM TlRMTVNTUAAD") ? 3 : 0;
  }
  // A second message: the target "D", a nonce, and the names of a domain and a computer.
  static constexpr char kNtlmChallenge[] =
      "NTLM TlRMTVNTUAACAAAAAgACADgAAAAFgomiMDEyMzQ1NjcAAAAAAAAAABAAEAA6"
      "AAAABgIAAAAAAA9EAAIAAgBEAAEAAgBTAAAAAAA=";

  const NtlmUsers no_current_user_{""};
  TestServices services_;
  const std::shared_ptr<IoContextThreadPool> io_ =
      CreateIoContextThreadPool(services_.locator.get(), u"test");
  const TestCertificate root_ = TestCertificate::Root();
  const std::vector<std::uint8_t> root_der_ = root_.Der();
  const CertificateBlob root_blob_{root_der_};
  HttpClientSettings settings_;
  std::shared_ptr<HttpClient> client_;
};

}  // namespace network_casablanca
