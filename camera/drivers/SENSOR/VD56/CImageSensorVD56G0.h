#pragma once
// The infrared camera of the Face module, in five silicons. The first two, A0 and A4, start by
// themselves. The others boot, exchange keys with the host and can protect their pictures.

#include "camera/drivers/SENSOR/VD56/CImageSensorVD56.h"

class CImageSensorVD56G0 : public CImageSensorVD56 {
  public:
    /// Finds the VD56G2 as well.
    static CImageSensor* IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                    const sSensorModuleDeviceData* module, std::uint8_t,
                                    unsigned long channel);

    void PowerOn() override;
    void PowerOff() override;
    int Reset() override;
    int Standby(bool enable) override;
    int Boot() override;
    int TestPatternSet(unsigned int index, bool enable) override;

  protected:
    CImageSensorVD56G0(const vd56::Silicon* silicon, const char* name, CObject* parent,
                       CSMBusController* bus, const sSensorModuleDeviceData* module,
                       std::uint16_t revision)
        : CImageSensorVD56(vd56::g0, silicon, name, parent, bus, module, revision) {}
};

class CImageSensorVD56G0A0 : public CImageSensorVD56G0 {
  public:
    CImageSensorVD56G0A0(const char* name, CObject* parent, CSMBusController* bus,
                         const sSensorModuleDeviceData* module, std::uint16_t revision);

    int InitSettingsSet(unsigned int selector) override;
    int TestPatternSet(unsigned int index, bool enable) override;

  protected:
    /// It has, once it has power.
    int BootSequence(unsigned int) override { return booted_ = true; }
    void ListsSend(std::initializer_list<std::uint16_t> counts);
    void SlowListSend(const imx::RegisterList& list);
};

class CImageSensorVD56G0A4 final : public CImageSensorVD56G0A0 {
  public:
    using CImageSensorVD56G0A0::CImageSensorVD56G0A0;
    int InitSettingsSet(unsigned int selector) override;
};

class CImageSensorVD56G0B0 : public CImageSensorVD56G0 {
  public:
    // PLACEHOLDERS for the vendor's, where a board can set its own.
    static Key defaultHostKey;
    static std::array<std::uint8_t, kdfSize> defaultKdfKeys, templateKdfKeys;

    CImageSensorVD56G0B0(const char* name, CObject* parent, CSMBusController* bus,
                         const sSensorModuleDeviceData* module, std::uint16_t revision,
                         const vd56::Silicon& silicon = vd56::b0);

  protected:
    int BootSequence(unsigned int mode) override;

  private:
    enum class Outcome { failed, partially, successfully };
    Outcome Run(unsigned int mode);
    unsigned int QueryBootStatus();
    void KeySend(unsigned address, std::span<const std::uint8_t> key);
    void KDF_HMACBoot();
    int PublicKeyExchange();
    void PowerCycle();
    void OwnKeyRead();

    std::uint32_t bootAttempts_ = 0;
};

class CImageSensorVD56G0B2 final : public CImageSensorVD56G0B0 {
  public:
    CImageSensorVD56G0B2(const char* name, CObject* parent, CSMBusController* bus,
                         const sSensorModuleDeviceData* module, std::uint16_t revision)
        : CImageSensorVD56G0B0(name, parent, bus, module, revision, vd56::b2) {}
};

class CImageSensorVD56G0BA final : public CImageSensorVD56G0B0 {
  public:
    CImageSensorVD56G0BA(const char* name, CObject* parent, CSMBusController* bus,
                         const sSensorModuleDeviceData* module, std::uint16_t revision);
};
