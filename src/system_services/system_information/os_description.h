// The operating system in words.
#pragma once

#include <oxu/runtime/text/basic_string.h>

namespace oxu {

struct OsDescription {
  wstring_t vendor;
  wstring_t product;
  wstring_t version_name;
  wstring_t edition;
  wstring_t service_pack;
  wstring_t architecture;
};

// The running system, unless the host has put the version record of another into the registry.
OsDescription DescribeOs();

}  // namespace oxu
