#pragma once

#include <vector>

#include <oxu/runtime/services.h>

#include "format_recognizer/agent/recognition_agent.h"

namespace format_recognizer {

using Agents = std::vector<oxu::ObjectPtr<IRecognitionAgent>>;

// The module's agents, by their numbers. One that could not be made is null.
Agents CreateAgents(oxu::IServiceLocator* locator);

}  // namespace format_recognizer
