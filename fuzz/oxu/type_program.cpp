#include <oxu/runtime/value/type_program.h>
#include <array>
#include <cstddef>
#include <cstdint>
#include <cstring>

using namespace oxu::types;

namespace {

// Every index of the program refers to a vector of text.
const std::array<const void*, 256>& TypeTable() {
  static constexpr auto kTable = [] {
    std::array<const void*, 256> table;
    table.fill(&detail::kEntryOf<oxu::vector_t<oxu::string_t>>);
    return table;
  }();
  return kTable;
}

// Reads a program with all that it contains, the way that serializers do.
void ReadAll(const MetaTypeNode& node, int depth) {
  const TypeShape shape(node);
  if (depth == 0 || shape.opcode == Opcode::kUnknown) return;
  ReadAll(shape.element, depth - 1);
  ReadAll(shape.storage, depth - 1);
  shape.ForEachField([&](const TypeField& field) {
    if (std::strlen(field.name) > 255) __builtin_trap();
    ReadAll(field.node, depth - 1);
  });
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  MetaInfoReader reader({data, data + size});
  ReadAll(reader.ReadTypeNode(TypeTable().data()), 8);
  return 0;
}
