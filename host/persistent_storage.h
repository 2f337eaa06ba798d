// The storage that outlives the process, made of any other: an XML file, for instance.
#pragma once

#include <utility>

#include <oxu/runtime/implements.h>
#include <oxu/services/persistent_storage.h>

namespace oxu::host {

// Passes each call on to the root unchanged, so that a plain IStorage can be offered as an
// IPersistentStorage. The type itself matters too: MakeScheduler finds it by dynamic_cast, and
// removes unreadable schedules only from a storage of this class.
class PersistentStorage : public Implements<IPersistentStorage> {
 public:
  // The root must not be null, since the methods use it without a check.
  explicit PersistentStorage(ObjectPtr<IStorage> root) : root_(std::move(root)) {}

  // The node comes straight from the root and isn't wrapped, so calls on it don't pass through
  // here.
  result_t AddNode(const char* name, IStorage** node) override {
    return root_->AddNode(name, node);
  }
  result_t RemoveNode(const char* name) override { return root_->RemoveNode(name); }
  result_t GetNode(std::uint32_t index, IStorage** node) override {
    return root_->GetNode(index, node);
  }
  result_t GetNode(const char* name, IStorage** node) override {
    return root_->GetNode(name, node);
  }
  result_t GetName(char* buffer, std::uint32_t* size) override {
    return root_->GetName(buffer, size);
  }
  result_t GetNodesCount(std::uint32_t* count) override { return root_->GetNodesCount(count); }
  result_t GetNodeName(std::uint32_t index, char* buffer, std::uint32_t* size) override {
    return root_->GetNodeName(index, buffer, size);
  }
  result_t GetValuesCount(std::uint32_t* count) override { return root_->GetValuesCount(count); }
  result_t GetValueName(std::uint32_t index, char* buffer, std::uint32_t* size) override {
    return root_->GetValueName(index, buffer, size);
  }
  result_t SetValue(const char* name, const types::variant_t* value,
                    IValueTransformator* transformator) override {
    return root_->SetValue(name, value, transformator);
  }
  result_t GetValue(std::uint32_t index, types::variant_t* value,
                    IValueTransformator* transformator) override {
    return root_->GetValue(index, value, transformator);
  }
  result_t GetValue(const char* name, types::variant_t* value,
                    IValueTransformator* transformator) override {
    return root_->GetValue(name, value, transformator);
  }
  // Nothing is held back here; MakeScheduler calls this after RemoveNode, before it makes the
  // scheduler again.
  result_t Flush() override { return root_->Flush(); }

 private:
  // Set once and kept for this object's lifetime, so the pointer itself needs no lock.
  const ObjectPtr<IStorage> root_;
};

}  // namespace oxu::host
