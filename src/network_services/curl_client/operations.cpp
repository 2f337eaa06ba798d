#include "network_services/curl_client/operations.h"

#include "oxu/runtime/object/object.h"

namespace network_services::http_client {

using namespace oxu;

namespace {

class OperationController
    : public Implements<IAsyncOperationController, IHttpProgressSource, IHttpRedirectInfo> {
 public:
  explicit OperationController(IAsyncOperationWithProgress* controller)
      : controller_(controller), urls_(QueryInterfaceOrThrow<IHttpRedirectInfo>(controller)) {}

  result_t Wait() override { return controller_->Wait(); }
  result_t WaitFor(duration_t milliseconds) override {
    return controller_->TimedWait(milliseconds);
  }
  result_t Cancel() override { return controller_->Cancel(); }
  result_t GetProgress(HttpProgressInfo* progress) override {
    return controller_->GetProgress(progress);
  }
  result_t GetRedirectUrl(string_t* url) override { return urls_->GetRedirectUrl(url); }
  result_t GetEffectiveUrl(string_t* url) override { return urls_->GetEffectiveUrl(url); }

 private:
  const ObjectPtr<IAsyncOperationWithProgress> controller_;
  const ObjectPtr<IHttpRedirectInfo> urls_;
};

class Operation2 : public Implements<IHttpAsyncOperation2> {
 public:
  explicit Operation2(IAsyncOperationWithProgress* controller) : controller_(controller) {}

  result_t Wait() override { return controller_->Wait(); }
  result_t TimedWait(std::uint32_t milliseconds) override {
    return controller_->TimedWait(milliseconds);
  }
  result_t Cancel() override { return controller_->Cancel(); }
  result_t GetRequestProgress(HttpProgressInfo* progress) override {
    return controller_->GetProgress(progress);
  }
  Value* GetValue() override { return &value_; }

 private:
  const ObjectPtr<IAsyncOperationWithProgress> controller_;
  Value value_;
};

}  // namespace

ObjectPtr<IAsyncOperationController> MakeOperationController(
    IAsyncOperationWithProgress* controller) {
  return Object<OperationController>::New(controller);
}

ObjectPtr<IHttpAsyncOperation2> MakeOperation2(IAsyncOperationWithProgress* controller) {
  return Object<Operation2>::New(controller);
}

}  // namespace network_services::http_client
