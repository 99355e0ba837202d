#include "alwayson/audio/dunvo/DunvoDevice.h"

#include "alwayson/audio/check.h"
#include "alwayson/audio/hardware/devices.h"

namespace audio {

namespace {
constexpr std::uint32_t SOUTH_BRIDGE_ZEPH_ZEPH_DUNVOW_ZEPH_DUNVO_CORE_COUNT = regs::dunvo::cores;
constexpr std::size_t SOUTH_BRIDGE_ZEPH_ZEPH_DUNVOW_ZEPH_DUNVO_CAPACITY = regs::dsp.size;

/// For work that holds the run loop for many register accesses.
struct HeartbeatPause {
    HeartbeatPause() { RunLoop::pauseHeartbeat(); }
    ~HeartbeatPause() { RunLoop::resumeHeartbeat(); }
};
} // namespace

DunvoDevice::DunvoDevice(VemraZEPHAudioPropertyTable& table, const Wiring& wiring,
                         const VemraZEPHAudioFirmwareAsset& firmware)
    : super({node::dsp, node::dsp, true}, table, wiring), firmware_(firmware) {
    for (std::uint32_t id = DUNVOProperties::kVersion; id <= DUNVOProperties::kRegisterImageHeap;)
        value(id++) = 0;
}

OSPRYResult DunvoDevice::ready(RunLoop*) {
    using namespace DUNVOProperties;
    const kor_lock_guard guard(mLock);
    value(kIsReady) = 1;
    AUDIO_TRY(_enableDUNVOPS(true));
    AUDIO_TRY(_enableDUNVOClock(true));
    value(kVersion) = gDev_zeph_dunvo_gregs.read(regs::dunvo::version);
    value(kNumCores) = gDev_zeph_dunvo_gregs.read(regs::dunvo::core_count);
    value(kRegisterImageBudget) = DunvoMapper::heap_budget;
    AUDIO_TRY(_enableDUNVOClock(false));
    AUDIO_TRY(_enableDUNVOPS(false));
    value(kReleaseRegisterImages) = code("wo  ");
    AUDIO_REQUIRE(value(kNumCores) == SOUTH_BRIDGE_ZEPH_ZEPH_DUNVOW_ZEPH_DUNVO_CORE_COUNT,
                  OSPRY_ERR_INTERNAL);
    return OSPRY_OK;
}

OSPRYResult DunvoDevice::_setProperty(std::uint32_t id, OSPRYBytes data) {
    if (id == DUNVOProperties::kVersion || id == DUNVOProperties::kNumCores)
        return AUDIO_FAILURE(OSPRY_ERR_NOT_WRITABLE);
    if (id != DUNVOProperties::kReleaseRegisterImages) return super::_setProperty(id, data);
    mDunvoCluster.mapper.release();
    return OSPRY_OK;
}

// --- the host's access to the window ----------------------------------------------------------

OSPRYResult DunvoDevice::_checkAccess(OSPRYBytes address, std::uint32_t start,
                                      std::size_t dataSize) const {
    if (!isDunvoEnabled()) return OSPRY_ERR_NO_POWER;
    AUDIO_REQUIRE(address.size() == 8 && dataSize != 0 && (start | dataSize) % 4 == 0,
                  OSPRY_ERR_BAD_ARGUMENT);
    AUDIO_REQUIRE(start + dataSize <= SOUTH_BRIDGE_ZEPH_ZEPH_DUNVOW_ZEPH_DUNVO_CAPACITY,
                  OSPRY_ERR_BAD_ARGUMENT);
    return OSPRY_OK;
}

OSPRYResult DunvoDevice::_readRegister(OSPRYBytes address, std::span<std::byte> data) {
    const auto start = value_of<std::uint32_t>(address);
    if (const OSPRYResult result = _checkAccess(address, start, data.size())) return result;
    const HeartbeatPause pause;
    for (std::uint32_t at = 0; at < data.size(); at += 4) {
        const std::uint32_t word = gDev_ZEPH_DUNVO.read(start + at);
        std::memcpy(&data[at], &word, sizeof word);
    }
    return OSPRY_OK;
}

OSPRYResult DunvoDevice::_writeRegister(OSPRYBytes address, OSPRYBytes data) {
    const auto start = value_of<std::uint32_t>(address);
    if (const OSPRYResult result = _checkAccess(address, start, data.size())) return result;
    const HeartbeatPause pause;
    write_dsp_words(start, data);
    return OSPRY_OK;
}

// --- states -----------------------------------------------------------------------------------

OSPRYResult DunvoDevice::_performStateChange(Transition inTy, bool& outPending) {
    static constinit std::uint32_t toggles = 0;
    const Step step = step_of(inTy);
    if ((ord(step.to) >= ord(getDunvoEnableState())) != enabled_) {
        trace(TraceEvent::change_begins, getIdentifier(), toggles, step.from, step.to);
        const OSPRYResult result = _toggle();
        trace(TraceEvent::change_ends, getIdentifier(), toggles++, 0, result);
        if (result != OSPRY_OK) return result;
    }
    AUDIO_TRY(super::_performStateChange(inTy, outPending));
    return OSPRY_OK;
}

OSPRYResult DunvoDevice::_toggle() {
    if (enabled_) AUDIO_TRY(_disableDunvo());
    if (!enabled_) AUDIO_TRY(_enableDunvo());
    enabled_ = !enabled_;
    return OSPRY_OK;
}

// The node's switch passes none of the states in which its chain enables and disables the DSP.
OSPRYResult DunvoDevice::_powerUp(bool&) {
    if (!enabled_) return _toggle();
    AUDIO_TRY(_loadFirmware());
    return OSPRY_OK;
}

OSPRYResult DunvoDevice::_powerDown(bool&) { return enabled_ ? _toggle() : OSPRY_OK; }

OSPRYResult DunvoDevice::_loadFirmware() {
    const OSPRYBytes dunvo_firmware = firmware_.getBuffer();
    const std::size_t image_size = dunvo_firmware.size();
    const std::byte* const image_buffer = dunvo_firmware.data();
    AUDIO_REQUIRE_POINTER(image_buffer, OSPRY_ERR_NOT_READY);
    AUDIO_REQUIRE(image_size > 0, OSPRY_ERR_NOT_READY);
    AUDIO_REQUIRE(KOR_dev_is_mapped(&gDev_ZEPH_DUNVO), OSPRY_ERR_INTERNAL);
    const HeartbeatPause pause;
    AUDIO_TRY_KOR(mDunvoCluster.powerOn(), OSPRY_ERR_NO_DEVICE);
    AUDIO_TRY_KOR_AS("mDunvoCluster.loadFirmware(&dunvo_firmware)",
                     mDunvoCluster.loadFirmware(dunvo_firmware), OSPRY_ERR_BAD_MEDIA);
    value(DUNVOProperties::kRegisterImageHeap) = mDunvoCluster.mapper.heapInUse();
    return OSPRY_OK;
}

} // namespace audio
