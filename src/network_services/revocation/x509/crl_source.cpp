/*
 * Picks out of a CRL's stream the few fields that a signature check needs, and checks the
 * signature over the raw bytes. The constructor reads the start of the stream and the part behind
 * the entries, and notes where the signed bytes lie in signed_begin_ and signed_size_.
 * VerifySignature sets up the algorithm and reads those bytes from the stream again. Decode gives
 * the stream up when it succeeds, so VerifySignature has to run before it.
 */
#include "network_services/revocation/x509/crl_source.h"

#include <algorithm>
#include <vector>

#include <oxu/runtime/exception.h>

#include "network_services/revocation/x509/asn1_time.h"

namespace network_services::certificate_revocation_checker {
namespace {

using Bytes = std::span<const std::uint8_t>;

// What stands before the entries, and what behind them. No handshake lets a certificate through
// whose issuer has a longer name.
constexpr std::size_t kLongestFields = 64 << 10;

struct Sequence {
  std::size_t header;
  std::uint64_t content;

  std::uint64_t size() const { return header + content; }
};

// The header that the bytes begin with. Its content may go beyond them.
Sequence ReadSequence(Bytes bytes) {
  constexpr std::uint8_t kTag = V_ASN1_SEQUENCE | V_ASN1_CONSTRUCTED;
  constexpr std::size_t kLongestHeader = 6;
  // Six bytes are asked for even where the header takes two, so the reads of the length below stay
  // inside.
  if (bytes.size() < kLongestHeader || bytes[0] != kTag) ThrowCheckFailed();
  if (bytes[1] < 0x80) return {2, bytes[1]};
  const std::size_t count = bytes[1] - 0x80;
  if (count == 0 || count > kLongestHeader - 2) ThrowCheckFailed();
  std::uint64_t content = 0;
  // 30 82 01 2C gives a count of 2, a content of 0x012C = 300 and a header of 4 bytes.
  for (const std::uint8_t byte : bytes.subspan(2, count)) content = content << 8 | byte;
  return {2 + count, content};
}

// Decodes the field that the bytes begin with, and takes it off them.
template <class Decode>
auto Take(Decode decode, Bytes& bytes) {
  // The decoder moves `end` behind the field, and what it returns is a new object that the caller
  // has to own.
  const std::uint8_t* end = bytes.data();
  auto* const field = decode(nullptr, &end, static_cast<long>(bytes.size()));
  if (!field) ThrowCheckFailed();
  bytes = bytes.subspan(end - bytes.data());
  return field;
}

const EVP_MD* DigestOf(const X509_ALGOR* algorithm) {
  return EVP_get_digestbyname(OBJ_nid2sn(OBJ_obj2nid(algorithm->algorithm)));
}

template <class Decode>
auto DecodeParameter(const X509_ALGOR* algorithm, Decode decode) {
  const ASN1_TYPE* const value = algorithm->parameter;
  if (!value || value->type != V_ASN1_SEQUENCE) ThrowCheckFailed();
  // OpenSSL keeps a SEQUENCE parameter as its whole encoding, header included, so the decoder can
  // start at its first byte.
  const std::string_view text = TextOfString(value->value.sequence);
  Bytes bytes(reinterpret_cast<const std::uint8_t*>(text.data()), text.size());
  return Take(decode, bytes);
}

// RFC 4055, 3.1. What is absent is SHA-1 with a salt of 20 bytes.
bool BeginRsaPss(EVP_MD_CTX* context, const X509_ALGOR* algorithm, EVP_PKEY* key) {
  const Handle<RSA_PSS_PARAMS, RSA_PSS_PARAMS_free> pss(
      DecodeParameter(algorithm, d2i_RSA_PSS_PARAMS));
  const EVP_MD* const digest = pss->hashAlgorithm ? DigestOf(pss->hashAlgorithm) : EVP_sha1();
  const EVP_MD* mask_digest = EVP_sha1();
  if (pss->maskGenAlgorithm) {
    mask_digest = DigestOf(
        Handle<X509_ALGOR, X509_ALGOR_free>(DecodeParameter(pss->maskGenAlgorithm, d2i_X509_ALGOR))
            .get());
  }
  const int salt = pss->saltLength ? static_cast<int>(ASN1_INTEGER_get(pss->saltLength)) : 20;
  EVP_PKEY_CTX* settings = nullptr;
  // Init has to come first, as it sets `settings`, which the context owns. A negative salt is
  // refused because OpenSSL reads such values as special modes.
  return digest && mask_digest && salt >= 0 &&
         EVP_DigestVerifyInit(context, &settings, digest, nullptr, key) == 1 &&
         EVP_PKEY_CTX_set_rsa_padding(settings, RSA_PKCS1_PSS_PADDING) > 0 &&
         EVP_PKEY_CTX_set_rsa_mgf1_md(settings, mask_digest) > 0 &&
         EVP_PKEY_CTX_set_rsa_pss_saltlen(settings, salt) > 0;
}

}  // namespace

CrlSource::CrlSource(ObjectPtr<IIO> stream) : stream_(std::move(stream)) {
  std::vector<std::uint8_t> buffer(kLongestFields);
  buffer.resize(Read(0, buffer));
  const Sequence list = ReadSequence(buffer);
  signed_begin_ = list.header;
  const Bytes from_signed = Bytes(buffer).subspan(list.header);
  const Sequence to_be_signed = ReadSequence(from_signed);
  // The signature covers the header of this part too. With a list header of 4, a content of 1000
  // and a signed part of 4 + 700, the rest is 296 bytes from position 708.
  signed_size_ = to_be_signed.size();
  // Otherwise the subtraction for `rest` would wrap around.
  if (signed_size_ > list.content) ThrowCheckFailed();
  // Cut to what was read and to the signed part, as the entries may reach far beyond the buffer.
  ReadFieldsBeforeEntries(
      from_signed.first(std::min<std::uint64_t>(from_signed.size(), signed_size_))
          .subspan(to_be_signed.header));

  const std::uint64_t rest = list.content - signed_size_;
  if (rest > kLongestFields) ThrowCheckFailed();
  // The buffer is used again, so from_signed must not be read after this.
  buffer.resize(rest);
  if (Read(signed_begin_ + signed_size_, buffer) != rest) ThrowCheckFailed();
  Bytes fields = buffer;
  algorithm_.reset(Take(d2i_X509_ALGOR, fields));
  signature_.reset(Take(d2i_ASN1_BIT_STRING, fields));
}

void CrlSource::ReadFieldsBeforeEntries(Bytes fields) {
  const auto next_is = [&](int tag) { return !fields.empty() && fields.front() == tag; };
  if (next_is(V_ASN1_INTEGER)) {
    Handle<ASN1_INTEGER, ASN1_STRING_free> version(Take(d2i_ASN1_INTEGER, fields));
  }
  inner_algorithm_.reset(Take(d2i_X509_ALGOR, fields));
  issuer_.reset(Take(d2i_X509_NAME, fields));
  last_update_.reset(Take(d2i_ASN1_TIME, fields));
  // Entries or extensions may come here instead, and next_update_ then stays null.
  if (next_is(V_ASN1_UTCTIME) || next_is(V_ASN1_GENERALIZEDTIME)) {
    next_update_.reset(Take(d2i_ASN1_TIME, fields));
  }
}

bool CrlSource::VerifySignature(EVP_PKEY* key) const {
  // The outer algorithm isn't under the signature, so it has to equal the signed copy.
  if (X509_ALGOR_cmp(algorithm_.get(), inner_algorithm_.get()) != 0) return false;
  const openssl::DigestContextPtr context(EVP_MD_CTX_new());
  if (!context) throw std::bad_alloc();
  const int algorithm = OBJ_obj2nid(algorithm_->algorithm);
  // PSS names its digests in the parameters, so its id alone doesn't tell them. Malformed
  // parameters raise instead of giving false.
  if (algorithm == NID_rsassaPss) {
    return BeginRsaPss(context.get(), algorithm_.get(), key) && VerifyWithDigest(context.get());
  }
  int digest = NID_undef, key_type = NID_undef;
  // Splits sha256WithRSAEncryption, say, into SHA-256 and RSA; a key of another type can't have
  // made the signature.
  if (OBJ_find_sigid_algs(algorithm, &digest, &key_type) != 1 ||
      EVP_PKEY_is_a(key, OBJ_nid2sn(key_type)) != 1) {
    return false;
  }
  const EVP_MD* const method =
      digest == NID_undef ? nullptr : EVP_get_digestbyname(OBJ_nid2sn(digest));
  // Null means below that the scheme takes no separate digest, as Ed25519, so a digest that
  // OpenSSL doesn't know must stop here.
  if (digest != NID_undef && !method) return false;
  if (EVP_DigestVerifyInit(context.get(), nullptr, method, nullptr, key) != 1) return false;
  return method ? VerifyWithDigest(context.get()) : VerifyAtOnce(context.get());
}

bool CrlSource::VerifyWithDigest(EVP_MD_CTX* context) const {
  std::vector<std::uint8_t> buffer(256 << 10);
  for (std::uint64_t done = 0; done < signed_size_;) {
    const std::size_t wanted = std::min<std::uint64_t>(buffer.size(), signed_size_ - done);
    const std::size_t count = Read(signed_begin_ + done, std::span(buffer).first(wanted));
    if (count != wanted || EVP_DigestVerifyUpdate(context, buffer.data(), count) != 1) return false;
    done += count;
  }
  const std::string_view signature = TextOfString(signature_.get());
  return EVP_DigestVerifyFinal(context, reinterpret_cast<const std::uint8_t*>(signature.data()),
                               signature.size()) == 1;
}

// Ed25519 and its like go over the text twice.
bool CrlSource::VerifyAtOnce(EVP_MD_CTX* context) const {
  std::vector<std::uint8_t> bytes(signed_size_);
  const std::string_view signature = TextOfString(signature_.get());
  return Read(signed_begin_, bytes) == bytes.size() &&
         EVP_DigestVerify(context, reinterpret_cast<const std::uint8_t*>(signature.data()),
                          signature.size(), bytes.data(), bytes.size()) == 1;
}

openssl::X509CrlPtr CrlSource::Decode(const openssl::IoBioMethod& method) {
  const openssl::BioPtr bio = openssl::MakeIoBio(method, stream_.get());
  // The reads before left the stream elsewhere, and decoding has to start at its first byte.
  if (!bio || BIO_reset(bio.get()) != 1) return nullptr;
  openssl::X509CrlPtr list(d2i_X509_CRL_bio(bio.get(), nullptr));
  if (list) stream_.reset();
  return list;
}

// Less than the buffer takes only at the stream's end.
std::size_t CrlSource::Read(std::uint64_t position, std::span<std::uint8_t> buffer) const {
  // Each call seeks, so callers needn't care where the last one stopped; but two at a time would
  // disturb each other.
  ThrowIfFailed(stream_->Seek(kSeekBegin, static_cast<std::int64_t>(position), nullptr));
  std::size_t done = 0;
  while (done < buffer.size()) {
    std::uint32_t count = 0;
    const auto wanted = static_cast<std::uint32_t>(buffer.size() - done);
    ThrowIfFailed(stream_->Read(buffer.data() + done, wanted, &count));
    if (count == 0) break;
    done += count;
  }
  return done;
}

}  // namespace network_services::certificate_revocation_checker
