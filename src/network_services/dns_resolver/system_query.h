// One question to the system's name service.
#pragma once

#include <string>

#include <oxu/runtime/value/ip_address.h>

#include "network_services/dns_resolver/lookup_kinds.h"

namespace network_services::dns_resolver {

// Prepare answers why the question can't be asked. Run blocks until the system has answered.
template <class Kind>
class SystemQuery;

template <>
class SystemQuery<Forward> {
 public:
  oxu::result_t Prepare(oxu::wstring_view_t name);
  oxu::result_t Run(const DnsCacheRequest& request, Forward::Results* addresses) const;

  const std::string& text() const { return ascii_name_; }

 private:
  std::string ascii_name_;
};

template <>
class SystemQuery<Reverse> {
 public:
  oxu::result_t Prepare(oxu::string_view_t address);
  oxu::result_t Run(const DnsCacheRequest& request, Reverse::Results* names) const;

  const std::string& text() const { return text_; }

 private:
  std::string text_;
  oxu::ip_t address_;
};

}  // namespace network_services::dns_resolver
