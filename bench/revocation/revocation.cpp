// What a warm revocation check adds to a new HTTPS connection, with a full handshake, to nginx.
// Requests with and without it take turns; "added%" compares their median times.
#include <algorithm>

#include <benchmark/benchmark.h>

#include "support/collecting_tracer.h"
#include "support/revocation/checking_client.h"
#include "support/revocation/status_answers.h"
#include "support/servers/nginx.h"

namespace {

using namespace oxu;
using namespace network_services::http_client;

// Measures how much longer a GET over a new TLS connection takes when the client checks
// revocation. Connect starts one nginx that serves the status files and another that uses the
// certificate under test, then sends requests in turn from two clients that differ only in the
// check. The source decides which URLs the certificates carry, whether an answer is stapled and
// how long the list is. kRegistered registers Connect for each pair of HTTP stack and source.
enum Source { kOcsp, kStaple, kCrl, kLongCrl };

// Takes a copy, since it sorts. For 200 times it returns the 101st; the list must not be empty.
double Median(std::vector<double> times) {
  std::ranges::sort(times);
  return times[times.size() / 2];
}

// Both the intermediate and the server's certificate are checked.
void Connect(benchmark::State& state, FactoryClass factory, Source source) {
  // OCSP requests may come as POST, which nginx refuses with 405 for plain files; error_page turns
  // that into a 200 with the file itself.
  const Nginx pki({.directives =
                       "types { application/ocsp-response ocsp; application/pkix-crl crl; }"
                       "error_page 405 =200 $uri;"});
  const auto sources = [&](const std::string& name) -> CertificateOptions {
    // The staple covers only the leaf, so the issuer's status still needs an OCSP URL.
    if (source == kOcsp || source == kStaple) return {.ocsp_urls = {pki.HttpUrl(name + ".ocsp")}};
    return {.crl_urls = {pki.HttpUrl(name + ".crl")}};
  };
  const TestCertificate root = TestCertificate::Root();
  const TestCertificate issuer = root.IssueCa("Issuer", sources("/issuer"));
  const TestCertificate leaf = issuer.Issue(sources("/leaf"));
  // All four files are there whatever the source; the URLs in the certificates decide which are
  // fetched. Their names must match those passed to sources, such as /leaf with .ocsp.
  pki.Serve("issuer.ocsp", MakeOcspAnswer(issuer));
  pki.Serve("leaf.ocsp", MakeOcspAnswer(leaf));
  pki.Serve("issuer.crl", MakeCrl(root));
  pki.Serve("leaf.crl", MakeCrl(issuer, {.further_entries = source == kLongCrl ? 100'000u : 10u}));

  // Without keep-alive, session cache and tickets, each request needs a new connection and a full
  // handshake. Otherwise later requests could skip the work that is measured.
  const Nginx server({.certificates = leaf.ChainPem(),
                      .key = leaf.KeyPem(),
                      .staple = source == kStaple ? MakeOcspAnswer(leaf) : "",
                      .directives = "keepalive_timeout 0; ssl_session_cache off;"
                                    "ssl_session_tickets off; location / { return 204; }"});
  const host::Host host({.tracer = MakeObject<CollectingTracer>(0)});
  const CheckingClient checking(host, factory, root), trusting(host, factory, root, false);
  const auto seconds = [&](const CheckingClient& client) {
    const auto start = std::chrono::steady_clock::now();
    if (client.Get(server.HttpsUrl()) != 204) state.SkipWithError("The request failed");
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
  };
  // Taken before the loop, so that fetching the status for the first time stays out of the
  // medians.
  state.counters["cold_ms"] = seconds(checking) * 1000;
  state.counters["second_ms"] = seconds(checking) * 1000;  // reads what was cached

  std::vector<double> with, without;
  for (auto _ : state) {
    // The two alternate, so a change in the machine's load meets both alike.
    without.push_back(seconds(trusting));
    with.push_back(seconds(checking));
    // Only the checked request counts as the run's time, which is why the registration asks for
    // manual time.
    state.SetIterationTime(with.back());
  }
  // A failure before the loop means no runs, and Median cannot work on an empty list.
  if (with.empty()) return;
  state.counters["unchecked_ms"] = Median(without) * 1000;
  // Medians of 3 ms with and 2 ms without the check give 50.
  state.counters["added%"] = (Median(with) / Median(without) - 1) * 100;
}

// The initializer runs before main, so the benchmarks are known when the library starts them. Two
// stacks with four sources make eight, with names such as Connect/curl/ocsp.
const bool kRegistered = [] {
  for (const auto& [stack, factory] :
       {std::pair("curl", CLSID_AdvancedHttpClientFactoryForUpdaterOld),
        std::pair("asio", CLSID_HttpClientFactoryPplImpl)}) {
    for (const auto& [name, source] : {std::pair("ocsp", kOcsp), std::pair("staple", kStaple),
                                       std::pair("crl", kCrl), std::pair("crl_100000", kLongCrl)}) {
      benchmark::RegisterBenchmark((std::string("Connect/") + stack + "/" + name).c_str(), Connect,
                                   factory, source)
          ->Iterations(200)
          ->UseManualTime()
          ->Unit(benchmark::kMillisecond);
    }
  }
  return true;
}();

}  // namespace
