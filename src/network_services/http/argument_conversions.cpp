#include "network_services/http/argument_conversions.h"

#include <string>

#include <oxu/runtime/exception.h>

namespace network_services::http_client {

using namespace oxu;

RequestType ToRequestType(RequestType type) {
  if (type > RequestType::kHead) {
    ThrowCheckResultFailedWithMessage(
        eInvalidArgument,
        "Unknown request type " + std::to_string(static_cast<std::uint32_t>(type)));
  }
  return type;
}

HttpRequestParamsView ToParamsView(const HttpRequestParamsBase& params,
                                   const optional_t<ip_t>& address) {
  HttpRequestParamsView view{params, {}, 0};
  if (!address) return view;
  // As an endpoint it would be [::], which is this very machine.
  if (address->empty()) ThrowCheckResultFailedWithMessage(eInvalidArgument, "empty address");
  view.endpoint = ip_endpoint_t(*address, 0);
  return view;
}

}  // namespace network_services::http_client
