// Frames over a socket, in the clear or through a secure session.
#pragma once

#include <sys/uio.h>

#include <chrono>
#include <functional>
#include <mutex>
#include <span>
#include <vector>

#include <oxu/host/descriptor.h>
#include <oxu/host/remoting/frame.h>
#include <oxu/network_services/secure_transport/secure_session.h>

namespace oxu::host {

class FrameLink {
 public:
  // Called, perhaps more than once, before a sender has to wait for others or for the peer.
  using BeforeWaiting = std::function<void()>;

  // The session may be null. Raises when its handshake fails.
  FrameLink(Descriptor socket, ObjectPtr<remoting::ISecureSession> session,
            std::chrono::milliseconds handshake_timeout);

  int socket() const { return socket_.get(); }

  // From any thread. After eInvalidSize nothing was sent; any other failure is the link's end.
  result_t Send(FrameHeader header, const remoting::Rope& body,
                const BeforeWaiting& before_waiting) noexcept;
  // By one thread at a time. Appends the frames that have come, after waiting, if told to, for some
  // bytes. Nothing but the beginning of a frame stays behind, so a socket that isn't readable has
  // no frame. False at the end of the link.
  bool Receive(bool wait, std::vector<Frame>& frames) noexcept;

  // Ends the waits of all threads.
  void Shutdown();

 private:
  using Clock = std::chrono::steady_clock;

  void Handshake(Clock::time_point deadline);
  void Await(short event, Clock::time_point deadline) const;
  void Write(std::span<iovec> pieces, const BeforeWaiting& before_waiting,
             Clock::time_point deadline = Clock::time_point::max());
  void WriteEncrypted(std::span<const iovec> pieces, const BeforeWaiting& before_waiting);
  void WriteNetworkData(const BeforeWaiting& before_waiting,
                        Clock::time_point deadline = Clock::time_point::max());
  std::size_t Read(std::span<std::uint8_t> room, bool wait);
  void Decrypt(std::vector<Frame>& frames);
  void Assemble(byte_range_t bytes, std::vector<Frame>& frames);

  const Descriptor socket_;
  const ObjectPtr<remoting::ISecureSession> session_;

  std::mutex send_mutex_;
  std::vector<iovec> pieces_;
  std::vector<std::uint8_t> to_encrypt_;
  std::vector<std::uint8_t> to_send_;

  std::vector<std::uint8_t> received_;
  FrameAssembler assembler_;
};

}  // namespace oxu::host
