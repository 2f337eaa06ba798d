// What all proxies of the older framework's objects are made of.
#pragma once

#include <mutex>
#include <type_traits>

#include <oxu/legacy/object_proxy.h>

#include "legacy/proxies/core/held_object.h"
#include "legacy/proxies/core/properties.h"
#include "legacy/proxies/core/property_table.h"
#include "legacy/varnel/varnel_error.h"
#include "oxu/runtime/object/object.h"
#include "platform/process/identity.h"

namespace oxu::vl_oxu {

// Holds a `Held`, and answers `Interfaces` beside those of all proxies. Unless a class says
// otherwise, its properties are the object's, and those that the object lacks are kept here.
//
// A peer can make several calls at once, so what a peer can reach takes turns: else one call could
// close the object under another.
template <class Held, class... Interfaces>
class LegacyProxy : public ObjectBase,
                    public ImplementsNulling<IVarnelObjectHolder, IVarnelObjectAccess,
                                             IIOProperties, Interfaces...> {
 public:
  explicit LegacyProxy(IServiceLocator* locator) : ObjectBase(locator) {}

  result_t Attach(varnel::cObject* object) override {
    return Run([&] { return held_.Attach(object, true); });
  }
  result_t AttachBorrowed(varnel::cObject* object) override {
    return Run([&] { return held_.Attach(object, false); });
  }
  result_t Detach() override {
    const std::lock_guard lock(mutex_);
    held_.Detach();
    return sOk;
  }
  result_t GetObject(varnel::cObject** object) override {
    *object = this->object();
    return sOk;
  }

  result_t GetObjectForProcess(std::uint32_t process_id, std::uint64_t* address) override {
    if (process_id != platform::CurrentProcessId()) return eNotMatched;
    if (address)
      *address = reinterpret_cast<std::uintptr_t>(static_cast<varnel::cObject*>(object()));
    return sOk;
  }

  result_t GetProperty(std::uint32_t id, variant_t* value) final {
    if (!value) return id == kIoPropertyCloseNow ? eUnspecified : eInvalidArgument;
    return Run([&] { return Get(id, value); });
  }
  result_t SetProperty(std::uint32_t id, const variant_t* value) final {
    return value ? Run([&] { return Set(id, *value); }) : eInvalidArgument;
  }
  result_t EnumProperties(IPropertyEnumerator** out) override {
    if (!out) return eInvalidArgument;
    return Run([&] { *out = table_.Enumerate(identity(), mutex_).relinquish(); });
  }
  result_t GetPropertyCount(std::uint32_t* count) override {
    if (!count) return eInvalidArgument;
    const std::lock_guard lock(mutex_);
    *count = table_.size();
    return sOk;
  }

  // For the creator: after a success the object is this proxy's, and no longer the holder's.
  result_t Adopt(VarnelObjectHolder<Held>& object, IObject* parent, IoPin pin = {}) {
    const result_t result = Attach(object.get());
    if (Failed(result)) return result;
    (void)object.relinquish();
    held_.SetParent(ObjectPtr<IObject>(parent), std::move(pin));
    return result;
  }

  IObject* identity() { return static_cast<IVarnelObjectHolder*>(this); }
  Held* object() const {
    const std::lock_guard lock(mutex_);
    return static_cast<Held*>(held_.get());
  }

 protected:
  // IIOProperties, with the freedom to raise.
  virtual result_t Get(std::uint32_t id, variant_t* value) {
    const result_t result = ReadHeld(id, value);
    return result == varnel::errPROPERTY_NOT_FOUND ? table_.Get(id, value) : result;
  }
  virtual result_t Set(std::uint32_t id, const variant_t& value) {
    // These are objects that get called.
    if (id == pgWRAPPED_SOURCE || id == kIoPropertyInnerObject || id == varnel::pgSERVICE_LOCATOR) {
      return eAccessDenied;
    }
    const result_t result = WriteHeld(id, value);
    if (result != varnel::errPROPERTY_NOT_FOUND) return result;
    table_.Set(id, value);
    return sOk;
  }

  // The object's own properties, in our bits where the frameworks differ.
  virtual result_t ReadHeld(std::uint32_t id, variant_t* value) {
    return object() ? ReadProperty(*object(), id, value) : ePlatform;
  }
  virtual result_t WriteHeld(std::uint32_t id, const variant_t& value) {
    return object() ? WriteProperty(*object(), id, value) : ePlatform;
  }

  // Calls an operation of the object, and maps its code.
  template <class Operation, class... Arguments>
  result_t Forward(Operation operation, Arguments... arguments) {
    const std::lock_guard lock(mutex_);
    return object() ? VarnelErrorToOxuResult((object()->*operation)(arguments...)) : ePlatform;
  }

  template <class Operation>
  result_t Run(Operation operation) {
    const std::lock_guard lock(mutex_);
    return Guarded(tracer(), nullptr, operation);
  }

  [[nodiscard]] auto TakeTurn() const { return std::lock_guard(mutex_); }

  HeldObject& held() { return held_; }
  PropertyTable& table() { return table_; }

 private:
  mutable std::recursive_mutex mutex_;
  HeldObject held_{std::is_same_v<Held, varnel::cIO>};
  PropertyTable table_;
};

// Adds IParentHolder's operations to a proxy that lists that interface.
template <class Proxy>
class WithParentHolder : public Proxy {
 public:
  using Proxy::Proxy;

  IObject* GetParent() override { return this->held().parent(); }
  void SetParent(IObject* parent) override {
    this->held().SetParent(ObjectPtr<IObject>::Adopt(parent));
  }
};

}  // namespace oxu::vl_oxu
