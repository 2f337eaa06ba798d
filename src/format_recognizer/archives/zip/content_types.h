// What the entry "[Content_Types].xml" says of a package. The text is searched, not parsed.
#pragma once

#include "format_recognizer/agent/agent.h"

namespace format_recognizer {

// The wanted formats that the text names, the more general ones first.
Answer ClassifyContentTypes(Bytes text, const Request& request, std::uint32_t confidence);

}  // namespace format_recognizer
