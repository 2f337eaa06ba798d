/*
 * Reads a Windows version record from the registry and derives the names that users know from it.
 * ReadVersionRecord fills the numbers by a table and adds two optional texts. The naming functions
 * look at nothing but the record they get, so they need no registry. Major, minor and product type
 * choose the branch; the build, the suite bits or the stored texts settle the rest.
 */
#include "system_services/system_information/version_record.h"

#include <cstring>
#include <string>

#include <oxu/runtime/text/text_convert.h>

#include "platform/key_tree/key_tree.h"

namespace oxu {
namespace {

// Pairs the name of a registry value with the field it fills. A further number needs a field and a
// row here, nothing else.
constexpr struct {
  const char16_t* name;
  std::uint32_t VersionRecord::*field;
} kNumbers[] = {
    {u"PlatformId", &VersionRecord::platform_id},
    {u"MajorVersion", &VersionRecord::major},
    {u"MinorVersion", &VersionRecord::minor},
    {u"BuildNumber", &VersionRecord::build},
    {u"ServicePackMajor", &VersionRecord::service_pack_major},
    {u"ServicePackMinor", &VersionRecord::service_pack_minor},
    {u"SuiteMask", &VersionRecord::suite_mask},
    {u"ProductType", &VersionRecord::product_type},
    {u"ProductInfo", &VersionRecord::product_info},
    {u"SystemMetric86", &VersionRecord::tablet_pc},
    {u"SystemMetric87", &VersionRecord::media_center},
    {u"SystemMetric88", &VersionRecord::starter},
    {u"SystemMetric89", &VersionRecord::second_release},
};

enum Suite : std::uint32_t {
  kEnterprise = 0x02,
  // Two bits, 0x21 together. A mask with just one of them is not taken for this suite.
  kSmallBusiness = 0x01 | 0x20,
  kEmbedded = 0x40,
  kDatacenter = 0x80,
  kPersonal = 0x200,
  kWeb = 0x400,
  kStorage = 0x2000,
  kComputeCluster = 0x4000,
  kHomeServer = 0x8000,
};

// The first whose bits are all there counts; the last has none.
struct SuiteEdition {
  std::uint32_t suite;
  const char16_t* name;
};
constexpr SuiteEdition kOldestServers[] = {{kEnterprise, u"Server Enterprise Edition"},
                                           {0, u"Server"}};
// The order decides when several bits are set: 0x82 is a Datacenter Server here, but "Server
// Enterprise Edition" in kLaterServers, where kEnterprise comes first.
constexpr SuiteEdition kServersOf50[] = {{kDatacenter, u"Datacenter Server"},
                                         {kEnterprise, u"Advanced Server"},
                                         {kWeb, u"Web Server"},
                                         {0, u"Standard Server"}};
constexpr SuiteEdition kLaterServers[] = {{kHomeServer, u"Home Server"},
                                          {kStorage, u"Storage Server"},
                                          {kEnterprise, u"Server Enterprise Edition"},
                                          {kDatacenter, u"Server Datacenter Edition"},
                                          {kWeb, u"Server  Web Edition"},
                                          {kComputeCluster, u"Server Compute Cluster Edition"},
                                          {kSmallBusiness, u"Small Business Server"},
                                          {0, u"Server Standard Edition"}};

constexpr char16_t kSessionHostEdition[] = u"ServerRdsh";
constexpr char16_t kMultiSession[] = u"Enterprise multi-session";

// Asks for all bits of the suite, not for some of them. A suite of 0 is found in any mask, which
// is what ends the search in ServerEdition.
bool Has(const VersionRecord& record, std::uint32_t suite) {
  return (record.suite_mask & suite) == suite;
}

// Both texts must be there and fit. Such a system is named like a workstation, whatever its
// product type.
bool IsMultiSessionHost(const VersionRecord& record) {
  return record.edition_id && *record.edition_id == kSessionHostEdition && record.product_name &&
         record.product_name->contains(kMultiSession);
}

wstring_t Decimal(std::uint32_t number) { return text::ToWide(std::to_string(number)); }

// Null for a version that has only its numbers.
const char16_t* KnownVersionName(const VersionRecord& record) {
  const bool workstation = record.product_type == VersionRecord::kWorkstation;
  const auto is = [&](std::uint32_t major, std::uint32_t minor) {
    return record.major == major && record.minor == minor;
  };
  // For 3 and 4 the minor number doesn't matter.
  if (record.major == 3) return u"NT 3.51";
  if (record.major == 4) return u"NT 4.0";
  if (is(5, 0)) return u"2000";
  // Takes the workstations of 5.2 as well, so the next branch sees only its servers.
  if (is(5, 1) || (is(5, 2) && workstation)) return u"XP";
  // The Home Server gets an empty name, not null, so VersionNameOf doesn't fall back to "5.2".
  if (is(5, 2))
    return Has(record, kHomeServer) ? u"" : record.second_release ? u"2003 R2" : u"2003";
  if (is(6, 0)) return workstation ? u"Vista" : u"2008";
  if (is(6, 1)) return workstation ? u"7" : Has(record, kSmallBusiness) ? u"2011" : u"2008 R2";
  if (is(6, 2)) return workstation ? u"8" : u"2012";
  if (is(6, 3)) return workstation ? u"8.1" : u"2012 R2";
  // Null makes VersionNameOf write the numbers: 6.4 becomes "6.4".
  if (!is(10, 0)) return nullptr;
  // Only the build tells these apart, as both are 10.0: 21999 gives "10", 22000 gives "11".
  if (workstation || IsMultiSessionHost(record)) return record.build < 22000 ? u"10" : u"11";
  // Servers are also 10.0 throughout and go by ranges of builds: 17763 is past the first limit and
  // below the second, so it gives "2019"; 20348 gives "2022".
  if (record.build < 17623) return u"2016";
  if (record.build < 20292) return u"2019";
  return record.build < 25951 ? u"2022" : u"2025";
}

wstring_t StoredEdition(const VersionRecord& record) {
  if (IsMultiSessionHost(record)) return kMultiSession;
  // The session host's id counts only along with a product name, since without one it can't be
  // told whether the system is multi-session. The product type decides then.
  if (record.edition_id && (*record.edition_id != kSessionHostEdition || record.product_name)) {
    return *record.edition_id;
  }
  const bool server = record.product_type == VersionRecord::kDomainController ||
                      record.product_type == VersionRecord::kServer;
  return server ? u"Server" : u"";
}

const char16_t* WorkstationEdition(const VersionRecord& record) {
  // EditionOf lets only 3 to 6 through to here, so what is left after the two branches for 4 and 6
  // is major 5.
  if (record.major <= 4) return u"Workstation";
  if (record.major == 6) {
    if (Has(record, kPersonal)) return u"Home";
    // Product numbers other than these two give an empty edition.
    return record.product_info == 1 ? u"Ultimate" : record.product_info == 4 ? u"Enterprise" : u"";
  }
  if (Has(record, kPersonal)) return u"Home Edition";
  if (Has(record, kEmbedded)) return u"Embedded";
  if (record.media_center) return u"Media Center Edition";
  if (record.starter) return u"Starter Edition";
  return record.tablet_pc ? u"Tablet PC Edition" : u"Professional";
}

const char16_t* ServerEdition(const VersionRecord& record) {
  // The default serves 5.2 and 6.x; the two conditions below can't both hold. A table must end
  // with suite 0, as the loop has no other bound.
  const SuiteEdition* edition = kLaterServers;
  if (record.major <= 4) edition = kOldestServers;
  if (record.major == 5 && record.minor == 0) edition = kServersOf50;
  while (!Has(record, edition->suite)) ++edition;
  return edition->name;
}

}  // namespace

std::optional<VersionRecord> ReadVersionRecord() {
  // The same object is first the root and then the opened key.
  platform::Key key(platform::KeyRoot::kLocalMachine);
  if (key.Open(u"SOFTWARE\\Microsoft\\Windows NT\\CurrentVersion", platform::kKeyRead, &key)) {
    return std::nullopt;
  }
  VersionRecord record;
  platform::KeyValue value;
  // A value that is missing or has another type or size is skipped and its field stays 0. The size
  // check also keeps the copy within the field.
  for (const auto& [name, field] : kNumbers) {
    if (!key.GetValue(name, &value) && value.type == platform::kValueUint32 &&
        value.data.size() == sizeof(std::uint32_t)) {
      std::memcpy(&(record.*field), value.data.data(), value.data.size());
    }
  }
  // Zero means that there was no usable PlatformId. The whole record is then dropped, and
  // DescribeOs keeps to the running system.
  if (record.platform_id == 0) return std::nullopt;

  // Both reads share value, so the text is copied out before the next one overwrites it.
  const auto read_text = [&](const char16_t* name) -> std::optional<wstring_t> {
    if (key.GetValue(name, &value) || value.type != platform::kValueText) return std::nullopt;
    return wstring_t(value.text());
  };
  record.edition_id = read_text(u"EditionID");
  record.product_name = read_text(u"ProductName");
  return record;
}

wstring_t VersionNameOf(const VersionRecord& record) {
  if (const char16_t* const name = KnownVersionName(record)) return name;
  return Decimal(record.major) + u"." + Decimal(record.minor);
}

wstring_t EditionOf(const VersionRecord& record) {
  if (record.major == 10) return StoredEdition(record);
  // Other versions, such as 7, have no edition.
  if (record.major < 3 || record.major > 6) return {};
  // Any other product type, even a missing one, is treated as a server here.
  if (record.product_type == VersionRecord::kWorkstation) return WorkstationEdition(record);
  wstring_t edition = ServerEdition(record);
  if (record.product_type == VersionRecord::kDomainController) edition += u" Domain Controller";
  return edition;
}

wstring_t ServicePackOf(const VersionRecord& record) {
  // A minor number alone gives nothing. 2 and 0 give "Service Pack 2", 2 and 1 give "Service Pack
  // 2.1".
  if (record.service_pack_major == 0) return {};
  wstring_t text = u"Service Pack " + Decimal(record.service_pack_major);
  if (record.service_pack_minor != 0) text += u"." + Decimal(record.service_pack_minor);
  return text;
}

}  // namespace oxu
