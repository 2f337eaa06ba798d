/*
 * Puts a four-byte header and then the value into a stream, and takes both out again. Each call
 * makes its own sink or source and its own writer or reader on the stack, so calls share just the
 * tracer and the resolver. A failed read may leave the value partly changed.
 */
#include "oxu/serialization/type_programs/type_program_serializer.h"

#include <algorithm>
#include <iterator>

#include "oxu/serialization/type_programs/value_reader.h"
#include "oxu/serialization/type_programs/value_writer.h"

namespace oxu {

result_t TypeProgramSerializer::SerializeValue(const types::MetaTypeNode& node, const void* value,
                                               IIO* stream) {
  return Guarded(tracer_, nullptr, [&] {
    StreamSink sink(*stream);
    result_t result = sink.Write(kValueStreamHeader, sizeof(kValueStreamHeader));
    if (Succeeded(result)) result = ValueWriter(sink, tracer_.get()).Write(node, value);
    // After a failure the bytes still in the buffer are dropped, but earlier ones may be in the
    // stream already.
    return Failed(result) ? result : sink.Flush();
  });
}

result_t TypeProgramSerializer::DeserializeValue(IIO* stream, const types::MetaTypeNode& node,
                                                 void* value) {
  return Guarded(tracer_, nullptr, [&] {
    StreamSource source(*stream);
    std::uint8_t header[sizeof(kValueStreamHeader)];
    const result_t result = source.Read(header, sizeof(header));
    if (Failed(result)) return result;
    // All four bytes must match, the flags included.
    if (!std::ranges::equal(header, kValueStreamHeader)) return eInvalidVersion;
    return ValueReader(source, tracer_.get(), resolver_.get()).Read(node, value);
  });
}

// The option is not looked at.
result_t TypeProgramSerializerFactory::CreateTypeProgramSerializer(std::uint32_t,
                                                                   ITypeResolver* resolver,
                                                                   ITypeProgramSerializer** out) {
  return Guarded(tracer_, nullptr, [&] {
    *out = Object<TypeProgramSerializer>::New(tracer_, resolver).relinquish();
  });
}

}  // namespace oxu
