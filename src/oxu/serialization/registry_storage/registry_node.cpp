#include "oxu/serialization/registry_storage/registry_node.h"

#include <string>

#include <oxu/runtime/exception.h>
#include <oxu/runtime/text/text_convert.h>
#include <oxu/serialization/registry_storage.h>

#include "oxu/runtime/process/live_objects.h"
#include "oxu/runtime/trace/boundary.h"
#include "oxu/serialization/registry_storage/registry_value.h"
#include "oxu/serialization/storage/name_buffer.h"
#include "oxu/serialization/storage/transformed_text.h"

namespace oxu {
namespace {

using platform::Error;
using platform::KeyValue;

std::uint32_t ToKeyAccess(std::uint32_t access) {
  constexpr struct {
    std::uint32_t from;
    std::uint32_t to;
  } kRights[] = {
      {kRegistryReadValues, platform::kKeyQueryValue},
      {kRegistryWriteValues, platform::kKeySetValue},
      {kRegistryCreateNodes, platform::kKeyCreateSubKey},
      {kRegistryEnumerateNodes, platform::kKeyEnumerateSubKeys},
      {kRegistryWatch, platform::kKeyNotify},
  };
  std::uint32_t rights = 0;
  for (const auto& right : kRights) {
    if (access & right.from) rights |= right.to | platform::kKeyReadControl;
  }
  return rights;
}

result_t ToResult(Error error, result_t missing) {
  const bool is_missing = error == platform::kFileNotFound || error == platform::kNoMoreItems;
  return is_missing ? missing : Win32ErrorToResult(error);
}

std::u16string ToKeyText(const char* name) {
  std::u16string wide;
  const result_t result =
      text::ConvertEx<text::Utf8CharConverter, text::Utf16CharConverter>(name, wide);
  if (Failed(result)) ThrowIfFailed(eInvalidPathName);
  return wide;
}

void Check(bool condition, SourcePosition at = SourcePosition::Here()) {
  if (!condition) ThrowCheckFailed(at);
}

}  // namespace

result_t RegistryNode::Open(const RegistryNodeContext& context, const platform::Key& from,
                            const char* path, bool create, ObjectPtr<RegistryNode>& out) {
  const std::u16string wide = ToKeyText(path);
  const std::uint32_t access = ToKeyAccess(context.access);
  const char* failure = "cannot open registry key: ";
  platform::Key key;
  Error error = from.Open(wide, access, &key);
  if (error == platform::kFileNotFound && create) {
    failure = "cannot create registry key: ";
    error = from.Create(wide, access, &key);
  }
  if (error) {
    Trace(context.tracer, kTraceError) << failure << std::uint32_t{error};
    return ToResult(error, ePathNotFound);
  }
  out = ObjectPtr<RegistryNode>::Adopt(
      Counted<RegistryNode, LiveObject>::New(context.memory, context, std::move(key), path));
  return sOk;
}

template <class Operation>
result_t RegistryNode::Run(Operation operation) const {
  return Guarded(context_.tracer, "Registry storage:", operation);
}

result_t RegistryNode::AddNode(const char* name, IStorage** node) {
  return Run([&] {
    Check(node && name && *name);
    ObjectPtr<RegistryNode> added;
    const result_t result = Open(context_, key_, name, true, added);
    if (Succeeded(result)) *node = added.relinquish();
    return result;
  });
}

result_t RegistryNode::RemoveNode(const char* name) {
  return Run([&]() -> result_t {
    // Without a name between the backslashes it would be that of this node.
    Check(name && string_view_t(name).find_first_not_of("\\") != npos);
    ObjectPtr<RegistryNode> child;
    result_t result = Open(context_, key_, name, false, child);
    if (Failed(result)) return TraceFailure(result, "this->GetNode(name, childNode.Ref())");
    result = RemoveNodesOf(*child);
    if (Failed(result)) return result;
    return ToResult(key_.Delete(ToKeyText(name)), ePathNotFound);
  });
}

result_t RegistryNode::RemoveNodesOf(RegistryNode& child) {
  std::uint32_t count = 0;
  result_t result = child.GetNodesCount(&count);
  if (Failed(result)) {
    return TraceFailure(result, "childNode->GetNodesCount(childChildNodesCount)");
  }
  for (; count > 0; --count) {
    std::u16string name;
    result = ToResult(child.key_.GetKeyName(0, &name), ePathNotFound);
    if (Failed(result)) {
      return TraceFailure(result, "childNode->GetNode(0u, childChildNode.Ref())");
    }
    result = child.RemoveNode(text::ToUtf8(name).c_str());
    if (Failed(result)) return TraceFailure(result, "childNode->RemoveNode(nodeName)");
  }
  return sOk;
}

result_t RegistryNode::TraceFailure(result_t result, const char* call, SourcePosition at) const {
  Trace(context_.tracer, kTraceError)
      << CheckFailureLocation{at.file, at.line, call, "OXU_SUCCEEDED(_result)"}
      << "result = " << ResultCodeWithText{result};
  return result;
}

result_t RegistryNode::GetNode(std::uint32_t index, IStorage** node) {
  return Run([&] {
    Check(node);
    std::u16string name;
    const Error error = key_.GetKeyName(index, &name);
    return error ? ToResult(error, ePathNotFound) : GetNode(text::ToUtf8(name).c_str(), node);
  });
}

result_t RegistryNode::GetNode(const char* name, IStorage** node) {
  return Run([&] {
    Check(name && node);
    ObjectPtr<RegistryNode> found;
    const result_t result = Open(context_, key_, name, false, found);
    if (Succeeded(result)) *node = found.relinquish();
    return result;
  });
}

result_t RegistryNode::GetName(char* buffer, std::uint32_t* size) {
  return Run([&] {
    Check(size);
    return CopyName(name_, buffer, size);
  });
}

result_t RegistryNode::GetNodesCount(std::uint32_t* count) {
  return Run([&] {
    Check(count);
    std::size_t keys = 0;
    std::size_t values = 0;
    const Error error = key_.GetCounts(&keys, &values);
    if (!error) *count = static_cast<std::uint32_t>(keys);
    return ToResult(error, ePathNotFound);
  });
}

result_t RegistryNode::GetValuesCount(std::uint32_t* count) {
  return Run([&] {
    Check(count);
    std::size_t keys = 0;
    std::size_t values = 0;
    const Error error = key_.GetCounts(&keys, &values);
    if (!error) *count = static_cast<std::uint32_t>(values);
    return ToResult(error, eFileNotFound);
  });
}

result_t RegistryNode::CopyNameAt(GetNameAt get, std::uint32_t index, result_t missing,
                                  char* buffer, std::uint32_t* size) const {
  return Run([&] {
    Check(size && (!buffer || *size > 0));
    std::u16string name;
    const Error error = (key_.*get)(index, &name);
    return error ? ToResult(error, missing) : CopyName(text::ToUtf8(name), buffer, size);
  });
}

result_t RegistryNode::GetNodeName(std::uint32_t index, char* buffer, std::uint32_t* size) {
  return CopyNameAt(&platform::Key::GetKeyName, index, ePathNotFound, buffer, size);
}

result_t RegistryNode::GetValueName(std::uint32_t index, char* buffer, std::uint32_t* size) {
  return CopyNameAt(&platform::Key::GetValueName, index, eFileNotFound, buffer, size);
}

result_t RegistryNode::SetValue(const char* name, const variant_t* value,
                                IValueTransformator* transformator) {
  return Run([&]() -> result_t {
    Check(name && value);
    const std::u16string wide = ToKeyText(name);
    if (value->value_tag() == types::kVariantEmpty) {
      return ToResult(key_.DeleteValue(wide), eFileNotFound);
    }
    std::optional<KeyValue> stored;
    if (transformator) {
      string_t text(context_.memory);
      const result_t result = ToTransformedText(*transformator, *value, text);
      if (Failed(result)) return result;
      stored = KeyValue::OfText(text::ToWide(text));
    } else {
      stored = ToRegistryValue(*value);
    }
    return stored ? ToResult(key_.SetValue(wide, std::move(*stored)), eFileNotFound) : sOk;
  });
}

result_t RegistryNode::GetValue(std::uint32_t index, variant_t* value,
                                IValueTransformator* transformator) {
  return Run([&] {
    std::u16string name;
    const Error error = key_.GetValueName(index, &name);
    return error ? ToResult(error, eFileNotFound) : ReadValue(name, value, transformator);
  });
}

result_t RegistryNode::GetValue(const char* name, variant_t* value,
                                IValueTransformator* transformator) {
  return Run([&] {
    Check(name);
    return ReadValue(ToKeyText(name), value, transformator);
  });
}

result_t RegistryNode::ReadValue(std::u16string_view name, variant_t* value,
                                 IValueTransformator* transformator) const {
  Check(value && value->tag() != types::kVariantReference);
  const std::uint32_t kind = value->value_tag();
  if (!transformator && (kind == types::kVariantInterface || kind == types::kVariantRecord)) {
    return sOk;  // as SetValue, which stores none
  }
  KeyValue stored;
  if (const Error error = key_.GetValue(name, &stored)) return ToResult(error, eFileNotFound);
  if (!transformator) return ToResult(ReadRegistryValue(stored, value), eFileNotFound);
  if (stored.type != platform::kValueText) return Win32ErrorToResult(platform::kInvalidData);
  const string_t text = text::ToUtf8(stored.text());
  return transformator->FromText(text.c_str(), static_cast<std::uint32_t>(text.size()), value);
}

}  // namespace oxu
