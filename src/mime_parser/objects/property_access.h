// What the property operations of all objects have in common.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "mime_parser/headers/header_field.h"
#include "mime_parser/objects/tree_context.h"
#include "oxu/runtime/trace/boundary.h"

namespace mime {

// Properties can't be listed, and can be set only where a class says so.
struct MimeProperties : oxu::IIOProperties {
  result_t SetProperty(std::uint32_t, const oxu::variant_t*) override {
    return oxu::eNotImplemented;
  }
  result_t EnumProperties(oxu::IPropertyEnumerator**) final { return oxu::eNotImplemented; }
  result_t GetPropertyCount(std::uint32_t*) final { return oxu::eNotImplemented; }
};

// A property that is the value of a header field.
struct HeaderProperty {
  Property id;
  std::string_view field;
  bool settable;
};

constexpr const HeaderProperty* FindHeaderProperty(std::span<const HeaderProperty> table,
                                                   std::uint32_t id) {
  for (const HeaderProperty& property : table) {
    if (property.id == id) return &property;
  }
  return nullptr;
}

// Answers a property's value.
template <class Value>
result_t Answer(oxu::variant_t& out, Value value) {
  out = std::move(value);
  return oxu::sOk;
}

// The boundary of one class's property operations.
class PropertyAccess {
 public:
  PropertyAccess(oxu::TracerRef tracer, const char* className)
      : tracer_(tracer), className_(className) {}

  template <class Read>
  result_t get(std::uint32_t id, Read read) const {
    oxu::Trace(tracer_, oxu::kTraceInfo) << className_ << ": Getting property with id " << id;
    return run(": Requested property was not found", read);
  }

  // `write` gets the text that `value` must be.
  template <class Write>
  result_t set(std::uint32_t id, const oxu::variant_t& value, Write write) const {
    oxu::Trace(tracer_, oxu::kTraceInfo) << className_ << ": Setting property with id " << id;
    const auto* const text = value.get_if<oxu::wstring_t>();
    if (!text) return oxu::eInvalidType;
    return run(": Property was not set", [&] { return write(*text); });
  }

 private:
  template <class Operation>
  result_t run(const char* notFound, Operation operation) const {
    return oxu::Guarded(tracer_, nullptr, [&]() -> result_t {
      try {
        return operation();
      } catch (const NotFoundException&) {
        oxu::Trace(tracer_, oxu::kTraceWarning) << className_ << notFound;
        return oxu::ePropertyNotFound;
      }
    });
  }

  oxu::TracerRef tracer_;
  const char* className_;
};

}  // namespace mime
