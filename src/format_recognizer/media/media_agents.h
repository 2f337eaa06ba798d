// The agents of video, sound and pictures.
#pragma once

#include "format_recognizer/agent/agent.h"

namespace format_recognizer {

// Gives the agents external linkage, which a const object at namespace scope lacks by default, so
// that one definition serves the whole program.
extern const Agent AsfAgent;
extern const Agent AviAgent;
extern const Agent FlvAgent;
extern const Agent JpegAgent;
extern const Agent MatroskaAgent;
extern const Agent MetafileAgent;
extern const Agent Mp4Agent;
extern const Agent MpegAudioAgent;
extern const Agent MpegPsAgent;
extern const Agent RealMediaAgent;
extern const Agent RtmpAgent;

}  // namespace format_recognizer
