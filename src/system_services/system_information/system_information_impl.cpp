/*
 * Answers questions about the identity of the machine and its system. GetValue picks a getter by
 * the number of the kind and hands its text over in a variant; some getters can also be called
 * directly. They fetch raw values from machine_ or the platform functions, tidy them, and turn
 * platform errors into results. Where a missing value is told apart, it becomes eNotFound without
 * a trace, while other failures are traced before they are returned.
 */
#include "system_services/system_information/system_information_impl.h"

#include <algorithm>
#include <cstdio>

#include <oxu/runtime/text/ascii.h>

#include "platform/accounts/sid.h"
#include "platform/process/environment.h"
#include "system_services/system_information/os_description.h"

namespace oxu {
namespace {

constexpr char kTag[] = "sssi\t";

// Without the blanks that pad it; empty for what can't be a serial number. The system hands the
// text over decoded and in reading order.
std::string_view CleanSerial(std::string_view serial) {
  // Without a null character find gives npos, and the whole text stays.
  serial = serial.substr(0, serial.find('\0'));
  const auto printable = [](char c) { return c >= 32 && c <= 126; };
  // The length counts before trimming: "A" is dropped, while "A " gives "A". A single unprintable
  // byte drops the whole text.
  if (serial.size() < 2 || !std::ranges::all_of(serial, printable)) return {};
  return text::Trim(serial, text::IsSpace);
}

}  // namespace

result_t SystemInformationImpl::GetMachineSid(string_t* sid) {
  return Guarded(tracer(), kTag, [&] {
    platform::Sid machine;
    if (const platform::Error error = platform::GetMachineSid(&machine)) {
      return Fail("Cannot lookup account: ", error);
    }
    sid->assign(machine.ToText());
    return sOk;
  });
}

result_t SystemInformationImpl::GetDriveDiskId(const char16_t* drive, string_t* id) {
  return Guarded(tracer(), kTag, [&] {
    std::filesystem::path disk;
    if (const platform::Error error = machine_.FindFixedDisk(wstring_view_t(drive), &disk)) {
      // Only a refused access keeps its own result. Other errors mean that the drive is of no use
      // here, so the argument is to blame.
      const bool refused = error == platform::kAccessDenied;
      Trace(tracer(), kTraceError)
          << kTag
          << (refused ? "Cannot open volume '"
                      : "Cannot get disk id from non fixed or not existing drive '")
          << drive << "': " << std::uint32_t{error};
      return refused ? eAccessDenied : eInvalidArgument;
    }
    std::string serial;
    const platform::Error error = machine_.ReadDiskSerial(disk, &serial);
    // A disk without a serial number is no failure, so nothing is traced.
    if (error == platform::kFileNotFound) return eNotFound;
    if (error) return Fail("Cannot get storage property: ", error);
    id->assign(CleanSerial(serial));
    // A serial number that CleanSerial drops counts as a missing one.
    return id->empty() ? eNotFound : sOk;
  });
}

result_t SystemInformationImpl::GetMainboardId(string_t* id) {
  return Guarded(tracer(), kTag, [&] {
    // After a failure the caller finds no old text in it.
    id->clear();
    std::string product, serial;
    result_t result = ReadFirmware("board_name", "id", &product);
    if (Succeeded(result)) result = ReadFirmware("board_serial", "id", &serial);
    if (Failed(result)) return result;
    // Some boards have this word in place of a number. With it, boards of one model would share an
    // id.
    if (text::EqualsIgnoreCaseAscii(serial, "None")) return eNotFound;
    // Joined without a separator: "B450" and "123" give "B450123".
    id->assign(product + serial);
    return sOk;
  });
}

result_t SystemInformationImpl::GetValue(std::uint32_t kind, types::variant_t* value) {
  // The text is stored whatever the result is, so after a failure the variant holds a string_t and
  // the caller must go by the result.
  const auto store_text = [&](result_t (SystemInformationImpl::*read)(string_t*)) {
    string_t text;
    const result_t result = (this->*read)(&text);
    *value = std::move(text);
    return result;
  };
  // Builds the whole description anew for the one piece that is asked for.
  const auto store_os = [&](wstring_t OsDescription::*piece) {
    *value = DescribeOs().*piece;
    return sOk;
  };

  // A kind that is refused or unknown leaves the variant in this state.
  value->Reset();
  return Guarded(tracer(), kTag, [&] {
    switch (kind) {
      case kSystemMachineSid:
        return store_text(&SystemInformationImpl::GetMachineSid);
      case kSystemDiskId:
        return store_text(&SystemInformationImpl::GetSystemDiskId);
      case kSystemMainboardId:
        return store_text(&SystemInformationImpl::GetMainboardId);
      // These two numbers are known but refused, unlike the unknown ones, which end in
      // eNotImplemented below.
      case 4:
      case 5:
        return eNotSupported;
      case kSystemAdapterAddress:
        return store_text(&SystemInformationImpl::GetAdapterAddress);
      case kSystemConstantOne:
        *value = std::uint32_t{1};
        return sOk;
      case kSystemComputerName:
        *value = text::ToWideLossy(platform::FullComputerName());
        // The line above has just stored a wstring_t, so get_if can't give null.
        return value->get_if<wstring_t>()->empty() ? eNotFound : sOk;
      case kSystemOsVendor:
        return store_os(&OsDescription::vendor);
      case kSystemOsProduct:
        return store_os(&OsDescription::product);
      case kSystemOsVersionName:
        return store_os(&OsDescription::version_name);
      case kSystemOsEdition:
        return store_os(&OsDescription::edition);
      case kSystemOsServicePack:
        return store_os(&OsDescription::service_pack);
      case kSystemOsArchitecture:
        return store_os(&OsDescription::architecture);
      case kSystemMachineUuid:
        return store_text(&SystemInformationImpl::GetMachineUuid);
    }
    return eNotImplemented;
  });
}

result_t SystemInformationImpl::GetSystemDiskId(string_t* id) {
  // The temporary string lives until the call has returned, which keeps c_str() valid.
  return GetDriveDiskId(platform::EnvironmentVariable(u"SystemDrive").value_or(u"/").c_str(), id);
}

result_t SystemInformationImpl::GetAdapterAddress(string_t* address) {
  std::array<std::uint8_t, 6> a;
  const platform::Error error = machine_.GetFirstAdapterAddress(&a);
  if (error == platform::kFileNotFound) return eNotFound;
  if (error) return Fail("Can't get adapters info, error: ", error);
  // Two digits and a colon per byte make 18; the place of the last colon goes to the terminating
  // null.
  char text[a.size() * 3];
  std::snprintf(text, sizeof text, "%02X:%02X:%02X:%02X:%02X:%02X", a[0], a[1], a[2], a[3], a[4],
                a[5]);
  address->assign(text);
  return sOk;
}

result_t SystemInformationImpl::GetMachineUuid(string_t* uuid) {
  std::string stored;
  // This result is kept for later: without a provider the caller learns why the firmware had no
  // answer, not that the provider is missing.
  const result_t result = ReadFirmware("product_uuid", "uuid", &stored);
  if (Succeeded(result)) {
    uuid->assign(stored);
    return result;
  }
  ObjectPtr<IMachineIdProvider> provider;
  if (Failed(GetInterface(GetServiceLocator(), provider))) return result;
  return provider->GetMachineId(uuid);
}

result_t SystemInformationImpl::ReadFirmware(const char* name, const char* what,
                                             std::string* value) const {
  const platform::Error error = machine_.ReadFirmwareValue(name, value);
  if (error == platform::kFileNotFound) return eNotFound;
  if (!error && !value->empty()) return sOk;
  // An empty value without an error is traced as kFailure. An error is put into the low bits of
  // kSystemError: 5 gives 0x80070005, which the signed cast prints as -2147024891.
  constexpr std::uint32_t kFailure = 0x80004005, kSystemError = 0x80070000;
  Trace(tracer(), kTraceError) << kTag << "Cannot get mainboard " << what
                               << " - WMI query error, HRESULT: "
                               << static_cast<std::int32_t>(error ? kSystemError | error
                                                                  : kFailure);
  return eUnspecified;
}

// The number follows the text directly, so the text has to bring its own separator at the end.
result_t SystemInformationImpl::Fail(const char* text, platform::Error error) const {
  Trace(tracer(), kTraceError) << kTag << text << std::uint32_t{error};
  return Win32ErrorToResult(error);
}

}  // namespace oxu
