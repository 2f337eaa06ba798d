// Several addresses in a trace line.
#pragma once

#include <utility>

#include <oxu/runtime/value/ip_address.h>

namespace dns_client {

// Of addresses or endpoints: written with ", " between them.
template <class Address>
struct AddressList {
  explicit AddressList(const oxu::vector_t<Address>& list) : addresses(list) {}

  const oxu::vector_t<Address>& addresses;
};

template <oxu::TextStream Stream, class Address>
Stream& operator<<(Stream& stream, const AddressList<Address>& list) {
  const char* separator = "";
  for (const Address& address : list.addresses) stream << std::exchange(separator, ", ") << address;
  return stream;
}

}  // namespace dns_client
