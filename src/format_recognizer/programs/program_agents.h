// The agents of compiled programs and of what starts them.
#pragma once

#include "format_recognizer/agent/agent.h"

namespace format_recognizer {

extern const Agent ExecutableAgent;
extern const Agent JavaMachOAgent;
extern const Agent PifAgent;

}  // namespace format_recognizer
