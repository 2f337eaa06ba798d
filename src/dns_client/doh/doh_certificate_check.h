// The verdict of a caller's handler on the certificates of a DoH server.
#pragma once

#include <oxu/dns_client/resolver.h>
#include <oxu/network_services/http/http_client.h>
#include <oxu/runtime/tracer.h>

namespace dns_client {

class DohCertificateCheck {
 public:
  using Request = network_services::http_client::CertificateRequestView;
  using Chain = oxu::range_t<const network_services::http_client::CertificateView*>;

  DohCertificateCheck(oxu::ITracer* tracer, IDohCertificateHandler* handler)
      : tracer_(tracer), handler_(handler) {}

  // Whatever goes wrong refuses the chain.
  bool operator()(const Request& request, Chain chain) const;

 private:
  bool AskHandler(const Request& request, Chain chain) const;

  oxu::ObjectPtr<oxu::ITracer> tracer_;
  oxu::ObjectPtr<IDohCertificateHandler> handler_;
};

}  // namespace dns_client
