#pragma once
// The projector of structured light: dots, and a flood. Its chip is armed once, and fires what its
// registers hold under each pulse of the sensor. Two chips may stand beside it: one tells whether
// the optics are whole, the other how hot they are.

#include "camera/drivers/STROBE/CStrobeLaser.h"
#include "camera/drivers/STROBE/laser/fenwa.h"

#include <memory>

class CBrell;
class CTuskin;

class CStrobeFenwa final : public CStrobeLaser {
  public:
    /// Placeholders: set the chip's own before it is probed.
    static inline std::uint8_t armKey = 0xA5, testKey = 0x5A;
    /// They guard debug operations that change what the projector may do.
    static inline struct {
        std::uint32_t limits, constants, consistency, testPattern, removal;
    } guards = {0xCA1B, 0xCA1C, 0xCA1D, 0xCA1E, 0xCA1F};

    /// A new driver, or null when the chip doesn't answer.
    static CStrobeDriver* IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                     unsigned long channel);
    CStrobeFenwa(const char* name, CObject* parent, void*, CSMBusController* bus,
                 unsigned int chipId);
    ~CStrobeFenwa() override;

    std::uint64_t IDGet() const override { return chipId_ >> 16; }
    int Reset() override;
    /// False also forgets the faults, and disarms.
    int Standby(bool standby) override;
    void PowerOn() override;
    void PowerOff() override;
    void DurationGet(unsigned int* first, unsigned int* second) override;
    /// 0 and 2 arm it, 1 brings the mode to the chip, 3 latches that for the next pulse, 6 disarms;
    /// 4 and 5 switch the chip's test.
    int LEDTorchControl(unsigned int level) override;
    bool TorchOnGet() override { return IsPowerOn(); }
    bool ISRReady() override { return tuskin_ != nullptr; }
    void LockDown() override;
    void AllowOn() override;
    void Resume() override { isReset_ = false; }
    void SetErrorRecovery(bool on) override { recovers_ = on; }

    // --- modes ---
    int GetProjectorDefaultLUT(ProjectorMode* lut, int num) override;
    int ProjectorModeControl(eStrobeType type, unsigned int sel, unsigned int level,
                             unsigned int pulseWidth, ProjectorMode* out) override;
    /// A wish, for all pulses until the next one. It comes to the chip with NextPulse(), as far as
    /// it may.
    int ProjectorModeControl(const ProjectorMode* mode) override;
    eFloodFault NextPulse(const sNextPulse& next) override;
    /// What the next pulse gives.
    const ProjectorMode* CurrentModeGet() override { return &currentMode_; }
    unsigned int GetPrimaryPulseWidth(ProjectorMode* mode) override;
    bool IsPDECompatible(ProjectorMode* mode, eStrobeType* type, unsigned short* pattern,
                         unsigned short* sel) override;
    bool EnterProtectionMode(bool on, unsigned int) override;
    bool ProtectionModeGet() override { return isProtected_; }
    bool ProjectorIsFiring(unsigned int fps, bool* flood, unsigned int* count) override;

    // --- monitoring (CStrobeFenwaMonitor.cpp) ---
    unsigned int InterruptCheck(CStrobeDriver* driver) override;
    int GetProjectorErrors(ProjectorError* pErr) override;
    unsigned int ProjectorState(bool dump) override;
    int GetProjectorStatus(eProjectorComponent component, bool) override;
    bool ProjectorTemperatureReadGet(sProjectorTemperature* t) override;
    unsigned int ValidateConfig(int checkPulses) override;
    unsigned char StrobePulseCountGet(bool refresh) override;

    // --- its memory, its calibration, and debugging (CStrobeFenwaMemory.cpp, -Debug.cpp) ---
    unsigned int ProjectorHWVersionGet() override;
    int GetProjectorSpec(ProjectorSpec* pSpec) override;
    unsigned int NVMDataGet(eProjectorComponent component, unsigned int offset,
                            unsigned char* buffer, unsigned int capacity) override;
    int GetSerialNumberString(char* buffer, unsigned int size) override;
    /// A text of 15 characters at least.
    void SetGavrelSN(unsigned char* pSN) override;
    void SetCalCurrents(unsigned int* currents) override;
    void SetBexilParams(unsigned char* data, unsigned int size) override;
    int ChangeOTPPage(unsigned int page) override;
    int EnableTestMode(bool on) override;
    void SetDebugEntry(unsigned int enable) override;
    std::uint64_t SpecialFn(std::uint64_t cmd, std::uint64_t a, std::uint64_t b,
                            std::uint64_t c) override;

  private:
    struct Setting {
        u8 reg, value;
    };
    struct Context {
        fenwa::Currents currents = {}; ///< µA
        u32 delay = 0, pulseWidth = 0; ///< µs
        bool isOn = false;

        unsigned Selected() const; ///< as the register of channels has it
    };
    struct Temperatures {
        float standby = fenwa::unread, idle = fenwa::unread, active = fenwa::unread;

        /// It is one thermometer, and the chip may not have been at work yet. What was read in
        /// standby stays, also when the thermometer has failed since.
        float Latest() const { return fenwa::is_read(active) ? active : idle; }
    };

    // --- the light: nothing else decides on it, or writes the register that arms the chip ---
    bool MayShine();
    bool Bring();
    bool Arm(bool wanted);
    bool IsSpared() const { return isProtected_ || thermalOff_; }

    bool Update(u8 reg, u8 value);
    bool Update(std::span<const Setting> settings);
    bool ContextWrite();
    void ForgetWritten();
    void Choose(const ProjectorMode& mode);
    bool IsWithinLimits(const ProjectorMode& mode) const;
    void Darken();
    void ChipInit();

    Temperatures GetTemperature(bool ofModule, bool prints = false);
    void Measure(bool readsBrell);
    void FollowHeat();

    bool KnowsModule() const; ///< its memory has been read
    void GetOTPVersion();
    void SerialPrint() const;
    void RegDump(const char* title, std::span<const u8> registers);
    void RegDump(const char* title);
    void ContinuityCheck(bool reads);
    u64 Tune(u64 a, u64 b, u64 c);
    u64 Faults(u64 a, u64 b);
    u64 Show(u64 a, u64 b, u64 c);
    u64 Companions(u64 cmd, u64 a, u64 b);
    u64 ConsistencyCheck();

    const u32 chipId_;
    std::unique_ptr<CTuskin> tuskin_;
    std::unique_ptr<CBrell> brell_;

    Context context_;
    ProjectorMode currentMode_ = {};
    ProjectorMode wanted_ = {};                         ///< the last that was asked for
    ProjectorMode reduced_ = fenwa::modes[fenwa::dark]; ///< in its place, when spared
    sNextPulse next_ = {};
    fenwa::FloodPace floods_;
    eFloodFault floodFault_ = FLOOD_IS_FINE; ///< of the next pulse
    std::array<std::int16_t, 0xE6> written_; ///< what the registers hold; -1: unknown
    bool armed_ = false;                     ///< or it may be
    bool isReset_ = false, recovers_ = false, skipsTrim_ = true;
    bool tellsNoFault_ = false; ///< at a check that finds none

    fenwa::Protection protection_;
    bool isProtected_ = false; ///< by the capture filter
    bool thermalOff_ = false, overheatEvent_ = false;
    Temperatures module_, die_;
    float brellCelsius_ = fenwa::unread;
    fenwa::Smoothed active_;
    unsigned dieReadPhase_ = 0;

    ProjectorError report_ = {};
    u8 pulseCount_ = 0xFF, pulseCountPrevious_ = 0xFF;

    std::array<u8, 80> otpImage_ = {};
    fenwa::Limits limits_;
    /// For those who make a projector's programme. The two with a name guard eyes: never let floods
    /// come closer, or more of them.
    std::array<u32, 7> specConstants_ = {220, 141'000, 14'882, 7, 200'000, 16'000, 7};
    enum : std::size_t {
        floodSpacing = 2, ///< µs from a flood's start to the next one's, at least
        mostFloods = 3,   ///< in a row, one each in fast frames
    };
    bool isMoskar_ = false;
    u16 bexilBuild_ = 0xFF;
};
