/*
 * Tests a tree of registry keys that the whole process shares, through key handles and through the
 * text files that LoadKeys and SaveKeys exchange with it. Loading makes the tree match the file:
 * keys that the file lacks are deleted, while handles and watches on those it names stay valid.
 * The tests cover names, errors, notifications, round trips, malformed input, failing memory, a
 * full file and concurrent use. Many compare saved text, since equal trees are expected to save as
 * equal files.
 */
#include "platform/key_tree/key_tree.h"

#include <gtest/gtest.h>
#include <sys/resource.h>

#include <atomic>
#include <functional>
#include <new>
#include <string>
#include <thread>
#include <vector>

#include "support/failing_memory/failing_memory.h"
#include "support/temporary_folder.h"

namespace oxu::platform {
namespace {

using namespace std::string_view_literals;
using Names = std::vector<std::u16string>;

// Starts each test by loading a file with nothing but a header, because keys of the shared tree
// would otherwise carry over from one test to the next.
class KeyTreeTest : public ::testing::Test {
 protected:
  KeyTreeTest() { EXPECT_EQ(Load(""), kNoError); }

  // Puts the header before the keys. Tests that bring a complete file, such as one just saved,
  // pass an empty header.
  Error Load(std::string_view keys,
             std::string_view header = "Windows Registry Editor Version 5.00\n") {
    return LoadKeys(folder.Write("keys", std::string(header).append(keys)));
  }
  std::string Save() {
    EXPECT_EQ(SaveKeys(folder.Name("saved")), kNoError);
    return folder.Read("saved");
  }
  // Also opens a key that exists already, which tests use to get a second handle or one with other
  // rights. A failure is only recorded, and the key returned is then not usable.
  static Key Make(std::u16string_view path, std::uint32_t access = kKeyReadWrite) {
    Key key;
    EXPECT_EQ(Key(KeyRoot::kCurrentUser).Create(path, access, &key), kNoError);
    return key;
  }
  // Gives the text without its terminator: a value stored as "b\0" is read as "b".
  static std::u16string TextAt(const Key& key, std::u16string_view name) {
    KeyValue value;
    EXPECT_EQ(key.GetValue(name, &value), kNoError);
    return value.text();
  }

  const Key user{KeyRoot::kCurrentUser};
  TemporaryFolder folder;
};

TEST_F(KeyTreeTest, FindsNamesWhateverTheirCaseAndKeepsThemAsTyped) {
  const Key key = Make(u"Software\\Änderung");
  EXPECT_EQ(key.SetValue(u"Größe", KeyValue::OfText(u"a\0"sv)), kNoError);
  // Differs from the first spelling only in case, also outside ASCII, so it must overwrite the
  // same value: the count stays 1, the text becomes "b" and the name stays as first typed.
  EXPECT_EQ(Make(u"SOFTWARE\\äNDERUNG").SetValue(u"GRÖßE", KeyValue::OfText(u"b\0"sv)), kNoError);

  std::size_t keys, values;
  EXPECT_EQ(key.GetCounts(&keys, &values), kNoError);
  EXPECT_EQ(values, 1u);
  EXPECT_EQ(TextAt(key, u"größe"), u"b");
  std::u16string name;
  EXPECT_EQ(key.GetValueName(0, &name), kNoError);
  EXPECT_EQ(name, u"Größe");
  EXPECT_EQ(Make(u"software").GetKeyName(0, &name), kNoError);
  EXPECT_EQ(name, u"Änderung");

  // The same path in the 32-bit view is a different key, which nobody has created here.
  Key other_view;
  EXPECT_EQ(Key(KeyRoot::kCurrentUser, KeyView::k32Bit).Open(u"Software", kKeyRead, &other_view),
            kFileNotFound);
}

TEST_F(KeyTreeTest, TellsWhatIsWrong) {
  const Key key = Make(u"a");
  Make(u"a\\b");
  const Key reader = Make(u"a", kKeyQueryValue);
  Key out;
  KeyValue value;
  std::u16string name;
  std::shared_ptr<Waitable> watch;
  std::u16string deep;
  // 512 levels are the most allowed below a root: from the root this path just fits, from "a" it
  // would end at level 513.
  for (int level = 0; level < 512; ++level) deep += u"\\x";

  EXPECT_EQ(Key().GetValue(u"v", &value), kInvalidHandle);
  EXPECT_EQ(key.Open(u"c", kKeyRead, &out), kFileNotFound);
  EXPECT_EQ(key.GetValue(u"v", &value), kFileNotFound);
  EXPECT_EQ(key.DeleteValue(u"v"), kFileNotFound);
  EXPECT_EQ(key.GetKeyName(1, &name), kNoMoreItems);
  EXPECT_EQ(key.GetValueName(0, &name), kNoMoreItems);
  EXPECT_EQ(key.Create(std::u16string(256, u'x'), kKeyRead, &out), kInvalidName);
  // Only the second part is wrong. The whole path has to be checked before "new" is created, which
  // the attempt to open it below confirms.
  EXPECT_EQ(key.Create(u"new\\a\nb", kKeyRead, &out), kInvalidName);
  EXPECT_EQ(key.Create(deep, kKeyRead, &out), kInvalidName);
  EXPECT_EQ(user.Create(deep, kKeyRead, &out), kNoError);
  EXPECT_EQ(key.Open(u"new", kKeyRead, &out), kFileNotFound) << "left over by a failed creation";

  // Rights belong to the handle and not to the key: the other handle to "a" may write, this one
  // may only query values.
  EXPECT_EQ(reader.SetValue(u"v", value), kAccessDenied);
  EXPECT_EQ(reader.Create(u"c", kKeyRead, &out), kAccessDenied);
  EXPECT_EQ(reader.GetKeyName(0, &name), kAccessDenied);
  EXPECT_EQ(reader.Watch(true, kKeyChangeNames, &watch), kAccessDenied);
  // Creating a key that exists merely opens it, so it needs no right to create.
  EXPECT_EQ(reader.Create(u"b", kKeyRead, &out), kNoError) << "is there already";

  // The order matters: "a" can go only after "a\b" has gone.
  EXPECT_EQ(user.Delete(u"a"), kAccessDenied) << "has a key below it";
  EXPECT_EQ(user.Delete(u""), kAccessDenied) << "a root";
  EXPECT_EQ(user.Delete(u"a\\b"), kNoError);
  EXPECT_EQ(user.Delete(u"a"), kNoError);
  EXPECT_EQ(user.Delete(u"a"), kFileNotFound);
  // The handle outlives its key and reports the deletion, unlike a handle that was never opened.
  EXPECT_EQ(key.SetValue(u"v", value), kKeyDeleted);
}

TEST_F(KeyTreeTest, WatchesHearOfTheChangesThatTheyAskedFor) {
  const Key top = Make(u"top");
  const Key below = Make(u"top\\below");
  std::shared_ptr<Waitable> own_values, all_values, all_names;
  ASSERT_EQ(top.Watch(false, kKeyChangeValues, &own_values), kNoError);
  ASSERT_EQ(top.Watch(true, kKeyChangeValues, &all_values), kNoError);
  ASSERT_EQ(top.Watch(true, kKeyChangeNames, &all_names), kNoError);
  // Polls without waiting. A successful wait also uses up the signal, so each call tells only what
  // happened since the one before, and several changes in between count as one.
  const auto heard = [&] {
    std::string who;
    if (own_values->Wait(0)) who += "own values ";
    if (all_values->Wait(0)) who += "all values ";
    if (all_names->Wait(0)) who += "all names ";
    return who;
  };

  EXPECT_EQ(top.SetValue(u"v", KeyValue::OfNumber(1u)), kNoError);
  EXPECT_EQ(top.SetValue(u"w", KeyValue::OfNumber(1u)), kNoError);
  EXPECT_EQ(heard(), "own values all values ");
  EXPECT_EQ(top.SetValue(u"v", KeyValue::OfNumber(1u)), kNoError);
  EXPECT_EQ(heard(), "") << "the value was the same";
  // The change is one level down, so only the watch on values that includes the keys below hears
  // it.
  EXPECT_EQ(below.SetValue(u"v", KeyValue::OfNumber(1u)), kNoError);
  EXPECT_EQ(heard(), "all values ");
  EXPECT_EQ(below.DeleteValue(u"v"), kNoError);
  EXPECT_EQ(heard(), "all values ");
  Make(u"top\\below\\x\\y");
  EXPECT_EQ(heard(), "all names ");
  // A key next to "top" is outside all three watches.
  Make(u"beside");
  EXPECT_EQ(heard(), "");
  // The file names the same key in other case and with the same two values, so no value changes.
  // It lacks "below", whose removal is a change of names.
  EXPECT_EQ(Load("[HKEY_CURRENT_USER\\Top]\n\"v\"=dword:1\n\"w\"=dword:1"), kNoError);
  EXPECT_EQ(heard(), "all names ");
  // An empty path deletes the key itself. That wakes every watch on it, whatever it asked for.
  EXPECT_EQ(top.Delete(u""), kNoError);
  EXPECT_EQ(heard(), "own values all values all names ");
}

TEST_F(KeyTreeTest, KeepsEverythingInAFile) {
  const Key key = Make(u"Software\\[a] \"b\"/c");
  // Values that a text format loses easily: quotes, backslashes and line breaks in names and
  // texts, a lone surrogate, missing or doubled terminators, a number of one byte instead of four,
  // and an unknown type. Type and bytes must both survive.
  const std::pair<std::u16string_view, KeyValue> values[] = {
      {u"", KeyValue::OfText(u"own\0"sv)},
      {u"a\"\\\n=", KeyValue::OfText(u"line\r\nline \"\\\" \xD83D\xDE00 \xD800\0"sv)},
      {u"no terminator", KeyValue::OfText(u"x")},
      {u"two terminators", KeyValue::OfText(u"x\0\0"sv)},
      {u"nothing", KeyValue::OfText(u"")},
      {u"expandable", KeyValue::OfText(u"%x%\0"sv, kValueExpandableText)},
      {u"texts", KeyValue::OfText(u"x\0y\0\0"sv, kValueTexts)},
      {u"number", KeyValue::OfNumber(0xFEDCBA98u)},
      {u"long number", KeyValue::OfNumber(std::uint64_t{0xFEDCBA9876543210})},
      {u"short number", {kValueUint32, {1}}},
      {u"bytes", {kValueBinary, {0, 255}}},
      {u"no bytes", {kValueBinary, {}}},
      {u"strange", {0xFFFFFFFF, {7}}},
  };
  for (const auto& [name, value] : values) EXPECT_EQ(key.SetValue(name, value), kNoError);
  Key narrow;
  EXPECT_EQ(Key(KeyRoot::kLocalMachine, KeyView::k32Bit).Create(u"Only here", kKeyRead, &narrow),
            kNoError);

  const std::string saved = Save();
  // Empties the tree first, so that what is read later can come only from the saved file. The old
  // handle proves it by reporting its key as deleted.
  EXPECT_EQ(Load(""), kNoError);
  EXPECT_EQ(key.SetValue(u"v", {}), kKeyDeleted);
  EXPECT_EQ(Load(saved, ""), kNoError);
  EXPECT_EQ(Save(), saved);
  const Key again = Make(u"Software\\[a] \"b\"/c");
  for (const auto& [name, value] : values) {
    KeyValue read;
    EXPECT_EQ(again.GetValue(name, &read), kNoError);
    EXPECT_EQ(read, value) << std::string(name.begin(), name.end());
  }
  EXPECT_EQ(Key(KeyRoot::kLocalMachine, KeyView::k32Bit).Open(u"only here", kKeyRead, &narrow),
            kNoError);
  // The two are "keys", written by Load, and "saved".
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder.path()), {}), 2)
      << "drafts are left";
}

TEST_F(KeyTreeTest, ReadsWhatRegistryEditorsWrite) {
  // Mixes a byte order mark, CRLF, a comment, a root in lower case, spaces around the equals sign
  // and hex digits that continue on the next line.
  EXPECT_EQ(Load("\r\n; a comment\r\n[hkey_current_user\\Proxy]\r\n"
                 "@=\"own\"\r\n\"Enabled\" = dword:00000001 \r\n"
                 "\"Certificate\"=hex:30,82,\\\r\n  01,0a\r\n\r\n",
                 "\xEF\xBB\xBFWindows Registry Editor Version 5.00\r\n"),
            kNoError);
  const Key key = Make(u"Proxy");
  EXPECT_EQ(TextAt(key, u""), u"own");
  KeyValue value;
  EXPECT_EQ(key.GetValue(u"Certificate", &value), kNoError);
  EXPECT_EQ(value, (KeyValue{kValueBinary, {0x30, 0x82, 1, 10}}));

  // The same format in UTF-16, with its own header and without a line break at the end. The size
  // is doubled because Load takes bytes.
  const std::u16string wide =
      u"\xFEFFWindows Registry Editor Version 5.00\n[HKEY_CURRENT_USER]\n@=\"ä\"";
  EXPECT_EQ(Load({reinterpret_cast<const char*>(wide.data()), wide.size() * 2}, ""), kNoError);
  EXPECT_EQ(TextAt(user, u""), u"ä");
}

TEST_F(KeyTreeTest, RefusesOtherFilesWhole) {
  // None of the wrong files names this key, so a load that took effect in part would delete it.
  // Setting a value at the end shows that it is still there.
  const Key key = Make(u"kept");
  constexpr std::string_view kWrong[] = {
      "x",
      "@=\"value of no key\"",
      "[HKEY_CURRENT_USER\\a",
      "[HKEY_UNKNOWN\\a]",
      "[HKEY_CURRENT_USER\\a] x",
      "[HKEY_CURRENT_USER]\nx",
      "[HKEY_CURRENT_USER]\n@",
      "[HKEY_CURRENT_USER]\n@=x",
      "[HKEY_CURRENT_USER]\n@=\"x",
      "[HKEY_CURRENT_USER]\n@=\"x\\",
      "[HKEY_CURRENT_USER]\n@=dword:x",
      "[HKEY_CURRENT_USER]\n@=dword:123456789",
      "[HKEY_CURRENT_USER]\n@=hex(:",
      "[HKEY_CURRENT_USER]\n@=hex:1,",
      "[HKEY_CURRENT_USER]\n@=hex:1,\\2",
      "[HKEY_CURRENT_USER]\n@=\"\xFF\"",
  };
  // Several texts begin with a valid section and fail only later, as with a dword of nine digits
  // where eight are the most.
  for (const std::string_view text : kWrong) EXPECT_EQ(Load(text), kInvalidData) << text;
  EXPECT_EQ(Load("", "REGEDIT4\n"), kInvalidData);
  EXPECT_EQ(LoadKeys(folder.Name("missing")), kFileNotFound);
  EXPECT_EQ(SaveKeys(folder.Name("missing/file")), kPathNotFound);
  EXPECT_EQ(key.SetValue(u"v", {}), kNoError);
}

TEST_F(KeyTreeTest, ChangesNothingWhenMemoryRunsOut) {
  // Against this, the file "after" changes a value, drops one key and adds another. The names are
  // too long for a string's internal buffer, so copying them has to allocate.
  constexpr std::string_view kBefore =
      "[HKEY_CURRENT_USER\\stays]\n\"v\"=dword:1\n[HKEY_CURRENT_USER\\stays\\a long name that "
      "goes]\n";
  const std::u16string after = folder.Write(
      "after",
      "Windows Registry Editor Version 5.00\n"
      "[HKEY_CURRENT_USER\\Stays]\n\"v\"=dword:2\n[HKEY_CURRENT_USER\\a long name that comes]\n");
  const std::function<Error()> operations[] = {
      [&] { return LoadKeys(after); },
      [&] { return user.Delete(u"stays\\a long name that goes"); },
  };
  for (const auto& operation : operations) {
    ASSERT_EQ(Load(kBefore), kNoError);
    const std::string before = Save();
    // Lets the first allocation fail, then the second and so on, until the operation gets through.
    // Each failure on the way must leave the tree saving exactly as before.
    for (int allocations = 0;; ++allocations) {
      allocations_left = allocations;
      // Set beforehand so that a thrown bad_alloc counts the same as a returned error.
      Error error = kNotEnoughMemory;
      try {
        error = operation();
      } catch (const std::bad_alloc&) {
      }
      // Lifts the limit before Save, which needs memory itself.
      allocations_left = -1;
      if (error == kNoError) break;
      ASSERT_EQ(Save(), before) << allocations;
    }
    // Makes sure that the operation does change the tree, without which the comparisons above
    // would prove nothing.
    EXPECT_NE(Save(), before);
  }
}

TEST_F(KeyTreeTest, KeepsTheOldFileWhenTheNewOneHasNoRoom) {
  const std::string saved = Save();
  // 5000 bytes exceed the limit of 4096 even before they are written out as text.
  EXPECT_EQ(user.SetValue(u"v", {kValueBinary, std::vector<std::uint8_t>(5000)}), kNoError);
  rlimit former;
  getrlimit(RLIMIT_FSIZE, &former);
  // Only the soft limit is lowered, since a process without privileges could not raise the hard
  // one again. A write beyond it also raises SIGXFSZ, which ends a process by default, so the
  // error comes back only if that signal does not do so.
  const rlimit small{4096, former.rlim_max};
  setrlimit(RLIMIT_FSIZE, &small);
  EXPECT_EQ(SaveKeys(folder.Name("saved")), kFileTooLarge);
  setrlimit(RLIMIT_FSIZE, &former);
  EXPECT_EQ(folder.Read("saved"), saved);
}

TEST_F(KeyTreeTest, ServesManyThreads) {
  std::atomic<bool> stop = false;
  std::vector<std::thread> threads;
  for (std::uint32_t writer = 0; writer < 3; ++writer) {
    threads.emplace_back([&, writer] {
      // The round and the writer make each number differ from the last, such as 1 << 2 | 2 = 6,
      // because setting an equal value wakes no watch. Errors are ignored, as another thread may
      // delete the key or add one below it at any moment.
      for (std::uint32_t round = 0; !stop; ++round) {
        Key key;
        if (user.Create(u"a\\b", kKeyReadWrite, &key) == kNoError) {
          (void)key.SetValue(u"v", KeyValue::OfNumber(round << 2 | writer));
        }
        (void)user.Delete(u"a\\b");
        (void)user.Delete(u"a");
      }
    });
  }
  // No other thread here calls Load, which rewrites the file "keys" each time.
  threads.emplace_back([&] {
    while (!stop) {
      EXPECT_EQ(Load("[HKEY_CURRENT_USER\\A\\B]\n\"v\"=dword:1"), kNoError);
      (void)SaveKeys(folder.Name("other"));
    }
  });
  // Waits without a time limit on a new watch each time, so the test would hang if changes stopped
  // being announced.
  for (int heard = 0; heard < 200;) {
    std::shared_ptr<Waitable> watch;
    ASSERT_EQ(user.Watch(true, kKeyChangeValues | kKeyChangeNames, &watch), kNoError);
    heard += watch->Wait();
  }
  stop = true;
  for (std::thread& thread : threads) thread.join();
}

}  // namespace
}  // namespace oxu::platform
