/*
 * Runs the JSON storage against a byte vector in memory and compares the text it writes and the
 * results it returns with expected ones. A fixture ties the vector, a stream over it and the
 * factory together. Opening first replaces the vector with a given text, while creating leaves it
 * as it is. Nothing comes back into the vector until a node is flushed, or the storage is released
 * with auto flush on, so tests save before they look at the content.
 */
#include "oxu/serialization/json_storage/json_storage_factory.h"

#include <cstdint>
#include <limits>
#include <string>
#include <string_view>
#include <type_traits>

#include <gtest/gtest.h>

#include "../storage_calls.h"
#include "oxu/runtime/io/buffer_io.h"
#include "support/test_services.h"

namespace {

using namespace oxu;

// With both numbers at -1 the text has no blanks or line breaks, which lets the tests compare
// whole documents as one literal.
constexpr JsonStorageSettings kCompact{.layout = -1, .indent = -1};

// Members are destroyed in reverse order, so the services outlive the factory built on their
// locator, and the vector outlives the stream that refers to it.
class JsonStorageTest : public testing::Test {
 protected:
  Storage Create(const JsonStorageSettings& settings = kCompact, bool auto_flush = false) {
    stream_->Init(bytes_);
    Storage root;
    EXPECT_EQ(factory_->CreateJsonStorage(stream_.get(), &settings, auto_flush, root.Ref()), sOk);
    return root;
  }
  // Hands back the result instead of expecting success, for tests of texts or modes that must
  // fail.
  result_t TryOpen(std::string_view text, Storage& root, bool read_only = false) {
    bytes_ = vector_t<std::uint8_t>(text.begin(), text.end());
    stream_->Init(bytes_);
    return factory_->OpenJsonStorage(stream_.get(), read_only, &kCompact, root.Ref());
  }
  Storage Open(std::string_view text) {
    Storage root;
    EXPECT_EQ(TryOpen(text, root), sOk) << text;
    return root;
  }
  std::string content() const { return {bytes_.begin(), bytes_.end()}; }
  // Any node will do: flushing a child writes the whole document, not just the part below that
  // child.
  std::string Save(const Storage& node) {
    EXPECT_EQ(node->Flush(), sOk);
    return content();
  }

  TestServices services_;
  vector_t<std::uint8_t> bytes_;
  ObjectPtr<BufferIO> stream_ = MakeObject<BufferIO>();
  ObjectPtr<JsonStorageFactory> factory_ = MakeObject<JsonStorageFactory>(services_.locator.get());
};

// Lists and null count as nodes, everything else as values, and each kind has its own index. Both
// members called "a" are listed, but a lookup by name finds the first, 1. Array elements are named
// by position across both kinds, so the nodes of [true,null,"x",[]] are 0001 and 0003.
TEST_F(JsonStorageTest, ShowsListsAsNodesAndTextsAsValues) {
  const Storage root = Open(R"({"a":1,"b":{"c":[true,null,"x",[]]},"d":null,"a":2,"e":"f"})");
  EXPECT_EQ(NameOf(root), "");
  EXPECT_EQ(NodeNames(root), "b d ");
  EXPECT_EQ(ValueNames(root), "a a e ");
  EXPECT_EQ(Get<int>(root, "a"), 1);
  const Storage array = Child(Child(root, 0u), "c");
  EXPECT_EQ(NameOf(array), "c");
  EXPECT_EQ(NodeNames(array), "0001 0003 ");
  EXPECT_EQ(ValueNames(array), "0000 0002 ");
  // Element names are read as numbers, so "2" finds the element that is listed as 0002.
  EXPECT_EQ(Get<string_t>(array, "2"), "x");
  EXPECT_EQ(NameOf(Child(array, 1u)), "0003");
  EXPECT_EQ(NodeNames(Child(root, "d")), "");

  Storage node;
  variant_t value;
  EXPECT_EQ(root->GetNode("a", node.Ref()), eNotFound);
  EXPECT_EQ(root->GetNode(2u, node.Ref()), eNotFound);
  EXPECT_EQ(root->GetValue("b", &value, nullptr), eNotFound);
  EXPECT_EQ(root->GetValue("d", &value, nullptr), eNotFound);
  EXPECT_EQ(root->GetValue(3u, &value, nullptr), eNotFound);
  EXPECT_EQ(array->GetValue("x", &value, nullptr), eInvalidArgument);
  // This number exceeds 32 bits, yet it counts as an index that isn't there, while "x" is no index
  // at all.
  EXPECT_EQ(array->GetValue("99999999999", &value, nullptr), eNotFound);
  // Removing tells a name held by a value from a missing one; GetNode above answers eNotFound for
  // the same name.
  EXPECT_EQ(root->RemoveNode("a"), eInvalidType);
  EXPECT_EQ(root->RemoveNode(nullptr), eInvalidArgument);
  std::uint32_t size = 1;
  char small[1];
  // The name "c" needs two bytes with its terminator, and the size reports that need on failure.
  EXPECT_EQ(array->GetName(small, &size), eBufferTooSmall);
  EXPECT_EQ(size, 2u);
}

TEST_F(JsonStorageTest, BuildsObjectsAndArrays) {
  const Storage root = Create();
  EXPECT_EQ(Save(root), "{}");
  Set(root, "port", std::uint16_t{53});
  const Storage list = Add(root, "list");
  // A node without children is written as null, because its first child decides whether it becomes
  // an object or an array.
  EXPECT_EQ(Save(root), R"({"port":53,"list":null})");
  // The four digits of "0001" turn the list into an array, and element 0000 can still be added
  // afterwards. The three digits of "001" don't do so, which makes that inner node an object.
  Set(list, "0001", true);
  Set(Add(list, "0000"), "001", 1);
  EXPECT_EQ(Save(list), R"({"port":53,"list":[{"001":1},true]})");
  // Setting a name again replaces its value: after the single removal below, no "port" is left in
  // the text.
  Set(root, "port", std::uint16_t{80});

  Storage node;
  EXPECT_EQ(list->AddNode("0000", node.Ref()), eAlreadyDone);
  EXPECT_EQ(list->AddNode("x", node.Ref()), eInvalidArgument);
  EXPECT_EQ(Set(list, "4000000000", 1), eInvalidArgument);
  EXPECT_EQ(Set(root, "list", 1), eInvalidType);
  EXPECT_EQ(Set(root, "new", anyptr_t()), eNotInitialized);
  // The refused value above must not leave an empty entry behind, so there is nothing to remove.
  EXPECT_EQ(Remove(root, "new"), eNotFound);
  EXPECT_EQ(Remove(root, "port"), sOk);
  EXPECT_EQ(Save(list), R"({"list":[{"001":1},true]})");

  // A first name that no array can have leaves the node open for others.
  const Storage open = Create();
  EXPECT_EQ(open->AddNode("99999999", node.Ref()), eInvalidArgument);
  Add(open, "name");
  EXPECT_EQ(Save(open), R"({"name":null})");
}

// Node objects keep to their item, not to its position. Removing element 0 renames the last one
// from 0002 to 0001. The second removal takes away the element around b, after which calls on b
// answer eNotFound.
TEST_F(JsonStorageTest, NodesFollowTheirItems) {
  Storage root = Open(R"([{"a":1},{"b":{"c":2}},{"d":3}])");
  const Storage b = Child(Child(root, 1u), "b");
  const Storage last = Child(root, 2u);
  EXPECT_EQ(root->RemoveNode("0000"), sOk);
  EXPECT_EQ(Get<int>(b, "c"), 2);
  EXPECT_EQ(NameOf(last), "0001");
  EXPECT_EQ(root->RemoveNode("0000"), sOk);
  std::uint32_t count = 0;
  EXPECT_EQ(b->GetName(nullptr, &count), eNotFound);
  EXPECT_EQ(b->GetNodesCount(&count), eNotFound);
  EXPECT_EQ(Set(b, "c", 1), eNotFound);
  // The remaining node must keep the document and its stream usable without the root object.
  root.reset();
  Set(last, "d", 4);
  EXPECT_EQ(Save(last), R"([{"d":4}])");
}

TEST_F(JsonStorageTest, WalksLongLists) {
  const Storage root = Create();
  for (int i = 0; i < 3000; ++i) {
    // 7 and 3000 share no factor, so the 3000 steps give 3000 different names in a mixed order;
    // step 1 makes "n7".
    const std::string name = "n" + std::to_string(i * 7 % 3000);
    if (i % 3 == 0) {
      Add(root, name.c_str());
    } else {
      Set(root, name.c_str(), i);
    }
  }
  EXPECT_EQ(Get<int>(root, "n7"), 1);
  EXPECT_EQ(Remove(root, "n7"), sOk);
  for (std::uint32_t i = 0; i < 1000; ++i) {
    // Nodes were added at every third step, so node i comes from step 3i: node 1 is "n21", and
    // node 143 is "n3", as 3003 wraps around.
    const std::string name = "n" + std::to_string(i * 3 * 7 % 3000);
    EXPECT_EQ(NameOf(Child(root, i)), name);
    EXPECT_EQ(NameOf(Child(root, name.c_str())), name);
  }

  const auto count_nodes = [&] {
    std::uint32_t count = 0;
    EXPECT_EQ(root->GetNodesCount(&count), sOk);
    return count;
  };
  EXPECT_EQ(count_nodes(), 1000u);
  EXPECT_EQ(root->RemoveNode("n0"), sOk);
  EXPECT_EQ(count_nodes(), 999u);
}

// The transformator calls back into the storage in the middle of SetValue, so that call must
// neither block nor see the new value yet.
TEST_F(JsonStorageTest, CountsWhatIsSetWhileATransformatorCounts) {
  struct Counter : IValueTransformator {
    result_t ToText(const variant_t*, char* buffer, std::uint32_t* size) override {
      *buffer = 'x';
      *size = 1;
      return node->GetValuesCount(&count);
    }
    result_t FromText(const char*, std::uint32_t, variant_t*) override { return eNotImplemented; }
    Storage node;
    std::uint32_t count = 0;
  } counter;
  counter.node = Create();
  for (const char* const name : {"a", "b"}) {
    const variant_t value = 1;
    EXPECT_EQ(counter.node->SetValue(name, &value, &counter), sOk);
  }
  EXPECT_EQ(counter.count, 1u);
  // During the second SetValue the count was 1. A storage that kept that number would still answer
  // 1 here instead of 2.
  EXPECT_EQ(counter.node->GetValuesCount(&counter.count), sOk);
  EXPECT_EQ(counter.count, 2u);
}

TEST_F(JsonStorageTest, KeepsValuesInTheirForms) {
  const std::uint8_t bytes[] = {10, 255, 16};
  // Fifty ticks are printed as .000005 below, so a tick is 100 nanoseconds.
  const datetime_t moment = *datetime::JoinTime(
      {.year = 2024, .month = 1, .day = 2, .hour = 3, .minute = 4, .second = 5});
  const struct {
    variant_t value;
    const char* text;
  } kCases[] = {
      {true, "true"},
      {std::int8_t{-128}, "-128"},
      {std::numeric_limits<std::int64_t>::min(), "-9223372036854775808"},
      {std::numeric_limits<std::uint64_t>::max(), "18446744073709551615"},
      {3.0, "3.0000000000000000e+00"},
      {datetime_t{moment.ticks + 50}, R"("2024-01-02 03:04:05.000005")"},
      {datetime_t::Invalid(), R"("")"},
      {string_t("\xFF/\n"), "\"\xFF\\/\\n\""},
      {wstring_t(u"\u00E9\U0001F600"), "\"\xC3\xA9\xF0\x9F\x98\x80\""},
      {vector_t<std::uint8_t>(bytes, bytes + 3), R"("0a ff 10")"},
      {vector_t<std::uint8_t>(), R"("")"},
      {byte_range_t(bytes, bytes + 3), R"("0a ff 10")"},
  };
  for (const auto& test : kCases) {
    const Storage root = Create();
    EXPECT_EQ(root->SetValue("v", &test.value, nullptr), sOk);
    EXPECT_EQ(Save(root), std::string("{\"v\":") + test.text + "}");

    const Storage copy = Open(content());
    // Reads each value back as the type it was written from, so the text form must lose nothing.
    test.value.Visit([&]<class T>(const T& expected) {
      // A byte range owns no memory, so the caller lends it room. Two bytes are too few for three;
      // with four, the range is shortened to the three that were read.
      if constexpr (std::is_same_v<T, byte_range_t>) {
        std::uint8_t room[4] = {};
        T small(room, room + 2);
        variant_t target = variant_t::Reference(small);
        EXPECT_EQ(copy->GetValue("v", &target, nullptr), eOutOfSpace);
        T range(room, room + 4);
        target = variant_t::Reference(range);
        EXPECT_EQ(copy->GetValue("v", &target, nullptr), sOk);
        EXPECT_EQ(range, expected);
      } else if constexpr (std::equality_comparable<T>) {
        EXPECT_TRUE(Get<T>(copy, "v") == expected) << test.text;
      }
    });
  }
}

// An empty variant lets the text choose. A fraction or exponent gives a double, even for 1E5.
// Negative numbers start at signed 32 bits, others at unsigned, and move on when they don't fit.
// The lowest number of a signed width already moves on: -2147483648 becomes 64 bits wide, and
// -9223372036854775808 a double.
TEST_F(JsonStorageTest, ChoosesTheTypeThatFits) {
  const struct {
    const char* text;
    std::uint32_t tag;
  } kCases[] = {
      {"\"1\"", types::kVariantWideString},
      {"false", types::kVariantBool},
      {"1.5", types::kVariantDouble},
      {"1E5", types::kVariantDouble},
      {"-2147483647", types::kVariantInt32},
      {"-2147483648", types::kVariantInt64},
      {"-9223372036854775808", types::kVariantDouble},
      {"53", types::kVariantUint32},
      {"4294967295", types::kVariantUint32},
      {"4294967296", types::kVariantUint64},
      {"18446744073709551616", types::kVariantDouble},
  };
  for (const auto& test : kCases) {
    variant_t value;
    EXPECT_EQ(Open(std::string("[") + test.text + "]")->GetValue(0u, &value, nullptr), sOk);
    EXPECT_EQ(value.tag(), test.tag) << test.text;
  }
}

// The variant's type says what is wanted, and the whole text must match it. Opening accepts even
// bare words such as 1x; the refusal comes when the value is read. In UTC, 1601-01-01
// 00:00:00+01:00 falls in the year 1600, which is refused too.
TEST_F(JsonStorageTest, RefusesTextsOfAnotherType) {
  const struct {
    variant_t type;
    const char* text;
  } kCases[] = {
      {true, "1"},
      {0, "1x"},
      {0, "-"},
      {0, "\"\""},
      {0, "+1"},
      {0.0, "x"},
      {datetime_t(), "1"},
      {datetime_t(), R"("2024-01-02")"},
      {datetime_t(), R"("2024-00-02 00:00:00")"},
      {datetime_t(), R"("2024-01-02 00:00:00 ")"},
      {datetime_t(), R"("1601-01-01 00:00:00+01:00")"},
      {wstring_t(), "\"\xFF\""},
      {vector_t<std::uint8_t>(), R"("0a fg")"},
      {vector_t<std::uint8_t>(), R"("0aff")"},
  };
  for (const auto& test : kCases) {
    variant_t value = test.type;
    const Storage root = Open(std::string("[") + test.text + "]");
    EXPECT_EQ(root->GetValue(0u, &value, nullptr), eUnexpected) << test.text;
  }
}

TEST_F(JsonStorageTest, ReadsTimesOfOtherZones) {
  const Storage root = Open(
      R"({"a":"2024-01-02T03:04:05.5+01:00","b":"2024-1-2 2:4:5Z","c":"2024-01-01 23:34:05-02:30"})");
  const datetime_t utc = Get<datetime_t>(root, "b");
  EXPECT_EQ(datetime::ToText(utc), "2024-01-02T02:04:05.000Z");
  // Digits after the dot count microseconds, so .5 adds 5 of them, or 50 ticks, to 02:04:05 UTC.
  EXPECT_EQ(Get<datetime_t>(root, "a").ticks, utc.ticks + 50);
  // An offset of -02:30 is added to reach UTC: 23:34:05 becomes 02:04:05 on the next day.
  EXPECT_EQ(Get<datetime_t>(root, "c"), utc);
}

TEST_F(JsonStorageTest, SavesWhenAndWhereItIsTold) {
  Storage root = Create();
  root.reset();
  EXPECT_EQ(content(), "");
  root = Create(kCompact, true);
  root.reset();
  EXPECT_EQ(content(), "{}");
  EXPECT_EQ(TryOpen("{}", root, true), sOk);
  Set(root, "a", 1);
  // A storage opened as read-only refuses to write to its stream.
  EXPECT_EQ(root->Flush(), eInvalidState);

  // A lone number is well formed but can't be a root, which gives another result than the broken
  // text below.
  EXPECT_EQ(TryOpen("1", root), eUnexpected);
  EXPECT_EQ(TryOpen("{", root), eInvalidState);
  EXPECT_EQ(factory_->OpenJsonStorage(nullptr, false, nullptr, root.Ref()), eInvalidArgument);

  root = Create({.layout = -1, .indent = 0, .skip_unique_id = true, .arrow_separator = true});
  // Setting the skipped name succeeds, but it is left out of the saved text.
  EXPECT_EQ(Set(root, "unique_id", 1), sOk);
  Set(root, "a", 1);
  EXPECT_EQ(Save(root), R"({ "a" => 1 })");
}

TEST_F(JsonStorageTest, RefusesNestingThatItCouldNotReadAgain) {
  Storage root = Create();
  Storage node = root;
  // With the root this makes 1500 levels, the deepest of them still null. Either a node or a value
  // in it would turn that null into one more nested object, so both are refused.
  for (int depth = 1; depth < 1500; ++depth) node = Add(node, "a");
  Storage deeper;
  EXPECT_EQ(node->AddNode("a", deeper.Ref()), eInsufficientResources);
  EXPECT_EQ(Set(node, "a", 1), eInsufficientResources);
  Open(Save(root));
}

// The shared check fetches the parent a second time and removes through that object, so nodes
// obtained through the first one must notice it.
TEST_F(JsonStorageTest, NodesFollowRemovalsByOthers) { RemoveThroughAnotherObject(Create()); }

// Four threads work under one root, each on a name of its own, and must leave it empty.
TEST_F(JsonStorageTest, ServesSeveralThreads) { UseOnManyThreads(Create()); }

}  // namespace
