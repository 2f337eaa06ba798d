// What the client on libcurl does for the facade that checks its chains.
#pragma once

#include <oxu/network_services/http/http_request.h>
#include <oxu/network_services/revocation/revocation.h>

namespace network_services::certificate_revocation_checker {

// Valid during the call only; the client takes references on the objects.
struct StatusDownload {
  const RevocationRequestSettings& settings;
  oxu::string_view_t url;
  http_client::RequestType type;
  http_client::HttpRequestParams params;
  std::uint32_t longest_time;  // of all of it, in milliseconds
  oxu::IIO* body;              // null for GET
  oxu::IIO* answer;
  http_client::IHttpRequestCallbackA* handler;
};

struct IStatusDownloader : oxu::Interface<0xA3D90C57> {
  // After a failure nothing was started, and the handler isn't called.
  virtual oxu::result_t StartDownload(const StatusDownload& download, IAsyncRequest** request) = 0;
};

}  // namespace network_services::certificate_revocation_checker
