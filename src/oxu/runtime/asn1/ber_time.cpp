/*
 * Turns an ASN.1 time text into ticks. ParseBerTime takes the fields from left to right through a
 * TimeReader, which remembers the first failure, so one check after the last field is enough. The
 * fields then go through the local or the plain calendar conversion, and a zone offset is
 * subtracted. The output is written only on success.
 */
#include "oxu/runtime/asn1/ber_time.h"

#include <cstddef>
#include <cstdint>

#include "oxu/runtime/time/calendar.h"
#include "oxu/runtime/time/local_time.h"

namespace oxu {
namespace {

class TimeReader {
 public:
  explicit TimeReader(std::string_view text) : rest_(text) {}

  // The first failure stays; all later reads give 0.
  result_t result() const { return result_; }

  std::uint16_t ReadNumber(int digits) {
    unsigned number = 0;
    for (; digits > 0; --digits) {
      const char digit = ReadCharacter();
      // At the end of the text ReadCharacter has already failed with eBufferTooSmall, which this
      // can't replace. The number is then meaningless, and 0 is returned in its place.
      if (digit < '0' || digit > '9') Fail(eInvalidArgument);
      number = number * 10 + static_cast<unsigned>(digit - '0');
    }
    return Failed(result_) ? 0 : static_cast<std::uint16_t>(number);
  }

  char ReadCharacter() {
    if (rest_.empty()) {
      Fail(eBufferTooSmall);
      return 0;
    }
    const char character = rest_.front();
    rest_.remove_prefix(1);
    return character;
  }

  bool AtEnd() const { return rest_.empty(); }
  char Peek() const { return rest_.empty() ? '\0' : rest_.front(); }

  // Up to the first character that is no digit. Only the first six count.
  std::uint32_t ReadMicroseconds() {
    std::uint32_t value = 0;
    std::uint32_t unit = 100'000;
    // From the seventh digit on the unit is 0, so further digits are consumed but add nothing: .5
    // gives 500000 and .1234567 gives 123456.
    for (; Peek() >= '0' && Peek() <= '9'; unit /= 10) {
      value += unit * static_cast<std::uint32_t>(ReadCharacter() - '0');
    }
    return value;
  }

  void Fail(result_t result) {
    if (Succeeded(result_)) result_ = result;
  }

 private:
  std::string_view rest_;
  result_t result_ = sOk;
};

bool IsZone(char character) { return character == 'Z' || character == '+' || character == '-'; }

}  // namespace

result_t ParseBerTime(std::string_view text, BerTimeKind kind, datetime_t& time) {
  TimeReader reader(text);
  std::uint16_t year = reader.ReadNumber(kind == BerTimeKind::kUtcTime ? 2 : 4);
  // 49 becomes 2049 and 50 becomes 1950.
  if (kind == BerTimeKind::kUtcTime) year += year < 50 ? 2000 : 1900;
  const std::uint16_t month = reader.ReadNumber(2);
  const std::uint16_t day = reader.ReadNumber(2);
  const std::uint16_t hour = reader.ReadNumber(2);
  const std::uint16_t minute = reader.ReadNumber(2);
  if (reader.AtEnd()) reader.Fail(eBufferTooSmall);

  std::uint16_t second = 0;
  std::uint32_t microseconds = 0;
  if (!IsZone(reader.Peek())) {
    second = reader.ReadNumber(2);
    if (reader.Peek() == '.') {
      reader.ReadCharacter();
      microseconds = reader.ReadMicroseconds();
      if (!reader.AtEnd() && !IsZone(reader.Peek())) reader.Fail(eInvalidArgument);
    }
  }

  const bool is_local = !IsZone(reader.Peek());
  std::int64_t offset = 0;
  if (!is_local) {
    const char sign = reader.ReadCharacter();
    if (sign != 'Z') {
      const std::uint16_t hours = reader.ReadNumber(2);
      offset = datetime::MakeDuration(0, hours, reader.ReadNumber(2));
      if (sign == '-') offset = -offset;
    }
  }
  // The calendar functions get the month counted from 0, so a 0 here would turn into -1 below. It
  // is also what a failed read gives, but then the earlier failure stays.
  if (month == 0) reader.Fail(eInvalidArgument);
  if (Failed(reader.result())) return reader.result();

  try {
    const auto make = is_local ? datetime::FromLocalCalendarFields : datetime::FromCalendarFields;
    const datetime_t shown =
        make(year, month - 1, day, hour, minute, second,
             static_cast<std::uint16_t>(microseconds / 1000), microseconds % 1000);
    // Ticks are unsigned, so a positive offset larger than them would wrap. For a negative one the
    // cast and the subtraction, both modulo 2^64, add its size: 07:00 with -0500 becomes 12:00.
    if (offset > 0 && shown.ticks < static_cast<std::uint64_t>(offset)) return eInvalidArgument;
    time.ticks = shown.ticks - static_cast<std::uint64_t>(offset);
    return sOk;
  } catch (const datetime::TimeSystemError&) {
    return eInvalidArgument;
  }
}

}  // namespace oxu
