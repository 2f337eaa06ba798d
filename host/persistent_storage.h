// The storage that outlives the process, made of any other: an XML file, for instance.
#pragma once

#include <utility>

#include <oxu/implements.h>
#include <oxu/persistent_storage.h>

namespace host {

class PersistentStorage : public oxu::Implements<oxu::IPersistentStorage> {
 public:
  explicit PersistentStorage(oxu::ObjectPtr<oxu::IStorage> root) : root_(std::move(root)) {}

  oxu::result_t AddNode(const char* name, oxu::IStorage** node) override {
    return root_->AddNode(name, node);
  }
  oxu::result_t RemoveNode(const char* name) override { return root_->RemoveNode(name); }
  oxu::result_t GetNode(std::uint32_t index, oxu::IStorage** node) override {
    return root_->GetNode(index, node);
  }
  oxu::result_t GetNode(const char* name, oxu::IStorage** node) override {
    return root_->GetNode(name, node);
  }
  oxu::result_t GetName(char* buffer, std::uint32_t* size) override {
    return root_->GetName(buffer, size);
  }
  oxu::result_t GetNodesCount(std::uint32_t* count) override { return root_->GetNodesCount(count); }
  oxu::result_t GetNodeName(std::uint32_t index, char* buffer, std::uint32_t* size) override {
    return root_->GetNodeName(index, buffer, size);
  }
  oxu::result_t GetValuesCount(std::uint32_t* count) override {
    return root_->GetValuesCount(count);
  }
  oxu::result_t GetValueName(std::uint32_t index, char* buffer, std::uint32_t* size) override {
    return root_->GetValueName(index, buffer, size);
  }
  oxu::result_t SetValue(const char* name, const oxu::types::variant_t* value,
                         oxu::IValueTransformator* transformator) override {
    return root_->SetValue(name, value, transformator);
  }
  oxu::result_t GetValue(std::uint32_t index, oxu::types::variant_t* value,
                         oxu::IValueTransformator* transformator) override {
    return root_->GetValue(index, value, transformator);
  }
  oxu::result_t GetValue(const char* name, oxu::types::variant_t* value,
                         oxu::IValueTransformator* transformator) override {
    return root_->GetValue(name, value, transformator);
  }
  oxu::result_t Flush() override { return root_->Flush(); }

 private:
  const oxu::ObjectPtr<oxu::IStorage> root_;
};

}  // namespace host
