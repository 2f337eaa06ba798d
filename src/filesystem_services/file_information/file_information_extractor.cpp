/*
 * Turns a stream into an object for its version information or its icons, and failures into result
 * codes: AnswerImageErrors answers what is wrong with the file, and Guarded around it is there for
 * other exceptions.
 */
#include "filesystem_services/file_information/file_information_extractor.h"

#include "filesystem_services/file_information/executable_format.h"
#include "filesystem_services/file_information/icon_list.h"
#include "filesystem_services/file_information/version_info.h"
#include "filesystem_services/file_information/version_resource.h"
#include "platform/process/language.h"

namespace oxu {

result_t FileInformationExtractor::OpenVersionInfo(IIO* input, IVersionInfo** out) {
  if (!input) return eInvalidArgument;
  return Guarded(tracer(), nullptr, [&] {
    return AnswerImageErrors([&] {
      *out = Object<VersionInfo>::Type::New(
          allocator(), GetServiceLocator(),
          ReadVersionResource(ImageReader(input), platform::SystemLanguageId()));
    });
  });
}

result_t FileInformationExtractor::OpenIcons(IIO* input, IIconList** out) {
  if (!input) return eInvalidArgument;
  return Guarded(tracer(), nullptr, [&] {
    ImageReader reader(input);
    ExecutableFormat format;
    const result_t result = AnswerImageErrors([&] { format = RecognizeExecutable(reader); });
    // A file that is too short for the headers counts as one of another kind: format is still
    // kOther then, so a text of 10 bytes gets eInvalidSignature from the next check. Other errors
    // are answered as they are.
    if (Failed(result) && result != eInvalidSize) return result;
    if (format.kind != ExecutableFormat::kPe) return eInvalidSignature;
    return AnswerImageErrors([&] {
      *out = Object<IconList>::Type::New(allocator(), GetServiceLocator(),
                                         PeResources(std::move(reader), format.header));
    });
  });
}

}  // namespace oxu
