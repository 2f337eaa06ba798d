/*
 * Copies a storage node with its values and nested nodes into plain memory and writes such a copy
 * back under another parent. Both directions recurse through the tree and end at the first failing
 * storage call by throwing.
 */
#include "oxu/services/scheduler/node_copy.h"

#include <oxu/runtime/exception.h>

namespace oxu::scheduler {
namespace {

// What `get(buffer, size)` answers.
template <class Get>
std::string ReadName(Get get) {
  std::uint32_t size = 0;
  // Without a buffer the call only tells the size; the second call fills the string, which is then
  // set to the size reported last.
  ThrowIfFailed(get(nullptr, &size));
  std::string name(size, '\0');
  ThrowIfFailed(get(name.data(), &size));
  name.resize(size);
  return name;
}

}  // namespace

NodeCopy CopyNode(IStorage* node, int levels) {
  NodeCopy copy;
  copy.name = ReadName([&](char* buffer, auto* size) { return node->GetName(buffer, size); });
  std::uint32_t count = 0;
  ThrowIfFailed(node->GetValuesCount(&count));
  for (std::uint32_t index = 0; index < count; ++index) {
    auto& [name, value] = copy.values.emplace_back();
    name =
        ReadName([&](char* buffer, auto* size) { return node->GetValueName(index, buffer, size); });
    ThrowIfFailed(node->GetValue(index, &value, nullptr));
  }
  ThrowIfFailed(node->GetNodesCount(&count));
  // At level 0 a node keeps its name and values but loses its nested nodes, which bounds the
  // recursion.
  for (std::uint32_t index = 0; index < count && levels > 0; ++index) {
    ObjectPtr<IStorage> child;
    ThrowIfFailed(node->GetNode(index, child.Ref()));
    copy.nodes.push_back(CopyNode(child.get(), levels - 1));
  }
  return copy;
}

void AddCopy(const NodeCopy& copy, IStorage* parent) {
  ObjectPtr<IStorage> node;
  ThrowIfFailed(parent->AddNode(copy.name.c_str(), node.Ref()));
  for (const auto& [name, value] : copy.values) {
    ThrowIfFailed(node->SetValue(name.c_str(), &value, nullptr));
  }
  for (const NodeCopy& child : copy.nodes) AddCopy(child, node.get());
}

}  // namespace oxu::scheduler
