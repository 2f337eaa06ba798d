/*
 * Checks the frame of a squeezed file and leaves its payload in the caller's vector. Decompress
 * tests the header and the CRC and decodes the record into that vector; LeavePayload then
 * unscrambles the record and cuts it down to the payload in place. The first fault ends the work
 * and is traced. The vector may then hold part of the work, so its contents count only when the
 * answer is true.
 */
#include "filesystem_services/packed_io/squeezed_file.h"

#include <algorithm>
#include <array>

#include <oxu/runtime/value/byte_order.h>
#include <oxu/runtime/value/crc32.h>

#include "filesystem_services/packed_io/squeeze_decoder.h"

namespace oxu {
namespace {

constexpr std::uint32_t kSignature = 0x455A5153;  // "SQZE"
constexpr std::uint32_t kRecordTag = 0x454C4946;  // "FILE"
constexpr std::size_t kHeaderSize = 24;
constexpr std::size_t kRecordHeaderSize = 12;
constexpr std::uint64_t kBestCompression = 86;

// Wide enough for sums and products of them.
std::uint64_t NumberAt(byte_range_t bytes, std::size_t offset) {
  return LittleEndianAt<std::uint32_t>(bytes, offset);
}

// Both answer what is wrong, or null.

const char* Decompress(byte_range_t file, vector_t<std::uint8_t>& record) {
  if (file.size() < kHeaderSize) return "Size of a file is less than required";
  if (!HasSqueezeSignature(file)) return "Squeezed file's signature is wrong";
  if (NumberAt(file, 4) != 1) return "File has been squeezed by not supported version of squeeze";
  const std::uint64_t original_size = NumberAt(file, 12);
  const std::uint64_t compressed_size = NumberAt(file, 16);
  // The size check above keeps the subtraction from wrapping. Bytes after the stream are allowed
  // and ignored.
  if (compressed_size > file.size() - kHeaderSize) {
    return "File size is less than dwCompressedSize value";
  }
  // Stands before the allocation, so that a damaged size can't ask for a huge buffer: a stream of
  // 10 bytes may claim 860 at most.
  if (compressed_size * kBestCompression < original_size) {
    return "Squeeze maximum compression is 1:86, impossible dwCompressedSize & dwOriginalSize "
           "combination";
  }
  byte_range_t stream = file;
  stream.remove_prefix(kHeaderSize);
  stream = stream.first(compressed_size);
  // CRC-32 in its usual form starts from all ones and is inverted at the end; both are done here.
  if (~Crc32Update(0xFFFFFFFF, stream.data(), stream.data() + stream.size()) !=
      NumberAt(file, 20)) {
    return "CRC check failed";
  }

  record.resize_uninitialized(original_size);
  std::uint32_t produced;
  // The decoder sets `produced` only on success, so the result has to be asked first.
  if (Failed(SqueezeDecode(stream, record, &produced)) || produced != original_size) {
    return "Cannot decode or decoded length is not equal to dwOriginalSize";
  }
  return nullptr;
}

const char* LeavePayload(vector_t<std::uint8_t>& record) {
  if (record.size() < kRecordHeaderSize) return "File size is less than file header";
  // The first letter of the tag tells the value, and the other three check it.
  const std::uint8_t key = record[0] ^ 'F';
  const auto unscramble = [key](std::uint8_t byte) -> std::uint8_t { return byte ^ key; };

  std::array<std::uint8_t, kRecordHeaderSize> header;
  // Only a copy of the header is unscrambled; the record stays as it is until the payload is
  // moved.
  std::transform(record.begin(), record.begin() + kRecordHeaderSize, header.begin(), unscramble);
  if (NumberAt(header, 0) != kRecordTag) return "File is broken: signature is wrong";
  const std::uint64_t payload_size = NumberAt(header, 4);
  // The numbers are 64-bit, so the sum can't wrap. Equality also bounds the payload: in a record
  // of 112 bytes with 20 extra ones it must be 80.
  if (kRecordHeaderSize + NumberAt(header, 8) + payload_size != record.size()) {
    return "Packed IO with more than one file are not supported (or current IO is corrupted)";
  }
  // Moves the payload to the front and takes the key out on the way. It starts at least 12 bytes
  // in, so the target of each byte lies before its source.
  std::transform(record.end() - payload_size, record.end(), record.begin(), unscramble);
  record.resize(payload_size);
  return nullptr;
}

}  // namespace

bool HasSqueezeSignature(byte_range_t file) {
  return file.size() >= 4 && NumberAt(file, 0) == kSignature;
}

bool UnpackSqueezedFile(TracerRef tracer, byte_range_t file, vector_t<std::uint8_t>& payload) {
  const char* fault = Decompress(file, payload);
  if (!fault) fault = LeavePayload(payload);
  if (fault) Trace(tracer, kTraceError) << kPackedIoTag << fault;
  return !fault;
}

}  // namespace oxu
