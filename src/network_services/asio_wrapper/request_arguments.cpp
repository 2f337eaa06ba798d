#include "network_services/asio_wrapper/request_arguments.h"

#include "network_services/http/content_decoder.h"
#include "network_services/http/headers.h"
#include "network_services/url/url.h"
#include "oxu/runtime/object/object.h"

namespace network_services::http_client {

using namespace oxu;

namespace {

constexpr std::uint32_t kDefaultConnectTimeout = 30'000;
constexpr std::uint32_t kDefaultRequestTimeout = 60'000;

class NullOutputIO : public Implements<IIO> {
 public:
  result_t Write(const void*, std::uint32_t size, std::uint32_t* written) override {
    *written = size;
    return sOk;
  }
  result_t Flush() override { return sOk; }

  result_t Read(void*, std::uint32_t, std::uint32_t*) override { return eNotImplemented; }
  result_t Seek(SeekOrigin, std::int64_t, std::uint64_t*) override { return eNotImplemented; }
  result_t GetPosition(std::uint64_t*) override { return eNotImplemented; }
  result_t GetSize(std::uint64_t*) override { return eNotImplemented; }
  result_t SetSize(std::uint64_t) override { return eNotImplemented; }
};

network_casablanca::RequestBody OpenBodies(ITracer* tracer, const RequestArguments& arguments,
                                           const TaskScheduler& scheduler) {
  network_casablanca::RequestBody body;
  if (arguments.requestBody) {
    // Its whole size is announced. One that can't seek is taken to be at its beginning.
    std::uint64_t position = 0;
    arguments.requestBody->Seek(kSeekBegin, 0, &position);
    body.input = network_casablanca::CreateIioInputStream(arguments.requestBody, scheduler);
  }
  ObjectPtr<IIO> output(arguments.responseBody);
  if (!output) {
    Trace(tracer, kTraceInfo) << "Client didnt provide output IIO";
    output = Object<NullOutputIO>::New();
  }
  body.output = network_casablanca::CreateIioOutputStream(output.get(), scheduler);
  return body;
}

bytes_t Encrypt(IMemoryCryptor& cryptor, TextRange text) {
  const auto* const bytes = reinterpret_cast<const std::uint8_t*>(text.data());
  return cryptor.EncryptBytes({bytes, bytes + text.size()});
}

}  // namespace

RequestSettings MakeRequestSettings(const ClientEnvironment& environment, ITracer* tracer,
                                    const RequestArguments& arguments,
                                    const optional_t<ProxySettings>& proxy) {
  if (arguments.type > RequestType::kHead) ThrowCheckResultFailed(eNotSupported);
  const std::string_view scheme = network::ParseUrl(arguments.url).scheme;
  if (!oxu::text::EqualsIgnoreCaseAscii(scheme, "http") &&
      !oxu::text::EqualsIgnoreCaseAscii(scheme, "https")) {
    ThrowCheckResultFailed(eInvalidArgument);
  }

  RequestSettings request(arguments.type, arguments.url);
  request.connectTimeout =
      arguments.connectTimeout ? arguments.connectTimeout : kDefaultConnectTimeout;
  request.requestTimeout =
      arguments.requestTimeout ? arguments.requestTimeout : kDefaultRequestTimeout;
  if (proxy) request.customProxySettings = *proxy;
  request.body = OpenBodies(tracer, arguments, environment.io->GetWeakScheduler());
  return request;
}

void AddAcceptEncoding(RequestSettings& request, std::string_view encodings) {
  if (!encodings.empty()) request.headers.push_back({"Accept-Encoding", string_t(encodings)});
}

std::uint32_t GetContentDecoders(std::string_view encodings) {
  const auto names = [&](std::string_view name) {
    return FindIgnoringCase(encodings, name) != encodings.npos;
  };
  std::uint32_t decoders = 0;
  if (names("gzip")) decoders |= kDecodeGzip;
  if (names("deflate")) decoders |= kDecodeDeflate;
  return decoders;
}

network_casablanca::HttpAuthorization ConvertAuthorization(IMemoryCryptor* cryptor,
                                                           const HttpAuthorizationView& view) {
  if (!cryptor || view.kind > HttpAuthorizationKind::kNegotiate) {
    ThrowCheckResultFailed(eNotSupported);
  }
  // The kinds count from "none", the types from "any".
  return {static_cast<std::uint32_t>(view.kind) - 1, Encrypt(*cryptor, view.userName),
          Encrypt(*cryptor, view.password)};
}

}  // namespace network_services::http_client
