/*
 * Turns squeezed files and streams into readable streams over their unpacked bytes. The input is
 * gathered in a vector, UnpackSqueezedFile turns it into the payload, and HandOut wraps that in an
 * UnpackedMemoryIO. The methods differ in what they do when unpacking fails: OpenFile opens the
 * file as it is, UnpackIo hands out the bytes it has read, and the other two report an error.
 */
#include "filesystem_services/packed_io/packed_io_factory.h"

#include "filesystem_services/packed_io/squeezed_file.h"
#include "filesystem_services/packed_io/unpacked_memory_io.h"
#include "oxu/runtime/file/file.h"
#include "oxu/runtime/io/file_stream.h"

namespace oxu {
namespace {

// Expects the stream to stand at its beginning, for it doesn't seek. One of 100 bytes that stands
// at 10 gives 90 and then none, which ends in eUnspecified.
result_t ReadWhole(IIO& input, vector_t<std::uint8_t>& bytes) {
  std::uint64_t size;
  if (const result_t result = input.GetSize(&size); Failed(result)) return result;
  if (size > bytes.max_size()) return eUnspecified;
  bytes.resize_uninitialized(size);
  for (std::uint32_t done = 0, read = 0; done < size; done += read) {
    const result_t result =
        input.Read(bytes.data() + done, static_cast<std::uint32_t>(size - done), &read);
    if (Failed(result)) return result;
    // A stream that ends before its stated size would otherwise keep the loop going for ever.
    if (read == 0) return eUnspecified;
  }
  return sOk;
}

result_t HandOut(vector_t<std::uint8_t> bytes, IIO** out) {
  *out = Object<UnpackedMemoryIO>::New(std::move(bytes)).relinquish();
  return sOk;
}

}  // namespace

result_t PackedIoFactory::OpenPackedFile(const char16_t* path, std::uint32_t mode, std::uint32_t,
                                         IIO** out) {
  if (!out) return eInvalidArgument;
  // The mode must be exactly this one. OpenFile relies on the refusal: a request to write goes on
  // to the ordinary file.
  if (mode != platform::kAccessRead) return eUnexpected;
  return Guarded(tracer(), kPackedIoTag, [&] {
    vector_t<std::uint8_t> file, payload;
    // An empty payload is a failure here, though Unpack hands it out as an empty stream.
    if (!ReadFile(path, file) || !UnpackSqueezedFile(tracer(), file, payload) || payload.empty()) {
      return eUnspecified;
    }
    return HandOut(std::move(payload), out);
  });
}

result_t PackedIoFactory::OpenFile(const char16_t* path, std::uint32_t mode,
                                   std::uint32_t disposition, IIO** out) {
  if (!out) return eInvalidArgument;
  if (Succeeded(OpenPackedFile(path, mode, disposition, out))) return sOk;
  return Guarded(tracer(), kPackedIoTag, [&] {
    filesystem::File file;
    // Read access is added to whatever the caller asked for. The disposition takes effect only
    // here, since the attempt above opens nothing but existing files.
    const result_t result = file.Open(path, mode | platform::kAccessRead, disposition);
    if (Succeeded(result)) *out = Object<FileStream<>>::New(std::move(file)).relinquish();
    return result;
  });
}

result_t PackedIoFactory::UnpackIo(IIO* input, IIO** out) {
  if (!input || !out) return eInvalidArgument;
  return Guarded(tracer(), kPackedIoTag, [&] {
    vector_t<std::uint8_t> file, payload;
    if (const result_t result = ReadWhole(*input, file); Failed(result)) return result;
    if (UnpackSqueezedFile(tracer(), file, payload)) {
      return payload.empty() ? eUnspecified : HandOut(std::move(payload), out);
    }
    if (file.empty()) return eUnspecified;
    // With the signature the bytes were meant to be squeezed, so the damage is traced. They are
    // handed out all the same.
    if (HasSqueezeSignature(file)) {
      Trace(tracer(), kTraceError) << kPackedIoTag << "Input IO is corrupted";
    }
    HandOut(std::move(file), out);
    // Tells the caller that he has the input's own bytes and not an unpacked payload.
    return sFalse;
  });
}

result_t PackedIoFactory::Unpack(IIO* input, IIO** out) {
  if (!input || !out) return eInvalidArgument;
  return Guarded(tracer(), kPackedIoTag, [&] {
    vector_t<std::uint8_t> file, payload;
    if (const result_t result = ReadWhole(*input, file); Failed(result)) return result;
    if (!UnpackSqueezedFile(tracer(), file, payload)) return eUnspecified;
    return HandOut(std::move(payload), out);
  });
}

// Of a file that is plainly not squeezed, only the beginning.
bool PackedIoFactory::ReadFile(const char16_t* path, vector_t<std::uint8_t>& bytes) const {
  const auto fail = [&](const char* action, result_t result) {
    Trace(tracer(), kTraceWarning) << kPackedIoTag << "failed to " << action << " file '" << path
                                   << "', result = " << ResultCodeWithText{result};
    return false;
  };
  filesystem::File file;
  result_t result =
      file.Open(path, platform::kAccessRead | platform::kShareRead | platform::kShareWrite,
                platform::kOpenExisting);
  if (Failed(result)) return fail("open", result);

  std::uint8_t chunk[16384];
  std::uint32_t read;
  // Goes on until one chunk's worth is there, and beyond that only while the signature stands in
  // front. A plain file of 1 MB is left after 16384 bytes if the reads are full; a squeezed one is
  // read until a read gives 0.
  do {
    if (Failed(result = file.Read(chunk, sizeof chunk, &read))) return fail("read", result);
    bytes.append(chunk, chunk + read);
  } while (read != 0 && (bytes.size() < sizeof chunk || HasSqueezeSignature(bytes)));
  return true;
}

}  // namespace oxu
