// What a version block says.
#pragma once

#include <oxu/filesystem_services/file_information.h>

#include "filesystem_services/file_information/version_block.h"
#include "oxu/runtime/object/object.h"

namespace oxu {

// Answers each question by parsing the block anew. The block is moved in and const from then on,
// so no call changes what another one sees, and no order of calls is needed.
class VersionInfo : public ObjectBase, public Implements<IVersionInfo> {
 public:
  VersionInfo(IServiceLocator* locator, std::vector<std::uint8_t> block)
      : ObjectBase(locator), block_(std::move(block)) {}

  result_t GetFixedVersion(FixedVersion* version) override;
  result_t GetLocaleNames(vector_t<wstring_t>* names) override;
  result_t GetLocales(vector_t<std::uint32_t>* locales) override;
  result_t GetStringsForLocaleName(const char16_t* name, VersionStrings* strings) override;
  result_t GetStrings(std::uint32_t locale, VersionStrings* strings) override;

 private:
  const VersionBlock block_;
};

}  // namespace oxu
