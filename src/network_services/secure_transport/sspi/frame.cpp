/*
 * Writes and reads the frames that carry SSPI tokens and encrypted messages. WriteFrame reserves
 * the whole frame in the output queue and fills it from front to back. ReadFrame judges the header
 * first, then waits until the payload is complete, and lets ParsePayload find the token and the
 * data as views into the received bytes. The Put and Take helpers advance the pointer or range
 * they are given, so the order of their calls is the order of the fields. Nothing is remembered
 * between calls.
 */
#include "network_services/secure_transport/sspi/frame.h"

#include <stdexcept>

#include <oxu/runtime/value/byte_order.h>

#include "network_services/secure_transport/sspi/packages.h"

namespace oxu::secure_transport {
namespace {

constexpr std::uint32_t kHandshakeSignature = 0x7CF65BCA;
constexpr std::uint32_t kDataSignature = 0xBDF5A393;
constexpr std::uint32_t kDescriptorVersion = 0;
constexpr std::uint32_t kDataBuffer = 1;
constexpr std::uint32_t kTokenBuffer = 2;
// A buffer's size and type, 4 bytes each.
constexpr std::size_t kBufferHeaderSize = 8;

// Writes the lowest byte first: 0x0102 goes out as 02 01 00 00. Bits above the 32nd are dropped,
// so sizes must fit.
void PutWord(std::uint8_t*& out, std::size_t word) {
  for (int shift = 0; shift < 32; shift += 8) *out++ = static_cast<std::uint8_t>(word >> shift);
}

void PutBuffer(std::uint8_t*& out, std::uint32_t type, byte_range_t content) {
  PutWord(out, content.size());
  PutWord(out, type);
  out = std::ranges::copy(content, out).out;
}

// Shortens the caller's range by the 4 bytes it reads: from 01 00 00 00 FF it answers 1 and leaves
// FF.
std::uint32_t TakeWord(byte_range_t& bytes) {
  if (bytes.size() < 4) throw std::out_of_range("from_bytes: buffer to small");
  const auto word = LittleEndianAt<std::uint32_t>({bytes.data(), bytes.size()}, 0);
  bytes.remove_prefix(4);
  return word;
}

void RequireRoom(std::uint64_t size, byte_range_t rest) {
  if (size > rest.size()) {
    throw exception("security buffer size is greater than remaining data in packet");
  }
}

// Just for the trace; the answer plays no part in whether a header is accepted.
const char* NameOfPackage(std::uint32_t id) {
  const PackageInfo* const found = std::ranges::find(kPackages, id, &PackageInfo::id);
  return found == std::end(kPackages) ? "unknown" : found->name;
}

// Signature and id must agree: the data signature goes with SspiEncryptedData, the handshake
// signature with any other id. The branches after the two accepted cases only choose what is
// traced.
bool AcceptHeader(TracerRef tracer, std::uint32_t signature, std::uint32_t id, std::uint32_t size) {
  if (signature == kHandshakeSignature && id != SspiEncryptedData) {
    Trace(tracer, kTraceDebug)
        << "Secure session: received SSPI handshake message header for package "
        << NameOfPackage(id) << ", data size " << size;
    return true;
  }
  if (signature == kDataSignature && id == SspiEncryptedData) {
    Trace(tracer, kTraceDetail) << "Secure session: received SSPI message header, data size "
                                << size;
    return true;
  }
  if (signature == kHandshakeSignature) {
    Trace(tracer, kTraceError) << FailedCheck{"packageId != detail::SspiEncryptedData"}
                               << ", wrong package for encrypted handshake message - " << id;
  } else if (signature == kDataSignature) {
    Trace(tracer, kTraceError) << FailedCheck{"packageId == detail::SspiEncryptedData"}
                               << ", wrong package for encrypted message - " << id;
  } else {
    Trace(tracer, kTraceError) << FailedCheck{"false"} << ", wrong SSPI message signature "
                               << signature;
  }
  return false;
}

FrameContent ParsePayload(byte_range_t payload) {
  TakeWord(payload);  // the version
  std::uint32_t count = TakeWord(payload);
  // All the announced buffer headers must fit before the loop starts. The product needs 64 bits: a
  // count of 0x20000000 times 8 would wrap to 0 in 32 bits and pass.
  RequireRoom(std::uint64_t{count} * kBufferHeaderSize, payload);
  std::optional<byte_range_t> token;
  std::optional<byte_range_t> data;
  for (; count != 0; --count) {
    const std::uint32_t size = TakeWord(payload);
    const std::uint32_t type = TakeWord(payload);
    // The check before the loop covered the headers only, so each content is checked by itself.
    RequireRoom(size, payload);
    if (type == kTokenBuffer && !token) token = payload.first(size);
    if (type == kDataBuffer && !data) data = payload.first(size);
    // Buffers that were not picked, such as those of other types, are stepped over as well.
    payload.remove_prefix(size);
  }
  // A missing token becomes an empty range, but missing data stays distinct from empty data, which
  // OpenNextMessage relies on.
  return {token.value_or(byte_range_t()), data};
}

}  // namespace

std::size_t WriteFrame(std::uint32_t package_id, const FrameContent& content, ByteQueue& output) {
  // Data that is present but empty still counts as content and gets a frame.
  if (content.token.empty() && !content.data) return 0;
  // A token of 100 bytes with 50 bytes of data gives 16 + 100 + 8 + 50 = 174, and 186 bytes with
  // the frame's header.
  const std::size_t size = PayloadForToken(0) + content.token.size() +
                           (content.data ? kBufferHeaderSize + content.data->size() : 0);
  // A queue never holds more than 32 bits can count.
  std::uint8_t* out = output.Grow(kFrameHeaderSize + size);
  PutWord(out, package_id == SspiEncryptedData ? kDataSignature : kHandshakeSignature);
  PutWord(out, package_id);
  PutWord(out, size);
  PutWord(out, kDescriptorVersion);
  PutWord(out, content.data ? 2 : 1);
  PutBuffer(out, kTokenBuffer, content.token);
  if (content.data) PutBuffer(out, kDataBuffer, *content.data);
  return size;
}

result_t ReadFrame(TracerRef tracer, byte_range_t received, std::uint32_t largest_payload,
                   FrameContent* content, std::uint64_t* frame_size) {
  if (received.size() < kFrameHeaderSize) {
    Trace(tracer, kTraceDetail) << "Secure session: data size is less than SSPI message header "
                                << received.size();
    return sMoreDataNeeded;
  }
  // `received` is a copy of the range, so taking words leaves the caller's queue as it was; the
  // caller drops the frame afterwards.
  const std::uint32_t signature = TakeWord(received);
  const std::uint32_t package_id = TakeWord(received);
  const std::uint32_t size = TakeWord(received);
  if (!AcceptHeader(tracer, signature, package_id, size)) return eInvalidSignature;
  // Checked before `frame_size` is set, so a caller is not made to wait for a frame that is too
  // long.
  if (size > largest_payload) {
    Trace(tracer, kTraceError) << FailedCheck{"dataSize <= largestPayload"}
                               << ", SSPI message is too long - " << size;
    return eInvalidSignature;
  }
  *frame_size = kFrameHeaderSize + size;
  // The header is already off the range, so this compares payload with payload.
  if (received.size() < size) {
    Trace(tracer, kTraceDetail) << "Secure session: data size is less than SSPI message data size "
                                << received.size() << " < " << size << " - waiting";
    return sMoreDataNeeded;
  }
  *content = ParsePayload(received.first(size));
  return sOk;
}

}  // namespace oxu::secure_transport
