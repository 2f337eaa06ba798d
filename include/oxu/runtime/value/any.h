// Values whose type is chosen at run time: any_t holds one that a type program describes (see
// oxu/runtime/value/typed_value.h), anyptr_t owns a record, anyptr_view_t refers to one.
//
//   anyptr_t schedule = DailySchedule{.periodInDays = 1};
//   if (auto* daily = schedule.get_if<DailySchedule>()) ...
#pragma once

#include <cstdlib>
#include <memory>
#include <new>
#include <utility>

#include <oxu/runtime/allocator.h>
#include <oxu/runtime/exception.h>
#include <oxu/runtime/services.h>
#include <oxu/runtime/value/descriptor.h>
#include <oxu/runtime/value/typed_value.h>

namespace oxu {

// What the owning and the viewing pointer to a record have in common.
class AnyRecordPointer {
 public:
  void* object() const { return object_; }
  const StructureDescriptor* descriptor() const { return descriptor_; }
  IAllocator* allocator() const { return allocator_.get(); }
  explicit operator bool() const { return object_ != nullptr; }

  // 0 without a descriptor.
  serid_t GetSerId() const { return descriptor_ ? descriptor_->serid : 0; }

  // Null when there is no record or one of another type; a type derived from T is another one.
  template <types::IsRecord T>
  T* get_if() const {
    return GetSerId() == RecordType<T>::kDescriptor->serid ? static_cast<T*>(object_) : nullptr;
  }
  // Raises an exception when there is no record or one of another type.
  template <types::IsRecord T>
  T& get() const {
    if (T* record = get_if<T>()) return *record;
    exception error("Containted serializable doesn`t match the requested one");
    error.SetProperty("oxu.typeid", GetSerId());
    throw error;
  }

 protected:
  AnyRecordPointer() = default;
  AnyRecordPointer(void* object, const StructureDescriptor* descriptor,
                   ObjectPtr<IAllocator> allocator)
      : object_(object), descriptor_(descriptor), allocator_(std::move(allocator)) {}
  AnyRecordPointer(const AnyRecordPointer&) = default;
  AnyRecordPointer& operator=(const AnyRecordPointer&) = default;
  ~AnyRecordPointer() = default;

  void* object_ = nullptr;
  const StructureDescriptor* descriptor_ = nullptr;
  ObjectPtr<IAllocator> allocator_;
};

// Owns a record in memory of an allocator. Without an allocator it merely refers to the record, as
// to one that is never freed.
class anyptr_t : public AnyRecordPointer {
 public:
  anyptr_t() = default;
  template <types::IsRecord T>
  anyptr_t(T record, const Allocator& memory = {});
  anyptr_t(const anyptr_t& other) : AnyRecordPointer() { Assign(other); }
  anyptr_t(anyptr_t&& other) noexcept { swap(other); }
  anyptr_t& operator=(const anyptr_t& other) {
    Assign(other);
    return *this;
  }
  anyptr_t& operator=(anyptr_t&& other) noexcept {
    anyptr_t(std::move(other)).swap(*this);
    return *this;
  }
  ~anyptr_t() { Reset(); }

  void swap(anyptr_t& other) noexcept {
    std::swap(object_, other.object_);
    std::swap(descriptor_, other.descriptor_);
    allocator_.swap(other.allocator_);
  }

  // Ends the record. The descriptor and the allocator stay.
  void Reset() noexcept {
    void* const object = std::exchange(object_, nullptr);
    if (!object || !allocator_) return;
    if (descriptor_) descriptor_->operations->Destroy(object);
    allocator_->Free(object);
  }

  // Takes over a record in memory of `allocator`. What is held now must have been reset.
  void Attach(void* object, const StructureDescriptor* descriptor, IAllocator* allocator) {
    object_ = object;
    descriptor_ = descriptor;
    allocator_ = ObjectPtr<IAllocator>(allocator);
  }

  // Copies the record of `source` into memory of `allocator`, or when that is null, of the
  // source's. Raises std::bad_alloc and then still holds what it held.
  void Assign(const AnyRecordPointer& source, IAllocator* allocator = nullptr);
};

// Refers to a record that someone else owns.
class anyptr_view_t : public AnyRecordPointer {
 public:
  anyptr_view_t() = default;
  anyptr_view_t(void* object, const StructureDescriptor* descriptor,
                IAllocator* allocator = nullptr)
      : AnyRecordPointer(object, descriptor, ObjectPtr<IAllocator>(allocator)) {}
  anyptr_view_t(const anyptr_t& record) : AnyRecordPointer(record) {}
  template <types::IsRecord T>
  anyptr_view_t(T& record) : anyptr_view_t(&record, RecordType<T>::kDescriptor) {}
};

// The machinery.

namespace detail {

// The process heap as an allocator, for records that nobody gave another one.
class HeapAllocator final : public IAllocator {
 public:
  static IAllocator* Get() {
    static constinit HeapAllocator allocator;
    return &allocator;
  }

  std::uint32_t AddRef() override { return 1; }
  std::uint32_t Release() override { return 1; }
  result_t QueryInterface(iid_t id, void** out) override {
    if (id != IObject::Id && id != IAllocator::Id) return eNoInterface;
    *out = static_cast<IAllocator*>(this);
    return sOk;
  }
  void* Alloc(std::size_t size) override { return std::malloc(size); }
  void* Realloc(void* block, std::size_t size) override {
    if (size != 0) return std::realloc(block, size);
    std::free(block);
    return nullptr;
  }
  void Free(void* block) override { std::free(block); }
};

}  // namespace detail

template <types::IsRecord T>
anyptr_t::anyptr_t(T record, const Allocator& memory) {
  IAllocator* const allocator = memory.get() ? memory.get() : detail::HeapAllocator::Get();
  void* const place = Allocator(allocator).AllocateOrThrow(sizeof(T));
  try {
    Attach(std::construct_at(static_cast<T*>(place), std::move(record)), RecordType<T>::kDescriptor,
           allocator);
  } catch (...) {
    allocator->Free(place);
    throw;
  }
}

inline void anyptr_t::Assign(const AnyRecordPointer& source, IAllocator* allocator) {
  if (!source) return Reset();
  if (!allocator) allocator = source.allocator();
  if (!allocator) allocator = detail::HeapAllocator::Get();
  const StructureDescriptor* const descriptor = source.descriptor();
  void* const clone =
      descriptor ? descriptor->operations->Clone(source.object(), allocator) : nullptr;
  if (!clone) throw std::bad_alloc();
  // The source may be this very pointer and the last to hold the allocator.
  const ObjectPtr<IAllocator> keep(allocator);
  Reset();
  Attach(clone, descriptor, allocator);
}

}  // namespace oxu
