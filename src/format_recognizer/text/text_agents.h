// The agents of text and scripts.
#pragma once

#include "format_recognizer/agent/agent.h"

namespace format_recognizer {

extern const Agent BatSyntaxAgent;
extern const Agent JsSyntaxAgent;
extern const Agent ScriptHeuristicAgent;
extern const Agent TextAgent;
extern const Agent VbsSyntaxAgent;

}  // namespace format_recognizer
