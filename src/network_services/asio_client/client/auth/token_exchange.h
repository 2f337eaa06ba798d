// One NTLM or Negotiate authentication, with a server or a proxy: our first token, perhaps the
// peer's challenge, and our answer to that. It holds for the connection on which it took place.
#pragma once

#include <functional>
#include <memory>

#include <oxu/network_services/http/http_request.h>

#include "network_services/auth/authenticator.h"
#include "oxu/threading/io_context/step.h"

namespace network_casablanca {

class TokenExchange {
 public:
  using Headers = network_services::http_client::HttpHeaders;

  struct Parameters {
    oxu::ObjectPtr<oxu::ITracer> tracer;
    network_services::PlaintextAuth credentials;  // without a name: the current user's
    bool negotiate;                               // else NTLM
    const network_services::ImpersonationHelper& impersonation;
    oxu::string_t host;
  };

  // Makes the first token, for which it may have to wait for a ticket. Raises CheckFailedException
  // when the credentials give none.
  explicit TokenExchange(const Parameters& parameters);

  // The same for the I/O thread, which leaves the waiting to another one.
  static oxu::Step<std::unique_ptr<TokenExchange>> Begin(const Parameters& parameters);

  // Whether the next request is sure to be turned away with a challenge, so that a body would be
  // sent in vain. Not with a ticket, which is usually accepted at once.
  bool ExpectsChallenge() const { return is_ntlm_ && stage_ == Stage::kOffering; }

  // Takes the challenge from the headers of this name. False when there is none, or one has been
  // answered already.
  bool TakeChallenge(const Headers& headers, oxu::string_view_t name);
  bool HasChallenge() const { return stage_ == Stage::kChallenged; }

  // Adds what the next request has to say, if anything. Raises for a challenge that makes no sense.
  void AddHeader(Headers& headers, oxu::string_view_t name);

  // The peer has let a request pass: nothing more is said.
  void Finish() { stage_ = Stage::kDone; }
  bool IsFinished() const { return stage_ == Stage::kDone; }

 private:
  enum class Stage { kOffering, kChallenged, kDone };

  const bool negotiate_;
  network_services::TwoStepAuthenticatorHelper authenticator_;
  Stage stage_ = Stage::kOffering;
  oxu::string_t token_;  // our first one, then the challenge
  const bool is_ntlm_;   // also where Negotiate has come down to that
};

}  // namespace network_casablanca
