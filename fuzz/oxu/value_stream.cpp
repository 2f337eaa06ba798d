/*
 * Reads a value of type any_t from the input, writes it, reads what was written and writes that
 * again; both outputs must be the same bytes. Source hands out bytes in order, Sink gathers what
 * the writer emits, and Resolver turns type codes into type nodes for the reader. Only the first
 * reading may fail, since any input may be malformed; a failure in a later step aborts.
 */
#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <cstring>

#include <oxu/runtime/implements.h>

#include "oxu/serialization/type_programs/value_reader.h"
#include "oxu/serialization/type_programs/value_writer.h"

namespace {

using namespace oxu;

// Owns nothing: the bytes must outlive it. Reading moves at towards end and never past it.
struct Source final : ByteSource {
  const std::uint8_t* at;
  const std::uint8_t* end;

  Source(const std::uint8_t* at, const std::uint8_t* end) : at(at), end(end) {}
  result_t Read(void* bytes, std::size_t size) override {
    // The size is compared with what is left, because at + size could go beyond the memory. With 3
    // bytes left a request for 4 fails and moves nothing.
    if (size > static_cast<std::size_t>(end - at)) return eBufferTooSmall;
    // memcpy must not be given a null pointer, even for no bytes.
    if (size != 0) std::memcpy(bytes, at, size);
    at += size;
    return sOk;
  }
};

struct Sink final : ByteSink {
  vector_t<std::uint8_t> bytes;

  result_t Write(const void* data, std::size_t size) override {
    const auto* const first = static_cast<const std::uint8_t*>(data);
    bytes.append(first, first + size);
    return sOk;
  }
};

// Besides the primitives, codes from 100 on name types of which one can hold the other.
class Resolver : public Implements<ITypeResolver> {
 public:
  bool Resolve(std::uint32_t code, types::MetaTypeNode* node) override {
    static constexpr const types::MetaTypeNode* kNodes[] = {
        &types::kNodeOf<vector_t<types::any_t>>, &types::kNodeOf<vector_t<vector_t<std::uint16_t>>>,
        &types::kNodeOf<optional_t<string_t>>,   &types::kNodeOf<vector_t<bool>>,
        &types::kNodeOf<types::any_t[3]>,        &types::kNodeOf<range_t<std::uint32_t*>>,
        &types::kNodeOf<std::uint32_t*>};
    // Codes 100 to 106 choose from the table and 107 finds nothing. As codes below 100 are handled
    // first, the subtraction can't wrap.
    const types::MetaTypeNode* const found = code < 100 ? types::FindPrimitiveNode(code)
                                             : code - 100 < std::size(kNodes) ? kNodes[code - 100]
                                                                              : nullptr;
    // For an unknown code the caller's node stays as it was.
    if (found) *node = *found;
    return found;
  }
};

}  // namespace

// What was read and written once reads as the same value.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  const types::MetaTypeNode& node = types::kNodeOf<types::any_t>;
  // The static pointer keeps the resolver alive for the process, so the raw pointer is good for
  // every input.
  Resolver* const resolver = [] {
    static const auto instance = MakeObject<Resolver>();
    return instance.get();
  }();
  const auto write = [&](const types::any_t& value) {
    Sink sink;
    if (Failed(ValueWriter(sink, nullptr).Write(node, &value))) std::abort();
    return sink.bytes;
  };
  Source source(data, data + size);
  types::any_t value;
  if (Failed(ValueReader(source, nullptr, resolver).Read(node, &value))) return 0;
  const vector_t<std::uint8_t> written = write(value);
  Source again(written.begin(), written.end());
  // This reading replaces the first value, whose bytes are already kept in written.
  if (Failed(ValueReader(again, nullptr, resolver).Read(node, &value))) std::abort();
  if (write(value) != written) std::abort();
  return 0;
}
