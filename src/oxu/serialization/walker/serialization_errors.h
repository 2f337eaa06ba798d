// Where a serializer failed, for callers that ask for it. Location is the interface that the
// entries have besides IErrorDescription: IStorageErrorLocation or IBinaryErrorLocation.
//
//   SerializationErrors<IStorageErrorLocation> errors(out);  // null when the caller doesn't ask
//   ... errors.Add(result, ObjectPtr<IStorage>(node), descriptor, field, index()) for OnFieldError
//   return errors.Finish(result);
#pragma once

#include <cstdint>
#include <string_view>
#include <utility>

#include <oxu/runtime/text/text_convert.h>
#include <oxu/serialization/serialization.h>

#include "oxu/runtime/object/object.h"

namespace oxu {

// What errors of one kind of serializer have of their own.
template <class Location>
struct ErrorKind;

template <>
struct ErrorKind<IStorageErrorLocation> {
  using Extra = ObjectPtr<IStorage>;  // the node of the record
  static void CopyExtra(const Extra& extra, IStorage** out) { *out = Extra(extra).relinquish(); }
  static std::string_view GetMessage(result_t result);
};

template <>
struct ErrorKind<IBinaryErrorLocation> {
  using Extra = std::uint64_t;  // the offset in the bytes
  static void CopyExtra(Extra extra, std::uint64_t* out) { *out = extra; }
  static std::string_view GetMessage(result_t result);
};

// Class and field as they stand in the description of an error: "List::items[2]".
string_t DescribeLocation(const SerializationErrorLocation& location);

template <class Location>
class SerializationErrorInfo : public Implements<IErrorDescription, Location> {
  using Kind = ErrorKind<Location>;

 public:
  using Extra = typename Kind::Extra;

  SerializationErrorInfo(result_t result, Extra extra, const StructureDescriptor& descriptor,
                         const FieldEntry& field, std::int32_t index)
      : result_(result), extra_(std::move(extra)) {
    if (descriptor.name) location_.class_name = descriptor.name;
    if (field.name) location_.field_name = field.name;
    location_.is_plain_field = (field.EffectiveFlags() & ~std::uint32_t{0xFFF}) == 0;
    location_.index = index;
    location_.descriptor = descriptor;
    location_.field = field;
  }

  result_t GetResult(result_t* result) override {
    *result = result_;
    return sOk;
  }
  result_t GetErrorDescription(wstring_t* text) override {
    const result_t result = Guarded([&] {
      string_t description;
      for (const auto* entry = this; entry; entry = entry->next_.get()) {
        if (entry != this) description.insert(0, " -> ");
        description.insert(0, DescribeLocation(entry->location_));
      }
      description += ": ";
      const std::string_view message = Kind::GetMessage(result_);
      description.append(message.data(), message.size());
      *text = text::ToWideLossy(description);
    });
    return Failed(result) ? eOutOfMemory : result;
  }

  result_t GetExtra(typename Location::Extra* extra) override {
    Kind::CopyExtra(extra_, extra);
    return sOk;
  }
  result_t GetLocation(SerializationErrorLocation* location) override {
    return Guarded([&] { *location = location_; });
  }
  result_t GetNext(Location** next) override {
    if (!next) return eInvalidArgument;
    *next = ObjectPtr<SerializationErrorInfo>(next_).relinquish();
    return *next ? sOk : sFalse;
  }

 private:
  template <class>
  friend class SerializationErrors;

  const result_t result_;
  const Extra extra_;
  SerializationErrorLocation location_;
  ObjectPtr<SerializationErrorInfo> next_;
};

// The list under construction. An entry for which there is no memory is left out.
template <class Location>
class SerializationErrors {
  using Info = SerializationErrorInfo<Location>;

 public:
  explicit SerializationErrors(IErrorDescription** out) : out_(out) {
    if (out_) *out_ = nullptr;
  }

  void Add(result_t result, typename Info::Extra extra, const StructureDescriptor& descriptor,
           const FieldEntry& field, std::int32_t index) {
    if (!out_) return;
    Guarded([&] {
      auto entry = Object<Info>::New(result, std::move(extra), descriptor, field, index);
      Info* const added = entry.get();
      (last_ ? last_->next_ : first_) = std::move(entry);
      last_ = added;
    });
  }

  bool empty() const { return !first_; }

  // Gives the list to the caller when the operation failed, and answers what it answered.
  result_t Finish(result_t result) {
    if (out_ && Failed(result)) *out_ = first_.relinquish();
    return result;
  }

 private:
  IErrorDescription** const out_;
  ObjectPtr<Info> first_;
  Info* last_ = nullptr;
};

}  // namespace oxu
