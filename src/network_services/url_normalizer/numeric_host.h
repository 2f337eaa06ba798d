// IPv4 addresses in all the spellings that resolvers take: 0x7f.1, 2130706433, 0177.0.0.1.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include <oxu/runtime/value/ip_address.h>

#include "network_services/url_normalizer/characters.h"

namespace network_services::url_normalizer {

// Decimal, octal after "0", hexadecimal after "0x", which alone is 0.
template <class Char>
std::optional<std::uint32_t> ParseAddressPart(std::basic_string_view<Char> part) {
  if (part.empty()) return std::nullopt;
  unsigned base = 10;
  if (part.size() > 1 && part[0] == '0') {
    base = ToLowerAscii(CodeOf(part[1])) == 'x' ? 16 : 8;
    part.remove_prefix(base == 16 ? 2 : 1);
  }
  std::uint64_t number = 0;
  for (const Char character : part) {
    const auto digit = static_cast<unsigned>(HexDigitValue(character));
    number = number * base + digit;
    if (digit >= base || number > 0xFFFFFFFF) return std::nullopt;
  }
  return static_cast<std::uint32_t>(number);
}

// One to four parts: each is a byte, and the last one all the bytes that are left.
template <class Char>
std::optional<oxu::ipv4_t> ParseNumericHost(std::basic_string_view<Char> host) {
  std::uint32_t address = 0;
  for (int bits_left = 32; bits_left > 0; bits_left -= 8) {
    const std::size_t dot = host.find('.');
    const std::optional<std::uint32_t> part = ParseAddressPart(host.substr(0, dot));
    if (!part || std::uint64_t{*part} >> (dot == host.npos ? bits_left : 8) != 0) break;
    if (dot == host.npos) return oxu::ipv4_t{address | *part};
    address |= *part << (bits_left - 8);
    host.remove_prefix(dot + 1);
  }
  return std::nullopt;
}

}  // namespace network_services::url_normalizer
