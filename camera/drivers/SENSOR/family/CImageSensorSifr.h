#pragma once
// The newer sensors on the low-power link: the IMX343 with its relatives, and the IMX405. The host
// sets their second exposure (SIFR) by itself, and may cut the rows that are read.

#include "arch/round_up.h"
#include "camera/drivers/NVMParser/CNVMParserBase.h"
#include "camera/drivers/SENSOR/family/CImageSensorLinked.h"

namespace PDAF {
enum SensorID : std::uint32_t;
}

namespace imx::linked {

inline constexpr FrameRegisters frame_registers = {{0x014D, 3},  {0x0155, 3},  {0x0149},
                                                   {0x014B},     x_start,      scope_y_start,
                                                   output_width, output_height};

} // namespace imx::linked

class CImageSensorSifr : public CImageSensorLinked {
  public:
    using CImageSensorLinked::AnalogGainUpdate, CImageSensorLinked::DigitalGainUpdate;
    using CImageSensorLinked::ExposureUpdate, CImageSensorLinked::ExposureWithTotalVUpdate;
    using CImageSensorLinked::StreamingStart, CImageSensorLinked::TotalVSizeSet;

    static bool NVMDataAccessible(unsigned short busAddress, CSMBusController* bus);

    int StreamingStart(unsigned int totalV, unsigned int exposure, unsigned int gain) override;
    int StreamingStart(unsigned int totalV, unsigned int exposure, unsigned int gain,
                       unsigned int secondExposure) override;

    // Readout.
    int OutputSizeSet(unsigned short width, unsigned short height) override;
    void ReadOutSizeSet(bool overwrite, unsigned short xStart, unsigned short xEnd,
                        unsigned short yStart, unsigned short yEnd, bool sifr) override;
    void ImageDataRegionGet(unsigned long config, sBTRect* rawCropRect) override;
    std::size_t NonImageDataMaxSizeGet(unsigned int config) const override;
    /// The lines within a frame in which the sensor keeps still. Returns them, and may queue them.
    virtual unsigned int ComputeQuietTime(unsigned int yReadOutSize, bool sifr) = 0;
    virtual void UpdateSifrQuietTime() {}

    // Exposure and gains.
    unsigned int coarseIntLinesMinGet(unsigned int) const override { return 4; }
    unsigned int MinEITGet(unsigned int configNum) override;
    unsigned int SensorShutterValueQuery(unsigned int exposure) override;
    unsigned int FrameSizeQuery(unsigned int lines, bool roundUp) const override;
    int ExposureUpdate(unsigned int exposure, unsigned int second) override;
    int ExposureWithTotalVUpdate(unsigned int totalV, unsigned int secondTotalV,
                                 unsigned int exposure, unsigned int second) override;
    int TotalVSizeSet(unsigned int totalV, unsigned int secondTotalV) override;
    int AnalogGainUpdate(uBTColorEntry16 gain, uBTColorEntry16 second) override;
    int DigitalGainUpdate(uBTColorEntry16 gain, uBTColorEntry16 second) override;
    void SifrSkipRatioSet(unsigned int ratio) override;
    unsigned int SifrSkipRatioGet() override { return sifrSkipRatio_; }

    void FlashOutPulseConfig(float delayUs, float widthUs) override;
    void FlashOutTrigger() override;
    void PDAFInfoGet(unsigned int configNum, PDAF::Sensor* pPDAFSensor) const override;
    std::size_t FocusPixelMaxCountGet(bool alternate) const override;

  protected:
    using CImageSensorLinked::CImageSensorLinked;

    unsigned int QueueExposure(unsigned int totalV, unsigned int exposure) override;
    unsigned int FrameLengthCode(unsigned int totalV) const override;
    void QueueAnalogGain(unsigned int code) override;
    /// For a frame of that length; what is 0 stays as it is.
    virtual void QueueSecond(unsigned int totalV, unsigned int secondTotalV, unsigned int second);
    /// Once the sensor has them; 0 leaves the second as it is.
    void FrameLengthsTake(unsigned int totalV, unsigned int secondTotalV);
    /// Whole steps, at most what the frame has room for.
    virtual unsigned int CoarseLines(unsigned int totalV, unsigned int exposure,
                                     unsigned int step) const;
    virtual imx::Write SkipRatioWrite() const;
    void ForgetGains() override { analogGainCode_ = secondGainCode_ = noGainCode; }
    bool IsFollower() const override { return syncRole_ == 2 || syncRole_ == 3; }
    virtual int Start() { return CImageSensorFamily::StreamingStart(); }

    virtual void SetHSOutputReg(int millivolts) { HSOutputWrite(millivolts, link_.levelRegisters); }
    void HSOutputWrite(int millivolts, unsigned registers);
    static unsigned short BoardHsOutputLevel(int channel);
    /// A negative delay starts the pulse before the frame.
    void QueueFlashPulse(float delayUs, float widthUs, int delayMask);

    /// Rounded outwards to whole multiples; the end lies `phase` rows behind one.
    static Rows Aligned(unsigned int first, unsigned int count, unsigned int alignment,
                        unsigned int phase = 0);
    /// The rows of the array that make the current mode's picture.
    unsigned int ArrayRows() const {
        return Mode().height << Mode().binH >> IsSifrOnGet(currentConfig_);
    }
    /// True, with a line in the log: the current mode's window has to stay.
    bool OverwriteRefused(bool overwrite) const;
    /// The mode's own, checked against the readout table.
    Rows TableWindowQueue();
    /// The rows that are sent and the output's height; unless `overwrite`, the scanned rows, too.
    virtual void QueueWindow(Rows rows, unsigned int height, bool overwrite);
    void PrintWindow(bool overwrite, unsigned xStart, unsigned xEnd, Rows rows, unsigned scopeStart,
                     unsigned height) const;

    /// Makes the serial string of what the parser has found. 1: its check character is wrong.
    int SerialNumberOf(const CNVMParserBase& parser);
    void FocusPixelsDescribe(PDAF::SensorID kind);
    void FocusPixelsDecode(std::span<const std::uint8_t> gains,
                           std::span<const std::uint8_t> crosstalk);

    std::uint32_t coarseStep_ = 2;
    std::uint32_t maxCoarse_ = 0x3FFFE;
    std::uint32_t secondLengthMask_ = 0x3FFFE; ///< beside an exposure
    Rows sent_ = {0, 0};                       ///< the window that was last asked for

  private:
    unsigned int secondGainCode_ = noGainCode;
};
