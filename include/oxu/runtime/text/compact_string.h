// A string of 16 bytes without an allocator of its own, for texts that are many and mostly short.
//
// Up to 11 narrow characters live in the string itself, longer texts on the process heap. The
// characters are always followed by a terminator. Every operation may be given text that lies in
// the string itself. When the string cannot grow, std::bad_alloc is raised and it is as it was.
#pragma once

#include <string.h>

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <new>
#include <string>

#include <oxu/runtime/text/string_view.h>
#include <oxu/runtime/value/insert_in_place.h>

namespace oxu {

// A string that wipes overwrites its characters with zeros wherever it leaves them: when it gets
// shorter, when it moves to other storage, when it dies.
template <class Char, bool kWipes>
class basic_compact_string_t : public ReadableText<Char, basic_compact_string_t<Char, kWipes>> {
  using Traits = std::char_traits<Char>;
  using View = basic_string_view_t<Char>;
  using Readable = ReadableText<Char, basic_compact_string_t>;

 public:
  using iterator = Char*;
  using pointer = Char*;
  using reference = Char&;

  basic_compact_string_t() noexcept { Reset(); }
  basic_compact_string_t(const Char* text) : basic_compact_string_t(View(text)) {}
  basic_compact_string_t(const Char* text, std::size_t length)
      : basic_compact_string_t(View(text, length)) {}
  template <HoldsText<Char> Text>
  explicit basic_compact_string_t(const Text& text) : basic_compact_string_t() {
    assign(text.data(), text.size());
  }
  basic_compact_string_t(const basic_compact_string_t& source) : basic_compact_string_t() {
    assign(source.data(), source.size());
  }
  // The source is left empty.
  basic_compact_string_t(basic_compact_string_t&& source) noexcept { Take(source); }
  ~basic_compact_string_t() { Discard(); }

  basic_compact_string_t& operator=(const basic_compact_string_t& source) {
    return assign(source.data(), source.size());
  }
  basic_compact_string_t& operator=(basic_compact_string_t&& source) noexcept {
    if (this == &source) return *this;
    Discard();
    Take(source);
    return *this;
  }
  template <TextOf<Char> Text>
  basic_compact_string_t& operator=(const Text& text) {
    return assign(View(text));
  }

  std::size_t size() const { return OnHeap() ? heap_.length : kInlineCapacity - inline_[kLast]; }
  std::size_t capacity() const {
    return OnHeap() ? 2 * std::size_t{heap_.half_block & ~kHeapMode} - 1 : kInlineCapacity;
  }
  const Char* data() const { return OnHeap() ? heap_.text : inline_; }
  const Char* c_str() const { return data(); }
  Char* data() { return OnHeap() ? heap_.text : inline_; }

  using Readable::begin;
  using Readable::end;
  using Readable::operator[];
  Char* begin() { return data(); }
  Char* end() { return data() + size(); }
  Char& operator[](std::size_t index) { return data()[index]; }

  basic_compact_string_t& assign(const Char* text, std::size_t length) {
    if (length > capacity()) {
      Regrow(0, size(), text, length);
    } else {
      Traits::move(data(), text, length);
      SetSize(length);
    }
    return *this;
  }
  basic_compact_string_t& assign(View text) { return assign(text.data(), text.size()); }

  // `position` is at most the size.
  basic_compact_string_t& insert(std::size_t position, const Char* text, std::size_t length) {
    const std::size_t old_size = size();
    if (length > capacity() - old_size) {
      Regrow(position, 0, text, length);
    } else {
      InsertInPlace(data() + position, data() + old_size + 1, text, length);
      SetSize(old_size + length);
    }
    return *this;
  }
  basic_compact_string_t& append(const Char* text, std::size_t length) {
    const std::size_t old_size = size();
    if (length > capacity() - old_size) {
      Regrow(old_size, 0, text, length);
    } else {
      Traits::move(data() + old_size, text, length);
      SetSize(old_size + length);
    }
    return *this;
  }
  basic_compact_string_t& append(View text) { return append(text.data(), text.size()); }
  void push_back(Char ch) { append(&ch, 1); }

  void resize(std::size_t size, Char fill = Char()) {
    const std::size_t old_size = this->size();
    resize_uninitialized(size);
    if (size > old_size) Traits::assign(data() + old_size, size - old_size, fill);
  }
  // The new characters are the caller's to write.
  void resize_uninitialized(std::size_t size) {
    if (size > capacity()) Regrow(this->size(), 0, nullptr, size - this->size());
    SetSize(size);
  }
  void reserve(std::size_t size) {
    const std::size_t old_size = this->size();
    if (size <= capacity()) return;
    Regrow(old_size, 0, nullptr, size - old_size);
    SetSize(old_size);
  }
  void clear() { SetSize(0); }

  // For texts that wipe: a new size within the capacity.
  void set_size(std::size_t size) requires kWipes { SetSize(size); }
  // Answers where to write a new text of `size` characters. Keeps nothing of the old one when that
  // takes another block, which has exactly the size needed.
  Char* prepare(std::size_t size) requires kWipes {
    if (size > capacity()) {
      const std::size_t block_size = BlockSize(size);
      Char* const block = Allocate(block_size);
      Discard();
      TakeBlock(block, block_size);
    }
    SetSize(size);
    return data();
  }

 private:
  static constexpr std::size_t kLast = 12 / sizeof(Char) - 1;
  static constexpr std::size_t kInlineCapacity = kLast;
  static constexpr std::uint32_t kHeapMode = 0x80000000;
  // Blocks have an even number of characters and fewer than 2^32 bytes.
  static constexpr std::size_t kMaxSize = (0xFFFFFFFF / sizeof(Char) & ~std::size_t{1}) - 1;

  bool OnHeap() const { return heap_.half_block & kHeapMode; }

  static std::size_t BlockSize(std::size_t capacity) {
    if (capacity > kMaxSize) throw std::bad_alloc();
    return (capacity + 2) & ~std::size_t{1};
  }
  static Char* Allocate(std::size_t block_size) {
    if (void* block = std::malloc(block_size * sizeof(Char))) return static_cast<Char*>(block);
    throw std::bad_alloc();
  }

  static void Wipe(Char* text, std::size_t length) {
    if constexpr (kWipes) explicit_bzero(text, length * sizeof(Char));
  }

  void SetSize(std::size_t size) {
    const std::size_t old_size = this->size();
    Char* const text = data();
    if (size < old_size) Wipe(text + size, old_size - size);
    text[size] = Char();
    if (OnHeap()) {
      heap_.length = static_cast<std::uint32_t>(size);
    } else {
      inline_[kLast] = static_cast<Char>(kInlineCapacity - size);
    }
  }

  // Replaces `replaced` characters at `position` by more of them, in a new block. A null `text`
  // leaves them to the caller.
  void Regrow(std::size_t position, std::size_t replaced, const Char* text, std::size_t length) {
    const std::size_t old_size = size();
    const std::size_t old_capacity = capacity();
    const std::size_t growth = length - replaced;
    if (growth > kMaxSize - old_size) throw std::bad_alloc();
    const bool may_double = old_capacity <= kMaxSize / 2;
    const std::size_t grown = old_capacity + (may_double ? std::max(growth, old_capacity) : growth);
    const std::size_t block_size = BlockSize(std::min(grown, kMaxSize));
    Char* const block = Allocate(block_size);
    const Char* const old = data();
    const std::size_t tail = position + replaced;
    Traits::copy(block, old, position);
    if (text) Traits::copy(block + position, text, length);
    Traits::copy(block + position + length, old + tail, old_size - tail);
    Discard();
    TakeBlock(block, block_size);
    SetSize(old_size + growth);
  }

  void Reset() {
    heap_ = {};
    inline_[kLast] = static_cast<Char>(kInlineCapacity);
  }
  void TakeBlock(Char* block, std::size_t block_size) {
    heap_ = {block, 0, static_cast<std::uint32_t>(block_size / 2) | kHeapMode};
  }
  void Take(basic_compact_string_t& source) {
    heap_ = source.heap_;
    if (!source.OnHeap()) source.Discard();
    source.Reset();
  }
  // Ends the storage without a new one.
  void Discard() {
    Wipe(data(), capacity() + 1);
    if (OnHeap()) std::free(heap_.text);
  }

  // The top bit of the last byte tells which one holds. The last inline character counts the free
  // ones, so that it is the terminator of a text that takes all of them.
  struct Heap {
    Char* text;
    std::uint32_t length;
    std::uint32_t half_block;
  };
  union {
    Heap heap_;
    Char inline_[kLast + 1];
  };
};

using compact_string_t = basic_compact_string_t<char, false>;

static_assert(sizeof(compact_string_t) == 16);

}  // namespace oxu
