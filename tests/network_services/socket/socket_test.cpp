/*
 * Checks the helpers between Boost.Asio and the library's own types: errors become numbers, result
 * codes and descriptions, endpoints convert both ways, and objects get a trace prefix. The error
 * tests run partly on tables of constants and partly on a real connection that is refused.
 */
#include <utility>

#include <gtest/gtest.h>
#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/tcp.hpp>

#include <oxu/network_services/http/http_errors.h>

#include "network_services/socket/boost_error.h"
#include "network_services/socket/endpoints.h"
#include "network_services/socket/trace_prefix.h"
#include "support/servers/server_process.h"

namespace network_services {
namespace {

namespace asio = boost::asio;
namespace errc = boost::system::errc;
using boost::system::error_code;

TEST(BoostErrorTest, ResultsMindTheCategory) {
  // The same condition maps differently by category: the generic timed_out gives 138 and eTimeout,
  // while Asio's gives 10060 and eUnexpected. A value alone is not enough either, since Asio's eof
  // and ENOENT are both 2 but expect 2 and 31.
  const struct {
    error_code error;
    std::uint32_t number;
    oxu::result_t result;
  } cases[] = {
      {{}, 0, oxu::sOk},
      {asio::error::eof, 2, eUnexpectedNetworkError},
      {asio::error::broken_pipe, 109, eUnexpectedNetworkError},
      {asio::error::connection_reset, 10054, eUnexpectedNetworkError},
      {asio::error::operation_aborted, 995, oxu::eCancelled},
      {make_error_code(errc::operation_canceled), 105, oxu::eCancelled},
      {make_error_code(errc::timed_out), 138, oxu::eTimeout},
      {asio::error::timed_out, 10060, oxu::eUnexpected},
      {asio::error::no_memory, 12, oxu::eInsufficientResources},
      // Natively these have the values of the end of a stream and of a cancellation.
      {{ENOENT, boost::system::system_category()}, 31, oxu::eUnexpected},
      {asio::error::host_not_found_try_again, 11002, oxu::eUnexpected},
      {asio::error::no_buffer_space, 10055, oxu::eUnexpected},
  };
  for (const auto& [error, number, result] : cases) {
    EXPECT_EQ(SocketErrorNumber(error), number) << error;
    EXPECT_EQ(ErrorCodeToResult(error), result) << error;
  }
}

TEST(BoostErrorTest, DescribesARefusedConnection) {
  // Nothing listens on this port, so the connect below is refused at once.
  const ReservedPort closed;
  asio::io_context context;
  error_code error;
  asio::ip::tcp::socket(context).connect({asio::ip::address_v4::loopback(), closed.number()},
                                         error);

  EXPECT_EQ(BoostErrorCodeException(error).GetShortDescription(),
            u"0x0000274d result_t: 0xa001001e");
  // A result code passed in replaces the one derived from the error, so 0xa001001e above becomes
  // 0xa0010006, while the number 0x274d, 10061, stays.
  const BoostErrorCodeException explained(error, "connect", eCouldntConnect);
  EXPECT_EQ(explained.GetResultCode(), eCouldntConnect);
  EXPECT_EQ(explained.GetDescription(),
            u"connect; boost ec: 0x0000274d result_t: 0xa0010006 boost ec message: 'Connection "
            u"refused'");
}

TEST(EndpointsTest, GoToAsioAndBack) {
  // The last address has a scope id, which must survive both conversions.
  for (const char* address : {"1.2.3.4", "2001:db8::1:2", "fe80::1%1"}) {
    const asio::ip::tcp::endpoint endpoint(asio::ip::make_address(address), 443);
    EXPECT_EQ(ToAsioEndpoint<asio::ip::tcp>(FromAsioEndpoint(endpoint)), endpoint);
  }
  EXPECT_EQ(FromAsio(asio::ip::make_address("2001:db8::1:2")),
            oxu::ParseIpAddressOrThrow("2001:db8::1:2"));
}

TEST(TracePrefixTest, HasTheNameAndTheValue) {
  // An empty name must not leave a leading space.
  EXPECT_EQ(MakeObjectTracePrefix("", 255), "0xff");
  EXPECT_EQ(MakeObjectTracePrefix("tcp", 16), "tcp 0x10");
}

}  // namespace
}  // namespace network_services
