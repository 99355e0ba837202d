#include "alwayson/audio/hardware/VemraZEPHAudioPMGR.h"

#include "alwayson/audio/check.h"

#include <algorithm>

namespace audio {

OSPRYResult PMGR::getInstance(std::uint32_t device, PMGR*& instance) {
    static constinit PMGR domains[] = {AUD_PMGR_DEVICE_DUNVO_ZEPH_CLK, AUD_PMGR_DEVICE_AUDIO_SHIM,
                                       AUD_PMGR_DEVICE_DUNVO};
    PMGR* const found = std::ranges::find(domains, device, &PMGR::deviceHandle);
    const bool deviceFound = found != std::end(domains);
    AUDIO_REQUIRE(deviceFound, OSPRY_ERR_NOT_FOUND);
    instance = found;
    return OSPRY_OK;
}

OSPRYResult PMGR::enable(std::uint32_t device, bool inEnable) {
    PMGR* instance;
    AUDIO_TRY(PMGR::getInstance(device, instance));
    return instance->enable(inEnable);
}

OSPRYResult PMGR::enable(bool inEnable) {
    AUDIO_REQUIRE(!((!inEnable) && (mRefCount == 0)), OSPRY_ERR_INTERNAL);
    if (inEnable && mRefCount == 0) {
        if (mPowerDomainDevice) AUDIO_TRY(enable(mPowerDomainDevice, inEnable));
        AUDIO_TRY(enablePS(true));
    } else if (!inEnable && mRefCount == 1) {
        AUDIO_TRY(enablePS(false));
        if (mPowerDomainDevice) AUDIO_TRY(enable(mPowerDomainDevice, inEnable));
    }
    inEnable ? ++mRefCount : --mRefCount;
    return OSPRY_OK;
}

OSPRYResult PMGR::enablePS(bool inEnable) {
    AUDIO_TRY_KOR_AS(
        "KOR_pmgr_set_ps(mRegHandle, (KOR_pmgr_device)deviceHandle, (inEnable) ? mDeviceOnState : "
        "mDeviceOffState)",
        KOR_pmgr_set_ps(mRegHandle, deviceHandle, (inEnable) ? mDeviceOnState : mDeviceOffState),
        OSPRY_ERR_INTERNAL);
    return OSPRY_OK;
}

OSPRYResult PMGR::reset(bool asserted) {
    AUDIO_TRY_KOR_AS("KOR_pmgr_reset(mRegHandle, (KOR_pmgr_device)deviceHandle, reset)",
                     KOR_pmgr_reset(mRegHandle, deviceHandle, asserted), OSPRY_ERR_INTERNAL);
    return OSPRY_OK;
}

} // namespace audio
