// What an exception carries besides its type: where it was raised, a message, the call stack, and
// named properties such as the result code.
#pragma once

#include <cstdint>
#include <exception>
#include <mutex>
#include <new>
#include <optional>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

#include <oxu/runtime/text/basic_string.h>
#include <oxu/runtime/text/fixed_string.h>
#include <oxu/runtime/text/format.h>
#include <oxu/runtime/text/string_view.h>
#include <oxu/runtime/value/crc32.h>

namespace oxu {

// A statement of the source code. Functions that raise take it as their last argument, by default
// the statement that calls them:
//
//   ThrowIfFailed(result);
//   ThrowIfFailed(result, at);  // in a function that raises on behalf of its own caller
struct SourcePosition {
  const char* file = "";  // constant text, for it is never copied
  std::int32_t line = 0;

  static constexpr SourcePosition Here(const char* path = __builtin_FILE(),
                                       std::int32_t line = __builtin_LINE()) {
    const char* name = path;
    for (const char* at = path; *at; ++at) {
      if (*at == '/') name = at + 1;
    }
    return {name, line};
  }
};

using PropertyValue =
    std::variant<string_t, wstring_t, std::int32_t, std::uint32_t, std::int64_t, std::uint64_t>;

// The type codes of PropertyValue's alternatives.
inline constexpr std::uint8_t kPropertyTypeCodes[] = {7, 8, 20, 21, 22, 23};

struct ErrorProperty {
  fixed_string_t<31> name;
  PropertyValue value;
  std::uint32_t semantic;  // what the value means: the checksum of the name, save for a few
};

// The calls that led to an error, innermost first, and the modules that they run through.
struct ErrorStack {
  struct Module {
    string_t name;  // without folders
    string_t id;    // by which its symbols are found; may be empty
    std::uint64_t address;
    std::uint64_t size;
  };

  std::vector<std::uint64_t> frames;  // return addresses
  std::vector<Module> modules;        // by address

  // Null when none covers the address.
  const Module* FindModule(std::uint64_t frame) const;
};

// Copies of an exception share one detail, also across threads: all operations may be used by
// several at once.
class ErrorDetail {
 public:
  ErrorDetail() = default;
  ErrorDetail(string_view_t message, ErrorStack stack)
      : message_(message), stack_(std::move(stack)) {}

  const string_t& message() const { return message_; }
  const ErrorStack& stack() const { return stack_; }

  // Replaces the value of a property that exists. A name of more than 31 characters raises
  // std::bad_alloc.
  void SetProperty(std::string_view name, PropertyValue value, std::uint32_t semantic);
  // Nothing when there is no property of this name and type, one of PropertyValue's.
  template <class T>
  std::optional<T> GetProperty(std::string_view name) const;
  std::vector<ErrorProperty> GetProperties() const;

  // Everything as one text, which is built by the first call and lives as long as the detail. As
  // much as there is when memory runs out.
  const char* GetText(SourcePosition at) const noexcept;

 private:
  string_t BuildText(SourcePosition at) const;

  const string_t message_;
  const ErrorStack stack_{};

  mutable std::mutex lock_;  // guards what follows
  std::vector<ErrorProperty> properties_;
  mutable string_t text_;
};

}  // namespace oxu

// Only the module defines this. In a host, which links nothing of ours, it is null, and exceptions
// that the host makes have no call stack. The stack begins with the caller of its caller.
extern "C" [[gnu::weak, gnu::visibility("hidden")]] void oxu_capture_stack(
    oxu::ErrorStack* out) noexcept;

namespace oxu {

inline const ErrorStack::Module* ErrorStack::FindModule(std::uint64_t frame) const {
  for (const Module& module : modules) {
    if (frame >= module.address && frame - module.address <= module.size) return &module;
  }
  return nullptr;
}

inline void ErrorDetail::SetProperty(std::string_view name, PropertyValue value,
                                     std::uint32_t semantic) {
  ErrorProperty property{{}, std::move(value), semantic};
  if (!property.name.assign(name)) throw std::bad_alloc();
  const std::lock_guard guard(lock_);
  for (ErrorProperty& existing : properties_) {
    if (existing.name == name) {
      existing = std::move(property);
      return;
    }
  }
  properties_.push_back(std::move(property));
}

template <class T>
std::optional<T> ErrorDetail::GetProperty(std::string_view name) const {
  const std::lock_guard guard(lock_);
  for (const ErrorProperty& property : properties_) {
    if (property.name != name) continue;
    if (const T* value = std::get_if<T>(&property.value)) return *value;
  }
  return std::nullopt;
}

inline std::vector<ErrorProperty> ErrorDetail::GetProperties() const {
  const std::lock_guard guard(lock_);
  return properties_;
}

inline const char* ErrorDetail::GetText(SourcePosition at) const noexcept {
  const std::lock_guard guard(lock_);
  if (text_.empty()) {
    try {
      text_ = BuildText(at);
    } catch (const std::exception&) {
    }
  }
  return text_.c_str();
}

namespace detail {

// Writes a property's value: text as it is, numbers as all their hexadecimal digits.
struct WriteProperty {
  string_t& out;

  void operator()(const string_t& text) const { out += text; }
  void operator()(const wstring_t& text) const {
    StringFormatter(out).WriteWide(text.data(), text.size());
  }
  template <std::integral Number>
  void operator()(Number number) const {
    out += "0x";
    const FormatSpec digits{.width = sizeof(Number) * 2, .fill = '0'};
    StringFormatter(out, digits).WriteUnsigned(number, 16);
  }
};

}  // namespace detail

inline string_t ErrorDetail::BuildText(SourcePosition at) const {
  string_t text(at.file);
  StringFormatter format(text);
  text += '(';
  format.WriteSigned(at.line);
  text += "): ";
  text += message_;
  text += '.';

  text += properties_.empty() ? " " : " Properties:";
  for (const ErrorProperty& property : properties_) {
    text += '\n';
    text += property.name;
    text += '=';
    std::visit(detail::WriteProperty{text}, property.value);
  }
  if (!properties_.empty()) text += '\n';

  text += "Call stack:\n";
  StringFormatter number(text, {.width = 2});
  for (std::size_t index = 0; index < stack_.frames.size(); ++index) {
    std::uint64_t address = stack_.frames[index];
    number.WriteUnsigned(index, 10);
    text += "# ";
    if (const ErrorStack::Module* module = stack_.FindModule(address)) {
      text += module->name;
      text += '!';
      text += module->id;
      text += '!';
      address -= module->address;
    }
    format.WriteUnsigned(address, 16);
    text += '\n';
  }
  return text;
}

}  // namespace oxu
