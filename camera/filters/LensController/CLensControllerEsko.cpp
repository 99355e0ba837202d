/*
 * Runs the lens drivers of all channels from one task. Interrupts and the timer do no more than
 * note a time and signal a semaphore; SignalProcessor then finds the channel and event from the
 * semaphore's place in signals_ and calls the driver. Motion, focus and frame buffers reach the
 * same drivers through BufferProcessor, and FrameDone writes the lens's part into the frame's
 * records. The timer also paces the supply voltage, which follows the currents and temperatures of
 * the modules. A channel must stop streaming before its driver goes, because Tick does not test
 * for one.
 */
#include "camera/filters/LensController/CLensControllerEsko.h"

#include "camera/common/TaskSignals.h"
#include "camera/common/trace.h"
#include "camera/devices/CAutoFocusDevice.h"
#include "camera/drivers/FE/CConfigDrv.h"
#include "camera/drivers/POWER/CPowerSupply.h"
#include "camera/drivers/Timer/CISPTimer.h"
#include "camera/records/capture/pins.h"
#include "camera/records/channels.h"
#include "camera/records/metadata.h"
#include "camera/records/motion.h"
#include "camera/system/CSystemConfigurator.h"
#include "camera/system/traits/board_traits.h"
#include "pellum/buffers/CBuffer.h"
#include "pellum/link/CEnvironment.h"
#include "pellum/objects/CLogger.h"
#include "pellum/port/port.h"

namespace {

constexpr std::size_t stack_size = 4608;
// The supply is worked out on every fifth timer tick: at a rate of 1000 a second that is once in 5
// ms.
constexpr unsigned ticks_to_supply = 5;
// Bits of the interrupt status, not counters: a status of 12 holds both.
enum : unsigned { sif_frame_start = 4, sif_frame_end = 8 };

} // namespace

// --- life ----------------------------------------------------------------------------------------

CLensControllerEsko::CLensControllerEsko(const char* name, CObject* parent, int priority,
                                         std::size_t channels, const Generation& generation)
    : CLensController(name, parent, priority, channels), firstInterrupt_(generation.firstInterrupt),
      lensCtrlTimer(CSystemConfigurator::Instance()->ISPTimerGet()) {
    // The tables for channels and signals have a fixed size, so a larger count would index past
    // their ends.
    PELLUM_CHECK_TEXT(ASSERT, "maxCh >= channels", channels <= std::size(channels_));
    PELLUM_CHECK(ASSERT, NULL != lensCtrlTimer);
    const camera::LensSupply boards = camera::board_traits().lens_supply;
    for (const lens::SupplyRow& row : generation.supplies)
        if (row.boards == boards) supply_ = &row;
    // Without a row for this board there is nothing to calculate with, so the supply stays off. A
    // board with a constant supply is expected to have no row and is not reported.
    supplyOn_ = supply_ != nullptr;
    if (!supplyOn_ && boards != camera::LensSupply::constant)
        CLogger::Print("%s: platform ID 0x%zx is not support\n", "CommonInit",
                       std::size_t{CEnvironment::instance->PlatformIdGet()});

    // One text for each event, in the order of the Event values. signals_ holds a channel's events
    // side by side and the timer's semaphore in the very last place, which is why the loop stops
    // one short.
    constexpr const char* checks[] = {
        "i2cSema[i] != (SEMA)0", "risingVSynch[i] != (SEMA)0", "frameDoneSema[i] != (SEMA)0",
        "oisModeSwitchSema[i] != (SEMA)0", "afTimerSema[i] != NULLSEMA"};
    for (std::size_t i = 0; i < std::size(signals_) - 1; ++i)
        signals_[i] = acquire_task_signal(checks[i % EVENT_TOT]);
    *std::rbegin(signals_) = acquire_task_signal("lensCtrlSema != (SEMA)0");
    // Has to follow the loop, since the task is given the filled table of semaphores to wait for.
    Spawn(stack_size, std::size(signals_), signals_, true);
    PELLUM_MESSAGE(debugLevel_, "%s: Created! (%p)", NameGet(), static_cast<void*>(this));
}

CLensControllerEsko::~CLensControllerEsko() {
    // The interrupt handler holds a pointer to this object, so it must be gone before the object
    // is. Slots that were never registered have handle 0 and are passed over.
    for (std::size_t ch = 0; ch < std::size(channels_); ++ch)
        InterruptsUnregister(ch);
    // The timer signals through an address inside signals_, so it has to be stopped before it is
    // returned and before that table goes.
    LensCtrlStop();
    CSystemConfigurator::Instance()->ISPTimerReturn(lensCtrlTimer);
    PELLUM_MESSAGE(debugLevel_, "%s: Deleted! (%p)", NameGet(), static_cast<void*>(this));
}

/// On the task that uses the drivers, so nothing of theirs is under way.
void CLensControllerEsko::TearDownExecute() {
    for (std::size_t ch = 0; ch < std::size(channels_); ++ch)
        ChannelRelease(ch);
    PELLUM_MESSAGE(debugLevel_, "%s: TearDown! (%p)", NameGet(), static_cast<void*>(this));
}

void CLensControllerEsko::ChannelRelease(std::size_t ch) {
    // Capture ends while the drivers still exist. Tick calls the driver of a streaming channel
    // without testing the pointer, so the driver may not go first.
    CmdCaptureStart({ch, true}, false);
    // The next driver tells its host that there is no boost.
    if (channels_[ch].boosted) CmdOisBoostModeSet({ch, true}, {});
    channels_[ch].afDriver = nullptr;
    channels_[ch].driver = nullptr;
}

// --- the beat ------------------------------------------------------------------------------------

bool CLensControllerEsko::Captures() const {
    return std::ranges::any_of(channels_, &Channel::streaming);
}

// Asking for the rate already set leaves the timer running undisturbed; another rate stops and
// restarts it. The period is in whole nanoseconds and rounds down: a rate of 3000 gives 333333.
void CLensControllerEsko::LensCtrlStart(unsigned rate) {
    constexpr unsigned second = 1'000'000'000;
    if (rate == timerRate_) return;
    LensCtrlStop();
    const auto ticked = [](unsigned long, void* semaphore) {
        pellum::port::signal(*static_cast<const SEMA*>(semaphore));
    };
    lensCtrlTimer->Start(second / rate, CISPTimer::endless, ticked,
                         &signals_[std::size(signals_) - 1]);
    PELLUM_MESSAGE(debugLevel_, "OIS Timer started! %p, 0x%x\n", static_cast<void*>(lensCtrlTimer),
                   rate);
    timerRate_ = rate;
}

// The rate doubles as the sign that the timer runs, with 0 for stopped. Swapping it out makes a
// second call do nothing.
void CLensControllerEsko::LensCtrlStop() {
    if (std::exchange(timerRate_, 0) != 0) lensCtrlTimer->Stop();
}

void CLensControllerEsko::InterruptsRegister(std::size_t ch) {
    // Captures nothing, so that it can serve as a plain callback; the filter comes back as the
    // pointer given at registration. The channel is the distance from the first source: with a
    // first source of 40, source 41 is channel 1. The sources of the channels must therefore be
    // consecutive.
    const auto handler = [](void* filter, unsigned status, eQispInterruptSource source) {
        auto& self = *static_cast<CLensControllerEsko*>(filter);
        self.FrameInterrupt(source - self.firstInterrupt_, status);
        return 1;
    };
    int& handle = channels_[ch].interrupt;
    handle = CConfigDrv::Instance(nullptr)->InterruptRegister(
        static_cast<eQispInterruptSource>(firstInterrupt_ + ch), handler, this);
    PELLUM_CHECK(ASSERT, handle != 0);
}

void CLensControllerEsko::InterruptsUnregister(std::size_t ch) {
    if (const int handle = std::exchange(channels_[ch].interrupt, 0); handle != 0)
        CConfigDrv::Instance(nullptr)->InterruptUnregister(handle);
}

/// Both may come at once.
void CLensControllerEsko::FrameInterrupt(std::size_t ch, unsigned status) {
    if (status & sif_frame_start) {
        // The time is stored before the signal, so that the woken task finds the time of this
        // frame and not of the last.
        channels_[ch].frameStart = IspTimeCodeGet();
        pellum::port::signal(Signal(ch, frameStarted));
    }
    if (status & sif_frame_end) {
        channels_[ch].frameEnd = IspTimeCodeGet();
        pellum::port::signal(Signal(ch, frameEnded));
    }
}

// The place in signals_ gives both numbers: with five events, place 7 is channel 1 (7 / 5) and
// event 2 (7 % 5). Signals that come while no channel captures are used up without effect.
int CLensControllerEsko::SignalProcessor(SEMA semaphore) {
    if (!Captures()) return 0;
    const std::size_t place = std::ranges::find(signals_, semaphore) - signals_;
    if (place == std::size(signals_) - 1) return Tick(), 0;
    Channel& channel = channels_[place / EVENT_TOT];
    CLensCtrlDrv* const driver = channel.driver.get();
    if (driver == nullptr) return 0;
    CLensCtrlAfDrv* const focus = channel.afDriver.get();
    switch (static_cast<Event>(place % EVENT_TOT)) {
    case measured:
        // Captures is true as soon as any channel streams, so this one has to be asked separately.
        if (channel.streaming) driver->I2CEvent();
        break;
    case frameStarted:
        driver->ProcessRVSync();
        driver->TemperatureReadout();
        if (focus != nullptr) focus->VBlankProcessingSet(false, channel.frameStart);
        break;
    case frameEnded:
        driver->ProcessFVSync();
        if (focus != nullptr) focus->VBlankProcessingSet(true, channel.frameEnd);
        break;
    case modeSwitched:
        driver->OisModeSwitchDone();
        break;
    case delayed:
        if (focus != nullptr) focus->DelayDone();
        break;
    case EVENT_TOT:
        break;
    }
    return 0;
}

void CLensControllerEsko::Tick() {
    for (const Channel& channel : channels_)
        if (channel.streaming) channel.driver->TimerEvent();
    // The count goes up even while the supply is off, because it is the first operand. Counts 0, 5
    // and 10 reach the supply.
    if (ticks_++ % ticks_to_supply == 0 && supplyOn_) DynamicVoltage();
}

// Needs supply_, so it may run only while supplyOn_ is set. A module without a driver counts with
// zero currents and temperature 0.
void CLensControllerEsko::DynamicVoltage() {
    sDynamicVoltageCurrent currents[2] = {};
    float temperatures[2] = {};
    for (const std::size_t ch : {0, 1}) {
        const CLensCtrlDrv* const driver = channels_[ch].driver.get();
        // The q33 has no second module.
        if (driver == nullptr || (ch == TELE_CAM_CH && supply_->boards == camera::LensSupply::q33))
            continue;
        const std::uint64_t stabiliser = driver->getCurret();
        // Two signed 16-bit currents are packed in one number, X in the low half. 0x0005FFFE gives
        // X = -2 and Y = 5.
        currents[ch].oisX = static_cast<std::int16_t>(stabiliser);
        currents[ch].oisY = static_cast<std::int16_t>(stabiliser >> 16);
        driver->Focus()->APSGetRawActuatorValue(&currents[ch].focus);
        // Taken relative to the zero code, so the sign tells the direction: a raw 600 with a zero
        // code of 512 leaves 88.
        currents[ch].focus -= driver->Focus()->APSGetZeroCode();
        temperatures[ch] = driver->TemperatureGet();
    }
    const int code = lens::supply_code(*supply_, currents,
                                       std::max(temperatures[0], temperatures[1]), supplyMargin_);
    CPowerSupply* const supply = CPowerSupply::Instance();
    // The output is set only when the code differs from the last one, which spares the supply a
    // write on each round.
    if (std::exchange(supplyCode_, code) != code && supply != nullptr)
        supply->MiscOutputSet(POWER_OUTPUT_ACTUATOR, 0.0f, code, SIZE_MAX);
}

// --- what comes in -------------------------------------------------------------------------------

void CLensControllerEsko::DataProcessor(std::size_t pin, std::size_t size, void* data) {
    struct ModeSwitch {
        std::uint32_t mode;
        std::uint8_t enter;
    };
    CLensCtrlDrv* const driver = channels_[InputPinChannel(pin)].driver.get();
    // The size is tested before the data is read. With its padding the record takes 8 bytes, so a
    // message of 5 is ignored.
    if (pin % in_.pins != LC_INPUT_FRAME_DONE || driver == nullptr || size < sizeof(ModeSwitch))
        return;
    const auto request = camera::load<ModeSwitch>(data);
    if (request.enter != 0)
        driver->OisModeSwitchEnter(request.mode);
    else
        driver->OisModeSwitchExit();
}

void CLensControllerEsko::BufferProcessor(std::size_t pin, std::size_t count, CBuffer** buffers,
                                          std::size_t, void*) {
    Channel& channel = channels_[InputPinChannel(pin)];
    CLensCtrlAfDrv* const focus = channel.afDriver.get();
    const std::span all(buffers, count);
    // Null unless exactly one buffer came, so the motion and focus cases need a single test.
    const CBuffer* const only = count == 1 ? buffers[0] : nullptr;
    switch (pin % in_.pins) {
    case LC_INPUT_FRAME_DONE:
        FrameDone(channel, all);
        break;
    case LC_INPUT_MOTION:
        PELLUM_CHECK(ASSERT, count == 1);
        if (only == nullptr || channel.driver == nullptr) break;
        if (focus != nullptr)
            focus->MotionDataProcess(static_cast<const sMotionDataMeta*>(only->DataPointer()));
        channel.driver->MotionDataProcess(static_cast<const sMotionDataMeta*>(only->DataPointer()),
                                          channel.apsMotion, channel.oisMotion);
        break;
    case LC_INPUT_AF_CONTROL:
        PELLUM_CHECK(ASSERT, count == 1);
        if (only != nullptr && focus != nullptr) focus->AfControl(only->Tag(), only->DataPointer());
        break;
    }
    // Every case leaves by `break` to get here, since each buffer must be released once. A return
    // from the switch would keep them all. FrameDone takes its own share of a frame that it needs
    // for longer.
    for (CBuffer* const buffer : all)
        if (buffer != nullptr) buffer->Release();
}

/// The drivers add what they know of the lens to the frame's records. Whoever waits for the focus's
/// part is told when that is there.
void CLensControllerEsko::FrameDone(Channel& channel, std::span<CBuffer* const> buffers) {
    TracePoint(KTRACE_EVENT_CBESBUFFERIN);
    enum : std::size_t { previous = 3, current = 4, host_copy = 5 };
    const auto buffer = [&](std::size_t place) {
        // A short list is allowed: a place past its end reads as no buffer, and the steps that
        // need it are skipped.
        return place < buffers.size() ? buffers[place] : nullptr;
    };
    const auto record = [&](std::size_t place) {
        const CBuffer* const it = buffer(place);
        return it != nullptr ? static_cast<sMetaData*>(it->DataPointer()) : nullptr;
    };
    sMetaData* const frame = record(CIC_BUFFER_METADATA);
    const HostBlock host(buffer(CIC_BUFFER_HOST_METADATA)), copy(buffer(host_copy));
    CLensCtrlAfDrv* const focus = channel.afDriver.get();

    // Without a host block the frame serves to start the focus. The frame is held even if the
    // start fails.
    if (!host && focus != nullptr && frame != nullptr) {
        if (focus->FocusStart(frame) != 0)
            PELLUM_ERROR(debugLevel_, "%s: %s: focus start failed", NameGet(), "BufferProcessor");
        channel.focusFrame = HeldBuffer::Share(buffer(CIC_BUFFER_METADATA));
    }
    if (CLensCtrlDrv* const driver = channel.driver.get()) {
        driver->ProcessFVSync();
        if (frame != nullptr) driver->UpdateInternalMetaData(frame);
        if (host) driver->UpdateHostMetaData(host, channel.frameEnd);
        if (copy) driver->CopyHostMetaData(copy, host);
        driver->NewFrame(frame);
    } else {
        // Reached when the channel has no driver. The focus part and the signal below still run.
        PELLUM_WARNING(debugLevel_, "LensC (ch %zu): previous frame not done yet, input dropped",
                       static_cast<std::size_t>(&channel - channels_));
    }
    sMetaData *const before = record(previous), *const now = record(current);
    if (focus != nullptr && before != nullptr && now != nullptr) {
        // The host's block and its copy get the focus's part only if the update returned 0; the
        // frame is held either way.
        const bool updated = focus->UpdateInternalMetaData(before, now) == 0;
        channel.focusFrame = HeldBuffer::Share(buffer(current));
        if (updated && host) focus->UpdateHostMetaData(host);
        if (updated && copy) focus->CopyHostMetaData(copy, host);
    }
    // Stands last and outside the tests above, so that a waiting task is woken even when there is
    // no focus driver or its update failed.
    if (frame != nullptr && frame->afMetaDoneSema != 0)
        pellum::port::signal(static_cast<SEMA>(frame->afMetaDoneSema));
}
