// The object model: reference-counted objects found by 32-bit interface ids.
//
// An interface is an abstract class that derives from Interface<id> and declares its operations in
// their fixed order. It has no virtual destructor: that would take a slot, and hosts written in
// other languages call by slot. Objects die with their last reference, never by `delete`.
//
// Out pointers must not be null, unless an operation says that they may.
#pragma once

#include <cstdint>
#include <type_traits>
#include <utility>

#include <oxu/runtime/result.h>

namespace oxu {

using iid_t = std::uint32_t;
using clsid_t = std::uint32_t;

struct IObject {
  static constexpr iid_t Id = 0;

  // Both answer the new count. References may be taken and dropped on any thread.
  virtual std::uint32_t AddRef() = 0;
  virtual std::uint32_t Release() = 0;

  // On success stores the interface with a new reference in `*out`; eNoInterface for an id that
  // the object lacks.
  virtual result_t QueryInterface(iid_t id, void** out) = 0;

 protected:
  ~IObject() = default;
};

// What an interface derives from: it gives the id and, for an interface that continues another
// one, the interface that it continues. An object answers the ids of the whole line.
//
//   struct IClock : Interface<0x12345678> {
//     virtual result_t Now(datetime_t* out) = 0;
//   };
template <iid_t InterfaceId, class Base = IObject>
struct Interface : Base {
  static constexpr iid_t Id = InterfaceId;
  using Continues = Base;
};

// An interface that can be asked for. Some have no id, because they are only ever handed over:
// every object would answer for them, with its IObject.
template <class T>
concept Identified = T::Id != IObject::Id || std::is_same_v<T, IObject>;

// Holds one reference to an object, or null.
template <class T>
class ObjectPtr {
 public:
  ObjectPtr() = default;
  ObjectPtr(std::nullptr_t) {}
  explicit ObjectPtr(T* object) : object_(object) {
    if (object_) object_->AddRef();
  }
  ObjectPtr(const ObjectPtr& other) : ObjectPtr(other.object_) {}
  ObjectPtr(ObjectPtr&& other) noexcept : object_(other.relinquish()) {}
  template <class U>
  requires std::is_convertible_v<U*, T*> ObjectPtr(const ObjectPtr<U>& other)
      : ObjectPtr(static_cast<T*>(other.get())) {}
  template <class U>
  requires std::is_convertible_v<U*, T*> ObjectPtr(ObjectPtr<U>&& other)
  noexcept : object_(other.relinquish()) {}
  ~ObjectPtr() {
    if (object_) object_->Release();
  }

  // The new reference is taken before the old one is dropped.
  ObjectPtr& operator=(ObjectPtr other) noexcept {
    swap(other);
    return *this;
  }

  // Takes over a reference that the caller owns.
  static ObjectPtr Adopt(T* object) {
    ObjectPtr result;
    result.object_ = object;
    return result;
  }

  T* get() const { return object_; }
  T* operator->() const { return object_; }
  T& operator*() const { return *object_; }
  explicit operator bool() const { return object_ != nullptr; }
  bool operator==(const ObjectPtr&) const = default;
  bool operator==(std::nullptr_t) const { return object_ == nullptr; }

  void swap(ObjectPtr& other) noexcept { std::swap(object_, other.object_); }
  void reset() { ObjectPtr().swap(*this); }

  // Where an operation may store its result. Drops what was held.
  T** Ref() {
    reset();
    return &object_;
  }
  // The same for operations that store any interface, like QueryInterface.
  void** RefVoid() { return reinterpret_cast<void**>(Ref()); }

  // Hands the reference to the caller and leaves the holder empty.
  [[nodiscard]] T* relinquish() { return std::exchange(object_, nullptr); }

 private:
  T* object_ = nullptr;
};

template <Identified T, class Object>
result_t QueryInterface(Object* object, ObjectPtr<T>& out) {
  return object->QueryInterface(T::Id, out.RefVoid());
}

}  // namespace oxu
