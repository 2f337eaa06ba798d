// Both HTTP clients against servers on loopback: one large download from nginx beside the curl
// command, and many small requests to nghttpd beside h2load, which shows the limit.
#include <sys/resource.h>

#include <cstdlib>
#include <fstream>
#include <semaphore>
#include <string>

#include <benchmark/benchmark.h>

#include <oxu/host/host.h>
#include <oxu/network_services/http/http_client_factory.h>

#include "support/ca/test_ca.h"
#include "support/collecting_tracer.h"
#include "support/servers/nginx.h"

namespace {

using namespace oxu;
using namespace network_services;
using namespace network_services::http_client;

// Times large downloads and bursts of small requests, through clients made by IHttpClientFactory3
// and through outside commands. GetServers starts nginx and nghttpd on its first call, and the
// benchmarks share them until the process ends. Client::Get is the common path of the module's
// runs: it sends through SendRequestAsync, while the semaphore of a Window limits how many
// requests are under way and its callback counts failures. The servers have to exist before a
// Client, which takes its trusted certificate from them.
constexpr std::uint64_t kLargeSize = 5ull << 30;
constexpr int kRequests = 10'000;
constexpr int kAtATime = 50;

// kTls and kTlsHttp2 lead to the same https address and differ only in the HTTP version that is
// asked for.
enum Protocol { kPlain, kTls, kTlsHttp2 };

struct Servers {
  Servers() {
    nginx.Serve("small", std::string(1000, 'x'));
    nginx.Serve("large", "");
    // resize_file needs a file that exists, so the empty one is served first. The hole reads as
    // 5,368,709,120 zero bytes and takes next to no room on the disk.
    std::filesystem::resize_file(nginx.folder().path() / "www/large", kLargeSize);  // one hole
    // Or whoever comes first pays for bringing it into the system's cache.
    std::ifstream(nginx.folder().path() / "www/large").ignore(kLargeSize);
  }

  std::string LargeUrl(Protocol protocol) const {
    return protocol == kPlain ? nginx.HttpUrl("/large") : nginx.HttpsUrl("/large");
  }
  // This goes to nghttpd and not to nginx, but finds the same file, because the www folder of
  // nginx is also the document root of nghttpd.
  std::string SmallUrl() const { return "https://127.0.0.1:" + port.text() + "/small"; }

  // The order of these members matters: each is built from those above it. nginx needs the
  // certificate, the key files need nginx's folder, and nghttpd needs folder, files and port. They
  // are destroyed in reverse, so nghttpd ends before the folder's owner does.
  const TestCertificate certificate = TestCertificate::SelfSigned();
  const Nginx nginx{{.certificates = certificate.ChainPem(), .key = certificate.KeyPem()}};
  const TestCertificate::Files files = certificate.WriteFiles(nginx.folder().path(), "server");
  const ReservedPort port;
  const ServerProcess nghttpd{{"nghttpd", "-a", "127.0.0.1", "-d", nginx.folder().path() / "www",
                               port.text(), files.key, files.chain},
                              port};
};

// The first caller waits here until the servers run. The benchmarks call it before their timed
// loops as well, so the start is not measured.
const Servers& GetServers() {
  static const Servers servers;
  return servers;
}

// Lets a number of requests run at a time, and counts those that went wrong.
class Window : public Implements<IHttpRequestCallbackC> {
 public:
  explicit Window(int size) : free(size) {}

  result_t RequestCompleted(result_t result, const HttpResponseView* response) override {
    // A failed result ends the test before response is read. An answer with a status other than
    // 200 counts as a failure too.
    if (Failed(result) || response->statusCode != 200) ++failures;
    // The slot is given back after the failure is counted, since Get reads failures as soon as it
    // has all the slots.
    free.release();
    return sOk;
  }

  std::counting_semaphore<> free;
  std::atomic<int> failures = 0;
};

class Client {
 public:
  Client(FactoryClass factory, Protocol protocol) {
    const std::string pem = GetServers().certificate.Pem();
    const auto* const text = reinterpret_cast<const std::uint8_t*>(pem.data());
    const CertificateBlob root{{text, text + pem.size()}, kCertificatePem};
    HttpClientConfig config;
    // The range of one element points at root, which in turn is made from pem, so both have to
    // live until CreateHttpClientEx has returned.
    config.caCertificates = {&root, &root + 1};
    config.httpProtocolVersion = protocol == kTlsHttp2 ? kHttp2 : kHttp11;
    config.multiplexingSupport = 1;
    config.proxySettings = ProxySettings();
    ThrowIfFailed(
        host_.Make<IHttpClientFactory3>(factory)->CreateHttpClientEx(config, client_.Ref()));
  }

  // Whether all went well. The bodies are thrown away.
  bool Get(const std::string& url, int count, int at_a_time) {
    const auto window = MakeObject<Window>(at_a_time);
    for (int i = 0; i < count; ++i) {
      // This blocks while at_a_time requests are under way. With 10,000 requests and 50 slots, the
      // first 50 pass at once and the next one waits for a callback.
      window->free.acquire();
      ThrowIfFailed(client_->SendRequestAsync(url, HttpRequestParamsView(), RequestType::kGet,
                                              nullptr, nullptr, window.get(), nullptr));
    }
    // Once all slots are back, no callback is outstanding and failures is final. This also holds
    // when count is smaller than at_a_time, as unused slots are simply taken.
    for (int i = 0; i < at_a_time; ++i) window->free.acquire();
    return window->failures == 0;
  }

 private:
  // The host is declared before the client, so that it is destroyed after it.
  host::Host host_{{.tracer = MakeObject<CollectingTracer>(kTraceCritical)}};
  ObjectPtr<IHttpRequestSender4> client_;
};

void Download(benchmark::State& state, FactoryClass factory, Protocol protocol) {
  Client client(factory, protocol);
  for (auto _ : state) {
    if (!client.Get(GetServers().LargeUrl(protocol), 1, 1)) state.SkipWithError("it failed");
  }
  state.SetBytesProcessed(state.iterations() * kLargeSize);
  rusage usage{};
  getrusage(RUSAGE_SELF, &usage);
  // On Linux ru_maxrss is in kilobytes. It is the peak of the whole process since its start, so
  // earlier benchmarks count as well, but the curl command, a process of its own, does not.
  state.counters["peak_MB"] = usage.ru_maxrss / 1024;
}

void DownloadWithCurlCommand(benchmark::State& state, Protocol protocol) {
  // With -f an HTTP error becomes an exit code other than zero, which the check in the loop relies
  // on. -k makes curl accept the self-signed certificate, and --noproxy keeps proxies from the
  // environment out of the way.
  const std::string command = std::string("curl -sfk --noproxy '*' -o /dev/null ") +
                              (protocol == kTlsHttp2 ? "--http2 " : "--http1.1 ") +
                              GetServers().LargeUrl(protocol);
  for (auto _ : state) {
    if (std::system(command.c_str()) != 0) state.SkipWithError("it failed");
  }
  state.SetBytesProcessed(state.iterations() * kLargeSize);
}

void SmallRequests(benchmark::State& state, FactoryClass factory) {
  Client client(factory, kTlsHttp2);
  for (auto _ : state) {
    if (!client.Get(GetServers().SmallUrl(), kRequests, kAtATime))
      state.SkipWithError("some failed");
  }
  state.SetItemsProcessed(state.iterations() * kRequests);
}

void SmallRequestsWithH2load(benchmark::State& state) {
  // One connection, with as many requests and as many streams at a time as SmallRequests has. The
  // exit code of a pipeline is that of grep, so a run passes only if the summary has ' 0 failed';
  // the leading space keeps '10 failed' from matching.
  const std::string command = "LD_LIBRARY_PATH='" + PeersLibraries().string() + "' '" +
                              FindProgram("h2load").string() + "' -c1 -n" +
                              std::to_string(kRequests) + " -m" + std::to_string(kAtATime) + " " +
                              GetServers().SmallUrl() + " | grep -q ' 0 failed'";
  for (auto _ : state) {
    if (std::system(command.c_str()) != 0) state.SkipWithError("it failed");
  }
  state.SetItemsProcessed(state.iterations() * kRequests);
}

void Once(benchmark::internal::Benchmark* run) {
  // Wall-clock time is needed because much of the work is done by other processes, which the CPU
  // time of this thread would leave out.
  run->Iterations(1)->UseRealTime()->Unit(benchmark::kMillisecond);
}

constexpr FactoryClass kOwnStack = CLSID_HttpClientFactoryPplImpl;
constexpr FactoryClass kLibcurl = CLSID_AdvancedHttpClientFactoryForUpdaterOld;

BENCHMARK_CAPTURE(Download, own_stack_plain, kOwnStack, kPlain)->Apply(Once);
BENCHMARK_CAPTURE(DownloadWithCurlCommand, plain, kPlain)->Apply(Once);
BENCHMARK_CAPTURE(Download, own_stack_tls, kOwnStack, kTls)->Apply(Once);
BENCHMARK_CAPTURE(DownloadWithCurlCommand, tls, kTls)->Apply(Once);
BENCHMARK_CAPTURE(Download, own_stack_http2, kOwnStack, kTlsHttp2)->Apply(Once);
BENCHMARK_CAPTURE(DownloadWithCurlCommand, http2, kTlsHttp2)->Apply(Once);
BENCHMARK_CAPTURE(SmallRequests, own_stack, kOwnStack)->Apply(Once);
BENCHMARK_CAPTURE(SmallRequests, libcurl, kLibcurl)->Apply(Once);
BENCHMARK(SmallRequestsWithH2load)->Apply(Once);

}  // namespace
