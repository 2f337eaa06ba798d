// The walks over records, with a medium that is merely a map of names.
#include <map>
#include <string>

#include <gtest/gtest.h>

#include "oxu/serialization/walker/record_reader.h"
#include "oxu/serialization/walker/record_writer.h"
#include "oxu/serialization/walker/serialization_errors.h"
#include "support/sample_record.h"
#include "support/test_services.h"

// Describes a pointer by the entry of what it points to, size included, and adds the flag that
// tells the walk to follow it. A vector gets kFieldWholeByPointer, since the pointer leads to the
// whole vector and not to an element; a plain number gets kFieldByPointer.
template <class T>
struct oxu::record::Field<T*> {
  static constexpr FieldEntry kValue = Field<T>::kEntry;
  static constexpr FieldEntry kEntry{
      .type = kValue.type,
      .flags = (kValue.flags & ~kFieldHasExtension) |
               (kValue.flags & kFieldIsVector ? kFieldWholeByPointer : kFieldByPointer),
      .size = kValue.size,
      .detail = {.elements = kValue.elements()}};
};
// The holder can take a record of any type, but the entry fixes 0x5A000003, the id of
// sample::Part. Holders therefore only works with parts.
template <>
struct oxu::record::Field<oxu::RecordHolder> {
  static constexpr FieldEntry kEntry{.type = 0x5A000003,
                                     .flags = FlagsOf(ValueKind::RecordReference),
                                     .size = sizeof(RecordHolder)};
};
template <>
struct oxu::record::Field<oxu::ObjectPtr<oxu::IObject>> {
  static constexpr FieldEntry kEntry{
      .type = 1, .flags = FlagsOf(ValueKind::OwnedInterface), .size = sizeof(void*)};
};

namespace walks {

// Has one optional of a plain value and one of a text, which owns memory that must be ended when
// the optional becomes empty.
struct Optionals {
  oxu::optional_t<std::uint32_t> number;
  oxu::optional_t<oxu::string_t> text;
};
OXU_RECORD(Optionals, 0x5A000020, number, text);

// Has a pointer to a value, to a vector and to bytes, because null is treated differently for
// them.
struct Pointers {
  std::uint32_t* number = nullptr;
  oxu::vector_t<std::uint32_t>* sizes = nullptr;
  oxu::vector_t<std::uint8_t>* bytes = nullptr;
};
OXU_RECORD(Pointers, 0x5A000021, number, sizes, bytes);

struct Holders {
  oxu::RecordHolder part;
};
OXU_RECORD(Holders, 0x5A000022, part);

struct Secrets {
  oxu::specific_data_t data;
  oxu::ObjectPtr<oxu::IObject> object;
};
OXU_RECORD(Secrets, 0x5A000023, data, object);

// The first two carry their type at run time, so it has to be stored beside the value. A view owns
// nothing that could be restored into, and the walk leaves it out.
struct Free {
  oxu::variant_t value;
  oxu::types::any_t any;
  oxu::string_view_t view;
};
OXU_RECORD(Free, 0x5A000024, value, any, view);

}  // namespace walks

namespace oxu {
namespace {

using Map = std::map<std::string, variant_t>;

// The suffix sets apart what the walk stores beside a value, such as number_initialized beside
// number.
std::string NameOf(const FieldLayer& field) {
  return std::string(field.name ? field.name : "") + field.suffix;
}

// Keeps the values in a flat map whose keys are paths. The base class walks over the fields and
// calls back for each value, record or vector; this class only decides under which key things go.
// A record or vector adds its name and a slash, so the x of a point in value becomes value/x.
class MapWriter final : public RecordWriter {
 public:
  MapWriter(const SerializerBase& serializer, Map& map, WalkOptions options = {})
      : RecordWriter(serializer, options), map_(map) {}

 private:
  result_t StoreValue(const FieldLayer& field, const variant_t& value) override {
    variant_t& stored = map_[path_ + NameOf(field)];
    // The variant may merely refer to the field, so its content is copied into the map by type.
    stored.AssignTyped(value.data(), value.value_tag());
    if (const auto* const range = value.get_if<byte_range_t>()) {
      // A byte range points into the record, which may be gone before the map is read. The map
      // therefore keeps a copy of the bytes.
      stored = vector_t<std::uint8_t>(range->begin(), range->end());
    }
    return sOk;
  }
  result_t StoreRecord(const FieldLayer& field, const void* record,
                       const StructureDescriptor* descriptor, RecordForm) override {
    // An absent record leaves no entry below its name, and that is not an error.
    return Below(field, [&] { return record ? StoreObject(record, *descriptor) : sOk; });
  }
  result_t StoreVector(const FieldLayer& field, const void* vector) override {
    return Below(field, [&] {
      const result_t result = StoreElements(field, vector, [&](const void* element) {
        // Elements are named by their position, so the second one lies at sizes/1.
        return StoreElement(field.Element(std::to_string(index()).c_str()), element);
      });
      // Starts at zero for a vector that is not there: a null pointer is stored as an empty
      // vector. The count goes in even if an element failed, and the failure is still returned.
      std::uint32_t count = 0;
      field.elements->Size(vector, &count);
      map_[path_ + "count"] = count;
      return result;
    });
  }
  result_t StoreCustomField(const FieldLayer& field, const void* value) override {
    vector_t<std::uint8_t> bytes;
    // The codec turns the field into bytes, which then take the path of an ordinary value.
    const result_t result = field.codec->StoreBinary(value, &bytes);
    return Failed(result) ? result : StoreValue(field, std::move(bytes));
  }
  void OnFieldError(const StructureDescriptor&, const FieldEntry&, result_t) override {}

  template <class Store>
  result_t Below(const FieldLayer& field, Store store) {
    // Restoring the saved path, also after a failure, keeps the names of later fields right. The
    // store callback must not leave by an exception, or the path would stay too long.
    const std::string outer = path_;
    path_ += NameOf(field) + "/";
    const result_t result = store();
    path_ = outer;
    return result;
  }

  Map& map_;
  std::string path_;
};

// The counterpart of MapWriter; it must build the same paths, or stored values would count as
// missing.
class MapReader final : public RecordReader {
 public:
  MapReader(const SerializerBase& serializer, const Map& map, WalkOptions options = {})
      : RecordReader(serializer, options), map_(map) {}

 private:
  result_t RestoreValue(const FieldLayer& field, variant_t& value) override {
    const auto found = map_.find(path_ + NameOf(field));
    // This answer means absent, not broken. The walk skips the field on it, or fails when it is
    // strict.
    if (found == map_.end()) return eFileNotFound;
    result_t result = eInvalidType;
    // The target already has its type, and the stored value must have exactly the same one;
    // nothing is converted. A number stored as 32 bits is not accepted for a text or for 64 bits.
    value.Visit([&]<class T>(T& typed) {
      if constexpr (std::is_same_v<T, byte_range_t>) {
        const auto* const stored = found->second.get_if<vector_t<std::uint8_t>>();
        // The range is a fixed place inside the record. A different size would overrun it or leave
        // old bytes at its end, so it ends in eInvalidType.
        if (!stored || stored->size() != typed.size()) return;
        std::copy(stored->begin(), stored->end(), const_cast<std::uint8_t*>(typed.begin()));
        result = sOk;
      } else if (const T* const stored = found->second.get_if<T>()) {
        typed = *stored;
        result = sOk;
      }
    });
    return result;
  }
  result_t RestoreRecord(const FieldLayer& field, RecordPlace& record, RecordForm form) override {
    return Below(field, [&] { return RestoreObject(record, form); });
  }
  result_t RestoreVector(const FieldLayer& field, void* vector) override {
    return Below(field, [&] {
      const auto count = map_.find(path_ + "count");
      // A vector without its count is reported as a missing node, so an incomplete medium is not
      // mistaken for an empty vector.
      if (count == map_.end()) return ePathNotFound;
      return RestoreElements(field, vector, *count->second.get_if<std::uint32_t>(),
                             [&](std::uint32_t index, void* element) {
                               const std::string name = std::to_string(index);
                               return RestoreElement(field.Element(name.c_str()), element);
                             });
    });
  }
  result_t RestoreCustomField(const FieldLayer& field, void* value) override {
    vector_t<std::uint8_t> bytes;
    // Refers to bytes instead of copying them, so that RestoreValue fills the local vector.
    variant_t target = variant_t::Reference(bytes);
    const result_t result = RestoreValue(field, target);
    return Failed(result) ? result
                          : field.codec->RestoreBinary(value, bytes.data(),
                                                       static_cast<std::uint32_t>(bytes.size()));
  }
  void OnFieldError(const StructureDescriptor&, const FieldEntry&, result_t) override {}

  template <class Restore>
  result_t Below(const FieldLayer& field, Restore restore) {
    const std::string outer = path_;
    path_ += NameOf(field) + "/";
    const result_t result = restore();
    path_ = outer;
    return result;
  }

  const Map& map_;
  std::string path_;
};

// Adds 1 to each byte, and turns every interface into the same byte.
class Transformator : public Implements<ISpecificDataTransformator, IInterfaceTransformator> {
 public:
  // Returned after the output has been written, which lets a test combine a complete result with a
  // failure.
  result_t answer = sOk;
  // One byte cannot carry an interface, so the object is remembered here when storing and handed
  // out again when restoring.
  ObjectPtr<IObject> object;

  result_t Store(const FieldEntry*, byte_range_t bytes, vector_t<std::uint8_t>* out) override {
    for (const std::uint8_t byte : bytes) out->push_back(byte + 1);
    return answer;
  }
  result_t Restore(const FieldEntry*, byte_range_t bytes, vector_t<std::uint8_t>* out) override {
    for (const std::uint8_t byte : bytes) out->push_back(byte - 1);
    return answer;
  }
  result_t Store(const FieldEntry*, void*, IObject* stored, vector_t<std::uint8_t>* out) override {
    object = ObjectPtr<IObject>(stored);
    out->push_back(0x77);
    return answer;
  }
  result_t Restore(const FieldEntry*, void*, byte_range_t bytes, IObject** out) override {
    if (bytes.size() != 1 || bytes[0] != 0x77) return eInvalidArgument;
    *out = ObjectPtr<IObject>(object).relinquish();
    return answer;
  }
};

class Serializer : public SerializerBase {
 public:
  using SerializerBase::SerializerBase;
};

class RecordWalkTest : public testing::Test {
 protected:
  template <class T>
  result_t Store(const T& record, WalkOptions options = {}) {
    // Begins empty, so names() and the values show the last record alone.
    map_.clear();
    return MapWriter(serializer_, map_, options).StoreObject(&record, *DescriptorOf<T>);
  }
  template <class T>
  result_t Restore(T& record, WalkOptions options = {}) {
    anyptr_t value;
    // The record stays the caller's, hence no allocator.
    value.Attach(&record, DescriptorOf<T>, nullptr);
    return MapReader(serializer_, map_, options).RestoreObject(value, nullptr);
  }
  std::string names() const {
    std::string names;
    // A map is sorted by key, so the expected lists are in the order of characters and not of
    // fields.
    for (const auto& [name, value] : map_) names += name + " ";
    return names;
  }

  TestServices services_;
  ObjectPtr<Transformator> transformator_ = MakeObject<Transformator>();
  const ObjectPtr<sample::Types> types_ = MakeObject<sample::Types>();
  // Uses the three members above, which have to be declared first because members are initialized
  // in that order.
  Serializer serializer_{services_.locator.get(), types_.get(), false, transformator_.get()};
  // Differs from serializer_ only in having no transformator.
  Serializer plain_{services_.locator.get(), types_.get(), false, nullptr};
  Map map_;
};

TEST_F(RecordWalkTest, RestoresWhatItStored) {
  for (const WalkOptions options :
       {WalkOptions{}, WalkOptions{.strict = true}, WalkOptions{.implicit_optionals = true}}) {
    // Reused for all cases, so a value left over from the one before would be noticed.
    sample::Record restored;
    for (const sample::Case& state : sample::kCases) {
      SCOPED_TRACE(state.name);
      const sample::Record record = state.make();
      ASSERT_EQ(Store(record, options), sOk);
      ASSERT_EQ(Restore(restored, options), sOk);
      // What is left out of the medium keeps its value.
      if (options.implicit_optionals && !record.timeout) restored.timeout.reset();
      if (options.implicit_optionals && !record.center) restored.center.reset();
      if (options.implicit_optionals && !record.aliases) restored.aliases.reset();
      EXPECT_EQ(sample::FindDifferences(restored, record), "");
    }
  }
}

TEST_F(RecordWalkTest, NamesWhatStandsBesideAValue) {
  walks::Optionals optionals;
  optionals.number = 5u;
  ASSERT_EQ(Store(optionals), sOk);
  // An absent optional still leaves its flag: text is missing but text_initialized is there.
  EXPECT_EQ(names(), "number number_initialized text_initialized unique_id ");
  ASSERT_EQ(Store(optionals, {.skip_unique_id = true, .implicit_optionals = true}), sOk);
  // With implicit optionals the presence of the value is the only sign, so an absent text leaves
  // no trace.
  EXPECT_EQ(names(), "number ");

  walks::Free free;
  free.value = anyptr_t(sample::Point());
  free.any = types::any_t(std::uint32_t{7});
  free.view = "is left out";
  ASSERT_EQ(Store(free), sOk);
  EXPECT_EQ(names(), "any_type unique_id value/unique_id value/x value/y value_type ");
  EXPECT_EQ(*map_["value_type"].get_if<std::uint32_t>(), 17u);
  EXPECT_EQ(*map_["any_type"].get_if<std::uint64_t>(), 21u);

  // An interface in a variant has no stored form. The walk stops there, and neither its type nor
  // the fields behind it reach the map.
  free.value = ObjectPtr<IObject>(types_);
  EXPECT_EQ(Store(free), eNotSupported);
  EXPECT_EQ(names(), "unique_id ");
}

TEST_F(RecordWalkTest, LeavesOutWhatIsNotThereUnlessStrict) {
  ASSERT_EQ(Store(sample::MakeFull()), sOk);
  // Removes one entry of each kind: a value, the flag of an optional, the count of a vector and
  // the id of a nested record.
  for (const char* const name : {"name", "timeout_initialized", "sizes/count", "point/unique_id"}) {
    map_.erase(name);
  }
  sample::Record restored;
  restored.name = "kept";
  EXPECT_EQ(Restore(restored), sOk);
  // A missing value leaves the field as it was; it is not reset to its default.
  EXPECT_EQ(restored.name, "kept");
  EXPECT_FALSE(restored.timeout);
  EXPECT_EQ(restored.point, sample::Point());
  // The fields behind the gaps are still restored.
  EXPECT_EQ(restored.bytes.size(), 3u);
  // In strict mode the first gap, the missing name, ends the walk.
  EXPECT_EQ(Restore(restored, {.strict = true}), eFileNotFound);

  // A value of the wrong type is an error even when gaps are tolerated.
  map_["name"] = std::uint32_t{1};
  EXPECT_EQ(Restore(restored), eInvalidType);
}

TEST_F(RecordWalkTest, EndsAnOptionalThatIsStoredAsAbsent) {
  walks::Optionals record;
  ASSERT_EQ(Store(record), sOk);
  record.number = 5u;
  record.text = string_t("text");
  ASSERT_EQ(Restore(record), sOk);
  // The stored flag says absent, and that has to remove values the record already had.
  EXPECT_FALSE(record.number || record.text);

  map_.erase("number_initialized");
  // Its flag still says absent from the first Store, but with implicit optionals the value itself
  // counts.
  map_["text"] = string_t("stored");
  ASSERT_EQ(Restore(record, {.implicit_optionals = true}), sOk);
  EXPECT_FALSE(record.number);
  EXPECT_EQ(*record.text, "stored");
}

TEST_F(RecordWalkTest, FollowsPointersButNeverNull) {
  std::uint32_t number = 5;
  vector_t<std::uint32_t> sizes = {1, 2};
  vector_t<std::uint8_t> bytes = {3};
  walks::Pointers record{&number, &sizes, &bytes};
  ASSERT_EQ(Store(record), sOk);
  // Only the targets are emptied. The record keeps its pointers, so restoring has to write through
  // them.
  number = 0;
  sizes = {};
  bytes = {};
  ASSERT_EQ(Restore(record), sOk);
  EXPECT_EQ(number, 5u);
  EXPECT_EQ(sizes.size(), 2u);
  EXPECT_EQ(bytes.size(), 1u);

  record = {&number, nullptr, nullptr};
  ASSERT_EQ(Store(record), sOk);
  // A null vector is stored as an empty one, but restoring needs a place to write to and refuses
  // it.
  EXPECT_EQ(*map_["sizes/count"].get_if<std::uint32_t>(), 0u);
  EXPECT_EQ(Restore(record), eInvalidArgument);
  record = {};
  // A plain value has no such empty form, so a null pointer to one already fails when storing.
  EXPECT_EQ(Store(record), eInvalidArgument);
}

TEST_F(RecordWalkTest, HoldsRecordsWithTheirSerid) {
  const std::int64_t before = services_.allocator->balance();
  sample::Part part{1, "a"};
  // The null allocator marks the part as not owned; it lives on the stack.
  walks::Holders record{{&part, 0x5A000003, nullptr}};
  ASSERT_EQ(Store(record), sOk);

  walks::Holders restored;
  // Here the walk makes the part itself and fills in object, serid and allocator.
  ASSERT_EQ(Restore(restored), sOk);
  ASSERT_TRUE(restored.part.object);
  EXPECT_EQ(restored.part.serid, 0x5A000003u);
  EXPECT_EQ(static_cast<sample::Part*>(restored.part.object)->title, "a");

  ASSERT_EQ(Store(walks::Holders()), sOk);
  ASSERT_EQ(Restore(restored), sOk);
  EXPECT_FALSE(restored.part.object);
  // The holder does not clean up after itself. Freeing its object may leave a reference to the
  // allocator, which is released by hand before the balance is checked.
  if (restored.part.allocator) restored.part.allocator->Release();
  EXPECT_EQ(services_.allocator->balance(), before);
}

TEST_F(RecordWalkTest, TransformsSpecificDataAndInterfaces) {
  walks::Secrets record;
  record.data = vector_t<std::uint8_t>{1, 2, 3};
  record.object = types_;
  ASSERT_EQ(Store(record), sOk);
  // Shows that the transformed bytes reached the medium: each one is 1 higher than in the record.
  EXPECT_EQ(*map_["data"].get_if<vector_t<std::uint8_t>>(), (vector_t<std::uint8_t>{2, 3, 4}));
  walks::Secrets restored;
  ASSERT_EQ(Restore(restored), sOk);
  EXPECT_EQ(restored.data, record.data);
  // The same object comes back, not an equal one, because the transformator remembered it.
  EXPECT_EQ(restored.object, record.object);

  record.object.reset();
  // Store empties the map and then fails, so the good content is put back before each Restore.
  const Map stored = map_;
  for (const auto& [answer, result] :
       {std::pair{eAccessDenied, eAccessDenied}, std::pair{result_t{2}, eUnexpected}}) {
    transformator_->answer = answer;
    EXPECT_EQ(Store(record), result);
    map_ = stored;
    EXPECT_EQ(Restore(restored), result);
  }

  // Without a transformator data are stored as they are, interfaces not at all.
  map_.clear();
  // The object is null by now, but without a transformator even that is refused. The data in front
  // of it were stored already.
  EXPECT_EQ(MapWriter(plain_, map_).StoreObject(&record, *DescriptorOf<walks::Secrets>),
            eInvalidState);
  EXPECT_EQ(*map_["data"].get_if<vector_t<std::uint8_t>>(), (vector_t<std::uint8_t>{1, 2, 3}));
  EXPECT_TRUE(services_.tracer->Contains(
      "SerializerBase::StoreOneFieldImpl: serialize specific data without transformator"));
  EXPECT_TRUE(services_.tracer->Contains(
      "SerializerBase::StoreValueField: serialize iface without transformator"));
}

TEST_F(RecordWalkTest, FindsTheKeyOfARecordAndOfItsBase) {
  EXPECT_STREQ(serializer_.FindKeyField(*DescriptorOf<sample::Host>)->name, "name");
  EXPECT_EQ(serializer_.FindKeyField(*DescriptorOf<sample::Screw>), nullptr);
}

TEST_F(RecordWalkTest, DescribesErrorsOfStorages) {
  const struct {
    result_t result;
    const char16_t* text;
  } kCases[] = {
      {eFileNotFound, u"Settings::proxy -> ProxySettings::items[2]: Value not found"},
      {ePathNotFound, u"Settings::proxy -> ProxySettings::items[2]: Node not found"},
      {eInvalidType, u"Settings::proxy -> ProxySettings::items[2]: Invalid type of the value"},
      {eMetaInfoNotFound,
       u"Settings::proxy -> ProxySettings::items[2]: Meta information not found"}};
  for (const auto& expected : kCases) {
    ObjectPtr<IErrorDescription> out;
    SerializationErrors<IStorageErrorLocation> errors(out.Ref());
    // Locations are added from the inside outwards, as the walk returns, while the text puts the
    // outermost first. Index 2 becomes [2], and -1 stands for a field without an index.
    errors.Add(expected.result, nullptr, {1, "ProxySettings", 0, nullptr, nullptr},
               {.name = "items", .flags = kFieldIsVector}, 2);
    errors.Add(expected.result, nullptr, {2, "Settings", 0, nullptr, nullptr},
               {.name = "proxy", .flags = 0}, -1);
    EXPECT_EQ(errors.Finish(expected.result), expected.result);
    wstring_t text;
    ASSERT_EQ(out->GetErrorDescription(&text), sOk);
    EXPECT_EQ(text, expected.text);
  }
}

}  // namespace
}  // namespace oxu
