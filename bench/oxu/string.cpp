// Our strings beside the standard ones. The number behind a name is a length in characters.
#include <string>
#include <vector>

#include <benchmark/benchmark.h>

#include <oxu/runtime/text/basic_string.h>

namespace {

// Times the usual string operations on std::string and oxu::string_t, and on their 16-bit
// counterparts. Text builds the input before the loop by repeating the alphabet, one push_back at
// a time, so the same code serves narrow and wide characters. Each template times one operation
// and passes the result to DoNotOptimize, and BESIDE registers it for all four types with the same
// lengths.
template <class String>
String Text(std::size_t length) {
  String text;
  for (std::size_t i = 0; i < length; ++i) text.push_back(static_cast<char>('a' + i % 26));
  return text;
}

template <class String>
void Construct(benchmark::State& state) {
  const String text = Text<String>(state.range(0));
  for (auto _ : state) {
    String made(text.c_str(), text.size());
    benchmark::DoNotOptimize(made);
  }
}

template <class String>
void Copy(benchmark::State& state) {
  const String text = Text<String>(state.range(0));
  for (auto _ : state) {
    String copy(text);
    benchmark::DoNotOptimize(copy);
  }
}

template <class String>
void Assign(benchmark::State& state) {
  const String text = Text<String>(state.range(0));
  // Lives across the runs, so after the first one it has already held a text of this length.
  String target;
  for (auto _ : state) {
    target = text;
    benchmark::DoNotOptimize(target);
  }
}

template <class String>
void Move(benchmark::State& state) {
  String a = Text<String>(state.range(0));
  for (auto _ : state) {
    // Moved out and back, so that a has its text again for the next run. One run is a move
    // construction, a move assignment and the end of b.
    String b(std::move(a));
    benchmark::DoNotOptimize(b);
    a = std::move(b);
    benchmark::DoNotOptimize(a);
  }
}

// A text of 4096 characters from pieces.
template <class String>
void Append(benchmark::State& state) {
  // The last piece may pass the 4096: pieces of 40 need 103 appends and end at 4120.
  const String piece = Text<String>(state.range(0));
  for (auto _ : state) {
    String text;
    while (text.size() < 4096) text.append(piece.data(), piece.size());
    benchmark::DoNotOptimize(text);
  }
}

template <class String>
void PushBack(benchmark::State& state) {
  for (auto _ : state) {
    String text;
    for (int i = 0; i < 4096; ++i) text.push_back('x');
    benchmark::DoNotOptimize(text);
  }
}

template <class String>
void Equal(benchmark::State& state) {
  String a = Text<String>(state.range(0));
  String b = a;
  for (auto _ : state) {
    // The compiler must take both strings as changed in each run, so it cannot compute the
    // comparison once before the loop.
    benchmark::DoNotOptimize(a);
    benchmark::DoNotOptimize(b);
    benchmark::DoNotOptimize(a == b);
  }
}

template <class String>
void Compare(benchmark::State& state) {
  String a = Text<String>(state.range(0));
  String b = a;
  // The strings now differ only in their last character, so the comparison has to go through all
  // of it. The length must not be a multiple of 26, since such a text already ends in z and both
  // would be equal.
  b.back() = 'z';
  for (auto _ : state) {
    benchmark::DoNotOptimize(a);
    benchmark::DoNotOptimize(b);
    benchmark::DoNotOptimize(a < b);
  }
}

template <class String>
void FindText(benchmark::State& state) {
  String text = Text<String>(state.range(0));
  // The text must have at least four characters.
  const String wanted(text.data() + text.size() - 4, 4);
  text[2] = 'w';
  for (auto _ : state) {
    benchmark::DoNotOptimize(text);
    benchmark::DoNotOptimize(text.find(wanted));
  }
}

// What follows the function is put behind each registration, and may be left out. The last line
// has no semicolon; the use brings it.
#define BESIDE(function, ...)                               \
  BENCHMARK_TEMPLATE(function, std::string) __VA_ARGS__;    \
  BENCHMARK_TEMPLATE(function, oxu::string_t) __VA_ARGS__;  \
  BENCHMARK_TEMPLATE(function, std::u16string) __VA_ARGS__; \
  BENCHMARK_TEMPLATE(function, oxu::wstring_t) __VA_ARGS__

BESIDE(Construct, ->Arg(5)->Arg(40));
BESIDE(Copy, ->Arg(5)->Arg(40)->Arg(1000));
BESIDE(Assign, ->Arg(5)->Arg(40)->Arg(1000));
BESIDE(Move, ->Arg(5)->Arg(40));
BESIDE(Append, ->Arg(1)->Arg(5)->Arg(40));
BESIDE(PushBack);
BESIDE(Equal, ->Arg(5)->Arg(40)->Arg(1000));
BESIDE(Compare, ->Arg(5)->Arg(40)->Arg(1000));
BESIDE(FindText, ->Arg(40)->Arg(1000));

}  // namespace
