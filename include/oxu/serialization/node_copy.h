// The contents of a storage node, for those who keep or compare it without understanding it.
#pragma once

#include <string>
#include <utility>
#include <vector>

#include <oxu/runtime/exception.h>
#include <oxu/serialization/storage.h>

namespace oxu {

struct NodeCopy {
  std::string name;
  std::vector<std::pair<std::string, types::variant_t>> values;
  std::vector<NodeCopy> nodes;
};

namespace detail {

// What `get(buffer, size)` answers.
template <class Get>
std::string ReadName(Get get) {
  std::uint32_t size = 0;
  ThrowIfFailed(get(nullptr, &size));
  std::string name(size, '\0');
  ThrowIfFailed(get(name.data(), &size));
  name.resize(size);
  return name;
}

}  // namespace detail

// Both raise the storage's failure.

// Without what is nested deeper than anybody means it to be.
inline NodeCopy CopyNode(IStorage* node, int levels = 100) {
  NodeCopy copy;
  copy.name = detail::ReadName([&](char* out, auto* size) { return node->GetName(out, size); });
  std::uint32_t count = 0;
  ThrowIfFailed(node->GetValuesCount(&count));
  for (std::uint32_t index = 0; index < count; ++index) {
    auto& [name, value] = copy.values.emplace_back();
    name = detail::ReadName(
        [&](char* out, auto* size) { return node->GetValueName(index, out, size); });
    ThrowIfFailed(node->GetValue(index, &value, nullptr));
  }
  ThrowIfFailed(node->GetNodesCount(&count));
  for (std::uint32_t index = 0; index < count && levels > 0; ++index) {
    ObjectPtr<IStorage> child;
    ThrowIfFailed(node->GetNode(index, child.Ref()));
    copy.nodes.push_back(CopyNode(child.get(), levels - 1));
  }
  return copy;
}

inline void AddCopy(const NodeCopy& copy, IStorage* parent) {
  ObjectPtr<IStorage> node;
  ThrowIfFailed(parent->AddNode(copy.name.c_str(), node.Ref()));
  for (const auto& [name, value] : copy.values) {
    ThrowIfFailed(node->SetValue(name.c_str(), &value, nullptr));
  }
  for (const NodeCopy& child : copy.nodes) AddCopy(child, node.get());
}

}  // namespace oxu
