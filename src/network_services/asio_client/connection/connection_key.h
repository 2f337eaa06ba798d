// What connections have in common that can take each other's place.
#pragma once

#include <cstdint>
#include <tuple>

#include <oxu/runtime/text/basic_string.h>
#include <oxu/runtime/value/ip_address.h>

#include "oxu/runtime/trace/trace_stream.h"

namespace network_casablanca {

struct ConnectionKey {
  enum Type : std::uint32_t { kTcp = 0, kSsl = 1 };

  oxu::string_t host = {};  // for whom TLS was set up; empty without it
  oxu::ip_endpoint_t endpoint = {};
  Type type = kTcp;
  // All else that must be the same: where a tunnel leads, and what the server was checked against.
  oxu::string_t partition = {};

  friend bool operator<(const ConnectionKey& a, const ConnectionKey& b) {
    const auto order = [](const ConnectionKey& key) {
      const bool scoped = key.endpoint.family() == oxu::IpFamily::kIpv6;
      return std::tuple(std::string_view(key.host), key.type, key.endpoint.address(),
                        key.endpoint.port(), scoped ? key.endpoint.v6().scope_id : 0,
                        std::string_view(key.partition));
    };
    return order(a) < order(b);
  }

  friend oxu::TraceStream& operator<<(oxu::TraceStream& stream, const ConnectionKey& key) {
    const char* const type = key.type == kTcp ? "Tcp" : key.type == kSsl ? "Ssl" : "Unknown";
    return stream << key.host << " ep " << key.endpoint << " - " << type;
  }
};

}  // namespace network_casablanca
