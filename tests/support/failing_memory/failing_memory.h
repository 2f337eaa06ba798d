// Lets an allocation of the program fail.
#pragma once

namespace oxu {

// How many allocations of this thread succeed until one fails. Below 0 none does; so it is again
// after the failure.
extern thread_local int allocations_left;

}  // namespace oxu
