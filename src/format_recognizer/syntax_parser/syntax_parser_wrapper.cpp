/*
 * Sets up a lexer for one buffer, lets the parser run over it, and takes the number of lines at
 * the end. Failures of the lexer, whether returned or thrown, go through TraceFailure with
 * eUnspecified.
 */
#include "format_recognizer/syntax_parser/syntax_parser_wrapper.h"

#include <exception>
#include <memory>

#include "format_recognizer/error_line/error_line.h"

namespace format_recognizer::syntax_parser {

oxu::result_t SyntaxParserWrapper::ParseData(std::string_view data, SyntaxCounts& counts) const {
  const auto fail = [this](const char* message) {
    return TraceFailure(tracer_, "format_recognizer::syntax_parser::SyntaxParserWrapper::ParseData",
                        oxu::eUnspecified, message);
  };
  if (data.empty()) return oxu::sOk;

  void* lexer = nullptr;
  if (language_.initialize(&counts, &lexer) != 0) return fail("Cannot initialize lexer");
  // Destroys the lexer on every way out, also after a throw.
  const std::unique_ptr<void, int (*)(void*)> owner(lexer, language_.destroy);
  try {
    if (!language_.scan_bytes(data.data(), static_cast<int>(data.size()), lexer)) {
      return fail("Cannot set buffer to lexer");
    }
    // A reentrant flex lexer keeps its line number in the buffer, so this must follow scan_bytes.
    language_.set_line(0, lexer);
    language_.parse(lexer, counts);
    counts.lines = static_cast<std::uint32_t>(language_.get_line(lexer));
    return oxu::sOk;
  } catch (const std::exception& error) {
    return fail(error.what());
  }
}

}  // namespace format_recognizer::syntax_parser
