// The way from a node of the registry storage to its key, for the module's own classes.
#pragma once

#include <oxu/runtime/object.h>

#include "platform/key_tree/key_tree.h"

namespace oxu {

struct IKeyHolder : Interface<0x5C0F3A21> {
  virtual const platform::Key& key() const = 0;
};

}  // namespace oxu
