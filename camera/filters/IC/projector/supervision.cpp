// The pulses that have been fired, against the sensor's exposures.

#include "camera/filters/IC/projector/common.h"

namespace {

bool differ(ic::u32 width, ic::u32 exposure) {
    constexpr int tolerance = 49; // µs
    return width != 0 && exposure != 0 &&
           std::abs(std::int64_t{width} - std::int64_t{exposure}) > tolerance;
}

} // namespace

/// Records the pulse of the frame that has just begun to be read.
void CProjectorControl::PulseRecord() {
    ProjectorMode mode = Configured();
    u16 pattern = 0;
    driver_.IsPDECompatible(&mode, nullptr, &pattern, nullptr);
    const sMetaData* const meta = filter_.FrameSetting();
    const u32 exposure = meta != nullptr ? meta->ae.integrationTimeUs : 0;
    if (pattern != 0 && differ(mode.mode, exposure))
        CLogger::Print("PW & Exp not the same! frm #%d - %d vs %d\n", filter_.clock.frameCount,
                       mode.mode, exposure);
    pulses_.history[pulses_.count++ % pulses_.history.size()] = {
        frameStart_ - mode.mode,
        mode.mode,
        period_,
        exposure,
        filter_.clock.frameCount,
        {mode.low.current, mode.high.current, mode.flood.current},
        pattern};
    UsageCount(mode);
    driver_.StrobePulseCountGet(true);
}

/// The first two kinds of pulse have a counter for high currents, and one for low ones.
void CProjectorControl::UsageCount(const ProjectorMode& mode) {
    constexpr u32 high = 1250;
    for (std::size_t kind = 0; const auto pulse : ProjectorMode::pulses) {
        const u32 current = (mode.*pulse).current;
        const std::size_t counter = kind < 2 ? 2 * kind + (current < high) : kind + 2;
        if (current != 0) filter_.projector.usage.counters[counter] += mode.mode;
        ++kind;
    }
}

void CProjectorControl::Latch() {
    constexpr u64 jitter = 3000, margin = 100;
    if (const u64 now = ic::now_us(); now - frameStart_ > jitter)
        PROJECTOR_ERROR("A big jitter detected frm %d @%llu\n", filter_.clock.frameCount,
                        ic::now_us());
    PROJECTOR_TRACE(tracesFrames, "ProjectorConfig: expo %d {%d, %d, %d, %d, %d} - @ %llu uS\n",
                    Configured().mode, PROJECTOR_CURRENTS(Configured()), ic::now_us());
    const u64 nextStart = frameStart_ + period_ - std::min(Configured().mode, period_);
    if (nextStart < toldTime_ + margin)
        CLogger::Print("Strobe Latch Time too close to next pulse start! frm %d\n",
                       filter_.clock.frameCount);
    if (!Has(testMode)) driver_.LEDTorchControl(latch);
}

/// The driver has kept a flood back. From now on there are none until another pattern has come, or
/// somebody asks anew.
void CProjectorControl::FloodReport(eFloodFault fault) {
    if (fault & FLOOD_TOO_CLOSE) PROJECTOR_ERROR("Potential DC error on flood: %d\n", period_);
    if (fault & FLOOD_TOO_MANY) PROJECTOR_ERROR("Potential flood PC error: %d\n", period_);
    filter_.errors.frameWord |=
        (fault & FLOOD_TOO_CLOSE ? floodTooClose : 0) | (fault & FLOOD_TOO_MANY ? floodTooLong : 0);
    driver_.ProjectorModeControl(STROBE_TYPE_OFF, 0, ic::usual_level, Configured().mode,
                                 &filter_.currSetting->projector.mode);
    PowerDown();
    wish_ = Wish::revoked;
    // A fault in the same frame has put it out for longer.
    floodKeptBack_ = (filter_.errors.frameWord & faultReported) == 0;
    HistoryDump();
}

/// The host's own would go on at once, as close to each other as before.
void CProjectorControl::FloodsEnd() {
    if (floodKeptBack_ && drivenByExposure_ && run_ == Run::running) PowerUp();
}

void CProjectorControl::PulsesDump() {
    const CScopedLock guard(mutex_);
    if (pulses_.count == 0) return;
    const Supervision::Pulse& last = pulses_.Back();
    CLogger::Print("pulse index: %d, ls %llu es %llu pw %d rv %llu\n",
                   static_cast<int>(pulses_.count), static_cast<unsigned long long>(last.start),
                   static_cast<unsigned long long>(last.start + last.period), last.width,
                   static_cast<unsigned long long>(frameStart_));
    HistoryDump();
}

void CProjectorControl::HistoryDump() {
    constexpr u32 slack = 8000;
    const std::size_t kept = std::min(pulses_.count, pulses_.history.size());
    for (std::size_t age = 0; age < kept; ++age) {
        const Supervision::Pulse &it = pulses_.Back(age), &later = pulses_.Back(age - (age != 0));
        if (later.start - it.start > later.period + slack)
            CLogger::Log("missing track of strobes! frames %d - %d\n", it.frame, later.frame);
        if (it.pattern != 0 && differ(it.width, it.exposure))
            CLogger::Log("pulse width unexpected! %d vs %d\n", it.width, it.exposure);
        CLogger::Log("    -%02zu: st %llu, pw %d, fl %d, nexp %d, {%d, %d, %d}, fc %d\n", age,
                     static_cast<unsigned long long>(it.start), it.width, it.period, it.exposure,
                     it.currents[0], it.currents[1], it.currents[2], it.frame);
    }
}
