// The version information and the icons of executables, read without loading them: PE files, and
// for the version also NE files. The files may be hostile.
#pragma once

#include <cstdint>

#include <oxu/runtime/class_id.h>
#include <oxu/runtime/io.h>
#include <oxu/runtime/text/basic_string.h>
#include <oxu/runtime/value/vector.h>

namespace oxu {

inline constexpr FactoryClass CLSID_FileInformationExtractor{0x4C090AC5};

// No executable of those kinds, or one without a usable version resource.
inline constexpr auto eUnusableExecutable = static_cast<result_t>(0xA7270001);

struct VersionNumber {
  std::uint16_t major = 0;
  std::uint16_t minor = 0;
  std::uint16_t build = 0;
  std::uint16_t revision = 0;

  bool operator==(const VersionNumber&) const = default;
};

struct FixedVersion {
  VersionNumber file;
  VersionNumber product;
};

struct VersionStrings {
  wstring_t CompanyName;
  wstring_t ProductName;
  wstring_t FileVersion;
  wstring_t ProductVersion;
  wstring_t OriginalFilename;
  wstring_t FileDescription;
};

// A locale is a language in the upper 16 bits and a code page in the lower ones; its name is that
// number in eight hexadecimal digits. What the file lacks is eNotFound. Any thread may call it.
struct IVersionInfo : Interface<0xA1EFD1C4> {
  virtual result_t GetFixedVersion(FixedVersion* version) = 0;
  virtual result_t GetLocaleNames(vector_t<wstring_t>* names) = 0;
  virtual result_t GetLocales(vector_t<std::uint32_t>* locales) = 0;
  // Both store the texts that there are, without white space around them, and leave the others.
  virtual result_t GetStringsForLocaleName(const char16_t* name, VersionStrings* strings) = 0;
  virtual result_t GetStrings(std::uint32_t locale, VersionStrings* strings) = 0;
};

struct IconEntry {
  std::uint32_t id = 0;
  std::uint32_t width = 0;
  std::uint32_t bits_per_pixel = 0;

  bool operator==(const IconEntry&) const = default;
};

// Keeps the stream and reads from it, so it serves one caller at a time.
struct IIconList : Interface<0xA7ABA377> {
  virtual result_t GetGroupCount(std::uint32_t* count) = 0;
  // The sizes and depths of one picture. eOutOfRange beyond the last group, eInvalidType for an
  // image that is neither a bitmap nor PNG.
  virtual result_t GetGroup(std::uint32_t index, vector_t<IconEntry>* icons) = 0;
  // As it is stored: a bitmap without its file header, or PNG.
  virtual result_t GetIconData(std::uint32_t id, vector_t<std::uint8_t>* data) = 0;
};

struct IFileInformationExtractor : Interface<0x36515112> {
  // Of several languages: the system's, else English, else the first.
  virtual result_t OpenVersionInfo(IIO* input, IVersionInfo** out) = 0;
};

struct IIconExtractor : Interface<0x9D1EE4A9> {
  // eInvalidSignature for a file that is not PE, eNotFound for one without icons.
  virtual result_t OpenIcons(IIO* input, IIconList** out) = 0;
};

}  // namespace oxu
