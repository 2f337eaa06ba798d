#include "platform/drives/storage_transport.h"

#include <fcntl.h>
#include <linux/hdreg.h>
#include <linux/major.h>
#include <linux/nvme_ioctl.h>
#include <scsi/sg.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>

#include <algorithm>
#include <array>

#include "platform/errors/native_error.h"
#include "platform/files/file.h"

namespace oxu::platform {
namespace {

constexpr std::uint32_t kAtaTimeoutSeconds = 10;

struct Sense {
  std::span<const std::uint8_t> data() const { return {bytes.data(), size}; }

  std::array<std::uint8_t, 64> bytes = {};
  std::size_t size = 0;
};

bool HasDescriptors(std::span<const std::uint8_t> sense) { return (sense[0] & 0x7E) == 0x72; }

// Whether the drive has done what it was told, and only has something to add.
bool IsRecovered(std::span<const std::uint8_t> sense) {
  constexpr int kRecoveredError = 1;
  return sense.size() > 2 && (sense[HasDescriptors(sense) ? 1 : 2] & 0x0F) == kRecoveredError;
}

class KernelStorageDevice final : public StorageDevice {
 public:
  explicit KernelStorageDevice(File file) : file_(std::move(file)) {}

  Error SendAta(AtaRoute route, AtaTaskFile* registers,
                std::span<std::uint8_t, 512> data) override {
    constexpr std::uint8_t kPioDataIn = 0x08, kReadsSectorCount = 0x0E;
    const AtaTaskFile& task = *registers;
    switch (route) {
      case AtaRoute::kPassThrough16: {
        const std::uint8_t block[16] = {0x85,
                                        kPioDataIn,
                                        kReadsSectorCount,
                                        0,
                                        task.features,
                                        0,
                                        task.sector_count,
                                        0,
                                        task.sector_number,
                                        0,
                                        task.cylinder_low,
                                        0,
                                        task.cylinder_high,
                                        task.device_head,
                                        task.command};
        return PassThrough(block, registers, data);
      }
      case AtaRoute::kPassThrough12: {
        const std::uint8_t block[12] = {0xA1,
                                        kPioDataIn,
                                        kReadsSectorCount,
                                        task.features,
                                        task.sector_count,
                                        task.sector_number,
                                        task.cylinder_low,
                                        task.cylinder_high,
                                        task.device_head,
                                        task.command};
        return PassThrough(block, registers, data);
      }
      case AtaRoute::kDriveCommand:
        return DriveCommand(registers, data);
      case AtaRoute::kPredictFailure:
        break;
    }
    return kNotSupported;
  }

  Error SendScsi(const ScsiCommand& command) override {
    // One maker's own driver takes this for a question. Here it would reach the locks of any drive.
    constexpr std::uint8_t kSecurityProtocolOut = 0xB5;
    if (command.block.front() == kSecurityProtocolOut) return kNotSupported;
    Sense sense;
    return Execute(command, &sense);
  }

  Error SendNvme(NvmeRoute route, const NvmeCommand& command,
                 std::span<std::uint8_t> data) override {
    if (route != NvmeRoute::kDriver) return kNotSupported;
    nvme_admin_cmd request{};  // with the driver's own time limit: reaching one resets the drive
    request.opcode = command.opcode;
    request.nsid = command.namespace_id;
    request.cdw10 = command.dword10;
    request.addr = reinterpret_cast<std::uintptr_t>(data.data());
    request.data_len = static_cast<std::uint32_t>(data.size());
    const int status = ioctl(file_.descriptor(), NVME_IOCTL_ADMIN_CMD, &request);
    return status < 0 ? ControlError() : status > 0 ? kDeviceError : kNoError;
  }

 private:
  // Drivers differ in how they say that a request is not theirs.
  static Error ControlError() { return errno == EINVAL ? kNotSupported : TranslateErrno(errno); }

  Error Execute(const ScsiCommand& command, Sense* sense) {
    sg_io_hdr_t request{};
    request.interface_id = 'S';
    request.dxfer_direction = command.to_device ? SG_DXFER_TO_DEV : SG_DXFER_FROM_DEV;
    request.cmdp = const_cast<std::uint8_t*>(command.block.data());
    request.cmd_len = static_cast<unsigned char>(command.block.size());
    request.dxferp = command.data.data();
    request.dxfer_len = static_cast<unsigned>(command.data.size());
    request.sbp = sense->bytes.data();
    request.mx_sb_len = static_cast<unsigned char>(sense->bytes.size());
    request.timeout = command.timeout_seconds * 1000;
    if (ioctl(file_.descriptor(), SG_IO, &request) < 0) return ControlError();
    sense->size = std::min<std::size_t>(request.sb_len_wr, sense->bytes.size());

    constexpr int kHostTimedOut = 0x03, kDriverHasSense = 0x08, kCheckCondition = 0x02;
    if (request.host_status == kHostTimedOut) return kTimeout;
    if (request.host_status != 0 || (request.driver_status & 0x0F & ~kDriverHasSense)) {
      return kDeviceError;
    }
    const bool done =
        request.status == 0 || (request.status == kCheckCondition && IsRecovered(sense->data()));
    return done ? kNoError : kDeviceError;
  }

  Error PassThrough(std::span<const std::uint8_t> block, AtaTaskFile* registers,
                    std::span<std::uint8_t> data) {
    Sense sense;
    const Error error = Execute({block, data, kAtaTimeoutSeconds}, &sense);
    *registers = {};
    const bool told = ReadAtaRegisters(sense.data(), registers);
    return told && (registers->command & (kAtaError | kAtaBusy)) ? kNoError : error;
  }

  Error DriveCommand(AtaTaskFile* registers, std::span<std::uint8_t, 512> data) {
    // The driver knows the cylinders of SMART by itself. Of other commands it takes the second byte
    // for the count.
    constexpr std::uint8_t kSmartCommand = 0xB0;
    const bool smart = registers->command == kSmartCommand;
    std::array<std::uint8_t, 4 + 512> request = {
        registers->command, smart ? registers->sector_number : registers->sector_count,
        registers->features, 1};
    if (ioctl(file_.descriptor(), HDIO_DRIVE_CMD, request.data()) < 0) return ControlError();
    *registers = {};
    std::copy(request.begin() + 4, request.end(), data.begin());
    return kNoError;
  }

  const File file_;
};

class KernelStorageTransport final : public StorageTransport {
 public:
  Error Open(const std::string& path, std::unique_ptr<StorageDevice>* device) override {
    if (path.find('\0') != path.npos) return kInvalidName;
    // Merely opening some other devices sets them going.
    struct stat status;
    if (stat(path.c_str(), &status) != 0) return TranslatePathErrno(errno, path.c_str());
    if (!S_ISBLK(status.st_mode)) return kNotSupported;
    // To an optical drive, the short ATA pass-through is the command to blank the disc.
    if (major(status.st_rdev) == SCSI_CDROM_MAJOR) return kNotSupported;
    File file(RetryInterrupted(
        [&] { return open(path.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC | O_NOCTTY); }));
    if (!file.is_open()) return TranslatePathErrno(errno, path.c_str());
    *device = std::make_unique<KernelStorageDevice>(std::move(file));
    return kNoError;
  }
};

}  // namespace

StorageTransport& SystemStorageTransport() {
  static constinit KernelStorageTransport transport;
  return transport;
}

bool ReadAtaRegisters(std::span<const std::uint8_t> sense, AtaTaskFile* registers) {
  constexpr std::size_t kHeaderSize = 8, kAtaDescriptorSize = 14;
  constexpr std::uint8_t kAtaDescriptor = 0x09;
  if (sense.size() < kHeaderSize || !HasDescriptors(sense)) return false;
  for (std::size_t at = kHeaderSize; at + kAtaDescriptorSize <= sense.size();
       at += 2 + sense[at + 1]) {
    const auto fields = sense.subspan(at);
    if (fields[0] != kAtaDescriptor) continue;
    *registers = {fields[3], fields[5], fields[7], fields[9], fields[11], fields[12], fields[13]};
    return true;
  }
  return false;
}

}  // namespace oxu::platform
