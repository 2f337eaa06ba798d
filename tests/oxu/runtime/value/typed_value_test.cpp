/*
 * Checks values that are handled through a description of their type instead of the type itself.
 * Types are encoded as short byte programs; the first tests read these programs, cut them short
 * and let them refer to each other. The later ones use the descriptions to build, copy, move and
 * destroy structures in raw memory, then do the same through any_t and the record pointers. A
 * counting allocator shows by its balance that no block is lost, also when an allocation fails
 * halfway.
 */
#include <gtest/gtest.h>

#include <oxu/runtime/implements.h>
#include <oxu/runtime/value/any.h>
#include <oxu/runtime/value/record.h>
#include <cstring>
#include <initializer_list>
#include <vector>

#include "support/counting_allocator.h"

namespace oxu {
namespace {

// Long enough to need a block from the allocator, which is what makes the balances below tell
// something.
const char kLong[] = "a text that doesn't fit into a string itself";

struct Item {
  string_t name;
  // Not zero, so that a default value copied from the prototype can be told from cleared memory.
  std::uint32_t count = 7;
  optional_t<string_t> note;
};

struct Described {
  string_t text{kLong};
};
OXU_RECORD(Described, 0x12345678, text);

struct Other {
  bool flag = false;
};
OXU_RECORD(Other, 0x87654321, flag);

// Mixes the kinds of field a copy has to follow: texts, vectors of texts, structures and records,
// a plain array and an any_t.
struct Lists {
  string_t name;
  vector_t<string_t> texts;
  vector_t<Item> items;
  string_t pair[2];
  vector_t<Described> records;
  types::any_t any;
};

struct IThing : Interface<0xAABBCCDD> {};
class Thing : public Implements<IThing> {};

}  // namespace

template <>
struct types::Structure<Item> {
  // Default values are taken from this object, so the initializers of the members reach code that
  // knows the type only by its node.
  static inline const Item kPrototype{};
  static constexpr std::tuple kFields{OXU_TYPE_FIELD(Item, name), OXU_TYPE_FIELD(Item, count),
                                      OXU_TYPE_FIELD(Item, note)};
};

template <>
struct types::Structure<Lists> {
  static inline const Lists kPrototype{};
  static constexpr std::tuple kFields{OXU_TYPE_FIELD(Lists, name),    OXU_TYPE_FIELD(Lists, texts),
                                      OXU_TYPE_FIELD(Lists, items),   OXU_TYPE_FIELD(Lists, pair),
                                      OXU_TYPE_FIELD(Lists, records), OXU_TYPE_FIELD(Lists, any)};
};

namespace types {
namespace {

using Bytes = std::initializer_list<std::uint8_t>;

// Only points into the list's array. The block must not be used after that array ends: for a
// braced argument this is the end of the full expression, for the tables below the end of the
// table.
MetaInfoReader::Block BlockOf(Bytes bytes) { return {bytes.begin(), bytes.end()}; }

TEST(TypeProgramTest, ReadsVariableLengthNumbers) {
  // Seven bits a byte, lowest first, with 0x80 meaning that more follows: 0x80 0x01 is 0 + (1 <<
  // 7) = 128. Of a fifth byte only the low four bits fit, so 0x7F and 0x0F give the same number. A
  // fifth byte that still asks for more gives 0 but counts as whole; input that ends too early
  // gives 0 and doesn't.
  const struct {
    Bytes bytes;
    std::uint32_t value;
    bool whole;
  } kNumbers[] = {
      {{0x00}, 0, true},
      {{0x80, 0x01}, 128, true},
      {{0xFF, 0xFF, 0xFF, 0xFF, 0x0F}, 0xFFFFFFFF, true},
      {{0xFF, 0xFF, 0xFF, 0xFF, 0x7F}, 0xFFFFFFFF, true},
      {{0xFF, 0xFF, 0xFF, 0xFF, 0x8F}, 0, true},
      {{0xFF, 0xFF}, 0, false},
      {{}, 0, false},
  };
  for (const auto& number : kNumbers) {
    MetaInfoReader reader(BlockOf(number.bytes));
    EXPECT_EQ(reader.ReadVarUInt(), number.value);
    EXPECT_EQ(reader.IsWhole(), number.whole);
    EXPECT_TRUE(reader.AtEnd());
  }
}

TEST(TypeProgramTest, DescribesTypes) {
  // A program starts with its opcode. A nested type is written as its flags, its size and its own
  // program: optional_t<bool> is 8, then 0x1E, 1 and the program 1, 33. The interface id stands
  // with its lowest byte first, so 0xAABBCCDD begins with 0xDD.
  const struct {
    const MetaTypeNode& node;
    Bytes program;
    std::uint8_t flags;
  } kTypes[] = {
      {kNodeOf<std::uint32_t>, {1, 21}, 0x1E},
      {kNodeOf<string_t>, {1, 7}, 0},
      {kNodeOf<any_t>, {1, 32}, 0x10},
      {kNodeOf<const std::uint16_t*>, {2, 0x1F, 2, 1, 19}, 0x1E},
      {kNodeOf<double[3]>, {3, 0x1E, 8, 1, 34}, 0x1E},
      {kNodeOf<ObjectPtr<IThing>>, {6, 0xDD, 0xCC, 0xBB, 0xAA, 0, 0, 0}, 0x12},
      {kNodeOf<vector_t<wstring_t>>, {7, 0, sizeof(wstring_t), 1, 8}, 0x12},
      {kNodeOf<optional_t<bool>>, {8, 0x1E, 1, 1, 33}, 0x1E},
      {kNodeOf<range_t<const char*>>,
       {10, 4, 0x1F, 1, 1, 1, 7, 0x12, sizeof(vector_t<char>), 7, 0x1E, 1, 1, 1},
       0x1E},
      {kNodeOf<Described>, {11}, 0},
      {kNodeOf<vector_t<Described>>, {7, 0, sizeof(Described), 0, 0}, 0x12},
  };
  for (const auto& type : kTypes) {
    // The opcode names the failing row; it is printed as an int because a std::uint8_t would come
    // out as a character.
    EXPECT_EQ(type.node.Payload(), BlockOf(type.program)) << int{*type.program.begin()};
    EXPECT_EQ(type.node.flags(), type.flags) << int{*type.program.begin()};
  }
}

TEST(TypeProgramTest, TakesAProgramThatIsCutShortForUnknown) {
  for (const MetaTypeNode* node :
       {&kNodeOf<Item>, &kNodeOf<range_t<char*>>, &kNodeOf<ObjectPtr<IThing>>}) {
    const auto program = node->Payload();
    // Runs over each proper prefix, the empty one included. None may pass for a complete type.
    for (std::size_t size = 0; size < program.size(); ++size) {
      // A block of exactly this size lets the address sanitizer notice a read past the cut, which
      // would go unseen in the full program.
      const std::vector<std::uint8_t> cut(program.begin(), program.begin() + size);  // for ASan
      const TypeShape shape(MetaTypeNode(node->types(), node->size(), node->flags(), cut));
      EXPECT_EQ(shape.opcode, Opcode::kUnknown) << size;
      // Even a shape of unknown type may be asked for its fields, and must not report one that
      // lies outside the structure.
      shape.ForEachField([](const TypeField& field) { EXPECT_LT(field.offset, sizeof(Item)); });
    }
  }
}

TEST(TypeProgramTest, FollowsAliasesToInterfacesOnly) {
  // The first byte is the length of what follows: 10 bytes here, with flags 0x12, size 8, then
  // opcode 6 and the id 1. The number below has 4: flags, size, and the program 1, 21.
  static constexpr std::uint8_t kInterface[] = {10, 0x12, 8, 6, 1, 0, 0, 0, 0, 0, 0};
  static constexpr std::uint8_t kNumber[] = {4, 0x1E, 4, 1, 21};
  static constexpr TypeEntry kEntries[] = {{kInterface, nullptr}, {kNumber, nullptr}};
  static constexpr const void* kTypes[] = {&kEntries[0], &kEntries[1]};
  const auto shape_of = [&](Bytes program) {
    return TypeShape(MetaTypeNode(kTypes, 8, 0, BlockOf(program)));
  };
  EXPECT_EQ(shape_of({9, 0}).opcode, Opcode::kInterface);
  EXPECT_EQ(shape_of({9, 0}).interface_id, 1u);
  // Opcode 9 takes an index like opcode 0 does, but accepts only an interface behind it. The same
  // entry is a plain uint32 when opcode 0 refers to it.
  EXPECT_EQ(shape_of({9, 1}).opcode, Opcode::kUnknown);
  EXPECT_EQ(shape_of({0, 1}).primitive, PrimitiveCode::kUint32);
}

TEST(TypeProgramTest, EndsReferencesThatLeadInCircles) {
  // After length, flags and size comes a reference to type 0, which is this very entry. Following
  // it without a limit would never end.
  static constexpr std::uint8_t kBlock[] = {4, 0, 8, 0, 0};
  static const void* types[1];
  static const TypeEntry entry{kBlock, types};
  // Set at run time because the entry and the table point to each other.
  types[0] = &entry;
  EXPECT_EQ(TypeShape(MetaInfoReader::ReadNestedType(entry)).opcode, Opcode::kUnknown);
}

// Passes the allocator to each text and vector it sets, so their blocks count towards the balance.
// The texts inside the records are built by Described itself and don't use it. Some fields stay
// empty on purpose of the structure: the first note and the first of the pair.
Lists MakeLists(const Allocator& memory) {
  Lists lists;
  lists.name = string_t(kLong, memory);
  lists.texts = vector_t<string_t>(memory);
  for (const char* text : {"short", kLong, kLong}) lists.texts.push_back(string_t(text, memory));
  lists.items = vector_t<Item>(2, memory);
  lists.items[1].note = string_t(kLong, memory);
  lists.pair[1] = string_t(kLong, memory);
  lists.records = vector_t<Described>(2, memory);
  lists.any = any_t(string_t(kLong, memory));
  return lists;
}

// Compares samples, not each field. It reads element 1 of items and records and the text in any
// without a check, so both sides must come from MakeLists or be copies of its result.
bool AreEqual(const Lists& a, const Lists& b) {
  return a.name == b.name && a.texts == b.texts && a.items.size() == b.items.size() &&
         a.items[1].note == b.items[1].note && a.items[0].count == b.items[0].count &&
         a.pair[1] == b.pair[1] && a.records.size() == b.records.size() &&
         a.records[1].text == b.records[1].text &&
         *a.any.get_if<string_t>() == *b.any.get_if<string_t>();
}

// Memory for a T that isn't there yet.
template <class T>
class Room {
 public:
  // The filling makes code that assigns to the old content, instead of constructing over it, run
  // into wild pointers. Nothing is destroyed by this class; whoever builds a T in it must end it
  // with Destroy.
  Room() { std::memset(bytes_, 0xFF, sizeof(T)); }
  T* get() { return reinterpret_cast<T*>(bytes_); }

 private:
  alignas(T) std::byte bytes_[sizeof(T)];
};

TEST(TypedValueTest, CopiesMovesAndEndsAnyStructure) {
  const auto allocator = MakeObject<CountingAllocator>();
  {
    Lists lists = MakeLists(Allocator(allocator.get()));
    const std::int64_t blocks = allocator->balance();

    Room<Lists> copy, moved;
    CopyConstruct(kNodeOf<Lists>, copy.get(), &lists);
    EXPECT_TRUE(AreEqual(*copy.get(), lists));
    // A copy keeps the allocator of its source, hence the doubled balance below.
    EXPECT_EQ(copy.get()->texts.allocator().get(), allocator.get());
    EXPECT_EQ(allocator->balance(), 2 * blocks);

    MoveConstruct(kNodeOf<Lists>, moved.get(), copy.get());
    EXPECT_TRUE(AreEqual(*moved.get(), lists));
    // The move hands the blocks over without allocating. After it only the target is destroyed,
    // and that alone brings the balance back to one set.
    EXPECT_EQ(allocator->balance(), 2 * blocks);

    Destroy(kNodeOf<Lists>, moved.get());
    EXPECT_EQ(allocator->balance(), blocks);
  }
  EXPECT_EQ(allocator->balance(), 0);
}

TEST(TypedValueTest, LeavesNothingOfACopyThatFails) {
  const auto allocator = MakeObject<CountingAllocator>();
  const Lists lists = MakeLists(Allocator(allocator.get()));
  const std::int64_t blocks = allocator->balance();
  Room<Lists> copy;
  // Lets the copy fail at its first allocation, then at its second, and so on to the last. Each
  // time the parts already built must be given back, which also leaves the room raw for the next
  // round.
  for (std::int64_t granted = 0; granted < blocks; ++granted) {
    allocator->FailAfter(granted);
    EXPECT_THROW(CopyConstruct(kNodeOf<Lists>, copy.get(), &lists), std::bad_alloc);
    EXPECT_EQ(allocator->balance(), blocks) << granted;
  }
  allocator->FailAfter(-1);
}

TEST(TypedValueTest, MakesDefaultValues) {
  Room<Lists> lists;
  ConstructDefault(kNodeOf<Lists>, lists.get());
  EXPECT_TRUE(lists.get()->name.empty() && lists.get()->texts.empty() && lists.get()->any.empty());
  Destroy(kNodeOf<Lists>, lists.get());

  // An array takes the prototype for each element, so the second one is checked.
  Room<Item[2]> items;
  ConstructDefault(kNodeOf<Item[2]>, items.get());
  EXPECT_EQ((*items.get())[1].count, 7u);  // from the prototype
  EXPECT_FALSE((*items.get())[1].note);
  Destroy(kNodeOf<Item[2]>, items.get());

  Room<Described> record;
  ConstructDefault(kNodeOf<Described>, record.get());
  EXPECT_EQ(record.get()->text, kLong);
  Destroy(kNodeOf<Described>, record.get());
}

TEST(TypedValueTest, CountsInterfaces) {
  const ObjectPtr<IThing> thing = MakeObject<Thing>();
  // Release returns the count that remains, so a matching pair reads it without changing it.
  const auto references = [&] {
    thing->AddRef();
    return thing->Release();
  };
  // The variable and the first element make two references. The null element checks that copying
  // and destroying skip it.
  const ObjectPtr<IThing> pointers[] = {thing, nullptr};
  EXPECT_EQ(references(), 2u);
  Room<ObjectPtr<IThing>[2]> copy;
  CopyConstruct(kNodeOf<ObjectPtr<IThing>[2]>, copy.get(), &pointers);
  EXPECT_EQ(references(), 3u);
  Destroy(kNodeOf<ObjectPtr<IThing>[2]>, copy.get());
  EXPECT_EQ(references(), 2u);
}

TEST(AnyTest, HoldsAValueWithItsType) {
  any_t any(string_t{kLong});
  EXPECT_EQ(any.type_code(), 7u);
  EXPECT_EQ(any.get_if<std::uint32_t>(), nullptr);

  any_t copy = any;
  any = any_t(std::uint32_t{5});
  EXPECT_EQ(*any.get_if<std::uint32_t>(), 5u);
  EXPECT_EQ(*copy.get_if<string_t>(), kLong);

  any_t moved = std::move(copy);
  // Looking at the moved-from object is intended: it must be a valid empty any_t, with code 0, a
  // node of size 0, and able to be copied.
  EXPECT_TRUE(copy.empty());
  EXPECT_EQ(copy.type_code(), 0u);
  EXPECT_EQ(copy.node().size(), 0u);
  EXPECT_EQ(any_t(copy).get_if<string_t>(), nullptr);

  any = any_t(Described());
  EXPECT_EQ(any.type_code(), 0x12345678u);
  EXPECT_EQ(any.get_if<Described>()->text, kLong);

  // Builds an empty value from a code and a node alone, here the wide string of code 8.
  ASSERT_TRUE(any.Emplace(8, *FindPrimitiveNode(8)));
  EXPECT_TRUE(any.get_if<wstring_t>()->empty());
  EXPECT_EQ(FindPrimitiveNode(10), nullptr);
  // The low byte of 0x107 is 7, a known code; the lookup must not cut the number down to a byte.
  EXPECT_EQ(FindPrimitiveNode(0x107), nullptr);
}

TEST(AnyPointerTest, OwnsItsRecord) {
  const auto allocator = MakeObject<CountingAllocator>();
  {
    anyptr_t record(Described(), Allocator(allocator.get()));
    // One block for the record itself. Its text gets its memory elsewhere, so the balance counts
    // records only.
    EXPECT_EQ(allocator->balance(), 1);
    anyptr_t copy = record;
    EXPECT_EQ(allocator->balance(), 2);
    copy.get<Described>().text = "changed";
    EXPECT_EQ(record.get<Described>().text, kLong);

    // Copying or moving a record pointer onto itself must not free the record before it is read.
    const anyptr_t& same = record;
    record = same;
    EXPECT_EQ(record.get<Described>().text, kLong);
    anyptr_t& self = record;
    record = std::move(self);
    EXPECT_EQ(record.get<Described>().text, kLong);

    allocator->FailAfter(0);
    // The new record has to be made before the old one is given up; otherwise the failed
    // assignment would lose "changed".
    EXPECT_THROW(copy = record, std::bad_alloc);
    EXPECT_EQ(copy.get<Described>().text, "changed");
    allocator->FailAfter(-1);

    copy = anyptr_t();
    EXPECT_EQ(allocator->balance(), 1);
    EXPECT_FALSE(anyptr_t(copy));
    // Assigning an empty pointer frees the last record, and the balance below reaches 0 while the
    // pointer still exists.
    record = copy;
  }
  EXPECT_EQ(allocator->balance(), 0);
}

TEST(AnyPointerTest, CopiesARecordThatNobodyOwns) {
  Described described;
  anyptr_t lent;
  // Attached without an owner, the pointer refers to the local variable and must not free it. A
  // copy can't share such a record, so it makes its own.
  lent.Attach(&described, DescriptorOf<Described>, nullptr);
  const anyptr_t copy = lent;
  EXPECT_NE(copy.object(), &described);
  EXPECT_EQ(copy.get<Described>().text, kLong);
  EXPECT_EQ(&anyptr_view_t(described).get<Described>(), &described);
}

TEST(AnyPointerTest, GivesItsRecordOnlyAsWhatItIs) {
  const anyptr_t record = Described();
  EXPECT_EQ(record.get_if<Described>(), record.object());
  anyptr_t empty;
  // Runs once with a record of another type and once with none. The cast gives both list elements
  // the same type.
  for (const anyptr_t* pointer : {&record, static_cast<const anyptr_t*>(&empty)}) {
    try {
      pointer->get<Other>();
      FAIL();
    } catch (const exception& error) {
      // The error carries the id of what the pointer really holds, not of the type asked for.
      EXPECT_EQ(error.GetProperty<std::uint32_t>("oxu.typeid"), pointer->GetSerId());
      EXPECT_STREQ(error.position().file, "any.h");
    }
  }
}

}  // namespace
}  // namespace types
}  // namespace oxu
