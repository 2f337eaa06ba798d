// URLs in all three forms: the input's first byte gives the flags.
#include "network_services/url_normalizer/url_normalizer.h"

#include <algorithm>
#include <cstdint>
#include <cstdlib>

#include "network_services/url_normalizer/url_parser.h"
#include "support/test_services.h"

namespace {

using namespace oxu;
using namespace network_services::url_normalizer;

void Require(bool condition) {
  if (!condition) std::abort();
}

bool IsAscii(std::string_view text) {
  // The unsigned parameter matters: where char is signed, a byte such as 0xC3 would be negative
  // and pass as below 0x80.
  return std::all_of(text.begin(), text.end(), [](unsigned char byte) { return byte < 0x80; });
}

// How often a text has what delimits a host.
std::size_t CountDelimiters(std::string_view text) {
  return std::count_if(text.begin(), text.end(), [](char byte) {
    return std::string_view("/\\?#@: ").find(byte) != std::string_view::npos;
  });
}

// Keeps the last host piece reported, as a view and not a copy, so the text behind it must outlive
// the finder.
struct HostFinder final : PieceSink<char> {
  void OnPiece(Piece type, std::string_view text) override {
    if (type == Piece::kHost) host = text;
  }
  std::string_view host;
};

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  if (size == 0) return 0;
  const TestServices services;
  const auto normalizer = Object<UrlNormalizer>::New(services.locator.get());
  // The same flags go to every call up to the host check, which uses 0 instead.
  const std::uint32_t flags = data[0];
  const std::string_view url(reinterpret_cast<const char*>(data + 1), size - 1);

  string_t out;
  // Only a plain sOk promises ASCII output; other results are not checked.
  if (normalizer->NormalizeEx(url, nullptr, UrlForm::kTechnical, flags, &out) == sOk) {
    Require(IsAscii(out));
  }
  // The results of these three calls are ignored: they only have to run through on any input.
  normalizer->Normalize(url, UrlForm::kUserFriendly, flags, &out);
  normalizer->Normalize(url, UrlForm::kLookup, flags, &out);
  wstring_t wide;
  normalizer->TransformToUserFriendly8(0, 0, flags, url, &wide);

  // No decoding gives a host a delimiter.
  HostFinder finder;
  // Without a parsed, non-empty host there is nothing to compare with.
  if (ParseUrlPieces<char>(url, {}, finder) && !finder.host.empty()) {
    for (const UrlForm form : {UrlForm::kTechnical, UrlForm::kUserFriendly}) {
      if (normalizer->Normalize(url, form, 0, &out) != sOk) continue;
      // A host written as "a%2Fb" counts 0 delimiters, since the percent sign is not one of them.
      // Were it decoded to "a/b", the output would count 1 and this would abort.
      Require(CountDelimiters(out) <= CountDelimiters(finder.host));
    }
  }
  return 0;
}
