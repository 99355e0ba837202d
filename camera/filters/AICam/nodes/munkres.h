#pragma once

#include "camera/filters/AICam/nodes/results.h"

/// Gives each column of a square matrix a row of its own, so that the sum of their costs is the
/// smallest. Among equal sums, early columns get early rows. `costs` lie row after row, aren't
/// negative, and are changed; there are at most as many rows as a result has objects.
void bmMunkres(float* costs, std::uint32_t size, std::uint32_t* matches);
