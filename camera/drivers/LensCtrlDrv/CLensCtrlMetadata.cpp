// What a frame's metadata says of the lens: each sample up to the frame's end, what they were like,
// and the words that other filters read.

#include "arch/saturate.h"
#include "camera/common/services/CLensService.h"
#include "camera/common/trace.h"
#include "camera/devices/CAutoFocusDevice.h"
#include "camera/drivers/LensCtrlDrv/CLensCtrlDrv.h"
#include "camera/drivers/LensCtrlDrv/motion_sample.h"
#include "camera/records/host/sections_3a.h"
#include "camera/records/metadata.h"
#include "camera/records/motion.h"
#include "pellum/objects/CLogger.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace {

using Input = sCIspMetaDataSharedInput;

enum eLensMotionStatus : std::uint32_t { calm = 1, unsure = 4, very_unsure = 8 };
enum eMotionState : std::uint16_t { learning = 1, uncertain = 4 };

/// The lens's words, which stand among others in the host's first section.
constexpr auto copy_words = [](Input& to, const Input& from) {
    // Copies the bytes, because some of the words are arrays and couldn't be assigned. Each has
    // the same type on both sides.
    const auto copy = [&](auto... word) {
        (std::memcpy(&(to.*word), &(from.*word), sizeof(to.*word)), ...);
    };
    // The one list for both UpdateHostMetaData and CopyHostMetaData: a word left out here reaches
    // the host by neither.
    copy(&Input::lensMotionStatus, &Input::lensOisStatus, &Input::oisMode,
         &Input::lensOisTrackingError, &Input::lensOisCoilCurrent, &Input::lensOisBoost,
         &Input::lensOisGravityOffset, &Input::lensApsPosition, &Input::lensApsMeans,
         &Input::lensApsTemperature, &Input::lensApsDdf, &Input::lensApsOpticalOffset,
         &Input::lensApsMode, &Input::sensorValue, &Input::lensOisMeanPosition,
         &Input::lensApsRunMode, &Input::lensApsZOffset, &Input::lensApsStatus,
         &Input::lensApsOLPosition, &Input::lensApsZOffsetA, &Input::lensApsAuxValue,
         &Input::lensApsRawMean, &Input::lensApsCalState, &Input::sensorValueValid);
};

// Motion samples carry their time in another field than the other logs. For them this overload is
// preferred to the template below, which lets count_until serve both.
std::uint64_t time_of(const sMotionSample& it) { return it.ispTimeStamp.value(); }
std::uint64_t time_of(const auto& it) { return it.timeCode.value(); }

/// How many samples of a log are no later than the time.
template <typename Entry, std::size_t capacity>
std::uint16_t count_until(const Entry (&entries)[capacity], std::uint16_t count,
                          std::uint64_t time) {
    // A binary search, so the log has to be in order of time. A sample exactly at the time still
    // belongs to the frame: of 10, 20 and 30, two are no later than 20.
    const auto* const end = std::partition_point(
        entries, entries + count, [&](const Entry& it) { return time_of(it) <= time; });
    return static_cast<std::uint16_t>(end - entries);
}

/// The host gets the first samples; the others move up.
template <typename Entry, std::size_t capacity>
void hand_over(Entry (&log)[capacity], std::uint16_t count, std::uint16_t done,
               Entry (&host)[capacity]) {
    // Works on the entries alone. The counts are the caller's to change afterwards, since the old
    // one is needed here.
    std::copy_n(log, done, host);
    std::copy(log + done, log + count, log);
}

template <typename Section>
void hand_over(Section& log, std::uint64_t time, Section& host) {
    // Samples later than the frame's end stay in the log, at its front, for the next frame.
    const std::uint16_t done = count_until(log.entries, log.count, time);
    hand_over(log.entries, log.count, done, host.entries);
    log.count -= done;
    host.count = done;
    host.version = Section::currentVersion;
}

template <typename Section>
void give(const HostBlock& host, const Section& stats) {
    // A host block without this section is passed over without an error.
    auto* const section = host.section<Section>();
    if (section == nullptr) return;
    *section = stats;
    // Set after the copy, because the stored stats carry version 0 and would overwrite it.
    section->version = Section::currentVersion;
}

template <typename Section>
void copy_section(const HostBlock& to, const HostBlock& from) {
    // Copies when both blocks have the section and leaves the target as it was otherwise.
    auto *const section = to.section<Section>(), *const other = from.section<Section>();
    if (section != nullptr && other != nullptr) std::memcpy(section, other, sizeof(Section));
}

/// Where up is: the axis along which most of gravity lies.
std::uint32_t orientation_of(const float (&gravity)[3]) {
    // One row for each axis, negative direction first. Gravity of (0.1, -0.9, 0.2) lies mostly
    // along the second axis and is negative: 1.
    constexpr std::uint32_t codes[3][2] = {{2, 4}, {1, 3}, {6, 5}};
    for (unsigned axis = 0; axis < 3; ++axis) {
        const float part = std::abs(gravity[axis]);
        // Both comparisons are strict, so two equally large parts, or no gravity at all, fall
        // through to 0.
        if (part > std::abs(gravity[(axis + 1) % 3]) && part > std::abs(gravity[(axis + 2) % 3]))
            return codes[axis][gravity[axis] > 0];
    }
    return 0;
}

// A tally without samples answers the given value. StatsFill passes a far negative one for the
// maximum and a far positive one for the minimum, so an empty frame shows its maximum below its
// minimum.
float lowest(const FrameTally& it, float none) { return it.count != 0 ? it.min : none; }
float highest(const FrameTally& it, float none) { return it.count != 0 ? it.max : none; }

std::int32_t q8(float value) { return arch::saturate<std::int32_t>(value * 256); }
std::int32_t q16(float value) { return arch::saturate<std::int32_t>(value * 65536); }

} // namespace

// --- what the frame was like ---------------------------------------------------------------------

int CLensCtrlDrv::ProcessRVSync() {
    // Arms ProcessFVSync, which works once after each call of this.
    frameSyncSeen = false;
    return 0;
}

int CLensCtrlDrv::ProcessFVSync() {
    // A second sync before the next ProcessRVSync would close a frame that has hardly begun and
    // overwrite the values of the one before.
    if (frameSyncSeen) return 0;
    if (statsMetaEnable) StatsFill();
    // Both fills read what the frame has gathered, so they have to come before ApsFrameStart and
    // OisFrameStart begin the next one.
    WordsFill();
    // The closed frame's misses are set aside for UpdateHostMetaData to report, while the counting
    // starts again from 0.
    missedOis_ = std::exchange(oisReadMissCount, 0);
    missedAps_ = std::exchange(apsReadMissCount, 0);
    ApsFrameStart();
    OisFrameStart();
    frameSyncSeen = true;
    return 0;
}

void CLensCtrlDrv::StatsFill() {
    constexpr float beyond = 128'000, beyond_g = 100;
    if (pOis != nullptr) OisStatsFill(oisStats_);
    // Assigned as a whole: members that aren't named become zero, and nothing of the frame before
    // remains.
    apsStats_ = {.version = 0,
                 .isClosedLoop = frame.isClosedLoop,
                 .positionDeviation = frame.position.Deviation(),
                 .positionMax = highest(frame.position, -beyond),
                 .positionMin = lowest(frame.position, beyond),
                 .errorDeviation = frame.error.Deviation(),
                 .errorMax = std::max(std::abs(frame.error.min), std::abs(frame.error.max)),
                 .positionMean = frame.measured.Mean(),
                 .westMean = frame.west.Mean(),
                 .eastMean = frame.east.Mean(),
                 .currentMean = frame.current.Mean()};
    motionStats_ = {.version = 0,
                    .valid = 1,
                    .accelerationDeviation = frame.acceleration.Deviation(),
                    .accelerationMax = highest(frame.acceleration, -beyond_g),
                    .accelerationMin = lowest(frame.acceleration, beyond_g),
                    .rotationDeviation = frame.rotation.Deviation(),
                    .rotationMax = highest(frame.rotation, -beyond_g),
                    .rotationMin = lowest(frame.rotation, beyond_g),
                    .orientation = orientation_of(frame.gravity)};
}

void CLensCtrlDrv::WordsFill() {
    // For words without a sign; a negative mean becomes 0 instead of a huge number.
    const auto word = [](float value) { return arch::saturate<std::uint32_t>(value); };
    Input& it = internalMeta;
    it.oisMode = oisMode;
    if (pOis != nullptr) OisWordsFill(it);
    it.lensApsPosition = q8(frame.measured.Mean());
    // The distance has 8 fraction bits, the focal length and the focus position 16.
    it.lensApsMeans[0] = word(frame.distance.Mean() * 256);
    it.lensApsMeans[1] = word(frame.focalLength.Mean() * 65536);
    it.lensApsMeans[2] = word(frame.focusPosition.Mean() * 65536);
    it.lensApsTemperature = q16(frame.temperature.Mean());
    // From thousandths to 8 fraction bits: 2500 becomes 2.5 * 256 = 640.
    it.lensApsDdf = word(frame.distortion.Mean() / 1000 * 256);
    it.sensorValue = static_cast<std::int32_t>(it.lensApsDdf);
    it.lensApsOpticalOffset = apsOpticalOffset;
    it.lensApsMode = apsMode;
    it.lensApsRunMode = RunMode();
    // ApsGetZOffsetEst wants a third place to write to, whose value no word takes up.
    float unused = 0;
    pAF->ApsGetZOffsetEst(&it.lensApsZOffset, &it.lensApsZOffsetA, &unused);
    it.lensApsStatus = apsStatusFlags;
    it.lensApsOLPosition = word(frame.openLoop.Mean() * 256);
    it.lensApsAuxValue = pAF->ApsCalibrationFactorGet();
    it.lensApsRawMean = word(frame.unfiltered.Mean() * 256);
    it.lensApsCalState = apsStartupCalDone;
    it.sensorValueValid = 1;
}

// --- the firmware's own metadata -----------------------------------------------------------------

int CLensCtrlDrv::UpdateInternalMetaData(sMetaData* meta) {
    // No metadata isn't an error here, unlike a missing block in UpdateHostMetaData.
    if (meta == nullptr) return 0;
    sLensMeta& it = meta->lens;
    it.oisMode = oisMode;
    it.motionStatus = internalMeta.lensMotionStatus;
    // Brings the status word up to date first, as it may have changed since the words were filled
    // at the frame's sync.
    OisUpdateGaldrinStatus(internalMeta.lensOisStatus);
    it.oisStatus = internalMeta.lensOisStatus;
    it.oisBoost = internalMeta.lensOisBoost;
    it.oisCoilCurrent = internalMeta.lensOisCoilCurrent;
    std::ranges::copy(internalMeta.lensOisTrackingError, it.oisTrackingError);
    std::ranges::copy(internalMeta.lensOisGravityOffset, it.oisGravityOffset);
    std::ranges::copy(internalMeta.lensOisMeanPosition, it.oisPosition);
    // Keeps the 8 fraction bits that WordsFill gave the distance.
    it.objectDistance = static_cast<std::int32_t>(internalMeta.lensApsMeans[0]);
    return 0;
}

// --- the host's ----------------------------------------------------------------------------------

void CLensCtrlDrv::MetaLogCollectSet(bool on) {
    // A start clears both sets of counters. A stop leaves them, so that MetaLogCounterGet can
    // still read them.
    if (on) apsCounters_ = oisCounters_ = {};
    metaLogCollect = on;
    PELLUM_MESSAGE(debugLevel_, "%s:%s ch %d %s\n", NameGet(), "MetaLogCollectSet", channel,
                   on ? "Start" : "Stop");
}

std::uint32_t CLensCtrlDrv::MetaLogCounterGet(unsigned which) const {
    // 0 and 1 ask for the focus's counters, higher numbers for the stabiliser's. An odd number
    // gets the samples, an even one the four event counters packed a byte apart: 3 written and 1
    // disabled give 0x103.
    const MetaLogCounters& it = which < 2 ? apsCounters_ : oisCounters_;
    return which % 2 != 0 ? it.samples
                          : it.written | std::uint32_t{it.disabled} << 8 |
                                std::uint32_t{it.noMemory} << 16 | std::uint32_t{it.noBlock} << 24;
}

// Hands the host the logged samples up to the end of the frame, then the stats, the lens's words
// and the report of a thermal shutdown. Sections the host's block lacks are left out without an
// error; without a block it answers 1 and the logs keep their samples.
int CLensCtrlDrv::UpdateHostMetaData(const HostBlock& host, std::uint64_t endOfFrame) {
    Trace("UpdateHostMetaData");
    const auto count = [&](MetaLogCounters& it, const void* log, bool enabled) {
        it.disabled += !enabled;
        it.noMemory += log == nullptr;
        it.noBlock += !host;
    };
    // Counted before the block is checked, or a missing block would never show up in noBlock.
    if (metaLogCollect) {
        count(oisCounters_, pOisMetaLog, oisMetaEnable);
        count(apsCounters_, pApsMetaLog, apsMetaEnable);
    }
    if (!host) {
        PELLUM_ERROR(debugLevel_, "%s: %s: NULL host metadata pointer!", NameGet(), __func__);
        return 1;
    }
    const auto written = [&](MetaLogCounters& it, std::uint16_t samples) {
        if (!metaLogCollect) return;
        ++it.written;
        it.samples += samples;
    };
    if (auto* const log = host.section<sCIspMetaDataSharedOis>();
        log != nullptr && pOisMetaLog != nullptr && oisMetaEnable) {
        sCIspMetaDataSharedOis& own = *pOisMetaLog;
        // Motion samples and their extensions are parallel arrays under one count. Both are moved
        // by the same number, and the count is lowered only after both, so that each extension
        // stays with its sample.
        const std::uint16_t moved = count_until(own.motion, own.motionCount, endOfFrame);
        hand_over(own.motion, own.motionCount, moved, log->motion);
        hand_over(own.extensions, own.motionCount, moved, log->extensions);
        own.motionCount -= moved;
        log->motionCount = moved;
        // The stabiliser's own entries have their own times and count, and are divided separately.
        hand_over(own, endOfFrame, *log);
        written(oisCounters_, log->count);
    }
    if (auto* const log = host.section<sCIspMetaDataSharedAps>();
        log != nullptr && pApsMetaLog != nullptr && apsMetaEnable) {
        hand_over(*pApsMetaLog, endOfFrame, *log);
        log->startupStatus = apsStartupCalStats.status;
        written(apsCounters_, log->count);
    }
    if (auto* const log = host.section<sCIspMetaDataSharedApsReduced>();
        log != nullptr && pApsReducedMetaLog != nullptr && apsReducedMetaEnable)
        hand_over(*pApsReducedMetaLog, endOfFrame, *log);
    if (statsMetaEnable) {
        // Taking the stats leaves empty ones behind, so a second call before the next sync doesn't
        // repeat old values.
        if (pOis != nullptr) give(host, std::exchange(oisStats_, {}));
        give(host, std::exchange(apsStats_, {}));
        give(host, std::exchange(motionStats_, {}));
    }
    OisUpdateGaldrinStatus(internalMeta.lensOisStatus);
    if (auto* const input = host.section<Input>()) copy_words(*input, internalMeta);
    // The shutdown is reported once. If the host's block has no such section, the report isn't
    // taken and waits for a later call.
    if (auto* const af = host.section<sCIspMetaDataSharedAF>())
        af->thermalShutdown = std::exchange(tsdReport, false);
    // Up to 3 misses in a frame pass silently. More are printed, but the answer stays 0.
    constexpr std::uint16_t many = 4;
    if (missedOis_ >= many)
        PELLUM_ERROR(debugLevel_, "%s: Too many OIS sensor read misses(%hu)! \n", NameGet(),
                     missedOis_);
    if (missedAps_ >= many)
        PELLUM_ERROR(debugLevel_, "%s: Too many APS sensor read misses(%hu)! \n", NameGet(),
                     missedAps_);
    return 0;
}

// Carries the lens's part of one host block over to another. The driver's own logs and stats
// aren't touched, so it can't take samples away from a later frame.
int CLensCtrlDrv::CopyHostMetaData(const HostBlock& to, const HostBlock& from) {
    Trace("CopyHostMetaData");
    if (!to || !from) {
        PELLUM_ERROR(debugLevel_, "%s: %s: NULL host metadata pointer!", NameGet(), __func__);
        return 1;
    }
    if (oisMetaEnable && pOis != nullptr) copy_section<sCIspMetaDataSharedOis>(to, from);
    if (apsMetaEnable) copy_section<sCIspMetaDataSharedAps>(to, from);
    if (apsReducedMetaEnable) copy_section<sCIspMetaDataSharedApsReduced>(to, from);
    if (statsMetaEnable) {
        if (pOis != nullptr) copy_section<sCIspMetaDataSharedOisStats>(to, from);
        copy_section<sCIspMetaDataSharedApsStats>(to, from);
        copy_section<sCIspMetaDataSharedMotionStats>(to, from);
    }
    auto *const input = to.section<Input>(), *const otherInput = from.section<Input>();
    // Word by word, because the section holds other words that mustn't be overwritten in the
    // target.
    if (input != nullptr && otherInput != nullptr) copy_words(*input, *otherInput);
    auto *const af = to.section<sCIspMetaDataSharedAF>(), *const otherAf =
                                                              from.section<sCIspMetaDataSharedAF>();
    // Just this one member, for the same reason.
    if (af != nullptr && otherAf != nullptr) af->thermalShutdown = otherAf->thermalShutdown;
    return 0;
}

// --- the device's motion -------------------------------------------------------------------------

void CLensCtrlDrv::MotionDataProcess(const sMotionDataMeta* motion, bool aps, bool ois) {
    if (motion == nullptr) {
        CLogger::Print("%s: invalid NULL pMotionData\n", __func__);
        return;
    }
    // An unsound sample is dropped here, before it can reach the loops, the status or the log.
    if (!lens::is_sound(*motion)) return;
    TracePoint(KTRACE_EVENT_MDPIN);
    // Raw records have other things where the gravity would be.
    if (aps && motion->kind == MOTION_DATA_PROCESSED) ApsMotionDataProcess(motion);
    if (ois) OisMotionDataProcess(motion);
    // Cleared by any sound sample, raw ones too. The unsure bits are only set in this method;
    // clearing them isn't done here.
    internalMeta.lensMotionStatus &= ~calm;
    if (motion->kind == MOTION_DATA_PROCESSED) {
        // A loop brings its lens back by itself.
        pAF->UpdateZGravity(motion->gravity.z, !IsLooped(RunMode()));
        OisMotionSettingsFollow(*motion);
        // Uncertain sets both bits, 4 and 8; learning sets just the 4.
        if (motion->sampleTag == uncertain) internalMeta.lensMotionStatus |= unsure | very_unsure;
        if (motion->sampleTag == learning) internalMeta.lensMotionStatus |= unsure;
    }
    // When the log is full, further samples are left out of it until UpdateHostMetaData has moved
    // some to the host. The processing above has already had them.
    if (pOisMetaLog != nullptr && oisMetaEnable &&
        pOisMetaLog->motionCount < CISP_MOTION_MAX_SAMPLES) {
        const std::uint16_t place = pOisMetaLog->motionCount++;
        pOisMetaLog->motion[place] = lens::host_sample(*motion);
        // The slot may still hold an older sample's extension, as moving the log up doesn't clear
        // what lies behind its end.
        pOisMetaLog->extensions[place] = {};
        OisBandwidthsFill(pOisMetaLog->extensions[place].bandwidth);
    }
    TracePoint(KTRACE_EVENT_MDPOUT);
}
