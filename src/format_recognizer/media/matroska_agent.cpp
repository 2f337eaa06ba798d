// Matroska and WebM by their document type; their tracks tell video from sound.

#include <bit>
#include <optional>

#include "format_recognizer/media/media_agents.h"

namespace format_recognizer {
namespace {

// Without their length markers.
enum ElementId : std::uint64_t {
  kEbmlHeader = 0x0A45DFA3,
  kDocType = 0x282,
  kSegment = 0x08538067,
  kTracks = 0x0654AE6B,
  kTrackEntry = 0x2E,
  kVideo = 0x60,
  kAudio = 0x61,
};

struct Element {
  std::uint64_t id;
  std::uint64_t size;
  Bytes content;  // as far as it is there
  bool whole;
};

// These two take what they read off the front of `data`.
std::optional<std::uint64_t> TakeNumber(Bytes& data) {
  const std::uint8_t first = data[0];
  const unsigned length = std::countl_zero(first) + 1;
  if (first == 0 || data.size() < length) return std::nullopt;
  std::uint64_t number = first & (0xFF >> length);
  for (const std::uint8_t byte : data.First(length).From(1)) number = number << 8 | byte;
  data = data.From(length);
  return number;
}

std::optional<Element> TakeElement(Bytes& data) {
  const auto id = TakeNumber(data);
  const auto size = id ? TakeNumber(data) : std::nullopt;
  if (!size) return std::nullopt;
  const Element element{*id, *size, data.First(*size), data.Has(0, *size)};
  data = data.From(*size);
  return element;
}

// Looks for a child in the first such parent, and goes on where it stood when the data was shorter.
struct Search {
  // The content of a child that is there whole; else nothing.
  Bytes FindContent(Bytes data, ElementId parent_id, ElementId child_id) {
    for (;;) {
      const Bytes rest = data.First(end).From(at);
      Bytes next = rest;
      const auto element = TakeElement(next);
      if (!element) return {};
      const std::uint64_t content_at = element->content.begin() - data.begin();
      if (!in_parent && element->id == parent_id) {
        in_parent = true;
        at = content_at;
        if (element->size < Bytes::kNowhere - at) end = at + element->size;
        continue;
      }
      if (!element->whole) return {};
      if (in_parent && element->id == child_id) return element->content;
      at = content_at + element->size;
    }
  }

  std::uint64_t at = 0;
  std::uint64_t end = Bytes::kNowhere;
  bool in_parent = false;
};

struct Progress {
  Search type;
  Search tracks;
};

// False when the data is not made of whole elements, or when `visit` says so.
template <class Visit>
bool ForEachElement(Bytes data, Visit visit) {
  while (!data.empty()) {
    const auto element = TakeElement(data);
    if (!element || !element->whole || !visit(*element)) return false;
  }
  return true;
}

Answer Recognize(Bytes data, const Request& request) {
  if (data.size() < 4) return request.ShortInput();
  if (!data.Matches(0, "\x1A\x45\xDF\xA3") ||
      !request.WantsAny({VideoMkv, AudioMka, VideoWebM, AudioWebM})) {
    return eNotMatched;
  }
  auto progress = request.Recall<Progress>();
  const std::string_view type = progress.type.FindContent(data, kEbmlHeader, kDocType).text();
  request.Remember(progress);
  if (type.empty()) return request.ShortInput();
  if (type != "matroska" && type != "webm") return eNotMatched;
  const Format video = type == "webm" ? VideoWebM : VideoMkv;
  const Format audio = type == "webm" ? AudioWebM : AudioMka;

  const Bytes tracks = progress.tracks.FindContent(data, kSegment, kTracks);
  request.Remember(progress);
  if (tracks.empty()) {
    const Format candidate = request.Wants(video) ? video : audio;
    return request.Wants(candidate) ? request.Guess(candidate, 66) : eNotMatched;
  }

  bool has_video = false;
  bool has_audio = false;
  const auto note = [&](const Element& setting) {
    has_video |= setting.id == kVideo;
    has_audio |= setting.id == kAudio;
    return true;
  };
  const bool sound = ForEachElement(tracks, [&](const Element& track) {
    return track.id != kTrackEntry || ForEachElement(track.content, note);
  });
  if (!sound) return eNotMatched;
  return request.IfWanted(has_audio && !has_video ? audio : video, 100).Settle();
}

constexpr auto kCapabilities =
    Capabilities({VideoMkv, AudioMka, VideoWebM, AudioWebM}, {.min = 4, .max = 8192});

}  // namespace

constinit const Agent MatroskaAgent{kCapabilities, Recognize};

}  // namespace format_recognizer
