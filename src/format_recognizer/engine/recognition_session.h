// Recognizes data that arrives in portions. After each one, the agents that have enough data and
// have not yet said no are asked about all that has come so far.
#pragma once

#include <any>
#include <vector>

#include "format_recognizer/engine/format_recognizer.h"

namespace format_recognizer {

inline constexpr std::uint64_t kUnknownDataSize = UINT64_MAX;

class RecognitionSession : public oxu::ObjectBase,
                           public oxu::Implements<IStreamRecognitionSession> {
 public:
  RecognitionSession(oxu::IServiceLocator* locator, oxu::ObjectPtr<FormatRecognizer> engine,
                     Program program, bool exact, const RecognitionHints& hints,
                     std::uint64_t data_size);

  oxu::result_t ProcessPortion(const oxu::byte_range_t* portion, RecognitionInfo* info) override;
  oxu::result_t GetResults(IRecognitionResult** results) override;

 private:
  struct Entry : ProgramEntry {
    Entry(const ProgramEntry& entry) : ProgramEntry(entry) {}
    std::any memory;  // of the agent
  };

  oxu::result_t Process(Bytes portion, RecognitionInfo& info);
  // Answers whether more data could change what was found.
  bool AskReadyAgents(Findings& findings);

  // A trace line that begins with this session's name and position.
  template <class... Pieces>
  void Say(std::uint32_t level, const Pieces&... pieces) const {
    ((oxu::Trace(tracer(), level) << "Stream recognizer " << static_cast<const void*>(this)
                                  << ": stream @" << data_.size())
     << ... << pieces);
  }

  const oxu::ObjectPtr<FormatRecognizer> engine_;
  const std::uint64_t data_size_;
  RecognitionRequest request_;
  std::vector<Entry> queue_;  // by the least data that each needs
  std::vector<std::uint8_t> data_;
  oxu::ObjectPtr<IRecognitionResult> results_;
};

}  // namespace format_recognizer
