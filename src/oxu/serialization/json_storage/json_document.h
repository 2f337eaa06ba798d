// A JSON document with the stream that it is kept in.
#pragma once

#include <cstdint>
#include <mutex>

#include <oxu/runtime/io.h>
#include <oxu/runtime/tracer.h>
#include <oxu/serialization/json_storage.h>

#include "oxu/serialization/json/json_value.h"

namespace oxu {

// What all nodes of a storage share, under its mutex.
struct JsonDocument {
  ~JsonDocument();

  result_t Save();

  // To be called before anything changes.
  void Change() {
    is_changed = true;
    ++changes;
  }

  ObjectPtr<ITracer> tracer;
  ObjectPtr<IIO> stream;  // none when the document can't be saved
  JsonStorageSettings settings;
  bool auto_flush = false;

  std::recursive_mutex mutex;  // a transformator may come back with other calls
  JsonValue root;              // null while the document is empty
  bool is_changed = false;  // since the last save
  std::uint64_t changes = 1;
};

}  // namespace oxu
