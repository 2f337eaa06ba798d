// Services by interface and class id.
#pragma once

#include <map>
#include <utility>

#include <oxu/runtime/implements.h>
#include <oxu/services/root_locator.h>

#include "platform/threads/critical_section.h"

namespace oxu {

// A part of the root service locator, which lives as long as that does: it is not counted.
class ServiceTable final : public ImplementsNulling<IServiceTable, IServiceLocator> {
 public:
  std::uint32_t AddRef() override { return 1; }
  std::uint32_t Release() override { return 1; }

  result_t RegisterService(clsid_t id, range_t<const iid_t*> interfaces,
                           IObject* instance) override;
  result_t UnregisterService(clsid_t id) override;

  // With key 0 also answers for the table's own interfaces.
  result_t GetInterface(iid_t id, std::uint32_t key, void** out) override;

  // Among the services alone; eNoInterface, with a null `*out`, when there is none.
  result_t Find(iid_t id, std::uint32_t key, void** out);

  // Lets all services go, and takes no more.
  void Close();

 private:
  using Services = std::map<std::pair<iid_t, clsid_t>, ObjectPtr<IObject>>;

  Services::const_iterator FindClass(clsid_t id) const;
  ObjectPtr<IObject> FindInstance(iid_t id, std::uint32_t key);

  platform::FairSlimLock lock_;  // never held while a service is called
  Services services_;
  bool closed_ = false;
};

}  // namespace oxu
