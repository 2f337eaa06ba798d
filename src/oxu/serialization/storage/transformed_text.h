// The text forms that callers give their values.
#pragma once

#include <oxu/runtime/text/basic_string.h>
#include <oxu/serialization/storage.h>

namespace oxu {

// Asks a transformator for the text of a value, and answers what it does. A long text takes its
// memory from the allocator of `text`; when there is none, that is eOutOfMemory.
result_t AskForText(IValueTransformator& transformator, const variant_t& value, string_t& text);

// The same for storages that answer eUnspecified whatever the transformator's reason is.
inline result_t ToTransformedText(IValueTransformator& transformator, const variant_t& value,
                                  string_t& text) {
  return AskForText(transformator, value, text) == sOk ? sOk : eUnspecified;
}

}  // namespace oxu
