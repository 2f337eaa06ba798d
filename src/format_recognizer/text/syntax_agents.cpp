// Scripts, by how much of their language a parser finds in each line.

#include "format_recognizer/syntax_parser/syntax_parser_wrapper.h"
#include "format_recognizer/text/text_agents.h"

namespace format_recognizer {
namespace {

using namespace syntax_parser;

constexpr std::uint32_t kMostParsed = 2048;

struct Scoring {
  Format format;
  const SyntaxLanguage& language;
  std::uint32_t least_size;
  std::uint32_t error_weight;
  std::uint32_t full_line;  // the evidence in each line that makes a score of 100
  std::uint32_t highest_score;
  std::uint32_t convincing_score;  // more data is not waited for
  bool weighs_auxiliary;           // strings and comments: half a point each, and a line less
};

constexpr Scoring kJs{ExecutableJs, kJavaScript, 16, 8, 3, 95, 90, true};
constexpr Scoring kVbs{ExecutableVbs, kVbScript, 7, 8, 4, 95, 90, false};
constexpr Scoring kBat{ExecutableBat, kBatch, 4, 2, 4, 75, 70, false};

Answer Score(const Scoring& scoring, Bytes data, const Request& request) {
  if (data.size() < scoring.least_size) return request.ShortInput();
  SyntaxCounts counts;
  const SyntaxParserWrapper parser(scoring.language, request.tracer);
  if (Failed(parser.ParseData(data.First(kMostParsed).text(), counts)) || counts.binary > 0) {
    return eNotMatched;
  }

  const std::uint32_t auxiliary = scoring.weighs_auxiliary ? counts.auxiliary : 0;
  // Six statements, two markers, one construct and two auxiliary in JavaScript give 24 + 6 + 1 + 1
  // = 32, and one error takes off 8.
  const std::uint32_t evidence =
      4 * counts.statements + 3 * counts.markers + counts.constructs + auxiliary / 2;
  const std::uint32_t penalty = scoring.error_weight * counts.errors;
  // The parser sees no more than kMostParsed bytes, so beyond that more data changes nothing.
  const bool may_grow = request.partial && data.size() < kMostParsed;
  if (evidence == 0 || evidence < penalty) {
    // Errors may come from a cut end. One in JavaScript weighs 8 and is waited out even without
    // evidence; two weigh 16 and need evidence above 8.
    return may_grow && (2 * evidence > penalty || penalty < 10) ? eBufferTooSmall : eNotMatched;
  }

  // Must not be zero, as it divides below; text of a single line may have no line feed and count
  // 0.
  const std::uint32_t lines = counts.lines > auxiliary ? counts.lines - auxiliary : 1;
  // With 12 lines and two auxiliary, the 32 and 8 above give 24 * 100 / (3 * 10) = 80. Equal
  // evidence and penalty give 0, which is raised to 1.
  const std::uint32_t score = std::clamp((evidence - penalty) * 100 / (scoring.full_line * lines),
                                         1u, scoring.highest_score);
  // A JavaScript score of 80 is below 90, so it stays partial while the data may grow.
  return {scoring.format, score, may_grow && score < scoring.convincing_score ? sPartialOk : sOk};
}

template <const Scoring& kScoring>
constexpr FormatCapability kCapabilities[] = {{.formatId = kScoring.format,
                                               .subformat = 0,
                                               .minDataSize = kScoring.least_size,
                                               .maxDataSize = kMostParsed,
                                               .cost = kLastResortCost,
                                               .accuracy = 75}};

// Binds a Scoring at compile time, which gives a plain function with the signature that an agent
// takes.
template <const Scoring& kScoring>
Answer Recognize(Bytes data, const Request& request) {
  return Score(kScoring, data, request);
}

}  // namespace

constinit const Agent JsSyntaxAgent{kCapabilities<kJs>, Recognize<kJs>, nullptr, kMostParsed};
constinit const Agent VbsSyntaxAgent{kCapabilities<kVbs>, Recognize<kVbs>, nullptr, kMostParsed};
constinit const Agent BatSyntaxAgent{kCapabilities<kBat>, Recognize<kBat>, nullptr, kMostParsed};

}  // namespace format_recognizer
