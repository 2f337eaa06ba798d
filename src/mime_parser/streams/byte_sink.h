// Where bytes go, block by block.
#pragma once

#include <string>
#include <string_view>

namespace Encoding {

class ByteSink {
 public:
  ByteSink() = default;
  ByteSink(const ByteSink&) = delete;
  ByteSink& operator=(const ByteSink&) = delete;
  virtual ~ByteSink() = default;

  // Blocks may be cut anywhere. Raises what the final destination raises.
  virtual void write(std::string_view bytes) = 0;
  // Once, after the last write: passes on what was held back. A destructor never does.
  virtual void finish() {}
};

class StringSink final : public ByteSink {
 public:
  explicit StringSink(std::string& text) : text_(text) {}
  void write(std::string_view bytes) override { text_ += bytes; }

 private:
  std::string& text_;
};

}  // namespace Encoding
