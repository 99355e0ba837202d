/*
 * Steers from frame to frame how far the QP of flat macroblocks goes down. InitFlatMbLowQPParams
 * resets the state and derives the limits from the bits for each sample. Lowering then gives the
 * words for a frame at its start, and Adapt moves FlatAreasDeltaQP by that frame's results.
 * Lowering also reads the figures that the last Adapt kept, so the two have to alternate in coding
 * order.
 */
#include "encoder/avc/flat_areas.h"

#include "encoder/print.h"

#include <algorithm>

void FlatAreas::InitFlatMbLowQPParams(const MIREL_FW_RC_PARAMS& rc, const Picture& picture,
                                      std::int32_t step) {
    *this = {};
    macroblocks = picture.macroblocks;
    FlatAreasDeltaQP = step;
    if (!rc.bFlatAreaLowQpEn) return;

    constexpr double samplesPerPixel[] = {1, 1.5, 2, 3};
    const std::uint32_t frameRate = rc.FrameRate();
    // 8160 macroblocks in 4:2:0 at 30 frames and 12 Mbit/s give 0.128, which switches it on with a
    // threshold near 12.2 and limits of 14 and 17. At 10 Mbit/s 0.106 leaves it off.
    const double bpp = rc.ui32Bitrate / (samplesPerPixel[std::min(picture.chroma_format_idc, 3u)] *
                                         256 * macroblocks * frameRate);
    encoderDebug("lumo_debug: bpp=%.4f, bitrate=%d, framerate=%d,", bpp, rc.ui32Bitrate, frameRate);
    isOn = bpp >= 0.11;
    avgQpDevThreshold = !isOn ? 6 : bpp < 0.15 ? (bpp - 0.11) / 0.04 * 3.2 + 10.8 : 16;
    maxFlatDeltaQpIntra = !isOn ? 16 : bpp < 0.15 ? 14 : 13;
    maxFlatDeltaQpInter = maxFlatDeltaQpIntra + 3;
}

bool FlatAreas::AreCheap() const {
    // Multiplied out, so no count of 0 is divided by. Without flat macroblocks the result is
    // false.
    return last.FlatMBBits * 1.1 * macroblocks < static_cast<double>(last.FlatMBCount) * last.bits;
}

avc_block::FlatAreaWords FlatAreas::Lowering(const QpLut& lut, std::int32_t qp,
                                             std::int32_t previousQp, bool isIntra) {
    // Cheap flat areas keep their QP when the frame's moves.
    if (decFlatAreasDeltaQP == 0 && AreCheap())
        FlatAreasDeltaQP = std::max(FlatAreasDeltaQP + qp - previousQp, 0);

    // Counts the entries ahead of the first negative one. With 30 of them a QP of 40 is lowered by
    // 10, if the limit allows. A count of 0 still reads entry 0.
    const auto steps = static_cast<std::int32_t>(
        std::ranges::find_if(lut.listA, [](std::int32_t entry) { return entry < 0; }) - lut.listA);
    const std::int32_t lastStep = std::max(steps - 1, 0);
    const std::int32_t lowering =
        std::clamp(qp - steps, 0, isIntra ? maxFlatDeltaQpIntra : maxFlatDeltaQpInter);
    return {.lowering = static_cast<std::uint32_t>(lowering),
            .FlatAreasDeltaQP = static_cast<std::uint32_t>(FlatAreasDeltaQP),
            .threshold = lut.listA[lastStep],
            .lowerThreshold = lut.listA[lastStep] - 3,
            .isLimited = qp - lowering != lastStep && lastStep > 0};
}

/// By how much the macroblocks' QPs lie too far below the frames'.
std::int32_t FlatAreas::Decrease(double avgDeltaQps) const {
    if (avgDeltaQps <= avgQpDevThreshold) return 0;
    const double excess = (avgDeltaQps - avgQpDevThreshold) * 100 / avgQpDevThreshold;
    // A threshold under 10.8 answers any excess with at least 1; the higher ones tolerate the
    // first 10 percent.
    if (avgQpDevThreshold < 10.8) return excess > 40 ? 4 : excess > 20 ? 2 : 1;
    return excess > 30 ? 4 : excess > 20 ? 2 : excess > 10 ? 1 : 0;
}

void FlatAreas::Adapt(const Frame& frame) {
    last = frame;
    if (frame.number == 0) frames = 0;
    // A ring of the last three frames. A frame QP of 30 over macroblocks that average 28 adds 2
    // for each macroblock.
    deltaQpSums[frames++ % 3] = static_cast<double>(macroblocks) * frame.qp - frame.qpSum;
    if (frames == 1) countThreshold = 0.9 * frame.FlatMBCount;
    if (frames < 3) return;

    const double avgDeltaQps = (deltaQpSums[0] + deltaQpSums[1] + deltaQpSums[2]) / 3 / macroblocks;
    decFlatAreasDeltaQP = Decrease(avgDeltaQps);
    std::int32_t change = -decFlatAreasDeltaQP;
    if (change == 0) {
        // Each doubling passed adds one step: with a countThreshold of 900, 4000 cheap flat
        // macroblocks exceed 900, 1800 and 3600 and add 3. Fewer than 450 take one away.
        if (AreCheap())
            for (const double times : {1, 2, 4, 8})
                change += frame.FlatMBCount > times * countThreshold;
        change -= frame.FlatMBCount < countThreshold / 2;
    }
    FlatAreasDeltaQP = std::max(FlatAreasDeltaQP + change, 0);
    encoderDebug("flatAreaDebug PipeDone: F %d FlatMBCount %d FlatMBBits %d avgDeltaQps %.2f "
                 "decFlatAreasDeltaQP %d FlatAreasDeltaQP %d\n",
                 frame.number, frame.FlatMBCount, frame.FlatMBBits, avgDeltaQps,
                 decFlatAreasDeltaQP, FlatAreasDeltaQP);
}
