// The MPEG-4 family by its brands, and QuickTime movies from before there were brands.

#include "format_recognizer/media/media_agents.h"

namespace format_recognizer {
namespace {

// Walks the boxes at the top level of a file until one of them decides. An ftyp box decides by its
// brand, which ClassifyBrand looks up in this table; before any ftyp, a pnot or wide box, or a
// whole moov box with QuickTime's marks, means VideoMov. The request keeps the Walk between calls,
// so that a call with more data goes on behind the boxes already passed.
constexpr struct {
  Format format;
  std::string_view brands;  // four characters each
} kBrands[] = {
    {VideoDivx, "mp41|mp42|avc1|dash|iso2|iso3|isom|MSNV|M4V "},
    {VideoMov, "qt  |mqt "},
    {VideoF4v, "f4v "},
    {Video3gpp, "3g2a|3g2b|3g2c|3ge6|3ge7|3gg6|3gp4|3gp5|3gp6|3gs7"},
};

Answer ClassifyBrand(Bytes brand, const Request& request) {
  if (brand.size() < 4) return request.ShortInput();
  for (const auto& [format, brands] : kBrands) {
    // Five is a brand and its bar. The last brand has no bar: "qt  |mqt " is 9 long, so `at` takes
    // 0 and 5 and stops at 10.
    for (std::size_t at = 0; at < brands.size(); at += 5) {
      if (brand.Matches(0, brands.substr(at, 4))) return request.IfWanted(format, 100);
    }
  }
  return eNotMatched;
}

bool IsQuickTimeMovie(Bytes movie) {
  return movie.Matches(4, "cmov") || movie.Contains("Apple Video Media Handler");
}

// The boxes that have been looked at.
struct Walk {
  // Offset just behind the last box that was there whole.
  std::uint64_t end = 0;
  bool has_media = false;
};

Answer Recognize(Bytes data, const Request& request) {
  if (data.size() < 8) return request.ShortInput();
  auto walk = request.Recall<Walk>();
  bool has_media = walk.has_media;
  for (Bytes box = data.From(walk.end); box.size() >= 8;) {
    // A 32-bit size of 1 says that the real size follows the type in 64 bits.
    const bool is_long = box.Be32(0) == 1;
    const std::uint64_t header_size = is_long ? 16 : 8;
    if (box.size() < header_size) break;
    const std::uint64_t size = is_long ? box.Be64(8) : box.Be32(0);
    // Refuses a size of 0 as well, and so makes each step move forward by at least eight bytes.
    if (size < header_size) return eNotMatched;
    const bool is_open = size > box.size();
    const Bytes payload = box.First(size).From(header_size);

    switch (box.Be32(4)) {
      case FourCc("ftyp"):
        // The walk still ends before this box, so a brand that is cut short is looked at again.
        request.Remember(walk);
        return size - header_size >= 8 ? ClassifyBrand(payload, request) : eNotMatched;
      case FourCc("mdat"):
        // Equal sizes mean that this box is the first of the file, with nothing before it to go
        // by.
        if (is_open && box.size() == data.size() && request.Wants(VideoMov)) {
          return {VideoMov, 33, sPartialOk};
        }
        has_media = true;
        break;
      case FourCc("moov"):
        if (!is_open && request.Wants(VideoMov) && IsQuickTimeMovie(payload)) {
          return Answer(VideoMov, 100).Settle();
        }
        has_media = true;
        break;
      case FourCc("pnot"):
      case FourCc("wide"):
        return request.IfWanted(VideoMov, 100).Settle();
    }
    // A box that is cut off is not counted, so the next call meets it again with more of its
    // payload, as IsQuickTimeMovie needs for moov.
    if (!is_open) walk = {walk.end + size, has_media};
    box = box.From(size);
  }
  request.Remember(walk);
  return has_media ? request.ShortInput() : eNotMatched;
}

constexpr auto kCapabilities =
    Capabilities({VideoDivx, Video3gpp, VideoF4v, VideoMov}, {.min = 12, .max = 8192});

}  // namespace

constinit const Agent Mp4Agent{kCapabilities, Recognize};

}  // namespace format_recognizer
