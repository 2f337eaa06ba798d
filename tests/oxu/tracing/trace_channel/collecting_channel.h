// A channel that keeps what it is given.
#pragma once

#include <mutex>
#include <string>
#include <vector>

#include <oxu/runtime/implements.h>
#include <oxu/tracing/trace_channel.h>

// Gives the same chosen answer to each Write, so a test can tell whether the caller passes it on.
// The lock lets several threads write.
class CollectingChannel : public oxu::Implements<oxu::ITraceChannel> {
 public:
  explicit CollectingChannel(oxu::result_t answer = oxu::sOk) : answer_(answer) {}

  oxu::result_t Write(const oxu::TraceChannelRecord* record) override {
    const std::lock_guard guard(mutex_);
    records.push_back(*record);
    // Joined into a string of its own, because the record's texts may end with this call.
    lines.push_back(std::string(std::string_view(record->prefix)) +
                    std::string(std::string_view(record->message)));
    return answer_;
  }

  std::vector<oxu::TraceChannelRecord> records;  // their texts are gone
  std::vector<std::string> lines;

 private:
  const oxu::result_t answer_;
  std::mutex mutex_;
};
