// Writing XML text.
#pragma once

#include <oxu/basic_string.h>

#include "oxu/xml_storage/xml_element.h"

namespace oxu {

// In lines that end with "\r\n", indented by four blanks for each level.
string_t WriteXml(const XmlElement& document);

}  // namespace oxu
