#pragma once
// What the Fiske generation adds to a board: the low-power sensor link, timers, the ISP engine,
// requests to the performance manager, and I2C buses behind a bridge chip on SPMI.

#include "camera/system/CSystemConfigurator.h"

class CIspHWRegConfig;

inline constexpr std::size_t ISP_SPMI_CONTROLLER_TOT = 3;
/// The chip's own buses, then four for each SPMI bus.
inline constexpr std::size_t ISP_SMB_CONTROLLER_TOT =
    ISP_SMB_CHANNEL_TOT * (1 + ISP_SPMI_CONTROLLER_TOT);

class CSystemConfiguratorFiske : public CSystemConfigurator {
  public:
    CSystemConfiguratorFiske(const char* name, CObject* parent, bool restoreTunables);
    ~CSystemConfiguratorFiske() override;

    bool IsHWBlockSupported(eISPHWBlock block) override {
        return block != ISP_HW_BLOCK_FACE_DETECTION || hasFaceDetection_;
    }
    std::uint32_t MaxSinglePipeFESOutputHeightGet() override { return 3176; }
    CDebugUtility* GetDebugUtility() override { return debugUtility_; }

    bool IsPMPControl(const sCIspPMPControlDescriptor& control) override;
    // The performance manager hears only of changes.
    void PMPBandWidthRequest(std::uint32_t read, std::uint32_t write) override;
    void PMPFrequencyRequest(eISPClock level) override;
    void PMPFrequencyRequest(std::uint32_t MHz) override;

    void CreateISPEngine(unsigned int depthRegPool) override;
    void DeleteISPEngine() override;
    // Both banks of the ISP's registers, around the loss of power.
    void SaveHWRegConfigs() override;
    void LoadHWRegConfigs() override;

    // The three that set something up answer 0, or 1 with a line in the log.
    int SpmiControllerInit() override;
    virtual int GpioMapAppendSpmiDev(unsigned int bus, CSpmiController* controller);
    /// `bridge` is the GPIO driver of the chip that the bus is behind.
    virtual int SmbBridgeControllerInit(unsigned int bus, CGPIODriver* bridge);
    CSpmiController* SpmiInstanceGet(unsigned long bus) override;
    /// Null for a bus behind a bridge that hasn't been set up.
    CSMBusController* SMBInstanceGet(unsigned long bus) override;
    void GpioReset() override;

  private:
    int SpmiBusInit(unsigned int spmiBus, std::uint32_t csrBase, std::uint32_t busBase);
    CSMBusController*& BridgedBus(unsigned long bus) { return bridged_[bus - ISP_SMB_CHANNEL_TOT]; }
    void CheckSavedImages() const;

    std::array<CIspHWRegConfig*, 2> pHWRegConfig_ = {}; ///< by bank
    std::array<CSpmiController*, ISP_SPMI_CONTROLLER_TOT> spmi_ = {};
    std::array<CSMBusController*, ISP_SMB_CONTROLLER_TOT - ISP_SMB_CHANNEL_TOT> bridged_ = {};
    CDebugUtility* debugUtility_ = nullptr;
    bool hasFaceDetection_ = true;
};
