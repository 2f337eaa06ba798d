/*
 * Reduces the verdicts of all agents to one list without duplicates by sorting twice, first to
 * find the best of each format and then for the caller.
 */
#include "format_recognizer/engine/findings.h"

#include <algorithm>
#include <tuple>

namespace format_recognizer {

void Merge(Findings& findings) {
  // The best of a format comes first, which is the one std::unique keeps; among equals, stability
  // keeps the one that was added first.
  std::ranges::stable_sort(findings, [](const Finding& a, const Finding& b) {
    return std::tie(a.format, b.confidence) < std::tie(b.format, a.confidence);
  });
  findings.erase(
      std::unique(findings.begin(), findings.end(),
                  [](const Finding& a, const Finding& b) { return a.format == b.format; }),
      findings.end());

  const auto uncertain = [](const Finding& finding) {
    return finding.confidence < kFullConfidence;
  };
  if (!std::ranges::all_of(findings, uncertain)) std::erase_if(findings, uncertain);

  // At the same place and confidence, the higher format number goes first.
  std::ranges::sort(findings, [](const Finding& a, const Finding& b) {
    return std::tie(a.sequence, b.confidence, b.format) <
           std::tie(b.sequence, a.confidence, a.format);
  });
}

oxu::TraceStream& operator<<(oxu::TraceStream& line, const Finding& finding) {
  return line << finding.format << '/' << finding.confidence << '/' << finding.sequence;
}

}  // namespace format_recognizer
