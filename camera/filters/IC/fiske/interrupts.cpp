// Handlers only note what has happened, and signal the task.

#include "camera/filters/IC/CImageCaptureFiske.h"

#include "camera/filters/IC/core/common.h"
#include "pellum/hardware/CISRManager.h"

namespace {

// Interrupt sources. Side bands have two each.
constexpr std::size_t axi_source = 0, first_interface_source = 1, first_side_band_source = 6,
                      first_interface_dma_source = 14, destination_done_source = 56,
                      source_done_source = 57;
constexpr unsigned strobe_line = 12;

// sif_errors joins five bits, and one of them is enough to report an error. One status can carry
// several of these events at once.
enum : ic::u32 {
    sif_frame_start = 0x4,
    sif_frame_end = 0x8,
    sif_dma_done = 0x10,
    sif_arm_missed = 0x400,
    sif_errors = 0x9380,
    sif_thumbnail_done = 0x4000,
};

} // namespace

// The handler is a template argument, so the lambda captures nothing and can be passed as a plain
// function; the filter comes back through the pointer registered with it.
template <auto handler>
void CImageCaptureFiske::Listen(std::size_t source) {
    // A 0 marks a free slot. There must be one for each source that is registered, and the new
    // handle goes straight into it.
    int& handle = *std::ranges::find(isrHandles, 0);
    handle = CConfigDrv::Instance(nullptr)->InterruptRegister(
        static_cast<eQispInterruptSource>(source),
        [](void* filter, unsigned int status, eQispInterruptSource from) {
            (static_cast<CImageCaptureFiske*>(filter)->*handler)(status, from);
            return 1;
        },
        this);
    PELLUM_CHECK(ASSERT, handle != 0);
}

void CImageCaptureFiske::InterruptsRegister() {
    const sConnectivities& wiring = ic::connectivity(channel);
    // Old errors are wiped before a handler can note new ones.
    sideBands = {};
    Listen<&CImageCaptureFiske::AxiErrorISR>(axi_source);
    Listen<&CImageCaptureFiske::SensorInterfaceISR>(first_interface_source + sifIndex);
    Listen<&CImageCaptureFiske::SensorInterfaceISR>(first_interface_dma_source + sifIndex);
    Listen<&CImageCaptureFiske::SrcDoneISR>(source_done_source);
    // Each band has two neighbouring sources, in and then out: for band 1 they are 6 + 2 = 8 and
    // 9.
    for (int band = 0; band < std::ssize(sideBands); ++band) {
        if (wiring.sideBand == band)
            Listen<&CImageCaptureFiske::SideBandInISR>(first_side_band_source + 2 * band);
        if (std::ranges::count(wiring.SDPOut, band) != 0)
            Listen<&CImageCaptureFiske::SideBandOutISR>(first_side_band_source + 2 * band + 1);
    }
    if (hMipiDrv != nullptr)
        hMipiDrv->InstallCallback(
            [](void* filter, unsigned int, unsigned int status) {
                static_cast<CImageCaptureFiske*>(filter)->MIPIInterruptCallback(status);
            },
            this);
    // Without a strobe that is ready, or with bit 1 of the error word set, its line isn't
    // registered and the handle stays 0.
    if (hStrobe == nullptr || !hStrobe->ISRReady() || projector.errorWord & 2) return;
    rtosStrobeISRHandle = CISRManager::Instance()->Register(
        strobe_line,
        +[](void* filter) {
            static_cast<CImageCaptureFiske*>(filter)->Signal(ic::strobeErrorSema);
            return 1;
        },
        this);
    PELLUM_CHECK(ASSERT, rtosStrobeISRHandle != 0);
}

// Masks or unmasks either the sources that belong to no single interface or the two of the
// interface numbered by which.
void CImageCaptureFiske::InterruptsControl(bool disable, int which) {
    CConfigDrv& isp = *CConfigDrv::Instance(nullptr);
    const auto control = [&](std::initializer_list<std::size_t> sources) {
        for (const std::size_t source : sources)
            (isp.*(disable ? &CConfigDrv::Mask : &CConfigDrv::Unmask))(
                static_cast<eQispInterruptSource>(source));
    };
    if (which != commonInterrupts)
        return control({first_interface_source + which, first_interface_dma_source + which});
    control({axi_source, destination_done_source, source_done_source});
    // The strobe's line is touched only if InterruptsRegister has taken it.
    if (rtosStrobeISRHandle == 0) return;
    if (disable)
        CISRManager::Instance()->Mask(strobe_line);
    else
        CISRManager::Instance()->Unmask(strobe_line);
}

void CImageCaptureFiske::InterruptsUnregister() {
    // The exchange zeroes a handle as it is given back, so a second call does nothing and Listen
    // finds the slots free again.
    for (int& handle : isrHandles)
        if (handle != 0)
            CConfigDrv::Instance(nullptr)->InterruptUnregister(std::exchange(handle, 0));
    if (rtosStrobeISRHandle != 0)
        CISRManager::Instance()->Unregister(std::exchange(rtosStrobeISRHandle, 0));
}

/// A frame is in memory when its source and all its DMAs are done, in whichever order.
void CImageCaptureFiske::DMACollect(u32 done) {
    // Bits gather here until those asked for are there. If image and thumbnail are awaited, the
    // first of them returns below; the second goes on if the source is done, and otherwise
    // SrcDoneISR calls again with 0. A replay has no source to wait for.
    intCollectedDMA |= done;
    if (intCollectDMA == 0 || (intCollectDMA & ~intCollectedDMA) != 0 ||
        !(sourceDone || IsReplaying()))
        return;
    // Clearing this makes the signal come once for each frame: later calls return above.
    intCollectDMA = 0;
    sourceDone = false;
    // Memory can be complete before the frame's end has been noted. If capturedFrame still says 41
    // while 42 is in progress, the buffer belongs to 42.
    if (clock.inProgress && capturedFrame.frameCount + 1 == clock.frameCount)
        capturedFrame = {clock.frameCount, clock.risingVSyncTime};
    frameInMemory = capturedFrame;
    Signal(ic::dmaDoneSema);
}

void CImageCaptureFiske::AxiErrorISR(u32 status, u32) {
    constexpr u32 faults = 0xFF03F;
    // Other bits are ignored and leave the last noted error in place.
    if (!(status & faults)) return;
    errors.axiStatus = status;
    Signal(ic::axiErrorSema);
}

void CImageCaptureFiske::SensorInterfaceISR(u32 status, u32) {
    const auto ended = [&] {
        FrameEndStamp();
        Signal(ic::frameDoneSema);
    };
    // A handler that comes late finds the end of one frame and the start of the next.
    const bool endFirst = status & sif_frame_end && clock.inProgress;
    if (endFirst) ended();
    if (status & sif_frame_start) {
        sWordPair stamp = {};
        hSif->TimeCodeGet(&stamp.low, &stamp.high);
        // A stamp of 0, or the same one as for the last frame, tells nothing about this start; the
        // present time takes its place.
        FrameStartStamp(stamp.value() != 0 && stamp.value() != clock.risingVSyncTime
                            ? stamp.value()
                            : IspTimeCodeGet());
        Signal(ic::risingVSynch);
    }
    if (status & sif_frame_end && !endFirst) ended();
    // This follows the start and the end because DMACollect reads the clock that they set.
    if (status & sif_dma_done) DMACollect(DONE_IMAGE);
    if (status & sif_thumbnail_done) DMACollect(DONE_THUMBNAIL);
    // An arm can also turn out late after SensorInterfaceGo has reported success.
    if (status & sif_arm_missed) {
        ++errors.missedArmCount;
        Signal(ic::armSema);
    }
    if (status & sif_errors) {
        errors.sifStatus = status;
        Signal(ic::sifErrorSema);
    }
}

/// All cameras hear of all sources.
void CImageCaptureFiske::SrcDoneISR(u32 status, u32) {
    // A replay ends with its input DMA, whose bits start at 4: input 1 is bit 5.
    if (IsReplaying() && status >> (4 + ReplayGetDMAInputIndex()) & 1) Signal(ic::frameDoneSema);
    // If no DMA is awaited, the event is dropped; sourceDone would otherwise stay set and count
    // for a later frame.
    if (!(status >> sifIndex & 1) || intCollectDMA == 0) return;
    sourceDone = true;
    // No new bit, just another look: the DMAs may have been done before the source.
    DMACollect(0);
}

void CImageCaptureFiske::SideBandOutISR(u32 status, u32 source) {
    constexpr u32 frameStart = 1, dmaDone = 2;
    // The division drops the lowest bit, so both sources of a band find the same entry: 8 and 9
    // give 1.
    SideBand& band = sideBands[(source - first_side_band_source) / 2];
    band.out = status;
    // If the status tells of both, the end of the transfer wins and the start isn't stamped. A
    // status with neither is an error.
    if (status & dmaDone) {
        intCollectedDMA |= DONE_SIDEBAND;
        Signal(ic::subband0Sema);
    } else if (status & frameStart) {
        FrameStartStamp(IspTimeCodeGet());
        Signal(ic::risingVSynch);
    } else {
        band.errorTime = IspTimeCodeGet();
        Signal(ic::subband0ErrSema);
    }
}

void CImageCaptureFiske::SideBandInISR(u32 status, u32 source) {
    constexpr u32 done = 0x80;
    // A finished transfer needs no action here, since SideBandOutISR and the MIPI callback note
    // the data.
    if (status & done) return;
    SideBand& band = sideBands[(source - first_side_band_source) / 2];
    band.in = status;
    band.errorTime = IspTimeCodeGet();
    Signal(ic::subband0ErrSema);
}

void CImageCaptureFiske::MIPIInterruptCallback(u32 status) {
    constexpr u32 error = 1, nonImageData = 0x2000;
    // With an error the data doesn't count as collected, even if its bit is set too.
    if (status & error)
        Signal(ic::mipiErrorSema);
    else if (status & nonImageData)
        DMACollect(DONE_SIDEBAND);
}

/// By a link that has failed just for a moment: others begin, but that one will never be in memory.
bool CImageCaptureFiske::CapturedFrameIsCutOff() const {
    // Frame 10 may still be on its way to memory when 11 starts. At the start of 12, 10 + 1 < 12
    // holds, and it is given up.
    return hFSM.In(State::WAITDMA) && intCollectDMA != 0 && !IsReplaying() &&
           clock.armedFrame + 1 < clock.frameCount;
}

// Runs for signals that the handlers have sent. A break passes the signal on to the base class as
// well; a return means that it has been dealt with here.
void CImageCaptureFiske::SignalProcess(ic::Signal signal) {
    constexpr u32 sideBandFaults = 0x1C;
    switch (signal) {
    case ic::risingVSynch:
        if (!streaming) break;
        // A simulated sensor raises no interrupt, so its frame is stamped here, before the counts
        // are compared.
        if (hSensor->IsSimulated()) FrameStartStamp(IspTimeCodeGet());
        // If frame 7 was the last to be started and the count is now 10, then 10 - 7 - 1 = 2 were
        // skipped.
        if (const u32 skipped = clock.frameCount - lastStartedFrame - 1; skipped != 0)
            PELLUM_ERROR(debugLevel_, "%s RVsync not match! %d skipped, last %d\n", NameGet(),
                         skipped, clock.frameCount);
        if (CapturedFrameIsCutOff() && RecoveryEnabled()) hFSM.Post(Event::MIPI_ERR);
        // With a projector it is told of the frame, and the exposure update isn't triggered from
        // here.
        if (hProjector != nullptr)
            hProjector->FrameStart();
        else if (TriggersAtFrameStart())
            AEUpdateTrigger(true);
        // Once in a stream, at its first frame, when the link carries data.
        if (clock.frameCount == 1 && hLPDP != nullptr)
            hLPDP->PHYCheckEqualizationBypass(static_cast<int>(channel));
        break;
    case ic::strobeErrorSema:
        CLogger::Print("Strobe ERROR Triggerred %llu\n", ic::now_us());
        // A start that has been counted but not yet processed is reported together with the fault.
        if (const u32 waiting = clock.frameCount - lastStartedFrame; waiting != 0)
            PELLUM_ERROR(debugLevel_, "%s RVsync(%d) skipped! last %d\n", NameGet(), waiting,
                         lastStartedFrame);
        if (hProjector != nullptr) return hProjector->FaultInterrupt();
        // Without a projector driver to ask, bit 0 keeps the fault for later.
        projector.errorWord |= 1;
        return;
    case ic::subband0Sema:
        if (!(streams & ic::STREAM_IMAGE)) hFSM.Post(Event::GO_SDP_DMA);
        return;
    case ic::subband0ErrSema:
        // The signal doesn't say which band it was, so all are looked at. Clearing each entry
        // keeps an old error from being logged again with the next one.
        for (int number = 0; SideBand & band : sideBands) {
            if (band.in != 0 || band.out & sideBandFaults)
                PELLUM_ERROR(debugLevel_, "%s: Sideband%d error %x %x @%llu\n", NameGet(), number,
                             band.in, band.out, ic::us(band.errorTime));
            band = {};
            ++number;
        }
        return;
    default:
        break;
    }
    CImageCaptureAbrin::SignalProcess(signal);
}
