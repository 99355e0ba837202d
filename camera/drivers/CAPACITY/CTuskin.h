#pragma once
// The chip in the dot projector's module that measures a capacitance, to tell that its optics are
// whole, and whose OTP has the module's identity and calibration. In mode 0 this driver arms and
// powers it; in the others somebody else has. Not thread-safe.

#include "arch/tag.h"
#include "camera/devices/CDeviceDriverPeripheral.h"
#include "camera/drivers/CAPACITY/bexil_otp.h"

#include <optional>

class CSMBusController;

enum eMeasureWKCap : std::uint32_t { WK_CAP_START_AND_WAIT, WK_CAP_START, WK_CAP_RESULT };

class CTuskin final : public CDeviceDriverPeripheral {
  public:
    static constexpr float noTemperature = -1000.0f;

    /// Placeholders: set the chip's own before it is probed.
    static inline std::uint32_t armCode = 0x41524D21;
    static inline std::array<std::uint32_t, 2> triggerCodes = {arch::tag("TRG1"),
                                                               arch::tag("TRG2")};

    /// A new driver when the chip answers on this bus in a mode that can be used, else null.
    static CTuskin* IsAttached(CSMBusController* bus, const char* name, CObject* parent);
    static int GetTuskinStatus(CSMBusController* hI2C, unsigned int* status); ///< 1: no answer

    CTuskin(const char* name, CObject* parent, void* spare, CSMBusController* hIO,
            unsigned short status);
    ~CTuskin() override { PowerOff(); }

    /// 0: resets and measures; 1: reads the OTP; 2: prints temperatures; 3: sets the coefficients
    /// for these, in units of 1e-8; 4: prints a and b as a serial number.
    std::uint64_t SpecialFn(std::uint64_t cmd, std::uint64_t a, std::uint64_t b,
                            std::uint64_t c) override;
    int Reset() override;
    int Standby(bool) override { return 0; }
    void PowerOn() override;
    void PowerOff() override;
    std::uint32_t Status(); ///< 0 when it can't be read

    /// 0 when the mode doesn't allow it, the scan isn't done, or it has only been started.
    std::uint32_t Capacitance(eMeasureWKCap kind);

    // --- the OTP ---
    /// Reads it, unless that has been done, and decodes serial number and coefficients once.
    void GetOTPMap();
    const char* GetBexilSN(unsigned long* length);
    std::uint8_t GetBexilBuild();
    /// Takes another image in its place.
    void SetBexilParams(const unsigned char* nvm, unsigned int size);
    const unsigned char* OTPDataGet(unsigned long* length); ///< and prints its report

    /// By the module's own coefficients, in degrees Celsius; noTemperature without any.
    float TemperatureCal(int ohms);
    /// For what a nominal thermistor's curve has made of the resistance.
    float TemperatureCal(float celsius);

  private:
    bool IsUnarmed() const;
    bool IsTriggered() const;
    /// 0 when the chip doesn't answer.
    std::uint32_t ReadWord(unsigned short reg) const;
    void WriteWord(unsigned short reg, std::uint32_t value) const;
    bool OtpRead();
    bool ScanIsDone(int polls) const;
    std::uint32_t ScanResult() const;

    CSMBusController* const bus_;
    const std::uint32_t status_; ///< as the probe has found it
    bool powered_ = false, hasOtp_ = false;
    std::array<std::uint32_t, 4> thresholds_ = {};
    bexil::Otp otp_ = {};
    bexil::Serial serial_ = {};
    bexil::Thermistor ntc_ = {};
    /// By a debug call. The projector's guard against heat goes by the module's own.
    std::optional<bexil::Thermistor> tried_;
};
