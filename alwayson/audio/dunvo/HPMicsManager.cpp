#include "alwayson/audio/dunvo/HPMicsManager.h"

#include "alwayson/audio/check.h"
#include "alwayson/audio/hardware/VemraZEPHAudioPMGR.h"

namespace audio {

HPMicsManager::HPMicsManager(VemraZEPHAudioPropertyTable& table, const RouteInfo& route,
                             DunvoDevice& dunvo, Slabo8DunvoPDM2Device& pdm, kor_device& shim)
    : VemraZEPHAudioChain(node::high_performance_chain, table, {members_, 2}), mRouteInfo(&route),
      mDunvo(&dunvo), mPdm(&pdm), members_{mDunvo, mPdm}, mShimDriver(&shim),
      rxFifoDrv(*route.dmaChannel, false),
      rxDunvoFifoDrv(gDev_DUNVOW_MISC, false, route.rxFifoId, route.interrupt) {}

OSPRYResult HPMicsManager::init(AudioProvider* inProvider, RunLoop* inRunLoop) {
    AUDIO_ASSERT_ARGUMENT(mRouteInfo->rxFifoId != kInvalid);
    _setUpPath(); // if that fails the members still need to know their chain
    return VemraZEPHAudioChain::init(inProvider, inRunLoop);
}

OSPRYResult HPMicsManager::_setUpPath() const {
    AUDIO_REQUIRE(!(mRouteInfo->rxChannels == 0), OSPRY_ERR_BAD_ARGUMENT);
    AUDIO_TRY(PMGR::enable(AUD_PMGR_DEVICE_DUNVO_ZEPH_CLK, true));
    return OSPRY_OK;
}

OSPRYResult HPMicsManager::ready(RunLoop* workLoop) {
    AUDIO_REQUIRE_POINTER(workLoop, OSPRY_ERR_INTERNAL);
    AUDIO_TRY(PMGR::enable(AUD_PMGR_DEVICE_AUDIO_SHIM, true));
    AUDIO_TRY(mShimDriver.configure());
    AUDIO_TRY(mShimDriver.idle());
    AUDIO_TRY(PMGR::enable(AUD_PMGR_DEVICE_AUDIO_SHIM, false));
    return OSPRY_OK;
}

/// The order of the steps leaves no room for a member that takes its time.
OSPRYResult HPMicsManager::_performStateChange(Code inNewState, bool steppingUp, bool& outPending) {
    outPending = false;
    return steppingUp ? _stepUp(inNewState, outPending) : _stepDown(inNewState, outPending);
}

OSPRYResult HPMicsManager::_stepUp(Code inNewState, bool& outPending) {
    if (mPdm->isPeerActive()) AUDIO_LOG("Enabling HP Mics while LP mics are active.");
    AUDIO_TRY(mDunvo->requestStateChange(getIdentifier(), inNewState, outPending));
    AUDIO_REQUIRE(!(outPending), OSPRY_ERR_INTERNAL);
    if (inNewState == kStatePreWarm1) AUDIO_TRY(_enableShim());
    AUDIO_TRY(mPdm->requestStateChange(getIdentifier(), inNewState, outPending));
    AUDIO_REQUIRE(!(outPending), OSPRY_ERR_INTERNAL);
    // The step down to pw1 has released the FIFO, if the chain comes from there.
    if (inNewState == kStatePreWarm1 || (inNewState == kPowered && !rxDunvoFifoDrv.isEnabled())) {
        AUDIO_TRY(_configureDMAFIFO());
        AUDIO_TRY(_configureDUNVOFIFO(true));
    }
    if (inNewState == kPowered)
        gDev_ZEPH_DUNVO.write(regs::dunvo::route(mRouteInfo->routeIndex), mRouteInfo->routeValue);
    return OSPRY_OK;
}

OSPRYResult HPMicsManager::_stepDown(Code inNewState, bool& outPending) {
    if (inNewState == kStatePreWarm1) {
        gDev_ZEPH_DUNVO.read(regs::dunvo::route(mRouteInfo->routeIndex));
        gDev_ZEPH_DUNVO.write(regs::dunvo::route(mRouteInfo->routeIndex), 0);
        AUDIO_TRY(_configureDUNVOFIFO(false));
    }
    AUDIO_TRY(mPdm->requestStateChange(getIdentifier(), inNewState, outPending));
    AUDIO_REQUIRE(!(outPending), OSPRY_ERR_INTERNAL);
    if (inNewState == kStatePreWarm0) AUDIO_TRY(_disableShim());
    AUDIO_TRY(mDunvo->requestStateChange(getIdentifier(), inNewState, outPending));
    AUDIO_REQUIRE(!(outPending), OSPRY_ERR_INTERNAL);
    return OSPRY_OK;
}

OSPRYResult HPMicsManager::_enableShim() {
    if (mShimDriver.isEnabled()) return OSPRY_OK;
    AUDIO_TRY(PMGR::enable(AUD_PMGR_DEVICE_AUDIO_SHIM, true));
    const OSPRYResult result = mShimDriver.enable(true);
    if (result != OSPRY_OK) PMGR::enable(AUD_PMGR_DEVICE_AUDIO_SHIM, false);
    AUDIO_TRY_AS("mShimDriver.enable(true)", result);
    return OSPRY_OK;
}

OSPRYResult HPMicsManager::_disableShim() {
    if (!mShimDriver.isEnabled()) return OSPRY_OK;
    AUDIO_TRY(mShimDriver.enable(false));
    AUDIO_TRY(PMGR::enable(AUD_PMGR_DEVICE_AUDIO_SHIM, false));
    return OSPRY_OK;
}

OSPRYResult HPMicsManager::_configureDMAFIFO() {
    return rxFifoDrv.configure(mRouteInfo->rxFifoCfg);
}

OSPRYResult HPMicsManager::_configureDUNVOFIFO(bool enable) {
    if (enable) AUDIO_TRY(rxDunvoFifoDrv.configure(mRouteInfo->rxChannels));
    AUDIO_TRY(rxDunvoFifoDrv.enable(enable));
    if (enable) return OSPRY_OK;
    AUDIO_TRY(rxFifoDrv.flush());
    gDev_ZEPH_DUNVO.read(regs::dunvo::fifo_tail(mRouteInfo->rxFifoId));
    gDev_ZEPH_DUNVO.write(regs::dunvo::fifo_request(mRouteInfo->rxFifoId), 0);
    return OSPRY_OK;
}

} // namespace audio
