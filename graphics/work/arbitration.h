#pragma once
// How long work has kept the GPU busy, and from that how the data masters share it.

#include "graphics/core/shared.h"

#include <cstdint>

namespace graphics {

/// Takes the busy time that the slots have counted, for the work in them and for the data master.
void kqoAccountSlotCounters(DataMaster kind, std::uint32_t slots);
/// The same for one slot, whose time adds up at this place from now on, or nowhere.
void account_slot_to(DataMaster kind, std::uint32_t slot, wire::u64* busy_time);
void clear_slot_accounting(); ///< nothing runs any more

/// Charges the data master's busy time to the most urgent class that it has had.
void update_usage(DataMaster kind);
/// The same for all, from time to time; forgets what is long ago.
void kqoUpdateArbitrationUsage(bool keep_shares);
/// GPU time of a data master's work of this class since the table was cleared.
std::uint32_t arbitration_usage(DataMaster kind, std::uint32_t priority_class);

inline bool are_shares_fixed() { return kqoHostConfig.fixed_shares & 1; }
void kqoUpdateArbitration();
/// The same where work of this class comes or goes, if the data master has either no other work or
/// more urgent work.
void arbitrate_for(DataMaster kind, std::uint32_t priority_class);

} // namespace graphics
