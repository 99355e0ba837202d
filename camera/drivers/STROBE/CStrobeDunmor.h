#pragma once
// The projector of the time-of-flight camera. While its chip is enabled, each pulse of the sensor
// fires it. Any task may use it.

#include "camera/common/PooledMutex.h"
#include "camera/drivers/STROBE/CStrobeLaser.h"
#include "camera/drivers/STROBE/laser/dunmor.h"

/// The channels of the chip's converter that have a name here.
enum eDunmorAdcCh : std::uint32_t {
    DUNMOR_ADC_DIE,
    DUNMOR_ADC_TRACE,
    DUNMOR_ADC_SHUNT = 3,
    DUNMOR_ADC_NTC,
    DUNMOR_ADC_FIFTHS = 8,
    DUNMOR_ADC_TOT = 10
};

class CStrobeDunmor final : public CStrobeLaser {
  public:
    using eDunmorState = dunmor::State;

    /// A new driver, or null when the chip doesn't answer.
    static CStrobeDriver* IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                     unsigned long channel);
    /// Finds the chip's address, and resets it. True: it doesn't answer.
    static bool ResetI2C(CIOController* bus, unsigned char* address);
    CStrobeDunmor(const char* name, CObject* parent, void*, CSMBusController* bus,
                  unsigned short address);

    std::uint64_t IDGet() const override { return 0x0E75; }
    int Reset() override;
    int Standby(bool enter) override;
    /// With what its registers held before the camera's power went. It shines again if that is
    /// still wanted.
    void PowerOn() override;
    void PowerOff() override;
    void DurationGet(unsigned int* first, unsigned int* second) override { *first = *second = 0; }
    /// 0 and 2 switch it on, 6 off.
    int LEDTorchControl(unsigned int level) override;
    eFloodFault NextPulse(const sNextPulse&) override;
    void LockDown() override;
    void DenyOn() override;

    int TofSetLaserIntensity(unsigned short intensity) override;
    int TofGetLaserIntensity(unsigned short* intensity) override;
    int TofSetLaserIntensityScale(float scale) override;
    int TofGetProjectorCompliance(sCIspTofProjectorCompliance* record) override;

    int GetProjectorErrors(ProjectorError* pErr) override;
    bool ProjectorTemperatureReadGet(sProjectorTemperature* t) override;
    unsigned int ValidateConfig(int) override;
    int GetProjectorStatus(eProjectorComponent component, bool cached) override;
    unsigned int ProjectorState(bool) override { return state_; }
    /// 0: prints the thermistor's curve; 2: measures a channel; 3: stops measuring temperatures;
    /// 4: the trace's resistance, below the chip's state.
    std::uint64_t SpecialFn(std::uint64_t cmd, std::uint64_t a, std::uint64_t,
                            std::uint64_t) override;

    /// In volts; 0 when it fails.
    float ADCMeasurement(eDunmorAdcCh ch);
    float HeadRoomSamplerMeasurement(unsigned char bank);
    /// A broken trace, of which it takes note, keeps the laser dark for good.
    int ValidateTamperTrace(float* resistance);
    /// 1: it can't be told.
    int GetSafetyState(eDunmorState& state);

  private:
    enum State : u32 { off, standby, created, reset, active };

    // --- the light: nothing else decides on it, or writes the register that enables the chip ---
    bool MayShine();
    bool Enable(bool wanted, bool hasCurrent = true);

    bool SetUp();
    bool IntensityWrite();
    void Rest(bool enter);
    std::optional<float> Measure(eDunmorAdcCh ch);
    float FollowHeat();

    const PooledMutex mutexProjector_{"mutexProjector != (PELLUMMUTEX)0"};
    State state_ = created, savedState_ = created;
    eDunmorState safetyState_ = dunmor::unarmed;
    bool isWanted_ = false; ///< by the host, whatever keeps it dark
    bool isLit_ = false, isResting_ = false;
    bool thermalOff_ = false, tamperFault_ = false;
    bool isTraceRead_ = false;
    bool bypassTemperatureRead_ = false;
    u16 asked_ = 0;
    u8 intensity_ = 0;
    bool isSetUp_ = false, hasIntensity_ = false; ///< the chip, for certain
    float intensityScale_ = 1;
};
