/*
 * Builds the frame sequences and picture buffer addresses that tests run on. The two pattern
 * functions lay frames out as they are shown, with types and layers, and `CodingOrder` then turns
 * them into the order in which an encoder takes them.
 */
#include "encoder/references/test/coded_frame.h"

#include <algorithm>

std::vector<CodedFrame> CodingOrder(const std::vector<CodedFrame>& shown) {
    // B frames wait for the next frame that isn't one; among them the upper levels go first.
    std::vector<CodedFrame> coded, waiting;
    for (const CodedFrame& frame : shown) {
        if (frame.type == FRAME_TYPE_B || frame.type == FRAME_TYPE_B_NON_REFERENCE) {
            // The place is before the first higher level, so equal levels keep their order. Frames
            // 1, 2 and 3 with levels 3, 2 and 3 wait for frame 4, and the four come out as 4, 2,
            // 1, 3.
            const auto place = std::ranges::find_if(waiting, [&](const CodedFrame& other) {
                return other.hierarchyLevel > frame.hierarchyLevel;
            });
            waiting.insert(place, frame);
            continue;
        }
        coded.push_back(frame);
        coded.insert(coded.end(), waiting.begin(), waiting.end());
        waiting.clear();
    }
    return coded;
}

std::vector<CodedFrame> PlainPattern(std::uint32_t GOP_M, std::uint32_t count,
                                     std::uint32_t idrPeriod) {
    std::vector<CodedFrame> shown;
    for (std::uint32_t n = 0; n < count; ++n) {
        const std::uint32_t d = idrPeriod ? n % idrPeriod : n;
        // A P frame here releases the B frames before it, which `CodingOrder` would otherwise drop
        // at the end or move behind the next IDR frame.
        const bool last = n + 1 == count || d + 1 == idrPeriod; // nothing follows to wait for
        shown.push_back({n, d == 0               ? FRAME_TYPE_IDR
                            : d % GOP_M && !last ? FRAME_TYPE_B
                                                 : FRAME_TYPE_P});
    }
    return CodingOrder(shown);
}

std::vector<CodedFrame> HierarchicalPattern(HierarchicalMode mode, std::uint32_t layers,
                                            std::uint32_t count) {
    static constexpr std::uint16_t kLevels[8] = {0, 3, 2, 3, 1, 3, 2, 3};
    static constexpr std::uint16_t kLayers[4][8] = {
        {}, {0, 1, 0, 1, 0, 1, 0, 1}, {0, 2, 1, 2, 0, 2, 1, 2}, {0, 3, 2, 3, 1, 3, 2, 3}};
    std::vector<CodedFrame> shown;
    for (std::uint32_t n = 0; n < count; ++n) {
        std::uint32_t type = FRAME_TYPE_P;
        if (n == 0)
            type = FRAME_TYPE_IDR;
        else if (n % 2 && mode != HIERARCHY_LAYERS_P)
            type = FRAME_TYPE_B;
        else if (n % 4 == 2 && mode == HIERARCHY_B)
            type = FRAME_TYPE_B_NON_REFERENCE;
        shown.push_back({n, type, kLayers[layers][n % 8], kLevels[n % 8]});
    }
    // B frames at the end are lost here: with `HIERARCHY_B` and a count of 6, nothing follows
    // frame 5, so five frames come back.
    return CodingOrder(shown);
}

MIREL_VIDEO_PARAMS HostBuffers() {
    constexpr std::uint32_t kLumaBase = 0x10000000;
    MIREL_VIDEO_PARAMS params = {};
    for (std::uint32_t pass = 0; pass < 2; ++pass)
        for (std::uint32_t i = 0; i < 17; ++i) {
            // Buffers lie 4 MiB apart. The last offset, 33 << 22, is 0x8400000 and stays below
            // `kLumaBase`, so the four kinds don't overlap.
            const std::uint32_t offset = (pass * 17 + i) << 22;
            params.p_apsReconPictures[pass][i][0] = kLumaBase + offset;
            params.p_apsReconPictures[pass][i][1] = 2 * kLumaBase + offset;
            params.lowResolutionPictures[pass][i] = 3 * kLumaBase + offset;
            params.coLocatedBuffers[pass][i] = 4 * kLumaBase + offset;
        }
    return params;
}
