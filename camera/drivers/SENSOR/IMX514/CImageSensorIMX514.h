#pragma once
// The IMX414's larger sibling: 4032 x 3024, with a certificate of its own, and a window that can be
// cut.

#include "camera/drivers/SENSOR/IMX414/CImageSensorIMX414.h"

class CImageSensorIMX514 final : public CImageSensorIMX414 {
  public:
    static const imx414::Kind kind;

    static CImageSensor* IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                    const sSensorModuleDeviceData* module, std::uint8_t,
                                    unsigned long channel);

    CImageSensorIMX514(const char* name, CObject* parent, CSMBusController* bus,
                       const sSensorModuleDeviceData* module, const imx414::Identity& identity);

    using CImageSensorIMX414::ExposureWithTotalVUpdate;

    std::uint64_t SpecialFn(std::uint64_t code, std::uint64_t a, std::uint64_t b,
                            std::uint64_t c) override;
    int Reset() override;
    bool IsBootRequired() override { return isProvisioned_; }
    int ExposureWithTotalVUpdate(unsigned int totalV, unsigned int secondTotalV,
                                 unsigned int exposure, unsigned int second) override;
    unsigned int MaxIntegrationTimeGet(unsigned int configNum) override;
    void ReadOutSizeSet(bool overwrite, unsigned short xStart, unsigned short xEnd,
                        unsigned short yStart, unsigned short yEnd, bool sifr) override {
        CImageSensorSifr::ReadOutSizeSet(overwrite, xStart, xEnd, yStart, yEnd, sifr);
    }
    /// Capture leaves its frames whole, for all that.
    bool IsReadOutWindowSupported() override { return false; }
    int TestPatternSet(unsigned int index, bool enable) override;
    void ReadBlackLevel(int* levels, int* second, bool total, bool colors,
                        bool readSecond) override;
    void ReadEVMBlackLevel(int* levels, bool total, bool colors) override;

  protected:
    void HWReset() override;
    void ModeLoad(unsigned int set) override;
    void LanePolaritySend() override;
    void LinkPatternSet(bool pseudoRandom) override;
    std::size_t CertificateSize() const override { return 1455; }
    std::optional<imx414::Places> PlacesFind() const override;
    bool ShadingRead(std::span<std::uint8_t> grid) override;
    /// It has no register for the rows that are scanned.
    void QueueWindow(Rows rows, unsigned int height, bool) override {
        CImageSensorIMX414::QueueWindow(rows, height, true);
    }
    void QueueSecond(unsigned int totalV, unsigned int secondTotalV, unsigned int second) override {
        if (secondTotalV != 0) CImageSensorIMX414::QueueSecond(totalV, secondTotalV, second);
    }

  private:
    void LevelsCheck(const char* format, int* levels) const;
};
