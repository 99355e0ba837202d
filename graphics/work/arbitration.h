#pragma once
// How the data masters share the GPU.

#include "graphics/core/shared.h"

#include <cstdint>

namespace graphics {

void kqoAccountSlotCounters(DataMaster kind, std::uint32_t slots);
void clear_slot_accounting(); ///< nothing runs any more
void kqoUpdateArbitrationUsage(bool keep_shares);
void kqoUpdateArbitration();
/// GPU time of a data master's work of this class since the table was cleared.
std::uint32_t arbitration_usage(DataMaster kind, std::uint32_t priority_class);

} // namespace graphics
