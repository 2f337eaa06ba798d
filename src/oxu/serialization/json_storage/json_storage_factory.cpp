/*
 * Creates the root node of a new or an existing JSON document. The calls without auto_flush pass
 * false on to the full ones, which build a document, fill it and hand out a node that keeps it
 * alive. Only a document with a stream can be saved later.
 */
#include "oxu/serialization/json_storage/json_storage_factory.h"

#include <memory>

#include "oxu/runtime/object/object.h"
#include "oxu/serialization/json/json_reader.h"
#include "oxu/serialization/json_storage/json_document.h"
#include "oxu/serialization/json_storage/json_node.h"

namespace oxu {
namespace {

std::shared_ptr<JsonDocument> MakeDocument(const ObjectPtr<ITracer>& tracer,
                                           const JsonStorageSettings* settings) {
  auto document = std::make_shared<JsonDocument>();
  document->tracer = tracer;
  // Copied, so the caller's settings need not outlive the call; without any, the defaults hold.
  if (settings) document->settings = *settings;
  return document;
}

}  // namespace

JsonStorageFactory::JsonStorageFactory(IServiceLocator* locator) {
  if (locator) (void)GetInterface(locator, tracer_);
}

result_t JsonStorageFactory::CreateJsonStorage(IIO* stream, const JsonStorageSettings* settings,
                                               IStorage** out) {
  return CreateJsonStorage(stream, settings, false, out);
}

result_t JsonStorageFactory::OpenJsonStorage(IIO* stream, bool read_only,
                                             const JsonStorageSettings* settings, IStorage** out) {
  return OpenJsonStorage(stream, read_only, settings, false, out);
}

result_t JsonStorageFactory::CreateJsonStorage(IIO* stream, const JsonStorageSettings* settings,
                                               bool auto_flush, IStorage** out) {
  if (!stream || !out) return eInvalidArgument;
  return Guarded(tracer_, "JSON storage:", [&] {
    const auto document = MakeDocument(tracer_, settings);
    *out = Object<JsonNode>::New(document).relinquish();
    // Set only after the node has been made: if that throws, the dying document has no auto_flush
    // and leaves the stream untouched.
    document->stream = ObjectPtr(stream);
    document->auto_flush = auto_flush;
    // With auto_flush, a storage that nobody touched is still written, as an empty object.
    document->is_changed = true;
  });
}

result_t JsonStorageFactory::OpenJsonStorage(IIO* stream, bool read_only,
                                             const JsonStorageSettings* settings, bool auto_flush,
                                             IStorage** out) {
  if (!stream || !out) return eInvalidArgument;
  return Guarded(tracer_, "JSON storage:", [&] {
    const auto document = MakeDocument(tracer_, settings);
    document->root = ReadJson(*stream);
    if (!document->root.IsList()) return eUnexpected;
    // A read-only document can be changed in memory, but without a stream Save answers
    // eInvalidState.
    if (!read_only) {
      document->stream = ObjectPtr(stream);
      document->auto_flush = auto_flush;
    }
    *out = Object<JsonNode>::New(document).relinquish();
    return sOk;
  });
}

}  // namespace oxu
