// Values of which only the type's node is known (oxu/runtime/value/type_program.h): making,
// copying, moving and ending them, and any_t, which owns one.
//
//   any_t value(string_t("abc"));
//   if (const string_t* text = value.get_if<string_t>()) ...
#pragma once

#include <cstddef>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <new>
#include <utility>

#include <oxu/runtime/value/type_program.h>

namespace oxu::types {

// The ranges are values in one piece, as in an array. Making a value raises what its parts raise,
// std::bad_alloc as a rule; all that was made until then is ended again.
void ConstructDefault(const MetaTypeNode& node, void* value);
void ConstructDefaultRange(const MetaTypeNode& node, void* first, void* last);
void CopyConstruct(const MetaTypeNode& node, void* target, const void* source);
void CopyConstructRange(const MetaTypeNode& node, void* target, const void* first,
                        const void* last);
// The sources are ended, unless an exception is raised.
void MoveConstruct(const MetaTypeNode& node, void* target, void* source);
void MoveConstructRange(const MetaTypeNode& node, void* target, void* first, void* last);
void Destroy(const MetaTypeNode& node, void* value) noexcept;
void DestroyRange(const MetaTypeNode& node, void* first, void* last) noexcept;

template <class T>
concept HasTypeCode = IsPrimitive<T> || IsRecord<T>;

// The code by which an any_t names its type: a PrimitiveCode, or the serid of a record.
template <HasTypeCode T>
inline constexpr std::uint32_t kTypeCodeOf = [] {
  if constexpr (IsRecord<T>) {
    return RecordType<T>::kDescriptor->serid;
  } else {
    return static_cast<std::uint32_t>(Primitives::kCodeOf<T>);
  }
}();

// One value of any type that a node describes, or none.
class any_t {
 public:
  any_t() = default;
  template <HasTypeCode T>
  explicit any_t(T value) : any_t(kTypeCodeOf<T>, kNodeOf<T>, &value) {}
  any_t(const any_t& other) : any_t(other.type_code_, other.node_, other.storage_) {}
  any_t(any_t&& other) noexcept { swap(other); }
  any_t& operator=(any_t other) noexcept {
    swap(other);
    return *this;
  }
  ~any_t() {
    if (storage_) Destroy(node_, storage_);
    std::free(storage_);
  }

  void swap(any_t& other) noexcept {
    std::swap(node_, other.node_);
    std::swap(storage_, other.storage_);
    std::swap(type_code_, other.type_code_);
  }

  // Replaces what is held by the default value of a type. False, and nothing is changed, when there
  // is no memory for it.
  [[nodiscard]] bool Emplace(std::uint32_t type_code, const MetaTypeNode& node) noexcept {
    try {
      *this = any_t(type_code, node, nullptr);
      return true;
    } catch (...) {
      return false;
    }
  }

  std::uint32_t type_code() const { return type_code_; }
  const MetaTypeNode& node() const { return node_; }
  void* data() { return storage_; }
  const void* data() const { return storage_; }
  bool empty() const { return !storage_; }

  // Null when something else is held.
  template <HasTypeCode T>
  const T* get_if() const {
    return storage_ && type_code_ == kTypeCodeOf<T> ? static_cast<const T*>(storage_) : nullptr;
  }

 private:
  any_t(std::uint32_t type_code, const MetaTypeNode& node, const void* source);

  MetaTypeNode node_;
  void* storage_ = nullptr;
  std::uint32_t type_code_ = 0;
};

// The node of a primitive by its code; null for an unknown code.
const MetaTypeNode* FindPrimitiveNode(std::uint32_t code);

// The machinery.

namespace detail {

inline std::byte* At(void* place, std::size_t offset) {
  return static_cast<std::byte*>(place) + offset;
}
inline const std::byte* At(const void* place, std::size_t offset) {
  return static_cast<const std::byte*>(place) + offset;
}

inline void CopyBytes(void* target, const void* source, std::size_t size) {
  if (size != 0) std::memcpy(target, source, size);
}

// What every vector_t looks like.
struct [[gnu::may_alias]] ErasedVector {
  explicit ErasedVector(const Allocator& memory) : memory(memory) {}
  ErasedVector(ErasedVector&& other) noexcept
      : begin(std::exchange(other.begin, nullptr)),
        end(std::exchange(other.end, nullptr)),
        capacity_end(std::exchange(other.capacity_end, nullptr)),
        memory(other.memory) {}
  ~ErasedVector() {
    if (begin) memory.Deallocate(begin);
  }

  std::byte* begin = nullptr;
  std::byte* end = nullptr;
  std::byte* capacity_end = nullptr;
  Allocator memory;
};
static_assert(sizeof(ErasedVector) == sizeof(vector_t<string_t>));

// Calls build(offset) for each value of a range.
template <class Build>
void BuildRange(const MetaTypeNode& node, void* first, std::size_t size, Build build) {
  std::size_t built = 0;
  try {
    if (node.size() == 0) return;
    for (; size - built >= node.size(); built += node.size()) build(built);
  } catch (...) {
    DestroyRange(node, first, At(first, built));
    throw;
  }
}

// Calls build(field) for each field of a tuple or structure.
template <class Build>
void BuildFields(const TypeShape& shape, void* value, Build build) {
  std::size_t built = 0;
  try {
    shape.ForEachField([&](const TypeField& field) {
      build(field);
      ++built;
    });
  } catch (...) {
    shape.ForEachField([&](const TypeField& field) {
      if (built == 0) return;
      --built;
      Destroy(field.node, At(value, field.offset));
    });
    throw;
  }
}

// Calls visit with the type of a primitive, if that is more than its bytes.
template <class Visitor>
bool VisitClass(PrimitiveCode code, Visitor visit) {
  bool is_class = false;
  Primitives::Visit(code, [&]<class T>(std::type_identity<T> type) {
    if constexpr (!std::is_trivially_copyable_v<T>) {
      is_class = true;
      visit(type);
    }
  });
  return is_class;
}

inline void ConstructDefault(const TypeShape& shape, void* value) {
  std::memset(value, 0, shape.node.size());
  switch (shape.opcode) {
    case Opcode::kPrimitive:
      VisitClass(shape.primitive, [&]<class T>(std::type_identity<T>) { new (value) T; });
      break;
    case Opcode::kArray:
      ConstructDefaultRange(shape.element, value, At(value, shape.node.size()));
      break;
    case Opcode::kTuple:
      BuildFields(shape, value, [&](const TypeField& field) {
        types::ConstructDefault(field.node, At(value, field.offset));
      });
      break;
    case Opcode::kStructure:
      BuildFields(shape, value, [&](const TypeField& field) {
        types::CopyConstruct(field.node, At(value, field.offset),
                             At(shape.prototype, field.offset));
      });
      break;
    case Opcode::kRecord:
      shape.descriptor().operations->Construct(value, nullptr);
      break;
    default:
      break;
  }
}

inline void CopyConstruct(const TypeShape& shape, void* target, const void* source) {
  switch (shape.opcode) {
    case Opcode::kPrimitive:
      if (VisitClass(shape.primitive, [&]<class T>(std::type_identity<T>) {
            new (target) T(*static_cast<const T*>(source));
          })) {
        return;
      }
      break;
    case Opcode::kArray:
      return CopyConstructRange(shape.element, target, source, At(source, shape.node.size()));
    case Opcode::kTuple:
    case Opcode::kStructure:
      return BuildFields(shape, target, [&](const TypeField& field) {
        types::CopyConstruct(field.node, At(target, field.offset), At(source, field.offset));
      });
    case Opcode::kInterface:
      new (target) ObjectPtr<IObject>(*static_cast<const ObjectPtr<IObject>*>(source));
      return;
    case Opcode::kVector: {
      const auto& from = *static_cast<const ErasedVector*>(source);
      ErasedVector copy(from.memory);
      if (const auto size = static_cast<std::size_t>(from.end - from.begin)) {
        copy.begin = static_cast<std::byte*>(copy.memory.AllocateOrThrow(size));
        copy.end = copy.capacity_end = copy.begin + size;
        CopyConstructRange(shape.element, copy.begin, from.begin, from.end);
      }
      new (target) ErasedVector(std::move(copy));
      return;
    }
    case Opcode::kOptional: {
      const std::size_t flag = shape.element.size();
      *At(target, flag) = *At(source, flag);
      if (*At(source, flag) != std::byte()) types::CopyConstruct(shape.element, target, source);
      return;
    }
    case Opcode::kRecord:
      return shape.descriptor().operations->Construct(target, source);
    default:
      break;
  }
  CopyBytes(target, source, shape.node.size());
}

inline void Destroy(const TypeShape& shape, void* value) noexcept {
  switch (shape.opcode) {
    case Opcode::kPrimitive:
      VisitClass(shape.primitive,
                 [&]<class T>(std::type_identity<T>) { static_cast<T*>(value)->~T(); });
      break;
    case Opcode::kArray:
      DestroyRange(shape.element, value, At(value, shape.node.size()));
      break;
    case Opcode::kTuple:
    case Opcode::kStructure:
      shape.ForEachField(
          [&](const TypeField& field) { types::Destroy(field.node, At(value, field.offset)); });
      break;
    case Opcode::kInterface:
      static_cast<ObjectPtr<IObject>*>(value)->~ObjectPtr();
      break;
    case Opcode::kVector: {
      auto* vector = static_cast<ErasedVector*>(value);
      DestroyRange(shape.element, vector->begin, vector->end);
      vector->~ErasedVector();
      break;
    }
    case Opcode::kOptional:
      if (*At(value, shape.element.size()) != std::byte()) types::Destroy(shape.element, value);
      break;
    case Opcode::kRecord:
      shape.descriptor().operations->Destroy(value);
      break;
    default:
      break;
  }
}

inline std::size_t SizeOf(const void* first, const void* last) {
  return static_cast<std::size_t>(static_cast<const std::byte*>(last) -
                                  static_cast<const std::byte*>(first));
}

}  // namespace detail

inline void ConstructDefaultRange(const MetaTypeNode& node, void* first, void* last) {
  const std::size_t size = detail::SizeOf(first, last);
  if (node.Has(kNodeZeroIsDefault)) {
    if (size != 0) std::memset(first, 0, size);
    return;
  }
  const TypeShape shape(node);
  detail::BuildRange(node, first, size, [&](std::size_t offset) {
    detail::ConstructDefault(shape, detail::At(first, offset));
  });
}
inline void ConstructDefault(const MetaTypeNode& node, void* value) {
  ConstructDefaultRange(node, value, detail::At(value, node.size()));
}

inline void CopyConstructRange(const MetaTypeNode& node, void* target, const void* first,
                               const void* last) {
  const std::size_t size = detail::SizeOf(first, last);
  if (node.Has(kNodeIsPlain)) return detail::CopyBytes(target, first, size);
  const TypeShape shape(node);
  detail::BuildRange(node, target, size, [&](std::size_t offset) {
    detail::CopyConstruct(shape, detail::At(target, offset), detail::At(first, offset));
  });
}
inline void CopyConstruct(const MetaTypeNode& node, void* target, const void* source) {
  CopyConstructRange(node, target, source, detail::At(source, node.size()));
}

inline void MoveConstructRange(const MetaTypeNode& node, void* target, void* first, void* last) {
  if (node.Has(kNodeIsMovable)) {
    return detail::CopyBytes(target, first, detail::SizeOf(first, last));
  }
  // A copy that fails can be undone, half a move cannot.
  CopyConstructRange(node, target, first, last);
  DestroyRange(node, first, last);
}
inline void MoveConstruct(const MetaTypeNode& node, void* target, void* source) {
  MoveConstructRange(node, target, source, detail::At(source, node.size()));
}

inline void DestroyRange(const MetaTypeNode& node, void* first, void* last) noexcept {
  if (node.Has(kNodeNeedsNoEnd) || node.size() == 0) return;
  const TypeShape shape(node);
  for (std::size_t left = detail::SizeOf(first, last); left >= node.size();) {
    left -= node.size();
    detail::Destroy(shape, detail::At(first, left));
  }
}
inline void Destroy(const MetaTypeNode& node, void* value) noexcept {
  DestroyRange(node, value, detail::At(value, node.size()));
}

inline const MetaTypeNode* FindPrimitiveNode(std::uint32_t code) {
  static constexpr MetaTypeNode kNothing;
  const MetaTypeNode* node = code == 0 ? &kNothing : nullptr;
  Primitives::Visit(PrimitiveCode{code},
                    [&]<class T>(std::type_identity<T>) { node = &kNodeOf<T>; });
  return node;
}

inline any_t::any_t(std::uint32_t type_code, const MetaTypeNode& node, const void* source) {
  if (node.size() != 0) {
    struct Free {
      void operator()(void* block) const { std::free(block); }
    };
    std::unique_ptr<void, Free> block(std::malloc(node.size()));
    if (!block) throw std::bad_alloc();
    if (source) {
      CopyConstruct(node, block.get(), source);
    } else {
      ConstructDefault(node, block.get());
    }
    storage_ = block.release();
  }
  node_ = node;
  type_code_ = type_code;
}

}  // namespace oxu::types
