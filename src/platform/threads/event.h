// A flag that threads wait for.
#pragma once

#include "platform/threads/waitable.h"

namespace oxu::platform {

class Event final : public Waitable {
 public:
  // An automatic event lets one wait pass and is reset by it; a manual one lets all waits pass
  // until Reset.
  enum Kind { kAutoReset, kManualReset };

  explicit Event(Kind kind) : Waitable(kind == kAutoReset ? Signal::kUsedUp : Signal::kStays, 0) {}

  // Setting a set event changes nothing.
  void Set() { Give(1, 1); }
  void Reset() { Clear(); }
};

}  // namespace oxu::platform
