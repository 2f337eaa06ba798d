// The registry as text, for the sources of this folder and their tests.
//
//   Windows Registry Editor Version 5.00
//
//   [HKEY_CURRENT_USER\Software\Proxy]
//   @="the key's own value"
//   "Server"="10.0.0.1:3128"
//   "Enabled"=dword:00000001
//   "Certificate"=hex:30,82,01,0a
//   "Home"=hex(2):25,00,55,00,73,00,65,00,72,00,25,00,00,00
//
//   [32-bit\HKEY_CURRENT_USER\Software\Proxy]
//
// That is what registry editors export, with "32-bit\" before the roots of the 32-bit view. It is
// written as UTF-8 and read as UTF-8 or UTF-16. A line that begins with ";" is a comment. In
// quotes,
// "\" stands before a "\" or a quote.
#pragma once

#include <string>
#include <string_view>

#include "platform/errors/error.h"

namespace oxu::platform {

class KeyRoots;

std::string WriteKeyText(const KeyRoots& roots);

// Adds what the text says. kInvalidData for a text of another form.
Error ReadKeyText(std::string_view text, KeyRoots* roots);

}  // namespace oxu::platform
