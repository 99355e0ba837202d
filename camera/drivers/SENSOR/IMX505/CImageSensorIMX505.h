#pragma once
// The super-wide camera: an IMX405 in another size, without focus pixels. Its module's memory is in
// sections, for which there is a parser.

#include "camera/drivers/SENSOR/IMX405/CImageSensorIMX405.h"

class CImageSensorIMX505 final : public CImageSensorIMX405 {
  public:
    static const Kind kind;

    static CImageSensor* IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                    const sSensorModuleDeviceData* module, std::uint8_t,
                                    unsigned long channel);

    CImageSensorIMX505(const char* name, CObject* parent, CSMBusController* bus,
                       const sSensorModuleDeviceData* module);
    ~CImageSensorIMX505() override { delete pNVMParser_; }

    void ModuleInfoGet() override;
    int getSensorSerialNumString() override;
    int ApsCalDataGet(sApsCalData*) override { return 1; }
    int DistCalDataGet(sDistortionCalData* data) override;
    int ExtBaseCalDataGet(sExtBaseCalData* data) override;
    int ExtBaseCalDataSet(sExtBaseCalData*) override { return 1; }
    int GetProjectID() override;
    int GetProjectVer() override;

  protected:
    int Start() override;
    const imx405::Tables& TablesGet() const override { return imx405::all_505; }
    const imx::ShadingGrid& Shading() const override { return chip_.shading; }
    bool ShadingRead(std::span<std::uint8_t> grid) override;
    void FocusCalibrationDump() override;
    bool IsUncorrected(imx::Nvm header) const override {
        return header[0] == 254 && header[1] == 0;
    }

  private:
    void ModuleInfoGet_New();

    CNVMParserBase* pNVMParser_ = nullptr; ///< null for a module without sections
};
