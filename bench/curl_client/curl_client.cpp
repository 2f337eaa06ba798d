// The client on libcurl beside libcurl itself, against nginx on loopback. Each pair takes turns,
// and "ratio" is the module's speed over the other's.
#include <benchmark/benchmark.h>
#include <curl/curl.h>
#include <sys/resource.h>

#include <atomic>
#include <chrono>
#include <cstdlib>
#include <latch>

#include <oxu/host/host.h>
#include <oxu/network_services/http/http_client_factory.h>

#include "support/ca/test_ca.h"
#include "support/servers/nginx.h"

namespace {

using namespace oxu;
using namespace network_services;
using namespace network_services::http_client;

// Measures the module's client against libcurl used directly, in the same loop and on the same
// server. Each benchmark builds a Site, which holds nginx, the certificates and the client, and
// hands two callables to Compare. Caller drives the module as chains of requests, each sent from
// the callback of the one before; PlainMultiLoop keeps the same number under way on one thread
// with the multi interface. Both return the bytes that arrived, and Compare turns a wrong sum into
// an error.
constexpr std::uintmax_t kLargeSize = 5'000'000'000;
constexpr int kSmallRequests = 10'000;

struct Site {
  Site() {
    server.Serve("small", std::string(200, 'x'));
    server.Serve("large", "");
    std::filesystem::resize_file(server.folder().path() / "www/large", kLargeSize);  // all hole
    // libcurl takes proxies from these variables, and the curl command inherits them. They go
    // before the client is made and before a command runs, so that requests to loopback do not
    // leave by a proxy.
    for (const char* name : {"https_proxy", "HTTPS_PROXY", "all_proxy", "ALL_PROXY"})
      unsetenv(name);

    const std::vector<std::uint8_t> der = root.Der();
    const CertificateBlob ca{der, kCertificateDer};
    HttpClientConfig config;
    // The config only points at ca, so it has to stay alive during the call below.
    config.caCertificates = {&ca, &ca + 1};
    ThrowIfFailed(host.Make<IHttpClientFactory3>(CLSID_AdvancedHttpClientFactoryForUpdaterOld)
                      ->CreateHttpClientEx(config, client.Ref()));
  }

  // Each member is built from the ones above: root issues leaf, leaf gives the server its
  // certificate and key, and the server's folder takes the file with the root certificate.
  const TestCertificate root = TestCertificate::Root();
  const TestCertificate leaf = root.Issue();
  // nginx closes a connection after keepalive_requests requests. With one request at a time, a
  // single connection can carry all 10,000 of a run, and a million keeps new handshakes out of the
  // measurement.
  const Nginx server{{.certificates = leaf.ChainPem(),
                      .key = leaf.KeyPem(),
                      .directives = "access_log off; keepalive_requests 1000000;"}};
  const std::string ca_file = root.WriteFiles(server.folder().path(), "root").chain;
  host::Host host;
  ObjectPtr<IHttpRequestSender4> client;
};

// Sends the next request from the callback of the last, and counts the bytes of the answers.
class Caller : public Implements<IHttpRequestCallbackC, IIO> {
 public:
  Caller(const Site& site, std::string url, int requests)
      : client_(site.client), url_(std::move(url)), left_(requests), done_(requests) {}

  // Starts at_once chains, each of which goes on by itself from the callbacks. If there are fewer
  // requests than chains, the surplus calls of SendNext do nothing.
  std::uint64_t Run(int at_once) {
    while (at_once-- > 0) SendNext();
    done_.wait();
    return bytes_;
  }

  result_t RequestCompleted(result_t, const HttpResponseView*) override {
    // The next request is sent before the count goes down, because the last count_down lets Run
    // return, and its caller may then let go of this object. The result is ignored here: a failed
    // request shows up as missing bytes.
    SendNext();
    done_.count_down();
    return sOk;
  }
  result_t Write(const void*, std::uint32_t size, std::uint32_t* written) override {
    // The assignment comes first: the whole piece is reported as written, and then its size is
    // added. The sum is atomic, as pieces of different answers may come at the same time.
    bytes_ += * written = size;
    return sOk;
  }
  result_t Read(void*, std::uint32_t, std::uint32_t*) override { return eNotSupported; }
  result_t Seek(SeekOrigin, std::int64_t, std::uint64_t*) override { return eNotSupported; }
  result_t GetPosition(std::uint64_t*) override { return eNotSupported; }
  result_t GetSize(std::uint64_t*) override { return eNotSupported; }
  result_t SetSize(std::uint64_t) override { return eNotSupported; }
  result_t Flush() override { return sOk; }

 private:
  void SendNext() {
    // Each call takes one number, so two callbacks that race for the last request get 1 and 0, and
    // only the first of them sends. The counter may fall below zero.
    if (left_-- <= 0) return;
    if (Failed(
            client_->SendRequestAsync(url_, {}, RequestType::kGet, nullptr, this, this, nullptr))) {
      // A request that was never sent gets no callback, and the latch would keep Run waiting
      // forever.
      std::abort();
    }
  }

  const ObjectPtr<IHttpRequestSender4> client_;
  const std::string url_;
  std::atomic<int> left_;
  std::latch done_;
  std::atomic<std::uint64_t> bytes_ = 0;
};

// A new easy handle for each request, as the module has.
std::uint64_t PlainMultiLoop(CURLM* multi, const Site& site, const std::string& url, int at_once) {
  // A plain integer is enough, as libcurl calls the write function inside curl_multi_perform, on
  // this same thread.
  std::uint64_t bytes = 0;
  int started = 0;
  const auto start = [&] {
    if (started++ >= kSmallRequests) return;
    CURL* const easy = curl_easy_init();
    curl_easy_setopt(easy, CURLOPT_URL, url.c_str());
    curl_easy_setopt(easy, CURLOPT_CAINFO, site.ca_file.c_str());
    curl_easy_setopt(easy, CURLOPT_HTTP_VERSION, long{CURL_HTTP_VERSION_1_1});
    curl_easy_setopt(easy, CURLOPT_NOSIGNAL, 1L);
    curl_easy_setopt(easy, CURLOPT_WRITEDATA, &bytes);
    // libcurl passes 1 as the size of an element, so count alone is the number of bytes. The plus
    // turns the lambda into a function pointer, which a variadic function needs.
    curl_easy_setopt(
        easy, CURLOPT_WRITEFUNCTION, +[](char*, std::size_t, std::size_t count, void* sum) {
          *static_cast<std::uint64_t*>(sum) += count;
          // Any other number would make libcurl break off the transfer.
          return count;
        });
    curl_multi_add_handle(multi, easy);
  };
  while (at_once-- > 0) start();
  // The loop goes by finished, because count is overwritten with the running transfers by one call
  // and with the waiting messages by the other.
  for (int finished = 0, count = 0; finished < kSmallRequests;) {
    curl_multi_poll(multi, nullptr, 0, 1000, nullptr);
    curl_multi_perform(multi, &count);
    while (const CURLMsg* const message = curl_multi_info_read(multi, &count)) {
      // The handle is copied out first, since the message is no longer valid once the handle has
      // been removed.
      CURL* const easy = message->easy_handle;
      curl_multi_remove_handle(multi, easy);
      curl_easy_cleanup(easy);
      ++finished;
      // A new transfer takes the place of the finished one, which keeps at_once under way until
      // all have been started.
      start();
    }
  }
  return bytes;
}

// Both answer the bytes that they have received.
template <class Module, class Other>
void Compare(benchmark::State& state, std::uint64_t bytes, Module module, Other other) {
  const auto seconds = [&](auto run) {
    const auto start = std::chrono::steady_clock::now();
    if (run() != bytes) state.SkipWithError("bytes are missing");
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
  };
  double ours = 0, theirs = 0;
  for (auto _ : state) {
    theirs += seconds(other);
    const double elapsed = seconds(module);
    // Only the module's time becomes the time of the benchmark; the other's goes into the ratio
    // alone.
    state.SetIterationTime(elapsed);
    ours += elapsed;
  }
  rusage usage;
  getrusage(RUSAGE_SELF, &usage);
  // If the other took 6 seconds and the module 5, this gives 1.2: above 1 the module is faster.
  state.counters["ratio"] = theirs / ours;
  state.counters["peak_MB"] = usage.ru_maxrss / 1024.0;
}

void LargeDownloadBesideTheCurlCommand(benchmark::State& state) {
  const Site site;
  const std::string url = site.server.HttpsUrl("/large");
  const std::string command =
      "curl -sf --http1.1 -o /dev/null --cacert " + site.ca_file + " " + url;
  // A command that fails counts as 0 bytes, which Compare reports as an error.
  Compare(
      state, kLargeSize, [&] { return MakeObject<Caller>(site, url, 1)->Run(1); },
      [&] { return std::system(command.c_str()) == 0 ? kLargeSize : 0; });
}
BENCHMARK(LargeDownloadBesideTheCurlCommand)
    ->UseManualTime()
    ->Iterations(2)
    ->Unit(benchmark::kSecond);

void SmallRequestsBesideAMultiLoop(benchmark::State& state) {
  const Site site;
  const std::string url = site.server.HttpsUrl("/small");
  const int at_once = state.range(0);
  // It lives through all iterations, so its open connections can be used again, as those of the
  // module's client can.
  CURLM* const multi = curl_multi_init();
  // 200 bytes for each of 10,000 answers make 2,000,000 bytes on either side.
  Compare(
      state, 200 * kSmallRequests,
      [&] { return MakeObject<Caller>(site, url, kSmallRequests)->Run(at_once); },
      [&] { return PlainMultiLoop(multi, site, url, at_once); });
  curl_multi_cleanup(multi);
}
BENCHMARK(SmallRequestsBesideAMultiLoop)
    ->ArgName("at_once")
    ->Arg(1)
    ->Arg(16)
    ->Arg(64)
    ->UseManualTime()
    ->Iterations(3)
    ->Unit(benchmark::kMillisecond);

}  // namespace
