/*
 * Stores records as trees and restores them, either in each form of kForms or in one whose text is
 * compared. Store serializes a record into a node and flushes it, so that the form holds the
 * result; Restore reads a newly opened root into a record that exists already. Other tests let the
 * serializer make the record itself, for which it needs the unique_id in the tree and the type
 * provider that the fixture sets. The static assertions check at compile time which field names
 * would clash.
 */
#include "oxu/serialization/storage_serializer/storage_serializer.h"

#include <algorithm>
#include <string>

#include <gtest/gtest.h>

#include "storage_forms.h"
#include "support/sample_record.h"
#include "support/test_services.h"

namespace trees {

// Has lists, a record that may be absent, a value of varying type, an optional and a fixed text
// side by side, so that one document shows how each is written.
struct Server {
  oxu::vector_t<std::uint32_t> ports;
  oxu::vector_t<sample::Host> hosts;
  oxu::any_record_t<sample::Part> part;
  oxu::variant_t value;
  oxu::optional_t<std::uint32_t> timeout;
  oxu::fixed_string_t<7> tag;
};
// 0x5A000030 is 1509949488 in decimal, the unique_id of the root in the XML texts below.
OXU_RECORD(Server, 0x5A000030, ports, hosts, part, value, timeout, tag);

struct Mixed {
  oxu::vector_t<oxu::variant_t> values;
};
OXU_RECORD(Mixed, 0x5A000031, values);

struct Ids {
  oxu::vector_t<oxu::guid_t> ids;
};
OXU_RECORD(Ids, 0x5A000034, ids);

struct Things {
  oxu::vector_t<oxu::types::any_t> list;
};
OXU_RECORD(Things, 0x5A000033, list);

struct Names {
  oxu::optional_t<oxu::fixed_string_t<7>> narrow;
  oxu::optional_t<oxu::fixed_string_t<7, char16_t>> wide;
  oxu::optional_t<oxu::variant_t> any;
};
OXU_RECORD(Names, 0x5A000035, narrow, wide, any);

// What trees keep under a name of their own can't be a field.
struct Kinds {
  oxu::variant_t value;
  oxu::optional_t<int> port;
  int plain;
};
OXU_RECORD(Kinds, 0x5A000036, value, port, plain);
// Tells whether a field of type T with this name would clash with a name that Kinds takes up in a
// tree, be it a field or something kept beside one.
template <class T>
constexpr bool kMeetsKinds(const char* name) {
  const oxu::FieldEntry own[] = {oxu::record::Describe<T>(name, 0), oxu::FieldEntry()};
  return oxu::record::HaveMeetingNames<decltype(oxu::record::kDeclaration<Kinds>)>(own, own);
}
// A variant keeps its type under value_type and an optional its state under port_initialized, so
// both names are taken.
static_assert(kMeetsKinds<int>("value_type") && kMeetsKinds<int>("port_initialized"));
// unique_id holds the number of the record type, and plain is a field already.
static_assert(kMeetsKinds<int>("unique_id") && kMeetsKinds<int>("plain"));
// plain is an int and keeps nothing beside it, so plain_type is free. So are port_type, as an
// optional int needs only port_initialized, and val, which is just the beginning of value.
static_assert(kMeetsKinds<oxu::variant_t>("value") && !kMeetsKinds<int>("plain_type"));
static_assert(!kMeetsKinds<int>("val") && !kMeetsKinds<int>("port_type"));

// A record that can hold itself.
struct Link {
  oxu::variant_t next;
};
OXU_RECORD(Link, 0x5A000032, next);

}  // namespace trees

namespace oxu {
namespace {

using namespace std::string_view_literals;

// Adds Link to the types that can be found by number. The other records of this file are restored
// into objects whose descriptor Restore passes along, but a Link is made from the unique_id in its
// text alone.
class Types : public sample::Types {
 public:
  result_t GetMetaInfo(serid_t serid, const StructureDescriptor** out) override {
    if (serid != DescriptorOf<trees::Link>->serid) return sample::Types::GetMetaInfo(serid, out);
    *out = DescriptorOf<trees::Link>;
    return sOk;
  }
};

class StorageSerializerTest : public testing::Test {
 protected:
  StorageSerializerTest() {
    services_.locator->Set<IMetaInfoProvider>(MakeObject<Types>());
    // Used directly and not put into the locator, so there is no cycle to undo at the end.
    serializer_ = Object<StorageSerializer>::New(locator());
  }

  IServiceLocator* locator() const { return services_.locator.get(); }

  template <class T>
  result_t Store(const T& record, const Storage& node, std::uint32_t options = 0) {
    // The view takes a mutable record, hence the cast.
    const anyptr_view_t value(const_cast<T&>(record));
    const result_t result = serializer_->SerializeEx(value, node.get(), options, nullptr);
    // Brings the tree into the place behind the node. Without it the next Open would read the
    // content from before.
    node->Flush();
    return result;
  }
  template <class T>
  result_t Restore(T& record, const Storage& node, std::uint32_t options = 0,
                   IErrorDescription** errors = nullptr) {
    anyptr_t value;
    // The null allocator leaves the record with the caller, who often has it on the stack. Since
    // the record exists already, fields that the tree lacks can keep what they hold.
    value.Attach(&record, DescriptorOf<T>, nullptr);
    return serializer_->DeserializeEx(&value, node.get(), options, errors);
  }

  TestServices services_;
  ObjectPtr<StorageSerializer> serializer_;
};

TEST_F(StorageSerializerTest, RestoresWhatItStoredInEveryForm) {
  for (const auto& form : kForms) {
    for (const std::uint32_t options : {0, 2, 4}) {
      // One place serves the states in turn, so each is stored over the one before and leftovers
      // would show, except in the form whose OpenToStore starts afresh.
      const auto place = form.make(locator());
      sample::Record restored;
      for (const sample::Case& state : sample::kCases) {
        SCOPED_TRACE(testing::Message() << form.name << ", " << state.name << ", " << options);
        sample::Record record = state.make();
        ASSERT_EQ(Store(record, place->OpenToStore(), options), sOk);
        // What is left out would keep its value.
        if (options & eStorageImplicitOptionals) restored = {};
        // Opens the place again, so that the record comes from the stored content and not from the
        // tree just written.
        ASSERT_EQ(Restore(restored, place->Open(), options), sOk);
        // Lists leave out records that are absent.
        record.parts.erase(std::remove_if(record.parts.begin(), record.parts.end(),
                                          [](const anyptr_t& part) { return !part; }),
                           record.parts.end());
        EXPECT_EQ(sample::FindDifferences(restored, record), "");
      }
    }
  }
}

TEST_F(StorageSerializerTest, KeepsNamesThatMayBeAbsent) {
  const auto fixed = [](auto text) {
    // The character type of the view chooses between narrow and wide text, and assign tells
    // whether seven characters are enough.
    fixed_string_t<7, typename decltype(text)::value_type> result;
    EXPECT_TRUE(result.assign(text));
    return result;
  };
  // The order matters, as each case is stored over the last. Going back to absent names must clear
  // what was there, an empty text must stay apart from an absent one, and 1234567 fills all seven
  // characters.
  const trees::Names cases[] = {{},
                                {fixed("abc"sv), fixed(u"xy"sv), variant_t(5)},
                                {},
                                {fixed(""sv), fixed(u""sv), {}},
                                {fixed("1234567"sv), fixed(u"1234567"sv), {}},
                                {{}, fixed(u"x"sv), {}}};
  for (const auto& form : kForms) {
    for (const std::uint32_t options : {0, 4}) {
      const auto place = form.make(locator());
      for (const trees::Names& record : cases) {
        SCOPED_TRACE(testing::Message()
                     << form.name << ", " << options << ", " << (&record - cases));
        trees::Names restored;
        ASSERT_EQ(Store(record, place->OpenToStore(), options), sOk);
        ASSERT_EQ(Restore(restored, place->Open(), options), sOk);
        EXPECT_TRUE(restored.narrow == record.narrow);
        EXPECT_TRUE(restored.wide == record.wide);
        // Compares only whether there is a value, not the 5 itself.
        EXPECT_EQ(bool(restored.any), bool(record.any));
      }
    }
  }
}

TEST_F(StorageSerializerTest, WritesTreesThatPeopleCanRead) {
  trees::Server server;
  server.ports = {80, 443};
  server.hosts.resize(2);
  server.hosts[0].name = u"example.org";
  server.hosts[1].name = u"10.0.0.1";
  server.value = anyptr_t(sample::Point{1, 2});
  server.timeout = 60u;
  server.tag.assign("main");
  JsonForm json(locator());
  ASSERT_EQ(Store(server, json.Open(), eStorageSkipUniqueId), sOk);
  // Hosts are listed by their names, so the name isn't repeated inside. value_type is 17 for the
  // record here and 9 for the 32-bit number that replaces it below.
  EXPECT_EQ(json.text(),
            R"({"ports":[80,443],"hosts":{"example.org":{"port":0},"10.0.0.1":{"port":0}},)"
            R"("part":null,"value_type":17,"value":{"x":1,"y":2},"timeout_initialized":true,)"
            R"("timeout":60,"tag":"main"})");

  // What was there before makes room.
  server.ports = {8080};
  server.value = std::uint32_t{5};
  server.timeout.reset();
  ASSERT_EQ(Store(server, json.Open(), eStorageSkipUniqueId), sOk);
  // Plain values are overwritten where they stand, while lists and records are removed and added
  // again, so ports, hosts, part and value now follow tag. The old 60 stays in the tree;
  // timeout_initialized alone says that it doesn't count.
  EXPECT_EQ(
      json.text(),
      R"({"value_type":9,"timeout_initialized":false,"timeout":60,"tag":"main","ports":[8080],)"
      R"("hosts":{"example.org":{"port":0},"10.0.0.1":{"port":0}},"part":null,"value":5})");

  XmlForm xml(locator());
  ASSERT_EQ(Store(server, xml.Open()), sOk);
  EXPECT_EQ(xml.text(),
            "<root unique_id=\"1509949488\" value_type=\"9\" value=\"5\" timeout_initialized=\"0\" "
            "tag=\"main\">\r\n"
            "    <ports item_0000=\"8080\" />\r\n"
            "    <hosts>\r\n"
            "        <example.org unique_id=\"1509949442\" port=\"0\" />\r\n"
            "        <item_10.0.0.1 unique_id=\"1509949442\" port=\"0\" />\r\n"
            "    </hosts>\r\n"
            "    <part />\r\n"
            "</root>\r\n");
}

TEST_F(StorageSerializerTest, KeepsEveryKeyInEveryForm) {
  trees::Server server;
  // The keys include an empty one, numbers, near misses of the prefix item_, characters with a
  // meaning in XML or in registry paths, and characters outside ASCII.
  for (const char16_t* const key :
       {u"example.org", u"", u"7", u"1234", u"10.0.0.1", u"item", u"items", u"item_5", u"item_5x",
        u"item_x", u"a b", u"a\\b", u"<\"&>", u"\u00DF\u20AC", u"_", u"\U0001F600", u"a\u0001"}) {
    server.hosts.resize(server.hosts.size() + 1);
    server.hosts.back().name = key;
    // Ports run from 1 to 17 along the keys, so a host that comes back under the wrong key shows.
    server.hosts.back().port = static_cast<std::uint16_t>(server.hosts.size());
  }
  for (const auto& form : kForms) {
    for (int round = 0; round < 2; ++round) {
      SCOPED_TRACE(form.name);
      const auto place = form.make(locator());
      ASSERT_EQ(Store(server, place->Open()), sOk);
      trees::Server restored;
      ASSERT_EQ(Restore(restored, place->Open(), eStorageStrictRestore), sOk);
      EXPECT_TRUE(restored.hosts == server.hosts);
      // Lists that begin with an index are another kind of list in JSON.
      std::reverse(server.hosts.begin(), server.hosts.end());
    }
  }
}

TEST_F(StorageSerializerTest, KeepsListsOfValuesOfAnyType) {
  trees::Mixed mixed;
  // Records and plain values alternate, with an empty value and an absent record among them.
  // Storages list nodes and values apart, so the order across both has to be kept in some other
  // way.
  mixed.values = {variant_t(),           variant_t(anyptr_t(sample::Point{1, 2})),
                  variant_t(5u),         variant_t(anyptr_t(sample::Point{3, 4})),
                  variant_t(anyptr_t()), variant_t(string_t("last"))};
  for (const auto& form : kForms) {
    SCOPED_TRACE(form.name);
    const auto place = form.make(locator());
    ASSERT_EQ(Store(mixed, place->Open()), sOk);
    trees::Mixed restored;
    ASSERT_EQ(Restore(restored, place->Open(), eStorageStrictRestore), sOk);
    EXPECT_TRUE(sample::IsSame(restored.values, mixed.values));
  }
}

// Only records have a form in trees.
TEST_F(StorageSerializerTest, KeepsTheRecordsInListsOfAnything) {
  trees::Things things;
  things.list = {types::any_t(sample::Point{1, 2}), types::any_t(std::uint32_t{5}),
                 types::any_t(sample::Point{3, 4})};
  for (const auto& form : kForms) {
    SCOPED_TRACE(form.name);
    const auto place = form.make(locator());
    ASSERT_EQ(Store(things, place->Open()), sOk);
    trees::Things restored;
    ASSERT_EQ(Restore(restored, place->Open()), sOk);
    // The number in the middle is lost but keeps its place as an empty element, so the last record
    // is still at index 2.
    ASSERT_EQ(restored.list.size(), 3u);
    EXPECT_TRUE(sample::IsSame(restored.list[0], things.list[0]));
    EXPECT_TRUE(restored.list[1].empty());
    EXPECT_TRUE(sample::IsSame(restored.list[2], things.list[2]));
  }
}

TEST_F(StorageSerializerTest, ReadsWhatOlderVersionsAndPeopleWrote) {
  // color belongs to no field and is passed over. The two hosts called same are both kept, in
  // their order, and the prefix is taken off item_10.0.0.1.
  XmlForm xml(
      locator(),
      "<root unique_id='1509949488' value_type='17' color='red'>"
      "<hosts><item_10.0.0.1 unique_id='1509949442' port='1'/>"
      "<same unique_id='1509949442' port='2'/><same unique_id='1509949442' port='3'/></hosts>"
      "<value unique_id='1509949441' x='5'/></root>");
  trees::Server server;
  server.ports = {7};
  ASSERT_EQ(Restore(server, xml.Open()), sOk);
  // The document has no ports, so the list keeps the 7 from before.
  EXPECT_EQ(server.ports.size(), 1u);
  ASSERT_EQ(server.hosts.size(), 3u);
  EXPECT_EQ(server.hosts[0].name, u"10.0.0.1");
  EXPECT_EQ(server.hosts[2].name, u"same");
  EXPECT_EQ(server.hosts[2].port, 3);
  EXPECT_EQ(server.value.get_if<anyptr_t>()->get<sample::Point>().x, 5);
  // Restored strictly, the same document fails with the result for a node that isn't there, where
  // a plain restore just left ports alone.
  EXPECT_EQ(Restore(server, xml.Open(), eStorageStrictRestore), ePathNotFound);

  // The record for second stands under value here, and point has a number where a record belongs,
  // yet the text is accepted.
  JsonForm json(locator(), R"({"unique_id":1509949445,"first_type":17,"second_type":17,)"
                           R"("value":{"unique_id":1509949441,"x":6},"point":5,"ports":[1,null],)"
                           R"("sizes":{"0000":5,"note":"the least","0001":6}})");
  sample::Record record;
  record.ports[1] = 8;
  record.ports[2] = 9;
  ASSERT_EQ(Restore(record, json.Open()), sOk);
  EXPECT_EQ(record.second.get_if<anyptr_t>()->get<sample::Point>().x, 6);
  // note isn't an index, so it is skipped and 0000 and 0001 give the two elements.
  EXPECT_TRUE((record.sizes == vector_t<std::uint32_t>{5, 6}));
  EXPECT_EQ(record.ports[0], 1);
  // The null leaves element 1 at its 8, and the end of the list leaves element 2 at its 9.
  EXPECT_EQ(record.ports[1], 8);
  EXPECT_EQ(record.ports[2], 9);
}

TEST_F(StorageSerializerTest, RefusesMalformedInput) {
  // 1509949490 is Link. The outer record and the 201 that the loop nests in it open 202 braces,
  // which are closed after the loop.
  std::string nested = R"({"unique_id":1509949490)";
  for (int i = 0; i < 201; ++i) nested += R"(,"next_type":17,"next":{"unique_id":1509949490)";
  nested += std::string(202, '}');
  const struct {
    const char* name;
    std::string text;  // JSON or XML
    result_t result;
    // Null where only the result is compared. A description leads to the field through the lists:
    // Record::path[1] -> Point::y is y in the second element of path. Before the type is known,
    // nothing stands in front of the colons.
    const char16_t* error = nullptr;
  } kCases[] = {
      {"no serid", "{}", eNotFound, u"::unique_id: Not found"},
      {"no serid in XML", "<a/>", eFileNotFound, u"::unique_id: Value not found"},
      {"an unknown serid", R"({"unique_id":5})", eMetaInfoNotFound},
      {"no type", R"({"unique_id":0})", eMetaInfoNotFound},
      {"a text for a number", R"({"unique_id":1509949441,"x":"a"})", eUnexpected},
      {"a text for a number in XML", "<a unique_id='1509949441' x='a'/>", eInvalidType,
       u"Point::x: Invalid type of the value"},
      {"another record", "<a unique_id='1509949445'><point unique_id='1509949442'/></a>",
       eNotMatched, u"Record::point: Not matched"},
      {"an element that is none",
       "<a unique_id='1509949445'><path><b unique_id='1509949441' x='1'/>"
       "<b unique_id='1509949441' x='1' y='b'/></path></a>",
       eInvalidType, u"Record::path[1] -> Point::y: Invalid type of the value"},
      {"too long a text", "<a unique_id='1509949445' unit='12345678'/>", eInvalidArgument},
      {"an unknown kind of value", "<a unique_id='1509949445' text_type='99'/>", eUnexpected},
      {"too many bytes for an array", "<a unique_id='1509949445' mac='01020304050607'/>",
       eInvalidType},
      {"records that nest too deep", nested, eInsufficientResources},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.name);
    std::unique_ptr<Form> form = std::make_unique<JsonForm>(locator(), test.text);
    if (test.text[0] == '<') form = std::make_unique<XmlForm>(locator(), test.text.c_str());
    // Taken after the form is made, so that its own memory doesn't count. Whatever is allocated
    // for a record that is then refused has to be freed again.
    const std::int64_t before = services_.allocator->balance();
    // Empty, without a descriptor, so the type has to come from the unique_id in the text, and a
    // document without one fails.
    anyptr_t value;
    ObjectPtr<IErrorDescription> errors;
    EXPECT_EQ(serializer_->DeserializeEx(&value, form->Open().get(), 0, errors.Ref()), test.result);
    EXPECT_FALSE(value);
    EXPECT_EQ(services_.allocator->balance(), before);
    wstring_t text;
    if (!test.error) continue;
    ASSERT_EQ(errors->GetErrorDescription(&text), sOk);
    EXPECT_EQ(text, test.error);
  }
}

TEST_F(StorageSerializerTest, MakesTheRecordThatIsStored) {
  XmlForm xml(locator());
  const Storage node = xml.Open();
  const sample::Part part{300, "abc"};
  ASSERT_EQ(serializer_->SerializeObject(node.get(), &part, DescriptorOf<sample::Part>), sOk);
  anyptr_t value;
  // The value is empty before, so the serializer allocates the record, with the allocator of the
  // services as checked below.
  ASSERT_EQ(serializer_->Deserialize(&value, node.get()), sOk);
  EXPECT_EQ(value.get<sample::Part>(), part);
  EXPECT_EQ(value.allocator(), services_.allocator.get());

  void* object = nullptr;
  const StructureDescriptor* const descriptor = DescriptorOf<sample::Part>;
  ASSERT_EQ(serializer_->DeserializeObject(node.get(), &object, descriptor), sOk);
  EXPECT_EQ(*static_cast<sample::Part*>(object), part);
  // The raw object belongs to the caller. Destroy only ends its life, so Free has to follow to
  // give the memory back; the other way round, Destroy would touch freed memory.
  descriptor->operations->Destroy(object);
  services_.allocator->Free(object);

  // Serialize answers a missing node or an empty value with the result for an exception, and the
  // trace names the source file. SerializeObject answers a missing descriptor with
  // eInvalidArgument.
  EXPECT_EQ(serializer_->Serialize(value, nullptr), eExceptionWithoutResult);
  EXPECT_TRUE(services_.tracer->Contains("At storage_serializer.cpp("));
  EXPECT_EQ(serializer_->Serialize(anyptr_t(), node.get()), eExceptionWithoutResult);
  EXPECT_EQ(serializer_->SerializeObject(node.get(), &part, nullptr), eInvalidArgument);
}

TEST_F(StorageSerializerTest, KeepsAVectorOfByteArrays) {
  trees::Ids stored;
  // The bytes not given are zero and have to come back as well, since whole identifiers are
  // compared.
  stored.ids.push_back({{1, 2}});
  stored.ids.push_back({{3}});
  for (const auto& form : kForms) {
    const auto place = form.make(locator());
    trees::Ids restored;
    EXPECT_EQ(Store(stored, place->Open()), sOk) << form.name;
    EXPECT_EQ(Restore(restored, place->Open()), sOk) << form.name;
    EXPECT_TRUE(restored.ids == stored.ids) << form.name;
  }
}

}  // namespace
}  // namespace oxu
