#include "network_services/http/masked_trace.h"

#include <algorithm>

#include <oxu/runtime/text/hex_text.h>

#include "network_services/http/headers.h"

namespace network_services::http_client {

namespace {

constexpr std::string_view kMask = "???";
constexpr std::string_view kBlanks = " \t\r\n";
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

// Takes "name=value&..." from the beginning of the text. What has no name is a value in a query,
// and the name of a place in a fragment.
void WriteMaskedQuery(oxu::TraceStream& stream, std::string_view& text, bool is_fragment) {
  std::string_view query = text.substr(0, text.find_first_of(kBlanks));
  text.remove_prefix(query.size());
  while (!query.empty()) {
    const std::size_t end = std::min(query.find_first_of("&#"), query.size());
    const std::string_view part = query.substr(0, end);
    const std::size_t equals = part.find('=');
    if (equals != kNowhere) {
      WriteEscaped(stream, part.substr(0, equals + 1));
      stream << kMask;
    } else if (is_fragment) {
      WriteEscaped(stream, part);
    } else if (!part.empty()) {
      stream << kMask;
    }
    if (end == query.size()) return;
    stream << query[end];
    is_fragment |= query[end] == '#';
    query.remove_prefix(end + 1);
  }
}

bool IsStartLine(std::string_view line) {
  constexpr std::string_view kBeginnings[] = {"HTTP/", "CONNECT ", "DELETE ", "GET ",
                                              "HEAD ", "POST ",    "PUT "};
  return std::ranges::any_of(kBeginnings, [&](auto words) { return line.starts_with(words); });
}

void WriteMaskedLine(oxu::TraceStream& stream, std::string_view line) {
  if (line.empty() || IsStartLine(line)) {
    stream << MaskedUrl{line};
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
  while (!text.empty()) {
    const std::size_t mark = text.find_first_of("?#");
    const std::size_t slashes = text.find("//");
    if (slashes < mark) {
      WriteEscaped(stream, text.substr(0, slashes + 2));
      text.remove_prefix(slashes + 2);
      const std::string_view authority = text.substr(0, text.find_first_of("/?#\r\n"));
      const std::size_t colon = authority.find(':');
      const std::size_t end = authority.rfind('@');
      if (end == kNowhere || colon > end) continue;
      WriteEscaped(stream, text.substr(0, colon + 1));
      stream << kMask;
      text.remove_prefix(end);
    } else if (mark != kNowhere) {
      const bool is_fragment = text[mark] == '#';
      WriteEscaped(stream, text.substr(0, mark + 1));
      text.remove_prefix(mark + 1);
      WriteMaskedQuery(stream, text, is_fragment);
    } else {
      WriteEscaped(stream, text);
      return stream;
    }
  }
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
