/*
 * Turns DER and PEM into certificate objects and a certificate back into DER. A list of blobs is
 * converted in order, with each blob going to the DER or the PEM parser by its type, and one bad
 * blob makes the whole conversion raise. PEM text is copied into a memory BIO that serves as the
 * reading position from one certificate to the next.
 */
#include "network_services/tls/certificates/parse.h"

#include <climits>
#include <string>

#include <oxu/runtime/exception.h>
#include <oxu/runtime/text/hex_text.h>

#include "network_services/tls/certificates/trace.h"

namespace network_services {
namespace {

using oxu::Trace;

[[noreturn]] void ThrowInvalid(const std::string& message,
                               oxu::SourcePosition at = oxu::SourcePosition::Here()) {
  oxu::ThrowCheckResultFailedWithMessage(oxu::eInvalidArgument, message, at);
}

class PemReader {
 public:
  explicit PemReader(oxu::byte_range_t pem) : bio_(BIO_new(BIO_s_mem())) {
    const auto size = static_cast<int>(pem.size());
    // BIO_write takes an int, so the size is tested before the call; a size above INT_MAX would
    // have been mangled by the cast.
    if (!bio_ || pem.size() > INT_MAX || BIO_write(bio_.get(), pem.data(), size) != size) {
      oxu::ThrowCheckFailedWithMessage("bio write failed");
    }
  }

  // Null after the last one. Raises when there is not even one.
  X509Ptr Next() {
    // Reading past the last certificate puts an error in OpenSSL's queue, although it is the
    // normal end here.
    const oxu::openssl::ErrorScope end_of_text;
    X509Ptr certificate(PEM_read_bio_X509(bio_.get(), nullptr, RefusePassword, nullptr));
    // Only the first read may not come back empty; later on, null ends the caller's loop.
    if (!certificate && !found_) ThrowInvalid("Found 0 pem certificates in blob range!");
    found_ = true;
    return certificate;
  }

 private:
  oxu::openssl::BioPtr bio_;
  bool found_ = false;
};

}  // namespace

X509Ptr ParseDerCertificate(oxu::TracerRef tracer, oxu::byte_range_t der) {
  const oxu::openssl::ErrorScope errors;
  // d2i_X509 moves this pointer past what it has read, which is how leftover bytes are noticed.
  const std::uint8_t* end = der.data();
  X509Ptr certificate(d2i_X509(nullptr, &end, static_cast<long>(der.size())));
  if (!certificate) {
    Trace(tracer, oxu::kTraceError) << " Certificate parse error: " << TraceSslError{};
    if (Trace line(tracer, oxu::kTraceDebug); line.stream()) {
      *line.stream() << " Bad certificate data:\n" << oxu::text::BytesToHex(der.data(), der.size());
    }
    ThrowInvalid(" cert parse error " + std::to_string(ERR_peek_error()));
  }
  // A certificate of 1000 bytes in a range of 1002 raises with a count of 2.
  if (end != der.end()) {
    ThrowInvalid(": cert parse failure: extra trailing bytes are present, count = " +
                 std::to_string(der.end() - end));
  }
  return certificate;
}

void ParsePemCertificates(oxu::TracerRef tracer, oxu::byte_range_t pem,
                          Certificates& certificates) {
  PemReader reader(pem);
  for (std::size_t index = 0; X509Ptr certificate = reader.Next(); ++index) {
    Trace(tracer, oxu::kTraceNotable)
        << " Found pem #" << index << ": " << TraceCertSubjectIssuer{certificate.get()} << ": "
        << TraceCertificatePem{certificate.get()};
    // Comes after the trace, because the move gives the certificate away.
    certificates.push_back(std::move(certificate));
  }
}

Certificates ConvertCertificateBlobs(oxu::TracerRef tracer,
                                     oxu::range_t<const CertificateBlob*> blobs) {
  Certificates certificates;
  // A lower bound if there is PEM, since one such blob may hold several certificates.
  certificates.reserve(blobs.size());
  for (const CertificateBlob& blob : blobs) {
    // Every type other than DER is read as PEM.
    if (blob.type != kCertificateDer) {
      ParsePemCertificates(tracer, blob.data, certificates);
      continue;
    }
    const X509* const added =
        certificates.emplace_back(ParseDerCertificate(tracer, blob.data)).get();
    Trace(tracer, oxu::kTraceNotable)
        << "Converting certificate blob : " << TraceCertSubjectIssuer{added} << ": "
        << TraceCertificatePem{added};
  }
  return certificates;
}

oxu::bytes_t EncodeCertificate(const X509* certificate) {
  // With a null output this only measures. The second call writes and has to arrive at the same
  // size.
  const int size = i2d_X509(certificate, nullptr);
  if (size <= 0) oxu::ThrowCheckFailed();
  oxu::bytes_t der(size);
  // i2d_X509 advances the pointer it gets, so it gets a copy.
  std::uint8_t* out = der.data();
  if (i2d_X509(certificate, &out) != size) oxu::ThrowCheckFailed();
  return der;
}

// A negative length tells OpenSSL that there is no password, so reading encrypted PEM fails.
int RefusePassword(char*, int, int, void*) { return -1; }

}  // namespace network_services
