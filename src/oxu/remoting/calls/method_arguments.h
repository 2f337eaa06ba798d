// The frame of one call: its arguments as one side sees them.
#pragma once

#include <cstdint>
#include <span>

#include "oxu/remoting/calls/marshalling.h"
#include "oxu/remoting/streams/stream_reader.h"

namespace oxu::remoting {

// A value that travels. Its type is described as that of a field which points at it.
struct WireValue {
  const FieldEntry* type = nullptr;  // null: nothing travels
  const void* place = nullptr;
};

// One position of a frame. It points into itself, and so stays where it was made.
class Argument {
 public:
  Argument() = default;
  Argument(const Argument&) = delete;

  // Before `sent` is serialized, and after `received` was restored.
  virtual result_t Marshal(MarshalContext&) { return sOk; }
  virtual result_t Demarshal(MarshalContext&) { return sOk; }

  WireValue sent;
  WireValue received;

 protected:
  ~Argument() = default;
};

class MethodArguments {
 public:
  // Only 30 of them have room in the null flags.
  static constexpr std::size_t kMostPositions = 32;

  // The first position is the method's result.
  explicit MethodArguments(std::span<Argument* const> positions) : positions_(positions) {}

  // Each walks the positions up to the first that fails.
  result_t Marshal(MarshalContext& context) const;
  result_t Demarshal(MarshalContext& context) const;

  // `may_reference`: the arguments outlive the packet, or the rope outlives the arguments.
  result_t Serialize(const CallServices& services, bool may_reference, Packet& packet) const;
  // The reader then stands right behind the arguments. To be referred to, what it reads has to lie
  // in one piece.
  result_t Deserialize(const CallServices& services, bool may_reference,
                       StreamReader& reader) const;

 private:
  const std::span<Argument* const> positions_;
};

// Takes the null flags from the end of a message; eInvalidVersion for those of a later kind.
result_t TakeNullFlags(StreamReader& reader, std::uint32_t* flags);

}  // namespace oxu::remoting
