// The text forms that values have in XML documents. Readers of stored files rely on them.
#pragma once

#include <oxu/runtime/result.h>
#include <oxu/runtime/text/compact_string.h>
#include <oxu/runtime/text/string_view.h>
#include <oxu/runtime/value/variant.h>

namespace oxu {

// Numbers are written as unsigned ones of their width. Each byte of a narrow string counts as one
// character. Interfaces and records have no text.
compact_string_t ToXmlText(const variant_t& value);

// Reads a value of the type that `*value` holds, a wide string when it is empty. eInvalidType when
// the text is none.
result_t ReadXmlValue(string_view_t text, variant_t* value);

}  // namespace oxu
