/*
 * Restores a record from the input, stores it, then restores and stores that result again, and
 * aborts unless both stored forms are the same bytes. Input that cannot be restored at first is
 * simply passed over. The same flags must be used at each step, because they select the binary
 * form.
 */
#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <vector>

#include "oxu/serialization/binary_serializer/binary_serializer.h"
#include "serializer_services.h"

namespace {

using namespace oxu;

// One serializer is created on first use and shared by all later inputs.
const ObjectPtr<BinarySerializer>& Serializer() {
  static const auto serializer =
      Object<BinarySerializer>::New(MakeObject<SerializerServices>().get());
  return serializer;
}

result_t Restore(byte_range_t bytes, std::uint32_t flags, anyptr_t& value) {
  std::uint32_t consumed = 0;
  // The consumed count is not passed on, so callers do not learn of unread bytes at the end.
  return Serializer()->DeserializeFromBuffer(bytes, &value, &consumed, flags);
}

// Serids are hard to guess: each of the last five bytes stands for one.
std::vector<std::uint8_t> InsertSerids(const std::uint8_t* data, const std::uint8_t* end) {
  constexpr std::uint8_t kFirst = 0xFB;
  std::vector<std::uint8_t> bytes;
  for (; data != end; ++data) {
    if (*data < kFirst) {
      bytes.push_back(*data);
    } else {
      // 0xFB gives 1 and 0xFF gives 5, so an input byte 0xFD becomes 85 D0 80 80 03.
      const auto last = static_cast<std::uint8_t>(*data - kFirst + 1);
      bytes.insert(bytes.end(), {0x85, 0xD0, 0x80, 0x80, last});
    }
  }
  return bytes;
}

}  // namespace

// The first byte chooses the form. What was restored and stored once is restored as the same.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  constexpr std::uint32_t kForms[] = {0, eBinaryNoRecordSizes, eBinaryAbsoluteRecordEnds,
                                      eBinaryStreamFormat};
  if (size == 0) return 0;
  // A first byte of 6 picks entry 2, the absolute record ends.
  const std::uint32_t flags = kForms[*data % std::size(kForms)] | eBinaryNoHeader;
  anyptr_t record;
  if (Failed(Restore(InsertSerids(data + 1, data + size), flags, record))) return 0;

  const auto stored = Serializer()->SerializeToVector(record, flags);
  anyptr_t restored;
  // The serializer wrote these bytes itself, so here a failure is an error.
  if (Failed(Restore(stored, flags, restored))) std::abort();
  if (Serializer()->SerializeToVector(restored, flags) != stored) std::abort();
  return 0;
}
