// Certificates and OpenSSL's other objects in trace lines and messages. Nothing is formatted for a
// line that nobody wants.
#pragma once

#include "network_services/revocation/contract/trace_forms.h"
#include "network_services/tls/certificates/trace.h"
#include "openssl/handles.h"

namespace network_services::certificate_revocation_checker {

using openssl::ErrorScope;
using openssl::Handle;
using openssl::X509Ptr;

// '/CN=name'
struct TraceName {
  const X509_NAME* name;

  friend TraceStream& operator<<(TraceStream& stream, TraceName text) {
    return stream << QuotedName(text.name);
  }
};

// For the messages of exceptions.
inline string_t SubjectAndIssuer(const X509* certificate) {
  return "subj  : " + QuotedName(X509_get_subject_name(certificate)) +
         " issuer: " + QuotedName(X509_get_issuer_name(certificate));
}

// What `print(BIO*)` writes.
template <class Print>
struct Printed {
  Print print;

  friend TraceStream& operator<<(TraceStream& stream, const Printed& text) {
    const openssl::BioPtr memory(BIO_new(BIO_s_mem()));
    if (!memory) return stream;
    text.print(memory.get());
    char* characters = nullptr;
    const long length = BIO_get_mem_data(memory.get(), &characters);
    return length > 0 ? stream.Write(characters, length) : stream;
  }
};
template <class Print>
Printed(Print) -> Printed<Print>;

}  // namespace network_services::certificate_revocation_checker
