#pragma once
// The rear tele camera: an IMX343 at another address, with a mode of two exposures, a link that
// sleeps between frames (ALPM) and four quiet times.

#include "camera/drivers/SENSOR/IMX343/CImageSensorIMX343.h"

class CImageSensorIMX353 : public CImageSensorIMX343 {
  public:
    static constexpr imx::Chip chip = [] {
        imx::Chip it = CImageSensorIMX343::chip;
        it.id = 0x353;
        it.address = 0x20;
        it.infoWords[1] = 0x100;
        return it;
    }();

    static CImageSensor* IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                    const sSensorModuleDeviceData* module, std::uint8_t,
                                    unsigned long);

    CImageSensorIMX353(const char* name, CObject* parent, CSMBusController* bus,
                       const sSensorModuleDeviceData* module, const imx::Chip* ownChip = &chip);

    void ModuleInfoGet() override;
    int ExtBaseCalDataSet(sExtBaseCalData* data) override;
    void ConfigUpdate(unsigned long number) override;
    int InitSettingsSet(unsigned int number) override;
    bool IsSifrOnGet(unsigned long config) const override;
    std::size_t NonImageDataMaxSizeGet(unsigned int config) const override;
    void ThumbnailGet(unsigned int config, unsigned int* downsampleX, unsigned int* downsampleY,
                      unsigned long* width, unsigned long* height) override;

    /// An index, a rate's code, or 0xFFFF: the link stays awake.
    unsigned int MipiFreqGet(unsigned long index) override;
    std::uint64_t LpdpFreqGet(unsigned long index) override;

    /// The first two only work the times out; the third writes them.
    unsigned int ComputeQuietTime(unsigned int, bool) override;
    void UpdateSifrQuietTime() override;
    void UpdateQuietTime() override;

  protected:
    const imx::ModeTable& ModesAt(unsigned long index) const override;
    const imx343::Tables& TablesGet() const override;
    void ModeLoaded() override;

    int LinkRateSet(unsigned long value) override;
    virtual imx::Write LinkUpdate() const { return imx::linked::link_update(1); }
    /// An index, a rate's code or `stay_awake`, also if nothing changes.
    int LinkRateApply(std::uint16_t wanted);
    static constexpr std::uint16_t stay_awake = 0xFFFF;
    /// By the host, with something that isn't an index.
    virtual bool IsRateOverridden() const { return mipiFreqConfig_ >= LinkRates().size(); }

    unsigned int FabId() const { return revisionByte_ >> 6; }
    /// Module information, by the memory's layout.
    void ModuleDecode();
    void ProcessSet(unsigned int process);
    // The steps behind a mode's tables.
    void LinkTimingSend(std::uint8_t timing) { Send({{0x0551, timing}, {0x0552, timing}}); }
    static void SupplySet(unsigned int number);
    int InitSettingsFinish();

  private:
    bool IsProjectGD() const { return Nvm()[newLayout_ ? 34 : 1] == 26; }
    bool IsPsrrModule() const;
    void PrintTableChoice() const;
    std::uint64_t LinkRate(unsigned long index, const char* caller) const;

    std::array<std::uint32_t, 4> quietTimes_ = {4, 4, 4, 4};
    bool quietTimesPending_ = false;
};
