#include "alwayson/audio/dunvo/DunvoManagerDevice.h"

#include "alwayson/audio/check.h"

namespace audio {

OSPRYResult DunvoManagerDevice::init(AudioProvider* inProvider, RunLoop* inRunLoop) {
    AUDIO_TRY(PMGRClkGenClock::getInstance(mDUNVOClkRegOffset, mPMGRClkGenDUNVOClk));
    AUDIO_TRY(PMGR::getInstance(AUD_PMGR_DEVICE_DUNVO, mPMGRDUNVO));
    AUDIO_TRY(DunvoDevice::init(inProvider, inRunLoop));
    return OSPRY_OK;
}

OSPRYResult DunvoManagerDevice::_enableDUNVOPS(bool enable) {
    AUDIO_REQUIRE_POINTER(mPMGRDUNVO, OSPRY_ERR_INTERNAL);
    if (!enable) {
        AUDIO_TRY(mPMGRDUNVO->reset(true));
        AUDIO_TRY(mPMGRDUNVO->reset(false));
    }
    AUDIO_TRY(mPMGRDUNVO->enable(enable));
    return OSPRY_OK;
}

OSPRYResult DunvoManagerDevice::_enableDUNVOClock(bool enable) {
    AUDIO_REQUIRE_POINTER(mPMGRClkGenDUNVOClk, OSPRY_ERR_INTERNAL);
    if (enable) AUDIO_TRY(mPMGRClkGenDUNVOClk->setSource(mDUNVOClkSrc, mDUNVOClkFreq));
    AUDIO_TRY(mPMGRClkGenDUNVOClk->enable(enable));
    return OSPRY_OK;
}

OSPRYResult DunvoManagerDeviceK3319::_enableDunvo() {
    AUDIO_TRY(_enableDUNVOClock(true));
    OSPRYResult result = _enableDUNVOPS(true);
    if (result != OSPRY_OK)
        AUDIO_LOG_FAILURE(expression, "_enableDUNVOPS(true)", result);
    else if ((result = _bringUp()) != OSPRY_OK)
        _enableDUNVOPS(false);
    if (result != OSPRY_OK) _enableDUNVOClock(false);
    return result;
}

OSPRYResult DunvoManagerDeviceK3319::_bringUp() {
    if (mConfigDUNVOWMisc) AUDIO_TRY(mDriverDUNVOWMisc->reset());
    AUDIO_TRY(_loadFirmware());
    if (mConfigDUNVOWMisc) {
        AUDIO_TRY(mDriverDUNVOWMisc->configure(mConfigDUNVOWMisc));
        AUDIO_TRY(mDriverDUNVOWMisc->enable(true));
    }
    for (int times = override_ ? 2 : 0; times > 0; --times)
        gDev_ZEPH_DUNVO.write(regs::dunvo::route(0) + 4 * override_->index, override_->value);
    return OSPRY_OK;
}

OSPRYResult DunvoManagerDeviceK3319::_disableDunvo() {
    if (mConfigDUNVOWMisc) AUDIO_TRY(mDriverDUNVOWMisc->enable(false));
    AUDIO_TRY(_enableDUNVOPS(false));
    AUDIO_TRY(_enableDUNVOClock(false));
    return OSPRY_OK;
}

} // namespace audio
