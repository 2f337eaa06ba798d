// Shows a tree without values as a storage; see <oxu/serialization/free_storage_adapter.h>.
#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <vector>

#include <oxu/runtime/text/basic_string.h>
#include <oxu/serialization/free_storage_adapter.h>

#include "oxu/runtime/object/object.h"
#include "oxu/serialization/storage/name_index.h"

namespace oxu {

class FreeStorageAdapter
    : public ObjectBase,
      public Implements<IStorage, IStoragePosition, IFreeStorageAdapterOptions> {
 public:
  // The root.
  FreeStorageAdapter(IServiceLocator* locator, ObjectPtr<IStorage> inner);
  // A node that was found in `parent` by this name, or by one that it has itself.
  FreeStorageAdapter(IServiceLocator* locator, const FreeStorageAdapter& parent,
                     ObjectPtr<IStorage> inner, string_t name);

  // IStorage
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
  result_t Flush() override;

  // IStoragePosition; eNotImplemented when the inner storage doesn't know.
  result_t GetPosition(std::uint32_t* line, std::uint32_t* column) override;
  result_t GetValuePosition(const char* name, std::uint32_t* line, std::uint32_t* column) override;

  // IFreeStorageAdapterOptions
  result_t GetOptions(std::uint32_t* options) override;
  result_t SetOptions(std::uint32_t options) override;

 private:
  enum Kind { kNodes, kValues };
  struct Child {
    string_t name = {};
    ObjectPtr<IStorage> inner = nullptr;
    std::uint32_t place = 0;  // among all children
  };
  // Of a node with many children. Changes made by other ways than this object are not noticed.
  struct Cache {
    bool is_built = false;
    std::vector<Child> children;
    NameIndex names;
  };

  template <class Operation>
  result_t Run(Operation operation);

  // Calls take(child) for the children of that kind until it answers true.
  template <class Take>
  void VisitChildren(Kind kind, Take take);
  std::uint32_t Count(Kind kind);
  bool FindAt(Kind kind, std::uint32_t index, Child* child);
  bool FindElement(Kind kind, string_view_t name, Child* child);
  result_t Find(Kind kind, const char* name, Child* child);
  // Of GetValue and its likes, which count "unique_id" first.
  bool FindValueAt(std::uint32_t index, Child* child);
  bool HasUniqueId();
  void ForgetChildren();

  result_t HandOut(Child child, IStorage** node);
  result_t AddInner(const char* name, ObjectPtr<IStorage>& child);
  result_t Remove(std::uint32_t place);

  const ObjectPtr<IStorage> inner_;
  const string_t name_;                                // empty when it is the inner node's own
  const std::shared_ptr<std::recursive_mutex> mutex_;  // of all nodes
  std::uint32_t options_ = 0;
  Cache caches_[2];
};

class FreeStorageAdapterFactory : public ObjectBase, public Implements<IFreeStorageAdapterFactory> {
 public:
  using ObjectBase::ObjectBase;

  result_t CreateAdapter(IStorage* node, IStorage** out) override;
};

}  // namespace oxu
