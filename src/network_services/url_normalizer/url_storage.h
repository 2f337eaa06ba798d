// One URL on its way to the technical or the user-friendly form.
#pragma once

#include <string>
#include <vector>

#include <oxu/runtime/text/basic_string.h>

#include "network_services/url_normalizer/normalize_options.h"
#include "network_services/url_normalizer/url_parser.h"

namespace network_services::url_normalizer {

class UrlStorage : private PieceSink<char16_t> {
 public:
  explicit UrlStorage(UrlNormalizeOptions options) : options_(options) {}

  // Once. Puts each piece through the rules of its component. Raises ResultCodeException for a
  // scheme that is kept and invalid.
  bool Parse(std::u16string_view url);

  bool IsUrlValid() const { return !text_.empty(); }

  // Once, after Parse: the URL, with a numeric host as four decimal numbers and no ":" behind the
  // host unless a port follows.
  std::u16string_view Finish();

 private:
  struct Range {
    std::size_t begin = 0;
    std::size_t end = 0;

    std::size_t size() const { return end - begin; }
  };

  void OnPiece(Piece type, std::u16string_view piece) override;
  void OnOpaqueScheme(OpaqueScheme scheme) override;

  bool IsKept(Piece type) const;
  // What these two answer lasts until the next piece.
  std::u16string_view ApplyHostRules(std::u16string_view host);
  const std::vector<std::u16string_view>& ApplyPathRules(std::u16string_view path);
  void RemoveDoubleDotSegments();

  UrlNormalizeOptions options_;
  std::u16string text_;
  Range host_;
  Range port_;

  // Room to work in, which all pieces share.
  std::u16string decoded_;
  std::u16string rewritten_;
  std::vector<std::u16string_view> sub_pieces_;
};

}  // namespace network_services::url_normalizer
