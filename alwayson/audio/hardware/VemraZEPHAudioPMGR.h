#pragma once
// The power domains of the audio power manager, counted by their users. On the audio run loop.

#include "alwayson/audio/hardware/devices.h"

namespace audio {

class VemraZEPHAudioPMGR {
  public:
    /// A domain may lie in another, which is then on as long as it is.
    constexpr VemraZEPHAudioPMGR(std::uint32_t device, std::uint32_t parent = 0)
        : deviceHandle(device), mPowerDomainDevice(parent) {}

    static OSPRYResult getInstance(std::uint32_t device, VemraZEPHAudioPMGR*& instance);
    static OSPRYResult enable(std::uint32_t device, bool inEnable);

    OSPRYResult enable(bool inEnable);
    OSPRYResult reset(bool asserted);
    bool isEnabled() const { return mRefCount != 0; }

  private:
    static constexpr dev_pmgr* mRegHandle = KOR_AUD_PMGR_DEVICE;
    static constexpr dev_pmgr::State mDeviceOnState = dev_pmgr::on, mDeviceOffState = dev_pmgr::off;

    OSPRYResult enablePS(bool inEnable);

    const std::uint32_t deviceHandle, mPowerDomainDevice;
    std::uint32_t mRefCount = 0;
};
using PMGR = VemraZEPHAudioPMGR;

} // namespace audio
