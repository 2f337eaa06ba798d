// A caller's connection observer, told through the newer of its interfaces if it has that.
#pragma once

#include <oxu/network_services/http/http_client.h>

namespace network_services::http_client {

class ConnectionObserver {
 public:
  ConnectionObserver() = default;
  explicit ConnectionObserver(IHttpConnectionObserver* observer) : older_(observer) {
    if (observer) oxu::QueryInterface(observer, newer_);
  }

  explicit operator bool() const { return static_cast<bool>(older_); }

  // sFalse when nobody is told.
  oxu::result_t HandleConnectionEvent(ConnectionEvent event,
                                      const ConnectionInfo& connection) const {
    if (newer_) return newer_->HandleConnectionEvent(event, connection);
    if (!older_ || event == ConnectionEvent::kConnected) return oxu::sFalse;
    return older_->HandleConnectionEvent(event, connection);
  }

 private:
  oxu::ObjectPtr<IHttpConnectionObserver> older_;
  oxu::ObjectPtr<IHttpConnectionObserver2> newer_;
};

}  // namespace network_services::http_client
