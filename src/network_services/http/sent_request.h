// What is known of a request on its way, and what follows from it when no answer comes. Both HTTP
// clients ask here.
#pragma once

#include <algorithm>
#include <chrono>

#include <oxu/runtime/result.h>

namespace network_services::http_client {

struct SentRequest {
  using Clock = std::chrono::steady_clock;

  // Another connection may have more luck. But an answer can be lost with its connection, and then
  // the request has been carried out, or is what has brought the server down. A server can also
  // work on one and leave its body unread, but hardly ends the connection at once then. And one
  // that takes too long for its server would do so each time, unless the server has refused it.
  bool MayBeSentAgain(int vain_attempts) const {
    return (vain_attempts == 0 || refused || IsRecent()) &&
           (may_be_done_twice || untouched || (on_idle_connection && partly_unread && IsRecent()));
  }
  bool IsRecent() const { return Clock::now() - sent < std::chrono::seconds(1); }

  // Then the path of the connections to the same peer that have brought nothing since it was sent
  // may be lost too. `last_byte` is when something of its answer came, if anything.
  bool HasWaitedInVain(oxu::result_t result, Clock::time_point last_byte = {}) const {
    return result == oxu::eTimeout ||
           (result == oxu::eCancelled &&
            Clock::now() - std::max(sent, last_byte) >= std::chrono::seconds(1));
  }

  bool may_be_done_twice = false;   // no POST, or one whose caller says so
  bool on_idle_connection = false;  // which another request has made
  Clock::time_point sent = Clock::now();
  bool untouched = false;      // it never left, or the server says so
  bool refused = false;        // the latter
  bool partly_unread = false;  // by the server, as of the connection's end
};

}  // namespace network_services::http_client
