/*
 * Turns a stream with one mail into a tree of MIME objects. The constructor reads the feature flag
 * once; BuildMessage then checks the flag, the source pointer and the look of the content, in that
 * order, and stops at the first that fails. After that a handler and a parser that live for this
 * one call do the work: the parser reads the source and sends its events to the handler, whose
 * root is the result. Between calls only the flag and the context are kept.
 */
#include "mime_parser/factory/mime_message_factory.h"

#include <oxu/runtime/host_services.h>

#include "mime_parser/factory/mime_handler.h"
#include "mime_parser/parser/parser.h"
#include "oxu/runtime/object/object.h"

namespace mime {
namespace {

constexpr std::uint32_t kHeaderLimit = 1000;

bool IsFeatureEnabled(const oxu::ConstructionContext& context) {
  using oxu::IFeatureFlags;
  // A construction source, where there is one, takes precedence over the locator. If it has no
  // flags the feature counts as off, while a locator without them raises.
  const auto flags = context.source ? ObjectPtr<IFeatureFlags>::Adopt(static_cast<IFeatureFlags*>(
                                          context.source->Get(IFeatureFlags::Id, 0)))
                                    : oxu::GetInterfaceOrThrow<IFeatureFlags>(context.locator);
  if (!flags) return false;
  const IFeatureFlags::Flag flag = flags->GetFlag(kMimeParserFlag, sizeof kMimeParserFlag - 1);
  return flag.has_value && flag.value;
}

bool IsEmbeddedMessage(IMimeObject& part) {
  oxu::variant_t value;
  const auto properties = oxu::QueryInterfaceOrThrow<oxu::IIOProperties>(&part);
  if (oxu::Failed(properties->GetProperty(kPropertyKind, &value))) return false;
  const auto* const kind = value.get_if<std::uint32_t>();
  return kind && *kind == kEmbeddedMessage;
}

// An IO that is itself a MIME object is judged by its kind alone, and its text is not looked at.
bool ValidMimeMessage(IRandomAccessIO& io) {
  static constexpr std::string_view kLineStarts[] = {
      "From: ",         "Received: ",        "Message-ID: ",
      "MIME-Version: ", "Content-Type: ",    "Return-Path: ",
      "X-CreatedBy: ",  "X-Apparently-To: ", "Authentication-Resu",
      "Received-SPF: ", "DKIM-Signature: ",  "To: ",
      "Cc: ",           "Subject: "};

  ObjectPtr<IMimeObject> part;
  if (oxu::Succeeded(oxu::QueryInterface(&io, part))) return IsEmbeddedMessage(*part);

  // A line start that is cut off by the end of the buffer is not recognised: with 5 bytes left,
  // "From: " can't match but "To: " still can.
  char buffer[300];
  for (std::string_view text = ReadFromIo(io, 0, buffer);;) {
    for (const std::string_view start : kLineStarts) {
      if (oxu::text::StartsWithIgnoreCaseAscii(text, start)) return true;
    }
    const std::size_t lineEnd = text.find('\n');
    if (lineEnd == text.npos) return false;
    text.remove_prefix(lineEnd + 1);
  }
}

class MimeMessageFactory : public oxu::Implements<IMimeMessageFactory> {
 public:
  explicit MimeMessageFactory(const oxu::ConstructionContext& context)
      : enabled_(IsFeatureEnabled(context)),
        context_{oxu::GetTracer(context),
                 oxu::GetInterfaceOrThrow<oxu::ITemporaryIoFactory>(context.locator)} {}

  result_t BuildMessage(IRandomAccessIO* source, std::uint32_t, std::uint32_t,
                        IMimeContainer** out) override {
    *out = nullptr;
    return oxu::Guarded(context_.tracer, nullptr, [&] {
      // Comes before the null check, so a disabled factory answers eNotSupported even without a
      // source.
      if (!enabled_) return refuse("m_featureFlagIsEnabled");
      if (!source) return oxu::eInvalidArgument;
      if (!ValidMimeMessage(*source)) return refuse("ValidMimeMessage(io)");
      oxu::Trace(context_.tracer, oxu::kTraceInfo) << "MimeMessageFactory: Building message";
      *out = build(*source).relinquish();
      return oxu::sOk;
    });
  }

  result_t Reserved4() override { return oxu::eNotImplemented; }

 private:
  ObjectPtr<IMimeContainer> build(IRandomAccessIO& source) const {
    MimeHandler handler(context_, ObjectPtr<IRandomAccessIO>(&source));
    Parser parser(&handler, kHeaderLimit);
    // The handler has two roles, receiver of the events and listener for uuencoded data. The
    // second is set before the chain is built.
    parser.uuDetector = &handler;
    parser.buildChain();
    ReadBuffer input(source);
    parser.parse(input);
    return handler.root();
  }

  // The default argument is evaluated at the call, so the trace names the place of the check that
  // failed.
  result_t refuse(const char* check, oxu::SourcePosition at = oxu::SourcePosition::Here()) const {
    oxu::Trace(context_.tracer, oxu::kTraceError)
        << oxu::CheckFailureLocation{at.file, at.line, check, "bool"} << "result = false";
    return oxu::eNotSupported;
  }

  const bool enabled_;
  const TreeContext context_;
};

}  // namespace

oxu::IObject* CreateMimeMessageFactory(const oxu::ConstructionContext& context) {
  return oxu::Object<MimeMessageFactory>::New(context).relinquish();
}

}  // namespace mime
