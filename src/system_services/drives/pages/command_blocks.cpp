#include "system_services/drives/pages/command_blocks.h"

#include <algorithm>

namespace oxu::drives {

std::optional<vector_t<std::uint8_t>> GetCdbForScsiRequest(std::uint32_t controller,
                                                           AtaOperation operation,
                                                           bool port_variant) {
  using Block = vector_t<std::uint8_t>;
  const auto [features, low, mid, high, command] = CommandOf(operation);
  const std::uint8_t port = port_variant && HasSecondPort(controller) ? 0xB0 : 0xA0;
  switch (controller) {
    case 1:
      return Block{0xF8, 0, 0x22, 0x10, 1, features, 1, low, mid, high, port, command};
    case 10:
    case 11:
    case 20:
      return Block{0xDF, 0x10, 0, 2, 0, features, 1, low, mid, high, port, command};
    case 21:
      return Block{0xDF, 0x10, 0, 2, 0, features, 1, low, mid, high, port, command, 0x06, 0x7B};
    case 22:
      return Block{0xD8, 0x15, 0, features, 6, 0x7B, 0, 0, 2, 0, 1, low, mid, high, port, command};
    case kSatController:
      return Block{0x85, 0x08, 0x0E, 0, features, 0, 1, 0, low, 0, mid, 0, high, 0, command, 0};
    case 31:
      return Block{0xA1, 0x08, 0x0E, features, 1, low, mid, high, 0, command, 0, 0};
    case 40:
      return Block{0x24, 0x24, 0, 0xBE, 1, 0, features, 1, low, mid, high, 0, command, 0, 0, 0};
  }
  return std::nullopt;
}

bool OnlyReads(std::span<const std::uint8_t> block) {
  constexpr std::uint8_t kReadingOpcodes[] = {
      0x03,                    // REQUEST SENSE
      0x08, 0x28, 0x88, 0xA8,  // READ
      0x12,                    // INQUIRY
      0x1A, 0x5A,              // MODE SENSE
      0x1C,                    // RECEIVE DIAGNOSTIC RESULTS
      0x25,                    // READ CAPACITY (10)
      0x37, 0xB7,              // READ DEFECT DATA
      0x4D,                    // LOG SENSE
      0xA0,                    // REPORT LUNS
  };
  if (block.size() < 2) return false;
  if (std::ranges::count(kReadingOpcodes, block[0]) != 0) return true;
  if (block[0] == 0x9E) return (block[1] & 0x1F) == 0x10;  // READ CAPACITY (16)

  using enum AtaOperation;
  for (const std::uint32_t controller : kAtaControllers) {
    for (const AtaOperation operation : {kIdentify, kReadAttributes, kReadThresholds}) {
      for (const bool port_variant : {false, true}) {
        const auto known = GetCdbForScsiRequest(controller, operation, port_variant);
        if (std::ranges::equal(block, *known)) return true;
      }
    }
  }
  return false;
}

}  // namespace oxu::drives
