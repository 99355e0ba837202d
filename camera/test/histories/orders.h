#pragma once
// Every order that changes something, as an act of a story. Its number is the seed for what stands
// in the record: 0 leaves it as usual, all others put something unusual into a field or two.

#include "camera/test/histories/acts.h"

namespace camera::test {

std::span<const Act> orders();

/// What they mustn't be blamed for: a camera may well do what it is told.
struct Explained {
    const char* order;  ///< a part of its name, or a property's number as it is printed
    const char* effect; ///< a part of the name of what is seen then; empty: all
    const char* reason;
};
std::span<const Explained> explained_effects();

} // namespace camera::test
