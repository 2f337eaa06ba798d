// Owners of the objects of the bound OpenSSL. They must die before the CryptoSslModuleRef does.
#pragma once

#include <memory>

#include "openssl/binding.h"

namespace oxu::openssl {

template <const auto& kFree>
struct Deleter {
  template <class T>
  void operator()(T* object) const {
    kFree(object);
  }
};

// Handle<OCSP_REQUEST, OCSP_REQUEST_free>
template <class T, const auto& kFree>
using Handle = std::unique_ptr<T, Deleter<kFree>>;

struct X509StackDeleter {
  void operator()(STACK_OF(X509) * stack) const { sk_X509_free(stack); }
};

using BioPtr = Handle<BIO, BIO_free>;
using KeyPtr = Handle<EVP_PKEY, EVP_PKEY_free>;
using DigestContextPtr = Handle<EVP_MD_CTX, EVP_MD_CTX_free>;
using SslPtr = Handle<SSL, SSL_free>;
using SslContextPtr = Handle<SSL_CTX, SSL_CTX_free>;
using SslSessionPtr = Handle<SSL_SESSION, SSL_SESSION_free>;
using X509Ptr = Handle<X509, X509_free>;
using X509CrlPtr = Handle<X509_CRL, X509_CRL_free>;
using X509StorePtr = Handle<X509_STORE, X509_STORE_free>;
using X509StoreContextPtr = Handle<X509_STORE_CTX, X509_STORE_CTX_free>;
// Does not own the certificates on it.
using X509StackPtr = std::unique_ptr<STACK_OF(X509), X509StackDeleter>;

// One more owner of an object.
inline X509Ptr Share(X509* certificate) {
  return X509Ptr(certificate && X509_up_ref(certificate) == 1 ? certificate : nullptr);
}
inline X509StorePtr Share(X509_STORE* store) {
  return X509StorePtr(store && X509_STORE_up_ref(store) == 1 ? store : nullptr);
}

// OpenSSL keeps errors for each thread until somebody looks, and takes them for the failure of the
// thread's next TLS operation. This takes away those that are added while it lives.
class ErrorScope {
 public:
  ErrorScope() { ERR_set_mark(); }
  ErrorScope(const ErrorScope&) = delete;
  ErrorScope& operator=(const ErrorScope&) = delete;
  ~ErrorScope() { ERR_pop_to_mark(); }
};

}  // namespace oxu::openssl
