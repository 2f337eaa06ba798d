// What serializers ask of their locator, with nothing that would slow them down.
#pragma once

#include <oxu/runtime/implements.h>
#include <oxu/runtime/services.h>
#include <oxu/runtime/tracer.h>
#include <oxu/runtime/value/any.h>

#include "support/sample_record.h"

class SilentTracer : public oxu::Implements<oxu::ITracer> {
 public:
  oxu::result_t GetBuffer(std::uint32_t, oxu::TraceBuffer*, std::uint32_t) override {
    return oxu::eTraceLevelProhibited;
  }
  oxu::result_t Commit(char*, std::uint32_t) override { return oxu::sOk; }
};

// Knows the types of the sample record.
class SerializerServices : public oxu::Implements<oxu::IServiceLocator> {
 public:
  oxu::result_t GetInterface(oxu::iid_t id, std::uint32_t, void** out) override {
    if (id == oxu::IAllocator::Id) {
      return oxu::detail::HeapAllocator::Get()->QueryInterface(id, out);
    }
    if (id == oxu::ITracer::Id) return oxu::MakeObject<SilentTracer>()->QueryInterface(id, out);
    return oxu::MakeObject<sample::Types>()->QueryInterface(id, out);
  }
};
