// Makes the proxy and the stub of an interface from its declaration and the names of its methods,
// in their order:
//
//   OXU_REMOTED(RandomAccessIO, IRandomAccessIO,
//               (ReadAt), (WriteAt, Usual, Source), (Flush), (GetSize), (SetSize));
//
//   constexpr ProxyStubEntry kTable[] = {kEntry<RandomAccessIO>, ...};
//
// A method that is left out does not compile. How a parameter travels follows from its type:
//
//   T, const T&, const T*, views and ranges     in
//   T*                                          out
//   I*, I**                                     an object, in or out
//   ByteRange*                                  memory that the method fills
//   anyptr_t*                                   out, of any registered type
//
// Where that is not what is meant, tags follow the method's name, one for each parameter up to the
// last that needs one. A method that answers nothing raises its failures, and works only on
// connections that allow this.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <type_traits>
#include <utility>

#include "oxu/remoting/calls/proxy_base.h"
#include "oxu/remoting/generator/interface_stubs.h"
#include "oxu/remoting/generator/special_arguments.h"
#include "oxu/remoting/generator/value_arguments.h"

#define OXU_REMOTED(Name, Remoted, ...)                                                    \
  struct Name {                                                                            \
    using Interface = Remoted;                                                             \
    OXU_EACH_METHOD_(OXU_OVERRIDE_, __VA_ARGS__)                                           \
    using Methods =                                                                        \
        ::oxu::remoting::MethodList<Interface OXU_EACH_METHOD_(OXU_METHOD_, __VA_ARGS__)>; \
  }

namespace oxu::remoting {

struct Usual;
struct InOut;      // T*
struct MayBeNull;  // const T*, T*: the method takes a null pointer
struct Source;     // ByteRange* that the method only reads
template <class Record>
struct InRecord;  // a value that peers know as the only field of a record

// The machinery.

template <class T>
concept ObjectInterface = std::is_base_of_v<IObject, T>;

template <class Parameter, class Tag>
struct KindOf;
template <class T>
struct KindOf<T, Usual> : Input<std::remove_cvref_t<T>> {};
template <class T>
struct KindOf<const T*, Usual> : InputPointer<T, false> {};
template <class T>
struct KindOf<const T*, MayBeNull> : InputPointer<T, true> {};
template <class T>
struct KindOf<T*, Usual> : Output<T> {};
template <class T>
struct KindOf<T*, InOut> : Output<T, true> {};
template <class T>
struct KindOf<T*, MayBeNull> : AnnouncedOutput<T> {};
template <ObjectInterface I>
struct KindOf<I*, Usual> : ObjectInput<I> {};
template <ObjectInterface I>
struct KindOf<I**, Usual> : ObjectOutput<I> {};
template <>
struct KindOf<ByteRange*, Usual> : LentBuffer {};
template <>
struct KindOf<ByteRange*, Source> : SourceBuffer {};
template <>
struct KindOf<anyptr_t*, Usual> : AnyRecordOutput {};
template <>
struct KindOf<const char16_t*, Usual> : TerminatedText {};
template <class T, class Record>
struct KindOf<T, InRecord<Record>> : InputInRecord<Record, T> {};

// Some arguments give the caller what came back only when all of it is good.
template <class ProxyArgument>
void Commit(ProxyArgument& argument) {
  if constexpr (requires { argument.Commit(); }) argument.Commit();
}

// Methods whose parameters are of the same kinds share this code.
template <class Result, class... Arguments>
Result SendCall(const ProxyBase& proxy, const MethodInfo& method, Arguments&&... arguments) {
  if constexpr (std::is_void_v<Result>) {
    if (!CarriesExceptions(proxy.services().flags)) ThrowCheckResultFailed(eNotSupported);
  }
  result_t answer = sOk;
  MethodResult::Proxy result(&answer);
  Argument* const positions[] = {&result, &arguments...};
  const result_t carried = proxy.SyncMethodProxy5(method, MethodArguments(positions));
  if (Succeeded(carried)) (Commit(arguments), ...);
  if constexpr (std::is_void_v<Result>) {
    if (Failed(carried)) ThrowCheckResultFailed(carried);
  } else {
    return Failed(carried) ? carried : answer;
  }
}

template <class I, class Result, class... Parameters, class... Arguments>
result_t ServeCall(const StubBase& stub, const IncomingCall& call,
                   Result (I::*method)(Parameters...), Arguments&&... arguments) {
  if (std::is_void_v<Result> && !CarriesExceptions(stub.services().flags)) return eNotSupported;
  MethodResult::Stub result;
  auto invoke = [&](IObject* target) {
    if constexpr (std::is_void_v<Result>) {
      (static_cast<I*>(target)->*method)(arguments.value()...);
    } else {
      *result.value() = (static_cast<I*>(target)->*method)(arguments.value()...);
    }
    return *result.value();
  };
  Argument* const positions[] = {&result, &arguments...};
  return stub.InvokeAbstractedMethod6(call, MethodArguments(positions), Invocation(invoke));
}

template <class... Tags>
struct TagList {};

// `Override` is a class that derives from its first argument and overrides the method.
template <auto kMethod, template <class...> class Override, class Tags,
          class Signature = decltype(kMethod)>
struct Method;

template <auto kMethod, template <class...> class Override, class... Tags, class I, class Result,
          class... Parameters>
requires(sizeof...(Tags) < sizeof...(Parameters)) struct Method<kMethod, Override, TagList<Tags...>,
                                                                Result (I::*)(Parameters...)>
    : Method<kMethod, Override, TagList<Tags..., Usual>> {
};

template <auto kMethod, template <class...> class Override, class... Tags, class I, class Result,
          class... Parameters>
requires(sizeof...(Tags) ==
         sizeof...(Parameters)) struct Method<kMethod, Override, TagList<Tags...>,
                                              Result (I::*)(Parameters...)> {
  static_assert(std::is_void_v<Result> || std::is_same_v<Result, result_t>);

  template <iid_t kId, std::uint16_t kIndex>
  struct Sender {
    static Result Send(const ProxyBase& proxy, Parameters&... parameters) {
      return SendCall<Result>(proxy, {kId, kIndex},
                              typename KindOf<Parameters, Tags>::Proxy(parameters)...);
    }
  };
  template <class Base, std::uint16_t kIndex>
  using Proxy = Override<Base, Sender<Base::Id, kIndex>, Result, Parameters...>;

  static result_t Serve(const StubBase& stub, const IncomingCall& call) {
    return ServeCall(stub, call, kMethod, typename KindOf<Parameters, Tags>::Stub()...);
  }

  // For the methods of a subscription, whose only parameter is the listener.
  static constexpr iid_t ListenerId() { return (std::remove_pointer_t<Parameters>::Id, ...); }
  static result_t CallWithListener(IObject* target, IObject* listener) {
    return (static_cast<I*>(target)->*kMethod)(static_cast<Parameters>(listener)...);
  }
};

template <class Base, std::uint16_t kIndex, class... Methods>
struct WithMethods {
  using Type = Base;
};
template <class Base, std::uint16_t kIndex, class First, class... Others>
struct WithMethods<Base, kIndex, First, Others...>
    : WithMethods<typename First::template Proxy<Base, kIndex>, kIndex + 1, Others...> {};

template <class I, class... Methods>
struct MethodList {
  using Proxy = CountedProxy<typename WithMethods<ProxyOf<I>, 0, Methods...>::Type>;

  struct Ordinary {
    using Stub = InterfaceStub;
    static constexpr std::array<MethodHandler, sizeof...(Methods)> kMethods{&Methods::Serve...};
    static constexpr Stub::Table kTable{I::Id, kMethods};
  };
  struct Subscription {
    using Stub = SubscriptionStub;
    static constexpr Stub::Method kMethods[] = {&Methods::CallWithListener...};
    static constexpr Stub::Table kTable{I::Id, std::max({Methods::ListenerId()...}), kMethods};
  };
};

template <class Proxy, class Stub, auto&... kStubArguments>
inline constexpr ProxyStubEntry kEntryOf{&Proxy::Create, &CreateStub<Stub, kStubArguments...>,
                                         sizeof(Proxy), sizeof(Stub), Proxy::Id};

// The rows of a table: for any interface, and for one that is served by a SubscriptionStub.
template <class Remoted, class Serving = typename Remoted::Methods::Ordinary>
inline constexpr ProxyStubEntry kEntry =
    kEntryOf<typename Remoted::Methods::Proxy, typename Serving::Stub, Serving::kTable>;
template <class Remoted>
inline constexpr ProxyStubEntry kSubscriptionEntry =
    kEntry<Remoted, typename Remoted::Methods::Subscription>;

}  // namespace oxu::remoting

#define OXU_OVERRIDE_(name, ...)                                         \
  template <class Base, class Sender, class Result, class... Parameters> \
  struct name##Override : Base {                                         \
    Result name(Parameters... parameters) override {                     \
      return Sender::Send(this->base_, parameters...);                   \
    }                                                                    \
  };
#define OXU_METHOD_(name, ...) \
  , ::oxu::remoting::Method<&Interface::name, name##Override, ::oxu::remoting::TagList<__VA_ARGS__>>

#define OXU_EACH_METHOD_(Macro, ...) __VA_OPT__(OXU_REPEAT_(OXU_ONE_METHOD_(Macro, __VA_ARGS__)))
#define OXU_ONE_METHOD_(Macro, method, ...) \
  Macro method __VA_OPT__(OXU_NEXT_METHOD_ OXU_PARENTHESES_(Macro, __VA_ARGS__))
#define OXU_NEXT_METHOD_() OXU_ONE_METHOD_
