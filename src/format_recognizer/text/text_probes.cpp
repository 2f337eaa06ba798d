/*
 * Guesses the format of a mail header or a text by searching it for the regular expressions of a
 * probe table. ProbeTable compiles the patterns of its table in the constructor, and Search then
 * only reads them. A match can switch off a later probe; among the probes that remain, the match
 * that begins first decides.
 */
#include "format_recognizer/text/text_probes.h"

#include <bitset>
#include <boost/xpressive/xpressive_dynamic.hpp>
#include <locale>
#include <vector>

#include "platform/process/process_wide.h"

namespace format_recognizer {
namespace {

namespace xpressive = boost::xpressive;

struct Probe {
  Format format;
  const char* pattern;
  // An index into the same table. It must be greater than the probe's own, since Search goes
  // through the table once and in order, and it has to follow when rows are inserted or moved.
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

template <const auto& kProbes>
class ProbeTable {
 public:
  ProbeTable() {
    xpressive::cregex_compiler compiler;
    compiler.imbue(std::locale::classic());
    for (const Probe& probe : kProbes) expressions_.push_back(compiler.compile(probe.pattern));
  }

  std::optional<Format> Search(std::string_view text) const {
    std::optional<Format> winner;
    const char* const end = text.data() + text.size();
    const char* earliest = end;
    std::bitset<std::size(kProbes)> disabled;
    xpressive::cmatch match;
    for (std::size_t index = 0; index < std::size(kProbes); ++index) {
      if (disabled[index] || !regex_search(text.data(), end, match, expressions_[index])) continue;
      const Probe& probe = kProbes[index];
      // In a Visio text that begins with an XML declaration of 21 characters, GeneralXml would
      // match at 0 and OfficeVdx at 21, so position alone would choose XML. Disabling the XML
      // probe leaves the Visio match as the winner.
      if (probe.disables) disabled.set(*probe.disables);
      // At equal positions the earlier probe of the table keeps its win.
      if (match[0].first < earliest) {
        earliest = match[0].first;
        winner = probe.format;
      }
    }
    return winner;
  }

 private:
  std::vector<xpressive::cregex> expressions_;
};

}  // namespace

std::optional<Format> ProbeMailHeader(std::string_view header) {
  return oxu::platform::ProcessWide<ProbeTable<kMailProbes>>().Search(header);
}

std::optional<Format> ProbeText(std::string_view text) {
  return oxu::platform::ProcessWide<ProbeTable<kTextProbes>>().Search(text);
}

}  // namespace format_recognizer
