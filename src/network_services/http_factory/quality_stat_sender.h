// Passes the records of failed requests on to the host: to its telemetry client at once, or else to
// its statistics service, on a thread of its own.
#pragma once

#include <oxu/network_services/http/http_statistics.h>
#include <oxu/runtime/telemetry_client.h>
#include <oxu/threading/thread_pool.h>

#include "oxu/runtime/object/object.h"
#include "oxu/runtime/sync/teardown.h"

namespace network_services::http_client {

class HttpQualityStatSender : public oxu::ObjectBase,
                              public oxu::ImplementsNulling<IHttpQualityStatSender>,
                              public oxu::ThreadOwner {
 public:
  explicit HttpQualityStatSender(oxu::IServiceLocator* locator);
  // Waits for the records that are queued.
  ~HttpQualityStatSender();

  oxu::result_t SendHttpErrorInfoStat(const HttpErrorInfo& info) override;

 private:
  // One of the two.
  oxu::ObjectPtr<oxu::ITelemetryClient> telemetry_;
  oxu::ObjectPtr<oxu::IThreadPool2> pool_;
};

}  // namespace network_services::http_client
