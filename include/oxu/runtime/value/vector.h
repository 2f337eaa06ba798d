// The array of all interfaces and records: elements in one piece, with the allocator that their
// memory comes from.
//
// Elements given to an operation may be elements of the vector itself. When memory runs out,
// std::bad_alloc is raised and the vector is as it was; more than max_size() elements raise
// std::length_error.
//
// A copy uses the allocator of its source, and so does a vector that is assigned to.
#pragma once

#include <algorithm>
#include <compare>
#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <initializer_list>
#include <iterator>
#include <memory>
#include <new>
#include <stdexcept>
#include <type_traits>
#include <utility>

#include <oxu/runtime/allocator.h>
#include <oxu/runtime/result.h>
#include <oxu/runtime/value/insert_in_place.h>

namespace oxu {

struct StructureDescriptor;

namespace types {

// A vector's way to say how much it shall reserve: vector_t<int>(Capacity{100}).
struct Capacity {
  std::size_t count;
};

// Memory is where the elements live: an Allocator, or ProcessHeap for a vector that needs none and
// saves the word. A Memory whose Deallocate takes a size is told the size of the block.
template <class T, class Memory = Allocator>
class vector_t {
 public:
  using value_type = T;
  using size_type = std::size_t;
  using difference_type = std::ptrdiff_t;
  using reference = T&;
  using const_reference = const T&;
  using pointer = T*;
  using const_pointer = const T*;
  using iterator = T*;
  using const_iterator = const T*;

  vector_t() = default;
  explicit vector_t(const Memory& memory) noexcept : memory_(memory) {}
  explicit vector_t(Capacity capacity, const Memory& memory = {}) : vector_t(memory) {
    reserve(capacity.count);
  }
  // `count` elements of their default value; numbers are 0.
  explicit vector_t(std::size_t count, const Memory& memory = {}) : vector_t(memory) {
    resize(count);
  }
  template <std::forward_iterator Iterator>
  vector_t(Iterator first, Iterator last, const Memory& memory = {}) : vector_t(memory) {
    append(first, last);
  }
  vector_t(std::initializer_list<T> elements, const Memory& memory = {})
      : vector_t(elements.begin(), elements.end(), memory) {}

  // Reserves no more than the source's size.
  vector_t(const vector_t& source) : vector_t(source.memory_) {
    const std::size_t count = source.size();
    if (count > max_size() || count > 0x7FFFFFFF / sizeof(T)) throw std::length_error("construct");
    if (count == 0) return;
    Block block(memory_, count);
    CopyElements(source.begin_, source.end_, block.begin);
    Replace(block, count);
  }
  vector_t(vector_t&& source) noexcept
      : begin_(std::exchange(source.begin_, nullptr)),
        end_(std::exchange(source.end_, nullptr)),
        capacity_end_(std::exchange(source.capacity_end_, nullptr)),
        memory_(source.memory_) {}
  ~vector_t() { Destroy(); }

  vector_t& operator=(const vector_t& source) {
    vector_t(source).swap(*this);
    return *this;
  }
  vector_t& operator=(vector_t&& source) noexcept {
    vector_t(std::move(source)).swap(*this);
    return *this;
  }

  void swap(vector_t& other) noexcept {
    std::swap(begin_, other.begin_);
    std::swap(end_, other.end_);
    std::swap(capacity_end_, other.capacity_end_);
    std::swap(memory_, other.memory_);
  }
  friend void swap(vector_t& a, vector_t& b) noexcept { a.swap(b); }

  std::size_t size() const { return end_ - begin_; }
  std::size_t capacity() const { return capacity_end_ - begin_; }
  bool empty() const { return begin_ == end_; }
  static constexpr std::size_t max_size() { return 0xFFFFFFFF / sizeof(T); }
  const Memory& allocator() const { return memory_; }
  // Whether `count` more elements fit without another block.
  bool HasUnusedCapacity(std::size_t count) const {
    return count <= max_size() && count <= capacity() - size();
  }

  T* data() { return begin_; }
  const T* data() const { return begin_; }
  T* begin() { return begin_; }
  const T* begin() const { return begin_; }
  T* end() { return end_; }
  const T* end() const { return end_; }
  T& operator[](std::size_t index) { return begin_[index]; }
  const T& operator[](std::size_t index) const { return begin_[index]; }
  T& front() { return *begin_; }
  const T& front() const { return *begin_; }
  T& back() { return end_[-1]; }
  const T& back() const { return end_[-1]; }

  // Reserves exactly `count` elements when the vector has room for less.
  void reserve(std::size_t count) {
    if (count <= capacity()) return;
    if (count > max_size()) throw std::length_error("vector::reserve");
    Block block(memory_, count);
    MoveInto(block, end_, 0);
  }

  // New elements have their default value; numbers are 0.
  void resize(std::size_t count) {
    if (count <= size()) {
      Truncate(begin_ + count);
    } else {
      Append(count - size(),
             [](T* place, std::size_t n) { std::uninitialized_value_construct_n(place, n); });
    }
  }
  // The new elements are the caller's to write. Reserves no more than `count`.
  void resize_uninitialized(std::size_t count) requires std::is_trivially_copyable_v<T> {
    reserve(count);
    end_ = begin_ + count;
  }

  void push_back(const T& element) { emplace_back(element); }
  void push_back(T&& element) { emplace_back(std::move(element)); }
  template <class... Arguments>
  T& emplace_back(Arguments&&... arguments) {
    if (end_ != capacity_end_) {
      std::construct_at(end_, std::forward<Arguments>(arguments)...);
      return *end_++;
    }
    Grow("vector::append", end_, 1, [&](T* place, std::size_t) {
      std::construct_at(place, std::forward<Arguments>(arguments)...);
    });
    return end_[-1];
  }
  void pop_back() { Truncate(end_ - 1); }

  template <std::forward_iterator Iterator>
  void append(Iterator first, Iterator last) {
    Append(std::distance(first, last),
           [&](T* place, std::size_t) { CopyElements(first, last, place); });
  }
  void append_zeroed(std::size_t count) requires std::is_trivially_copyable_v<T> {
    if (count == 0) return;  // an empty vector has no block to give to memset
    Append(count, [](T* place, std::size_t n) { std::memset(place, 0, n * sizeof(T)); });
  }
  void append_filled(std::size_t count, T value) {
    Append(count, [&](T* place, std::size_t n) { std::uninitialized_fill_n(place, n, value); });
  }

  // Both answer where the first new element stands.
  T* insert(const T* position, const T& element) {
    return insert(position, std::addressof(element), std::addressof(element) + 1);
  }
  T* insert(const T* position, T&& element) {
    return Insert(position, 1,
                  [&](T* place, std::size_t) { std::construct_at(place, std::move(element)); });
  }
  template <std::forward_iterator Iterator>
  T* insert(const T* position, Iterator first, Iterator last) {
    if constexpr (std::is_trivially_copyable_v<T> && std::is_convertible_v<Iterator, const T*>) {
      const std::size_t count = last - first;
      if (count <= static_cast<std::size_t>(capacity_end_ - end_)) {
        T* const gap = begin_ + (position - begin_);
        InsertInPlace<T>(gap, end_, first, count);
        end_ += count;
        return gap;
      }
    }
    return Insert(position, std::distance(first, last),
                  [&](T* place, std::size_t) { CopyElements(first, last, place); });
  }

  // Answers where the element after the erased ones now stands.
  T* erase(const T* first, const T* last) {
    T* const place = begin_ + (first - begin_);
    if (first != last) Truncate(std::move(begin_ + (last - begin_), end_, place));
    return place;
  }
  T* erase(const T* position) { return erase(position, position + 1); }
  // Keeps the memory.
  void clear() { Truncate(begin_); }

  friend bool operator==(const vector_t& a, const vector_t& b) {
    return std::equal(a.begin(), a.end(), b.begin(), b.end());
  }

 private:
  // Memory for elements, which frees itself unless a vector has taken it over.
  struct Block {
    Block(const Memory& memory, std::size_t count) : memory(memory), count(count) {
      begin = static_cast<T*>(memory.AllocateOrThrow(count * sizeof(T)));
    }
    Block(const Block&) = delete;
    Block& operator=(const Block&) = delete;
    ~Block() {
      if (begin) Free(memory, begin, count);
    }

    const Memory& memory;
    T* begin;
    std::size_t count;
  };

  static void Free(const Memory& memory, T* block, std::size_t count) {
    if constexpr (requires { memory.Deallocate(block, count); }) {
      memory.Deallocate(block, count * sizeof(T));
    } else {
      memory.Deallocate(block);
    }
  }

  // Destroys the elements from `end` on.
  void Truncate(T* end) {
    std::destroy(end, end_);
    end_ = end;
  }
  void Destroy() {
    std::destroy(begin_, end_);
    if (begin_) Free(memory_, begin_, capacity());
  }
  // Takes over a block that holds `count` elements; the old ones are destroyed.
  void Replace(Block& block, std::size_t count) {
    Destroy();
    begin_ = std::exchange(block.begin, nullptr);
    end_ = begin_ + count;
    capacity_end_ = begin_ + block.count;
  }

  // Destroys new elements, last first, unless all went well.
  struct Rollback {
    ~Rollback() {
      while (last != first) std::destroy_at(--last);
    }
    void Dismiss() { last = first; }

    T* first;
    T* last;
  };

  template <class Iterator>
  static void CopyElements(Iterator first, Iterator last, T* place) {
    if constexpr (std::is_trivially_copyable_v<T>) {
      std::uninitialized_copy(first, last, place);
    } else {
      Rollback built{place, place};
      for (; first != last; ++first, ++built.last) std::construct_at(built.last, *first);
      built.Dismiss();
    }
  }

  // Moves the elements into a new block, with `count` more of them already built at `position`.
  void MoveInto(Block& block, const T* position, std::size_t count) {
    const std::size_t before = position - begin_;
    const std::size_t new_size = size() + count;
    T* const first = block.begin;
    T* const second = first + before + count;
    if constexpr (std::is_nothrow_move_constructible_v<T>) {
      Relocate(begin_, begin_ + before, first);
      Relocate(begin_ + before, end_, second);
      end_ = begin_;
    } else {
      // Copies where it can: when one fails, the old elements are still whole.
      using Source =
          std::conditional_t<std::is_copy_constructible_v<T>, const T*, std::move_iterator<T*>>;
      CopyElements(Source(begin_), Source(begin_ + before), first);
      Rollback head{first, first + before};
      CopyElements(Source(begin_ + before), Source(end_), second);
      head.Dismiss();
    }
    Replace(block, new_size);
  }

  // Leaves no elements where they were.
  static void Relocate(T* first, T* last, T* place) noexcept {
    if constexpr (std::is_trivially_copyable_v<T>) {
      if (first != last) std::memcpy(place, first, (last - first) * sizeof(T));
    } else {
      for (; first != last; ++first, ++place) {
        std::construct_at(place, std::move(*first));
        std::destroy_at(first);
      }
    }
  }

  std::size_t GrowCapacity(std::size_t extra) const {
    const std::size_t size = this->size();
    const std::size_t grown = size < extra ? size + extra : std::min(2 * size, max_size());
    return std::max<std::size_t>(grown, 4);
  }

  // Builds `count` elements at `position` in a new block, and only then moves the others there, so
  // that `build` may read elements of the vector.
  template <class Build>
  T* Grow(const char* error, const T* position, std::size_t count, Build build) {
    if (count > max_size() - size()) throw std::length_error(error);
    const std::size_t before = position - begin_;
    Block block(memory_, GrowCapacity(count));
    T* const place = block.begin + before;
    build(place, count);
    Rollback built{place, place + count};
    MoveInto(block, position, count);
    built.Dismiss();
    return place;
  }

  template <class Build>
  void Append(std::size_t count, Build build) {
    if (count <= static_cast<std::size_t>(capacity_end_ - end_)) {
      build(end_, count);
      end_ += count;
    } else {
      Grow("vector::append", end_, count, build);
    }
  }

  template <class Build>
  T* Insert(const T* position, std::size_t count, Build build) {
    if (count > static_cast<std::size_t>(capacity_end_ - end_)) {
      return Grow("vector::insert", position, count, build);
    }
    T* const place = begin_ + (position - begin_);
    T* const old_end = end_;
    Append(count, build);
    if (count == 1) {
      T element(std::move(*old_end));
      std::move_backward(place, old_end, end_);
      *place = std::move(element);
    } else {
      std::rotate(place, old_end, end_);
    }
    return place;
  }

  T* begin_ = nullptr;
  T* end_ = nullptr;
  T* capacity_end_ = nullptr;
  [[no_unique_address]] Memory memory_;
};

// The process heap alone.
struct ProcessHeap {
  void* AllocateOrThrow(std::size_t size) const {
    if (void* block = std::malloc(size)) return block;
    throw std::bad_alloc();
  }
  void Deallocate(void* block) const noexcept { std::free(block); }
};

}  // namespace types

using types::vector_t;

// Sizing and reading a vector whose element type is only known by its descriptor. None of the
// operations raises.
struct IVectorAccess {
  // New elements have their default value.
  virtual result_t Resize(void* vector, std::uint32_t count) const = 0;
  virtual result_t Size(const void* vector, std::uint32_t* count) const = 0;
  virtual result_t At(void* vector, std::uint32_t index, void** element) const = 0;
  // eNotFound when the elements have no descriptor.
  virtual result_t ElementDescriptor(const StructureDescriptor** descriptor) const = 0;
  virtual result_t ElementSize(std::uint32_t* size) const = 0;

 protected:
  ~IVectorAccess() = default;
};

// The access to a vector_t<T>. `descriptor` is where the address of T's descriptor stands, or null.
template <class T>
class VectorAccess final : public IVectorAccess {
 public:
  constexpr explicit VectorAccess(const StructureDescriptor* const* descriptor = nullptr)
      : descriptor_(descriptor) {}

  result_t Resize(void* vector, std::uint32_t count) const override {
    if (!vector) return eInvalidArgument;
    try {
      static_cast<vector_t<T>*>(vector)->resize(count);
      return sOk;
    } catch (...) {
      return eOutOfMemory;
    }
  }
  result_t Size(const void* vector, std::uint32_t* count) const override {
    if (!vector || !count) return eInvalidArgument;
    *count = static_cast<std::uint32_t>(static_cast<const vector_t<T>*>(vector)->size());
    return sOk;
  }
  result_t At(void* vector, std::uint32_t index, void** element) const override {
    if (!vector || !element) return eInvalidArgument;
    auto& elements = *static_cast<vector_t<T>*>(vector);
    if (index >= elements.size()) return eInvalidArgument;
    *element = std::addressof(elements[index]);
    return sOk;
  }
  result_t ElementDescriptor(const StructureDescriptor** descriptor) const override {
    if (!descriptor) return eInvalidArgument;
    if (!descriptor_ || !*descriptor_) return eNotFound;
    *descriptor = *descriptor_;
    return sOk;
  }
  result_t ElementSize(std::uint32_t* size) const override {
    if (!size) return eInvalidArgument;
    *size = sizeof(T);
    return sOk;
  }

 private:
  const StructureDescriptor* const* descriptor_;
};

}  // namespace oxu
