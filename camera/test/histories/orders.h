#pragma once
// Every order that changes something, as an act of a story. Its number is the seed for what stands
// in the record: 0 leaves it as usual, all others put something unusual into a field or two.

#include "camera/test/histories/acts.h"

namespace camera::test {

std::span<const Act> orders();

} // namespace camera::test
