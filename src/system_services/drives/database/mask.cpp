#include "system_services/drives/database/mask.h"

#include <cstddef>
#include <iterator>

#include <boost/xpressive/xpressive_dynamic.hpp>

namespace oxu::drives {
namespace {

struct TooManySteps {};

// A place in the text, from which the library can read only so often. Expressions with repetitions
// in repetitions would keep it busy for years.
class CountedPlace {
 public:
  using iterator_category = std::bidirectional_iterator_tag;
  using value_type = char;
  using difference_type = std::ptrdiff_t;
  using pointer = const char*;
  using reference = const char&;

  CountedPlace() = default;
  CountedPlace(const char* place, int* reads_left) : place_(place), reads_left_(reads_left) {}

  const char& operator*() const {
    if (--*reads_left_ < 0) throw TooManySteps();
    return *place_;
  }
  CountedPlace& operator++() { return ++place_, *this; }
  CountedPlace& operator--() { return --place_, *this; }
  CountedPlace operator++(int) { return {place_++, reads_left_}; }
  CountedPlace operator--(int) { return {place_--, reads_left_}; }
  bool operator==(const CountedPlace& other) const { return place_ == other.place_; }

 private:
  const char* place_ = nullptr;
  int* reads_left_ = nullptr;
};

}  // namespace

MaskMatch MatchMask(std::string_view mask, std::string_view text) {
  namespace xpressive = boost::xpressive;
  // The library recurses along both. No drive has such a name, and no family of them such a mask.
  constexpr std::size_t kLongestText = 128, kLongestMask = 4096;
  if (mask.size() > kLongestMask) return MaskMatch::kInvalidMask;
  if (text.size() > kLongestText) return MaskMatch::kNo;
  try {
    int reads_left = 100'000;
    const CountedPlace begin(text.data(), &reads_left);
    const CountedPlace end(text.data() + text.size(), &reads_left);
    xpressive::regex_compiler<CountedPlace> compiler;
    const auto expression = compiler.compile(mask.begin(), mask.end());
    const bool matches = xpressive::regex_match(begin, end, expression);
    return matches ? MaskMatch::kYes : MaskMatch::kNo;
  } catch (const xpressive::regex_error&) {
    return MaskMatch::kInvalidMask;
  } catch (const TooManySteps&) {
    return MaskMatch::kInvalidMask;
  }
}

}  // namespace oxu::drives
