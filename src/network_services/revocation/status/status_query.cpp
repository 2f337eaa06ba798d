#include "network_services/revocation/status/status_query.h"

#include <oxu/network_services/http/http_errors.h>
#include <oxu/runtime/exception.h>

namespace network_services::certificate_revocation_checker {
namespace {

bool IsHttpUrl(std::string_view url) {
  const std::string_view scheme = url.substr(0, url.find("://"));
  return scheme != url &&
         (text::EqualsIgnoreCaseAscii(scheme, "http") ||
          text::EqualsIgnoreCaseAscii(scheme, "https")) &&
         // "http://host:[/path]" would lead to a socket of this machine.
         url.find(":[") == url.npos && url.find('\0') == url.npos;
}

string_t NameSource(string_view_t url, const optional_t<ProxySettings>& proxy) {
  string_t source(url);
  if (!proxy) return source;
  return source + "#" + text::ToUtf8Lossy(proxy->proxyHost) + ":" +
         std::to_string(proxy->proxyPort);
}

}  // namespace

StatusQuery::StatusQuery(CertRevokeHelpers helpers, string_view_t url, X509* certificate,
                         const Verification& verification, const optional_t<ProxySettings>& proxy)
    : helpers_(std::move(helpers)),
      url_(url),
      source_(NameSource(url, proxy)),
      certificate_(certificate),
      verification_(verification) {}

std::optional<CertificateStatus> StatusQuery::AnswerWithoutDownload(result_t awaited) {
  cached_info_ = {};
  cached_ = FindInCache(&cached_info_);
  if (cached_ && !IsItPossibleToUpdateRevokationInfo(tracer(), time(), cached_info_)) {
    return cached_;
  }
  const bool supported = IsHttpUrl(url_);
  // Without a network a failure holds nobody back, but who has waited for it need not fail as long.
  const bool waited_in_vain =
      Failed(awaited) && !IsNeedToUpdateLastAccessTime(helpers_.locator(), tracer(), awaited);
  if (supported && !waited_in_vain && MayRequest()) return std::nullopt;

  const string_t refusal = "Unable to make request to " + url_;
  Line(tracer(), kTraceError) << refusal;
  // The request that holds this one back may have ended just now.
  if (!cached_ && supported) cached_ = FindInCache(&cached_info_);
  if (cached_) return cached_;
  if (!supported) ThrowCheckResultFailedWithMessage(eUnsupportedProtocol, refusal);
  ThrowCheckResultFailedWithMessage(
      Failed(awaited) ? awaited : eCertificateRevocationRequestLimitExceeded, refusal);
}

StatusQuery::Download StatusQuery::PrepareDownload() {
  // Whoever comes meanwhile takes the cached answer: only the first waits for its refresh.
  if (cached_) UpdateRequestInfo();
  Download download = MakeDownload();
  // A tag that can't be sent would fail every request, and the cached answer would be all there is.
  const string_t& etag = cached_info_.etag;
  const auto is_control = [](unsigned char character) { return character < ' '; };
  if (!etag.empty() && std::none_of(etag.begin(), etag.end(), is_control)) {
    download.headers.insert(download.headers.begin(), {"If-None-Match", etag});
  }
  return download;
}

bool StatusQuery::IsExpectedContentType(string_view_t content_type, HeaderDialect dialect) const {
  const std::string_view whole = content_type;
  const std::string_view type = whole.substr(0, whole.find(';'));
  return std::ranges::any_of(content_types(), [&](std::string_view expected) {
    return dialect == HeaderDialect::kCurl ? type == expected
                                           : text::EqualsIgnoreCaseAscii(type, expected);
  });
}

void StatusQuery::RecordRequest(result_t result) const {
  if (IsNeedToUpdateLastAccessTime(helpers_.locator(), tracer(), result)) UpdateRequestInfo();
}

}  // namespace network_services::certificate_revocation_checker
