// The objects through which callers watch and cancel their requests.
#pragma once

#include <oxu/network_services/http/http_request.h>

namespace network_services::http_client {

// What the controller of a request, on either stack, offers to them.
struct IAsyncOperationWithProgress : oxu::Interface<0x1BC9A480> {
  virtual oxu::result_t Wait() = 0;
  virtual oxu::result_t TimedWait(std::uint32_t milliseconds) = 0;
  virtual oxu::result_t Cancel() = 0;
  virtual oxu::result_t GetProgress(HttpProgressInfo* progress) = 0;
};

// For IHttpClient. It also is an IHttpProgressSource and an IHttpRedirectInfo, which the controller
// must be too.
oxu::ObjectPtr<IAsyncOperationController> MakeOperationController(
    IAsyncOperationWithProgress* controller);

// For the newer interfaces.
oxu::ObjectPtr<IHttpAsyncOperation2> MakeOperation2(IAsyncOperationWithProgress* controller);

}  // namespace network_services::http_client
