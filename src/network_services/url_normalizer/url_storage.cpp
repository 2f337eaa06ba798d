#include "network_services/url_normalizer/url_storage.h"

#include <algorithm>
#include <bit>

#include <oxu/runtime/exception.h>

#include "network_services/idna/host_name.h"
#include "network_services/url_normalizer/characters.h"
#include "network_services/url_normalizer/numeric_host.h"
#include "network_services/url_normalizer/piece_copier.h"

namespace network_services::url_normalizer {

using namespace oxu;
using std::u16string_view;

namespace {

void CheckScheme(u16string_view scheme) {
  const auto is_allowed = [](char16_t c) { return IsLetter(c) || IsDigit(c) || IsOneOf(c, "+-."); };
  if (!IsLetter(scheme.front()) || !std::all_of(scheme.begin(), scheme.end(), is_allowed)) {
    throw ResultCodeException(eUnspecified, "URL scheme is invalid");
  }
}

bool IsOfTheWeb(u16string_view url) {
  const auto is_scheme = [&url](std::string_view name) {
    return std::ranges::equal(url.substr(0, url.find(u':')), name, {}, ToLowerAscii);
  };
  while (url.size() > 5 && is_scheme("blob")) url.remove_prefix(5);
  return std::ranges::any_of(kWebSchemes, is_scheme) || is_scheme("ws") || is_scheme("wss");
}

// Takes the next segment off a path, with the slash that ends it.
u16string_view TakeSegment(u16string_view& path) {
  const u16string_view segment = path.substr(0, std::min(path.find('/'), path.size() - 1) + 1);
  path.remove_prefix(segment.size());
  return segment;
}

// A leading slash stays.
void RemoveLastSegment(std::u16string& path) {
  while (path.size() > 1 && path.back() == '/') path.pop_back();
  while (!path.empty() && path.back() != '/') path.pop_back();
}

}  // namespace

bool UrlStorage::Parse(u16string_view url) {
  std::u16string slashed;
  if (url.find(u'\\') != url.npos && IsOfTheWeb(url)) {  // where browsers take it for a slash
    slashed = url;
    const std::size_t end = std::min(slashed.find_first_of(u"?#"), slashed.size());
    std::replace(slashed.begin(), slashed.begin() + end, u'\\', u'/');
    url = slashed;
  }
  text_.reserve(std::bit_ceil(url.size()));
  return ParseUrlPieces<char16_t>(url, {.lenient_scheme = (options_ & option::kLenientScheme) != 0},
                                  *this);
}

void UrlStorage::OnOpaqueScheme(OpaqueScheme scheme) {
  options_ |= option::kVerbatimPieces;
  if (scheme != OpaqueScheme::kMailto) return;
  options_ &= ~(option::kEscapeSpace | option::kEscapeQuotes);
  options_ |= option::kEmitPath;
}

void UrlStorage::OnPiece(Piece type, u16string_view piece) {
  if (!IsKept(type)) return;
  if (type == Piece::kScheme) CheckScheme(piece);

  const std::size_t begin = text_.size();
  // ApplyHostRules decodes the host, and what it leaves would be another one.
  const PieceCopier copier(type,
                           type == Piece::kHost ? options_ & ~option::kDecodeEscapes : options_);
  if (type == Piece::kPath && (options_ & option::kCleanUp)) {
    for (const u16string_view part : ApplyPathRules(piece)) copier.Append(part, text_);
  } else {
    copier.Append(type == Piece::kHost ? ApplyHostRules(piece) : piece, text_);
  }
  if (type == Piece::kHost) host_ = {begin, text_.size()};
  if (type == Piece::kPort) port_ = {begin, text_.size()};
}

bool UrlStorage::IsKept(Piece type) const {
  switch (type) {
    case Piece::kScheme:
    case Piece::kSchemeSeparator:
      return options_ & option::kEmitScheme;
    case Piece::kUserName:
      return options_ & option::kEmitUserName;
    case Piece::kPassword:
      return options_ & option::kEmitPassword;
    case Piece::kUserInfoSeparator:
      return options_ & (option::kEmitUserName | option::kEmitPassword);
    case Piece::kPort:
    case Piece::kPortSeparator:
      return options_ & option::kEmitPort;
    case Piece::kPath:
      return options_ & option::kEmitPath;
    case Piece::kQuery:
      return options_ & option::kEmitQuery;
    case Piece::kFragment:
      return options_ & option::kEmitFragment;
    case Piece::kHost:
      break;
  }
  return true;
}

u16string_view UrlStorage::ApplyHostRules(u16string_view host) {
  if ((options_ & option::kDecodeEscapes) && host.find('%') != host.npos) {
    decoded_.clear();
    PieceCopier(Piece::kHost, option::kDecodeEscapes | option::kVerbatimPieces)
        .Append(host, decoded_);
    host = decoded_;
  }
  // What can't be converted stays as it is.
  if ((options_ & option::kPunycodeHost) && !IsAscii(host)) {
    if (Succeeded(HostToAscii(host, &rewritten_))) host = rewritten_;
  } else if (options_ & option::kUnicodeHost) {
    if (Succeeded(HostForPeople(host, &rewritten_))) host = rewritten_;
  }
  if ((options_ & option::kCleanUp) && host.size() >= 2) {
    while (host.ends_with('.')) host.remove_suffix(1);
  }
  return host;
}

const std::vector<u16string_view>& UrlStorage::ApplyPathRules(u16string_view path) {
  // The stretches between the surplus slashes and the "." segments.
  sub_pieces_.clear();
  bool continues = false;
  for (bool first = true; !path.empty(); first = false) {
    const u16string_view segment = TakeSegment(path);
    const bool kept = segment != u"." && segment != u"./" && (segment != u"/" || first);
    if (kept && continues) {
      sub_pieces_.back() = {sub_pieces_.back().data(), sub_pieces_.back().size() + segment.size()};
    } else if (kept) {
      sub_pieces_.push_back(segment);
    }
    continues = kept;
  }

  const auto has_two_dots = [](u16string_view part) { return part.find(u"..") != part.npos; };
  if (std::any_of(sub_pieces_.begin(), sub_pieces_.end(), has_two_dots)) RemoveDoubleDotSegments();

  if (!(options_ & option::kKeepRootPath) && !sub_pieces_.empty() && sub_pieces_.back() == u"/") {
    sub_pieces_.pop_back();
  }
  return sub_pieces_;
}

void UrlStorage::RemoveDoubleDotSegments() {
  rewritten_.clear();
  for (u16string_view part : sub_pieces_) {
    while (!part.empty()) {
      const u16string_view segment = TakeSegment(part);
      if (segment == u".." || segment == u"../") {
        RemoveLastSegment(rewritten_);
      } else {
        rewritten_.append(segment);
      }
    }
  }
  sub_pieces_.assign(1, rewritten_);
}

u16string_view UrlStorage::Finish() {
  if (host_.size() == 0) return text_;
  // A wildcard port joins its host: "host*".
  const u16string_view port = u16string_view(text_).substr(port_.begin, port_.size());
  if ((port.empty() || port == u"*") && text_[host_.end] == ':') text_.erase(host_.end, 1);

  const u16string_view host = u16string_view(text_).substr(host_.begin, host_.size());
  if (const std::optional<ipv4_t> address = ParseNumericHost(host)) {
    const ipv4_text_t dotted = ToFixedString(*address);
    text_.replace(host_.begin, host_.size(), std::u16string(dotted.begin(), dotted.end()));
  }
  return text_;
}

}  // namespace network_services::url_normalizer
