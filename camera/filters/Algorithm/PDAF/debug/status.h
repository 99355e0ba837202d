#pragma once

#include "camera/filters/Algorithm/PDAF/control/Output.h"
#include "camera/records/metadata.h"

namespace PDAF {

/// A line about a result. With a frame that was dropped, it is about that.
void PrintStatus(const char* label, std::size_t channel, const Output& output, bool ignoresUpdates,
                 const sMetaData* dropped = nullptr);

} // namespace PDAF
