#pragma once
// What the shading reads of a frame, and what the host's block keeps of it for a replay.

#include "camera/filters/Algorithm/LensShading/Modulation.h"
#include "camera/records/host/metadata.h"

#include <optional>

struct sMetaData;

namespace lsc {

/// Full strength, nothing adapted.
sLSCState initial_state(eCIspALSMethod method);
sLsConfigMeta frame_of(const sMetaData& meta);

// None if the block lacks a section. Older versions of it have less.
std::optional<sLsConfigMeta> frame_of(const HostBlock& host);
std::optional<sLSCState> state_of(const HostBlock& host);
void record_state(const sLSCState& state, const HostBlock& host);

} // namespace lsc
