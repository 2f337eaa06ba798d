// The string of all interfaces and records: text with the allocator that its storage comes from.
//
// Short texts (15 narrow characters, 7 wide ones) live in the string itself and never touch the
// allocator. The characters are always followed by a terminator. Every operation may be given text
// that lies in the string itself. When memory runs out, std::bad_alloc is raised and the string is
// as it was.
//
// A copy uses the allocator of its source, and so does a string that is assigned to.
#pragma once

#include <algorithm>
#include <concepts>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <new>
#include <stdexcept>
#include <string>
#include <utility>

#include <oxu/runtime/allocator.h>
#include <oxu/runtime/text/string_view.h>
#include <oxu/runtime/value/insert_in_place.h>

namespace oxu {

template <class Char>
class basic_string_t : public ReadableText<Char, basic_string_t<Char>> {
  using Traits = std::char_traits<Char>;
  using View = basic_string_view_t<Char>;
  using Readable = ReadableText<Char, basic_string_t>;

 public:
  using iterator = Char*;
  using pointer = Char*;
  using reference = Char&;

  // Storage that a growing string has left, kept until its text, or part of it, has been copied.
  struct pending_free_t {
    Char* block = nullptr;
    const Allocator* allocator = nullptr;
    std::size_t length = 0;  // in characters, with the terminator

    pending_free_t() = default;
    pending_free_t(const pending_free_t&) = delete;
    pending_free_t& operator=(const pending_free_t&) = delete;
    ~pending_free_t() { Free(); }

    void Free() {
      if (block) allocator->Deallocate(block);
      block = nullptr;
    }
  };

  basic_string_t() noexcept {}
  explicit basic_string_t(const Allocator& allocator) noexcept : allocator_(allocator) {}

  basic_string_t(const Char* text, const Allocator& allocator = {}) : allocator_(allocator) {
    Build(text, View(text).size());
  }
  basic_string_t(const Char* text, std::size_t length, const Allocator& allocator = {})
      : allocator_(allocator) {
    if (length >= npos) throw std::length_error("oxu::basic_string_t constructor");
    Build(text, length);
  }
  template <std::same_as<Char> C>
  basic_string_t(const C* first, const C* last, const Allocator& allocator = {})
      : allocator_(allocator) {
    Build(first, static_cast<std::size_t>(last - first));
  }
  template <HoldsText<Char> Text>
  explicit basic_string_t(const Text& text, const Allocator& allocator = {})
      : allocator_(allocator) {
    Build(text.data(), text.size());
  }
  // Each byte becomes one unit with the byte's value as a signed number: for ASCII, not for UTF-8.
  basic_string_t(const char* first, const char* last,
                 const Allocator& allocator = {}) requires std::is_same_v<Char, char16_t>
      : basic_string_t(static_cast<std::size_t>(last - first), allocator) {
    std::transform(first, last, data_, [](char ch) { return static_cast<signed char>(ch); });
  }
  // `count` characters, which the caller has yet to write.
  explicit basic_string_t(std::size_t count, const Allocator& allocator = {})
      : allocator_(allocator) {
    if (count > kMaxSize) throw std::length_error("oxu::basic_string_t fill constructor");
    resize_uninitialized(count);
  }
  basic_string_t(std::size_t count, Char ch, const Allocator& allocator = {})
      : basic_string_t(count, allocator) {
    Traits::assign(data_, count, ch);
  }
  basic_string_t(const basic_string_t& source, std::size_t position, std::size_t count,
                 const Allocator& allocator = {})
      : allocator_(allocator) {
    if (position > source.size_) throw std::out_of_range("oxu::basic_string_t::append()");
    Build(source.data_ + position, std::min<std::size_t>(count, source.size_ - position));
  }

  basic_string_t(const basic_string_t& source) : allocator_(source.allocator_) {
    if (source.data_ == source.inline_) {
      CopyInline(source);
    } else {
      Build(source.data_, source.size_);
    }
  }
  // The source is left empty, with its allocator.
  basic_string_t(basic_string_t&& source) noexcept : allocator_(source.allocator_) {
    TakeStorage(source);
  }
  ~basic_string_t() { FreeStorage(); }

  basic_string_t& operator=(const basic_string_t& source) {
    if (this == &source) return *this;
    if (allocator_ == source.allocator_) return assign(source.data_, source.size_);
    basic_string_t copy(source);
    swap(copy);
    return *this;
  }
  basic_string_t& operator=(basic_string_t&& source) noexcept {
    if (this == &source) return *this;
    FreeStorage();
    if (allocator_ != source.allocator_) allocator_ = source.allocator_;
    TakeStorage(source);
    return *this;
  }
  template <TextOf<Char> Text>
  basic_string_t& operator=(const Text& text) {
    return assign(View(text));
  }

  std::size_t size() const { return size_; }
  std::size_t capacity() const { return capacity_; }
  static constexpr std::size_t max_size() { return kMaxSize; }
  const Allocator& allocator() const { return allocator_; }

  const Char* data() const { return data_; }
  const Char* c_str() const { return data_; }
  Char* data() { return data_; }

  using Readable::back;
  using Readable::begin;
  using Readable::end;
  using Readable::front;
  using Readable::operator[];
  Char* begin() { return data_; }
  Char* end() { return data_ + size_; }
  Char& operator[](std::size_t index) { return data_[index]; }
  Char& front() { return data_[0]; }
  Char& back() { return data_[size_ - 1]; }

  basic_string_t& assign(const Char* text, std::size_t length) {
    if (length == 0) {
      clear();
    } else if (length <= capacity_) {
      Move(data_, text, length);
      SetSize(length);
    } else {
      pending_free_t old;
      resize_extra_at(&old, length - size_, 0, size_);
      Traits::copy(data_, text, length);
    }
    return *this;
  }
  template <std::same_as<Char> C>
  basic_string_t& assign(const C* first, const C* last) {
    return assign(first, static_cast<std::size_t>(last - first));
  }
  basic_string_t& assign(View text) { return assign(text.data(), text.size()); }
  // Raises std::out_of_range when `position` is beyond the end of the source.
  basic_string_t& assign(const basic_string_t& source, std::size_t position, std::size_t count) {
    if (position > source.size_) throw std::out_of_range("oxu::basic_string_t::assign");
    return assign(source.data_ + position, std::min<std::size_t>(count, source.size_ - position));
  }
  // Answers false, and leaves the string as it was, where assign would raise.
  [[nodiscard]] bool try_assign(View text) noexcept {
    if (text.size() > kMaxSize) return false;
    try {
      assign(text);
      return true;
    } catch (const std::bad_alloc&) {
      return false;
    }
  }

  basic_string_t& append(const Char* text, std::size_t length) {
    if (length == 1) {
      push_back(*text);
    } else if (length > capacity_ - size_) {
      AppendGrowing(text, length);
    } else if (length != 0) {
      Move(data_ + size_, text, length);
      SetSize(size_ + length);
    }
    return *this;
  }
  template <std::same_as<Char> C>
  basic_string_t& append(const C* first, const C* last) {
    return append(first, static_cast<std::size_t>(last - first));
  }
  basic_string_t& append(View text) { return append(text.data(), text.size()); }
  basic_string_t& append(std::size_t count, Char ch) {
    if (count == 0) return *this;
    reserve_extra(nullptr, count);
    Traits::assign(data_ + size_, count, ch);
    SetSize(size_ + count);
    return *this;
  }
  void push_back(Char ch) {
    if (size_ == capacity_) reserve_extra(nullptr, 1);
    Char* const end = data_ + size_++;
    end[0] = ch;
    end[1] = Char();
  }
  void pop_back() { SetSize(size_ - 1); }

  basic_string_t& operator+=(View text) { return append(text); }
  basic_string_t& operator+=(Char ch) {
    push_back(ch);
    return *this;
  }

  // Raises std::out_of_range when `position` is beyond the end.
  basic_string_t& insert(std::size_t position, const Char* text, std::size_t count) {
    if (position > size_) throw std::out_of_range("oxu::basic_string_t::insert");
    if (count > kMaxSize - size_) throw std::length_error("oxu::basic_string_t::insert");
    if (count == 0) return *this;
    if (count <= capacity_ - size_) {
      InsertInPlace(data_ + position, data_ + size_ + 1, text, count);
      size_ += count;
    } else {
      pending_free_t old;
      resize_extra_at(&old, count, position, 0);
      Traits::copy(data_ + position, text, count);
    }
    return *this;
  }
  basic_string_t& insert(std::size_t position, View text) {
    return insert(position, text.data(), text.size());
  }

  basic_string_t& erase(std::size_t position = 0, std::size_t count = npos) {
    if (position >= size_) return *this;
    const std::size_t removed = std::min<std::size_t>(count, size_ - position);
    Traits::move(data_ + position, data_ + position + removed, size_ - position - removed);
    SetSize(size_ - removed);
    return *this;
  }
  void clear() {
    if (capacity_ != 0) SetSize(0);
  }

  void resize(std::size_t size, Char ch = Char()) {
    const std::size_t old_size = size_;
    resize_uninitialized(size);
    if (size > old_size) Traits::assign(data_ + old_size, size - old_size, ch);
  }
  // The new characters are the caller's to write.
  void resize_uninitialized(std::size_t size) {
    if (size == 0) return clear();
    if (capacity_ < size) reserve_extra(nullptr, size - size_);
    SetSize(size);
  }
  void reserve(std::size_t capacity) {
    if (capacity_ >= capacity) return;
    reserve_extra(nullptr, capacity - size_);
    SetSize(size_);
  }

  // Raises std::out_of_range when `position` is beyond the end.
  basic_string_t substr(std::size_t position, std::size_t count = npos) const {
    return basic_string_t(*this, position, count, allocator_);
  }

  void swap(basic_string_t& other) noexcept {
    basic_string_t temporary(std::move(other));
    other = std::move(*this);
    *this = std::move(temporary);
  }
  friend void swap(basic_string_t& a, basic_string_t& b) noexcept { a.swap(b); }

  template <TextOf<Char> Text>
  friend basic_string_t operator+(basic_string_t a, const Text& b) {
    a.append(View(b));
    return a;
  }
  friend basic_string_t operator+(const Char* a, basic_string_t b) {
    b.insert(0, View(a));
    return b;
  }

  // Growing by hand. With a holder, the old text stays readable for as long as the holder lives;
  // with null, its storage is freed at once.

  // Makes room for `extra` more characters. The caller writes them, the terminator and the size
  // follow with resize_uninitialized.
  void reserve_extra(pending_free_t* pending, std::size_t extra) {
    if (extra <= capacity_ - size_) return;
    if (extra > kMaxSize - size_) {
      throw std::length_error("oxu::basic_string_t::reserve_extra()");
    }
    const std::size_t capacity = GrownCapacity(extra);
    Char* block = Allocate(capacity);
    Traits::copy(block, data_, size_);
    ReplaceStorage(pending, block, capacity);
  }

  // Turns the region of `count` characters at `at` into one of `count + extra`, whose content is
  // the caller's to write. Keeps what stands before and after it.
  void resize_extra_at(pending_free_t* pending, std::size_t extra, std::size_t at,
                       std::size_t count) {
    const std::size_t tail = size_ - at - count;
    if (extra <= capacity_ - size_) {
      Traits::move(data_ + at + count + extra, data_ + at + count, tail);
    } else {
      if (extra > kMaxSize - size_) {
        throw std::length_error("oxu::basic_string_t::resize_extra_at");
      }
      const std::size_t capacity = GrownCapacity(extra);
      Char* block = Allocate(capacity);
      Traits::copy(block, data_, at);
      Traits::copy(block + at + count + extra, data_ + at + count, tail);
      ReplaceStorage(pending, block, capacity);
    }
    SetSize(size_ + extra);
  }

 private:
  static constexpr std::uint32_t kInlineCapacity = 16 / sizeof(Char) - 1;
  static constexpr std::size_t kMaxSize = 0xFFFFFFFF / sizeof(Char) - 1;

  // Fills a new string.
  void Build(const Char* text, std::size_t length) {
    if (length > kInlineCapacity) reserve_extra(nullptr, length);
    Move(data_, text, length);
    SetSize(length);
  }

// Where the compiler sees the source but not its length, it warns of the branches for longer texts.
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Warray-bounds"
#ifndef __clang__
#pragma GCC diagnostic ignored "-Wstringop-overread"
#endif
  // Copies text that may overlap. Most texts are short, and cost less than a call of memmove: up to
  // 16 bytes are two words, which may overlap and are both read before one is written.
  static void Move(Char* to, const Char* from, std::size_t length) {
    const std::size_t size = length * sizeof(Char);
    const auto move_words = [=](auto first) {
      const std::size_t second = size - sizeof(first);
      auto last = first;
      std::memcpy(&first, from, sizeof(first));
      std::memcpy(&last, reinterpret_cast<const char*>(from) + second, sizeof(last));
      std::memcpy(to, &first, sizeof(first));
      std::memcpy(reinterpret_cast<char*>(to) + second, &last, sizeof(last));
    };
    if (size > 16) {
      std::memmove(to, from, size);
    } else if (size >= 8) {
      move_words(std::uint64_t{});
    } else if (size >= 4) {
      move_words(std::uint32_t{});
    } else if (size >= 2) {
      move_words(std::uint16_t{});
    } else if (size == 1) {
      *to = *from;
    }
  }
#pragma GCC diagnostic pop

  // Frees the old storage last, since the text may lie there.
  void AppendGrowing(const Char* text, std::size_t length) {
    pending_free_t old;
    reserve_extra(&old, length);
    Traits::copy(data_ + size_, text, length);
    SetSize(size_ + length);
  }

  void SetSize(std::size_t size) {
    size_ = static_cast<std::uint32_t>(size);
    data_[size] = Char();
  }

  std::size_t GrownCapacity(std::size_t extra) const {
    return std::min(std::max<std::size_t>(2 * std::size_t{capacity_}, size_ + extra), kMaxSize);
  }
  Char* Allocate(std::size_t capacity) const {
    return static_cast<Char*>(allocator_.AllocateOrThrow((capacity + 1) * sizeof(Char)));
  }

  // A capacity of 0 marks a string without storage, as in a record filled with zeros.
  bool HasBlock() const { return data_ != inline_ && capacity_ != 0; }
  void FreeStorage() {
    if (HasBlock()) allocator_.Deallocate(data_);
  }
  void ReplaceStorage(pending_free_t* pending, Char* block, std::size_t capacity) {
    if (!pending) {
      FreeStorage();
    } else if (HasBlock()) {
      pending->Free();
      pending->block = data_;
      pending->allocator = &allocator_;
      pending->length = capacity_ + std::size_t{1};
    }
    data_ = block;
    capacity_ = static_cast<std::uint32_t>(capacity);
  }

  void CopyInline(const basic_string_t& source) {
    size_ = source.size_;
    std::memcpy(inline_, source.inline_, sizeof(inline_));
  }
  // Storage held before is forgotten, not freed.
  void TakeStorage(basic_string_t& source) {
    if (source.HasBlock()) {
      size_ = source.size_;
      data_ = source.data_;
      capacity_ = source.capacity_;
    } else {
      CopyInline(source);
      data_ = inline_;
      capacity_ = kInlineCapacity;
    }
    source.data_ = source.inline_;
    source.capacity_ = kInlineCapacity;
    source.SetSize(0);
  }

  Char* data_ = inline_;
  std::uint32_t size_ = 0;
  std::uint32_t capacity_ = kInlineCapacity;
  Allocator allocator_;
  Char inline_[kInlineCapacity + 1] = {};
};

using string_t = basic_string_t<char>;
using wstring_t = basic_string_t<char16_t>;  // UTF-16
using u32string_t = basic_string_t<char32_t>;

static_assert(sizeof(string_t) == 40 && sizeof(wstring_t) == 40 && sizeof(u32string_t) == 40);

namespace types {
using oxu::basic_string_t;
}

}  // namespace oxu

template <class Char>
struct std::hash<oxu::basic_string_t<Char>> : std::hash<std::basic_string_view<Char>> {};
