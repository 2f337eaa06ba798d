#include "network_services/curl_client/transfer/body_streams.h"

#include <algorithm>

#include <oxu/runtime/exception.h>

namespace network_services::http_client {

using namespace oxu;

void BodyStreams::ResetInputOutputIo() {
  if (input_) {
    // One that can't seek will do for a single transfer.
    const result_t result = input_->Seek(kSeekBegin, 0, nullptr);
    if (std::exchange(body_read_, false)) ThrowIfFailed(result);
  }
  if (std::exchange(body_written_, false)) {
    log_(kTraceDebug) << ": ResetInputOutputIo";
    ThrowIfFailed(output_->SetSize(0));
    ThrowIfFailed(output_->Seek(kSeekBegin, 0, nullptr));
  }
}

std::uint64_t BodyStreams::Announce(std::optional<std::uint64_t> given) {
  announced_ = 0;
  if (given) {
    announced_ = *given;
  } else if (input_) {
    ThrowIfFailed(input_->GetSize(&announced_));
  }
  left_ = announced_;
  log_(kTraceInfo) << " InputIO size " << announced_;
  return announced_;
}

std::optional<std::size_t> BodyStreams::Read(std::span<char> buffer) {
  buffer = buffer.first(std::min<std::uint64_t>(buffer.size(), left_));
  std::size_t total = 0;
  while (total < buffer.size()) {
    std::uint32_t count = 0;
    const result_t result =
        input_ ? input_->Read(&buffer[total], static_cast<std::uint32_t>(buffer.size() - total),
                              &count)
               : sOk;
    if (Failed(result)) {
      log_(kTraceError) << " ReadFromIO: " << input() << " m_inputIo Read failed "
                        << ResultCodeWithText{result};
      return std::nullopt;
    }
    if (count == 0) {
      log_(kTraceError) << " ReadFromIO: " << input() << " ended before its size";
      return std::nullopt;
    }
    body_read_ = true;
    total += count;
    left_ -= count;
  }
  log_(kTraceDebug) << " ReadFromIo " << input() << " : readed " << total;
  return total;
}

bool BodyStreams::Rewind() {
  if (left_ == announced_) return true;
  log_(kTraceDebug) << " SeekIO " << input() << " offset 0 from 0";
  if (const result_t result = input_->Seek(kSeekBegin, 0, nullptr); Failed(result)) {
    log_(kTraceError) << " SeekIO: m_inputIo Seek failed " << ResultCodeWithText{result};
    return false;
  }
  left_ = announced_;
  return true;
}

void BodyStreams::Write(std::span<const char> data) {
  if (!output_) return;
  std::size_t total = 0;
  while (total < data.size()) {
    std::uint32_t count = 0;
    ThrowIfFailed(
        output_->Write(&data[total], static_cast<std::uint32_t>(data.size() - total), &count));
    if (count == 0) ThrowCheckFailed();
    body_written_ = true;
    total += count;
  }
  log_(kTraceDebug) << " WriteToIO " << data.size() << " finished. bytesWritten " << total;
}

}  // namespace network_services::http_client
