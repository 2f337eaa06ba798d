#include "oxu/runtime/trace/boundary.h"

#include <gmock/gmock.h>
#include <pthread.h>

#include <any>
#include <functional>
#include <stdexcept>
#include <string>
#include <vector>

#include <oxu/runtime/exception.h>

#include "oxu/runtime/trace/unrecoverable_error.h"
#include "platform/errors/unrecoverable_error.h"
#include "support/test_services.h"

namespace oxu {
namespace {

using ::testing::StartsWith;

constexpr SourcePosition kAt{"client", 12};

struct RaisedCase {
  std::function<void()> raise;
  result_t code;
  std::string text;
};

TEST(Boundary, AnswersAndTracesWhatWasRaised) {
  const std::vector<RaisedCase> cases = {
      {[] { ThrowCheckResultFailed(eInvalidArgument, kAt); }, eInvalidArgument,
       "0x80000046 (Invalid argument). At client(12) "},
      {[] { ThrowCheckResultFailedWithMessage(eNotFound, "Create \xC3\xA4", kAt); }, eNotFound,
       "Create \xC3\xA4: 0x8000004c (Not found). At client(12) "},
      {[] { ThrowResultCodeException(sOk, kAt); }, eExceptionWithSuccess,
       "0x00000000 (No error). At client(12) "},
      {[] { ThrowCheckResultFailed(sFalse, kAt); }, eExceptionWithSuccess,
       "0x00000001 (False). At client(12) "},
      {[] { ThrowOsResult(OsError{2}, kAt); }, eFileNotFound,
       "0x80010102 (File not found). At client(12) "},
      {[] { ThrowCheckFailed(kAt); }, eExceptionWithoutResult, ". At client(12) "},
      {[] {
         RuntimeError error("text", kAt);
         error.SetResult(eNotFound);
         throw error;
       },
       eExceptionWithoutResult, "text. At client(12) "},
      {[] { throw std::bad_alloc(); }, eOutOfMemory, "std::bad_alloc"},
      {[] { throw std::bad_any_cast(); }, eBadCast, "bad any_cast"},
      {[] { throw std::length_error("text"); }, eInvalidSize, "text"},
      {[] { throw std::out_of_range("text"); }, eOutOfRange, "text"},
      {[] { throw std::invalid_argument("text"); }, eInvalidArgument, "text"},
      {[] { throw std::runtime_error("text"); }, eExceptionWithoutResult, "text"},
      {[] { throw 1; }, eUnknownException, "unknown exception"},
  };
  const TestServices services;
  for (const RaisedCase& raised : cases) {
    services.tracer->Clear();
    EXPECT_EQ(Guarded(services.tracer, "Open:", raised.raise), raised.code) << raised.text;
    ASSERT_EQ(services.tracer->lines().size(), 1u);
    EXPECT_EQ(services.tracer->lines()[0].text, "Open: " + raised.text);
    EXPECT_EQ(services.tracer->lines()[0].level, kTraceError);
    EXPECT_EQ(Guarded(raised.raise), raised.code);
  }
}

TEST(Boundary, TracesAllOfAPlainExceptionAndAnswersItsCode) {
  const TestServices services;
  const auto raise = [] { throw GetInterfaceException(1, 0, eNoInterface, kAt); };
  EXPECT_EQ(Guarded(services.tracer, nullptr, raise), eNoInterface);
  EXPECT_THAT(services.tracer->lines().at(0).text,
              StartsWith("client(12): Can't get interface. Properties:\n"));
}

TEST(Boundary, WritesNestedExceptionsToTheSameLine) {
  const TestServices services;
  const auto raise = [] {
    try {
      try {
        throw std::out_of_range("innermost");
      } catch (...) {
        std::throw_with_nested(RuntimeError("inner", kAt));
      }
    } catch (...) {
      std::throw_with_nested(CheckResultFailedException(eNotFound, "outer", kAt));
    }
  };
  EXPECT_EQ(Guarded(services.tracer, nullptr, raise), eNotFound);
  ASSERT_EQ(services.tracer->lines().size(), 1u);
  EXPECT_EQ(services.tracer->lines()[0].text,
            "outer: 0x8000004c (Not found). At client(12) inner. At client(12) innermost");
}

TEST(Boundary, PassesOnTheAnswerOfTheOperation) {
  EXPECT_EQ(Guarded(nullptr, "Open", [] { return sFalse; }), sFalse);
  EXPECT_EQ(Guarded([] {}), sOk);
  EXPECT_EQ(TraceCurrentException(nullptr, "Open"), eNoCurrentException);
}

TEST(Boundary, FindsTheTracerOfALocator) {
  const TestServices services;
  IServiceLocator* const locator = services.locator.get();
  const auto raise = [] { throw std::bad_alloc(); };
  EXPECT_EQ(Guarded(locator, "Exception during object construction: ", raise), eOutOfMemory);
  EXPECT_EQ(services.tracer->lines().at(0).text,
            "Exception during object construction:  std::bad_alloc");

  services.locator->Set(ITracer::Id, 0, nullptr);
  EXPECT_EQ(Guarded(locator, "text", raise), eOutOfMemory);
  EXPECT_EQ(Guarded(static_cast<IServiceLocator*>(nullptr), "text", raise), eOutOfMemory);
}

class RaisingTracer : public Implements<ITracer> {
 public:
  result_t GetBuffer(std::uint32_t, TraceBuffer*, std::uint32_t) override { throw 1; }
  result_t Commit(char*, std::uint32_t) override { return sOk; }
};

TEST(Boundary, AnswersTheCodeEvenIfTheTracerRaises) {
  const auto raise = [] { throw std::bad_alloc(); };
  EXPECT_EQ(Guarded(MakeObject<RaisingTracer>().get(), "text", raise), eOutOfMemory);
}

#ifndef __SANITIZE_THREAD__  // which takes a thread that ends itself for a broken one
TEST(Boundary, LetsAThreadEnd) {
  pthread_t thread;
  int argument = 0;
  const auto run = [](void* argument) -> void* {
    Guarded([&] { pthread_exit(argument); });
    return nullptr;
  };
  ASSERT_EQ(pthread_create(&thread, nullptr, run, &argument), 0);
  void* answer = nullptr;
  ASSERT_EQ(pthread_join(thread, &answer), 0);
  EXPECT_EQ(answer, &argument);
}
#endif

TEST(UnrecoverableError, ReachesTheHookThatMayLetItPass) {
  static std::uint32_t seen = 0;
  const auto pass = [](std::uint32_t code, const char*) {
    seen = code;
    return true;
  };
  const auto former = platform::SetUnrecoverableErrorHook(pass);
  RaiseUnrecoverableError();
  EXPECT_EQ(seen, 0x42849FD0u);
  EXPECT_DEATH(AbortOnUnrecoverableError(), "");
  platform::SetUnrecoverableErrorHook(former);
  EXPECT_DEATH(RaiseUnrecoverableError(), "oxu::unrecoverable_error");
}

}  // namespace
}  // namespace oxu
