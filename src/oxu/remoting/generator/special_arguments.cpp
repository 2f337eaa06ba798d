/*
 * Moves objects, lent buffers, records of a type known at run time and wide texts through a call.
 * Constructors bind wire values to members that often have no content yet; Marshal fills or checks
 * them before sending, and Demarshal after receiving. On the caller's side, Commit hands results
 * over only once the whole reply was accepted.
 */
#include "oxu/remoting/generator/special_arguments.h"

#include <utility>

#include "oxu/remoting/generator/wire_types.h"

namespace oxu::remoting {

SentObject::SentObject(iid_t id, IObject* object) : object_(object), id_(id) {
  sent = WireValueOf(handle_);
}

result_t SentObject::Marshal(MarshalContext& context) {
  return MarshalObject(object_, &handle_, context, id_);
}

ReceivedObject::ReceivedObject(iid_t id) : id_(id) { received = WireValueOf(handle_); }

result_t ReceivedObject::Demarshal(MarshalContext& context) {
  return CreateProxyObject(handle_, object, context, id_);
}

LentBuffer::Proxy::Proxy(ByteRange* range) : range_(range) {
  if (range) room_ = {range->begin, range->end};
  sent = WireValueOf(capacity_);
  received = WireValueOf(room_);
}

result_t LentBuffer::Proxy::Marshal(MarshalContext&) {
  if (!range_) return eInvalidArgument;
  // The size travels in 32 bits. A room of 0x100000010 bytes would shrink to 0x10, so the
  // comparison refuses it.
  capacity_ = static_cast<std::uint32_t>(room_.size());
  return capacity_ == room_.size() ? sOk : eInvalidSize;
}

// Marshal has already refused a null range, so none gets here. If 100 bytes of a 4096-byte room
// were used, the end moves to begin + 100.
void LentBuffer::Proxy::Commit() { range_->end = range_->begin + room_.size(); }

LentBuffer::Stub::Stub() {
  received = WireValueOf(capacity_);
  sent = WireValueOf(bytes_);
}

result_t LentBuffer::Stub::Demarshal(MarshalContext& context) {
  const result_t result = AllocateBuffer(capacity_, &buffer_, context);
  // The method shortens used_, while buffer_ keeps the full extent for the check in Marshal.
  used_ = buffer_;
  return Failed(result) ? eSendFailed : sOk;  // the message itself was none too large
}

result_t LentBuffer::Stub::Marshal(MarshalContext& context) {
  bytes_ = {used_.begin, used_.end};
  return CheckInOutRange(buffer_, used_, context.services.tracer);
}

// An empty range and a null pointer give the same bytes_, so null is remembered separately.
SourceBuffer::Proxy::Proxy(ByteRange* range) : is_null_(!range) {
  if (range) bytes_ = {range->begin, range->end};
  sent = WireValueOf(bytes_);
}

result_t SourceBuffer::Proxy::Marshal(MarshalContext&) { return is_null_ ? eInvalidArgument : sOk; }

SourceBuffer::Stub::Stub() { received = WireValueOf(bytes_); }

ByteRange* SourceBuffer::Stub::value() {
  // The method's signature wants writable memory, but these are the request's bytes and must only
  // be read.
  auto* const first = const_cast<std::uint8_t*>(bytes_.data());
  taken_ = {first, first + bytes_.size()};
  return &taken_;
}

result_t SourceBuffer::Stub::Marshal(MarshalContext& context) {
  // If the method succeeds but moves the end from 10 bytes to 6, the call fails. A failed method
  // keeps its own error.
  return Succeeded(context.method_result) && taken_.end != bytes_.end() ? eInvalidSize : sOk;
}

AnyRecordOutput::Proxy::Proxy(anyptr_t* out) : out_(out), serid_(out ? out->GetSerId() : 0) {
  sent = WireValueOf(serid_);
  received = WireValueOf(record_);
}

result_t AnyRecordOutput::Proxy::Marshal(MarshalContext& context) {
  context.SetNull(!out_);
  return sOk;
}

void AnyRecordOutput::Proxy::Commit() {
  if (out_) *out_ = std::move(record_);
}

AnyRecordOutput::Stub::Stub() {
  received = WireValueOf(serid_);
  sent = WireValueOf(record_);
}

result_t AnyRecordOutput::Stub::Demarshal(MarshalContext& context) {
  const result_t result = CreateStructure(serid_, record_, context);
  // The caller passed null, so the method gets an empty record instead of a null pointer.
  if (context.IsNull()) record_.Reset();
  return result;
}

TerminatedText::Proxy::Proxy(const char16_t* text) : units_(text) {
  // Includes the terminator: "ab" travels as 3 units and an empty text as 1, which tells it from
  // null with 0.
  if (text) units_ = {text, units_.end() + 1};
  sent = WireValueOf(units_);
}

TerminatedText::Stub::Stub() { received = WireValueOf(units_); }

result_t TerminatedText::Stub::Demarshal(MarshalContext&) {
  // value() hands out a bare pointer, and without a final zero the method would read past the
  // units.
  return units_.empty() || units_.back() == 0 ? sOk : eInvalidArgument;
}

}  // namespace oxu::remoting
