// The trace: one line at a time, built in a buffer that the tracer owns.
#pragma once

#include <cstdint>

#include <oxu/runtime/object.h>

namespace oxu {

// Smaller is more important. Compared unsigned.
enum TraceLevel : std::uint32_t {
  kTraceAlways = 100,
  kTraceCritical = 200,
  kTraceError = 300,
  kTraceDanger = 400,
  kTraceWarning = 500,
  kTraceNotable = 600,
  kTraceInfo = 700,
  kTraceDebug = 800,
  kTraceDetail = 900,
  kTraceAny = 1000,
};

// The line under construction. `buffer` is null until a tracer grants one.
struct TraceBuffer {
  char* buffer = nullptr;
};

struct ITracer : Interface<0x6EF3329B> {
  // With an empty `line`, asks for a new line of at least `size` bytes at `level`: sOk and a buffer
  // in it mean that the line is wanted. With a line that has a buffer (level 1000), asks to grow
  // it, keeping its contents. With a null `line`, only asks whether the level is enabled
  // (eTraceLevelOk or eTraceLevelProhibited).
  virtual result_t GetBuffer(std::uint32_t level, TraceBuffer* line, std::uint32_t size) = 0;

  // Hands back the finished line, which needs no terminator.
  virtual result_t Commit(char* buffer, std::uint32_t length) = 0;
};

// Offered by a tracer whose limit can be read without asking it for a line.
struct ILevelReference : Interface<0x9397B017> {
  virtual const std::uint32_t* GetLevel() = 0;
};

struct ITracePrefix : Interface<0xCE153B3B> {
  virtual const char* GetPrefix() = 0;
};

}  // namespace oxu
