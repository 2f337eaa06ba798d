// Certificates for tests, made in the process.
//
//   const auto root = TestCertificate::Root();
//   const auto server = root.IssueCa("Intermediate").Issue({.names = {"example.test"}});
//   Serve(server.ChainPem(), server.KeyPem());
//   Trust(root.Pem());
//
// It calls the linked OpenSSL, so it needs no CryptoSslModuleRef. Failures raise
// std::runtime_error.
#pragma once

#include <chrono>
#include <cstdint>
#include <filesystem>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include <openssl/types.h>

namespace oxu {

struct CertificateOptions {
  // Host names and addresses. The first is also the common name, unless that is given.
  std::vector<std::string> names = {"localhost", "127.0.0.1", "::1"};
  std::string common_name = {};
  std::string curve = "P-256";
  unsigned rsa_bits = 0;          // not 0: an RSA key in place of the curve's, which takes long
  std::string digest = "SHA256";  // of the issuer's signature; empty for an issuer with ED25519
  // From now.
  std::chrono::seconds not_before = -std::chrono::hours(24);
  std::chrono::seconds not_after = std::chrono::hours(24 * 30);
  std::vector<std::string> ocsp_urls = {};
  std::vector<std::string> crl_urls = {};
  bool must_staple = false;
  std::string extended_key_usage = "serverAuth,clientAuth";  // empty for none; a CA gets none
  // More, or others in place of the usual ones, as OpenSSL's configuration files write them:
  // {"nameConstraints", "permitted;DNS:a.test"}.
  std::vector<std::pair<std::string, std::string>> extensions = {};
};

// A certificate with its key and its issuers. Copies are cheap, and any thread may use them.
class TestCertificate {
 public:
  static TestCertificate Root(const std::string& name = "Test root",
                              const CertificateOptions& options = {});
  static TestCertificate SelfSigned(const CertificateOptions& options = {});

  TestCertificate IssueCa(const std::string& name, const CertificateOptions& options = {}) const;
  TestCertificate Issue(const CertificateOptions& options = {}) const;

  X509* x509() const { return certificate_.get(); }
  EVP_PKEY* key() const { return key_.get(); }
  const TestCertificate& issuer() const { return issuer_ ? *issuer_ : *this; }
  bool is_self_signed() const { return !issuer_; }

  std::vector<std::uint8_t> Der() const;
  std::string Pem() const;
  std::string KeyPem() const;
  // What a server sends: this one and its issuers, without the root.
  std::string ChainPem() const;

  struct Files {
    std::filesystem::path chain;
    std::filesystem::path key;
  };
  // "NAME.pem" and "NAME.key", which every user may read: servers drop their rights.
  Files WriteFiles(const std::filesystem::path& folder, const std::string& name) const;

 private:
  TestCertificate(const TestCertificate* issuer, const std::string* ca_name,
                  const CertificateOptions& options);

  std::shared_ptr<EVP_PKEY> key_;
  std::shared_ptr<X509> certificate_;
  std::shared_ptr<const TestCertificate> issuer_;
};

}  // namespace oxu
