/*
 * Translates the four-part suites and the signature algorithms of a configuration into the names
 * and NIDs that OpenSSL understands. A suite is looked up in the tables first, and only when no
 * row matches is its name joined from the words for its parts. The suites yield a cipher list and
 * a list of groups, and the TLS 1.3 names are then picked out of a cipher list. The lists are
 * separated by colons, and an enumerator without a word raises an error instead of being skipped.
 */
#include "network_services/tls/settings/cipher_names.h"

#include <algorithm>

#include <openssl/obj_mac.h>

#include <oxu/runtime/exception.h>

namespace network_services {
namespace {

using Kx = KeyExchange;
using Auth = Authentication;
using Bulk = BulkEncryption;

// A row matches only if all four parts are equal: kAny is a value like the others here, not a
// wildcard.
struct NamedSuite {
  CypherSuite suite;
  std::string_view name;
};

// Shared by the "aNULL" row and by MakeCipherList, which looks for it to see whether anonymous
// suites were asked for.
constexpr CypherSuite kAnonymous{Kx::kAny, Auth::kNone, Bulk::kAny, Digest::kAny};

// Suites of TLS 1.3 fix neither key exchange nor authentication, hence kNone for both.
// SelectTls13CipherSuites lists names in the order of these rows.
constexpr NamedSuite kTls13Suites[] = {
    {{Kx::kNone, Auth::kNone, Bulk::kAes128Gcm, Digest::kSha256}, "TLS_AES_128_GCM_SHA256"},
    {{Kx::kNone, Auth::kNone, Bulk::kAes256Gcm, Digest::kSha384}, "TLS_AES_256_GCM_SHA384"},
    {{Kx::kNone, Auth::kNone, Bulk::kChaCha20Poly1305, Digest::kSha256},
     "TLS_CHACHA20_POLY1305_SHA256"},
    {{Kx::kNone, Auth::kNone, Bulk::kAes128Ccm, Digest::kSha256}, "TLS_AES_128_CCM_SHA256"},
};

// The names that are not simply made of the four words.
constexpr NamedSuite kIrregularSuites[] = {
    {{Kx::kAny, Auth::kAny, Bulk::kAny, Digest::kAny}, "DEFAULT"},
    {kAnonymous, "aNULL"},
    {{Kx::kAny, Auth::kAny, Bulk::kNone, Digest::kAny}, "eNULL"},
    {{Kx::kRsa, Auth::kRsa, Bulk::kAny, Digest::kAny}, "RSA"},
    {{Kx::kAny, Auth::kRsa, Bulk::kAny, Digest::kAny}, "aRSA"},
    {{Kx::kAny, Auth::kDss, Bulk::kAny, Digest::kAny}, "aDSS"},
    {{Kx::kAny, Auth::kAny, Bulk::kAes128, Digest::kAny}, "AES128"},
    {{Kx::kAny, Auth::kAny, Bulk::kAes256, Digest::kAny}, "AES256"},
    {{Kx::kAny, Auth::kAny, Bulk::kDes, Digest::kAny}, "DES"},
    {{Kx::kAny, Auth::kAny, Bulk::kTripleDes, Digest::kAny}, "3DES"},
    {{Kx::kAny, Auth::kAny, Bulk::kRc4, Digest::kAny}, "RC4"},
    {{Kx::kAny, Auth::kAny, Bulk::kAny, Digest::kMd5}, "MD5"},
    {{Kx::kAny, Auth::kAny, Bulk::kAny, Digest::kSha}, "SHA"},
    {{Kx::kAny, Auth::kAny, Bulk::kAny, Digest::kSha256}, "SHA256"},
    {{Kx::kAny, Auth::kAny, Bulk::kAny, Digest::kSha384}, "SHA384"},
    {{Kx::kRsa, Auth::kRsa, Bulk::kNone, Digest::kMd5}, "NULL-MD5"},
    {{Kx::kRsa, Auth::kRsa, Bulk::kNone, Digest::kSha}, "NULL-SHA"},
    {{Kx::kRsa, Auth::kRsa, Bulk::kNone, Digest::kSha256}, "NULL-SHA256"},
    {{Kx::kRsa, Auth::kRsa, Bulk::kAes128, Digest::kSha}, "AES128-SHA"},
    {{Kx::kRsa, Auth::kRsa, Bulk::kAes256, Digest::kSha}, "AES256-SHA"},
    {{Kx::kRsa, Auth::kRsa, Bulk::kAes128, Digest::kSha256}, "AES128-SHA256"},
    {{Kx::kRsa, Auth::kRsa, Bulk::kAes256, Digest::kSha256}, "AES256-SHA256"},
    {{Kx::kRsa, Auth::kRsa, Bulk::kRc4, Digest::kMd5}, "RC4-MD5"},
    {{Kx::kRsa, Auth::kRsa, Bulk::kRc4, Digest::kSha}, "RC4-SHA"},
    {{Kx::kDhe, Auth::kRsa, Bulk::kChaCha20Poly1305, Digest::kSha256}, "DHE-RSA-CHACHA20-POLY1305"},
};

// The order of the rows is the order of the list that MakeCurvesList makes.
constexpr std::pair<Kx, std::string_view> kGroups[] = {
    {Kx::kEcdheP256, "P-256"},     {Kx::kEcdheP384, "P-384"},     {Kx::kEcdheX25519, "X25519"},
    {Kx::kEcdheP521, "secp521r1"}, {Kx::kFfdhe2048, "ffdhe2048"}, {Kx::kFfdhe3072, "ffdhe3072"},
    {Kx::kFfdhe4096, "ffdhe4096"}, {Kx::kFfdhe6144, "ffdhe6144"}, {Kx::kFfdhe8192, "ffdhe8192"},
};

// Counts on the order of the enumerators: whatever lies between these two is taken for a group.
bool NamesGroup(Kx value) { return value >= Kx::kEcdheP256 && value <= Kx::kFfdhe8192; }

// The words are those of the values from 1 on.
template <class Enum>
std::string_view Word(Enum value, std::initializer_list<std::string_view> words) {
  const auto number = static_cast<std::size_t>(value);
  // Value 1 has the first word. 0 and values past the last word raise, so a new enumerator needs
  // its word at the matching place.
  if (number == 0 || number > words.size()) oxu::ThrowCheckResultFailed(oxu::eInvalidArgument);
  return words.begin()[number - 1];
}

void AppendName(std::string& list, std::string_view name) {
  if (!list.empty()) list += ':';
  list += name;
}

template <class Enum>
[[noreturn]] void ThrowUnexpected(const char* what, Enum value,
                                  oxu::SourcePosition at = oxu::SourcePosition::Here()) {
  oxu::ThrowCheckResultFailedWithMessage(oxu::eNotSupported,
                                         what + std::to_string(static_cast<int>(value)), at);
}

}  // namespace

std::string_view KeyExchangeName(KeyExchange value) {
  // The group is not part of a suite's name: kEcdheP256 and kEcdheX25519 both read "ECDHE". It
  // reaches OpenSSL through MakeCurvesList instead.
  return Word(NamesGroup(value) ? Kx::kEcdhe : value, {"RSA", "DH", "DHE", "ECDH", "ECDHE"});
}

std::string_view AuthenticationName(Authentication value) {
  return Word(value, {"RSA", "DSS", "ECDSA"});
}

std::string_view BulkEncryptionName(BulkEncryption value) {
  // Used for suites without a row in the tables; kTripleDes with kAny for the rest is "3DES"
  // there.
  return Word(value, {"AES128", "AES256", "DES", "DES3", "RC4", "AES256-GCM", "AES128-GCM",
                      "CHACHA20", "CHACHA20-POLY1305", "AES128-CCM"});
}

std::string_view DigestName(Digest value) {
  return Word(value, {"MD5", "SHA", "SHA256", "SHA384", "POLY1305"});
}

// The tables come first because joining would give wrong names for their rows, or raise. Without a
// row, kEcdheP256, kRsa, kAes128Gcm and kSha256 become "ECDHE-RSA-AES128-GCM-SHA256".
std::string CipherSuiteToOpenSslName(const CypherSuite& suite) {
  for (const std::span<const NamedSuite> table :
       {std::span<const NamedSuite>(kIrregularSuites), std::span<const NamedSuite>(kTls13Suites)}) {
    const auto row = std::ranges::find(table, suite, &NamedSuite::suite);
    if (row != table.end()) return std::string(row->name);
  }
  const auto [exchange, authentication, encryption, digest] = suite;
  // Joining would add "-SHA256", which OpenSSL's name lacks. As the name is the same for every
  // group, the suite's own exchange is put into the comparison and only the other three parts
  // decide.
  if (NamesGroup(exchange) &&
      suite == CypherSuite{exchange, Auth::kRsa, Bulk::kChaCha20Poly1305, Digest::kSha256}) {
    return "ECDHE-RSA-CHACHA20-POLY1305";
  }
  std::string name(KeyExchangeName(exchange));
  for (const std::string_view word :
       {AuthenticationName(authentication), BulkEncryptionName(encryption), DigestName(digest)}) {
    name.append("-").append(word);
  }
  return name;
}

std::string MakeCipherList(std::span<const CypherSuite> suites) {
  std::string list;
  for (const CypherSuite& suite : suites) {
    const std::string name = CipherSuiteToOpenSslName(suite);
    // Suites that differ only in their group share a name. The colons on both sides make the
    // search match whole names: "AES128" is not found in a list that has only "AES128-SHA".
    if ((":" + list + ":").find(":" + name + ":") == list.npos) AppendName(list, name);
  }
  // The exclusion also strikes anonymous suites that a broader name such as "SHA256" brought in.
  // An empty list stays empty, which SetCipherList takes as a wish to change nothing.
  if (!list.empty() && std::ranges::count(suites, kAnonymous) == 0) AppendName(list, "!aNULL");
  return list;
}

std::string MakeCurvesList(std::span<const CypherSuite> suites) {
  std::string list;
  // Walking the table and not the suites gives each group once and in a fixed order: suites with
  // X25519 before P-256 still give "P-256:X25519".
  for (const auto& [exchange, name] : kGroups) {
    if (std::ranges::count(suites, exchange, &CypherSuite::keyExchangeAlgorithm) != 0) {
      AppendName(list, name);
    }
  }
  return list;
}

std::string SelectTls13CipherSuites(std::string_view cipher_list) {
  std::string list;
  for (const NamedSuite& row : kTls13Suites) {
    // A plain search will do, as none of the four names is part of another.
    if (cipher_list.find(row.name) != cipher_list.npos) AppendName(list, row.name);
  }
  return list;
}

// Encryption picks the row and digest the column, both counted from 0: 1 and 1 give
// NID_ecdsa_with_SHA256. NID_undef marks pairs that are not supported, so 1 and 3 raise.
int SignatureAlgorithmToNid(const CertificateSignatureAlgorithm& algorithm) {
  // By encryption and digest.
  static constexpr int kNids[2][4] = {
      {NID_sha1WithRSAEncryption, NID_sha256WithRSAEncryption, NID_sha384WithRSAEncryption,
       NID_sha512WithRSAEncryption},
      {NID_undef, NID_ecdsa_with_SHA256, NID_ecdsa_with_SHA384, NID_undef},
  };
  const auto encryption = static_cast<std::size_t>(algorithm.signatureEncryptionAlgorithm);
  const auto digest = static_cast<std::size_t>(algorithm.signatureAlgorithm);
  if (encryption >= std::size(kNids)) {
    ThrowUnexpected("Unexpected certificate_signature_encryption_type ", encryption);
  }
  // The range is checked first, so the table is not read past its end.
  if (digest >= std::size(kNids[0]) || kNids[encryption][digest] == NID_undef) {
    ThrowUnexpected("Unexpected certificate_signature_type ", digest);
  }
  return kNids[encryption][digest];
}

std::vector<int> ConvertSignatureAlgorithms(
    std::span<const CertificateSignatureAlgorithm> algorithms) {
  // Order and duplicates are kept. One unsupported algorithm raises for the whole list.
  std::vector<int> nids(algorithms.size());
  std::ranges::transform(algorithms, nids.begin(), SignatureAlgorithmToNid);
  return nids;
}

}  // namespace network_services
