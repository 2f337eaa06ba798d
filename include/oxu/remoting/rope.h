// Requests and replies: trees of byte segments, each of which belongs to a stream. A message is put
// together from what the serializer wrote and from the caller's own memory without a copy.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <span>
#include <utility>

#include <oxu/runtime/result.h>
#include <oxu/runtime/value/range.h>
#include <oxu/runtime/value/vector.h>

namespace oxu::remoting {

namespace stream_ids {
inline constexpr std::uint32_t RequestData = 1;  // arguments, results and what trails them
inline constexpr std::uint32_t SecondaryData = 2;
inline constexpr std::uint32_t FlatRequest = 999;  // once more, all of a request that came flat
// A leaf with this bit is no data: it takes its length off the front of what follows in its stream.
inline constexpr std::uint32_t SkipMarker = 0x80000000;
}  // namespace stream_ids

using Bytes = byte_range_t;  // which hosts use

struct RopeVisitor {
  virtual void OnLeaf(byte_range_t bytes, std::uint32_t stream) = 0;

 protected:
  ~RopeVisitor() = default;
};

// A node owns nothing. A stream's content is that of its leaves in the order of a visit.
struct Rope {
  static Rope Leaf(byte_range_t bytes, std::uint32_t stream) {
    return {bytes.begin(), bytes.end(), VisitLeaf, nullptr, stream};
  }
  static Rope Composite(std::span<const Rope> children) {
    return {children.data(), children.data() + children.size(), VisitChildren};
  }

  void Visit(RopeVisitor& visitor) const { visit(*this, visitor); }
  // Of a leaf.
  byte_range_t bytes() const {
    return {static_cast<const std::uint8_t*>(begin), static_cast<const std::uint8_t*>(end)};
  }

  const void* begin = nullptr;
  const void* end = nullptr;
  void (*visit)(const Rope&, RopeVisitor&) = VisitChildren;
  void* context = nullptr;  // for other kinds of node
  std::uint32_t stream = 0;

 private:
  static void VisitLeaf(const Rope& leaf, RopeVisitor& visitor) {
    visitor.OnLeaf(leaf.bytes(), leaf.stream);
  }
  static void VisitChildren(const Rope& node, RopeVisitor& visitor) {
    for (auto* child = static_cast<const Rope*>(node.begin); child != node.end; ++child) {
      child->Visit(visitor);
    }
  }
};

// Calls use(byte_range_t) for the pieces of one stream, none of them empty, in their order.
template <class Use>
void ForEachSegment(const Rope& rope, std::uint32_t stream, Use use) {
  struct Visitor final : RopeVisitor {
    Visitor(std::uint32_t wanted, Use& use) : wanted(wanted), use(use) {}

    void OnLeaf(byte_range_t bytes, std::uint32_t id) override {
      if (id == (wanted | stream_ids::SkipMarker)) skip += bytes.size();
      if (id != wanted) return;
      const std::size_t skipped = std::min(skip, bytes.size());
      skip -= skipped;
      bytes.remove_prefix(skipped);
      if (!bytes.empty()) use(bytes);
    }

    const std::uint32_t wanted;
    Use& use;
    std::size_t skip = 0;
  } visitor(stream, use);
  rope.Visit(visitor);
}

// A rope that owns its nodes, and the blocks that it was given; other memory that its leaves point
// at must outlive it. Nothing raises: after eOutOfMemory the rope is what it was.
class Packet {
 public:
  using Block = vector_t<std::uint8_t>;

  Packet() = default;
  Packet(Packet&&) = default;
  Packet& operator=(Packet&&) = default;

  // Valid until the next node is added.
  Rope rope() const { return Rope::Composite(nodes_); }
  std::span<Rope> nodes() { return nodes_; }

  result_t AddNodes(std::span<const Rope> nodes) {
    return Try([&] { nodes_.append(nodes.begin(), nodes.end()); });
  }
  result_t AddNode(const Rope& node) { return AddNodes({&node, 1}); }

  // `size` zeros, at least one, which live as long as the packet; null without memory.
  std::uint8_t* Allocate(std::size_t size) {
    return Succeeded(Try([&] { blocks_.push_back(Block(size)); })) ? blocks_.back().data()
                                                                   : nullptr;
  }
  result_t Adopt(Block&& block) {
    return Try([&] { blocks_.push_back(std::move(block)); });
  }

  // Neither adds a leaf without bytes.
  result_t AddNodeWithData(Block&& block, std::uint32_t stream) {
    if (block.empty()) return sOk;
    const Rope leaf = Rope::Leaf(block, stream);
    const result_t result = Adopt(std::move(block));
    return Failed(result) ? result : AddNode(leaf);
  }
  result_t AddNodeWithCopy(byte_range_t bytes, std::uint32_t stream) {
    Block copy;
    const result_t result = Try([&] { copy.append(bytes.begin(), bytes.end()); });
    return Failed(result) ? result : AddNodeWithData(std::move(copy), stream);
  }

  bool Owns(byte_range_t bytes) const {
    constexpr std::less_equal<const std::uint8_t*> kNotAfter;
    return std::ranges::any_of(blocks_, [&](const Block& block) {
      return kNotAfter(block.begin(), bytes.begin()) && kNotAfter(bytes.end(), block.end());
    });
  }

 private:
  template <class Grow>
  static result_t Try(Grow grow) {
    try {
      grow();
      return sOk;
    } catch (const std::exception&) {
      return eOutOfMemory;
    }
  }

  vector_t<Rope> nodes_;
  vector_t<Block> blocks_;
};

}  // namespace oxu::remoting
