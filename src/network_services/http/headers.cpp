#include "network_services/http/headers.h"

#include <algorithm>

#include <oxu/runtime/exception.h>

namespace network_services::http_client {

namespace {

bool SameLetter(char a, char b) { return oxu::text::ToLowerAscii(a) == oxu::text::ToLowerAscii(b); }

oxu::string_t ToString(std::string_view text) { return oxu::string_t(text.data(), text.size()); }

}  // namespace

std::size_t FindIgnoringCase(std::string_view text, std::string_view part) {
  const auto found = std::search(text.begin(), text.end(), part.begin(), part.end(), SameLetter);
  return found == text.end() ? std::string_view::npos : found - text.begin();
}

std::size_t ParseHeaderBlock(std::string_view text, HttpHeaders& headers) {
  for (bool first = true; !text.empty(); first = false) {
    const std::string_view line = text.substr(0, text.find_first_of("\r\n"));
    text.remove_prefix(std::min(line.size() + 1, text.size()));
    if (first && line.starts_with("HTTP/")) {
      headers.clear();
    } else if (const std::size_t colon = line.find(':'); colon != std::string_view::npos) {
      const std::size_t value = std::min(line.find_first_not_of(" \t", colon + 1), line.size());
      headers.push_back({ToString(line.substr(0, colon)), ToString(line.substr(value))});
    }
  }
  return headers.size();
}

void CheckHeaders(const HttpHeaders& headers) {
  const auto breaks_line = [](TextRange text) {
    return std::ranges::any_of(text, [](char c) { return c == '\r' || c == '\n' || c == '\0'; });
  };
  for (const HttpHeaderItem& header : headers) {
    if (breaks_line(header.Name) || breaks_line(header.Value)) {
      oxu::ThrowCheckResultFailedWithMessage(oxu::eInvalidArgument, "line break in a header");
    }
  }
}

void RemoveHeaders(HttpHeaders& headers, std::string_view name) {
  const auto named = [&](const HttpHeaderItem& header) {
    return oxu::text::EqualsIgnoreCaseAscii(ToView(header.Name), name);
  };
  headers.erase(std::remove_if(headers.begin(), headers.end(), named), headers.end());
}

HttpHeaders CopyHeaders(oxu::range_t<const HttpHeaderView*> headers) {
  HttpHeaders copies;
  copies.reserve(headers.size() + 1);
  for (const HttpHeaderView& header : headers) {
    copies.push_back({ToString(ToView(header.name)), ToString(ToView(header.value))});
  }
  return copies;
}

}  // namespace network_services::http_client
