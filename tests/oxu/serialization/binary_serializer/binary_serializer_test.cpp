/*
 * Checks the binary form of records from both sides: the exact bytes that storing yields, and what
 * restoring makes of good, foreign and broken bytes. The fixture owns the services and one
 * serializer; its Store turns a record into bytes and its Restore reads bytes into a record that
 * the test already has. The small record types in front of it stand for two versions of one type,
 * for a type that cannot be looked up, and for fields whose neighbours show where reading went on.
 * Later tests put a stream and a storage kept in memory behind the same serializer.
 */
#include "oxu/serialization/binary_serializer/binary_serializer.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <string>
#include <vector>

#include <gtest/gtest.h>
#include <oxu/runtime/value/record.h>

#include "support/sample_record.h"
#include "support/test_services.h"

namespace versions {

// Shares its id with New, so the bytes of one are accepted as the other. New may only append
// fields: the two in front must keep their order and types.
struct Old {
  std::uint32_t number = 0;
  oxu::string_t text;
};
OXU_RECORD(Old, 0x5A000010, number, text);

struct New {
  std::uint32_t number = 0;
  oxu::string_t text;
  // The default is not zero, so a test can tell a field that was left alone from one that was
  // overwritten with nothing.
  std::uint16_t port = 80;
  oxu::vector_t<std::uint32_t> sizes;
};
OXU_RECORD(New, 0x5A000010, number, text, port, sizes);

// Puts a field behind the versioned record. If the reader lost its place at the end of inner, last
// would come out wrong.
template <class Version>
struct Holder {
  Version inner;
  std::uint8_t last = 0;
};
using OldHolder = Holder<Old>;
using NewHolder = Holder<New>;
OXU_RECORD(OldHolder, 0x5A000011, inner, last);
OXU_RECORD(NewHolder, 0x5A000011, inner, last);

// Nobody finds its descriptor.
struct Unknown {
  std::uint32_t number = 5;
};
OXU_RECORD(Unknown, 0x5A000012, number);

// Holds records whose type is only known from the bytes, once alone and once in a vector. As in
// Holder, last shows whether reading went on at the right byte.
struct Parts {
  oxu::any_record_t<sample::Part> part;
  oxu::vector_t<oxu::any_record_t<sample::Part>> parts;
  std::uint8_t last = 0;
};
OXU_RECORD(Parts, 0x5A000013, part, parts, last);

// One field for each kind of length or count that malformed input can get wrong.
// RefusesMalformedInput spells out the bytes in just this order.
struct Texts {
  std::uint32_t number = 0;
  oxu::string_t narrow;
  oxu::wstring_t wide;
  oxu::vector_t<std::uint32_t> sizes;
  sample::Point point;
  std::uint8_t id[2] = {};
};
OXU_RECORD(Texts, 0x5A000014, number, narrow, wide, sizes, point, id);

}  // namespace versions

namespace oxu {
namespace {

using Bytes = std::vector<std::uint8_t>;

Bytes operator+(Bytes a, const Bytes& b) {
  a.insert(a.end(), b.begin(), b.end());
  return a;
}

// The view wants a record that can be changed, hence the cast. Use it for storing only, since
// restoring through it would write to a const record.
template <class T>
anyptr_view_t ViewOf(const T& record) {
  return anyptr_view_t(const_cast<T&>(record));
}

class BinarySerializerTest : public testing::Test {
 protected:
  BinarySerializerTest() {
    services_.locator->Set<IMetaInfoProvider>(MakeObject<sample::Types>());
    serializer_ = Object<BinarySerializer>::New(services_.locator.get());
  }

  template <class T>
  Bytes Store(const T& record, std::uint32_t flags = 0) {
    const auto bytes = serializer_->SerializeToVector(ViewOf(record), flags);
    return Bytes(bytes.begin(), bytes.end());
  }

  // Restores into the record. `consumed` is how many bytes that took.
  template <class T>
  result_t Restore(const Bytes& bytes, T& record, std::uint32_t flags = 0,
                   std::size_t* consumed = nullptr, IErrorDescription** errors = nullptr) {
    anyptr_t value;
    // Attached without an allocator, because the record belongs to the caller and often lives on
    // the stack. The descriptor fixes the type, so bytes of another type end in eNotMatched.
    value.Attach(&record, DescriptorOf<T>, nullptr);
    BinaryOptions options{.flags = flags};
    byte_range_t range(bytes);
    const result_t result = serializer_->DeserializeFromRange(&value, &options, &range, errors);
    // The range comes back cut down to the bytes that were read, so its size is the count.
    if (consumed) *consumed = range.size();
    return result;
  }

  TestServices services_;
  ObjectPtr<BinarySerializer> serializer_;
};

TEST_F(BinarySerializerTest, WritesTheBytesThatPackWrites) {
  std::FILE* const pipe = popen("perl '" SAMPLE_RECORD_SCRIPT "'", "r");
  ASSERT_NE(pipe, nullptr);
  Bytes expected(10000);
  // The script's output is taken up to 10000 bytes and the vector is then cut to what arrived.
  // Longer output would be truncated and the comparison would fail.
  expected.resize(std::fread(expected.data(), 1, expected.size(), pipe));
  // A script that cannot run or dies halfway leaves a non-zero status, which is reported here
  // rather than as a difference in bytes.
  ASSERT_EQ(pclose(pipe), 0);
  EXPECT_EQ(Store(sample::MakeFull()), expected);
}

TEST_F(BinarySerializerTest, RestoresWhatItStored) {
  // reads_to_end tells whether the outermost record claims whatever follows it. Those forms count
  // the three bytes 0xEE added below as consumed, while the two others stop exactly behind the
  // last field.
  const struct {
    std::uint32_t flags;
    bool reads_to_end;
  } kForms[] = {{0, true},
                {eBinaryNoHeader, true},
                {eBinaryNoRecordSizes, false},
                {eBinaryAbsoluteRecordEnds, false},
                {eBinaryStrictRestore, true},
                {eBinaryStreamFormat | eBinaryNoHeader, true}};
  for (const auto& form : kForms) {
    // Since it still holds the previous case when the next is restored, a field that restoring
    // fails to clear shows up as a difference.
    sample::Record restored;  // is restored over and over
    for (const sample::Case& state : sample::kCases) {
      SCOPED_TRACE(testing::Message() << state.name << ", flags " << form.flags);
      const sample::Record record = state.make();
      Bytes bytes = Store(record, form.flags);
      const std::size_t size = bytes.size();
      bytes.insert(bytes.end(), 3, 0xEE);
      std::size_t consumed = 0;
      ASSERT_EQ(Restore(bytes, restored, form.flags, &consumed), sOk);
      EXPECT_EQ(sample::FindDifferences(restored, record), "");
      EXPECT_EQ(consumed, form.reads_to_end ? bytes.size() : size);
    }
  }
}

TEST_F(BinarySerializerTest, ReadsOlderAndNewerVersions) {
  versions::OldHolder old_record{{7, "old"}, 9};
  versions::NewHolder new_record{{8, "new", 443, {1, 2}}, 10};
  // The old type reads number and text, then has to jump over port and sizes to find last, which
  // is 10.
  versions::OldHolder from_new;
  versions::NewHolder from_old;
  ASSERT_EQ(Restore(Store(new_record), from_new), sOk);
  EXPECT_EQ(from_new.inner.text, "new");
  EXPECT_EQ(from_new.last, 10);
  ASSERT_EQ(Restore(Store(old_record), from_old), sOk);
  EXPECT_EQ(from_old.inner.text, "old");
  // The old bytes end before port, so it keeps its default instead of becoming zero.
  EXPECT_EQ(from_old.inner.port, 80);
  EXPECT_EQ(from_old.last, 9);
}

// An unknown type in a single field leaves that field empty; in a vector its element vanishes and
// the rest move up. Of three parts two remain, and "b" goes from index 2 to index 1.
TEST_F(BinarySerializerTest, LeavesOutRecordsOfUnknownTypes) {
  versions::Parts record;
  record.part = anyptr_t(versions::Unknown());
  record.parts.resize(3);
  record.parts[0] = sample::Part{1, "a"};
  record.parts[1] = anyptr_t(versions::Unknown());
  record.parts[2] = sample::Part{2, "b"};
  record.last = 9;

  versions::Parts restored;
  ASSERT_EQ(Restore(Store(record), restored), sOk);
  EXPECT_FALSE(restored.part);
  ASSERT_EQ(restored.parts.size(), 2u);
  EXPECT_EQ(restored.parts[1].get<sample::Part>().title, "b");
  EXPECT_EQ(restored.last, 9);
  // Strict restoring reports the same bytes instead of dropping the record.
  EXPECT_EQ(Restore(Store(record), restored, eBinaryStrictRestore), eMetaInfoNotFound);
  // Without sizes nothing tells where they end.
  EXPECT_EQ(Restore(Store(record, eBinaryNoRecordSizes), restored, eBinaryNoRecordSizes),
            eUnexpected);
}

TEST_F(BinarySerializerTest, RefusesMalformedInput) {
  // A header of four bytes, then the id of Texts as a number in groups of seven bits, the highest
  // group first, where a set top bit means that more follow. The groups 5, 0x50, 0, 0 and 0x14
  // make 0x50000000 + 0x0A000000 + 0x14 = 0x5A000014.
  const Bytes id = {1, 0, 0, 0, 0x85, 0xD0, 0x80, 0x80, 0x14};
  // The bytes behind the id follow the fields of Texts: 1 is the number, and the zeros after it
  // are empty texts and vectors up to the field under test. The vector's count 0x8F, 0xFF, 0xFF,
  // 0xFF, 0x7F decodes to 0xFFFFFFFF, which must not become an allocation. A count or record size
  // beyond the end still gives sOk, whereas a text beyond the end is an error.
  const struct {
    const char* name;
    Bytes bytes;
    result_t result;
    std::uint32_t flags = 0;
  } kCases[] = {
      {"nothing", {}, eOutOfSpace},
      {"half a header", {1, 0, 0}, eInvalidSize},
      {"other flags", id, eInvalidSignature, eBinaryNoRecordSizes},
      {"no id", {1, 0, 0, 0}, eOutOfSpace},
      {"another id", {1, 0, 0, 0, 5}, eNotMatched},
      {"no fields", id, sOk},
      {"a number without its end", id + Bytes{0x81}, eInvalidSize},
      {"a number that is too long", id + Bytes{0x81, 0x81, 0x81, 0x81, 0x81, 1}, eUnspecified},
      {"a text beyond the end", id + Bytes{1, 3, 'a', 'b'}, eUnspecified},
      {"a wide text beyond the end", id + Bytes{1, 0, 3, 'a', 'b'}, eUnspecified},
      {"half a unit", id + Bytes{1, 0, 2, 'a', 0x81}, eUnspecified},
      {"a unit of four bytes", id + Bytes{1, 0, 2, 0x81, 0x81, 0x81, 1, 'a'}, eUnspecified},
      {"a vector beyond the end", id + Bytes{1, 0, 0, 0x8F, 0xFF, 0xFF, 0xFF, 0x7F}, sOk},
      {"a record beyond the end", id + Bytes{1, 0, 0, 0, 3, 0, 0, 0, 1, 2}, sOk},
      {"more bytes than there is room for", id + Bytes{1, 0, 0, 0, 0, 0, 0, 0, 3, 1, 2, 3},
       eBufferTooSmall},
  };
  for (const auto& input : kCases) {
    versions::Texts record;
    EXPECT_EQ(Restore(input.bytes, record, input.flags), input.result) << input.name;
    // Holds for failures as well: half a text must not stay behind in the record.
    EXPECT_TRUE(record.narrow.empty() && record.wide.empty() && record.sizes.empty()) << input.name;
  }
}

// Each of them holds the next one. Their base counts as one more.
TEST_F(BinarySerializerTest, LimitsHowDeepRecordsLie) {
  anyptr_t chain;
  // Makes kMostNestedRecords - 1 records, which together with the base of the innermost just reach
  // the limit.
  for (int depth = 1; depth < kMostNestedRecords; ++depth) {
    sample::Record outer;
    outer.first = std::move(chain);
    chain = anyptr_t(std::move(outer));
  }
  // Without header and sizes a record is no more than its id and fields, which lets the bytes be
  // cut and repeated further down.
  Bytes bytes = Store(chain.get<sample::Record>(), eBinaryNoHeader | eBinaryNoRecordSizes);
  sample::Record restored;
  EXPECT_EQ(Restore(bytes, restored, eBinaryNoHeader | eBinaryNoRecordSizes), sOk);
  EXPECT_TRUE(restored.first.get_if<anyptr_t>());

  sample::Record one_more;
  one_more.first = std::move(chain);
  // Storing has the same limit as restoring, so it cannot produce bytes that would be refused
  // later.
  EXPECT_THROW(Store(one_more), exception);

  // What Store refuses is made by hand: the record as it is in front of the variant that holds the
  // next one, over and over.
  const Bytes empty = Store(sample::Record(), eBinaryNoHeader | eBinaryNoRecordSizes);
  sample::Record holder;
  holder.first = anyptr_t(sample::Record());
  const Bytes one = Store(holder, eBinaryNoHeader | eBinaryNoRecordSizes);
  // Both records begin with the same five bytes. The search starts behind those of the outer
  // record, or it would match there and the piece to repeat would be empty.
  const auto begin = std::search(one.begin() + 5, one.end(), empty.begin(), empty.begin() + 5);
  Bytes endless;
  // The levels are opened 100000 times and never closed. The limit has to stop the reader long
  // before the stack or the input runs out.
  for (int i = 0; i < 100000; ++i) endless.insert(endless.end(), one.begin(), begin);
  EXPECT_EQ(Restore(endless, restored, eBinaryNoHeader | eBinaryNoRecordSizes),
            eInsufficientResources);
}

TEST_F(BinarySerializerTest, WritesToBlocksOfTheCallerAndOfTheAllocator) {
  // Takes 62 bytes: four for the header, five for the id, two for 300, one for the length and 50
  // for the text. That lies between the rooms of 10 and 100 used below.
  const sample::Part record{300, "a text of some length, longer than the first block"};
  const Bytes expected = Store(record);
  const auto size_of_all = static_cast<std::uint32_t>(expected.size());
  std::uint8_t block[100];
  const struct {
    const char* name;
    std::uint32_t room;
    bool has_allocator;
    std::uint32_t flags;
    result_t result;
  } kCases[] = {{"enough room", size_of_all, false, 0, sOk},
                {"enough room, and an allocator", 100, true, 0, sOk},
                {"no room", size_of_all - 1, false, 0, eBufferTooSmall},
                {"no room, but an allocator", 10, true, 0, sOk},
                {"measured", 10, false, eBinaryMeasureOnly, eBufferTooSmall},
                {"measured without a block", 0, false, eBinaryMeasureOnly, eBufferTooSmall}};
  for (const auto& each : kCases) {
    SCOPED_TRACE(each.name);
    std::uint8_t* data = each.room == 0 ? nullptr : block;
    std::uint32_t size = each.room;
    // Only a case with an allocator may answer with a block other than the caller's.
    IAllocator* const allocator = each.has_allocator ? services_.allocator.get() : nullptr;
    const std::int64_t before = services_.allocator->balance();
    EXPECT_EQ(serializer_->SerializeToBuffer(ViewOf(record), allocator, &data, &size, each.flags),
              each.result);
    if (each.result == sOk) {
      EXPECT_EQ(Bytes(data, data + size), expected);
      // The caller's block is kept whenever it is large enough, even if an allocator is at hand.
      // With 10 bytes of room the result lies in a new block, which the caller must free with that
      // same allocator.
      EXPECT_EQ(data == block, each.room >= size_of_all);
      if (data != block) allocator->Free(data);
    } else if (each.flags & eBinaryMeasureOnly) {
      // Measuring reports eBufferTooSmall although nothing went wrong; the size that is needed
      // comes back through the size argument.
      EXPECT_EQ(size, size_of_all);
    }
    EXPECT_EQ(services_.allocator->balance(), before);
  }

  std::uint8_t* data = nullptr;
  std::uint32_t size = 0;
  const std::int64_t before = services_.allocator->balance();
  // Lets the allocator run dry in the middle of storing. The unchanged balance afterwards shows
  // that a block taken before the failure was given back.
  services_.allocator->FailAfter(1);
  EXPECT_EQ(
      serializer_->SerializeToBuffer(ViewOf(record), services_.allocator.get(), &data, &size, 0),
      eOutOfMemory);
  services_.allocator->FailAfter(-1);
  EXPECT_EQ(services_.allocator->balance(), before);
  // A missing place for the result is a mistake of the caller. It surfaces as a result code, not
  // as an exception, because this method belongs to the interface.
  EXPECT_EQ(serializer_->SerializeToBuffer(ViewOf(record), nullptr, nullptr, &size, 0),
            eExceptionWithoutResult);
}

TEST_F(BinarySerializerTest, MakesTheRecordThatTheBytesName) {
  const Bytes bytes = Store(sample::Part{300, "abc"});
  const std::int64_t before = services_.allocator->balance();
  {
    // Has neither a type nor a record, so the id in the bytes decides what is made. The scope ends
    // its life before the balance is checked.
    anyptr_t value;
    std::uint32_t consumed = 0;
    ASSERT_EQ(serializer_->DeserializeFromBuffer(bytes, &value, &consumed, 0), sOk);
    EXPECT_EQ(value.get<sample::Part>().title, "abc");
    EXPECT_EQ(consumed, bytes.size());

    anyptr_t other;
    // A type without a record: the serializer would make the record, but only of this type. On a
    // mismatch nothing is made and the value stays empty.
    other.Attach(nullptr, DescriptorOf<sample::Point>, nullptr);
    EXPECT_EQ(serializer_->DeserializeFromBuffer(bytes, &other, &consumed, 0), eNotMatched);
    EXPECT_FALSE(other);
    // A value with a type is compared with the id in the bytes before any lookup, so even an
    // unknown id gives eNotMatched. Only the value without a type below gets as far as
    // eMetaInfoNotFound.
    EXPECT_EQ(serializer_->DeserializeFromBuffer(Store(versions::Unknown()), &other, &consumed, 0),
              eNotMatched);
    EXPECT_EQ(serializer_->DeserializeFromBuffer(Store(versions::Unknown()), &value, &consumed, 0),
              eNotMatched);
    anyptr_t empty;
    EXPECT_EQ(serializer_->DeserializeFromBuffer(Store(versions::Unknown()), &empty, &consumed, 0),
              eMetaInfoNotFound);
  }
  // With neither object nor descriptor the serializer makes the record and hands over a bare
  // pointer. The caller then owns it.
  void* object = nullptr;
  ASSERT_EQ(serializer_->DeserializeObjectFromBuffer(
                bytes.data(), static_cast<std::uint32_t>(bytes.size()), &object, nullptr),
            sOk);
  anyptr_t owner;
  // The record came from the allocator of the services, so the owner needs that one to free it.
  owner.Attach(object, DescriptorOf<sample::Part>, services_.allocator.get());
  EXPECT_EQ(owner.get<sample::Part>().revision, 300u);
  // A stored type must never lay out a record of an unknown one.
  void* const unknown = object;
  EXPECT_EQ(serializer_->DeserializeObjectFromBuffer(
                bytes.data(), static_cast<std::uint32_t>(bytes.size()), &object, nullptr),
            eInvalidArgument);
  EXPECT_EQ(object, unknown);
  owner.Reset();
  owner = anyptr_t();
  EXPECT_EQ(services_.allocator->balance(), before);
}

TEST_F(BinarySerializerTest, FreesARecordThatWasStoredAsAbsent) {
  versions::Parts record;
  const std::int64_t before = services_.allocator->balance();
  const Bytes empty = Store(record);
  record.part = sample::Part{1, "a"};
  const Bytes full = Store(record);
  record.part = {};
  ASSERT_EQ(Restore(full, record), sOk);
  // The restored part is the one block more. Restoring the empty form over it has to free that
  // block, not merely forget the pointer.
  EXPECT_EQ(services_.allocator->balance(), before + 1);
  ASSERT_EQ(Restore(empty, record), sOk);
  EXPECT_FALSE(record.part);
  EXPECT_EQ(services_.allocator->balance(), before);
}

// Streams of earlier versions have wide texts in the form of all others.
TEST_F(BinarySerializerTest, ReadsBothFormsOfWideTextInStreams) {
  constexpr std::uint32_t kFlags = eBinaryNoHeader | eBinaryStreamFormat;
  versions::Texts record;
  // Covers one unit below 0x100, the edges 0x80 and 0x8000, plain ASCII and a pair of surrogates.
  record.wide = u"\u00E9\u0080\u8000a\U0001F600";
  record.sizes = {5};
  const Bytes bytes = Store(record, kFlags);
  const Bytes head(bytes.begin(), bytes.begin() + 7);  // id, number, narrow text
  const Bytes tail(bytes.end() - 11, bytes.end());     // all behind the wide text
  // The text in UTF-8 with a closing zero. It takes 12 bytes although the number in front says 14,
  // so the zero is what ends it.
  const Bytes text = {0xC3, 0xA9, 0xC2, 0x80, 0xE8, 0x80, 0x80, 'a', 0xF0, 0x9F, 0x98, 0x80, 0};
  EXPECT_EQ(bytes, head + Bytes{14} + text + tail);

  versions::Texts restored;
  // Each UTF-16 unit is a number in groups of seven bits, surrogates included. 0x83, 0xB0, 0x3D
  // gives 0xC000 + 0x1800 + 0x3D = 0xD83D, the first half of the last character.
  const Bytes old_text = {0x81, 0x69, 0x81, 0x00, 0x82, 0x80, 0x00, 'a',
                          0x83, 0xB0, 0x3D, 0x83, 0xBC, 0x00, 0};
  ASSERT_EQ(Restore(head + Bytes{14} + old_text + tail, restored, kFlags), sOk);
  EXPECT_EQ(restored.wide, record.wide);
  EXPECT_EQ(restored.sizes, record.sizes);
  // Eight characters and no closing zero: the reader must give up at the end of the bytes.
  EXPECT_EQ(Restore(head + Bytes{14, 'n', 'o', ' ', 'e', 'n', 'd', '.', '.'}, restored, kFlags),
            eUnspecified);

  // The header of a stream is twelve bytes in front of otherwise identical content.
  EXPECT_EQ(Store(record, eBinaryStreamFormat),
            (Bytes{'s', 't', 'r', 'm', 2, 0, 0, 0, 3, 0, 0, 0}) + bytes);
}

TEST_F(BinarySerializerTest, TellsWhereItFailed) {
  versions::Parts record;
  record.parts.resize(2);
  record.parts[1] = sample::Part{1, "title"};
  Bytes bytes = Store(record);
  // Counted from the end: one byte for last, five for "title", then the length. 50 reaches far
  // beyond the input.
  bytes[bytes.size() - 7] = 50;  // the length of the title
  ObjectPtr<IErrorDescription> errors;
  ASSERT_EQ(Restore(bytes, record, 0, nullptr, errors.Ref()), eUnspecified);
  ASSERT_TRUE(errors);
  wstring_t text;
  ASSERT_EQ(errors->GetErrorDescription(&text), sOk);
  // The text runs from the outermost record inwards, while the chain of locations below starts at
  // the innermost.
  EXPECT_EQ(text,
            u"Parts::parts[1] -> Part::title: "
            u"Serializer can't deserialize specified object with specified descriptor");

  ObjectPtr<IBinaryErrorLocation> location;
  ObjectPtr<IBinaryErrorLocation> outer;
  std::uint64_t offset = 0;
  ASSERT_EQ(QueryInterface(errors.get(), location), sOk);
  EXPECT_EQ(location->GetExtra(&offset), sOk);
  // Points at the first byte of the title, right behind the length that was read.
  EXPECT_EQ(offset, bytes.size() - 6);
  ASSERT_EQ(location->GetNext(outer.Ref()), sOk);
  SerializationErrorLocation place;
  EXPECT_EQ(outer->GetLocation(&place), sOk);
  EXPECT_EQ(place.index, 1);
  EXPECT_EQ(place.descriptor.serid, 0x5A000013u);
  // sFalse marks the end of the chain: only Part::title and Parts::parts[1] were passed on the
  // way.
  EXPECT_EQ(outer->GetNext(location.Ref()), sFalse);

  ASSERT_EQ(Restore(Store(record), record, 0, nullptr, errors.Ref()), sOk);
  // Success clears the description left by the failure before, so callers may reuse the pointer.
  EXPECT_FALSE(errors);
}

TEST_F(BinarySerializerTest, RaisesForCallersInTheModule) {
  try {
    // The object is no record at all. That does no harm, as the unknown id is refused before
    // anything is read from it.
    serializer_->SerializeByIdToVector(&services_, 0x12345678, 0);
    FAIL();
  } catch (const exception& error) {
    EXPECT_EQ(error.GetResultCode(), eMetaInfoNotFound);
    EXPECT_EQ(error.GetProperty<std::uint32_t>("oxu.typeid"), 0x12345678u);
    EXPECT_NE(std::strstr(error.what(), "failed to get serobj descriptor"), nullptr);
  }
  sample::Part part;
  const Bytes bytes = Store(sample::Part{1, "a"});
  serializer_->DeserializeByIdFromRange(bytes, &part, 0x5A000003, 0);
  EXPECT_EQ(part.title, "a");
  // 0x5A000003 above is the id of Part. Asking for another id than the bytes carry must throw and
  // not fill part by the wrong layout.
  EXPECT_THROW(serializer_->DeserializeByIdFromRange(bytes, &part, 0x5A000001, 0), exception);
  EXPECT_THROW(serializer_->DeserializeFromRangeOrThrow(bytes, nullptr, 0), CheckFailedException);
}

// A stream over pieces of some size, as they arrive from a peer.
class PieceStream : public Implements<IDataStream> {
 public:
  Bytes bytes;
  std::size_t piece = 0;
  std::uint64_t position = 0;
  int references = 0;

  // May deliver less than was asked for. The caller learns how much from range->end, which is
  // moved back to the last byte written.
  result_t Read(ByteRange* range) override {
    const std::size_t room = static_cast<std::size_t>(range->end - range->begin);
    const std::size_t size = std::min({room, piece, bytes.size() - position});
    range->end = std::copy_n(bytes.begin() + position, size, range->begin);
    position += size;
    return sOk;
  }
  result_t ReadReference(std::uint64_t, byte_range_t*) override { return eNotSupported; }
  // Lends bytes in place and leaves the position alone, so the reader has to seek past them
  // itself. The pointers go stale with the next write.
  result_t GetChunk(std::uint64_t size, byte_range_t* chunk) override {
    const std::uint8_t* const first = bytes.data() + position;
    *chunk = {first, first + std::min<std::uint64_t>(size, piece)};
    return sOk;
  }
  result_t Write(byte_range_t range) override {
    // Cuts off everything behind the position first, so writing after a seek backwards replaces
    // the old tail.
    bytes.resize(position);
    bytes.insert(bytes.end(), range.begin(), range.end());
    position = bytes.size();
    return sOk;
  }
  result_t WriteReference(byte_range_t range) override {
    // Counted only; the bytes are copied like any others, so nothing depends on how long the
    // caller keeps them.
    ++references;
    return Write(range);
  }
  result_t WriteVector(vector_t<std::uint8_t>*) override { return eNotSupported; }
  result_t Seek(SeekOrigin origin, std::int64_t offset) override {
    position = (origin == kSeekBegin ? 0 : position) + offset;
    return sOk;
  }
  result_t GetPosition(std::uint64_t* out) override {
    *out = position;
    return sOk;
  }
  result_t GetSize(std::uint64_t* out) override {
    *out = bytes.size();
    return sOk;
  }
};

class StreamStorage : public Implements<IDataStreamStorage> {
 public:
  ObjectPtr<PieceStream> stream;

  result_t HasStream(std::uint32_t id) override {
    // Even sFalse has to count as present: KeepsRecordsInStreams restores through this answer.
    return stream && id == 0xB7AD6385 ? sFalse : eNotFound;
  }
  result_t GetStream(std::uint32_t, IDataStream** out) override {
    if (!stream) return eNotSupported;
    *out = ObjectPtr<IDataStream>(stream).relinquish();
    return sOk;
  }
};

TEST_F(BinarySerializerTest, KeepsRecordsInStreams) {
  const auto storage = MakeObject<StreamStorage>();
  storage->stream = MakeObject<PieceStream>();
  sample::Record record = sample::MakeFull();
  // Large enough to be handed to WriteReference, and a hundred times the smaller piece used for
  // reading.
  record.bytes.resize(100000);
  const Bytes head = {1, 2, 3};
  for (const std::uint32_t flags : {0u, std::uint32_t{eBinaryAbsoluteRecordEnds}}) {
    PieceStream& stream = *storage->stream;
    stream.bytes = head;
    // The record starts at offset 3, so positions taken from the start of the stream would be off
    // by three.
    stream.position = head.size();
    BinaryOptions options{.flags = flags};
    ASSERT_EQ(serializer_->SerializeToStorage(ViewOf(record), options, storage.get(), nullptr),
              sOk);
    // Store writes the same record at offset 0. Equal bytes mean that absolute record ends count
    // from the start of the record's data, not of the stream.
    EXPECT_EQ(stream.bytes, head + Store(record, flags));
    // Pieces of 1000 bytes force the reader to put fields together from several reads; the other
    // size offers everything in one piece.
    for (const std::size_t piece : {std::size_t{1000}, stream.bytes.size()}) {
      stream.piece = piece;
      stream.position = head.size();
      anyptr_t restored;
      ASSERT_EQ(serializer_->DeserializeFromStorage(&restored, &options, storage.get(), nullptr),
                sOk);
      EXPECT_EQ(sample::FindDifferences(restored.get<sample::Record>(), record), "");
      EXPECT_EQ(options.version, 1u);
      EXPECT_EQ(stream.position, stream.bytes.size());
    }
  }
  // Two rounds of storing, one large field in each.
  EXPECT_EQ(storage->stream->references, 2);

  // Without a stream, storing fails with the answer of GetStream, while restoring already stops at
  // HasStream.
  storage->stream.reset();
  BinaryOptions options;
  anyptr_t value;
  EXPECT_EQ(serializer_->SerializeToStorage(ViewOf(record), options, storage.get(), nullptr),
            eNotSupported);
  EXPECT_EQ(serializer_->DeserializeFromStorage(&value, &options, storage.get(), nullptr),
            eNotFound);
  const auto lines = services_.tracer->lines();
  ASSERT_GE(lines.size(), 2u);
  EXPECT_EQ(lines.back().level, kTraceError);
  EXPECT_TRUE(lines.back().text.starts_with("binary_serializer.cpp:"));
  // Compared from the first parenthesis on, so that whatever follows the file name may change.
  EXPECT_EQ(lines.back().text.substr(lines.back().text.find('(')),
            "(storage->HasStream(oxu::detail::IBinarySerializer4::"
            "BinarySerializerDataStream)),(OXU_SUCCEEDED(_result)) failed: result = 0x8000004c "
            "(Not found), binary serializer data stream is not found");
}

TEST_F(BinarySerializerTest, NeedsAWayToFindDescriptors) {
  // The locator of the fixture does have a provider, yet a serializer made with none and with
  // false does not fall back on it.
  const auto blind =
      Object<BinarySerializer>::New(services_.locator.get(), nullptr, 1u, false, nullptr);
  std::uint32_t size = 0;
  EXPECT_EQ(blind->GetSerializedSize(ViewOf(sample::Part()), {}, &size, nullptr), eNotInitialized);
  EXPECT_THROW(Object<BinarySerializer>::New(services_.locator.get(), nullptr, 2u, true, nullptr),
               CheckFailedException);

  const auto factory = Object<BinarySerializerFactory>::New(services_.locator.get());
  ObjectPtr<IBinarySerializerEx> made;
  ASSERT_EQ(
      factory->CreateBinarySerializer(MakeObject<sample::Types>().get(), 0, false, made.Ref()),
      sOk);
  EXPECT_EQ(made->GetSerializedSize(ViewOf(sample::Part()), {}, &size, nullptr), sOk);
  // Four bytes of header, five of id, one for the revision 0 and one for the empty title.
  EXPECT_EQ(size, 11u);
  // The number 2 makes the constructor throw, as seen above; the factory turns that into a result
  // code for its caller.
  EXPECT_EQ(factory->CreateBinarySerializer(nullptr, 2, false, made.Ref()),
            eExceptionWithoutResult);
}

}  // namespace
}  // namespace oxu
