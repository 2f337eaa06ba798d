// URLs, and the locations of redirects: the input's first line is a URL, the rest a location.
#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <string_view>

#include <oxu/runtime/exception.h>

#include "network_services/url/request_target.h"

namespace {

using namespace oxu;
using namespace oxu::network;

void Require(bool condition) {
  if (!condition) std::abort();
}

// The other kind of text must be split at the same places, and its server must survive composing.
void CheckParts(string_view_t text) {
  const UrlParts parts = ParseUrl(text);
  const wstring_t wide_text(text.begin(), text.end());
  const WideUrlParts wide = ParseUrl(wide_text);
  Require(wide.host.size() == parts.host.size() && wide.path.size() == parts.path.size());

  const string_t composed = ComposeUrl(parts);
  if (!IsHttpsScheme(parts.scheme) || parts.host.empty()) return;
  const UrlParts again = ParseUrl(composed);
  Require(again.host == parts.host && again.port == parts.port && again.path == parts.path &&
          again.query == parts.query);
}

void CheckRedirect(string_view_t url, string_view_t location) {
  RequestTarget target(url);
  const RequestTarget before = target;
  target.ApplyLocation(location);
  Require(target.GetPathAndQuery().starts_with('/') && !target.GetAuthority().contains('@'));
  // No path leads to another server.
  const bool is_path = location.starts_with('/') && !location.starts_with("//");
  if (is_path && before.scheme() != RequestTarget::Scheme::kNone && !before.host().empty()) {
    Require(target.HasSameOrigin(before));
  }
}

void Tolerate(auto check) {
  try {
    check();
  } catch (const UrlSyntaxError&) {
  } catch (const Exception&) {
  }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  const std::string_view input(reinterpret_cast<const char*>(data), size);
  const std::string_view url = input.substr(0, input.find('\n'));
  const std::string_view location = input.substr(std::min(size, url.size() + 1));

  Tolerate([&] { CheckParts(url); });
  Tolerate([&] { CheckRedirect(url, location); });
  Tolerate([&] { CheckRedirect("https://me@a:1/b/c?d", location); });
  return 0;
}
