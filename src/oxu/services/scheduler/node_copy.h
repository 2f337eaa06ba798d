// The contents of a storage node, kept as they are because nobody here understands them.
#pragma once

#include <string>
#include <utility>
#include <vector>

#include <oxu/serialization/storage.h>

namespace oxu::scheduler {

struct NodeCopy {
  std::string name;
  std::vector<std::pair<std::string, types::variant_t>> values;
  std::vector<NodeCopy> nodes;
};

// Both raise the storage's failure. A copy lacks what is nested deeper than anybody means it to be.
NodeCopy CopyNode(IStorage* node, int levels = 100);
void AddCopy(const NodeCopy& copy, IStorage* parent);

}  // namespace oxu::scheduler
