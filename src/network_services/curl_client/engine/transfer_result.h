// What libcurl's verdict on a transfer means to the caller.
#pragma once

#include <oxu/runtime/result.h>

namespace network_services::http_client {

// Beside libcurl's own codes: the transfer was removed before it had ended.
inline constexpr int kTransferRemoved = 102;

// `connect_status` is the proxy's answer to CONNECT, or 0.
oxu::result_t TransferCodeToResult(int code, long connect_status);

}  // namespace network_services::http_client
