// Runs the lexer and the parser of one language. Calls share nothing.
#pragma once

#include <string_view>

#include <oxu/runtime/result.h>
#include <oxu/runtime/tracer.h>

#include "format_recognizer/syntax_parser/syntax_language.h"

namespace format_recognizer::syntax_parser {

class SyntaxParserWrapper {
 public:
  SyntaxParserWrapper(const SyntaxLanguage& language, oxu::ITracer* tracer)
      : language_(language), tracer_(tracer) {}

  // Adds to `counts`. A syntax error, or nesting beyond the parser's stack, ends the parse and is
  // no failure; a lexer that can't work is eUnspecified.
  oxu::result_t ParseData(std::string_view data, SyntaxCounts& counts) const;

 private:
  const SyntaxLanguage& language_;
  const oxu::ObjectPtr<oxu::ITracer> tracer_;
};

}  // namespace format_recognizer::syntax_parser
