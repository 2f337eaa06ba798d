#include <oxu/host/remoting/frame_link.h>

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>

#include <algorithm>
#include <climits>
#include <limits>

#include <oxu/runtime/exception.h>

namespace oxu::host {
namespace {

constexpr std::size_t kLinkBufferSize = 64 << 10;

[[noreturn]] void ThrowClosed() { ThrowCheckResultFailed(remoting::eSessionClosed); }

}  // namespace

FrameLink::FrameLink(Descriptor socket, ObjectPtr<remoting::ISecureSession> session,
                     std::chrono::milliseconds handshake_timeout)
    : socket_(std::move(socket)), session_(std::move(session)), received_(kLinkBufferSize) {
  // A small frame would wait until the peer has acknowledged the one before, which may have no
  // reply. Sockets that aren't TCP refuse this, and don't need it.
  const int is_on = 1;
  setsockopt(socket_.get(), IPPROTO_TCP, TCP_NODELAY, &is_on, sizeof(is_on));
  if (!session_) return;
  to_encrypt_.reserve(kLinkBufferSize);
  to_send_.resize(2 * kLinkBufferSize);
  Handshake(Clock::now() + handshake_timeout);
}

void FrameLink::Handshake(Clock::time_point deadline) {
  for (;;) {
    const result_t result = session_->DoHandshake();
    try {
      WriteNetworkData({}, deadline);  // after a failure, it tells the peer why
    } catch (const std::exception&) {
      if (Succeeded(result)) throw;
    }
    ThrowIfFailed(result);
    if (result != remoting::sMoreDataNeeded) return;
    Await(POLLIN, deadline);
    const std::size_t size = Read(received_, false);
    if (size != 0) ThrowIfFailed(session_->PutNetworkData(byte_range_t(received_).first(size)));
  }
}

// May return early.
void FrameLink::Await(short event, Clock::time_point deadline) const {
  const auto left = std::chrono::ceil<std::chrono::milliseconds>(deadline - Clock::now()).count();
  if (left <= 0) ThrowCheckResultFailed(eTimeout);
  pollfd wanted{socket(), event, 0};
  poll(&wanted, 1, left > std::numeric_limits<int>::max() ? -1 : static_cast<int>(left));
}

result_t FrameLink::Send(FrameHeader header, const remoting::Rope& body,
                         const BeforeWaiting& before_waiting) noexcept try {
  std::unique_lock lock(send_mutex_, std::try_to_lock);
  if (!lock) {
    if (before_waiting) before_waiting();
    lock.lock();
  }
  pieces_.assign(1, {&header, sizeof(header)});
  std::size_t size = 0;
  remoting::ForEachSegment(body, remoting::stream_ids::RequestData, [&](byte_range_t bytes) {
    pieces_.push_back({const_cast<std::uint8_t*>(bytes.data()), bytes.size()});
    size += bytes.size();
  });
  if (size > FrameHeader::kLargestBody) return eInvalidSize;
  header.size = static_cast<std::uint32_t>(size);
  if (session_) {
    WriteEncrypted(pieces_, before_waiting);
  } else {
    Write(pieces_, before_waiting);
  }
  return sOk;
} catch (const std::exception&) {
  return remoting::eSessionClosed;
}

void FrameLink::Write(std::span<iovec> pieces, const BeforeWaiting& before_waiting,
                      Clock::time_point deadline) {
  for (int flags = MSG_DONTWAIT; !pieces.empty();) {
    msghdr message{};
    message.msg_iov = pieces.data();
    message.msg_iovlen = std::min<std::size_t>(pieces.size(), IOV_MAX);
    const ssize_t sent = sendmsg(socket(), &message, flags | MSG_NOSIGNAL);
    if (sent < 0) {
      if (errno == EINTR) continue;
      if (errno != EAGAIN) ThrowClosed();
      if (before_waiting) before_waiting();
      // Waiting in the call is the faster way, but not open to a deadline or a non-blocking socket.
      if (flags != 0 && deadline == Clock::time_point::max()) {
        flags = 0;
      } else {
        Await(POLLOUT, deadline);
      }
      continue;
    }
    auto done = static_cast<std::size_t>(sent);
    for (; !pieces.empty() && done >= pieces[0].iov_len; pieces = pieces.subspan(1)) {
      done -= pieces[0].iov_len;
    }
    if (done != 0) {
      pieces[0] = {static_cast<char*>(pieces[0].iov_base) + done, pieces[0].iov_len - done};
    }
  }
}

// Through a copy: sessions may encrypt in place, and small pieces should share a record.
void FrameLink::WriteEncrypted(std::span<const iovec> pieces, const BeforeWaiting& before_waiting) {
  const auto flush = [&] {
    ThrowIfFailed(session_->Encrypt(to_encrypt_));
    to_encrypt_.clear();
    WriteNetworkData(before_waiting);
  };
  for (const iovec& piece : pieces) {
    for (std::span rest(static_cast<const std::uint8_t*>(piece.iov_base), piece.iov_len);
         !rest.empty();) {
      if (to_encrypt_.size() == kLinkBufferSize) flush();
      const auto part = rest.first(std::min(rest.size(), kLinkBufferSize - to_encrypt_.size()));
      to_encrypt_.insert(to_encrypt_.end(), part.begin(), part.end());
      rest = rest.subspan(part.size());
    }
  }
  flush();
}

void FrameLink::WriteNetworkData(const BeforeWaiting& before_waiting, Clock::time_point deadline) {
  for (;;) {
    range_t<> bytes(to_send_);
    ThrowIfFailed(session_->GetNetworkData(&bytes));
    if (bytes.empty()) return;
    iovec piece{bytes.data(), bytes.size()};
    Write({&piece, 1}, before_waiting, deadline);
  }
}

// 0 only when nothing has come and `wait` is not set.
std::size_t FrameLink::Read(std::span<std::uint8_t> room, bool wait) {
  for (;;) {
    const ssize_t size = recv(socket(), room.data(), room.size(), wait ? 0 : MSG_DONTWAIT);
    if (size > 0) return static_cast<std::size_t>(size);
    if (size == 0 || (errno != EINTR && errno != EAGAIN)) ThrowClosed();
    if (errno == EINTR) continue;
    if (!wait) return 0;
    Await(POLLIN, Clock::time_point::max());
  }
}

bool FrameLink::Receive(bool wait, std::vector<Frame>& frames) noexcept try {
  std::size_t size = 0;
  do {
    if (session_) {
      size = Read(received_, wait);
      if (size != 0) {
        ThrowIfFailed(session_->PutNetworkData(byte_range_t(received_).first(size)));
      }
      Decrypt(frames);
    } else if (const auto room = assembler_.RoomInBody(); !room.empty()) {
      size = Read(room, wait);
      assembler_.Filled(size, frames);
    } else {
      size = Read(received_, wait);
      Assemble(byte_range_t(received_).first(size), frames);
    }
  } while (size != 0 && frames.empty() && !assembler_.IsBetweenFrames());
  return true;
} catch (const std::exception&) {
  return false;
}

void FrameLink::Decrypt(std::vector<Frame>& frames) {
  for (;;) {
    range_t<> bytes(received_);
    ThrowIfFailed(session_->Decrypt(&bytes));
    if (bytes.empty()) return;
    Assemble(bytes, frames);
  }
}

void FrameLink::Assemble(byte_range_t bytes, std::vector<Frame>& frames) {
  if (!assembler_.Put(bytes, frames)) ThrowClosed();
}

void FrameLink::Shutdown() { shutdown(socket(), SHUT_RDWR); }

}  // namespace oxu::host
