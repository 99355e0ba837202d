// Commands for the stream: its start and its end, its formats and its windows.

#include "camera/filters/IC/core/common.h"

namespace {

/// The raw formats, which are all that a sensor interface writes.
constexpr bool is_raw(eFEPixelFormat format) {
    // The test relies on the numbering of eFEPixelFormat: whatever is numbered up to RAW14 counts
    // as raw, and RAW16 is named apart because it lies beyond that run. A format inserted below
    // RAW14 would be let through to CmdSifConfig.
    return format <= FE_PIXEL_FORMAT_RAW14 || format == FE_PIXEL_FORMAT_RAW16;
}

} // namespace

// CommandRowsIndex files each row under its opcode, so the order of the rows doesn't matter, but
// of two rows with the same opcode the later one replaces the earlier.
std::span<const ic::CommandRow> CImageCaptureAbrin::StreamCommands() {
    namespace cmd = ic_command;
    using ic::IC, ic::Method, ic::now, ic::queued, ic::held, ic::nothing;
    // The rows must be static, because commandRows keeps their addresses after this function has
    // returned.
    static constexpr ic::CommandRow rows[] = {
        queued(cmd::Trigger, nothing),
        queued(cmd::CaptureSet, nothing),
        queued(cmd::Reset, [](IC& ic) { ic.hFSM.Post(Event::RESET); }),
        now(cmd::CaptureStart, Method<&IC::CaptureStartProcess>{}),
        now(cmd::StreamingStart, Method<&IC::StreamingStartProcess>{}),
        now(cmd::PostStreamingStart,
            [](IC& ic) {
                if (ic.IsReplaying()) ic.ReplayStart();
            }),
        now(cmd::CaptureStop, Method<&IC::CaptureStopProcess>{}),
        now(cmd::WaitDeviceReady,
            [](IC& ic, eCICDevice device) {
                constexpr auto running = ic::Progress::running;
                // Without a boot or a capture start under way the sender gets his answer at once.
                // Otherwise Hold defers it until somebody calls Answer with Awaited::device. Hold
                // does nothing if the sender doesn't wait or if another reason is already awaited.
                if (device == CIC_DEVICE_SENSOR &&
                    (ic.sensorBootState == running || ic.captureStartState == running))
                    ic.Hold(ic::Awaited::device);
            }),
        queued(cmd::WarmStartupSet,
               [](IC& ic, bool on) {
                   ic.config.warmStartup = on;
                   IC_MESSAGE("CmdWarmStartupSet, enable=%d", on);
               }),

        queued(cmd::ConfigurationSet, Method<&IC::CmdConfigurationSet>{},
               [](IC& ic, u32 index) {
                   // The order of the conditions matters: hSensor is tested before it is asked for
                   // its number of configurations. With three configurations, index 2 is admitted
                   // and index 3 is refused.
                   return IC_REQUIRE(ic.hSensor != nullptr &&
                                         index < ic.hSensor->TotalConfigsGet() && !ic.IsCapturing(),
                                     "%s: configuration %u can't be set", ic.NameGet(), index);
               }),
        now(cmd::ConfigurationCurrentGet, [](IC& ic, u32* index) { *index = ic.config.index; }),
        queued(cmd::CaptureConfig, Method<&IC::CmdCaptureConfig>{},
               [](IC& ic, u16 width, u16 height, sBTRect, u16, u16) {
                   // The size in force may be sent again even while capturing, since
                   // CmdCaptureConfig then changes nothing but rawImageSize. A different size
                   // needs two sides that aren't zero and a filter that isn't capturing.
                   const bool same =
                       width == ic.config.sensorWidth && height == ic.config.sensorHeight;
                   return IC_REQUIRE(same || (width != 0 && height != 0 && !ic.IsCapturing()),
                                     "%s: %u x %u can't be captured", ic.NameGet(), width, height);
               }),
        held(cmd::StreamingModeSet, Method<&IC::CmdStreamingModeSet>{},
             [](IC& ic, eStreamingMode mode) {
                 // A switch to a reprocessing mode is refused during a capture, while the other
                 // valid modes are admitted at any time.
                 return IC_REQUIRE(ic::is_valid(mode) &&
                                       !(ic::is_reprocessing(mode) && ic.IsCapturing()),
                                   "%s: streaming mode %u can't be set", ic.NameGet(), mode);
             }),
        now(cmd::StreamingModeGet,
            [](IC& ic, eStreamingMode* mode) { *mode = ic.StreamingMode(); }),
        queued(cmd::SensorInterfaceConfig, Method<&IC::CmdSifConfig>{},
               [](IC& ic, eFEPixelFormat format, eFEPixelPackType pack, u32 compand, bool) {
                   // These limits are tested on the values as sent, because CmdSifConfig keeps
                   // just the low four bits of pack and compand.
                   return IC_REQUIRE(is_raw(format) && pack <= FE_PIXEL_UNPACKED &&
                                         compand <= DMA_COMPAND_FIRST_CURVE,
                                     "%s: no such format: %u, pack %u", ic.NameGet(), format, pack);
               }),
        now(cmd::InitSifrBufferConfig, [](IC& ic) { ic.InitSifrBuffer(); }),

        now(cmd::ZoomUpdate, [](IC& ic, sZoomParam* request) { ic.ProcessZoomUpdate(*request); }),
        now(cmd::ProcWindowSizeSet, Method<&IC::CmdProcWindowSizeSet>{}),
        now(cmd::Zoom1xFESCropSet, [](IC& ic, sBTRect crop) { ic.zoom.zoom1xFESCrop = crop; }),
        now(cmd::FSCLSizeSet,
            [](IC& ic, sBTRect crop, u16 width, u16 height) {
                ic.zoom.rawScaler = {crop, {width, height}};
            }),
        now(cmd::PreviewScalerSet, [](IC& ic, u8 scaler) { ic.zoom.previewScaler = scaler; }),
        now(cmd::CameraControlROISet, [](IC& ic, sBTRect region) { ic.zoom.controlROI = region; }),
        queued(cmd::MultiCamFOVDeltaSet,
               [](IC& ic, u16 x, u16 y) {
                   // 1024 stands for a factor of one: x = 2048 gives a scale of 2.0 and an inverse
                   // of 0.5. For zero the inverse is set to zero, as the division would give
                   // infinity.
                   ic.zoom.fovScale = {x / 1024.0f, y / 1024.0f};
                   ic.zoom.inverseFovScale = {x != 0 ? 1024.0f / x : 0, y != 0 ? 1024.0f / y : 0};
               }),

        // What only the metadata or another filter cares about.
        queued(cmd::SetfileInfoSet,
               [](IC& ic, u32 main, u32 sub) {
                   // The versions don't belong to one filter object, so each filter writes under
                   // its own channel.
                   setfileMainVersion[ic.channel] = main;
                   setfileSubVersion[ic.channel] = sub;
                   IC_MESSAGE("CmdSetfileInfoSet, main =%d, sub=%d", main, sub);
               }),
        queued(cmd::LSCTableSourceSet,
               [](IC& ic, u8 source) {
                   ic.options.lscTableSource = source;
                   IC_MESSAGE("CmdLSCTableSourceSet, source=%d", source);
               }),
        queued(cmd::SetImageOrientation,
               [](IC& ic, std::int32_t how) { ic.options.orientation = static_cast<u32>(how); }),
        queued(cmd::PreviewStreamSet, nothing),
        queued(cmd::StatsUseSlinForBLC,
               [](IC& ic, bool on) { ic.options.statsUseSlinForBLC = on; }),
        queued(cmd::AFStatConfig, [](IC& ic, bool on) { ic.options.afStatConfig = on; }),
        now(cmd::RegisterBankOpModeSet, [](IC& ic, u32 mode) { ic.options.bankOpMode = mode; }),
        now(cmd::SBSEnable, [](IC& ic, bool on) { ic.options.sbsEnable = on; }),
        now(cmd::VHDREnable, [](IC& ic, bool on) { ic.options.vhdrEnable = on; }),
        now(cmd::VisionRawResizeEnable, [](IC& ic, bool on) { ic.options.visionRawResize = on; }),
        now(cmd::MasterSlaveParamsSet, nothing),
        now(cmd::DistortionDataGet, nothing),

        // Stills.
        held(cmd::CapturePrepare, Method<&IC::CmdCapturePrepare>{}),
        queued(cmd::QudraFullResCaptureEnable,
               [](IC& ic, u32 mode) { ic.options.quadraFullResCaptureEnable = mode; }),
        queued(cmd::QuadraFullResCaptureConfig, nothing),
        now(cmd::CaptureNow,
            [](IC& ic, sCICCaptureNowOptions capture) {
                const bool onTheFly = ic.StreamingMode() == STREAMING_MODE_OTF ||
                                      ic.StreamingMode() == STREAMING_MODE_DMA_OTF;
                // A command with other options is passed over without a refusal, as the first
                // condition ends the test. With quadraFullResCaptureEnable at 1, a capture is
                // refused in the two on-the-fly modes and counted in the others. Requests add up:
                // two commands raise captureNow by 2.
                if (capture.options == 0 &&
                    IC_REQUIRE(ic.exposure.quadraFullResCaptureState ==
                                   ic::Exposure::QUADRA_FULL_RES_IDLE,
                               "%s: Quadra full res capture now cmd not supported during "
                               "bracketing capture\n",
                               ic.NameGet()) &&
                    IC_REQUIRE(ic.options.quadraFullResCaptureEnable == 0 || !onTheFly,
                               "%s: Full res still capture not supported in OTF mode\n",
                               ic.NameGet()))
                    ++ic.options.captureNow;
            }),
        now(cmd::UBCaptureFramePropertySet,
            [](IC& ic, const sUBCaptureFrames& frames) {
                // A bracket that is too long is refused whole, and the frames set before it stay
                // in place.
                if (IC_REQUIRE(frames.count <= AE_BRACKETING_CAPTURE_MAX,
                               "%s: a bracket of %u frames", ic.NameGet(), frames.count))
                    ic.options.nextBracketFrames = frames;
            }),

        // Other contexts of the sensor, and frames from memory.
        now(cmd::HighFPSAFConfig, [](IC& ic, u16 on) { ic.options.highFpsAF = on != 0; }),
        now(cmd::HighFPSAFRestoreAEEnable,
            [](IC& ic, bool on) { ic.options.highFpsAFRestoreAE = on; }),
        now(cmd::ISPConfigured,
            [](IC& ic, bool done) {
                // This event goes to the state machine of the context switch, not to hFSM. An
                // answer of false abandons the switch.
                ic.hFSMContextSwitch.Post(done ? ic::SwitchEvent::ISP_CONFIGURED
                                               : ic::SwitchEvent::CONTEXT_SWITCH_ABORT);
            }),
        now(cmd::RawProcessGo, [](IC& ic) { ic.hFSM.Post(Event::PROCESS_RAW_GO); }),
        now(cmd::Replay, Method<&IC::CmdReplay>{}),
        now(cmd::ReplaySifDMAEn, [](IC& ic, bool on) { ic.replay.noCopy = on; }),
        now(cmd::ReplayPixelFormatGet,
            [](IC& ic, eFEPixelFormat* format, eFEPixelPackType* pack, bool* compressed,
               eDMACompandExpandType* compand) {
                *format = static_cast<eFEPixelFormat>(ic.replay.format.pixelFormat);
                *pack = static_cast<eFEPixelPackType>(ic.replay.format.packType);
                *compressed = ic.replay.format.compressed;
                *compand = static_cast<eDMACompandExpandType>(ic.replay.format.compandType);
            }),

        now(cmd::PropertyWrite,
            [](IC& ic, u32 id, u32 value) { ic.PropertyAccess(id, value, true); }),
        now(cmd::PropertyRead,
            [](IC& ic, u32 id, u32& value) { value = ic.PropertyAccess(id, value, false); }),
    };
    return rows;
}

// A command that has waited for a trigger may find another state than it was admitted in.

void CImageCaptureAbrin::CmdConfigurationSet(u32 index) {
    if (hSensor == nullptr || index >= hSensor->TotalConfigsGet() || IsCapturing()) return;
    // They were for the selection before.
    frameRate = start.hostFrameRate = start.rateByHand = 0;
    // The sensor changes first, so that the frame rate below is worked out from the row total it
    // reports afterwards.
    hSensor->ConfigUpdate(index);
    ConfigurationAdopt(index);
    currentFrameRate = FrameRateOf(hSensor->TotalVGet());
    WaitingExposureFit();
    FocusDriverInitCheck();
}

// Takes the size, format and image region of a sensor mode into the filter's own configuration.
// The caller must have made sure that there is a sensor and that the index is in range, since
// neither is tested here.
void CImageCaptureAbrin::ConfigurationAdopt(u32 index) {
    config.index = index;
    const sSensorModeConfig& mode = SensorConfig();
    hSensor->ImageDataRegionGet(index, &config.imageRegion);
    config.sensorWidth = mode.width;
    config.sensorHeight = mode.height;
    config.sensorFormat = mode.rawFormat;
    // The width is the mode's in both cases, but the height depends on IsSifrOn(). For a mode of
    // 3024 rows with an image region of 3000, the windows get 3000 rows when it is on and 3024
    // when it is off.
    InitProcWindow(mode.width,
                   IsSifrOn() ? static_cast<u16>(config.imageRegion.height) : mode.height);
    // Rows that protect a picture go to memory with it, and no further.
    if (!IsSifrOn()) zoom.rawDMASrcCropRect = config.imageRegion;
    ComputeCameraCalData();
}

void CImageCaptureAbrin::CmdCaptureConfig(u16 width, u16 height, sBTRect, u16 secondWidth,
                                          u16 secondHeight) {
    // This size is taken over even without a sensor or during a capture, when the sensor's size
    // below stays as it is.
    config.rawImageSize = {secondWidth, secondHeight};
    if (hSensor == nullptr || IsCapturing()) return;
    // The mode is the upper bound: a width of 5000 in a mode of 4000 becomes 4000, while 3000 is
    // kept.
    config.sensorWidth = std::min(width, SensorConfig().width);
    config.sensorHeight = std::min(height, SensorConfig().height);
}

// The row is held, so a sender who asked to wait is answered by CmdRunOne once this has returned,
// also when it returns early.
void CImageCaptureAbrin::CmdStreamingModeSet(eStreamingMode mode) {
    if (ic::is_reprocessing(mode) && IsCapturing()) return;
    PELLUM_TRACE(debugLevel_, " %s: Streaming mode switched from %d to %d.", NameGet(),
                 config.format.path, mode);
    // A busy source is reported but doesn't stop the switch.
    if (CheckBusySource()) PELLUM_ERROR(debugLevel_, "SIF for %s still busy!", NameGet());
    config.format.path = static_cast<u8>(mode);
}

void CImageCaptureAbrin::CmdSifConfig(eFEPixelFormat format, eFEPixelPackType pack, u32 compand,
                                      bool compressed) {
    config.format.pixelFormat = static_cast<u8>(format);
    // Four bits are kept of each value, so 0x12 would be stored as 2.
    config.format.packType = pack & 0xF;
    config.format.compandType = compand & 0xF;
    config.format.compressed = compressed;
    zoom.sensorCropChanged = true;
    // The format is kept without a sensor too, but the update below needs the sensor's line time.
    // It also takes config.sensorWidth as it stands, so a new width has to be set before this
    // command to count in it.
    if (hSensor == nullptr) return;
    // A sensor has no line time before its first configuration.
    if (const float lineTime = hSensor->MicrosecondPerHLineGet(); lineTime > 0)
        CSystemConfigurator::Instance()->UpdateSIFBWR(channel, ic::connectivity(channel).sif,
                                                      config.sensorWidth,
                                                      RawStoredBitsGet(format, pack), lineTime);
    PELLUM_MESSAGE(debugLevel_, "%s: CmdSifConfig, format=%d, pack=%d compression=%d", NameGet(),
                   format, pack, compand);
}

void CImageCaptureAbrin::CmdProcWindowSizeSet(eProcWindow window, const sBTRect* region,
                                              const sRectSize* size) {
    // This must come first, because the window is an index into the tables below.
    if (window >= PROC_WINDOW_TOT)
        return CAMERA_REFUSE("%s: there is no window %u", NameGet(), window);
    sProcWindows& w = zoom.windows;
    // Both tables follow the order of eProcWindow, so a new window needs its entry at the same
    // position. The last two windows have a region but no size, which is why the second table is
    // shorter.
    sBTRect* const regions[] = {&w.fes.rect, w.outputCrop, w.outputCrop + 1, w.outputCrop + 2,
                                &w.aux.rect, w.ycc,        w.ycc + 1};
    sRectSize* const sizes[] = {&w.fes.size, w.outputSize, w.outputSize + 1, w.outputSize + 2,
                                &w.aux.size};
    if (region != nullptr) *regions[window] = *region;
    // Region and size are independent, and a null pointer leaves the stored value alone. A size
    // for a window without one is ignored.
    if (size == nullptr || window >= std::size(sizes)) return;
    *sizes[window] = *size;
    // For a window before PROC_WINDOW_BES0 the unsigned difference wraps to a huge number, so one
    // comparison keeps out the windows on both sides. A new output size also resets the output's
    // rectangles: 1920 x 1080 gives {0, 0, 1920, 1080}.
    if (const u32 output = window - PROC_WINDOW_BES0; output < std::size(w.outputRect))
        w.outputRect[output] = w.outputZoom[output] = {0, 0, size->width, size->height};
}

void CImageCaptureAbrin::CmdCapturePrepare(eCICStillCapturePrepareType type) {
    // The exposure in force is saved before the capture changes it, provided that there is a
    // current setting to save.
    if (type == 0 && options.quadraFullResCaptureEnable == 1 && currSetting != nullptr)
        SaveEitParams(exposure.restore, currSetting->ae, 0);
    // A replay's frames come when the host likes: nobody waits for the end of their flash.
    if (!hFSMFlash.Active() || !streaming || IsReplaying()) return;
    // Changing the reason keeps the sender waiting: CmdRunOne answers queuedCommand after this
    // handler, finds another reason and does nothing, so that the answer comes with
    // Awaited::flash. The Hold below then has no effect; it serves a command that runs before its
    // sender has been held.
    if (awaited == ic::Awaited::queuedCommand) awaited = ic::Awaited::flash;
    Hold(ic::Awaited::flash);
}
