/*
 * Offers records to be written to and restored from memory blocks, ranges, vectors and stream
 * storages, and brings all these ways down to two. Serialize runs a BinaryWriter over a
 * BinaryOutput, which stores, grows or counts as its creator has set it up. Deserialize runs a
 * BinaryReader over a range and shortens that range to the bytes taken, from which the callers
 * tell how far they got. The entry points that answer a result do their work inside Guarded, while
 * those that return a vector or nothing throw an exception with the result and the type id. The
 * factories at the end create the serializer.
 */
#include "oxu/serialization/binary_serializer/binary_serializer.h"

#include <algorithm>
#include <utility>

#include <oxu/runtime/text/text_convert.h>

#include "oxu/serialization/binary_serializer/binary_reader.h"

namespace oxu {
namespace {

// Writing and restoring use the same stream id, so that one finds what the other has stored.
constexpr std::uint32_t kStream = detail::IBinarySerializer4::BinarySerializerDataStream;

// Traces why the caller's storage has no stream, and answers the result.
result_t FailStream(ITracer* tracer, result_t result, const char* expression,
                    const char* consequence, SourcePosition at = SourcePosition::Here()) {
  Trace(tracer, kTraceError) << CheckFailureLocation{at.file, at.line, expression,
                                                     "OXU_SUCCEEDED(_result)"}
                             << "result = " << ResultCodeWithText{result} << consequence;
  return result;
}

result_t GetStream(ITracer* tracer, IDataStreamStorage& storage, ObjectPtr<IDataStream>& stream,
                   SourcePosition at = SourcePosition::Here()) {
  const result_t result = storage.GetStream(kStream, stream.Ref());
  if (Succeeded(result)) return result;
  // `at` is handed on, so the trace shows the position that GetStream was given and not this line.
  return FailStream(tracer, result,
                    "storage->GetStream(oxu::detail::IBinarySerializer4::"
                    "BinarySerializerDataStream, stream.Ref())",
                    ", cannot get binary serializer data stream", at);
}

// What a stream has left: in place if it lies in one piece, else copied to `copy` as it arrives.
result_t ReadRest(IDataStream& stream, std::uint64_t left, vector_t<std::uint8_t>& copy,
                  byte_range_t* bytes) {
  result_t result = stream.GetChunk(left, bytes);
  // A chunk that is shorter than the rest is not used. A failure here is no error yet, as reading
  // below may still work.
  if (Succeeded(result) && bytes->size() >= left) return result;
  constexpr std::size_t kStep = 65536;
  while (copy.size() < left) {
    const std::size_t old_size = copy.size();
    // The steps start at 64 KiB and then double the copy: 300000 bytes arrive in steps of 65536,
    // 65536, 131072 and 37856. So memory grows with what has really been read and not with the
    // size that the stream claims.
    const std::size_t step = std::min<std::uint64_t>(left - old_size, std::max(old_size, kStep));
    copy.append_zeroed(step);
    ByteRange range{copy.data() + old_size, copy.end()};
    result = stream.Read(&range);
    if (Failed(result)) return result;
    // Cuts off the zeroed room that the read did not fill.
    copy.resize(static_cast<std::size_t>(range.end - copy.data()));
    // A read that brings nothing ends the loop, or it would go on forever. The caller then gets
    // fewer bytes than `left`.
    if (copy.size() == old_size) break;
  }
  *bytes = copy;
  return result;
}

[[noreturn]] void ThrowError(result_t result, serid_t serid,
                             const ObjectPtr<IErrorDescription>& errors,
                             SourcePosition at = SourcePosition::Here()) {
  wstring_t text;
  // The collected description is preferred. The plain text of the result code stands in when there
  // is no description or it cannot be had.
  if (!errors || Failed(errors->GetErrorDescription(&text))) {
    text = text::ToWideLossy(ResultCodeToText(result));
  }
  exception error(text::ToUtf8Lossy(text), at);
  error.SetResult(result);
  error.SetProperty("oxu.typeid", serid);
  throw error;
}

template <class Interface, class... Arguments>
result_t CreateSerializer(ITracer* tracer, Interface** out, Arguments... arguments) {
  // The pointer is cleared before the object is made, so it is null if the constructor throws. On
  // success the reference passes to the caller.
  return Guarded(tracer, "Can't create object", [&] {
    *out = nullptr;
    *out = Object<BinarySerializer>::New(arguments...).relinquish();
  });
}

}  // namespace

BinarySerializer::BinarySerializer(IServiceLocator* locator, IMetaInfoProvider* provider,
                                   std::uint32_t reserved, bool use_registry,
                                   ISpecificDataTransformator* transformator)
    : SerializerBase(locator, provider, use_registry, transformator) {
  // Only 0 and 1 are accepted. When a factory creates the object, this throws inside the Guarded
  // of CreateSerializer.
  if (reserved > 1) ThrowCheckFailed();
}

result_t BinarySerializer::Serialize(Place record, BinaryOutput& output, std::uint32_t flags,
                                     IErrorDescription** errors) {
  BinaryErrors details(errors);
  // Refuses an empty place before anything has been written, so the output is unchanged.
  if (!record.object || !record.descriptor) return eInvalidArgument;
  return details.Finish(
      BinaryWriter(*this, output, flags, details).Write(record.object, *record.descriptor));
}

// `data` and `size` go both ways: they bring the caller's block and its capacity, and take back
// the block written and its size. With an allocator the block may be a new one, which then belongs
// to the caller.
result_t BinarySerializer::SerializeToBlock(Place record, IAllocator* allocator,
                                            std::uint8_t** data, std::uint32_t* size,
                                            std::uint32_t flags, IErrorDescription** errors) {
  // When counting, a block that is too small does not stop the writer, so the whole size becomes
  // known.
  const bool counts = (flags & eBinaryMeasureOnly) != 0;
  BinaryOutput output(*data, *size, allocator,
                      counts ? BinaryOutput::Overflow::kCount : BinaryOutput::Overflow::kFail);
  const result_t result = Serialize(record, output, flags, errors);
  // The caller's pointer and size stay as they were, and the output frees a block of its own when
  // it goes.
  if (Failed(result)) return result;
  *size = static_cast<std::uint32_t>(output.position());
  // The size has already been set here. A record of 40 bytes for a block of 16 that is only
  // measured gives a size of 40 and eBufferTooSmall, while `data` keeps its old value.
  if (output.HasOverflown()) return eBufferTooSmall;
  *data = output.Take();
  // Take has ended the output's ownership, so its destructor does not free the block that the
  // caller now holds.
  return result;
}

result_t BinarySerializer::SerializeToBuffer(const AnyRecordPointer& value, IAllocator* allocator,
                                             std::uint8_t** data, std::uint32_t* size,
                                             std::uint32_t flags) {
  return Guarded(tracer(), nullptr, [&] {
    if (!data) ThrowCheckFailed();
    return SerializeToBlock({value.object(), value.descriptor()}, allocator, data, size, flags,
                            nullptr);
  });
}

result_t BinarySerializer::SerializeObjectToBuffer(const void* object,
                                                   const StructureDescriptor* descriptor,
                                                   IAllocator* allocator, std::uint8_t** data,
                                                   std::uint32_t* size) {
  return Guarded(tracer(), nullptr, [&] {
    if (!data) ThrowCheckFailed();
    return SerializeToBlock({object, descriptor}, allocator, data, size, 0, nullptr);
  });
}

result_t BinarySerializer::SerializeToRange(const AnyRecordPointer& value, IAllocator* allocator,
                                            const BinaryOptions& options, ByteRange* range,
                                            IErrorDescription** errors) {
  return Guarded(tracer(), nullptr, [&] {
    std::uint8_t* data = range->begin;
    // Capacities have 32 bits here, so of a larger range only the first 0xFFFFFFFF bytes are used.
    auto size =
        static_cast<std::uint32_t>(std::min<std::ptrdiff_t>(range->end - range->begin, 0xFFFFFFFF));
    const result_t result = SerializeToBlock({value.object(), value.descriptor()}, allocator, &data,
                                             &size, options.flags, errors);
    // The range now spans just what was written. It may lie in a new block if an allocator was
    // given, and it stays unchanged after a failure.
    if (Succeeded(result)) *range = {data, data + size};
    return result;
  });
}

result_t BinarySerializer::GetSerializedSize(const AnyRecordPointer& value,
                                             const BinaryOptions& options, std::uint32_t* size,
                                             IErrorDescription** errors) {
  return Guarded(tracer(), nullptr, [&] {
    // Without a block the capacity is 0, so each write that has bytes ends in WriteGrowing, which
    // only adds up their size. Filling a gap later stores nothing either, as Fill compares with
    // the capacity.
    BinaryOutput output(nullptr, 0, nullptr, BinaryOutput::Overflow::kCount);
    const result_t result =
        Serialize({value.object(), value.descriptor()}, output, options.flags, errors);
    if (Succeeded(result)) *size = static_cast<std::uint32_t>(output.position());
    return result;
  });
}

// `bytes` comes in as all there is and goes out as the part that was taken, also when restoring
// fails. `options` brings the flags and takes back the version from the header.
result_t BinarySerializer::Deserialize(byte_range_t* bytes, anyptr_t& value, BinaryOptions* options,
                                       IErrorDescription** errors) {
  BinaryErrors details(errors);
  BinaryInput input(*bytes);
  BinaryReader reader(*this, input, options->flags, details);
  // The header comes first, and the record is not touched when it does not fit the flags.
  result_t result = reader.ReadHeader(&options->version);
  if (Succeeded(result)) result = reader.RestoreObject(value, value.allocator());
  *bytes = bytes->first(input.position());
  return details.Finish(result);
}

result_t BinarySerializer::DeserializeFromBuffer(byte_range_t bytes, anyptr_t* value,
                                                 std::uint32_t* consumed, std::uint32_t flags) {
  return Guarded(tracer(), nullptr, [&] {
    // The strict flag is taken out, so restoring is strict here only if eBinaryWholeMessage is
    // set.
    BinaryOptions options{.flags = flags & ~std::uint32_t{eBinaryStrictRestore}};
    const result_t result = Deserialize(&bytes, *value, &options, nullptr);
    // This is set after a failure too and then tells where reading stopped. A caller who does not
    // want it passes null.
    if (consumed) *consumed = static_cast<std::uint32_t>(bytes.size());
    return result;
  });
}

result_t BinarySerializer::DeserializeObjectFromBuffer(const std::uint8_t* data, std::uint32_t size,
                                                       void** object,
                                                       const StructureDescriptor* descriptor) {
  return Guarded(tracer(), nullptr, [&] {
    // A null pointer is refused even with a size of 0.
    if (!data) ThrowCheckFailed();
    anyptr_t value;
    // Wraps the caller's object without an allocator, so that it can go through the same way as a
    // typed value.
    value.Attach(*object, descriptor, nullptr);
    BinaryOptions options;
    byte_range_t bytes(data, data + size);
    const result_t result = Deserialize(&bytes, value, &options, nullptr);
    if (Failed(result)) return result;
    *object = value.object();
    value.Attach(nullptr, nullptr, nullptr);  // the record is the caller's
    return result;
  });
}

result_t BinarySerializer::DeserializeFromRange(anyptr_t* value, BinaryOptions* options,
                                                byte_range_t* range, IErrorDescription** errors) {
  return Guarded(tracer(), nullptr, [&] { return Deserialize(range, *value, options, errors); });
}

result_t BinarySerializer::SerializeToStorage(const AnyRecordPointer& value,
                                              const BinaryOptions& options,
                                              IDataStreamStorage* storage,
                                              IErrorDescription** errors) {
  return Guarded(tracer(), nullptr, [&] {
    ObjectPtr<IDataStream> stream;
    result_t result = GetStream(tracer(), *storage, stream);
    if (Failed(result)) return result;
    // Records of up to 512 bytes need no block from the allocator. One byte more moves the output
    // to a block of 1024.
    std::uint8_t small_block[512];
    // Declared before the output and so destroyed after it: the output's destructor may still free
    // its block through this allocator.
    const Allocator memory = allocator();
    BinaryOutput output(small_block, sizeof(small_block), memory.get());
    // Long runs that last now stay where they are until WriteTo sends them, so the record must not
    // change before that. The call has to come before Serialize, or the runs are copied.
    output.KeepReferences();
    result = Serialize({value.object(), value.descriptor()}, output, options.flags, errors);
    // The stream gets nothing unless the whole record could be serialized.
    return Failed(result) ? result : output.WriteTo(*stream);
  });
}

result_t BinarySerializer::DeserializeFromStorage(anyptr_t* value, BinaryOptions* options,
                                                  IDataStreamStorage* storage,
                                                  IErrorDescription** errors) {
  return Guarded(tracer(), nullptr, [&] {
    // Asked separately, so that a missing stream leaves another trace than one that cannot be
    // opened.
    result_t result = storage->HasStream(kStream);
    if (Failed(result)) {
      return FailStream(tracer(), result,
                        "storage->HasStream(oxu::detail::IBinarySerializer4::"
                        "BinarySerializerDataStream)",
                        ", binary serializer data stream is not found");
    }
    ObjectPtr<IDataStream> stream;
    std::uint64_t begin = 0;
    std::uint64_t end = 0;
    result = GetStream(tracer(), *storage, stream);
    if (Succeeded(result)) result = stream->GetPosition(&begin);
    if (Succeeded(result)) result = stream->GetSize(&end);
    if (Failed(result)) return result;
    // The range below may point into this copy, so the copy has to live until the record is
    // restored.
    vector_t<std::uint8_t> copy;
    byte_range_t bytes;
    // A position behind the end leaves nothing to read: with a begin of 10 and an end of 4 the
    // minimum gives 0, where a plain subtraction would wrap.
    result = ReadRest(*stream, end - std::min(begin, end), copy, &bytes);
    if (Failed(result)) return result;
    result = Deserialize(&bytes, *value, options, errors);
    // ReadRest may have read up to the end of the stream, so the position is set to just behind
    // the record: from a begin of 100 with 40 bytes taken to 140. This happens after a failed
    // restore too.
    const result_t moved =
        stream->Seek(kSeekBegin, static_cast<std::int64_t>(begin + bytes.size()));
    // The failure of the restore counts for more than that of the seek.
    return Failed(result) ? result : moved;
  });
}

vector_t<std::uint8_t> BinarySerializer::SerializeToVector(const AnyRecordPointer& value,
                                                           std::uint32_t flags) {
  if (!value) ThrowCheckFailed();
  ObjectPtr<IErrorDescription> errors;
  std::uint32_t size = 0;
  // The record is walked twice, first to measure and then to write. Both passes need the same
  // flags, and the record must not change between them, or the size would no longer fit.
  result_t result = GetSerializedSize(value, {.flags = flags}, &size, errors.Ref());
  if (Failed(result)) ThrowError(result, value.GetSerId(), errors);
  vector_t<std::uint8_t> bytes(size);
  ByteRange range{bytes.begin(), bytes.end()};
  // Without an allocator the output cannot leave the vector for a block of its own, so the bytes
  // are in the vector that is returned.
  result = SerializeToRange(value, nullptr, {.flags = flags}, &range, errors.Ref());
  if (Failed(result)) ThrowError(result, value.GetSerId(), errors);
  return bytes;
}

const StructureDescriptor* BinarySerializer::GetMetaInfoOrThrow(serid_t serid,
                                                                SourcePosition at) const {
  if (const StructureDescriptor* const descriptor = GetMetaInfo(serid)) return descriptor;
  exception error("failed to get serobj descriptor", at);
  error.SetResult(eMetaInfoNotFound);
  error.SetProperty("oxu.typeid", serid);
  throw error;
}

vector_t<std::uint8_t> BinarySerializer::SerializeByIdToVector(const void* object, serid_t serid,
                                                               std::uint32_t flags) {
  if (!object) ThrowCheckFailed();
  // Looked up before anything is written. An unknown id throws with eMetaInfoNotFound and the id,
  // so the descriptor is not null below.
  const StructureDescriptor* const descriptor = GetMetaInfoOrThrow(serid);
  return SerializeToVector(anyptr_view_t(const_cast<void*>(object), descriptor), flags);
}

void BinarySerializer::DeserializeFromRangeOrThrow(byte_range_t bytes, anyptr_t* value,
                                                   std::uint32_t flags) {
  if (!value) ThrowCheckFailed();
  ObjectPtr<IErrorDescription> errors;
  BinaryOptions options{.flags = flags};
  // Taken beforehand, so that an error names the type that was asked for, whatever restoring has
  // done to the value.
  const serid_t serid = value->GetSerId();
  // `bytes` is a copy of the caller's range. That it gets shortened is not seen outside, so the
  // caller does not learn how much was taken.
  const result_t result = DeserializeFromRange(value, &options, &bytes, errors.Ref());
  if (Failed(result)) ThrowError(result, serid, errors);
}

void BinarySerializer::DeserializeByIdFromRange(byte_range_t bytes, void* object, serid_t serid,
                                                std::uint32_t flags) {
  if (!object) ThrowCheckFailed();
  anyptr_t value;
  // The object is restored in place, with the descriptor that belongs to the id. An unknown id
  // throws before the value is attached.
  value.Attach(object, GetMetaInfoOrThrow(serid), nullptr);
  DeserializeFromRangeOrThrow(bytes, &value, flags);
}

result_t BinarySerializerFactory::CreateBinarySerializer(IMetaInfoProvider* provider,
                                                         std::uint32_t reserved, bool use_registry,
                                                         IBinarySerializerEx** out) {
  return CreateSerializer(tracer_.get(), out, locator_.get(), provider, reserved, use_registry,
                          nullptr);
}

result_t BinarySerializerFactory2::CreateBinarySerializerWithTransformator(
    ISpecificDataTransformator* transformator, IBinarySerializer** out) {
  // No provider is given here, while the registry is switched on. The literal 0u keeps the
  // reserved argument within what the constructor accepts.
  return CreateSerializer(tracer_.get(), out, locator_.get(), nullptr, 0u, true, transformator);
}

result_t BinarySerializerFactory2::CreateBinarySerializerEx(
    IMetaInfoProvider* provider, std::uint32_t reserved, bool use_registry,
    ISpecificDataTransformator* transformator, IBinarySerializerEx** out) {
  return CreateSerializer(tracer_.get(), out, locator_.get(), provider, reserved, use_registry,
                          transformator);
}

}  // namespace oxu
