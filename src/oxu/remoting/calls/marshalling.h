// The steps that turn arguments which can't be serialized as they are into some that can, and back.
// Each traces why it failed.
#pragma once

#include <cstdint>

#include <oxu/runtime/value/any.h>
#include <oxu/serialization/binary_message.h>

#include "oxu/remoting/calls/call_services.h"

namespace oxu::remoting {

struct MarshalContext {
  // Positions beyond the flags have none.
  bool IsNull() const { return index < 32 && (null_flags >> index & 1); }
  void SetNull(bool is_null) {
    if (is_null && index < 32) null_flags |= 1u << index;
  }

  const CallServices& services;
  IObjectMarshaller* marshaller;
  Packet* reply = nullptr;  // on the side of the stub
  result_t method_result = sOk;
  std::uint32_t null_flags = 0;
  std::uint32_t index = 0;  // of the position at work; the result has 0
};

// A null object has handle 0, on any connection.
result_t MarshalObject(IObject* object, std::uint64_t* handle, const MarshalContext& context,
                       iid_t id);
result_t CreateProxyObject(std::uint64_t handle, ObjectPtr<IObject>& out,
                           const MarshalContext& context, iid_t id);

// Whether a default may be sent in place of a value that is missing.
result_t CheckNullInput(bool is_null, MarshalContext& context);
result_t CheckNullReturn(bool is_null, const MarshalContext& context);

// A default record of the type that the caller names; none for serid 0.
result_t CreateStructure(serid_t serid, anyptr_t& holder, const MarshalContext& context);

// Zeros for the method to read into, which belong to the reply and so need no copy.
inline constexpr std::uint32_t kLargestLentBuffer = kMostMessageMemory;
result_t AllocateBuffer(std::uint32_t size, ByteRange* buffer, const MarshalContext& context);
// What the method made of the range over that buffer.
result_t CheckInOutRange(ByteRange buffer, ByteRange used, TracerRef tracer);

}  // namespace oxu::remoting
