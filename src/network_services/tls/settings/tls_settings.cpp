/*
 * Turns the caller's options into an owned policy, then takes a digest of the result. The lists
 * are converted from the configuration as the members are built, and the digest is taken last
 * because it reads nearly all of them. It describes the policy as made, so a member changed later
 * would no longer match it.
 */
#include "network_services/tls/settings/tls_settings.h"

#include "network_services/tls/certificates/parse.h"
#include "network_services/tls/settings/cipher_names.h"
#include "network_services/tls/settings/policy_digest.h"

namespace network_services {
namespace {

// A new setting that sways the verdict belongs in here too, or sessions kept under one policy
// would be found under another.
std::string DigestOf(const TlsSettings& settings) {
  const TlsConfig& config = settings.config;
  PolicyDigest digest;
  digest << config.certificateRsaPublicKeySize << config.certificateECDSAPublicKeySize
         << config.supportedTlsVersion << config.checkCertificateRevocation << settings.strategy
         << settings.skip_host_name_check << settings.allows_tls10 << settings.purpose_oid
         << settings.cipher_list << settings.curves_list << settings.signature_algorithms.size();
  // The count written ahead of the list marks where it ends, so a number can't pass for part of
  // what follows.
  for (const int nid : settings.signature_algorithms) digest << nid;
  digest << settings.ca_certificates.size();
  for (const auto& certificate : settings.ca_certificates) {
    digest << EncodeCertificate(certificate.get());
  }
  // The key too: a session proves its possession to the server, and a certificate is public.
  if (const auto& client = settings.client_certificate) {
    digest << client->certificate << client->encryptedPrivateKey;
  }
  return digest.Finish();
}

}  // namespace

// Members are built in the order of the header, not of this list: module comes first, as OpenSSL
// is needed from here on, and config must stay ahead of those that read it. With a higher lowest
// version allows_tls10 becomes false, and the digest equals that of a policy that never asked for
// it.
TlsSettings::TlsSettings(oxu::TracerRef tracer, const TlsOptions& options)
    : config(options.config),
      strategy(options.strategy),
      skip_host_name_check(options.skip_host_name_check),
      allows_tls10(options.allows_tls10 && config.supportedTlsVersion == kTls10),
      purpose_oid(options.purpose_oid.begin(), options.purpose_oid.end()),
      client_certificate(options.client_certificate),
      signature_algorithms(ConvertSignatureAlgorithms(config.serverCertificateSignatureAlgorithms)),
      curves_list(MakeCurvesList(config.cypherSuites)),
      ca_certificates(ConvertCertificateBlobs(tracer, options.ca_certificates)),
      cipher_list(MakeCipherList(config.cypherSuites)) {
  digest = DigestOf(*this);
}

oxu::TraceStream& operator<<(oxu::TraceStream& stream, const TlsSettings& settings) {
  const TlsConfig& config = settings.config;
  return stream << " cypherList '" << settings.cipher_list << "'; curvesList '"
                << settings.curves_list << "'; signatureAlgorithms "
                << settings.signature_algorithms.size() << "; certificateRsaPublicKeySize "
                << config.certificateRsaPublicKeySize << "; certificateECDSAPublicKeySize "
                << config.certificateECDSAPublicKeySize << "; supportedTlsVersion "
                << config.supportedTlsVersion << "; checkCertificateRevocation "
                << config.checkCertificateRevocation;
}

}  // namespace network_services
