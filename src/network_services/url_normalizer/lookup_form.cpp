#include "network_services/url_normalizer/lookup_form.h"

#include <algorithm>
#include <string>

#include <oxu/runtime/text/text_convert.h>

#include "network_services/idna/host_name.h"
#include "network_services/url_normalizer/characters.h"
#include "network_services/url_normalizer/numeric_host.h"
#include "network_services/url_normalizer/url_parser.h"

namespace network_services::url_normalizer {

using namespace oxu;
using std::string_view;

namespace {

constexpr string_view kSlashes = "/\\";
constexpr string_view kReservedInPath = "?#*/";
constexpr string_view kReservedInQuery = "?#*&=";

struct ParsedUrl final : PieceSink<char> {
  void OnPiece(Piece type, string_view text) override {
    if (type == Piece::kScheme) scheme = text;
    if (type == Piece::kHost) host = text;
    if (type == Piece::kPort) port = text;
    if (type == Piece::kPath) path = text;
    if (type == Piece::kQuery) query = text;
  }

  string_view scheme, host, port, path, query;
};

// Takes what stands before the first of the separators off the text, which then begins with that.
string_view TakeUntil(string_view& text, string_view separators) {
  const string_view taken = text.substr(0, text.find_first_of(separators));
  text.remove_prefix(taken.size());
  return taken;
}

// Takes one byte off a text that isn't empty, or the escape of one.
char32_t TakeDecoded(string_view& text) {
  const int escaped = EscapedByte(text);
  const char32_t byte = escaped < 0 ? CodeOf(text.front()) : escaped;
  text.remove_prefix(escaped < 0 ? 1 : 3);
  return byte;
}

void AppendLowerCase(string_view text, string_t& out) {
  for (const char byte : text) out.push_back(ToLowerAscii(byte));
}

void AppendEscapedAnew(string_view text, string_view reserved, string_t& out) {
  while (!text.empty()) {
    char32_t byte = ToLowerAscii(TakeDecoded(text));
    if (byte == '+') byte = ' ';
    if (IsLetter(byte) || IsDigit(byte) ||
        (IsOneOf(byte, "!#$&'()*+,-./:;=?@[]_~") && !IsOneOf(byte, reserved))) {
      out.push_back(static_cast<char>(byte));
    } else {
      AppendEscape(static_cast<unsigned char>(byte), LetterCase::kLower, out);
    }
  }
}

std::string DecodeHost(string_view host) {
  std::string decoded;
  while (!host.empty()) {
    const int escaped = EscapedByte(host);
    if (escaped >= 0 && EndsOrSplitsAuthority(escaped)) {
      AppendEscape(static_cast<unsigned char>(TakeDecoded(host)), LetterCase::kLower, decoded);
    } else {
      decoded.push_back(static_cast<char>(TakeDecoded(host)));
    }
  }
  return decoded;
}

result_t ConvertToAscii(std::string& host) {
  if (std::all_of(host.begin(), host.end(), [](char byte) { return CodeOf(byte) < 0x80; })) {
    return sOk;
  }
  std::u16string wide;
  const result_t result =
      text::ConvertEx<text::Utf8CharConverter, text::Utf16CharConverter>(host, wide);
  if (Failed(result)) return result;
  std::u16string ascii;
  if (Failed(HostToAscii(wide, &ascii))) return eUnspecified;
  host.assign(ascii.begin(), ascii.end());
  return sOk;
}

void RemoveWwwAndStrayDots(std::string& host) {
  host.erase(0, host.find_first_not_of('.'));
  if (host.starts_with("www.")) host.erase(0, 4);
  while (host.ends_with('.')) host.pop_back();
  const auto both_dots = [](char a, char b) { return a == '.' && b == '.'; };
  host.erase(std::unique(host.begin(), host.end(), both_dots), host.end());
}

result_t WriteHost(string_view encoded, string_t& out) {
  std::string host = DecodeHost(encoded);
  if (const result_t result = ConvertToAscii(host); Failed(result)) return result;
  RemoveWwwAndStrayDots(host);

  if (ipv6_t v6; host.find(':') != host.npos && network::ParseIpv6Endpoint(host, v6) == sOk) {
    out.append("[").append(network::Ipv6AddressToString(v6)).append("]");
  } else if (const std::optional<ipv4_t> v4 = ParseNumericHost(string_view(host))) {
    out.append(ToFixedString(*v4));
  } else {
    AppendLowerCase(host, out);
  }
  return sOk;
}

// The number of dots, plain or escaped, of a segment that has nothing else.
std::optional<std::size_t> CountOnlyDots(string_view segment) {
  std::size_t dots = 0;
  for (; !segment.empty(); ++dots) {
    if (TakeDecoded(segment) != '.') return std::nullopt;
  }
  return dots;
}

result_t WritePath(string_view path, bool has_query, string_t& out) {
  if (!path.empty() && !IsOneOf(CodeOf(path.front()), kSlashes)) return eInvalidSymbol;
  const std::size_t begin = out.size();
  while (!path.empty()) {
    path.remove_prefix(1);
    const string_view segment = TakeUntil(path, kSlashes);
    const std::optional<std::size_t> dots = CountOnlyDots(segment);
    if (!dots || *dots > 2) {
      out.push_back('/');
      AppendEscapedAnew(segment, kReservedInPath, out);
    } else if (*dots == 2) {
      if (out.size() > begin) out.resize(out.rfind('/'));
    } else if (path.empty() && has_query) {
      // Without a query, a path has no slash at its end.
      out.push_back('/');
    }
  }
  if (has_query && out.size() == begin) out.push_back('/');
  return sOk;
}

// A value ends at its first zero byte.
string_view BeforeZeroByte(string_view value) {
  for (string_view rest = value; !rest.empty();) {
    const std::size_t length = value.size() - rest.size();
    if (TakeDecoded(rest) == 0) return value.substr(0, length);
  }
  return value;
}

void WriteQuery(string_view query, string_t& out) {
  while (!query.empty()) {
    out.push_back(query.front());  // "?", and then "&"
    query.remove_prefix(1);
    string_view parameter = TakeUntil(query, "&");
    AppendEscapedAnew(TakeUntil(parameter, "="), kReservedInQuery, out);
    const string_view value = parameter.empty() ? parameter : BeforeZeroByte(parameter.substr(1));
    if (value.empty()) continue;
    out.push_back('=');
    AppendEscapedAnew(value, kReservedInQuery, out);
  }
}

}  // namespace

result_t WriteLookupForm(string_view text, string_t& out) {
  ParsedUrl url;
  if (!ParseUrlPieces<char>(text, {.backslash_as_slash = true, .skip_extra_slashes = true}, url)) {
    return eUnexpected;
  }
  out.reserve(url.host.size() + url.port.size() + url.path.size() + url.query.size());

  AppendLowerCase(url.scheme.empty() ? "http" : url.scheme, out);
  if (url.scheme == "mailto" || url.scheme == "news") {
    out.append(":").append(url.host).append(url.port).append(url.path).append(url.query);
    return sOk;
  }
  out.append("://");
  if (const result_t result = WriteHost(url.host, out); Failed(result)) return result;
  if (!url.port.empty()) out.append(":").append(url.port);
  if (const result_t result = WritePath(url.path, !url.query.empty(), out); Failed(result)) {
    return result;
  }
  WriteQuery(url.query, out);
  return sOk;
}

}  // namespace network_services::url_normalizer
