// The records that the cache keeps in the key-value storage, and their bytes.
#pragma once

#include <oxu/runtime/value/record.h>
#include <oxu/serialization/serialization.h>

#include "network_services/revocation/contract/trace_forms.h"

namespace network_services::certificate_revocation_checker {

using ByteVector = vector_t<std::uint8_t>;

struct CRLIndexItem {
  wstring_t id;  // the name of its file
  datetime_t expireOn;
  datetime_t startTime;
  string_t etag;
  std::uint32_t maxAge = 0;
};
OXU_RECORD(CRLIndexItem, 0x9D99B8D1, id, expireOn, startTime, etag, maxAge);

struct OCSPIndexItem {
  ByteVector id;  // the key of its OCSPRecord
  datetime_t expireOn;
  string_t etag;
};
OXU_RECORD(OCSPIndexItem, 0xDEA81083, id, expireOn, etag);

struct OCSPRecord {
  std::uint32_t status = 2;  // never read: the status is what the verified response says
  datetime_t time;           // until when it is valid
  datetime_t receivedDate;
  ByteVector response;
  std::uint32_t maxAge = 0;
};
OXU_RECORD(OCSPRecord, 0x0BCC7A1A, status, time, receivedDate, response, maxAge);

struct CRLIndex {
  vector_t<CRLIndexItem> ids;
};
OXU_RECORD(CRLIndex, 0x10A64264, ids);

struct OCSPIndex {
  vector_t<OCSPIndexItem> ids;
};
OXU_RECORD(OCSPIndex, 0xC78B7D0E, ids);

TraceStream& operator<<(TraceStream& stream, const CRLIndexItem& item);
TraceStream& operator<<(TraceStream& stream, const OCSPIndexItem& item);

// Both raise the serializer's failure.
ByteVector SerializeToBytes(IBinarySerializer& serializer, const anyptr_view_t& record,
                            IAllocator* allocator);
void DeserializeFromBytes(IBinarySerializer& serializer, oxu::byte_range_t bytes,
                          const anyptr_view_t& record);

}  // namespace network_services::certificate_revocation_checker
