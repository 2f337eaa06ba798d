/*
 * Describes the system from one of two sources. The platform's own data fills the names first, and
 * a version record, when one can be read, replaces them with those that follow from it. The
 * architecture comes from the running machine's processor with either source.
 */
#include "system_services/system_information/os_description.h"

#include <oxu/runtime/text/text_convert.h>

#include "platform/process/os_info.h"
#include "system_services/system_information/version_record.h"

namespace oxu {
namespace {

const char16_t* ArchitectureName(std::string_view processor) {
  if (processor == "x86_64") return u"x64";
  if (processor == "ia64") return u"ia64";
  if (processor.starts_with("aarch64")) return u"arm64";
  if (processor.starts_with("arm")) return u"arm";
  // Takes i386 to i686. An unknown processor gives an empty name.
  return processor.starts_with('i') && processor.ends_with("86") ? u"x86" : u"";
}

}  // namespace

OsDescription DescribeOs() {
  const platform::OsInfo& system = platform::GetOsInfo();
  OsDescription os;
  os.vendor = text::ToWideLossy(system.name);
  os.product = text::ToWideLossy(system.kernel_name);

  const std::optional<VersionRecord> record = ReadVersionRecord();
  if (!record) {
    os.version_name = text::ToWideLossy(system.version);
    os.edition = text::ToWideLossy(system.variant);
  } else if (record->platform_id != VersionRecord::kNtPlatform) {
    // Vendor and product stay those of the running system here, and the architecture stays empty.
    os.version_name = u"Unsupported";
    return os;
  } else {
    os.vendor = u"Microsoft";
    os.product = u"Windows";
    os.version_name = VersionNameOf(*record);
    os.edition = EditionOf(*record);
    os.service_pack = ServicePackOf(*record);
  }
  os.architecture = ArchitectureName(system.processor);
  return os;
}

}  // namespace oxu
