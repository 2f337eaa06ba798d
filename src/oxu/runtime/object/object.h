// Writing and making the module's objects.
//
//   class Clock : public ObjectBase, public Implements<IClock, IShutdown> {
//    public:
//     explicit Clock(IServiceLocator* locator) : ObjectBase(locator) {}
//     ...
//   };
//   ObjectPtr<Clock> clock;
//   result_t result = Object<Clock>::CreateInstance(locator, clock);
//
// The interfaces are what the object answers; counting, QueryInterface and the module's number of
// living objects need nothing more.
#pragma once

#include <oxu/runtime/get_interface.h>
#include <oxu/runtime/implements.h>
#include <oxu/runtime/services.h>
#include <oxu/runtime/tracer.h>

#include "oxu/runtime/process/live_objects.h"
#include "oxu/runtime/trace/boundary.h"

namespace oxu {

// What component objects have in common: their allocator, tracer and service locator, kept alive as
// long as the object. Raises GetInterfaceException when the locator lacks one of them.
class ObjectBase {
 public:
  explicit ObjectBase(IServiceLocator* locator)
      : allocator_(GetInterfaceOrThrow<IAllocator>(locator)),
        tracer_(GetInterfaceOrThrow<ITracer>(locator)),
        locator_(locator) {}

  IServiceLocator* GetServiceLocator() const { return locator_.get(); }

 protected:
  ~ObjectBase() = default;

  ITracer* tracer() const { return tracer_.get(); }
  Allocator allocator() const { return Allocator(allocator_); }

 private:
  ObjectPtr<IAllocator> allocator_;
  ObjectPtr<ITracer> tracer_;
  ObjectPtr<IServiceLocator> locator_;
};

inline constexpr char kConstructionFailed[] = "Exception during object construction: ";

template <class T>
struct Object {
  using Type = Counted<T, LiveObject>;

  // Makes a T(locator, arguments...) in memory of the locator's allocator. A failure is traced and
  // answered, and `out` is then left as it was.
  template <class... Arguments>
  static result_t CreateInstance(IServiceLocator* locator, ObjectPtr<T>& out,
                                 Arguments&&... arguments) {
    ObjectPtr<IAllocator> memory;
    if (const result_t result = GetInterface(locator, memory); Failed(result)) return result;
    return Guarded(locator, kConstructionFailed, [&] {
      out = ObjectPtr<T>::Adopt(
          Type::New(Allocator(std::move(memory)), locator, std::forward<Arguments>(arguments)...));
    });
  }

  // Makes a T(arguments...) on the process heap. Raises what its constructor raises.
  template <class... Arguments>
  static ObjectPtr<T> New(Arguments&&... arguments) {
    return ObjectPtr<T>::Adopt(Type::New(Allocator(), std::forward<Arguments>(arguments)...));
  }
};

}  // namespace oxu
