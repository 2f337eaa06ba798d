/*
 * Builds a small imitation of sysfs, procfs and /dev in a temporary folder and answers device
 * commands from a table. The Add methods for disks end in AddBlock, which writes the device's
 * files and the links by which it can be found from several sides. Commands take a separate path:
 * a Device turns each one into text, and Ask records it and looks for a prepared reply. The two
 * halves share only the disk's name, so a disk can exist without answering.
 */
#include "fake_machine.h"

#include <algorithm>
#include <cstdio>

namespace oxu::drives {
namespace {

// The cast lets bytes and enumerations alike pass through the variadic call as the unsigned
// numbers that %u and %x expect. Text beyond 63 characters is cut.
template <class... Numbers>
std::string Printed(const char* format, Numbers... numbers) {
  char text[64];
  std::snprintf(text, sizeof text, format, static_cast<unsigned>(numbers)...);
  return text;
}

}  // namespace

class FakeTransport::Device final : public platform::StorageDevice {
 public:
  Device(FakeTransport& transport, std::string path) : transport_(transport), path_(path) {}

  platform::Error SendAta(platform::AtaRoute route, platform::AtaTaskFile* registers,
                          std::span<std::uint8_t, 512> data) override {
    const Reply reply =
        Ask(Printed("ata%u %02x%02x", route, registers->command, registers->features), data);
    // The command register reads back as the status, so the request has to be printed before this.
    registers->command = reply.ata_status;
    return reply.error;
  }
  platform::Error SendScsi(const platform::ScsiCommand& command) override {
    std::string block;
    for (const std::uint8_t byte : command.block) block += Printed("%02x", byte);
    return Ask(block, command.data).error;
  }
  platform::Error SendNvme(platform::NvmeRoute route, const platform::NvmeCommand& command,
                           std::span<std::uint8_t> data) override {
    return Ask(Printed("nvme%u %02x %x %x", route, command.opcode, command.namespace_id,
                       command.dword10),
               data)
        .error;
  }

 private:
  Reply Ask(const std::string& request, std::span<std::uint8_t> data) {
    // Runs before the lock is taken, so a hook that blocks doesn't hold up other requests or calls
    // of Answer.
    if (transport_.before_reply) transport_.before_reply();
    const std::lock_guard lock(transport_.mutex_);
    transport_.requests_.push_back(request);
    // The first beginning that fits wins, and the map is sorted: a reply for "85" comes before one
    // for "85080e" on the same path and hides it.
    for (const auto& [beginning, reply] : transport_.replies_) {
      if (!(path_ + " " + request).starts_with(beginning)) continue;
      // Copies what fits. A short reply leaves the rest of the caller's buffer as it was.
      std::copy_n(reply.data.begin(), std::min(reply.data.size(), data.size()), data.begin());
      return reply;
    }
    return {.error = platform::kNotSupported};
  }

  FakeTransport& transport_;
  const std::string path_;
};

void FakeTransport::Answer(const std::string& path, const std::string& request, Reply reply) {
  const std::lock_guard lock(mutex_);
  // A second answer to the same request replaces the first, which lets a test swap the drive
  // behind a name.
  replies_[path + " " + request] = std::move(reply);
}

std::vector<std::string> FakeTransport::TakeRequests() {
  const std::lock_guard lock(mutex_);
  return std::exchange(requests_, {});
}

platform::Error FakeTransport::Open(const std::string& path,
                                    std::unique_ptr<platform::StorageDevice>* device) {
  // The device keeps a reference to this transport, which must outlive it.
  if (!open_error) *device = std::make_unique<Device>(*this, path);
  return open_error;
}

FakeMachine::FakeMachine() {
  Write("proc/self/mountinfo", "22 1 0:21 / /proc rw - proc proc rw\n");
  Write("proc/partitions", "major minor  #blocks  name\n\n");
  AddDevice("pci0/sata", "pci", {{"vendor", "0x8086"}, {"device", "0x2922"}});
  AddDevice("pci0/xhci", "pci", {{"vendor", "0x1b36"}, {"device", "0x000d"}});
  AddDevice("pci0/vmd", "pci", {{"vendor", "0x8086"}, {"device", "0x9a0b"}});
  AddBlock("virtual/block/loop0", "7:0");
}

void FakeMachine::AddScsi(const std::string& name, int minor, const std::string& place,
                          const std::string& vendor, const std::string& model) {
  const std::string device = place + "/" + std::to_string(minor) + ":0:0:0";
  // The length 8 is given because the text contains zero bytes. The name follows "SN", so the
  // serial number of sda is SNsda.
  AddDevice(device, "scsi",
            {{"vendor", vendor},
             {"model", model},
             {"rev", "1.0 "},
             {"vpd_pg80", std::string("\0\x80\0\x08  SN", 8) + name}});
  AddDisk(device, name, "8:" + std::to_string(minor));
}

void FakeMachine::AddSata(const std::string& name, int minor, const std::string& model) {
  AddScsi(name, minor, "pci0/sata/ata1/host0", "ATA     ", model);
}

void FakeMachine::AddUsb(const std::string& name, int minor, bool removable,
                         const std::string& port) {
  AddDevice("pci0/xhci/usb1", "usb", {{"idVendor", "1d6b"}, {"idProduct", "0003"}});
  const std::string device = "pci0/xhci/usb1/" + port;
  // In decimal these are 1921 and 21863, the numbers in the tests' UsbDevice rows.
  AddDevice(device, "usb", {{"idVendor", "0781"}, {"idProduct", "5567"}});
  AddScsi(name, minor, device + "/" + port + ":1.0/host1", "Ma\"ker  ", "Stick");
  // Has to follow AddScsi: written earlier, it would create a real folder where the link to the
  // disk belongs.
  Write("sys/block/" + name + "/removable", removable ? "1\n" : "0\n");
}

void FakeMachine::AddNvme(const std::string& name, int minor) {
  const std::string shared = "virtual/nvme-subsystem/nvme-subsys0";
  AddDevice("pci0/vmd/nvme/nvme0", "nvme", {{"model", "Fast  "}, {"serial", "N1"}});
  AddDevice(shared, "nvme-subsystem", {});
  // Leads from the shared subsystem, where the visible disk is, to the controller on the PCI side.
  // The hidden disk below is the controller's own path to the same namespace.
  Link("sys/devices/" + shared + "/nvme0", "sys/devices/pci0/vmd/nvme/nvme0");
  AddDisk(shared, name, "259:" + std::to_string(minor), {{"nsid", "1"}});
  AddDisk("pci0/vmd/nvme/nvme0", "nvme0c0n1", "259:99", {{"hidden", "1"}});
}

void FakeMachine::AddVirtio(const std::string& name, int minor) {
  AddDevice("pci0/virtio0", "virtio", {});
  AddDisk("pci0/virtio0", name, "254:" + std::to_string(minor));
}

void FakeMachine::AddDevice(const std::string& place, const std::string& subsystem,
                            const Files& files) {
  Write("sys/bus/" + subsystem + "/uevent", "");
  Link("sys/devices/" + place + "/subsystem", "sys/bus/" + subsystem);
  for (const auto& [name, text] : files) Write("sys/devices/" + place + "/" + name, text + "\n");
}

void FakeMachine::AddDisk(const std::string& device, const std::string& name,
                          const std::string& number, Files files) {
  files["size"] = "2000";
  AddBlock(device + "/block/" + name, number, files);
  // Goes through the link that AddBlock has just made in sys/block.
  Link("sys/block/" + name + "/device", "sys/devices/" + device);
}

void FakeMachine::AddBlock(const std::string& place, const std::string& number, Files files) {
  const std::string name = std::filesystem::path(place).filename();
  files["dev"] = number;
  AddDevice(place, "block", files);
  Write("dev/" + name, "");
  Link("sys/class/block/" + name, "sys/devices/" + place);
  Link("sys/dev/block/" + number, "sys/devices/" + place);
  // As in sysfs, partitions are missing from sys/block.
  if (!files.contains("partition")) Link("sys/block/" + name, "sys/devices/" + place);
}

void FakeMachine::RemoveDisk(const std::string& name) {
  // Resolves the link first, since remove_all on a link would remove just the link. The links to
  // the disk stay behind and dangle.
  std::filesystem::remove_all(std::filesystem::canonical(root_.path() / "sys/block" / name));
}

void FakeMachine::Write(const std::string& path, const std::string& content) {
  std::filesystem::create_directories((root_.path() / path).parent_path());
  root_.Write(path, content);
}

void FakeMachine::Link(const std::string& path, const std::string& target) {
  std::filesystem::create_directories((root_.path() / path).parent_path());
  // A link can't be created over an existing one. The target need not exist.
  std::filesystem::remove(root_.path() / path);
  std::filesystem::create_symlink(root_.path() / target, root_.path() / path);
}

}  // namespace oxu::drives
