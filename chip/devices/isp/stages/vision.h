#pragma once
// The blocks that prepare pictures for computer vision. All of them let a channel that moves
// nothing pass: the host has a say in their jobs.

#include "chip/devices/isp/stages/painter.h"

namespace chip::isp {

/// What a vision pipe makes of its input's first component: subsampled, and resized bilinearly.
/// Focus pixels, its look-up table and its noise filter change nothing.
Picture vision_pipe_picture(const Bank& bank, int unit, Picture input);
/// Writes that picture, and measures what it has written.
void finish_vision_pipe(const Job& job, Detail detail, int unit, const Picture& picture);

/// Scales luma and chroma, converts them, and measures the output. Each pixel of that has the three
/// components in their order and an opaque fourth, or only the first. Always exact.
void finish_cv_pipe(const Job& job, int unit);

/// A key point is a pixel at which a narrow blur differs from a wide one by more than its tile's
/// threshold, and by more than at its eight neighbours. Mode 1 takes only bright ones, mode 2 only
/// dark ones. Kernels, norms, the look-up table and the pared grid change nothing. The points are
/// always exact.
void finish_key_points(const Job& job, Detail detail, const Picture& input);

} // namespace chip::isp
