// Who a request says it is to its server.
#pragma once

#include <memory>
#include <optional>

#include "network_services/asio_client/client/auth/token_exchange.h"
#include "network_services/asio_client/client/client_services.h"

namespace network_casablanca {

class ServerAuthorization {
 public:
  // On the caller's thread, as whose user it acts. Raises for credentials that can't be used, and
  // for a request that has an Authorization header besides.
  ServerAuthorization(const ClientServices& client, oxu::ITracer* tracer,
                      const RequestSettings& request, oxu::string_view_t host);

  // Whether it is the connection that gets authenticated: no other request may use that.
  bool BindsConnection() const { return parameters_.has_value(); }

  bool ExpectsChallenge() const { return exchange_ && exchange_->ExpectsChallenge(); }
  bool HasChallenge() const { return exchange_ && exchange_->HasChallenge(); }
  // Of an answer with status 401. True: the request is to be sent again, on the same connection.
  bool TakeChallenge(const HttpHeaders& headers);

  // Before each sending. Without a ticket for instance there is nothing to say, and the server's
  // answer to that is the caller's.
  oxu::Step<> Prepare();
  void AddHeader(HttpHeaders& headers);

  // For another connection to the same server.
  void Restart() { exchange_.reset(); }
  // For another server, which hears nothing.
  void Forget();

 private:
  oxu::ITracer* const tracer_;
  oxu::secure_string_t basic_;
  std::optional<network_services::ImpersonationHelper> caller_;
  std::optional<TokenExchange::Parameters> parameters_;
  std::unique_ptr<TokenExchange> exchange_;
};

}  // namespace network_casablanca
