#include "network_services/http/masked_trace.h"

#include <algorithm>

#include "network_services/http/headers.h"

namespace network_services::http_client {

namespace {

constexpr std::string_view kMask = "???";
constexpr std::size_t kNowhere = std::string_view::npos;

}  // namespace

void WriteMaskedTrace(oxu::TraceStream& stream, std::string_view text, std::string_view marker,
                      std::string_view terminator) {
  for (std::size_t at; (at = FindIgnoringCase(text, marker)) != kNowhere;) {
    at += marker.size();
    stream << text.substr(0, at) << kMask;
    const std::size_t end = text.find(terminator, at);
    if (end == kNowhere) return;
    text.remove_prefix(end);
  }
  stream << text;
}

oxu::TraceStream& operator<<(oxu::TraceStream& stream, MaskedUrl url) {
  std::string_view text = url.text;
  for (std::size_t at; (at = text.find("//")) != kNowhere;) {
    stream << text.substr(0, at + 2);
    text.remove_prefix(at + 2);
    const std::string_view authority = text.substr(0, text.find_first_of("/?#\r\n"));
    const std::size_t colon = authority.find(':');
    const std::size_t end = authority.rfind('@');
    if (end == kNowhere || colon > end) continue;
    stream << text.substr(0, colon + 1) << kMask;
    text.remove_prefix(end);
  }
  return stream << text;
}

oxu::TraceStream& operator<<(oxu::TraceStream& stream, MaskedHeaders headers) {
  for (std::string_view text = headers.text; !text.empty();) {
    const std::string_view line = text.substr(0, text.find_first_of("\r\n"));
    const std::size_t colon = line.find(':');
    if (colon != kNowhere && IsSecretHeader(line.substr(0, colon))) {
      stream << line.substr(0, colon) << ": " << kMask;
    } else {
      stream << MaskedUrl{line};
    }
    const std::size_t next = std::min(text.find_first_not_of("\r\n", line.size()), text.size());
    stream << text.substr(line.size(), next - line.size());
    text.remove_prefix(next);
  }
  return stream;
}

bool IsSecretHeader(std::string_view name) {
  constexpr std::string_view kNames[] = {"Authorization", "Proxy-Authorization", "Cookie",
                                         "Set-Cookie"};
  return std::ranges::any_of(
      kNames, [&](auto secret) { return oxu::text::EqualsIgnoreCaseAscii(name, secret); });
}

}  // namespace network_services::http_client
