// Where an answer from anyone is written.
#pragma once

#include <oxu/runtime/implements.h>
#include <oxu/runtime/io.h>
#include <oxu/runtime/value/range.h>

#include "oxu/runtime/io/buffer_io.h"

namespace network_services::certificate_revocation_checker {

// In memory. It outlives the query when the client holds on to it.
class AnswerBuffer : public oxu::BufferIO {
 public:
  // Runs in the body because the base class is constructed before bytes_, which has to exist when
  // it is handed over.
  AnswerBuffer() { Init(bytes_); }

  oxu::byte_range_t bytes() const { return bytes_; }

 private:
  oxu::vector_t<std::uint8_t> bytes_;
};

// Refuses to grow beyond a limit.
class BoundedIO : public oxu::Implements<oxu::IIO> {
 public:
  BoundedIO(oxu::ObjectPtr<oxu::IIO> inner, std::uint64_t limit)
      : inner_(std::move(inner)), limit_(limit) {}

  // Nothing is cut short: a write that would cross the limit is refused whole, with *written at 0.
  // With a limit of 10 and a position of 8, 2 bytes pass and 3 give eFileTooBig. Testing the
  // position first keeps the subtraction from wrapping below zero.
  oxu::result_t Write(const void* data, std::uint32_t size, std::uint32_t* written) override {
    *written = 0;
    std::uint64_t position = 0;
    if (const oxu::result_t result = GetPosition(&position); oxu::Failed(result)) return result;
    if (position > limit_ || size > limit_ - position) return oxu::eFileTooBig;
    return inner_->Write(data, size, written);
  }
  oxu::result_t SetSize(std::uint64_t size) override {
    return size > limit_ ? oxu::eFileTooBig : inner_->SetSize(size);
  }

  oxu::result_t Read(void* buffer, std::uint32_t size, std::uint32_t* read) override {
    return inner_->Read(buffer, size, read);
  }
  // May go past the limit, as nothing grows by that; the next Write then refuses.
  oxu::result_t Seek(oxu::SeekOrigin origin, std::int64_t offset,
                     std::uint64_t* position) override {
    return inner_->Seek(origin, offset, position);
  }
  oxu::result_t GetPosition(std::uint64_t* position) override {
    return inner_->GetPosition(position);
  }
  oxu::result_t GetSize(std::uint64_t* size) override { return inner_->GetSize(size); }
  oxu::result_t Flush() override { return inner_->Flush(); }

 protected:
  // Open to derived classes, so that CrlBody can put another target in its place halfway. The
  // limit stays the same.
  oxu::ObjectPtr<oxu::IIO> inner_;

 private:
  const std::uint64_t limit_;
};

}  // namespace network_services::certificate_revocation_checker
