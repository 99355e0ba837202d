#include "chip/host/encoder/reference_plan.h"

#include <algorithm>

void PlanReferenceSets(HEVC_SPS_SHORT_TERM_RPS& sets, std::uint32_t GOP_M,
                       std::uint32_t references) {
    // Frame d between the anchors before and after it, of which `anchors` exist so far.
    const auto plan = [&](std::uint32_t place, std::uint32_t d, std::uint32_t anchors) {
        const std::uint32_t r = d % GOP_M;
        const bool bidirectional = r != 0;
        NamedPictures named;
        std::int32_t poc = std::int32_t(d - (bidirectional ? r : GOP_M));
        for (std::uint32_t i = 0; i < std::min(anchors, references - bidirectional);
             ++i, poc -= std::int32_t(GOP_M))
            named.Add(poc, true);
        if (bidirectional) named.Add(std::int32_t(d - r + GOP_M), true);
        sets.rps[place] = ShortTermSet(std::int32_t(d), named);
        sets.num_short_term_ref_pic_sets = std::max(sets.num_short_term_ref_pic_sets, place + 1);
    };
    // The place of each frame's set, from the IDR frame on until the pattern repeats.
    constexpr struct {
        std::uint32_t frames;
        std::uint8_t places[13];
    } kFirst[] = {{5, {0, 1, 2, 3, 0}},
                  {9, {0, 3, 2, 5, 4, 1, 6, 1, 0}},
                  {13, {0, 7, 8, 9, 4, 5, 6, 1, 2, 3, 1, 2, 0}},
                  {13, {0, 5, 6, 7, 8, 1, 2, 3, 4, 1, 2, 3, 0}},
                  {6, {0, 0, 1, 2, 3, 4}}};
    if (GOP_M - 1 >= std::size(kFirst)) return;
    const auto& first = kFirst[GOP_M - 1];
    for (std::uint32_t d = 1; d < first.frames; ++d)
        plan(first.places[d], d, d % GOP_M ? d / GOP_M + 1 : d / GOP_M);
}
