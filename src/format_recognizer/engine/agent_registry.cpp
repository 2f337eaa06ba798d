/*
 * Makes the module's agents from a table, in its order. FormatRecognizer numbers its slots in the
 * order it receives them, so the place in the table is the agent's number, and inserting or moving
 * a row changes the numbers of others.
 */
#include "format_recognizer/engine/agent_registry.h"

#include "format_recognizer/archives/archive_agents.h"
#include "format_recognizer/documents/document_agents.h"
#include "format_recognizer/media/media_agents.h"
#include "format_recognizer/programs/program_agents.h"
#include "format_recognizer/signature_scanner/signature_scanner.h"
#include "format_recognizer/text/text_agents.h"

namespace format_recognizer {
namespace {

using signature_scanner::SignatureScanner;

// Agents are asked in this order, and of two that are equally good the earlier one is chosen.
constexpr const Agent* kAgents[] = {
    &CabAgent,  // 0
    &JsSyntaxAgent,
    &DmgAgent,
    &FlvAgent,
    &JpegAgent,
    &JavaMachOAgent,  // 5
    &MatroskaAgent,
    &MpegAudioAgent,
    &Mp4Agent,
    &ExecutableAgent,
    &RealMediaAgent,  // 10
    &AviAgent,
    &RtmpAgent,
    &SignatureScanner,
    &TarAgent,
    &TextAgent,  // 15
    &MetafileAgent,
    &ZipAgent,
    &AsfAgent,
    &CompoundFileAgent,
    &MpegPsAgent,  // 20
    &Iso9660Agent,
    &BatSyntaxAgent,
    &VbsSyntaxAgent,
    &ScriptHeuristicAgent,
    &CatalogAgent,  // 25
    &EmbeddedArchiveAgent,
    &VhdAgent,
    &PifAgent,
};

}  // namespace

Agents CreateAgents(oxu::IServiceLocator* locator) {
  Agents agents;
  agents.reserve(std::size(kAgents));
  // A null is kept in its place, so the agents behind it keep their numbers; FormatRecognizer
  // throws when it comes to one.
  for (const Agent* agent : kAgents) agents.push_back(CreateAgent(*agent, locator));
  return agents;
}

}  // namespace format_recognizer
