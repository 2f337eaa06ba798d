// OpenSSL, bound by name at the first call of each function.
//
// Every name of functions.inc is an object in oxu::openssl that is called like the function itself
// and hides it, also from OpenSSL's own macros. Code in namespace network_services sees them as it
// is; another namespace brings them in with
//
//   namespace dns_client {
//   #include "openssl/use_functions.inc"
//
// Calls need a living CryptoSslModuleRef. Without one, and for a function that the library lacks,
// they fail the way that function fails.
#pragma once

#include <atomic>
#include <type_traits>

#include <openssl/bio.h>
#include <openssl/err.h>
#include <openssl/evp.h>
#include <openssl/ocsp.h>
#include <openssl/pem.h>
#include <openssl/rand.h>
#include <openssl/rsa.h>
#include <openssl/ssl.h>
#include <openssl/x509v3.h>

#include "openssl/entry.h"
#include "openssl/module_ref.h"

namespace oxu::openssl {

template <class Function, Entry& kEntry, long kFailure = 0>
struct Stub;

template <class Result, class... Parameters, Entry& kEntry, long kFailure>
struct Stub<Result(Parameters...), kEntry, kFailure> {
  using Pointer = Result (*)(Parameters...);

  static Result Call(Parameters... arguments) {
    if (void* const address = kEntry.Address()) [[likely]] {
      return reinterpret_cast<Pointer>(address)(arguments...);
    }
    if constexpr (std::is_arithmetic_v<Result>) {
      return static_cast<Result>(kFailure);
    } else {
      return Result();
    }
  }

  // Makes the object callable, and lets it be given to OpenSSL as a callback.
  constexpr operator Pointer() const { return &Call; }
};

// The functions that format a text.
template <class... Parameters, Entry& kEntry>
struct Stub<void(Parameters..., ...), kEntry> {
  template <class... Arguments>
  void operator()(Parameters... fixed, Arguments... more) const {
    if (void* const address = kEntry.Address()) {
      reinterpret_cast<void (*)(Parameters..., ...)>(address)(fixed..., more...);
    }
  }
};

#define OXU_OPENSSL(name, ...)                \
  inline constinit Entry name##_entry(#name); \
  inline constexpr Stub<decltype(::name), name##_entry __VA_OPT__(, ) __VA_ARGS__> name;
#include "openssl/functions.inc"
#undef OXU_OPENSSL

}  // namespace oxu::openssl

namespace network_services {
#include "openssl/use_functions.inc"
}  // namespace network_services
