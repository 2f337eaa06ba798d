#include "network_services/http/masked_trace.h"

#include <algorithm>

#include <oxu/runtime/text/hex_text.h>

#include "network_services/http/headers.h"

namespace network_services::http_client {

namespace {

constexpr std::string_view kMask = "???";
constexpr std::size_t kNowhere = std::string_view::npos;

// All others may carry a key or a token, whatever their name. A server's challenges are no secret.
constexpr std::string_view kHarmlessHeaders[] = {":authority",
                                                 ":method",
                                                 ":path",
                                                 ":scheme",
                                                 ":status",
                                                 "Accept",
                                                 "Accept-Charset",
                                                 "Accept-Encoding",
                                                 "Accept-Language",
                                                 "Accept-Ranges",
                                                 "Age",
                                                 "Allow",
                                                 "Alt-Svc",
                                                 "Cache-Control",
                                                 "Connection",
                                                 "Content-Disposition",
                                                 "Content-Encoding",
                                                 "Content-Language",
                                                 "Content-Length",
                                                 "Content-Location",
                                                 "Content-Range",
                                                 "Content-Type",
                                                 "Date",
                                                 "ETag",
                                                 "Expect",
                                                 "Expires",
                                                 "Host",
                                                 "If-Match",
                                                 "If-Modified-Since",
                                                 "If-None-Match",
                                                 "If-Range",
                                                 "If-Unmodified-Since",
                                                 "Keep-Alive",
                                                 "Last-Modified",
                                                 "Location",
                                                 "Pragma",
                                                 "Proxy-Authenticate",
                                                 "Proxy-Connection",
                                                 "Range",
                                                 "Referer",
                                                 "Retry-After",
                                                 "Server",
                                                 "Strict-Transport-Security",
                                                 "TE",
                                                 "Trailer",
                                                 "Transfer-Encoding",
                                                 "Upgrade",
                                                 "User-Agent",
                                                 "Vary",
                                                 "Via",
                                                 "Warning",
                                                 "WWW-Authenticate"};

bool IsHarmless(std::string_view header) {
  return std::ranges::any_of(kHarmlessHeaders, [&](std::string_view known) {
    return oxu::text::EqualsIgnoreCaseAscii(header, known);
  });
}

// How many bytes a control character takes at the beginning of the text; 0 for any other. Those
// beyond ASCII take two in UTF-8, and the second is their number.
std::size_t ControlLength(std::string_view text) {
  const auto byte = [&](std::size_t at) { return static_cast<unsigned char>(text[at]); };
  if (byte(0) < ' ' || byte(0) == 0x7F) return 1;
  return byte(0) == 0xC2 && text.size() > 1 && byte(1) >= 0x80 && byte(1) < 0xA0 ? 2 : 0;
}

void WriteEscaped(oxu::TraceStream& stream, std::string_view text) {
  std::size_t plain = 0;
  while (plain < text.size()) {
    const std::size_t control = ControlLength(text.substr(plain));
    if (control == 0) {
      ++plain;
      continue;
    }
    const std::size_t end = plain + control;
    stream << text.substr(0, plain) << "\\x" << oxu::text::BytesToHex(&text[end - 1], 1);
    text.remove_prefix(end);
    plain = 0;
  }
  stream << text;
}

// Of a URL's text behind "//", where the user's name and password end; nowhere when there are none.
std::size_t FindUserEnd(std::string_view text) {
  const std::string_view authority = text.substr(0, text.find_first_of("/?#"));
  const std::size_t end = authority.rfind('@');
  const std::size_t colon = authority.find(':');
  if (end != kNowhere || colon == kNowhere || authority.starts_with('[')) return end;
  // Some write a "/", "?" or "#" of their password as it is. Then this isn't a port.
  const bool is_port = authority.find_first_not_of("0123456789", colon + 1) == kNowhere;
  return is_port ? kNowhere : text.rfind('@');
}

// "?name=value&..." and "#name=value&..." What has no name is a value in a query, and the name of a
// place in a fragment.
void WriteMaskedQuery(oxu::TraceStream& stream, std::string_view query) {
  for (bool is_fragment = false; !query.empty();) {
    is_fragment |= query[0] == '#';
    stream << query[0];
    query.remove_prefix(1);
    const std::string_view part = query.substr(0, query.find_first_of("&#"));
    query.remove_prefix(part.size());
    const std::size_t equals = part.find('=');
    // What only ends with "=", and the quotation mark behind a URL, may be a value in Base64.
    if (part.find_first_not_of("='", equals) != kNowhere) {
      WriteEscaped(stream, part.substr(0, equals + 1));
      stream << kMask;
    } else if (is_fragment && equals == kNowhere) {
      WriteEscaped(stream, part);
    } else if (!part.empty()) {
      stream << kMask;
    }
  }
}

bool IsStartLine(std::string_view line) {
  constexpr std::string_view kBeginnings[] = {"HTTP/", "CONNECT ", "DELETE ", "GET ",
                                              "HEAD ", "POST ",    "PUT "};
  return std::ranges::any_of(kBeginnings, [&](auto words) { return line.starts_with(words); });
}

void WriteMaskedLine(oxu::TraceStream& stream, std::string_view line) {
  if (line.empty() || IsStartLine(line)) {
    const std::size_t version = std::min(line.rfind(" HTTP/"), line.size());
    stream << MaskedUrl{line.substr(0, version)};
    WriteEscaped(stream, line.substr(version));
    return;
  }
  const std::size_t colon = line.find(':', 1);
  if (colon == kNowhere) {  // it goes on with the value of the line before
    stream << kMask;
    return;
  }
  const std::string_view name = line.substr(0, colon);
  const std::size_t value = std::min(line.find_first_not_of(' ', colon + 1), line.size());
  WriteEscaped(stream, name);
  stream << ": " << MaskedValue{name, line.substr(value)};
}

}  // namespace

void WriteMaskedTrace(oxu::TraceStream& stream, std::string_view text, std::string_view marker,
                      std::string_view terminator) {
  for (std::size_t at; (at = FindIgnoringCase(text, marker)) != kNowhere;) {
    at += marker.size();
    WriteEscaped(stream, text.substr(0, at));
    stream << kMask;
    const std::size_t end = text.find(terminator, at);
    if (end == kNowhere) return;
    text.remove_prefix(end);
  }
  WriteEscaped(stream, text);
}

oxu::TraceStream& operator<<(oxu::TraceStream& stream, MaskedUrl url) {
  std::string_view text = url.text;
  // A URL that was typed without its scheme begins so.
  std::size_t user_end = FindUserEnd(text.substr(0, text.find(' ')));
  for (;;) {
    if (user_end != kNowhere) {
      stream << kMask;
      text.remove_prefix(user_end);
    }
    const std::size_t slashes = text.find("//");
    if (slashes >= text.find_first_of("?#")) break;
    WriteEscaped(stream, text.substr(0, slashes + 2));
    text.remove_prefix(slashes + 2);
    user_end = FindUserEnd(text);
  }
  const std::size_t query = std::min(text.find_first_of("?#"), text.size());
  WriteEscaped(stream, text.substr(0, query));
  WriteMaskedQuery(stream, text.substr(query));
  return stream;
}

oxu::TraceStream& operator<<(oxu::TraceStream& stream, MaskedValue value) {
  if (IsHarmless(value.header)) return stream << MaskedUrl{value.value};
  return stream << kMask;
}

oxu::TraceStream& operator<<(oxu::TraceStream& stream, MaskedHeaders headers) {
  for (std::string_view text = headers.text; !text.empty();) {
    const std::size_t end = std::min(text.find('\n'), text.size());
    const bool has_return = end != text.size() && end != 0 && text[end - 1] == '\r';
    const std::size_t length = has_return ? end - 1 : end;
    WriteMaskedLine(stream, text.substr(0, length));
    const std::size_t next = std::min(end + 1, text.size());
    stream << text.substr(length, next - length);
    text.remove_prefix(next);
  }
  return stream;
}

}  // namespace network_services::http_client
