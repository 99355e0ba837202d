// The frame's gains, on the way to each kind of statistics.

#include "camera/filters/FESTAT/pipe/colour_gains.h"
#include "camera/filters/FESTAT/pipe/common.h"
#include "camera/records/host/sections.h"

namespace {

// Spreads a frame's gains over the stages that feed the statistics. MetaDataProcess is the way in:
// it sets the colour path, then the focus filters, and at last the black level with the frame's
// own average. Matrices and taps are multiplied from the copies that the pipe keeps without gains,
// never from what the engine holds, so gains don't pile up from frame to frame. A pedestal is
// added early and taken out again by the offsets of the later matrices. Frames that were corrected
// before they came back get neutral gains and skip the stages already applied.
constexpr std::int32_t without_pedestal[3] = {-festat::pedestal, -festat::pedestal,
                                              -festat::pedestal};
constexpr std::int32_t no_offsets[3] = {};
constexpr eColorChannel all_colours[] = {COLOR_CHANNEL_R, COLOR_CHANNEL_B, COLOR_CHANNEL_GR,
                                         COLOR_CHANNEL_GB};

/// A coefficient has 16 bits; one that would be larger must not change its sign.
std::int16_t gained(std::int64_t coefficient, std::int64_t gain, int fraction_bits) {
    // The product is formed in 64 bits and then limited. With 14 fraction bits a gain of 0x6000
    // turns 256 into 384, while 0x8000 would turn 30000 into 60000, which becomes 32767.
    return static_cast<std::int16_t>(
        std::clamp<std::int64_t>(coefficient * gain >> fraction_bits, INT16_MIN, INT16_MAX));
}

} // namespace

void StatsPipe::MetaDataProcess(sMetaData& meta, const HostBlock& host, bool borrowed) {
    ColourPathSet(meta, host, borrowed);
    // With new focus settings ColourPathSet has returned before its taps and weights, so that
    // these calls alone set them.
    if (meta.af.newStats[0]) {
        MetaDataProcessConfigAFStats(meta);
        if (meta.af.plintor) MetaDataProcessConfigAFPlintorOverride();
    } else {
        engine_.AFInSelSet(0);
        engine_.AFLutEnable(false);
    }
    // Replaces the offsets that BLCConfig has programmed, now with the frame's average added. They
    // are negative numbers in 17 bits: a sum of 64 is written as 0x1FFC0.
    for (const eColorChannel color : all_colours)
        engine_.StageOffsetsSet(StatsEngine::GainStage::BLC, color,
                                -(black_[color] + meta.blc.average[0][color]) & 0x1FFFF,
                                -blackOut_[color] & 0x1FFFF);
}

void StatsPipe::ColourPathSet(sMetaData& meta, const HostBlock& host, bool borrowed) {
    constexpr u32 AE_GAIN_FRACTIONAL_BITS = 8, unit_colour_gain = 0x4000;
    const sMetaData* const pMetaData = &meta;
    const auto digital = festat::DigitalGain::of(meta.ae.gainDigi);
    // The part of the digital gain that the stage doesn't take is noted in the metadata, with 8
    // fraction bits: 512 with a rest of 0x180 becomes 768. A borrowed frame is left alone, since
    // its own channel does this, and a second pass would multiply twice.
    if (!borrowed)
        meta.ae.intermediateGain = static_cast<u16>(meta.ae.intermediateGain * digital.rest >> 8);
    for (const eColorChannel color : all_colours) {
        engine_.StageOffsetsSet(StatsEngine::GainStage::IBLC, color, 0, festat::pedestal);
        engine_.StageGainSet(StatsEngine::GainStage::IBLC, color, digital.stage);
    }

    // A frame that the host sends back may have been corrected already.
    const auto* const input = host.section<sCIspMetaDataSharedInput>();
    const bool corrected = meta.format.path == STREAMING_MODE_REPROCESS && input != nullptr &&
                           input->rawProcessed == 1;
    // Shading is switched off here but never on: for other frames ShadingProcess, which runs
    // earlier, has decided.
    if (corrected) engine_.StageEnable(FESTAT_LSC, false);
    engine_.StageEnable(FESTAT_BLC, takesBlackLevel_ && !corrected);
    const auto balance = [&](int colour) {
        return static_cast<std::int32_t>(
            festat::stretched(corrected ? 0x1000 : meta.wbGains[colour]));
    };
    // A diagonal matrix, which balances the colours without mixing them. It takes entries 0, 1 and
    // 3 of the frame's gains.
    const std::int32_t local[9] = {balance(0), 0, 0, 0, balance(1), 0, 0, 0, balance(3)};
    engine_.LocalStatCCMSet(local);
    engine_.LocalStatOffsetSet(without_pedestal, no_offsets);
    engine_.LTMCoeffAvgYSet(festat::luma_weights(meta.awb.ccm).data());

    const bool ownCurve = !corrected && (meta.slin.slinEnable || meta.slin.performStatsBLCInSlin);
    const bool linearises = !borrowed && ownCurve;
    if (linearises)
        engine_.SLinMemAccess(FESTATS_CHANNEL_ALL, meta.slin.curves[0], 0, FESTAT_GAMMA_POINTS,
                              true);
    // Set for each frame, so that a curve from the frame before doesn't act on one that brings
    // none.
    engine_.SlinEnable(linearises);

    // The ratio has 8 fraction bits: 256, which is 1.0, is the least, and 1535 the greatest.
    PELLUM_CHECK(ASSERT, pMetaData->ae.ev0Ratio >= (1 << AE_GAIN_FRACTIONAL_BITS));
    PELLUM_CHECK(ASSERT, pMetaData->ae.ev0Ratio < (6 << AE_GAIN_FRACTIONAL_BITS));
    // A frame that the host sends back may bring none.
    const auto calibration = [&](int colour) -> u32 {
        const u32 gain = meta.awb.colorCalGain[colour];
        return corrected || gain == 0 ? unit_colour_gain : gain;
    };
    const auto gains = festat::ColourGains::of(corrected ? 0x2000 : meta.statGain, meta.ae.ev0Ratio,
                                               digital.rest, calibration(0), calibration(1));
    const auto [red, green, blue] = gains.rgb;
    PELLUM_MESSAGE(DbgLevelGet(), "adjustGain=%d %d %d maxGain=%d maxGainCap=%d", red, green, blue,
                   gains.largest, gains.cap);

    std::int16_t ccm[9], csc2[9];
    // The colour gain depends on the column, so it acts on what enters the matrix: a green gain of
    // 0x2000 halves entries 1, 4 and 7. The second matrix has one gain for all its entries.
    for (int i = 0; i < 9; ++i) {
        ccm[i] = gained(ccm_[i], gains.rgb[i % 3], 14);
        csc2[i] = gained(csc2_[i], gains.luma, 8);
    }
    engine_.CCMCoefficientsSet(ccm);
    engine_.CCMOffsetSet(without_pedestal, no_offsets);
    engine_.csc2CoefficientsSet(csc2);
    engine_.CSC2OffsetSet(without_pedestal, no_offsets);
    // Only the raw colours have passed no matrix.
    constexpr std::int32_t one = unit_colour_gain, raw = festat::stretched(one),
                           down = -festat::pedestal;
    // Row 0 holds the raw colours, which still carry the pedestal. The other five rows are zero,
    // as a matrix has removed it there.
    static constexpr std::int32_t sum_offsets[6][3] = {{down, down, down}};
    static constexpr std::int32_t sum_gains[6][3] = {{raw, raw, raw}, {one, one, one},
                                                     {one, one, one}, {one, one, one},
                                                     {one, one, one}, {one, one, one}};
    engine_.AWBAEStatsDBOffsetSet(sum_offsets);
    engine_.AWBAEStatsDBGainSet(sum_gains);

    if (meta.af.newStats[0]) return;
    // Four taps belong to each entry: 0 to 3 are green, 4 to 7 red, 8 to 11 blue and 12 to 15
    // green again.
    const u32 by_channel[] = {green, red, blue, green};
    std::int16_t taps[16], weights[3];
    for (int i = 0; i < 16; ++i)
        taps[i] = gained(horizontalTaps_[i], by_channel[i / 4], 14);
    for (int i = 0; i < 3; ++i)
        weights[i] = gained(bayerLuma_[i], gains.rgb[i] / 2, 14);
    engine_.AFHorzFiltCoefSet(taps);
    engine_.AFbayerYCSCCoeffSet(weights);
    MetaDataProcessAFBayerYFilter();
}
