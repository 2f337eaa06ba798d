#include "network_services/url/url.h"

#include <algorithm>
#include <string_view>

#include <oxu/runtime/text/ascii.h>

namespace oxu::network {
namespace {

constexpr char kPasswordWithoutLogin[] = "URL string can not contain password without a user name";
constexpr char kPortWithoutHost[] =
    "URL string can not contain port without a host name or address";

constexpr bool EndsAuthority(auto ch) { return ch == '/' || ch == '?' || ch == '#'; }
constexpr bool IsDelimiter(auto ch) { return EndsAuthority(ch) || ch == ':' || ch == '@'; }

// Whether the text is the lower-case word in any letter case.
template <class Char>
bool IsWord(basic_string_view_t<Char> text, std::string_view word) {
  return std::ranges::equal(text, word, {}, text::ToLowerAscii);
}

template <class Char>
bool IsSchemeName(basic_string_view_t<Char> name) {
  return !name.empty() && text::IsLetter(name.front()) && std::ranges::all_of(name, [](Char ch) {
    return text::IsLetterOrDigit(ch) || ch == '+' || ch == '-' || ch == '.';
  });
}

// Its path follows the colon at once, whatever it looks like.
template <class Char>
bool IsOpaqueScheme(basic_string_view_t<Char> scheme) {
  return IsWord(scheme, "mailto") || IsWord(scheme, "blob");
}

template <class Char>
class Parser {
  using View = basic_string_view_t<Char>;

 public:
  explicit Parser(View text) : at_(text.begin()), end_(text.end()) {
    if (text.size() >= 4 && IsWord(text.substr(0, 4), "url:")) at_ += 4;
  }

  BasicUrlParts<Char> Parse() && {
    if (at_ == end_) return parts_;
    if (ReadScheme()) ReadAuthority();
    ReadPath();
    return parts_;
  }

 private:
  // Answers whether an authority follows.
  bool ReadScheme() {
    const Char* const colon = std::find_if(at_, end_, IsDelimiter<Char>);
    if (colon == end_ || *colon != ':') return true;
    const View candidate(at_, colon);
    const Char* const rest = colon + 1;
    const auto slashes = std::find_if(rest, end_, [](Char ch) { return ch != '/'; }) - rest;
    const auto take = [&](std::ptrdiff_t skipped) {
      parts_.scheme = candidate;
      at_ = rest + skipped;
    };

    if (IsOpaqueScheme(candidate)) {
      take(0);
      return false;
    }
    if (IsWord(candidate, "file")) {
      take(slashes < 4 ? slashes : 2);  // more than three begin the name of a network share
      return slashes == 2;
    }
    if (slashes >= 2) {
      take(2);
      return true;
    }

    const Char* const next = std::find_if(rest, end_, IsDelimiter<Char>);
    const bool is_password = next != end_ && *next == '@';
    const bool is_port = (next == end_ || *next == '/') && std::all_of(rest, next, text::IsDigit);
    if (is_password || is_port || !IsSchemeName(candidate)) return true;
    take(0);
    return false;
  }

  void ReadAuthority() {
    if (at_ == end_) {
      throw UrlSyntaxError("No authority information or path present after URL scheme");
    }
    const Char* const end = std::find_if(at_, end_, EndsAuthority<Char>);
    for (const Char* sign; (sign = std::find(at_, end, '@')) != end; at_ = sign + 1) {
      ReadUser(at_, sign);
    }
    if (at_ != end) ReadHostAndPort(at_, end);
    at_ = end != end_ && *end == '/' ? end + 1 : end;
    if (parts_.host.empty() && !parts_.login.empty()) {
      throw UrlSyntaxError(
          "URL string con not contain user information without a host name or address");
    }
  }

  void ReadUser(const Char* begin, const Char* end) {
    const Char* const colon = std::find(begin, end, ':');
    parts_.login = {begin, colon};
    parts_.loginEmpty |= parts_.login.empty();
    if (colon != end) {
      parts_.password = {colon + 1, end};
      parts_.passwordEmpty |= parts_.password.empty();
    }
    if (parts_.login.empty() && !parts_.password.empty()) {
      throw UrlSyntaxError(kPasswordWithoutLogin);
    }
  }

  void ReadHostAndPort(const Char* begin, const Char* end) {
    const Char* host_end = std::find(begin, end, *begin == '[' ? ']' : ':');
    if (*begin == '[') {
      if (host_end == end) {
        throw UrlSyntaxError("Host name is specified the IPv6 address, which is not closed by ']'");
      }
      ++host_end;
    }
    parts_.host = {begin, host_end};
    if (host_end == end || *host_end != ':') return;

    parts_.port = {host_end + 1, end};
    if (parts_.port.empty() && parts_.scheme.empty()) {
      throw UrlSyntaxError(
          "If URL without scheme contains a colon after host it must contain a port after colon");
    }
    if (parts_.host.empty() && !parts_.port.empty()) throw UrlSyntaxError(kPortWithoutHost);
  }

  void ReadPath() {
    if (at_ == end_) return;
    const Char* const hash = std::find(at_, end_, '#');
    const Char* const question = std::find(at_, hash, '?');
    parts_.path = {at_, question};
    if (question != hash) {
      parts_.query = {question + 1, hash};
      parts_.queryEmpty = parts_.query.empty();
    }
    if (hash != end_) {
      parts_.fragment = {hash + 1, end_};
      parts_.fragmentEmpty = parts_.fragment.empty();
    }
  }

  const Char* at_;
  const Char* const end_;
  BasicUrlParts<Char> parts_;
};

template <class Char>
class Composer {
  using View = basic_string_view_t<Char>;

 public:
  explicit Composer(const BasicUrlParts<Char>& parts) : parts_(parts) {}

  basic_string_t<Char> Compose() && {
    if (!parts_.scheme.empty()) Write(parts_.scheme, ':');
    const bool has_tail = !parts_.path.empty() || HasQuery() || HasFragment();
    if (parts_.login.empty() && !parts_.password.empty()) {
      throw UrlSyntaxError(kPasswordWithoutLogin);
    }

    if (!parts_.host.empty()) {
      WriteAuthority();
    } else if (!parts_.port.empty()) {
      throw UrlSyntaxError(kPortWithoutHost);
    } else if (!parts_.login.empty()) {
      throw UrlSyntaxError("URL string can not contain user information without host information");
    } else if (!has_tail) {
      throw UrlSyntaxError(
          "URL scheme must be followed by authority or path, witch are both absent");
    } else if (IsWord(parts_.scheme, "file")) {
      Write('/', '/');
    }
    if (has_tail) WriteTail();
    return std::move(text_);
  }

 private:
  static bool IsPresent(View component, bool empty_flag, const std::string& name) {
    if (empty_flag && !component.empty()) {
      throw UrlSyntaxError("URL " + name + " information is not consistent, empty " + name +
                           " flag is set with non-empty " + name);
    }
    return empty_flag || !component.empty();
  }
  bool HasQuery() const { return IsPresent(parts_.query, parts_.queryEmpty, "query"); }
  bool HasFragment() const { return IsPresent(parts_.fragment, parts_.fragmentEmpty, "fragment"); }

  void Write(auto... pieces) { (..., (text_ += pieces)); }

  void WriteAuthority() {
    if (!parts_.scheme.empty()) Write('/', '/');
    if (IsPresent(parts_.login, parts_.loginEmpty, "login")) {
      Write(parts_.login);
      if (!parts_.login.empty() && IsPresent(parts_.password, parts_.passwordEmpty, "password")) {
        Write(':', parts_.password);
      }
      Write('@');
    }
    if (parts_.host.contains(':') && !parts_.host.starts_with('[')) {
      Write('[', parts_.host, ']');
    } else {
      Write(parts_.host);
    }
    if (!parts_.port.empty()) Write(':', parts_.port);
  }

  void WriteTail() {
    const bool is_share = IsWord(parts_.scheme, "file") && parts_.path.starts_with('/');
    if (!IsOpaqueScheme(parts_.scheme) && !is_share) Write('/');
    Write(parts_.path);
    if (HasQuery()) Write('?', parts_.query);
    if (HasFragment()) Write('#', parts_.fragment);
  }

  const BasicUrlParts<Char>& parts_;
  basic_string_t<Char> text_;
};

}  // namespace

UrlParts ParseUrl(string_view_t text) { return Parser(text).Parse(); }
WideUrlParts ParseUrl(wstring_view_t text) { return Parser(text).Parse(); }

string_t ComposeUrl(const UrlParts& parts) { return Composer(parts).Compose(); }
wstring_t ComposeUrl(const WideUrlParts& parts) { return Composer(parts).Compose(); }

}  // namespace oxu::network
