// Errors inside a component: one tree of exceptions, rooted in oxu::exception.
//
//   throw RuntimeError("Could not create agent");
//   ThrowIfFailed(file.Open(path));
//   if (!provider) ThrowCheckFailed();
//
// Each exception knows the statement that raised it. Narrow messages are UTF-8. Interface
// operations turn exceptions into result codes.
//
// A host can catch and throw all of them without linking anything.
#pragma once

#include <cstdint>
#include <exception>
#include <memory>
#include <optional>
#include <utility>

#include <oxu/runtime/error_detail.h>
#include <oxu/runtime/object.h>
#include <oxu/runtime/result.h>
#include <oxu/runtime/text/basic_string.h>
#include <oxu/runtime/text/format.h>
#include <oxu/runtime/text/string_view.h>
#include <oxu/runtime/text/text_convert.h>

namespace oxu {

// An error number of the system, in the numbering of "platform/errors/error.h".
struct OsError {
  std::uint32_t number;
};

// A wide message, made from any text.
class ErrorMessage {
 public:
  ErrorMessage() = default;
  ErrorMessage(wstring_t text) : text_(std::move(text)) {}
  template <TextOf<char16_t> Text>
  ErrorMessage(const Text& text) : text_(wstring_view_t(text)) {}
  template <TextOf<char> Text>
  ErrorMessage(const Text& text) : text_(text::ToWideLossy(text)) {}

  wstring_t Take() { return std::move(text_); }

 private:
  wstring_t text_;
};

// The types must be the same ones in the module and in its hosts.
#pragma GCC visibility push(default)

// With a narrow message comes the call stack.
class exception : public std::exception {
 public:
  explicit exception(string_view_t message, SourcePosition at = SourcePosition::Here());
  exception(string_view_t message, OsError error, SourcePosition at = SourcePosition::Here());

  // Position, message, properties and call stack. Exceptions that have only a wide message answer
  // "Unknown exception": see Exception::GetDescription.
  const char* what() const noexcept override {
    return detail_ ? detail_->GetText(at_) : "Unknown exception";
  }

  SourcePosition position() const { return at_; }

  // The code that was set, else that of the system's error number, else eExceptionWithoutResult.
  result_t GetResultCode() const;
  void SetResult(result_t code) { SetProperty("oxu.result", code); }

  // Properties are shared with the copies of the exception.
  void SetProperty(std::string_view name, PropertyValue value) {
    GetDetail().SetProperty(name, std::move(value), Crc32Of(name));
  }
  template <class T>
  std::optional<T> GetProperty(std::string_view name) const {
    return detail_ ? detail_->GetProperty<T>(name) : std::nullopt;
  }

  // Made when there is none yet.
  ErrorDetail& GetDetail() {
    if (!detail_) detail_ = std::make_shared<ErrorDetail>();
    return *detail_;
  }

 protected:
  explicit exception(SourcePosition at) noexcept : at_(at) {}

 private:
  SourcePosition at_;
  std::shared_ptr<ErrorDetail> detail_;
};

class GetInterfaceException : public exception {
 public:
  GetInterfaceException(iid_t id, std::uint32_t key, result_t result,
                        SourcePosition at = SourcePosition::Here())
      : exception("Can't get interface", at) {
    SetProperty("oxu.iid", id);
    GetDetail().SetProperty("oxu.serviceKey", key, 0x674A5EF8);
    SetResult(result);
  }
};

class BadQueryInterfaceException : public exception {
 public:
  explicit BadQueryInterfaceException(iid_t id, SourcePosition at = SourcePosition::Here())
      : exception("Can't query interface", at) {
    SetProperty("oxu.iid", id);
  }
};

class CreateInstanceException : public exception {
 public:
  explicit CreateInstanceException(result_t result, SourcePosition at = SourcePosition::Here())
      : exception("Can't create object", at) {
    SetProperty("oxu.clsid", clsid_t{0});  // unknown where objects are made
    SetResult(result);
  }
};

// An error with a wide message, cheap to raise: it captures no call stack.
class Exception : public exception {
 public:
  Exception() noexcept : exception(SourcePosition()) {}
  explicit Exception(ErrorMessage message, SourcePosition at = SourcePosition::Here())
      : exception(at), message_(message.Take()) {}

  virtual wstring_t GetDescription() const { return message_; }

  // The description and the position, as the trace shows them. Empty when memory runs out.
  wstring_t GetLocationText() const noexcept;

 protected:
  // A message for oxu::exception, and none of its own.
  struct Narrow {
    string_view_t text;
  };
  Exception(Narrow message, SourcePosition at) : exception(message.text, at) {}
  Exception(Narrow message, OsError error, SourcePosition at)
      : exception(message.text, error, at) {}

 private:
  wstring_t message_;
};

// How a class of the tree derives from its Base, with the constructors of that.
template <class Derived, class Base>
class ExceptionBase : public Base {
 public:
  using Base::Base;
};

class RuntimeError : public ExceptionBase<RuntimeError, Exception> {
 public:
  using ExceptionBase::ExceptionBase;
};

// A condition that must hold did not.
class CheckFailedException : public ExceptionBase<CheckFailedException, Exception> {
 public:
  explicit CheckFailedException(SourcePosition at = SourcePosition::Here())
      : ExceptionBase(ErrorMessage(), at) {}
  using ExceptionBase::ExceptionBase;
};

// An error with a result code, which the boundary answers.
class ResultCodeException : public ExceptionBase<ResultCodeException, Exception> {
 public:
  explicit ResultCodeException(result_t result, SourcePosition at = SourcePosition::Here())
      : ExceptionBase(ErrorMessage(), at) {
    SetResult(result);
  }
  ResultCodeException(result_t result, ErrorMessage message,
                      SourcePosition at = SourcePosition::Here())
      : ExceptionBase(std::move(message), at) {
    SetResult(result);
  }
  // With the narrow text of the failed expression, and so with a call stack, but no wide message.
  ResultCodeException(string_view_t expression, result_t result,
                      SourcePosition at = SourcePosition::Here())
      : ExceptionBase(Narrow{expression}, at) {
    SetResult(result);
  }
  ResultCodeException(string_view_t expression, OsError error,
                      SourcePosition at = SourcePosition::Here())
      : ExceptionBase(Narrow{expression}, error, at) {}

  // The message, and the code with its text.
  wstring_t GetDescription() const override;
};

// An operation that must succeed did not.
class CheckResultFailedException
    : public ExceptionBase<CheckResultFailedException, ResultCodeException> {
 public:
  using ExceptionBase::ExceptionBase;
};

class SystemException : public ExceptionBase<SystemException, ResultCodeException> {
 public:
  using ExceptionBase::ExceptionBase;
};

class InvalidResultException : public ExceptionBase<InvalidResultException, ResultCodeException> {
 public:
  using ExceptionBase::ExceptionBase;
};

class InvalidArgumentException
    : public ExceptionBase<InvalidArgumentException, ResultCodeException> {
 public:
  explicit InvalidArgumentException(string_view_t text, SourcePosition at = SourcePosition::Here())
      : ExceptionBase(text, eInvalidArgument, at) {}
};

namespace text {

class bad_base64_character_exception : public exception {
 public:
  using exception::exception;
};

}  // namespace text

#pragma GCC visibility pop

// Raising in one short statement. Out of line, so that the callers stay small.

[[noreturn, gnu::cold, gnu::noinline]] inline void ThrowCheckFailed(
    SourcePosition at = SourcePosition::Here()) {
  throw CheckFailedException(at);
}

[[noreturn, gnu::cold, gnu::noinline]] inline void ThrowCheckFailedWithMessage(
    ErrorMessage message, SourcePosition at = SourcePosition::Here()) {
  throw CheckFailedException(std::move(message), at);
}

[[noreturn, gnu::cold, gnu::noinline]] inline void ThrowCheckResultFailed(
    result_t result, SourcePosition at = SourcePosition::Here()) {
  throw CheckResultFailedException(result, at);
}

[[noreturn, gnu::cold, gnu::noinline]] inline void ThrowCheckResultFailedWithMessage(
    result_t result, ErrorMessage message, SourcePosition at = SourcePosition::Here()) {
  throw CheckResultFailedException(result, std::move(message), at);
}

[[noreturn, gnu::cold, gnu::noinline]] inline void ThrowResultCodeException(
    result_t result, SourcePosition at = SourcePosition::Here()) {
  throw ResultCodeException("OXU_THROW_IF_FAIL", result, at);
}

[[noreturn, gnu::cold, gnu::noinline]] inline void ThrowOsResult(
    OsError error, SourcePosition at = SourcePosition::Here()) {
  throw ResultCodeException("OXU_THROW_IF_FAIL", error, at);
}

inline void ThrowIfFailed(result_t result, SourcePosition at = SourcePosition::Here()) {
  if (Failed(result)) [[unlikely]]
    ThrowResultCodeException(result, at);
}

// The same with a CheckResultFailedException.
inline void CheckResult(result_t result, SourcePosition at = SourcePosition::Here()) {
  if (Failed(result)) [[unlikely]]
    ThrowCheckResultFailed(result, at);
}

namespace detail {

// Becomes a part of its caller, above which the stack begins.
[[gnu::always_inline]] inline ErrorStack CaptureStack() {
  ErrorStack stack;
  if (oxu_capture_stack) oxu_capture_stack(&stack);
  return stack;
}

}  // namespace detail

[[gnu::noinline]] inline exception::exception(string_view_t message, SourcePosition at)
    : at_(at), detail_(std::make_shared<ErrorDetail>(message, detail::CaptureStack())) {}

// Does not delegate to the other one, or it would be the first frame of the stack itself.
[[gnu::noinline]] inline exception::exception(string_view_t message, OsError error,
                                              SourcePosition at)
    : at_(at), detail_(std::make_shared<ErrorDetail>(message, detail::CaptureStack())) {
  SetProperty("os.result", error.number);
}

inline result_t exception::GetResultCode() const {
  if (const auto code = GetProperty<result_t>("oxu.result")) return *code;
  if (const auto error = GetProperty<std::uint32_t>("os.result")) return Win32ErrorToResult(*error);
  return eExceptionWithoutResult;
}

inline wstring_t Exception::GetLocationText() const noexcept {
  try {
    wstring_t text = GetDescription();
    WideStringFormatter format(text);
    format.WriteText(". At ");
    format.WriteText(position().file);
    format.WriteText("(");
    format.WriteSigned(position().line);
    format.WriteText(") ");
    return text;
  } catch (const std::exception&) {
    return {};
  }
}

inline wstring_t ResultCodeException::GetDescription() const {
  const result_t code = GetResultCode();
  wstring_t text = Exception::GetDescription();
  WideStringFormatter format(text);
  if (!text.empty()) format.WriteText(": ");
  format.WriteText("0x");
  format.WriteFormatted(Hex(code));
  format.WriteText(" (");
  const std::string_view meaning = ResultCodeToText(code);
  format.WriteText(meaning.data(), meaning.size());
  format.WriteText(")");
  return text;
}

}  // namespace oxu
