// The walk over a record that is to be restored: the counterpart of RecordWriter.
//
// Fields that the medium does not have keep what they held. What was read until an error stays; a
// record that was made for what is read does not.
#pragma once

#include <algorithm>
#include <cstdint>

#include <oxu/runtime/value/any.h>
#include <oxu/runtime/value/variant.h>

#include "oxu/serialization/walker/field_layer.h"
#include "oxu/serialization/walker/serializer_base.h"

namespace oxu {

// A record that is restored. Without an object, one is made; without a descriptor, its type is the
// one that is stored.
struct RecordPlace {
  void* object = nullptr;
  const StructureDescriptor* descriptor = nullptr;
};

class RecordReader {
 public:
  // Restores into the record that `value` holds, or gives it a new one in memory of `memory`, or
  // when that is null, of the serializer's allocator.
  result_t RestoreObject(anyptr_t& value, IAllocator* memory);

 protected:
  // The serializer must outlive the reader.
  explicit RecordReader(const SerializerBase& serializer, WalkOptions options = {})
      : serializer_(serializer), options_(options), memory_left_(options.most_memory) {}
  ~RecordReader() = default;

  // What the medium has to do.
  //
  // Unless restoring is strict, a field is left out when the answer is one of IsAbsent,
  // eMethodNotFound or eMetaInfoNotFound. Any other failure ends the operation.

  // `value` refers to where the value belongs and tells its type.
  virtual result_t RestoreValue(const FieldLayer& field, variant_t& value) = 0;
  // A record in place has an object and a descriptor. A reference leads to a null object when it
  // was stored as absent; whoever holds the old object ends that.
  virtual result_t RestoreRecord(const FieldLayer& field, RecordPlace& record, RecordForm form) = 0;
  virtual result_t RestoreVector(const FieldLayer& field, void* vector) = 0;
  // The field has a codec. eNotImplemented: it is restored as if it had none.
  virtual result_t RestoreCustomField(const FieldLayer& field, void* value) = 0;

  // What the medium may do in its own way.
  virtual result_t RestoreText(const FieldLayer& field);                 // to a view: leaves it out
  virtual result_t RestoreFloat(const FieldLayer& field, float& value);  // reads a double
  // `value` holds the default value of its type.
  virtual result_t RestoreAnyValue(const FieldLayer& field, types::any_t& value);
  // Passes over something of a type that nobody knows here, if the medium needs that, and answers
  // eMetaInfoNotFound.
  virtual result_t SkipRecord(const FieldLayer& field, RecordForm form);
  virtual result_t SkipAnyValue(const FieldLayer& field);
  // A short cut past layers and variants, for the types that the medium has one for.
  virtual result_t RestorePlainValue(std::uint32_t /*type*/, void*) { return eNotImplemented; }
  virtual result_t RestoreFields(const StructureDescriptor& descriptor, void* record,
                                 RecordLevel level);
  // Whether a field's answer means that the record was stored without the fields from there on.
  virtual bool IsEndOfRecord(result_t result) const;
  // Called for the innermost field first.
  virtual void OnFieldError(const StructureDescriptor& descriptor, const FieldEntry& field,
                            result_t result) = 0;

  // What the medium may call.

  // A record that is stored with its serid in front of it. A reference without a serid is absent.
  result_t RestoreObject(RecordPlace& record, RecordForm form, IAllocator* memory = nullptr);
  // Makes the record first if need be; it has a descriptor.
  result_t RestoreOrMake(RecordPlace& record, RecordLevel level, IAllocator* memory = nullptr);
  result_t RestoreField(const FieldLayer& field, void* value);
  // An element of a vector, as field.Element() describes it.
  result_t RestoreElement(const FieldLayer& element, void* value);
  // Calls restore(index, element) for each of `count` stored elements, for which the vector grows
  // as they arrive. Elements of an unknown type are left out. After an error the vector ends with
  // the last element that was restored.
  template <class Restore>
  result_t RestoreElements(const FieldLayer& field, void* vector, std::uint32_t count,
                           Restore restore);

  // Comes before every block of memory that is made for what is read: eOutOfMemory when it would be
  // more than the options allow.
  result_t TakeMemory(std::uint64_t size) {
    constexpr std::uint64_t kAllocatorsShare = 32;
    if (size > memory_left_ || memory_left_ - size < kAllocatorsShare) return eOutOfMemory;
    memory_left_ -= size + kAllocatorsShare;
    return sOk;
  }

  const SerializerBase& serializer() const { return serializer_; }
  const WalkOptions& options() const { return options_; }
  // Of the element that is being restored, -1 outside of vectors.
  std::int32_t index() const { return index_; }

 private:
  // The elements of a vector that grows in steps: what is stored may announce any number.
  class Elements {
   public:
    Elements(RecordReader& reader, const FieldLayer& field, void* vector, std::uint32_t count);
    result_t Begin();
    result_t Next(void** element);
    void Keep() { ++kept_; }
    void End();  // cuts the vector behind what was kept

   private:
    result_t Grow();

    RecordReader& reader_;
    const FieldLayer& field_;
    void* const vector_;
    const std::uint32_t count_;
    std::uint32_t size_ = 0;
    std::uint32_t kept_ = 0;
    std::uint64_t memory_ = 0;  // taken for the vector's block
  };

  bool IsLeftOut(result_t result) const {
    return !options_.strict &&
           (IsAbsent(result) || result == eMethodNotFound || result == eMetaInfoNotFound);
  }
  result_t RestoreLayer(const FieldLayer& field, void* value);
  result_t RestoreOptional(const FieldLayer& field, void* value);
  result_t RestoreSpecificData(const FieldLayer& field, void* value);
  result_t RestoreByKind(const FieldLayer& field, void* value);
  result_t RestoreHolder(const FieldLayer& field, RecordHolder& holder);
  result_t RestoreAnyRecord(const FieldLayer& field, anyptr_t& holder);
  result_t RestoreInterface(const FieldLayer& field, IObject*& object);
  result_t RestoreBasicValue(const FieldLayer& field, void* value);
  result_t RestoreVariant(const FieldLayer& field, variant_t& value);
  template <class Char>
  result_t RestoreFixedString(const FieldLayer& field, Char* text);
  result_t RestoreAny(const FieldLayer& field, types::any_t& value);

  const SerializerBase& serializer_;
  const WalkOptions options_;
  std::uint64_t memory_left_;
  int depth_ = 0;
  std::int32_t index_ = -1;
};

template <class Restore>
result_t RecordReader::RestoreElements(const FieldLayer& field, void* vector, std::uint32_t count,
                                       Restore restore) {
  Elements elements(*this, field, vector, count);
  result_t result = elements.Begin();
  if (Failed(result)) return result;
  for (std::uint32_t i = 0; i < count; ++i) {
    index_ = static_cast<std::int32_t>(i);
    void* element = nullptr;
    result = elements.Next(&element);
    if (Succeeded(result)) result = restore(i, element);
    if (Succeeded(result)) {
      elements.Keep();
    } else if (result != eMetaInfoNotFound || options_.strict) {
      elements.End();
      return result;
    }
  }
  index_ = -1;
  elements.End();
  return sOk;
}

}  // namespace oxu
