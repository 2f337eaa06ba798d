// The agents of archives and disk images.
#pragma once

#include "format_recognizer/agent/agent.h"

namespace format_recognizer {

extern const Agent CabAgent;
extern const Agent DmgAgent;
extern const Agent EmbeddedArchiveAgent;
extern const Agent Iso9660Agent;
extern const Agent TarAgent;
extern const Agent VhdAgent;
extern const Agent ZipAgent;

}  // namespace format_recognizer
