#include "format_recognizer/text/text_probes.h"

#include <bitset>
#include <boost/xpressive/xpressive_dynamic.hpp>
#include <locale>
#include <vector>

namespace format_recognizer {
namespace {

namespace xpressive = boost::xpressive;

struct Probe {
  Format format;
  const char* pattern;
  std::optional<std::size_t> disables = {};  // a later probe, whose format this one refines
};

constexpr Probe kMailProbes[] = {
    {TextMht, R"(^Content-(?:Type: multipart/related|Location: (?:http|file)://))", 1},
    {OfficeEml, R"(^(?:From: [^\r\n]*@|Subject: |Date: ))"},
    {OfficeEml, R"(^Content-Type:[ \t]*message/rfc822)"},
};

constexpr Probe kTextProbes[] = {
    {OfficeVdx, R"(<VisioDocument )", 2},
    {GeneralHtml, R"(<(?i:!doctype html|head|title|html|body|meta|script|table|a href=))", 2},
    {GeneralXml, R"(^<\?xml )"},
    {ExecutableBat, R"(^[ \t]*@?(?i:echo) )"},
    {ExecutableBat, R"(^@?(?i:rem ))"},
    {ExecutableVbs, R"(^[ \t]*(?i:dim ))"},
    {ExecutableVbs, R"(\b(?i:Wscript)\.)"},
    {ExecutableVbs, R"(\b(?i:CreateObject)\s*\()"},
    {ExecutableScripts, R"(^#![ \t]*\/(bin\/|sbin\/|usr\/bin|usr\/sbin\/|usr\/local\/))"},
};

template <std::size_t N>
class ProbeTable {
 public:
  explicit ProbeTable(const Probe (&probes)[N]) : probes_(probes) {
    xpressive::cregex_compiler compiler;
    compiler.imbue(std::locale::classic());
    for (const Probe& probe : probes) expressions_.push_back(compiler.compile(probe.pattern));
  }

  std::optional<Format> Search(std::string_view text) const {
    std::optional<Format> winner;
    const char* const end = text.data() + text.size();
    const char* earliest = end;
    std::bitset<N> disabled;
    xpressive::cmatch match;
    for (std::size_t index = 0; index < N; ++index) {
      if (disabled[index] || !regex_search(text.data(), end, match, expressions_[index])) continue;
      const Probe& probe = probes_[index];
      if (probe.disables) disabled.set(*probe.disables);
      if (match[0].first < earliest) {
        earliest = match[0].first;
        winner = probe.format;
      }
    }
    return winner;
  }

 private:
  const Probe (&probes_)[N];
  std::vector<xpressive::cregex> expressions_;
};

}  // namespace

// The tables are never destroyed, for files may be looked at while the process ends.

std::optional<Format> ProbeMailHeader(std::string_view header) {
  static const auto& table = *new ProbeTable(kMailProbes);
  return table.Search(header);
}

std::optional<Format> ProbeText(std::string_view text) {
  static const auto& table = *new ProbeTable(kTextProbes);
  return table.Search(text);
}

}  // namespace format_recognizer
