// Tags for the arguments that name properties to set. The id of a property tells its type, and a
// stub refuses those that hold pointers: the object would use the peer's number as an address.
#pragma once

#include <algorithm>
#include <cstdint>

#include "oxu/remoting/generator/remoted.h"

namespace oxu::remoting {

struct NoPointer;  // the id of a property, or a vector of records with such an `id`

constexpr bool NamesPointer(std::uint32_t id) { return (id & 0x07F00000) == 0x00C00000; }

template <class Entry>
bool NamesPointer(const vector_t<Entry>& entries) {
  return std::ranges::any_of(entries, [](const Entry& entry) { return NamesPointer(entry.id); });
}

template <class T>
struct KindOf<T, NoPointer> : KindOf<T, Usual> {
  struct Stub : KindOf<T, Usual>::Stub {
    result_t Demarshal(MarshalContext&) override {
      return NamesPointer(this->value()) ? eAccessDenied : sOk;
    }
  };
};

}  // namespace oxu::remoting
