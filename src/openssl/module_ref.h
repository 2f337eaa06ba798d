// What keeps OpenSSL loaded.
#pragma once

namespace oxu {

// OpenSSL can be called, and its objects freed, only while one of these lives: declare it before
// the members that hold such objects. The first one loads the library, and raises
// std::runtime_error when it can't; the last one unloads it.
class CryptoSslModuleRef {
 public:
  CryptoSslModuleRef();
  CryptoSslModuleRef(const CryptoSslModuleRef&) : CryptoSslModuleRef() {}
  CryptoSslModuleRef& operator=(const CryptoSslModuleRef&) { return *this; }
  ~CryptoSslModuleRef();
};

// The same, loaded with the rights of the process whomever the thread acts for.
class ScopedCryptoSslModule {
 public:
  ScopedCryptoSslModule();

 private:
  CryptoSslModuleRef module_;
};

}  // namespace oxu
