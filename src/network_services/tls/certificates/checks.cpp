/*
 * Tests single certificates for purpose, signature algorithm, key size, host name and the promise
 * of stapling. The checks keep no state and do not depend on each other, so a caller may use them
 * in whatever order it likes. Those that take a tracer write what they found; MatchesHost answers
 * silently. A missing usage extension or an unknown signature algorithm is refused, whereas a key
 * of a type without a minimum passes with a warning.
 */
#include "network_services/tls/certificates/checks.h"

#include <algorithm>
#include <string>

#include "openssl/handles.h"

namespace network_services {
namespace {

using oxu::kTraceDebug;
using oxu::kTraceError;
using oxu::kTraceInfo;
using oxu::Trace;
using oxu::openssl::Handle;

// Wraps the object so that it gets a stream operator of its own.
struct DottedOid {
  const ASN1_OBJECT* oid;
};

oxu::TraceStream& operator<<(oxu::TraceStream& stream, DottedOid what) {
  // Zeroed, so that the text is empty if OpenSSL writes nothing, as for a null object. Longer
  // identifiers are cut to fit.
  char text[100] = {};
  // The last argument asks for the dotted numbers even where OpenSSL knows a name.
  OBJ_obj2txt(text, sizeof text, what.oid, 1);
  return stream << +text;
}

// Lets a check trace its reason and fail in one statement.
bool Refuse(oxu::TracerRef tracer, const char* why) {
  Trace(tracer, kTraceError) << why;
  return false;
}

bool CheckRsaKeySize(oxu::TracerRef tracer, const EVP_PKEY* key, std::uint32_t minimum) {
  const int size = EVP_PKEY_get_size(key);
  // Has to precede the cast below, which would turn a negative size into a huge one that passes.
  if (size <= 0) return Refuse(tracer, ": could not get RSA key");
  if (static_cast<std::uint32_t>(size) < minimum) {
    Trace(tracer, kTraceError) << "RSA public key length " << size << " < " << minimum;
    return false;
  }
  Trace(tracer, kTraceDebug) << " RSA public key length " << size << " bytes >= " << minimum;
  return true;
}

// The size is in whole bytes, rounded down: P-256 counts as 32 and P-521 as 65, so a minimum of 66
// would refuse the latter.
bool CheckEcKeySize(oxu::TracerRef tracer, const EVP_PKEY* key, std::uint32_t minimum) {
  const int bits = EVP_PKEY_get_bits(key);
  const auto size = static_cast<std::uint32_t>(bits / 8);
  Trace(tracer, kTraceDebug) << " EVP_PKEY_bits " << bits << " / " << size << "; minimum is "
                             << minimum;
  // Zero means that the size could not be read, and that passes, unlike in the RSA check.
  if (size == 0 || size >= minimum) return true;
  Trace(tracer, kTraceError) << " EC public key length " << size << " < " << minimum;
  return false;
}

}  // namespace

bool CheckCertificateOid(oxu::TracerRef tracer, const X509* certificate,
                         oxu::byte_range_t purpose) {
  const oxu::openssl::ErrorScope errors;
  // d2i_ASN1_OBJECT moves the pointer it is given, hence a copy.
  const std::uint8_t* bytes = purpose.data();
  const Handle<ASN1_OBJECT, ASN1_OBJECT_free> wanted(
      d2i_ASN1_OBJECT(nullptr, &bytes, static_cast<long>(purpose.size())));
  Trace(tracer, kTraceInfo) << "CheckCertificateOid for " << DottedOid{wanted.get()};

  const int position = X509_get_ext_by_NID(certificate, NID_ext_key_usage, -1);
  // No extension means no restriction in X.509, but here the purpose has to be stated, so its
  // absence is a refusal.
  if (position < 0) return Refuse(tracer, "extendedKeyUsage is not present");
  X509_EXTENSION* const extension = X509_get_ext(certificate, position);
  if (!extension) return Refuse(tracer, "X509_get_ext returned NULL");
  // The decoded list is a new object that has to be freed, while the extension still belongs to
  // the certificate.
  const Handle<EXTENDED_KEY_USAGE, EXTENDED_KEY_USAGE_free> usages(
      static_cast<EXTENDED_KEY_USAGE*>(X509V3_EXT_d2i(extension)));
  if (!usages) return Refuse(tracer, "X509V3_EXT_d2i returned NULL");

  for (int index = 0; index < sk_ASN1_OBJECT_num(usages.get()); ++index) {
    const ASN1_OBJECT* const usage = sk_ASN1_OBJECT_value(usages.get(), index);
    Trace(tracer, kTraceInfo) << "Cet's oid " << DottedOid{usage};
    // A purpose that did not parse leaves wanted null. OBJ_cmp would dereference it, so nothing
    // matches and the check fails after tracing the usages.
    if (wanted && OBJ_cmp(usage, wanted.get()) == 0) {
      Trace(tracer, kTraceInfo) << "Found correct oid";
      return true;
    }
  }
  return Refuse(tracer, "correct oid was not found");
}

bool CheckCertificateSignatureAlgorithm(oxu::TracerRef tracer, const X509* certificate,
                                        std::span<const int> allowed_nids) {
  const int nid = X509_get_signature_nid(certificate);
  // Refused before the list is consulted, so that NID_undef among the allowed values could not let
  // it through.
  if (nid == NID_undef) return Refuse(tracer, ": X509_get_signature_nid is not available");
  // An empty list allows nothing.
  const bool allowed = std::ranges::count(allowed_nids, nid) != 0;
  Trace(tracer, allowed ? kTraceDebug : kTraceError)
      << " Certificate signature algorithm " << nid << "(" << OBJ_nid2ln(nid) << ") "
      << (allowed ? "" : "is not supported");
  return allowed;
}

bool CheckServerCertificateSize(oxu::TracerRef tracer, const X509* certificate,
                                std::uint32_t minimum_rsa, std::uint32_t minimum_ec) {
  const oxu::openssl::ErrorScope errors;
  const EVP_PKEY* const key = X509_get0_pubkey(certificate);
  // A key that can't be read is treated as type NONE and reaches the warning at the end.
  const int type = key ? EVP_PKEY_get_base_id(key) : EVP_PKEY_NONE;
  // RSA-PSS keys have a type of their own but are measured like other RSA keys.
  if (type == EVP_PKEY_RSA || type == EVP_PKEY_RSA_PSS) {
    return CheckRsaKeySize(tracer, key, minimum_rsa);
  }
  if (type == EVP_PKEY_EC) return CheckEcKeySize(tracer, key, minimum_ec);
  Trace(tracer, oxu::kTraceWarning)
      << ": could not get public key info for type " << type << "(" << KeyTypeName(type) << ")";
  return true;
}

bool MatchesHost(X509* certificate, oxu::string_view_t host) {
  std::string name(host.begin(), host.end());
  // An IPv6 address in a URL has brackets: "[::1]" becomes "::1".
  if (name.starts_with('[') && name.ends_with(']')) name = name.substr(1, name.size() - 2);
  // The dot of a fully qualified name is not in certificates, so "example.com." is compared as
  // "example.com". Just one is dropped.
  if (name.ends_with('.')) name.pop_back();
  // OpenSSL takes a name that begins with a dot for all the names below it.
  if (name.empty() || name.starts_with('.')) return false;
  // It would also stop reading an address at a blank.
  if (std::ranges::any_of(name, [](unsigned char ch) { return ch <= ' '; })) return false;
  // Only an IPv6 address has a colon here. Its zone means nothing to a certificate, so
  // "fe80::1%eth0" is compared as "fe80::1".
  if (name.find(':') != name.npos) name = name.substr(0, name.find('%'));

  const oxu::openssl::ErrorScope errors;
  // What X509_check_ip_asc returns for text that is not an IP address.
  constexpr int kNoAddress = -2;
  const int as_address = X509_check_ip_asc(certificate, name.c_str(), 0);
  // An address is judged by the certificate's address entries alone and is not tried as a host
  // name. An internal error, -1, counts as no match.
  if (as_address != kNoAddress) return as_address == 1;
  return X509_check_host(certificate, name.data(), name.size(), 0, nullptr) == 1;
}

bool IsMustStapleCertificate(oxu::TracerRef tracer, const X509* certificate) {
  const int position = X509_get_ext_by_NID(certificate, NID_tlsfeature, -1);
  // The ordinary case, so it is not traced.
  if (position < 0) return false;
  const ASN1_OCTET_STRING* const value =
      X509_EXTENSION_get_data(X509_get_ext(certificate, position));
  const std::span bytes(ASN1_STRING_get0_data(value), ASN1_STRING_length(value));
  Trace(tracer, kTraceDebug) << " found NID_tlsfeature value of size " << bytes.size();
  for (const std::uint8_t byte : bytes) {
    Trace(tracer, kTraceInfo) << " tls feature " << oxu::Hex(byte, 0);
    if (byte == TLSEXT_TYPE_status_request) {
      Trace(tracer, kTraceInfo) << " found status_request tls feature";
      return true;
    }
  }
  return false;
}

std::string_view KeyTypeName(int type) {
  // Static, so the views returned stay valid after the call.
  static constexpr std::pair<int, std::string_view> kNames[] = {
      {EVP_PKEY_NONE, "NONE"}, {EVP_PKEY_RSA, "RSA"},           {EVP_PKEY_RSA2, "RSA2"},
      {EVP_PKEY_DH, "DH"},     {EVP_PKEY_DSA2, "DSA2"},         {EVP_PKEY_DSA1, "DSA1"},
      {EVP_PKEY_DSA4, "DSA4"}, {EVP_PKEY_DSA3, "DSA3"},         {EVP_PKEY_DSA, "DSA"},
      {EVP_PKEY_EC, "EC"},     {EVP_PKEY_HMAC, "HMAC"},         {EVP_PKEY_CMAC, "CMAC"},
      {EVP_PKEY_DHX, "DHX"},   {EVP_PKEY_TLS1_PRF, "TLS1_PRF"}, {EVP_PKEY_HKDF, "HKDF"},
  };
  for (const auto& [known, name] : kNames) {
    if (known == type) return name;
  }
  return "unknown";
}

}  // namespace network_services
