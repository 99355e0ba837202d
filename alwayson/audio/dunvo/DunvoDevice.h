#pragma once
// The audio DSP as a node. It is enabled, and has its program, from a certain state up.

#include "alwayson/audio/dunvo/VemraZEPHAudioFirmwareAsset.h"
#include "alwayson/audio/dunvo/dunvo_cluster.h"
#include "alwayson/audio/graph/VemraZEPHAudioNode.h"

namespace audio {

class DunvoDevice : public VemraZEPHAudioNode {
    using super = VemraZEPHAudioNode;

  public:
    DunvoDevice(VemraZEPHAudioPropertyTable& table, const Wiring& wiring,
                const VemraZEPHAudioFirmwareAsset& firmware);

    OSPRYResult ready(RunLoop*) override;
    bool isDunvoEnabled() const { return enabled_; }

  protected:
    ~DunvoDevice() = default;

    virtual Code getDunvoEnableState() const { return kStatePreWarm0; }
    virtual OSPRYResult _enableDunvo() = 0;
    virtual OSPRYResult _disableDunvo() = 0;
    virtual OSPRYResult _enableDUNVOPS(bool enable) = 0;
    virtual OSPRYResult _enableDUNVOClock(bool enable) = 0;
    OSPRYResult _loadFirmware();

  private:
    OSPRYResult _setProperty(std::uint32_t id, OSPRYBytes data) override;
    OSPRYResult _readRegister(OSPRYBytes address, std::span<std::byte> data) override;
    OSPRYResult _writeRegister(OSPRYBytes address, OSPRYBytes data) override;
    OSPRYResult _checkAccess(OSPRYBytes address, std::uint32_t start, std::size_t dataSize) const;
    OSPRYResult _performStateChange(Transition inTy, bool& outPending) override;
    OSPRYResult _toggle();
    OSPRYResult _powerUp(bool&) override;
    OSPRYResult _powerDown(bool&) override;

    const VemraZEPHAudioFirmwareAsset& firmware_;
    DunvoCluster mDunvoCluster;
    bool enabled_ = false;
};

} // namespace audio
