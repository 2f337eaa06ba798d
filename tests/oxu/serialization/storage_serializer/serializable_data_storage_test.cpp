/*
 * Saves, loads, lists and removes records by string key, through a store that lays them out as
 * child nodes of a storage. The fixture puts a type provider and the storage serializer into the
 * locator before a test runs, and Make then builds a store on an open node. Some tests also look
 * at that node directly, to see what the store has left there.
 */
#include "oxu/serialization/storage_serializer/serializable_data_storage.h"

#include <string>

#include <gtest/gtest.h>

#include "oxu/serialization/storage_serializer/storage_serializer.h"
#include "storage_forms.h"
#include "support/sample_record.h"
#include "support/test_services.h"

namespace trees {

// The test gives the variant an object pointer, which the serializer has no form for, so saving
// this record fails.
struct Unstorable : sample::Part {
  oxu::types::variant_t interface;
};
OXU_RECORD(Unstorable, 0x5A000040, interface);

}  // namespace trees

namespace oxu {
namespace {

class SerializableDataStorageTest : public testing::Test {
 protected:
  SerializableDataStorageTest() {
    services_.locator->Set<IMetaInfoProvider>(MakeObject<sample::Types>());
    services_.locator->Set(
        ObjectPtr<IStorageSerializer>(Object<StorageSerializer>::New(services_.locator.get())),
        CLSID_StorageSerializer);
  }
  // The serializer holds the locator, too.
  ~SerializableDataStorageTest() override {
    // Without this the locator and the serializer would keep each other alive after the fixture is
    // gone. One test has emptied the entry before, so emptying it twice has to work.
    services_.locator->Set(IStorageSerializer::Id, CLSID_StorageSerializer, nullptr);
  }

  ObjectPtr<ISerializableDataStorage> Make(const Storage& node) {
    ObjectPtr<ISerializableDataStorage> storage;
    EXPECT_EQ(MakeObject<SerializableDataStorageFactory>(services_.locator.get())
                  ->CreateSerializableDataStorage(node.get(), storage.Ref()),
              sOk);
    return storage;
  }

  TestServices services_;
};

TEST_F(SerializableDataStorageTest, KeepsRecordsByTheirKeysInEveryForm) {
  for (const auto& form : kForms) {
    SCOPED_TRACE(form.name);
    const auto place = form.make(services_.locator.get());
    const Storage node = place->Open();
    const auto storage = Make(node);
    // Each key after the first is hard for some form: one begins with digits, one has the prefix
    // item_ that list elements use, and one isn't ASCII.
    const wstring_t keys[] = {u"anna", u"10.0.0.1", u"item_x", u"\u00DF"};
    for (const wstring_t& key : keys) {
      EXPECT_EQ(storage->Contains(key), sFalse);
      EXPECT_EQ(storage->Save(key, anyptr_t(sample::Part{1, "old"})), sOk);
      // Replaces the record saved just before. A title of old in what is read back would mean that
      // the replacement was lost.
      EXPECT_EQ(storage->Save(key, anyptr_t(sample::Part{2, text::ToUtf8(key)})), sOk);
      EXPECT_EQ(storage->Contains(key), sOk);
    }
    anyptr_t value;
    EXPECT_EQ(storage->Load(keys[1], &value), sOk);
    EXPECT_EQ(value.get<sample::Part>().title, "10.0.0.1");

    ObjectPtr<ISerializableDataEnumerator> records;
    ASSERT_EQ(storage->CreateEnumerator(records.Ref()), sOk);
    wstring_t key;
    for (int round = 0; round < 2; ++round) {
      // A new or reset enumerator stands before the first record, so MoveNext has to come before a
      // read.
      EXPECT_EQ(records->GetKey(&key), eOutOfRange);
      for (const wstring_t& expected : keys) {
        EXPECT_EQ(records->MoveNext(), sOk);
        EXPECT_EQ(records->GetCurrent(&key, &value), sOk);
        EXPECT_EQ(key, expected);
        EXPECT_EQ(value.get<sample::Part>().title, text::ToUtf8(expected));
      }
      // The end is told by sFalse, and from then on no record is current until Reset.
      EXPECT_EQ(records->MoveNext(), sFalse);
      EXPECT_EQ(records->GetCurrent(&key, &value), eOutOfRange);
      records->Reset();
    }

    EXPECT_EQ(storage->Remove(keys[0]), sOk);
    EXPECT_EQ(storage->Contains(keys[0]), sFalse);
    EXPECT_EQ(storage->Clear(), sOk);
    // Clearing a store that is already empty succeeds as well.
    EXPECT_EQ(storage->Clear(), sOk);
    EXPECT_EQ(NodeNames(node), "");
  }
}

// Long numbers are indexes in JSON, and a value can have the name of a record.
TEST_F(SerializableDataStorageTest, KeepsRecordsApartInJson) {
  for (const char* const document : {"{}", R"({"anna":5})"}) {
    JsonForm json(services_.locator.get(), document);
    const auto storage = Make(json.Open());
    // 1002 comes twice, and its second save moves it to the end, so it follows anna in the list
    // below. 7 and item_7 differ only by the prefix; each title repeats its key, so a mix-up would
    // show.
    for (const char16_t* const key :
         {u"1002", u"1001", u"anna", u"1002", u"7", u"item_7", u"item_1002"}) {
      EXPECT_EQ(storage->Save(key, anyptr_t(sample::Part{1, text::ToUtf8(key)})), sOk);
    }
    EXPECT_EQ(storage->Remove(u"1001"), sOk);
    EXPECT_EQ(storage->Contains(u"1001"), sFalse);

    ObjectPtr<ISerializableDataEnumerator> records;
    ASSERT_EQ(storage->CreateEnumerator(records.Ref()), sOk);
    for (const char16_t* const expected : {u"anna", u"1002", u"7", u"item_7", u"item_1002"}) {
      wstring_t key;
      anyptr_t value;
      EXPECT_EQ(records->MoveNext(), sOk);
      EXPECT_EQ(records->GetCurrent(&key, &value), sOk);
      EXPECT_EQ(key, expected);
      EXPECT_EQ(storage->Load(key, &value), sOk);
      EXPECT_EQ(value.get<sample::Part>().title, text::ToUtf8(key));
    }
    EXPECT_EQ(records->MoveNext(), sFalse);
  }
}

// A registry takes a backslash for the way to another key.
TEST_F(SerializableDataStorageTest, NoKeyReachesTheRecordOfAnother) {
  RegistryForm registry(services_.locator.get());
  const Storage node = registry.Open();
  const auto storage = Make(node);
  ASSERT_EQ(storage->Save(u"DOM", anyptr_t(sample::Part{1, "old"})), sOk);
  for (const char16_t* const key : {u"\\", u"\\\\", u"DOM\\", u"\\DOM", u"DOM\\user"}) {
    SCOPED_TRACE(text::ToUtf8(wstring_view_t(key)).c_str());
    EXPECT_EQ(storage->Save(key, anyptr_t(sample::Part{2, "new"})), eInvalidArgument);
    EXPECT_EQ(storage->Remove(key), eInvalidArgument);
  }
  EXPECT_TRUE(Failed(node->RemoveNode("\\")));
  anyptr_t value;
  EXPECT_EQ(storage->Load(u"DOM", &value), sOk);
  EXPECT_EQ(value.get<sample::Part>().title, "old");

  // In JSON a backslash is an ordinary part of a name, so the same key is accepted.
  JsonForm json(services_.locator.get());
  EXPECT_EQ(Make(json.Open())->Save(u"DOM\\user", anyptr_t(sample::Part{2, "new"})), sOk);
}

TEST_F(SerializableDataStorageTest, ARecordThatCannotBeStoredLeavesTheOldOne) {
  XmlForm xml(services_.locator.get());
  const Storage node = xml.Open();
  const auto storage = Make(node);
  ASSERT_EQ(storage->Save(u"anna", anyptr_t(sample::Part{1, "old"})), sOk);
  trees::Unstorable unstorable;
  unstorable.interface = ObjectPtr<IObject>(node);
  // A failed save must leave the record of anna whole and must not leave a half-written node for
  // bert.
  EXPECT_EQ(storage->Save(u"anna", anyptr_t(unstorable)), eNotSupported);
  EXPECT_EQ(storage->Save(u"bert", anyptr_t(unstorable)), eNotSupported);
  EXPECT_EQ(NodeNames(node), "anna ");
  anyptr_t value;
  EXPECT_EQ(storage->Load(u"anna", &value), sOk);
  EXPECT_EQ(value.get<sample::Part>().title, "old");
}

TEST_F(SerializableDataStorageTest, NeedsTheStorageSerializer) {
  services_.locator->Set(IStorageSerializer::Id, CLSID_StorageSerializer, nullptr);
  XmlForm xml(services_.locator.get());
  ObjectPtr<ISerializableDataStorage> storage;
  const auto factory = MakeObject<SerializableDataStorageFactory>(services_.locator.get());
  // A missing serializer is reported when the store is made, not at the first Save.
  EXPECT_EQ(factory->CreateSerializableDataStorage(xml.Open().get(), storage.Ref()), eNoInterface);
  EXPECT_FALSE(storage);
  // The serializer is still missing here, so this result also shows that the node is checked
  // first.
  EXPECT_EQ(factory->CreateSerializableDataStorage(nullptr, storage.Ref()), eInvalidArgument);
}

}  // namespace
}  // namespace oxu
