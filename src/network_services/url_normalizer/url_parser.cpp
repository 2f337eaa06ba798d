/*
 * Splits a URL into pieces and reports them to a sink in the order of the text. Run feeds one
 * character at a time to Step, which returns the next state; Finish reports what the end of the
 * text closes. A token is reported only when a later character or the end shows what it was, since
 * "a:b" may be scheme and host, host and port or user and password; start_, first_colon_ and mark_
 * hold the open tokens till then. Failure can come after some pieces are out: they count only on
 * true.
 */
#include "network_services/url_normalizer/url_parser.h"

#include <algorithm>
#include <optional>

#include "network_services/url_normalizer/characters.h"

namespace network_services::url_normalizer {
namespace {

// Those of a scheme are among them.
bool IsHostCharacter(char32_t c) {
  return c >= 0x80 || IsLetter(c) || IsDigit(c) || IsOneOf(c, "-._~%!$&'()*+,;=");
}

// Whether the path, the query or the fragment begins here.
bool EndsAuthority(char32_t c) { return c == '/' || c == '?' || c == '#'; }

// Good for one Run, as the positions are never set back. The text and the sink are borrowed and
// must outlive it.
template <class Char>
class UrlParser {
 public:
  using View = std::basic_string_view<Char>;

  UrlParser(View url, UrlParserOptions options, PieceSink<Char>& sink)
      : url_(url), options_(options), sink_(sink) {}

  bool Run() {
    State state = State::kStart;
    // During Step at_ is the index of the character at hand, in Finish the size of the text, so
    // Token() ends just before what is being looked at. An empty text stays in kStart and fails.
    for (; at_ < url_.size() && state != State::kFailed; ++at_) state = Step(state, CharAt(at_));
    return Finish(state);
  }

 private:
  // Each with an example of what has been read.
  enum class State {
    kFailed,
    kStart,
    kFirstToken,            // a
    kFirstColon,            // a:
    kFirstSlash,            // a:/
    kSecondToken,           // a:b
    kThirdToken,            // a:b:c
    kAuthorityStart,        // a://
    kAuthorityToken,        // a://b
    kAuthorityColon,        // a://b:
    kAuthoritySecondToken,  // a://b:c
    kBracketOpened,         // [
    kInBrackets,            // [b
    kBracketClosed,         // [b]
    kAfterUserInfo,         // a@
    kHost,                  // a@b
    kHostColon,             // a@b:
    kPort,                  // a@b:c
    kPath,
    kQuery,
    kFragment,
  };

  State Step(State state, char32_t c) {
    switch (state) {
      case State::kStart:
        if (c == '#') return State::kFragment;
        if (c == '/') return State::kPath;
        if (c == '[') return Begin(State::kBracketOpened);
        return IsHostCharacter(c) ? State::kFirstToken : State::kFailed;

      case State::kFirstToken:
        if (c == ':') return BeginAtColon(State::kFirstColon);
        if (IsLastAt(c)) return EmitUser();
        if (EndsAuthority(c)) return EmitAndBeginTail(Piece::kHost, c);
        return IsHostCharacter(c) ? state : State::kFailed;

      case State::kFirstColon:
        if (c == '/') return State::kFirstSlash;
        if (!EndsAuthority(c)) return AfterFirstColon(c);
        sink_.OnPiece(Piece::kHost, BeforeColon());
        return BeginTail(c);

      case State::kFirstSlash:
        return AfterFirstSlash(c);

      case State::kSecondToken:
        // In "a:b:c" start_ is then 0, first_colon_ 1 and mark_ 3, which marks off all three
        // tokens.
        if (c == ':') {
          first_colon_ = mark_;
          return Begin(State::kThirdToken);
        }
        if (IsLastAt(c)) return EmitUserAndPassword();
        if (!EndsAuthority(c)) return IsHostCharacter(c) ? state : State::kFailed;
        EmitTwoTokens(HasSchemeBeforeColon());
        return BeginTail(c);

      case State::kThirdToken:
        // The last token may be empty before "/" or "#", but not before "?" or at the end: "a:b:/"
        // passes and "a:b:" does not.
        if (c == ':' || (c == '?' && AfterColon().empty())) return State::kFailed;
        if (!IsLastAt(c) && !EndsAuthority(c)) return state;
        EmitSchemeOfThreeTokens();
        if (c == '@') return EmitUserAndPassword();
        EmitHostAndPort();
        return BeginTail(c);

      case State::kAuthorityStart:
        if (c == '#' || c == ':' || c == '?') return State::kFailed;
        if (c == '/') return options_.skip_extra_slashes ? state : Begin(State::kPath);
        if (c == '@') return IsLastAt(c) ? State::kAfterUserInfo : state;
        return Begin(c == '[' ? State::kBracketOpened : State::kAuthorityToken);

      case State::kAuthorityToken:
        if (c == ':') return BeginAtColon(State::kAuthorityColon);
        if (IsLastAt(c)) return EmitUser();
        // After "//" a token takes characters that IsHostCharacter refuses, an "@" that is not the
        // last among them.
        return EndsAuthority(c) ? EmitAndBeginTail(Piece::kHost, c) : state;

      case State::kAuthorityColon:
      case State::kAuthoritySecondToken:
        if (c == ':') return State::kFailed;
        if (IsLastAt(c)) return EmitUserAndPassword();
        if (!EndsAuthority(c)) return State::kAuthoritySecondToken;
        EmitHostAndPort();
        return BeginTail(c);

      case State::kBracketOpened:
        return c == ']' ? State::kFailed : State::kInBrackets;

      case State::kInBrackets:
        if (EndsAuthority(c) || c == '@') return State::kFailed;
        return c == ']' ? State::kBracketClosed : state;

      case State::kBracketClosed:
        if (c == ':') return BeginAtColon(State::kAuthorityColon);
        return EndsAuthority(c) ? EmitAndBeginTail(Piece::kHost, c) : State::kFailed;

      case State::kAfterUserInfo:
        if (c == '[') return Begin(State::kBracketOpened);
        return IsHostCharacter(c) ? Begin(State::kHost) : State::kFailed;

      case State::kHost:
        if (EndsAuthority(c)) return EmitAndBeginTail(Piece::kHost, c);
        if (c != ':') return IsHostCharacter(c) ? state : State::kFailed;
        // The user information is behind, so a colon here can only begin a port and the host need
        // not wait.
        sink_.OnPiece(Piece::kHost, Token());
        sink_.OnPiece(Piece::kPortSeparator, kColon);
        return State::kHostColon;

      case State::kHostColon:
        if (c == ':' || c == '@') return State::kFailed;
        return EndsAuthority(c) ? BeginTail(c) : Begin(State::kPort);

      case State::kPort:
        if (c == ':' || c == '@') return State::kFailed;
        return EndsAuthority(c) ? EmitAndBeginTail(Piece::kPort, c) : state;

      case State::kPath:
        return c == '?' || c == '#' ? EmitAndBeginTail(Piece::kPath, c) : state;

      case State::kQuery:
        return c == '#' ? EmitAndBeginTail(Piece::kQuery, c) : state;

      default:
        return state;
    }
  }

  State AfterFirstColon(char32_t c) {
    const View token = BeforeColon();
    const bool is_news = IsBeginningOf(token, "news");
    const bool is_opaque = is_news || IsBeginningOf(token, "mailto");
    if (is_opaque) {
      sink_.OnOpaqueScheme(is_news ? OpaqueScheme::kNews : OpaqueScheme::kMailto);
    } else if (!IsWord(token, "blob")) {
      // mark_ is left on the colon, so `c` already counts in AfterColon().
      return IsHostCharacter(c) ? State::kSecondToken : State::kFailed;
    }
    EmitScheme(token, kColon);
    return Begin(is_opaque ? State::kPath : State::kStart);
  }

  State AfterFirstSlash(char32_t c) {
    if (c == '/') {
      if (!options_.lenient_scheme && !IsLetter(CharAt(start_))) return State::kFailed;
      EmitScheme(BeforeColon(), kColonSlashes);
      return State::kAuthorityStart;
    }
    sink_.OnPiece(Piece::kHost, BeforeColon());
    if (EndsAuthority(c)) return BeginTail(c);
    // The slash one back begins the path: "a:/b" gives the host "a" and the path "/b".
    mark_ = at_ - 1;
    return State::kPath;
  }

  bool Finish(State state) {
    switch (state) {
      case State::kFirstToken:
      case State::kAuthorityToken:
      case State::kBracketClosed:
      case State::kHost:
        return EmitLast(Piece::kHost);
      case State::kFirstColon:
      case State::kAuthorityColon:
        sink_.OnPiece(Piece::kHost, BeforeColon());
        return true;
      case State::kSecondToken:
        // At the end of the text a scheme must also begin with a letter: "1a:b" gives the host
        // "1a" and the port "b".
        EmitTwoTokens(HasSchemeBeforeColon() && IsLetter(CharAt(start_)));
        return true;
      case State::kThirdToken:
        if (AfterColon().empty()) return false;
        EmitSchemeOfThreeTokens();
        [[fallthrough]];
      case State::kAuthoritySecondToken:
        EmitHostAndPort();
        return true;
      case State::kAuthorityStart:
        return true;
      case State::kPort:
        return EmitLast(Piece::kPort);
      case State::kPath:
        return EmitLast(Piece::kPath);
      case State::kQuery:
        return EmitLast(Piece::kQuery);
      case State::kFragment:
        return EmitLast(Piece::kFragment);
      default:
        // Here end texts cut short, such as "a:/", "[b" and "a@".
        return false;
    }
  }

  char32_t CharAt(std::size_t index) const {
    // Only the states see the slash; a piece is a view of the text and keeps its backslash.
    return options_.backslash_as_slash && url_[index] == '\\' ? '/' : CodeOf(url_[index]);
  }

  // Only the authority's last "@" ends the user information.
  bool IsLastAt(char32_t c) {
    if (c != '@') return false;
    if (!last_at_) {
      for (std::size_t index = at_; index < url_.size() && !EndsAuthority(CharAt(index)); ++index) {
        if (url_[index] == '@') last_at_ = index;
      }
    }
    return last_at_ == at_;
  }

  static bool IsBeginningOf(View token, std::string_view word) {
    return token.size() <= word.size() && std::equal(token.begin(), token.end(), word.begin());
  }

  static bool IsWord(View token, std::string_view lower_case) {
    // The lengths are compared too, and only the token is folded, so the word must be given in
    // lower case.
    return std::equal(token.begin(), token.end(), lower_case.begin(), lower_case.end(),
                      [](Char a, char b) { return ToLowerAscii(CodeOf(a)) == CodeOf(b); });
  }

  // Whether "a:b" is a scheme and a host rather than a host and a port.
  bool HasSchemeBeforeColon() const {
    // A known scheme wins even before digits. For other words, "a:80" is a host and a port, "a:b"
    // a scheme and a host.
    for (const std::string_view known : kWebSchemes) {
      if (IsWord(BeforeColon(), known)) return true;
    }
    const View rest = AfterColon();
    return !std::all_of(rest.begin(), rest.end(), [](Char c) { return IsDigit(CodeOf(c)); });
  }

  View Between(std::size_t begin, std::size_t end) const { return url_.substr(begin, end - begin); }
  View Token() const { return Between(mark_, at_); }
  // While the mark is at a colon.
  View BeforeColon() const { return Between(start_, mark_); }
  View AfterColon() const { return Between(mark_ + 1, at_); }

  State Begin(State state) {
    mark_ = at_;
    return state;
  }

  State BeginAtColon(State state) {
    // start_ must take the old mark before Begin moves it to the colon.
    start_ = mark_;
    return Begin(state);
  }

  State BeginTail(char32_t c) {
    // The delimiter belongs to the piece it begins: "a/b?c" gives "/b" and "?c".
    return Begin(c == '/' ? State::kPath : c == '?' ? State::kQuery : State::kFragment);
  }

  State EmitAndBeginTail(Piece type, char32_t c) {
    sink_.OnPiece(type, Token());
    return BeginTail(c);
  }

  bool EmitLast(Piece type) {
    sink_.OnPiece(type, Token());
    return true;
  }

  void EmitScheme(View scheme, View separator) {
    sink_.OnPiece(Piece::kScheme, scheme);
    sink_.OnPiece(Piece::kSchemeSeparator, separator);
  }

  // Leaves the other two as the tokens before and after the colon.
  void EmitSchemeOfThreeTokens() {
    EmitScheme(Between(start_, first_colon_), kColon);
    // For "a:b:c" this moves start_ to 2, so BeforeColon() is "b" and AfterColon() "c".
    start_ = first_colon_ + 1;
  }

  void EmitTwoTokens(bool first_is_scheme) {
    if (!first_is_scheme) return EmitHostAndPort();
    EmitScheme(BeforeColon(), kColon);
    sink_.OnPiece(Piece::kHost, AfterColon());
  }

  void EmitHostAndPort() {
    sink_.OnPiece(Piece::kHost, BeforeColon());
    sink_.OnPiece(Piece::kPortSeparator, kColon);
    if (!AfterColon().empty()) sink_.OnPiece(Piece::kPort, AfterColon());
  }

  State EmitUser() {
    sink_.OnPiece(Piece::kUserName, Token());
    sink_.OnPiece(Piece::kUserInfoSeparator, kAt);
    return State::kAfterUserInfo;
  }

  State EmitUserAndPassword() {
    sink_.OnPiece(Piece::kUserName, BeforeColon());
    sink_.OnPiece(Piece::kUserInfoSeparator, kColon);
    if (!AfterColon().empty()) sink_.OnPiece(Piece::kPassword, AfterColon());
    sink_.OnPiece(Piece::kUserInfoSeparator, kAt);
    return State::kAfterUserInfo;
  }

  // Separators are taken from here and not from the text, so a scheme before backslashes is
  // reported with "://" too.
  static constexpr Char kSeparators[] = {':', '/', '/', '@'};
  static constexpr View kColon{kSeparators, 1};
  static constexpr View kColonSlashes{kSeparators, 3};
  static constexpr View kAt{kSeparators + 3, 1};

  const View url_;
  const UrlParserOptions options_;
  PieceSink<Char>& sink_;
  std::size_t at_ = 0;
  std::size_t mark_ = 0;   // where the current token begins, or the colon before it
  std::size_t start_ = 0;  // where the token before that colon begins
  std::size_t first_colon_ = 0;
  std::optional<std::size_t> last_at_;
};

}  // namespace

template <class Char>
bool ParseUrlPieces(std::basic_string_view<Char> url, UrlParserOptions options,
                    PieceSink<Char>& sink) {
  return UrlParser<Char>(url, options, sink).Run();
}

// The template is defined only here, so a new character type needs its own line.
template bool ParseUrlPieces(std::string_view, UrlParserOptions, PieceSink<char>&);
template bool ParseUrlPieces(std::u16string_view, UrlParserOptions, PieceSink<char16_t>&);

}  // namespace network_services::url_normalizer
