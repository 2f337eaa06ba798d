// Running useradd and its kin, for the sources of this folder only.
#pragma once

#include <initializer_list>
#include <string_view>

#include "platform/errors/error.h"

namespace oxu::platform {

// Whether a tool can take it for nothing but a name.
bool IsPlainAccountName(std::string_view name);

// Whether the calling thread acts for root.
bool MayChangeAccounts();

struct ExitMeaning {
  int status;
  Error error;
};

// Runs a program by its full path, without a shell and without the variables of this process, and
// waits for it. It reads the pieces of `input`, together a few kilobytes at most. A status other
// than 0 that has no meaning is kGeneralFailure, a program that isn't installed kNotSupported. So
// is any program while the process ignores SIGCHLD: it would make its change, and seem to fail.
Error RunAccountTool(std::initializer_list<const char*> command,
                     std::initializer_list<ExitMeaning> meanings,
                     std::initializer_list<std::string_view> input = {});

}  // namespace oxu::platform
