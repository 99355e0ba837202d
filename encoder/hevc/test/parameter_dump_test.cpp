/*
 * Checks that the bits of the verbosity mask select the dumps of the HEVC records independently.
 * One field in each kind of record gets a value of its own, both dump functions run once per bit,
 * and the captured output must hold that bit's line once and the other lines not at all.
 */
#include "encoder/hevc/parameter_dump.h"

#include "encoder/records/commands.h"
#include "encoder/test/printed.h"

#include <gtest/gtest.h>
#include <memory>

namespace {

TEST(HevcDumps, EachBitOfVerbosePrintsItsOwnRecords) {
    const auto init = std::make_unique<sCMirelCmdHevcInit>();
    const auto slice = std::make_unique<HEVC_SLICE_HEADER_PARAMS>();
    init->video.rc.ui32InitialQpB = 31;
    init->pps.pps_cr_qp_offset[7] = -3;
    slice->delta_poc_msb_present_flag[15] = 1;
    init->rps.strps.num_short_term_ref_pic_sets = 2;
    init->rps.strps.rps[1].DeltaPocS0[2] = -4;
    const std::pair<std::uint32_t, const char*> lines[] = {
        {0x10, "\nui32InitialQpB: 31\n"},
        {0x02, "\nPPSParams.pps_cr_qp_offset[7] -3\n"},
        {0x04, "\nSHParams.delta_poc_msb_present_flag[15] 1\n"},
        {0x200, "\nRPSparams.strps.rps[1].DeltaPocS0[2]  -4\n"}};
    for (const auto& asked : lines) {
        const Printed printed;
        init->video.verbose = asked.first;
        DebugInit(init->video, init->sps, init->pps, init->rps);
        DebugEncode(asked.first, *slice, init->rps);
        // The comparison gives 1 or 0, which is also how often the line may appear.
        for (const auto& [bit, line] : lines)
            EXPECT_EQ(Printed::count(line), bit == asked.first) << line;
    }
}

} // namespace
