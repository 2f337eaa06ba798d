// The bodies of requests and responses: streams of cpprestsdk, usually over a caller's IO object.
#pragma once

#include <cstdint>

#include "oxu/threading/io_context/task.h"  // before cpprest

#include <cpprest/streams.h>

#include <oxu/runtime/io.h>

namespace network_casablanca {

using StreamBuffer = concurrency::streams::streambuf<std::uint8_t>;
using InputStream = concurrency::streams::basic_istream<std::uint8_t>;
using OutputStream = concurrency::streams::basic_ostream<std::uint8_t>;

// Streams that hold the IO object and work at its position, each operation at once: their tasks
// have ended when they are returned. Failures carry the IO object's result code. Closing a stream
// neither flushes nor releases the IO object.
InputStream CreateIioInputStream(oxu::IIO* io, oxu::TaskScheduler scheduler);
OutputStream CreateIioOutputStream(oxu::IIO* io, oxu::TaskScheduler scheduler);

}  // namespace network_casablanca
