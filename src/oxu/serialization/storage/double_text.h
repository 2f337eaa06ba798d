// Floating-point numbers in documents, whatever the host's locale.
#pragma once

#include <oxu/runtime/text/fixed_string.h>
#include <oxu/runtime/text/string_view.h>

namespace oxu {

// 3.0000000000000000e+00: reads back as the very same number.
fixed_string_t<31> DoubleToText(double number);

// Takes the number at the beginning of a text, after blanks and a "+"; what follows is ignored.
// Answers false when there is none, or one that a double can't hold.
bool ReadDouble(string_view_t text, double* number);

}  // namespace oxu
