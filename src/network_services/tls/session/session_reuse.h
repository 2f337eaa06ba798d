// Resuming a connection's TLS session from the cache, and storing its new ones there.
#pragma once

#include <optional>
#include <string>

#include <openssl/types.h>

#include <oxu/network_services/tls/tls_services.h>

#include "oxu/runtime/trace/trace_stream.h"

struct ssl_session_st;

namespace network_services {

// For one connection, on one thread at a time. Nothing here fails a connection: what goes wrong is
// traced, and costs a full handshake.
class SslSessionReuse {
 public:
  using NewSessionCallback = int (*)(SSL*, ssl_session_st*);

  // The cache may be null. A resumed handshake shows no certificate, so sessions are kept under
  // `policy_digest` (see policy_digest.h), and with `hold_back` not before Confirm. `time` is now,
  // by the clock that certificates are judged by.
  SslSessionReuse(oxu::TracerRef tracer, ISslSessionCache* cache, oxu::string_view_t host,
                  std::uint16_t port, oxu::string_view_t policy_digest, bool hold_back,
                  oxu::datetime_t time);

  // Before the connection says hello: offers the cached session, and has OpenSSL tell `callback` of
  // new ones, which must pass them to OnNewSslSession and answer 0.
  void SslInitFunction(SSL* connection, NewSessionCallback callback) noexcept;

  // With TLS 1.3 this happens after the handshake, while the answer is read.
  void OnNewSslSession(ssl_session_st* session) noexcept;

  // The revocation check has passed, or is not needed after all. Resuming a session checks nothing:
  // so none is resumed once an answer behind the check is due, which is in `fresh_for`
  // milliseconds.
  void Confirm(oxu::duration_t fresh_for) noexcept;

 private:
  struct HeldSession {
    oxu::secure_bytes_t bytes;  // in DER, with room for fresh_until_ behind
    oxu::duration_t lifetime;
  };

  void StoreHeldSession();

  const oxu::ObjectPtr<oxu::ITracer> tracer_;
  const oxu::ObjectPtr<ISslSessionCache> cache_;
  const std::string host_;
  const std::uint16_t port_;
  const std::string key_;
  const oxu::datetime_t time_;
  std::optional<oxu::datetime_t> fresh_until_;  // none while sessions are held back
  std::optional<HeldSession> held_;
};

}  // namespace network_services
