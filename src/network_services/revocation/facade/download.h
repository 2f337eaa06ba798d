// How revocation data is fetched with a client on libcurl.
#pragma once

#include "network_services/revocation/contract/status_downloader.h"
#include "network_services/revocation/status/source.h"

namespace network_services::certificate_revocation_checker {

// What the query asks for is added to `params`. Fails when the client can't start it.
Task<Downloaded> Download(ObjectPtr<IStatusDownloader> client,
                          http_client::HttpRequestParams params, RevocationRequestSettings settings,
                          string_t url, StatusQuery::Download download, CancellationToken stop);

}  // namespace network_services::certificate_revocation_checker
