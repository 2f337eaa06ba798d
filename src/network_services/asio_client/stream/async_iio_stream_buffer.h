// An IO object as a stream buffer. It adds no lock and keeps no bytes of its own.
#pragma once

#include <cstddef>
#include <cstdint>
#include <ios>

#include "network_services/asio_client/stream/body_stream.h"

namespace network_casablanca {

class AsyncIioStreamBuffer final
    : public concurrency::streams::details::streambuf_state_manager<std::uint8_t> {
 public:
  // For reading or for writing: raises std::invalid_argument for both.
  AsyncIioStreamBuffer(oxu::IIO* io, oxu::TaskScheduler scheduler, std::ios_base::openmode mode);

  // What putn does, without a task around it. It may write less than asked.
  std::size_t Write(const std::uint8_t* data, std::size_t count);

  bool can_seek() const override { return io_ != nullptr; }
  bool has_size() const override { return io_ != nullptr; }
  utility::size64_t size() const override;
  std::size_t in_avail() const override;
  pos_type getpos(std::ios_base::openmode direction) const override;
  pos_type seekpos(pos_type position, std::ios_base::openmode direction) override;
  pos_type seekoff(off_type offset, std::ios_base::seekdir way, std::ios_base::openmode) override;

  std::size_t buffer_size(std::ios_base::openmode) const override { return 0; }
  void set_buffer_size(std::size_t, std::ios_base::openmode) override {}
  bool acquire(std::uint8_t*& data, std::size_t& count) override;
  void release(std::uint8_t*, std::size_t) override {}

 private:
  enum class Position { kStays, kMoves };

  oxu::Task<int_type> _putc(std::uint8_t byte) override;
  oxu::Task<std::size_t> _putn(const std::uint8_t* data, std::size_t count) override;
  oxu::Task<std::size_t> _getn(std::uint8_t* data, std::size_t count) override;
  std::size_t _scopy(std::uint8_t* data, std::size_t count) override;
  oxu::Task<int_type> _bumpc() override;
  int_type _sbumpc() override { return ReadByte(Position::kMoves); }
  oxu::Task<int_type> _getc() override;
  int_type _sgetc() override { return ReadByte(Position::kStays); }
  oxu::Task<int_type> _nextc() override;
  oxu::Task<int_type> _ungetc() override;
  oxu::Task<bool> _sync() override;
  std::uint8_t* _alloc(std::size_t) override { return nullptr; }
  void _commit(std::size_t) override {}

  // A task that has ended as the operation did.
  template <class Operation>
  auto AsTask(Operation operation) -> oxu::Task<decltype(operation())>;

  oxu::IIO& io() const;
  std::uint64_t GetPosition() const;
  std::size_t Read(std::uint8_t* data, std::size_t count, Position position);
  int_type ReadByte(Position position);

  const oxu::ObjectPtr<oxu::IIO> io_;
  const oxu::TaskScheduler scheduler_;
};

}  // namespace network_casablanca
