#pragma once
// A light: an LED flash and torch, or the projector of a depth camera. A driver overrides what its
// chip can do. The base keeps the limits of the currents, and the two things that keep a laser from
// shining when it mustn't: the permission and the watchdog.
//
// A pair holds the drive codes of the cool LED (bits 8-15) and the warm one (bits 0-7). An int
// result is 0 for success unless it is said otherwise. One task uses a strobe; nothing is locked.

#include "camera/devices/CDeviceDriverPeripheral.h"
#include "camera/records/devices/strobe.h"

class CSMBusController;
struct ProjectorError;
struct ProjectorMode;
struct ProjectorSpec;
struct sCIspTofProjectorCompliance;
struct sProjectorTemperature;

class CStrobeDriver : public CDeviceDriverPeripheral {
  public:
    /// For how many frames the sensor holds its strobe output high. Each new strobe sets it anew.
    static std::uint32_t strobe_hi_period_frames;

    /// `id` is the chip's address on the bus.
    CStrobeDriver(const char* name, CObject* parent, void* reserved, CSMBusController* hIO,
                  unsigned short id);

    void PowerRailUpdate(const sPowerRailInfo* rails) override;
    void PowerOff() override = 0;

    // Colour and brightness of LEDs.
    virtual void SetColorMode(unsigned char /*mode*/, unsigned short /*param*/) {}
    virtual void SetCCT(unsigned short /*cct*/, unsigned int /*lux*/) {}
    /// The pairs in force for the main flash, and for pre-flash and torch.
    virtual unsigned int GetCStrMax() { return 0; }
    virtual unsigned int GetCPreMax() { return 0; }
    /// A pair for the pre-flash that stays below a luminance.
    virtual unsigned int Fp2Cpre(unsigned char, unsigned int, unsigned int, unsigned int,
                                 unsigned short, unsigned short, unsigned int) {
        return 0;
    }
    /// How much brighter the main flash is than the pre-flash; 8 fraction bits.
    virtual unsigned int gStrLookup(unsigned int /*cpre*/, unsigned int /*cstr*/) { return 0; }
    /// The pair that is factor / 256 as bright.
    virtual unsigned int AdjustMainFlash(unsigned short /*factor*/, unsigned int /*cstr*/) {
        return 0;
    }

    // Light.
    virtual int SetTorch(unsigned int /*cpre*/) { return 0; }
    virtual int SetPreFlash(unsigned int /*cpre*/) { return 0; }
    virtual int SetStrobe(unsigned int cstr) = 0;
    virtual void DurationGet(unsigned int* first, unsigned int* second) = 0;
    virtual int LEDIndicatorContrl(unsigned short /*current*/, unsigned char /*control*/,
                                   unsigned char /*on*/) {
        return 0;
    }
    static constexpr int flashAtWork = -1; ///< the torch stays as it is
    virtual int LEDTorchControl(unsigned int /*level*/) { return 0; }
    virtual int LEDIndividualFlashlightControl(unsigned int /*levels*/) { return 0; }
    virtual void LEDConvertStrobeRegisterToCurrents(unsigned int /*cstr*/, unsigned int* total,
                                                    unsigned int* cool) {
        *total = *cool = 0;
    }
    virtual void LEDTorchCurrentsGet(unsigned short* cool, unsigned short* warm) {
        *cool = *warm = 0;
    }
    virtual unsigned char StrobeNTCStatusGet() { return 0; }
    virtual void SetLEDType(eFlashLEDType, unsigned short) {}
    virtual eFlashLEDType GetLEDType() const { return FLASH_LED_TYPE_NONE; }
    virtual void GetWhitePointProjector(unsigned int cstr, float* intensity, float* warmFraction,
                                        eFlashLEDType* type, sPerModuleLEDCalibData* calib) const;

    // A projector's pulses.
    /// Returns how many modes it has written.
    virtual int GetProjectorDefaultLUT(ProjectorMode* /*lut*/, int /*capacity*/) { return 0; }
    virtual void Reserved1() {}
    virtual int ProjectorModeControl(eStrobeType, unsigned int /*sel*/, unsigned int /*level*/,
                                     unsigned int /*pulseWidth*/, ProjectorMode* /*out*/) {
        return 1;
    }
    virtual int ProjectorModeControl(const ProjectorMode*) { return 1; }
    /// Once a frame, before its pulse. Then a laser's driver decides whether it comes.
    virtual eFloodFault NextPulse(const sNextPulse&) { return FLOOD_IS_FINE; }
    virtual bool TorchOnGet() { return false; }
    virtual void Reserved2() {}
    virtual bool ISRReady() { return false; }
    /// The first fault that the chip reports; 0: none.
    virtual unsigned int InterruptCheck(CStrobeDriver*) { return 0xFFFFFFFF; }
    virtual int GetProjectorErrors(ProjectorError*) { return 1; }

    // Limits. `select` 0 sets the current, any other its scale; `value` has 8 fraction bits.
    virtual int LEDPreFlashCurrentLimitSet(unsigned short /*select*/, unsigned short) { return 0; }
    /// Returns the value's low byte.
    virtual int LEDMainFlashCurrentLimitSet(unsigned short select, unsigned short value);
    /// What the next main flash may take, as a scale. The host's own limit outlasts it. 0 leaves
    /// the last one.
    void MainFlashLoadSet(std::uint32_t load);
    virtual int LEDTorchCurrentLimitSet(unsigned short /*select*/, unsigned short) { return 0; }
    virtual int LEDFlashlightCurrentLimitSet(unsigned short /*select*/, unsigned short) {
        return 0;
    }
    virtual int LEDTotalStrobeOverrideSet(unsigned int preFlash, unsigned int mainFlash) {
        totalStrobeOverride_ = {preFlash, mainFlash};
        return 0;
    }

    virtual unsigned int GetPrimaryPulseWidth(ProjectorMode*) { return 0; }
    virtual int GetProjectorSpec(ProjectorSpec*) { return 1; }
    /// Whether the depth engine knows the mode's pattern. Each output may be null.
    virtual bool IsPDECompatible(ProjectorMode* mode, eStrobeType* type, unsigned short* pattern,
                                 unsigned short* sel);
    virtual bool ProjectorTemperatureReadGet(sProjectorTemperature*) { return false; }
    /// False: that is no such table, and the last one holds.
    virtual bool LEDColorParamsConfig(unsigned short /*cctMin*/, unsigned short /*cctMax*/,
                                      unsigned short /*points*/, void* /*table*/) {
        return true;
    }
    virtual bool LEDLumaParamsConfig(unsigned short /*ratio*/, unsigned short /*points*/,
                                     void* /*table*/) {
        return true;
    }

    virtual bool IsPowerOn() { return powerOn_; }
    virtual void LedEnableSet(bool on) { ledEnable_ = on; }
    virtual void StrobeOverrideASet(unsigned int value) { strobeOverrideA_ = value; }
    virtual void StrobeOverrideBSet(unsigned int value) { strobeOverrideB_ = value; }
    virtual void StrobeOverrideCSet(unsigned int value) { strobeOverrideC_ = value; }
    virtual void SetDebugEntry(unsigned int) {}
    virtual unsigned int DebugEntryGet() { return debugEntry_; }
    /// The lower one of limit and load.
    unsigned int LEDMainFlashLimitScaleGet() const;

    // Calibration.
    /// A mask of what is wrong.
    virtual unsigned int ValidateConfig(int /*checkPulses*/) { return 0; }
    /// Returns how many bytes it has written.
    virtual unsigned int NVMDataGet(eProjectorComponent, unsigned int /*offset*/,
                                    unsigned char* /*buffer*/, unsigned int /*capacity*/) {
        return 0;
    }
    virtual void SetCalCurrents(unsigned int*) {}
    virtual void SetGavrelSN(unsigned char*) {}
    virtual void SetBexilParams(unsigned char* /*data*/, unsigned int /*size*/) {}
    virtual void SetLEDPerModuleCalibData(unsigned char* /*data*/, unsigned long /*size*/) {}
    virtual void GetLEDPerModuleCalibData(sPerModuleLEDCalibData* calib) { *calib = ledCalibData_; }

    // The permission to shine. A lock-down is for good.
    virtual void LockDown() { onState_ = OnState::lockedDown; }
    virtual void AllowOn();
    virtual void DenyOn();
    bool IsAllowedOn() const { return onState_ == OnState::allowed; }
    bool IsLockedDown() const { return onState_ == OnState::lockedDown; }

    // The watchdog is asked; nothing fires by itself.
    virtual void ResetWDTimer();
    /// Starts it anew. 0: none. Longer than 32 bits of the time code can count is cut to that.
    virtual void SetWDTInterval(unsigned int milliseconds);
    virtual bool WDTExpired();

    // A projector's state.
    virtual int GetSerialNumberString(char* /*buffer*/, unsigned int /*size*/) { return 1; }
    virtual void SetErrorRecovery(bool) {}
    virtual int GetProjectorStatus(eProjectorComponent, bool /*cached*/) { return -1; }
    virtual unsigned int ProjectorHWVersionGet() { return 0; }
    virtual bool ProjectorIsFiring(unsigned int /*fps*/, bool* /*flood*/, unsigned int* /*count*/) {
        return false;
    }
    virtual bool EnterProtectionMode(bool /*on*/, unsigned int /*fps*/) { return false; }
    virtual bool ProtectionModeGet() { return false; }
    virtual const ProjectorMode* CurrentModeGet() { return nullptr; }
    virtual unsigned int ProjectorState(bool /*dump*/) { return 0; }
    virtual unsigned char StrobePulseCountGet(bool /*refresh*/) { return 0; }
    virtual int ChangeOTPPage(unsigned int) { return 0; }
    virtual int EnableTestMode(bool) { return 0; }

    // Projectors for time of flight.
    virtual int TofSetLaserIntensity(unsigned short) { return 1; }
    virtual int TofGetLaserIntensity(unsigned short*) { return 1; }
    virtual int TofSetLaserIntensityScale(float) { return 1; }
    virtual int TofGetProjectorCompliance(sCIspTofProjectorCompliance*) { return 1; }

    virtual void AuxFlagSet(unsigned char flag) { auxFlag_ = flag; }
    virtual unsigned char AuxFlagGet() { return auxFlag_; }
    virtual void AuxHandleSet(std::uint64_t handle) { auxHandle_ = handle; }
    virtual std::uint64_t AuxHandleGet() { return auxHandle_; }
    virtual void Resume() {}

    void StrobeCurrentSet(unsigned short first, unsigned short second) {
        strobeCurrent_ = {first, second};
    }
    /// What was set, or what an override of the main flash makes of it.
    void StrobeCurrentGet(unsigned short* first, unsigned short* second) const;
    unsigned short PreFlashCCTEstimateGet() const { return preFlashCCTEstimate_; }

  protected:
    enum class OnState : std::int32_t { lockedDown = -1, denied = 0, allowed = 1 };
    static constexpr std::uint32_t one = 0x10000; ///< limits and scales have 16 fraction bits

    std::array<std::uint16_t, 2> strobeCurrent_ = {};
    std::uint16_t preFlashCCTEstimate_ = 0; ///< K
    eFlashLEDType ledType_ = FLASH_LED_TYPE_NONE;
    std::uint32_t preFlashCurrentLimit_ = 100 * one, preFlashLimitScale_ = one; ///< mA
    std::uint32_t mainFlashCurrentLimit_ = one, mainFlashLimitScale_ = one;     ///< A
    std::uint32_t mainFlashLoad_ = UINT32_MAX; ///< a scale, too; none until a flash names one
    std::uint32_t torchCurrentLimit_ = 50 * one, torchLimitScale_ = one;           ///< mA
    std::uint32_t flashlightCurrentLimit_ = 50 * one, flashlightLimitScale_ = one; ///< mA
    /// In each the cool LED's current above the warm one's, with 8 fraction bits. 0: no override.
    struct {
        std::uint32_t preFlash, mainFlash; ///< mA, A
    } totalStrobeOverride_ = {};
    bool powerOn_ = false;
    bool ledEnable_ = false;            ///< LED drivers: heed the temperature sensor
    std::uint32_t strobeOverrideA_ = 0; ///< LED drivers: that sensor's threshold
    std::uint32_t strobeOverrideB_ = 0; ///< LED drivers: the input voltage's threshold
    std::uint32_t strobeOverrideC_ = 0; ///< LED drivers: how the chip is enabled
    std::uint32_t debugEntry_ = 0;
    OnState onState_ = OnState::denied;
    std::uint64_t wdtStart_ = 0;    ///< a time code
    std::uint32_t wdtInterval_ = 0; ///< in its ticks
    sPerModuleLEDCalibData ledCalibData_ = {};
    std::uint8_t auxFlag_ = 0; ///< the chip's revision
    sPowerRailInfo powerRailMap_;
    std::uint64_t auxHandle_ = 0; ///< the camera's channel
};
