/*
 * Checks mode decision tables, quantiser registers and the parameter dump of H.264 against known
 * numbers. The table test builds twice with different switches and compares which candidates
 * remain. The register test gathers address and value pairs from several setters in one map, which
 * also shows whether they collide. The dump test counts printed lines for single bits of the
 * verbosity and then searches the captured text.
 */
#include "encoder/avc/mode_decision_tables.h"
#include "encoder/avc/parameter_dump.h"
#include "encoder/avc/quantiser_registers.h"
#include "encoder/test/printed.h"

#include <algorithm>
#include <cmath>
#include <gtest/gtest.h>
#include <map>
#include <memory>

using Tables = H264ModeDecisionTables;

TEST(ModeDecisionTables, enableWhatTheSessionAllows) {
    const Printed printed;
    auto tables = std::make_unique<Tables>();
    const auto enabled = [&](Tables::PipeMode mode, std::uint32_t row) {
        std::uint32_t mask = 0;
        // Packs bit 0 of a row's candidate words into one number, word n at bit n, so 0x1C001FF
        // stands for words 0 to 8 and 22 to 24.
        for (std::uint32_t word = 0; word < Tables::kCandidates; ++word)
            mask |= (tables->candidates[mode][row][word] & 1) << word;
        return mask;
    };

    tables->SetDefaultParameters();
    tables->build({.MD_IntraOffset = 0x1234});
    EXPECT_EQ(enabled(Tables::I, 17), 0x1u);
    EXPECT_EQ(enabled(Tables::P, 17), 0x1C001FFu);
    EXPECT_EQ(enabled(Tables::B, 17), 0x1FFFFFFu);
    EXPECT_EQ(tables->perQp[51][0], 0x2340u);
    EXPECT_EQ(tables->perQp[51][1], 0x1000000u);
    EXPECT_EQ(tables->candidates[Tables::I][0][5], 0x1000000u);

    tables->SetDefaultParameters();
    tables->build({.restrictMotionVectors = 1,
                   .disable_skip_mode = 1,
                   .disable_intra_mode = 1,
                   .enable_IPCM_in_IntraSlice = 1});
    EXPECT_EQ(enabled(Tables::P, 5), 0x1C0003Cu);
    // Of the 25 B candidates, row 17 loses words 0 and 1. Row 5 also loses 6 to 8, 13 to 15 and 19
    // to 21, so the effect of the switches depends on the row.
    EXPECT_EQ(enabled(Tables::B, 5), 0x1C71E3Cu);
    EXPECT_EQ(enabled(Tables::B, 17), 0x1FFFFFCu);
    EXPECT_EQ(std::ranges::count(tables->intraEnable[0], 0u), 3);
    EXPECT_EQ(std::ranges::count(tables->intraEnable[1], 1u), 3);
    // 52 is the number of H.264 QPs, 0 to 51.
    EXPECT_EQ(printed.count("Disabling Intra Modes!!!!!!!!!!!!!\n"), 52);
}

TEST(QuantiserRegisters, holdCostsOffsetsAndScales) {
    // The value doubles every 6 steps from 1 at QP 12 and is rounded to the nearest whole number:
    // QP 51 gives 2 to the power of 6.5, about 90.51, and so 91.
    for (std::uint32_t qp = 12; qp <= 51; ++qp)
        EXPECT_EQ(nQuant(qp), std::uint32_t(std::floor(std::exp2((qp - 12) / 6.0) + 0.5))) << qp;
    EXPECT_EQ(nQuant(0), 1u);

    auto registers = std::make_unique<H264QuantiserRegisters>();
    std::map<std::uint32_t, std::uint32_t> written;
    const auto collect = [&](const auto& writes) {
        // emplace() refuses an address that is already in the map, so a second write to the same
        // register fails the test.
        for (const auto& [address, value] : writes)
            EXPECT_TRUE(written.emplace(address, value).second) << std::hex << address;
    };
    auto sps = std::make_unique<H264_SEQUENCE_HEADER_PARAMS>();
    std::ranges::fill(sps->ScalingList4x4[0], std::int16_t(16));
    sps->ScalingList4x4[3][1] = 20; // the second in scan order: x 1, y 0
    registers->InitCoeffCancelCostRegs(cancellation(0, 0xFFFF, 1, false));
    registers->SetRoundingOffsetRegs(3);
    registers->InitScalingListRegs(*sps);
    collect(registers->coefficientCancellation);
    collect(registers->roundingI);
    collect(registers->scaling4x4);
    collect(registers->scaling8x8); // no two lists share a register

    EXPECT_EQ(written[0x128A334], 0x40001u);
    EXPECT_EQ(written[0x12AA5D4], 0x50001u);
    EXPECT_EQ(written[0x124A248], 3u);
    EXPECT_EQ(written[0x12AA5D8 + 4 * 5], 1u);
    EXPECT_EQ(written[0x128A38C + 4 * 23], 1u);
    EXPECT_EQ(written[0x128A38C + 4 * 24], 0u);
    // The lower half holds the scale and the upper half 65536 divided by it, cut to a whole
    // number: 16 gives 4096 and 20 gives 3276.
    EXPECT_EQ(written[0x124A100], 16u | 4096u << 16);
    EXPECT_EQ(written[0x128A0B4 + 0x40 + 16], 20u | 3276u << 16);
    EXPECT_EQ(registers->roundingI[0].value, 682u << 16 | 682);
    EXPECT_EQ(registers->roundingI[4].value, 853u << 16 | 682);
    EXPECT_EQ(registers->roundingOthers[4].value, 819u << 16 | 342);

    registers->SetRoundingOffsetRegs(7);
    for (std::size_t i = 0; i < 15; ++i) {
        // 0x3550400 is 853 in the upper half and 1024 in the lower.
        EXPECT_EQ(registers->roundingI[i].value, 0x3550400u);
        EXPECT_EQ(registers->roundingOthers[i].value, 0u);
    }
    const auto chosen = cancellation(1, 2, 0, false);
    EXPECT_TRUE(!chosen.luma && chosen.chroma && !chosen.dc);
    EXPECT_FALSE(cancellation(1, 2, 0, true).chroma);
}

TEST(ParameterDump, printsTheGroupsAskedFor) {
    H264DumpedSession session{};
    MIREL_VIDEO_PARAMS video{};
    video.ui32Height = 1088;
    auto sps = std::make_unique<H264_SEQUENCE_HEADER_PARAMS>();
    H264_PICTURE_HEADER_PARAMS pps{};
    sps->constraint_set_flag[5] = 1;
    sps->CropParams.frame_crop_bottom_offset = 4;
    pps.pic_init_qp_minus26 = -3;
    const auto lines = [&](std::uint32_t verbose) {
        const Printed printed;
        session.verbose = verbose;
        DebugInit(session, video, *sps, pps);
        return printed.count("\n");
    };
    EXPECT_EQ(lines(0), 0);
    EXPECT_EQ(lines(1 << 4), 9);
    // The text outlives the Printed object inside `lines`, so a search has to come after the dump
    // it is about and before the next one.
    EXPECT_NE(Printed::text().find("height: 1088\n"), std::string::npos);
    EXPECT_EQ(lines(1 << 3), 1 + 15 + 32 + 8 + 3);
    EXPECT_GT(lines(1 << 1), 80);
    for (const char* line :
         {"SPSparams.constraint_set5_flag 1\n", "SPSparams.CropParams.frame_crop_bottom_offset 4\n",
          "PPSParams.pic_init_qp_minus26 -3\n", "PPSParams.second_chroma_qp_index_offset[7] 0\n"})
        EXPECT_EQ(Printed::count(line), 1) << line;
}
