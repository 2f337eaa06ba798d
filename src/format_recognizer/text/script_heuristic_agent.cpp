// Scripts, by the first few keywords and comment marks: cheap, and easily misled.

#include <optional>

#include "format_recognizer/text/text_agents.h"

namespace format_recognizer {
namespace {

constexpr std::uint32_t kShortest = 16;
constexpr std::uint32_t kLongest = 512;
// A single "//" at the start of a line gives 4, which convinces at once and makes an answer of
// ExecutableJs at 95.
constexpr int kEnoughEvidence = 4;
constexpr int kMostOddBytes = 10;

class KeywordScan {
 public:
  // How far a test looks ahead.
  static constexpr std::uint64_t kLookahead = 8;

  // Goes on up to `end`. The data begins with what was scanned before.
  void Run(Bytes data, std::uint64_t end) {
    // The position, the counts and the state carry over, but the view is new with each call.
    data_ = data;
    // A scan that is convinced or binary stays so, whatever data follows.
    for (; state_ == kOpen && at_ < end; ++at_) {
      const std::uint8_t byte = data_[at_];
      const bool is_layout = byte == '\t' || byte == '\r' || byte == '\n';
      if (byte == '\n') {
        at_line_start_ = true;
      } else if (at_line_start_ && !is_layout && byte != ' ') {
        at_line_start_ = false;
        if (data_.Matches(at_, "//") || data_.Matches(at_, "/*")) Lead(js_, 4);
      }

      if (byte == '\'' || byte == ':') {
        // A line that begins with ':' is taken for a batch label, one with a single quote for a
        // VBScript comment; elsewhere these bytes tell nothing.
        if (AtColumnZero()) Lead(byte == ':' ? bat_ : vbs_, 2);
      } else if (!is_layout && byte != '\a') {
        // Odd bytes may not outnumber the evidence; as long as they do, the scan reads on.
        if (evidence_ >= kEnoughEvidence && odd_bytes_ <= evidence_) {
          state_ = kConvinced;
          return;
        }
        // The eleventh odd byte ends the scan as binary.
        if ((byte < 0x20 || byte > 0xF8) && ++odd_bytes_ > kMostOddBytes) {
          state_ = kBinary;
          return;
        }
      }
      if (data_.Has(at_, 4)) TestKeyword();
    }
  }

  bool HasEnoughEvidence() const {
    // A scan still open needs only the evidence, even with more odd bytes than that.
    return state_ == kConvinced || (state_ == kOpen && evidence_ >= kEnoughEvidence);
  }

  bool HasVotes() const { return js_.votes + vbs_.votes + bat_.votes > 0; }

  std::optional<Verdict> Decide() const {
    if (vbs_.votes > std::max(js_.votes, bat_.votes)) return Verdict{ExecutableVbs, 50};
    if (bat_.votes > std::max(js_.votes, vbs_.votes)) {
      // Three commands give 30, five or more give 50.
      return Verdict{ExecutableBat, 10 * std::min(bat_.votes, 5u)};
    }
    if (js_.votes > std::max(vbs_.votes, bat_.votes)) return Verdict{ExecutableJs, 95};
    // No language is strictly ahead here. With one "var " and one "next" there is no candidate
    // either, as neither of these words leads.
    if (candidate_) return Verdict{*candidate_, 50};
    return std::nullopt;
  }

 private:
  struct Language {
    Format format;
    std::uint32_t votes = 0;
  };

  // Turns letters into small ones, and '@' into '`'.
  std::uint32_t FoldedWord(std::uint64_t offset) const { return data_.Be32(offset) | 0x20202020; }
  bool FifthIs(char folded) const { return (data_[at_ + 4] | 0x20) == folded; }
  bool Follows(char previous) const { return at_ != 0 && data_[at_ - 1] == previous; }
  bool AtColumnZero() const { return at_ == 0 || Follows('\n'); }
  // The first byte of the data earns no bonus, though AtColumnZero holds there.
  int LineBonus() const { return Follows('\n') ? 2 : 0; }

  void Vote(Language& language, int evidence) {
    ++language.votes;
    evidence_ += evidence;
  }
  // The last language that led wins a tie.
  void Lead(Language& language, int evidence) {
    Vote(language, evidence);
    candidate_ = language.format;
  }
  void Command(int evidence) {
    // The '@' makes "@echo" worth 2 + 2 = 4, enough by itself.
    Vote(bat_, evidence + (Follows('@') ? 2 : 0));
    // A command doesn't take the lead from a language that has it.
    if (!candidate_) candidate_ = ExecutableBat;
  }
  void JsWordIf(bool whole) {
    if (whole) return Vote(js_, 4 + LineBonus());
    // Half a word raises the evidence but votes for no language, so enough evidence may still end
    // without a verdict.
    evidence_ += 2 + LineBonus();
  }

  void TestKeyword() {
    switch (FoldedWord(at_)) {
      case FourCc(" %0 "):
      // This is "@if " after folding.
      case FourCc("`if "):
      case FourCc("rem "):
      case FourCc(".bat"):
        return Command(4);
      case FourCc("ren "):
      case FourCc("echo"):
      case FourCc("goto"):
      case FourCc("ctty"):
        return Command(2);
      case FourCc("find"):
      case FourCc("for "):
      case FourCc("set "):
      case FourCc("call"):
      case FourCc("copy"):
        return Command(1);

      case FourCc("dim "):
      case FourCc("fso "):
      case FourCc("fso,"):
      case FourCc("msgb"):
      case FourCc("wscr"):
        return Lead(vbs_, 2 + LineBonus());
      case FourCc("opti"):
        if (AtColumnZero()) return Lead(vbs_, 2 + LineBonus());
        evidence_ += 2;
        return;
      case FourCc("on e"):
        // Together these are eight bytes, the furthest look of all tests, which kLookahead must
        // cover.
        if (FoldedWord(at_ + 4) == FourCc("rror")) return Lead(vbs_, 4);
        evidence_ += 1;
        return;
      case FourCc("next"):
        return Vote(vbs_, 1 + LineBonus());

      case FourCc("var "):
        return Vote(js_, 3 + LineBonus());
      case FourCc("for("):
        return Vote(js_, 2 + LineBonus());
      case FourCc("new "):
        // Both languages have this word, so it backs the one ahead, and JavaScript in a tie.
        return Lead(js_.votes < vbs_.votes ? vbs_ : js_, 1 + LineBonus());
      case FourCc("this"):
        return JsWordIf(FifthIs('.'));
      case FourCc(" nul"):
        return JsWordIf(FifthIs('l'));
    }
  }

  enum { kOpen, kConvinced, kBinary } state_ = kOpen;
  Bytes data_;
  std::uint64_t at_ = 0;
  bool at_line_start_ = true;
  int odd_bytes_ = 0;
  Language js_{ExecutableJs}, vbs_{ExecutableVbs}, bat_{ExecutableBat};
  int evidence_ = 0;
  std::optional<Format> candidate_;
};

Answer Recognize(Bytes data, const Request& request) {
  if (data.size() < kShortest) return request.ShortInput();
  auto scan = request.Recall<KeywordScan>();
  // Near the end a keyword may be cut off. The scan is therefore remembered eight bytes earlier,
  // and what is found beyond that counts for this answer only: of 20 bytes, positions 0 to 11 are
  // kept and 12 to 19 are scanned again next time. kShortest keeps the subtraction from wrapping.
  scan.Run(data, data.size() - KeywordScan::kLookahead);
  request.Remember(scan);
  scan.Run(data, data.size());
  // Too little evidence, but some vote: more data may bring the rest.
  if (!scan.HasEnoughEvidence()) return scan.HasVotes() ? request.ShortInput() : eNotMatched;
  const auto verdict = scan.Decide();
  if (!verdict) return eNotMatched;
  return request.IfWanted(verdict->format, verdict->confidence,
                          data.size() < kLongest ? request.Provisional() : sOk);
}

constexpr auto kCapabilities =
    Capabilities({ExecutableVbs, ExecutableBat, ExecutableJs},
                 {.min = kShortest, .max = kLongest, .cost = 0, .accuracy = 50});

}  // namespace

constinit const Agent ScriptHeuristicAgent{kCapabilities, Recognize};

}  // namespace format_recognizer
