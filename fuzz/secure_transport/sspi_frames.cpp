// A stream of the frames of Kerberos, NTLM and Negotiate sessions, as it arrives in pieces.
#include <cstdlib>

#include <fuzzer/FuzzedDataProvider.h>

#include <oxu/network_services/secure_transport/secure_session.h>

#include "network_services/secure_transport/sspi/frame.h"
#include "oxu/runtime/trace/boundary.h"

namespace oxu::secure_transport {
namespace {

void Expect(bool holds) {
  if (!holds) std::abort();
}

// What was read comes back the same when it is written.
void ExpectRoundTrip(const FrameContent& content) {
  ByteQueue wire;
  if (WriteFrame(SspiEncryptedData, content, wire) == 0) return;
  FrameContent again;
  std::uint64_t size = 0;
  // The greatest limit is given, so that the frame's size can't be the reason for a refusal.
  Expect(ReadFrame(nullptr, wire.bytes(), ~0u, &again, &size) == sOk);
  Expect(size == wire.size() && again.token == content.token && again.data == content.data);
}

// Tries to read a frame from what has arrived, drops it when it is whole, and adds a piece when
// more is needed. Any other result ends the stream, as does a need for more when the input is used
// up.
void ReadStream(FuzzedDataProvider& input) {
  const auto largest = input.ConsumeIntegral<std::uint32_t>();
  // At least 1, or a frame that isn't whole would be tried forever.
  const auto piece = input.ConsumeIntegralInRange<std::size_t>(1, 256);
  ByteQueue received;
  for (;;) {
    FrameContent content;
    std::uint64_t size = 0;
    const result_t result =
        Guarded([&] { return ReadFrame(nullptr, received.bytes(), largest, &content, &size); });
    if (result == sOk) {
      // The size must cover the header and lie within what has arrived, or Drop would take the
      // wrong bytes.
      Expect(size >= kFrameHeaderSize && size <= received.size());
      ExpectRoundTrip(content);
      received.Drop(size);
    } else if (result == remoting::sMoreDataNeeded && input.remaining_bytes() != 0) {
      // More may be asked for only while the frame, or at least its header, isn't all there.
      Expect(received.size() < std::max<std::uint64_t>(size, kFrameHeaderSize));
      received.Append(input.ConsumeBytes<std::uint8_t>(piece));
    } else {
      return;
    }
  }
}

}  // namespace
}  // namespace oxu::secure_transport

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  FuzzedDataProvider input(data, size);
  oxu::secure_transport::ReadStream(input);
  return 0;
}
