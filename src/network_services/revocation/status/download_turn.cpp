#include "network_services/revocation/status/download_turn.h"

#include <algorithm>
#include <list>
#include <map>
#include <mutex>
#include <vector>

namespace network_services::certificate_revocation_checker {
namespace {

using Place = std::pair<const DownloadTurn*, std::function<void()>>;

struct Queues {
  std::mutex mutex;
  std::map<std::string, std::list<Place>> by_key;  // whose first has the turn

  static Queues& Get() {
    static Queues& queues = *new Queues;  // checks may still run while the process ends
    return queues;
  }
};

// One after another, where a check that ends at once would else call the next from within itself.
void Call(std::function<void()> come) {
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
    std::list<Place>& queue = queues.by_key[key_];
    entered_ = true;
    queue.emplace_back(this, come);
    if (queue.size() > 1) return;
  }
  come();
}

void DownloadTurn::Leave() {
  Queues& queues = Queues::Get();
  std::function<void()> next;
  {
    const std::lock_guard lock(queues.mutex);
    if (!std::exchange(entered_, false)) return;
    const auto found = queues.by_key.find(key_);
    std::list<Place>& queue = found->second;
    const bool had_turn = queue.front().first == this;
    queue.erase(std::ranges::find(queue, this, &Place::first));
    if (queue.empty()) {
      queues.by_key.erase(found);
    } else if (had_turn) {
      next = queue.front().second;
    }
  }
  if (next) Call(std::move(next));
}

}  // namespace network_services::certificate_revocation_checker
