// A key of the registry as a node of a storage.
#pragma once

#include <cstdint>

#include <oxu/runtime/allocator.h>
#include <oxu/runtime/implements.h>
#include <oxu/runtime/text/compact_string.h>
#include <oxu/runtime/tracer.h>
#include <oxu/serialization/storage.h>

#include "oxu/serialization/registry_storage/key_holder.h"

namespace oxu {

// What the nodes of a storage share.
struct RegistryNodeContext {
  Allocator memory;
  ObjectPtr<ITracer> tracer;
  std::uint32_t access;  // made of RegistryAccess
};

class RegistryNode : public Implements<IStorage, IKeyHolder> {
 public:
  RegistryNode(const RegistryNodeContext& context, platform::Key key, string_view_t name)
      : context_(context), key_(std::move(key)), name_(name) {}

  // The node of the key at `path` below `from`. Failures are traced.
  static result_t Open(const RegistryNodeContext& context, const platform::Key& from,
                       const char* path, bool create, ObjectPtr<RegistryNode>& out);

  result_t AddNode(const char* name, IStorage** node) override;
  result_t RemoveNode(const char* name) override;
  result_t GetNode(std::uint32_t index, IStorage** node) override;
  result_t GetNode(const char* name, IStorage** node) override;
  result_t GetName(char* buffer, std::uint32_t* size) override;
  result_t GetNodesCount(std::uint32_t* count) override;
  result_t GetNodeName(std::uint32_t index, char* buffer, std::uint32_t* size) override;
  result_t GetValuesCount(std::uint32_t* count) override;
  result_t GetValueName(std::uint32_t index, char* buffer, std::uint32_t* size) override;
  result_t SetValue(const char* name, const variant_t* value,
                    IValueTransformator* transformator) override;
  result_t GetValue(std::uint32_t index, variant_t* value,
                    IValueTransformator* transformator) override;
  result_t GetValue(const char* name, variant_t* value,
                    IValueTransformator* transformator) override;
  result_t Flush() override { return sOk; }

  const platform::Key& key() const override { return key_; }

 private:
  using GetNameAt = platform::Error (platform::Key::*)(std::size_t, std::u16string*) const;

  template <class Operation>
  result_t Run(Operation operation) const;

  result_t RemoveNodesOf(RegistryNode& child);
  result_t TraceFailure(result_t result, const char* call,
                        SourcePosition at = SourcePosition::Here()) const;
  result_t CopyNameAt(GetNameAt get, std::uint32_t index, result_t missing, char* buffer,
                      std::uint32_t* size) const;
  result_t ReadValue(std::u16string_view name, variant_t* value,
                     IValueTransformator* transformator) const;

  const RegistryNodeContext context_;
  const platform::Key key_;
  const compact_string_t name_;
};

}  // namespace oxu
