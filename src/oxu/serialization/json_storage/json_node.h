// The nodes of JSON storages.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

#include <oxu/runtime/implements.h>
#include <oxu/serialization/storage.h>

#include "oxu/serialization/json_storage/json_document.h"
#include "oxu/serialization/storage/name_index.h"
#include "oxu/serialization/storage/node_place.h"

namespace oxu {

// Stands for the root, or for an item that is an array, an object or null. When that has been
// removed, nothing is found any more.
class JsonNode : public Implements<IStorage> {
 public:
  explicit JsonNode(std::shared_ptr<JsonDocument> document);  // the root
  JsonNode(JsonNode* parent, std::size_t place);
  ~JsonNode();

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

 private:
  // Items are counted by class, nodes and values apart. A walk from one to the next takes up where
  // it was.
  struct Walk {
    std::uint32_t removals = 0;  // it holds while there are no more of them
    std::size_t index = 0;
    std::size_t place = 0;  // of the item with that index, or one before it
  };

  template <class Operation>
  result_t Run(Operation operation);
  // The same with what the node stands for; eNotFound when that has been removed.
  template <class Operation>
  result_t RunOnValue(Operation operation);

  JsonValue* FindValue();

  // Answer eNotFound without such an item, eInvalidArgument for a name that an array can't have.
  result_t Find(const JsonValue& list, string_view_t name, std::size_t* place);
  result_t FindNth(const JsonValue& list, bool is_node, std::size_t index, std::size_t* place);
  // Appends a null item; in an array one may be there already. Turns a null value into the kind of
  // list that suits the name.
  result_t AddItem(JsonValue& list, string_view_t name, std::size_t* place);
  void RemoveItem(JsonValue& list, std::size_t place);

  result_t CountItems(bool is_node, std::uint32_t* count);
  result_t GetItemName(bool is_node, std::uint32_t index, char* buffer, std::uint32_t* size);

  const std::shared_ptr<JsonDocument> document_;
  const ObjectPtr<JsonNode> parent_;
  const int depth_ = 1;
  NodePlace place_;
  NameIndex names_;
  Walk walks_[2];  // over values and over nodes
  std::uint32_t counts_[2] = {};
  std::uint64_t counted_at_ = 0;  // holds until the next change of the document
};

}  // namespace oxu
