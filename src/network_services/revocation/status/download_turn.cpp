/*
 * Keeps a queue for each key, shared by the whole process and guarded by one mutex. The first
 * place has the turn: Enter calls its callback at once when the queue was empty, otherwise a Leave
 * ahead of it does so later. Callbacks run with the mutex released, because they may enter or
 * leave a turn themselves.
 */
#include "network_services/revocation/status/download_turn.h"

#include <algorithm>
#include <list>
#include <map>
#include <mutex>
#include <utility>
#include <vector>

#include "platform/process/process_wide.h"

namespace network_services::certificate_revocation_checker {
namespace {

using Place = std::pair<const DownloadTurn*, std::function<void()>>;

struct Queue {
  std::list<Place> places;  // whose first has the turn
  // Lasts as long as the queue does; once the last place is gone, the next queue starts at sOk.
  oxu::result_t last_result = oxu::sOk;
};

struct Queues {
  std::mutex mutex;
  std::map<std::string, Queue> by_key;

  static Queues& Get() { return oxu::platform::ProcessWide<Queues>(); }
};

// One after another, where a check that ends at once would else call the next from within itself.
void Call(std::function<void()> come) {
  // Set while this thread is in the loop below. A nested call just adds to the list and returns,
  // so a long queue of checks that end at once doesn't deepen the stack. A callback that raised
  // would leave this pointing to a dead vector.
  thread_local std::vector<std::function<void()>>* running = nullptr;
  if (running) return running->push_back(std::move(come));
  std::vector<std::function<void()>> waiting;
  running = &waiting;
  come();
  while (!waiting.empty()) {
    const auto next = std::move(waiting.back());
    waiting.pop_back();
    next();
  }
  running = nullptr;
}

}  // namespace

void DownloadTurn::Enter(std::function<void()> come) {
  Queues& queues = Queues::Get();
  {
    const std::lock_guard lock(queues.mutex);
    std::list<Place>& places = queues.by_key[key_].places;
    places.emplace_back(this, come);
    entered_ = true;
    if (places.size() > 1) return;
  }
  come();
}

void DownloadTurn::Leave(oxu::result_t result) {
  Queues& queues = Queues::Get();
  // Destroying a callback may destroy another turn, whose Leave would lock the same mutex again.
  std::list<Place> left;  // dies outside the lock
  std::function<void()> next;
  {
    const std::lock_guard lock(queues.mutex);
    // Makes a second Leave, such as the destructor's, do nothing.
    if (!std::exchange(entered_, false)) return;
    const auto found = queues.by_key.find(key_);
    auto& [places, last_result] = found->second;
    // Whoever gives up while waiting is just taken out; the turn and the last result stay as they
    // are.
    const bool had_turn = places.front().first == this;
    left.splice(left.end(), places, std::ranges::find(places, this, &Place::first));
    if (places.empty()) {
      queues.by_key.erase(found);
    } else if (had_turn) {
      // If the first fails and the second is cancelled, the third still sees the first one's
      // failure.
      if (result != oxu::eCancelled) last_result = result;
      next = places.front().second;
    }
  }
  if (next) Call(std::move(next));
}

oxu::result_t DownloadTurn::last_result() const {
  Queues& queues = Queues::Get();
  const std::lock_guard lock(queues.mutex);
  const auto found = queues.by_key.find(key_);
  return found == queues.by_key.end() ? oxu::sOk : found->second.last_result;
}

}  // namespace network_services::certificate_revocation_checker
