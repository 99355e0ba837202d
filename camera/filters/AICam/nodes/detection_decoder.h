#pragma once

#include "camera/filters/AICam/nodes/rectangles.h"
#include "camera/filters/AICam/nodes/results.h"

/// Candidates in all cells, as shares of the network's input. `rects` has room for one of each box.
std::uint32_t acDetV1BboxCoderDecodeAll(const BmBuffer* outputs, AcDetV1Rect* rects);
