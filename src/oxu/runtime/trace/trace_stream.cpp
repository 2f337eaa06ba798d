#include "oxu/runtime/trace/trace_stream.h"

#include <algorithm>
#include <charconv>
#include <cstring>
#include <ios>
#include <limits>

namespace oxu {

struct TraceStream::Output {
  using Char = char;

  TraceStream* stream;

  char* Extend(std::size_t count) const { return stream->Grow(count); }
};

void TraceStream::Commit() {
  if (char* const line = std::exchange(record_.buffer, nullptr)) {
    record_.tracer->Commit(line, length_);
  }
}

char* TraceStream::Grow(std::size_t count) {
  constexpr std::uint64_t kMost = std::numeric_limits<std::uint32_t>::max();
  // Without a buffer the tracer would take the request for one of a new line.
  if (!record_.buffer || count > kMost - length_) return nullptr;
  std::uint32_t needed = length_ + static_cast<std::uint32_t>(count);
  if (needed > capacity_) {
    const auto larger = static_cast<std::uint32_t>(std::max<std::uint64_t>(
        needed, std::min<std::uint64_t>(std::uint64_t{capacity_} * 2, kMost)));
    if (record_.tracer->GetBuffer(kTraceAny, &record_, larger) != sOk || !record_.buffer) {
      length_ = 0;
      capacity_ = 0;
      return nullptr;
    }
    capacity_ = larger;
  }
  return record_.buffer + std::exchange(length_, needed);
}

TraceStream& TraceStream::Write(const char* text, std::size_t length) {
  if (char* const out = Grow(length)) std::copy_n(text, length, out);
  return *this;
}

TraceStream& TraceStream::Fill(std::size_t count) {
  if (char* const out = Grow(count)) std::fill_n(out, count, static_cast<char>(format_.fill));
  return *this;
}

TraceStream& TraceStream::WritePadded(const char* prefix, std::size_t prefix_length,
                                      std::string_view text) {
  if (format_.width == 0 && prefix_length == 0) return Write(text.data(), text.size());
  Formatter(Output{this}, format_).WritePadded(text.data(), text.size(), prefix, prefix_length);
  return width(0);
}

TraceStream& TraceStream::WritePaddedWide(std::u16string_view text) {
  Formatter(Output{this}, format_).WriteWide(text.data(), text.size());
  return width(0);
}

TraceStream& TraceStream::WriteUnsigned(std::uint64_t number) {
  Formatter(Output{this}, format_).WriteUnsigned(number, format_.base);
  return width(0);
}

TraceStream& TraceStream::WriteSigned(std::int64_t number, int bits) {
  if (format_.base != 10) {
    return WriteUnsigned(static_cast<std::uint64_t>(number) << (64 - bits) >> (64 - bits));
  }
  Formatter(Output{this}, format_).WriteSigned(number);
  return width(0);
}

TraceStream& TraceStream::operator<<(double number) {
  // No double has more digits behind the point, nor more than 309 before it.
  constexpr int kMostDigits = 1074;
  char text[kMostDigits + 320];
  const auto format = scientific_ ? std::chars_format::scientific : std::chars_format::fixed;
  const int digits = precision_ < 0 ? 6 : std::min(precision_, kMostDigits);
  const auto end = std::to_chars(text, std::end(text), number, format, digits).ptr;
  // Padded with blanks on the left, whatever the stream's own way is.
  Formatter(Output{this}, {.width = format_.width}).WritePadded(text, end - text);
  return width(0);
}

TraceStream& TraceStream::operator<<(const void* pointer) {
  Formatter(Output{this}, format_)
      .WriteUnsigned(reinterpret_cast<std::uintptr_t>(pointer), 16, "0x", 2);
  return width(0);
}

TraceStream& TraceStream::operator<<(const Hex& number) {
  Formatter(Output{this}).WriteFormatted(number);
  return *this;
}

TraceStream& TraceStream::operator<<(const Dec& number) {
  Formatter(Output{this}).WriteFormatted(number);
  return *this;
}

TraceStream& TraceStream::operator<<(const ResultCodeWithText& result) {
  *this << "0x" << Hex(result.code);
  if (result.text) *this << " (" << result.text(result.code) << ")";
  return *this;
}

TraceStream& TraceStream::operator<<(const CheckFailureLocation& location) {
  return *this << location.file << ":" << location.line << "(" << location.expression << "),("
               << location.check << ") failed: ";
}

TraceStream& TraceStream::operator<<(std::ios_base& (*manipulator)(std::ios_base&)) {
  const auto is = [=](std::ios_base& (*other)(std::ios_base&)) { return manipulator == other; };
  if (is(std::dec)) format_.base = 10;
  if (is(std::hex)) format_.base = 16;
  if (is(std::oct)) format_.base = 8;
  if (is(std::left)) format_.alignment = -1;
  if (is(std::internal)) format_.alignment = 0;
  if (is(std::right)) format_.alignment = 1;
  if (is(std::fixed)) scientific_ = false;
  if (is(std::scientific)) scientific_ = true;
  if (is(std::showbase)) format_.showbase = true;
  return *this;
}

}  // namespace oxu
