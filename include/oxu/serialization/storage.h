// A tree of named nodes that carry named values: settings files, documents, the registry.
//
// A child node that does not exist is ePathNotFound, a value that does not exist eFileNotFound;
// the JSON storage answers eNotFound for both.
#pragma once

#include <cstdint>

#include <oxu/runtime/object.h>
#include <oxu/runtime/value/variant.h>

namespace oxu {

// Gives a value a text form of the caller's own.
struct IValueTransformator {
  // `*size` is the room in `buffer`, then the length of the text. eBufferTooSmall: `*size` is what
  // it takes.
  virtual result_t ToText(const types::variant_t* value, char* buffer, std::uint32_t* size) = 0;
  virtual result_t FromText(const char* text, std::uint32_t length, types::variant_t* value) = 0;

 protected:
  ~IValueTransformator() = default;
};

// Names are read with a null buffer first: `*size` becomes their length with the terminator. A
// second call with that much room gives the name, and its length without the terminator.
struct IStorage : Interface<0xFCBEDE64> {
  // Another one where there is one of that name: look with GetNode first.
  virtual result_t AddNode(const char* name, IStorage** node) = 0;
  virtual result_t RemoveNode(const char* name) = 0;  // with everything below it
  virtual result_t GetNode(std::uint32_t index, IStorage** node) = 0;
  virtual result_t GetNode(const char* name, IStorage** node) = 0;
  virtual result_t GetName(char* buffer, std::uint32_t* size) = 0;
  virtual result_t GetNodesCount(std::uint32_t* count) = 0;
  virtual result_t GetNodeName(std::uint32_t index, char* buffer, std::uint32_t* size) = 0;
  virtual result_t GetValuesCount(std::uint32_t* count) = 0;
  virtual result_t GetValueName(std::uint32_t index, char* buffer, std::uint32_t* size) = 0;

  // An empty value deletes. The transformator may be null.
  virtual result_t SetValue(const char* name, const types::variant_t* value,
                            IValueTransformator* transformator) = 0;

  // The stored value is converted to the type that `*value` holds, a number that doesn't fit cut to
  // its width; an empty one takes what there is. eInvalidType or eUnexpected when it does not
  // convert.
  virtual result_t GetValue(std::uint32_t index, types::variant_t* value,
                            IValueTransformator* transformator) = 0;
  virtual result_t GetValue(const char* name, types::variant_t* value,
                            IValueTransformator* transformator) = 0;

  // Writes the whole tree to where it is kept.
  virtual result_t Flush() = 0;
};

// Of a node that was read from a text: where that says it. Lines and columns count from 1.
struct IStoragePosition : Interface<0x840A08EA> {
  virtual result_t GetPosition(std::uint32_t* line, std::uint32_t* column) = 0;
  // eNotFound when there is no value of exactly that name.
  virtual result_t GetValuePosition(const char* name, std::uint32_t* line,
                                    std::uint32_t* column) = 0;
};

// Of a node whose children may share a name.
struct IStorageNodeRemover : Interface<0x50F6A592> {
  virtual result_t RemoveNode(std::uint32_t index) = 0;
};

}  // namespace oxu
