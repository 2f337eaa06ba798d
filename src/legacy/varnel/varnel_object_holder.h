// An object of the older framework in the hands of one who may have to close it.
#pragma once

#include <utility>

#include <oxu/legacy/varnel.h>

namespace oxu::vl_oxu {

template <class T = varnel::cObject>
class VarnelObjectHolder {
 public:
  VarnelObjectHolder() = default;
  VarnelObjectHolder(T* object, bool owned) : object_(object), owned_(owned) {}
  VarnelObjectHolder(VarnelObjectHolder&& other) noexcept
      : object_(other.relinquish()), owned_(other.owned_) {}
  VarnelObjectHolder& operator=(VarnelObjectHolder other) noexcept {
    std::swap(object_, other.object_);
    std::swap(owned_, other.owned_);
    return *this;
  }
  ~VarnelObjectHolder() { Close(); }

  T* get() const { return object_; }
  T* operator->() const { return object_; }
  explicit operator bool() const { return object_ != nullptr; }

  // Closes the object if it is owned; nothing is held afterwards.
  varnel::tERROR Close() {
    T* const object = relinquish();
    return object && owned_ ? object->sysCloseObject() : varnel::errOK;
  }

  [[nodiscard]] T* relinquish() { return std::exchange(object_, nullptr); }

 private:
  T* object_ = nullptr;
  bool owned_ = false;
};

}  // namespace oxu::vl_oxu
