// The engine: owns the agents, and knows which is best for each format. Its tables are only read
// once it is made, so it needs no lock.
#pragma once

#include <map>
#include <vector>

#include "format_recognizer/agent/bytes.h"
#include "format_recognizer/engine/agent_registry.h"
#include "format_recognizer/engine/findings.h"
#include "format_recognizer/engine/program.h"
#include "oxu/runtime/object/object.h"

namespace format_recognizer {

class FormatRecognizer : public oxu::ObjectBase, public oxu::Implements<IFormatRecognizer> {
 public:
  using AgentCreator = Agents(oxu::IServiceLocator*);

  // Whatever fails is traced, and raised as eUnexpected.
  explicit FormatRecognizer(oxu::IServiceLocator* locator, AgentCreator* create = CreateAgents);

  oxu::result_t CreateCategorizer(const CategoryTemplate* tree,
                                  IFormatCategorizer** categorizer) override;
  oxu::result_t CreateStreamRecognizer(const RecognizerParams* params,
                                       IStreamRecognizer** recognizer) override;
  oxu::result_t CreateIORecognizer(const RecognizerParams* params,
                                   IIORecognizer** recognizer) override;

  Program MakeProgram(const RecognizerParams& params) const { return choices_.MakeProgram(params); }

  // Asks one agent about the stream, or about `data` when that is null, and answers what it
  // answers. Its verdicts are appended. The request's formats become those of the entry.
  oxu::result_t RunAgent(const ProgramEntry& entry, Bytes data, oxu::IIO* io,
                         RecognitionRequest& request, Findings& findings) const;

  // Merges the findings, describes the first one in `info` and, on request, all of them in a chain.
  void Report(Findings& findings, RecognitionInfo& info,
              oxu::ObjectPtr<IRecognitionResult>* results) const;

 private:
  struct AgentSlot {
    oxu::ObjectPtr<IRecognitionAgent> agent;
    oxu::ObjectPtr<IIORecognitionAgent> io_agent;  // may be null
  };

  void AddAgent(oxu::ObjectPtr<IRecognitionAgent> agent);
  void DescribeFormats();
  RecognitionInfo Describe(const Finding& finding) const;

  template <class Wanted>
  oxu::result_t CreateRecognizer(const RecognizerParams* params, Wanted** out, const char* failure);

  std::vector<AgentSlot> slots_;
  AgentChoices choices_;
  std::map<format_id_t, FormatInfo> formats_;  // those that some agent recognizes
};

}  // namespace format_recognizer
