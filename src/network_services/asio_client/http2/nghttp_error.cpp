/*
 * Gives HTTP/2 error codes their names and builds the texts of the exception that carries them.
 * The texts are layered: the full description extends the short one, which extends that of the
 * base class.
 */
#include "network_services/asio_client/http2/nghttp_error.h"

#include <iterator>

namespace network_services {

// The code is the index, so the order of the table must not change: 0 gives NGHTTP2_NO_ERROR, 8
// gives NGHTTP2_CANCEL, and 14, one past the last entry, gives "Unknown". Negative codes are ruled
// out before the table is indexed.
std::string_view NgHttpErrorName(std::int32_t code) {
  static constexpr std::string_view kNames[] = {"NGHTTP2_NO_ERROR",
                                                "NGHTTP2_PROTOCOL_ERROR",
                                                "NGHTTP2_INTERNAL_ERROR",
                                                "NGHTTP2_FLOW_CONTROL_ERROR",
                                                "NGHTTP2_SETTINGS_TIMEOUT",
                                                "NGHTTP2_STREAM_CLOSED",
                                                "NGHTTP2_FRAME_SIZE_ERROR",
                                                "NGHTTP2_REFUSED_STREAM",
                                                "NGHTTP2_CANCEL",
                                                "NGHTTP2_COMPRESSION_ERROR",
                                                "NGHTTP2_CONNECT_ERROR",
                                                "NGHTTP2_ENHANCE_YOUR_CALM",
                                                "NGHTTP2_INADEQUATE_SECURITY",
                                                "NGHTTP2_HTTP_1_1_REQUIRED"};
  return code >= 0 && code < std::ssize(kNames) ? kNames[code] : "Unknown";
}

oxu::wstring_t NgHttpErrorCodeException::GetShortDescription() const {
  // The base class must be named here. An unqualified call would reach the override below, which
  // calls this method again, without end.
  oxu::wstring_t text = ResultCodeException::GetDescription();
  oxu::WideStringFormatter format(text);
  format.WriteText("; nghttp2 ec: 0x");
  format.WriteFormatted(oxu::Hex(error_));
  format.WriteText(" result_t: 0x");
  format.WriteFormatted(oxu::Hex(GetResultCode()));
  return text;
}

oxu::wstring_t NgHttpErrorCodeException::GetDescription() const {
  oxu::wstring_t text = GetShortDescription();
  oxu::WideStringFormatter format(text);
  const std::string_view name = NgHttpErrorName(error_);
  format.WriteText(" nghttp2 ec message: '");
  format.WriteText(name.data(), name.size());
  format.WriteText("'");
  return text;
}

}  // namespace network_services
