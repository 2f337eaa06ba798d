#include "oxu/serialization/storage/node_key.h"

#include <algorithm>

#include <oxu/runtime/text/ascii.h>
#include <oxu/runtime/text/text_convert.h>

#include "oxu/serialization/storage/index_name.h"

namespace oxu {
namespace {

constexpr string_view_t kXmlPrefix = "item_";

// As XML storages name what doesn't begin with a letter.
bool HasXmlPrefix(string_view_t name) {
  return name.starts_with(kXmlPrefix) &&
         (name.size() == kXmlPrefix.size() || !text::IsLetter(name[kXmlPrefix.size()]));
}

result_t ReadName(IStorage& node, result_t (IStorage::*get)(std::uint32_t, char*, std::uint32_t*),
                  std::uint32_t index, string_t* name) {
  std::uint32_t size = 0;
  result_t result = (node.*get)(index, nullptr, &size);
  if (Failed(result)) return result;
  name->resize(size);
  result = (node.*get)(index, name->data(), &size);
  if (Succeeded(result)) name->resize(size);
  return result;
}

}  // namespace

result_t ReadNodeName(IStorage& node, std::uint32_t index, string_t* name) {
  return ReadName(node, &IStorage::GetNodeName, index, name);
}

result_t ReadValueName(IStorage& node, std::uint32_t index, string_t* name) {
  return ReadName(node, &IStorage::GetValueName, index, name);
}

// Digits alone are an index, "item" is a list element of free storages, and the registry takes a
// backslash for the beginning of another name.
bool CanNameNode(string_view_t name) {
  return !name.empty() && name != "item" && !IsIndexName(name) && !HasXmlPrefix(name) &&
         std::none_of(name.begin(), name.end(), [](char ch) { return ch == '\\' || ch == '\0'; });
}

wstring_t ToKey(IStorage& parent, const string_t& node_name) {
  string_view_t name = node_name;
  if (HasXmlPrefix(name)) {
    // Other storages find no child without the prefix, or another one: it is the key's own.
    const char* const rest = node_name.c_str() + kXmlPrefix.size();
    ObjectPtr<IStorage> found;
    std::uint32_t size = 0;
    if (*rest && Succeeded(parent.GetNode(rest, found.Ref())) &&
        Succeeded(found->GetName(nullptr, &size)) && size >= node_name.size()) {
      name = rest;
    }
  }
  wstring_t key;
  const result_t result =
      text::ConvertEx<text::Utf8CharConverter, text::Utf16CharConverter>(name, key);
  if (Succeeded(result)) return key;
  // Older versions stored one byte for each character.
  key = {};
  for (const char ch : name) key.push_back(static_cast<unsigned char>(ch));
  return key;
}

}  // namespace oxu
