/*
 * Drives one image sensor through the family base class, with everything that varies between two
 * sensors of this design gathered in a Kind. Probing powers the module by the driver's own Kind,
 * asks for an answer on the bus, and only then creates the driver and hands the power over to it.
 * ModuleInfoGet then loads the module's memory and fills the shared calibration records, which the
 * getters copy out afterwards. The virtual hooks let a derived driver replace its register tables
 * and its reading of the memory without touching that flow.
 */
#pragma once
// The wide camera of the boards with six cameras: 4224 x 3176 on two lanes of the low-power link.
// The super-wide one's IMX505 is the same design in another size; what differs is a Kind, and the
// layout of its module's memory.

#include "camera/drivers/SENSOR/IMX405/IMX405RegSetting.h"
#include "camera/drivers/SENSOR/family/CImageSensorSifr.h"
#include "camera/drivers/SENSOR/family/HostArea.h"

class CImageSensorIMX405 : public CImageSensorSifr {
  public:
    static constexpr imx::Chip chip = {.id = 0x405,
                                       .address = 0x10,
                                       .busClock = 1'000'000,
                                       .interface = imx::Interface::lpdp,
                                       .registers = imx::linked::frame_registers,
                                       .lineLength = 4224,
                                       .frameLength = 3176,
                                       .hdrRatio = 2048,
                                       .testPatterns = 9,
                                       .nvmSize = 6144,
                                       .shading = imx::shading_15x11,
                                       .infoWords = {376, 230},
                                       .basicModuleInfo = {true, true, true}};
    // A driver keeps a reference to its Kind, and a Kind refers to its mode table and exposure
    // list without owning them, so all of these need static lifetime.
    struct Kind {
        imx::Chip chip;
        const imx::ModeTable& modes;
        std::span<const std::uint32_t> fineIntegration; ///< pixel clocks, by mode
        std::uint32_t photoModes;                       ///< a bit each
        bool cutsRows;                                  ///< when the host zooms
        imx::PowerSequence powerOn, powerOff;
    };
    static const Kind kind;

    static CImageSensor* IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                    const sSensorModuleDeviceData* module, std::uint8_t,
                                    unsigned long channel);

    // The last argument is stored by reference in kind_. A derived driver passes its own static
    // Kind; a temporary would dangle once the constructor returned.
    CImageSensorIMX405(const char* name, CObject* parent, CSMBusController* bus,
                       const sSensorModuleDeviceData* module, const Kind& ownKind = kind);

    using CImageSensorSifr::StreamingStart, CImageSensorSifr::TotalVSizeSet;

    void PowerOn() override { kind_.powerOn.Run(&powerRailMap_); }
    void PowerOff() override { kind_.powerOff.Run(&powerRailMap_); }
    int Standby(bool) override;
    int StreamingStart() override;
    int StreamingStop() override;

    // Modes, exposure and readout.
    void ConfigUpdate(unsigned long number) override;
    int ConfigSet(unsigned long number) override;
    int InitSettingsSet(unsigned int set) override;
    /// It doesn't clip by the white balance.
    void UpdateHdrWB(unsigned short first, unsigned short second) override {
        // The call names CImageSensor outright, so it goes past CImageSensorSifr, the direct base.
        CImageSensor::UpdateHdrWB(first, second);
    }
    // In both shape tables these two modes have about twice the rows of the others at full width,
    // for instance 6336 against 3176.
    bool IsSifrOnGet(unsigned long config) const override { return config == 4 || config == 5; }
    bool IsPhotoConfiguration(unsigned int config) const override {
        // The bound comes first because shifting a 32-bit mask by 32 or more is undefined. With a
        // mask of binary 101, modes 0 and 2 are photo modes and mode 1 isn't.
        return config < 32 && (kind_.photoModes >> config & 1) != 0;
    }
    void SifrSkipRatioSet(unsigned int ratio) override;
    unsigned int SifrReadoutOffsetQuery(unsigned int lines) override {
        // An odd count goes up to the next even one: 7 lines become 8, and 8 stay 8.
        return arch::round_up(lines, 2);
    }
    unsigned int OffsetForSifrRDHeightGet() const override { return 113; }
    unsigned short FrameRateSet(unsigned short fps) override;
    int TotalVSizeSet(unsigned int totalV) override { return FrameLengthSend(totalV, totalV); }
    unsigned int FineIntegrationGet(unsigned int config) const override;
    void ReadOutSizeSet(bool overwrite, unsigned short xStart, unsigned short xEnd,
                        unsigned short yStart, unsigned short yEnd, bool sifr) override;
    unsigned int ComputeQuietTime(unsigned int yReadOutSize, bool sifr) override;
    void ThumbnailGet(unsigned int config, unsigned int* downsampleX, unsigned int* downsampleY,
                      unsigned long* width, unsigned long* height) override {
        ThumbnailInPixelsGet(config, downsampleX, downsampleY, width, height);
    }

    // The link, and what the sensor measures.
    int FullLinkTraining() override;
    unsigned int PixFreqGet(unsigned long) override { return ModeOrFirst().pixClk; }
    unsigned int GetFrameCount() override;
    float SensorTemperatureReadGet() override;

    // The module.
    void ModuleInfoGet() override;
    bool NVMDataLoadFromSensor(unsigned int offset, unsigned int size) override;
    int getSensorSerialNumString() override;
    // Non-zero means that no record was delivered, as in DistCalDataGet; the caller's structure
    // stays untouched.
    int OisCalDataGet(sOisCalData*) override { return 1; }
    int OisCalFudgeFactorSet(float) override { return 0; }
    int ApsCalDataGet(sApsCalData* data) override;
    int DistCalDataGet(sDistortionCalData* data) override;
    int ExtBaseCalDataGet(sExtBaseCalData* data) override { return CopyOut(pBaseCalData_, data); }
    int ExtBaseCalDataSet(sExtBaseCalData* data) override;
    int GetProjectID() override { return 0; }
    int GetProjectVer() override { return 0; }

    int DbgLevelSet(int level) override {
        // These two values change nothing: they return the current level, and the family's setter
        // never sees them.
        return level == 100 || level == 101 ? debugLevel_ : CImageSensorSifr::DbgLevelSet(level);
    }

  protected:
    template <typename Driver>
    static CImageSensor* Probe(CSMBusController* bus, const char* name, CObject* parent,
                               const sSensorModuleDeviceData* module, unsigned long channel) {
        // Taken from the Driver type, so a derived driver is probed with its own chip and power
        // sequences, not with those of this class.
        const Kind& it = Driver::kind;
        imx::ProbePower power(channel, it.powerOn, it.powerOff);
        if (!Answers(bus, it.chip, channel)) return nullptr;
        // Reached only after an answer. HandOver must take the new driver before the local power
        // object goes out of scope, because the sensor has to stay powered for it.
        return power.HandOver(imx::create<Driver>(name, parent, bus, module));
    }
    static bool Answers(CSMBusController* bus, const imx::Chip& chip, unsigned long channel);

    const imx::ModeTable& Modes() const override { return kind_.modes; }
    const sSensorRegCfgPtrs& RegisterSets() const override { return TablesGet().sets; }
    virtual const imx405::Tables& TablesGet() const;
    /// An index, a rate's code, or 0xFFFF: the link stays awake.
    int LinkRateSet(unsigned long value) override;
    const imx::ShadingGrid& Shading() const override;
    bool ShadingRead(std::span<std::uint8_t> grid) override;
    unsigned short DefaultHsOutputLevel() const override;
    void FocusCalibrationDump() override;
    void OisCalDataLoadFromNVM() override {}
    // Big-endian, so bytes 0x51 and 0x03 give 0x5103. It's virtual because the place depends on
    // the memory's layout.
    virtual std::uint16_t ConfigurationCode() const { return Nvm().be16(37); }
    /// Whether the header says that the memory was written without error correction.
    virtual bool IsUncorrected(imx::Nvm header) const;

    const Kind& kind_;
    imx::HostArea hostArea_;

  private:
    void SyncRoleSet();
    void ShadingFind();
    void HostAreaRead();
    void HostColoursRead(imx::Nvm block);
    void HostOpticsRead(imx::Nvm extrinsic, imx::Nvm distortion);
    void ApsCalDataRead(imx::Nvm extrinsic, imx::Nvm distortion);

    // A single record. Its version stays zero until a distortion block from the host has been
    // read, and DistCalDataGet relies on that.
    HeapArray<sDistortionCalData> pDistCalData_{1, "pDistCalData"};
    // Byte offset of the shading block. ShadingFind sets it, so it must run before ShadingRead.
    std::uint16_t shadingAt_ = 0;
};
