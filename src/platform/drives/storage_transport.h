// Sending commands to drives. Calls return when the drive has answered or its time is up.
//
// kNotSupported is the answer for a way that the drive's driver doesn't have, kAccessDenied for a
// user who may not take it, kDeviceError for a command that the drive has refused.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>

#include "platform/errors/error.h"

namespace oxu::platform {

struct AtaTaskFile {
  std::uint8_t features = 0;  // on return: the error
  std::uint8_t sector_count = 0;
  std::uint8_t sector_number = 0;
  std::uint8_t cylinder_low = 0;
  std::uint8_t cylinder_high = 0;
  std::uint8_t device_head = 0;
  std::uint8_t command = 0;  // on return: the status
  std::uint8_t reserved = 0;
};

enum AtaStatus : std::uint8_t { kAtaError = 0x01, kAtaDataRequest = 0x08, kAtaBusy = 0x80 };

enum class AtaRoute { kPassThrough16 = 1, kDriveCommand, kPassThrough12, kPredictFailure };

struct ScsiCommand {
  std::span<const std::uint8_t> block;  // 1 to 16 bytes
  std::span<std::uint8_t> data;
  std::uint32_t timeout_seconds;
  bool to_device = false;  // as bridges are told what to read next
};

// All but the first are drivers of makers, which Linux has no need of.
enum class NvmeRoute { kDriver, kSamsung951, kIntel, kIntelRst };

struct NvmeCommand {
  std::uint8_t opcode;
  std::uint32_t namespace_id;
  std::uint32_t dword10;
};

class StorageDevice {
 public:
  virtual ~StorageDevice() = default;

  // A command that reads one sector. Where the drive's registers came back there is no error,
  // whatever they say; a status of 0 is a success that has not told them.
  virtual Error SendAta(AtaRoute route, AtaTaskFile* registers,
                        std::span<std::uint8_t, 512> data) = 0;
  virtual Error SendScsi(const ScsiCommand& command) = 0;
  // An admin command that reads.
  virtual Error SendNvme(NvmeRoute route, const NvmeCommand& command,
                         std::span<std::uint8_t> data) = 0;
};

// May be used by several threads at once, a device by one.
class StorageTransport {
 public:
  // For reading only: closing a disk that was open for writing has the system examine it anew.
  // kNotSupported for what is no block device, and for optical drives.
  virtual Error Open(const std::string& path, std::unique_ptr<StorageDevice>* device) = 0;

 protected:
  ~StorageTransport() = default;
};

StorageTransport& SystemStorageTransport();

// Takes the registers out of SCSI sense data that has them.
bool ReadAtaRegisters(std::span<const std::uint8_t> sense, AtaTaskFile* registers);

}  // namespace oxu::platform
