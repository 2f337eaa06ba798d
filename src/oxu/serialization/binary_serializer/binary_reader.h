// Restores the records that BinaryWriter has written, also those with fewer or more fields at their
// end than the descriptor knows.
#pragma once

#include <cstdint>

#include <oxu/serialization/binary_message.h>

#include "oxu/serialization/binary_serializer/binary_input.h"
#include "oxu/serialization/binary_serializer/binary_writer.h"
#include "oxu/serialization/walker/record_reader.h"

namespace oxu {

// Works on an input and an error collector that belong to the caller and must outlive it. One
// reader serves one message: create it, call ReadHeader, then restore the object through the base
// class. The caller learns from the position of the input how much was taken.
class BinaryReader final : public RecordReader {
 public:
  // The options are worked out from what the input has left now, so for a whole message the reader
  // has to be created before anything is taken from it.
  BinaryReader(const SerializerBase& serializer, BinaryInput& input, std::uint32_t flags,
               BinaryErrors& errors)
      : RecordReader(serializer, OptionsFor(flags, input.left())),
        input_(input),
        flags_(flags),
        errors_(errors) {}

  // eInvalidSignature when the header tells of other flags. `version` is 0 without a header.
  result_t ReadHeader(std::uint32_t* version);

 private:
  static WalkOptions OptionsFor(std::uint32_t flags, std::size_t size);

  result_t RestoreValue(const FieldLayer& field, variant_t& value) override;
  result_t RestoreRecord(const FieldLayer& field, RecordPlace& record, RecordForm form) override;
  result_t RestoreVector(const FieldLayer& field, void* vector) override;
  result_t RestoreCustomField(const FieldLayer& field, void* value) override;
  result_t RestoreText(const FieldLayer& field) override;
  result_t RestoreFloat(const FieldLayer& field, float& value) override;
  result_t RestoreAnyValue(const FieldLayer& field, types::any_t& value) override;
  result_t SkipRecord(const FieldLayer& field, RecordForm form) override;
  result_t SkipAnyValue(const FieldLayer& field) override;
  result_t RestorePlainValue(std::uint32_t type, void* value) override;
  result_t RestoreFields(const StructureDescriptor& descriptor, void* record,
                         RecordLevel level) override;
  bool IsEndOfRecord(result_t result) const override;
  void OnFieldError(const StructureDescriptor& descriptor, const FieldEntry& field,
                    result_t result) override;

  // RestoreValue picks among these overloads by the type that the variant holds, and
  // RestorePlainValue by the type number.
  result_t Read(bool& value);
  result_t Read(double& value);
  result_t Read(datetime_t& value);
  result_t Read(string_t& value);
  result_t Read(wstring_t& value);
  result_t Read(vector_t<std::uint8_t>& value);
  result_t Read(byte_range_t& value);
  // Counts the memory that `value` would need for `count` elements, but reserves nothing itself.
  // Call it before resizing.
  template <class Container>
  result_t TakeRoom(const Container& value, std::size_t count);
  // `size` is in bytes of 16-bit units and includes the terminator. After a failure the text is
  // not to be used.
  result_t ReadTerminated(std::uint32_t size, wstring_t& value);
  // Sets `end` only on success and leaves the input behind the stored number.
  result_t ReadRecordEnd(const std::uint8_t** end);
  // Does not answer success: a record that was skipped properly gives eMetaInfoNotFound.
  result_t SkipFields();

  BinaryInput& input_;
  const std::uint32_t flags_;
  BinaryErrors& errors_;
  bool is_exact_ = false;  // the record at work has just the fields of its descriptor
};

}  // namespace oxu
