// The result of an asynchronous operation: a task of cpprestsdk's task library.
//
// Only its name is known here. A host that calls or implements such an operation includes
// <pplx/pplxtasks.h> itself. A task of the module fails with an exception that carries a result
// code, eCancelled after a stop, and may be dropped without a look at it. Its continuations run on
// the module's I/O thread unless they name a scheduler: they must not block there.
#pragma once

namespace pplx {
template <typename Result>
class task;
}  // namespace pplx

namespace oxu {

template <class Result = void>
using Task = pplx::task<Result>;

}  // namespace oxu
