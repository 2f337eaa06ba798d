// Agents are tested by tables of data and answers.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <string>
#include <utility>
#include <vector>

#include "format_recognizer/agent/agent.h"
#include "oxu/runtime/io/memory_io.h"

namespace format_recognizer {

using namespace std::string_literals;

enum Mode {
  kWhole = 0,  // as a buffer and, if the agent can, as a stream
  kPartial = 1,
  kExact = 2,
  kBufferOnly = 4,
  kStreamOnly = 8,
};

struct Case {
  const char* name;
  std::string data;
  int mode;
  result_t code;
  std::vector<Verdict> verdicts = {};
  std::vector<format_id_t> wanted = {};  // empty: all the agent's formats
};

class CountingIO : public oxu::MemoryIO {
 public:
  using MemoryIO::MemoryIO;
  result_t Read(void* buffer, std::uint32_t size, std::uint32_t* read) override {
    ++reads;
    const result_t result = MemoryIO::Read(buffer, size, read);
    bytes += *read;
    return result;
  }

  std::size_t reads = 0;
  std::size_t bytes = 0;
};

void ExpectAnswers(const Agent& agent, std::initializer_list<Case> cases);
Answer AskStream(const Agent& agent, oxu::IIO& io);

std::string Le(std::uint64_t number, int width);
std::string Be(std::uint64_t number, int width);
std::string Zeros(std::size_t count);
std::string Repeated(const std::string& piece, std::size_t count);
std::string Patched(std::string data,
                    std::initializer_list<std::pair<std::size_t, std::string>> patches);

}  // namespace format_recognizer
