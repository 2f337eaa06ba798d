/*
 * Checks the agents that recognize text, scripts and markup, and the syntax parser with its
 * JavaScript, VBScript and batch languages. The agent tests are tables of input, completeness,
 * result code and expected verdicts, run through a shared helper. The parser tests go a level
 * deeper and compare the raw counts of lines, statements, errors and the like that a parse leaves
 * behind. The last test swaps a function of the lexer to see how the parser wrapper reports a
 * lexer that can't start.
 */
#include "format_recognizer/text/text_agents.h"

#include <array>

#include <gtest/gtest.h>

#include "format_recognizer/syntax_parser/syntax_parser_wrapper.h"
#include "support/collecting_tracer.h"

#include "agent_cases.h"

namespace format_recognizer {
namespace {

using namespace syntax_parser;

// clang-format off
TEST(TextAgent, Answers) {
  const std::vector<Verdict> text{{GeneralTxt, 20}};
  const std::vector<Verdict> document{{GeneralHtml, 90}, {GeneralHtmlStrict, 90}};
  // These are 400 bytes, which makes the share of zeros patched in below easy to follow: two (0.5
  // %) still pass as text, three (0.75 %) don't.
  const std::string words = Repeated("word ", 80);
  // The order of the checks shows in pairs of rows. A control byte in the body is accepted behind
  // mail headers but not behind a plain "X" line. 4400 bytes of words with a control byte after
  // them give a final answer although more may follow, so the agent decides before it gets to that
  // byte. With 255 bytes of an unfinished input it gives no verdict, with 400 a provisional one.
  ExpectAnswers(TextAgent, {
      {"text", words, kWhole, sOk, text},
      {"wide text", "\xFF\xFE\1\1", kPartial, sOk, text},
      {"control byte", words + "\1", kWhole, eNotMatched},
      {"two zeros in 400", Patched(words, {{9, Zeros(2)}}), kWhole, sOk, text},
      {"three", Patched(words, {{9, Zeros(3)}}), kWhole, eNotMatched},
      {"binary beyond the window", Repeated(words, 11) + "\1", kPartial, sOk, text},
      {"too little", words.substr(0, 255), kPartial, eBufferTooSmall},
      {"enough to guess", words, kPartial, sPartialOk, text},
      {"mail with a binary body", "X: y\r\nFrom: a@b\r\n\r\n\1", kWhole, sOk, {{OfficeEml, 90}}},
      {"subject in a body", "X\r\n\r\nSubject: a", kWhole, sOk, text},
      {"text with a binary body", "X\r\n\r\n\1", kWhole, eNotMatched},
      {"web archive", "Subject: a\r\nContent-Location: http://a\r\n", kWhole, sOk, {{TextMht, 90}}},
      {"XML behind a mark", "\xEF\xBB\xBF<?xml version?><a/>", kWhole, sOk, {{GeneralXml, 90}}},
      {"drawing", "<?xml version?><VisioDocument a>", kWhole, sOk, {{OfficeVdx, 90}}},
      {"XHTML", "<?xml version?>\n<!-- > --><HTML>", kWhole, sOk, document},
      {"document type", " <!DOCTYPE \n html><title>", kWhole, sOk, document},
      {"strict only", "<html>", kWhole, sOk, {{GeneralHtmlStrict, 90}}, {GeneralHtmlStrict}},
      {"fragment", "see <A HREF=x>", kWhole, sOk, {{GeneralHtml, 90}}},
      {"earliest wins", "x\n  @ECHO OFF\n<html>", kWhole, sOk, {{ExecutableBat, 90}}},
      {"not at a line's start", "an echo of it", kWhole, sOk, text},
      {"object", "x = CreateObject (y)", kWhole, sOk, {{ExecutableVbs, 90}}},
      {"within a word", "x = ReCreateObject(y)", kWhole, sOk, text},
      {"interpreter", "#! /usr/bin/env sh\necho a", kWhole, sOk, {{ExecutableScripts, 100}}},
      {"even table", "a;b\n\"c;\"\"\n;\";d\r\n;,\ne;f", kWhole, sOk, {{GeneralCsv, 90}}},
      {"uneven table", "a,\na,,\na,,,\n", kWhole, sOk, {{GeneralCsv, 18}}}});
}

TEST(ScriptHeuristicAgent, Answers) {
  // Matches nothing by itself, as the last row shows, so it lengthens the inputs without adding to
  // a score.
  const std::string pad(16, '-');
  // Batch commands are worth 10 each: one echo gives 10, four different commands give 40. A single
  // label in an unfinished input is too little for a verdict, but enough to ask for more data,
  // while the bare padding is turned down at once.
  ExpectAnswers(ScriptHeuristicAgent, {
      {"comment", "  //" + pad, kWhole, sOk, {{ExecutableJs, 95}}},
      {"two remarks", "'a\n'b" + pad, kPartial, sPartialOk, {{ExecutableVbs, 50}}},
      {"echo", "@ECHO " + pad, kWhole, sOk, {{ExecutableBat, 10}}},
      {"four commands", "copy-call-find-set " + pad, kWhole, sOk, {{ExecutableBat, 40}}},
      {"at the very end", pad + "\nvar ", kWhole, sOk, {{ExecutableJs, 95}}},
      {"error handling", "On Error" + pad, kWhole, sOk, {{ExecutableVbs, 50}}},
      {"tie", "-new -wscr-find" + pad, kWhole, sOk, {{ExecutableVbs, 50}}},
      {"evidence without a vote", "-this-this" + pad, kWhole, eNotMatched},
      {"not wanted", "//" + pad, kWhole, eNotMatched, {}, {ExecutableBat}},
      {"binary first", Zeros(11) + "\n//" + pad, kWhole, eNotMatched},
      {"one label so far", ":a" + pad, kPartial, eBufferTooSmall},
      {"nothing", pad, kPartial, eNotMatched}});
}

TEST(SyntaxAgents, Score) {
  // One statement on ten lines keeps the score low, so that a change in how lines are weighed
  // shows up.
  const std::string sparse = "var a = 1;" + std::string(10, '\n');
  // A control byte right behind the sparse text makes it binary, but behind 3000 line breaks it
  // has no effect, and the answer is final: the agent looks at a limited part of the data. The
  // score there stops at 1 instead of reaching 0. In an unfinished input one error leaves the
  // question open and a second one closes it.
  ExpectAnswers(JsSyntaxAgent, {
      {"dense", "var a = 1; var b = 2;", kPartial, sOk, {{ExecutableJs, 95}}},
      {"sparse", sparse, kPartial, sPartialOk, {{ExecutableJs, 13}}},
      {"comments are no lines", "//\n//\n" + sparse, kWhole, sOk, {{ExecutableJs, 16}}},
      {"never 0", "a;" + std::string(3000, '\n') + "\1", kPartial, sOk, {{ExecutableJs, 1}}},
      {"binary", sparse + "\1", kPartial, eNotMatched},
      {"one error so far", sparse + "#", kPartial, eBufferTooSmall},
      {"two", sparse + "##", kPartial, eNotMatched}});
  ExpectAnswers(VbsSyntaxAgent, {
      {"half", "Dim a\n\n\n", kWhole, sOk, {{ExecutableVbs, 58}}},
      {"prose", "It was a dark night.\nIt rained all the time.\n", kPartial, eNotMatched}});
  ExpectAnswers(BatSyntaxAgent, {
      {"dense", "@echo off\ncopy a.exe b\n", kWhole, sOk, {{ExecutableBat, 75}}},
      {"a zero", "copy a.exe" + Zeros(500), kWhole, eNotMatched},
      {"short", "cls", kPartial, eBufferTooSmall}});
}

// Counts left out at the end of a row are zero: {1, 1} stands for one line, one statement and
// nothing else.
struct Parse {
  std::string text;
  // Lines, statements, markers, constructs, auxiliary, errors, binary.
  std::array<std::uint32_t, 7> counts;
};

// The parse has to return sOk for each text, also for broken or binary ones: what is wrong with a
// text is told by its counts, not by the result code.
void ExpectCounts(const SyntaxLanguage& language, std::initializer_list<Parse> parses) {
  for (const auto& [text, expected] : parses) {
    // Declared inside the loop, so that no count is carried over from the text before.
    SyntaxCounts c;
    EXPECT_EQ(SyntaxParserWrapper(language, nullptr).ParseData(text, c), sOk);
    // The extra parentheses keep the commas between the braces from being taken as separators of
    // macro arguments.
    EXPECT_EQ((std::array{c.lines, c.statements, c.markers, c.constructs, c.auxiliary, c.errors, c.binary}), expected)
        << text.substr(0, 200);
  }
}

TEST(SyntaxParser, CountsJavaScript) {
  // Counting may end before the text does. Of the three lines in "a = 1\nb = 2;\nc;\n" one is
  // counted, with no statement and no error, and "\1a;\n" yields a binary byte but no statement.
  // Brackets nested 500 deep are parsed; at 20000 the parse gives up quietly, keeping the
  // statement before them and never counting the line break behind them.
  ExpectCounts(kJavaScript, {
      {"", {}},
      {"var a = 1;\n", {1, 1}},
      {"a = 1\nb = 2;\nc;\n", {1, 0}},
      {"a; 'b\nc;\n", {1, 1, 0, 0, 0, 1}},
      {"\1a;\n", {0, 0, 0, 0, 0, 0, 1}},
      {"a # = \"\\\"\"; /* \n */ // x\r\n", {2, 1, 0, 0, 4, 1}},
      {"function f(a, b) { a; { b; c; } return; } g = function () {};", {0, 5, 2, 1}},
      {"o = {a: 1, 'b': [, .5e1,, 0xF], get c() { d; }}; a.hasOwnProperty(b) !== c;", {0, 3, 5, 0, 1}},
      {"if (a) b; else if (c in d) e; do ; while (a); l: while (a) continue l; with (a) throw b;", {0, 4, 0, 6}},
      {"for (;;) ; for (var i = 0, j; i < 1; i++) ; for (a.b in c) ; for (var k in new D) break;", {0, 4, 0, 5}},
      {"switch (a) { case 1: case 2: b; default: } try {} catch (e) {} finally {} debugger;", {0, 3, 0, 5}},
      {"a = /^[x-z]+\\/(\\d*)$/gi.test(b) ? -c / 2 : typeof d; e = /)/; f;", {0, 3}},
      {"a = " + Repeated("(", 500) + "b" + Repeated(")", 500) + ";", {0, 1}},
      {"a; " + Repeated("(", 20000) + "\n", {0, 1}}});
}

TEST(SyntaxParser, ReadsAWholeVbScriptWithoutErrors) {
  // The text starts right behind the opening bracket and ends with a line break, so the number of
  // line breaks is the number of lines. Keep it that way when editing, as the last check depends
  // on it.
  constexpr std::string_view kScript = R"vbs(' Lists the stopped services and writes them to a log
Option Explicit
Const ForAppending = 8
Dim fso, wmi, items, item, log, count
On Error Resume Next
Set fso = CreateObject("Scripting.FileSystemObject")
Set wmi = GetObject("winmgmts:\\.\root\cimv2")
If Err.Number <> 0 Then
    WScript.Echo "Failed: " & Err.Description
    WScript.Quit(1)
End If
Set items = wmi.ExecQuery("Select * from Win32_Service", , 48)
Set log = fso.OpenTextFile("c:\a.log", ForAppending, True)
For Each item In items
    Select Case LCase(item.State)
        Case "stopped", "paused"
            log.WriteLine Pad(item.Name, 30) & vbTab & item.State
            count = count + 1
        Case Else
    End Select
Next
With log
    .WriteLine "Total: " & count
    .Close
End With
Do While count > 0 : count = count - 1 : Loop
If count = 0 Then MsgBox "None", vbOKOnly + vbInformation, "Services"
Function Pad(ByVal text, width)
    If Len(text) >= width Then Pad = text Else Pad = text & Space(width - Len(text))
End Function
Class Counter
    Private n
    Public Property Get Value()
        Value = n
    End Property
    Private Sub Class_Initialize()
        n = -1
    End Sub
End Class
)vbs";
  SyntaxCounts counts;
  ASSERT_EQ(SyntaxParserWrapper(kVbScript, nullptr).ParseData(kScript, counts), sOk);
  EXPECT_EQ(counts.errors, 0u);
  // An error can end a parse early, and so can a binary byte; equal numbers prove that the parser
  // got to the last line.
  EXPECT_EQ(counts.lines, std::ranges::count(kScript, '\n'));
}

TEST(SyntaxParser, CountsVbScript) {
  // Lines are counted by their breaks: "Option Explicit\r\nDim x, y(3)" has one, and a statement
  // continued with "_" counts both of its lines. An error spoils its own line, not the rest: "Dim
  // a b" and "d e f" give two errors, yet all four lines of that text are counted.
  ExpectCounts(kVbScript, {
      {"Option Explicit\r\nDim x, y(3)", {1, 1, 2}},
      {"WScript.Echo \"a\"\"b\" & _\n vbCrLf, , #1/1#\n", {2, 0, 2, 0, 1}},
      {"Dim a b\nSub c\nd e f\nEnd Sub\n", {4, 1, 2, 0, 0, 2}},
      {") x\nConst a = &HFF&\n", {2, 1, 0, 0, 0, 1}},
      {"Rem a \"\n' b\nx = \"c", {2, 0, 0, 1, 0, 1}},
      {"Stop\n\2", {1, 0, 0, 0, 1, 0, 1}},
      {"Set a = New B: c = GetRef(\"d\"): Call e.End(1): f (1) & 2, 3: Randomize\n", {1, 0, 2, 2, 5}},
      {"If a Then Exit Do Else b\n", {1, 1, 0, 2, 1}},
      {"a\nIf a Then If b Then c: d\n", {2, 2, 0, 2, 3}},
      {"If a = 1 Then\nb\nElseIf Not c Then\nd e f\nElse\nEnd If\n", {6, 1, 2, 2, 1, 1}},
      {"Do While a\nLoop\nWhile a: Wend\nFor i = 1 To 2 Step -1\nNext i\nFor Each a In b: Next\n", {6, 4, 1, 6}},
      {"Select Case a\nCase 1, 2\nb\nCase Else\nEnd Select\nWith a\n.b = .c\nEnd With\n", {8, 2, 2, 2, 2}},
      {"Class A\nPrivate b\nPublic Property Let c(ByVal d)\nEnd Property\nSub e\nEnd Sub\n"
       "Public Default Function f() f = 1 End Function\nEnd Class\n", {8, 5, 7, 1, 1}},
      {"On Error Resume Next\nReDim Preserve a(1)\nErase a\nExecute Eval(b)\n", {4, 4, 2}}});
}

TEST(SyntaxParser, CountsBatch) {
  // An incomplete command costs one error and parsing resumes on the next line: "copy\ncls\n" has
  // two lines, one error and the construct for cls. A zero byte is binary and ends the count after
  // the first line, while the bytes 1 and 2 are merely auxiliary here. The s suffix is needed,
  // since a plain literal would be cut at the zero.
  ExpectCounts(kBatch, {
      {"@echo off\r\n", {1, 0, 1, 1}},
      {"copy a.EXE a.exe.txt\n", {1, 1, 1}},
      {"rem a \"\n:: b\necho \"c\nset d=%e%\n", {4, 0, 0, 4}},
      {"copy \"a\n", {1, 0, 0, 0, 0, 1}},
      {"dir (a\ncls\n", {2, 0, 0, 1, 0, 1}},
      {"copy\ncls\n", {2, 0, 0, 1, 0, 1}},
      {"dir\nipconfig /all > nul 2>&1\nmkdir a\nnet start a\n", {4, 2, 2, 2}},
      {"setlocal EnableExtensions\ncall :a %*\ngoto :eof\nendlocal\n:a\n", {5, 3, 4, 0, 1}},
      {"tool %a% %b:~0,1% \"%c% %~1\" %1\n", {1, 0, 4, 1, 1}},
      {"cls && dir | tool\n@pause\n", {2, 2, 0, 4, 1}},
      {"if not exist c:\\%a%\\b del c\nif errorlevel 1 tool a, b\n", {2, 3, 3, 1}},
      {"if /i \"a\"==\"b\" (\ncls\ndir\n) else (exit)\n", {4, 4, 1, 5}},
      {"for /f \"tokens=1\" %%i in ('dir') do type %%~nxi\n", {1, 2, 4}},
      {"cls\n\0\ncls\n"s, {1, 0, 0, 1, 0, 0, 1}},
      {"\1\2 it is\n", {1, 0, 0, 0, 1}}});
}
// clang-format on

TEST(SyntaxParser, ReportsALexerThatCannotWork) {
  const auto tracer = oxu::MakeObject<oxu::CollectingTracer>();
  // A copy, so that the functions swapped in below don't reach the language the other tests use.
  SyntaxLanguage language = kBatch;
  language.scan_bytes = [](const char*, int, void*) -> yy_buffer_state* { return nullptr; };
  SyntaxCounts counts;
  EXPECT_EQ(SyntaxParserWrapper(language, tracer.get()).ParseData("a", counts), oxu::eUnspecified);
  EXPECT_TRUE(tracer->Contains("ParseData: Cannot set buffer to lexer, res=-2147483573"));

  // Without a buffer, the lexer's next operation is one of its fatal errors.
  language.scan_bytes = [](const char*, int, void* lexer) {
    // Any pointer but null gets past the check tested above. The lexer was never given a buffer,
    // though, so it fails when the line number is set.
    return static_cast<yy_buffer_state*>(lexer);
  };
  // A fatal error in a generated lexer ends the process by default; here it has to come back as a
  // result code, with the lexer's message in the trace.
  EXPECT_EQ(SyntaxParserWrapper(language, tracer.get()).ParseData("a", counts), oxu::eUnspecified);
  EXPECT_TRUE(tracer->Contains("yyset_lineno called with no buffer"));
}

}  // namespace
}  // namespace format_recognizer
