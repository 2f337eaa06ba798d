// A machine for the drive services: a tree of devices in a folder, and drives that answer as told.
#pragma once

#include <array>
#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <vector>

#include "platform/drives/drive_inventory.h"
#include "platform/drives/storage_transport.h"
#include "support/temporary_folder.h"

namespace oxu::drives {

// Requests are known by texts: "ata1 ec00" (route, command, features), "nvme0 06 0 1" (route,
// opcode, namespace, dword 10), and for SCSI the block in hexadecimal.
class FakeTransport final : public platform::StorageTransport {
 public:
  struct Reply {
    std::vector<std::uint8_t> data = {};
    platform::Error error = platform::kNoError;
    std::uint8_t ata_status = 0x50;
  };

  // For the requests that begin with `request`. All others are not supported.
  void Answer(const std::string& path, const std::string& request, Reply reply);
  template <std::size_t kSize>
  void Answer(const std::string& path, const std::string& request,
              const std::array<std::uint8_t, kSize>& page) {
    Answer(path, request, Reply{{page.begin(), page.end()}});
  }
  // Since the last call.
  std::vector<std::string> TakeRequests();

  platform::Error Open(const std::string& path,
                       std::unique_ptr<platform::StorageDevice>* device) override;

  platform::Error open_error = platform::kNoError;
  std::function<void()> before_reply;

 private:
  class Device;

  std::mutex mutex_;
  std::map<std::string, Reply> replies_;
  std::vector<std::string> requests_;
};

class FakeMachine {
 public:
  using Files = std::map<std::string, std::string>;

  FakeMachine();

  // Each disk has 2000 sectors. `minor` tells them apart.
  void AddSata(const std::string& name, int minor, const std::string& model = "Truncated Model");
  void AddUsb(const std::string& name, int minor, bool removable = false,
              const std::string& port = "1-1");
  void AddScsi(const std::string& name, int minor, const std::string& place,
               const std::string& vendor, const std::string& model);
  void AddNvme(const std::string& name, int minor);
  void AddVirtio(const std::string& name, int minor);
  // `place` is below "sys/devices".
  void AddBlock(const std::string& place, const std::string& number, Files files = {});
  void RemoveDisk(const std::string& name);

  // Both below the machine's root.
  void Write(const std::string& path, const std::string& content);
  void Link(const std::string& path, const std::string& target);

  platform::DriveInventory inventory() const { return platform::DriveInventory(root_.path()); }

  FakeTransport transport;

 private:
  void AddDevice(const std::string& place, const std::string& subsystem, const Files& files);
  void AddDisk(const std::string& device, const std::string& name, const std::string& number,
               Files files = {});

  TemporaryFolder root_;
};

}  // namespace oxu::drives
