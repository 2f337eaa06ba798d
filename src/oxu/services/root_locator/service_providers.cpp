#include "oxu/services/root_locator/service_providers.h"

#include <algorithm>
#include <mutex>
#include <shared_mutex>
#include <utility>

#include <oxu/runtime/exception.h>

#include "oxu/runtime/trace/boundary.h"

namespace oxu {

result_t ServiceProviders::RegisterProvider(IServiceLocator* provider) {
  return Guarded([&] {
    if (!provider) ThrowCheckFailed();
    std::shared_ptr<const List> former;  // outlives the lock
    const std::lock_guard guard(lock_);
    if (state_ != State::kOpen) return eInvalidState;
    List list = list_ ? *list_ : List();
    if (std::ranges::find(list, provider, &List::value_type::get) != list.end()) {
      return eAlreadyDone;
    }
    list.emplace_back(provider);
    former = std::exchange(list_, std::make_shared<const List>(std::move(list)));
    return sOk;
  });
}

result_t ServiceProviders::UnregisterProvider(IServiceLocator* provider) {
  return Guarded([&] {
    if (!provider) ThrowCheckFailed();
    std::shared_ptr<const List> former;  // outlives the lock
    const std::lock_guard guard(lock_);
    if (state_ == State::kClosed) return eInvalidState;
    List list = list_ ? *list_ : List();
    if (std::erase_if(list, [&](const auto& held) { return held.get() == provider; }) == 0) {
      return eNotFound;
    }
    former = std::exchange(list_, std::make_shared<const List>(std::move(list)));
    return sOk;
  });
}

result_t ServiceProviders::Ask(iid_t id, std::uint32_t key, void** out) {
  std::shared_ptr<const List> list;
  {
    const std::shared_lock guard(lock_);
    list = list_;
  }
  if (!list) return eNoInterface;
  for (const auto& provider : *list) {
    const result_t result = provider->GetInterface(id, key, out);
    if (result != eNoInterface) return result;
  }
  return eNoInterface;
}

void ServiceProviders::RefuseNew() {
  const std::lock_guard guard(lock_);
  state_ = State::kRefusesNew;
}

void ServiceProviders::Close() {
  std::shared_ptr<const List> released;  // outlives the lock
  const std::lock_guard guard(lock_);
  state_ = State::kClosed;
  released.swap(list_);
}

}  // namespace oxu
