// The information elements of a management frame: each an identifier, a length and a body.
//
// No read leaves the element that it is meant for, and none takes the input's last byte.
#pragma once

#include <algorithm>
#include <cstdint>
#include <initializer_list>
#include <optional>

#include <oxu/runtime/value/range.h>

namespace network_services {

class InformationElements {
 public:
  enum Id : std::uint8_t {
    kSsid = 0,
    kSupportedRates = 1,
    kDsParameterSet = 3,
    kHtCapabilities = 45,
    kRsn = 48,
    kExtendedSupportedRates = 50,
    kMobilityDomain = 54,
    kHtOperation = 61,
    kRmEnabledCapabilities = 70,
    kExtendedCapabilities = 127,
    kVhtCapabilities = 191,
    kVhtOperation = 192,
    kVendor = 221,     // its body begins with who has defined it
    kExtension = 255,  // its body begins with a further identifier
  };

  struct Element {
    bool found = false;
    bool whole = false;
    oxu::byte_range_t body = {};  // as much of it as can be read

    std::optional<std::uint8_t> Byte(std::size_t index) const {
      return index < body.size() ? std::optional(body[index]) : std::nullopt;
    }
    // False when that byte isn't there.
    bool Has(std::size_t index, std::uint8_t bit) const { return Byte(index).value_or(0) & bit; }
    // All of them or none.
    oxu::byte_range_t Range(std::size_t index, std::size_t count) const {
      return index + count <= body.size()
                 ? oxu::byte_range_t(body.begin() + index, body.begin() + index + count)
                 : oxu::byte_range_t();
    }
  };

  // `input` isn't empty.
  explicit InformationElements(oxu::byte_range_t input) : bytes_(input.first(input.size() - 1)) {}

  // The first of its kind whose body begins so.
  Element Find(Id id, std::initializer_list<std::uint8_t> start = {}) const {
    for (oxu::byte_range_t rest = bytes_; !rest.empty();) {
      if (rest.size() == 1) return {.found = rest[0] == id && start.size() == 0};
      oxu::byte_range_t body = rest;
      body.remove_prefix(2);
      body = body.first(std::min<std::size_t>(rest[1], body.size()));
      const Element element{true, body.size() == rest[1], body};
      if (rest[0] == id && element.body.starts_with({start.begin(), start.end()})) return element;
      rest.remove_prefix(2 + body.size());
    }
    return {};
  }

 private:
  const oxu::byte_range_t bytes_;
};

}  // namespace network_services
