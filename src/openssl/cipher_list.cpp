/*
 * Sorts a cipher list by its names: when each name that adds suites belongs to TLS 1.3, the lowest
 * protocol version is raised instead, and other lists go to OpenSSL unchanged.
 */
#include "openssl/cipher_list.h"

#include <algorithm>
#include <string_view>

namespace oxu::openssl {
namespace {

bool NamesOnlyTls13Suites(std::string_view list) {
  bool named = false;
  while (!list.empty()) {
    const std::string_view name = list.substr(0, list.find_first_of(":, "));
    // The last name has no separator after it, so the step is capped: "A:B" loses 2 characters,
    // then 1.
    list.remove_prefix(std::min(name.size() + 1, list.size()));
    if (name.empty() || name.starts_with('!') || name.starts_with('-')) continue;
    // The standard names of older suites begin alike, but have a "_WITH_".
    if (!name.starts_with("TLS_") || name.find("_WITH_") != name.npos) return false;
    named = true;
  }
  return named;
}

}  // namespace

int SSL_CTX_set_cipher_list_orig(SSL_CTX* context, const char* list) {
  if (!NamesOnlyTls13Suites(list)) return SSL_CTX_set_cipher_list(context, list);
  return static_cast<int>(SSL_CTX_set_min_proto_version(context, TLS1_3_VERSION));
}

int SSL_set_cipher_list_orig(SSL* connection, const char* list) {
  if (!NamesOnlyTls13Suites(list)) return SSL_set_cipher_list(connection, list);
  return static_cast<int>(SSL_set_min_proto_version(connection, TLS1_3_VERSION));
}

}  // namespace oxu::openssl
