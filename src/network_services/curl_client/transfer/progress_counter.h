// The progress of a request: the sum over its transfers. Any thread may use it.
#pragma once

#include <mutex>

#include <oxu/network_services/http/http_request.h>

namespace network_services::http_client {

class ProgressCounter {
 public:
  void BeginTransfer() {
    const std::lock_guard lock(mutex_);
    previous_ = Sum();
    current_ = {};
  }
  void Update(const HttpProgressInfo& current) {
    const std::lock_guard lock(mutex_);
    current_ = current;
  }
  HttpProgressInfo Get() const {
    const std::lock_guard lock(mutex_);
    return Sum();
  }

 private:
  HttpProgressInfo Sum() const {
    return {previous_.UploadFullSize + current_.UploadFullSize,
            previous_.UploadProcessedSize + current_.UploadProcessedSize,
            previous_.DownloadFullSize + current_.DownloadFullSize,
            previous_.DownloadCurrentSize + current_.DownloadCurrentSize};
  }

  mutable std::mutex mutex_;
  HttpProgressInfo previous_;
  HttpProgressInfo current_;
};

}  // namespace network_services::http_client
