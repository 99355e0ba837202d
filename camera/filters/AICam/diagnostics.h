#pragma once
// What the filter logs of a frame at high debug levels.

#include "camera/filters/AICam/nodes/results.h"
#include "camera/records/frame_info.h"

class HeldBuffer;

void AcV1PrintResult(const AcV1Result& result, int level);
/// What of the sensor's picture the frame's outputs show.
void AcV1WindowInfo(std::size_t channel, std::uint32_t frame, int level);
/// The buffers of a frame that isn't looked at.
void PrintBuffers(std::span<const HeldBuffer> buffers, const sFrameExtraInfo& info, int level);
/// Recorded pictures for the networks aren't built in.
void NoteTestVectors(bool wanted);
