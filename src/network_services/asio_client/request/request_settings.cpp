/*
 * Answers questions about a request: what a header holds, whether there is a body and how long it
 * is, and how the request looks in a trace. Header lookups go through one search that takes the
 * first match.
 */
#include "network_services/asio_client/request/request_settings.h"

#include <algorithm>

#include "network_services/auth/credentials.h"
#include "network_services/http/masked_trace.h"

namespace network_casablanca {
namespace {

// The iterator points into the given list, so it holds only while that list lives unchanged.
auto FindHeader(const HttpHeaders& headers, oxu::string_view_t name) {
  return std::ranges::find_if(headers, [&](const auto& header) {
    return oxu::text::EqualsIgnoreCaseAscii(header.Name, name);
  });
}

const char* YesOrNo(bool value) { return value ? "yes" : "no"; }

}  // namespace

oxu::TraceStream& operator<<(oxu::TraceStream& stream, const RequestSettings& request) {
  stream << HttpMethodToString(request.method) << " '"
         << network_services::http_client::MaskedUrl{request.url} << "'"
         << " requestTimeout: " << request.requestTimeout.value_or(0)
         << " connectTimeout: " << request.connectTimeout.value_or(0)
         << " body: " << YesOrNo(request.body.input.is_valid())
         << " headers: " << request.headers.size()
         << " httpProgressInfo: " << YesOrNo(request.httpProgressInfo != nullptr)
         << " m_endpoint: " << YesOrNo(request.m_endpoint.has_value())
         << " useContentDecoders: " << static_cast<std::int32_t>(request.useContentDecoders)
         << " maxRedirectsCount: " << request.maxRedirectsCount
         << " hideCertificateCheckErrors: " << request.hideCertificateCheckErrors
         << " keepAlive: " << request.keepAlive
         << " customProxySettings: " << YesOrNo(request.customProxySettings.has_value())
         << " httpAuthorization: ";
  if (!request.httpAuthorization) return stream << "no";
  // Only the kind of authorization is written, not the encrypted name or password.
  return stream << network_services::AuthTypeName(request.httpAuthorization->authType);
}

bool HasRequestBody(const RequestSettings& request) {
  if (request.method == RequestType::kGet || request.method == RequestType::kHead) return false;
  if (!request.body.input.is_valid()) return false;
  // An unknown size compares as unequal to 0, so a stream that can't tell its size counts as a
  // body.
  return request.body.GetSize() != 0;
}

std::optional<std::uint64_t> RequestBody::GetSize() const {
  // A settled size wins over the stream's own: with 100 settled, a file that has grown to 150
  // still gives 100.
  if (size || !input.is_valid()) return size;
  const StreamBuffer source = input.streambuf();
  return source.has_size() ? std::optional<std::uint64_t>(source.size()) : std::nullopt;
}

oxu::string_view_t FindHeaderValue(const HttpHeaders& headers, oxu::string_view_t name) {
  const auto found = FindHeader(headers, name);
  // A view into the list, not a copy. A header with an empty value looks like a missing one here;
  // HasHeader tells them apart.
  return found == headers.end() ? oxu::string_view_t() : oxu::string_view_t(found->Value);
}

bool HasHeader(const HttpHeaders& headers, oxu::string_view_t name) {
  return FindHeader(headers, name) != headers.end();
}

}  // namespace network_casablanca
