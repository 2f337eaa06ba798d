// A request of IHttpClient, and the operation object that its caller gets.
#pragma once

#include <mutex>

#include <oxu/runtime/implements.h>

#include "network_services/asio_wrapper/request_controller.h"

namespace network_services::http_client {

// Joins the interfaces that a caller sees with the RequestController that runs the request.
// Waiting, cancelling and progress go straight to the controller, while this class adds the
// callback and a copy of the final URLs. The outcome comes in through Report, and the getters may
// be called from another thread, so the copy has a mutex of its own.
class AsyncHttpRequestControllerDeprecated
    : public oxu::Implements<IAsyncOperationController, IHttpRedirectInfo, IHttpProgressSource>,
      public RequestController {
 public:
  // The callback may be null.
  AsyncHttpRequestControllerDeprecated(oxu::ITracer* tracer,
                                       const network_casablanca::RequestSettings& request,
                                       IHttpClientRequestCallback* callback);
  ~AsyncHttpRequestControllerDeprecated();

  // Left pure, so this class can't be created as it is: a class derived from it has to do the
  // counting.
  std::uint32_t AddRef() override = 0;
  std::uint32_t Release() override = 0;

  oxu::result_t Wait() override { return WaitUntilDone(); }
  oxu::result_t WaitFor(oxu::duration_t milliseconds) override {
    return WaitUntilDone(milliseconds);
  }
  oxu::result_t Cancel() override { return RequestCancel(); }
  oxu::result_t GetProgress(HttpProgressInfo* progress) override { return ReadProgress(progress); }

  // eInvalidState unless the request has succeeded.
  oxu::result_t GetRedirectUrl(oxu::string_t* url) override;
  oxu::result_t GetEffectiveUrl(oxu::string_t* url) override;

 private:
  bool HasCallback() const override { return static_cast<bool>(callback_); }
  oxu::result_t MapFailure(oxu::result_t result) const override;
  void Report(oxu::result_t result, const Response* response) override;

  oxu::result_t CopyUrl(const char* operation, const oxu::string_t& stored, oxu::string_t* url);

  // Null when none was given, and again once Report has taken it out for its call.
  oxu::ObjectPtr<IHttpClientRequestCallback> callback_;

  // Guards the two URLs and the result below, but not the callback.
  std::mutex mutex_;
  oxu::string_t redirect_url_;
  oxu::string_t effective_url_;
  // Starts as a failure, so that the getters refuse until Report has stored a success.
  oxu::result_t result_ = oxu::eNotInitialized;
};

}  // namespace network_services::http_client
