// Addresses as sockets tell them.
#pragma once

#include <sys/socket.h>

#include <oxu/runtime/value/ip_address.h>

namespace oxu::network {

// An address of another family is an empty endpoint.
ip_endpoint_t ToEndpoint(const sockaddr& address);

}  // namespace oxu::network
