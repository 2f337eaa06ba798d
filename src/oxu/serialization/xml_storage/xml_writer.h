// Writing XML text.
#pragma once

#include <oxu/runtime/text/basic_string.h>

#include "oxu/serialization/xml_storage/xml_element.h"

namespace oxu {

// In lines that end with "\r\n", indented by four blanks for each level.
string_t WriteXml(const XmlElement& document);

}  // namespace oxu
