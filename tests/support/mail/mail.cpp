/*
 * Gives tests short calls into the mail parser, with all storage in memory. MailServices switches
 * the parser's feature on and registers a factory for temporaries, and Build turns a source into
 * its root part. The free functions work on any Part by querying it for the interface they need.
 * Get and Set differ from the rest in how they report a failed property call: Get as text, Set as
 * the result code.
 */
#include "support/mail/mail.h"

#include <oxu/runtime/get_interface.h>

#include "mime_parser/factory/mime_message_factory.h"
#include "mime_parser/streams/content.h"

namespace mime {
namespace {

using oxu::QueryInterfaceOrThrow;

// The parser needs nothing of a temporary IO but its IRandomAccessIO.
class MemoryTemporary : public oxu::Implements<oxu::IIO> {
 public:
  result_t QueryInterface(oxu::iid_t id, void** out) override {
    // Even a query for IIO is answered by the storage, so the caller then holds the StringIo and
    // not this object. The methods below serve only to complete the interface.
    return storage_->QueryInterface(id, out);
  }
  result_t Read(void*, std::uint32_t, std::uint32_t*) override { return oxu::eNotImplemented; }
  result_t Write(const void*, std::uint32_t, std::uint32_t*) override {
    return oxu::eNotImplemented;
  }
  result_t Seek(oxu::SeekOrigin, std::int64_t, std::uint64_t*) override {
    return oxu::eNotImplemented;
  }
  result_t GetPosition(std::uint64_t*) override { return oxu::eNotImplemented; }
  result_t GetSize(std::uint64_t*) override { return oxu::eNotImplemented; }
  result_t SetSize(std::uint64_t) override { return oxu::eNotImplemented; }
  result_t Flush() override { return oxu::eNotImplemented; }

 private:
  const ObjectPtr<StringIo> storage_ = Source("");
};

class MemoryTemporaries : public oxu::Implements<oxu::ITemporaryIoFactory> {
 public:
  // Each call makes a temporary with storage of its own, and relinquish passes the reference on to
  // the caller.
  result_t CreateTemporaryIo(oxu::IIO** out) override {
    *out = oxu::MakeObject<MemoryTemporary>().relinquish();
    return oxu::sOk;
  }
};

}  // namespace

// Both must be in place before MakeFactory hands the locator to the parser.
MailServices::MailServices() {
  flags->Set(kMimeParserFlag, "true");
  locator->Set<oxu::ITemporaryIoFactory>(oxu::MakeObject<MemoryTemporaries>());
}

ObjectPtr<IMimeMessageFactory> MailServices::MakeFactory() const {
  const auto object = ObjectPtr<oxu::IObject>::Adopt(CreateMimeMessageFactory({locator.get()}));
  return QueryInterfaceOrThrow<IMimeMessageFactory>(object.get());
}

// The parser answers a container; it is returned as a Part, and PartsOf queries it back.
Part MailServices::Build(const Part& source) const {
  ObjectPtr<IMimeContainer> root;
  CheckResult(MakeFactory()->BuildMessage(source.get(), 0, 0, root.Ref()));
  return QueryInterfaceOrThrow<IRandomAccessIO>(root.get());
}

ObjectPtr<StringIo> Source(std::string_view text) {
  return oxu::MakeObject<StringIo>(std::string(text));
}

std::vector<Part> PartsOf(const Part& container) {
  ObjectPtr<IMimePartEnumerator> each;
  // Raises if the part is not a container.
  CheckResult(
      QueryInterfaceOrThrow<IMimeContainer>(container.get())->EnumerateParts(0, each.Ref()));
  // Each pass adds an empty Part and lets GetCurrent fill it in place. The first answer other than
  // sOk ends the list.
  std::vector<Part> parts;
  while (each->MoveNext() == oxu::sOk) CheckResult(each->GetCurrent(parts.emplace_back().Ref()));
  return parts;
}

std::string TextOf(const Part& part) { return Slice::Whole(part).toString(); }

std::vector<std::string> TextsOf(const Part& container) {
  std::vector<std::string> texts;
  for (const Part& part : PartsOf(container)) texts.push_back(TextOf(part));
  return texts;
}

void Overwrite(const Part& part, std::string_view text) {
  // AppendToIo adds at the end, so without this "hello" overwritten by "hi" would read "hellohi".
  CheckResult(part->SetSize(0));
  AppendToIo(text, *part);
}

void Delete(const Part& part) { QueryInterfaceOrThrow<IMimeObject>(part.get())->Delete(); }

std::string Get(const Part& part, std::uint32_t property) {
  oxu::variant_t value;
  const result_t result =
      QueryInterfaceOrThrow<oxu::IIOProperties>(part.get())->GetProperty(property, &value);
  if (oxu::Failed(result)) return std::string("!").append(oxu::ResultCodeToText(result));
  std::string text;
  // Integral types and wide strings give text. A value of another type leaves it empty, which
  // looks the same as an empty string.
  value.Visit([&]<class T>(const T& held) {
    if constexpr (std::is_integral_v<T>) text = std::to_string(held);
    if constexpr (std::is_same_v<T, oxu::wstring_t>) text = oxu::text::ToUtf8Lossy(held);
  });
  return text;
}

result_t Set(const Part& part, std::uint32_t property, std::u16string_view value) {
  // The property takes a pointer to the variant, which lives until the call is over.
  const oxu::variant_t text{oxu::wstring_t(value)};
  return QueryInterfaceOrThrow<oxu::IIOProperties>(part.get())->SetProperty(property, &text);
}

std::string TnefMail(std::string_view stream) {
  // The blank line ends the headers. The stream is appended by its length, so zero bytes in it
  // survive.
  return std::string("Content-Type: application/ms-tnef; name=winmail.dat\r\n\r\n").append(stream);
}

}  // namespace mime
