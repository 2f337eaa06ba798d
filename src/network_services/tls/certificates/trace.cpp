/*
 * Writes OpenSSL errors, certificate names and whole certificates to trace streams. Small wrapper
 * types select the form, and the names go through QuotedName, which other code can use for its
 * records too. What can't be produced is left out of the trace instead of raising.
 */
#include "network_services/tls/certificates/trace.h"

#include "openssl/handles.h"

namespace network_services {
namespace {

// Room for an error text or a name, with its closing zero. Longer ones are cut.
constexpr int kLineSize = 256;

}  // namespace

oxu::TraceStream& operator<<(oxu::TraceStream& stream, TraceSslError) {
  const char* file = nullptr;
  const char* data = nullptr;
  int line = 0;
  int flags = 0;
  // Peeks at the oldest error and leaves it queued, so tracing does not take it from code that
  // reads it afterwards.
  const unsigned long code = ERR_peek_error_all(&file, &line, nullptr, &data, &flags);
  if (code == 0) return stream;
  char words[kLineSize] = {};
  ERR_error_string_n(code, words, sizeof words);
  stream << "Ssl error: " << +words << ": file '" << file << "':" << line << ": flags " << flags;
  // Only with this flag is the data readable text.
  if (flags & ERR_TXT_STRING) stream << ": additional error info '" << data << "'";
  return stream;
}

oxu::TraceStream& operator<<(oxu::TraceStream& stream, TraceCertSubject what) {
  return stream << QuotedName(X509_get_subject_name(what.certificate));
}

oxu::TraceStream& operator<<(oxu::TraceStream& stream, TraceCertIssuer what) {
  return stream << QuotedName(X509_get_issuer_name(what.certificate));
}

oxu::TraceStream& operator<<(oxu::TraceStream& stream, TraceCertSubjectIssuer what) {
  return stream << "subj  : " << TraceCertSubject{what.certificate}
                << " issuer: " << TraceCertIssuer{what.certificate};
}

oxu::TraceStream& operator<<(oxu::TraceStream& stream, TraceCertificatePem what) {
  const oxu::openssl::BioPtr bio(BIO_new(BIO_s_mem()));
  if (!bio || PEM_write_bio_X509(bio.get(), what.certificate) != 1) return stream;
  char* text = nullptr;
  const long length = BIO_get_mem_data(bio.get(), &text);
  // The text belongs to the BIO and has no closing zero, so it is written with its length while
  // the BIO still exists.
  if (length > 0) stream << "\nCERT: " << std::string_view(text, length);
  return stream;
}

oxu::string_t QuotedName(const X509_NAME* name) {
  char line[kLineSize] = {};
  // Gives the one-line form, such as /C=US/CN=example, in the local buffer, so nothing has to be
  // freed.
  X509_NAME_oneline(name, line, sizeof line);
  oxu::string_t quoted = "'";
  quoted.append(+line).append("'");
  return quoted;
}

}  // namespace network_services
