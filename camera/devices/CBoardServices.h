#pragma once
// What drivers ask of the board that they are on. The system configurator answers (camera/system/).

#include "camera/devices/connectivity.h"
#include "pellum/objects/CObject.h"

class CISPTimer;
class CSMBusController;
class CSpmiController;
struct sSMBSetupRegs;

enum eISPHWBlock : std::uint32_t { ISP_HW_BLOCK_FACE_DETECTION };

class CBoardServices : public CObject {
  public:
    using CObject::CObject;

    /// Null while the camera is off.
    static CBoardServices* Instance() { return instance; }

    // --- what the chip is and can do ---
    virtual bool IsHWBlockSupported(eISPHWBlock) { return true; }
    virtual std::uint32_t IspSMBFrequency() = 0; ///< Hz
    /// Whether the ISP's registers got their first values back when the camera was powered on.
    virtual bool RestoreTunablesGet() const = 0;

    // --- buses and timers ---
    virtual CSpmiController* SpmiInstanceGet(unsigned long /*bus*/) { return nullptr; }
    virtual CSMBusController* SMBInstanceGet(unsigned long ch) = 0;
    virtual CSMBusController* DummyInstanceGet() = 0;
    virtual CISPTimer* ISPTimerGet() = 0; ///< null: all are taken
    virtual void ISPTimerReturn(CISPTimer* timer) = 0;

    /// By the GPIO's number in the board's map. A shared one is on while anybody wants it on.
    /// False: the board hasn't got it.
    virtual bool GpioSet(unsigned int gpio, bool on) = 0;

    // --- the board's wiring ---
    static const sConnectivities* ConnectivitiesGet(int vc);
    static void GetDeviceSMBRegisterMap(unsigned long ch, sSMBSetupRegs* setup);
    // Where the channel's lines are among the registers of the sensor control block.
    static std::uint32_t GetDeviceSensorResetMap(unsigned long ch);
    static std::uint32_t GetDeviceSensorClockMap(unsigned long ch);
    // The flash's thresholds, in mV.
    static std::uint32_t GetDeviceStrobeNTCVoltageMap();
    static std::uint32_t GetDeviceStrobeIVFMVoltageMap() { return 3100; }

  protected:
    static inline CBoardServices* instance = nullptr;
};
