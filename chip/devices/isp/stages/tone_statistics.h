#pragma once
// What the colour block measures: thumbnails, local and global histograms of the picture that tone
// mapping gets (HITH), and histograms of what it has made of it. They are taken from a lattice of
// points, each of which stands for the pixels around it.

#include "chip/devices/isp/stages/back_half.h"

namespace chip::isp {

bool gathers_tone_statistics(const Job& job);
void gather_tone_statistics(const Job& job, const BackHalf& picture);

} // namespace chip::isp
