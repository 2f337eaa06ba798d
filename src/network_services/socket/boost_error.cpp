/*
 * Brings boost error codes of several categories into one numbering and turns those numbers into
 * result codes. Two tables translate errno values, one for errors of the system and one for those
 * the code raises itself; values of other categories pass through with at most an offset. The
 * result code is chosen from the number alone, so a new number may need a place in both steps. The
 * exception settles its result once, on construction, but works out the number anew when it
 * describes itself.
 */
#include "network_services/socket/boost_error.h"

#include <string_view>

#include <oxu/network_services/http/http_errors.h>

namespace network_services {
namespace {

namespace errc = boost::system::errc;

// Only the numbers that the code below needs by name; the system table writes others as plain
// literals. kNameErrors is a base to add to, not an error.
enum Number : std::uint32_t {
  kEndOfStream = 2,
  kNoMemory = 12,
  kGeneralFailure = 31,
  kCancelled = 105,
  kBrokenPipe = 109,
  kStreamTimeout = 137,
  kTimedOut = 138,
  kAborted = 995,
  kNetworkDown = 10050,
  kNetworkUnreachable = 10051,
  kNetworkReset = 10052,
  kConnectionAborted = 10053,
  kConnectionReset = 10054,
  kNotConnected = 10057,
  kShutDown = 10058,
  kConnectionRefused = 10061,
  kNameErrors = 11000,
};

struct Translation {
  int value;
  std::uint32_t number;
};

// The first matching row wins. Values may share a number, as permission_denied and
// operation_not_permitted share 10013.
constexpr Translation kSystemErrors[] = {
    {errc::not_enough_memory, kNoMemory},
    {errc::broken_pipe, kBrokenPipe},
    {errc::operation_canceled, kAborted},
    {errc::interrupted, 10004},
    {errc::bad_file_descriptor, 10009},
    {errc::permission_denied, 10013},
    {errc::operation_not_permitted, 10013},
    {errc::invalid_argument, 10022},
    {errc::too_many_files_open, 10024},
    {errc::operation_would_block, 10035},
    {errc::operation_in_progress, 10036},
    {errc::connection_already_in_progress, 10037},
    {errc::not_a_socket, 10038},
    {errc::message_size, 10040},
    {errc::protocol_not_supported, 10043},
    {errc::operation_not_supported, 10045},
    {errc::address_family_not_supported, 10047},
    {errc::address_in_use, 10048},
    {errc::address_not_available, 10049},
    {errc::network_down, kNetworkDown},
    {errc::network_unreachable, kNetworkUnreachable},
    {errc::network_reset, kNetworkReset},
    {errc::connection_aborted, kConnectionAborted},
    {errc::connection_reset, kConnectionReset},
    {errc::no_buffer_space, 10055},
    {errc::already_connected, 10056},
    {errc::not_connected, kNotConnected},
    {ESHUTDOWN, kShutDown},
    {errc::timed_out, 10060},
    {errc::connection_refused, kConnectionRefused},
    {errc::host_unreachable, 10065},
};

// What the code itself says, not a socket.
constexpr Translation kGenericErrors[] = {
    {errc::operation_canceled, kCancelled},
    {errc::stream_timeout, kStreamTimeout},
    {errc::timed_out, kTimedOut},
};

template <std::size_t kCount>
std::uint32_t Translate(const Translation (&table)[kCount], int value, std::uint32_t otherwise) {
  for (const Translation& row : table) {
    if (row.value == value) return row.number;
  }
  return otherwise;
}

// By name, which spares asio's headers.
bool HasCategory(const boost::system::error_code& error, std::string_view name) {
  return error.category().name() == name;
}

}  // namespace

std::uint32_t SocketErrorNumber(const boost::system::error_code& error) {
  const int value = error.value();
  // Zero is success in whatever category. Without this line the table would turn it into
  // kGeneralFailure.
  if (value == 0) return 0;
  // Looked up before the category is known, because a generic error falls back on it: a generic
  // connection_refused has no row in kGenericErrors and still becomes 10061. A value without a row
  // becomes 31.
  const std::uint32_t as_system = Translate(kSystemErrors, value, kGeneralFailure);
  if (error.category() == boost::system::system_category()) return as_system;
  if (error.category() == boost::system::generic_category()) {
    // The generic table goes first, so operation_canceled is 105 here but 995 from the system, and
    // timed_out 138 instead of 10060.
    return Translate(kGenericErrors, value, as_system);
  }
  // Resolver errors move up by 11000, so 1 becomes 11001. Others keep their value, which is how
  // asio's end of file, 2, meets kEndOfStream.
  return static_cast<std::uint32_t>(HasCategory(error, "asio.netdb") ? kNameErrors + value : value);
}

oxu::result_t ErrorCodeToResult(const boost::system::error_code& error) {
  switch (SocketErrorNumber(error)) {
    case 0:
      return oxu::sOk;
    case kEndOfStream:
    case kBrokenPipe:
    case kNetworkDown:
    case kNetworkUnreachable:
    case kNetworkReset:
    case kConnectionAborted:
    case kConnectionReset:
    case kNotConnected:
    case kShutDown:
    case kConnectionRefused:
      return eUnexpectedNetworkError;
    case kNoMemory:
      return oxu::eInsufficientResources;
    case kCancelled:
    case kAborted:
      return oxu::eCancelled;
    case kStreamTimeout:
    case kTimedOut:
      return oxu::eTimeout;
  }
  // Numbers without a case end here, such as 10013 for a denied permission.
  return oxu::eUnexpected;
}

// A result from the caller wins over the one derived from the error, but leaves the number in the
// descriptions as it is.
BoostErrorCodeException::BoostErrorCodeException(const boost::system::error_code& error,
                                                 oxu::ErrorMessage message,
                                                 std::optional<oxu::result_t> result,
                                                 oxu::SourcePosition at)
    : ResultCodeException(result.value_or(ErrorCodeToResult(error)), std::move(message), at),
      error_(error) {}

oxu::wstring_t BoostErrorCodeException::GetShortDescription() const {
  // The qualified name keeps this from being a virtual call, which would reach the override below
  // and come back here without end.
  oxu::wstring_t text = Exception::GetDescription();
  oxu::WideStringFormatter format(text);
  if (!text.empty()) format.WriteText("; boost ec: ");
  format.WriteText("0x");
  format.WriteFormatted(oxu::Hex(SocketErrorNumber(error_)));
  format.WriteText(" result_t: 0x");
  format.WriteFormatted(oxu::Hex(GetResultCode()));
  return text;
}

oxu::wstring_t BoostErrorCodeException::GetDescription() const {
  oxu::wstring_t text = GetShortDescription();
  text.append(oxu::text::ToWideLossy(" boost ec message: '" + error_.message() + "'"));
  return text;
}

bool IsSslCategoryError(const boost::system::error_code& error) {
  // The whole name has to match, so errors of asio.ssl.stream, such as a truncated stream, do not
  // count.
  return HasCategory(error, "asio.ssl");
}

}  // namespace network_services
