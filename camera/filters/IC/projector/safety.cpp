// The driver's faults, and the two reasons not to shine: a pocket, and something too close to
// measure.

#include "camera/filters/IC/projector/common.h"

#include "camera/common/services/CMotionService.h"

void CProjectorControl::Notify(u32 code, u32 detail) const {
    if (CRPCClient::instance != nullptr)
        CRPCClient::instance->ErrorNotification(code, detail, static_cast<u32>(filter_.channel));
}

/// The first one is heard at once. Each frame asks the driver anyway.
void CProjectorControl::FaultInterrupt() {
    const CScopedLock guard(mutex_);
    if (filter_.projector.errorWord & 1) return;
    ErrorPoll();
    filter_.projector.errorWord |= 1;
}

void CProjectorControl::ErrorPoll() { ErrorFilter(driver_.InterruptCheck(&driver_)); }

void CProjectorControl::ErrorFilter(u32 code) {
    if (code != 0) FaultReport();
    OverCurrentTrack(code);
}

void CProjectorControl::FaultReport() {
    floodKeptBack_ = false;
    ProjectorError report = {};
    driver_.GetProjectorErrors(&report);
    const auto word = [](u32 a, u32 b, u32 c, u32 d) { return a << 24 | b << 16 | c << 8 | d; };
    const auto& [a, b, c, d, e] = report.faults;
    u16& flags = filter_.errors.frameWord;
    ++filter_.errors.projErrorCount;
    faults_.words = {word(a, b, c, d), word(e, report.ccState, report.ccStatus, report.hsmState)};
    flags |= faultReported;
    Notify(3, faults_.words[0]);
    Notify(4, faults_.words[1]);

    if (report.Has(report.of_tuskin)) {
        flags |= tuskinFault;
        Notify(6, report.tuskinStatus & 0xFFFF);
        PROJECTOR_ERROR("WK ERROR DETECTED! %04x\n", report.tuskinStatus & 0xFFFF);
    }
    const u32 brell = report.Has(report.of_brell) ? report.brellStatus & 0xFF : 0;
    if (report.Has(report.of_brell)) {
        flags |= brellFault;
        Notify(5, brell);
        PROJECTOR_ERROR("BL ERROR DETECTED! %04x\n", brell);
    }
    if (report.Has(report.throttled_1) || report.Has(report.throttled_2)) {
        flags |= throttled;
        ++filter_.errors.flagThrottle;
        faults_.throttle = (report.throttle[0] | 1u << 31) + report.throttle[1];
        PROJECTOR_ERROR("THROTTLE DETECTED!\n");
    }
    if (report.Has(report.too_many) || brell & report.brell_too_many)
        PROJECTOR_ERROR("PC error occurred\n");
    const bool tooFast = report.Has(report.too_fast_1) || report.Has(report.too_fast_2) ||
                         (brell & report.brell_too_fast) != 0;
    if (tooFast && pulses_.count == 0)
        PROJECTOR_ERROR("STRANGE! DC error at the 1st frame !\n");
    else if (tooFast)
        PROJECTOR_ERROR("ERR: DC error: fc %d, fr %x, {ls %llu rv %llu cs %d}\n",
                        filter_.clock.frameCount, filter_.currentFrameRate,
                        static_cast<unsigned long long>(pulses_.Back().start),
                        static_cast<unsigned long long>(frameStart_), status_.index);
    HistoryDump();
}

void CProjectorControl::OverCurrentTrack(u32 code) {
    u32 &frames = faults_.trackedFrames, &errors = faults_.overCurrents;
    if (frames != 0) {
        const u64 apart = ic::quotient(++frames, errors);
        if (frames >= 60 || apart >= 11) {
            PROJECTOR_ERROR("%d falses over %d frames. OVERCURRENT TRACKING CLEARED. @ %llu\n",
                            errors, frames, ic::now_us());
            frames = errors = 0;
        } else if (frames >= 10 && apart <= 3) {
            PROJECTOR_ERROR("TOO MANY PROJECTOR ERRORS! %d out of %d @ %llu\n", errors, frames,
                            ic::now_us());
            PROJECTOR_ERROR("STREAMING SHUTTING DOWN.\n");
            PowerDown();
            driver_.LockDown();
            frames = errors = 0;
        }
    }
    constexpr u32 firstRegister = 0x7C, overCurrent = 3;
    if ((code >> 8 & 0xFF) != firstRegister || (code & overCurrent) == 0) return;
    ++errors;
    if (std::exchange(frames, std::max(frames, 1u)) == 0)
        PROJECTOR_ERROR("OVERCURRENT ERROR DETECTED! START TRACKING. %02x @ %llu\n", code,
                        ic::now_us());
    else
        PROJECTOR_ERROR("OVERCURRENT ERROR DETECTED! %x {%d out of %d} @ %llu\n", code, errors,
                        frames, ic::now_us());
}

bool CProjectorControl::SafetyCheck() {
    Safety& it = safety_;
    u16& flags = filter_.errors.frameWord;
    QuentiSafetyUpdate();
    if (!it.inPocket && !it.tooClose) {
        it.earliest = never;
        if (std::exchange(it.pulses, 0) == 0) return true;
        if (std::exchange(it.state, Safety::clear) == Safety::off)
            CLogger::Log("Pulses resumed. Projector Back On. %llu\n", ic::now_us());
        driver_.EnterProtectionMode(false, 0);
        return true;
    }
    ++(it.tooClose ? it.closeChecks : it.pocketChecks);
    bool flood = it.tooClose && it.closeUnderFlood;
    u32 limit = 0;
    if (driver_.ProtectionModeGet() ||
        !driver_.ProjectorIsFiring(filter_.currentFrameRate, &flood, &limit)) {
        flags |= keptOff;
        return true; // a protected driver lets weak pulses pass, which show when the view is free
    }
    if (it.pulses == 0) {
        it.episodeStart = it.earliest;
        it.pulses = SpentBefore();
    }
    ++it.pulses;
    PROJECTOR_TRACE(tracesSafety, "ProjSafetyChk: %d max(f %d r %d) @%llu\n", it.pulses,
                    flood ? limit : 0xFFFF, flood ? 0xFFFF : limit, ic::now_us());
    if (it.pulses < limit) {
        it.state = Safety::counting;
        flags |= pulseCounted;
        return true;
    }
    driver_.EnterProtectionMode(true, filter_.currentFrameRate);
    it.state = Safety::off;
    ++it.switchOffs;
    it.lastDetection = it.episodeStart;
    it.lastSwitchOff = IspCounterMicrosecondsGet();
    flags |= keptOff;
    CLogger::Log("Pulses exceed limit. Projector Off. {%d %d, %d %d}\n", it.pulses, limit, flood,
                 it.tooClose);
    return false;
}

/// An eye recovers in a while, but not because the host starts anew.
ic::u32 CProjectorControl::SpentBefore() const {
    constexpr u64 recovery = 10'000'000;
    return IspCounterMicrosecondsGet() - spent_.time < recovery ? spent_.pulses : 0;
}

/// A state that can't be read leaves the last in force.
void CProjectorControl::QuentiSafetyUpdate() {
    constexpr u16 inPocket = 0x10;
    const CMotionService* const service = CMotionService::instance;
    if (Has(ignoresProximity) || service == nullptr) {
        safety_.inPocket = false;
        return;
    }
    sQuentiState state = {};
    if (service->GetLatestQuentiState(&state, QUENTI_MESSAGE_TYPE_REPORT) != 0) return;
    PROJECTOR_TRACE(tracesSafety, "QuentiSafe: %x @ %llu\n", state.proximity,
                    static_cast<unsigned long long>(state.timestamp));
    const bool in = state.proximity & inPocket;
    if (std::exchange(safety_.inPocket, in) != in)
        CLogger::Log("%s: Quenti in pocket state %s\n", filter_.NameGet(),
                     in ? "detected" : "cleared");
    if (in) safety_.earliest = std::min(safety_.earliest, state.timestamp);
}

void CProjectorControl::PDESafetyUpdate(u32 status, u64 time) {
    const CScopedLock guard(mutex_);
    const bool close = !Has(ignoresDepth) && (status >> 16 & 0xFF) != 0;
    const u32 mode = status & 0xFFFF;
    if (std::exchange(safety_.tooClose, close) && !close)
        CLogger::Log("%s: Object too close (no depth) cleared. md %x\n", filter_.NameGet(), mode);
    if (!close) return; // not every frame is measured: it takes nothing from what an eye has got
    CLogger::Log("%s: Object too close (no depth) detected #%d\n", filter_.NameGet(),
                 safety_.closeChecks);
    safety_.closeUnderFlood = mode == ic::flood_pattern;
    const u64 age = ic::microseconds(IspTimeCodeGet() - time);
    safety_.earliest = std::min(safety_.earliest, IspCounterMicrosecondsGet() - age);
}

void CProjectorControl::SafetyQuery(u32& state, u32& switchOffs,
                                    std::span<u32, safetyWords> misc) const {
    const sWordPair off = sWordPair::of(safety_.lastSwitchOff),
                    detected = sWordPair::of(safety_.lastDetection);
    PROJECTOR_TRACE(tracesQueries,
                    "ProjectorSafety(%d): Off times %d (tarsa %d, quenti %d), last detected %llu, "
                    "last off %llu, delta %d\n",
                    safety_.state, safety_.switchOffs, safety_.closeChecks, safety_.pocketChecks,
                    static_cast<unsigned long long>(safety_.lastDetection),
                    static_cast<unsigned long long>(safety_.lastSwitchOff), off.low - detected.low);
    state = safety_.state;
    switchOffs = safety_.switchOffs;
    std::ranges::copy(std::array{safety_.closeChecks, safety_.pocketChecks, off.low, off.high,
                                 detected.low, detected.high, off.low - detected.low},
                      misc.begin());
}
