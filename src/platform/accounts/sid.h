// Security identifiers.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "platform/errors/error.h"

namespace oxu::platform {

// S-1-<authority>-<parts>.
struct Sid {
  std::uint64_t authority = 0;  // 48 bits
  std::vector<std::uint32_t> parts;

  // The binary form: the revision 1, the number of parts (at most 15), the authority big-endian,
  // the parts little-endian. None unless the bytes are exactly that.
  static std::optional<Sid> FromBytes(std::span<const std::uint8_t> bytes);
  std::vector<std::uint8_t> ToBytes() const;

  std::string ToText() const;

  bool operator==(const Sid&) const = default;
};

inline constexpr std::uint64_t kNullAuthority = 0;
inline constexpr std::uint64_t kWorldAuthority = 1;
inline constexpr std::uint64_t kNtAuthority = 5;
inline constexpr std::uint64_t kUnixAuthority = 22;

// First parts: of domains and computers in the NT authority, and in the Unix one.
inline constexpr std::uint32_t kDomainPart = 21;
inline constexpr std::uint32_t kUnixUserPart = 1;
inline constexpr std::uint32_t kUnixGroupPart = 2;

// S-1-5-21 and three parts that follow from the installation's machine id without giving it away.
Error GetMachineSid(Sid* sid);

}  // namespace oxu::platform
