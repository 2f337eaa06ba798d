// The factory of RotatingFileChannel.
#pragma once

#include "oxu/tracing/trace_file/file_channel_factory.h"
#include "oxu/tracing/trace_file/rotating_file_channel.h"

namespace oxu {

// Both interfaces have an operation of the same form, which means something else in each.
struct RotatingFileChannelFactory1 : IRotatingFileChannelFactory {
  // Gives an unshared channel even when the shared field of the settings is set. The settings must
  // not be null, as they are dereferenced at once.
  result_t Create(const RotatingFileChannelSettings* settings, ITraceChannel** out) final {
    return CreateChannel(*settings, false, out);
  }
  virtual result_t CreateChannel(const RotatingFileChannelSettings& settings, bool shared,
                                 ITraceChannel** out) = 0;
};

// The two Create operations have the same signature, so a class with both bases could only
// override them together. Each is final in a base of its own and passes its meaning on as the
// argument `shared`.
struct RotatingFileChannelFactory2 : IRotatingFileChannelFactory2 {
  result_t Create(const RotatingFileChannelSettings* settings, ITraceChannel** out) final {
    return CreateChannel(*settings, settings->shared, out);
  }
  virtual result_t CreateChannel(const RotatingFileChannelSettings& settings, bool shared,
                                 ITraceChannel** out) = 0;
};

// A single CreateChannel overrides the pure function of either base, so both ways end in the same
// code and only `shared` tells them apart.
class RotatingFileChannelFactory
    : public ChannelFactoryBase,
      public Implements<RotatingFileChannelFactory1, RotatingFileChannelFactory2> {
 public:
  explicit RotatingFileChannelFactory(IServiceLocator* locator) : ChannelFactoryBase(locator) {}

  // That of both bases.
  result_t CreateChannel(const RotatingFileChannelSettings& settings, bool shared,
                         ITraceChannel** out) override;

  result_t CreateSimple(const SimpleRotatingFileChannelSettings* settings, bool shared,
                        const char* header, std::uint32_t reserved, ITraceChannel** out) override;
};

}  // namespace oxu
