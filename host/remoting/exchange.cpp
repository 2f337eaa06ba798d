#include <oxu/host/remoting/exchange.h>

#include <poll.h>
#include <sys/epoll.h>
#include <sys/eventfd.h>

#include <algorithm>

#include <oxu/host/remoting/connection.h>
#include <oxu/runtime/exception.h>

namespace oxu::host {
namespace {

// A peer that leaves more than this waiting to be served is cut off.
constexpr std::size_t kLargestBacklog = 2 * std::size_t{FrameHeader::kLargestBody};

// From here on, requests stay in the socket, where they hold up the peer.
constexpr std::size_t kFullBacklog = kLargestBacklog / 8;

// So long a request waits for a worker that the system has no thread for.
constexpr std::chrono::seconds kPatience(5);
constexpr int kLook = 500;  // milliseconds, after which there may be a thread again

constexpr std::uint32_t kLeastWorkers = 2;  // one to serve and one to read

std::size_t MemoryOf(const Frame& frame) { return 2 * sizeof(frame) + frame.body.size(); }

}  // namespace

Exchange::Exchange(FrameLink& link, FrameHandler& handler, std::uint32_t most_workers)
    : link_(link),
      handler_(handler),
      most_workers_(std::max(most_workers, 1u)),
      poller_(epoll_create1(EPOLL_CLOEXEC)),
      alarm_(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {
  // Each write is an edge, which wakes one worker; nobody needs to read it.
  epoll_event alarm{.events = EPOLLIN | EPOLLET, .data = {.fd = alarm_.get()}};
  epoll_event socket{.events = EPOLLONESHOT, .data = {.fd = link_.socket()}};
  if (epoll_ctl(poller_.get(), EPOLL_CTL_ADD, alarm_.get(), &alarm) != 0 ||
      epoll_ctl(poller_.get(), EPOLL_CTL_ADD, link_.socket(), &socket) != 0) {
    throw std::system_error(errno, std::generic_category());
  }
}

void Exchange::Start() {
  Lock lock(mutex_);
  HaveIdleWorkers(kLeastWorkers);  // whatever threads there are later
  if (workers_.empty()) ThrowCheckResultFailed(eInsufficientResources);
  // Frames may have come with the end of the handshake.
  if (!TakeTurn()) return;
  Read(lock, false);
  GiveTurnBack();
  if (!backlog_.empty()) WakeWorker();
}

void Exchange::Close() {
  const Lock lock(mutex_);
  CloseLocked();
}

void Exchange::CloseLocked() {
  if (std::exchange(is_closed_, true)) return;
  link_.Shutdown();
  backlog_.clear();
  for (Caller* caller : callers_) caller->woken.notify_one();
  ended_.notify_all();
  WakeWorker();
}

void Exchange::WaitUntilClosed() {
  Lock lock(mutex_);
  ended_.wait(lock, [this] { return is_closed_; });
}

void Exchange::Join() {
  Lock lock(mutex_);
  std::vector<std::thread> workers = std::move(workers_);
  std::thread last_left = std::move(last_left_);
  lock.unlock();
  if (last_left.joinable()) last_left.join();
  for (std::thread& worker : workers) {
    if (worker.get_id() == std::this_thread::get_id()) {
      worker.detach();
    } else {
      worker.join();
    }
  }
}

result_t Exchange::Call(std::uint64_t handle, std::uint32_t method, const remoting::Rope& request,
                        remoting::Packet::Block* reply) {
  Lock lock(mutex_);
  if (is_closed_) return remoting::eSessionClosed;
  Caller caller{++last_call_, reply};
  try {
    callers_.push_back(&caller);
  } catch (const std::bad_alloc&) {
    return eOutOfMemory;
  }
  if (!backlog_.empty()) WakeWorker();  // there may be one more now, which this call may need
  // Before sending, or the reply would wake a worker. But who waits to send must let others read:
  // the peer may be waiting to send as well.
  caller.has_turn = TakeTurn();
  lock.unlock();
  const result_t sent = link_.Send(
      {.kind = FrameKind::kRequest, .call = caller.call, .code = method, .handle = handle}, request,
      [this, &caller] {
        const Lock giving_back(mutex_);
        if (std::exchange(caller.has_turn, false)) GiveTurnBack();
      });
  lock.lock();
  if (sent == remoting::eSessionClosed) CloseLocked();

  while (Succeeded(sent) && !caller.is_answered && !is_closed_) {
    const bool is_stuck = !backlog_.empty() && !HaveIdleWorkers(1);
    if (is_stuck && HasWaited()) {
      Serve(lock, true);  // the only worker may wait for the peer, or for what this thread holds
    } else if (caller.has_turn || (caller.has_turn = TakeTurn())) {
      if (is_stuck && !IsReadable(lock)) continue;
      Read(lock, true);
      if (!backlog_.empty()) WakeWorker();
    } else {
      caller.is_waiting = true;
      caller.woken.wait(lock);
      caller.is_waiting = false;
    }
  }
  std::erase(callers_, &caller);
  if (caller.has_turn) GiveTurnBack();
  return Failed(sent) ? sent : caller.result;
}

result_t Exchange::Post(const FrameHeader& header, const remoting::Rope& body) {
  const result_t result = link_.Send(header, body, {});
  if (result == remoting::eSessionClosed) Close();
  return result;
}

void Exchange::Work(Lock& lock) {
  while (!is_closed_) {
    const Step next = NextStep();
    if (next != Step::kWatch) {
      --idle_workers_;
      Serve(lock, next == Step::kRefuse);
      ++idle_workers_;
    } else if (!Watch(lock) && idle_workers_ > kLeastWorkers && !is_closed_) {
      return Leave(lock);
    }
  }
  WakeWorker();  // the next, to end as well
  lock.unlock();
  handler_.OnClosed();
}

// A thread can't wait for itself: the next one that leaves does, or Join.
void Exchange::Leave(Lock& lock) {
  const auto self = std::ranges::find(workers_, std::this_thread::get_id(), &std::thread::get_id);
  std::thread former = std::exchange(last_left_, std::move(*self));
  workers_.erase(self);
  --idle_workers_;
  lock.unlock();
  if (former.joinable()) former.join();
}

// The peer may call back for each call that waits for it. If those had to wait as well, both ends
// could end up waiting for each other: so they get workers of their own, or an answer.
Exchange::Step Exchange::NextStep() {
  if (backlog_.empty()) return Step::kWatch;
  const std::size_t most = kMostWaiting * most_workers_;
  const std::size_t served = workers_.size() - idle_workers_;
  const std::size_t waiting = callers_.size();
  if (served < std::min(most_workers_ + waiting, most)) {
    if (HaveIdleWorkers(kLeastWorkers) || served == 0) return Step::kServe;
    // The system gives no more threads. This one may wait for a call that ends by itself, but for
    // those that wait for the peer only a while: it may be one of them that needs this one.
    return served > waiting || !HasWaited() ? Step::kWatch : Step::kRefuse;
  }
  return served == most && most_workers_ + waiting >= most ? Step::kRefuse : Step::kWatch;
}

void Exchange::Serve(Lock& lock, bool is_refused) {
  const bool was_full = IsFull();
  Frame frame = std::move(backlog_.front().frame);
  backlog_.pop_front();
  backlog_size_ -= MemoryOf(frame);
  if (was_full && !IsFull() && !is_turn_taken_) SetWatched(true);
  HaveIdleWorkers(1);
  if (!backlog_.empty()) WakeWorker();
  lock.unlock();
  if (is_refused && frame.header.kind == FrameKind::kRequest) {
    Post({.kind = FrameKind::kReply,
          .call = frame.header.call,
          .code = static_cast<std::uint32_t>(eTooManyCalls)});
  } else {
    handler_.OnFrame(frame);
  }
  frame = {};
  lock.lock();
  if (!is_refused) last_served_ = Clock::now();
}

bool Exchange::Watch(Lock& lock) {
  const int limit = !backlog_.empty() ? kLook : idle_workers_ > kLeastWorkers ? 5000 : -1;
  lock.unlock();
  epoll_event event{};
  const int ready = epoll_wait(poller_.get(), &event, 1, limit);
  lock.lock();
  // The event has ended the watch. If someone else has the turn, he will begin it anew; else
  // whoever serves enough of a full backlog.
  const bool is_readable = ready == 1 && event.data.fd == link_.socket();
  if (is_readable && !IsFull() && !std::exchange(is_turn_taken_, true)) {
    Read(lock, false);
    GiveTurnBack();
  }
  return ready != 0;
}

bool Exchange::IsReadable(Lock& lock) {
  pollfd socket{.fd = link_.socket(), .events = POLLIN, .revents = 0};
  lock.unlock();
  const int ready = poll(&socket, 1, kLook);
  lock.lock();
  return ready != 0;
}

void Exchange::Read(Lock& lock, bool wait) {
  lock.unlock();
  bool is_sound = link_.Receive(wait, arrived_);
  lock.lock();
  for (Frame& frame : arrived_) {
    if (is_closed_ || !Deliver(frame)) {
      is_sound = false;
      break;
    }
  }
  arrived_.clear();
  if (!is_sound) CloseLocked();
}

bool Exchange::Deliver(Frame& frame) {
  const FrameHeader& header = frame.header;
  if (header.kind == FrameKind::kRetain) {
    handler_.OnRetain(header.handle);
    return true;
  }
  if (header.kind == FrameKind::kReply) {
    const auto found = std::ranges::find(callers_, header.call, &Caller::call);
    if (found == callers_.end() || std::exchange((*found)->is_answered, true)) return false;
    (*found)->result = static_cast<result_t>(header.code);
    (*found)->reply->swap(frame.body);
    (*found)->woken.notify_one();
    return true;
  }
  backlog_size_ += MemoryOf(frame);
  try {
    backlog_.push_back({std::move(frame), Clock::now()});
  } catch (const std::bad_alloc&) {
    return false;
  }
  return backlog_size_ <= kLargestBacklog;
}

// Who waits for a reply has to read what comes before it.
bool Exchange::IsFull() const { return callers_.empty() && backlog_size_ > kFullBacklog; }

bool Exchange::TakeTurn() {
  if (std::exchange(is_turn_taken_, true)) return false;
  SetWatched(false);
  return true;
}

void Exchange::GiveTurnBack() {
  const auto next = std::find_if(callers_.rbegin(), callers_.rend(), [](const Caller* caller) {
    return caller->is_waiting && !caller->is_answered;
  });
  if (next != callers_.rend()) {
    (*next)->has_turn = true;
    (*next)->woken.notify_one();
  } else {
    is_turn_taken_ = false;
    SetWatched(true);
  }
}

void Exchange::SetWatched(bool is_watched) {
  epoll_event event{.events = EPOLLONESHOT | (is_watched ? EPOLLIN : 0u),
                    .data = {.fd = link_.socket()}};
  epoll_ctl(poller_.get(), EPOLL_CTL_MOD, link_.socket(), &event);
}

bool Exchange::HasWaited() const {
  return Clock::now() - std::max(backlog_.front().since, last_served_) > kPatience;
}

bool Exchange::HaveIdleWorkers(std::uint32_t count) {
  try {
    for (; idle_workers_ < count; ++idle_workers_) {
      workers_.emplace_back([this, handler = ObjectPtr(&handler_)] {
        Lock lock(mutex_);
        Work(lock);
      });
    }
    return true;
  } catch (const std::exception&) {
    return false;
  }
}

void Exchange::WakeWorker() { eventfd_write(alarm_.get(), 1); }

}  // namespace oxu::host
