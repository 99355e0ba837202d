// The device's motion, from the motion service to the stabiliser.

#include "arch/saturate.h"
#include "camera/common/services/CMotionService.h"
#include "camera/drivers/VIS/CVisCtrlDrv.h"
#include "camera/drivers/VIS/frame_times.h"
#include "pellum/link/CEnvironment.h"
#include "pellum/objects/CLogger.h"

#include <cmath>

namespace {

// The squared length must be within 0.01 of 1. An all-zero record fails, and so does one with a
// component that isn't a number.
bool is_rotation(const _sQuaternion& q) {
    return std::fabs(q.w * q.w + q.x * q.x + q.y * q.y + q.z * q.z - 1) < 0.01;
}

} // namespace

/// By the host's pairing of both clocks, or without one by the time of the sample's arrival.
double CVisCtrlDrv::SampleTime(const sMotionDataMeta& sample, bool log) const {
    const double arrived = seconds_of(sample.ispTimeStamp);
    const auto pair = CEnvironment::instance->clockPairs.Latest();
    if (!pair) {
        PELLUM_MESSAGE(debugLevel_, "Unavailable sync Sample ts is %f local Ts is %f\n", arrived,
                       seconds_of(IspTimeCodeGet()));
        return arrived;
    }
    // A sample may be older than the pair.
    const auto since = static_cast<std::int64_t>(sample.zephTime - pair->first);
    // The difference is signed: a sample 2000 µs older than the pair gives -0.002 s, where an
    // unsigned one would wrap to a time far ahead.
    const double time = seconds_of(pair->second) + static_cast<double>(since) / 1e6;
    if (log)
        PELLUM_MESSAGE(
            debugLevel_,
            arrived <= time ? "Wrong Sample ts %f localTs %f (isp %f umbel %f motion %f)"
                            : "Correct Sample ts %f localTs %f (isp %f umbel %f motion %f)",
            time, arrived, seconds_of(pair->second), pair->first / 1e6, sample.zephTime / 1e6);
    return time;
}

/// At a high frame rate the last samples of a frame come after it. The wait has an end.
void CVisCtrlDrv::MotionAwait(const CMotionService& motion, const sMetaData& meta, const Job& job) {
    constexpr double interval = 4.5; ///< ms between two samples, or a little less
    constexpr std::uint32_t longest = 10;
    constexpr double silence = 50; ///< ms: nothing comes in time, and frames that wait get lost
    std::uint64_t latest;
    // The rate has 8 fractional bits. Below 115 frames a second there is no wait at all.
    if (meta.frameRate < frames_a_second(115) || !motion.GetLatestIndex(latest)) return;
    const sMotionDataMeta* const pMotion = motion.GetRawMotionDataByIndex(latest);
    if (pMotion == nullptr) {
        PELLUM_WARNING(debugLevel_, "No pMotion data!!!\n");
        return;
    }
    const VisCrop crop = crop_of(meta);
    if (job.cropW == 0 || job.cropH == 0 || crop.rows == 0) return;

    // The middle of the readout, or its end.
    const double zoom = std::max(zoom_of(job), 0.01), readout = crop.readoutTime / 1000.0;
    // In milliseconds, and built up as the stabiliser does it later: the rows above the crop, the
    // rows that the zoom leaves out at the top, the 3 ms by which samples lag, and half the
    // exposure back. An exposure of 8000 µs takes off 4 ms. If the two calculations drift apart,
    // the wait ends at the wrong sample.
    const double start = 1000 * seconds_of(meta.timestamp) + readout * crop.y / crop.rows +
                         (1 - 1 / zoom) * readout * 0.5 + 3 - meta.ae.integrationTimeUs / 2000.0;
    const double part = is_above_120(meta.frameRate) ? 0.5 : 1;
    const double captured = start + part * readout / zoom;
    // Positive while the newest sample is older than the moment the frame needs.
    const double late = captured - 1000 * SampleTime(*pMotion, false);
    if (late > silence) return;
    if (!(late >= 0)) {
        PELLUM_MESSAGE(debugLevel_, "Has motion data, no need to wait\n");
        return;
    }
    const auto samples = arch::saturate<std::uint32_t>(late / interval);
    const std::uint64_t wanted = latest + samples + 1;
    // 2 ms late means no whole interval, so it sleeps 5 - 2 = 3 ms. 10 ms late means two intervals
    // and (2 + 1) * 5 = 15 ms, which the next line cuts to 10.
    std::uint32_t sleep =
        samples == 0 ? 5 - static_cast<std::uint32_t>(late) : (std::min(samples, longest) + 1) * 5;
    sleep = std::min(sleep, longest);
    PELLUM_MESSAGE(debugLevel_, samples == 0 ? "<=: diff %f sample %d\n" : ">: diff %f sample %d\n",
                   late, samples + 1);
    ISP_delay(0, static_cast<std::int32_t>(sleep));
    // Polls by the millisecond until the wanted sample is there. `sleep` counts along, so that the
    // whole wait stays within `longest`; a first sleep of 10 ms leaves no rounds.
    constexpr int rounds = 5;
    for (int round = 0;
         round < rounds && sleep < longest && motion.GetLatestIndex(latest) && latest < wanted;
         ++round, ++sleep)
        ISP_delay(0, 1);
    maxWaitMs = std::max(maxWaitMs, sleep);
    PELLUM_MESSAGE(debugLevel_, "[%d]: currCapTs %f motionTs %f diff %f sample %d maxDiff %f\n",
                   channel, captured, captured - late, late, samples + 1, 1.0 * maxWaitMs);
}

/// What has come since the last frame. The first one begins before its exposure.
void CVisCtrlDrv::MotionRead(const CMotionService& motion, const sMetaData& meta) {
    std::uint64_t latest;
    if (!motion.GetLatestIndex(latest)) return;
    // One sample less than the ring holds, and never below index 0.
    const std::uint64_t end = latest + 1,
                        oldest = end - std::min<std::uint64_t>(end, samples_.size() - 1);
    // The service's count starts anew with the hub's link.
    if (nextMotionIndex && *nextMotionIndex > end) nextMotionIndex.reset();
    // Walks back to the last sample before the exposure, with 6 ms to spare: an exposure of 10 ms
    // needs one from 16 ms before the timestamp. It also stops at a sample that the service no
    // longer has.
    if (!nextMotionIndex) {
        const double needed = seconds_of(meta.timestamp) - (meta.ae.integrationTimeUs + 6000) / 1e6;
        std::uint64_t first = latest;
        for (; first > oldest; --first)
            if (const sMotionDataMeta* const sample = motion.GetRawMotionDataByIndex(first);
                sample == nullptr || SampleTime(*sample, false) < needed)
                break;
        nextMotionIndex = first;
    }
    const std::uint64_t before = rawSampleNbrWr;
    // If more came than the ring holds, the oldest are passed over. Missing or broken samples
    // aren't counted in `rawSampleNbrWr`, so the ring has no holes.
    for (std::uint64_t i = std::max(*nextMotionIndex, oldest); i < end; ++i)
        if (const sMotionDataMeta* const sample = motion.GetRawMotionDataByIndex(i);
            sample != nullptr && is_rotation(sample->attitude))
            samples_[rawSampleNbrWr++ % samples_.size()] = {
                sGyroSample::of(sample->attitude, SampleTime(*sample, true)), sample->gravity.z};
    // Moves past skipped samples too; they aren't tried again.
    nextMotionIndex = end;
    PELLUM_MESSAGE(debugLevel_, "motionCount %d rawSampleNbrWr %d rawSampleNbrRd %d\n",
                   static_cast<int>(rawSampleNbrWr - before), static_cast<int>(rawSampleNbrWr),
                   static_cast<int>(OldestSample()));
}

// A count, not a slot; readers take it modulo the ring's size. After three samples it is 0, and
// later it stays size - 1 behind the write count.
std::uint64_t CVisCtrlDrv::OldestSample() const {
    return rawSampleNbrWr - std::min<std::uint64_t>(rawSampleNbrWr, samples_.size() - 1);
}

// Averages over half a second to each side of the time, so that a shake doesn't pass for gravity.
// Without samples the answer is 0 rather than a division by 0.
float CVisCtrlDrv::MeanGravityZ(double time) const {
    constexpr double window = 0.5; ///< seconds
    float sum = 0;
    int count = 0;
    for (std::uint64_t i = OldestSample(); i < rawSampleNbrWr; ++i)
        if (const Sample& it = samples_[i % samples_.size()];
            std::fabs(it.motion.time - time) < window)
            sum += it.gravityZ, ++count;
    PELLUM_MESSAGE(debugLevel_, "acclerationZ %f count %d zSum %f\n",
                   count != 0 ? sum / static_cast<float>(count) : 0, count, sum);
    return count != 0 ? sum / static_cast<float>(count) : 0;
}

// Hands over each sample once, in order of time, which the core's ring relies on. Those
// overwritten since the last call are left out, so at most size - 1 are copied. MotionRead has to
// run first for the frame's own samples to be among them.
void CVisCtrlDrv::GyroFeed() {
    metaIn.gyroSampleCount = 0;
    for (std::uint64_t i = std::max(rawSampleNbrVISIn, OldestSample()); i < rawSampleNbrWr; ++i)
        metaIn.gyroSample[metaIn.gyroSampleCount++] = samples_[i % samples_.size()].motion;
    rawSampleNbrVISIn = rawSampleNbrWr;
    PELLUM_MESSAGE(debugLevel_, "Feed Gyro Data From the Motion Capture to VIS Core : %d \n",
                   metaIn.gyroSampleCount);
}
