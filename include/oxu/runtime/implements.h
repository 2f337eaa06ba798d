// Writing an object: list its interfaces, implement their operations, and make it with MakeObject.
//
//   class Clock : public oxu::Implements<IClock, IShutdown> { ... };
//   oxu::ObjectPtr<Clock> clock = oxu::MakeObject<Clock>(arguments...);
//
// Counting and QueryInterface follow from the list.
#pragma once

#include <atomic>
#include <new>
#include <type_traits>
#include <utility>

#include <oxu/runtime/allocator.h>
#include <oxu/runtime/object.h>

namespace oxu {

// The base of a class that implements the interfaces of the list; the first one is also its
// IObject. An interface that continues others answers for them too.
template <class First, class... Others>
class Implements : public First, public Others... {
 public:
  std::uint32_t AddRef() override = 0;
  std::uint32_t Release() override = 0;

  // Leaves `*out` as it was when the object lacks the interface.
  result_t QueryInterface(iid_t id, void** out) override {
    void* found = id == IObject::Id ? static_cast<First*>(this) : Find<First, Others...>(id);
    if (!found) return eNoInterface;
    AddRef();
    *out = found;
    return sOk;
  }

 protected:
  ~Implements() = default;

 private:
  template <class I>
  static constexpr bool Answers(iid_t id) {
    if constexpr (std::is_same_v<I, IObject>) {
      return false;
    } else {
      return id == I::Id || Answers<typename I::Continues>(id);
    }
  }

  template <class I, class... Rest>
  void* Find(iid_t id) {
    if (Answers<I>(id)) return static_cast<I*>(this);
    if constexpr (sizeof...(Rest) > 0) return Find<Rest...>(id);
    return nullptr;
  }
};

// The same for objects that null `*out` when they lack the interface.
template <class... Interfaces>
class ImplementsNulling : public Implements<Interfaces...> {
 public:
  result_t QueryInterface(iid_t id, void** out) override {
    const result_t result = Implements<Interfaces...>::QueryInterface(id, out);
    if (Failed(result)) *out = nullptr;
    return result;
  }

 protected:
  ~ImplementsNulling() = default;
};

struct NoCensus {};

// A T with its reference count, in memory of a given allocator. Census is a type whose lifetime is
// the object's, whatever way the object's construction ends: the module counts its objects with it.
//
// A class that can't be destroyed on every thread declares a static OnLastRelease(object, destroy),
// which sees to it that `destroy(object)` is called once.
template <class T, class Census = NoCensus>
class Counted final : private Census, public T {
 public:
  // The object has one reference, which the caller owns. Raises what T's constructor raises, and
  // std::bad_alloc.
  template <class... Arguments>
  static Counted* New(const Allocator& memory, Arguments&&... arguments) {
    void* block = memory.AllocateOrThrow(sizeof(Counted));
    try {
      return new (block) Counted(memory, std::forward<Arguments>(arguments)...);
    } catch (...) {
      memory.Deallocate(block);
      throw;
    }
  }

  std::uint32_t AddRef() override { return references_.fetch_add(1) + 1; }

  std::uint32_t Release() override {
    // Whoever holds the only reference shares the count with nobody.
    const std::uint32_t left = references_.load() == 1 ? 0 : references_.fetch_sub(1) - 1;
    if (left != 0) return left;
    if constexpr (requires { T::OnLastRelease(this, &Destroy); }) {
      if (!dying_.exchange(true)) T::OnLastRelease(this, &Destroy);
    } else if (!dying_.load(std::memory_order_relaxed)) {
      dying_.store(true, std::memory_order_relaxed);
      Destroy(this);
    }
    return 0;
  }

 private:
  static void Destroy(void* object) {
    auto* self = static_cast<Counted*>(object);
    const Allocator memory = std::move(self->memory_);
    self->~Counted();
    memory.Deallocate(self);
  }

  template <class... Arguments>
  explicit Counted(const Allocator& memory, Arguments&&... arguments)
      : T(std::forward<Arguments>(arguments)...), memory_(memory) {}
  ~Counted() = default;

  std::atomic<std::uint32_t> references_{1};
  std::atomic<bool> dying_{false};  // what runs until the destructor ends may still use references
  Allocator memory_;
};

// An object on the process heap.
template <class T, class... Arguments>
ObjectPtr<T> MakeObject(Arguments&&... arguments) {
  return ObjectPtr<T>::Adopt(Counted<T>::New(Allocator(), std::forward<Arguments>(arguments)...));
}

}  // namespace oxu
