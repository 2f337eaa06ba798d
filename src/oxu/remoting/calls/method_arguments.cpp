/*
 * Presents the positions of a call as one untyped record, so that the serializer handles a whole
 * frame at once. Marshal belongs before Serialize and Demarshal after Deserialize, because the
 * record only points at the values those steps prepare or use up. With a streaming serializer the
 * bytes go through two streams, one for request data and one for secondary data; without it they
 * pass through a single buffer. Both sides have to describe the same travelling positions in the
 * same order.
 */
#include "oxu/remoting/calls/method_arguments.h"

#include <oxu/serialization/binary_message.h>

#include "oxu/remoting/streams/output_stream.h"

namespace oxu::remoting {
namespace {

constexpr std::uint32_t RestoreFlags(bool may_reference) {
  return eBinaryStrictRestore | eBinaryWholeMessage | (may_reference ? eBinaryMayReference : 0);
}

// A 64-bit field that is marked as holding an interface stays a number, unless the connection's
// serializer takes interfaces.
FieldEntry ForConnection(FieldEntry field, std::uint32_t connection_flags) {
  constexpr std::uint32_t kHoldsInterface = 0x8;
  // Matches only if bit 0x8 is set and bits 16 to 27 are clear: 0x00000008 does, 0x00010008 does
  // not. The field is a copy, so the changes below don't reach the type description it came from.
  if (field.type != kTypeInt64 || (field.flags & 0x0FFF0008) != kHoldsInterface) return field;
  if (connection_flags & kInterfacesAsFields) {
    field.type = 0;
    field.flags |= FlagsOf(ValueKind::Interface);
  } else {
    field.flags &= ~kHoldsInterface;
  }
  return field;
}

// One direction of a frame as a record without a type, whose fields point at the values. Positions
// that don't travel leave no trace in the bytes, and so have no field.
class ArgumentStructure {
 public:
  // More than kMostPositions leaves the record empty, which Serialize and Deserialize report as
  // eInvalidSize.
  ArgumentStructure(std::span<Argument* const> positions, WireValue Argument::*direction,
                    std::uint32_t connection_flags) {
    if (positions.size() > MethodArguments::kMostPositions) return;
    std::uint32_t count = 0;
    for (const Argument* argument : positions) {
      const WireValue& value = argument->*direction;
      if (!value.type) continue;
      FieldEntry& field =
          *std::construct_at(&fields_[count], ForConnection(*value.type, connection_flags));
      field.name = "";
      // Counts travelling positions, not all of them. If position 0 has no type but 1 and 2 do,
      // they become fields 0 and 1 at offsets 0 and 8, with 8-byte pointers.
      field.offset = count * sizeof(void*);
      places_[count++] = value.place;
    }
    // A default entry closes the list behind the last used field, hence the one extra element in
    // the array.
    std::construct_at(&fields_[count]);
    record.Attach(places_, &descriptor_, nullptr);
  }
  ArgumentStructure(const ArgumentStructure&) = delete;

  anyptr_t record;  // empty when there are too many positions

 private:
  // Being in a union, the entries aren't constructed with the object; the constructor must build
  // each one before it is used.
  union {  // left as it is: most frames use two or three
    FieldEntry fields_[MethodArguments::kMostPositions + 1];
  };
  const void* places_[MethodArguments::kMostPositions];
  const StructureDescriptor descriptor_{0, "", 0, fields_, nullptr};
};

result_t Walk(std::span<Argument* const> positions, result_t (Argument::*step)(MarshalContext&),
              MarshalContext& context) {
  // The context's own index is the loop counter, so each step knows which null flag is its own.
  // After a failure it still names the position that failed.
  for (context.index = 0; context.index < positions.size(); ++context.index) {
    const result_t result = (positions[context.index]->*step)(context);
    if (Failed(result)) return result;
  }
  return sOk;
}

result_t SerializeThroughBuffer(const CallServices& services, const anyptr_t& record,
                                Packet& packet) {
  std::uint8_t* data = nullptr;
  std::uint32_t size = 0;
  result_t result = services.serializer->SerializeObjectToBuffer(
      record.object(), record.descriptor(), services.allocator.get(), &data, &size);
  // Success without data adds nothing to the packet.
  if (Failed(result) || !data) return result;
  result = packet.AddNodeWithCopy({data, data + size}, stream_ids::RequestData);
  // The packet has its own copy by now, so the buffer is freed whether or not adding it worked.
  services.allocator->Free(data);
  return result;
}

result_t DeserializeThroughBuffer(const CallServices& services, bool may_reference,
                                  anyptr_t& record, StreamReader& reader) {
  // Kept because the whole rest is read below, while the arguments may end earlier.
  const std::uint64_t begin = reader.position();
  byte_range_t bytes;
  vector_t<std::uint8_t> copy;
  result_t result = reader.GetChunk(reader.remaining(), &bytes);
  // The chunk is used only if it holds all that remains; otherwise ReadRest replaces both bytes
  // and result. The copy dies on return, which is why restored values can refer only to bytes that
  // lay in one piece.
  if (bytes.size() < reader.remaining()) {
    result = reader.ReadRest(&copy);
    bytes = copy;
  }
  if (Failed(result)) return result;
  std::uint32_t consumed = 0;
  result = services.serializer->DeserializeFromBuffer(bytes, &record, &consumed,
                                                      RestoreFlags(may_reference));
  if (Failed(result)) return result;
  // Steps back to whatever follows the arguments: with begin at 16, 100 bytes left and 40
  // consumed, the reader ends at 56.
  return reader.Seek(kSeekBegin, static_cast<std::int64_t>(begin + consumed));
}

}  // namespace

result_t MethodArguments::Marshal(MarshalContext& context) const {
  return Walk(positions_, &Argument::Marshal, context);
}

result_t MethodArguments::Demarshal(MarshalContext& context) const {
  return Walk(positions_, &Argument::Demarshal, context);
}

result_t MethodArguments::Serialize(const CallServices& services, bool may_reference,
                                    Packet& packet) const {
  const ArgumentStructure structure(positions_, &Argument::sent, services.flags);
  if (!structure.record) return eInvalidSize;
  if (!services.streaming_serializer) {
    return SerializeThroughBuffer(services, structure.record, packet);
  }
  OutputStream data(packet, stream_ids::RequestData, may_reference);
  OutputStream secondary(packet, stream_ids::SecondaryData, may_reference);
  StreamProvider streams(data, secondary);
  result_t result =
      services.streaming_serializer->SerializeToStorage(structure.record, {}, &streams, nullptr);
  // Each stream is finished only if everything before it succeeded, and the first failure is the
  // one returned.
  if (Succeeded(result)) result = data.Finish();
  return Failed(result) ? result : secondary.Finish();
}

result_t MethodArguments::Deserialize(const CallServices& services, bool may_reference,
                                      StreamReader& reader) const {
  ArgumentStructure structure(positions_, &Argument::received, services.flags);
  if (!structure.record) return eInvalidSize;
  if (!services.streaming_serializer) {
    return DeserializeThroughBuffer(services, may_reference, structure.record, reader);
  }
  reader.set_may_reference(may_reference);
  StreamReader secondary;
  // Secondary data is read from the same rope through a reader of its own, so it doesn't move the
  // caller's reader.
  const result_t result = secondary.Assign(reader.rope(), stream_ids::SecondaryData);
  if (Failed(result)) return result;
  StreamProvider streams(reader, secondary);
  BinaryOptions options{.flags = RestoreFlags(may_reference)};
  return services.streaming_serializer->DeserializeFromStorage(&structure.record, &options,
                                                               &streams, nullptr);
}

result_t TakeNullFlags(StreamReader& reader, std::uint32_t* flags) {
  const result_t result = reader.TakeTrailer(flags);
  // The flags are looked at only if they could be read. 0x6 marks positions 1 and 2 as null and
  // passes, while any value with bit 31 set is refused.
  return Succeeded(result) && *flags >> 31 ? eInvalidVersion : result;
}

}  // namespace oxu::remoting
