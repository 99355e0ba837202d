#pragma once

#include <span>

namespace lens {

/// Where a signal changes at its edge, as an index. 10 when there is none, as for fewer than 14
/// samples. `scale` is what the signal is measured in.
int edge_of(std::span<const float> samples, float scale);

} // namespace lens
