// Prints the system, its drives with their health, and its volumes. Only root may ask drives for
// their health.
//
//   drives [--trace] [--watch]        --watch: then tells of drives that come and go, until Enter
#include <algorithm>
#include <cstdio>
#include <string_view>

#include <oxu/host/explain.h>
#include <oxu/host/host.h>
#include <oxu/runtime/text/text_convert.h>
#include <oxu/system_services/drives/drive_information.h>
#include <oxu/system_services/system_information.h>

namespace {

using namespace oxu;

void PrintSystem(ISystemInformation& system) {
  std::printf("System:");
  for (const auto kind : {kSystemOsVendor, kSystemOsVersionName, kSystemOsArchitecture}) {
    types::variant_t value;
    ThrowIfFailed(system.GetValue(kind, &value));
    if (const auto* name = value.get_if<wstring_t>()) {
      std::printf(" %s", text::ToUtf8Lossy(*name).c_str());
    }
  }
  std::printf("\n");
}

class HealthPrinter : public Implements<ISmartInformationCallback> {
 public:
  result_t OnResult(result_t result, const SmartInformation* smart) override {
    if (Failed(result)) {
      std::printf("  health: %s\n", string_t(ResultCodeToText(result)).c_str());
      return sOk;
    }
    std::printf("  health: %u %%\n", *smart->health);
    constexpr const char* kVerdicts[] = {"", "", "  warning", "  FAILED"};
    for (const SmartAttributeValue& attribute : smart->attributes) {
      std::printf("    %-28s %12ju", AttributeMeaningName(attribute.type), attribute.value);
      if (attribute.threshold != kSmartAbsent) {
        std::printf("  now %3u, worst %3u, threshold %3u", attribute.current, attribute.worst,
                    attribute.threshold);
      }
      std::printf("%s\n", kVerdicts[attribute.status]);
    }
    return sOk;
  }
};

void PrintDrives(IDriveInformation& service) {
  constexpr const char* kInterfaces[] = {
      "", "as described by the system", "ATA", "SCSI", "SATA", "USB", "NVMe"};
  const auto health = QueryInterfaceOrThrow<IDriveSmartInformation>(&service);
  vector_t<string_t> descriptors;
  ThrowIfFailed(service.GetAllDrives(&descriptors));
  for (const string_t& descriptor : descriptors) {
    DriveInformation drive;
    ThrowIfFailed(service.GetDriveInformation(descriptor, &drive));
    std::printf("\nDrive %s (%s)\n  serial: %s\n  firmware: %s\n  bytes: %ju\n",
                drive.model.c_str(), kInterfaces[drive.driveInterface], drive.serial.c_str(),
                drive.firmware.c_str(), drive.size);
    for (const string_t& volume : drive.partitions) std::printf("  volume: %s\n", volume.c_str());

    ObjectPtr<ITaskHandle> request;
    ThrowIfFailed(health->GetSmartInformationAsync(descriptor, MakeObject<HealthPrinter>().get(),
                                                   request.Ref()));
    ThrowIfFailed(request->Wait());
  }
}

void PrintVolumes(IVolumeInformation& service) {
  vector_t<SystemVolumeRecord> volumes;
  ThrowIfFailed(service.GetAllVolumes(&volumes));
  for (const SystemVolumeRecord& volume : volumes) {
    std::printf("\nVolume %s%s\n", volume.volumeNames.front().c_str(),
                volume.flags & kVolumeReadOnly ? " (read-only)" : "");
    if (!volume.label.empty())
      std::printf("  label: %s\n", text::ToUtf8Lossy(volume.label).c_str());
    for (const wstring_t& point : volume.mountPoints) {
      std::printf("  mounted on %s\n", text::ToUtf8Lossy(point).c_str());
    }
  }
}

class ChangePrinter : public Implements<IDriveConnectEventsSink> {
 public:
  result_t OnDriveConnected(const string_t* descriptor) override {
    std::printf("Connected: %s\n", descriptor->c_str());
    return sOk;
  }
  result_t OnDriveDisconnected(const string_t* descriptor) override {
    std::printf("Disconnected: %s\n", descriptor->c_str());
    return sOk;
  }
};

void Run(bool trace, bool watch) {
  const host::Host host;
  if (trace) host.TraceToConsole(kTraceInfo);
  PrintSystem(*host.Make<ISystemInformation>(CLSID_SystemInformation));
  const auto service = host.Make<IDriveInformation>(CLSID_DriveInformation);
  PrintDrives(*service);
  PrintVolumes(*QueryInterfaceOrThrow<IVolumeInformation>(service.get()));
  if (!watch) return;
  const auto events = QueryInterfaceOrThrow<IDriveConnectEventsSubscription>(service.get());
  ThrowIfFailed(events->Subscribe(MakeObject<ChangePrinter>().get()));
  std::getchar();
}

}  // namespace

int main(int count, char** arguments) {
  const auto given = [&](std::string_view option) {
    return std::count(arguments + 1, arguments + count, option) != 0;
  };
  try {
    Run(given("--trace"), given("--watch"));
    return 0;
  } catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", host::Explain(error).c_str());
    return 1;
  }
}
