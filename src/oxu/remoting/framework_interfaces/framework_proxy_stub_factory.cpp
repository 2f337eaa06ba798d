#include "oxu/remoting/framework_interfaces/framework_proxy_stub_factory.h"

#include <oxu/runtime/file_io.h>
#include <oxu/runtime/shutdown.h>
#include <oxu/services/scheduler.h>
#include <oxu/system_services/disks.h>
#include <oxu/system_services/drives/system_drive_information.h>
#include <oxu/threading/thread_pool.h>

#include "oxu/remoting/framework_interfaces/by_value.h"
#include "oxu/remoting/framework_interfaces/remote_locator.h"
#include "oxu/remoting/generator/property_arguments.h"
#include "oxu/remoting/generator/remoted.h"

namespace oxu::remoting {
namespace {

OXU_REMOTED(AnyObject, IObject, );
OXU_REMOTED(Scheduler, IScheduler, (AttachReceiver), (DetachReceiver), (GetReceivers),
            (GetReceiver), (SetSchedule), (RemoveSchedule), (GetSchedule), (GetSchedules),
            (StartScheduling), (StopScheduling), (PumpScheduleEvents));
OXU_REMOTED(TaskHandle, ITaskHandle, (Wait), (WaitFor), (Cancel));
OXU_REMOTED(Stoppable, IShutdown, (Shutdown));

OXU_REMOTED(DriveCancellation, ISystemDriveCancellation, (Cancel));
OXU_REMOTED(Partition, IPartition, (GetType), (GetVolume), (GetLocation), (EnumPartitions));
OXU_REMOTED(DiskManager, IDiskManager, (EnumVolumes), (EnumDisks), (OpenVolume), (OpenDisk));
OXU_REMOTED(VolumeIO, IVolumeIO, (GetMountPoints), (GetDriveInfo), (GetPhysicalDisk));
OXU_REMOTED(DiskIO, IDiskIO, (GetType), (GetName), (GetGeometry), (IsRemovable), (EnumPartitions));
template <class I>
OXU_REMOTED(Enumerator, I, (Reset), (GetNext), (GetCurrent));

OXU_REMOTED(AccessModeIO, IAccessModeIO, (GetAccessMode), (SetAccessMode), (Reserved));
OXU_REMOTED(RandomAccessIO, IRandomAccessIO, (ReadAt), (WriteAt, Usual, Source), (Flush), (GetSize),
            (SetSize));
OXU_REMOTED(FileProperties, IFileProperties, (GetPath), (GetAttributes), (GetCreationTime),
            (GetLastWriteTime), (GetLastAccessTime), (GetSize), (SetAttributes), (SetCreationTime),
            (SetLastWriteTime), (SetLastAccessTime));
OXU_REMOTED(DeletableIO, IDeletableIO, (Delete));
OXU_REMOTED(IOProperties, IIOProperties, (GetProperty, Usual, MayBeNull),
            (SetProperty, NoPointer, MayBeNull), (EnumProperties), (GetPropertyCount, MayBeNull));
OXU_REMOTED(PropertyEnumerator, IPropertyEnumerator, (Reset), (Next, MayBeNull, MayBeNull), (Skip));

constexpr ProxyStubEntry kFrameworkInterfaces[] = {
    kEntryOf<CountedProxy<LocatorProxy>, LocatorStub>,
    kEntry<AnyObject>,
    kEntry<Scheduler>,
    kEntry<TaskHandle>,
    kEntry<DriveCancellation>,
    kEntry<Partition>,
    kEntry<Enumerator<IPartitionEnumerator>>,
    kEntry<DiskManager>,
    kEntry<VolumeIO>,
    kEntry<Enumerator<IVolumeEnumerator>>,
    kEntry<DiskIO>,
    kEntry<Enumerator<IDiskEnumerator>>,
    kEntry<AccessModeIO>,
    kEntry<RandomAccessIO>,
    kEntry<FileProperties>,
    kEntry<DeletableIO>,
    kEntry<IOProperties>,
    kEntry<PropertyEnumerator>,
    kEntry<Stoppable>,
    kEntryOf<CountedProxy<ByValueProxy>, ByValueStub>,
};

}  // namespace

FrameworkProxyStubFactory::FrameworkProxyStubFactory(IServiceLocator* locator)
    : ProxyStubTableProvider(locator, kFrameworkInterfaces) {}

}  // namespace oxu::remoting
