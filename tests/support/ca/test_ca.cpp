/*
 * Makes keys and X.509 certificates with OpenSSL and writes them as DER, PEM or files. The four
 * public makers lead to one constructor, where the issuer decides who signs and the CA name
 * decides which extensions are set. It fills in the certificate, adds the extensions, signs, and
 * keeps a fresh copy. Each certificate holds its issuer, and ChainPem follows these links. OpenSSL
 * calls go through Check, which turns a failure into an exception.
 */
#include "support/ca/test_ca.h"

#include <atomic>
#include <fstream>
#include <stdexcept>

#include <openssl/err.h>
#include <openssl/pem.h>
#include <openssl/x509v3.h>

namespace oxu {
namespace {

// The reason is the oldest error in this thread's OpenSSL queue. If the queue is empty or the
// error has no text, the message ends with "failed".
void Check(bool done, const std::string& what) {
  if (done) return;
  const char* const reason = ERR_reason_error_string(ERR_get_error());
  throw std::runtime_error("Test CA: " + what + ": " + (reason ? reason : "failed"));
}

// Runs a function that writes to a BIO and returns 1 on success, and collects its output in
// memory.
template <class Write>
std::string Written(Write write) {
  const std::unique_ptr<BIO, decltype(&BIO_free)> bio(BIO_new(BIO_s_mem()), BIO_free);
  Check(bio && write(bio.get()) == 1, "writing");
  char* text = nullptr;
  const long length = BIO_get_mem_data(bio.get(), &text);
  // text points into the BIO, so it is copied before the BIO is freed. The length is needed
  // because DER may contain zero bytes.
  return {text, text + length};
}

// {"a", "b"} with "URI:" becomes "URI:a,URI:b". No items give an empty string, which makes
// Extensions leave the entry out.
std::string List(const std::vector<std::string>& items, const std::string& prefix) {
  std::string list;
  for (const std::string& item : items) list += (list.empty() ? "" : ",") + prefix + item;
  return list;
}

std::string AlternativeNames(std::vector<std::string> names) {
  for (std::string& name : names) {
    const bool address =
        name.find(':') != name.npos || name.find_first_not_of("0123456789.") == name.npos;
    name.insert(0, address ? "IP:" : "DNS:");
  }
  return List(names, "");
}

// Those with an empty value are left out.
std::vector<std::pair<std::string, std::string>> Extensions(bool is_ca,
                                                            const CertificateOptions& options) {
  // The order matters for a self-signed certificate: authorityKeyIdentifier is read from the
  // issuer, here the certificate itself, so subjectKeyIdentifier has to be in it already.
  std::vector<std::pair<std::string, std::string>> extensions = {
      {"basicConstraints", is_ca ? "critical,CA:TRUE" : "CA:FALSE"},
      {"keyUsage", is_ca ? "critical,keyCertSign,cRLSign,digitalSignature"
                         : "critical,digitalSignature,keyEncipherment"},
      {"subjectKeyIdentifier", "hash"},
      {"authorityKeyIdentifier", "keyid:always"},
      {"subjectAltName", is_ca ? "" : AlternativeNames(options.names)},
      {"extendedKeyUsage", is_ca ? "" : options.extended_key_usage},
      {"authorityInfoAccess", List(options.ocsp_urls, "OCSP;URI:")},
      {"crlDistributionPoints", List(options.crl_urls, "URI:")},
      {"tlsfeature", options.must_staple ? "status_request" : ""},
  };
  for (const auto& given : options.extensions) {
    // A given extension takes the place of the usual one. With an empty value it only removes it,
    // because the empty ones are dropped afterwards.
    std::erase_if(extensions, [&](const auto& usual) { return usual.first == given.first; });
    extensions.push_back(given);
  }
  std::erase_if(extensions, [](const auto& extension) { return extension.second.empty(); });
  return extensions;
}

}  // namespace

// Without an issuer the certificate signs itself. With a ca_name it is a CA of that name. An RSA
// size other than 0 wins over the curve. The issuer is copied, which shares its key and
// certificate, so it stays valid when the caller's object is gone.
TestCertificate::TestCertificate(const TestCertificate* issuer, const std::string* ca_name,
                                 const CertificateOptions& options)
    : key_(options.rsa_bits != 0
               ? EVP_PKEY_Q_keygen(nullptr, nullptr, "RSA", std::size_t{options.rsa_bits})
           : options.curve == "ED25519"
               ? EVP_PKEY_Q_keygen(nullptr, nullptr, "ED25519")
               : EVP_PKEY_Q_keygen(nullptr, nullptr, "EC", options.curve.c_str()),
           EVP_PKEY_free),
      certificate_(X509_new(), X509_free),
      issuer_(issuer ? std::make_shared<TestCertificate>(*issuer) : nullptr) {
  // Counted up before use, so the first certificate gets 0x1001. Being atomic, it gives threads
  // different numbers.
  static std::atomic<long> serial{0x1000};
  Check(key_ && certificate_, "making a key");
  // The parameter hides the method, hence this->. For a self-signed certificate the signer is this
  // object, whose key is ready by now.
  const TestCertificate& signer = this->issuer();
  // Without a CA name and a common name there must be at least one entry in names, as at(0) throws
  // otherwise.
  const std::string name = ca_name                       ? *ca_name
                           : options.common_name.empty() ? options.names.at(0)
                                                         : options.common_name;
  X509* const own = x509();
  // The subject is set before the issuer's name, which a self-signed certificate copies from it.
  // Times are seconds from now: the default not_before of 24 hours ago is -86400.
  Check(X509_set_version(own, X509_VERSION_3) &&
            ASN1_INTEGER_set(X509_get_serialNumber(own), ++serial) &&
            X509_gmtime_adj(X509_getm_notBefore(own), options.not_before.count()) &&
            X509_gmtime_adj(X509_getm_notAfter(own), options.not_after.count()) &&
            X509_NAME_add_entry_by_txt(X509_get_subject_name(own), "CN", MBSTRING_UTF8,
                                       reinterpret_cast<const unsigned char*>(name.c_str()), -1, -1,
                                       0) &&
            X509_set_issuer_name(own, X509_get_subject_name(signer.x509())) &&
            X509_set_pubkey(own, key()),
        name);

  X509V3_CTX context{};
  // The extensions take the key identifiers from these two certificates, so the public key has to
  // be set before.
  X509V3_set_ctx(&context, signer.x509(), own, nullptr, nullptr, 0);
  for (const auto& [kind, value] : Extensions(ca_name != nullptr, options)) {
    const std::unique_ptr<X509_EXTENSION, decltype(&X509_EXTENSION_free)> extension(
        X509V3_EXT_nconf(nullptr, &context, kind.c_str(), value.c_str()), X509_EXTENSION_free);
    Check(extension && X509_add_ext(own, extension.get(), -1), kind);
  }
  // The signature covers all that was set above, so nothing may be changed after it.
  Check(X509_sign(own, signer.key(), EVP_get_digestbyname(options.digest.c_str())) > 0, "signing");

  // Read anew: making it has left behind what OpenSSL remembered of the unfinished one.
  certificate_.reset(X509_dup(own), X509_free);
}

// The pointer to the name makes it a CA, the missing issuer makes it self-signed.
TestCertificate TestCertificate::Root(const std::string& name, const CertificateOptions& options) {
  return {nullptr, &name, options};
}

// Neither a CA nor issued by one: the names go into the certificate and its own key signs it.
TestCertificate TestCertificate::SelfSigned(const CertificateOptions& options) {
  return {nullptr, nullptr, options};
}

TestCertificate TestCertificate::IssueCa(const std::string& name,
                                         const CertificateOptions& options) const {
  return {this, &name, options};
}

TestCertificate TestCertificate::Issue(const CertificateOptions& options) const {
  return {this, nullptr, options};
}

std::vector<std::uint8_t> TestCertificate::Der() const {
  const std::string der = Written([&](BIO* bio) { return i2d_X509_bio(bio, x509()); });
  return {der.begin(), der.end()};
}

std::string TestCertificate::Pem() const {
  return Written([&](BIO* bio) { return PEM_write_bio_X509(bio, x509()); });
}

std::string TestCertificate::KeyPem() const {
  return Written([&](BIO* bio) {
    // Without a cipher the key is written unencrypted, so a server can load it with no password.
    return PEM_write_bio_PrivateKey(bio, key(), nullptr, nullptr, 0, nullptr, nullptr);
  });
}

// For a server below an intermediate below a root this gives the server and the intermediate. A
// self-signed certificate is its own issuer and gives just itself.
std::string TestCertificate::ChainPem() const {
  return issuer().is_self_signed() ? Pem() : Pem() + issuer().ChainPem();
}

TestCertificate::Files TestCertificate::WriteFiles(const std::filesystem::path& folder,
                                                   const std::string& name) const {
  const Files files{folder / (name + ".pem"), folder / (name + ".key")};
  for (const auto& [path, text] : {std::pair(files.chain, ChainPem()), {files.key, KeyPem()}}) {
    // Flushed before the check, so that a failed write is noticed here and not lost in the
    // destructor.
    Check(static_cast<bool>(std::ofstream(path) << text << std::flush), path);
    permissions(path, std::filesystem::perms::others_read, std::filesystem::perm_options::add);
  }
  return files;
}

}  // namespace oxu
