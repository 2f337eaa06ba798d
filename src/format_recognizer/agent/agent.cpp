/*
 * Puts an Agent, which is a table and plain functions, behind the interfaces that the engine
 * calls. Both recognizing operations make a view of the request, run the agent's function and pass
 * its Answer to HandOut, which turns the verdicts into a linked list. Answers about bytes may also
 * be kept in the request's memory, so that later calls of a session skip the agent. The agent
 * object holds no state of a session itself.
 */
#include "format_recognizer/agent/agent.h"

#include <optional>

#include "oxu/runtime/object/object.h"

namespace format_recognizer {
namespace {

using namespace oxu;

class VerdictObject : public Implements<IRecognitionVerdict> {
 public:
  VerdictObject(Verdict verdict, ObjectPtr<IRecognitionVerdict> next)
      : verdict_(verdict), next_(std::move(next)) {}

  result_t GetFormat(format_id_t* format) override {
    *format = verdict_.format;
    return sOk;
  }
  result_t GetConfidence(std::uint32_t* confidence) override {
    *confidence = verdict_.confidence;
    return sOk;
  }
  // The copy gives the caller a reference of its own, so the list stays whole and can be walked
  // again.
  result_t GetNext(IRecognitionVerdict** next) override {
    *next = ObjectPtr(next_).relinquish();
    return sOk;
  }

 private:
  const Verdict verdict_;
  const ObjectPtr<IRecognitionVerdict> next_;
};

result_t HandOut(const Answer& answer, IRecognitionVerdict** verdicts) {
  ObjectPtr<IRecognitionVerdict> chain;
  // From back to front, because each object gets its successor when it is made: for A, B first B
  // is created, then A pointing to B. Without verdicts the list is null.
  for (auto verdict = answer.verdicts().rbegin(); verdict != answer.verdicts().rend(); ++verdict) {
    chain = Object<VerdictObject>::New(*verdict, std::move(chain));
  }
  *verdicts = chain.relinquish();
  return answer.code();
}

class AgentObject : public ObjectBase, public Implements<IRecognitionAgent, IIORecognitionAgent> {
 public:
  AgentObject(IServiceLocator* locator, const Agent& agent) : ObjectBase(locator), agent_(agent) {}

  result_t QueryInterface(iid_t id, void** out) override {
    // Keeps callers who ask for the interface here from reaching a null function in RecognizeIO.
    if (id == IIORecognitionAgent::Id && !agent_.recognize_io) return eNoInterface;
    return Implements::QueryInterface(id, out);
  }

  result_t GetFormats(std::uint16_t* version, std::uint16_t* struct_size, std::uint32_t* count,
                      const FormatCapability** table) override {
    *version = kAgentVersion;
    *struct_size = sizeof(FormatCapability);
    *count = static_cast<std::uint32_t>(agent_.capabilities.size());
    *table = agent_.capabilities.data();
    return sOk;
  }

  result_t RecognizeFormat(const std::uint8_t* begin, const std::uint8_t* end,
                           const RecognitionRequest* request,
                           IRecognitionVerdict** verdicts) override {
    const Bytes data(begin, static_cast<std::size_t>(end - begin));
    const Request view = View(*request);
    // Empty when nothing was remembered, and also when the memory holds a state of another type
    // that the agent's function stored for itself.
    if (const auto settled = view.Recall<std::optional<Answer>>()) {
      return HandOut(*settled, verdicts);
    }
    const Answer answer = agent_.recognize(data, view);
    // Replaces any state that the agent's function has just remembered, which is no longer needed
    // as it won't be asked again. With a settled_size of 8193, an unsettled answer to 8192 bytes
    // is not kept, one to 8193 bytes is.
    if (answer.is_settled() || data.size() >= agent_.settled_size) {
      view.Remember(std::optional(answer));
    }
    return HandOut(answer, verdicts);
  }

  result_t RecognizeIO(IIO* io, const RecognitionRequest* request,
                       IRecognitionVerdict** verdicts) override {
    return HandOut(agent_.recognize_io(*io, View(*request)), verdicts);
  }

 private:
  // The formats and the memory are borrowed from the request, so the view must not outlive the
  // call.
  Request View(const RecognitionRequest& request) const {
    return {{request.formats.data(), request.formats.size()},
            request.partial,
            request.exact,
            tracer(),
            request.memory};
  }

  const Agent agent_;
};

}  // namespace

ObjectPtr<IRecognitionAgent> CreateAgent(const Agent& agent, IServiceLocator* locator) {
  ObjectPtr<AgentObject> object;
  Object<AgentObject>::CreateInstance(locator, object, agent);
  return object;
}

}  // namespace format_recognizer
