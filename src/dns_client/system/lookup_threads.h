// The threads on which the system's resolver blocks. They belong to no client, for a client must be
// able to end while a lookup can't: there are some only while there are lookups, and each counts as
// a living object of the module.
#pragma once

#include <memory>

namespace dns_client {

// None of the operations raises.
class Lookup {
 public:
  virtual ~Lookup() = default;

  virtual bool IsAbandoned() const = 0;  // on any thread
  virtual void Perform() = 0;            // left out for one that is abandoned before its turn
  virtual void Deliver() = 0;
};

// Raises an exception when the lookup can't get a thread.
void StartLookup(std::shared_ptr<Lookup> lookup);

// Call it when a lookup has been abandoned: it gives its turn to the next that waits for one.
void OnLookupAbandoned();

}  // namespace dns_client
