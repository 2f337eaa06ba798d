// The registry of this process: keys that hold typed values and further keys. It begins empty; the
// host fills it, or loads it from a file. The 32-bit view is a tree of its own.
//
//   Key settings;
//   KeyValue server;
//   Error error = Key(KeyRoot::kCurrentUser).Open(u"Software\\Proxy", kKeyRead, &settings);
//   if (!error) error = settings.GetValue(u"Server", &server);
//   if (!error && server.type == kValueText) Connect(server.text());
//
// Names are found whatever their case, and kept as they were typed. A path names keys one below the
// other, with "\" between them. Any thread may do anything at any time, and each operation happens
// as a whole.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include <oxu/runtime/key_change.h>

#include "platform/errors/error.h"
#include "platform/threads/waitable.h"

namespace oxu::platform {

enum class KeyRoot {
  kClassesRoot,
  kCurrentUser,
  kLocalMachine,
  kUsers,
  kPerformanceData,
  kCurrentConfig,
  kDynData,
};

// A 32-bit program sees keys of its own.
enum class KeyView { k64Bit, k32Bit };

// What a key is opened for.
enum KeyAccess : std::uint32_t {
  kKeyQueryValue = 0x1,
  kKeySetValue = 0x2,
  kKeyCreateSubKey = 0x4,
  kKeyEnumerateSubKeys = 0x8,
  kKeyNotify = 0x10,
  kKeyReadControl = 0x20000,

  kKeyRead = kKeyReadControl | kKeyQueryValue | kKeyEnumerateSubKeys | kKeyNotify,
  kKeyReadWrite = kKeyRead | kKeySetValue | kKeyCreateSubKey,
};

enum KeyValueType : std::uint32_t {
  kValueNone = 0,
  kValueText = 1,
  kValueExpandableText = 2,  // with variables between percent signs
  kValueBinary = 3,
  kValueUint32 = 4,
  kValueTexts = 7,  // each with a terminator, and one more at the end
  kValueUint64 = 11,
};

// Texts are UTF-16 and normally end with their terminator, numbers begin with their lowest byte.
struct KeyValue {
  std::uint32_t type = kValueNone;
  std::vector<std::uint8_t> data;

  // With no terminator but those that `text` has.
  static KeyValue OfText(std::u16string_view text, std::uint32_t type = kValueText);
  static KeyValue OfNumber(std::uint32_t number);
  static KeyValue OfNumber(std::uint64_t number);

  bool IsText() const;
  std::u16string characters() const;  // all of the data
  std::u16string text() const;        // without the terminator at its end

  bool operator==(const KeyValue&) const = default;
};

struct KeyNode;

// An open key, or none. What is missing is kFileNotFound, an index past the end kNoMoreItems, and
// an operation that the key was not opened for kAccessDenied. After the key has been deleted all of
// them answer kKeyDeleted.
class Key {
 public:
  Key() = default;                                             // kInvalidHandle for everything
  explicit Key(KeyRoot root, KeyView view = KeyView::k64Bit);  // opened for everything

  // An empty path opens the same key again. `*key` may be this one.
  Error Open(std::u16string_view path, std::uint32_t access, Key* key) const;
  // Opens the key too when there is one, and makes those on the way to it. kInvalidName for a name
  // that is longer than 255 characters or has control characters, and for the 513th level.
  Error Create(std::u16string_view path, std::uint32_t access, Key* key) const;
  // kAccessDenied for a root, and for a key with others below it.
  Error Delete(std::u16string_view path) const;

  Error GetCounts(std::size_t* keys, std::size_t* values) const;
  // In the order in which they came.
  Error GetKeyName(std::size_t index, std::u16string* name) const;
  Error GetValueName(std::size_t index, std::u16string* name) const;

  // The empty name is that of the key's own value.
  Error GetValue(std::u16string_view name, KeyValue* value) const;
  Error SetValue(std::u16string_view name, KeyValue value) const;
  Error DeleteValue(std::u16string_view name) const;

  // Makes something to wait for, which is signalled once after changes of the given kinds
  // (KeyChange): of this key, or of those below it too. It lasts as long as it is held; the end of
  // the key is a change of every kind.
  Error Watch(bool with_subkeys, std::uint32_t changes, std::shared_ptr<Waitable>* watch) const;

 private:
  Key(std::shared_ptr<KeyNode> node, std::uint32_t access);

  template <class Operation>
  Error Enter(std::uint32_t needed_access, Operation operation) const;

  std::shared_ptr<KeyNode> node_;
  std::uint32_t access_ = 0;
};

// The file is text, of the form that registry editors export; see key_text.h.

// Makes the whole registry what the file says, at once. Keys that stay are still open, and those
// who watch them hear only of what is different. After a failure nothing has changed; kInvalidData
// for a file of another form.
Error LoadKeys(std::u16string_view path);

// Never leaves half a file.
Error SaveKeys(std::u16string_view path);

}  // namespace oxu::platform
