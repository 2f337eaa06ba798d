#include "system_services/drives/database/mask.h"

#include <cstddef>
#include <iterator>
#include <utility>

#include <boost/xpressive/xpressive_dynamic.hpp>

namespace oxu::drives {
namespace {

struct TooMuchEffort {};

// What one match may take. Expressions with repetitions in repetitions would keep the library busy
// for years, or have it recurse beyond the stack, and it never gets past a "?" in a comment.
class Effort {
 public:
  void Count() {
    constexpr std::ptrdiff_t kMostStack = 1 << 20;
    if (--steps_left_ < 0 || stack_ - Stack() > kMostStack) throw TooMuchEffort();
  }

 private:
  static std::ptrdiff_t Stack() {
    return reinterpret_cast<std::ptrdiff_t>(__builtin_frame_address(0));
  }

  int steps_left_ = 1'000'000;
  const std::ptrdiff_t stack_ = Stack();
};

// A place in the mask or in the text that tells of each use.
class CountedPlace {
 public:
  using iterator_category = std::bidirectional_iterator_tag;
  using value_type = char;
  using difference_type = std::ptrdiff_t;
  using pointer = const char*;
  using reference = const char&;

  CountedPlace() = default;
  CountedPlace(const char* place, Effort* effort) : place_(place), effort_(effort) {}

  const char& operator*() const { return effort_->Count(), *place_; }
  CountedPlace& operator++() { return effort_->Count(), ++place_, *this; }
  CountedPlace& operator--() { return effort_->Count(), --place_, *this; }
  CountedPlace operator++(int) { return {std::exchange(place_, place_ + 1), effort_}; }
  CountedPlace operator--(int) { return {std::exchange(place_, place_ - 1), effort_}; }
  CountedPlace operator+(difference_type steps) const { return {place_ + steps, effort_}; }
  bool operator==(const CountedPlace& other) const {
    if (effort_) effort_->Count();  // places that nothing has set are compared too
    return place_ == other.place_;
  }

 private:
  const char* place_ = nullptr;
  Effort* effort_ = nullptr;
};

// Groups in groups in groups take the library seconds to read.
bool IsNestedTooDeep(std::string_view mask) {
  constexpr int kDeepestLevel = 20;
  int level = 0;
  for (std::size_t at = 0; at < mask.size(); ++at) {
    if (mask[at] == '\\') {
      ++at;
    } else if (mask[at] == '(') {
      if (++level > kDeepestLevel) return true;
    } else if (mask[at] == ')') {
      --level;
    }
  }
  return false;
}

// For a reference to a group that there isn't the library reads beyond its memory.
bool HasAllGroups(std::string_view mask, std::size_t groups) {
  for (std::size_t at = 0; at + 1 < mask.size(); ++at) {
    if (mask[at] != '\\') continue;
    const char next = mask[++at];
    if (next >= '1' && next <= '9' && static_cast<std::size_t>(next - '0') > groups) return false;
  }
  return true;
}

}  // namespace

MaskMatch MatchMask(std::string_view mask, std::string_view text) {
  namespace xpressive = boost::xpressive;
  // The library recurses along both. No drive has such a name, and no family of them such a mask.
  constexpr std::size_t kLongestText = 128, kLongestMask = 4096;
  if (mask.size() > kLongestMask || IsNestedTooDeep(mask)) return MaskMatch::kInvalidMask;
  if (text.size() > kLongestText) return MaskMatch::kNo;
  try {
    Effort effort;
    const auto begin = [&](std::string_view of) { return CountedPlace(of.data(), &effort); };
    const auto end = [&](std::string_view of) {
      return CountedPlace(of.data() + of.size(), &effort);
    };
    xpressive::regex_compiler<CountedPlace> compiler;
    const auto expression = compiler.compile(begin(mask), end(mask));
    if (!HasAllGroups(mask, expression.mark_count())) return MaskMatch::kInvalidMask;
    const bool matches = xpressive::regex_match(begin(text), end(text), expression);
    return matches ? MaskMatch::kYes : MaskMatch::kNo;
  } catch (const xpressive::regex_error&) {
    return MaskMatch::kInvalidMask;
  } catch (const TooMuchEffort&) {
    return MaskMatch::kInvalidMask;
  }
}

}  // namespace oxu::drives
