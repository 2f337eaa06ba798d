// Lets OpenSSL read and write the framework's streams.
#pragma once

#include <oxu/runtime/io.h>

#include "openssl/handles.h"

namespace oxu::openssl {

// The kind of BIO that stands on an IIO. It must outlive the BIOs that are made with it.
class IoBioMethod {
 public:
  // Raises CheckFailedException, and what CryptoSslModuleRef raises.
  IoBioMethod();

  const BIO_METHOD* get() const { return method_.get(); }

 private:
  CryptoSslModuleRef module_;
  Handle<BIO_METHOD, BIO_meth_free> method_;
};

// Reads and writes at the stream's position, knows its end, can be reset to its beginning, and
// holds a reference to it. Null when OpenSSL can't make a BIO.
BioPtr MakeIoBio(const IoBioMethod& method, IIO* stream);

}  // namespace oxu::openssl
