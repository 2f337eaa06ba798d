// Writing trace lines.
//
//   Trace(tracer, kTraceInfo) << "-> Start " << count;
//
// The tracer decides first, with one virtual call: a line that it does not want is never formatted.
// Else the line is built in the tracer's own buffer and committed at the end of the statement.
#pragma once

#include <concepts>
#include <cstddef>
#include <cstdint>
#include <iosfwd>
#include <optional>
#include <string_view>
#include <type_traits>
#include <utility>

#include <oxu/runtime/object.h>
#include <oxu/runtime/result.h>
#include <oxu/runtime/text/format.h>
#include <oxu/runtime/text/string_view.h>
#include <oxu/runtime/tracer.h>
#include <oxu/runtime/value/vector.h>

namespace oxu {

// Where lines go, possibly nowhere. Like a pointer, it keeps nothing alive.
class TracerRef {
 public:
  TracerRef(ITracer* tracer) : tracer_(tracer) {}
  template <std::derived_from<ITracer> Tracer>
  TracerRef(const ObjectPtr<Tracer>& tracer) : tracer_(tracer.get()) {}

  ITracer* get() const { return tracer_; }

 private:
  ITracer* tracer_;
};

// A result code with its meaning: 0x8000004c (Not found).
struct ResultCodeWithText {
  result_t code;
  std::string_view (*text)(result_t) = ResultCodeToText;  // null for none
};

// What lines about a failed check begin with; their writer adds the result.
struct CheckFailureLocation {
  const char* file;
  std::int32_t line;
  const char* expression;
  const char* check;
};

// A line that a tracer has granted: it is live while it has a buffer.
struct TraceRecord : TraceBuffer {
  static constexpr std::uint32_t kSize = 512;

  ITracer* tracer = nullptr;

  // Whether the line is wanted, and thus live.
  bool Begin(TracerRef from, std::uint32_t level) {
    buffer = nullptr;
    tracer = from.get();
    if (!tracer) return false;
    if (tracer->GetBuffer(level, this, kSize) != sOk) buffer = nullptr;
    return buffer != nullptr;
  }
};

// Builds the text of one live record. When the tracer refuses a longer line, what it has so far is
// lost.
//
// Other types bring their own operator<<, best one for any TextStream.
class TraceStream {
 public:
  using char_type = char;

  explicit TraceStream(TraceRecord& record) : record_(record) {}
  TraceStream(const TraceStream&) = delete;
  TraceStream& operator=(const TraceStream&) = delete;

  // Hands the line to the tracer. Nothing can be written after it.
  void Commit();

  // Null C text is written as "(null)".
  template <TextOf<char> Text>
  TraceStream& operator<<(const Text& text) {
    return WritePadded(nullptr, 0, ViewOf<char>(text));
  }
  template <TextOf<char16_t> Text>
  TraceStream& operator<<(const Text& text) {
    return WritePaddedWide(ViewOf<char16_t>(text));
  }
  TraceStream& operator<<(char character) { return *this << std::string_view(&character, 1); }

  // Only decimal numbers have a sign, others show their bits.
  template <std::integral Number>
  TraceStream& operator<<(Number number) {
    if constexpr (std::is_signed_v<Number>) {
      if (number < 0) return WriteSigned(number, sizeof(Number) * 8);
    }
    return WriteUnsigned(static_cast<std::uint64_t>(number));
  }
  TraceStream& operator<<(double number);
  TraceStream& operator<<(const void* pointer);
  TraceStream& operator<<(const Hex& number);
  TraceStream& operator<<(const Dec& number);

  TraceStream& operator<<(const ResultCodeWithText& result);
  TraceStream& operator<<(const CheckFailureLocation& location);

  template <class Text>
  requires TextOf<Text, char> || TextOf<Text, char16_t> TraceStream& operator<<(
      const types::vector_t<Text>& texts) {
    const char* separator = "";
    for (const Text& text : texts) *this << std::exchange(separator, ", ") << text;
    return *this;
  }

  // std::hex, dec, oct, left, right, internal, fixed, scientific and showbase.
  TraceStream& operator<<(std::ios_base& (*manipulator)(std::ios_base&));

  // For the next write only.
  TraceStream& width(std::int32_t characters) {
    format_.width = characters;
    return *this;
  }
  TraceStream& fill(char character) {
    format_.fill = character;
    return *this;
  }
  // Of floating-point numbers.
  TraceStream& precision(std::int32_t digits) {
    precision_ = digits;
    return *this;
  }

  // Unpadded text, and fill characters.
  TraceStream& Write(const char* text, std::size_t length);
  TraceStream& Fill(std::size_t count);

  // These pad to the width.
  TraceStream& WritePadded(const char* prefix, std::size_t prefix_length, std::string_view text);
  TraceStream& WritePaddedWide(std::u16string_view text);

  // Makes the line `count` characters longer and answers where they go, or null when they are lost.
  char* Grow(std::size_t count);

 private:
  struct Output;

  template <class Char, class Text>
  static std::basic_string_view<Char> ViewOf(const Text& text) {
    if constexpr (HoldsText<Text, Char>) {
      return {text.data(), text.size()};
    } else {
      static constexpr Char kNull[] = {'(', 'n', 'u', 'l', 'l', ')', 0};
      const Char* const terminated = text;
      return terminated ? terminated : kNull;
    }
  }

  TraceStream& WriteUnsigned(std::uint64_t number);
  TraceStream& WriteSigned(std::int64_t number, int bits);

  TraceRecord& record_;
  std::uint32_t capacity_ = TraceRecord::kSize;
  std::uint32_t length_ = 0;
  FormatSpec format_;
  std::int32_t precision_ = 6;
  bool scientific_ = false;
};

// One line. It is committed when the Trace dies, at the end of the statement that writes it:
//
//   Trace(tracer, kTraceInfo) << "Found " << count << " servers";
//
// or of the block, for lines that take more than one statement:
//
//   Trace line(tracer, kTraceDetail);
//   if (TraceStream* stream = line.stream()) { ... }
class Trace {
 public:
  Trace(TracerRef tracer, std::uint32_t level) {
    if (record_.Begin(tracer, level)) stream_.emplace(record_);
  }
  Trace(const Trace&) = delete;
  Trace& operator=(const Trace&) = delete;
  ~Trace() {
    if (stream_) stream_->Commit();
  }

  // Null when nobody wants the line.
  TraceStream* stream() { return stream_ ? &*stream_ : nullptr; }

  template <class T>
  Trace&& operator<<(const T& value) && {
    if (stream_) *stream_ << value;
    return std::move(*this);
  }

 private:
  TraceRecord record_;
  std::optional<TraceStream> stream_;
};

}  // namespace oxu
