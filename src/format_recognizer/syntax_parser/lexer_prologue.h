// What each lexer's source begins with.
#pragma once

#include <stdexcept>

#include "format_recognizer/syntax_parser/syntax_language.h"

// By itself a lexer would end the process.
#define YY_FATAL_ERROR(message) throw std::runtime_error(message)

#define YY_EXTRA_TYPE format_recognizer::syntax_parser::SyntaxCounts*
