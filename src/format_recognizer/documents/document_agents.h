// The agents of binary documents.
#pragma once

#include "format_recognizer/agent/agent.h"

namespace format_recognizer {

extern const Agent CatalogAgent;
extern const Agent CompoundFileAgent;

}  // namespace format_recognizer
