#pragma once
// What the drivers of the IMX sensors have in common. A driver is a record of its chip, a table of
// modes, and the operations in which it differs.
//
// While a sensor doesn't stream its registers are written at once (Send). What must change between
// two frames is queued and goes out in one burst (Queue, Trigger); the driver's own books change
// only when the bus has taken the burst.

#include "camera/devices/CImageSensor.h"
#include "camera/drivers/I2C/CSMBusController.h"
#include "camera/drivers/SENSOR/family/DefectList.h"
#include "camera/drivers/SENSOR/family/RegisterList.h"
#include "camera/drivers/SENSOR/family/chip.h"
#include "camera/drivers/SENSOR/family/probe.h"
#include "pellum/objects/CLogger.h"

/// For a burst whose caller has no way to try again.
#define IMX_MUST_SUCCEED(kind, call)                                                               \
    PELLUM_CHECK_TEXT(kind, "err == PELLUM_SUCCESS", (call) == SMB_OK)

class CImageSensorFamily : public CImageSensor {
  public:
    using CImageSensor::AnalogGainUpdate, CImageSensor::DigitalGainUpdate;
    using CImageSensor::ExposureUpdate, CImageSensor::ExposureWithTotalVUpdate;
    using CImageSensor::StreamingStart, CImageSensor::TotalVSizeSet;

    std::uint64_t IDGet() const override { return chip_.id; }
    unsigned int InterfaceType() const override { return static_cast<unsigned>(chip_.interface); }
    void InfoGet(sCImageSensorInfo* pInfo) const override;
    void GetBasicModuleInfo(bool* a, bool* b, eSensorType* type, bool* c) override;

    int Reset() override;
    int Standby(bool) override;
    int StreamingStart() override;
    int StreamingStop() override;

    // Modes.
    const sSensorModeConfig* ConfigGet(unsigned long number) const override;
    void ConfigUpdate(unsigned long number) override;
    int ConfigSet(unsigned long number) override;
    int OutputSizeSet(unsigned short width, unsigned short height) override;
    int StartPositionSet(unsigned short x, unsigned short y) override;
    void SensorDigitalCropGet(unsigned short* x, unsigned short* y) override;
    unsigned int HDRConfigGet(unsigned int config, unsigned int, sSensorHDRInfo* info) override;
    int SetBinningMode(eImageSensorBinningType type) override;
    void BinningModeSupportGet(unsigned int configNum, unsigned int* types) override;
    int InverseBinningGainFactorSet(unsigned short factor) override;
    bool IsInverseBinningGainSupported(unsigned short factor) override {
        return factor == unity || factor == unity / 4;
    }

    /// No mode of these chips has a partner to switch to: an error, and nothing changes.
    void ContextSwitch(unsigned int config) override;

    // Exposure, frame length and gains.
    unsigned short FrameRateSet(unsigned short fps) override;
    int TotalVSizeSet(unsigned int totalV) override;
    int ExposureUpdate(unsigned int exposure) override;
    int ExposureWithTotalVUpdate(unsigned int totalV, unsigned int exposure) override;
    unsigned int SensorAnalogGainQuery(unsigned short& gain) override;
    int AnalogGainUpdate(uBTColorEntry16 gain) override;
    int DigitalGainUpdate(uBTColorEntry16 gain) override;
    unsigned int LatchPointLineCountGet(eImageSensorUpdateType) override { return 1; }

    // The module's data.
    void PerModuleLSCInfoGet(unsigned char* numXGrid, unsigned char* numYGrid,
                             unsigned short* numBytes) override;
    void PerModuleLSCGet(unsigned char* valid, unsigned char* lsc, float* xs, float* ys) override;
    void StaticDefectTableGet(unsigned int configNum, sCImageSensorStaticDefecTableInfo* table,
                              unsigned int* count, sCIspStaticDPCData* defects) const override;

  protected:
    static constexpr unsigned int noGainCode = 0xFFFFFFFF;

    CImageSensorFamily(const imx::Chip& chip, const char* name, CObject* parent,
                       CSMBusController* bus, const sSensorModuleDeviceData* module, bool fake);

    // --- what a driver supplies ---
    /// The modes of this silicon, at the chosen pixel clock.
    virtual const imx::ModeTable& Modes() const = 0;
    /// Queues an exposure that fits into a frame of that length, and returns its lines.
    virtual unsigned int QueueExposure(unsigned int totalV, unsigned int exposure) = 0;
    /// The frame length to which an exposure alone is fitted.
    virtual unsigned int ExposureRoom() const { return totalV_; }
    /// What the register is given for a frame of that many lines.
    virtual unsigned int FrameLengthCode(unsigned int totalV) const { return totalV; }
    virtual void QueueAnalogGain(unsigned int code);
    virtual unsigned int BinningTypes(const sSensorModeConfig&) const { return 0; }
    /// This module's grid.
    virtual const imx::ShadingGrid& Shading() const { return chip_.shading; }
    /// Copies the grid; false: its checksum is wrong.
    virtual bool ShadingRead(std::span<std::uint8_t> grid) = 0;

    // --- registers; every write is logged ---
    virtual void Note(const imx::Write& write);
    /// Goes on after a transfer that has failed, and returns the first such result.
    int Send(imx::Script script);
    int Send(const imx::RegisterList& list) { return sendSensorConfig(list.count(), list.pairs()); }
    void Queue(imx::Script script);
    /// Sends the queue if the frame has time left for it, and drops it otherwise.
    int Trigger(eDeviceI2CUpdateType type) { return Bus()->Trigger(true, type, 0); }
    /// Queues and sends, whatever the time.
    int Burst(imx::Script script);
    /// 0 when the chip is silent.
    std::uint32_t Read(imx::Field field) { return TryRead(field).value_or(0); }
    std::optional<std::uint32_t> TryRead(imx::Field field);
    /// Zeros and false when the chip is silent.
    bool Read(unsigned address, std::span<std::uint8_t> bytes);
    bool Poll(imx::Field field, std::uint32_t bits = ~0u) {
        return imx::poll(Bus(), i2cAddress_, field, bits);
    }
    imx::AuxResult AuxRead(const imx::AuxWindow& window, unsigned dpcd, std::span<std::uint8_t> to);
    imx::AuxResult AuxWrite(const imx::AuxWindow& window, unsigned dpcd,
                            std::span<const std::uint8_t> from);

    // --- help for the drivers ---
    /// Between two frames, and remembers the length once the sensor has its code.
    int FrameLengthSend(unsigned int code, unsigned int totalV);
    /// Sets totalV_ for the nearest rate within the mode's limits, which it returns.
    unsigned short FrameLengthFind(unsigned short fps);
    const sSensorModeConfig& Mode() const { return *ConfigGet(currentConfig_); }
    /// Whole lines of the exposure, within the limits; the lower limit wins.
    unsigned int LinesOf(unsigned int exposure, int least, int most) const;
    virtual void ForgetGains() { analogGainCode_ = noGainCode; }
    /// After an error of the bus the sensor may not have the last ones.
    void CheckGains();
    /// Patterns 1 to 4: grey, red, green, blue.
    int SolidPatternSet(unsigned int index);
    /// Five levels: of the four colours, and of all. Those that aren't read are 0.
    void ReadLevels(const imx::BlackLevelRegisters& where, int* levels, bool total, bool colors);
    /// Lines of eight, with a pause after every fourth for a slow console. A dump of several parts
    /// counts on from the lines before, which it returns.
    unsigned RegistersPrint(unsigned from, std::span<const std::uint8_t> bytes, unsigned lines = 0);
    /// "<title> C<code> Config FW Ver: ..."; a version has a byte each for its three parts.
    void PrintConfigVersion(const char* title, unsigned code, unsigned version, unsigned set) const;
    static double Seconds();
    static unsigned long long Microseconds();

    imx::Nvm Nvm() const { return imx::Nvm({nvmData_, nvmDataSize_}); }
    /// False: the host has supplied the memory's contents.
    bool NvmIsInSensor(unsigned int offset, unsigned int size) const;
    enum class Paging { plain, with_handshake };
    /// Into nvmData_. False, with a line in the log: it had to stop on the way.
    bool NvmRead(unsigned int offset, unsigned int size, Paging paging);
    bool NvmPageSelect(unsigned int page, Paging paging);
    /// Makes the serial string of the 11 bytes there. 1: its check character is wrong.
    int SerialNumberRead(std::size_t at);
    void BuildDateFromSerialNumber();
    /// The block at `at` has flags, two more bytes, the grid and a checksum.
    bool ShadingBlockRead(std::size_t at, bool headerCounts, std::span<std::uint8_t> grid) const;

    const imx::Chip& chip_;
    const imx::FrameRegisters& registers_;
    imx::DefectList defects_;
    unsigned int analogGainCode_ = noGainCode; ///< the last that the sensor got

  private:
    std::uint32_t busErrors_ = 0; ///< when the gains were last checked

    imx::AuxResult AuxStart(const imx::AuxWindow& window, unsigned dpcd, std::size_t length,
                            unsigned command);
    imx::AuxResult AuxFinish(const imx::AuxWindow& window);
};
