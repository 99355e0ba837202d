// The focus filters: the built-in ones, and those of the sensor's tuning.

#include "camera/common/services/CTuningParamService.h"
#include "camera/filters/FESTAT/pipe/common.h"

namespace {

constexpr auto bayer_luma = FEAF_SPACE_BAYER_Y, camera_luma = FEAF_SPACE_CAMERA_Y;

/// A set's words hold two coefficients each, the first in the low half.
template <std::size_t count>
std::array<std::int16_t, count> taps_at(const std::uint32_t* words) {
    // Copies exactly the bytes of the result, so the words must hold at least that many: 18 taps
    // need nine words, and 3 taps read one word and the low half of the next.
    std::array<std::int16_t, count> taps;
    std::memcpy(taps.data(), words, sizeof(taps));
    return taps;
}

/// The first that is meant for the gain, or else the very first.
template <typename Set>
std::uint8_t set_for_gain(const Set (&sets)[8], std::uint32_t gain) {
    // Both ends of a set's range belong to it. Where ranges overlap, the earlier set wins.
    const auto fits = [gain](const Set& it) {
        return gain >= it.lowestGain && gain <= it.highestGain;
    };
    // If no set fits, the search ends at index 8, which the remainder turns into 0.
    return static_cast<std::uint8_t>((std::ranges::find_if(sets, fits) - sets) % 8);
}

// Reads single bits of a tuning word; the index must lie between 0 and 31.
struct Bits {
    std::uint32_t word;
    bool operator[](int bit) const { return (word >> bit & 1) != 0; }
};

} // namespace

void StatsPipe::MetaDataProcessAFBayerYFilter() {
    // Read as three rows of three, the first kernel subtracts the left column from the right, and
    // the second is its transpose. The taps of each add up to 0, so an even area gives no
    // response.
    static constexpr std::int16_t smoothed[2][9] = {
        {-4916, 0, 4916, -16384, 0, 16384, -4916, 0, 4916},
        {-4916, -16384, -4916, 0, 0, 0, 4916, 16384, 4916}};
    for (const u16 filter : {0, 1}) {
        engine_.SetAF2DFilterCoef(bayer_luma, filter, smoothed[filter]);
        engine_.SetAF2DFilterCoef(camera_luma, filter, smoothed[filter]);
    }
}

void StatsPipe::MetaDataProcessConfigAFPlintorOverride() {
    // The seven taps that aren't listed are zero, and vertically just the middle row counts. With
    // the threshold of 0 below, this replaces whatever band pass was set before.
    static constexpr std::int16_t across[8] = {8192}, down[3] = {0, 1, 0};
    for (const u16 filter : {0, 1}) {
        engine_.SetAFYBPHorizCoeff(bayer_luma, filter, across);
        engine_.SetAFYBPVertCoeff(bayer_luma, filter, down);
        engine_.AFbayerYBPThdSet(filter, 0);
    }
}

// Loads the sensor's tuning in two steps: AFSwitchesSet for what doesn't depend on the gain, then
// AFFiltersSet for the coefficients, some of which are picked by gain.
void StatsPipe::MetaDataProcessConfigAFStats(const sMetaData& meta) {
    // Cleared before the first return, so that without tuning the header names set 0 and not a set
    // of an earlier frame.
    std::ranges::fill(header_.afFilterSet, 0);
    engine_.AFInSelSet(1);
    CSensorTuningParam* const tuning = CTuningParamService::OfSensor(meta.sensorId);
    if (tuning == nullptr) return;
    sAFStatsConfig* const pAfStatsConfigParams = tuning->GetAfStatsConfig();
    PELLUM_CHECK(ASSERT, pAfStatsConfigParams != 0);
    sAFStatsConfig& config = *pAfStatsConfigParams;

    AFSwitchesSet(config);
    engine_.AFbayerYCSCCoeffSet(config.bayer2Y);
    const u16 rawClip = festat::half_word(config.horizontalClip);
    engine_.AFHorzClipThresSet(rawClip, rawClip, rawClip);
    engine_.AFCamYFiltClipThresSet(festat::half_word(config.cameraYClip));
    engine_.AFBayerYFiltClipThresSet(festat::half_word(config.bayerYClip));
    engine_.AFLutMemAccess(config.lookup, 0, FESTAT_GAMMA_POINTS, true);
    engine_.AFLutEnable(true);

    // Starts at 0 so that, if the tuning supplies no cap, the frame's own gainCap decides below.
    unsigned int cap = 0;
    tuning->MaxGainCap(meta.configIndex, &cap);
    // The first factor is widened so that the whole product is formed in 64 bits. The shift takes
    // out two factors of 256: 512, 256 and 256 give 512.
    const std::uint64_t gain =
        std::uint64_t{meta.ae.gainAnalog} * meta.ae.gainSensor * meta.ae.gainDigi >> 16;
    // The gain is limited to the larger of the two caps while it still has 64 bits; narrowing
    // first could turn a huge gain into a small one.
    AFFiltersSet(config, static_cast<u32>(
                             std::min<std::uint64_t>(gain, std::max<u32>(cap, meta.ae.gainCap))));
}

// Unpacks the tuning's bit words into separate switches. The positions are the format of those
// words, so an argument must not be moved to another bit.
void StatsPipe::AFSwitchesSet(const sAFStatsConfig& config) {
    const Bits sum{config.sumModes}, threshold{config.thresholdModes}, on{config.enables};
    engine_.AFHorzFiltSumModeSet(0xFFFF, sum[0], sum[1], sum[2], sum[3]);
    for (u32 id = 0; id < FE_NUM_AF_WINDOWS; ++id) {
        engine_.AFBayerYSumModeSet(id, sum[4], sum[5]);
        engine_.AFCamYSumModeSet(id, sum[6], sum[7]);
        engine_.AFBayerY_FIRBP_HIIR_VIIR_SumModeSet(id, sum[12], sum[13], sum[14], sum[15]);
    }
    engine_.AFSumEnableSet(sum[8]);
    engine_.AFSum2EnableSet(sum[9]);
    engine_.AFCountValidPixEnableSet(sum[10]);
    engine_.AFCountCamYValidPixEnableSet(sum[11]);
    // The tiles take the same bits as the windows above, so that both sum in the same way. A
    // change to one group belongs in the other too.
    engine_.AFTileConfigHorizSumModeSet(sum[0], sum[1], sum[2], sum[3]);
    engine_.AFTileConfigBayerYSumModeSet(sum[4], sum[5], sum[12], sum[13], sum[14], sum[15]);
    engine_.AFTileConfigCamYSumModeSet(sum[6], sum[7]);
    engine_.AFTileCountValidPixEnableSet(sum[10]);
    engine_.AFTileCountCamYValidPixEnableSet(sum[11]);

    engine_.AFThdModeSet(threshold[0], threshold[1], threshold[2], threshold[3], threshold[4],
                         threshold[5]);
    engine_.AFHorzFiltEnableSet(on[4], on[5], on[6], on[7]);
    engine_.AFCamYFiltEnableSet(on[8], on[9]);
    engine_.AFBayerYFiltEnableSet(on[10], on[11]);
    engine_.AFBayerYBPFiltEnableSet(on[12], on[13]);
    engine_.AFBayerYHIIRFiltEnableSet(on[14]);
    engine_.AFBayerYVIIRFiltEnableSet(on[15]);
    engine_.AFFiltIIRBoundarySet(config.boundaryMode & 1);
    // One word holds two filters: bit 0 and bits 1 to 2 for the first, bit 16 and bits 17 to 18
    // for the second. For example, 0x00050003 gives 1, 1, 1 and 2.
    const u32 bandPass = config.bandPass;
    engine_.AFYBPConfigSet(bandPass & 1, bandPass >> 1 & 3, bandPass >> 16 & 1, bandPass >> 17 & 3);

    // The two bayer calls below share one word and take different bits of it, six each.
    const Bits camera{config.cameraYFunctions}, bayer{config.bayerYFunctions};
    engine_.AFCamYOutputFunctionSet(camera[0], camera[1], camera[4], camera[5]);
    engine_.AFBayerYOutputFunctionSet(bayer[0], bayer[1], bayer[4], bayer[8], bayer[9], bayer[12]);
    engine_.AFBayerY_FIRBP_VIIR_OutputFunctionSet(bayer[2], bayer[3], bayer[5], bayer[10],
                                                  bayer[11], bayer[13]);
}

void StatsPipe::AFFiltersSet(const sAFStatsConfig& config, u32 gain) {
    const u32* const horizontal = config.horizontal.coefficients;
    std::array<std::int16_t, 16> rows;
    // The set has four taps in its first two words. They are repeated for all four rows, since the
    // engine is handed sixteen; word 2 is the threshold that the rows share.
    for (std::size_t i = 0; i < rows.size(); ++i)
        rows[i] = taps_at<4>(horizontal)[i % 4];
    engine_.AFHorzFiltCoefSet(rows.data());
    engine_.AFHorzFiltThdSet(horizontal[2], horizontal[2], horizontal[2], horizontal[2]);

    const u32* const square = config.twoDimensional.coefficients;
    // The eighteen taps lie in nine words without a gap: filter 0 has taps 0 to 8 and filter 1 has
    // 9 to 17, so word 4 belongs to both. The array is a temporary that ends with the statement,
    // so the engine has to be done with the pointer when the call returns.
    for (const auto space : {bayer_luma, camera_luma})
        for (const u16 filter : {0, 1})
            engine_.SetAF2DFilterCoef(space, filter, &taps_at<18>(square)[9 * filter]);
    engine_.AFbayerYThdF0Set(square[9]);
    engine_.AFbayerYThdF1Set(square[9]);
    engine_.AFcamYThdF0Set(square[10]);
    engine_.AFcamYThdF1Set(square[10]);

    // One index serves both filters. It is chosen by the gain ranges of bandPassA alone, so the
    // sets of bandPassB have to be in the same order.
    const u8 band = header_.afFilterSet[2] = header_.afFilterSet[3] =
        set_for_gain(config.bandPassA, gain);
    for (const u16 filter : {0, 1}) {
        const u32* const words =
            (filter == 0 ? config.bandPassA : config.bandPassB)[band].coefficients;
        // Words 0 to 3 hold the horizontal taps, words 4 and 5 the vertical ones, and word 6 the
        // threshold.
        engine_.SetAFYBPHorizCoeff(bayer_luma, filter, taps_at<8>(words).data());
        engine_.SetAFYBPVertCoeff(bayer_luma, filter, taps_at<3>(words + 4).data());
        engine_.AFbayerYBPThdSet(filter, words[6]);
    }

    // As with the band pass, the ranges of the horizontal sets choose for the vertical sets as
    // well.
    const u8 iir = header_.afFilterSet[4] = header_.afFilterSet[5] =
        set_for_gain(config.horizontalIIR, gain);
    const u32 *const across = config.horizontalIIR[iir].coefficients, *const down =
                                                                          config.verticalIIR[iir]
                                                                              .coefficients;
    // Six taps fill words 0 to 2, which leaves word 3 for the threshold.
    engine_.AFHIIRCoeffSet(bayer_luma, 0, taps_at<6>(across).data());
    engine_.AFVIIRCoeffSet(bayer_luma, 0, taps_at<6>(down).data());
    engine_.AFhiirBayerYThdSet(across[3]);
    engine_.AFviirBayerYThdSet(down[3]);
}
