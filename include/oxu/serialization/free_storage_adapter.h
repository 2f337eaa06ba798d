// Storages whose tree has no values but nodes alone, as XML documents of other programs often do,
// shown as ordinary storages.
//
//   <ports><item>80</item><item>443</item></ports>
//
// A node that holds nothing but a text is a value, and nodes that are called "item" are the
// elements of a list: here "ports" has the values "0000" and "0001".
//
// Each call of SetValue adds a value, also for a name that is there already; only the values named
// "unique_id" are replaced. So a record is stored in a new node.
#pragma once

#include <cstdint>

#include <oxu/runtime/class_id.h>
#include <oxu/runtime/object.h>
#include <oxu/runtime/services.h>
#include <oxu/serialization/storage.h>

namespace oxu {

inline constexpr FactoryClass CLSID_FreeStorageAdapterFactory{0x51EFB850};

struct IFreeStorageAdapterFactory : Interface<0xCFD465F9> {
  virtual result_t CreateAdapter(IStorage* node, IStorage** out) = 0;
};

enum FreeStorageOption : std::uint32_t {
  // New nodes are left without the value "empty", which tells them from values until they hold
  // something.
  kFreeStorageNoMarks = 1u << 0,
};

// Every node has it. Nodes that are opened from this one take the options over.
struct IFreeStorageAdapterOptions : Interface<0x730B16DB> {
  virtual result_t GetOptions(std::uint32_t* options) = 0;
  virtual result_t SetOptions(std::uint32_t options) = 0;
};

}  // namespace oxu
