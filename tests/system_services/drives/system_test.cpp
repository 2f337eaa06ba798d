#include <gmock/gmock.h>

#include <oxu/runtime/text/text_convert.h>

#include "drive_pages.h"
#include "fake_machine.h"
#include "support/test_services.h"
#include "system_services/drives/pages/page_bytes.h"
#include "system_services/drives/system/device_chain.h"
#include "system_services/drives/system/system_drive_information.h"

namespace oxu::drives {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::StartsWith;

class SystemDrives : public testing::Test {
 protected:
  vector_t<SystemDriveRecord> Enumerate() {
    vector_t<SystemDriveRecord> drives;
    EXPECT_EQ(system_->DriveEnumerate(&drives, nullptr), sOk);
    return drives;
  }
  static SystemDriveRecord Drive(std::uint32_t hints) { return {.path = "d", .hints = hints}; }

  TestServices services_;
  FakeMachine machine_;
  FakeTransport& transport_ = machine_.transport;
  ObjectPtr<ISystemDriveInformation> system_ =
      MakeObject<SystemDriveInformation>(services_.locator.get(), machine_.inventory(), transport_);
  DrivePage page_{};
  NvmeIdentifyPage large_page_{};
};

TEST_F(SystemDrives, AreListedWithTheirWays) {
  machine_.AddSata("sda", 0);
  machine_.AddUsb("sdb", 16, true);
  machine_.AddScsi("sdc", 32, "pci0/hba/end_device-1:0", "SEAGATE ", "Sas");
  machine_.AddScsi("sdd", 48, "pci0/raid", "INTEL   ", "RAID 1 Volume");
  machine_.AddScsi("sde", 64, "pci0/raid", "NVMe    ", "Translated");
  machine_.AddScsi("sr0", 80, "pci0/sata/ata2", "Maker", "DVD");
  machine_.AddVirtio("vda", 0);
  machine_.AddNvme("nvme0n1", 1);
  transport_.Answer("/dev/sde", "nvme0 06", NvmeController("Fast", "N1"));

  std::vector<std::tuple<std::string, std::uint32_t, bool, std::uint32_t, std::uint32_t>> told;
  for (const SystemDriveRecord& drive : Enumerate()) {
    std::uint32_t type = 99;
    EXPECT_EQ(system_->GetDriveInterface(drive, &type, nullptr), sOk);
    EXPECT_EQ(drive.size, 1'024'000u);
    told.emplace_back(drive.path.c_str(), drive.number, drive.fixed, drive.hints, type);
  }
  EXPECT_EQ(told, (decltype(told){{"/dev/sda", 0x800000, true, 0x15, 4},
                                  {"/dev/sdb", 0x800010, false, 0x20, 5},
                                  {"/dev/sdc", 0x800020, true, 0x10, 3},
                                  {"/dev/sdd", 0x800030, true, 0x10, 3},
                                  {"/dev/sde", 0x800040, true, 0x10, 6},
                                  {"/dev/vda", 0xFE00000, true, 0, 0},
                                  {"/dev/nvme0n1", 0x10300001, true, 0x1000000, 6}}));
  EXPECT_THAT(transport_.TakeRequests(), ElementsAre("nvme0 06 0 1"));
}

TEST_F(SystemDrives, AreDescribedWithoutBeingOpened) {
  machine_.AddUsb("sdb", 16);
  transport_.open_error = platform::kAccessDenied;
  const SystemDriveRecord drive = Enumerate().front();
  EXPECT_EQ(drive.interfaceChain,
            R"({"id":"USBSTOR\\Disk_Ma_ker_Stick","parent":[{"id":"USB\\VID_0781&PID_5567",)"
            R"("parent":[{"id":"USB\\VID_1D6B&PID_0003",)"
            R"("parent":[{"id":"PCI\\VEN_1B36&DEV_000D"}]}]}]})");

  string_t model, serial, firmware, id;
  std::uint32_t type, vendor, product;
  std::uint64_t size;
  const auto describe = [&] {
    return system_->GetDriveCommonInformation(drive, &model, &serial, &firmware, &type, &size, &id,
                                              nullptr);
  };
  ASSERT_EQ(describe(), sOk);
  EXPECT_EQ(model + "|" + serial + "|" + firmware, "Ma\"ker Stick|SNsdb|1.0");
  EXPECT_EQ(id, "USBSTOR\\Disk_Ma_ker_Stick\\SNsdb&0");
  ASSERT_EQ(system_->GetUsbVidPid(drive, &vendor, &product, nullptr), sOk);
  EXPECT_EQ(vendor << 16 | product, 0x07815567u);
  EXPECT_EQ(system_->IdentifyAtaDevice(drive, &page_, nullptr), eAccessDenied);

  machine_.RemoveDisk("sdb");
  EXPECT_EQ(describe(), eNotFound);
  EXPECT_EQ(system_->GetUsbVidPid(drive, &vendor, &product, nullptr), eNotFound);
  EXPECT_EQ(system_->GetDriveInterface(drive, &type, nullptr), sOk);
  EXPECT_EQ(type, kDriveInterfaceUsb);
}

TEST_F(SystemDrives, AreToldApartByTheirPortsWhereMakersDoNot) {
  machine_.AddUsb("sdb", 16);
  machine_.AddUsb("sdc", 32, false, "1-2.4");
  machine_.AddUsb("sdd", 48, false, "1-2.4");
  machine_.AddUsb("sde", 64);
  for (const std::string name : {"sdb", "sdc", "sdd"}) {
    machine_.Write("sys/block/" + name + "/device/vpd_pg80", std::string("\0\x80\0\x03"
                                                                         "123",
                                                                         7));
  }
  std::vector<std::string> ids;
  for (const SystemDriveRecord& drive : Enumerate()) {
    string_t text, id;
    std::uint32_t type;
    std::uint64_t size;
    EXPECT_EQ(
        system_->GetDriveCommonInformation(drive, &text, &text, &text, &type, &size, &id, nullptr),
        sOk);
    ids.push_back(id.c_str());
  }
  const std::string common = "USBSTOR\\Disk_Ma_ker_Stick\\";
  EXPECT_THAT(ids, ElementsAre(common + "123&0&1_1", common + "123&0&32_0_0_0",
                               common + "123&0&48_0_0_0", common + "SNsde&0"));
}

TEST_F(SystemDrives, ComeFromThePartitionTableWhereTheTreeHasNone) {
  machine_.Write("proc/partitions",
                 "major minor  #blocks  name\n\n 7 0 5 loop0\n 8 0 10 sda\n 8 1 9 sda1\n"
                 " 259 0 20 nvme0n1\n 259 1 19 nvme0n1p1\n");
  const auto drives = Enumerate();
  ASSERT_EQ(drives.size(), 2u);
  EXPECT_EQ(drives[1].path, "/dev/nvme0n1");
  EXPECT_EQ(drives[1].size, 20'480u);
}

TEST(DeviceChain, HidesAllButTheBuses) {
  const std::string ids[] = {"BUS\\abc&&abc", "plain"};
  EXPECT_EQ(BuildDeviceChainText(ids, ChainForm::kObfuscated),
            R"({"id":"BUS\\#352441c2&#00000000&#352441c2","parent":[{"id":"plain"}]})");
  EXPECT_FALSE(HasIntelRstVmdController("\\VEN_8086&DEV_9a0b"));
  EXPECT_FALSE(HasIntelRstVmdController("\\VEN_8086&DEV_9A"));
}

TEST_F(SystemDrives, HoldVolumes) {
  machine_.AddVirtio("vda", 0);
  machine_.AddVirtio("vdb", 16);
  machine_.AddBlock("virtual/block/dm-0", "253:0");
  for (const auto& [place, number] : {std::pair("vda/vda1", "254:1"),
                                      {"vda/vda2", "254:2"},
                                      {"vda/vda3", "254:3"},
                                      {"vdb/vdb1", "254:17"},
                                      {"vdb/vdb2", "254:18"},
                                      {"vda/vda4", "254:4"}}) {
    machine_.AddBlock(std::string("pci0/virtio0/block/") + place, number, {{"partition", "1"}});
  }
  for (const std::string member : {"vda2", "vda3", "vdb1"}) {
    machine_.Link("sys/block/dm-0/slaves/" + member, "sys/class/block/" + member);
    machine_.Link("sys/class/block/" + member + "/holders/dm-0", "sys/block/dm-0");
  }
  machine_.Link("dev/mapper/pool", "dev/dm-0");
  machine_.Link("dev/disk/by-uuid/AB-12", "dev/vda1");
  machine_.Link("dev/disk/by-label/My\\x20Boot", "dev/vda1");
  for (const std::string member : {"vda4", "vdb2"}) {
    machine_.Link("sys/fs/btrfs/C3/devices/" + member, "sys/class/block/" + member);
  }
  machine_.Link("dev/disk/by-uuid/C3", "dev/vda4");
  machine_.Write(
      "proc/self/mountinfo",
      "1 0 0:30 /@ / rw shared:1 master:2 - btrfs /dev/mapper/pool rw\n"
      "2 1 254:1 / /boot\\040here ro - vfat /dev/root rw\n"
      "3 1 0:30 /@home /home ro - btrfs /dev/mapper/pool rw\n"
      "4 1 0:31 / /tmp rw - tmpfs tmpfs rw\n"
      "5 1 254:1 /etc/passwd /etc/passwd ro - vfat /dev/root rw\n"
      "6 1 0:32 /data /srv rw - btrfs /dev/vdb2 rw,subvolid=5,subvol=/data\n"
      "7 1 0:32 /data/a /mnt rw - btrfs /dev/vdb2 rw,subvolid=5,subvol=/data\ncut short\n");

  vector_t<SystemVolumeRecord> volumes;
  ASSERT_EQ(system_->GetVolumes(&volumes, nullptr), sOk);
  std::vector<std::string> told;
  for (const SystemVolumeRecord& volume : volumes) {
    string_t line = volume.volumeNames.front() + "|" + text::ToUtf8(volume.label);
    for (const wstring_t& point : volume.mountPoints) line += "|" + text::ToUtf8(point);
    told.push_back(line.c_str() + ("|" + std::to_string(volume.flags)));
  }
  EXPECT_THAT(told,
              ElementsAre("/dev/dm-0||/|/home|0", "/dev/disk/by-uuid/AB-12|My Boot|/boot here|2",
                          "/dev/disk/by-uuid/C3||/srv|0"));

  vector_t<string_t> names;
  for (const auto& drive : Enumerate()) system_->GetDrivePartitions(drive, &names, nullptr);
  EXPECT_THAT(names, ElementsAre("/dev/dm-0", "/dev/disk/by-uuid/AB-12", "/dev/disk/by-uuid/C3",
                                 "/dev/dm-0", "/dev/disk/by-uuid/C3"));
}

TEST_F(SystemDrives, TryTheAtaMethodsInTheOrderOfTheirHints) {
  for (const auto& [hints, order] :
       {std::pair(0u, "1234"), {0x07u, "2134"}, {0x06u, "1234"}, {0x02u, "3124"}}) {
    EXPECT_EQ(system_->GetAttributesAtaDevice(Drive(hints), &page_, nullptr), eUnspecified);
    std::string tried;
    for (const std::string& request : transport_.TakeRequests()) tried += request[3];
    EXPECT_EQ(tried, order);
  }
  EXPECT_EQ(system_->GetThresholdsAtaDevice(Drive(0), &page_, nullptr), eUnspecified);
  EXPECT_THAT(transport_.TakeRequests(), ElementsAre("ata1 b0d1", "ata2 b0d1", "ata3 b0d1"));
}

TEST_F(SystemDrives, TakeNoBusyFailedOrEmptyAnswerForAPage) {
  transport_.Answer("d", "ata1", {.data = {1}, .ata_status = 0x80});
  transport_.Answer("d", "ata2", DrivePage{});
  transport_.Answer("d", "ata3", {.data = {3}, .ata_status = 0x51});
  EXPECT_EQ(system_->IdentifyAtaDevice(Drive(0), &page_, nullptr), eUnspecified);
  EXPECT_EQ(transport_.TakeRequests().size(), 5u + 1 + 1);
  EXPECT_TRUE(IsAllZero(page_));

  transport_.Answer("d", "ata3", {.error = platform::kAccessDenied});
  EXPECT_EQ(system_->IdentifyAtaDevice(Drive(0), &page_, nullptr), eAccessDenied);
  transport_.Answer("d", "ata3", DrivePage{0xCF, 3});
  EXPECT_EQ(system_->IdentifyAtaDevice(Drive(0), &page_, nullptr), sOk);
  EXPECT_EQ(page_[1], 3);
}

TEST_F(SystemDrives, AreSentOnlyScsiCommandsThatRead) {
  const auto send = [&](vector_t<std::uint8_t> block) {
    return system_->GetScsiDeviceData(Drive(0), block, page_.data(), 512, nullptr);
  };
  vector_t<std::uint8_t> erase = *GetCdbForScsiRequest(30, AtaOperation::kIdentify, false);
  erase[14] = 0xF4;
  EXPECT_EQ(send(erase), eAccessDenied);
  EXPECT_EQ(send({0x04, 0, 0, 0, 0, 0}), eAccessDenied);
  EXPECT_EQ(send({}), eInvalidArgument);
  EXPECT_EQ(send(vector_t<std::uint8_t>(17)), eInvalidArgument);
  EXPECT_THAT(transport_.TakeRequests(), IsEmpty());

  const vector_t<std::uint8_t> inquiry = {0x12, 0, 0, 0, 36, 0};
  transport_.Answer("d", "12", {.data = {1}, .error = platform::kDeviceError});
  EXPECT_EQ(send(inquiry), Win32ErrorToResult(platform::kDeviceError));
  EXPECT_TRUE(IsAllZero(page_));
  transport_.Answer("d", "12", DrivePage{});
  EXPECT_EQ(send(inquiry), eUnspecified);
  transport_.Answer("d", "12", DrivePage{1});
  EXPECT_EQ(send(inquiry), sOk);
}

TEST_F(SystemDrives, TryAllWaysToNvme) {
  std::uint32_t hints = 0;
  const auto identify = [&](std::uint32_t known) {
    return system_->GetIdentifyControllerNvmeDevice(Drive(known), &large_page_, &hints, nullptr);
  };
  EXPECT_EQ(identify(0), eNotSupported);
  EXPECT_THAT(transport_.TakeRequests(),
              ElementsAre("nvme0 06 0 1", StartsWith("b5fe0005"), "nvme2 06 0 1", "nvme3 06 0 1"));
  transport_.Answer("d", "nvme3", DrivePage{1});
  EXPECT_EQ(identify(kDriveHintIntelRstVmd), sOk);
  EXPECT_EQ(hints, kDriveHintIntelRst);
  EXPECT_EQ(transport_.TakeRequests().size(), 3u);

  DrivePage echo{'N', 'V', 'M', 'E'};
  echo[8] = 6, echo[48] = 1;
  transport_.Answer("d", "a1", echo);
  EXPECT_EQ(identify(kDriveHintUsb), eNotSupported);
  EXPECT_EQ(hints, kDriveHintUsb);
  EXPECT_THAT(transport_.TakeRequests(),
              ElementsAre(StartsWith("a180000002"), StartsWith("a182000002"),
                          StartsWith("e6060001"), StartsWith("e400100601")));
  EXPECT_EQ(system_->GetIdentifyNamespaceNvmeDevice(Drive(hints), 1, &large_page_, nullptr),
            eNotSupported);
  EXPECT_EQ(system_->GetSmartNvmeDevice(Drive(hints), &page_, nullptr), eNotSupported);

  transport_.Answer("d", "nvme0 02 ffffffff", DrivePage{7});
  EXPECT_EQ(system_->GetSmartNvmeDevice(Drive(kDriveHintSamsung), &page_, nullptr), sOk);
  EXPECT_EQ(page_[0], 7);
  EXPECT_THAT(transport_.TakeRequests(),
              ElementsAre(StartsWith("b5fe0006"), "nvme1 02 ffffffff 2", "nvme0 02 0 7f0002",
                          "nvme0 02 ffffffff 7f0002"));
}

TEST_F(SystemDrives, StopBetweenStepsWhenCancelled) {
  ObjectPtr<ISystemDriveCancellation> cancellation;
  ASSERT_EQ(system_->CreateCancellation(cancellation.Ref()), sOk);
  transport_.before_reply = [&] { cancellation->Cancel(); };
  EXPECT_EQ(system_->IdentifyAtaDevice(Drive(0), &page_, cancellation.get()), eCancelled);
  EXPECT_EQ(system_->GetSmartNvmeDevice(Drive(0), &page_, cancellation.get()), eCancelled);
  EXPECT_EQ(transport_.TakeRequests().size(), 1u);
  vector_t<SystemDriveRecord> drives;
  EXPECT_EQ(system_->DriveEnumerate(&drives, cancellation.get()), eCancelled);
}

TEST(StorageTransport, OpensNothingButBlockDevices) {
  std::unique_ptr<platform::StorageDevice> device;
  auto& transport = platform::SystemStorageTransport();
  EXPECT_EQ(transport.Open("/dev/null", &device), platform::kNotSupported);
  EXPECT_EQ(transport.Open("/dev/no such drive", &device), platform::kFileNotFound);
}

TEST(StorageTransport, FindsTheRegistersInSenseData) {
  const std::uint8_t sense[] = {0x72, 0x0B, 0, 0, 0, 0, 0, 18, 0x03, 2, 0,    0,    0x09,
                                12,   0,    4, 0, 1, 0, 2, 0,  0x4F, 0, 0xC2, 0xA0, 0x51};
  platform::AtaTaskFile registers;
  EXPECT_FALSE(platform::ReadAtaRegisters(std::span(sense).first(25), &registers));
  ASSERT_TRUE(platform::ReadAtaRegisters(sense, &registers));
  EXPECT_EQ(registers.features, 4);
  EXPECT_EQ(registers.cylinder_high, 0xC2);
  EXPECT_EQ(registers.command, 0x51);
}

}  // namespace
}  // namespace oxu::drives
