#include "platform/key_tree/key_tree.h"

#include <locale.h>
#include <wctype.h>

#include <cstring>
#include <deque>
#include <mutex>
#include <utility>

#include <oxu/runtime/text/ascii.h>

#include "platform/files/whole_file.h"
#include "platform/key_tree/key_node.h"
#include "platform/key_tree/key_text.h"
#include "platform/process/process_wide.h"
#include "platform/threads/event.h"

namespace oxu::platform {
namespace {

constexpr std::size_t kLongestKeyName = 255;
constexpr std::size_t kLongestValueName = 16383;
constexpr std::size_t kDeepestLevel = 512;

// A forked process keeps all nodes, but not who had them locked.
struct TreeLock : std::mutex {};
struct SavingLock : std::mutex {};  // else an older state could replace a newer one

// Never destroyed: threads of the host may use it until the process ends.
KeyRoots& TheTree() {
  static KeyRoots& tree = *new KeyRoots;
  return tree;
}

// Takes the next name off a path; an empty one at its end.
std::u16string_view TakeName(std::u16string_view* path) {
  while (path->starts_with(u'\\')) path->remove_prefix(1);
  const std::u16string_view name = path->substr(0, path->find(u'\\'));
  path->remove_prefix(name.size());
  return name;
}

bool IsNewPathValid(const KeyNode& from, std::u16string_view path) {
  std::size_t level = 0;
  for (const KeyNode* key = &from; key->parent; key = key->parent) ++level;
  for (;;) {
    const std::u16string_view name = TakeName(&path);
    if (name.empty()) return true;
    const auto is_control = [](char16_t unit) { return unit < u' '; };
    if (++level > kDeepestLevel || name.size() > kLongestKeyName ||
        std::any_of(name.begin(), name.end(), is_control)) {
      return false;
    }
  }
}

std::shared_ptr<KeyNode> FindKey(std::shared_ptr<KeyNode> from, std::u16string_view path) {
  while (from) {
    const std::u16string_view name = TakeName(&path);
    if (name.empty()) break;
    from = from->keys.Find(name);
  }
  return from;
}

}  // namespace

struct KeyWatch {
  KeyWatch(std::shared_ptr<KeyNode> of, bool subkeys, std::uint32_t kinds)
      : key(std::move(of)), with_subkeys(subkeys), changes(kinds) {
    key->watches.push_back(this);
  }
  ~KeyWatch() {
    const std::lock_guard guard(ProcessWide<TreeLock>());
    std::erase(key->watches, this);
  }

  const std::shared_ptr<KeyNode> key;
  const bool with_subkeys;
  const std::uint32_t changes;
  Event changed{Event::kAutoReset};
};

namespace {

void TellWatches(const KeyNode& key, std::uint32_t change) {
  for (const KeyNode* at = &key; at; at = at->parent) {
    for (KeyWatch* const watch : at->watches) {
      if ((watch->changes & change) && (at == &key || watch->with_subkeys)) watch->changed.Set();
    }
  }
}

void MarkDeleted(KeyNode& key) {
  for (const auto& below : key.keys) MarkDeleted(*below);
  key.deleted = true;
  key.parent = nullptr;
  for (KeyWatch* const watch : key.watches) watch->changed.Set();
}

void RemoveKey(KeyNode& parent, const std::shared_ptr<KeyNode>& key) {
  parent.keys.Remove(key);
  MarkDeleted(*key);
  TellWatches(parent, kKeyChangeNames);
}

// A key that stays while the registry is loaded, and what it is going to hold.
struct Replacement {
  KeyNode& key;
  NamedList<NamedValue>& values;
  NamedList<KeyNode> keys;
};

// What makes `key` equal to `wanted`, the lower keys first. Changes neither.
void Plan(KeyNode& key, KeyNode& wanted, std::deque<Replacement>* plan) {
  NamedList<KeyNode> keys;
  for (const auto& below : wanted.keys) {
    const auto there = key.keys.Find(below->name);
    if (there) Plan(*there, *below, plan);
    keys.Add(there ? there : below);
  }
  plan->push_back({key, wanted.values, std::move(keys)});
}

void Replace(Replacement& replacement) noexcept {
  auto& [key, values, keys] = replacement;
  const auto same = [](const auto& a, const auto& b) { return *a == *b; };
  if (!std::equal(key.values.begin(), key.values.end(), values.begin(), values.end(), same)) {
    key.values.Swap(values);
    TellWatches(key, kKeyChangeValues);
  }

  key.keys.Swap(keys);
  bool has_new_names = false;
  for (const auto& former : keys) former->parent = nullptr;
  for (const auto& below : key.keys) {
    has_new_names |= below->parent != nullptr;
    below->parent = &key;
  }
  for (const auto& former : keys) {
    if (former->parent) continue;
    MarkDeleted(*former);
    has_new_names = true;
  }
  if (has_new_names) TellWatches(key, kKeyChangeNames);
}

}  // namespace

std::u16string FoldCase(std::u16string_view name) {
  // The host's own locale has no say in it.
  static const locale_t unicode = newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);
  std::u16string folded(name);
  for (char16_t& unit : folded) {
    if (unit < 0x80) {
      unit = text::ToUpperAscii(unit);
    } else if (unicode) {
      const wint_t upper = towupper_l(unit, unicode);
      if (upper < 0x10000) unit = static_cast<char16_t>(upper);
    }
  }
  return folded;
}

KeyRoots::KeyRoots() {
  for (auto& root : roots_) root = std::make_shared<KeyNode>();
}

Error MakeKey(std::shared_ptr<KeyNode> from, std::u16string_view path,
              std::shared_ptr<KeyNode>* key) {
  if (!IsNewPathValid(*from, path)) return kInvalidName;
  // What is new is put together first and hung up last.
  KeyNode* parent = nullptr;
  std::shared_ptr<KeyNode> top;
  for (;;) {
    const std::u16string_view name = TakeName(&path);
    if (name.empty()) break;
    std::shared_ptr<KeyNode> next = from->keys.Find(name);
    if (!next) {
      next = std::make_shared<KeyNode>();
      next->name = name;
      next->parent = from.get();
      if (top) {
        from->keys.Add(next);
      } else {
        parent = from.get();
        top = next;
      }
    }
    from = std::move(next);
  }
  if (top) {
    parent->keys.Add(top);
    TellWatches(*parent, kKeyChangeNames);
  }
  *key = std::move(from);
  return kNoError;
}

Error SetValueOf(KeyNode& key, std::u16string_view name, KeyValue value) {
  if (name.size() > kLongestValueName || name.find(u'\0') != name.npos) return kInvalidName;
  if (const auto there = key.values.Find(name)) {
    // Who watches a key and puts its values right must not wake up by that for ever.
    if (there->value == value) return kNoError;
    there->value = std::move(value);
  } else {
    key.values.Add(
        std::make_shared<NamedValue>(NamedValue{std::u16string(name), std::move(value)}));
  }
  TellWatches(key, kKeyChangeValues);
  return kNoError;
}

KeyValue KeyValue::OfText(std::u16string_view text, std::uint32_t type) {
  const auto* const bytes = reinterpret_cast<const std::uint8_t*>(text.data());
  return {type, {bytes, bytes + text.size() * sizeof(char16_t)}};
}

namespace {

template <class Number>
std::vector<std::uint8_t> BytesOf(Number number) {
  std::vector<std::uint8_t> bytes(sizeof number);
  std::memcpy(bytes.data(), &number, sizeof number);
  return bytes;
}

}  // namespace

KeyValue KeyValue::OfNumber(std::uint32_t number) { return {kValueUint32, BytesOf(number)}; }
KeyValue KeyValue::OfNumber(std::uint64_t number) { return {kValueUint64, BytesOf(number)}; }

bool KeyValue::IsText() const {
  return type == kValueText || type == kValueExpandableText || type == kValueTexts;
}

std::u16string KeyValue::characters() const {
  std::u16string text(data.size() / sizeof(char16_t), u'\0');
  std::copy_n(data.data(), text.size() * sizeof(char16_t),
              reinterpret_cast<std::uint8_t*>(text.data()));
  return text;
}

std::u16string KeyValue::text() const {
  std::u16string text = characters();
  if (text.ends_with(u'\0')) text.pop_back();
  return text;
}

Key::Key(KeyRoot root, KeyView view) : Key(TheTree().Get(view, root), kKeyReadWrite) {}

Key::Key(std::shared_ptr<KeyNode> node, std::uint32_t access)
    : node_(std::move(node)), access_(access) {}

template <class Operation>
Error Key::Enter(std::uint32_t needed_access, Operation operation) const {
  if (!node_) return kInvalidHandle;
  const std::lock_guard guard(ProcessWide<TreeLock>());
  if (node_->deleted) return kKeyDeleted;
  if ((access_ & needed_access) != needed_access) return kAccessDenied;
  return operation();
}

Error Key::Open(std::u16string_view path, std::uint32_t access, Key* key) const {
  std::shared_ptr<KeyNode> found;
  const Error error = Enter(0, [&] {
    found = FindKey(node_, path);
    return found ? kNoError : kFileNotFound;
  });
  if (!error) *key = Key(std::move(found), access);
  return error;
}

Error Key::Create(std::u16string_view path, std::uint32_t access, Key* key) const {
  std::shared_ptr<KeyNode> found;
  const Error error = Enter(0, [&] {
    found = FindKey(node_, path);
    if (found) return kNoError;
    if (!(access_ & kKeyCreateSubKey)) return kAccessDenied;
    return MakeKey(node_, path, &found);
  });
  if (!error) *key = Key(std::move(found), access);
  return error;
}

Error Key::Delete(std::u16string_view path) const {
  return Enter(0, [&] {
    const std::shared_ptr<KeyNode> key = FindKey(node_, path);
    if (!key) return kFileNotFound;
    if (!key->parent || key->keys.size() > 0) return kAccessDenied;
    RemoveKey(*key->parent, key);
    return kNoError;
  });
}

Error Key::GetCounts(std::size_t* keys, std::size_t* values) const {
  return Enter(kKeyQueryValue, [&] {
    *keys = node_->keys.size();
    *values = node_->values.size();
    return kNoError;
  });
}

Error Key::GetKeyName(std::size_t index, std::u16string* name) const {
  return Enter(kKeyEnumerateSubKeys, [&] {
    if (index >= node_->keys.size()) return kNoMoreItems;
    *name = node_->keys[index]->name;
    return kNoError;
  });
}

Error Key::GetValueName(std::size_t index, std::u16string* name) const {
  return Enter(kKeyQueryValue, [&] {
    if (index >= node_->values.size()) return kNoMoreItems;
    *name = node_->values[index]->name;
    return kNoError;
  });
}

Error Key::GetValue(std::u16string_view name, KeyValue* value) const {
  return Enter(kKeyQueryValue, [&] {
    const auto found = node_->values.Find(name);
    if (!found) return kFileNotFound;
    *value = found->value;
    return kNoError;
  });
}

Error Key::SetValue(std::u16string_view name, KeyValue value) const {
  return Enter(kKeySetValue, [&] { return SetValueOf(*node_, name, std::move(value)); });
}

Error Key::DeleteValue(std::u16string_view name) const {
  return Enter(kKeySetValue, [&] {
    const auto found = node_->values.Find(name);
    if (!found) return kFileNotFound;
    node_->values.Remove(found);
    TellWatches(*node_, kKeyChangeValues);
    return kNoError;
  });
}

Error Key::Watch(bool with_subkeys, std::uint32_t changes, std::shared_ptr<Waitable>* watch) const {
  std::shared_ptr<KeyWatch> made;
  const Error error = Enter(kKeyNotify, [&] {
    made = std::make_shared<KeyWatch>(node_, with_subkeys, changes);
    return kNoError;
  });
  if (!error) *watch = {made, &made->changed};
  return error;
}

Error LoadKeys(std::u16string_view path) {
  std::string text;
  if (const Error error = ReadWholeFile(path, &text)) return error;
  KeyRoots wanted;
  if (const Error error = ReadKeyText(text, &wanted)) return error;
  std::deque<Replacement> plan;
  const std::lock_guard guard(ProcessWide<TreeLock>());
  TheTree().ForEach([&](KeyView view, KeyRoot root) {
    Plan(*TheTree().Get(view, root), *wanted.Get(view, root), &plan);
  });
  for (Replacement& replacement : plan) Replace(replacement);
  return kNoError;
}

Error SaveKeys(std::u16string_view path) {
  const std::lock_guard saving(ProcessWide<SavingLock>());
  std::string text;
  {
    const std::lock_guard guard(ProcessWide<TreeLock>());
    text = WriteKeyText(TheTree());
  }
  return ReplaceFile(path, text);
}

}  // namespace oxu::platform
