/*
 * Presents an inner tree, where a value is a child node without values or nodes of its own, as a
 * storage that tells nodes and values apart. Calls on a node enter through Run, which locks the
 * mutex shared by all nodes of one root. They then look up a Child by index or name and read from
 * it, or wrap it in another adapter with HandOut. VisitChildren decides what is a node, what is a
 * value, and which number a list element gets. Count may keep its outcome in `caches_` for later
 * lookups, so ForgetChildren has to run before children are added or removed.
 */
#include "oxu/serialization/storage_serializer/free_storage_adapter.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include <oxu/runtime/exception.h>
#include <oxu/runtime/text/parse_decimal.h>

#include "oxu/serialization/storage/index_name.h"
#include "oxu/serialization/storage/node_key.h"
#include "oxu/serialization/walker/serializer_base.h"

namespace oxu {
namespace {

constexpr char kUniqueId[] = "unique_id";
constexpr char kElement[] = "item";
constexpr char kMark[] = "empty";

// With more children than that, they are remembered once they have been counted.
constexpr std::uint32_t kFewChildren = 31;

bool IsUniqueId(const char* name) { return std::strcmp(name, kUniqueId) == 0; }

// Of a list element; there is nothing else that an empty name could mean.
bool IsPosition(string_view_t name) { return name.empty() || IsIndexName(name); }

// XML storages name elements "item_0007" that have been added to them directly.
bool IsElement(string_view_t inner_name) {
  return inner_name == kElement ||
         (inner_name.starts_with("item_") && IsIndexName(inner_name.substr(5)));
}

// Unlike other storages, this one cuts names that are too long for the buffer.
result_t CutName(string_view_t name, char* buffer, std::uint32_t* size) {
  // Without a buffer the size includes the terminator, with one it doesn't: "abcdef" asks for 7,
  // while a buffer of 4 gets "abc" and the size 3. A size of 0 leaves the buffer untouched.
  if (!buffer) {
    *size = static_cast<std::uint32_t>(name.size()) + 1;
  } else if (*size > 0) {
    *size = std::min(*size - 1, static_cast<std::uint32_t>(name.size()));
    *std::copy_n(name.data(), *size, buffer) = '\0';
  }
  return sOk;
}

bool HasValue(IStorage& node, const char* name) {
  variant_t value;
  return Succeeded(node.GetValue(name, &value, nullptr));
}

// A child that holds a text under the empty name must report neither values nor nodes here, or
// VisitChildren won't take it for a value.
bool IsEmpty(IStorage& node) {
  std::uint32_t values = 0;
  std::uint32_t nodes = 0;
  ThrowIfFailed(node.GetValuesCount(&values));
  ThrowIfFailed(node.GetNodesCount(&nodes));
  return values == 0 && nodes == 0;
}

// An empty variant stands for taking the value away. The result is ignored, as the node may have
// no mark.
void RemoveMark(IStorage& node) {
  const variant_t nothing{};
  node.SetValue(kMark, &nothing, nullptr);
}

}  // namespace

// Makes the mutex that all nodes handed out below this root will share. Two roots over one inner
// node have different mutexes and don't lock each other out.
FreeStorageAdapter::FreeStorageAdapter(IServiceLocator* locator, ObjectPtr<IStorage> inner)
    : ObjectBase(locator),
      inner_(std::move(inner)),
      mutex_(std::make_shared<std::recursive_mutex>()) {}

// The options are copied, so a later SetOptions on `parent` doesn't reach this node. The caches
// start empty.
FreeStorageAdapter::FreeStorageAdapter(IServiceLocator* locator, const FreeStorageAdapter& parent,
                                       ObjectPtr<IStorage> inner, string_t name)
    : ObjectBase(locator),
      inner_(std::move(inner)),
      name_(std::move(name)),
      mutex_(parent.mutex_),
      options_(parent.options_) {}

// Holds the lock until the operation returns, also while a transformator runs. As the mutex is
// recursive, a transformator that calls back into this tree on the same thread doesn't block
// itself. Helpers such as Count throw when the inner node fails, so they have to be called from
// inside Guarded.
template <class Operation>
result_t FreeStorageAdapter::Run(Operation operation) {
  return Guarded(tracer(), "Free storage adapter:", [&] {
    const std::lock_guard lock(*mutex_);
    return operation();
  });
}

template <class Take>
void FreeStorageAdapter::VisitChildren(Kind kind, Take take) {
  std::uint32_t count = 0;
  ThrowIfFailed(inner_->GetNodesCount(&count));
  // A mark on a node that has children says that even the empty ones among them are nodes.
  const bool has_no_values = count > 0 && HasValue(*inner_, kMark);
  std::size_t elements = 0;
  for (std::uint32_t place = 0; place < count; ++place) {
    Child child{.place = place};
    ThrowIfFailed(inner_->GetNode(place, child.inner.Ref()));
    // Skipped children don't advance `elements`, so each kind is numbered by itself. Without a
    // mark, three children "item" that are a value, a node and a value become the values "0000"
    // and "0001" and the node "0000".
    if ((IsEmpty(*child.inner) && !has_no_values) != (kind == kValues)) continue;
    ThrowIfFailed(ReadNodeName(*inner_, place, &child.name));
    // The number comes from the order alone: "item_0007" becomes "0000" when it is the first
    // element of its kind.
    if (IsElement(child.name)) child.name = string_view_t(IndexName(elements++));
    if (take(std::move(child))) return;
  }
}

std::uint32_t FreeStorageAdapter::Count(Kind kind) {
  Cache& cache = caches_[kind];
  if (cache.is_built) return static_cast<std::uint32_t>(cache.children.size());
  std::uint32_t all = 0;
  ThrowIfFailed(inner_->GetNodesCount(&all));
  std::vector<Child> children;
  VisitChildren(kind, [&](Child child) {
    children.push_back(std::move(child));
    return false;
  });
  const auto count = static_cast<std::uint32_t>(children.size());
  // `all` counts both kinds: 30 nodes and 2 values make 32, which is enough to remember either.
  // Each kind is remembered only when it is counted itself.
  if (all > kFewChildren) cache = {.is_built = true, .children = std::move(children), .names = {}};
  return count;
}

// `child` must come in without an inner node, since that tells afterwards whether one was found.
// The cache is used but not built here, so without an earlier Count each call walks the children
// from the first.
bool FreeStorageAdapter::FindAt(Kind kind, std::uint32_t index, Child* child) {
  const Cache& cache = caches_[kind];
  if (cache.is_built) {
    if (index >= cache.children.size()) return false;
    *child = cache.children[index];
    return true;
  }
  VisitChildren(kind, [&](Child visited) {
    // For index 2, two children bring the index down to 0 and the third is taken.
    if (index-- > 0) return false;
    *child = std::move(visited);
    return true;
  });
  return child->inner != nullptr;
}

bool FreeStorageAdapter::FindElement(Kind kind, string_view_t name, Child* child) {
  const auto position = text::ParseDecimal<std::uint32_t>(name);
  if (!position && !name.empty()) return false;
  // Brings the number into the form that VisitChildren gives to elements, so "7" and "0007" both
  // look for "0007".
  const auto wanted = IndexName(position.value);
  Cache& cache = caches_[kind];
  if (cache.is_built) {
    const auto& children = cache.children;
    // The version can stay 0, because a change throws away the whole cache and `names` with it.
    const std::size_t found =
        cache.names.Find(string_view_t(wanted), 0, children.size(),
                         [&](std::size_t at) { return string_view_t(children[at].name); });
    if (found == npos) return false;
    *child = children[found];
    return true;
  }
  VisitChildren(kind, [&](Child visited) {
    if (visited.name != string_view_t(wanted)) return false;
    *child = std::move(visited);
    return true;
  });
  return child->inner != nullptr;
}

// Whatever else has a name is left to the inner node, which may know it in another form.
result_t FreeStorageAdapter::Find(Kind kind, const char* name, Child* child) {
  const result_t missing = kind == kNodes ? ePathNotFound : eFileNotFound;
  if (IsPosition(name)) return FindElement(kind, name, child) ? sOk : missing;
  // `name` and `place` of the child stay unset on this way, so a node handed out from it answers
  // with the inner node's own name.
  const result_t result = inner_->GetNode(name, child->inner.Ref());
  if (Failed(result)) return IsAbsent(result) ? missing : result;
  // Without marks a new node looks just like a value, so a lookup of nodes has to accept whatever
  // has the name.
  const bool takes_all = kind == kNodes && (options_ & kFreeStorageNoMarks);
  // The kind is only compared once the cache is built. Before that, a child is found by its name
  // whether it is asked for as a node or as a value.
  if (!caches_[kind].is_built || takes_all) return sOk;
  return IsEmpty(*child->inner) == (kind == kValues) ? sOk : missing;
}

void FreeStorageAdapter::ForgetChildren() {
  for (Cache& cache : caches_) cache = {};
}

bool FreeStorageAdapter::HasUniqueId() { return HasValue(*inner_, kUniqueId); }

// When there is a "unique_id" it takes index 0 and moves the others up by one, so index 3 means
// value child 2.
bool FreeStorageAdapter::FindValueAt(std::uint32_t index, Child* child) {
  if (!HasUniqueId()) return FindAt(kValues, index, child);
  if (index > 0) return FindAt(kValues, index - 1, child);
  *child = {.name = kUniqueId, .inner = inner_};
  return true;
}

// The new adapter takes over the child's name, because a list element can't tell its number from
// the inner node. `*node` is only written on success, and its reference then belongs to the
// caller.
result_t FreeStorageAdapter::HandOut(Child child, IStorage** node) {
  ObjectPtr<FreeStorageAdapter> object;
  const result_t result = Object<FreeStorageAdapter>::CreateInstance(
      GetServiceLocator(), object, *this, std::move(child.inner), std::move(child.name));
  if (Succeeded(result)) *node = object.relinquish();
  return result;
}

// Before anything is added to a node, it loses its mark.
result_t FreeStorageAdapter::AddInner(const char* name, ObjectPtr<IStorage>& child) {
  ForgetChildren();
  // If the mark stayed, VisitChildren would list a value that is added here among the nodes.
  RemoveMark(*inner_);
  // The number in a position name isn't used: a list element is added as "item", and its place
  // among its kind gives it a number.
  return inner_->AddNode(IsPosition(name) ? kElement : name, child.Ref());
}

result_t FreeStorageAdapter::AddNode(const char* name, IStorage** node) {
  return Run([&] {
    if (!name || !node) return eInvalidArgument;
    Child child{.name = name};
    const result_t result = AddInner(name, child.inner);
    if (Failed(result)) return result;
    // A new node has neither values nor nodes, so without the mark its parent would list it as a
    // value.
    if (!(options_ & kFreeStorageNoMarks)) {
      const variant_t mark = std::int32_t{1};
      child.inner->SetValue(kMark, &mark, nullptr);
    }
    return HandOut(std::move(child), node);
  });
}

// `place` counts all inner children, nodes and values alike, and is not the number in an element's
// name.
result_t FreeStorageAdapter::Remove(std::uint32_t place) {
  ObjectPtr<IStorageNodeRemover> remover;
  if (Succeeded(oxu::QueryInterface(inner_.get(), remover))) return remover->RemoveNode(place);

  // By its name only the first of several can be removed.
  string_t name;
  string_t other;
  result_t result = ReadNodeName(*inner_, place, &name);
  for (std::uint32_t before = 0; Succeeded(result) && before < place; ++before) {
    result = ReadNodeName(*inner_, before, &other);
    // Of two children "item", the one at place 0 can be removed this way, while place 1 gives
    // eNotSupported.
    if (name == other) return eNotSupported;
  }
  return Failed(result) ? result : inner_->RemoveNode(name.c_str());
}

result_t FreeStorageAdapter::RemoveNode(const char* name) {
  return Run([&] {
    if (!name) return eInvalidArgument;
    ForgetChildren();  // what others have changed must not lead to another child
    if (!IsPosition(name)) return inner_->RemoveNode(name);
    Child child;
    // With the caches dropped, FindElement walks the inner node again and `place` is current. If a
    // value and then a node are both "item", the node "0000" is at place 1.
    return FindElement(kNodes, name, &child) ? Remove(child.place) : ePathNotFound;
  });
}

result_t FreeStorageAdapter::GetNode(std::uint32_t index, IStorage** node) {
  return Run([&] {
    if (!node) return eInvalidArgument;
    Child child;
    if (FindAt(kNodes, index, &child)) return HandOut(std::move(child), node);
    // An index past the end gives ePathNotFound once the nodes are remembered, and eFileNotFound
    // before that.
    return caches_[kNodes].is_built ? ePathNotFound : eFileNotFound;
  });
}

result_t FreeStorageAdapter::GetNode(const char* name, IStorage** node) {
  return Run([&] {
    if (!name || !node) return eInvalidArgument;
    Child child;
    const result_t result = Find(kNodes, name, &child);
    return Failed(result) ? result : HandOut(std::move(child), node);
  });
}

result_t FreeStorageAdapter::GetName(char* buffer, std::uint32_t* size) {
  return Run([&] {
    if (!size) return eInvalidArgument;
    // A name kept here is cut to fit, while for an empty one the inner node decides what a small
    // buffer means.
    return name_.empty() ? inner_->GetName(buffer, size) : CutName(name_, buffer, size);
  });
}

result_t FreeStorageAdapter::GetNodesCount(std::uint32_t* count) {
  return Run([&] {
    if (!count) return eInvalidArgument;
    *count = Count(kNodes);
    return sOk;
  });
}

result_t FreeStorageAdapter::GetNodeName(std::uint32_t index, char* buffer, std::uint32_t* size) {
  return Run([&] {
    if (!size) return eInvalidArgument;
    Child child;
    if (FindAt(kNodes, index, &child)) return CutName(child.name, buffer, size);
    return caches_[kNodes].is_built ? ePathNotFound : eFileNotFound;
  });
}

// Has to agree with FindValueAt: four value children and a "unique_id" make 5.
result_t FreeStorageAdapter::GetValuesCount(std::uint32_t* count) {
  return Run([&] {
    if (!count) return eInvalidArgument;
    *count = Count(kValues) + HasUniqueId();
    return sOk;
  });
}

result_t FreeStorageAdapter::GetValueName(std::uint32_t index, char* buffer, std::uint32_t* size) {
  return Run([&] {
    if (!size) return eInvalidArgument;
    Child child;
    return FindValueAt(index, &child) ? CutName(child.name, buffer, size) : eFileNotFound;
  });
}

result_t FreeStorageAdapter::SetValue(const char* name, const variant_t* value,
                                      IValueTransformator* transformator) {
  return Run([&] {
    if (!name || !value) return eInvalidArgument;
    // "unique_id" is stored in the inner node itself. Any other name becomes a child whose own
    // text, under the empty name, is the value.
    if (IsUniqueId(name)) {
      RemoveMark(*inner_);
      return inner_->SetValue(name, value, transformator);
    }
    ObjectPtr<IStorage> child;
    result_t result = AddInner(name, child);
    if (Failed(result)) return result;
    result = child->SetValue("", value, transformator);
    // A child whose value couldn't be stored is taken away again, except when the result is one
    // that IsAbsent accepts.
    if (Failed(result) && !IsAbsent(result)) {
      std::uint32_t count = 0;
      // Relies on the inner node adding children at the end, so that the new one is the last. The
      // caller gets the error of the store even if this removal fails too.
      if (Succeeded(inner_->GetNodesCount(&count)) && count > 0) Remove(count - 1);
    }
    return result;
  });
}

result_t FreeStorageAdapter::GetValue(std::uint32_t index, variant_t* value,
                                      IValueTransformator* transformator) {
  return Run([&] {
    Child child;
    if (!FindValueAt(index, &child)) return eFileNotFound;
    // FindValueAt answers with this node itself for "unique_id", and with a child for all other
    // values.
    const char* const name = child.inner == inner_ ? kUniqueId : "";
    return child.inner->GetValue(name, value, transformator);
  });
}

result_t FreeStorageAdapter::GetValue(const char* name, variant_t* value,
                                      IValueTransformator* transformator) {
  return Run([&] {
    if (!name) return eInvalidArgument;
    // An empty name means this node's own text here, not a list element as it would in Find.
    if (!*name || IsUniqueId(name)) return inner_->GetValue(name, value, transformator);
    Child child;
    const result_t result = Find(kValues, name, &child);
    return Failed(result) ? result : child.inner->GetValue("", value, transformator);
  });
}

result_t FreeStorageAdapter::Flush() {
  return Run([&] { return inner_->Flush(); });
}

result_t FreeStorageAdapter::GetPosition(std::uint32_t* line, std::uint32_t* column) {
  return Run([&] {
    ObjectPtr<IStoragePosition> position;
    if (Failed(oxu::QueryInterface(inner_.get(), position))) return eNotImplemented;
    return position->GetPosition(line, column);
  });
}

result_t FreeStorageAdapter::GetValuePosition(const char* name, std::uint32_t* line,
                                              std::uint32_t* column) {
  return Run([&] {
    if (!name) return eInvalidArgument;
    Child child;
    ObjectPtr<IStoragePosition> position;
    if (IsUniqueId(name)) {
      if (Failed(oxu::QueryInterface(inner_.get(), position))) return eNotImplemented;
      return position->GetValuePosition(name, line, column);
    }
    const result_t result = Find(kValues, name, &child);
    if (Failed(result)) return result;
    if (Failed(oxu::QueryInterface(child.inner.get(), position))) return eNotImplemented;
    // The value is a node of the inner tree, so its position is that node's own.
    return position->GetPosition(line, column);
  });
}

result_t FreeStorageAdapter::GetOptions(std::uint32_t* options) {
  return Run([&] {
    if (!options) return eInvalidArgument;
    *options = options_;
    return sOk;
  });
}

// Applies to this node and to those handed out from it afterwards.
result_t FreeStorageAdapter::SetOptions(std::uint32_t options) {
  return Run([&] {
    options_ = options;
    return sOk;
  });
}

result_t FreeStorageAdapterFactory::CreateAdapter(IStorage* node, IStorage** out) {
  if (!node || !out) return eInvalidArgument;
  ObjectPtr<FreeStorageAdapter> root;
  const result_t result = Object<FreeStorageAdapter>::CreateInstance(GetServiceLocator(), root,
                                                                     ObjectPtr<IStorage>(node));
  // `*out` stays as it was when the root can't be made.
  if (Succeeded(result)) *out = root.relinquish();
  return result;
}

}  // namespace oxu
