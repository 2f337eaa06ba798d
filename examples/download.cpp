// Downloads an address into a file:
//
//   download URL FILE           trusts the system's CAs
//   download URL FILE CA.pem    trusts that CA alone, and checks revocation too
#include <unistd.h>

#include <fstream>
#include <iostream>
#include <iterator>

#include <oxu/host/host.h>
#include <oxu/network_services/http/http_client_factory.h>
#include <oxu/network_services/tls/https_errors.h>
#include <oxu/runtime/file_io.h>

namespace {

using namespace oxu;
using namespace network_services;
using namespace network_services::http_client;

// Hears the end of the request, and on the way what is wrong with the server.
struct Listener : Implements<IHttpRequestCallbackC, ICertificateHandler, IHttpsErrorSink> {
  result_t RequestCompleted(result_t result, const HttpResponseView* response) override {
    if (Failed(result)) {
      failure = std::string(HttpsErrorText(result)) + reason;
    } else if (response->statusCode / 100 != 2) {
      failure = "the server answers with status " + std::to_string(response->statusCode);
    }
    return sOk;
  }

  result_t ValidateCertificateChain(const CertificateRequestView&,
                                    range_t<const CertificateView*> chain) override {
    std::uint32_t faults = 0;
    for (const CertificateView& certificate : chain) faults |= certificate.status;
    if (faults == 0) return sOk;
    reason = faults & 16  ? ": the certificate is made out to another host"
             : faults & 2 ? ": the certificate has expired or is not valid yet"
                          : ": the certificate does not come from a trusted CA";
    return sFalse;
  }

  result_t HttpsErrorOccurs(const VerificationErrors& errors) override {
    for (const HttpsErrorReport& report : errors.revocation) {
      if (report.code == eServerCertificateIsRevoked ||
          report.code == eCertificateUntrustedByOscp ||
          report.code == eCertificateUntrustedByOscpStappling) {
        reason = ": the certificate has been revoked";
      }
    }
    return sOk;
  }

  std::string reason;
  std::string failure;
};

void Download(const char* url, const std::filesystem::path& file, const char* ca_file) {
  host::Host host;
  const auto listener = MakeObject<Listener>();
  host.Provide<IHttpsErrorSink>(listener);

  std::ifstream ca_stream(ca_file ? ca_file : "");
  const std::vector<std::uint8_t> pem(std::istreambuf_iterator<char>(ca_stream), {});
  const CertificateBlob ca{pem, kCertificatePem};
  HttpClientConfig config;
  config.certificateHandler = listener.get();
  config.serverAuthenticationStrategy = ca_file ? kUseCaCertificates : kUseZevTrust;
  config.tlsConfig.checkCertificateRevocation = ca_file;
  if (ca_file) config.caCertificates = {&ca, &ca + 1};
  ObjectPtr<IHttpRequestSender4> client;
  ThrowIfFailed(host.Make<IHttpClientFactory3>(CLSID_HttpFactorySelector)
                    ->CreateHttpClientEx(config, client.Ref()));

  ObjectPtr<IIO> output;
  ThrowIfFailed(host.Make<IFileIoFactory>(CLSID_FileIoFactory)
                    ->CreateFileA(file.u16string().c_str(), kFileWrite, 0, kFileCreateAlways,
                                  kFileNormal, output.Ref()));
  HttpRequestParamsView params;
  params.maxRedirectsCount = 10;
  ObjectPtr<IHttpAsyncOperation2> request;
  ThrowIfFailed(client->SendRequestAsync(url, params, RequestType::kGet, nullptr, output.get(),
                                         listener.get(), request.Ref()));
  while (request->TimedWait(200) == eTimeout) {
    HttpProgressInfo progress;
    request->GetRequestProgress(&progress);
    if (isatty(STDERR_FILENO)) std::cerr << progress.DownloadCurrentSize << " bytes\r";
  }
  if (!listener->failure.empty()) throw std::runtime_error(listener->failure);
}

}  // namespace

int main(int count, char** arguments) {
  if (count != 3 && count != 4) {
    std::cerr << "Usage: download URL FILE [CA.pem]\n";
    return 2;
  }
  const std::string file = arguments[2];
  const std::string part = file + ".part";
  try {
    Download(arguments[1], part, arguments[3]);
    std::filesystem::rename(part, file);
    std::cout << "Saved " << std::filesystem::file_size(file) << " bytes in " << file << '\n';
    return 0;
  } catch (const oxu::exception& error) {
    std::cerr << "Failed: " << HttpsErrorText(error.GetResultCode()) << '\n';
  } catch (const std::exception& error) {
    std::cerr << "Failed: " << error.what() << '\n';
  }
  std::remove(part.c_str());
  return 1;
}
