/*
 * Writes the whole document back to its stream, on request or, with auto_flush, when the last
 * owner lets go of a changed one.
 */
#include "oxu/serialization/json_storage/json_document.h"

#include <oxu/runtime/exception.h>

#include "oxu/runtime/trace/boundary.h"
#include "oxu/serialization/json/json_writer.h"
#include "oxu/serialization/storage/stream_content.h"

namespace oxu {

JsonDocument::~JsonDocument() {
  if (!auto_flush || !is_changed) return;
  Guarded(tracer, "JSON storage:", [&] { ThrowIfFailed(Save()); });
}

result_t JsonDocument::Save() {
  if (!stream) return eInvalidState;
  const JsonWriteOptions options{.layout = settings.layout,
                                 .indent = settings.indent,
                                 .arrow_separator = settings.arrow_separator};
  // A root that is still null is saved as an empty object.
  const JsonValue empty(JsonValue::kObject);
  const result_t result = ReplaceContent(*stream, WriteJson(root.IsList() ? root : empty, options));
  // Handled before the success test, so the document stays marked as changed.
  if (result == sFalse) return eOutOfMemory;
  if (Succeeded(result)) is_changed = false;
  return result;
}

}  // namespace oxu
