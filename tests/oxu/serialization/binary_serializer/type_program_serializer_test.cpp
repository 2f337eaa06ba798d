/*
 * Checks the bytes that a type program serializer writes and its handling of input on the way
 * back. The fixture makes one serializer, and Store and Restore run it over a stream that moves
 * single bytes, keeping the four-byte header out of the tests' sight. Check joins the two into a
 * round trip with expected bytes. The structures in `described` get field lists through Structure
 * specializations, and kNodeOf gives the nodes handed to the serializer. The last test feeds in
 * faulty input and compares result codes and traced lines.
 */
#include "oxu/serialization/type_programs/type_program_serializer.h"

#include <algorithm>
#include <vector>

#include <gtest/gtest.h>
#include <oxu/runtime/value/type_program.h>

#include "support/sample_record.h"
#include "support/test_services.h"

namespace described {

struct Inner {
  std::uint16_t port = 0;
  oxu::string_t name;
};
// A pointer is stored as a flag and the value it points to, so `target` must already point
// somewhere when bytes with a value for it are restored.
struct Outer {
  std::int32_t number = 0;
  Inner inner;
  oxu::vector_t<oxu::wstring_t> texts;
  std::uint32_t* target = nullptr;
};
// A view owns no characters, so a text read from a stream has no place to go. Restoring one is
// expected to give eNotSupported.
struct WithView {
  oxu::string_view_t text;
};
// Takes up memory but has an empty field list, so an element adds no bytes to the stream. A huge
// count of these would never be stopped by the end of the input.
struct Nothing {
  std::uint64_t unused = 0;
};

}  // namespace described

namespace oxu::types {

// The language wants an explicit specialization declared before the first use that would
// instantiate it, so these stand above the tests that use kNodeOf. The order in kFields is the
// order of the stored bytes.
template <>
struct Structure<described::Inner> {
  static inline const described::Inner kPrototype{};
  static constexpr std::tuple kFields{OXU_TYPE_FIELD(described::Inner, port),
                                      OXU_TYPE_FIELD(described::Inner, name)};
};
template <>
struct Structure<described::Outer> {
  static inline const described::Outer kPrototype{};
  static constexpr std::tuple kFields{
      OXU_TYPE_FIELD(described::Outer, number), OXU_TYPE_FIELD(described::Outer, inner),
      OXU_TYPE_FIELD(described::Outer, texts), OXU_TYPE_FIELD(described::Outer, target)};
};
template <>
struct Structure<described::WithView> {
  static inline const described::WithView kPrototype{};
  static constexpr std::tuple kFields{OXU_TYPE_FIELD(described::WithView, text)};
};
template <>
struct Structure<described::Nothing> {
  static inline const described::Nothing kPrototype{};
  static constexpr std::tuple<> kFields{};
};

}  // namespace oxu::types

namespace oxu {
namespace {

using types::kNodeOf;
using types::MetaTypeNode;
using Bytes = std::vector<std::uint8_t>;

// Takes and gives one byte at a time, up to a limit.
class ByteStream : public Implements<IIO> {
 public:
  Bytes bytes;
  std::size_t position = 0;
  // SIZE_MAX means no limit in practice. Bytes already in the stream count towards it.
  std::size_t limit = SIZE_MAX;

  // The requested count is not looked at: a call gives one byte, or zero with sOk at the end, so
  // callers must loop and take zero as the end. The buffer needs room for at least one byte.
  result_t Read(void* buffer, std::uint32_t, std::uint32_t* read) override {
    *read = position < bytes.size();
    if (*read) *static_cast<std::uint8_t*>(buffer) = bytes[position++];
    return sOk;
  }
  // A full stream also answers sOk, with zero written. The serializer has to turn that into
  // eBufferTooSmall itself.
  result_t Write(const void* data, std::uint32_t, std::uint32_t* written) override {
    *written = bytes.size() < limit;
    if (*written) bytes.push_back(*static_cast<const std::uint8_t*>(data));
    return sOk;
  }
  // With these refused, the serializer has to get by on Read and Write alone.
  result_t Seek(SeekOrigin, std::int64_t, std::uint64_t*) override { return eNotSupported; }
  result_t GetPosition(std::uint64_t*) override { return eNotSupported; }
  result_t GetSize(std::uint64_t*) override { return eNotSupported; }
  result_t SetSize(std::uint64_t) override { return eNotSupported; }
  result_t Flush() override { return eNotSupported; }
};

// Knows the primitives.
class Resolver : public Implements<ITypeResolver> {
 public:
  // Copies the node only when the code is known. Otherwise `node` stays as it was and the null
  // pointer is returned as false.
  bool Resolve(std::uint32_t code, MetaTypeNode* node) override {
    const MetaTypeNode* const found = types::FindPrimitiveNode(code);
    if (found) *node = *found;
    return found;
  }
};

class TypeProgramSerializerTest : public testing::Test {
 protected:
  TypeProgramSerializerTest() {
    const auto factory = Object<TypeProgramSerializerFactory>::New(services_.locator.get());
    factory->CreateTypeProgramSerializer(0, MakeObject<Resolver>().get(), serializer_.Ref());
  }

  // Without the header.
  Bytes Store(const MetaTypeNode& node, const void* value) {
    const auto stream = MakeObject<ByteStream>();
    EXPECT_EQ(serializer_->SerializeValue(node, value, stream.get()), sOk);
    EXPECT_EQ(Bytes(stream->bytes.begin(), stream->bytes.begin() + 4), (Bytes{1, 0, 8, 0}));
    return Bytes(stream->bytes.begin() + 4, stream->bytes.end());
  }
  result_t Restore(Bytes bytes, const MetaTypeNode& node, void* value) {
    const auto stream = MakeObject<ByteStream>();
    stream->bytes = {1, 0, 8, 0};
    stream->bytes.insert(stream->bytes.end(), bytes.begin(), bytes.end());
    const result_t result = serializer_->DeserializeValue(stream.get(), node, value);
    // A success must also use up the input, so surplus bytes fail the test even when the value is
    // right.
    EXPECT_TRUE(result != sOk || stream->position == stream->bytes.size());
    return result;
  }

  // Stores the value, compares the bytes, and restores them into `target`.
  template <class T>
  void Check(const T& value, const Bytes& bytes, T target = {}) {
    // Passing a filled `target` shows that restoring replaces old content instead of adding to it.
    // A failed ASSERT_EQ below leaves only Check, not the test that called it.
    EXPECT_EQ(Store(kNodeOf<T>, &value), bytes);
    ASSERT_EQ(Restore(bytes, kNodeOf<T>, &target), sOk);
    EXPECT_TRUE(target == value);
  }

  // Members end in reverse order, so the serializer is released while the services still exist.
  TestServices services_;
  ObjectPtr<ITypeProgramSerializer> serializer_;
};

TEST_F(TypeProgramSerializerTest, StoresAndRestoresValues) {
  // Numbers of 32 and 64 bits go out in groups of seven bits, highest first, with 0x80 set on all
  // bytes but the last: 300 is 2 * 128 + 44, hence 0x82, 0x2C. A negative number is taken by its
  // unsigned bits, so -1 needs five bytes.
  Check(std::uint32_t{300}, {0x82, 0x2C});
  Check(std::int32_t{-1}, {0x8F, 0xFF, 0xFF, 0xFF, 0x7F});
  Check(std::int64_t{0}, {0});
  // These three differ in length: 49 bits fill seven groups, 56 bits fill eight, and 64 bits need
  // ten, the first with a single bit.
  Check(std::uint64_t{0x1EDCBA9876543}, {0xFB, 0xB9, 0xBA, 0xCC, 0x9D, 0xCA, 0x43});
  Check(std::uint64_t{0xFEDCBA98765432}, {0xFF, 0xB7, 0x97, 0xA9, 0xC3, 0xD9, 0xA8, 0x32});
  Check(std::uint64_t{0xFEDCBA9876543210},
        {0x81, 0xFE, 0xEE, 0xAE, 0xD3, 0x87, 0xB2, 0xD0, 0xE4, 0x10});
  // Sixteen-bit numbers are not packed but take two bytes, the low one first.
  Check(std::uint16_t{0x1234}, {0x34, 0x12});
  Check(true, {1});
  // A double is packed by its bit pattern. For 2.0 that is 0x4000000000000000, whose highest set
  // bit is bit 62, so nine groups are needed: 0x40 and eight zeros.
  Check(2.0, {0xC0, 0x80, 0x80, 0x80, 0x80, 0x80, 0x80, 0x80, 0x00});
  Check(string_t("abc"), {3, 'a', 'b', 'c'}, string_t("what was there"));
  // Wide texts are stored as UTF-8, and the length counts those bytes, not characters: one U+00E9
  // gives 2.
  Check(wstring_t(u"\u00E9"), {2, 0xC3, 0xA9});
  Check(basic_string_t<char32_t>(U"\U0001F600"), {4, 0xF0, 0x9F, 0x98, 0x80});
  Check(vector_t<std::uint8_t>{1, 2, 3}, {3, 1, 2, 3}, {9, 9, 9, 9, 9});
  Check(vector_t<std::uint32_t>{}, {0}, {9});
  Check(vector_t<string_t>{"a", ""}, {2, 1, 'a', 0}, {"b"});
  Check(optional_t<std::uint16_t>(0x1234), {1, 0x34, 0x12});
  Check(optional_t<std::uint16_t>(), {0}, optional_t<std::uint16_t>(5));
  // The count 100,000 is 6 * 16384 + 13 * 128 + 32, hence 0x86, 0x8D, 0x20. One zero byte per
  // element follows, which makes 100,003 bytes.
  Check(vector_t<std::uint32_t>(100'000), [] {
    Bytes bytes(100'003);
    std::copy_n(std::begin({0x86, 0x8D, 0x20}), 3, bytes.begin());
    return bytes;
  }());
}

TEST_F(TypeProgramSerializerTest, StoresAndRestoresStructures) {
  std::uint32_t target = 7;
  described::Outer value{-1, {80, "a"}, {u"b", u"c"}, &target};
  const MetaTypeNode& node = kNodeOf<described::Outer>;
  const Bytes bytes = Store(node, &value);
  // In field order: -1 in five bytes, port 80 in two, the name with its length, two texts with
  // theirs, then flag 1 for a valid pointer and its target 7.
  EXPECT_EQ(bytes, (Bytes{0x8F, 0xFF, 0xFF, 0xFF, 0x7F, 80, 0, 1, 'a', 2, 1, 'b', 1, 'c', 1, 7}));

  std::uint32_t restored_target = 0;
  described::Outer restored;
  restored.target = &restored_target;
  ASSERT_EQ(Restore(bytes, node, &restored), sOk);
  EXPECT_EQ(restored.inner.name, "a");
  EXPECT_EQ(restored.texts, value.texts);
  EXPECT_EQ(restored_target, 7u);

  // Every truncation is noticed, and leaves a value that can be ended.
  for (std::size_t size = 0; size < bytes.size(); ++size) {
    described::Outer part;
    // The 15-byte prefix ends right after the pointer's flag. With a null `target` it could fail
    // for the pointer instead of for the missing byte.
    part.target = &restored_target;
    EXPECT_EQ(Restore(Bytes(bytes.begin(), bytes.begin() + size), node, &part), eBufferTooSmall);
  }
}

TEST_F(TypeProgramSerializerTest, ReadsIntoArraysAndRangesAsTheyAre) {
  std::uint32_t array[4] = {1, 2, 3, 4};
  EXPECT_EQ(Store(kNodeOf<std::uint32_t[4]>, array), (Bytes{4, 1, 2, 3, 4}));
  // The stored count 9 has no effect on an array: its own length of 4 decides how many elements
  // are read.
  EXPECT_EQ(Restore({9, 5, 6, 7, 8}, kNodeOf<std::uint32_t[4]>, array), sOk);
  EXPECT_EQ(array[3], 8u);

  range_t<std::uint32_t*> range(array, array + 4);
  EXPECT_EQ(Restore({2, 1, 2}, kNodeOf<range_t<std::uint32_t*>>, &range), sOk);
  EXPECT_EQ(range.size(), 2u);
  EXPECT_EQ(array[0], 1u);
  // The restore before this one shrank the range to two elements, so three no longer fit, although
  // the array behind it has four.
  EXPECT_EQ(Restore({3, 1, 2, 3}, kNodeOf<range_t<std::uint32_t*>>, &range), eNotSupported);
  range_t<const std::uint32_t*> constant(array, array + 4);
  EXPECT_EQ(Restore({1, 1}, kNodeOf<range_t<const std::uint32_t*>>, &constant), eNotSupported);
}

TEST_F(TypeProgramSerializerTest, KeepsValuesOfAnyType) {
  const types::any_t any(std::uint32_t{300});
  const MetaTypeNode& node = kNodeOf<types::any_t>;
  // The type code comes before the value, here 21 for std::uint32_t. A lone 0 stands for an empty
  // any_t.
  EXPECT_EQ(Store(node, &any), (Bytes{21, 0x82, 0x2C}));
  types::any_t restored;
  ASSERT_EQ(Restore({21, 0x82, 0x2C}, node, &restored), sOk);
  EXPECT_EQ(*restored.get_if<std::uint32_t>(), 300u);
  ASSERT_EQ(Restore({0}, node, &restored), sOk);
  EXPECT_TRUE(restored.empty());
  EXPECT_EQ(Restore(Bytes(100'000, 32), node, &restored), eInsufficientResources);
}

TEST_F(TypeProgramSerializerTest, TellsWhatIsWrong) {
  std::uint32_t number = 0;
  described::Outer without_target;
  described::Outer with_target;
  with_target.target = &number;
  types::any_t any;
  described::WithView view;
  vector_t<described::Nothing> nothings;
  vector_t<std::uint64_t> numbers;
  const std::uint8_t tuple[] = {4, 0, 8, 1, 0, 0, 4, 0x1E, 4, 1, 24};  // of an unknown primitive
  const MetaTypeNode bad_tuple(nullptr, 4, 0, {tuple, std::end(tuple)});
  // The rows hold pointers and references to the objects above, which must outlive the loop. A
  // null `line` means that the failure must trace nothing.
  const struct {
    const char* name;
    Bytes bytes;
    const MetaTypeNode& node;
    void* value;
    result_t result;
    const char* line;
  } kCases[] = {
      {"a target for a null pointer",
       {0, 0, 0, 0, 0, 1, 7},
       kNodeOf<described::Outer>,
       &without_target,
       eInvalidType,
       "Error: `invalid indirection (in stream: valid ptr, in object: nullptr or const)` while "
       "working on `target` of `user-defined value`: 0x8000005d (Invalid type)"},
      {"no target for a pointer",
       {0, 0, 0, 0, 0, 0},
       kNodeOf<described::Outer>,
       &with_target,
       eInvalidType,
       "Error: `invalid indirection (in stream: nullptr, in object: valid ptr)` while working on "
       "`target` of `user-defined value`: 0x8000005d (Invalid type)"},
      {"an unknown type in an any_t",
       {0x81, 0x00},
       kNodeOf<types::any_t>,
       &any,
       eInvalidType,
       "Error: `typeid:0x00000080` while working on `user-defined value`: 0x8000005d (Invalid "
       "type)"},
      {"an unknown primitive",
       {0},
       bad_tuple,
       &number,
       eInvalidType,
       "Error: `unknown type` while working on `item` of `user-defined value`: 0x8000005d (Invalid "
       "type)"},
      {"a described record", {0}, kNodeOf<sample::Point>, &number, eNotSupported, nullptr},
      {"a view", {1, 'a'}, kNodeOf<described::WithView>, &view, eNotSupported, nullptr},
      {"a text of 4 GB",
       {0x8F, 0xFF, 0xFF, 0xFF, 0x7F},
       kNodeOf<string_t>,
       &without_target.inner.name,
       eOutOfMemory,
       nullptr},
      {"a text of 2 GB",
       {0x87, 0xFF, 0xFF, 0xFF, 0x7F},
       kNodeOf<string_t>,
       &without_target.inner.name,
       eBufferTooSmall,
       nullptr},
      {"a vector of 2 GB",
       {0x80 | 1, 0x80, 0x80, 0x80, 0},
       kNodeOf<vector_t<std::uint64_t>>,
       &numbers,
       eBufferTooSmall,
       nullptr},
      {"elements without bytes",
       {0x81, 0xFF, 0xFF, 0xFF, 0x7F},
       kNodeOf<vector_t<described::Nothing>>,
       &nothings,
       eInvalidSize,
       nullptr},
  };
  for (const auto& expected : kCases) {
    SCOPED_TRACE(expected.name);
    // Lines left from an earlier row would spoil the count below.
    services_.tracer->Clear();
    EXPECT_EQ(Restore(expected.bytes, expected.node, expected.value), expected.result);
    const auto lines = services_.tracer->lines();
    ASSERT_EQ(lines.size(), expected.line ? 1u : 0u);
    EXPECT_EQ(lines.empty() ? "" : lines[0].text, expected.line ? expected.line : "");
  }
  // The vector row claimed 1 << 28 elements of eight bytes, 2 GB. Memory has to grow with the
  // input that arrives, not with the claimed count.
  EXPECT_LE(numbers.capacity(), 100'000u);

  const auto stream = MakeObject<ByteStream>();
  // Only the 9 in place of 8 differs from the header that Restore writes, and that is enough for a
  // refusal.
  stream->bytes = {1, 0, 9, 0, 5};
  EXPECT_EQ(serializer_->DeserializeValue(stream.get(), kNodeOf<std::uint32_t>, &number),
            eInvalidVersion);
  // Five bytes are already there, so two more fit, fewer than the four of the header.
  stream->limit = 7;
  EXPECT_EQ(serializer_->SerializeValue(kNodeOf<std::uint32_t>, &number, stream.get()),
            eBufferTooSmall);
  ObjectPtr<IObject> interface_pointer;
  EXPECT_EQ(serializer_->SerializeValue(kNodeOf<ObjectPtr<IIO>>, &interface_pointer, stream.get()),
            eNotImplemented);
  EXPECT_TRUE(services_.tracer->Contains("Error: `10` while working on `user-defined value`"));
}

}  // namespace
}  // namespace oxu
