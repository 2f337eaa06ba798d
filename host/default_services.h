// The services that components expect of a host and that the kit supplies.
#pragma once

#include <atomic>
#include <deque>
#include <mutex>
#include <set>
#include <span>
#include <vector>

#include <oxu/runtime/implements.h>
#include <oxu/runtime/services.h>

namespace oxu::host {

class FeatureFlags;
class Host;

struct DefaultService {
  iid_t interfaces[4];  // those under which it is found; the rest is 0
  ObjectPtr<IObject> (*make)(const Host& host);
  std::uint32_t key = 0;
};

// What the kit supplies, and the flags that it turns on: both in wiring.cpp.
std::span<const DefaultService> DefaultServiceTable();
void SetDefaultFlags(FeatureFlags& flags);

// Makes each service once, when it is first looked for. What it needs is thereby made before it,
// and ended after it.
class DefaultServices : public Implements<IServiceLocator> {
 public:
  explicit DefaultServices(const Host& host);

  // A service that can't be made answers why, and is tried again next time. One that is looked for
  // by its own making is not there.
  result_t GetInterface(iid_t id, std::uint32_t key, void** out) override;

  void Withhold(iid_t id);

  // Shuts the services down and lets them go, the latest first. None is made afterwards.
  void Close();

 private:
  struct Slot {
    explicit Slot(const DefaultService& service) : service(service) {}

    const DefaultService& service;
    std::recursive_mutex mutex = {};  // held while it is made
    bool making = false;
    ObjectPtr<IObject> instance = {};
  };

  Slot* Find(iid_t id, std::uint32_t key);
  ObjectPtr<IObject> Instance(Slot& slot);
  Slot* TakeLatest();

  const Host& host_;
  std::deque<Slot> slots_;
  std::atomic<bool> closed_{false};
  std::mutex mutex_;
  std::set<iid_t> withheld_;
  std::vector<Slot*> made_;
};

}  // namespace oxu::host
