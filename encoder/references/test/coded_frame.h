#pragma once

#include <cstdint>
#include <vector>

#include "encoder/records/rate_control.h"
#include "encoder/records/video_params.h"

// One frame in coding order.
struct CodedFrame {
    uint32_t number; // in output order
    uint32_t type;   // FrameType
    uint16_t temporalId = 0;
    uint16_t hierarchyLevel = 0;
    bool nonReferenceRequest = false;
    bool refOverrideRequest = false;
    int32_t picOrderCnt = -1; // in a hierarchy; -1: the frame's number
};

// Frames as a camera takes them, brought into coding order. B frames that nothing follows are left
// out.
std::vector<CodedFrame> CodingOrder(const std::vector<CodedFrame>& shown);

// Frames in coding order: the first `count` that a camera takes.
std::vector<CodedFrame> PlainPattern(uint32_t GOP_M, uint32_t count, uint32_t idrPeriod = 0);
std::vector<CodedFrame> HierarchicalPattern(HierarchicalMode mode, uint32_t layers, uint32_t count);

// Picture buffers at addresses that tell them apart.
MIREL_VIDEO_PARAMS HostBuffers();
