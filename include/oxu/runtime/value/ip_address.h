// IP addresses, endpoints and networks, port ranges and MAC addresses, with their text forms.
//
// The parsers answer sOk or eUnspecified and never raise, save the three whose comment says so.
// IPv4 octets may be octal or hexadecimal: 010.0x10.0.1 is 8.16.0.1. IPv6 addresses are written
// with their first run of zero groups shortened, not their longest: these texts are stored, so they
// do not follow the system's own functions.
#pragma once

#include <bit>
#include <charconv>
#include <compare>
#include <cstdint>
#include <cstring>
#include <limits>
#include <stdexcept>
#include <string_view>

#include <oxu/runtime/result.h>
#include <oxu/runtime/text/ascii.h>
#include <oxu/runtime/text/basic_string.h>
#include <oxu/runtime/text/fixed_string.h>
#include <oxu/runtime/value/range.h>
#include <oxu/runtime/value/vector.h>

namespace oxu {

// The first octet of the text is the most significant byte: 1.2.3.4 is 0x01020304.
struct ipv4_t {
  std::uint32_t value = 0;

  constexpr auto operator<=>(const ipv4_t&) const = default;
};

// Groups 0 to 3 of the text are `high`, groups 4 to 7 `low`, the first one most significant.
struct alignas(8) ipv6_t {
  // Comes first so that an IPv4 value kept in it lies in the object's first bytes.
  std::uint64_t low = 0;
  std::uint64_t high = 0;

  constexpr std::uint16_t group(unsigned index) const {
    return static_cast<std::uint16_t>((index < 4 ? high : low) >> (48 - index % 4 * 16));
  }
  constexpr bool operator==(const ipv6_t&) const = default;
  // Written out because a defaulted comparison would go by declaration order and look at `low`
  // first. With `high` first, addresses sort as their groups do.
  constexpr std::strong_ordering operator<=>(const ipv6_t& other) const {
    return high != other.high ? high <=> other.high : low <=> other.low;
  }
};

struct ipv4_endpoint_t {
  ipv4_t address;
  std::uint16_t port = 0;

  constexpr auto operator<=>(const ipv4_endpoint_t&) const = default;
};

struct ipv6_endpoint_t {
  ipv6_t address;
  std::uint32_t scope_id = 0;  // the index of a network interface
  std::uint16_t port = 0;

  constexpr auto operator<=>(const ipv6_endpoint_t&) const = default;
};

struct ipv4_network_t {
  ipv4_t address;
  std::uint8_t prefix_length = 0;

  constexpr auto operator<=>(const ipv4_network_t&) const = default;
};

struct ipv6_network_t {
  ipv6_t address;
  std::uint32_t scope_id = 0;
  std::uint8_t prefix_length = 0;

  constexpr auto operator<=>(const ipv6_network_t&) const = default;
};

// The numbers also give the order in ip_t: no address, then IPv4, then IPv6.
enum class IpFamily : std::uint32_t { kNone = 0, kIpv4 = 4, kIpv6 = 6 };

// An address of either family, or none. In this and the next two classes the IPv4 form lies in the
// first bytes of the room that the IPv6 form takes, and the rest of that room is zero.
class ip_t {
 public:
  constexpr ip_t() = default;
  // The upper half is set to zero because equality compares the whole room, not just the four
  // bytes in use.
  constexpr ip_t(ipv4_t address) : room_{address.value, 0}, family_(IpFamily::kIpv4) {}
  constexpr ip_t(const ipv6_t& address) : room_(address), family_(IpFamily::kIpv6) {}

  constexpr IpFamily family() const { return family_; }
  constexpr bool empty() const { return family_ == IpFamily::kNone; }
  // The family is not checked: an IPv6 address gives its lowest 32 bits, an empty one gives
  // 0.0.0.0.
  constexpr ipv4_t v4() const { return {static_cast<std::uint32_t>(room_.low)}; }
  // Refers into this object, so it must not outlive it. For an IPv4 address it shows the raw room,
  // which AddressToString can turn into text when it is told the family.
  constexpr const ipv6_t& v6() const { return room_; }

  constexpr bool operator==(const ip_t&) const = default;
  constexpr std::strong_ordering operator<=>(const ip_t& other) const {
    return family_ != other.family_ ? family_ <=> other.family_ : room_ <=> other.room_;
  }

 private:
  ipv6_t room_;
  IpFamily family_ = IpFamily::kNone;
};

class ip_endpoint_t {
 public:
  constexpr ip_endpoint_t() = default;
  constexpr ip_endpoint_t(const ipv4_endpoint_t& endpoint)
      : room_{{endpoint.address.value | std::uint64_t{endpoint.port} << 32, 0}},
        family_(IpFamily::kIpv4) {}
  constexpr ip_endpoint_t(const ipv6_endpoint_t& endpoint)
      : room_(endpoint), family_(IpFamily::kIpv6) {}

  // An address of no family becomes [::]:port, which connects to this very machine: test the family
  // first.
  constexpr ip_endpoint_t(const ip_t& address, std::uint16_t port)
      : ip_endpoint_t(address.family() == IpFamily::kIpv4
                          ? ip_endpoint_t(ipv4_endpoint_t{address.v4(), port})
                          : ip_endpoint_t(ipv6_endpoint_t{address.v6(), 0, port})) {}

  constexpr IpFamily family() const { return family_; }
  constexpr bool empty() const { return family_ == IpFamily::kNone; }
  constexpr ipv4_endpoint_t v4() const {
    return {{static_cast<std::uint32_t>(room_.address.low)},
            static_cast<std::uint16_t>(room_.address.low >> 32)};
  }
  constexpr const ipv6_endpoint_t& v6() const { return room_; }

  // Drops the port, and for IPv6 the scope too, since ip_t has no place for it.
  constexpr ip_t address() const {
    switch (family_) {
      case IpFamily::kIpv4:
        return v4().address;
      case IpFamily::kIpv6:
        return v6().address;
      default:
        return {};
    }
  }
  constexpr std::uint16_t port() const {
    // An IPv4 port sits inside the address word, so room_.port would read 0 for it. An empty
    // endpoint has port 0.
    return family_ == IpFamily::kIpv4 ? v4().port : room_.port;
  }

  constexpr bool operator==(const ip_endpoint_t&) const = default;

 private:
  ipv6_endpoint_t room_;
  IpFamily family_ = IpFamily::kNone;
};

class ip_network_t {
 public:
  constexpr ip_network_t() = default;
  constexpr ip_network_t(const ipv4_network_t& network)
      : room_{{network.address.value | std::uint64_t{network.prefix_length} << 32, 0}},
        family_(IpFamily::kIpv4) {}
  constexpr ip_network_t(const ipv6_network_t& network)
      : room_(network), family_(IpFamily::kIpv6) {}

  constexpr IpFamily family() const { return family_; }
  constexpr bool empty() const { return family_ == IpFamily::kNone; }
  constexpr ipv4_network_t v4() const {
    return {{static_cast<std::uint32_t>(room_.address.low)},
            static_cast<std::uint8_t>(room_.address.low >> 32)};
  }
  constexpr const ipv6_network_t& v6() const { return room_; }

  constexpr bool operator==(const ip_network_t&) const = default;

 private:
  ipv6_network_t room_;
  IpFamily family_ = IpFamily::kNone;
};

struct port_range_t {
  std::uint16_t start = 0;
  std::uint16_t end = 0;

  constexpr bool operator==(const port_range_t&) const = default;
};

struct mac48_value_type {
  std::uint8_t addr[6] = {};

  constexpr bool operator==(const mac48_value_type&) const = default;
};
struct mac48_address_t {
  mac48_value_type address;

  constexpr bool operator==(const mac48_address_t&) const = default;
};
struct mac64_value_type {
  std::uint8_t addr[8] = {};

  constexpr bool operator==(const mac64_value_type&) const = default;
};
struct mac64_address_t {
  mac64_value_type address;

  constexpr bool operator==(const mac64_address_t&) const = default;
};

// Turns an address into network byte order and back.
constexpr ipv6_t SwapByteOrder(const ipv6_t& address) {
  // Reversing all 16 bytes takes both a swap inside each half and an exchange of the halves. ::1
  // has `low` 1; the result has `high` 0x0100000000000000, whose last byte in memory is the 1. A
  // second call restores the address.
  return {__builtin_bswap64(address.high), __builtin_bswap64(address.low)};
}

// -1, 0 or 1.
constexpr int Compare(const ipv6_t& a, const ipv6_t& b) { return a < b ? -1 : a > b; }

// Texts end with their range or at the first NUL in it. An empty one gives the empty address,
// endpoint or network. Ports that ParseIpAddress meets are read and dropped. After a failure the
// output is what it was.
result_t ParseIpAddress(range_t<const char*> text, ip_t& out);
result_t ParseIpEndpoint(range_t<const char*> text, ip_endpoint_t& out);
result_t ParseIpNetwork(range_t<const char*> text, ip_network_t& out);

// These raise std::runtime_error "Invalid format of ip address" for the first text that fails.
ip_t ParseIpAddressOrThrow(range_t<const char*> text);
ip_endpoint_t ParseIpEndpointOrThrow(range_t<const char*> text);
// Gives one address for each text, in the same order; an empty text yields an empty address in its
// place. One malformed text raises, and no partial list is returned.
types::vector_t<ip_t> ParseIpAddresses(const types::vector_t<string_t>& texts);

using ipv4_text_t = fixed_string_t<16>;
using ipv4_endpoint_text_t = fixed_string_t<22>;
using ip_text_t = fixed_string_t<65>;

ipv4_text_t ToFixedString(ipv4_t address);
ip_text_t ToFixedString(const ip_endpoint_t& endpoint);
string_t ToString(const ip_t& address);
types::vector_t<string_t> ToString(const types::vector_t<ip_t>& addresses);

namespace network {

using IpEndpoint = ip_endpoint_t;

// The readers of one family each. What a text leaves out is 0. An IPv6 address may stand in
// brackets, and must when a port follows; its scope is a number. After a failure the outputs are
// not to be used.
result_t ParseIpv4Endpoint(range_t<const char*> text, ipv4_t& address,
                           std::uint16_t* port = nullptr);
result_t ParseIpv6Endpoint(range_t<const char*> text, ipv6_t& address,
                           std::uint32_t* scope_id = nullptr, std::uint16_t* port = nullptr);
result_t ParseIpv4Network(range_t<const char*> text, ipv4_network_t& out);
result_t ParseIpv6Network(range_t<const char*> text, ipv6_network_t& out);

// Ports and scopes of 0 are left out, and the text of an unknown family is empty.
ipv4_endpoint_text_t Ipv4EndpointToString(const ipv4_endpoint_t& endpoint);
// Brackets appear just when there is a port to set apart: fe80::1%3 without one, [fe80::1%3]:80
// with one.
ip_text_t FormatIpv6Address(const ipv6_t& address, std::uint32_t scope_id, std::uint16_t port);
ip_text_t Ipv6AddressToString(const ipv6_t& address);
ip_text_t IpAddressToString(const ip_t& address);
// The same for an address apart from its family: an IPv4 one lies in the first bytes.
ip_text_t AddressToString(const ipv6_t& words, IpFamily family);
ip_text_t IpEndpointToString(const ip_endpoint_t& endpoint);
ipv4_endpoint_text_t Ipv4NetworkToString(const ipv4_network_t& network);
ip_text_t Ipv6NetworkToString(const ipv6_network_t& network);
ip_text_t IpNetworkToString(const ip_network_t& network);

}  // namespace network

// Any stream that writes text writes addresses and endpoints.
template <TextStream Stream>
Stream& operator<<(Stream& stream, const ip_t& address) {
  // The view points into a temporary text, which lives until the end of this statement; it must
  // not be kept in a variable.
  stream << std::string_view(network::IpAddressToString(address));
  return stream;
}
template <TextStream Stream>
Stream& operator<<(Stream& stream, const ip_endpoint_t& endpoint) {
  stream << std::string_view(network::IpEndpointToString(endpoint));
  return stream;
}

// The machinery.

static_assert(std::endian::native == std::endian::little,
              "the IPv4 forms are found in the low bits of the IPv6 ones");
// These sizes include padding: ip_t holds 20 bytes of data and is rounded up to 24 by the 8-byte
// alignment of ipv6_t. A new or reordered member that changes a size stops the build here.
static_assert(sizeof(ipv4_t) == 4 && sizeof(ipv6_t) == 16 && sizeof(ip_t) == 24);
static_assert(sizeof(ipv4_endpoint_t) == 8 && sizeof(ipv6_endpoint_t) == 24);
static_assert(sizeof(ip_endpoint_t) == 32 && sizeof(ip_network_t) == 32);
static_assert(sizeof(ipv4_network_t) == 8 && sizeof(ipv6_network_t) == 24);
static_assert(sizeof(port_range_t) == 4 && sizeof(mac48_address_t) == 6);
static_assert(sizeof(mac64_address_t) == 8);

namespace detail {

// Reads the parts of address texts, one after the other. Each operation answers whether it found
// what it looks for.
class AddressReader {
 public:
  // Only borrows the text, which must outlive the reader. An empty range returns early because its
  // pointer may be null, and memchr must not be given that.
  explicit AddressReader(range_t<const char*> text) : at_(text.begin()), end_(text.end()) {
    if (text.empty()) return;
    if (const void* nul = std::memchr(at_, 0, text.size())) end_ = static_cast<const char*>(nul);
  }

  bool AtEnd() const { return at_ == end_; }

  // Whether the text can only be an IPv6 one.
  bool HasEarlyColon() const {
    const auto size = static_cast<std::size_t>(end_ - at_);
    return std::string_view(at_, size < 6 ? size : 6).find(':') != std::string_view::npos;
  }

  bool Skip(std::string_view token) {
    // Moves on only after a full match. A failed try leaves the position alone, so callers can
    // test for one token after another.
    if (!std::string_view(at_, static_cast<std::size_t>(end_ - at_)).starts_with(token))
      return false;
    at_ += token.size();
    return true;
  }

  // At least one digit; leading zeros count for nothing.
  template <class Number>
  bool ReadNumber(Number& out, unsigned base = 10,
                  std::uint64_t largest = std::numeric_limits<Number>::max()) {
    const char* const first = at_;
    std::uint64_t number = 0;
    for (; at_ != end_; ++at_) {
      // A character that is no digit has a negative value, which the cast turns into a huge one,
      // so the single comparison with `base` ends the number there as well as at a digit too large
      // for the base.
      const auto digit = static_cast<unsigned>(oxu::text::HexDigitValue(*at_));
      if (digit >= base) break;
      number = number * base + digit;
      // Testing after each digit also keeps `number` from overflowing, however long the text is.
      // For an octet, "256" goes 2, 25, 256 and fails at the last step; `out` is then untouched.
      if (number > largest) return false;
    }
    out = static_cast<Number>(number);
    return at_ != first;
  }

  bool ReadIpv4(ipv4_t& out) {
    std::uint32_t value = 0;
    for (int part = 0; part < 4; ++part) {
      if (part != 0 && !Skip(".")) return false;
      // Looked at before the prefix is skipped. A lone "0" is read as octal and its zero counts as
      // the required digit, whereas "0x" needs a digit behind it. In "08" the octal number ends
      // before the 8, and the missing dot then fails the address.
      const bool zero = at_ != end_ && *at_ == '0';
      const unsigned base = Skip("0x") || Skip("0X") ? 16 : zero ? 8 : 10;
      std::uint8_t octet;
      if (!ReadNumber(octet, base)) return false;
      value = value << 8 | octet;
    }
    out.value = value;
    return true;
  }

  // Works in three steps: a scan ahead finds a dotted quad and counts colons, a loop collects the
  // groups in text order, and then they are put in their places around the gap. `out` is written
  // only when all of it succeeds.
  bool ReadIpv6(ipv6_t& out) {
    // With a dotted quad the last 32 bits stand behind the last colon.
    const char* quad = nullptr;
    const char* behind_colon = at_;
    int colons = 0;
    // Stops at the bracket, since the colon of a port behind it is not part of the address.
    for (const char* scan = at_; scan != end_ && *scan != ']'; ++scan) {
      if (*scan == ':') {
        ++colons;
        behind_colon = scan + 1;
      } else if (*scan == '.') {
        quad = behind_colon;
      }
    }
    const int total = quad ? 6 : 8;
    // Eight groups have seven colons between them, and six groups with a quad have six. More than
    // that fails here, even where a gap would leave room: 1:2:3:4:5:6:7:: has eight and is
    // refused.
    if (colons >= total + (quad ? 1 : 0)) return false;

    std::uint16_t groups[8] = {};
    int count = 0;
    // `gap` is the number of groups read before "::", or -1 while none was seen.
    int gap = Skip("::") ? 0 : -1;
    // Tells that a group must follow: at the start without "::" and after a single colon. So "1:"
    // fails for want of a digit, while "::" alone is complete.
    bool more = gap < 0;
    // A quad ends the loop even when a group is due, because the quad is what follows that colon.
    // Behind a gap, anything but a hex digit ends the address, such as the "%" in fe80::%3.
    while (at_ != quad && (more || (at_ != end_ && oxu::text::HexDigitValue(*at_) >= 0))) {
      // The test of `count` comes first and keeps the write inside `groups`.
      if (count == total || !ReadNumber(groups[count], 16)) return false;
      ++count;
      more = false;
      if (Skip("::")) {
        // With two gaps nobody could tell how many zeros belong to each.
        if (gap >= 0) return false;
        gap = count;
      } else if (Skip(":")) {
        more = true;
      } else {
        break;
      }
    }
    // Without a gap all groups must be written out; with one, at least one group must be left for
    // it to stand for.
    if (gap < 0 ? count != total : count >= total) return false;

    ipv6_t address;
    for (int index = 0; index < count; ++index) {
      // Groups behind the gap are counted from the end. In fe80::1:2, `count` is 3 and `gap` is 1,
      // so index 0 stays at place 0, while 1 and 2 go to 8 - 3 + 1 = 6 and to 7.
      const int place = gap >= 0 && index >= gap ? total - count + index : index;
      (place < 4 ? address.high : address.low) |= std::uint64_t{groups[index]}
                                                  << (48 - place % 4 * 16);
    }
    if (quad) {
      ipv4_t tail;
      // The groups must have ended exactly where the quad begins. It fills the low 32 bits, which
      // are still zero because places stop at 5 when there is a quad.
      if (at_ != quad || !ReadIpv4(tail)) return false;
      address.low |= tail.value;
    }
    out = address;
    return true;
  }

  // A missing scope counts as success and leaves `out` alone, so callers set it to 0 beforehand. A
  // "%" without a number fails. ReadPort follows the same rule.
  bool ReadScope(std::uint32_t& out) { return !Skip("%") || ReadNumber(out); }
  bool ReadPort(std::uint16_t& out) { return !Skip(":") || ReadNumber(out); }

 private:
  const char* at_;
  const char* end_;
};

// Builds a text in place; the room suffices for the longest one of its kind.
template <std::size_t Room>
class AddressWriter {
 public:
  // Does not check the room, so `Room` must cover the longest text. For IPv6 that is 64
  // characters: 45 for six full groups with a quad, 11 for the scope, and 8 for brackets, colon
  // and port.
  void Write(std::string_view text) {
    std::memcpy(at_, text.data(), text.size());
    at_ += text.size();
  }
  void Write(std::uint32_t number, int base = 10) {
    // Writes lower-case digits without leading zeros: the group 0x0DB8 becomes db8.
    at_ = std::to_chars(at_, room_ + Room, number, base).ptr;
  }
  void Write(ipv4_t address) {
    for (int shift = 24; shift >= 0; shift -= 8) {
      Write(address.value >> shift & 0xFF);
      if (shift != 0) Write(".");
    }
  }
  void Write(const ipv6_t& address) {
    const auto middle = static_cast<std::uint32_t>(address.low >> 32);
    const auto tail = static_cast<std::uint32_t>(address.low);
    const bool quad = address.group(5) == 0x5EFE ||
                      (address.high == 0 && (middle == 0xFFFF || middle == 0xFFFF0000 ||
                                             (middle == 0 && tail >= 0x10000)));
    const unsigned count = quad ? 6 : 8;

    // Finds the first two neighbouring zero groups; a single zero is written as 0. 1:0:0:2:0:0:0:3
    // gives gap 1 and the text 1::2:0:0:0:3. The test of gap + 1 keeps the search out of the quad,
    // and without a run `gap` ends at `count`, which the loop below never meets.
    unsigned gap = 0;
    while (gap < count &&
           (address.group(gap) != 0 || gap + 1 == count || address.group(gap + 1) != 0))
      ++gap;

    // Whether a separator is due before the next part. It is not after "::", which already ends in
    // a colon.
    bool colon = false;
    for (unsigned index = 0; index < count;) {
      if (index == gap) {
        Write("::");
        while (index < count && address.group(index) == 0) ++index;
        colon = false;
        continue;
      }
      if (colon) Write(":");
      Write(address.group(index++), 16);
      colon = true;
    }
    if (quad) {
      if (colon) Write(":");
      Write(ipv4_t{tail});
    }
  }

  operator fixed_string_t<Room>() const {
    fixed_string_t<Room> text;
    text.append({room_, static_cast<std::size_t>(at_ - room_)});
    return text;
  }

 private:
  char room_[Room];
  // Points into this very object, so a copied writer would go on writing into the room of the
  // first.
  char* at_ = room_;
};

}  // namespace detail

namespace network {

inline result_t ParseIpv4Endpoint(range_t<const char*> text, ipv4_t& address, std::uint16_t* port) {
  detail::AddressReader reader(text);
  std::uint16_t ignored;
  // A port in the text is read and checked even if the caller does not want it, so a malformed one
  // still fails.
  std::uint16_t& port_out = port ? *port : ignored;
  port_out = 0;
  // The calls run in the order of the text, and AtEnd refuses whatever is left over.
  return reader.ReadIpv4(address) && reader.ReadPort(port_out) && reader.AtEnd() ? sOk
                                                                                 : eUnspecified;
}

inline result_t ParseIpv6Endpoint(range_t<const char*> text, ipv6_t& address,
                                  std::uint32_t* scope_id, std::uint16_t* port) {
  detail::AddressReader reader(text);
  std::uint32_t ignored_scope;
  std::uint16_t ignored_port;
  std::uint32_t& scope_out = scope_id ? *scope_id : ignored_scope;
  std::uint16_t& port_out = port ? *port : ignored_port;
  scope_out = 0;
  port_out = 0;
  const bool bracket = reader.Skip("[");
  if (!reader.ReadIpv6(address) || !reader.ReadScope(scope_out)) return eUnspecified;
  // A port is looked for only behind a bracket. Without one, ::1:80 is an address whose last group
  // is 0x80.
  if (bracket && (!reader.Skip("]") || !reader.ReadPort(port_out))) return eUnspecified;
  return reader.AtEnd() ? sOk : eUnspecified;
}

inline result_t ParseIpv4Network(range_t<const char*> text, ipv4_network_t& out) {
  detail::AddressReader reader(text);
  // The slash and the length are required, and a length above 32 fails.
  return reader.ReadIpv4(out.address) && reader.Skip("/") &&
                 reader.ReadNumber(out.prefix_length, 10, 32) && reader.AtEnd()
             ? sOk
             : eUnspecified;
}

inline result_t ParseIpv6Network(range_t<const char*> text, ipv6_network_t& out) {
  detail::AddressReader reader(text);
  out.scope_id = 0;
  // The scope stands before the slash, as in fe80::%3/64, and brackets are not accepted.
  return reader.ReadIpv6(out.address) && reader.ReadScope(out.scope_id) && reader.Skip("/") &&
                 reader.ReadNumber(out.prefix_length, 10, 128) && reader.AtEnd()
             ? sOk
             : eUnspecified;
}

inline ipv4_endpoint_text_t Ipv4EndpointToString(const ipv4_endpoint_t& endpoint) {
  detail::AddressWriter<22> writer;
  writer.Write(endpoint.address);
  if (endpoint.port != 0) {
    writer.Write(":");
    writer.Write(endpoint.port);
  }
  return writer;
}

inline ip_text_t FormatIpv6Address(const ipv6_t& address, std::uint32_t scope_id,
                                   std::uint16_t port) {
  detail::AddressWriter<65> writer;
  if (port != 0) writer.Write("[");
  writer.Write(address);
  if (scope_id != 0) {
    writer.Write("%");
    writer.Write(scope_id);
  }
  if (port != 0) {
    writer.Write("]:");
    writer.Write(port);
  }
  return writer;
}

inline ip_text_t Ipv6AddressToString(const ipv6_t& address) {
  return FormatIpv6Address(address, 0, 0);
}

inline ip_text_t IpAddressToString(const ip_t& address) {
  // The empty case is singled out because the constructor with a port would make it an IPv6
  // endpoint, whose text is "::" and not empty.
  return IpEndpointToString(address.empty() ? ip_endpoint_t() : ip_endpoint_t(address, 0));
}

inline ip_text_t AddressToString(const ipv6_t& words, IpFamily family) {
  switch (family) {
    case IpFamily::kIpv4:
      return IpAddressToString(ipv4_t{static_cast<std::uint32_t>(words.low)});
    case IpFamily::kIpv6:
      return IpAddressToString(words);
    default:
      return {};
  }
}

inline ip_text_t IpEndpointToString(const ip_endpoint_t& endpoint) {
  ip_text_t text;
  if (endpoint.family() == IpFamily::kIpv4) {
    text.append(Ipv4EndpointToString(endpoint.v4()));
  } else if (endpoint.family() == IpFamily::kIpv6) {
    const ipv6_endpoint_t& v6 = endpoint.v6();
    text = FormatIpv6Address(v6.address, v6.scope_id, v6.port);
  }
  return text;
}

inline ipv4_endpoint_text_t Ipv4NetworkToString(const ipv4_network_t& network) {
  detail::AddressWriter<22> writer;
  writer.Write(network.address);
  writer.Write("/");
  writer.Write(network.prefix_length);
  return writer;
}

inline ip_text_t Ipv6NetworkToString(const ipv6_network_t& network) {
  detail::AddressWriter<65> writer;
  // Passing port 0 keeps brackets out of the text, which ParseIpv6Network would not take.
  writer.Write(FormatIpv6Address(network.address, network.scope_id, 0));
  writer.Write("/");
  writer.Write(network.prefix_length);
  return writer;
}

inline ip_text_t IpNetworkToString(const ip_network_t& network) {
  ip_text_t text;
  if (network.family() == IpFamily::kIpv4) {
    text.append(Ipv4NetworkToString(network.v4()));
  } else if (network.family() == IpFamily::kIpv6) {
    text = Ipv6NetworkToString(network.v6());
  }
  return text;
}

}  // namespace network

inline result_t ParseIpEndpoint(range_t<const char*> text, ip_endpoint_t& out) {
  // Serves only to look ahead; the reader of the chosen family starts again from the beginning of
  // the text.
  const detail::AddressReader reader(text);
  if (reader.AtEnd()) {
    out = {};
    return sOk;
  }
  if (reader.HasEarlyColon()) {
    // Parsed into a local because the family's reader may fail after it has written the address.
    // `out` changes only on success.
    ipv6_endpoint_t v6;
    const result_t result = network::ParseIpv6Endpoint(text, v6.address, &v6.scope_id, &v6.port);
    if (result == sOk) out = v6;
    return result;
  }
  ipv4_endpoint_t v4;
  const result_t result = network::ParseIpv4Endpoint(text, v4.address, &v4.port);
  if (result == sOk) out = v4;
  return result;
}

inline result_t ParseIpAddress(range_t<const char*> text, ip_t& out) {
  ip_endpoint_t endpoint;
  const result_t result = ParseIpEndpoint(text, endpoint);
  if (result == sOk) out = endpoint.address();
  return result;
}

inline result_t ParseIpNetwork(range_t<const char*> text, ip_network_t& out) {
  const detail::AddressReader reader(text);
  if (reader.AtEnd()) {
    out = {};
    return sOk;
  }
  if (reader.HasEarlyColon()) {
    ipv6_network_t v6;
    // A network that fails halfway leaves its traces in the local alone.
    const result_t result = network::ParseIpv6Network(text, v6);
    if (result == sOk) out = v6;
    return result;
  }
  ipv4_network_t v4;
  const result_t result = network::ParseIpv4Network(text, v4);
  if (result == sOk) out = v4;
  return result;
}

inline ip_endpoint_t ParseIpEndpointOrThrow(range_t<const char*> text) {
  ip_endpoint_t endpoint;
  // An empty text is no failure: it returns an empty endpoint, which callers can tell by its
  // family.
  if (Failed(ParseIpEndpoint(text, endpoint)))
    throw std::runtime_error("Invalid format of ip address");
  return endpoint;
}

inline ip_t ParseIpAddressOrThrow(range_t<const char*> text) {
  return ParseIpEndpointOrThrow(text).address();
}

inline types::vector_t<ip_t> ParseIpAddresses(const types::vector_t<string_t>& texts) {
  types::vector_t<ip_t> addresses;
  addresses.reserve(texts.size());
  for (const string_t& text : texts) addresses.push_back(ParseIpAddressOrThrow(text));
  return addresses;
}

inline ipv4_text_t ToFixedString(ipv4_t address) {
  detail::AddressWriter<16> writer;
  writer.Write(address);
  return writer;
}

inline ip_text_t ToFixedString(const ip_endpoint_t& endpoint) {
  return network::IpEndpointToString(endpoint);
}

inline string_t ToString(const ip_t& address) {
  // An empty address gives an empty string, which ParseIpAddress turns back into an empty address.
  const ip_text_t text = network::IpAddressToString(address);
  return string_t(text.data(), text.size());
}

inline types::vector_t<string_t> ToString(const types::vector_t<ip_t>& addresses) {
  types::vector_t<string_t> texts;
  texts.reserve(addresses.size());
  // Empty addresses keep their place as empty strings, so the positions in both lists agree.
  for (const ip_t& address : addresses) texts.push_back(ToString(address));
  return texts;
}

}  // namespace oxu
