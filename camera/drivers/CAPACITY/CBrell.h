#pragma once
// The dot projector's thermometer, on a bus of the always-on processor. Not thread-safe.

#include "camera/devices/CDeviceDriverPeripheral.h"

class CSMBusController;

class CBrell final : public CDeviceDriverPeripheral {
  public:
    static constexpr int noTemperature = -999;

    /// Null without a link to the always-on processor. A chip that doesn't answer yet is looked for
    /// again at every access.
    static CBrell* IsAttached(CSMBusController*, const char* name, CObject* parent);

    /// 1: prints the status (a = 4) or the temperature (a = 5); 2: prints b bytes from register a
    /// on; 3: writes b to register a.
    std::uint64_t SpecialFn(std::uint64_t cmd, std::uint64_t a, std::uint64_t b,
                            std::uint64_t) override;
    int Reset() override { return Trace(); }
    int Standby(bool) override { return 0; }
    void PowerOn() override { Trace(); }
    void PowerOff() override { Trace(); }

    std::uint32_t Status(); ///< all ones when it can't be read
    std::uint32_t Capacitance() { return static_cast<std::uint32_t>(Trace()); } ///< it has none
    /// In degrees Celsius. Pipelined, it doesn't wait: it answers the conversion that the last call
    /// started, and starts the next.
    int GetTemperature(bool pipelined);

    // Below 0: failed.
    int BrellWriteByte(unsigned short reg, unsigned char value);
    int BrellSeqRead(unsigned short reg, unsigned char* data, unsigned char length);

  private:
    static constexpr std::uint8_t unknownOffset = 255;

    CBrell(const char* name, CObject* parent) : CDeviceDriverPeripheral(name, parent, 0ul) {}
    int Trace() const;
    bool CheckDevice();
    int ConversionStart();
    int Convert(bool pipelined, std::uint64_t called, std::uint8_t& reading);

    bool present_ = false;
    std::uint8_t offset_ = unknownOffset;
    std::uint64_t conversionStart_ = 0; ///< in microseconds
};
