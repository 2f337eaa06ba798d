// Addresses as fields of records.
#pragma once

#include <oxu/runtime/value/ip_address.h>
#include <oxu/runtime/value/record.h>
#include <oxu/serialization/value_codec.h>

namespace oxu {

OXU_VALUE(ipv4_t, 0x58E5A230, ValueCodec);
OXU_VALUE(ipv6_t, 0x5B61765E, ValueCodec);
OXU_VALUE(ip_t, 0xB1550054, ValueCodec);
OXU_VALUE(ipv4_endpoint_t, 0xFADBE59C, ValueCodec);
OXU_VALUE(ipv6_endpoint_t, 0x16E07B03, ValueCodec);
OXU_VALUE(ip_endpoint_t, 0x0202D02F, ValueCodec);
OXU_VALUE(ipv4_network_t, 0x2549B7ED, ValueCodec);
OXU_VALUE(ipv6_network_t, 0x7D250E2C, ValueCodec);
OXU_VALUE(ip_network_t, 0x9ED26D30, ValueCodec);

OXU_RECORD(port_range_t, 0x434BF2C1, start, end);
OXU_RECORD(mac48_value_type, 0x6E547F42, addr);
OXU_RECORD(mac48_address_t, 0xB5A0CBE9, address);
OXU_RECORD(mac64_value_type, 0x0B028788, addr);
OXU_RECORD(mac64_address_t, 0x5381C7B1, address);

}  // namespace oxu
