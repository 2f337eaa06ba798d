/*
 * Checks how plain structs declared with OXU_RECORD are described at run time, and that generic
 * code can work on them through the description alone. One large record has a member for each kind
 * of field, and the tests look its fields up by name to compare type, flags, size and offset.
 * Others take the operations for optionals, arrays and whole records from the descriptor and apply
 * them to real objects through untyped pointers. The cloning test counts allocations, so it also
 * shows who frees what and what happens when memory runs out.
 */
#include <oxu/runtime/value/record.h>

#include <array>
#include <cstring>
#include <string>

#include <gtest/gtest.h>
#include <oxu/serialization/address_records.h>

#include "support/counting_allocator.h"

namespace elsewhere {

enum class Color : std::uint16_t { kRed, kGreen };

// The members are aligned so that a Point takes 16 bytes: one for x, seven of padding and eight
// for y. The sizes expected below follow from that, such as 32 for two corners and 24 for an
// optional Point with its flag. The defaults 3 and 4 tell a constructed Point from zeroed memory.
struct Point {
  std::int8_t x = 3;
  std::int64_t y = 4;
};
OXU_RECORD(Point, 0x1001, x, y);

// Has no data, so as a base it leaves no entry in the fields of Shape.
struct Nothing {};
OXU_RECORD(Nothing, 0x1002);

struct Shape : Nothing {
  Color color = Color::kGreen;
  oxu::string_t name;
};
OXU_RECORD(Shape, 0x1003, color, name);

struct Everything : Shape {
  bool flag = false;
  double ratio = 0;
  float share = 0;
  char code[4] = {};
  std::array<std::uint16_t, 3> ports = {};
  Point corners[2];
  oxu::optional_t<std::uint32_t> limit;
  oxu::optional_t<Point> center;
  oxu::optional_t<oxu::vector_t<Point>> path;
  oxu::vector_t<oxu::ip_t> addresses;
  oxu::vector_t<oxu::any_record_t<Shape>> parts;
  oxu::fixed_string_t<31> label;
  oxu::string_view_t view;
  oxu::types::any_t any;
};
OXU_RECORD(Everything, 0x1004, flag, ratio, share, code, ports, corners, limit, center, path,
           addresses, parts, label, view, any);

}  // namespace elsewhere

namespace oxu {
namespace {

using elsewhere::Everything;
using elsewhere::Point;
using elsewhere::Shape;

// The entry of a base has a null name, which must be ruled out before strcmp. An unknown name
// yields the end entry, so callers check IsEnd before they trust the rest.
const FieldEntry& FieldOf(const StructureDescriptor* descriptor, const char* name) {
  const FieldEntry* field = descriptor->fields;
  while (!field->IsEnd() && (!field->name || std::strcmp(field->name, name) != 0)) ++field;
  return *field;
}

TEST(Record, DescribesEachFieldByItsType) {
  // The two flag columns differ just for the three optionals: each has 0x25 in flags, while
  // EffectiveFlags gives 0x02000000 for the number and 0x02010000 where Points are inside. Sizes
  // are those in memory, so ports is 3 * 2 = 6 and limit is 4 for the number plus the flag padded
  // to 4.
  struct {
    const char* name;
    std::uint32_t type, flags, effective_flags, size;
  } const kCases[] = {
      {"flag", 0x26, 0, 0, 1},
      {"ratio", 0x20, 0, 0, 8},
      {"share", 0x44, 0, 0, 4},
      {"code", 0x07, 0x4000, 0x4000, 4},
      {"ports", 0x11, 0x4000, 0x4000, 6},
      {"corners", 0x1001, 0x14000, 0x14000, 32},
      {"limit", 0x12, 0x25, 0x02000000, 8},
      {"center", 0x1001, 0x25, 0x02010000, 24},
      {"path", 0x1001, 0x25, 0x02010000, sizeof(optional_t<vector_t<Point>>)},
      {"addresses", 0xB1550054, 0x12000, 0x12000, sizeof(vector_t<ip_t>)},
      {"parts", 0x1003, 0x32000, 0x32000, sizeof(vector_t<anyptr_t>)},
      {"label", 0x45, 0, 0, 31},
      {"view", 0x42, 0, 0, sizeof(string_view_t)},
      {"any", 0x47, 0, 0, sizeof(types::any_t)},
  };
  for (const auto& expected : kCases) {
    const FieldEntry& field = FieldOf(DescriptorOf<Everything>, expected.name);
    ASSERT_FALSE(field.IsEnd()) << expected.name;
    EXPECT_EQ(field.type, expected.type) << expected.name;
    EXPECT_EQ(field.flags, expected.flags) << expected.name;
    EXPECT_EQ(field.EffectiveFlags(), expected.effective_flags) << expected.name;
    EXPECT_EQ(field.size, expected.size) << expected.name;
  }
}

TEST(Record, StoresItsBaseFirstUnlessThatIsEmpty) {
  const FieldEntry& base = DescriptorOf<Everything>->fields[0];
  EXPECT_EQ(base.name, nullptr);
  EXPECT_EQ(base.type, 0x1003u);
  // The extension points to the cell that holds the base's descriptor, hence the second
  // dereference.
  EXPECT_EQ(*base.extension()->record, DescriptorOf<Shape>);
  EXPECT_STREQ(DescriptorOf<Shape>->fields[0].name, "color");
}

TEST(Record, FindsFieldsInMemory) {
  Everything record;
  auto at = [&](const char* name) {
    // Offsets count from the start of the whole record, so the part taken by the Shape base is
    // included.
    return reinterpret_cast<char*>(&record) + FieldOf(DescriptorOf<Everything>, name).offset;
  };
  EXPECT_EQ(at("flag"), reinterpret_cast<char*>(&record.flag));
  EXPECT_EQ(at("center"), reinterpret_cast<char*>(&record.center));
  EXPECT_EQ(at("any"), reinterpret_cast<char*>(&record.any));
}

TEST(Record, DescribesWhatAnOptionalContains) {
  optional_t<vector_t<Point>> path;
  const FieldExtension& optional = *FieldOf(DescriptorOf<Everything>, "path").extension();
  // The flag of an optional lies right behind its value, so value_size is also the flag's offset.
  char* const flag = reinterpret_cast<char*>(&path) + optional.value_size;

  EXPECT_EQ(*flag, 0);
  // A null source asks for a default value. The value has to exist before the flag is raised,
  // since path destroys its content whenever the flag is set.
  optional.value_operations->Construct(&path, nullptr);
  *flag = 1;
  EXPECT_TRUE(path.has_value());

  EXPECT_EQ(optional.contained()->flags, 0x12000u);
  EXPECT_EQ(optional.contained()->elements()->Resize(&path, 2), sOk);
  ASSERT_EQ(path->size(), 2u);
  // Resize constructs the new elements, so y has its default 4.
  EXPECT_EQ((*path)[1].y, 4);
}

TEST(Record, GivesAccessToArrays) {
  Point corners[2];
  const IVectorAccess& access = *FieldOf(DescriptorOf<Everything>, "corners").elements();
  std::uint32_t count = 0;
  void* element = nullptr;
  const StructureDescriptor* descriptor = nullptr;
  EXPECT_EQ(access.Size(corners, &count), sOk);
  EXPECT_EQ(count, 2u);
  EXPECT_EQ(access.At(corners, 1, &element), sOk);
  EXPECT_EQ(element, &corners[1]);
  // Indexes run from 0 to 1 here, so the count itself is already out of range.
  EXPECT_EQ(access.At(corners, 2, &element), eInvalidArgument);
  EXPECT_EQ(access.Resize(corners, 2), sOk);
  // An array can't change its length: asking for the present length succeeds and any other one, as
  // here, fails.
  EXPECT_EQ(access.Resize(corners, 1), eUnexpected);
  EXPECT_EQ(access.ElementDescriptor(&descriptor), sOk);
  EXPECT_EQ(descriptor, DescriptorOf<Point>);
  // Plain numbers have no descriptor, unlike the Points above.
  EXPECT_EQ(FieldOf(DescriptorOf<Everything>, "ports").elements()->ElementDescriptor(&descriptor),
            eNotFound);
}

TEST(RecordOperations, CloneInMemoryOfTheAllocator) {
  const auto allocator = MakeObject<CountingAllocator>();
  const RecordOperations& operations = *DescriptorOf<Shape>->operations;
  Shape source;
  // The length matters: a short text would be kept inside the string and take nothing from the
  // allocator, and the failure checks below count on that second allocation.
  source.name = string_t("a name that is too long to be held in place", Allocator(allocator));

  auto* copy = static_cast<Shape*>(operations.Clone(&source, allocator.get()));
  ASSERT_NE(copy, nullptr);
  EXPECT_EQ(copy->name, source.name);
  // Destroy only ends the record's life and releases what it holds. The memory that Clone took for
  // the record itself has to be given back separately, and after that.
  operations.Destroy(copy);
  allocator->Free(copy);

  // Without a source, Clone makes a record with its default values.
  auto* fresh = static_cast<Shape*>(operations.Clone(nullptr, allocator.get()));
  ASSERT_NE(fresh, nullptr);
  EXPECT_EQ(fresh->color, elsewhere::Color::kGreen);
  // The source comes first and the target second, in CopyAssign too. The long name moves into
  // fresh here and is copied back below, so source has it again for the failing clones.
  operations.MoveAssign(&source, fresh);
  EXPECT_TRUE(source.name.empty());
  operations.CopyAssign(fresh, &source);
  EXPECT_EQ(source.name, fresh->name);
  operations.Destroy(fresh);
  allocator->Free(fresh);

  // Once for the record itself, once for its text.
  const std::int64_t before = allocator->balance();
  // No allocation is granted, so there is no room for the record and the result is null.
  allocator->FailAfter(0);
  EXPECT_EQ(operations.Clone(&source, allocator.get()), nullptr);
  // The record gets its memory and the text doesn't, which is reported by an exception instead.
  // The unchanged balance shows that the record's memory was returned on the way out.
  allocator->FailAfter(1);
  EXPECT_THROW(operations.Clone(&source, allocator.get()), std::bad_alloc);
  EXPECT_EQ(allocator->balance(), before);
}

TEST(AnyRecord, HoldsRecordsOfTheTypeAndItsHeirs) {
  static_assert(std::is_constructible_v<any_record_t<Shape>, Everything>);
  static_assert(!std::is_constructible_v<any_record_t<Shape>, Point>);
  Everything source;
  source.ratio = 0.5;
  // The copy keeps the full type of its source: ratio belongs to Everything and would be lost if
  // only the Shape part were copied.
  const any_record_t<Shape> record = source;
  ASSERT_NE(record.get_if<Everything>(), nullptr);
  EXPECT_EQ(record.get_if<Everything>()->ratio, 0.5);
}

}  // namespace
}  // namespace oxu
