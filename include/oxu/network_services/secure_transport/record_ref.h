// A record of any type as an argument.
#pragma once

#include <concepts>

#include <oxu/runtime/object.h>
#include <oxu/runtime/value/descriptor.h>

namespace oxu::remoting {

template <class T>
concept HasSerId = std::same_as<decltype(T::SerId), const serid_t>;

// The callee reads the record during the call only, and copies what it keeps.
struct RecordRef {
  RecordRef() = default;
  template <HasSerId T>
  RecordRef(const T& value) : record(&value), serid(T::SerId) {}

  // Null when there is no record or one of another type.
  template <HasSerId T>
  const T* get_if() const {
    return serid == T::SerId ? static_cast<const T*>(record) : nullptr;
  }

  const void* record = nullptr;
  serid_t serid = 0;
  ObjectPtr<IObject> holder;  // keeps the record alive; may be null
};

}  // namespace oxu::remoting
