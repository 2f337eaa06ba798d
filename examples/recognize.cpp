// Tells the formats of files by their content, with the confidence and the categories of each.
//
//   recognize [--exact] FILE...
#include <cstdio>
#include <span>
#include <string>
#include <string_view>

#include <oxu/format_recognizer/recognizer.h>
#include <oxu/host/explain.h>
#include <oxu/host/files.h>
#include <oxu/host/host.h>
#include <oxu/runtime/text/text_convert.h>

namespace {

using namespace format_recognizer;
using oxu::ObjectPtr;
using oxu::ThrowIfFailed;

std::string Narrow(const oxu::wstring_t& text) { return oxu::text::ToUtf8Lossy(text).c_str(); }

// "ImagePng 100 (images-bitmap)"
std::string Describe(IRecognitionResult& result, IFormatCategorizer& categorizer) {
  FormatInfo format;
  std::uint32_t confidence = 0;
  oxu::types::vector_t<CategoryInfo> categories;
  ThrowIfFailed(result.GetFormat(&format));
  ThrowIfFailed(result.GetConfidence(&confidence));
  ThrowIfFailed(categorizer.GetFormatCategories(format.id, &categories));

  std::string names;
  for (const CategoryInfo& category : categories) {
    names += (names.empty() ? "" : ", ") + Narrow(category.name);
  }
  return Narrow(format.name) + " " + std::to_string(confidence) + " (" + names + ")";
}

std::string Recognize(oxu::IIO* file, IIORecognizer& recognizer, IFormatCategorizer& categorizer) {
  RecognitionInfo best;
  ObjectPtr<IRecognitionResult> result;
  ThrowIfFailed(recognizer.Recognize(file, {}, &best, result.Ref()));

  std::string line;
  while (result) {
    line += (line.empty() ? "" : "; ") + Describe(*result, categorizer);
    ObjectPtr<IRecognitionResult> next;
    ThrowIfFailed(result->GetNext(next.Ref()));
    result = next;
  }
  return line.empty() ? "not recognized" : line;
}

int Run(std::span<char*> paths, bool exact) {
  const oxu::host::Host host;
  const auto engine = host.Make<IFormatRecognizer>(CLSID_FormatRecognizer);

  const RecognizerParams params{.formats = {FormatAll}, .exact = exact};
  ObjectPtr<IIORecognizer> recognizer;
  ThrowIfFailed(engine->CreateIORecognizer(&params, recognizer.Ref()));
  ObjectPtr<IFormatCategorizer> categorizer;
  ThrowIfFailed(engine->CreateCategorizer(nullptr, categorizer.Ref()));

  int status = 0;
  for (const char* path : paths) {
    try {
      const auto file = oxu::host::OpenToRead(host, path);
      std::printf("%s: %s\n", path, Recognize(file.get(), *recognizer, *categorizer).c_str());
    } catch (const oxu::exception& error) {
      const std::string reason = oxu::host::Explain(error.GetResultCode());
      std::fprintf(stderr, "%s: %s\n", path, reason.c_str());
      status = 1;
    }
  }
  return status;
}

}  // namespace

int main(int count, char** arguments) {
  const bool exact = count > 1 && std::string_view(arguments[1]) == "--exact";
  const std::span paths(arguments + (exact ? 2 : 1), arguments + count);
  if (paths.empty()) {
    std::fputs("usage: recognize [--exact] FILE...\n", stderr);
    return 2;
  }
  try {
    return Run(paths, exact);
  } catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", oxu::host::Explain(error).c_str());
    return 1;
  }
}
