// Reading names, and nodes that are named by a key of the caller's, which may be any text.
#pragma once

#include <oxu/runtime/text/basic_string.h>
#include <oxu/serialization/storage.h>

namespace oxu {

// Of the child or the value at an index.
result_t ReadNodeName(IStorage& node, std::uint32_t index, string_t* name);
result_t ReadValueName(IStorage& node, std::uint32_t index, string_t* name);

// Whether every storage that takes the name also gives it back.
bool CanNameNode(string_view_t name);

// The key that a child was named by. XML storages answer "item_10.0.0.1" for "10.0.0.1".
wstring_t ToKey(IStorage& parent, const string_t& node_name);

}  // namespace oxu
