/*
 * Builds a tree in which each node owns its children. Creating a child climbs to the root for the
 * maker, and closing a node removes it from its parent's list, which destroys it and everything
 * below it.
 */
#include "support/varnel/fake_varnel.h"

#include <cstdlib>
#include <cstring>

namespace oxu::varnel {
namespace {

tERROR CopyText(tTextBuffer* buffer, const void* text, std::uint32_t size, std::uint32_t) {
  buffer->length = size / sizeof(char16_t);
  buffer->capacity = buffer->length + 1;
  // The old data must be null or come from malloc or realloc, and heapFree releases it. A size of
  // 4 bytes gives length 2, capacity 3 and a block of 6 bytes.
  buffer->data = static_cast<char16_t*>(std::realloc(buffer->data, size + sizeof(char16_t)));
  if (size != 0) std::memcpy(buffer->data, text, size);
  buffer->data[buffer->length] = 0;
  return errOK;
}

}  // namespace

tERROR CopyOut(const std::string& value, void* buffer, std::uint32_t size, std::uint32_t* length) {
  if (length) *length = static_cast<std::uint32_t>(value.size());
  if (!buffer) return errOK;
  // Nothing is copied in part, but the length already tells the size needed.
  if (size < value.size()) return errBUFFER_TOO_SMALL;
  value.copy(static_cast<char*>(buffer), value.size());
  return errOK;
}

tERROR FakeNode::CreateChild(cObject** child, tIID iid, tPID pid) {
  const FakeNode* root = this;
  while (root->parent_) root = root->parent_;
  const auto maker = root->makers_.find({iid, pid});
  if (maker == root->makers_.end()) return errNOT_FOUND;
  FakeNode& node = *children.emplace_back(maker->second());
  // Set after the maker has returned, so a constructor cannot see its parent.
  node.parent_ = this;
  node.kind_ = {iid, pid};
  *child = node.object();
  return errOK;
}

tERROR FakeNode::FindChild(cObject** child, tIID iid, tPID pid) {
  for (const std::unique_ptr<FakeNode>& node : children) {
    if (node->kind_ != std::pair(iid, pid)) continue;
    *child = node->object();
    return errOK;
  }
  return errNOT_FOUND;
}

tERROR FakeNode::Close() {
  // This destroys the object itself, so no member may be used afterwards. A root has no parent and
  // stays.
  if (parent_) parent_->children.remove_if([this](const auto& node) { return node.get() == this; });
  return errOK;
}

tERROR FakeNode::ReadProperty(tPROPID id, void* buffer, std::uint32_t size,
                              std::uint32_t* length) const {
  const auto found = properties.find(id);
  if (found == properties.end()) return errPROPERTY_NOT_FOUND;
  return CopyOut(found->second, buffer, size, length);
}

result_t FakeRoot::GetGRoot(cRoot** root) {
  *root = this;
  return sOk;
}

tERROR FakeRoot::ResolveImportFunc(void (**function)(), tPID pid, std::uint32_t id) {
  // The braces below check the function's signature before the cast erases it.
  if (pid != PID_STRING || id != FID_COPY_TEXT) return errNOT_FOUND;
  *function = reinterpret_cast<void (*)()>(tCopyText{CopyText});
  return errOK;
}

tERROR FakeRoot::heapFree(void* block) {
  std::free(block);
  return errOK;
}

}  // namespace oxu::varnel
