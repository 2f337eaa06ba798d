// From a caller's configuration to the settings of the stack.
#pragma once

#include <vector>

#include "network_services/asio_client/client/http_client_settings.h"
#include "network_services/asio_wrapper/client_environment.h"

namespace network_services::http_client {

// CA certificates with bytes of their own.
class CaCertificateList {
 public:
  void Add(oxu::byte_range_t data, std::uint32_t type);

  // Adds those of the host's ITestRootCertificateProvider, if it has one.
  void AddTestRoots(oxu::IServiceLocator* locator, oxu::ITracer* tracer);

  bool empty() const { return entries_.empty(); }
  // They point into this list.
  std::vector<CertificateBlob> GetBlobs() const;

 private:
  struct Entry {
    oxu::bytes_t data;
    std::uint32_t type;
  };

  std::vector<Entry> entries_;
};

struct ConvertedConfig {
  // Without the certificates and the caller's objects. The purpose points into the configuration.
  network_casablanca::HttpClientSettings settings;
  CaCertificateList caCertificates;
  bool strictTlsDisabled = false;
};

// Raises eInvalidArgument for a strategy that is unknown, or lacks the certificates that it needs.
ConvertedConfig ConvertClientConfig(const ClientEnvironment& environment, oxu::ITracer* tracer,
                                    const HttpClientConfig& config);

network_casablanca::ConnectionPoolSettings GetPoolSettings(
    const HttpClientFactorySettings& factory);

}  // namespace network_services::http_client
