// The SCSI command blocks that carry ATA commands through bridges.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include <oxu/runtime/value/vector.h>

namespace oxu::drives {

enum class AtaOperation { kIdentify, kReadAttributes, kReadThresholds };

struct AtaCommand {
  std::uint8_t features, lba_low, lba_mid, lba_high, command;
};

constexpr AtaCommand CommandOf(AtaOperation operation) {
  if (operation == AtaOperation::kIdentify) return {0, 0, 0, 0, 0xEC};
  if (operation == AtaOperation::kReadAttributes) return {0xD0, 0, 0x4F, 0xC2, 0xB0};
  return {0xD1, 1, 0x4F, 0xC2, 0xB0};
}

// Controller types are numbers of the drive database.
inline constexpr std::uint32_t kSatController = 30;
// From here on: the bridges to NVMe of JMicron, ASMedia and Realtek, which have no blocks.
inline constexpr std::uint32_t kFirstNvmeController = 1000;
// All that have blocks, in the order in which an unknown bridge is tried.
inline constexpr std::uint32_t kAtaControllers[] = {31, 30, 40, 1, 10, 11, 22, 20, 21};

constexpr bool HasSecondPort(std::uint32_t controller) {
  return controller == 10 || controller == 11;
}

std::optional<vector_t<std::uint8_t>> GetCdbForScsiRequest(std::uint32_t controller,
                                                           AtaOperation operation,
                                                           bool port_variant);

// Whether a block is one of those, or a command of the SCSI standards that changes nothing.
bool OnlyReads(std::span<const std::uint8_t> block);

}  // namespace oxu::drives
