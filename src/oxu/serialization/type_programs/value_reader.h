// Reads what ValueWriter wrote into a value that exists already.
//
// What a value points or refers to must be there, too: storage that reading would have to make for
// it would belong to nobody, so the answer is eNotSupported then. Vectors and texts grow as their
// bytes arrive.
#pragma once

#include <cstddef>
#include <cstdint>

#include <oxu/runtime/text/basic_string.h>
#include <oxu/runtime/value/type_program.h>
#include <oxu/runtime/value/typed_value.h>
#include <oxu/serialization/serialization.h>

#include "oxu/serialization/type_programs/byte_stream.h"
#include "oxu/serialization/type_programs/value_path.h"

namespace oxu {

class ValueReader {
 public:
  // Tracer and resolver may be null.
  ValueReader(ByteSource& source, ITracer* tracer, ITypeResolver* resolver)
      : source_(source), tracer_(tracer), resolver_(resolver) {}

  result_t Read(const types::MetaTypeNode& node, void* value) {
    return Read(node, value, Place{nullptr, false});
  }

 private:
  // In an optional or an any_t, whose values begin empty, pointers are not taken as they are.
  struct Place {
    const ValuePath* path;
    bool is_new;
  };

  result_t Read(const types::MetaTypeNode& node, void* value, Place place);
  result_t ReadPrimitive(types::PrimitiveCode code, void* value, Place place);
  result_t ReadAny(types::any_t& any, Place place);
  result_t ReadPointer(const types::MetaTypeNode& target, void*& pointer, Place place);
  result_t ReadOptional(const types::MetaTypeNode& node, void* value, Place place);
  result_t ReadVector(const types::MetaTypeNode& element, types::detail::ErasedVector& vector,
                      Place place);
  result_t ReadRange(const types::MetaTypeNode& element, std::byte** ends, Place place);
  result_t ReadElements(const types::MetaTypeNode& node, std::byte* first, std::byte* last,
                        Place place);
  result_t ReadNumber(std::uint64_t* number);
  result_t ReadFlag(bool* flag);
  result_t ReadText(string_t& text);
  result_t ReadBytes(void* bytes, std::size_t size);

  ByteSource& source_;
  ITracer* const tracer_;
  ITypeResolver* const resolver_;
  std::uint64_t bytes_read_ = 0;
};

}  // namespace oxu
