// How a host takes a component's data from one installation to the next.
//
//   old installation:  upgrader->SaveDbFilePath(storage);
//   new installation:  upgrader->CreateImportTransaction(storage, transaction.Ref());
//                      transaction->Commit();
#pragma once

#include <cstddef>
#include <cstdint>

#include <oxu/runtime/object.h>
#include <oxu/runtime/value/range.h>
#include <oxu/runtime/value/vector.h>

namespace oxu {

// The host's: values by key, and further storages by name.
struct IUpgradeStorage : Interface<IObject::Id> {
  virtual result_t GetStorage(const char* name, std::size_t length, IUpgradeStorage** out) = 0;
  virtual result_t GetValue(range_t<const char*> key, vector_t<std::uint8_t>* value) = 0;
  virtual result_t SetValue(range_t<const char*> key, byte_range_t value) = 0;
  virtual result_t Flush() = 0;
};

struct IUpgradeTransaction : Interface<0xC183A2B0> {
  // Replaces the component's data with a copy of the recorded one, which may be in use. sFalse when
  // there is none, eSharingViolation when the data to replace is in use.
  virtual result_t Commit() = 0;
};

struct IComponentUpgrader : Interface<0x2D08D87C> {
  // Records where the data is now. Failures are only traced.
  virtual void SaveDbFilePath(IUpgradeStorage* transitional_storage) = 0;
  // The transaction copies the data from where it was recorded to be to where it belongs now.
  virtual result_t CreateImportTransaction(IUpgradeStorage* data_store,
                                           IUpgradeTransaction** out) = 0;
  // Copies the record; sFalse when the source has none.
  virtual result_t CopyDbFilePath(IUpgradeStorage* source, IUpgradeStorage* target) = 0;
};

}  // namespace oxu
