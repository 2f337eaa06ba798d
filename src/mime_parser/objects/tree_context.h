// What all objects of one mail need.
#pragma once

#include <oxu/filesystem_services/temporary_io.h>
#include <oxu/mime_parser/mime_message.h>
#include <oxu/runtime/tracer.h>

#include "mime_parser/streams/stream_buffer.h"

namespace mime {

struct TreeContext {
  ObjectPtr<oxu::ITracer> tracer;
  ObjectPtr<oxu::ITemporaryIoFactory> temporaries;
};

}  // namespace mime
