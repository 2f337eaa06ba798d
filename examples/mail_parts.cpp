// Lists the parts of a mail, with those of embedded messages and TNEF parts, and saves them when it
// is given a folder.
//
//   mail_parts MAIL [FOLDER]
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <stdexcept>
#include <string>

#include <oxu/host/explain.h>
#include <oxu/host/files.h>
#include <oxu/host/host.h>
#include <oxu/mime_parser/mime_message.h>

namespace {

using oxu::IRandomAccessIO;
using oxu::ObjectPtr;
using oxu::QueryInterfaceOrThrow;
using oxu::ThrowIfFailed;

constexpr int kDeepest = 20;

template <class T>
T Property(oxu::IObject* object, std::uint32_t id) {
  oxu::variant_t value;
  ThrowIfFailed(QueryInterfaceOrThrow<oxu::IIOProperties>(object)->GetProperty(id, &value));
  return *value.get_if<T>();
}

// The sender chose it, so nothing in it may steer a path or a terminal.
std::string NameOf(oxu::IObject* part) {
  oxu::wstring_t name = Property<oxu::wstring_t>(part, mime::kPropertyName);
  for (char16_t& c : name) {
    if (c < u' ' || (c >= 0x7F && c < 0xA0) || c == u'/' || c == u'\\') c = u'_';
  }
  return oxu::text::ToUtf8Lossy(name.substr(0, 64)).c_str();
}

void Save(IRandomAccessIO& content, const std::filesystem::path& path) {
  std::ofstream file;
  file.exceptions(std::ios::failbit | std::ios::badbit);
  file.open(path, std::ios::binary);
  std::uint8_t block[64 << 10];
  for (std::uint64_t position = 0;;) {
    oxu::ByteRange range{std::begin(block), std::end(block)};
    ThrowIfFailed(content.ReadAt(position, &range));
    if (range.end == block) break;
    file.write(reinterpret_cast<const char*>(block), range.end - block);
    position += range.end - block;
  }
  file.close();
}

struct Lister {
  void List(mime::IMimeContainer& container, const std::string& prefix, int depth) const {
    ObjectPtr<mime::IMimePartEnumerator> parts;
    ThrowIfFailed(container.EnumerateParts(0, parts.Ref()));
    for (int index = 1; parts->MoveNext() == oxu::sOk; ++index) {
      ObjectPtr<IRandomAccessIO> part;
      ThrowIfFailed(parts->GetCurrent(part.Ref()));
      const std::string number = prefix + std::to_string(index);
      const std::string name = NameOf(part.get());
      std::printf("%-8s %10ju  %s\n", number.c_str(),
                  std::uintmax_t{Property<std::uint64_t>(part.get(), mime::kPropertySize)},
                  name.c_str());
      if (!folder.empty()) Save(*part, folder / (number + " " + name));

      ObjectPtr<mime::IMimeContainer> inner;
      if (Property<std::uint32_t>(part.get(), mime::kPropertyKind) == mime::kEmbeddedMessage) {
        factory->BuildMessage(part.get(), 0, 0, inner.Ref());  // a damaged one stays a leaf
      } else {
        oxu::QueryInterface(part.get(), inner);
      }
      if (inner && depth < kDeepest) List(*inner, number + ".", depth + 1);
    }
  }

  ObjectPtr<mime::IMimeMessageFactory> factory;
  std::filesystem::path folder;
};

void Run(const char* path, const char* folder) {
  const oxu::host::Host host;
  const auto file = oxu::host::OpenToRead(host, path);

  const Lister lister{host.Make<mime::IMimeMessageFactory>(mime::CLSID_MimeMessageFactory), folder};
  ObjectPtr<mime::IMimeContainer> message;
  const oxu::result_t built = lister.factory->BuildMessage(
      QueryInterfaceOrThrow<IRandomAccessIO>(file.get()).get(), 0, 0, message.Ref());
  if (built == oxu::eExceptionWithoutResult) {
    throw std::runtime_error(std::string(path) +
                             ": no part, or too many header fields, levels or text around parts");
  }
  ThrowIfFailed(built);
  if (*folder) std::filesystem::create_directories(folder);
  lister.List(*message, "", 0);
}

}  // namespace

int main(int count, char** arguments) {
  if (count != 2 && count != 3) {
    std::fputs("usage: mail_parts MAIL [FOLDER]\n", stderr);
    return 2;
  }
  try {
    Run(arguments[1], count == 3 ? arguments[2] : "");
    return 0;
  } catch (const oxu::exception& error) {
    const std::string reason = oxu::host::Explain(error.GetResultCode());
    std::fprintf(stderr, "%s: %s\n", arguments[1], reason.c_str());
  } catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", oxu::host::Explain(error).c_str());
  }
  return 1;
}
