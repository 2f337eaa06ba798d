// Copies the text of a piece: decodes the escapes that can be, and writes those that must be.
#pragma once

#include <string>
#include <string_view>

#include "network_services/url_normalizer/normalize_options.h"
#include "network_services/url_normalizer/url_parser.h"

namespace network_services::url_normalizer {

class PieceCopier {
 public:
  PieceCopier(Piece type, UrlNormalizeOptions options);

  void Append(std::u16string_view text, std::u16string& out) const;

 private:
  // For a text that begins with "%". Answers how many units it has taken.
  std::size_t AppendEscapeSequence(std::u16string_view text, std::u16string& out) const;
  void AppendUnit(char16_t unit, std::u16string& out) const;
  // What would turn the text that people see, or hide in it, is written as escapes.
  void AppendVisibly(char16_t unit, std::u16string& out) const;
  bool MayDecode(char32_t ascii) const;

  const bool decode_;
  const bool verbatim_;
  const bool lower_case_;
  const bool in_authority_;
  const bool for_people_;
  const bool escape_space_;
  const bool plus_as_space_;
  const bool escape_quotes_;
};

}  // namespace network_services::url_normalizer
