/*
 * Encodes and decodes Punycode as in RFC 3492, without the "xn--" prefix. ASCII characters come
 * first, then a delimiter, then numbers that tell which character to insert next and where. Both
 * directions adapt the bias after each number through the same helpers, so a change to Adapt or
 * Threshold must suit both. On failure the output may hold a partial result.
 */
#include "network_services/idna/punycode.h"

#include <algorithm>
#include <cstdint>

namespace network_services {
namespace {

constexpr std::uint32_t kBase = 36;
constexpr std::uint32_t kTMin = 1;
constexpr std::uint32_t kTMax = 26;
constexpr std::uint32_t kSkew = 38;
constexpr std::uint32_t kDamp = 700;
constexpr std::uint32_t kInitialBias = 72;
constexpr std::uint32_t kInitialN = 0x80;
constexpr char kDelimiter = '-';
// Numbers are computed in 64 bits and must fit in 32.
constexpr std::uint64_t kLargest = 0xFFFFFFFF;

// `count` includes the character just handled, so it is at least 1 and the division is sound. For
// "bücher", delta 745 with count 6 gives 1 after damping and a new bias of 0.
std::uint32_t Adapt(std::uint64_t delta, std::size_t count, bool first) {
  delta /= first ? kDamp : 2;
  delta += delta / count;
  std::uint32_t k = 0;
  for (; delta > (kBase - kTMin) * kTMax / 2; k += kBase) delta /= kBase - kTMin;
  return k + (kBase - kTMin + 1) * delta / (delta + kSkew);
}

// The result is between 1 and 26, so kBase - threshold is at least 10 and can serve as a divisor.
std::uint32_t Threshold(std::uint32_t k, std::uint32_t bias) {
  return k <= bias ? kTMin : std::min(k - bias, kTMax);
}

// kBase for what is no digit.
std::uint32_t DigitValue(char digit) {
  if (digit >= 'a' && digit <= 'z') return digit - 'a';
  if (digit >= 'A' && digit <= 'Z') return digit - 'A';
  return digit >= '0' && digit <= '9' ? digit - '0' + 26 : kBase;
}

// The digit below its threshold ends the number. With bias 72, 745 gives digits 10, 21 and 0,
// written "kva".
void AppendNumber(std::uint64_t number, std::uint32_t bias, std::string* out) {
  constexpr std::string_view kDigits = "abcdefghijklmnopqrstuvwxyz0123456789";
  for (std::uint32_t k = kBase;; k += kBase) {
    const std::uint32_t threshold = Threshold(k, bias);
    if (number < threshold) break;
    out->push_back(kDigits[threshold + (number - threshold) % (kBase - threshold)]);
    number = (number - threshold) / (kBase - threshold);
  }
  out->push_back(kDigits[number]);
}

}  // namespace

PunycodeStatus PunycodeEncode(std::u32string_view code_points, std::size_t capacity,
                              std::string* out) {
  out->clear();
  for (const char32_t code_point : code_points) {
    if (code_point < kInitialN) out->push_back(static_cast<char>(code_point));
  }
  const std::size_t basic = out->size();
  if (basic != 0) out->push_back(kDelimiter);

  std::uint64_t n = kInitialN;
  std::uint64_t delta = 0;
  std::uint32_t bias = kInitialBias;
  for (std::size_t handled = basic; handled < code_points.size(); ++delta, ++n) {
    std::uint64_t next = kLargest;
    for (const char32_t code_point : code_points) {
      // Finds the smallest character not yet handled, so characters are inserted in rising order,
      // and equal ones from left to right.
      if (code_point >= n && code_point < next) next = code_point;
    }
    // Skipping a code point costs one step for each possible position. In "bücher" five characters
    // are handled, so going from 0x80 to 0xFC adds 124 * 6 = 744; the "b" before "ü" makes it 745.
    delta += (next - n) * (handled + 1);
    n = next;
    for (const char32_t code_point : code_points) {
      if (code_point < n) ++delta;
      if (delta > kLargest) return PunycodeStatus::kOverflow;
      if (code_point != n) continue;
      AppendNumber(delta, bias, out);
      bias = Adapt(delta, handled + 1, handled == basic);
      delta = 0;
      ++handled;
    }
  }
  return out->size() > capacity ? PunycodeStatus::kBigOutput : PunycodeStatus::kSuccess;
}

PunycodeStatus PunycodeDecode(std::string_view ascii, std::size_t capacity, std::u32string* out) {
  out->clear();
  // The last hyphen is the delimiter, since no digit is a hyphen. One at the very start isn't
  // split off and then fails as a digit.
  if (const std::size_t basic = ascii.rfind(kDelimiter); basic != ascii.npos && basic != 0) {
    if (basic > capacity) return PunycodeStatus::kBigOutput;
    for (const unsigned char character : ascii.substr(0, basic)) {
      if (character >= kInitialN) return PunycodeStatus::kBadInput;
      out->push_back(character);
    }
    ascii.remove_prefix(basic + 1);
  }

  std::uint64_t n = kInitialN;
  std::uint32_t bias = kInitialBias;
  for (std::uint64_t position = 0; !ascii.empty(); ++position) {
    const std::uint64_t before = position;
    for (std::uint64_t k = kBase, weight = 1;; k += kBase) {
      const std::uint32_t digit = ascii.empty() ? kBase : DigitValue(ascii.front());
      if (digit == kBase) return PunycodeStatus::kBadInput;
      ascii.remove_prefix(1);
      position += digit * weight;
      // Checking both values in every round keeps the next product and sum within 64 bits.
      if (position > kLargest) return PunycodeStatus::kOverflow;
      const std::uint32_t threshold = Threshold(k, bias);
      if (digit < threshold) break;
      weight *= kBase - threshold;
      if (weight > kLargest) return PunycodeStatus::kOverflow;
    }
    const std::size_t count = out->size() + 1;
    // Later rounds start at position 1 or more, because the loop steps past the character just
    // inserted, so 0 marks the first number.
    bias = Adapt(position - before, count, before == 0);
    // One number holds both values: after "bcher", 745 with count 6 raises n by 124 to 0xFC and
    // leaves position 1, which puts "ü" after the "b".
    n += position / count;
    position %= count;
    if (n > kLargest) return PunycodeStatus::kOverflow;
    if (n >> 11 == 0xD800 >> 11) return PunycodeStatus::kBadInput;  // half of a character
    if (count > capacity) return PunycodeStatus::kBigOutput;
    out->insert(position, 1, static_cast<char32_t>(n));
  }
  return PunycodeStatus::kSuccess;
}

}  // namespace network_services
