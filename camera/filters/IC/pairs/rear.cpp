// The rear pair's machines, the order of its frames' ends, and who leads what.

#include "camera/filters/IC/CImageCaptureFiskeDualPrime.h"
#include "camera/filters/IC/core/common.h"
#include "camera/records/white_balance/slave.h"
#include "pellum/make.h"

using fsm::on, fsm::state;
using enum ic::MasterState;
using enum ic::SlaveState;
using enum ic::SyncEvent;

// clang-format off
constinit const sCFSMElem CImageCaptureFiskeDualPrime::MasterFSMDefinition[] = {
    sCFSMElem::Header("IC_MASTER"),
    state<MASTER_IDLE>,
        on<HW_SYNC_TRIGGER,   MASTER_LOCKED, &Self::FSMMasterHWSyncTrigger>,
    state<MASTER_LOCKED>,
        on<MASTER_SYNC_START, MASTER_LOCKED, &Self::FSMMasterCaptureFrame>,
        on<MASTER_FV,         MASTER_LOCKED, &Self::FSMMasterSyncProcessFrame>,
        on<MASTER_RV,         MASTER_LOCKED, &Self::FSMMasterSyncingRising>,
        on<MASTER_SYNC_STOP,  MASTER_IDLE,   &Self::FSMMasterSyncExit>,
    sCFSMElem::End(),
};
// A slave gets from idle to SLAVE_LOCKED by way of SLAVE_WAIT_FOR_FIRST_SYNC, and what locks it
// there is the start of a frame. The waiting state has no row for SLAVE_FV, so the end of a frame
// whose start came before the trigger is not processed as one of the pair's. A new stream start
// sends a locked slave back to waiting, with no action.
constinit const sCFSMElem CImageCaptureFiskeDualPrime::SlaveFSMDefinition[] = {
    sCFSMElem::Header("IC_SLAVE"),
    state<SLAVE_IDLE>,
        on<HW_SYNC_TRIGGER,    SLAVE_WAIT_FOR_FIRST_SYNC, &Slave::FSMSlaveHWSyncTrigger>,
    state<SLAVE_LOCKED>,
        on<SLAVE_FV,           SLAVE_LOCKED,              &Slave::FSMSlaveSyncProcessFrame>,
        on<SLAVE_RV,           SLAVE_LOCKED,              &Slave::FSMSlaveSyncingRising>,
        on<SLAVE_STREAM_START, SLAVE_WAIT_FOR_FIRST_SYNC>,
        on<SLAVE_SYNC_STOP,    SLAVE_IDLE,                &Slave::FSMSlaveSyncExit>,
    state<SLAVE_WAIT_FOR_FIRST_SYNC>,
        on<SLAVE_SYNC_STOP,    SLAVE_IDLE,                &Slave::FSMSlaveSyncExit>,
        on<SLAVE_RV,           SLAVE_LOCKED,              &Slave::FSMSlaveSyncingRising>,
    sCFSMElem::End(),
};
// clang-format on

CImageCaptureFiskeDualPrime::CImageCaptureFiskeDualPrime(const char* name, CObject* parent,
                                                         int priority, std::size_t channelBase,
                                                         std::size_t chTot)
    : CImageCaptureFiskePair(
          name, parent, priority, channelBase, chTot,
          {{"BackWide", "BackTele"}, true, 3, MasterFSMDefinition, SlaveFSMDefinition}),
      hDist(pellum::create<CDistDrv>("hDist != 0", "DistDrv", nullptr, LENS_PAIR_WIDE_TELE)) {}

// --- commands and inputs -------------------------------------------------------------------------

bool CImageCaptureFiskeDualPrime::GroupCommand(std::size_t ch, std::int32_t opcode,
                                               void* arguments) {
    const auto* const record = static_cast<std::byte*>(arguments) + sizeof(camera::ChannelHead);
    if (opcode == ic_command::DistortionInfoGet.opcode)
        return GetDistortionInfo(ch, *camera::load<sCICCmdDistortionInfo*>(record)), true;
    if (opcode == ic_command::DistortionDataGet.opcode)
        return GetDistortionData(ch, *camera::load<sCICCmdDistortionData*>(record)), true;
    if (opcode == ic_command::CaptureStart.opcode) {
        hDist->Reset();
        // No frame of the new stream has ended yet. A number left from the last run could equal
        // one of the new counts, and MasterFrameIsOpen would then take a frame for ended while it
        // is still running.
        if (ch == ClockSyncMasterCam) masterFrameEnded_ = ic::none32;
        // Beside a film it depends on what the other camera shows.
        const Stub& master = Camera(ClockSyncMasterCam);
        const bool besideFilm = master.IsCapturing() && master.IsReplaying();
        if ((ch == ClockSyncMasterCam || besideFilm) && syncMode == SYNC_HARDWARE)
            TriggerSyncStart();
    }
    // Comes before the base class gets the stop: the pair leaves step while its master is still
    // there. The stop of the other camera alone does not come through here.
    if (opcode == ic_command::CaptureStop.opcode && ch == ClockSyncMasterCam && InStep())
        SyncStop(true);
    return CImageCaptureFiskePair::GroupCommand(ch, opcode, arguments);
}

// The distortion driver gets the sensor's size from the crop that is read out, so it is told anew
// after a configuration. A camera without a sensor is passed over, but the base class still hears
// of the command.
void CImageCaptureFiskeDualPrime::CommandDone(std::size_t ch, std::int32_t opcode) {
    const Stub& camera = Camera(ch);
    const sBTRect& crop = camera.zoom.sensorReadOutCropRect;
    if (opcode == ic_command::ConfigurationSet.opcode && camera.hSensor != nullptr)
        hDist->SetSensorSize(LensOf(ch), static_cast<ic::u16>(crop.width),
                             static_cast<ic::u16>(crop.height), camera.SensorConfig().binW != 0);
    CImageCaptureFiskePair::CommandDone(ch, opcode);
}

void CImageCaptureFiskeDualPrime::BufferProcessor(std::size_t pin, std::size_t count,
                                                  CBuffer** buffers, std::size_t size,
                                                  void* extra) {
    if (pin % CIC_INPUT_TOT == CIC_INPUT_PDE) {
        // This is the layout of what comes in extra. With doubles of eight bytes cfgID lies at 24,
        // so 26 bytes are enough, though the struct itself takes 32 with its padding.
        struct PrincipalPoint {
            double x, y, pflScale;
            std::uint16_t cfgID;
        } point = {};
        // Of this input the values in extra are used and not the buffers. They are given back
        // before the size is tested, so that a record too short to use does not keep them.
        for (CBuffer* const buffer : std::span(buffers, count))
            HeldBuffer{buffer}.Release();
        if (size < offsetof(PrincipalPoint, cfgID) + sizeof(point.cfgID)) return;
        std::memcpy(&point, extra, std::min(size, sizeof(point)));
        return hDist->UpdatePrincipalOffsetAndPFLScale(
            static_cast<float>(point.x), static_cast<float>(point.y),
            static_cast<float>(point.pflScale), point.cfgID);
    }
    // A flash waits for the focus of both.
    if (pin % CIC_INPUT_TOT == CIC_INPUT_AF && count != 0) {
        // The first buffer's result counts for both cameras: whichever of them streams is told,
        // not just the one whose pin it came in on. The base class gets the buffers afterwards.
        const auto* const result = HeldBuffer::Share(buffers[0]).as<sAFMetaData>();
        for (std::size_t ch = 0; ch < cameras; ++ch)
            if (result != nullptr && result->flashFocusDone && Camera(ch).streaming)
                Camera(ch).SignalFlashAFDone(true);
    }
    CImageCaptureFiskePair::BufferProcessor(pin, count, buffers, size, extra);
}

// --- the frames' starts and ends -----------------------------------------------------------------

int CImageCaptureFiskeDualPrime::SignalProcessor(SEMA semaphore) {
    const auto found = SignalOf(semaphore);
    if (!found) return 0;
    const auto [ch, signal] = *found;
    // Once a frame, also while the other camera streams alone.
    const bool isFirst = ch == ClockSyncMasterCam || !Camera(ClockSyncMasterCam).IsRunning();
    if (isFirst && signal == ic::frameDoneSema) CentresUpdate();
    if (!InStep()) return Camera(ch).SignalProcess(signal), 0;

    // In step, the zoom moves once a frame, at the start of the previewed camera's. If that one
    // stands, the other's start takes its place, or the zoom would stand still as well.
    const bool leads = ch == masterCamPreview || !Camera(masterCamPreview).IsRunning();
    if (leads && signal == ic::risingVSynch) ApplySynchronizedZoom();
    if (ch == ClockSyncMasterCam)
        MasterSignal(signal);
    else
        SlaveSignal(signal);
    return 0;
}

// The order at a frame's end matters: its number is noted, the crop windows and the machine
// follow, then the camera processes the signal, and last the slave's held end is let go, so that
// the slave's end is handled behind the master's.
void CImageCaptureFiskeDualPrime::MasterSignal(ic::Signal signal) {
    Stub& master = Camera(ClockSyncMasterCam);
    const bool ends = signal == ic::frameDoneSema && master.streaming;
    if (signal == ic::risingVSynch) hFSMMaster.Post(Event::MASTER_RV);
    if (ends) {
        PELLUM_TRACE(debugLevel_, " %s:RV %f FV %f ro %f fc %d\n", master.NameGet(),
                     ic::seconds(master.clock.risingVSyncTime),
                     ic::seconds(master.clock.fallingVSyncTime),
                     ic::seconds(master.clock.fallingVSyncTime - master.clock.risingVSyncTime),
                     master.clock.frameCount);
        masterFrameEnded_ = master.capturedFrame.frameCount;
        CropWindowsUpdate();
        hFSMMaster.Post(Event::MASTER_FV);
    }
    master.SignalProcess(signal);
    // A master that no longer streams has no end to wait for, so any signal of its lets the
    // slave's go.
    if (ends || !master.streaming) HeldFrameEnd();
}

void CImageCaptureFiskeDualPrime::SlaveSignal(ic::Signal signal) {
    Slave& slave = slaves[SlaveCam()];
    const bool ends = signal == ic::frameDoneSema;
    // An end that comes while the master's frame is open is put by, and a dmaDoneSema that follows
    // it is put by too, so that it does not overtake the end it belongs to.
    if ((ends && MasterFrameIsOpen()) || (signal == ic::dmaDoneSema && SlaveIsHeld()))
        return SlaveHold(signal);
    // The end of the master's frame has been lost.
    if (signal == ic::risingVSynch || signal == ic::frameDoneTimerSema) HeldFrameEnd();
    if (signal == ic::risingVSynch) slave.hFSM.PostIfActive(Event::SLAVE_RV);
    if (ends && slave.hFSM.In(ic::SlaveState::SLAVE_LOCKED)) slave.hFSM.Post(Event::SLAVE_FV);
    if (ends) LostFrameCount();
    Camera(slave.camera).SignalProcess(signal);
    if (ends) FlashCatchUp();
}

/// The frame that began with the slave's. Counting the ends would go wrong for good with the first
/// that is lost.
bool CImageCaptureFiskeDualPrime::MasterFrameIsOpen() const {
    const Stub &master = Camera(ClockSyncMasterCam), &slave = Camera(SlaveCam());
    if (!master.streaming || slave.IsReplaying()) return false;
    // Say the master's captured frame is 7. With 6 noted as ended, 7 is still open. With 7 noted,
    // the master counts as open if it is already in a frame that began before the slave's fell.
    return masterFrameEnded_ != master.capturedFrame.frameCount ||
           (master.clock.inProgress && master.clock.risingVSyncTime < slave.clock.fallingVSyncTime);
}

/// A frame that the master has lost has a tag, too: its next one is no partner of the slave's last.
void CImageCaptureFiskeDualPrime::LostFrameCount() {
    const Stub &master = Camera(ClockSyncMasterCam), &slave = Camera(SlaveCam());
    // Half a period tells partners from strangers. With a period of 1000 ticks and the master's
    // frame at 5000, a slave's at 5200 is its partner, since 5500 is not below it; one at 6200 is
    // not, and the tag moves on.
    const ic::u64 ended = master.capturedFrame.timestamp + slave.framePeriodTicks / 2;
    if (!master.IsRunning() || slave.IsReplaying() || ended >= slave.capturedFrame.timestamp)
        return;
    ++syncTagCounter;
    // Both cameras get the new tag, cut to 24 bits: behind 0xFFFFFF it starts again at 0 while the
    // counter runs on.
    for (std::size_t ch = 0; ch < cameras; ++ch)
        Camera(ch).sync.tag.tag = syncTagCounter & 0xFFFFFF;
}

void CImageCaptureFiskeDualPrime::HeldFrameEnd() {
    if (!SlaveIsHeld()) return;
    const ic::FrameClock& clock = Camera(SlaveCam()).clock;
    PELLUM_TRACE(debugLevel_, " %s:(Defer) RV %f FV %f ro %f fc %d", NameGet(),
                 ic::seconds(clock.risingVSyncTime), ic::seconds(clock.fallingVSyncTime),
                 ic::seconds(clock.fallingVSyncTime - clock.risingVSyncTime), clock.frameCount);
    // By now a restart may have sent the slave's machine back to waiting; the held signal is
    // released even so.
    if (Slave& slave = slaves[SlaveCam()]; slave.hFSM.In(ic::SlaveState::SLAVE_LOCKED))
        slave.hFSM.Post(Event::SLAVE_FV);
    SlaveRelease();
}

// --- roles ---------------------------------------------------------------------------------------

bool CImageCaptureFiskeDualPrime::WideLeadsStatistics() const {
    const CSystemConfigurator& system = *CSystemConfigurator::Instance();
    return system.StatsMasterModeGet() != CISP_STATS_MASTER_OFF &&
           system.StatsMasterGet() == CICWRAPPER_CAM_WIDE;
}

// A flash comes first, then the wide camera where it leads the statistics and streams, then the
// previewed camera, and then the other. With two cameras 1 - preview is that other one, and it is
// returned even if neither runs.
std::size_t CImageCaptureFiskeDualPrime::ReferenceCam() const {
    // Who flashes is measured until its end, from the first frame on behind a restart: else its
    // light would burn on.
    for (std::size_t ch = 0; ch < cameras; ++ch)
        if (Camera(ch).flash.inProgress && (Camera(ch).awaitsMaster || AwakeCam(ch) == ch))
            return ch;
    if (WideLeadsStatistics() && Camera(CICWRAPPER_CAM_WIDE).streaming)
        return AwakeCam(CICWRAPPER_CAM_WIDE);
    const std::size_t preview = PreviewCam();
    return Camera(preview).IsRunning() ? preview : 1 - preview;
}

// The mark lasts until ExposuresApply takes it: for the reference it then asks for the analog gain
// again, for the other camera it brings about a new match even without a new result.
void CImageCaptureFiskeDualPrime::PreviewMasterChanged() { slaves[ReferenceCam()].rematch = true; }

std::size_t CImageCaptureFiskeDualPrime::RolesAssign() {
    const std::size_t reference = ReferenceCam();
    const std::size_t preview = PreviewCam();
    flashCam = Camera(reference).flash.inProgress ? reference
               : WideLeadsStatistics()            ? AwakeCam(CICWRAPPER_CAM_WIDE)
                                                  : preview;
    const ic::Flash& flash = Camera(flashCam).flash;
    const bool litForBoth =
        flash.request.multiCamera && flash.record.exposurePhase == ic::Flash::mainFlash;
    for (std::size_t ch = 0; ch < cameras; ++ch) {
        const Stub& camera = Camera(ch);
        const bool focuses = camera.currSetting != nullptr && camera.currSetting->af.focusRunning &&
                             camera.hSensorTuning != nullptr &&
                             camera.hSensorTuning->AFFrameSkippingOverrideSupported(
                                 static_cast<ic::u16>(camera.config.index));
        // One of four reasons is enough here: the camera is previewed, it leads the flash, it is
        // focusing with a sensor tuning that allows the override, or the main flash is lit for
        // both.
        PeriodSet(ch, ch == preview || ch == flashCam || focuses || litForBoth);
    }

    const Stub &leader = Camera(flashCam), &follower = Camera(1 - flashCam);
    if (leader.streaming && follower.streaming) {
        // Its shading goes by this light, not by the one in which it last led.
        if (const sSlaveCameraAWBParam& match = leader.currSetting->awb.slaves[1 - flashCam];
            match.valid) {
            // The ratios become fixed-point numbers with 12 bits behind the point: 0.5 is stored
            // as 2048.
            ic::u32* const light = follower.currSetting->awb.chromaticity;
            light[0] = arch::saturate<ic::u32>(match.rgLogRatio * 4096);
            light[1] = arch::saturate<ic::u32>(match.bgLogRatio * 4096);
            // The matrix that it gets is for the leader's.
            follower.currSetting->awb.rgbColorspace = leader.currSetting->awb.rgbColorspace;
        }
        // The light may have changed when it leads again, but not over a flash.
        if (!leader.flash.inProgress)
            for (sSlaveCameraAWBParam& match : follower.currSetting->awb.slaves)
                match.valid = 0;
        // Where statistics are taken from memory, the history matches the colours.
        if (leader.StreamingMode() != STREAMING_MODE_SIF_DMA &&
            follower.StreamingMode() != STREAMING_MODE_SIF_DMA) {
            leader.currSetting->awb.carriedWB.isMatchedSlave = 0;
            match_to_master(*follower.currSetting, leader.currSetting->awb);
        }
    }
    if (Camera(0).IsRunning() && Camera(1).IsRunning()) MasterSlaveSyncForAF(reference);
    return reference;
}
