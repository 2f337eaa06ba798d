// libcurl's own account of a transfer, in the trace and without credentials.
#pragma once

#include <curl/curl.h>

#include <string_view>

#include "network_services/http/request_trace.h"

namespace network_services::http_client {

// Of bodies and TLS records only the size is shown, unless `show_data`.
void CurlDebugTrace(const RequestLog& log, bool show_data, curl_infotype type,
                    std::string_view data);

}  // namespace network_services::http_client
