// What the host tells the projector to play.

#include "camera/filters/IC/projector/common.h"

using ic::ProjectorTable;

CProjectorControl::CProjectorControl(CImageCaptureAbrin& filter)
    : filter_(filter), driver_(*filter.hStrobe) {
    driver_.GetProjectorSpec(&made_);
    constexpr int room = ProjectorTable::modeCount;
    const HeapArray<ProjectorMode> modes(room, "pLut != 0");
    const int count = std::min(driver_.GetProjectorDefaultLUT(modes.get(), room), room);
    for (int i = 0; i < count; ++i) {
        modes[i].attributes &= ~ProjectorMode::inSequence;
        table_.ModeSet(modes[i], i, 0, made_);
    }
    table_.IdleModeSet(modes[0]);
}

CProjectorControl::~CProjectorControl() { ic::timer_return(timer_); }

ic::u32 CProjectorControl::Of(ProjectorMode& mode) { return driver_.GetPrimaryPulseWidth(&mode); }

void CProjectorControl::ModeSet(const ProjectorMode& mode, u32 count) {
    if (mode.mode >= ProjectorTable::modeCount)
        return PROJECTOR_ERROR("%s: Invalid projector mode index %d\n", filter_.NameGet(),
                               mode.mode);
    const CScopedLock guard(mutex_);
    driver_.GetProjectorSpec(&made_);
    if (!table_.ModeSet(mode, mode.mode, count, made_))
        PROJECTOR_ERROR("Gavrel max current unavailable. Set as ZERO.\n");
    PROJECTOR_TRACE(tracesModes, "%s - [%d]:  %x, {%d, %d, %d, %d, %d}\n", filter_.NameGet(),
                    mode.mode, mode.attributes, PROJECTOR_CURRENTS(mode));
}

bool CProjectorControl::SequenceSet(const u16* order, const u16* repeats) {
    const CScopedLock guard(mutex_);
    if (!table_.SequenceSet(order, repeats)) return false;
    Build();
    if (table_.Exists()) Begin();
    return true;
}

void CProjectorControl::Begin() {
    drivenByExposure_ = false;
    ++programme_;
}

/// At another pace the programme is still the same: what has ended it holds.
bool CProjectorControl::IdleCountSet(u8 count) {
    const CScopedLock guard(mutex_);
    if (count == table_.IdleCount()) return true;
    if (!table_.IdleCountSet(count)) return false;
    if (table_.Exists()) Build();
    return true;
}

ic::u32 CProjectorControl::Exposed() const { return filter_.streaming ? reportedWidth_ : 0; }

/// With nothing to play the projector rests, and is still watched.
void CProjectorControl::Build() {
    PROJECTOR_TRACE(tracesSignals, "%s: Projector Modes:\n", filter_.NameGet());
    RowsTrace(table_.Modes());
    if (table_.Build(Exposed())) return RowsTrace(table_.Frames());
    if (run_ != Run::stopped) Standby(true);
    Forget(); // the light may have been exposure control's
    Idle();
}

void CProjectorControl::RowsTrace(std::span<const Row> rows) const {
    if (!Has(tracesSignals)) return;
    for (int number = 0; const Row& row : rows) {
        const auto& [a, b, c] = std::tie(row.mode.low, row.mode.high, row.mode.flood);
        CLogger::Print("%s - %d:  %x, %d, {%d %d, %d}, {%d, %d, %d}, {%d, %d, %d}\n",
                       filter_.NameGet(), number++, row.mode.attributes, row.pulseWidth, a.current,
                       a.delay, a.pulseWidth, b.current, b.delay, b.pulseWidth, c.current, c.delay,
                       c.pulseWidth);
    }
}

void CProjectorControl::Idle() {
    exposedByHost_ |= HostPlays(); // the next records tell of its end
    if (table_.Exists()) enabled_ = false;
    table_.Drop();
    status_.flags = 0;
}

void CProjectorControl::PowerOn() {
    const CScopedLock guard(mutex_);
    driver_.AllowOn();
    if (!table_.Exists()) table_.Build(Exposed());
    enabled_ = true;
    putOut_ = false;
    wish_ = Wish::forgotten;
    OffFollow(); // or light that "off" has ended would go on
    if (run_ != Run::running) return;
    if (const u32 state = driver_.ProjectorState(false); state == 3 || state == 4)
        PELLUM_WARNING(filter_.debugLevel_, "Projector already in idle/active state\n");
    else
        PowerUp();
}

void CProjectorControl::PowerOff() {
    const CScopedLock guard(mutex_);
    enabled_ = false;
    putOut_ = true;
    wish_ = Wish::revoked;
    status_.flags = 0;
    if (run_ == Run::running) run_ = Run::offRequested;
}

void CProjectorControl::SessionEnd() {
    const CScopedLock guard(mutex_);
    Idle();
    enabled_ = putOut_ = false;
    first_ = {};
    frameTest_ = {};
}

bool CProjectorControl::ScriptSet(std::string_view text) {
    const CScopedLock guard(mutex_);
    if (text.starts_with("#!framelength")) return FrameTestLoad(text);
    if (table_.HasScript())
        CLogger::Print("%s ERROR: Script of ch %zu not cleared yet, will dump anyway.\n",
                       filter_.NameGet(), filter_.channel);
    if (!table_.ScriptLoad(text)) return false;
    PROJECTOR_TRACE(tracesSignals, "%s: %d proj params loaded.\n", filter_.NameGet(),
                    static_cast<int>(table_.ScriptSize()));
    return true;
}

void CProjectorControl::ScriptEnable() {
    const CScopedLock guard(mutex_);
    if (table_.HasScript()) Begin();
    table_.ScriptEnable(Exposed());
    RowsTrace(table_.Frames());
}

bool CProjectorControl::FrameTestLoad(std::string_view text) {
    CLogger::Print("%s misc script.\n", filter_.NameGet());
    const std::size_t lines = ic::count_lines(text);
    if (lines > ProjectorTable::maxRows) return false;
    FrameTest test = {{lines, std::nothrow}};
    if (!test.entries) return false;
    while (!text.empty() && test.count < lines) // the host can change the text meanwhile
        if (const ic::ScriptLine line(ic::next_line(text)); line.Counts())
            test.entries[test.count++] = {static_cast<u16>(line.fields[1]),
                                          static_cast<u16>(line.fields[3])};
    frameTest_ = std::move(test);
    return true;
}

/// The exposure stays whoever has ordered it. A value of 0 stays as it is.
void CProjectorControl::FrameTestStep() {
    if (frameTest_.count == 0) return;
    // Each step orders as many rows as a frame takes. What others order would wait behind them for
    // longer and longer, so it goes first.
    const bool isQueued = filter_.TakesExposures();
    if (isQueued && filter_.exposure.aeUpdateQueue.UpdateQueueSize() >
                        filter_.hSensor->ExposureUpdateDelayGet())
        return;
    const std::size_t entry = frameTest_.next++ % frameTest_.count;
    const auto [rate, gain] = frameTest_.entries[entry];
    PROJECTOR_TRACE(tracesFrames, "TestMiscUpdate[%d] %x {%x %x} @%llu uS\n",
                    static_cast<int>(entry), filter_.currentFrameRate, rate, gain, ic::now_us());
    if (!isQueued) {
        if (rate != 0) filter_.start.pulseRate = rate;
        if (gain != 0) filter_.start.hostAnalogGain = gain;
        return;
    }
    sAEMetaDataExt& ae = filter_.ManualUpdateBegin();
    ae.updateFlags = 0;
    if (rate != 0) {
        const sSensorModeConfig& mode = filter_.SensorConfig();
        ae.updateFlags |= AE_REQUEST_EXPOSURE | AE_REQUEST_FRAME_LENGTH;
        ae.vFrameSize = static_cast<u32>(u64{mode.frameLength} * mode.maxFps / rate);
        filter_.AdjustExposure(ae, false);
    }
    if (gain != 0) {
        ae.updateFlags |= AE_REQUEST_ANALOG_GAIN;
        ae.gainAnalog = gain;
        ae.gainSensor = ae.gainDigi = ic::unity;
        filter_.AdjustAEGains(ae);
    }
    filter_.ManualUpdateEnd(ae.updateFlags);
}
