/*
 * Offers a connection a session from the cache and puts the new ones it receives there. A stored
 * value is the session in DER followed by the raw datetime_t until which it may be resumed;
 * SslInitFunction takes the two apart, and OnNewSslSession and StoreHeldSession put them together.
 * A new session first goes into held_: if fresh_until_ is set it moves on to the cache at once,
 * otherwise it waits there for Confirm.
 */
#include "network_services/tls/session/session_reuse.h"

#include <algorithm>
#include <cstring>
#include <ios>
#include <limits>

#include "openssl/handles.h"
#include "oxu/runtime/time/calendar.h"
#include "oxu/runtime/trace/boundary.h"

namespace network_services {
namespace {

using oxu::kTraceDebug;
using oxu::kTraceInfo;
using oxu::Trace;

// A type of its own, so that OpenSSL is asked in operator<< and not while the arguments of the
// line are made.
struct SessionFacts {
  const SSL_SESSION* session;
};

oxu::TraceStream& operator<<(oxu::TraceStream& stream, SessionFacts facts) {
  const SSL_SESSION* const session = facts.session;
  // In seconds: 7200 is traced as 120 min. The end time below is the start plus this hint, not
  // plus the timeout.
  const auto hint = static_cast<long>(SSL_SESSION_get_ticket_lifetime_hint(session));
  const long time = SSL_SESSION_get_time(session);
  return stream << "; SSL_SESSION_get_id '"
                << static_cast<const void*>(SSL_SESSION_get_id(session, nullptr))
                << "'; SSL_SESSION_has_ticket " << SSL_SESSION_has_ticket(session)
                << "; SSL_SESSION_get_ticket_lifetime_hint " << hint / 60
                << " min ; SSL_SESSION_get_time " << oxu::datetime::FromUnixTime(time)
                << "; SSL_SESSION_get_timeout " << SSL_SESSION_get_timeout(session) / 60
                << " min; End time " << oxu::datetime::FromUnixTime(time + hint)
                << "; SSL_SESSION_get_compress_id " << SSL_SESSION_get_compress_id(session)
                << "; SSL_SESSION_get_protocol_version "
                << SSL_SESSION_get_protocol_version(session);
}

// The ticket's hint in milliseconds, cut beforehand so that the multiplication can't overflow:
// 7200 gives 7200000. No hint gives 0, which SslSessionCache takes as its longest time.
oxu::duration_t LifetimeOf(const SSL_SESSION* session) {
  constexpr unsigned long kMostSeconds = std::numeric_limits<oxu::duration_t>::max() / 1000;
  return std::min(SSL_SESSION_get_ticket_lifetime_hint(session), kMostSeconds) * 1000;
}

}  // namespace

SslSessionReuse::SslSessionReuse(oxu::TracerRef tracer, ISslSessionCache* cache,
                                 oxu::string_view_t host, std::uint16_t port,
                                 oxu::string_view_t policy_digest, bool hold_back,
                                 oxu::datetime_t time)
    : tracer_(tracer.get()),
      cache_(cache),
      host_(host.begin(), host.end()),
      port_(port),
      key_(host_ + "#" + std::string(policy_digest.begin(), policy_digest.end())),
      time_(time) {
  // Sessions are then stored as they come, with the same end that Confirm uses for an unlimited
  // time.
  if (!hold_back) fresh_until_ = oxu::datetime_t::Invalid();
}

void SslSessionReuse::SslInitFunction(SSL* connection, NewSessionCallback callback) noexcept {
  if (!cache_) return;
  oxu::Guarded(tracer_, "SslInitFunction", [&] {
    Trace(tracer_, kTraceInfo) << "TrySetSslSession for " << host_ << ": " << port_;
    Trace(tracer_, kTraceDebug) << " SslInitFunction: SSL options: " << std::hex
                                << SSL_get_options(connection);
    SSL_CTX* const context = SSL_get_SSL_CTX(connection);
    // Set on the context, so this holds for its other connections too. Without the client mode
    // OpenSSL would not report a client's new sessions to the callback.
    SSL_CTX_set_session_cache_mode(context, SSL_SESS_CACHE_CLIENT);
    SSL_CTX_sess_set_new_cb(context, callback);

    oxu::bytes_t stored;
    // The key joins host and policy digest with '#', so a session made under another policy is not
    // found.
    if (const oxu::result_t result = cache_->GetSession(key_, port_, &stored); result != oxu::sOk) {
      Trace(tracer_, kTraceDebug) << "GetSession returned " << oxu::ResultCodeWithText{result};
      return;
    }
    Trace(tracer_, kTraceDebug) << "GetSession found session: " << stored.size();
    const oxu::openssl::ErrorScope errors;
    const std::uint8_t* bytes = stored.data();
    const oxu::openssl::SslSessionPtr session(
        d2i_SSL_SESSION(nullptr, &bytes, static_cast<long>(stored.size())));
    oxu::datetime_t fresh_until;
    // d2i_SSL_SESSION has moved `bytes` past the DER, and exactly one datetime_t must be left. If
    // that takes 8 bytes, a DER of 1000 needs a stored value of 1008; a shorter or longer one is
    // turned down.
    const bool has_end = session && stored.data() + stored.size() == bytes + sizeof fresh_until;
    if (has_end) std::memcpy(&fresh_until, bytes, sizeof fresh_until);
    // The bytes hold the session's secrets. They are wiped before any of the returns below, by a
    // call that the compiler may not drop as a useless write.
    if (!stored.empty()) explicit_bzero(stored.data(), stored.size());
    if (!has_end) {
      Trace(tracer_, oxu::kTraceError) << "d2i_SSL_SESSION failed";
      return;
    }
    // Compared with the time given at construction, not the moment of this call. An end equal to
    // it is already past.
    if (time_ >= fresh_until) {
      Trace(tracer_, kTraceInfo) << "The session rests on revocation data that is due";
      return;
    }
    // OpenSSL takes a reference of its own, so `session` may go at the end of the scope.
    const int result = SSL_set_session(connection, session.get());
    Trace(tracer_, kTraceDebug) << "SSL_set_session: " << result;
  });
}

void SslSessionReuse::OnNewSslSession(SSL_SESSION* session) noexcept {
  oxu::Guarded(tracer_, "OnNewSslSession", [&] {
    Trace(tracer_, kTraceInfo) << "OnNewSslSession";
    // With null for the output this only measures; the second call writes.
    const int size = i2d_SSL_SESSION(session, nullptr);
    if (size < 1) return;
    // The room behind the DER stays unfilled here, as the end time may not be known before
    // Confirm.
    HeldSession fresh{oxu::secure_bytes_t(size + sizeof time_), LifetimeOf(session)};
    // A separate pointer, because i2d_SSL_SESSION moves it past what it wrote.
    std::uint8_t* out = fresh.bytes.data();
    if (i2d_SSL_SESSION(session, &out) != size) return;
    Trace(tracer_, kTraceDebug) << " Store ssl session for " << host_ << ": " << port_ << ": "
                                << size << SessionFacts{session};
    // Replaces a session that still waits, so Confirm stores only the latest.
    held_ = std::move(fresh);
    if (!fresh_until_) {
      Trace(tracer_, kTraceDebug) << " Delaying ssl session save untill revocation checks";
    } else {
      StoreHeldSession();
    }
  });
}

void SslSessionReuse::Confirm(oxu::duration_t fresh_for) noexcept {
  // 0 confirms nothing: a session held back stays so.
  if (fresh_for == 0) return;
  // The largest duration means no end. Any other is counted from the time given at construction:
  // 60000 ends one minute after it. Once this is set, later sessions are stored without waiting.
  fresh_until_ = fresh_for == std::numeric_limits<oxu::duration_t>::max()
                     ? oxu::datetime_t::Invalid()
                     : oxu::datetime_t{time_.ticks + fresh_for * oxu::datetime::kMillisecond};
  oxu::Guarded(tracer_, "StoreSession", [&] { StoreHeldSession(); });
}

// fresh_until_ must be set, as it is read unchecked; both callers see to that.
void SslSessionReuse::StoreHeldSession() {
  if (!held_ || !cache_) return;
  // Taken out first, so a session is handed to the cache once, even if the cache refuses it.
  HeldSession session = *std::exchange(held_, std::nullopt);
  std::memcpy(session.bytes.data() + session.bytes.size() - sizeof *fresh_until_, &*fresh_until_,
              sizeof *fresh_until_);
  if (oxu::Succeeded(cache_->StoreSession(key_, port_, &session.lifetime, session.bytes))) {
    Trace(tracer_, kTraceInfo) << "Session was stored for " << host_ << " " << port_;
  }
}

}  // namespace network_services
