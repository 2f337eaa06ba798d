#include "platform/key_tree/key_text.h"

#include <array>
#include <cstdint>
#include <cstring>
#include <optional>
#include <utility>

#include <oxu/runtime/text/ascii.h>
#include <oxu/runtime/text/text_convert.h>

#include "platform/key_tree/key_node.h"

namespace oxu::platform {
namespace {

constexpr std::u16string_view kHeader = u"Windows Registry Editor Version 5.00";
constexpr std::u16string_view k32BitView = u"32-bit\\";
constexpr std::array<std::u16string_view, KeyRoots::kCount> kRootNames = {
    u"HKEY_CLASSES_ROOT",     u"HKEY_CURRENT_USER",   u"HKEY_LOCAL_MACHINE", u"HKEY_USERS",
    u"HKEY_PERFORMANCE_DATA", u"HKEY_CURRENT_CONFIG", u"HKEY_DYN_DATA"};

class Writer {
 public:
  void WriteKey(const KeyNode& key, const std::u16string& path) {
    text_.append(u"\n[").append(path).append(u"]\n");
    for (const auto& value : key.values) WriteValue(*value);
    for (const auto& below : key.keys) WriteKey(*below, path + u'\\' + below->name);
  }

  const std::u16string& text() const { return text_; }

 private:
  void WriteValue(const NamedValue& named) {
    if (named.name.empty()) {
      text_ += u'@';
    } else {
      WriteQuoted(named.name);
    }
    text_ += u'=';
    const KeyValue& value = named.value;
    const std::u16string text = value.text();
    if (value.type == kValueText && text.find(u'\0') == text.npos &&
        value.data.size() == (text.size() + 1) * sizeof(char16_t)) {
      WriteQuoted(text);
    } else if (value.type == kValueUint32 && value.data.size() == 4) {
      text_ += u"dword:";
      for (std::size_t index = 4; index-- > 0;) WriteHex(value.data[index], 2);
    } else {
      text_ += u"hex";
      if (value.type != kValueBinary) {
        text_ += u'(';
        WriteHex(value.type, 1);
        text_ += u')';
      }
      char16_t separator = u':';
      for (const std::uint8_t byte : value.data) {
        text_ += std::exchange(separator, u',');
        WriteHex(byte, 2);
      }
      if (value.data.empty()) text_ += separator;
    }
    text_ += u'\n';
  }

  void WriteQuoted(std::u16string_view text) {
    text_ += u'"';
    for (const char16_t unit : text) {
      if (unit == u'"' || unit == u'\\') text_ += u'\\';
      text_ += unit;
    }
    text_ += u'"';
  }

  void WriteHex(std::uint32_t number, int least_digits) {
    if (number > 0xF || least_digits > 1) WriteHex(number >> 4, least_digits - 1);
    text_ += text::kLowerHexDigits[number & 0xF];
  }

  std::u16string text_{std::u16string(kHeader) + u'\n'};
};

class Reader {
 public:
  Reader(std::u16string_view text, KeyRoots& roots) : rest_(text), roots_(roots) {}

  bool Read() {
    if (!Take(kHeader) || !TakeLineEnd()) return false;
    std::shared_ptr<KeyNode> key;
    for (;;) {
      SkipEmptyLines();
      if (rest_.empty()) return true;
      const bool done = Take(u"[") ? ReadKey(&key) : key && ReadValue(*key);
      if (!done || !TakeLineEnd()) return false;
    }
  }

 private:
  bool Take(std::u16string_view token) {
    if (!rest_.starts_with(token)) return false;
    rest_.remove_prefix(token.size());
    return true;
  }

  void SkipBlanks() {
    while (Take(u" ") || Take(u"\t")) {
    }
  }

  bool TakeLineEnd() {
    SkipBlanks();
    return rest_.empty() || Take(u"\n") || Take(u"\r\n");
  }

  void SkipEmptyLines() {
    while (!rest_.empty()) {
      SkipBlanks();
      if (rest_.starts_with(u';')) rest_.remove_prefix(std::min(rest_.find(u'\n'), rest_.size()));
      if (!Take(u"\n") && !Take(u"\r\n")) return;
    }
  }

  bool ReadKey(std::shared_ptr<KeyNode>* key) {
    // The names may have brackets.
    const std::u16string_view line = rest_.substr(0, rest_.find_first_of(u"\r\n"));
    const std::size_t end = line.rfind(u']');
    if (end == line.npos) return false;
    std::u16string_view path = line.substr(0, end);
    rest_.remove_prefix(end + 1);

    KeyView view = KeyView::k64Bit;
    if (path.starts_with(k32BitView)) {
      path.remove_prefix(k32BitView.size());
      view = KeyView::k32Bit;
    }
    const std::u16string root = FoldCase(path.substr(0, path.find(u'\\')));
    for (std::size_t index = 0; index < kRootNames.size(); ++index) {
      if (root != kRootNames[index]) continue;
      path.remove_prefix(root.size());
      return MakeKey(roots_.Get(view, static_cast<KeyRoot>(index)), path, key) == kNoError;
    }
    return false;
  }

  bool ReadValue(KeyNode& key) {
    std::u16string name;
    KeyValue value;
    if (!Take(u"@") && !ReadQuoted(&name)) return false;
    SkipBlanks();
    if (!Take(u"=")) return false;
    SkipBlanks();
    return ReadData(&value) && SetValueOf(key, name, std::move(value)) == kNoError;
  }

  bool ReadData(KeyValue* value) {
    if (rest_.starts_with(u'"')) {
      std::u16string text;
      if (!ReadQuoted(&text)) return false;
      text += u'\0';
      *value = KeyValue::OfText(text);
      return true;
    }
    if (Take(u"dword:")) {
      const std::optional<std::uint32_t> number = TakeHex(8);
      if (number) *value = KeyValue::OfNumber(*number);
      return number.has_value();
    }
    if (!Take(u"hex")) return false;
    value->type = kValueBinary;
    if (Take(u"(")) {
      const std::optional<std::uint32_t> type = TakeHex(8);
      if (!type || !Take(u")")) return false;
      value->type = *type;
    }
    return Take(u":") && ReadBytes(&value->data);
  }

  bool ReadQuoted(std::u16string* text) {
    if (!Take(u"\"")) return false;
    for (;;) {
      const std::size_t plain = rest_.find_first_of(u"\\\"");
      if (plain == rest_.npos) return false;
      text->append(rest_.substr(0, plain));
      rest_.remove_prefix(plain);
      if (Take(u"\"")) return true;
      rest_.remove_prefix(1);
      if (rest_.empty()) return false;
      *text += rest_.front();
      rest_.remove_prefix(1);
    }
  }

  // Bytes with commas between them, where a "\" may end a line.
  bool ReadBytes(std::vector<std::uint8_t>* bytes) {
    for (;;) {
      SkipBlanks();
      while (Take(u"\\")) {
        if (!TakeLineEnd()) return false;
        SkipBlanks();
      }
      const std::optional<std::uint32_t> byte = TakeHex(2);
      if (!byte) return bytes->empty();
      bytes->push_back(static_cast<std::uint8_t>(*byte));
      SkipBlanks();
      if (!Take(u",")) return true;
    }
  }

  std::optional<std::uint32_t> TakeHex(std::size_t most_digits) {
    std::uint32_t number = 0;
    std::size_t digits = 0;
    for (; digits < most_digits && digits < rest_.size(); ++digits) {
      const int digit = text::HexDigitValue(rest_[digits]);
      if (digit < 0) break;
      number = number << 4 | digit;
    }
    rest_.remove_prefix(digits);
    return digits > 0 ? std::optional(number) : std::nullopt;
  }

  std::u16string_view rest_;
  KeyRoots& roots_;
};

// False for what is neither UTF-8 nor UTF-16.
bool ToWide(std::string_view text, std::u16string* wide) {
  if (text.starts_with("\xFF\xFE")) {
    text.remove_prefix(2);
    wide->resize(text.size() / sizeof(char16_t));
    std::memcpy(wide->data(), text.data(), wide->size() * sizeof(char16_t));
    return text.size() % sizeof(char16_t) == 0;
  }
  if (text.starts_with("\xEF\xBB\xBF")) text.remove_prefix(3);
  return Succeeded(text::ConvertEx<text::Utf8CharConverter, text::Utf16CharConverter>(text, *wide));
}

}  // namespace

std::string WriteKeyText(const KeyRoots& roots) {
  Writer writer;
  KeyRoots::ForEach([&](KeyView view, KeyRoot which) {
    const KeyNode& root = *roots.Get(view, which);
    if (root.keys.size() == 0 && root.values.size() == 0) return;
    std::u16string path(view == KeyView::k32Bit ? k32BitView : u"");
    writer.WriteKey(root, path.append(kRootNames[static_cast<std::size_t>(which)]));
  });
  std::string text;
  // Lone surrogates are kept, so this fails only for want of memory.
  if (Failed(text::ConvertEx<text::Utf16CharConverter, text::Utf8CharConverter>(writer.text(),
                                                                                text))) {
    throw std::bad_alloc();
  }
  return text;
}

Error ReadKeyText(std::string_view text, KeyRoots* roots) {
  std::u16string wide;
  return ToWide(text, &wide) && Reader(wide, *roots).Read() ? kNoError : kInvalidData;
}

}  // namespace oxu::platform
