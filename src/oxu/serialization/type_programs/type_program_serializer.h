// The service that keeps described values in byte streams.
#pragma once

#include <oxu/serialization/serialization.h>

#include "oxu/runtime/object/object.h"

namespace oxu {

// What a stream begins with: the version of the form and its flags.
inline constexpr std::uint8_t kValueStreamHeader[] = {0x01, 0x00, 0x08, 0x00};

class TypeProgramSerializer : public Implements<ITypeProgramSerializer> {
 public:
  TypeProgramSerializer(ObjectPtr<ITracer> tracer, ITypeResolver* resolver)
      : tracer_(std::move(tracer)), resolver_(resolver) {}

  result_t SerializeValue(const types::MetaTypeNode& node, const void* value, IIO* stream) override;
  result_t DeserializeValue(IIO* stream, const types::MetaTypeNode& node, void* value) override;

 private:
  const ObjectPtr<ITracer> tracer_;
  const ObjectPtr<ITypeResolver> resolver_;
};

class TypeProgramSerializerFactory : public Implements<ITypeProgramSerializerFactory> {
 public:
  explicit TypeProgramSerializerFactory(IServiceLocator* locator)
      : tracer_(GetInterfaceOrThrow<ITracer>(locator)) {}

  result_t CreateTypeProgramSerializer(std::uint32_t option, ITypeResolver* resolver,
                                       ITypeProgramSerializer** out) override;

 private:
  const ObjectPtr<ITracer> tracer_;
};

}  // namespace oxu
