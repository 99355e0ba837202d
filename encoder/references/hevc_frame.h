#pragma once

#include "encoder/references/hevc_reference_sets.h"

#include <algorithm>

/// What HevcReferenceSets knows of the frame that it prepares.
struct HevcReferenceSets::Frame {
    const HevcFrameReferences& call;
    sCommonParams& common;
    _sMIRELFrameInfo& info;
    ReferenceFrameInfoData& references;
    H265VideoEncoderDPB& dpb;
    Pass& pass;
    HEVC_SLICE_RPS& sets;

    std::uint32_t distance = 0; ///< from the last IDR frame, as the host's plans count
    std::int32_t poc = 0;
    bool looksPastEntry = false; ///< may refer to what lies before the last intra frame

    /// What the coded sets mean to a decoder.
    PocList PocStCurrBefore = {};
    PocList PocStCurrAfter = {};
    PocList PocStFoll = {};
    PocList PocLtCurr = {};
    PocList PocLtFoll = {};

    bool IsIDR() const { return info.frameType == FRAME_TYPE_IDR; }
    bool IsIntra() const { return IsIDR() || info.frameType == FRAME_TYPE_I; }
    bool IsBidirectional() const { return !IsIntra() && info.frameType != FRAME_TYPE_P; }
    std::uint32_t NumPocTotalCurr() const {
        return PocStCurrBefore.count + PocStCurrAfter.count + PocLtCurr.count;
    }
    bool RefersTo(std::int32_t wanted) const {
        const auto is = [wanted](const ReferencePicture& p) {
            return p.buffers.luma != 0 && p.identifier == wanted;
        };
        return !IsIntra() &&
               (std::ranges::any_of(references.l0, is) || std::ranges::any_of(references.l1, is));
    }
};
