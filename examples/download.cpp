// Downloads an address into a file:
//
//   download URL FILE           trusts the system's CAs
//   download URL FILE CA.pem    trusts that CA alone, and checks revocation too
#include <unistd.h>

#include <iostream>
#include <optional>

#include <oxu/host/explain.h>
#include <oxu/host/files.h>
#include <oxu/host/request_outcome.h>
#include <oxu/network_services/http/http_client_factory.h>

using namespace oxu;
using namespace network_services;
using namespace network_services::http_client;

int main(int count, char** arguments) try {
  if (count != 3 && count != 4) {
    std::cerr << "usage: download URL FILE [CA.pem]\n";
    return 2;
  }
  host::Host host;
  const auto outcome = MakeObject<host::RequestOutcome>();
  host.Provide<IHttpsErrorSink>(outcome);

  HttpClientConfig config;
  config.certificateHandler = outcome.get();
  std::optional<host::CaFile> ca;
  if (count == 4) {
    config.caCertificates = ca.emplace(arguments[3]).certificates();
    config.tlsConfig.checkCertificateRevocation = true;
  } else {
    config.serverAuthenticationStrategy = kUseZevTrust;  // the host's trust service
  }
  ObjectPtr<IHttpRequestSender4> client;
  ThrowIfFailed(host.Get<IHttpClientFactory3>()->CreateHttpClientEx(config, client.Ref()));

  host::NewFile file(host, arguments[2]);
  HttpRequestParamsView params;
  params.maxRedirectsCount = 10;
  ObjectPtr<IHttpAsyncOperation2> request;
  ThrowIfFailed(client->SendRequestAsync(arguments[1], params, RequestType::kGet, nullptr,
                                         file.io(), outcome.get(), request.Ref()));
  for (HttpProgressInfo progress; request->TimedWait(200) == eTimeout;) {
    request->GetRequestProgress(&progress);
    if (isatty(STDERR_FILENO)) std::cerr << progress.DownloadCurrentSize << " bytes\r";
  }
  outcome->ThrowIfFailed();
  const auto size = file.Keep();
  std::cout << "Saved " << size << " bytes in " << arguments[2] << '\n';
} catch (const std::exception& error) {
  std::cerr << "Can't download " << arguments[1] << ": " << host::Explain(error) << '\n';
  return 1;
}
