// The exposure control may put the sensor to sleep: three frames after it asks, until it says so.

#include "camera/filters/IC/core/common.h"

namespace {

using Pause = ic::StreamPause;

constexpr std::uint32_t trace_pauses = 1u << 31;
constexpr std::uint64_t minimum_unit = 600; // time codes in 100 µs

} // namespace

void CImageCaptureAbrin::PauseRequest(bool wanted) {
    const bool traced = options.debug & trace_pauses;
    if (!streaming || IsStopping()) return;
    if (wanted) {
        if (pause.state != Pause::running) return;
        pause.state = Pause::requested;
        if (traced) CLogger::Print("%s AE pause stream @ %llu\n", NameGet(), ic::now_us());
        return;
    }
    if (pause.state == Pause::paused) {
        if (hProjector != nullptr) hProjector->PowerUp();
        PauseWaitOut();
        // It would wait for the end of a frame, which a sensor with its old role may never send.
        const bool restarts = hFSM.In(State::MIPI_RECOVERY_PHASE0);
        if (restarts)
            hFSM.Post(Event::FVSYNC);
        else if (streams & ic::STREAM_IMAGE)
            StartDeviceStreaming(0, 0, 0);
        else
            hSensor->Standby(false);
        UpdateCoolDownState();
        if (traced || pause.minimum == ic::none16)
            CLogger::Print("%s AE stream restarted %d @ %llu\n", NameGet(),
                           static_cast<int>(hFSM.Get()), ic::now_us());
        pause.start = pause.minimum = 0;
        if (!restarts) WatchdogStart(frameDoneTimeoutFrames);
    }
    pause.state = Pause::running;
}

/// At the start of each frame.
void CImageCaptureAbrin::PauseStep() {
    const bool traced = options.debug & trace_pauses;
    if (pause.state < Pause::counting2) {
        // A stop waits only so long for a frame that doesn't get to memory, though others begin.
        if (!hFSM.In(State::STOPPING, State::STOPPING_IR)) WatchdogStart(frameDoneTimeoutFrames);
        if (pause.state == Pause::running) return;
        pause.state = static_cast<Pause::State>(pause.state + 1);
        if (traced)
            CLogger::Print("%s stream pause state %d @ %llu\n", NameGet(), pause.state,
                           ic::now_us());
        return;
    }
    port::stop_timer(pFrameDoneTimer);
    watchdogRuns = false;
    if (hProjector != nullptr) hProjector->PowerDown();
    hSensor->Standby(true);
    pause.state = Pause::paused;
    pause.start = IspTimeCodeGet();

    // The sensor ends the frame that it has begun, and the next too if it is told late.
    const auto elapsed = static_cast<u32>(ic::microseconds(pause.start - clock.risingVSyncTime));
    const auto period = static_cast<u32>(ic::quotient(256'000'000, currentFrameRate));
    const u32 frames = elapsed < 10'000 ? 1 : elapsed + 1000 < period ? 2 : 0;
    if (frames == 0)
        CLogger::Print("a big delay(%d us) occured in stream pause!\n", elapsed);
    else
        pause.minimum =
            static_cast<u16>((std::max(frames * period + 1000, elapsed) - elapsed) / 100);
    if (traced)
        CLogger::Print("%s stream stopping %d @ %llu fl %d\n", NameGet(),
                       static_cast<int>(hFSM.Get()), ic::us(clock.risingVSyncTime), period);
}

/// For a sensor that starts anew. Its frames come at once, and nobody wakes the projector for them.
void CImageCaptureAbrin::PauseBreak() {
    if (pause.state == Pause::paused && hProjector != nullptr) hProjector->PowerUp();
    pause.state = Pause::running;
}

void CImageCaptureAbrin::PauseWaitOut() {
    constexpr u64 roundUp = 5400; // a millisecond that has begun counts, but for its first tenth
    const u64 now = IspTimeCodeGet(), earliest = pause.start + pause.minimum * minimum_unit;
    if (pause.start == 0 || now >= earliest) return;
    CLogger::Print("%s stream pause too short @ %llu - %llu, min %d uS\n", NameGet(),
                   ic::us(pause.start), ic::us(now), pause.minimum * 100);
    port::sleep(static_cast<int>((earliest + roundUp - now) / ISP_TIME_CODES_PER_MS));
    pause.minimum = ic::none16;
}

void CImageCaptureAbrin::UpdateCoolDownState() {
    const u64 duration = ic::microseconds(IspTimeCodeGet() - pause.start);
    ++pause.counts[(duration > 100'000) + (duration > 250'000) + (duration > 400'000)];
}
