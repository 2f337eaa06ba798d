/*
 * Lends a heap block to the writer of a line and takes it back with Commit, which keeps level and
 * text. The list of lines is guarded by the mutex, and readers get copies.
 */
#include "support/collecting_tracer.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>

namespace oxu {
namespace {

// The line's level stands in front of the buffer that the writer sees.
constexpr std::size_t kHeader = alignof(std::max_align_t);

}  // namespace

result_t CollectingTracer::GetBuffer(std::uint32_t level, TraceBuffer* line, std::uint32_t size) {
  const bool growing = line && line->buffer;
  // Without a line the caller only asks whether the level is traced.
  if (!line) return level <= level_ ? eTraceLevelOk : eTraceLevelProhibited;
  // A line that is growing was let through before, so its level is not checked again.
  if (!growing && level > level_) return eTraceLevelProhibited;

  char* old = growing ? line->buffer - kHeader : nullptr;
  char* block = static_cast<char*>(std::realloc(old, kHeader + size));
  if (!block) return eOutOfMemory;
  // Written once, since realloc keeps it when the line grows.
  if (!growing) *reinterpret_cast<std::uint32_t*>(block) = level;
  line->buffer = block + kHeader;
  return sOk;
}

// The buffer must come from GetBuffer: the block begins kHeader bytes before it and is freed here.
result_t CollectingTracer::Commit(char* buffer, std::uint32_t length) {
  char* block = buffer - kHeader;
  Line line{*reinterpret_cast<std::uint32_t*>(block), std::string(buffer, length)};
  std::free(block);
  if (echo_) std::fprintf(stderr, "%4u %s\n", line.level, line.text.c_str());
  std::lock_guard lock(mutex_);
  lines_.push_back(std::move(line));
  return sOk;
}

std::vector<CollectingTracer::Line> CollectingTracer::lines() const {
  std::lock_guard lock(mutex_);
  return lines_;
}

bool CollectingTracer::Contains(std::string_view text) const {
  std::lock_guard lock(mutex_);
  return std::any_of(lines_.begin(), lines_.end(),
                     [&](const Line& line) { return line.text.find(text) != std::string::npos; });
}

void CollectingTracer::Clear() {
  std::lock_guard lock(mutex_);
  lines_.clear();
}

}  // namespace oxu
