#include "agent_cases.h"

#include <any>
#include <optional>

#include <gtest/gtest.h>

#include <oxu/runtime/value/byte_order.h>

#include "oxu/runtime/io/memory_io.h"

namespace format_recognizer {

void PrintTo(const Verdict& verdict, std::ostream* out) {
  *out << std::hex << verdict.format << std::dec << "/" << verdict.confidence;
}

namespace {

// Never gives as much as it is asked for.
class HesitantIO : public oxu::MemoryIO {
 public:
  using MemoryIO::MemoryIO;
  result_t Read(void* buffer, std::uint32_t size, std::uint32_t* read) override {
    return MemoryIO::Read(buffer, size - size / 3, read);
  }
};

std::vector<format_id_t> FormatsOf(const Agent& agent) {
  std::vector<format_id_t> formats;
  for (const FormatCapability& row : agent.capabilities) formats.push_back(row.formatId);
  return formats;
}

// What an agent remembers in a session must not change its answers.
void ExpectSameInPortions(const Agent& agent, const Case& each, const Request& request) {
  std::any memory;
  std::optional<Answer> settled;
  const std::size_t step = each.data.size() / 40 + 1;
  for (std::size_t size = step; size < each.data.size() + step; size += step) {
    const Bytes data = Bytes(each.data).First(size);
    Request anew = request;
    anew.partial |= size < each.data.size();
    Request going_on = anew;
    going_on.memory = &memory;

    const Answer expected = agent.recognize(data, anew);
    const Answer answer = settled ? *settled : agent.recognize(data, going_on);
    EXPECT_EQ(answer.code(), expected.code()) << each.name << " @" << size;
    EXPECT_EQ(answer.verdicts(), expected.verdicts()) << each.name << " @" << size;
    if (answer.code() == eNotMatched) return;  // and isn't asked again
    if (answer.is_settled() || size >= agent.settled_size) settled = answer;
  }
}

}  // namespace

void ExpectAnswers(const Agent& agent, std::initializer_list<Case> cases) {
  for (const Case& each : cases) {
    const std::vector<format_id_t> wanted = each.wanted.empty() ? FormatsOf(agent) : each.wanted;
    const Request request{wanted, (each.mode & kPartial) != 0, (each.mode & kExact) != 0};
    const auto expect = [&](const Answer& answer, const char* source) {
      EXPECT_EQ(answer.code(), each.code) << each.name << source;
      EXPECT_EQ(answer.verdicts(), each.verdicts) << each.name << source;
    };
    if (!(each.mode & kStreamOnly)) {
      expect(agent.recognize(Bytes(each.data), request), "");
      ExpectSameInPortions(agent, each, request);
    }
    if (agent.recognize_io && !(each.mode & (kBufferOnly | kPartial))) {
      expect(agent.recognize_io(*oxu::MakeObject<HesitantIO>(each.data), request), ", as a stream");
    }
  }
}

Answer AskStream(const Agent& agent, oxu::IIO& io) {
  return agent.recognize_io(io, {FormatsOf(agent)});
}

std::string Le(std::uint64_t number, int width) { return oxu::ToLittleEndian(number, width); }
std::string Be(std::uint64_t number, int width) { return oxu::ToBigEndian(number, width); }

std::string Zeros(std::size_t count) { return std::string(count, '\0'); }

std::string Repeated(const std::string& piece, std::size_t count) {
  std::string data;
  for (; count > 0; --count) data += piece;
  return data;
}

std::string Patched(std::string data,
                    std::initializer_list<std::pair<std::size_t, std::string>> patches) {
  for (const auto& [offset, bytes] : patches) data.replace(offset, bytes.size(), bytes);
  return data;
}

}  // namespace format_recognizer
