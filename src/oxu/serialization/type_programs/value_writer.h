// Writes values that type programs describe (oxu/runtime/value/type_program.h) as bytes without
// names and types. Interfaces and described records have no such form.
#pragma once

#include <cstddef>
#include <cstdint>

#include <oxu/runtime/text/string_view.h>
#include <oxu/runtime/value/type_program.h>
#include <oxu/runtime/value/typed_value.h>

#include "oxu/serialization/type_programs/byte_stream.h"
#include "oxu/serialization/type_programs/value_path.h"

namespace oxu {

class ValueWriter {
 public:
  // The tracer may be null.
  ValueWriter(ByteSink& sink, ITracer* tracer) : sink_(sink), tracer_(tracer) {}

  result_t Write(const types::MetaTypeNode& node, const void* value) {
    return Write(node, value, nullptr);
  }

 private:
  result_t Write(const types::MetaTypeNode& node, const void* value, const ValuePath* path);
  result_t WritePrimitive(types::PrimitiveCode code, const void* value, const ValuePath* path);
  result_t WriteAny(const types::any_t& any, const ValuePath* path);
  result_t WriteFlagged(bool is_there, const char* name, const types::MetaTypeNode& node,
                        const void* value, const ValuePath* path);
  result_t WriteElements(const types::MetaTypeNode& node, const void* first, std::size_t size,
                         const ValuePath* path);
  result_t WriteNumber(std::uint64_t number);
  result_t WriteText(string_view_t text);

  ByteSink& sink_;
  ITracer* const tracer_;
};

}  // namespace oxu
