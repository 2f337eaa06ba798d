// The locators that the root service locator asks in its turn.
#pragma once

#include <memory>
#include <vector>

#include <oxu/runtime/object.h>
#include <oxu/runtime/services.h>
#include <oxu/services/root_locator.h>

#include "platform/threads/critical_section.h"

namespace oxu {

// A part of the root service locator: whoever holds it holds that.
class ServiceProviders final : public IServiceProviderRegistry {
 public:
  explicit ServiceProviders(IObject& locator) : locator_(locator) {}

  std::uint32_t AddRef() override { return locator_.AddRef(); }
  std::uint32_t Release() override { return locator_.Release(); }
  result_t QueryInterface(iid_t id, void** out) override {
    return locator_.QueryInterface(id, out);
  }

  result_t RegisterProvider(IServiceLocator* provider) override;
  result_t UnregisterProvider(IServiceLocator* provider) override;

  // The first answer but eNoInterface; that one when there is none. Raises nothing, and needs no
  // memory.
  result_t Ask(iid_t id, std::uint32_t key, void** out);

  void RefuseNew();
  // Lets all providers go, and refuses whatever else is asked of the registry.
  void Close();

 private:
  using List = std::vector<ObjectPtr<IServiceLocator>>;
  enum class State { kOpen, kRefusesNew, kClosed };

  IObject& locator_;
  platform::FairSlimLock lock_;  // never held while a provider is called
  State state_ = State::kOpen;
  std::shared_ptr<const List> list_;  // lookups go on with the one that they have
};

}  // namespace oxu
