#include "network_services/curl_client/engine/transfer_result.h"

#include <curl/curl.h>

#include <oxu/network_services/http/http_errors.h>

namespace network_services::http_client {

oxu::result_t TransferCodeToResult(int code, long connect_status) {
  if ((code == CURLE_COULDNT_CONNECT || code == CURLE_RECV_ERROR) && connect_status >= 400 &&
      connect_status < 600) {
    if (connect_status == 403) return eProxyConnectForbidden;
    return connect_status == 407 ? eProxyConnectNoAuth : eProxyConnectOther;
  }
  switch (code) {
    case CURLE_OK:
      return oxu::sOk;
    case CURLE_UNSUPPORTED_PROTOCOL:
      return eUnsupportedProtocol;
    case CURLE_URL_MALFORMAT:
      return eInvalidUrl;
    case CURLE_COULDNT_RESOLVE_PROXY:
      return eCouldntResolveProxy;
    case CURLE_COULDNT_RESOLVE_HOST:
      return eCouldntResolveHost;
    case CURLE_COULDNT_CONNECT:
      return eCouldntConnect;
    case CURLE_REMOTE_ACCESS_DENIED:
      return oxu::eAccessDenied;
    case CURLE_PARTIAL_FILE:
    case CURLE_GOT_NOTHING:
    case CURLE_SEND_ERROR:
    case CURLE_RECV_ERROR:
    case CURLE_HTTP2_STREAM:
      return eUnexpectedNetworkError;
    case CURLE_OUT_OF_MEMORY:
      return oxu::eOutOfMemory;
    case CURLE_OPERATION_TIMEDOUT:
      return oxu::eTimeout;
    case CURLE_SSL_CONNECT_ERROR:
    case CURLE_SSL_CIPHER:
    case CURLE_SSL_ENGINE_INITFAILED:
    case CURLE_SSL_SHUTDOWN_FAILED:
      return eSslConnectError;
    case CURLE_ABORTED_BY_CALLBACK:
      return oxu::eMediaError;
    case CURLE_TOO_MANY_REDIRECTS:
      return eTooManyRedirects;
    case CURLE_SSL_CERTPROBLEM:
    case CURLE_PEER_FAILED_VERIFICATION:
    case CURLE_SSL_ISSUER_ERROR:
    case CURLE_SSL_PINNEDPUBKEYNOTMATCH:
    case CURLE_SSL_INVALIDCERTSTATUS:
      return eInvalidPeerCertificate;
    case CURLE_SSL_CACERT_BADFILE:
      return eInvalidSslCertificatesPath;
    case kTransferRemoved:
      return oxu::eCancelled;
  }
  return oxu::eUnexpected;
}

}  // namespace network_services::http_client
