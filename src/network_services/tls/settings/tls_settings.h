// A client's TLS policy, converted once into what its connections need.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include <openssl/types.h>

#include <oxu/network_services/tls/tls_config.h>

#include "openssl/module_ref.h"
#include "oxu/runtime/trace/trace_stream.h"

namespace network_services {

// As the caller gives it; the ranges need only outlive the conversion.
struct TlsOptions {
  TlsConfig config = {};
  oxu::range_t<const CertificateBlob*> ca_certificates = {};
  std::uint32_t strategy = kUseCaCertificates;  // ServerAuthenticationStrategy
  bool skip_host_name_check = false;
  bool allows_tls10 = false;           // where the configuration's lowest version is kTls10
  oxu::byte_range_t purpose_oid = {};  // DER; an extended key usage that the server must have
  std::optional<ClientCertificateAuth> client_certificate = {};
};

// Owns all that it holds. Connections on any thread share a constant one.
struct TlsSettings {
  // Raises eInvalidArgument for a suite or a certificate, eNotSupported for a signature algorithm,
  // and what CryptoSslModuleRef raises.
  TlsSettings(oxu::TracerRef tracer, const TlsOptions& options);

  // The caller has opted out of all trust: neither the chain nor the name is judged.
  bool AcceptsAnyServer() const {
    return strategy == kDontUseCaCertificates && ca_certificates.empty();
  }

  oxu::CryptoSslModuleRef module;
  TlsConfig config;
  std::uint32_t strategy;
  bool skip_host_name_check;
  bool allows_tls10;
  oxu::bytes_t purpose_oid;
  std::optional<ClientCertificateAuth> client_certificate;

  std::vector<int> signature_algorithms;  // NIDs
  std::string curves_list;
  std::vector<std::shared_ptr<X509>> ca_certificates;
  std::string cipher_list;

  std::string digest;  // of all the above as it was made; see policy_digest.h
};

oxu::TraceStream& operator<<(oxu::TraceStream& stream, const TlsSettings& settings);

}  // namespace network_services
