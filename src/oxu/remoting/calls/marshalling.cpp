/*
 * Prepares single values for a call and checks what came back: objects become handles and handles
 * proxies, missing values are checked against what the connection can carry, and structures and
 * buffers are made for a method to fill. Outputs are cleared before the work starts, so a failure
 * doesn't leave an earlier value behind. Every failure is traced here and handed back as a result.
 */
#include "oxu/remoting/calls/marshalling.h"

#include <ios>

#include "oxu/remoting/calls/handle_text.h"
#include "oxu/runtime/trace/boundary.h"

namespace oxu::remoting {
namespace {

result_t CheckNull(bool is_null, const MarshalContext& context, const char* doing) {
  // A null is refused only when the connection has no null flags, as the other side couldn't tell
  // it from a default.
  if (!is_null || (context.services.flags & kCarriesNullFlags)) return sOk;
  Trace(context.services.tracer, kTraceError)
      << "OXU remoting: " << doing
      << " a nullptr pointer is not supported on the given connection.";
  return eNotSupported;
}

}  // namespace

result_t MarshalObject(IObject* object, std::uint64_t* handle, const MarshalContext& context,
                       iid_t id) {
  *handle = 0;
  const result_t result = object ? context.marshaller->MarshalObject(id, object, handle) : sOk;
  if (Failed(result)) {
    Trace(context.services.tracer, kTraceError)
        << "OXU_remoting: Unable to marshal an object @0x" << std::hex
        << reinterpret_cast<std::uintptr_t>(object) << " with iid " << id;
  }
  return result;
}

result_t CreateProxyObject(std::uint64_t handle, ObjectPtr<IObject>& out,
                           const MarshalContext& context, iid_t id) {
  out.reset();
  const result_t result =
      handle != 0 ? context.marshaller->CreateProxy(handle, id, out.RefVoid()) : sOk;
  if (Failed(result)) {
    Trace(context.services.tracer, kTraceError)
        << "OXU remoting: Unable to create a proxy object with iid " << id << " for handle "
        << HandleText{handle};
  }
  return result;
}

result_t CheckNullInput(bool is_null, MarshalContext& context) {
  // Recorded before the check, so the bit is set even when the null is then refused. At index 3 a
  // null sets 0x8; a value that isn't null clears nothing.
  context.SetNull(is_null);
  return CheckNull(is_null, context, "Passing");
}

result_t CheckNullReturn(bool is_null, const MarshalContext& context) {
  return CheckNull(is_null, context, "Returning");
}

result_t CreateStructure(serid_t serid, anyptr_t& holder, const MarshalContext& context) {
  holder = anyptr_t();
  if (serid == 0) return sOk;
  const CallServices& services = context.services;
  const auto fail = [&](result_t result, const char* text) {
    Trace(services.tracer, kTraceError)
        << "OXU remoting: " << text << " serid " << std::hex << serid;
    return result;
  };
  const StructureDescriptor* descriptor = nullptr;
  const result_t result = services.metainfo->GetMetaInfo(serid, &descriptor);
  if (Failed(result)) return fail(result, "no metainfo for");
  if (!descriptor) {
    return fail(eUnexpected, "metainfo provider failed to return a valid descriptor for");
  }
  void* record = nullptr;
  Guarded([&] { record = descriptor->operations->Clone(nullptr, services.allocator.get()); });
  // The record alone decides: it stays null unless Clone returned one, and both cases end as
  // eOutOfMemory.
  if (!record) return fail(eOutOfMemory, "cannot create an instance of the structure with");
  // The holder gets the same allocator that Clone was given, to go with the record.
  holder.Attach(record, descriptor, services.allocator.get());
  return sOk;
}

result_t AllocateBuffer(std::uint32_t size, ByteRange* buffer, const MarshalContext& context) {
  *buffer = {};
  if (size == 0) return sOk;
  // A size above the limit isn't even tried and fails just like an allocation that was refused.
  // Size 0 has already succeeded with an empty range.
  std::uint8_t* const block = size <= kLargestLentBuffer ? context.reply->Allocate(size) : nullptr;
  if (!block) {
    Trace(context.services.tracer, kTraceError)
        << "OXU remoting: Cannot allocate " << size << " elements of a vector";
    return eOutOfMemory;
  }
  *buffer = {block, block + size};
  return sOk;
}

result_t CheckInOutRange(ByteRange buffer, ByteRange used, TracerRef tracer) {
  const auto fail =
      [&](result_t result, const char* text) {
        Trace(tracer, kTraceError)
            << "OXU remoting: An in-out parameter of the range_t<> type must not be " << text;
        return result;
      };
  // The start must be unchanged before the end means anything. Of a buffer of 100 bytes, the
  // method may keep the first 40 or none; an end at 101, or one before the start, gives
  // eInvalidSize.
  if (used.begin != buffer.begin) return fail(eNotMatched, "modified to point to another storage.");
  if (used.end < buffer.begin || used.end > buffer.end) {
    return fail(eInvalidSize, "resized beyond its original size.");
  }
  return sOk;
}

}  // namespace oxu::remoting
