/*
 * Judges the certificates of TLS servers with OpenSSL. VerifyTlsCertificates parses them, builds
 * and checks one chain that starts at the first, and gives a Result for each certificate in the
 * order received. Those in the chain share its flags, and the others get 0. The CAs are in store_,
 * which is filled under mutex_ by the first call that needs it and then kept for later ones.
 */
#include <oxu/host/trust_service.h>

#include <memory>
#include <mutex>
#include <vector>

#include <openssl/err.h>
#include <openssl/x509.h>

#include <oxu/runtime/implements.h>

namespace oxu::host {
namespace {

namespace zev = ::crypto::zev;

// No RSA keys below 2048 bits and no signatures over SHA-1.
constexpr int kSecurityLevel = 2;

// The function is part of the type, so a std::unique_ptr with it needs no pointer to it at run
// time.
template <auto kFree>
struct Deleter {
  void operator()(auto* object) const { kFree(object); }
};

// Frees the certificates along with the stack, so whoever holds a Certificates owns both.
void FreeCertificates(STACK_OF(X509) * certificates) { sk_X509_pop_free(certificates, X509_free); }

using Certificates = std::unique_ptr<STACK_OF(X509), Deleter<FreeCertificates>>;

// The caller is in the middle of a handshake, whose errors share the thread's queue with ours.
struct ErrorScope {
  ErrorScope() { ERR_set_mark(); }
  ~ErrorScope() { ERR_pop_to_mark(); }
};

class Result : public Implements<zev::IZevVerificationResult, zev::IZevTrustedIssuer> {
 public:
  // Takes a reference of its own to the issuer, because the chain it comes from is freed when
  // VerifyTlsCertificates returns. If that fails, the result has no issuer.
  explicit Result(std::uint32_t flags, X509* issuer = nullptr)
      : flags_(flags), issuer_(issuer && X509_up_ref(issuer) ? issuer : nullptr) {}

  result_t GetVerificationResultFlags(std::uint32_t* flags) override {
    *flags = flags_;
    return sOk;
  }

  result_t GetIssuer(bytes_t* issuer) override try {
    issuer->clear();
    if (!issuer_) return sOk;
    // The first call only measures; the second writes and moves `end` along, which is why it gets
    // a copy of the pointer. Without an issuer the bytes stay empty and the result is sOk.
    const int size = i2d_X509(issuer_.get(), nullptr);
    if (size <= 0) return eUnexpected;
    issuer->resize(size);
    std::uint8_t* end = issuer->data();
    return i2d_X509(issuer_.get(), &end) == size ? sOk : eUnexpected;
  } catch (const std::bad_alloc&) {
    return eOutOfMemory;
  }

 private:
  const std::uint32_t flags_;
  const std::unique_ptr<X509, Deleter<X509_free>> issuer_;
};

// Null when one doesn't parse.
Certificates Parse(range_t<const byte_range_t*> encoded) {
  // Room for all certificates is reserved here, so the pushes below can't fail for want of memory.
  Certificates certificates(sk_X509_new_reserve(nullptr, static_cast<int>(encoded.size())));
  if (!certificates) throw std::bad_alloc();
  for (const byte_range_t der : encoded) {
    const std::uint8_t* bytes = der.data();
    // d2i_X509 moves the pointer it is given past what it has read.
    X509* const certificate = d2i_X509(nullptr, &bytes, static_cast<long>(der.size()));
    if (!certificate) return nullptr;
    sk_X509_push(certificates.get(), certificate);
  }
  return certificates;
}

// `flags` are those of the chain's own certificates.
ObjectPtr<Result> ResultFor(const X509* certificate, const STACK_OF(X509) * chain,
                            std::uint32_t flags) {
  // In the chain each certificate is followed by its issuer: of server, intermediate and root, the
  // intermediate gets the root, and the root gets none. A null chain has a count of -1, so the
  // loop doesn't run.
  for (int index = 0; index < sk_X509_num(chain); ++index) {
    if (X509_cmp(sk_X509_value(chain, index), certificate) != 0) continue;
    return MakeObject<Result>(
        flags, index + 1 < sk_X509_num(chain) ? sk_X509_value(chain, index + 1) : nullptr);
  }
  // The certificate was sent along but is not part of the chain, so nothing is said of it.
  return MakeObject<Result>(0);
}

class TrustService : public Implements<zev::IZevService, zev::IZevCertificateVerifier> {
 public:
  explicit TrustService(std::filesystem::path ca_file) : ca_file_(std::move(ca_file)) {}

  result_t CreateVerifier(std::uint32_t kind, std::uint32_t, IObject** verifier) override {
    if (kind != zev::kCertificateVerifier) return eNotSupported;
    // The service is its own verifier, so every verifier shares the one store_.
    return QueryInterface(IObject::Id, reinterpret_cast<void**>(verifier));
  }

  result_t VerifyTlsCertificates(range_t<const byte_range_t*> encoded, byte_range_t,
                                 Results* results) override try {
    // Declared first, so it ends last and also takes away errors left by freeing the objects
    // below.
    const ErrorScope errors;
    const Certificates certificates = Parse(encoded);
    if (!certificates || encoded.empty()) return eInvalidArgument;
    X509_STORE* const store = Store();
    if (!store) return eNotReady;

    // The whole chain at once: what a CA forbids may show only in the server's own certificate.
    const std::unique_ptr<X509_STORE_CTX, Deleter<X509_STORE_CTX_free>> context(
        X509_STORE_CTX_new());
    if (!context ||
        !X509_STORE_CTX_init(context.get(), store, sk_X509_value(certificates.get(), 0),
                             certificates.get()) ||
        !X509_STORE_CTX_set_default(context.get(), "ssl_server")) {
      return eOutOfMemory;
    }
    X509_VERIFY_PARAM_set_auth_level(X509_STORE_CTX_get0_param(context.get()), kSecurityLevel);
    // Compared with 1 because a negative value, for an error, would also count as true.
    const bool sound = X509_verify_cert(context.get()) == 1;
    const STACK_OF(X509)* const chain = X509_STORE_CTX_get0_chain(context.get());
    // The chain has reached a known CA if some of it came from the store: with 3 certificates of
    // which 2 are untrusted, the third is the store's.
    const bool known = X509_STORE_CTX_get_num_untrusted(context.get()) < sk_X509_num(chain);
    const std::uint32_t flags = sound ? zev::kSigned | zev::kTrusted : known ? +zev::kSigned : 0;

    results->clear();
    for (int index = 0; index < sk_X509_num(certificates.get()); ++index) {
      results->push_back(ResultFor(sk_X509_value(certificates.get(), index), chain, flags));
    }
    return sOk;
  } catch (const std::bad_alloc&) {
    return eOutOfMemory;
  }

 private:
  // Null when the CAs can't be read; the next call tries again.
  X509_STORE* Store() {
    const std::lock_guard lock(mutex_);
    if (store_) return store_.get();
    store_.reset(X509_STORE_new());
    if (store_ && !(ca_file_.empty() ? X509_STORE_set_default_paths(store_.get())
                                     : X509_STORE_load_file(store_.get(), ca_file_.c_str()))) {
      // A store without its CAs must not stay, or later calls would take it for a filled one.
      store_.reset();
    }
    return store_.get();
  }

  const std::filesystem::path ca_file_;
  std::mutex mutex_;
  std::unique_ptr<X509_STORE, Deleter<X509_STORE_free>> store_;
};

}  // namespace

ObjectPtr<zev::IZevService> MakeTrustService(std::filesystem::path ca_file) {
  return MakeObject<TrustService>(std::move(ca_file));
}

}  // namespace oxu::host
