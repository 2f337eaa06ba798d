/*
 * Checks the registry storage from two sides: through the storage interface, and through a raw
 * platform key opened on the same path. Tests write on one side and look at the other, which shows
 * both the stored form of each type and how foreign data is read. The fixture creates the path
 * before each test and removes it afterwards, so tests don't see each other's values. Failures are
 * also checked by the lines they leave in the tracer.
 */
#include <gmock/gmock.h>

#include <string>
#include <string_view>
#include <vector>

#include "oxu/serialization/registry_storage/registry_storage_factory.h"
#include "platform/key_tree/key_tree.h"
#include "support/test_services.h"

namespace oxu {
namespace {

using namespace std::string_view_literals;
using platform::Key;
using platform::KeyRoot;
using platform::KeyValue;
using Bytes = std::vector<std::uint8_t>;

// Platform error numbers, wrapped in the form in which the storage returns them.
constexpr result_t kInvalidData = Win32ErrorToResult(platform::kInvalidData);
constexpr result_t kInvalidAccess = Win32ErrorToResult(platform::kInvalidAccess);

class RegistryStorageTest : public ::testing::Test {
 protected:
  // The order matters: the factory is needed to open the node, and opening with creation makes the
  // path that the raw key then expects to exist.
  RegistryStorageTest() {
    EXPECT_EQ(Object<RegistryStorageFactory>::CreateInstance(host.locator.get(), factory), sOk);
    node = Open("hkcu\\Software\\Test", true);
    EXPECT_EQ(Key(KeyRoot::kCurrentUser).Open(u"Software\\Test", platform::kKeyReadWrite, &key),
              platform::kNoError);
  }
  // Removing "Software" takes "Test" and everything below it along. The body runs before the
  // members are destroyed, so the factory can still be used here.
  ~RegistryStorageTest() { EXPECT_EQ(Open("hkcu")->RemoveNode("Software"), sOk); }

  ObjectPtr<IStorage> Open(const char* path, bool create = false) {
    ObjectPtr<IStorage> opened;
    EXPECT_EQ(factory->OpenRegistryStorage(path, opened.Ref(), create), sOk) << path;
    return opened;
  }
  // The first call, without a buffer, gives the size with the terminator, and the second gives the
  // length without it: 9 and then 8 for "software". Going through c_str drops the extra character.
  static std::string NameOf(const ObjectPtr<IStorage>& of) {
    std::uint32_t size = 0;
    EXPECT_EQ(of->GetName(nullptr, &size), sOk);
    std::string name(size, '?');
    EXPECT_EQ(of->GetName(name.data(), &size), sOk);
    EXPECT_EQ(name.size(), size + 1);
    return name.c_str();
  }
  // Empties the tracer as well, so each call returns just the lines since the last one. Tests also
  // call it to discard what came before.
  std::vector<std::string> TakeTrace() {
    std::vector<std::string> lines;
    for (const auto& line : host.tracer->lines()) lines.push_back(line.text);
    host.tracer->Clear();
    return lines;
  }

  // Declared first and so destroyed last, after the factory and the storages that came from its
  // locator.
  TestServices host;
  ObjectPtr<RegistryStorageFactory> factory;
  ObjectPtr<IStorage> node;
  Key key;  // of the node
};

TEST_F(RegistryStorageTest, OpensRootsByTheirNames) {
  EXPECT_EQ(NameOf(node), "Software\\Test");
  // A leading backslash, the long root name and any letter case are accepted. The name comes back
  // as it was spelled in the path, not as the key was created.
  EXPECT_EQ(NameOf(Open("\\HKEY_current_USER\\software")), "software");
  for (const char* const root : {"hklm", "hkcr", "hku", "hkpd", "hkcc", "hkdd", "HKEY_USERS"}) {
    EXPECT_EQ(NameOf(Open(root)), "");
  }

  ObjectPtr<IStorage> none;
  EXPECT_EQ(factory->OpenRegistryStorage("Software", none.Ref(), true), eInvalidArgument);
  EXPECT_EQ(factory->OpenRegistryStorage(nullptr, none.Ref(), true), eExceptionWithoutResult);
  TakeTrace();
  EXPECT_EQ(factory->OpenRegistryStorage("hkcu\\missing", none.Ref(), false), ePathNotFound);
  EXPECT_EQ(factory->OpenRegistryStorage("hkcu\\a\nb", none.Ref(), true), eInvalidPathName);
  // The trace holds the platform's own numbers, 2 for a missing key and 123 for a bad name, and
  // says whether opening or creating was tried.
  EXPECT_THAT(TakeTrace(), ::testing::ElementsAre("regs\tcannot open registry key: 2",
                                                  "regs\tcannot create registry key: 123"));

  // The path made by the fixture isn't found through this view.
  constexpr std::uint8_t k32BitView = 2;
  EXPECT_EQ(factory->OpenRegistryStorageView("hkcu\\Software", &k32BitView, false, none.Ref()),
            ePathNotFound);
  // None of the failed calls above may have put anything into the pointer.
  EXPECT_FALSE(none);

  ObjectPtr<IObject> same;
  for (const iid_t id : {0u, 0x0707FE14u, 0x65507D11u, 0x7000CE82u}) {
    ASSERT_EQ(factory->QueryInterface(id, same.RefVoid()), sOk);
    EXPECT_EQ(same.get(), static_cast<IRegistryStorageFactory*>(factory.get()));
  }
}

TEST_F(RegistryStorageTest, WalksAndRemovesNodes) {
  ObjectPtr<IStorage> child, found;
  ASSERT_EQ(node->AddNode("Größe", child.Ref()), sOk);
  ASSERT_EQ(child->AddNode(std::string(200, 'x').c_str(), found.Ref()), sOk);
  // One call makes two levels, but the child counts just its direct nodes: the long name and "b".
  ASSERT_EQ(child->AddNode("b\\c", found.Ref()), sOk);
  EXPECT_TRUE(TakeTrace().empty());
  std::uint32_t count = 0;
  EXPECT_EQ(child->GetNodesCount(&count), sOk);
  EXPECT_EQ(count, 2u);
  EXPECT_EQ(child->GetNode(1u, found.Ref()), sOk);
  EXPECT_EQ(NameOf(found), "b");
  EXPECT_EQ(child->GetNode(2u, found.Ref()), ePathNotFound);
  // Letter case is ignored beyond ASCII too.
  EXPECT_EQ(node->GetNode("größe", found.Ref()), sOk);

  char name[8];
  std::uint32_t size = 7;  // "Größe" has 7 bytes
  EXPECT_EQ(node->GetNodeName(0, name, &size), eBufferTooSmall);
  EXPECT_EQ(size, 7u);
  // Without a buffer the size includes the terminator, 8, while a filled buffer reports 7. Passing
  // 7 as room is therefore one byte short.
  EXPECT_EQ(node->GetNodeName(0, nullptr, &size), sOk);
  EXPECT_EQ(size, 8u);
  EXPECT_EQ(node->GetNodeName(0, name, &size), sOk);
  EXPECT_EQ(size, 7u);
  EXPECT_STREQ(name, "Größe");
  EXPECT_EQ(node->GetNodeName(1, name, &size), ePathNotFound);
  size = 0;
  // No room at all is a different error from too little room.
  EXPECT_EQ(node->GetNodeName(0, name, &size), eExceptionWithoutResult);

  EXPECT_EQ(node->RemoveNode(""), eExceptionWithoutResult);
  EXPECT_EQ(node->RemoveNode("Größe"), sOk);
  EXPECT_EQ(node->GetNodesCount(&count), sOk);
  EXPECT_EQ(count, 0u);
  // The child object is still held, but its key went away together with its parent's entry.
  EXPECT_EQ(child->GetNodesCount(&count), Win32ErrorToResult(platform::kKeyDeleted));
  TakeTrace();
  EXPECT_EQ(node->RemoveNode("Größe"), ePathNotFound);
  const std::vector<std::string> lines = TakeTrace();
  ASSERT_EQ(lines.size(), 2u);
  // The second line quotes the failed expression from the implementation, so renaming a variable
  // there breaks this test. The size is asserted first because index 1 is read.
  EXPECT_THAT(lines[1], ::testing::HasSubstr(
                            "(this->GetNode(name, childNode.Ref())),(OXU_SUCCEEDED(_result)) "
                            "failed: result = 0x80010103 (Path not found)"));
}

TEST_F(RegistryStorageTest, AccessBelongsToNodesAndWhatIsBelowThem) {
  ObjectPtr<IStorage> child, reader, none;
  ASSERT_EQ(node->AddNode("child", child.Ref()), sOk);
  constexpr std::uint32_t kReading = kRegistryReadValues | kRegistryEnumerateNodes;
  ASSERT_EQ(factory->OpenRegistryStorageWithAccess("hkcu\\Software\\Test", &kReading, false,
                                                   reader.Ref()),
            sOk);
  // Replaces the child made with full access by the same key reached through the reader, which
  // must pass on its own limits.
  ASSERT_EQ(reader->GetNode(0u, child.Ref()), sOk);
  const variant_t value = 1;
  for (const auto& readable : {reader, child}) {
    std::uint32_t count = 0;
    EXPECT_EQ(readable->GetValuesCount(&count), sOk);
    EXPECT_EQ(readable->SetValue("v", &value, nullptr), eAccessDenied);
    EXPECT_EQ(readable->AddNode("new", none.Ref()), eAccessDenied);
  }
}

// Types of up to 32 bits become 32-bit numbers, the signed ones with their sign extended: -1 in 8
// bits is stored as 0xFFFFFFFF. 64-bit numbers and times take 64 bits. A double is stored as its
// eight bytes, lowest first, and texts as UTF-16 with a terminator.
TEST_F(RegistryStorageTest, GivesEachTypeItsForm) {
  const std::uint8_t bytes[] = {1, 2, 3};
  const double number = 0.5;
  const std::pair<variant_t, KeyValue> values[] = {
      {true, KeyValue::OfNumber(1u)},
      {std::int8_t{-1}, KeyValue::OfNumber(0xFFFFFFFFu)},
      {std::uint8_t{255}, KeyValue::OfNumber(255u)},
      {std::int16_t{-2}, KeyValue::OfNumber(0xFFFFFFFEu)},
      {std::uint32_t{0x80000000}, KeyValue::OfNumber(0x80000000u)},
      {std::int64_t{-1}, KeyValue::OfNumber(~std::uint64_t{0})},
      {datetime_t{5}, KeyValue::OfNumber(std::uint64_t{5})},
      {0.5, {platform::kValueBinary, {0, 0, 0, 0, 0, 0, 0xE0, 0x3F}}},
      {variant_t::Reference(number), {platform::kValueBinary, {0, 0, 0, 0, 0, 0, 0xE0, 0x3F}}},
      {string_t("ä"), KeyValue::OfText(u"ä\0"sv)},
      {wstring_t(u"ä"), KeyValue::OfText(u"ä\0"sv)},
      {byte_range_t(bytes, bytes + 3), {platform::kValueBinary, {1, 2, 3}}},
      {vector_t<std::uint8_t>(), {platform::kValueBinary, {}}},
  };
  for (const auto& [value, form] : values) {
    SCOPED_TRACE(value.tag());
    ASSERT_EQ(node->SetValue("v", &value, nullptr), sOk);
    KeyValue stored;
    // Asks for "V" although "v" was set, as value names ignore case.
    EXPECT_EQ(key.GetValue(u"V", &stored), platform::kNoError);
    EXPECT_EQ(stored, form);
  }

  variant_t object = ObjectPtr<IObject>();
  // Setting and getting an object both report success, but nothing is stored. The count of 1 below
  // is the "v" from the loop, which the refused text has left in place.
  EXPECT_EQ(node->SetValue("object", &object, nullptr), sOk);
  EXPECT_EQ(node->GetValue("object", &object, nullptr), sOk);
  const variant_t no_text = string_t("\xFF");
  EXPECT_EQ(node->SetValue("v", &no_text, nullptr), eInvalidArgument);
  std::uint32_t count = 0;
  EXPECT_EQ(node->GetValuesCount(&count), sOk);
  EXPECT_EQ(count, 1u);
  // An empty variant removes the value, so doing it twice fails the second time.
  const variant_t empty = {};
  EXPECT_EQ(node->SetValue("v", &empty, nullptr), sOk);
  EXPECT_EQ(node->SetValue("v", &empty, nullptr), eFileNotFound);
  variant_t missing;
  EXPECT_EQ(node->GetValue("v", &missing, nullptr), eFileNotFound);
  EXPECT_EQ(node->GetValue(0u, &missing, nullptr), eFileNotFound);
}

TEST_F(RegistryStorageTest, ReadsValuesAsTheTypeThatIsAskedFor) {
  // Stores a value through the raw key and reads it through the node. The variant refers to the
  // local copy, so GetValue writes straight into it; after a failure it must still hold what it
  // had before.
  const auto expect = [&]<class T>(const KeyValue& stored, T into, result_t result, const T& then) {
    SCOPED_TRACE(testing::Message()
                 << "type " << stored.type << " into " << types::VariantTypes::kCodeOf<T>);
    EXPECT_EQ(key.SetValue(u"v", stored), platform::kNoError);
    variant_t value = variant_t::Reference(into);
    EXPECT_EQ(node->GetValue("v", &value, nullptr), result);
    EXPECT_TRUE(into == then);
  };
  const auto text = [](std::u16string_view characters) {
    // Adds the terminator, which the other calls of OfText must spell out if they want one.
    return KeyValue::OfText(std::u16string(characters) + u'\0');
  };
  const auto binary = [](Bytes bytes) {
    return KeyValue{platform::kValueBinary, std::move(bytes)};
  };
  const KeyValue small = KeyValue::OfNumber(0xFFFFFFFFu);
  const KeyValue large = KeyValue::OfNumber(~std::uint64_t{0});
  const KeyValue expandable = KeyValue::OfText(u"1\0"sv, platform::kValueExpandableText);

  expect(text(u"42"), std::uint32_t{}, sOk, 42u);
  expect(text(u"42"), std::uint64_t{}, sOk, std::uint64_t{42});
  // Blanks before a number and characters after it are ignored, but at least one digit is needed.
  expect(text(u" -1x"), std::int16_t{}, sOk, std::int16_t{-1});
  expect(text(u"4294967295"), std::uint32_t{}, sOk, 0xFFFFFFFFu);
  expect(text(u"4294967296"), std::uint32_t{7}, kInvalidData, 7u);
  expect(text(u"-9223372036854775809"), std::int64_t{7}, kInvalidData, std::int64_t{7});
  expect(text(u"x"), std::int32_t{7}, kInvalidData, 7);
  expect(text(u"0"), true, sOk, false);
  // Types narrower than 32 bits take the low bits, here 255. Widening to 64 bits adds zeros, so
  // the next line gives 4294967295 and not -1.
  expect(small, std::uint8_t{}, sOk, std::uint8_t{255});
  expect(small, std::int64_t{}, sOk, std::int64_t{0xFFFFFFFF});
  expect(large, std::uint32_t{7}, kInvalidData, 7u);
  expect(large, datetime_t{}, sOk, datetime_t{~std::uint64_t{0}});
  // Up to four bytes are read lowest first with zeros for the rest: none give 0, and {1, 2} give
  // 0x201. A fifth byte doesn't fit and is refused.
  expect(binary({}), std::uint32_t{7}, sOk, 0u);
  expect(binary({1, 2}), std::uint32_t{}, sOk, 0x201u);
  expect(binary({1, 2, 3, 4, 5}), std::uint32_t{7}, kInvalidData, 7u);
  expect(expandable, std::uint32_t{7}, kInvalidData, 7u);

  // A double needs eight bytes; a ninth is ignored, but seven are refused.
  expect(binary({0, 0, 0, 0, 0, 0, 0xE0, 0x3F, 9}), 0.0, sOk, 0.5);
  expect(binary({0, 0, 0, 0, 0, 0, 0xE0}), 7.0, kInvalidData, 7.0);

  expect(text(u"ä\0"sv), string_t(), sOk, string_t("ä"));
  expect(text(u"ä"), wstring_t(), sOk, wstring_t(u"ä"));
  // As text, a 32-bit number is unsigned and a 64-bit one signed, so all bits set read as
  // 4294967295 and -1.
  expect(small, string_t(), sOk, string_t("4294967295"));
  expect(large, wstring_t(), sOk, wstring_t(u"-1"));
  expect(expandable, wstring_t(u"?"), kInvalidAccess, wstring_t(u"?"));
  expect(binary({1}), string_t("?"), kInvalidAccess, string_t("?"));

  // Text read as bytes arrives as UTF-8 and keeps its terminator.
  expect(text(u"ä"), vector_t<std::uint8_t>(), sOk, vector_t<std::uint8_t>{0xC3, 0xA4, 0});
  std::uint8_t room[4] = {};
  const byte_range_t range(room, room + 3);
  // The lambda gets a copy of the range that shares its memory. That copy shrinks to two bytes
  // while this one still offers three, which the last case needs in order to fail with four.
  expect(binary({1, 2}), range, sOk, byte_range_t(room, room + 2));
  EXPECT_EQ(room[1], 2);
  expect(binary({1, 2, 3, 4}), range, eOutOfMemory, range);
}

// The stored type decides what the variant becomes. One closing terminator is dropped if there is
// one, so a list of texts keeps the others. Expandable text isn't expanded, and an unknown type
// gives success with an empty variant.
TEST_F(RegistryStorageTest, AnEmptyVariantTakesWhatThereIs) {
  const auto expect = [&]<class T>(const KeyValue& stored, const T& then) {
    EXPECT_EQ(key.SetValue(u"v", stored), platform::kNoError);
    variant_t value;
    EXPECT_EQ(node->GetValue(0u, &value, nullptr), sOk);
    const T* const held = value.get_if<T>();
    EXPECT_TRUE(held && *held == then) << "type " << stored.type;
  };
  expect(KeyValue::OfText(u"a"), wstring_t(u"a"));
  expect(KeyValue::OfText(u"%a%\0"sv, platform::kValueExpandableText), wstring_t(u"%a%"));
  expect(KeyValue::OfText(u"a\0b\0\0"sv, platform::kValueTexts), wstring_t(u"a\0b\0"sv));
  expect(KeyValue{platform::kValueBinary, {1}}, vector_t<std::uint8_t>{1});
  expect(KeyValue::OfNumber(7u), 7u);
  expect(KeyValue::OfNumber(std::uint64_t{7}), std::int64_t{7});
  expect(KeyValue{99, {1}}, std::monostate());

  std::monostate nothing;
  variant_t reference = variant_t::Reference(nothing);
  // A variant can take on a type, but a reference to an empty value can't, so this is an error.
  EXPECT_EQ(node->GetValue("v", &reference, nullptr), eExceptionWithoutResult);
}

TEST_F(RegistryStorageTest, TransformatorsMakeAndReadText) {
  struct Reverser : IValueTransformator {
    result_t ToText(const variant_t* value, char* buffer, std::uint32_t* size) override {
      const string_t& text = *value->get_if<string_t>();
      // Hands back the needed size even when room is short, so the storage can come again with
      // enough. The round with 1002 characters passes only if it does provide that much.
      const std::uint32_t room = std::exchange(*size, text.size());
      if (room < text.size()) return eBufferTooSmall;
      std::reverse_copy(text.begin(), text.end(), buffer);
      // Fails on empty text on purpose; the storage then reports eUnspecified instead of this
      // result, and stores nothing.
      return text.empty() ? eNotFound : sOk;
    }
    result_t FromText(const char* text, std::uint32_t length, variant_t* value) override {
      string_t reversed(text, length);
      std::reverse(reversed.begin(), reversed.end());
      *value = std::move(reversed);
      return sOk;
    }
  } reverser;
  for (const std::size_t length : {3, 1000}) {
    string_t text(std::string(length, 'x'));
    text += "12";
    const variant_t value = text;
    ASSERT_EQ(node->SetValue("v", &value, &reverser), sOk);
    KeyValue stored;
    EXPECT_EQ(key.GetValue(u"v", &stored), platform::kNoError);
    // The reversed text is what gets stored, "21xxx" for "xxx12", and reading has to turn it round
    // again.
    EXPECT_EQ(stored.characters(), u"21" + std::u16string(length, u'x'));
    variant_t read;
    EXPECT_EQ(node->GetValue("v", &read, &reverser), sOk);
    EXPECT_EQ(*read.get_if<string_t>(), text);
  }
  const variant_t refused = string_t();
  EXPECT_EQ(node->SetValue("w", &refused, &reverser), eUnspecified);
  variant_t read;
  EXPECT_EQ(node->GetValue("w", &read, &reverser), eFileNotFound);
  EXPECT_EQ(key.SetValue(u"w", KeyValue::OfNumber(1u)), platform::kNoError);
  // A stored number isn't offered to the transformator as text.
  EXPECT_EQ(node->GetValue("w", &read, &reverser), kInvalidData);
}

}  // namespace
}  // namespace oxu
