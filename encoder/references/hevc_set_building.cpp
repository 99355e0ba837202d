/*
 * Builds short-term reference picture sets for slices that can't use a planned one as it is. One
 * path takes the planned set less the pictures that a long-term reference covers. The other asks
 * the picture buffer what it holds and names the hits, either as used by this frame or as merely
 * kept for later ones. Both end in a set counted from frame.poc, so that count has to be settled
 * before.
 */
#include "encoder/print.h"
#include "encoder/references/hevc_frame.h"

#include <algorithm>

// Sets that differ from the host's plans from the start.

void HevcReferenceSets::program_sh_rps_for_ltref(Frame& frame) {
    // The index is in range: SetRpsVars resets one that is too large to 0, and calc_rps comes here
    // only when the stream has at least one set.
    const HEVC_SHORT_TERM_RPS& from =
        m_stream->strps.rps[frame.sets.strps.short_term_ref_pic_set_idx];
    frame.sets.own =
        WithoutLongTermPictures(from, frame.poc, m_options.ltPeriod, frame.pass.ltRefPoc);
}

/// Names what the picture buffer holds and later frames will want.
HEVC_SHORT_TERM_RPS HevcReferenceSets::program_sh_rps_hierarchical(const Frame& frame) const {
    constexpr std::uint32_t kNone = H265VideoEncoderDPB::kNoPicOrderCnt;
    encoderDebug("+ CHEVCController::program_sh_rps_hierarchical \n");

    const std::uint32_t poc = std::uint32_t(frame.poc);
    const std::uint32_t T = frame.info.temporalId;
    const std::uint32_t L = frame.info.hierarchyLevel;
    NamedPictures pictures;

    if (!frame.IsBidirectional()) {
        const bool intra = frame.IsIntra();
        // The layer below, but with QPs by layer the first one serves all.
        std::uint32_t maxTemporalId = std::max(T, 1u) - 1;
        if (m_options.temporalLayerQp) maxTemporalId = std::max(maxTemporalId, 1u);
        std::uint32_t first = 0;
        bool used = false;
        for (std::uint32_t search = 0; search < (intra ? 1 : 2); ++search) {
            std::uint32_t temporalId = 0;
            std::uint32_t hit =
                frame.dpb.getValidRefPocForP(search != 0, poc, search == 0 ? maxTemporalId : 0,
                                             &temporalId, poc - first - 1, frame.pass.lastCraPoc);
            // B frames may have pushed the others out.
            std::uint32_t level = 0;
            if (hit == kNone && search == 0 && !intra)
                hit = frame.dpb.getValidRefPoc(false, false, poc, ~0u, &level, ~0u, &temporalId, 0);
            if (hit == kNone) break;
            // Only a frame at hierarchyLevel 0 may use both hits. Others use one and name the
            // second unused, so that the decoder keeps it. An intra frame uses none.
            const bool isUsed = !intra && !(used && L != 0) && temporalId <= T;
            pictures.Add(std::int32_t(hit), isUsed);
            used |= isUsed;
            first = hit;
            if (temporalId == 0 && m_options.hierarchicalMode == HIERARCHY_LAYERS_P) break;
        }
    } else {
        const std::uint32_t levelLimit = L ? L : 3;
        const std::uint32_t temporalIdLimit = T ? T : 1;
        for (const bool later : {false, true}) {
            std::uint32_t level = 0;
            std::uint32_t temporalId = 0;
            const std::uint32_t first = frame.dpb.getValidRefPoc(
                false, later, poc, levelLimit, &level, later ? 3 : temporalIdLimit, &temporalId, 0);
            if (first == kNone) continue;
            pictures.Add(std::int32_t(first), true);
            // A picture deep in the pyramid is not all that the frames around it need.
            if (later ? level <= 1 : temporalId == 0 && level < 2) continue;
            // The gap is counted less 1: frame 6 with an earlier hit at 4 gives 1. The second hit
            // is named unused, which keeps it in the decoder's buffer.
            const std::uint32_t distance = later ? first - poc - 1 : poc - first - 1;
            const std::uint32_t second = frame.dpb.getValidRefPoc(
                true, later, poc, level, &level, later ? 3 : 1, &temporalId, distance);
            if (second != kNone) pictures.Add(std::int32_t(second), false);
        }
    }
    encoderDebug("- CHEVCController::program_sh_rps_hierarchical \n");
    return ShortTermSet(frame.poc, pictures);
}
