/*
 * Scores text by how regular its separators are. ScoreCsv walks the characters once, skips what is
 * quoted, and gives the commas and semicolons of each counted line to a Series of their own; the
 * steadier of the two decides the score.
 */
#include "format_recognizer/text/csv_score.h"

#include <algorithm>
#include <cmath>

namespace format_recognizer {
namespace {

// How many separators of one kind the lines have.
class Series {
 public:
  void Add(std::uint32_t count) {
    ++lines_;
    sum_ += count;
    squares_ += static_cast<double>(count) * count;
  }

  // The standard deviation in percent of the mean, at most 100.
  std::uint32_t Variation() const {
    // Also keeps an empty series from dividing by zero.
    if (sum_ == 0) return 100;
    const double mean = sum_ / lines_;
    // Rounding can leave a tiny negative value here, whose root would be NaN.
    const double deviation = std::sqrt(std::abs(squares_ / lines_ - mean * mean));
    return deviation < mean ? static_cast<std::uint32_t>(deviation * 100 / mean) : 100;
  }

 private:
  double lines_ = 0;
  double sum_ = 0;
  double squares_ = 0;
};

struct Line {
  std::uint32_t commas = 0;
  std::uint32_t semicolons = 0;
  bool has_content = false;
};

}  // namespace

std::uint32_t ScoreCsv(std::string_view text) {
  Series commas, semicolons;
  Line line;
  const auto count_line = [&] {
    commas.Add(line.commas);
    semicolons.Add(line.semicolons);
  };

  enum { kOutside, kQuoted, kClosing } state = kOutside;
  for (const char character : text) {
    if (character == '"') {
      // A doubled quote inside a field closes and reopens it.
      state = state == kQuoted ? kClosing : kQuoted;
      continue;
    }
    if (state == kQuoted) continue;
    if (character == ',') {
      ++line.commas;
    } else if (character == ';') {
      ++line.semicolons;
    } else if (character == '\n') {
      if (line.has_content || line.commas == 0 || line.semicolons == 0) count_line();
      line = {};
    } else if (character != '\r' && state == kOutside) {
      line.has_content = true;
    }
    state = kOutside;
  }
  // A last line without a line feed; text that ends in one adds no empty line.
  if (line.commas > 0 || line.semicolons > 0) count_line();

  constexpr std::uint32_t kIrregular = 50;
  const std::uint32_t variation = std::min(commas.Variation(), semicolons.Variation());
  // Counts of 2, 2 and 4 vary by 35 percent and score (50 - 35) * 90 / 50 = 27.
  return variation < kIrregular ? (kIrregular - variation) * 90 / kIrregular : 0;
}

}  // namespace format_recognizer
