// The caller's two IO objects, either of which may be missing, as the transfers of one request use
// them. libcurl's buffers go to them without a copy.
//
// A file may grow or shrink while it is sent. What came after the announced size, or in its place,
// would be the next request's: another caller's, perhaps.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>

#include <oxu/runtime/io.h>

#include "network_services/http/request_trace.h"

namespace network_services::http_client {

class BodyStreams {
 public:
  BodyStreams(const RequestLog& log, oxu::ObjectPtr<oxu::IIO> input,
              oxu::ObjectPtr<oxu::IIO> output)
      : log_(log), input_(std::move(input)), output_(std::move(output)) {}

  oxu::IIO* input() const { return input_.get(); }
  oxu::IIO* output() const { return output_.get(); }
  void ReleaseOutput() { output_.reset(); }
  bool CanSeek() const { return input_ && input_->Seek(oxu::kSeekBegin, 0, nullptr) == oxu::sOk; }

  // Before each transfer. Raises when what an earlier one has read or written can't be undone.
  void ResetInputOutputIo();

  // The input's size, or the one that the caller has given; 0 without either. The transfer is then
  // held to it.
  std::uint64_t Announce(std::optional<std::uint64_t> given);
  std::uint64_t announced() const { return announced_; }
  bool IsWhole() const { return announced_ > 0 && left_ == announced_; }  // none of it was read yet

  // Fills the buffer unless the announced size ends. Nothing after a failure, and when the input
  // ends before.
  std::optional<std::size_t> Read(std::span<char> buffer);
  // To the first byte of the body, when some of it has been read.
  bool Rewind();

  // Raises what the output fails with.
  void Write(std::span<const char> data);

 private:
  const RequestLog& log_;
  const oxu::ObjectPtr<oxu::IIO> input_;
  oxu::ObjectPtr<oxu::IIO> output_;
  std::uint64_t announced_ = 0;
  std::uint64_t left_ = 0;  // of that
  bool body_read_ = false;
  bool body_written_ = false;
};

}  // namespace network_services::http_client
