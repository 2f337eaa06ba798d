/*
 * Turns a download that reports to a callback into a task that a coroutine can await. Download()
 * starts the client with a handler, which gathers the connection's details and the response and
 * then sets the completion that Download() waits on. A stop request cancels the client's request.
 */
#include "network_services/revocation/facade/download.h"

#include "oxu/runtime/object/object.h"

namespace network_services::certificate_revocation_checker {

using namespace http_client;

namespace {

class DownloadHandler : public Implements<IHttpRequestCallbackA, IExtendedRequestInfoCallback> {
 public:
  explicit DownloadHandler(const Completion<Downloaded>& ended) : ended_(ended) {}

  result_t RequestCompleted(result_t result, const HttpResponseView* response) override {
    // A success without a response has nothing to read, so it becomes eUnexpected; a failure keeps
    // its code.
    downloaded_.result = response || Failed(result) ? result : eUnexpected;
    if (response) {
      downloaded_.status_code = response->statusCode;
      downloaded_.content_type = string_view_t(response->contentType);
      for (const HttpHeaderView& header : response->headers) {
        downloaded_.headers.push_back(
            {string_t(string_view_t(header.name)), string_t(string_view_t(header.value))});
      }
    }
    ended_.Set(downloaded_);
    return sOk;
  }
  result_t OnExtendedRequestInfo(const ConnectionInfo* connection) override {
    downloaded_.host = string_view_t(connection->host);
    downloaded_.endpoint = connection->endpoint;
    return sOk;
  }

 private:
  const Completion<Downloaded> ended_;
  Downloaded downloaded_;
};

}  // namespace

Task<Downloaded> Download(ObjectPtr<IStatusDownloader> client, HttpRequestParams params,
                          RevocationRequestSettings settings, string_t url,
                          StatusQuery::Download download, CancellationToken stop) {
  // Both limits replace what the caller's params held; the limit on the whole download is
  // longest_time, passed to StartDownload().
  params.ConnectionTimeOut = download.longest_silence;
  params.RequestTimeOut = download.longest_silence;
  for (const HttpHeaderItem& header : download.headers) params.HeaderFields.push_back(header);
  const Completion<Downloaded> ended;
  const auto handler = Object<DownloadHandler>::New(ended);
  ObjectPtr<IAsyncRequest> request;
  // The client gets bare pointers to the body, the answer and the handler; this coroutine's frame
  // holds on to them until the wait below is over.
  ThrowIfFailed(
      client->StartDownload({settings, url, download.type, std::move(params), download.longest_time,
                             download.body.get(), download.answer.get(), handler.get()},
                            request.Ref()));
  const CancellationRegistration cancel(stop, [request] { request->Cancel(); });
  co_return co_await ended.GetTask();
}

}  // namespace network_services::certificate_revocation_checker
