#pragma once

#include "encoder/records/rate_control.h"
#include "encoder/records/video_params.h"

#include <cstdint>
#include <vector>

/// One frame in coding order.
struct CodedFrame {
    std::uint32_t number; ///< in output order
    std::uint32_t type;   ///< FrameType
    std::uint16_t temporalId = 0;
    std::uint16_t hierarchyLevel = 0;
    bool nonReferenceRequest = false;
    bool refOverrideRequest = false;
    std::int32_t picOrderCnt = -1; ///< in a hierarchy; -1: the frame's number
};

/// Frames as a camera takes them, brought into coding order. B frames that nothing follows are left
/// out.
std::vector<CodedFrame> CodingOrder(const std::vector<CodedFrame>& shown);

/// Frames in coding order: the first `count` that a camera takes.
std::vector<CodedFrame> PlainPattern(std::uint32_t GOP_M, std::uint32_t count,
                                     std::uint32_t idrPeriod = 0);
std::vector<CodedFrame> HierarchicalPattern(HierarchicalMode mode, std::uint32_t layers,
                                            std::uint32_t count);

/// Picture buffers at addresses that tell them apart.
MIREL_VIDEO_PARAMS HostBuffers();
