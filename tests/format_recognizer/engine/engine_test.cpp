// The engine and its sessions, with agents that answer what they are told to.
#include <span>
#include <string>
#include <vector>

#include <oxu/runtime/host_services.h>

#include <gtest/gtest.h>

#include "format_recognizer/agent/agent.h"
#include "oxu/runtime/io/memory_io.h"
#include "support/recognizer/recognizer_services.h"

namespace format_recognizer {
namespace {

using namespace oxu;

// Serves a list of verdicts as a linked chain. Each step makes a new object for the rest of the
// list, and an empty rest becomes null, which ends the chain.
class FakeVerdict : public Implements<IRecognitionVerdict> {
 public:
  explicit FakeVerdict(std::span<const Verdict> chain) : chain_(chain) {}

  static IRecognitionVerdict* Of(std::span<const Verdict> chain) {
    return chain.empty() ? nullptr : MakeObject<FakeVerdict>(chain).relinquish();
  }
  result_t GetFormat(format_id_t* format) override { return *format = chain_[0].format, sOk; }
  result_t GetConfidence(std::uint32_t* out) override { return *out = chain_[0].confidence, sOk; }
  result_t GetNext(IRecognitionVerdict** next) override {
    return *next = Of(chain_.subspan(1)), sOk;
  }

 private:
  // Refers to the agent's own list without copying it, so that list must not change or go away
  // while a chain is in use.
  std::span<const Verdict> chain_;
};

// Returns whatever code and verdicts the test has set, even in combinations that make no sense,
// and notes what it was asked. Tests may change the answers between two calls.
class FakeAgent : public Implements<IRecognitionAgent, IIORecognitionAgent> {
 public:
  result_t GetFormats(std::uint16_t*, std::uint16_t* struct_size, std::uint32_t* count,
                      const FormatCapability** table) override {
    *struct_size = stride;
    *count = rows.size() * sizeof(FormatCapability) / stride;
    *table = rows.data();
    return sOk;
  }
  result_t RecognizeFormat(const std::uint8_t* begin, const std::uint8_t* end,
                           const RecognitionRequest* request, IRecognitionVerdict** out) override {
    return Reply(std::to_string(end - begin), *request, out);
  }
  result_t RecognizeIO(IIO* io, const RecognitionRequest* request,
                       IRecognitionVerdict** out) override {
    // Noted so that a test can see whether the engine rewinds an I/O object it has already read
    // from.
    std::uint64_t position = 0;
    io->GetPosition(&position);
    return Reply("io@" + std::to_string(position), *request, out);
  }

  std::vector<FormatCapability> rows;
  // The distance between rows that the agent claims. Another value than the real size makes the
  // engine step through the table differently.
  std::uint16_t stride = sizeof(FormatCapability);
  result_t code = eNotMatched;
  std::vector<Verdict> verdicts;
  std::string calls;  // the size of the data of each, with "+" when more may follow
  RecognitionRequest last_request;

 private:
  result_t Reply(const std::string& data, const RecognitionRequest& request,
                 IRecognitionVerdict** out) {
    calls += data + (request.partial ? "+ " : " ");
    last_request = request;
    *out = FakeVerdict::Of(verdicts);
    return code;
  }
};

// Can be opened and positioned like any memory I/O, but fails when it is read.
class BrokenIO : public MemoryIO {
 public:
  BrokenIO() : MemoryIO(std::string()) {}
  result_t Read(void*, std::uint32_t, std::uint32_t*) override { return eMediaError; }
};

class EngineTest : public testing::Test {
 protected:
  // The list is static and would otherwise carry the agents over into the next test.
  ~EngineTest() override { agents_.clear(); }

  // The reference stays valid as long as the agent is in agents_. Agents have to be added before
  // the engine is made, and their order gives the numbers seen in traced programs.
  FakeAgent& Add(FormatCapability row, result_t code = eNotMatched,
                 std::vector<Verdict> verdicts = {}) {
    const auto agent = MakeObject<FakeAgent>();
    agent->rows = {row};
    agent->code = code;
    agent->verdicts = std::move(verdicts);
    agents_.push_back(agent);
    return *agent;
  }

  result_t MakeEngine() {
    // The plus turns the lambda into a plain function pointer. It can't capture the fixture, which
    // is why agents_ is static.
    return Object<FormatRecognizer>::CreateInstance(
        services_.locator.get(), engine_, +[](IServiceLocator*) { return agents_; });
  }

  result_t MakeRecognizer(const RecognizerParams& params = {{FormatAll}}) {
    EXPECT_EQ(MakeEngine(), sOk);
    return engine_->CreateIORecognizer(&params, recognizer_.Ref());
  }

  result_t Recognize(std::size_t size = 100, const RecognitionHints& hints = {}) {
    // Made on the first call and then reused, so several calls in one test share an engine.
    if (!recognizer_) MakeRecognizer();
    return recognizer_->Recognize(MakeObject<MemoryIO>(std::string(size, 'x')).get(), hints, &info_,
                                  results_.Ref());
  }

  // Makes a new engine and recognizer but keeps the agents, whose notes of calls therefore go on
  // growing.
  void MakeSession(const RecognitionHints& hints = {}) {
    ASSERT_EQ(MakeRecognizer(), sOk);
    const auto streams = QueryInterfaceOrThrow<IStreamRecognizer>(recognizer_.get());
    ASSERT_EQ(streams->CreateSession(hints, session_.Ref()), sOk);
  }

  result_t Feed(std::size_t size) {
    const std::vector<std::uint8_t> data(size, 0xAB);
    const byte_range_t portion = data;
    return session_->ProcessPortion(&portion, &info_);
  }

  // Walks the chain and checks on the way what holds for any result: a confidence of 100 is
  // certain and a lower one probable, and GetNext returns sFalse exactly when nothing follows.
  std::vector<Verdict> Results() const {
    std::vector<Verdict> list;
    for (ObjectPtr<IRecognitionResult> result = results_, next; result; result = std::move(next)) {
      FormatInfo format;
      std::uint32_t confidence = 0;
      Certainty certainty{};
      result->GetFormat(&format);
      result->GetConfidence(&confidence);
      result->GetCertainty(&certainty);
      EXPECT_EQ(certainty, confidence == 100 ? Certainty::kCertain : Certainty::kProbable);
      list.push_back({format.id, confidence});
      const result_t more = result->GetNext(next.Ref());
      EXPECT_EQ(more, next ? sOk : sFalse);
    }
    return list;
  }

  bool Traced(const std::string& text) const { return services_.tracer->Contains(text); }

  static inline Agents agents_;
  RecognizerServices services_;
  ObjectPtr<FormatRecognizer> engine_;
  ObjectPtr<IIORecognizer> recognizer_;
  ObjectPtr<IStreamRecognitionSession> session_;
  RecognitionInfo info_;
  ObjectPtr<IRecognitionResult> results_;
};

TEST_F(EngineTest, ChoosesAnAgentForEachSubformatByMode) {
  Add({ImagePng, 0, 1, 9, 100, 100});
  Add({ImagePng, 0, 1, AnyDataSize, 0, 80});
  Add({ImagePng, 0, 1, 8, 0, 70});
  Add({ImagePng, 0, 1, 8, 0, 90});
  Add({ImagePng, 1, 1, 8, 50, 50});
  Add({ImageGif, 0, 1, 8, 0, 100});
  // For each subformat one agent is chosen. Without exact mode the least data counts: agents 2 and
  // 3 both need 8 bytes, and the first wins despite its lower confidence. The row with 1 in its
  // second field is a subformat of its own and adds agent 4. The unknown format 12345 is counted
  // but does no harm.
  ASSERT_EQ(MakeRecognizer({{ImagePng, 12345}, false}), sOk);
  EXPECT_TRUE(Traced("has been created; params: non-exact mode, 2 format(s)"));
  EXPECT_TRUE(Traced(": program (2 agent(s)): [ 2, 4 ]"));
  // In exact mode agent 0 wins for its confidence of 100. It comes last in the program since it
  // needs 9 bytes, the others 8.
  ASSERT_EQ(MakeRecognizer({{FormatAll}, true}), sOk);
  EXPECT_TRUE(Traced(": program (3 agent(s)): [ 4, 5, 0 ]"));
}

TEST_F(EngineTest, RefusesListsThatMakeNoProgram) {
  Add({ImagePng, 0, 1, 8, 0, 100});
  // FormatAll has to stand alone in the list.
  EXPECT_EQ(MakeRecognizer({{FormatAll, ImagePng}}), eUnspecified);
  EXPECT_TRUE(Traced("Incorrect usage of FormatAll"));
  EXPECT_EQ(MakeRecognizer({}), eUnspecified);
  // The format is known, but no agent offers it.
  EXPECT_EQ(MakeRecognizer({{ImageGif}}), eUnspecified);
  EXPECT_TRUE(Traced("Could not create stream recornizer: "));
  EXPECT_TRUE(Traced("Recognition can not be done in any way"));
}

TEST_F(EngineTest, ReadsCapabilitiesAtTheAgentsStride) {
  FakeAgent& agent = Add({7, 0, 1, 8, 0, 100});
  agent.rows.push_back({ImageGif, 0, 1, 8, 0, 100});
  // The second row lies right behind the first, so steps of 40 bytes miss it and ImageGif has no
  // agent. Format 7 is read and traced as unknown, which doesn't keep the engine from starting.
  agent.stride = 40;
  EXPECT_EQ(MakeRecognizer({{ImageGif}}), eUnspecified);
  EXPECT_TRUE(Traced("Format #7 is unknown for categorizer"));

  agent.stride = 19;
  EXPECT_EQ(MakeEngine(), eUnexpected);
  EXPECT_TRUE(Traced("Agent returned unexpected structSize"));
}

TEST_F(EngineTest, DoesNotStartWithoutAnAgentOrTheDescription) {
  // Adds a null agent.
  agents_.emplace_back();
  EXPECT_EQ(MakeEngine(), eUnexpected);
  EXPECT_TRUE(Traced("FormatRecognizer: component has not initialized: "));
  agents_.clear();
  // Without the environment the categorizer can't find its description, and the engine fails along
  // with it.
  services_.locator->Set(IEnvironment::Id, 0, nullptr);
  EXPECT_EQ(MakeEngine(), eUnexpected);
  EXPECT_TRUE(Traced("Failed to initialize categorizer"));
}

TEST_F(EngineTest, ReadsOnceForAllBoundedAgents) {
  FakeAgent& small = Add({ImagePng, 0, 1, 8, 0, 100}, eBufferTooSmall);
  // Its verdict must not count, as the result code is an error. That error doesn't stop the agents
  // after it either.
  FakeAgent& large = Add({ImageGif, 0, 1, 40, 0, 100}, eUnexpected, {{ImageGif, 100}});
  FakeAgent& reader = Add({ImageBmp, 0, 1, AnyDataSize, 0, 100});
  // A leftover value, to show that a run without a result resets the info.
  info_.id = 5;
  EXPECT_EQ(Recognize(100, {{1, wstring_t(u"png")}}), sFalse);
  EXPECT_EQ(info_.id, 0u);
  // Both bounded agents get the same 40 bytes, the larger of their limits, though the first asked
  // for 8. The unbounded one gets the I/O object itself, back at position 0 after that read.
  EXPECT_EQ(small.calls + large.calls + reader.calls, "40 40 io@0 ");
  // An agent is asked for its own formats, not for the whole list of the recognizer.
  EXPECT_EQ(large.last_request.formats, types::vector_t<format_id_t>{ImageGif});
  EXPECT_EQ(large.last_request.hints.size(), 1u);

  EXPECT_EQ(Recognize(0), sFalse);
  EXPECT_TRUE(Traced(": io has not been recognized (empty io)"));
  EXPECT_EQ(recognizer_->Recognize(MakeObject<BrokenIO>().get(), {}, &info_, nullptr), eMediaError);
  EXPECT_EQ(recognizer_->Recognize(nullptr, {}, &info_, nullptr), eInvalidArgument);
}

TEST_F(EngineTest, MergesByPlaceInTheChainThenByConfidence) {
  Add({ImagePng, 0, 1, 8, 0, 100}, sOk, {{ImagePng, 80}, {ImageGif, 99}, {ImageTiff, 10}});
  Add({ImageGif, 0, 1, 8, 0, 100}, sOk, {{ImageGif, 99}});
  Add({ImageBmp, 0, 1, 8, 0, 100}, sPartialOk, {{ImageBmp, 90}});
  Add({ImageTiff, 0, 1, 8, 100, 100}, sOk, {{ImageTiff, 80}});
  ASSERT_EQ(Recognize(), sOk);
  // The place in an agent's chain counts before confidence. ImageGif is second in the first chain
  // and stays behind the others with its 99, as its own agent offers no more than that. ImageTiff
  // is third there with 10, but its own agent puts it first with 80, which wins. At equal place
  // and confidence ImagePng stays ahead of ImageTiff.
  EXPECT_EQ(Results(), (std::vector<Verdict>{
                           {ImageBmp, 90}, {ImagePng, 80}, {ImageTiff, 80}, {ImageGif, 99}}));
  EXPECT_TRUE(info_.name == u"ImageBmp");
  EXPECT_EQ(info_.certainty, Certainty::kProbable);
  EXPECT_TRUE(Traced("recognized: [ 572202122/90/0, 2504506768/80/0, "));
}

TEST_F(EngineTest, CertaintyDropsGuessesAndLastResorts) {
  FakeAgent& last_resort = Add({GeneralTxt, 0, 1, 8, 100, 100}, sOk, {{GeneralTxt, 100}});
  Add({ImagePng, 0, 1, 8, 0, 100}, sOk, {{ImagePng, 100}});
  FakeAgent& later = Add({ImageGif, 0, 1, 8, 50, 100}, sOk, {{ImageGif, 80}});
  ASSERT_EQ(Recognize(), sOk);
  // With a certain ImagePng neither the probable ImageGif nor the general text format is kept,
  // although the latter claims 100 too.
  EXPECT_EQ(Results(), (std::vector<Verdict>{{ImagePng, 100}}));
  // One call between the two of them: the other agent isn't asked any more.
  EXPECT_EQ(last_resort.calls + later.calls, "8 ");
}

TEST_F(EngineTest, FailsForAnAgentThatBreaksTheContract) {
  FakeAgent& agent = Add({ImagePng, 0, 1, 8, 0, 100}, sOk);
  EXPECT_EQ(Recognize(), eUnspecified);
  EXPECT_TRUE(Traced("Recognition agent has not set a verdict"));
  // The agent names a format that isn't in its own rows.
  agent.verdicts = {{ImageGif, 100}};
  EXPECT_EQ(Recognize(), eUnspecified);
  EXPECT_TRUE(Traced("Recognition agent returned unknown format id"));

  MakeSession();
  // The same breach has another result code in a session than in a single recognition.
  EXPECT_EQ(Feed(1), eExceptionWithoutResult);
  EXPECT_TRUE(Traced(": stream @1 recognition failed: "));
}

TEST_F(EngineTest, SessionAsksAgentsAsTheirDataArrives) {
  // Needs 20 bytes, so it keeps the session undecided until then.
  FakeAgent& late = Add({ImageBmp, 0, 20, AnyDataSize, 0, 100}, eUnexpected);
  FakeAgent& denying = Add({ImageGif, 0, 4, 8, 0, 100});
  FakeAgent& finding = Add({ImagePng, 0, 4, 8, 100, 100}, eBufferTooSmall);
  MakeSession();
  EXPECT_TRUE(Traced("has been created; data size is unknown"));
  info_.id = 5;
  // Three bytes are fewer than any agent's minimum, so none is asked.
  EXPECT_EQ(Feed(3), eBufferTooSmall);
  EXPECT_TRUE(Traced(": stream @3, new portion (3 byte(s)): ababab"));
  EXPECT_EQ(Feed(1), eBufferTooSmall);
  // While more data is needed, the caller's info is left alone.
  EXPECT_EQ(info_.id, 5u);
  EXPECT_EQ(session_->GetResults(results_.Ref()), eNotFound);

  finding.code = sOk;
  finding.verdicts = {{ImagePng, 100}};
  // At 10 bytes the answer is provisional because the agent that waits for 20 may still object.
  // The one that said no at 4 bytes isn't asked again.
  EXPECT_EQ(Feed(6), sPartialOk);
  // At 20 bytes the late agent is asked and fails. That is traced and takes it out, which leaves
  // the finding agent's verdict final.
  EXPECT_EQ(Feed(10), sOk);
  EXPECT_EQ(info_.id, ImagePng);
  EXPECT_TRUE(Traced("recognition agent #0 has returned unexpected result: -2147483584"));

  finding.code = eNotMatched;
  // The last agent withdraws its verdict and is dropped, so the next portion is answered without
  // asking anyone.
  EXPECT_EQ(Feed(1), sFalse);
  EXPECT_EQ(info_.certainty, Certainty::kNone);
  EXPECT_EQ(Feed(1), sFalse);
  EXPECT_TRUE(Traced(": stream @21 has not been recognized: no more agents"));
  EXPECT_EQ(late.calls + "|" + denying.calls + "|" + finding.calls, "20+ |4+ |4+ 10+ 20+ 21+ ");
  ASSERT_EQ(session_->GetResults(results_.Ref()), sOk);
  // Results fetched after that are still the last ones found.
  EXPECT_EQ(Results(), finding.verdicts);
}

TEST_F(EngineTest, SessionEndsWithTheDataOrItsFirstMebibyte) {
  FakeAgent& agent = Add({ImagePng, 0, 1, 8, 0, 100}, sPartialOk, {{ImagePng, 50}});
  // A size of 5 or 7 would make the first 99 bytes the whole stream. They are answered
  // provisionally and the 100th byte ends it, so the unsigned 32-bit hint is the one that counts.
  MakeSession({{HintDataSize, std::uint64_t{5}},
               {HintDataSize, std::uint32_t{100}},
               {HintDataSize, std::int32_t{7}}});
  EXPECT_EQ(Feed(99), sPartialOk);
  EXPECT_EQ(Feed(1), sOk);

  MakeSession({{HintDataSize, std::uint64_t{1} << 32}});
  // The agent gets 1048576 bytes of the two million and is told that more may follow, yet the
  // answer is final because the session won't pass on more than that.
  EXPECT_EQ(Feed(2'000'000), sOk);
  agent.code = eBufferTooSmall;
  // Past that limit a request for more data can't be met, so it counts as not recognized.
  EXPECT_EQ(Feed(1), sFalse);
  EXPECT_EQ(agent.calls, "99+ 100 1048576+ 1048576+ ");
}

}  // namespace
}  // namespace format_recognizer
