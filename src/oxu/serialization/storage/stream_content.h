// Documents in streams.
#pragma once

#include <oxu/runtime/io.h>
#include <oxu/runtime/text/string_view.h>

namespace oxu {

// Makes `text` all that a stream holds. When it has no room for it, it keeps what it held. sFalse
// when the stream takes less than it is given and doesn't say why.
result_t ReplaceContent(IIO& stream, string_view_t text);

}  // namespace oxu
