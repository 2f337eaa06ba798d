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

struct SessionFacts {
  const SSL_SESSION* session;
};

oxu::TraceStream& operator<<(oxu::TraceStream& stream, SessionFacts facts) {
  const SSL_SESSION* const session = facts.session;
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

constexpr oxu::duration_t kForever = std::numeric_limits<oxu::duration_t>::max();

oxu::duration_t LifetimeOf(const SSL_SESSION* session) {
  constexpr unsigned long kMostSeconds = kForever / 1000;
  return std::min(SSL_SESSION_get_ticket_lifetime_hint(session), kMostSeconds) * 1000;
}

void Append(oxu::bytes_t& to, oxu::byte_range_t piece) {
  const auto size = static_cast<std::uint32_t>(piece.size());
  const auto* const first = reinterpret_cast<const std::uint8_t*>(&size);
  to.insert(to.end(), first, first + sizeof size);
  to.insert(to.end(), piece.begin(), piece.end());
}

// What Append has written, as far as it is whole.
SslSessionReuse::Proofs Split(const std::uint8_t* from, const std::uint8_t* end) {
  SslSessionReuse::Proofs pieces;
  for (std::uint32_t size; end - from >= std::ptrdiff_t{sizeof size}; from += size) {
    std::memcpy(&size, from, sizeof size);
    from += sizeof size;
    if (end - from < std::ptrdiff_t{size}) break;
    pieces.emplace_back(from, from + size);
  }
  return pieces;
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
  if (!hold_back) Confirm(kForever, {});
}

void SslSessionReuse::SslInitFunction(SSL* connection, NewSessionCallback callback) noexcept {
  if (!cache_) return;
  oxu::Guarded(tracer_, "SslInitFunction", [&] {
    Trace(tracer_, kTraceInfo) << "TrySetSslSession for " << host_ << ": " << port_;
    Trace(tracer_, kTraceDebug) << " SslInitFunction: SSL options: " << std::hex
                                << SSL_get_options(connection);
    SSL_CTX* const context = SSL_get_SSL_CTX(connection);
    SSL_CTX_set_session_cache_mode(context, SSL_SESS_CACHE_CLIENT);
    SSL_CTX_sess_set_new_cb(context, callback);

    oxu::bytes_t stored;
    if (const oxu::result_t result = cache_->GetSession(key_, port_, &stored); result != oxu::sOk) {
      Trace(tracer_, kTraceDebug) << "GetSession returned " << oxu::ResultCodeWithText{result};
      return;
    }
    Trace(tracer_, kTraceDebug) << "GetSession found session: " << stored.size();
    const oxu::openssl::ErrorScope errors;
    const std::uint8_t* rest = stored.data();
    const oxu::openssl::SslSessionPtr session(
        d2i_SSL_SESSION(nullptr, &rest, static_cast<long>(stored.size())));
    if (session) proofs_ = Split(rest, stored.data() + stored.size());
    if (!stored.empty()) explicit_bzero(stored.data(), stored.size());
    oxu::datetime_t fresh_until;
    if (proofs_.empty() || proofs_.back().size() != sizeof fresh_until) {
      Trace(tracer_, oxu::kTraceError) << "d2i_SSL_SESSION failed";
      return;
    }
    std::memcpy(&fresh_until, proofs_.back().data(), sizeof fresh_until);
    proofs_.pop_back();
    if (time_ >= fresh_until) {
      Trace(tracer_, kTraceInfo) << "The session rests on revocation data that is due";
      return;
    }
    const int result = SSL_set_session(connection, session.get());
    Trace(tracer_, kTraceDebug) << "SSL_set_session: " << result;
  });
}

void SslSessionReuse::OnNewSslSession(SSL_SESSION* session) noexcept {
  oxu::Guarded(tracer_, "OnNewSslSession", [&] {
    Trace(tracer_, kTraceInfo) << "OnNewSslSession";
    const int size = i2d_SSL_SESSION(session, nullptr);
    if (size < 1) return;
    HeldSession fresh{oxu::secure_bytes_t(size), LifetimeOf(session)};
    std::uint8_t* out = fresh.bytes.data();
    if (i2d_SSL_SESSION(session, &out) != size) return;
    Trace(tracer_, kTraceDebug) << " Store ssl session for " << host_ << ": " << port_ << ": "
                                << size << SessionFacts{session};
    held_ = std::move(fresh);
    if (!confirmed_) {
      Trace(tracer_, kTraceDebug) << " Delaying ssl session save untill revocation checks";
    } else {
      StoreHeldSession();
    }
  });
}

void SslSessionReuse::Confirm(oxu::duration_t fresh_for, const Proofs& proofs) noexcept {
  if (fresh_for == 0) return;
  oxu::Guarded(tracer_, "StoreSession", [&] {
    oxu::datetime_t fresh_until{time_.ticks + fresh_for * oxu::datetime::kMillisecond};
    if (fresh_for == kForever) fresh_until = oxu::datetime_t::Invalid();
    oxu::bytes_t confirmed;
    for (const oxu::bytes_t& proof : proofs) Append(confirmed, proof);
    const auto* const first = reinterpret_cast<const std::uint8_t*>(&fresh_until);
    Append(confirmed, {first, first + sizeof fresh_until});
    confirmed_ = std::move(confirmed);
    StoreHeldSession();
  });
}

void SslSessionReuse::StoreHeldSession() {
  if (!held_ || !cache_) return;
  HeldSession session = *std::exchange(held_, std::nullopt);
  session.bytes.insert(session.bytes.end(), confirmed_->begin(), confirmed_->end());
  if (oxu::Succeeded(cache_->StoreSession(key_, port_, &session.lifetime, session.bytes))) {
    Trace(tracer_, kTraceInfo) << "Session was stored for " << host_ << " " << port_;
  }
}

}  // namespace network_services
