// The black level of each frame, and the curves that make an HDR sensor's pixels linear.

#include "camera/filters/IC/core/common.h"

#include "camera/filters/IC/algorithms/corrections.h"
#include "camera/filters/IC/algorithms/recorded_block.h"

// Sets the frame's black levels and the gain that goes with them, and copies both to currSetting,
// where HDRSlinCurveUpdate reads the average. With a level of 4096 and no adjustment or pedestal,
// the range is 61439 and the gain 237.
void CImageCaptureAbrin::ComputeBLC() {
    constexpr std::int64_t white = 65535, target = 0xDEFF00;
    if (IsReprocessing() || IsReplaying()) return;
    sMetaData& meta = *FrameSetting();
    const bool measures = blc.sensorBLCRead || blc.dynamicBLC;
    if (!measures) meta.blc = {}; // what was measured last would be subtracted for ever
    const std::int64_t level = measures ? BlackLevelMeasure(meta) : 0;
    const std::int64_t range = white - level - BlackLevelAdjustment() - blc.blcPedestal;
    meta.blc.gain = static_cast<u16>(range != 0 ? target / range : 0);
    currSetting->blc = meta.blc;
}

/// Answers the first colour's average.
std::int32_t CImageCaptureAbrin::BlackLevelMeasure(sMetaData& meta) {
    // Entry 4 of the levels, after the four colours, is the mono level.
    constexpr std::size_t all = 4;
    const int bits = static_cast<int>(RawPixelCountGet(SensorConfig().rawFormat));
    const bool whole = blc.sensorBLCRead;
    BlackLevelHistory::Levels &levels = blc.levels, &detail = blc.detail;
    // At high frame rates a read outlasts the frame. The next frame then takes the same levels, or
    // the task would never be free for a command, not even for a stop.
    if (!std::exchange(blc.readOverran, false)) {
        const u32 frame = clock.frameCount;
        // Cleared first, so that an entry the read doesn't fill is zero and not the last frame's.
        levels = detail = {};
        // With sensorBLCRead both kinds of level are asked for, otherwise just the one that
        // useMonoBLC selects.
        hSensor->ReadBlackLevel(levels.data(), detail.data(), whole || blc.useMonoBLC,
                                whole || !blc.useMonoBLC, whole);
        // A changed count means that a frame began during the read. If that happens each time,
        // every second call reads, and the history gets the same levels twice.
        blc.readOverran = clock.frameCount != frame;
    }
    blc.history.Add(levels, meta.ae.gainAnalog);
    auto* const host = HostBlock(pHostMetaDataBuf.get()).section<sCIspMetaDataSharedRawProc>();
    if (host != nullptr) {
        std::ranges::copy(levels, host->blackLevel);
        std::ranges::copy(detail, host->blackLevelDetail);
    }
    // Without dynamicBLC the averages are zero, and so is the level that ComputeBLC gets; the
    // measured values then appear in `latest`.
    const auto average = blc.dynamicBLC ? blc.history.Average(bits) : BlackLevelHistory::Levels{};
    const auto latest = BlackLevelHistory::Scaled(levels, bits);
    meta.blc = {};
    for (std::size_t colour = 0; colour < all; ++colour) {
        meta.blc.average[0][colour] = average[blc.useMonoBLC ? all : colour];
        meta.blc.latest[0][colour] = latest[blc.useMonoBLC ? all : colour];
    }
    if (host != nullptr) std::ranges::copy(meta.blc.average[0], host->blackAverage);
    return meta.blc.average[0][0];
}

int CImageCaptureAbrin::BlackLevelAdjustment() const {
    return hSensorTuning != nullptr ? hSensorTuning->BLCOffsetAdjustmentGet(currSetting) : 0;
}

void CImageCaptureAbrin::HDRSlinCurveUpdate(const sSensorHDRInfo& info) {
    constexpr u32 points = 257, interval = 256;
    sMetaData& meta = *currSetting;
    const u32 bits = RawPixelCountGet(SensorConfig().rawFormat), shift = 16 - bits;
    const u32 pedestal =
        static_cast<u16>(blc.hostBlackLevel != ic::none32 ? blc.hostBlackLevel : info.pedestal);
    // The pedestal is in the sensor's bits and the average in 16 bits: at 12 bits a pedestal of 64
    // counts as 1024. ComputeBLC must have filled in the average before.
    const std::int64_t total = (std::int64_t{pedestal} << shift) + meta.blc.average[0][0] +
                               (blc.dynamicBLC ? BlackLevelAdjustment() : 0);
    const auto offset = static_cast<u16>(std::clamp<std::int64_t>(total, interval, 0xFFFF));

    std::array<float, 2> gains;
    for (std::size_t range = 0; range < 2; ++range) {
        // Back in the sensor's bits, an offset of 1024 is 64 again. A knee of 1088 then gives 4096
        // / 1024 = 4, stored as 1024 in rangeExpansion. An end at or below black gets a gain of
        // zero, as the unsigned difference would be zero or wrap.
        const u32 end = range == 0 ? info.knee : info.maximum, black = offset >> shift;
        gains[range] =
            end > black ? static_cast<float>(1u << bits) / static_cast<float>(end - black) : 0;
        GenerateRangeExpansionCurve(meta.slin.curves[range], points, offset, gains[range]);
        meta.slin.rangeExpansion[range] = arch::saturate<u16>(gains[range] * 256);
    }
    meta.slin.knee = arch::saturate<u32>(gains[0] * static_cast<float>(info.maximum << shift));
    meta.slin.firstRangeEnd = info.knee;
    meta.blackLevel = offset;
    meta.blackLevelRangeGain = meta.ae.intermediateGain = ic::unity;
}
