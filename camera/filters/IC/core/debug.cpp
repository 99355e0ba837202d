// For people who debug a camera.

#include "camera/filters/IC/core/common.h"

// Shows the filter's state, takes small test commands and traces exposure values on their way to
// the sensor. Info prints counters, devices and the logs of six state machines; like DMAInfo and
// the two traces it only reads the filter's fields. SpecialFn is the command entry, where four
// numbers choose a reading or an action. ResultTrace and RowTrace both print the AE counter, so a
// result can be followed from its queued rows to the frame that got them. SpecialFn and
// GenerateFakeMipiError raise the same semaphore, mipiErrorSema, to report a receiver error that
// didn't happen.
int CImageCaptureAbrin::Info() const {
    const PellumPrinter print = Outputter();
    CICBase::Info();
    print("  Channel = %zu SIF %zu frameSkippingInterval %d\n", channel, sifIndex,
          sync.frameSkippingInterval);
    print("  Pending Updates = AE %zu+%zu\n", exposure.aeUpdateQueue.UpdateQueueSize(),
          exposure.irUpdateQueue.UpdateQueueSize());
    print("  Delayed Updates = AF %zu\n", focus.queued);
    print("  missedArmCount = %d\n", errors.missedArmCount);
    print("  Current configuration index = %d \n", config.index);
    print("  Output frames = %d, droppedFrames = %d\n", clock.frameCount, droppedFrames);
    print("  lastAEUpdateRequest = 0x%x, lastAEUpdateCounter= %d\n", exposure.lastAEUpdateRequest,
          exposure.lastAEUpdateCounter);
    print("  Config = w(%d), h(%d),  mode(%d)\n", config.rawWidth, config.rawHeight,
          config.format.path);
    print("  lscCounter %d, lscPending %d\n", lscCounter, lscPending);
    print("  ltmCounter %d\n", ltmCounter);
    // The setting may be absent when no frame is being worked on, hence the test before it is
    // read.
    print("  currSettingHRLTM %p, HRon %d\n", static_cast<void*>(currSettingHRLTM.get()),
          currSetting ? currSetting->hr.on : 0);
    for (u32 section = 0; section < CISP_META_DATA_TOT; ++section)
        if (metaDataParam[section].enabled) print("  Meta data section %d enabled.\n", section);

    const auto driver = [&](const char* kind, const CObject* device) {
        if (device != nullptr)
            print("  %s = %p [%s]\n", kind, static_cast<const void*>(device), device->NameGet());
    };
    // For devices that are found by searching, the position that was found for this channel is
    // printed too.
    const auto found = [&](const char* kind, const CObject* device, const auto& positions) {
        if (device != nullptr)
            print("  %s = %p [%zu] [%s]\n", kind, static_cast<const void*>(device),
                  positions[channel], device->NameGet());
    };
    driver("I2C", hI2C);
    driver("LPDP", hLPDP);
    driver("MIPI driver", hMipiDrv);
    driver("Sensor controller", hSif);
    driver("DMA out", hDMAOut);
    found("Image sensor", hSensor, sensorDiscoverIndex);
    found("Auto Focus", hAutoFocus, autoFocusDiscoverIndex);
    found("Strobe", hStrobe, strobeDiscoverIndex);
    if (hOis != nullptr) hOis->Info();
    // The machines need not share a type: the lambda takes them as a pack, and the comma fold logs
    // them in the order of the list.
    [&](const auto&... machine) {
        (machine.Log(print), ...);
    }(hFSM, hFSMFlash, hFSMFocus, hFSMContextSwitch, hFSMContexts, hFSMOis);
    return 0;
}

void CImageCaptureAbrin::DMAInfo(std::size_t) const {
    for (const CDMADrv* const dma : {hDMAIn, hDMAOut})
        if (dma != nullptr) dma->Info();
}

// The first number picks a group, the second a command in it, and the other two are arguments.
// Only the pause counts give a result; every other call returns 0, also one that matches no
// command.
std::uint64_t CImageCaptureAbrin::SpecialFn(u64 a, u64 b, u64 c, u64 d) {
    enum : u64 { checks = 0, projectorTests = 1, testRequest = 2, machineLevel = 3513 };
    // Numbering starts at 1 and runs on, so receiverError is 2, capacitanceWindow 3 and
    // proximityPeriod 4. Callers pass bare numbers, so new entries belong at the end.
    enum : u64 { pauseCounts = 1, receiverError, capacitanceWindow, proximityPeriod };
    enum : u64 { streamPause = 0, pulses = 1 };
    constexpr u64 windowGuard = 0xCA1B; // without it the windows go back to the proximity service
    // Packs three counts into one number: 1, 2 and 3 give 0x100020003. The fields stay apart as
    // long as the second and third count fit in 16 bits.
    if (a == checks && b == pauseCounts)
        return u64{pause.counts[0]} << 32 | u64{pause.counts[1]} << 16 | pause.counts[2];
    if (a == checks && b == receiverError) Signal(ic::mipiErrorSema);
    if (a == checks && (b == capacitanceWindow || b == proximityPeriod) && hProjector != nullptr) {
        if (c == windowGuard)
            hProjector->WindowsTake(b == capacitanceWindow, static_cast<u32>(d));
        else
            hProjector->WindowsReturn();
    }
    // The argument is inverted: 0 asks for the pause and 1 ends it. Larger values are ignored.
    if (a == projectorTests && b == streamPause && c <= 1) PauseRequest(c == 0);
    if (a == projectorTests && b == pulses && hProjector != nullptr) hProjector->PulsesDump();
    // With b at 0, a setting of 0 stays 0 and any other becomes 1. With another b, 2 becomes 1 and
    // everything else becomes 3.
    if (a == testRequest)
        options.testRequest = b == 0 ? options.testRequest != 0 : options.testRequest == 2 ? 1 : 3;
    if (a == machineLevel) hFSM.DebugLevelSet(static_cast<int>(b));
    return 0;
}

/// Traces a result whose rows have been queued.
void CImageCaptureAbrin::ResultTrace(const sAEMetaData& ae) const {
    PELLUM_MESSAGE(debugLevel_, "enque hdrR 0x%x, exp %u, v %u, gA 0x%x, gDS 0x%x, gD 0x%x\n",
                   ae.hdrRatio, ae.exposure, ae.vFrameSize, ae.gainAnalog, ae.gainSensor,
                   ae.gainDigi);
    PELLUM_MESSAGE(debugLevel_,
                   "enque invBG 0x%x, ev0R %u, biasTag %u, maetag %u, AECounter %u, request 0x%x",
                   ae.inverseBinningGain, ae.ev0Ratio, ae.exposureBiasId, ae.manualExposureParam,
                   ae.counter, ae.updateFlags);
    if (ae.bracketingCapture)
        PELLUM_MESSAGE(
            debugLevel_, "ch %zu:incoming BKT mode %u, oisType %u, [%u, %u, %u, %u, %u] capEV %u",
            channel, ae.bracketMode, ae.bracketTag, ae.bracketingCapture, ae.bracketIndex,
            ae.firstBracket, ae.lastBracket, ae.preBracket, ae.bracketEV);
}

/// Traces a row that the sensor and the next frame's record have just got.
void CImageCaptureAbrin::RowTrace(const sUpdateRow& row) const {
#define SAY(...) PELLUM_MESSAGE(debugLevel_, __VA_ARGS__)
    // The names bind to the row's fields by position. A new field stops the build here, but two
    // swapped fields of one type would be traced under each other's name.
    const auto& [hdrRatio, e, v, gain, unit, bracket, focusPosition, light, tag, byHand] = row;
    if (hdrRatio) SAY("\t\t set hdrRatio 0x%x\n", *hdrRatio);
    if (e && v)
        SAY("\t\t ch %zu, set v %u rd %u, exp (%u, %u), spd %d\n", channel, v->v, v->rd,
            e->exposure, e->sifrExposure, e->splitPDOn);
    else if (e)
        SAY("\t\t set exp (%u, %u), \n", e->exposure, e->sifrExposure);
    else if (v)
        SAY("\t\t set v %u, rd %u\n", v->v, v->rd);
    if (gain) SAY("\t\t set gA 0x%x skipratio %d\n", gain->gA, gain->skipRatio);
    if (focusPosition) SAY("\t\t set focusPos %u\n", *focusPosition);
    if (light && light->mode)
        SAY("\t\t ir test %d\n", light->exposure);
    else if (light)
        SAY("\t\t ir pattern (%d, %d)\n", light->infrared.pattern, light->infrared.subMode);

    const sAEMetaData& ae = currSetting->ae;
    // The request's flags choose which recorded values are printed, so a row that changed only the
    // analog gain doesn't list the others.
    if (unit) {
        const u16 request = unit->request;
        if (request & AE_REQUEST_FRAME_LENGTH)
            SAY("\t\t set meta v %u, rd %u\n", ae.vFrameSize, ae.RDOffset);
        if (request & AE_REQUEST_ANALOG_GAIN) SAY("\t\t set meta gA 0x%x\n", ae.gainAnalog);
        if (request & (AE_REQUEST_ISP_GAIN | AE_REQUEST_SENSOR_GAIN))
            SAY("\t\t set meta gD 0x%x(0x%x), gDigiSen 0x%x\n", ae.gainDigi, ae.sifrDG,
                ae.gainSensor);
        if (request & AE_REQUEST_BINNING_GAIN)
            SAY("set meta invBinGain 0x%x", ae.inverseBinningGain);
        if (request & AE_REQUEST_EXPOSURE)
            SAY("\t\t set meta exposure %u, expT %u, hdrRatio 0x%x\n", ae.exposure,
                ae.integrationTimeUs, ae.hdrRatio);
        if (request & AE_REQUEST_INFRARED)
            SAY("\t\t Set meta ir pattern %d, subMode %u, probeMode %u, validPDEFrame %d\n",
                ae.strobePattern, ae.strobeSubMode, ae.probeMode, currSetting->projector.bPDEFrame);
        SAY("set meta biasTag %u, manuExpTag %u", ae.exposureBiasId, ae.manualExposureParam);
    }
    if (bracket)
        SAY("\t\t set bktM: mode %d, (%d,%d,%d,%d,%d), g %d, flow %d\n", ae.bracketMode,
            ae.bracketingCapture, ae.bracketIndex, ae.firstBracket, ae.lastBracket, ae.preBracket,
            ae.bracketingExpRatio, ae.bracketTag);
    SAY("success # %u\n", ae.counter);
#undef SAY
}

/// A debugger finds the filter as it is at a frame's start.
[[gnu::noinline]] void CImageCaptureAbrin::DebugHalt() {
    // Cleared first, so that one request halts one frame and not each that follows.
    options.debugHalt = false;
    CLogger::Print(" HALT ALL CORES:");
}

/// With a lens they come at some moment within the next frames, by its timer: there is no other to
/// spare when all cameras stream. A move of the lens ends them, or keeps them from beginning.
void CImageCaptureAbrin::GenerateFakeMipiError(u32 count) {
    constexpr u32 earliest = 200'000'000, step = 20'000'000;
    const auto fail = [](unsigned long, void* filter) {
        static_cast<CImageCaptureAbrin*>(filter)->Signal(ic::mipiErrorSema);
    };
    CISPTimer* const timer = focus.afMultiStepTimer; // held while the camera streams
    // Without a lens timer one error is signalled at once, and the count has no effect.
    if (timer == nullptr) return fail(0, this);
    // The last decimal digit of the clock spreads the start: 0 gives 200,000,000, 7 gives
    // 340,000,000 and 9 gives 380,000,000, which all fit in 32 bits.
    timer->Start(earliest + static_cast<u32>(IspTimeCodeGet() % 10) * step, static_cast<int>(count),
                 fail, this);
}
