/*
 * Checks how IPv4 and IPv6 addresses, endpoints and networks are read from text and written back,
 * mostly through tables that pair an input with the text expected in return. A row runs the parser
 * and compares status, value or written form, so reading and writing are held to the same
 * canonical spelling. Refused address texts must also leave the caller's variable as it was. The
 * last test fills system socket structures with inet_pton and expects the same endpoints the text
 * parser gives.
 */
#include <arpa/inet.h>
#include <gtest/gtest.h>

#include <oxu/runtime/value/ip_address.h>
#include <sstream>
#include <string>

#include "oxu/runtime/value/socket_address.h"

namespace oxu {
namespace {

using std::literals::operator""sv;

// Goes through operator<<, so the tables below check the stream output and not a separate
// conversion function.
template <class T>
std::string Written(const T& value) {
  std::ostringstream stream;
  stream << value;
  return stream.str();
}

TEST(IpAddressTest, ReadsAndWritesAddresses) {
  const struct {
    std::string_view text;
    std::string_view written;  // "-": refused
  } kTexts[] = {
      {"", ""},
      {"\0garbage"sv, ""},
      {"1.2.3.4\0garbage"sv, "1.2.3.4"},
      {"255.255.255.255", "255.255.255.255"},
      {"010.0x10.0.1", "8.16.0.1"},
      {"0377.0XfF.0x00001.000000000000000000000001", "255.255.1.1"},
      {"1.2.3.4:80", "1.2.3.4"},
      {"256.1.1.1", "-"},
      {"0400.1.1.1", "-"},
      {"08.1.1.1", "-"},
      {"0x.1.1.1", "-"},
      {"4294967297.1.1.1", "-"},
      {"18446744073709551617.1.1.1", "-"},
      {"1.2.3", "-"},
      {"1.2.3.4.5", "-"},
      {"1.2.3.", "-"},
      {"1.2.3.4 ", "-"},
      {"1.2.3.4:", "-"},
      {"1.2.3.4:65536", "-"},
      {"1.2.3:4", "-"},  // the early colon makes it an IPv6 text

      {"::", "::"},
      {"::1", "::1"},
      {"1::", "1::"},
      {"1:0:0:1:0:0:0:1", "1::1:0:0:0:1"},  // the first run, not the longest
      {"0:1:0:1:0:1:0:1", "0:1:0:1:0:1:0:1"},
      {"1::3:4:5:6:7:8", "1:0:3:4:5:6:7:8"},
      {"1:2:3:4:5:6:0:0", "1:2:3:4:5:6::"},
      {"0:0:0:0:0:0:0:0", "::"},
      {"0ABCD::00000000000000000001", "abcd::1"},
      {"::2:3:4:5:6:7:8", "-"},  // eight colons
      {"1:2:3:4:5:6:7::", "-"},
      {"1::2::3", "-"},
      {":::", "-"},
      {":1", "-"},
      {"1:", "-"},
      {"1:2:3:4:5:6:7", "-"},
      {"1:2:3:4:5:6:7:8:9", "-"},
      {"::10000", "-"},
      {"::g", "-"},

      {"::ffff:192.0.2.1", "::ffff:192.0.2.1"},
      {"::ffff:0:192.0.2.1", "::ffff:0:192.0.2.1"},
      {"::ffff:0:0:1", "::ffff:0:0.0.0.1"},
      {"::0xc0.0.2.01", "::192.0.2.1"},
      {"::0.1.0.0", "::0.1.0.0"},
      {"::0.0.255.255", "::ffff"},
      {"1:2:3:4:5:6:7.8.9.10", "1:2:3:4:5:6:708:90a"},
      {"1:2:3:4:5::7.8.9.10", "1:2:3:4:5:0:708:90a"},
      {"fe80::5efe:1.2.3.4", "fe80::5efe:1.2.3.4"},
      {"fe80::1:5efe:0:0", "fe80::1:5efe:0.0.0.0"},
      {"1:2:3:4:5:6:7:7.8.9.10", "-"},
      {"::1.2.3", "-"},
      {"::1.2.3.4:5", "-"},
      {"::256.1.1.1", "-"},

      {"fe80::1%12", "fe80::1"},
      {"[fe80::1%12]:443", "fe80::1"},
      {"[::1]", "::1"},
      {"[::1", "-"},
      {"::1]", "-"},
      {"[::1]443", "-"},
      {"[::1]:", "-"},
      {"::1%", "-"},
      {"::1%eth0", "-"},
      {"::1%4294967296", "-"},
  };
  for (const auto& [text, written] : kTexts) {
    // A value that no row produces. It shows that a refused text changes nothing, and that the
    // empty text, which is accepted, really replaces the old address with an empty one.
    const ip_t before = ipv4_t{42};
    ip_t address = before;
    const result_t result = ParseIpAddress(text, address);
    EXPECT_EQ(result, written == "-" ? eUnspecified : sOk) << text;
    if (written == "-") {
      EXPECT_EQ(address, before) << text;
    } else {
      EXPECT_EQ(Written(address), written) << text;
    }
  }
}

TEST(IpAddressTest, KeepsTheBytesInTheirPlaces) {
  ip_t v4, v6;
  ASSERT_EQ(ParseIpAddress("1.2.3.4", v4), sOk);
  ASSERT_EQ(ParseIpAddress("1:2:3:4:5:6:7:8", v6), sOk);
  EXPECT_EQ(v4, ip_t(ipv4_t{0x01020304}));
  EXPECT_EQ(v6, ip_t(ipv6_t{0x0005000600070008, 0x0001000200030004}));

  // The swap reverses the whole sixteen bytes, not each half alone. On a little-endian host the
  // result lies in memory as 00 01 00 02 up to 00 08; "\10" is octal for 8.
  const ipv6_t network_order = SwapByteOrder(v6.v6());
  EXPECT_EQ(std::memcmp(&network_order, "\0\1\0\2\0\3\0\4\0\5\0\6\0\7\0\10", 16), 0);

  // The second member is the high half and decides first: {0, 1} is greater although the other low
  // half is all ones.
  EXPECT_EQ(Compare({0, 1}, {~0ull, 0}), 1);
  EXPECT_EQ(Compare({1, 1}, {2, 1}), -1);
  EXPECT_EQ(Compare({1, 1}, {1, 1}), 0);
}

TEST(IpAddressTest, ReadsAndWritesEndpoints) {
  const struct {
    const char* text;
    // An IPv6 endpoint is given as address, scope and port. 0xFE80 shifted by 48 puts fe80 into
    // the topmost group of the high half.
    ip_endpoint_t endpoint;
    const char* written;
  } kEndpoints[] = {
      {"", {}, ""},
      {"1.2.3.4", ipv4_endpoint_t{{0x01020304}, 0}, "1.2.3.4"},
      {"255.255.255.255:65535", ipv4_endpoint_t{{~0u}, 65535}, "255.255.255.255:65535"},
      {"fe80::1%12", ipv6_endpoint_t{{1, 0xFE80ull << 48}, 12, 0}, "fe80::1%12"},
      {"[fe80::1%12]:443", ipv6_endpoint_t{{1, 0xFE80ull << 48}, 12, 443}, "[fe80::1%12]:443"},
      {"[::1]", ipv6_endpoint_t{{1, 0}, 0, 0}, "::1"},
      {"[ffff:ffff:ffff:ffff:ffff:5efe:255.255.255.255%4294967295]:65535",  // the longest
       ipv6_endpoint_t{{0xFFFF5EFEFFFFFFFF, ~0ull}, ~0u, 65535},
       "[ffff:ffff:ffff:ffff:ffff:5efe:255.255.255.255%4294967295]:65535"},
  };
  for (const auto& [text, endpoint, written] : kEndpoints) {
    // Address and port both start out set, so the row with the empty text passes only if the
    // parser clears them.
    ip_endpoint_t parsed(ipv4_t{42}, 42);
    EXPECT_EQ(ParseIpEndpoint(text, parsed), sOk) << text;
    EXPECT_EQ(parsed, endpoint) << text;
    // Brackets and port appear only when the port isn't zero, which is why "[::1]" comes back as
    // "::1". A scope is written in both forms.
    EXPECT_EQ(Written(endpoint), written);
  }
  EXPECT_EQ(ip_endpoint_t(ipv4_t{1}, 80).address(), ip_t(ipv4_t{1}));
  EXPECT_EQ(ip_endpoint_t(ipv4_t{1}, 80).port(), 80);
  EXPECT_EQ(Written(ip_endpoint_t(ip_t(), 80)), "[::]:80");
}

TEST(IpAddressTest, ReadsAndWritesNetworks) {
  const struct {
    const char* text;
    const char* written;
  } kNetworks[] = {
      {"", ""},
      {"192.168.0.0/24", "192.168.0.0/24"},
      {"0.0.0.0/0", "0.0.0.0/0"},
      {"10.0.0.0/32", "10.0.0.0/32"},
      {"10.0.0.0/33", "-"},
      {"10.0.0.0", "-"},
      {"10.0.0.0/", "-"},
      {"10.0.0.0/8 ", "-"},
      {"fe80::%3/128", "fe80::%3/128"},
      {"::/0", "::/0"},
      {"::/129", "-"},
      {"[::]/0", "-"},
  };
  for (const auto& [text, written] : kNetworks) {
    ip_network_t network;
    const bool parsed = Succeeded(ParseIpNetwork(text, network));
    // Folds a refusal into "-", so one comparison covers both the status and the written text. A
    // prefix length is required, and it may reach 32 for IPv4 and 128 for IPv6.
    EXPECT_EQ(parsed ? network::IpNetworkToString(network) : "-"sv, std::string_view(written))
        << text;
  }
}

TEST(IpAddressTest, RaisesForTheFirstBadAddressOfAList) {
  // The empty text in the middle is no error: it becomes an empty address and is written back as
  // an empty text, so the list keeps its length and order.
  const vector_t<string_t> texts{string_t("::1"), string_t(), string_t("1.2.3.4")};
  EXPECT_EQ(ToString(ParseIpAddresses(texts)), texts);
  try {
    ParseIpAddresses({string_t("::1"), string_t("x")});
    FAIL();
  } catch (const std::runtime_error& error) {
    EXPECT_STREQ(error.what(), "Invalid format of ip address");
  }
}

TEST(SocketAddress, IsReadAsTheSystemWritesIt) {
  // Port and address are stored in network byte order here, by htons and inet_pton, so ToEndpoint
  // has to turn both into host order to match the parsed text.
  sockaddr_in v4{};
  v4.sin_family = AF_INET;
  v4.sin_port = htons(443);
  inet_pton(AF_INET, "192.0.2.1", &v4.sin_addr);
  EXPECT_EQ(network::ToEndpoint(reinterpret_cast<const sockaddr&>(v4)),
            ParseIpEndpointOrThrow("192.0.2.1:443"));

  sockaddr_in6 v6{};
  v6.sin6_family = AF_INET6;
  v6.sin6_port = htons(443);
  v6.sin6_scope_id = 7;
  inet_pton(AF_INET6, "fe80::1:2", &v6.sin6_addr);
  EXPECT_EQ(network::ToEndpoint(reinterpret_cast<const sockaddr&>(v6)),
            ParseIpEndpointOrThrow("[fe80::1:2%7]:443"));

  // A zeroed sockaddr names neither AF_INET nor AF_INET6, and yields an empty endpoint instead of
  // an error.
  EXPECT_TRUE(network::ToEndpoint(sockaddr{}).empty());
}

}  // namespace
}  // namespace oxu
