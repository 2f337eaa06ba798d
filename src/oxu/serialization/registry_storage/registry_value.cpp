#include "oxu/serialization/registry_storage/registry_value.h"

#include <algorithm>
#include <charconv>
#include <concepts>
#include <cstdint>
#include <cstring>

#include <oxu/runtime/exception.h>
#include <oxu/runtime/text/format.h>
#include <oxu/runtime/text/text_convert.h>

namespace oxu {
namespace {

using platform::Error;
using platform::KeyValue;
using Utf8 = text::Utf8CharConverter;
using Utf16 = text::Utf16CharConverter;

struct Writer {
  template <std::integral Number>
  void operator()(Number number) const {
    if constexpr (sizeof number == 8) {
      stored = KeyValue::OfNumber(static_cast<std::uint64_t>(number));
    } else {
      stored = KeyValue::OfNumber(static_cast<std::uint32_t>(number));
    }
  }
  void operator()(datetime_t time) const { (*this)(time.ticks); }
  void operator()(double number) const {
    std::uint8_t bytes[sizeof number];
    std::memcpy(bytes, &number, sizeof number);
    (*this)(byte_range_t(bytes, bytes + sizeof bytes));
  }
  void operator()(const wstring_t& text) const {
    stored = KeyValue::OfText({text.c_str(), text.size() + 1});
  }
  void operator()(const string_t& text) const {
    wstring_t wide;
    ThrowIfFailed(text::ConvertEx<Utf8, Utf16>(text, wide));
    (*this)(wide);
  }
  void operator()(const byte_range_t& bytes) const {
    stored = KeyValue{platform::kValueBinary, {bytes.begin(), bytes.end()}};
  }
  void operator()(const vector_t<std::uint8_t>& bytes) const { (*this)(byte_range_t(bytes)); }
  template <class Other>
  requires(!std::is_arithmetic_v<Other>) void operator()(const Other&) const {}

  std::optional<KeyValue>& stored;
};

// Takes the number at the beginning of a text, after blanks and a sign; what follows is ignored. It
// may be a signed or an unsigned one of that many bits.
bool ReadNumber(string_view_t text, int width, std::uint64_t* bits) {
  const char* at = text.begin();
  while (at != text.end() && (*at == ' ' || (*at >= '\t' && *at <= '\r'))) ++at;
  const bool is_negative = at != text.end() && *at == '-';
  if (at != text.end() && (*at == '-' || *at == '+')) ++at;
  std::uint64_t number = 0;
  if (std::from_chars(at, text.end(), number).ec != std::errc()) return false;
  const std::uint64_t sign_bit = std::uint64_t{1} << (width - 1);
  if (number > (is_negative ? sign_bit : sign_bit - 1 + sign_bit)) return false;
  *bits = is_negative ? 0 - number : number;
  return true;
}

struct Reader {
  template <std::integral Number>
  Error operator()(Number& number) const {
    std::uint64_t bits = 0;
    const Error error = ReadBits(sizeof number == 8 ? 8 : 4, &bits);
    if (!error) number = std::same_as<Number, bool> ? bits != 0 : static_cast<Number>(bits);
    return error;
  }
  Error operator()(datetime_t& time) const { return (*this)(time.ticks); }
  Error operator()(double& number) const {
    const string_t data = ToNarrowData(stored);
    if (data.size() < sizeof number) return platform::kInvalidData;
    std::memcpy(&number, data.data(), sizeof number);
    return platform::kNoError;
  }

  Error operator()(wstring_t& text) const {
    switch (stored.type) {
      case platform::kValueText:
        text = stored.text();
        while (!text.empty() && text.back() == u'\0') text.pop_back();
        return platform::kNoError;
      case platform::kValueUint32:
      case platform::kValueUint64:
        text.clear();
        WideStringFormatter(text).WriteSigned(static_cast<std::int64_t>(Bits()));
        return platform::kNoError;
    }
    return platform::kInvalidAccess;
  }
  Error operator()(string_t& text) const {
    wstring_t wide;
    const Error error = (*this)(wide);
    if (!error) ThrowIfFailed(text::ConvertEx<Utf16, Utf8>(wide, text));
    return error;
  }

  // Bytes that their owner lets be overwritten.
  Error operator()(byte_range_t& bytes) const {
    const string_t data = ToNarrowData(stored);
    if (data.size() > bytes.size()) return platform::kNotEnoughMemory;
    std::copy(data.begin(), data.end(), const_cast<std::uint8_t*>(bytes.data()));
    bytes = bytes.first(data.size());
    return platform::kNoError;
  }
  Error operator()(vector_t<std::uint8_t>& bytes) const {
    const string_t data = ToNarrowData(stored);
    bytes.resize_uninitialized(data.size());
    std::copy(data.begin(), data.end(), bytes.begin());
    return platform::kNoError;
  }
  template <class Other>
  requires(!std::is_arithmetic_v<Other>) Error operator()(Other&) const {
    return platform::kNoError;
  }

  std::uint64_t Bits() const {
    std::uint64_t bits = 0;
    std::copy_n(stored.data.begin(), std::min(stored.data.size(), sizeof bits),
                reinterpret_cast<std::uint8_t*>(&bits));
    return bits;
  }

  Error ReadBits(std::size_t size, std::uint64_t* bits) const {
    if (stored.type == platform::kValueText) {
      const bool is_read =
          ReadNumber(text::ToUtf8(stored.text()), static_cast<int>(size) * 8, bits);
      return is_read ? platform::kNoError : platform::kInvalidData;
    }
    const bool is_number = stored.type == platform::kValueUint32 ||
                           stored.type == platform::kValueUint64 ||
                           stored.type == platform::kValueBinary;
    if (!is_number || stored.data.size() > size) return platform::kInvalidData;
    *bits = Bits();
    return platform::kNoError;
  }

  const KeyValue& stored;
};

void ReadAsStored(const KeyValue& stored, variant_t* value) {
  if (stored.IsText()) {
    *value = wstring_t(stored.text());
  } else if (stored.type == platform::kValueBinary) {
    *value = vector_t<std::uint8_t>(stored.data.begin(), stored.data.end());
  } else if (stored.type == platform::kValueUint32) {
    *value = static_cast<std::uint32_t>(Reader{stored}.Bits());
  } else if (stored.type == platform::kValueUint64) {
    *value = static_cast<std::int64_t>(Reader{stored}.Bits());
  }
}

}  // namespace

std::optional<KeyValue> ToRegistryValue(const variant_t& value) {
  std::optional<KeyValue> stored;
  value.Visit(Writer{stored});
  return stored;
}

Error ReadRegistryValue(const KeyValue& stored, variant_t* value) {
  if (value->tag() == types::kVariantEmpty) {
    ReadAsStored(stored, value);
    return platform::kNoError;
  }
  Error error = platform::kNoError;
  value->Visit([&](auto& target) { error = Reader{stored}(target); });
  return error;
}

string_t ToNarrowData(const KeyValue& stored) {
  if (!stored.IsText()) {
    return string_t(reinterpret_cast<const char*>(stored.data.data()), stored.data.size());
  }
  return text::ToUtf8(stored.characters());
}

}  // namespace oxu
