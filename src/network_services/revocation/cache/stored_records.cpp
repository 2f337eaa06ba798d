/*
 * Turns index items into trace text, and records into bytes and back for the key-value storage.
 * The two conversions throw when the serializer fails, so callers need a guard that turns this
 * into a result.
 */
#include "network_services/revocation/cache/stored_records.h"

#include <oxu/runtime/exception.h>

#include "oxu/runtime/sync/guards.h"

namespace network_services::certificate_revocation_checker {

TraceStream& operator<<(TraceStream& stream, const CRLIndexItem& item) {
  return stream << "id '" << item.id << "' expireOn " << TimeText{item.expireOn} << " start "
                << TimeText{item.startTime} << " etag " << item.etag << "  maxAge " << item.maxAge
                << " ";
}

TraceStream& operator<<(TraceStream& stream, const OCSPIndexItem& item) {
  return stream << "id '" << KeyText{item.id} << "' expireOn " << TimeText{item.expireOn}
                << " etag " << item.etag << " ";
}

ByteVector SerializeToBytes(IBinarySerializer& serializer, const anyptr_view_t& record,
                            IAllocator* allocator) {
  std::uint8_t* data = nullptr;
  std::uint32_t size = 0;
  const result_t result = serializer.SerializeToBuffer(record, allocator, &data, &size, 0);
  if (Failed(result)) ThrowCheckResultFailedWithMessage(result, "Expression failed");
  // The serializer took the buffer from this allocator, so it goes back there. The guard stands
  // before the copy, which may throw when memory runs out.
  const ScopeGuard free([&] { allocator->Free(data); });
  return ByteVector(data, data + size);
}

void DeserializeFromBytes(IBinarySerializer& serializer, oxu::byte_range_t bytes,
                          const anyptr_view_t& record) {
  // Points at the caller's own record, which the serializer fills in place; the const on record
  // covers the view, not the object behind it.
  void* object = record.object();
  const result_t result = serializer.DeserializeObjectFromBuffer(
      bytes.data(), static_cast<std::uint32_t>(bytes.size()), &object, record.descriptor());
  if (Failed(result)) ThrowCheckResultFailedWithMessage(result, "Expression failed");
}

}  // namespace network_services::certificate_revocation_checker
