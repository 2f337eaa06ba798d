// How the revocation code writes its lines and values to the trace.
#pragma once

#include <oxu/network_services/revocation/revocation.h>
#include <oxu/network_services/revocation/revocation_cache.h>
#include <oxu/runtime/text/hex_text.h>

#include "oxu/runtime/trace/trace_stream.h"

namespace network_services::certificate_revocation_checker {

using namespace oxu;

inline constexpr char kTag[] = "httpcli\t";

// A line that begins with the tag.
class Line : public Trace {
 public:
  Line(TracerRef tracer, std::uint32_t level) : Trace(tracer, level) {
    // There may be no stream, and then the tag is skipped too.
    if (stream()) *stream() << kTag;
  }
};

// 31.1.2024 23:59:9.5
struct TimeText {
  datetime_t time;

  friend TraceStream& operator<<(TraceStream& stream, TimeText text) {
    const std::optional<datetime::SystemTime> at = datetime::SplitTime(text.time);
    // A time that can't be split into a date is written as its plain tick count.
    if (!at) return stream << text.time.ticks;
    // Numbers aren't padded, so 9.5 at the end means 9 seconds and 5 milliseconds, not nine and a
    // half seconds.
    return stream << at->day << '.' << at->month << '.' << at->year << ' ' << at->hour << ':'
                  << at->minute << ':' << at->second << '.' << at->millisecond;
  }
};

// Holds a view of the key, so the bytes must live until the text is made. An empty key gives just
// 0x.
struct KeyText {
  byte_range_t key;

  string_t ToString() const { return "0x" + text::BytesToHex(key.data(), key.size()); }
  friend TraceStream& operator<<(TraceStream& stream, KeyText text) {
    return stream << text.ToString();
  }
};

// -1 stands for none.
inline std::int64_t MaxAgeNumber(const optional_t<std::uint32_t>& max_age) {
  // The wider signed type keeps -1 apart from the largest 32-bit age, 4294967295.
  return max_age ? std::int64_t{*max_age} : -1;
}

constexpr std::string_view ConvertOcspStatus(CertificateStatus status) {
  // The position in this array is the numeric value of the status, so both must keep the same
  // order. A number from 3 up gives the name with the question mark, which tells it from a real
  // Unknown.
  constexpr std::string_view kNames[] = {"Good", "Revoked", "Unknown"};
  const auto index = static_cast<std::uint32_t>(status);
  return index < std::size(kNames) ? kNames[index] : "Unknown?";
}

constexpr std::uint32_t StatusNumber(CertificateStatus status) {
  return static_cast<std::uint32_t>(status);
}

inline TraceStream& operator<<(TraceStream& stream, CertificateStatus status) {
  return stream << ConvertOcspStatus(status);
}

inline TraceStream& operator<<(TraceStream& stream, const StatusInfo& info) {
  return stream << " m_validTill " << TimeText{info.validTill} << " m_creationTime "
                << TimeText{info.creationTime} << " m_etag '" << info.etag << "' m_maxAge "
                << info.maxAge;
}

}  // namespace network_services::certificate_revocation_checker
