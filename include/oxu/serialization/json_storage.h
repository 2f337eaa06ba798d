// JSON documents as storages: members that hold objects, arrays or null are nodes, all others are
// values. What a storage lacks is eNotFound.
//
// Elements of an array are named by their index, "0007". A new node becomes an array when the first
// name it is given has at least four characters, all of them digits. Several threads may use the
// nodes of one storage.
//
// Unsigned fields of records appear signed, which stored files rely on: 4294967295 is -1.
//
// The stream is rewritten in place: a process that is killed meanwhile leaves a mixture of old and
// new, which may be no JSON any more. Save what must not be lost into a new file that takes the old
// one's place when it is whole, such as host::NewFile of the kit.
#pragma once

#include <cstdint>

#include <oxu/runtime/class_id.h>
#include <oxu/runtime/io.h>
#include <oxu/runtime/services.h>
#include <oxu/serialization/storage.h>

namespace oxu {

// Needs no service.
inline constexpr FactoryClass CLSID_JsonStorageFactory{0x0D08A85C};

struct JsonStorageSettings {
  // With a negative layout an object or array takes one line, else a line for each member. Objects
  // inside of others are then indented by so many blanks more.
  std::int32_t layout = 4;
  // Blanks for each level; when negative, none are written anywhere.
  std::int32_t indent = 2;
  bool skip_unique_id = false;   // values named "unique_id" are not stored
  bool arrow_separator = false;  // "=>" stands in place of ":", which can't be read again
};

// The settings may be null for the defaults.
struct IJsonStorageFactory : Interface<0x2D52630A> {
  // An empty storage, which Flush writes to the stream.
  virtual result_t CreateJsonStorage(IIO* stream, const JsonStorageSettings* settings,
                                     IStorage** out) = 0;
  // The stream must hold an object or an array. The trace tells the line of what is no JSON.
  virtual result_t OpenJsonStorage(IIO* stream, bool read_only, const JsonStorageSettings* settings,
                                   IStorage** out) = 0;
};

// With `auto_flush` the storage is also written when its last node is released after a change.
struct IJsonStorageFactory2 : Interface<0xFA2D0570> {
  virtual result_t CreateJsonStorage(IIO* stream, const JsonStorageSettings* settings,
                                     bool auto_flush, IStorage** out) = 0;
  virtual result_t OpenJsonStorage(IIO* stream, bool read_only, const JsonStorageSettings* settings,
                                   bool auto_flush, IStorage** out) = 0;
};

}  // namespace oxu
