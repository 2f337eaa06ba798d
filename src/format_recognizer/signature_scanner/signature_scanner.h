// Formats that have fixed bytes at fixed offsets. Reports every one that matches, by descending id.
#pragma once

#include "format_recognizer/agent/agent.h"

namespace format_recognizer {

namespace signature_scanner {

extern const Agent SignatureScanner;

}  // namespace signature_scanner

}  // namespace format_recognizer
