// Clients for DNS over HTTPS (RFC 8484), one for each server.
#pragma once

#include "dns_client/alternative/alternative_resolver.h"

namespace dns_client {

class DohRevocationSource;

class DohResolverFactory {
 public:
  DohResolverFactory(oxu::IServiceLocator* locator, oxu::ITracer* tracer,
                     std::shared_ptr<oxu::IIoContextProvider> io);

  // The client finds its server through the system's resolver, never through this module's, which
  // may be the one that is asking. Raises eInvalidArgument for a URL that is not "https://".
  std::shared_ptr<IAlternativeResolver> Create(const DohServerEntry& server) const;

 private:
  const oxu::ObjectPtr<oxu::IServiceLocator> locator_;
  const oxu::ObjectPtr<oxu::ITracer> tracer_;
  const std::shared_ptr<oxu::IIoContextProvider> io_;
  const std::shared_ptr<DohRevocationSource> revocation_;
};

inline bool IsDohAddress(oxu::string_view_t address) {
  return oxu::text::StartsWithIgnoreCaseAscii(address, "https://");
}

}  // namespace dns_client
