// A CRL as it lies in a stream, before anything in it is believed.
#pragma once

#include <memory>
#include <span>

#include <oxu/runtime/io.h>

#include "network_services/revocation/x509/certificate_text.h"
#include "openssl/io_bio.h"

namespace network_services::certificate_revocation_checker {

// Decoded, the entries take many times their size, and a list comes by plain HTTP: anyone on the
// way can send it. So the signature is checked over the bytes first. Only the few fields around the
// entries are read for that.
class CrlSource {
 public:
  // Raises CheckFailedException when the stream doesn't begin with a CRL, and what the stream
  // answers.
  explicit CrlSource(ObjectPtr<IIO> stream);

  const X509_NAME* issuer() const { return issuer_.get(); }
  const ASN1_TIME* last_update() const { return last_update_.get(); }
  const ASN1_TIME* next_update() const { return next_update_.get(); }  // may be null

  // Whether the key has signed it.
  bool VerifySignature(EVP_PKEY* key) const;

  // Lets go of the stream, unless it fails: null, with OpenSSL's error in its queue.
  openssl::X509CrlPtr Decode(const openssl::IoBioMethod& method);

 private:
  using Algorithm = Handle<X509_ALGOR, X509_ALGOR_free>;
  using Time = Handle<ASN1_TIME, ASN1_STRING_free>;

  std::size_t Read(std::uint64_t position, std::span<std::uint8_t> buffer) const;
  void ReadFieldsBeforeEntries(std::span<const std::uint8_t> fields);
  bool VerifyWithDigest(EVP_MD_CTX* context) const;
  bool VerifyAtOnce(EVP_MD_CTX* context) const;

  ObjectPtr<IIO> stream_;
  std::uint64_t signed_begin_ = 0;
  std::uint64_t signed_size_ = 0;
  Algorithm inner_algorithm_;
  Handle<X509_NAME, X509_NAME_free> issuer_;
  Time last_update_;
  Time next_update_;
  Algorithm algorithm_;
  Handle<ASN1_BIT_STRING, ASN1_STRING_free> signature_;
};

}  // namespace network_services::certificate_revocation_checker
