// Where components hand in described records for a host's statistics. The host may be without it.
#pragma once

#include <oxu/runtime/object.h>
#include <oxu/runtime/value/any.h>
#include <oxu/runtime/value/range.h>

namespace oxu {

struct IStatisticsSender : Interface<IObject::Id> {
  virtual result_t Reserved() = 0;
  virtual result_t Send(const anyptr_view_t* record) = 0;
};

struct IStatisticsSendChecker : Interface<0xF0605C1A> {
  // `name` is the record's serid, as in "0xa38e5722". Exactly sOk, with a sender, asks for it.
  virtual result_t NeedToSend(range_t<const char16_t*> name, IStatisticsSender** sender) = 0;
};

}  // namespace oxu
