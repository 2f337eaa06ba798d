#include "legacy/proxies/io/disks.h"

#include <string_view>
#include <utility>

#include <oxu/services/registries.h>

#include "legacy/proxies/core/root.h"

namespace oxu::vl_oxu {
namespace {

constexpr char kDiskTag[] = "wdiskio_proxy\t";

constexpr varnel::tPROPID pgDISK_REMOVABLE = 0x30202001;
constexpr varnel::tPROPID pgDISK_CYLINDERS = 0x30502003;
constexpr varnel::tPROPID pgDISK_TRACKS_PER_CYLINDER = 0x30402004;
constexpr varnel::tPROPID pgDISK_SECTORS_PER_TRACK = 0x30402005;
constexpr varnel::tPROPID pgDISK_BYTES_PER_SECTOR = 0x30402006;
constexpr varnel::tPROPID pgDISK_DEVICE_TYPE = 0x30402008;

// The older framework's type of device, and ours. All others are 0.
constexpr std::pair<std::uint32_t, std::uint32_t> kDiskTypes[] = {
    {2, 2}, {7, 1}, {18, 7}, {31, 4}, {45, 5}, {48, 6}, {51, 3}};

result_t CreateOpenerOfRoot(ObjectPtr<IDiskOpener>& opener) {
  varnel::cRoot* const root = CachedRoot();
  if (!root) return eNotInitialized;
  auto* const locator = static_cast<IServiceLocator*>(root->propGetPtr(varnel::pgSERVICE_LOCATOR));
  ObjectPtr<IFactoryRegistry> registry;
  ObjectPtr<IObjectFactory> factory;
  result_t result = GetInterface(locator, registry);
  if (Succeeded(result)) result = registry->GetFactory(CLSID_VarnelDiskOpener, factory.Ref());
  if (Failed(result)) return result;
  return factory->CreateInstance(locator, IDiskOpener::Id, opener.RefVoid());
}

}  // namespace

result_t VarnelDiskIoProxy::GetType(std::uint32_t* type) {
  std::uint32_t device = 0;
  const result_t result = Tell(pgDISK_DEVICE_TYPE, &device);
  if (Failed(result)) return result;
  *type = 0;
  for (const auto& [theirs, ours] : kDiskTypes) {
    if (theirs == device) *type = ours;
  }
  return result;
}

result_t VarnelDiskIoProxy::GetGeometry(PhysicalDiskGeometry* geometry) {
  result_t result = Tell(pgDISK_CYLINDERS, &geometry->cylinders);
  if (Succeeded(result)) result = Tell(pgDISK_TRACKS_PER_CYLINDER, &geometry->tracksPerCylinder);
  if (Succeeded(result)) result = Tell(pgDISK_SECTORS_PER_TRACK, &geometry->sectorsPerTrack);
  if (Succeeded(result)) result = Tell(pgDISK_BYTES_PER_SECTOR, &geometry->bytesPerSector);
  return result;
}

result_t VarnelDiskIoProxy::IsRemovable(bool* removable) {
  return Tell(pgDISK_REMOVABLE, removable);
}

result_t VarnelDiskIoProxy::GetPhysicalDisk(IDiskIO** out) {
  if (!out) return eInvalidArgument;
  return Guarded(tracer(), kDiskTag, [&] {
    ObjectPtr<IDiskOpener> opener;
    ObjectPtr<IIO> disk;
    result_t result = CreateOpenerOfRoot(opener);
    if (Succeeded(result)) result = OpenOwnDisk(*opener, disk);
    if (Failed(result)) return result;
    return disk->QueryInterface(IDiskIO::Id, reinterpret_cast<void**>(out));
  });
}

result_t VarnelDiskIoProxy::OpenOwnDisk(IDiskOpener& opener, ObjectPtr<IIO>& disk) {
  wstring_t name;
  if (const result_t result = Tell(pgOBJECT_NAME, &name); Failed(result)) return result;
  const result_t opened = opener.OpenPhysicalDiskByName(name.c_str(), kFileRead, disk.Ref());
  if (Succeeded(opened)) return opened;
  Trace(tracer(), kTraceError) << kDiskTag << "Cannot open physical disk by name: " << opened;

  // A boot area is named after its disk.
  if (const result_t result = Tell(varnel::pgOBJECT_FULL_NAME, &name); Failed(result)) {
    Trace(tracer(), kTraceError) << kDiskTag << "Cannot get full name: " << result;
    return result;
  }
  const std::size_t suffix = std::u16string_view(name.data(), name.size()).find(u":\\boot_area");
  if (suffix == 0 || suffix == std::u16string_view::npos) {
    Trace(tracer(), kTraceError) << kDiskTag
                                 << "Physical disk full name doesn't contains 'boot_area' : "
                                 << name;
    return opened;
  }
  name.resize(suffix);
  return opener.OpenPhysicalDiskByName(name.c_str(), kFileRead, disk.Ref());
}

result_t VarnelDiskOpener::OpenDiskByName(const char16_t* name, std::uint32_t access, IIO** out) {
  return Open(name, varnel::kAnyDisk, access, out);
}

result_t VarnelDiskOpener::OpenPhysicalDiskByName(const char16_t* name, std::uint32_t access,
                                                  IIO** out) {
  return Open(name, varnel::kPhysicalDisk, access, out);
}

result_t VarnelDiskOpener::Open(const char16_t* name, std::uint32_t kind, std::uint32_t access,
                                IIO** out) {
  if (!name || !out) return eInvalidArgument;
  return Guarded(tracer(), nullptr, [&] {
    VarnelObjectHolder<varnel::cIO> io;
    result_t result = CreateChild(CachedRoot(), varnel::IID_IO, varnel::PID_DISK_IO, &io);
    if (Succeeded(result)) result = WriteText(*io.get(), varnel::pgOBJECT_FULL_NAME, name);
    if (Succeeded(result)) {
      result = VarnelErrorToOxuResult(io->propSetDWord(varnel::pgOBJECT_KIND, kind));
    }
    if (Succeeded(result)) {
      result = VarnelErrorToOxuResult(
          io->propSetDWord(varnel::pgOBJECT_ACCESS_MODE, ToVarnelAccess(access)));
    }
    if (Succeeded(result)) result = Start(*io.get());
    return Failed(result) ? result : proxy::CreateOxuProxy(GetServiceLocator(), io, out);
  });
}

}  // namespace oxu::vl_oxu
