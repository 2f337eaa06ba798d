// The text forms that callers give their values.
#pragma once

#include <oxu/basic_string.h>
#include <oxu/storage.h>

namespace oxu {

// Asks a transformator for the text of a value: eUnspecified when it gives none. A long text takes
// its memory from the allocator of `text`.
result_t ToTransformedText(IValueTransformator& transformator, const variant_t& value,
                           string_t& text);

}  // namespace oxu
