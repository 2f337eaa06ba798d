/*
 * Builds channels from two forms of settings. Full settings go straight to the channel's
 * constructor. Simple ones are copied field by field into full ones, which then pass through the
 * second interface's Create and end in the same CreateChannel.
 */
#include "oxu/tracing/trace_file/rotating_file_channel_factory.h"

namespace oxu {

result_t RotatingFileChannelFactory::CreateChannel(const RotatingFileChannelSettings& settings,
                                                   bool shared, ITraceChannel** out) {
  return Make<RotatingFileChannel>(out, settings, shared);
}

result_t RotatingFileChannelFactory::CreateSimple(const SimpleRotatingFileChannelSettings* simple,
                                                  bool shared, const char* header, std::uint32_t,
                                                  ITraceChannel** out) {
  return Guarded([&] {
    // What isn't set below, such as naming, compression and security, stays at its initial value.
    RotatingFileChannelSettings settings;
    settings.base_name = simple->base_name;
    settings.folder = simple->folder;
    settings.period = simple->period;
    settings.maximum_file_size = simple->maximum_file_size;
    settings.maximum_files = simple->maximum_files;
    settings.maximum_total_size = simple->maximum_total_size;
    settings.continue_newest = simple->continue_newest;
    settings.process_id_in_name = simple->process_id_in_name;
    settings.header = header;
    settings.shared = shared;
    // Named by its class because Create of the first interface would pass false instead of
    // settings.shared.
    return RotatingFileChannelFactory2::Create(&settings, out);
  });
}

}  // namespace oxu
