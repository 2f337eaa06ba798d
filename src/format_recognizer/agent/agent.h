// Writing an agent: a table of capabilities and a function from bytes to verdicts.
//
//   Answer Recognize(Bytes data, const Request& request) {
//     if (data.size() < 4) return request.ShortInput();
//     return data.Matches(0, "fLaC") ? request.IfWanted(AudioFlac, 100) : eNotMatched;
//   }
//   constexpr auto kCapabilities = Capabilities({AudioFlac}, {.min = 4, .max = 4});
//   constinit const Agent FlacAgent{kCapabilities, Recognize};
#pragma once

#include <algorithm>
#include <any>
#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include <oxu/runtime/services.h>
#include <oxu/runtime/tracer.h>

#include "format_recognizer/agent/bytes.h"
#include "format_recognizer/agent/data_window.h"
#include "format_recognizer/agent/recognition_agent.h"

namespace format_recognizer {

using oxu::eBufferTooSmall, oxu::eNotMatched, oxu::eUnexpected, oxu::sOk;
using oxu::Failed, oxu::Succeeded, oxu::result_t;

struct Verdict {
  format_id_t format;
  std::uint32_t confidence;

  bool operator==(const Verdict&) const = default;
};

// A failure, or a success with its verdicts. Without any it is eNotMatched.
class Answer {
 public:
  Answer() = default;
  Answer(result_t failure) : code_(failure) {}
  Answer(format_id_t format, std::uint32_t confidence, result_t code = sOk)
      : code_(code), verdicts_{{format, confidence}} {}

  void PutInFront(format_id_t format, std::uint32_t confidence) {
    verdicts_.insert(verdicts_.begin(), {format, confidence});
  }
  void MarkPartial() { code_ = sPartialOk; }
  // However the data goes on, this stays the answer: a session doesn't ask again.
  Answer& Settle() {
    settled_ = true;
    return *this;
  }

  result_t code() const { return Succeeded(code_) && verdicts_.empty() ? eNotMatched : code_; }
  const std::vector<Verdict>& verdicts() const { return verdicts_; }
  bool is_settled() const { return settled_; }

 private:
  result_t code_ = sOk;
  std::vector<Verdict> verdicts_;
  bool settled_ = false;
};

struct Request {
  std::span<const format_id_t> formats;
  bool partial = false;
  bool exact = false;
  oxu::ITracer* tracer = nullptr;
  std::any* memory = nullptr;  // see RecognitionRequest

  // What was remembered last of the same data, which may have been shorter; else a new state.
  template <class State>
  State Recall() const {
    const State* const state = std::any_cast<State>(memory);
    return state ? *state : State();
  }
  template <class State>
  void Remember(const State& state) const {
    if (memory) *memory = state;
  }

  bool Wants(format_id_t format) const {
    return std::ranges::find(formats, format) != formats.end();
  }
  bool WantsAny(std::initializer_list<format_id_t> list) const {
    return std::ranges::any_of(list, [this](format_id_t format) { return Wants(format); });
  }
  Answer IfWanted(format_id_t format, std::uint32_t confidence, result_t code = sOk) const {
    return Wants(format) ? Answer(format, confidence, code) : eNotMatched;
  }

  // The failure for data that ends before a test can be made.
  result_t ShortInput() const { return partial ? eBufferTooSmall : eNotMatched; }
  // The success for a verdict that a test beyond the end of the data could still change.
  result_t Provisional() const { return partial ? sPartialOk : sOk; }
  // For data that begins well and ends too early.
  Answer Guess(format_id_t format, std::uint32_t confidence) const {
    return partial && !exact ? Answer(format, confidence, sPartialOk) : ShortInput();
  }
};

struct Agent {
  std::span<const FormatCapability> capabilities;
  Answer (*recognize)(Bytes data, const Request& request);
  Answer (*recognize_io)(oxu::IIO& io, const Request& request) = nullptr;
  // From this size on every answer is settled.
  std::uint64_t settled_size = UINT64_MAX;
};

// The agent behind its interfaces. Null, after a trace line, when it can't be made.
oxu::ObjectPtr<IRecognitionAgent> CreateAgent(const Agent& agent, oxu::IServiceLocator* locator);

struct Terms {
  std::uint32_t subformat = 0;
  std::uint32_t min = 0;
  std::uint32_t max = AnyDataSize;
  std::uint8_t cost = 50;
  std::uint8_t accuracy = 100;
};

// The rows of formats that are recognized on the same terms; `+` joins tables.
template <std::size_t N>
consteval std::array<FormatCapability, N> Capabilities(const Format (&formats)[N], Terms terms) {
  std::array<FormatCapability, N> rows{};
  std::ranges::transform(formats, rows.begin(), [&terms](Format format) {
    return FormatCapability{format,    terms.subformat, terms.min,
                            terms.max, terms.cost,      terms.accuracy};
  });
  return rows;
}

template <std::size_t N, std::size_t M>
consteval std::array<FormatCapability, N + M> operator+(
    const std::array<FormatCapability, N>& first, const std::array<FormatCapability, M>& second) {
  std::array<FormatCapability, N + M> rows{};
  std::ranges::copy(second, std::ranges::copy(first, rows.begin()).out);
  return rows;
}

}  // namespace format_recognizer
