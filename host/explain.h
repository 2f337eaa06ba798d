// What went wrong, in words for a user's eyes.
#pragma once

#include <exception>
#include <string>
#include <string_view>

#include <oxu/runtime/exception.h>

namespace oxu::host {

std::string Explain(result_t result);

// Of the module's exceptions the meaning of the result code, of others `what()`.
std::string Explain(const std::exception& error);

// As oxu::ThrowIfFailed, for an operation on a file or another thing with a name, with which
// Explain then begins.
void ThrowIfFailedOn(std::string_view name, result_t result,
                     SourcePosition at = SourcePosition::Here());

}  // namespace oxu::host
