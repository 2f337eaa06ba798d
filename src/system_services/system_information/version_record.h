// The version record of a system of the NT family, and the names that follow from it.
#pragma once

#include <cstdint>
#include <optional>

#include <oxu/runtime/text/basic_string.h>

namespace oxu {

struct VersionRecord {
  static constexpr std::uint32_t kNtPlatform = 2;
  enum ProductType : std::uint32_t { kWorkstation = 1, kDomainController = 2, kServer = 3 };

  std::uint32_t platform_id = 0;
  std::uint32_t major = 0;
  std::uint32_t minor = 0;
  std::uint32_t build = 0;
  std::uint32_t service_pack_major = 0;
  std::uint32_t service_pack_minor = 0;
  std::uint32_t suite_mask = 0;
  std::uint32_t product_type = 0;
  std::uint32_t product_info = 0;
  std::uint32_t tablet_pc = 0;
  std::uint32_t media_center = 0;
  std::uint32_t starter = 0;
  std::uint32_t second_release = 0;
  std::optional<wstring_t> edition_id = {};
  std::optional<wstring_t> product_name = {};
};

// What the host has put into the registry, as <oxu/system_services/system_information.h> says.
std::optional<VersionRecord> ReadVersionRecord();

wstring_t VersionNameOf(const VersionRecord& record);
wstring_t EditionOf(const VersionRecord& record);
wstring_t ServicePackOf(const VersionRecord& record);

}  // namespace oxu
