// The module's own ISystemDriveInformation.
#pragma once

#include <span>

#include <oxu/system_services/drives/system_drive_information.h>

#include "oxu/runtime/object/object.h"
#include "platform/drives/drive_inventory.h"
#include "platform/drives/storage_transport.h"
#include "system_services/drives/pages/command_blocks.h"

namespace oxu::drives {

class SystemDriveInformation : public ObjectBase,
                               public ImplementsNulling<ISystemDriveInformation> {
 public:
  // `transport` must outlive the object.
  explicit SystemDriveInformation(
      IServiceLocator* locator, platform::DriveInventory inventory = platform::DriveInventory(),
      platform::StorageTransport& transport = platform::SystemStorageTransport())
      : ObjectBase(locator), inventory_(std::move(inventory)), transport_(transport) {}

  result_t DriveEnumerate(vector_t<SystemDriveRecord>* drives,
                          ISystemDriveCancellation* cancellation) override;
  result_t GetVolumes(vector_t<SystemVolumeRecord>* volumes,
                      ISystemDriveCancellation* cancellation) override;
  result_t GetDrivePartitions(const SystemDriveRecord& drive, vector_t<string_t>* names,
                              ISystemDriveCancellation* cancellation) override;
  result_t GetDriveInterface(const SystemDriveRecord& drive, std::uint32_t* type,
                             ISystemDriveCancellation* cancellation) override;
  result_t GetDriveCommonInformation(const SystemDriveRecord& drive, string_t* model,
                                     string_t* serial, string_t* firmware,
                                     std::uint32_t* drive_type, std::uint64_t* size,
                                     string_t* device_id,
                                     ISystemDriveCancellation* cancellation) override;
  result_t GetUsbVidPid(const SystemDriveRecord& drive, std::uint32_t* vendor,
                        std::uint32_t* product, ISystemDriveCancellation* cancellation) override;
  result_t IdentifyAtaDevice(const SystemDriveRecord& drive, DrivePage* page,
                             ISystemDriveCancellation* cancellation) override;
  result_t GetAttributesAtaDevice(const SystemDriveRecord& drive, DrivePage* page,
                                  ISystemDriveCancellation* cancellation) override;
  result_t GetThresholdsAtaDevice(const SystemDriveRecord& drive, DrivePage* page,
                                  ISystemDriveCancellation* cancellation) override;
  result_t GetScsiDeviceData(const SystemDriveRecord& drive, const vector_t<std::uint8_t>& command,
                             void* buffer, std::uint32_t length,
                             ISystemDriveCancellation* cancellation) override;
  result_t GetIdentifyControllerNvmeDevice(const SystemDriveRecord& drive, NvmeIdentifyPage* page,
                                           std::uint32_t* hints,
                                           ISystemDriveCancellation* cancellation) override;
  result_t GetIdentifyNamespaceNvmeDevice(const SystemDriveRecord& drive,
                                          std::uint32_t namespace_id, NvmeIdentifyPage* page,
                                          ISystemDriveCancellation* cancellation) override;
  result_t GetSmartNvmeDevice(const SystemDriveRecord& drive, DrivePage* page,
                              ISystemDriveCancellation* cancellation) override;
  result_t CreateCancellation(ISystemDriveCancellation** cancellation) override;

 private:
  // The boundary of an operation, which doesn't begin when it is cancelled.
  template <class Operation>
  result_t Run(ISystemDriveCancellation* cancellation, Operation operation);
  // Runs `read(session)` on the open drive, and sees to it that `page` is zero after a failure.
  template <class Read>
  result_t ReadPage(const SystemDriveRecord& drive, std::span<std::uint8_t> page,
                    ISystemDriveCancellation* cancellation, Read read);
  result_t ReadAtaPage(const char* name, AtaOperation operation, const SystemDriveRecord& drive,
                       DrivePage& page, ISystemDriveCancellation* cancellation);

  SystemDriveRecord RecordOf(const platform::Disk& disk) const;
  result_t EnumerateDrivesByPartitionTable(vector_t<SystemDriveRecord>& drives) const;
  std::vector<platform::Volume> ListVolumes() const;
  DriveInterfaceType InterfaceOf(const platform::Disk& disk, const SystemDriveRecord& drive);

  const platform::DriveInventory inventory_;
  platform::StorageTransport& transport_;
};

}  // namespace oxu::drives
