// A lexer and a parser that build nothing, and count what they meet.
#pragma once

#include <cstdint>

struct yy_buffer_state;

namespace format_recognizer::syntax_parser {

// What counts as what is told by the rules of each language.
struct SyntaxCounts {
  std::uint32_t lines = 0;  // the line feeds that the lexer has passed
  std::uint32_t statements = 0;
  std::uint32_t markers = 0;     // what is typical of the language
  std::uint32_t constructs = 0;  // control flow and the like
  std::uint32_t auxiliary = 0;
  std::uint32_t errors = 0;  // those that did not end the parse, and unclosed literals
  std::uint32_t binary = 0;  // a byte that no text has; it ends the parse

  bool operator==(const SyntaxCounts&) const = default;
};

// The generated functions of one language; `lexer` is an instance of its lexer.
struct SyntaxLanguage {
  int (*initialize)(SyntaxCounts* counts, void** lexer);  // 0 for a success
  int (*destroy)(void* lexer);
  yy_buffer_state* (*scan_bytes)(const char* data, int size, void* lexer);
  int (*parse)(void* lexer, SyntaxCounts& counts);
  int (*get_line)(void* lexer);
  void (*set_line)(int line, void* lexer);
};

extern const SyntaxLanguage kBatch;
extern const SyntaxLanguage kJavaScript;
extern const SyntaxLanguage kVbScript;

}  // namespace format_recognizer::syntax_parser
