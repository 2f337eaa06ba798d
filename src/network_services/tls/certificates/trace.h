// OpenSSL's errors and certificates in trace lines; nothing is computed for a line that nobody
// wants.
//
//   Trace(tracer, kTraceError) << "Can't use " << TraceCertSubject{certificate} << TraceSslError{};
#pragma once

#include <openssl/types.h>

#include <oxu/runtime/text/basic_string.h>

#include "oxu/runtime/trace/trace_stream.h"

namespace network_services {

// The oldest error of the thread's queue, which stays there; nothing when it is empty.
struct TraceSslError {};

struct TraceCertSubject {
  const X509* certificate;
};

struct TraceCertIssuer {
  const X509* certificate;
};

struct TraceCertSubjectIssuer {
  const X509* certificate;
};

// Begins a new line.
struct TraceCertificatePem {
  const X509* certificate;
};

oxu::TraceStream& operator<<(oxu::TraceStream& stream, TraceSslError);
oxu::TraceStream& operator<<(oxu::TraceStream& stream, TraceCertSubject what);
oxu::TraceStream& operator<<(oxu::TraceStream& stream, TraceCertIssuer what);
oxu::TraceStream& operator<<(oxu::TraceStream& stream, TraceCertSubjectIssuer what);
oxu::TraceStream& operator<<(oxu::TraceStream& stream, TraceCertificatePem what);

// In one line of at most 255 characters, between single quotes.
oxu::string_t QuotedName(const X509_NAME* name);

}  // namespace network_services
