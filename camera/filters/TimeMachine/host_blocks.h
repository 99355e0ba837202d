#pragma once
// The host's blocks of metadata for the frames that are kept, and for stills. The blocks lie in the
// host's memory: what their directories don't place inside them is passed over.

#include "camera/records/host/metadata.h"
#include "camera/records/metadata.h"

/// Builds a block from the frame's own. One that isn't `fresh` has been written to by others, and
/// keeps what is theirs. False: either is missing, or `output` is too small.
bool GenerateHostMetaData(const sMetaData& meta, HostBlock output, HostBlock input,
                          std::uint32_t framesInGroup, bool fresh, int debugLevel);

/// Brings a still and its block into line with the image that goes out.
void UpdateMetaData(sMetaData& still, HostBlock block, std::uint8_t requestIndex, int debugLevel);

/// Completes the block of a frame that has gone into memory, and so passes no 3A filter.
void FillHostMetaData(const sMetaData& meta, HostBlock block);
