// What proxies and stubs both keep of their connection, and what both say about a call.
#pragma once

#include <cstdint>

#include <oxu/network_services/secure_transport/secure_session.h>
#include <oxu/remoting/connection.h>
#include <oxu/runtime/error_detail.h>
#include <oxu/serialization/serialization.h>

#include "oxu/runtime/process/live_objects.h"
#include "oxu/runtime/trace/trace_stream.h"

namespace oxu::remoting {

struct MethodInfo {
  static constexpr std::uint16_t kIndexMask = 0x0FFF;
  static constexpr std::uint16_t kHasPriority = 0x8000;  // a CallPriority follows the arguments

  iid_t interface_id = 0;
  std::uint16_t method_id = 0;
  std::uint16_t static_attributes = 0;  // the PriorityKinds that the call carries
};

inline TraceStream& operator<<(TraceStream& line, const MethodInfo& method) {
  return line << ". methodId = " << method.method_id << ", interface = " << method.interface_id
              << ", staticAttr = " << method.static_attributes;
}

struct CallServices {
  void Attach(const MarshallingContext& context) {
    allocator = ObjectPtr(context.allocator);
    tracer = ObjectPtr(context.tracer);
    serializer = ObjectPtr(context.binary_serializer);
    QueryInterface(context.binary_serializer, streaming_serializer);
    type_programs = ObjectPtr(context.type_program_serializer);
    metainfo = ObjectPtr(context.metainfo);
    flags = context.connection_flags;
  }

  LiveObject live;
  ObjectPtr<IAllocator> allocator;
  ObjectPtr<ITracer> tracer;
  ObjectPtr<IBinarySerializer> serializer;
  ObjectPtr<oxu::detail::IBinarySerializer4> streaming_serializer;  // may be null
  ObjectPtr<ITypeProgramSerializer> type_programs;
  ObjectPtr<IMetaInfoProvider> metainfo;
  std::uint32_t flags = 0;
};

// What a method needs that has no result to tell a failure with.
constexpr bool CarriesExceptions(std::uint32_t flags) {
  constexpr std::uint32_t kBoth = kStubsPassExceptions | kProxiesMayRaise;
  return (flags & kBoth) == kBoth;
}

// What the caller is told of a channel's failure. A message that takes too much memory is named as
// that on either side.
constexpr result_t FailureOfChannel(result_t result) {
  return (result >> 16 & 0x7FFF) == 2 || result == eOutOfMemory ? result : eSendFailed;
}

// What a peer is told of a request that can't be used.
constexpr result_t FailureOfRequest(result_t result) {
  return result == eOutOfMemory ? result : eSendFailed;
}

// What the caller is told of a reply that can't be used. An object by value is fetched with one
// more call, which may be the one that finds the connection closed.
constexpr result_t FailureOfReply(result_t result) {
  return result == eSessionClosed || result == eOutOfMemory ? result : eUnreadableMessage;
}

// The beginning of the line about a step that had to succeed.
struct FailedStep {
  const char* expression;
  result_t result;
  SourcePosition at = SourcePosition::Here();
};

inline TraceStream& operator<<(TraceStream& line, const FailedStep& step) {
  return line << CheckFailureLocation{step.at.file, step.at.line, step.expression,
                                      "OXU_SUCCEEDED(_result)"}
              << "result = " << ResultCodeWithText{step.result};
}

inline constexpr char kAssignReader[] = "reader.Assign(in, stream_ids::RequestData)";

// The reply to a request for another interface or a service.
struct [[gnu::packed]] InterfaceReply {
  result_t result;
  std::uint64_t handle;
};

}  // namespace oxu::remoting
