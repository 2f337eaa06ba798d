// The factories of channels to files. They trace why a channel can't be made to the tracer of the
// locator, if there is one.
#pragma once

#include <oxu/runtime/implements.h>
#include <oxu/runtime/services.h>
#include <oxu/runtime/tracer.h>
#include <oxu/tracing/trace_channel.h>

#include "oxu/runtime/object/object.h"

namespace oxu {

class ChannelFactoryBase {
 protected:
  explicit ChannelFactoryBase(IServiceLocator* locator) {
    if (locator) GetInterface(locator, tracer_);
  }
  ~ChannelFactoryBase() = default;

  template <class Channel, class... Arguments>
  result_t Make(ITraceChannel** out, const Arguments&... arguments) const {
    *out = nullptr;
    return Guarded(tracer_, "Can't create trace channel: ", [&] {
      *out = Object<Channel>::New(arguments...).relinquish();
    });
  }

 private:
  ObjectPtr<ITracer> tracer_;
};

// Makes FileChannelEx or MappedFileChannel.
template <class Channel>
class FileChannelFactory : public ChannelFactoryBase,
                           public Implements<IFileChannelCreator, IFileChannelFactory> {
 public:
  explicit FileChannelFactory(IServiceLocator* locator) : ChannelFactoryBase(locator) {}

  result_t Create(const char16_t* path, ITraceChannel** out) override {
    return Create(path, nullptr, false, out);
  }
  result_t Create(const char16_t* path, const char* header, ITraceChannel** out) override {
    return Create(path, header, false, out);
  }
  // That of both interfaces.
  result_t Create(const char16_t* path, const char* header, bool shared,
                  ITraceChannel** out) override {
    if (!path) return eInvalidArgument;
    return Make<Channel>(out, wstring_view_t(path), string_view_t(header), shared);
  }
};

}  // namespace oxu
