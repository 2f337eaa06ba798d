#include "legacy/proxies/core/properties.h"

#include <algorithm>
#include <limits>
#include <string>

#include <oxu/runtime/text/text_convert.h>

#include "legacy/varnel/varnel_error.h"

namespace oxu::vl_oxu {
namespace {

using varnel::cObject;
using varnel::tERROR;
using varnel::tPROPID;

enum class ValueKind {
  kUnknown,
  kByte,
  kWord,
  kDWord,
  kQWord,
  kPointer,
  kFlag,
  kText,
  kTime,
  kBytes
};

ValueKind KindOf(tPROPID id) {
  switch ((id & 0x07F00000) >> 20) {
    case 0x02:
      return ValueKind::kByte;
    case 0x03:
      return ValueKind::kWord;
    case 0x04:
    case 0x15:
    case 0x16:
    case 0x17:
    case 0x1B:
      return ValueKind::kDWord;
    case 0x05:
      return ValueKind::kQWord;
    case 0x06:
      return ValueKind::kFlag;
    case 0x09:
    case 0x0A:
      return ValueKind::kText;
    case 0x0C:
      return ValueKind::kPointer;
    case 0x1E:
      return ValueKind::kTime;
    case 0x30:
      return ValueKind::kBytes;
  }
  return ValueKind::kUnknown;
}

constexpr std::size_t kLargestValue = std::numeric_limits<std::uint32_t>::max();

// The older framework counts tens of nanoseconds from the year 1.
constexpr std::uint64_t kTicksBefore1601 = 504'911'232'000'000'000;
constexpr std::uint64_t kUnitsPerTick = 10;

// "None" and "never" are the same in both.
bool IsSpecialTime(std::uint64_t time) { return time == 0 || time == ~std::uint64_t{0}; }

template <class Number>
tERROR ReadNumber(cObject& object, tPROPID id, variant_t* value) {
  Number number = 0;
  std::uint32_t length = sizeof number;
  const tERROR error = object.propGet(id, &number, sizeof number, &length);
  if (Succeeded(error) && length != 0) *value = number;
  return error;
}

result_t ReadTime(cObject& object, tPROPID id, variant_t* value) {
  const tERROR error = ReadNumber<std::uint64_t>(object, id, value);
  if (Failed(error)) return VarnelErrorToOxuResult(error);
  if (const auto* time = value->get_if<std::uint64_t>()) {
    *value = datetime_t{
        IsSpecialTime(*time) ? *time : (*time - kTicksBefore1601 * kUnitsPerTick) / kUnitsPerTick};
  }
  return error;
}

bool HasLoneSurrogate(std::u16string_view text) {
  const char16_t* const end = text.data() + text.size();
  for (const char16_t* at = text.data(); at != end;) {
    char32_t code_point = 0;
    const std::size_t units = text::Utf16CharConverter::Decode(at, end, &code_point);
    if (units == 0 || code_point >> 11 == 0xD800 >> 11) return true;
    at += units;
  }
  return false;
}

result_t ReadText(cObject& object, tPROPID id, variant_t* value) {
  std::uint32_t size = 0;
  tERROR error = object.propGetStr(id, nullptr, 0, &size, varnel::cCP_UNICODE);
  if (Failed(error) || size == 0) return error;
  std::u16string buffer(size / sizeof(char16_t), u'\0');
  error = object.propGetStr(id, buffer.data(), size & ~1u, &size, varnel::cCP_UNICODE);
  if (Failed(error)) return error;
  if (buffer.size() < 2) return eUnspecified;
  const std::u16string_view text = buffer.c_str();
  if (HasLoneSurrogate(text)) return eInvalidArgument;
  *value = wstring_t(text.data(), text.size());
  return error;
}

tERROR ReadBytes(cObject& object, tPROPID id, variant_t* value) {
  std::uint32_t size = 0;
  tERROR error = object.propGet(id, nullptr, 0, &size);
  if (Failed(error) || size == 0) return error;
  vector_t<std::uint8_t> bytes(std::size_t{size});
  error = object.propGet(id, bytes.data(), size, &size);
  if (Failed(error)) return error;
  bytes.resize(std::min<std::size_t>(size, bytes.size()));
  *value = std::move(bytes);
  return error;
}

template <class T>
const T& Expect(const variant_t& value) {
  const T* const typed = value.get_if<T>();
  if (!typed) throw std::bad_cast();
  return *typed;
}

result_t WriteBytes(cObject& object, tPROPID id, const void* bytes, std::size_t size) {
  if (size > kLargestValue) return eInvalidSize;
  return VarnelErrorToOxuResult(object.propSet(id, bytes, static_cast<std::uint32_t>(size)));
}

template <class Number>
result_t WriteNumber(cObject& object, tPROPID id, std::uint64_t wide) {
  const auto number = static_cast<Number>(wide);
  return WriteBytes(object, id, &number, sizeof number);
}

}  // namespace

result_t ReadProperty(cObject& object, tPROPID id, variant_t* value) {
  value->Reset();
  switch (KindOf(id)) {
    case ValueKind::kByte:
      return ReadNumber<std::uint8_t>(object, id, value);
    case ValueKind::kWord:
      return ReadNumber<std::uint16_t>(object, id, value);
    case ValueKind::kDWord:
      return ReadNumber<std::uint32_t>(object, id, value);
    case ValueKind::kQWord:
      return ReadNumber<std::uint64_t>(object, id, value);
    case ValueKind::kPointer:
      return ReadNumber<std::int64_t>(object, id, value);
    case ValueKind::kFlag:
      *value = object.propGetBool(id);
      return sOk;
    case ValueKind::kText:
      return ReadText(object, id, value);
    case ValueKind::kTime:
      return ReadTime(object, id, value);
    case ValueKind::kBytes:
      return ReadBytes(object, id, value);
    case ValueKind::kUnknown:
      break;
  }
  return eInvalidType;
}

result_t WriteProperty(cObject& object, tPROPID id, const variant_t& value) {
  switch (KindOf(id)) {
    case ValueKind::kByte:
      return WriteNumber<std::uint8_t>(object, id, NumberOf(value));
    case ValueKind::kWord:
      return WriteNumber<std::uint16_t>(object, id, NumberOf(value));
    case ValueKind::kDWord:
      return WriteNumber<std::uint32_t>(object, id, NumberOf(value));
    case ValueKind::kQWord:
    case ValueKind::kPointer:
      return WriteNumber<std::uint64_t>(object, id, NumberOf(value));
    case ValueKind::kFlag:
      return VarnelErrorToOxuResult(object.propSetBool(id, NumberOf(value) != 0));
    case ValueKind::kText:
      return WriteText(object, id, Expect<wstring_t>(value));
    case ValueKind::kTime: {
      const std::uint64_t ticks = Expect<datetime_t>(value).ticks;
      return WriteNumber<std::uint64_t>(
          object, id, IsSpecialTime(ticks) ? ticks : (ticks + kTicksBefore1601) * kUnitsPerTick);
    }
    case ValueKind::kBytes: {
      using Range = byte_range_t;
      const auto* const vector = value.get_if<vector_t<std::uint8_t>>();
      const Range bytes = vector ? Range(*vector) : Expect<Range>(value);
      return WriteBytes(object, id, bytes.data(), bytes.size());
    }
    case ValueKind::kUnknown:
      break;
  }
  return eInvalidType;
}

std::uint64_t NumberOf(const variant_t& value) {
  std::uint64_t number = 0;
  value.Visit([&]<class T>(const T& held) {
    if constexpr (std::is_integral_v<T>) {
      number = static_cast<std::uint64_t>(held);
    } else {
      throw std::bad_cast();
    }
  });
  return number;
}

result_t WriteText(cObject& object, tPROPID id, wstring_view_t text) {
  const std::size_t size = text.size() * sizeof(char16_t);
  if (size > kLargestValue) return eInvalidSize;
  return VarnelErrorToOxuResult(
      object.propSetStr(id, text.data(), static_cast<std::uint32_t>(size), varnel::cCP_UNICODE));
}

}  // namespace oxu::vl_oxu
