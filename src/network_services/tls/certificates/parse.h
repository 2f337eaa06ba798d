// Certificates from their encoded forms, and back. What does not parse raises eInvalidArgument.
#pragma once

#include <vector>

#include <oxu/network_services/tls/tls_config.h>

#include "openssl/handles.h"
#include "oxu/runtime/trace/trace_stream.h"

namespace network_services {

using oxu::openssl::X509Ptr;
using Certificates = std::vector<std::shared_ptr<X509>>;

// Nothing may follow the certificate.
X509Ptr ParseDerCertificate(oxu::TracerRef tracer, oxu::byte_range_t der);

// Appends all that the text holds, which must be at least one.
void ParsePemCertificates(oxu::TracerRef tracer, oxu::byte_range_t pem, Certificates& certificates);

Certificates ConvertCertificateBlobs(oxu::TracerRef tracer,
                                     oxu::range_t<const CertificateBlob*> blobs);

// Raises CheckFailedException.
oxu::bytes_t EncodeCertificate(const X509* certificate);

// For OpenSSL's readers of PEM, which would otherwise ask on the terminal.
int RefusePassword(char* buffer, int size, int writing, void* context);

}  // namespace network_services
