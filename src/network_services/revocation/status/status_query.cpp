/*
 * Holds what the kinds of queries share: the look into the cache, the leave to send a request, its
 * conditional header and the record of how it went. The derived class says what is asked and how
 * an answer is verified and stored. Look sets known_, and MayRequest, PrepareDownload and Confirm
 * go by it, so it comes first. Successes and failures are timed under two names made from the URL
 * and the proxy.
 */
#include "network_services/revocation/status/status_query.h"

#include <oxu/network_services/http/http_errors.h>
#include <oxu/runtime/exception.h>

namespace network_services::certificate_revocation_checker {
namespace {

// From when on the next answer may be asked for. Whoever has given this one after its end is late.
datetime_t EndOf(const StatusInfo& info) {
  // An answer of 12:03 that ended at 12:00 is late, so the next may be asked for after 12:04.
  if (info.creationTime <= info.validTill) return info.validTill;
  return {info.creationTime.ticks + 60 * datetime::kSecond};
}

bool IsHttpUrl(std::string_view url) {
  const std::string_view scheme = url.substr(0, url.find("://"));
  // Without "://" the whole URL is taken for the scheme, and is refused here.
  return scheme != url &&
         (text::EqualsIgnoreCaseAscii(scheme, "http") ||
          text::EqualsIgnoreCaseAscii(scheme, "https")) &&
         // "http://host:[/path]" would lead to a socket of this machine.
         url.find(":[") == url.npos && url.find('\0') == url.npos;
}

string_t NameWay(string_view_t url, const optional_t<ProxySettings>& proxy) {
  string_t way(url);
  if (!proxy) return way;
  return way + "#" + text::ToUtf8Lossy(proxy->proxyHost) + ":" + std::to_string(proxy->proxyPort);
}

// What the last failure of a source is remembered under.
string_t FailureOf(const string_t& way) { return way + "#failure"; }

}  // namespace

StatusQuery::StatusQuery(CertRevokeHelpers helpers, string_view_t url, Subject subject,
                         const optional_t<ProxySettings>& proxy)
    : helpers_(std::move(helpers)),
      url_(url),
      subject_(std::move(subject)),
      way_(NameWay(url, proxy)) {}

// The cache takes part in the name, so queries with different caches don't share a refresh.
std::string StatusQuery::source() const {
  std::string name(way_);
  AppendToKey(name, &helpers_.cache());
  const vector_t<std::uint8_t> asked = key();
  return name.append(asked.begin(), asked.end());
}

std::optional<Known> StatusQuery::Look() {
  // Finding nothing clears what was known before.
  known_ = FindInCache();
  return known();
}

std::optional<Known> StatusQuery::known() const {
  if (!known_) return std::nullopt;
  // Reckoned anew at each call, so it follows a Confirm or an Accept.
  return Known{known_->status, FreshFor(tracer(), time(), known_->info)};
}

bool StatusQuery::MayRequest() const {
  const string_t refusal = "Unable to make request to " + url_;
  if (!IsHttpUrl(url_)) ThrowCheckResultFailedWithMessage(eUnsupportedProtocol, refusal);
  const auto has_passed = [&](const string_t& last) {
    return helpers_.cache().IsItPossibleToMakeOCSPRequestTo(last, key(), time()) == sOk;
  };
  // Only a good answer can end here: a revoked one stays under the limit for way_, however old it
  // is.
  const bool has_ended =
      !known_ || (known_->status == CertificateStatus::kGood && time() > EndOf(known_->info));
  // The record of failures holds in either case. That of successes is passed over once the answer
  // has ended, so the next can be fetched without delay.
  const bool may = has_passed(FailureOf(way_)) && (has_ended || has_passed(way_));
  Line(tracer(), kTraceDebug) << "isItPossibleToMakeRequestTo " << url_ << " : "
                              << (may ? "yes" : "no");
  if (!may) Line(tracer(), kTraceError) << refusal;
  return may;
}

StatusQuery::Download StatusQuery::PrepareDownload() {
  Download download = MakeDownload();
  // A tag that can't be sent would fail every request, and the cached answer would be all there is.
  const string_t etag = known_ ? known_->info.etag : string_t();
  // Unsigned, since a byte from 0x80 up would be negative as a signed char and count as a control
  // character.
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

// Needs a known answer. A max_age of 0 is a value too: it lifts the maximum age, while nullopt
// leaves it.
void StatusQuery::Confirm(optional_t<std::uint32_t> max_age) {
  known_->info.creationTime = time();
  if (max_age) known_->info.maxAge = *max_age;
  StoreTime(max_age);
}

void StatusQuery::RecordRequest(result_t result) const {
  if (!IsNeedToUpdateLastAccessTime(helpers_.locator(), tracer(), result)) return;
  // With two names, a failure doesn't renew the time of the last success, nor a success that of
  // the last failure.
  helpers_.cache().UpdateOcspRequestInfo(Failed(result) ? FailureOf(way_) : way_, key(), time());
}

}  // namespace network_services::certificate_revocation_checker
