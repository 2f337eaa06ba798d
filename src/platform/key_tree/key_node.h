// What the tree of key_tree.h is made of, for the sources of this folder only.
#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <deque>
#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "platform/key_tree/key_tree.h"

namespace oxu::platform {

// Names that differ only in their case become the same.
std::u16string FoldCase(std::u16string_view name);

// Things with different names, in the order in which they came.
template <class T>
class NamedList {
 public:
  std::size_t size() const { return things_.size(); }
  const std::shared_ptr<T>& operator[](std::size_t index) const { return things_[index]; }
  auto begin() const { return things_.begin(); }
  auto end() const { return things_.end(); }

  // Null when there is none.
  std::shared_ptr<T> Find(std::u16string_view name) const {
    const auto found = by_name_.find(FoldCase(name));
    return found == by_name_.end() ? nullptr : found->second;
  }

  // Its name must be a new one.
  void Add(const std::shared_ptr<T>& thing) {
    const auto added = by_name_.emplace(FoldCase(thing->name), thing).first;
    try {
      things_.push_back(thing);
    } catch (...) {
      by_name_.erase(added);
      throw;
    }
  }

  // After an exception nothing has changed.
  void Remove(const std::shared_ptr<T>& thing) {
    by_name_.erase(FoldCase(thing->name));
    things_.erase(std::find(things_.begin(), things_.end(), thing));
  }

  void Swap(NamedList& other) noexcept {
    things_.swap(other.things_);
    by_name_.swap(other.by_name_);
  }

 private:
  std::deque<std::shared_ptr<T>> things_;
  std::unordered_map<std::u16string, std::shared_ptr<T>> by_name_;
};

struct NamedValue {
  std::u16string name;
  KeyValue value;

  bool operator==(const NamedValue&) const = default;
};

struct KeyWatch;

struct KeyNode {
  std::u16string name;
  KeyNode* parent = nullptr;  // null for a root and for a deleted key
  bool deleted = false;
  NamedList<NamedValue> values;
  NamedList<KeyNode> keys;
  std::vector<KeyWatch*> watches;
};

// All trees, by view and root.
class KeyRoots {
 public:
  static constexpr std::size_t kCount = 7;  // of KeyRoot

  KeyRoots();

  const std::shared_ptr<KeyNode>& Get(KeyView view, KeyRoot root) const {
    return roots_[static_cast<std::size_t>(view) * kCount + static_cast<std::size_t>(root)];
  }
  template <class Visitor>
  static void ForEach(Visitor visit) {
    for (const KeyView view : {KeyView::k64Bit, KeyView::k32Bit}) {
      for (std::size_t root = 0; root < kCount; ++root) visit(view, static_cast<KeyRoot>(root));
    }
  }

 private:
  std::array<std::shared_ptr<KeyNode>, 2 * kCount> roots_;
};

// Both tell those who watch. They assume that nobody else uses the tree meanwhile.
Error MakeKey(std::shared_ptr<KeyNode> from, std::u16string_view path,
              std::shared_ptr<KeyNode>* key);
Error SetValueOf(KeyNode& key, std::u16string_view name, KeyValue value);

}  // namespace oxu::platform
