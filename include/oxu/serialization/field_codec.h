// Types that store and restore themselves as a whole instead of field by field.
#pragma once

#include <cstdint>

#include <oxu/runtime/services.h>
#include <oxu/runtime/value/range.h>
#include <oxu/runtime/value/vector.h>

namespace oxu {

struct IStorage;

// A codec keeps nothing of its own, and raises nothing. The binary form is appended to `bytes`;
// restoring it is given all that is left of the input.
struct IFieldCodec {
  virtual result_t StoreBinary(const void* value, vector_t<std::uint8_t>* bytes) const = 0;
  virtual result_t StoreValue(const void* value, IStorage* node) const = 0;
  virtual result_t RestoreBinary(void* value, const std::uint8_t* bytes,
                                 std::uint32_t size) const = 0;
  virtual result_t RestoreValue(void* value, IStorage* node) const = 0;

 protected:
  ~IFieldCodec() = default;
};

// The codec of a field with kFieldHasCodec, if its kind is 2 or more: it may use services, and
// tells how much of the input it took.
struct IExtendedFieldCodec : IFieldCodec {
  using IFieldCodec::RestoreBinary;
  using IFieldCodec::RestoreValue;
  using IFieldCodec::StoreBinary;
  using IFieldCodec::StoreValue;

  virtual std::uint32_t GetKind() const = 0;
  virtual result_t StoreValue(IServiceLocator* locator, const void* value,
                              IStorage* node) const = 0;
  virtual result_t StoreBinary(IServiceLocator* locator, const void* value,
                               vector_t<std::uint8_t>* bytes) const = 0;
  virtual result_t RestoreValue(IServiceLocator* locator, void* value, IStorage* node) const = 0;
  // Moves the beginning of the range past what it read.
  virtual result_t RestoreBinary(IServiceLocator* locator, void* value,
                                 byte_range_t* bytes) const = 0;

 protected:
  ~IExtendedFieldCodec() = default;
};

}  // namespace oxu
