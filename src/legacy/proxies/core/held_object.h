// The older framework's object in the hands of a proxy.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "legacy/varnel/varnel_object_holder.h"

namespace oxu::vl_oxu {

// Keeps an IO open whatever becomes of its proxies: closing it would end all that was made over it.
using IoPin = std::vector<std::shared_ptr<const void>>;

// The IO at an address that somebody names, if a proxy of this module holds one there; else null.
// Any thread may ask.
varnel::cIO* PinHeldIo(std::uint64_t address, IoPin* pin);

// At its end an object that it owns is closed, and then the parent is released.
class HeldObject {
 public:
  explicit HeldObject(bool is_io) : is_io_(is_io) {}
  HeldObject(const HeldObject&) = delete;
  ~HeldObject() { Unlist(); }

  varnel::cObject* get() const { return tenancy_->object.get(); }

  result_t Attach(varnel::cObject* object, bool owned);
  void Detach();

  // Lets the object go, however often it was attached, and closes it unless it is borrowed. One
  // that is pinned is closed with its last pin. Answers the close's code.
  varnel::tERROR CloseNow();

  IObject* parent() const { return tenancy_->parent.get(); }
  void SetParent(ObjectPtr<IObject> parent, IoPin pin = {});

 private:
  friend varnel::cIO* PinHeldIo(std::uint64_t address, IoPin* pin);

  // What a pin shares.
  struct Tenancy {
    ObjectPtr<IObject> parent = {};
    IoPin pin = {};
    VarnelObjectHolder<> object = {};
  };
  struct Register;

  static Register& HeldIos();
  void Unlist();

  const bool is_io_;
  std::shared_ptr<Tenancy> tenancy_ = std::make_shared<Tenancy>();
  std::uint32_t attach_count_ = 0;
};

}  // namespace oxu::vl_oxu
