// For people who debug a camera.

#include "camera/filters/IC/core/common.h"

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
    print("  currSettingHRLTM %p, HRon %d\n", static_cast<void*>(currSettingHRLTM.get()),
          currSetting ? currSetting->hr.on : 0);
    for (u32 section = 0; section < CISP_META_DATA_TOT; ++section)
        if (metaDataParam[section].enabled) print("  Meta data section %d enabled.\n", section);

    const auto driver = [&](const char* kind, const CObject* device) {
        if (device != nullptr)
            print("  %s = %p [%s]\n", kind, static_cast<const void*>(device), device->NameGet());
    };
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
    [&](const auto&... machine) {
        (machine.Log(print), ...);
    }(hFSM, hFSMFlash, hFSMFocus, hFSMContextSwitch, hFSMContexts, hFSMOis);
    return 0;
}

void CImageCaptureAbrin::DMAInfo(std::size_t) const {
    for (const CDMADrv* const dma : {hDMAIn, hDMAOut})
        if (dma != nullptr) dma->Info();
}

std::uint64_t CImageCaptureAbrin::SpecialFn(u64 a, u64 b, u64 c, u64) {
    enum : u64 { errors = 0, pauses = 1, testRequest = 2, machineLevel = 3513 };
    enum : u64 { pauseCounts = 1, receiverError = 2 };
    if (a == errors && b == pauseCounts)
        return u64{pause.counts[0]} << 32 | u64{pause.counts[1]} << 16 | pause.counts[2];
    if (a == errors && b == receiverError) Signal(ic::mipiErrorSema);
    if (a == pauses && b == 0 && c <= 1) PauseRequest(c == 0);
    if (a == testRequest)
        options.testRequest = b == 0 ? options.testRequest != 0 : options.testRequest == 2 ? 1 : 3;
    if (a == machineLevel) hFSM.DebugLevelSet(static_cast<int>(b));
    return 0;
}

/// A debugger finds the filter as it is at a frame's start.
[[gnu::noinline]] void CImageCaptureAbrin::DebugHalt() {
    options.debugHalt = false;
    CLogger::Print(" HALT ALL CORES:");
}

/// With a timer to spare the errors come at some moment within the next frames.
void CImageCaptureAbrin::GenerateFakeMipiError(u32 count) {
    constexpr u32 earliest = 200'000'000, step = 20'000'000;
    const auto fail = [](unsigned long, void* filter) {
        static_cast<CImageCaptureAbrin*>(filter)->Signal(ic::mipiErrorSema);
    };
    if (errorTimer == nullptr && hAutoFocus != nullptr && streaming)
        errorTimer = CSystemConfigurator::Instance()->ISPTimerGet();
    if (errorTimer == nullptr) return fail(0, this);
    errorTimer->Stop();
    errorTimer->Start(earliest + static_cast<u32>(IspTimeCodeGet() % 10) * step,
                      static_cast<int>(count), fail, this);
}
