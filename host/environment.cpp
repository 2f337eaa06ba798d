/*
 * Keeps named variables and puts their values in place of %name% in a text. Expand goes from left
 * to right and never looks into a value that it has put in, so values are not expanded in turn.
 */
#include <oxu/host/environment.h>

#include <string_view>

namespace oxu::host {

void Environment::Set(std::u16string name, std::u16string value) {
  std::lock_guard lock(mutex_);
  variables_.insert_or_assign(std::move(name), std::move(value));
}

result_t Environment::Expand(const char16_t* text, wstring_t* out) {
  std::lock_guard lock(mutex_);
  std::u16string expanded;
  std::u16string_view rest = text;
  while (!rest.empty()) {
    const std::size_t open = rest.find(u'%');
    const std::size_t close = open == rest.npos ? rest.npos : rest.find(u'%', open + 1);
    if (close == rest.npos) break;
    expanded += rest.substr(0, open);
    const auto variable = variables_.find(std::u16string(rest.substr(open + 1, close - open - 1)));
    if (variable != variables_.end()) {
      expanded += variable->second;
      rest.remove_prefix(close + 1);
    } else {
      // An unknown name stays as it was. With Data set to "/x", "%a%Data%" first yields "%a", goes
      // on at "%Data%" and ends as "%a/x".
      expanded += rest.substr(open, close - open);
      rest.remove_prefix(close);  // the second sign may begin a variable
      if (rest.size() == 1) break;
    }
  }
  expanded += rest;
  try {
    out->assign(expanded.data(), static_cast<std::uint32_t>(expanded.size()));
    return sOk;
  } catch (const std::bad_alloc&) {
    return eOutOfMemory;
  }
}

}  // namespace oxu::host
