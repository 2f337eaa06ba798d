#include "network_services/wlan/channels.h"

namespace network_services {

using namespace oxu;

namespace {

// Every `step`th channel from `first` to `last`; channel n lies 5n MHz above the base.
struct Channels {
  std::uint32_t base;
  std::uint16_t first;
  std::uint16_t last;
  std::uint16_t step;
};

constexpr Channels kChannels[] = {
    {2407, 1, 13, 1},    {2414, 14, 14, 1},   {5000, 7, 9, 1},     {5000, 11, 12, 1},
    {5000, 16, 16, 1},   {5000, 32, 64, 2},   {5000, 68, 68, 1},   {5000, 96, 96, 1},
    {5000, 100, 128, 2}, {5000, 132, 144, 2}, {5000, 149, 177, 2}, {5000, 180, 180, 1},
    {5000, 182, 184, 1}, {5000, 187, 189, 1}, {5000, 192, 196, 4}, {5950, 1, 233, 4}};

}  // namespace

std::uint16_t ChannelAt(std::uint32_t megahertz) {
  for (const Channels& run : kChannels) {
    for (std::uint16_t channel = run.first; channel <= run.last; channel += run.step) {
      if (run.base + 5 * channel == megahertz) return channel;
    }
  }
  return 0;
}

void FitChannel(TracerRef tracer, WlanAccessPoint& point) {
  if (point.frequency == 0 || point.currentChannel) return;
  const std::uint32_t megahertz = point.frequency / 1000;
  const std::uint16_t channel = ChannelAt(megahertz);
  if (!point.primaryChannel) {
    point.currentChannel = channel;
    Trace(tracer, kTraceInfo)
        << "WlanInfoProvider: currentChannel was not found. assign it from frequency " << megahertz
        << " : " << channel;
    return;
  }
  const std::uint16_t primary = *point.primaryChannel;
  if (primary == channel) return;
  if (channel == 0) {
    Trace(tracer, kTraceWarning) << "WlanInfoProvider: primary channel #" << primary
                                 << " could not fit frequency " << megahertz
                                 << ". And can't guess what currentChannel should be";
    return;
  }
  point.currentChannel = channel;
  Trace(tracer, kTraceWarning) << "WlanInfoProvider: primary channel #" << primary
                               << " does not fit frequency " << megahertz
                               << " - guess that currentChannel should be #" << channel;
}

}  // namespace network_services
