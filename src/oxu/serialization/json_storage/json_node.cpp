/*
 * Implements storage nodes as views into one shared document. A node holds no pointer to its
 * value: operations take the document's mutex and walk down from the root by the places kept in
 * the chain of parents, as lists move their cells when they grow. Arrays, objects and null count
 * as nodes, texts as values. Changes first mark the document through Change(), which outdates the
 * cached counts, and a removal goes through RemoveItem, which keeps child places, name lookup and
 * walks in step with the list.
 */
#include "oxu/serialization/json_storage/json_node.h"

#include <utility>

#include <oxu/runtime/text/parse_decimal.h>

#include "oxu/runtime/object/object.h"
#include "oxu/serialization/json/json_reader.h"
#include "oxu/serialization/json_storage/json_value_text.h"
#include "oxu/serialization/storage/index_name.h"
#include "oxu/serialization/storage/name_buffer.h"
#include "oxu/serialization/storage/transformed_text.h"

namespace oxu {
namespace {

// How many null elements an array takes for one that is set beyond its end.
constexpr std::size_t kLargestGap = 65'536;

bool IsNode(const JsonValue& value) { return !value.IsText(); }

// index_name lives until the end, as name may point into it. When the buffer is too small, the
// size answered includes the final zero: 6 for a name of 5 characters.
result_t AnswerName(const JsonValue& list, std::size_t place, char* buffer, std::uint32_t* size) {
  const auto index_name = IndexName(place);
  const string_view_t name =
      list.kind() == JsonValue::kObject ? list.name(place) : string_view_t(index_name);
  const result_t result = CopyName(name, buffer, size);
  if (result == eBufferTooSmall) *size = static_cast<std::uint32_t>(name.size()) + 1;
  return result;
}

result_t ToJson(const variant_t& value, IValueTransformator* transformator, JsonValue* json) {
  if (!transformator) return ToJson(value, json);
  string_t text;
  const result_t result = AskForText(*transformator, value, text);
  if (Failed(result)) return result;
  *json = JsonValue(JsonText{text, true});
  return sOk;
}

result_t ReadValue(const JsonValue& json, variant_t* value, IValueTransformator* transformator) {
  if (!transformator) return ReadJsonValue(json, value);
  const string_t text(json.text());  // the transformator may change the storage
  return transformator->FromText(text.data(), static_cast<std::uint32_t>(text.size()), value);
}

}  // namespace

JsonNode::JsonNode(std::shared_ptr<JsonDocument> document) : document_(std::move(document)) {}

JsonNode::JsonNode(JsonNode* parent, std::size_t place)
    : document_(parent->document_), parent_(parent), depth_(parent->depth_ + 1) {
  place_.Enter(parent->place_, static_cast<std::uint32_t>(place));
}

// The lock ends with the body, before the members are released: letting go of parent_ or document_
// may run their destructors, and the mutex goes with the document.
JsonNode::~JsonNode() {
  const std::lock_guard lock(document_->mutex);
  place_.Leave();
}

template <class Operation>
result_t JsonNode::Run(Operation operation) {
  return Guarded(document_->tracer, "JSON storage:", [&] {
    const std::lock_guard lock(document_->mutex);
    return operation();
  });
}

template <class Operation>
result_t JsonNode::RunOnValue(Operation operation) {
  return Run([&] {
    JsonValue* const value = FindValue();
    return value ? operation(*value) : eNotFound;
  });
}

// Goes up to the root and then down one list per level. The pointer holds only until a list on the
// way is appended to or loses an item.
JsonValue* JsonNode::FindValue() {
  if (!parent_) return &document_->root;
  JsonValue* const parent = parent_->FindValue();
  return parent && !place_.IsRemoved() ? &(*parent)[place_.index()] : nullptr;
}

result_t JsonNode::Find(const JsonValue& list, string_view_t name, std::size_t* place) {
  if (!list.IsList()) return eNotFound;
  if (list.kind() == JsonValue::kObject) {
    *place = names_.Find(name, place_.removals(), list.count(),
                         [&](std::size_t index) { return list.name(index); });
    return *place == npos ? eNotFound : sOk;
  }
  if (!IsIndexName(name)) return eInvalidArgument;
  const auto index = text::ParseDecimal<std::uint32_t>(name);
  if (!index || index.value >= list.count()) return eNotFound;
  *place = index.value;
  return sOk;
}

// walk.index counts the items of the class that come before walk.place, so reading items 0, 1, 2
// in turn passes through the list once. For the nodes of [1, {}, 2, {}], index 1 skips place 0,
// counts place 1, skips place 2 and stops at 3. A walk starts anew after a removal or for a
// smaller index; appending does not disturb it.
result_t JsonNode::FindNth(const JsonValue& list, bool is_node, std::size_t index,
                           std::size_t* place) {
  if (!list.IsList()) return eNotFound;
  Walk& walk = walks_[is_node];
  if (walk.removals != place_.removals() || index < walk.index) {
    walk = {.removals = place_.removals()};
  }
  for (std::size_t at = walk.place; at < list.count(); ++at) {
    if (IsNode(list[at]) != is_node) continue;
    walk.place = at;
    if (walk.index == index) {
      *place = at;
      return sOk;
    }
    ++walk.index;
    ++walk.place;
  }
  return eNotFound;
}

result_t JsonNode::AddItem(JsonValue& list, string_view_t name, std::size_t* place) {
  if (list.kind() == JsonValue::kNull) {
    // Built aside, so a failure leaves the value null. A short name such as "12" makes an object,
    // whatever IsIndexName says.
    JsonValue made(name.size() >= 4 && IsIndexName(name) ? JsonValue::kArray : JsonValue::kObject);
    const result_t result = AddItem(made, name, place);
    if (Succeeded(result)) list = std::move(made);
    return result;
  }
  if (depth_ >= kMaxJsonDepth) return eInsufficientResources;
  // Doesn't look for the name: a second AddNode with the same one adds a second item.
  if (list.kind() == JsonValue::kObject) {
    *place = list.count();
    list.Append(name, JsonValue());
    return sOk;
  }
  if (!IsIndexName(name)) return eInvalidArgument;
  const auto index = text::ParseDecimal<std::uint32_t>(name);
  // With 10 elements, index 65546 is the highest that is taken; the places before it are filled
  // with null.
  if (!index || index.value > list.count() + kLargestGap) return eInvalidArgument;
  *place = index.value;
  if (*place < list.count()) return list[*place].kind() == JsonValue::kNull ? sOk : eAlreadyDone;
  while (list.count() <= *place) list.Append(JsonValue());
  return sOk;
}

// The list must be this node's own value. names_ hears of the removal last, with the count that
// ChildRemoved leaves, since Find passes that count later on.
void JsonNode::RemoveItem(JsonValue& list, std::size_t place) {
  list.Remove(place);
  place_.ChildRemoved(static_cast<std::uint32_t>(place));
  names_.Removed(place, place_.removals());
}

result_t JsonNode::AddNode(const char* name, IStorage** node) {
  if (!name || !node) return eInvalidArgument;
  return RunOnValue([&](JsonValue& value) {
    // Comes before the work, so that an operation that fails midway still counts as a change.
    document_->Change();
    std::size_t place = 0;
    const result_t result = AddItem(value, name, &place);
    if (Succeeded(result)) *node = Object<JsonNode>::New(this, place).relinquish();
    return result;
  });
}

result_t JsonNode::RemoveNode(const char* name) {
  if (!name) return eInvalidArgument;
  return RunOnValue([&](JsonValue& value) {
    document_->Change();
    std::size_t place = 0;
    if (const result_t result = Find(value, name, &place); Failed(result)) return result;
    // A text is no node: removing it answers eInvalidType, where GetNode answers eNotFound.
    if (!IsNode(value[place])) return eInvalidType;
    RemoveItem(value, place);
    return sOk;
  });
}

result_t JsonNode::GetNode(std::uint32_t index, IStorage** node) {
  if (!node) return eInvalidArgument;
  return RunOnValue([&](JsonValue& value) {
    std::size_t place = 0;
    const result_t result = FindNth(value, true, index, &place);
    if (Succeeded(result)) *node = Object<JsonNode>::New(this, place).relinquish();
    return result;
  });
}

result_t JsonNode::GetNode(const char* name, IStorage** node) {
  if (!name || !node) return eInvalidArgument;
  return RunOnValue([&](JsonValue& value) {
    std::size_t place = 0;
    if (const result_t result = Find(value, name, &place); Failed(result)) return result;
    if (!IsNode(value[place])) return eNotFound;
    *node = Object<JsonNode>::New(this, place).relinquish();
    return sOk;
  });
}

result_t JsonNode::GetName(char* buffer, std::uint32_t* size) {
  if (!size) return eInvalidArgument;
  // The value isn't used, but finding it proves that the node is still there, so the parent's
  // value is found below as well.
  return RunOnValue([&](JsonValue&) {
    if (!parent_) return CopyName("", buffer, size);
    return AnswerName(*parent_->FindValue(), place_.index(), buffer, size);
  });
}

result_t JsonNode::CountItems(bool is_node, std::uint32_t* count) {
  if (!count) return eInvalidArgument;
  return RunOnValue([&](const JsonValue& value) {
    // Both classes are counted at once and kept until any change of the document, also one
    // elsewhere. changes starts at 1 and counted_at_ at 0, so the first call counts.
    if (counted_at_ != document_->changes) {
      counts_[0] = counts_[1] = 0;
      for (std::size_t place = 0; value.IsList() && place < value.count(); ++place) {
        ++counts_[IsNode(value[place])];
      }
      counted_at_ = document_->changes;
    }
    *count = counts_[is_node];
    return sOk;
  });
}

result_t JsonNode::GetItemName(bool is_node, std::uint32_t index, char* buffer,
                               std::uint32_t* size) {
  if (!size) return eInvalidArgument;
  return RunOnValue([&](const JsonValue& value) {
    std::size_t place = 0;
    const result_t result = FindNth(value, is_node, index, &place);
    return Failed(result) ? result : AnswerName(value, place, buffer, size);
  });
}

result_t JsonNode::GetNodesCount(std::uint32_t* count) { return CountItems(true, count); }

result_t JsonNode::GetNodeName(std::uint32_t index, char* buffer, std::uint32_t* size) {
  return GetItemName(true, index, buffer, size);
}

result_t JsonNode::GetValuesCount(std::uint32_t* count) { return CountItems(false, count); }

result_t JsonNode::GetValueName(std::uint32_t index, char* buffer, std::uint32_t* size) {
  return GetItemName(false, index, buffer, size);
}

// An empty variant removes the value. Otherwise it is converted, then set or appended; a node with
// that name, even a null one, is not overwritten.
result_t JsonNode::SetValue(const char* name, const variant_t* value,
                            IValueTransformator* transformator) {
  if (!name || !value) return eInvalidArgument;
  return Run([&] {
    document_->Change();
    if (document_->settings.skip_unique_id && string_view_t(name) == "unique_id") return sOk;
    const bool removes = value->value_tag() == types::kVariantEmpty;
    JsonValue json;
    if (!removes) {
      const result_t result = ToJson(*value, transformator, &json);
      if (Failed(result)) return result;
      document_->Change();  // the transformator may have counted, or saved, meanwhile
    }

    // Looked up only now, because the transformator may have changed the storage and moved the
    // cells. That is why Run is used, not RunOnValue.
    JsonValue* const node = FindValue();
    if (!node) return eNotFound;
    std::size_t place = 0;
    result_t result = Find(*node, name, &place);
    if (result == sOk && IsNode((*node)[place])) return eInvalidType;
    if (removes) {
      if (result == sOk) RemoveItem(*node, place);
      return result;
    }
    if (result == eNotFound) result = AddItem(*node, name, &place);
    // AddItem may move the cells of the list, but not the list value itself, so node still holds.
    if (Succeeded(result)) (*node)[place] = std::move(json);
    return result;
  });
}

result_t JsonNode::GetValue(std::uint32_t index, variant_t* value,
                            IValueTransformator* transformator) {
  if (!value) return eInvalidArgument;
  return RunOnValue([&](const JsonValue& node) {
    std::size_t place = 0;
    const result_t result = FindNth(node, false, index, &place);
    return Failed(result) ? result : ReadValue(node[place], value, transformator);
  });
}

result_t JsonNode::GetValue(const char* name, variant_t* value,
                            IValueTransformator* transformator) {
  if (!name || !value) return eInvalidArgument;
  return RunOnValue([&](const JsonValue& node) {
    std::size_t place = 0;
    if (const result_t result = Find(node, name, &place); Failed(result)) return result;
    return IsNode(node[place]) ? eNotFound : ReadValue(node[place], value, transformator);
  });
}

// Needs no value, so even a node that has been removed can save the document.
result_t JsonNode::Flush() {
  return Run([&] { return document_->Save(); });
}

}  // namespace oxu
