// As whom a session takes part in its handshake. Both functions trace the session's creation, and
// raise CheckFailedException when the package has no credentials.
#pragma once

#include <optional>

#include "network_services/secure_transport/sspi/packages.h"

namespace oxu::secure_transport {

platform::SecurityCredentials AcquireServerCredentials(TracerRef tracer,
                                                       const PackageInfo& package);

// Those of `user`, else the calling thread's. Raises CheckResultFailedException when the locator
// has no IMemoryCryptor.
platform::SecurityCredentials AcquireClientCredentials(IServiceLocator* locator, TracerRef tracer,
                                                       const PackageInfo& package,
                                                       const optional_t<Credentials>& user);

// Brings the thread back to the user that it acted for when this was made. A thread that can't get
// rid of a foreign identity must not go on to other work: that ends the process.
class ThreadUserRestorer {
 public:
  ThreadUserRestorer() = default;
  ThreadUserRestorer(const ThreadUserRestorer&) = delete;
  ~ThreadUserRestorer();

 private:
  const std::optional<platform::UserIdentity> former_ = platform::ImpersonatedUser();
};

}  // namespace oxu::secure_transport
