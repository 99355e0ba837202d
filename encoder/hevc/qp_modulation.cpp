#include "encoder/hevc/qp_modulation.h"

#include "encoder/print.h"

#include <algorithm>

namespace {

/// In 1/1024 of the average variance.
constexpr std::uint32_t kLowFactors[] = {593, 365, 237, 161, 114, 84, 50};
constexpr std::uint32_t kHighFactors[] = {1889, 3756, 8124, 16257, 16257, 16257, 16257, 16257};

// Both by QP from -12 on.
// clang-format off
constexpr std::uint8_t kFlatQp[64] = {
     0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  1,  2,  3,
     4,  5,  6,  7,  8,  9, 10, 11, 12, 13, 14, 14, 15, 15, 16, 16,
    17, 17, 18, 18, 19, 19, 20, 20, 21, 21, 21, 21, 22, 22, 22, 22,
    22, 23, 23, 23, 23, 23, 24, 24, 24, 24, 24, 25, 25, 25, 25, 25};
constexpr std::uint8_t kChromaMappedQp[64] = {
     0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  1,  2,  3,
     4,  5,  6,  7,  8,  9, 10, 11, 12, 13, 14, 15, 15, 16, 17, 18,
    18, 19, 20, 21, 21, 22, 22, 23, 24, 24, 25, 25, 26, 26, 26, 27,
    27, 27, 28, 28, 28, 29, 29, 29, 29, 29, 30, 30, 30, 30, 30, 30};
/// By unpredictability, and by the share of macroblocks that ring.
constexpr std::uint8_t kDeRingingTargets[8][8] = {
    {2, 2, 2, 2, 2, 2, 2, 2}, {2, 2, 2, 2, 2, 2, 2, 2}, {2, 2, 2, 2, 2, 2, 3, 3},
    {2, 2, 2, 2, 2, 3, 4, 5}, {2, 2, 2, 2, 3, 4, 5, 6}, {2, 2, 2, 2, 3, 5, 6, 7},
    {2, 2, 2, 3, 4, 6, 7, 8}, {2, 2, 2, 3, 4, 6, 8, 9}};
// clang-format on

using Frame = HevcQpModulation::Frame;

std::int32_t onCurve(const std::uint8_t (&curve)[64], const Frame& frame) {
    return frame.qpBdOffset + curve[frame.qp + 12 - frame.qpBdOffset];
}

/// Which share of the visible macroblocks they are, from 0 to 1.
float share(std::uint32_t macroblocks, const Frame& frame) {
    const std::uint32_t all = frame.valid.macroblocks;
    return all ? static_cast<float>(std::min(macroblocks, all)) / static_cast<float>(all) : 0;
}

std::uint32_t percent(std::uint32_t macroblocks, const Frame& frame) {
    const std::uint32_t all = frame.valid.macroblocks;
    return all ? 100 * std::min(macroblocks, all) / all : 0;
}

/// (64^x - 1) / 63, which rises from 0 to 1 and does so late.
float lateRise(float x) {
    constexpr float log64 = 4.158883f;
    float sum = 0, term = 1;
    for (int k = 1; k <= 20; ++k)
        sum += term *= log64 * x / static_cast<float>(k);
    return x < 1 ? sum / 63 : 1;
}

} // namespace

QpLut HevcQpModulation::Thresholds(std::uint32_t avgVar, std::uint32_t lowCount,
                                   std::uint32_t highCount) {
    const auto scaled = [avgVar](std::uint32_t factor) {
        return static_cast<std::int32_t>((std::uint64_t{factor} * avgVar + 512) >> 10);
    };
    QpLut lut;
    std::ranges::fill(lut.listA, QpLut::noLower);
    std::ranges::fill(lut.listB, QpLut::noHigher);
    std::transform(kLowFactors, kLowFactors + lowCount, lut.listA, scaled);
    std::transform(kHighFactors, kHighFactors + highCount, lut.listB, scaled);
    return lut;
}

std::uint32_t HevcQpModulation::DeRingingStrength(std::int32_t qp) {
    return static_cast<std::uint32_t>(std::clamp(std::min(qp, 35 - qp), 0, 15));
}

HevcQpModulation::Choice HevcQpModulation::Choose(const Frame& frame) {
    Choice choice = {};
    choice.deRingingStrength = DeRingingStrength(frame.qp);
    nmb8x8 = frame.valid.widthIn8Pixels * frame.valid.heightIn8Pixels;
    if (frame.switches.enable_qp_mod) {
        ChooseThresholds(frame, choice);
        if (frame.switches.bFlatAreaLowQpEn) ChooseFlatArea(frame, choice);
        FollowUnpredictability(frame);
        ChooseDeRinging(frame, choice);
    }
    lowestOffset = frame.qpBdOffset ? -48 : -144;
    highestOffset = 16 * std::clamp(frame.qp - choice.initFlatAreaQP, 0, 5);
    return choice;
}

std::uint32_t HevcQpModulation::AverageVariance(const Frame& frame) {
    if (const std::uint32_t given = frame.picture.averageVariance; given != ~0u) {
        encoderDebug("prev_frame_sum_of_variance[EncCommParams.lookAheadPassRcIndex] %d avgVar %d "
                     "from driver\n",
                     previousVarianceSum, given);
        return given;
    }
    const std::uint32_t measured =
        frame.valid.macroblocks ? previousVarianceSum / frame.valid.macroblocks : 0;
    filteredVariance = frame.hasStatistics ? (measured + filteredVariance + 1) / 2 : 1000;
    encoderDebug("2 prev_frame_sum_of_variance[EncCommParams.lookAheadPassRcIndex] %d avgVar %d "
                 "from driver frame %d\n",
                 previousVarianceSum, filteredVariance, frame.picture.sFrameInfo.frameNumber);
    return filteredVariance;
}

void HevcQpModulation::ChooseThresholds(const Frame& frame, Choice& choice) {
    choice.avgVar = AverageVariance(frame);
    if (frame.hostThresholds) {
        choice.thresholds = *frame.hostThresholds;
        return;
    }
    const std::uint32_t steps = (std::min(choice.avgVar, 98u) + 7) / 14;
    choice.lowCount = frame.hasStatistics ? steps - std::min(steps, frame.dataRateLevel) : 4;
    choice.highCount = frame.hasStatistics ? 8 : 6;
    choice.thresholds = Thresholds(choice.avgVar, choice.lowCount, choice.highCount);
}

void HevcQpModulation::ChooseFlatArea(const Frame& frame, Choice& choice) const {
    const std::int32_t qp = frame.qp, previousQp = frame.hasStatistics ? frame.previousQp : qp;
    const auto level = static_cast<std::int32_t>(frame.dataRateLevel);
    const std::int32_t index = choice.flatIndex = static_cast<std::int32_t>(choice.lowCount) - 1;
    const std::int32_t lowVarianceQp = std::max(qp - index - 1, 0);

    std::int32_t flatQp = onCurve(kFlatQp, frame);
    flatQp += (qp - flatQp) * level / 7;
    if (frame.switches.bExtremeLumaQPModEn) choice.flatMbMinQp = flatQp;
    choice.initFlatAreaQP = std::min(frame.isIntra ? previousQp : flatQp, lowVarianceQp);
    choice.varianceOffset = varianceOffset / 16;
    if (varianceOffset < -15) choice.varianceOffset = choice.varianceOffset * (7 - level) / 7;

    if (frame.hasStatistics) {
        const float flat = share(statistics.flat, frame);
        const float mixed =
            static_cast<float>(previousQp) + lateRise(flat) * static_cast<float>(qp - previousQp);
        choice.zeroVarianceQP = std::min(static_cast<std::int32_t>(mixed), lowVarianceQp);
        choice.zeroVarianceClass = flat < 0.125f ? 0 : flat < 0.25f ? 1 : 2;
    }

    choice.flatQpGap = qp - choice.initFlatAreaQP - index;
    choice.isFlat = index > 0 && choice.flatQpGap != 0;
    if (index >= 0) {
        const std::int32_t low = choice.lowThresholdAtFlatIndex = choice.thresholds.listA[index];
        const bool isRare = percent(statistics.LowVarMBCount, frame) < 31;
        choice.flatThreshold = std::max(low, 0) - (low > 12 && choice.isFlat && isRare ? 12 : 3);
    }
    encoderDebug("flatAreaDebug: F %d initFlatAreaQP %d zeroVarianceQP %d flatMbMinQp %d\n",
                 frame.picture.sFrameInfo.frameNumber, choice.initFlatAreaQP, choice.zeroVarianceQP,
                 choice.flatMbMinQp);
}

/// The intra blocks of an I frame tell nothing.
void HevcQpModulation::FollowUnpredictability(const Frame& frame) {
    const std::uint32_t number = frame.picture.sFrameInfo.frameNumber;
    if (!frame.hasStatistics) {
        unpredictability = 100;
    } else if (!wasIntra) {
        const std::uint32_t interBlocks =
            nmb8x8 > frame.intraBlocks ? nmb8x8 - frame.intraBlocks : 1;
        const auto current = static_cast<std::uint32_t>(
            std::min<std::uint64_t>(1000, std::uint64_t{nmb8x8 / interBlocks} * frame.complexity));
        unpredictability = current / 2 + unpredictability / 2;
        encoderDebug("DeRingingLowVar F %d: nmb8x8 %d current_complexity %d num_intra_blocks %d\n",
                     number, nmb8x8, frame.complexity, frame.intraBlocks);
        encoderDebug("DeRingingLowVar F %d: currUnpredictability %d unpredictability %d\n", number,
                     current, unpredictability);
    }
    wasIntra = frame.isIntra;
}

void HevcQpModulation::ChooseDeRinging(const Frame& frame, Choice& choice) {
    if (!frame.hasStatistics) deRingingLevel = 9;
    const std::uint32_t row = UnpredictabilityRow();
    const std::uint32_t deRinged = percent(statistics.DeRingingMBCount, frame);
    if (static_cast<float>(deRinged) * share(statistics.ringing, frame) >= 4)
        deRingingLevel = std::clamp(deRingingLevel + 1, 9.f, 12.f);
    else if (deRingingLevel <= 9)
        deRingingLevel =
            0.75f * deRingingLevel + 0.25f * kDeRingingTargets[row][std::min(deRinged / 5, 7u)];
    else
        deRingingLevel -= 0.25f;
    choice.deRingingLevel = static_cast<std::uint32_t>(deRingingLevel + 0.5f);

    // Many blocks of low variance in an unpredictable scene would cost too much.
    const std::uint32_t lowVariance = percent(statistics.LowVarMBCount, frame);
    if (lowVariance < 40 && frame.switches.lvQPMod)
        choice.lowVarianceFactor = 15 - std::max(row + lowVariance / 5, 7u);
    choice.flatQpGap = choice.flatQpGap * static_cast<std::int32_t>(choice.lowVarianceFactor) >> 3;
    const float candidates = share(statistics.lowVarianceCandidates, frame);
    choice.unpredictabilityClass = candidates >= 0.75f ? 3 : candidates >= 0.5f ? 2 : 0;
    choice.chromaMappedQp = onCurve(kChromaMappedQp, frame);
    encoderDebug("DeRingingLowVar F %d: DeRingingMBCount %d level %d LowVarMBCount %d (%d) factor "
                 "%d\n",
                 frame.picture.sFrameInfo.frameNumber, statistics.DeRingingMBCount,
                 choice.deRingingLevel, statistics.LowVarMBCount, statistics.lowVarianceBalance,
                 choice.lowVarianceFactor);
}

void HevcQpModulation::Observe(const BlockStatistics& counted, std::uint32_t varianceSum,
                               bool isFirst) {
    previousVarianceSum = varianceSum;
    const BlockStatistics before = statistics;
    statistics = counted;
    if (!isFirst) {
        statistics.LowVarMBCount = counted.LowVarMBCount / 2 + before.LowVarMBCount / 2;
        statistics.lowVarianceBalance =
            counted.lowVarianceBalance / 2 + (before.lowVarianceBalance >> 1);
        statistics.DeRingingMBCount = counted.DeRingingMBCount / 2 + before.DeRingingMBCount / 2;
        statistics.ringing = counted.ringing / 2 + before.ringing / 2;
    }

    // The offset moves until about four in five flat blocks have a residual.
    const std::uint64_t flat = counted.flatBlocks;
    if (!isFirst && (nmb8x8 == 0 || flat * 400 / nmb8x8 <= 2))
        varianceOffset = 0;
    else if (counted.flatWithResidual < flat * 75 / 100)
        varianceOffset -= 4;
    else if (counted.flatWithResidual > flat * 85 / 100)
        varianceOffset += 4;
    varianceOffset = std::clamp(varianceOffset, lowestOffset, highestOffset);
}
