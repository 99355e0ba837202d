// From a stream's start to its stop. A pulse is armed when the frame before it starts to be read,
// and the sensor is given its width as the exposure one frame earlier still.

#include "camera/filters/IC/projector/common.h"

#include "camera/records/host/section_of_pulse.h"

namespace {

constexpr eProjectorComponent tuskin{1};
constexpr ic::u32 tuskin_is_well = 0x15;
constexpr float absoluteZero = -273; ///< what can't be read is below

constexpr ic::u32 period_of(ic::u32 rate) {
    return static_cast<ic::u32>(ic::quotient(256'000'000, rate));
}

/// The type of a frame, by the pattern as the depth engine knows it.
constexpr ic::u32 strobe_type_of(ic::u32 pattern) {
    constexpr ic::u32 types[] = {0, 5, 4, 6, 7, 4};
    return pattern == ic::flood_pattern ? STROBE_TYPE_FLOOD : pattern < 6 ? types[pattern] : 0;
}

} // namespace

void CProjectorControl::Start() {
    constexpr float frost = -4;
    const CScopedLock guard(mutex_);
    if (timer_ == nullptr) {
        timer_ = CSystemConfigurator::Instance()->ISPTimerGet();
        PELLUM_CHECK_TEXT(ASSERT, "pProjectorTimer != 0", timer_ != nullptr);
        CLogger::Print("Projector timer: %p (%zu %f %llu)\n", static_cast<void*>(timer_),
                       filter_.channel, ic::seconds(IspTimeCodeGet()), ic::now_us());
    }
    watchesTuskin_ = drivenByExposure_ = interrupted_ = exposedByHost_ = rests_ = false;
    isUndescribed_ = false;
    pulses_ = {};
    safety_ = {}; // a word about the stream before may have come after its end
    filter_.projector.usage = {};
    frameTest_.next = exposure_ = described_ = reportedWidth_ = 0;
    period_ = period_of(filter_.currentFrameRate);
    table_.Rewind();
    PROJECTOR_TRACE(tracesFrames, "ProjectorStart - @ %llu uS\n", ic::now_us());
    driver_.Reset();
    if (Has(setsRecovery)) driver_.SetErrorRecovery(Has(recoversErrors));
    // A cold flood gives more light.
    const float degrees = Temperatures(!Has(silent), false).temperatures[0];
    floodLevel_ = degrees > absoluteZero && degrees < frost ? ic::cold_level : ic::usual_level;
    driver_.GetProjectorSpec(&made_);
    filter_.projector.projectorMinExposure = filter_.ExposureOf(made_.pulseWidth[0]);

    if (enabled_ && table_.Exists()) {
        const Row& first = table_.Current();
        driver_.ProjectorModeControl(&(filter_.currSetting->projector.mode = first.mode));
        filter_.start.pulseTime = exposure_ = first.pulseWidth;
        filter_.start.savedExposureValid = false;
    } else {
        ManualStart();
    }
    FrameTestStep();
    run_ = Run::running;
    wish_ = Wish::inForce;
    PowerUp();
    ProximityStart();
    driver_.StrobePulseCountGet(true);
}

void CProjectorControl::FirstPulseSet(const FirstPulse& pulse) {
    const CScopedLock guard(mutex_);
    first_ = pulse;
}

/// Until the exposure control or the host asks for a pulse.
void CProjectorControl::ManualStart() {
    const auto [type, width, frameRate, analogGain] = std::exchange(first_, {});
    ic::StartValues& start = filter_.start;
    start.pulseTime = std::min(width, LongestPulse());
    if (width != 0) {
        putOut_ = false;
        start.savedExposureValid = false;
        ic::pattern_describe(*filter_.currSetting, type);
        if (type != STROBE_TYPE_FLOOD) filter_.FirstFloodEnque(LongestPulse() / 2);
    }
    start.pulseRate = frameRate;
    if (analogGain != 0) start.hostAnalogGain = analogGain;
    PROJECTOR_TRACE(tracesFrames, " %s ProjectorStart: s %x f %x e %d g %x\n", filter_.NameGet(),
                    type, frameRate, width, analogGain);
    driver_.ProjectorModeControl(
        width != 0 ? type : STROBE_TYPE_OFF, 0,
        type == STROBE_TYPE_FLOOD ? floodLevel_ : ic::usual_level,
        std::min(width != 0 ? width : start.hostExposureTime, LongestPulse()),
        &filter_.currSetting->projector.mode);
}

/// The first frame has none before it.
void CProjectorControl::StreamStarted() {
    constexpr u32 lead = 11'000;
    firstFramePending_ = run_ != Run::stopped;
    if (firstFramePending_) TimerStart(lead);
}

void CProjectorControl::StopRequest() {
    if (run_ != Run::stopped) run_ = Run::stopRequested;
}

void CProjectorControl::Stop() {
    const CScopedLock guard(mutex_);
    first_ = {}; // a rest's end may have left one
    if (std::exchange(run_, Run::stopped) == Run::stopped) return;
    ErrorPoll();
    PowerDown();
    driver_.EnterProtectionMode(false, 0);
    if (safety_.pulses != 0) spent_ = {safety_.pulses, IspCounterMicrosecondsGet()};
    safety_ = {};
    Idle();
    ProximityStop();
    TimerStop();
    ic::timer_return(timer_);
}

void CProjectorControl::Interrupt() {
    const CScopedLock guard(mutex_);
    driver_.NextPulse({});
    driver_.LEDTorchControl(latch); // there may be no frame that would do so
    ExposureDescribe();
    described_ = 0; // a restart has given the sensor the exposure of its latest record
}

void CProjectorControl::PowerUp() {
    enum : u32 { sleeping = 1, waking, idle, active };
    constexpr int patience = 100; // ms
    floodKeptBack_ = false;
    driver_.LEDTorchControl(powerUp);
    Forget();
    for (int left = patience; left > 0; --left) {
        const u32 state = driver_.ProjectorState(false);
        if (state == idle || state == active) {
            const u32 status = filter_.projector.lastStatus =
                static_cast<u32>(driver_.GetProjectorStatus(tuskin, false));
            if (status != tuskin_is_well) PROJECTOR_ERROR("enable INVALID WK status %x\n", status);
            watchesTuskin_ = true;
            return;
        }
        if (state != sleeping && state != waking) {
            PROJECTOR_ERROR("INVALID ProjectorState %x\n", state);
            driver_.ProjectorState(true);
            return PowerDown(); // it stays dark until somebody asks anew
        }
        if (left % 16 == 0) driver_.LEDTorchControl(powerUp);
        ISP_delay(0, 1);
    }
    if (!driver_.IsAllowedOn()) return PROJECTOR_ERROR("Projector on not allowed!\n");
    PROJECTOR_ERROR("Projector state invalid! %x.\n", driver_.ProjectorState(true));
    ProjectorError report = {};
    driver_.GetProjectorErrors(&report);
    const auto* const bytes = reinterpret_cast<const u8*>(&report);
    PROJECTOR_ERROR("Projector error: 0x%016llx 0x%016llx\n",
                    camera::load<unsigned long long>(bytes),
                    camera::load<unsigned long long>(bytes + 8));
    ErrorPoll();
}

void CProjectorControl::PowerDown() { Standby(false); }

void CProjectorControl::Standby(bool keepPower) {
    floodKeptBack_ = false;
    if (std::exchange(watchesTuskin_, false)) {
        const u32 status = filter_.projector.lastStatus =
            static_cast<u32>(driver_.GetProjectorStatus(tuskin, false));
        if (status != tuskin_is_well)
            PROJECTOR_ERROR("%d INVALID WK status %x\n", filter_.clock.frameCount, status);
    }
    driver_.Standby(keepPower);
    if (!Has(noWindows) && proximity_.id != 1) SignalOff();
}

void CProjectorControl::ArmForExposure(u32 clocks, bool lit, bool isHosts, u32 programme,
                                       bool inBurst) {
    const bool played = Plays(), ends = programme == 0 || programme == programme_;
    const ProjectorMode& mode = filter_.currSetting->projector.mode;
    const bool shines = std::ranges::any_of(ProjectorMode::pulses,
                                            [&](auto pulse) { return (mode.*pulse).current != 0; });
    exposedByHost_ = isHosts;
    putOut_ &= !lit || (isHosts && !shines); // what "off" has darkened comes all the same
    // A burst's light only interrupts the programme.
    if (!inBurst && std::exchange(interrupted_, false)) drivenByExposure_ = false;
    interrupted_ |= inBurst && lit && HostPlays();
    // PROJECTOR_ON alone brings no old one back.
    drivenByExposure_ |= (lit && ends) || !table_.Exists();
    if (played && !HostPlays()) // it has sent the sensor exposures of its own up to now
        filter_.ExposureSend(clocks, [&] { return filter_.hSensor->ExposureUpdate(clocks); });
    if (lit || wish_ != Wish::revoked) wish_ = isHosts ? Wish::forgotten : Wish::inForce;
    filter_.exposure.lightIsNew &= IsPutOut(); // once it has come, it may be put out again
    if (shines && (run_ == Run::stopped || run_ == Run::stopRequested))
        CLogger::Print("trying to config projector in OFF state!\n");
}

/// The driver does, when it gets too hot or sleeps. What the host has put out stays out.
void CProjectorControl::Forget() {
    if (wish_ == Wish::inForce) wish_ = Wish::forgotten;
}

/// Who has ended the light has also queued a dark pattern, which still has to have its turn.
void CProjectorControl::FrameDarken() {
    sMetaData& meta = *filter_.currSetting;
    driver_.ProjectorModeControl(STROBE_TYPE_NONE, 0, ic::usual_level, meta.ae.integrationTimeUs,
                                 &meta.projector.mode);
    ic::pattern_describe(meta, STROBE_TYPE_NONE);
    meta.ae.strobeSubMode = meta.ae.probeMode = 0;
    Forget();
}

/// The driver decides whether the next pulse comes, and has to know how long it would be. `start`
/// is the time code of the frame before it.
void CProjectorControl::Decide(u64 start) {
    // In a frame at rest nobody looks whether something is too close.
    rests_ = filter_.Rests();
    const bool isKnown = !rests_ && !filter_.hSensor->HasCustomSettings();
    const auto clocks = isKnown ? filter_.exposure.inSensor.After(start) : std::nullopt;
    // What dots have shown to be too close bears floods, which nobody measures, as in any stream.
    const bool sparesFloods = safety_.inPocket || safety_.closeUnderFlood;
    sNextPulse next = {
        ic::microseconds(start) + period_, period_, {}, Has(checksFlood), sparesFloods};
    if (clocks) next.exposure = filter_.MicrosecondsOf(*clocks);
    const eFloodFault fault = driver_.NextPulse(next);
    toldTime_ = ic::now_us();
    if (driver_.WDTExpired()) floodKeptBack_ = false;
    if (fault != FLOOD_IS_FINE) FloodReport(fault);
    if (!driver_.ProjectorIsFiring(filter_.currentFrameRate, nullptr, nullptr))
        status_.flags &= ~Row::fired;
}

void CProjectorControl::OffFollow() {
    if (run_ != Run::offRequested) return;
    Standby(true);
    run_ = Run::running;
}

void CProjectorControl::FrameStart() {
    const CScopedLock guard(mutex_);
    if (std::exchange(firstFramePending_, false)) TimerStop();
    const u64 start = filter_.clock.risingVSyncTime;
    frameStart_ = ic::microseconds(start);
    period_ = period_of(filter_.currentFrameRate);
    if (run_ != Run::stopped) PulseRecord();
    if (run_ == Run::stopRequested) Stop();
    OffFollow();
    filter_.ExposureRepeat();
    filter_.AEUpdateTrigger(true);
    if (run_ == Run::stopped) return;
    Control();
    Decide(start);
    WindowUpdate();
    Latch();
}

void CProjectorControl::TimerExpired() {
    const CScopedLock guard(mutex_);
    if (run_ == Run::stopped) return;
    if (!firstFramePending_) return WindowEnd();
    frameStart_ = ic::now_us();
    period_ = period_of(filter_.currentFrameRate);
    driver_.StrobePulseCountGet(true);
    // A first exposure that got lost on the bus has been taken for sent.
    SensorExposure& inSensor = filter_.exposure.inSensor;
    inSensor.Check(filter_.hI2C->CounterGet());
    const bool isExposed = !inSensor.Lost();
    OffFollow();
    Control();
    Decide(isExposed ? IspTimeCodeGet() : 0); // before the first write nothing is known
    WindowUpdate();
    Describe();
    firstFramePending_ = false;
}

/// The checks are made whoever chooses the pulses.
void CProjectorControl::Control() {
    if (faults_.trackedFrames != 0) ++faults_.trackedFrames;
    const bool mayFire = SafetyCheck();
    ErrorPoll(); // a board may keep the projector's own interrupt closed
    if (HostPlays()) Play(mayFire);

    const bool brell = std::exchange(proximity_.justOn, false) || table_.Exists();
    const sProjectorTemperature reading = Temperatures(brell && !Has(silent), false);
    filter_.currSetting->projector.temperature = reading.temperatures[2];
    if (reading.shutdownCause != 0 || reading.temperatures[2] <= absoluteZero) Forget();
    filter_.errors.frameWord |=
        static_cast<u16>((reading.shutdownCause & 6) << 8 | (reading.warning & 2) << 10);
}

void CProjectorControl::Play(bool mayFire) {
    ExposureDescribe(); // the last frame's end may have been lost
    sMetaData& meta = *filter_.currSetting;
    // Somebody else may have changed the exposure.
    if (meta.ae.integrationTimeUs != described_) exposure_ = meta.ae.integrationTimeUs;
    described_ = exposure_;
    isUndescribed_ = true;
    // Where statistics come from memory, a frame that has begun keeps its record until its end.
    if (firstFramePending_ || filter_.armedMode != STREAMING_MODE_SIF_DMA) ExposureDescribe();

    status_ = table_.Current();
    ProjectorMode& mode = meta.projector.mode;
    const u32 width = exposure_ != 0 ? exposure_ : status_.pulseWidth;
    const bool fits = status_.pulseWidth >= (exposure_ != 0 ? exposure_ : reportedWidth_);
    if (enabled_ && mayFire && fits) {
        mode = status_.mode;
        mode.mode = width;
        mode.attributes = ProjectorMode::applied;
        driver_.ProjectorModeControl(&mode);
        status_.flags |= Row::fired;
    } else if (enabled_) {
        // Or it would give the pulse before again.
        driver_.ProjectorModeControl(STROBE_TYPE_OFF, 0, ic::usual_level, width, &mode);
    }

    table_.Advance();
    const u32 next = table_.Current().pulseWidth;
    // A programme that is off leaves the exposure to others.
    if (!enabled_ || next == 0 || next == exposure_) return;
    if (filter_.ExposureSend(filter_.ExposureOf(next),
                             [&] { return filter_.hSensor->ExposureTimeUpdate(next); }) == 0)
        exposure_ = next;
    else
        CLogger::Print("ProjectorControl ExposureTimeUpdate FAILed.\n");
}

void CProjectorControl::ExposureDescribe() {
    if (!std::exchange(isUndescribed_, false)) return;
    sAEMetaData& ae = filter_.currSetting->ae;
    if (described_ != 0) ae.exposure = filter_.ExposureOf(described_);
    ae.integrationTimeUs = described_;
}

sProjectorTemperature CProjectorControl::Temperatures(bool brell, bool cached) {
    sProjectorTemperature reading = {};
    reading.useCached = cached;
    reading.readBrell = brell;
    driver_.ProjectorTemperatureReadGet(&reading);
    return reading;
}

const ProjectorMode& CProjectorControl::Configured() const {
    static constexpr ProjectorMode dark = {};
    const ProjectorMode* const mode = driver_.CurrentModeGet();
    return mode != nullptr ? *mode : dark;
}

void CProjectorControl::Describe() {
    ProjectorMode mode = Configured();
    u16 pattern = 0, variant = 0;
    driver_.IsPDECompatible(&mode, nullptr, &pattern, &variant);
    const bool fired = enabled_ && status_.flags & Row::fired;
    const bool plays = HostPlays();
    if (plays && mode.mode != 0) reportedWidth_ = mode.mode;
    if (plays || exposedByHost_) {
        // Beside a programme that is off, others' light goes on.
        const bool isLit = plays && enabled_ ? fired
                                             : driver_.ProjectorIsFiring(filter_.currentFrameRate,
                                                                         nullptr, nullptr);
        filter_.currSetting->ae.strobePattern = isLit ? strobe_type_of(pattern) : 0;
        DotsDescribe();
    }

    const sProjectorTemperature reading = Temperatures(false, true);
    const auto scaled = [&](std::size_t i) {
        return arch::saturate<std::int32_t>(reading.temperatures[i] * 32);
    };
    if (reading.shutdownCause & 2) Notify(8, static_cast<u32>(scaled(2)) ^ 0x80000000);
    if (reading.shutdownCause & 4) Notify(9, static_cast<u32>(scaled(6)) ^ 0x80000000);

    const auto& t = reading.temperatures;
    PROJECTOR_TRACE(
        tracesTemperature,
        "ProjectorTemp: %d - {%0.3f, %0.3f, %0.3f}, {%0.3f, %0.3f, %0.3f}, %0.1f @%llu\n",
        filter_.clock.frameCount, t[0], t[1], t[2], t[3], t[4], t[5], t[6], ic::now_us());
    PROJECTOR_TRACE(tracesMetadata,
                    "ProjectorCntl Meta(%d): %d - %d, %d, %d, {%d, %d, %d, %d, %d}, %x, %d\n",
                    filter_.clock.frameCount, fired, filter_.currSetting->ae.strobePattern,
                    status_.index, mode.mode, PROJECTOR_CURRENTS(mode), pattern, variant);
    auto* const host =
        HostBlock(filter_.pHostMetaDataBuf.get()).section<sCIspMetaDataSharedProjector>();
    if (host == nullptr) return;
    const u32 type = filter_.currSetting->ae.strobePattern;
    *host = {.enabled = fired || (type != 0 && type != STROBE_TYPE_OFF),
             .frameType = u16(pattern == 0                   ? 8
                              : pattern == ic::flood_pattern ? 3
                                                             : 1),
             .index = u16(fired && status_.repeat != 0 ? status_.index : 0),
             .pulseWidth = mode.mode,
             .currents = {mode.low.current, mode.high.current, mode.flood.current},
             .pattern = pattern,
             .variant = variant,
             .temperatures = {scaled(1), scaled(2), scaled(4), scaled(5), scaled(0), scaled(3)},
             .moreCurrents = {mode.fourth.current, mode.fifth.current},
             .brellTemperature = scaled(6),
             .idle = (status_.flags & Row::idle) != 0};
}

/// The depth filter has to get the host's own dots, too: nobody else sees what is too close.
void CProjectorControl::DotsDescribe() {
    sProjectorMeta& meta = filter_.currSetting->projector;
    // A projector that is spared gives weaker dots than are wanted, which may have no reference.
    u16 wanted = 0;
    if (driver_.ProjectorIsFiring(filter_.currentFrameRate, nullptr, nullptr))
        driver_.IsPDECompatible(&meta.mode, nullptr, &wanted, nullptr);
    meta.evaluation = wanted;
    meta.bPDEFrame = wanted != 0 && wanted != ic::flood_pattern;
}

void CProjectorControl::FrameEnd() {
    constexpr u32 isNew = 1u << 31;
    if (auto* const host =
            HostBlock(filter_.pHostMetaDataBuf.get()).section<sCIspMetaDataSharedProjector>()) {
        host->throttle = faults_.throttle & isNew ? faults_.throttle : 0;
        faults_.throttle &= ~isNew;
        host->faults = std::exchange(faults_.words, {});
        if ((host->throttle | host->faults[0] | host->faults[1]) != 0)
            PROJECTOR_TRACE(tracesMetadata, "ProjectorError Meta: %x %08x%08x\n", host->throttle,
                            host->faults[0], host->faults[1]);
    }
    FrameTestStep();
}

void CProjectorControl::TimerStart(u32 microseconds) {
    const auto expired = [](unsigned long, void* filter) {
        static_cast<CImageCaptureAbrin*>(filter)->Signal(ic::projectorTimerSema);
    };
    TimerStop();
    timer_->Start(std::min(microseconds, ic::none32 / 1000) * 1000, 1, expired, &filter_);
}

void CProjectorControl::TimerStop() {
    if (timer_ != nullptr) timer_->Stop();
    port::clear(filter_.semaArray[ic::projectorTimerSema]);
}
