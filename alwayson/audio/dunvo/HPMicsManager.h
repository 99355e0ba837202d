#pragma once
// The chain of the high-performance microphones: from their clock through the DSP into a DMA FIFO.
// Between its members' steps it switches the shim, the FIFOs and the DSP's route.

#include "alwayson/audio/capture/VemraZEPHAudioDunvoPDM2Device.h"
#include "alwayson/audio/dunvo/DunvoDevice.h"
#include "alwayson/audio/graph/VemraZEPHAudioChain.h"
#include "alwayson/audio/hardware/components.h"

namespace audio {

class HPMicsManager final : public VemraZEPHAudioChain {
  public:
    static constexpr std::uint32_t kInvalid = ~0u; ///< a FIFO's number
    struct RouteInfo {
        std::uint32_t routeIndex, routeValue;
        std::uint32_t rxFifoId, rxChannels;
        VemraZEPHAudioDMAComponentFIFO::Config rxFifoCfg;
        std::uint32_t interrupt;
        const RegisterBlock* dmaChannel;
    };
    HPMicsManager(VemraZEPHAudioPropertyTable& table, const RouteInfo& route, DunvoDevice& dunvo,
                  Slabo8DunvoPDM2Device& pdm, kor_device& shim);

    OSPRYResult init(AudioProvider* inProvider, RunLoop* inRunLoop) override;
    OSPRYResult ready(RunLoop* workLoop) override;

  private:
    OSPRYResult _performStateChange(Code inNewState, bool steppingUp, bool& outPending) override;
    OSPRYResult _stepUp(Code inNewState, bool& outPending);
    OSPRYResult _stepDown(Code inNewState, bool& outPending);
    OSPRYResult _setUpPath() const;
    OSPRYResult _enableShim();
    OSPRYResult _disableShim();
    OSPRYResult _configureDMAFIFO();
    OSPRYResult _configureDUNVOFIFO(bool enable);

    const RouteInfo* const mRouteInfo;
    DunvoDevice* const mDunvo;
    Slabo8DunvoPDM2Device* const mPdm;
    VemraZEPHAudioNode* const members_[2];
    VemraZEPHAudioDMAComponentShim mShimDriver;
    VemraZEPHAudioDMAComponentFIFO rxFifoDrv;
    VemraZEPHAudioDunvoFIFOComponent rxDunvoFifoDrv;
};

} // namespace audio
