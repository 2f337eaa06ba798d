// Setting the suites of TLS 1.2 and older from a list that may also name those of TLS 1.3.
#pragma once

#include "openssl/binding.h"

namespace oxu::openssl {

// Answer 1 for success. OpenSSL's own functions refuse a list that names only suites of TLS 1.3;
// these take it to mean that no older protocol is wanted, and raise the lowest version.
int SSL_CTX_set_cipher_list_orig(SSL_CTX* context, const char* list);
int SSL_set_cipher_list_orig(SSL* connection, const char* list);

}  // namespace oxu::openssl
