#include "legacy/proxies/core/held_object.h"

#include <algorithm>
#include <map>
#include <mutex>

#include "platform/process/process_wide.h"

namespace oxu::vl_oxu {
namespace {

std::uint64_t AddressOf(const varnel::cObject* object) {
  return reinterpret_cast<std::uintptr_t>(object);
}

// A forked process keeps what is held, but not who had it locked.
struct RegisterLock : std::mutex {};

}  // namespace

struct HeldObject::Register : std::multimap<std::uint64_t, std::shared_ptr<Tenancy>> {};

// Never destroyed: a host may release its proxies while the process ends.
HeldObject::Register& HeldObject::HeldIos() {
  static Register* const ios = new Register;
  return *ios;
}

varnel::cIO* PinHeldIo(std::uint64_t address, IoPin* pin) {
  HeldObject::Register& ios = HeldObject::HeldIos();
  const std::lock_guard lock(platform::ProcessWide<RegisterLock>());
  const auto [first, last] = ios.equal_range(address);
  if (first == last) return nullptr;
  for (auto entry = first; entry != last; ++entry) pin->push_back(entry->second);
  return static_cast<varnel::cIO*>(first->second->object.get());
}

result_t HeldObject::Attach(varnel::cObject* object, bool owned) {
  if (!object || (get() && get() != object)) return eInvalidArgument;
  if (!get()) {
    std::unique_lock<std::mutex> lock;
    if (is_io_) {
      lock = std::unique_lock<std::mutex>(platform::ProcessWide<RegisterLock>());
      HeldIos().emplace(AddressOf(object), tenancy_);
    }
    tenancy_->object = {object, owned};
  }
  ++attach_count_;
  return sOk;
}

void HeldObject::Detach() {
  if (attach_count_ == 0 || --attach_count_ != 0) return;
  Unlist();
  (void)tenancy_->object.relinquish();
}

varnel::tERROR HeldObject::CloseNow() {
  auto next = std::make_shared<Tenancy>(Tenancy{.parent = tenancy_->parent});
  Unlist();
  attach_count_ = 0;
  const std::shared_ptr<Tenancy> ended = std::exchange(tenancy_, std::move(next));
  return ended.use_count() == 1 ? ended->object.Close() : varnel::errOK;
}

void HeldObject::SetParent(ObjectPtr<IObject> parent, IoPin pin) {
  tenancy_->pin = std::move(pin);
  tenancy_->parent = std::move(parent);
}

void HeldObject::Unlist() {
  if (!is_io_ || !get()) return;
  Register& ios = HeldIos();
  const std::lock_guard lock(platform::ProcessWide<RegisterLock>());
  const auto [first, last] = ios.equal_range(AddressOf(get()));
  ios.erase(std::find_if(first, last, [&](const auto& entry) { return entry.second == tenancy_; }));
}

}  // namespace oxu::vl_oxu
