#pragma once
// The sensors on the low-power link (LPDP) that descend from one design: the IMX303, the IMX343 and
// their relatives. They share a register map, a second exposure within the frame (SIFR), two
// thumbnail streams, and the older layout of their modules' memory.

#include "camera/drivers/SENSOR/family/CImageSensorFamily.h"
#include "camera/records/lens/focus_calibration.h"
#include "camera/records/lens/optics_calibration.h"
#include "camera/records/lens/stabiliser_calibration.h"

#include <tuple>

namespace imx::linked {

inline constexpr Field line_length{0x015A, 2};
inline constexpr Field x_start{0x015C, 2}, x_end{0x015E, 2}, y_start{0x0160, 2}, y_end{0x0162, 2};
/// The rows that are sent, of those that are scanned.
inline constexpr Field scope_y_start{0x0164, 2}, scope_y_end{0x0166, 2};
inline constexpr Field crop_x{0x0174, 2}, crop_y{0x0176, 2};
inline constexpr Field output_width{0x0178, 2}, output_height{0x017A, 2};
inline constexpr Field second_frame_length{0x018D, 3};
inline constexpr Field second_exposure{0x0195, 3};
inline constexpr Field second_analog_gain{0x0191}, second_digital_gain{0x0193};
inline constexpr Field thumbnail_enable[] = {{0x01D0}, {0x01DC}};
inline constexpr Field temperature_start{0x0128}, temperature{0x0129};
inline constexpr Field quiet_time{0x0369, 3};
inline constexpr Field link_enable{0x0500}, lanes_enable{0x0510}, lane_setting{0x0511};
inline constexpr Field link_update{0x0525}, link_rate{0x0528, 2}, alpm_enable{0x0550};
inline constexpr Field flash_enable{0x012F}, flash_trigger{0x0340}, flash_line_period{0x0347};
inline constexpr Field flash_output{0x0348}, flash_width{0x0359, 3}, flash_delay{0x0365, 3};

inline constexpr Field nvm_ecc{0x3300};
inline constexpr unsigned ecc_on = 0x21, ecc_off = 0x29;

inline constexpr Write link_off[] = {lanes_enable(0), link_enable(0)};
inline constexpr BlackLevelRegisters black_level = {{0x0400}, {0x0404}};
inline constexpr BlackLevelRegisters second_black_level = {{0x04B5, 3}, {0x04BD, 3}};

struct Link {
    AuxWindow aux;
    std::span<const std::uint16_t> rates; ///< codes, in steps of 200 kbit/s
    std::uint16_t highestLevel;           ///< mV
    std::uint8_t lanes;
    std::uint8_t lockedBits; ///< of the receiver's first status byte, once it has locked
    std::uint8_t lockedMask;
    std::uint16_t lockPolls;
    std::uint8_t passedCode;   ///< the third byte of the sensor's verdict on a good training
    std::uint8_t settling = 2; ///< ticks, before the first poll
    std::uint8_t levelRegisters = 4;
};

} // namespace imx::linked

class CImageSensorLinked : public CImageSensorFamily {
  public:
    using CImageSensorFamily::DigitalGainUpdate;

    int Reset() override;
    void ConfigUpdate(unsigned long number) override;
    int DigitalGainUpdate(uBTColorEntry16 gain) override;
    void UpdateHdrWB(unsigned short first, unsigned short second) override;
    unsigned short SIFRRatioGet() override { return sifrOn_ ? hdrRatio_ : unity; }
    void ThumbnailSet(unsigned long downsampleX, unsigned long downsampleY) override;
    void ThumbnailGet(unsigned int config, unsigned int* downsampleX, unsigned int* downsampleY,
                      unsigned long* width, unsigned long* height) override;
    void ThumbnailEnable(eImageSensorDataType type, bool on) override;
    int TestPatternSet(unsigned int index, bool enable) override;
    int DbgLevelSet(int level) override;
    int FlashOutRequest(bool on) override;
    int BlackLevelClampEnable(bool on) override { return Burst({{0xD907, 0x76}, {0x7140, on}}); }
    void ReadBlackLevel(int* levels, int* second, bool total, bool colors,
                        bool readSecond) override;

    int MipiFreqConfigSet(unsigned long value) final {
        return LinkChange([&] { return LinkRateSet(value); });
    }
    unsigned int MipiFreqGet(unsigned long index) override;
    std::uint64_t LpdpFreqGet(unsigned long index) override;
    int SensorHsOutputLevelSet(unsigned short millivolts) override;
    /// From the receiver's configuration, 15 bytes at most. 0, or -1.
    int LPDPAuxRead(unsigned int address, unsigned char length, unsigned char* data);

    int getSensorSerialNumString() override { return SerialNumberRead(serialNumberAt); }
    int GetProjectID() override { return Nvm()[1]; }
    int GetProjectVer() override { return Nvm()[2]; }
    int OisCalDataGet(sOisCalData* data) override { return CopyOut(pOisCalData_, data); }
    int ApsCalDataGet(sApsCalData* data) override { return CopyOut(pApsCalData_, data); }
    int OisCalFudgeFactorSet(float factor) override;

    static constexpr std::size_t valuesOfMode = 10;
    /// For each mode what its tables write: crop, window, output size and the rows that are sent.
    void GetRegisterValues(unsigned short* values);

  protected:
    static constexpr std::size_t serialNumberAt = 19, shadingAt = 96;
    /// Requests for a link rate from here on are no index but the rate's code.
    static constexpr unsigned long firstRateCode = 4097;

    struct Rows {
        unsigned int first, last;
        unsigned int count() const { return last + 1 - first; }
        bool operator==(const Rows&) const = default;
    };
    static constexpr Rows noRows = {0xFFFF, 0xFFFF};

    CImageSensorLinked(const imx::Chip& chip, const imx::linked::Link& link, const char* name,
                       CObject* parent, CSMBusController* bus,
                       const sSensorModuleDeviceData* module, bool fake);

    void QueueAnalogGain(unsigned int code) override;
    virtual unsigned int LineLengthCode(unsigned int clocks) const { return 2 * clocks; }
    unsigned int BinningTypes(const sSensorModeConfig& mode) const override;

    // --- what a driver supplies ---
    virtual const sSensorRegCfgPtrs& RegisterSets() const = 0;
    virtual bool HasSecondExposure(unsigned long config) const { return IsSifrOnGet(config); }
    virtual bool IsFollower() const = 0;
    virtual unsigned short DefaultHsOutputLevel() const = 0;
    virtual void PseudoRandomPatternPrepare() {}
    virtual bool TakesLongPatternAtRest() const { return false; }
    virtual void FocusCalibrationDump() = 0;
    virtual void OisCalDataLoadFromNVM() = 0;

    const sSensorModeConfig& ModeOrFirst() const {
        return *ConfigGet(std::max<int>(currentConfig_, 0));
    }

    // --- loading a mode ---
    static imx::RegisterList CommonList(const sSensorRegCfgPtrs& sets);
    /// `start` takes the place of the mode's own exposure and frame length.
    imx::RegisterList ModeList(const sSensorRegCfgPtrs& sets, unsigned int set,
                               imx::Script start = {}) const;
    /// Takes the second frame length and the scanned rows from the sensor.
    int ModeReadBack();
    void ImageStreamSet();
    /// For the chips that count it in pixels.
    void ThumbnailInPixelsGet(unsigned int config, unsigned int* downsampleX,
                              unsigned int* downsampleY, unsigned long* width,
                              unsigned long* height);
    /// Each exposure must have a multiple of twice as many rows.
    virtual unsigned int DownsampleY(const sSensorModeConfig&) const { return downsampleY_; }
    /// In whole Bayer cells.
    std::size_t ThumbnailPixels(const sSensorModeConfig& mode) const {
        return (mode.width / downsampleX_ & ~1u) * (mode.height / DownsampleY(mode) & ~1u);
    }
    void FlashHiPeriod1Line();
    virtual void MultiDeviceSyncConfig();
    /// The lines for which a flash stays on.
    unsigned int FlashLines() const;
    static unsigned int DigitalGainCode(uBTColorEntry16 gain);
    static float Celsius(unsigned int reading, double offset);

    // --- the link ---
    /// An index, or a rate's code. 1: there is no such rate.
    virtual int LinkRateSet(unsigned long value) = 0;
    /// A change that is refused leaves the driver's books as they were, so that the host may ask
    /// for it again.
    template <typename Change>
    int LinkChange(Change change) {
        const std::tuple before(mipiFreqConfig_, linkRateOverride_, alpm_);
        const int result = change();
        if (result != 0) std::tie(mipiFreqConfig_, linkRateOverride_, alpm_) = before;
        return result;
    }
    virtual std::span<const std::uint16_t> LinkRates() const { return link_.rates; }
    /// The override if there is one; 0 for an index that isn't there.
    unsigned int LinkRateCode(unsigned long index) const;
    /// While streaming, and by 5 % at most. False: it is refused.
    bool LinkRateOverride(unsigned long code);
    static void PrintOverride(unsigned long code);
    /// Starts the transmitter, waits for the receiver to lock and says how it went.
    void LinkTrain(std::uint8_t setting);
    /// Asks the receiver, as often as the link's row says; its last status is left in `lanes`.
    bool LanesLock(std::span<std::uint8_t, 6> lanes);
    /// Logs what went wrong before the receiver had a say.
    int AuxReport(const imx::AuxResult& result, const char* direction);

    // --- the module ---
    void RevisionRead();
    void ReadBackListFill();
    /// The boot argument has a bit for the first chip of each kind, and one for its relatives.
    bool EccIsOff(std::uint16_t firstOfKind, std::uint16_t relative) const;
    void FixedModuleInfoSet(std::uint16_t focusId);
    /// What all modules of the older layout say in the same way.
    void LegacyModuleInfoRead(std::uint16_t focusId);
    std::size_t LegacyFocusLimitsAt() const { return Nvm().bit(80, 1) ? 89 : 64; }
    static const char* ProjectLabel(int project);
    void PrintFocusCodes(const char* label, int infinity, int macro) const;
    void PrintFocusPeaks(const char* label, int infinity, int macro) const;
    sOisCalData& Ois() { return pOisCalData_[0]; }
    sApsCalData& Aps() { return pApsCalData_[0]; }
    /// 1: there is no such record, or no place for it.
    template <typename Record>
    static int CopyOut(const HeapArray<Record>& record, Record* to) {
        if (!record || to == nullptr) return 1;
        *to = record[0];
        return 0;
    }

    HeapArray<sExtBaseCalData> pBaseCalData_; ///< not of every module
    const imx::linked::Link& link_;
    std::uint8_t esRevision_ = 0, revisionByte_ = 0;
    std::uint8_t downsampleX_ = 16, downsampleY_ = 12;
    std::uint32_t secondFrameLength_ = 0;
    Rows scanned_ = {0, 0};
    std::uint32_t yScanSize_ = 0;
    Rows window_ = noRows; ///< as last written
    std::uint32_t linkRateOverride_ = 0;
    bool alpm_ = true;         ///< the link sleeps between two frames
    bool namesItself_ = false; ///< when it refuses an output level

  private:
    void LinkPatternStart(const char* name, bool pseudoRandom);
    void LinkPatternStop();
    bool LongPatternPrepare();

    HeapArray<sOisCalData> pOisCalData_{1, "pOisCalData"};
    HeapArray<sApsCalData> pApsCalData_{1, "pApsCalData"};
    std::uint32_t testPattern_ = 0;
    HeapArray<unsigned short> registerSettingsList_;
};
