// How addresses, endpoints and networks are stored: in a storage as the text that ip_address.h
// gives them, in binary form as their numbers, low byte first and without gaps.
#pragma once

#include <concepts>
#include <cstdint>
#include <cstring>
#include <new>
#include <stdexcept>
#include <type_traits>
#include <utility>

#include <oxu/runtime/text/basic_string.h>
#include <oxu/runtime/value/ip_address.h>
#include <oxu/runtime/value/variant.h>
#include <oxu/serialization/field_codec.h>
#include <oxu/serialization/storage.h>

namespace oxu {
namespace value_codec {

// Moves an address value between its typed form and either a storage node or a run of bytes.
// ValueCodec is the way in: text passes through ToText and Parse, bytes through Write and Read,
// and both byte directions take the order of the numbers from WithNumbers, so they can't drift
// apart. Types of either family choose the concrete type at run time and reuse its form. Restoring
// fills a local value first and assigns it only on success, so bad input leaves the target as it
// was. The codec keeps no state.
inline auto ToText(const ipv4_t& value) { return ToFixedString(value); }
inline auto ToText(const ipv6_t& value) { return network::Ipv6AddressToString(value); }
inline auto ToText(const ip_t& value) { return network::IpAddressToString(value); }
inline auto ToText(const ipv4_endpoint_t& value) { return network::Ipv4EndpointToString(value); }
inline auto ToText(const ipv6_endpoint_t& value) {
  return network::FormatIpv6Address(value.address, value.scope_id, value.port);
}
inline auto ToText(const ip_endpoint_t& value) { return network::IpEndpointToString(value); }
inline auto ToText(const ipv4_network_t& value) { return network::Ipv4NetworkToString(value); }
inline auto ToText(const ipv6_network_t& value) { return network::Ipv6NetworkToString(value); }
inline auto ToText(const ip_network_t& value) { return network::IpNetworkToString(value); }

using Text = range_t<const char*>;

inline result_t Parse(Text text, ipv4_t& out) { return network::ParseIpv4Endpoint(text, out); }
inline result_t Parse(Text text, ipv6_t& out) { return network::ParseIpv6Endpoint(text, out); }
inline result_t Parse(Text text, ip_t& out) { return ParseIpAddress(text, out); }
inline result_t Parse(Text text, ipv4_endpoint_t& out) {
  return network::ParseIpv4Endpoint(text, out.address, &out.port);
}
inline result_t Parse(Text text, ipv6_endpoint_t& out) {
  return network::ParseIpv6Endpoint(text, out.address, &out.scope_id, &out.port);
}
inline result_t Parse(Text text, ip_endpoint_t& out) { return ParseIpEndpoint(text, out); }
inline result_t Parse(Text text, ipv4_network_t& out) {
  return network::ParseIpv4Network(text, out);
}
inline result_t Parse(Text text, ipv6_network_t& out) {
  return network::ParseIpv6Network(text, out);
}
inline result_t Parse(Text text, ip_network_t& out) { return ParseIpNetwork(text, out); }

// Calls `use` with the numbers of a value in the order of the binary form.
template <class Use>
auto WithNumbers(ipv4_t& value, Use use) {
  // The numbers are handed on as non-const references because Read fills them in place; Write only
  // looks at them.
  return use(value.value);
}
template <class Use>
auto WithNumbers(ipv6_t& value, Use use) {
  return use(value.low, value.high);
}
template <class Use>
auto WithNumbers(ipv4_endpoint_t& value, Use use) {
  return use(value.address.value, value.port);
}
template <class Use>
auto WithNumbers(ipv6_endpoint_t& value, Use use) {
  // The port comes before the scope here, unlike in the calls that format and parse text. Another
  // order would make bytes that are already stored read back as different values.
  return use(value.address.low, value.address.high, value.port, value.scope_id);
}
template <class Use>
auto WithNumbers(ipv4_network_t& value, Use use) {
  return use(value.address.value, value.prefix_length);
}
template <class Use>
auto WithNumbers(ipv6_network_t& value, Use use) {
  return use(value.address.low, value.address.high, value.prefix_length, value.scope_id);
}

// Types without a prefix accept whatever their numbers hold. For networks the plain overloads
// below win over this template.
template <class T>
constexpr bool IsSound(const T&) {
  return true;
}
// Both ends are allowed: 0 and 32 pass, 33 makes Read answer eInvalidSymbol.
constexpr bool IsSound(const ipv4_network_t& value) { return value.prefix_length <= 32; }
constexpr bool IsSound(const ipv6_network_t& value) { return value.prefix_length <= 128; }

// Answers the end of what it wrote.
template <class T>
std::uint8_t* Write(T value, std::uint8_t* place) {
  // The comma fold runs from left to right and moves `place` on after each number. Nothing checks
  // the room, so the caller's buffer must hold all of them.
  WithNumbers(value, [&](const auto&... numbers) {
    ((std::memcpy(place, &numbers, sizeof(numbers)), place += sizeof(numbers)), ...);
  });
  return place;
}

// Takes one value from the front of `bytes` and leaves the rest there for the next reader.
template <class T>
result_t Read(byte_range_t& bytes, T& out) {
  T value;
  const bool complete = WithNumbers(value, [&](auto&... numbers) {
    // The sum of all sizes is compared before the first copy, so input that is too short is not
    // partly consumed.
    if (bytes.size() < (sizeof(numbers) + ...)) return false;
    ((std::memcpy(&numbers, bytes.begin(), sizeof(numbers)), bytes.remove_prefix(sizeof(numbers))),
     ...);
    return true;
  });
  if (!complete) return eInvalidSize;
  // By now the bytes are consumed, even when the value is refused; only `out` stays unchanged.
  if (!IsSound(value)) return eInvalidSymbol;
  out = value;
  return sOk;
}

// Types of either family: a byte names the family, then comes that family's form.
template <class T>
concept OfEitherFamily = requires(const T& value) {
  { value.family() } -> std::same_as<IpFamily>;
};

// Form is what v4() or v6() returns, which may be a const reference, so it is stripped to get a
// local that can be filled.
template <class Form, class T>
result_t ReadForm(byte_range_t& bytes, T& out) {
  std::remove_cvref_t<Form> form;
  const result_t result = Read(bytes, form);
  if (result == sOk) out = form;
  return result;
}

// Being constrained, this overload is preferred to the general Read for types that have a
// family().
template <OfEitherFamily T>
result_t Read(byte_range_t& bytes, T& out) {
  if (bytes.empty()) return eInvalidSize;
  const auto family = static_cast<IpFamily>(bytes[0]);
  bytes.remove_prefix(1);
  switch (family) {
    case IpFamily::kNone:
      // No form follows this family: the value is the single family byte.
      out = {};
      return sOk;
    case IpFamily::kIpv4:
      return ReadForm<decltype(out.v4())>(bytes, out);
    case IpFamily::kIpv6:
      return ReadForm<decltype(out.v6())>(bytes, out);
  }
  // Reached for a byte that names no known family; that byte has been taken from the range all the
  // same.
  return eNotSupported;
}

}  // namespace value_codec

// The overloads without a locator forward to those with one, passing null, which is fine because
// the locator is never used.
template <class T>
class ValueCodec final : public IExtendedFieldCodec {
 public:
  result_t StoreBinary(const void* value, vector_t<std::uint8_t>* bytes) const override {
    return StoreBinary(nullptr, value, bytes);
  }
  result_t StoreValue(const void* value, IStorage* node) const override {
    return StoreValue(nullptr, value, node);
  }
  result_t RestoreBinary(void* value, const std::uint8_t* bytes,
                         std::uint32_t size) const override {
    byte_range_t range(bytes, bytes + size);
    return RestoreBinary(nullptr, value, &range);
  }
  result_t RestoreValue(void* value, IStorage* node) const override {
    return RestoreValue(nullptr, value, node);
  }

  std::uint32_t GetKind() const override { return 2; }

  result_t StoreValue(IServiceLocator*, const void* value, IStorage* node) const override {
    const auto text = value_codec::ToText(*static_cast<const T*>(value));
    try {
      // Building the string may allocate; the exception is turned into a result code here.
      const types::variant_t stored(string_t(text.data(), text.size()));
      return node->SetValue("value", &stored, nullptr);
    } catch (const std::bad_alloc&) {
      return eOutOfMemory;
    }
  }

  result_t StoreBinary(IServiceLocator*, const void* value,
                       vector_t<std::uint8_t>* bytes) const override {
    const T& address = *static_cast<const T*>(value);
    // The numbers of a concrete type are its own members without padding, so sizeof(T) holds them;
    // the extra byte is for the family.
    std::uint8_t form[1 + sizeof(T)];
    std::uint8_t* end = form;
    if constexpr (value_codec::OfEitherFamily<T>) {
      *end++ = static_cast<std::uint8_t>(address.family());
      switch (address.family()) {
        case IpFamily::kNone:
          break;
        case IpFamily::kIpv4:
          end = value_codec::Write(address.v4(), end);
          break;
        case IpFamily::kIpv6:
          end = value_codec::Write(address.v6(), end);
          break;
        default:
          return eNotSupported;
      }
    } else {
      end = value_codec::Write(address, end);
    }
    try {
      // Appended in one go once the form is complete, so an unsupported family adds nothing to the
      // vector.
      bytes->append(form, end);
      return sOk;
    } catch (const std::length_error&) {
      return eInvalidSize;
    } catch (const std::bad_alloc&) {
      return eOutOfMemory;
    }
  }

  result_t RestoreValue(IServiceLocator*, void* value, IStorage* node) const override {
    // Starts as a string because GetValue converts to the type it finds here; an empty variant
    // would take whatever type is stored.
    types::variant_t stored{string_t()};
    const result_t result = node->GetValue("value", &stored, nullptr);
    if (Failed(result)) return result;
    const string_t* text = stored.get_if<string_t>();
    if (!text) return eInvalidType;
    T address;
    const result_t parsed = value_codec::Parse(*text, address);
    if (parsed == sOk) *static_cast<T*>(value) = address;
    return parsed;
  }

  result_t RestoreBinary(IServiceLocator*, void* value, byte_range_t* bytes) const override {
    // Overload resolution picks the Read with or without a family byte, matching the branch that
    // StoreBinary takes for the same T.
    return value_codec::Read(*bytes, *static_cast<T*>(value));
  }
};

}  // namespace oxu
