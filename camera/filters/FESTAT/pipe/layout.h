#pragma once
// Where the areas of a record of statistics lie. Pure functions of its header.

#include "camera/records/statistics/statistics.h"

namespace festat {

/// Sets the misc area's size, and how much of it the hardware writes.
void size_misc_area(_FE_3A_Stats_Fiske& header);

/// Places all areas and sets the total size. Answers the size of a buffer for the record, which
/// leaves room for the luma sums to grow.
std::uint32_t place_areas(_FE_3A_Stats_Fiske& header, bool withDenseTiles);

// These take a whole record, and copy its windows' results from where the hardware has packed them
// into their slots. Its own header isn't read: others may write there.
void unpack_exposure_windows(const _FE_3A_Stats_Fiske& header, _FE_3A_Stats_Fiske& record);
void unpack_focus_windows(const _FE_3A_Stats_Fiske& header, _FE_3A_Stats_Fiske& record);

} // namespace festat
