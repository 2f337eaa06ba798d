// The threads of a connection: who reads from the link, who waits for a reply, who serves a
// request.
//
// A call should not change threads on either side, for that costs more than all the rest. So there
// is no reading thread but a turn to read. A caller takes it, if it is free, to read its own reply.
// While nobody has it, idle workers watch the socket; the one that wakes reads a request, gives the
// turn back, and serves the request itself. Callers never serve requests: they may hold locks.
//
// Whoever has no more use for the turn hands it to the last of the callers that wait: its reply
// comes first when callbacks nest. And one worker is always idle, to read whatever the others wait
// for. Of those that a burst of calls has left idle, two stay.
#pragma once

#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <deque>
#include <mutex>
#include <thread>
#include <vector>

#include <oxu/host/remoting/frame_link.h>

namespace oxu::host {

// Workers keep it alive. None of its operations raises.
struct FrameHandler : Interface<IObject::Id> {
  // In the order of arrival, before any later frame. It must not wait, nor use the exchange.
  virtual void OnRetain(std::uint64_t handle) = 0;
  // Requests and releases, on workers, in any order.
  virtual void OnFrame(const Frame& frame) = 0;
  // By each worker as it ends.
  virtual void OnClosed() = 0;
};

class Exchange {
 public:
  // So many calls for each worker are served at once when most of them wait for the peer.
  static constexpr std::size_t kMostWaiting = 16;

  // The handler owns the exchange and the link.
  Exchange(FrameLink& link, FrameHandler& handler, std::uint32_t most_workers);

  void Start();
  void Close();
  void WaitUntilClosed();
  // After Close. Waits for all workers but the calling one.
  void Join();

  // Answers the code of the reply.
  result_t Call(std::uint64_t handle, std::uint32_t method, const remoting::Rope& request,
                remoting::Packet::Block* reply);
  // A frame that is not answered.
  result_t Post(const FrameHeader& header, const remoting::Rope& body = {});

 private:
  using Lock = std::unique_lock<std::mutex>;
  using Clock = std::chrono::steady_clock;

  struct Caller {
    std::uint32_t call;
    remoting::Packet::Block* reply;
    result_t result = remoting::eSessionClosed;
    bool is_answered = false;
    bool is_waiting = false;  // for the reply or the turn, whichever comes first
    bool has_turn = false;
    std::condition_variable woken = {};
  };

  struct Waiting {
    Frame frame;
    Clock::time_point since;
  };

  enum class Step { kWatch, kServe, kRefuse };

  // All with the lock.
  void Work(Lock& lock);
  void Leave(Lock& lock);
  Step NextStep();
  void Serve(Lock& lock, bool is_refused);
  // False when nothing has happened for long.
  bool Watch(Lock& lock);
  // Waits a while for it.
  bool IsReadable(Lock& lock);
  void Read(Lock& lock, bool wait);
  bool Deliver(Frame& frame);
  bool IsFull() const;
  bool TakeTurn();
  void GiveTurnBack();
  // The oldest request, for a worker that the system has no thread for.
  bool HasWaited() const;
  bool HaveIdleWorkers(std::uint32_t count);
  void WakeWorker();
  void CloseLocked();

  void SetWatched(bool is_watched);

  FrameLink& link_;
  FrameHandler& handler_;
  const std::uint32_t most_workers_;
  const Descriptor poller_;
  const Descriptor alarm_;

  std::vector<Frame> arrived_;  // of whoever has the turn

  std::mutex mutex_;
  std::condition_variable ended_;
  bool is_closed_ = false;
  bool is_turn_taken_ = false;
  std::uint32_t last_call_ = 0;
  std::vector<Caller*> callers_;
  std::deque<Waiting> backlog_;
  std::size_t backlog_size_ = 0;
  std::vector<std::thread> workers_;
  std::uint32_t idle_workers_ = 0;
  Clock::time_point last_served_;  // a worker was free again
  std::thread last_left_;          // has awaited the one before
};

}  // namespace oxu::host
