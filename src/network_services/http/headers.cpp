#include "network_services/http/headers.h"

#include <algorithm>

#include <oxu/runtime/exception.h>
#include <oxu/runtime/text/parse_decimal.h>

#include "network_services/http/secret_memory.h"

namespace network_services::http_client {

namespace {

bool SameLetter(char a, char b) { return oxu::text::ToLowerAscii(a) == oxu::text::ToLowerAscii(b); }

std::string_view Trimmed(std::string_view text) {
  text.remove_prefix(std::min(text.find_first_not_of(" \t"), text.size()));
  return text.substr(0, text.find_last_not_of(" \t") + 1);
}

// Up to the next comma that stands in no quotes, which is removed too.
std::string_view TakeListItem(std::string_view& list) {
  bool quoted = false;
  std::size_t end = 0;
  for (; end < list.size() && (quoted || list[end] != ','); ++end) {
    if (list[end] == '"') quoted = !quoted;
    if (quoted && list[end] == '\\') ++end;
  }
  end = std::min(end, list.size());
  const std::string_view item = list.substr(0, end);
  list.remove_prefix(std::min(end + 1, list.size()));
  return item;
}

template <class Headers>
HttpHeaders CopyAll(const Headers& headers) {
  HttpHeaders copies(SecretMemory());
  copies.reserve(headers.size() + 1);
  for (const auto& [name, value] : headers) {
    copies.push_back(MakeHeader(ToView(name), ToView(value)));
  }
  return copies;
}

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
      headers = HttpHeaders(SecretMemory());
    } else if (const std::size_t colon = line.find(':'); colon != std::string_view::npos) {
      headers.push_back(MakeHeader(line.substr(0, colon), Trimmed(line.substr(colon + 1))));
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

std::string_view FindHeader(const HttpHeaders& headers, std::string_view name) {
  const auto found = std::ranges::find_if(headers, [&](const HttpHeaderItem& header) {
    return oxu::text::EqualsIgnoreCaseAscii(ToView(header.Name), name);
  });
  return found == headers.end() ? std::string_view() : ToView(found->Value);
}

bool OffersScheme(const HttpHeaders& headers, std::string_view name, std::string_view scheme) {
  return std::ranges::any_of(headers, [&](const HttpHeaderItem& header) {
    if (!oxu::text::EqualsIgnoreCaseAscii(ToView(header.Name), name)) return false;
    for (std::string_view rest = ToView(header.Value); !rest.empty();) {
      const std::string_view item = Trimmed(TakeListItem(rest));
      const std::string_view word = item.substr(0, item.find_first_of(" \t="));
      const bool is_parameter = Trimmed(item.substr(word.size())).starts_with('=');
      if (!is_parameter && oxu::text::EqualsIgnoreCaseAscii(word, scheme)) return true;
    }
    return false;
  });
}

std::optional<std::uint64_t> FindContentLength(const HttpHeaders& headers) {
  const std::string_view text = FindHeader(headers, kContentLength);
  if (text.empty()) return std::nullopt;
  const auto length = oxu::text::ParseDecimal<std::uint64_t>(text);
  if (length) return length.value;
  oxu::ThrowCheckResultFailedWithMessage(oxu::eInvalidArgument, "Content-Length is no number");
}

void RemoveHeaders(HttpHeaders& headers, std::string_view name) {
  const auto named = [&](const HttpHeaderItem& header) {
    return oxu::text::EqualsIgnoreCaseAscii(ToView(header.Name), name);
  };
  headers.erase(std::remove_if(headers.begin(), headers.end(), named), headers.end());
}

HttpHeaderItem MakeHeader(std::string_view name, std::string_view value) {
  return {oxu::string_t(name, SecretMemory()), oxu::string_t(value, SecretMemory())};
}

HttpHeaders CopyHeaders(oxu::range_t<const HttpHeaderView*> headers) { return CopyAll(headers); }

HttpHeaders CopyHeaders(const HttpHeaders& headers) { return CopyAll(headers); }

}  // namespace network_services::http_client
