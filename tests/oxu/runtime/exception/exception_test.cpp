/*
 * Checks what the runtime's exceptions carry from the throw to the handler: position, text,
 * properties, call stack and result code. Copies of an exception share this state, which is tested
 * across threads. The last tests cover two users of a service locator: GetInterfaceOrThrow, which
 * turns a refusal into such an exception, and GetTracer, which asks an interface source before the
 * locator.
 */
#include <oxu/runtime/exception.h>

#include <gmock/gmock.h>

#include <string>
#include <thread>
#include <vector>

#include <oxu/runtime/get_interface.h>

#include "support/test_services.h"

namespace oxu {
namespace {

using ::testing::StartsWith;

// Returns a copy of static type Error, so a derived exception is cut down to that type, which
// keeps its position. An exception of an unrelated type passes through and fails the test. Error
// must be constructible from a text for the case that nothing was raised.
template <class Error, class Raise>
Error Caught(Raise raise) {
  try {
    raise();
  } catch (const Error& error) {
    return error;
  }
  ADD_FAILURE() << "nothing was raised";
  return Error("nothing");
}

TEST(Exception, KnowsTheStatementThatRaisedIt) {
  // The expected positions are counted from here, so the next three statements have to stay
  // directly below, one to a line.
  const int line = __LINE__;
  const auto check = Caught<Exception>([] { ThrowCheckFailed(); });
  const auto result = Caught<Exception>([] { ThrowIfFailed(eNotFound); });
  const auto direct = Caught<Exception>([] { throw SystemException(eNotFound, "text"); });
  EXPECT_STREQ(check.position().file, "exception_test.cpp");
  EXPECT_EQ(check.position().line, line + 1);
  EXPECT_EQ(result.position().line, line + 2);
  EXPECT_EQ(direct.position().line, line + 3);
  EXPECT_EQ(Exception().position().line, 0);
}

TEST(Exception, TellsAllThatItKnows) {
  // The system error becomes the first property, os.result, ahead of those set below.
  exception error("Can't open", OsError{5}, {"store", 7});
  error.SetProperty("text", string_t("narrow"));
  error.SetProperty("wide", wstring_t(u"w\u00E4"));
  error.SetProperty("signed", std::int64_t{-1});
  error.SetProperty("unsigned", std::uint64_t{10});
  // Setting a name again replaces the value but keeps its place, so text still comes before wide.
  error.SetProperty("text", string_t("other"));
  // Numbers are printed in hexadecimal at the full width of their type: 8 digits for os.result and
  // 16 for the 64-bit values, so -1 gives sixteen f. Wide text arrives as UTF-8. The comparison
  // stops at the first frame because the rest of the stack varies.
  EXPECT_THAT(error.what(), StartsWith("store(7): Can't open. Properties:\n"
                                       "os.result=0x00000005\n"
                                       "text=other\n"
                                       "wide=w\xC3\xA4\n"
                                       "signed=0xffffffffffffffff\n"
                                       "unsigned=0x000000000000000a\n"
                                       "Call stack:\n"
                                       " 0# exception_test!"));
  EXPECT_EQ(error.GetDetail().GetProperties()[0].semantic, 0x7A26EED9u);

  // Without properties their heading is left out and the call stack follows at once.
  EXPECT_THAT(exception("text", {"store", 7}).what(), StartsWith("store(7): text. Call stack:\n"));
  EXPECT_STREQ(Exception("text").what(), "Unknown exception");
  // A name of 32 characters is refused, not shortened.
  EXPECT_THROW(error.SetProperty(std::string(32, 'n'), 1), std::bad_alloc);
}

// Must not be inlined: the next test expects the innermost frame to lie within this function's own
// code.
[[gnu::noinline]] exception MadeHere() { return exception("text"); }

TEST(Exception, HasTheCallsThatLedToIt) {
  exception error = MadeHere();
  const ErrorStack& stack = error.GetDetail().stack();
  ASSERT_FALSE(stack.frames.empty());
  const std::uint64_t function = reinterpret_cast<std::uint64_t>(&MadeHere);
  // The frame holds an address behind a call inside MadeHere, hence strictly above its start. 4096
  // is a generous bound for the size of so small a function.
  EXPECT_GT(stack.frames[0], function);
  EXPECT_LT(stack.frames[0], function + 4096);
  ASSERT_NE(stack.FindModule(stack.frames[0]), nullptr);
  EXPECT_EQ(stack.FindModule(0), nullptr);
}

// A code that was set wins over the one derived from the system error, as error 2 first gives
// eFileNotFound and then eLocked. With neither there is a code of its own for that case.
TEST(Exception, HasTheCodeThatWasSetOrElseThatOfTheSystemError) {
  exception error("text", OsError{2});
  EXPECT_EQ(error.GetResultCode(), eFileNotFound);
  error.SetResult(eLocked);
  EXPECT_EQ(error.GetResultCode(), eLocked);
  EXPECT_EQ(exception("text").GetResultCode(), eExceptionWithoutResult);
  EXPECT_EQ(InvalidArgumentException("text").GetResultCode(), eInvalidArgument);
}

TEST(Exception, MayHaveCopiesOnOtherThreads) {
  const exception original("text", {"store", 7});
  std::vector<const char*> texts(4);
  {
    std::vector<std::jthread> threads;
    for (const char*& text : texts) {
      // The lambda owns its copy, which is gone once the thread has ended. The text it leaves
      // behind stays valid because original still shares the state.
      threads.emplace_back([&text, copy = original]() mutable {
        copy.SetResult(eNotFound);
        text = copy.what();
      });
    }
  }
  // Leaving the block above has joined the threads, so the pointers are complete. The heading for
  // properties appears because SetResult adds one.
  for (const char* text : texts) EXPECT_THAT(text, StartsWith("store(7): text. Properties:\n"));
  // The code was set on the copies and is seen here, so the state is shared and not duplicated.
  EXPECT_EQ(original.GetResultCode(), eNotFound);
}

// Lives on the stack, so its references don't count.
class Source final : public IInterfaceSource {
 public:
  explicit Source(ObjectPtr<ITracer> tracer) : tracer_(std::move(tracer)) {}

  std::uint32_t AddRef() override { return 1; }
  std::uint32_t Release() override { return 1; }
  result_t QueryInterface(iid_t, void**) override { return eNoInterface; }
  // Gives away the reference of a fresh copy, so the caller owns one and tracer_ keeps its own.
  // With an empty tracer_ the answer is null, as for an unknown interface.
  IObject* Get(iid_t id, std::uint32_t) override {
    return id == ITracer::Id ? ObjectPtr<ITracer>(tracer_).relinquish() : nullptr;
  }

 private:
  ObjectPtr<ITracer> tracer_;
};

TEST(GetInterfaceOrThrow, GivesTheServiceOrRaisesWhatTheLocatorAnswered) {
  const TestServices services;
  IServiceLocator* const locator = services.locator.get();
  EXPECT_EQ(GetInterfaceOrThrow<ITracer>(locator).get(), services.tracer.get());

  // The position of the exception has to name this file, where the call stands.
  const auto ask = [&] { GetInterfaceOrThrow<IObjectFactory>(locator, 3); };
  try {
    ask();
    FAIL();
  } catch (exception& error) {
    EXPECT_EQ(error.GetResultCode(), eNoInterface);
    EXPECT_EQ(error.GetProperty<std::uint32_t>("oxu.iid"), 0x80077A33u);
    // Index 1 is oxu.serviceKey, second in the text below, whose value is the 3 passed by ask.
    EXPECT_EQ(error.GetDetail().GetProperties()[1].semantic, 0x674A5EF8u);
    EXPECT_STREQ(error.position().file, "exception_test.cpp");
    EXPECT_THAT(error.what(), testing::HasSubstr("): Can't get interface. Properties:\n"
                                                 "oxu.iid=0x80077a33\n"
                                                 "oxu.serviceKey=0x00000003\n"
                                                 "oxu.result=0x80000001\n"));
  }
  // This asks the locator object itself for the interface, not for a service that it knows. It is
  // no tracer, so the query fails although the lookup above succeeded.
  EXPECT_THROW(QueryInterfaceOrThrow<ITracer>(locator), BadQueryInterfaceException);
}

TEST(GetTracer, PrefersTheInterfaceSource) {
  const TestServices services;
  ConstructionContext context{.locator = services.locator.get()};
  EXPECT_EQ(GetTracer(context).get(), services.tracer.get());

  // A second tracer, so that the answer tells whether the source or the locator gave it.
  const auto other = MakeObject<CollectingTracer>();
  Source source(other);
  context.source = &source;
  EXPECT_EQ(GetTracer(context).get(), other.get());
  // A source that has no tracer settles the matter: the locator is not asked in its place.
  Source empty(nullptr);
  context.source = &empty;
  EXPECT_EQ(GetTracer(context), nullptr);
}

}  // namespace
}  // namespace oxu
