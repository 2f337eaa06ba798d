// Opens the version information and the icons of executables.
#pragma once

#include <oxu/filesystem_services/file_information.h>

#include "oxu/runtime/object/object.h"

namespace oxu {

class FileInformationExtractor : public ObjectBase,
                                 public Implements<IFileInformationExtractor, IIconExtractor> {
 public:
  explicit FileInformationExtractor(IServiceLocator* locator) : ObjectBase(locator) {}

  result_t OpenVersionInfo(IIO* input, IVersionInfo** out) override;
  result_t OpenIcons(IIO* input, IIconList** out) override;
};

}  // namespace oxu
