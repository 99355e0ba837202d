// Identity, modes, exposure and gains.

#include "camera/drivers/SENSOR/family/CImageSensorFamily.h"

#include "camera/common/SysUtil.h"
#include "pellum/make.h"

#include <algorithm>
#include <cstring>

// Carries out identity, streaming, modes, exposure and gains for any sensor that a chip record
// describes, while the derived driver supplies the mode table and the way an exposure is queued.
// ConfigUpdate copies a mode's line length, frame length and pixel clock into the members from
// which exposures and frame rates are later worked out, so a mode has to be chosen before those
// calls. Settings for a running stream are queued and triggered, and a failed trigger leaves the
// remembered frame length and gain code as they were. The chip record is held by reference and
// must outlive the driver.
CImageSensorFamily::CImageSensorFamily(const imx::Chip& chip, const char* name, CObject* parent,
                                       CSMBusController* bus, const sSensorModuleDeviceData* module,
                                       bool fake)
    : CImageSensor(name, parent, nullptr, bus, chip.address, module, fake), chip_(chip),
      registers_(chip.registers) {
    totalH_ = chip.lineLength;
    totalV_ = chip.frameLength;
    hdrRatioRequested_ = hdrRatio_ = chip.hdrRatio;
    numTestPatterns_ = chip.testPatterns;
    pixFreqConfigTot_ = 1;
    nvmDataSize_ = chip.nvmSize;
    nvmData_ = pellum::create_array<std::uint8_t>("nvmData != 0", nvmDataSize_);
    // With a module given, its contents come from the host. The copy stops at the shorter of the
    // two sizes, so a short image leaves the end of the buffer as it was allocated.
    if (module != nullptr)
        std::memcpy(nvmData_, module->nvm(), std::min(module->nvmSize, nvmDataSize_));
}

// The analogue maximum of 8 agrees with SensorAnalogGainQuery, whose largest code, 224, gives 256
// / (256 - 224) = 8.
void CImageSensorFamily::InfoGet(sCImageSensorInfo* pInfo) const {
    PELLUM_CHECK(PRE, pInfo != 0);
    *pInfo = {.busAddress = i2cAddress_,
              .busClock = chip_.busClock,
              .count = numTestPatterns_,
              .flags = chip_.infoFlags,
              .maxAnalogGain = 8 * unity,
              .maxFrameTime = 1'000'000,
              .moduleInfo = *moduleInfo_,
              .words = {chip_.infoWords[0], chip_.infoWords[1]},
              .boot = 0};
}

void CImageSensorFamily::GetBasicModuleInfo(bool* a, bool* b, eSensorType* type, bool* c) {
    *a = chip_.basicModuleInfo[0];
    *b = chip_.basicModuleInfo[1];
    *c = chip_.basicModuleInfo[2];
    *type = {};
}

// --- streaming -----------------------------------------------------------------------------------

int CImageSensorFamily::Reset() {
    Send({imx::software_reset(1)});
    isStreaming_ = false;
    return 0;
}

int CImageSensorFamily::Standby(bool) {
    // The qualified name calls this class's version even if a driver overrides StreamingStop. The
    // result of the write isn't passed on.
    CImageSensorFamily::StreamingStop();
    return 0;
}

int CImageSensorFamily::StreamingStart() {
    // Set before the write, whereas StreamingStop clears it after its own, so the flag covers the
    // whole time in which the sensor may be streaming.
    isStreaming_ = true;
    Send({imx::mode_select(1)});
    return 0;
}

int CImageSensorFamily::StreamingStop() {
    const int result = Send({imx::mode_select(0)});
    isStreaming_ = false;
    return result;
}

// --- modes ---------------------------------------------------------------------------------------

const sSensorModeConfig* CImageSensorFamily::ConfigGet(unsigned long number) const {
    const imx::ModeTable& table = Modes();
    // Also catches a call of Mode() before any mode is chosen: -1 turns into a huge unsigned
    // number, which is beyond the table.
    PELLUM_CHECK_TEXT(PRE, table.numberCheck, number < table.modes.size());
    return &table.modes[number];
}

// Brings the driver's books and the input clock to a mode without writing the mode's registers;
// ConfigSet does that as well.
void CImageSensorFamily::ConfigUpdate(unsigned long number) {
    const sSensorModeConfig& mode = *ConfigGet(number);
    currentConfig_ = static_cast<std::int16_t>(number);
    totalH_ = mode.lineLength;
    totalV_ = mode.frameLength;
    mainClock_ = mode.pixClk;
    // The factor 1e6 makes this a calculation in double, so the product can't overflow an integer.
    // A line of 1368 pixel clocks at 162 MHz takes about 8.44 microseconds.
    microsecondPerHLine_ = static_cast<float>(mode.lineLength * 1e6 / mode.pixClk);
    // The next AnalogGainUpdate then sends its code even if it equals the last one.
    ForgetGains();

    // The top byte of clkDivisor selects the source, and the two lowest bytes are dividers that
    // multiply. 0x01000B04 means 1056 MHz / (11 * 4) = 24 MHz. If either divider is 0, the clock
    // is set to 0 instead of dividing by it.
    const std::uint32_t pll = mode.clkDivisor >> 24;
    const std::uint32_t source = pll == 1 || pll == 2 ? 1'056'000'000 : chip_.flashSource;
    const std::uint32_t divider = (mode.clkDivisor >> 8 & 0xFF) * (mode.clkDivisor & 0xFF);
    InputClockSet(divider != 0 ? source / divider : 0);
}

int CImageSensorFamily::ConfigSet(unsigned long number) {
    // Must come first, because Mode() looks up the current configuration. The index passed on
    // below names a settings list and needn't equal the mode's number: the second VD56 mode has
    // index 0.
    ConfigUpdate(number);
    InitSettingsSet(Mode().index);
    OutputSizeSet(Mode().width, Mode().height);
    return 0;
}

int CImageSensorFamily::OutputSizeSet(unsigned short width, unsigned short height) {
    return Send({chip_.registers.width(width), chip_.registers.height(height)});
}

int CImageSensorFamily::StartPositionSet(unsigned short x, unsigned short y) {
    return Send({chip_.registers.xStart(x), chip_.registers.yStart(y)});
}

void CImageSensorFamily::SensorDigitalCropGet(unsigned short* x, unsigned short* y) {
    const auto rows = Modes().readout;
    // Without a chosen mode, -1 becomes a huge index and takes the same path as a mode that has no
    // readout row: position 0, 0 and an error in the log.
    const auto mode = static_cast<std::size_t>(currentConfig_);
    *x = mode < rows.size() ? rows[mode].digScopeXStart : 0;
    *y = mode < rows.size() ? rows[mode].digScopeYStart : 0;
    if (mode >= rows.size())
        PELLUM_ERROR(debugLevel_, "Sensor readout info not available (confg = %d)!",
                     currentConfig_);
}

unsigned int CImageSensorFamily::HDRConfigGet(unsigned int config, unsigned int ratio,
                                              sSensorHDRInfo* info) {
    CImageSensor::HDRConfigGet(config, ratio, info);
    return info->maximum;
}

int CImageSensorFamily::SetBinningMode(eImageSensorBinningType type) {
    // Only answers whether the type is supported, with 0 for yes; InverseBinningGainFactorSet is
    // what changes the binning mode.
    return type == SENSOR_BINNING_AVERAGE || type == SENSOR_BINNING_SUM ? 0 : 1;
}

void CImageSensorFamily::BinningModeSupportGet(unsigned int configNum, unsigned int* types) {
    const imx::ModeTable& table = Modes();
    PELLUM_CHECK_TEXT(PRE, table.configNumCheck, configNum < table.modes.size());
    *types = BinningTypes(table.modes[configNum]);
}

int CImageSensorFamily::InverseBinningGainFactorSet(unsigned short factor) {
    // A quarter of unity selects summing, unity itself averaging, and any other factor fails the
    // check. The stored gain is the inverse: unity / 4 gives 4 * unity.
    const bool sums = factor == unity / 4;
    PELLUM_CHECK_TEXT(ASSERT, "0", sums || factor == unity);
    binningMode_ = sums ? SENSOR_BINNING_SUM : SENSOR_BINNING_AVERAGE;
    binningGainFactor_ = unity * unity / factor;
    PELLUM_MESSAGE(debugLevel_, "%s: Binning updated to %s \n", NameGet(),
                   sums ? "SUM" : "AVERAGE");
    return 0;
}

void CImageSensorFamily::ContextSwitch(unsigned int config) {
    PELLUM_ERROR(debugLevel_, "%s: configuration %u has no second context\n", NameGet(), config);
}

void CImageSensorFamily::PrintConfigVersion(const char* title, unsigned code, unsigned version,
                                            unsigned set) const {
    CLogger::Print("%s C%04X Config FW Ver: %x.%x.%x, Cfg#: %d\n", title, code, version >> 16,
                   version >> 8 & 0xFF, version & 0xFF, set);
}

double CImageSensorFamily::Seconds() {
    return static_cast<double>(IspTimeCodeGet()) / (1000.0 * ISP_TIME_CODES_PER_MS);
}

unsigned long long CImageSensorFamily::Microseconds() {
    // Multiplying before dividing keeps the fraction of a millisecond.
    return static_cast<unsigned long long>(IspTimeCodeGet() * 1000 / ISP_TIME_CODES_PER_MS);
}

// --- exposure and frame length -------------------------------------------------------------------

unsigned int CImageSensorFamily::LinesOf(unsigned int exposure, int least, int most) const {
    // Raising the exposure to at least the fine part keeps the unsigned subtraction from wrapping;
    // a shorter one counts as 0 lines before the limits apply. With 2,000,000 pixel clocks, a fine
    // part of 463 and lines of 1368, the result is 1,999,537 / 1368, rounded down to 1461.
    const unsigned int fine = FineIntegrationGet(currentConfig_);
    const int lines = static_cast<int>((std::max(exposure, fine) - fine) / totalH_);
    return std::max(std::min(lines, most), least);
}

unsigned short CImageSensorFamily::FrameLengthFind(unsigned short fps) {
    PELLUM_CHECK_TEXT(PRE, "configNumber != -1", currentConfig_ != noConfig);
    PELLUM_CHECK(PRE, fps > 0);
    const sSensorModeConfig& mode = Mode();
    const unsigned short rate = std::clamp(fps, mode.minFps, mode.maxFps);
    // Rates are in units of 1 / unity frames per second, hence the factor, and 64 bits leave room
    // for the products. At 162 MHz, 1368 clocks a line and 60 frames per second this gives 1973
    // lines; rounding down makes the frame slightly shorter than the exact value.
    totalV_ = static_cast<std::uint32_t>(std::uint64_t{mode.pixClk} * unity /
                                         (std::uint64_t{mode.lineLength} * rate));
    return rate;
}

unsigned short CImageSensorFamily::FrameRateSet(unsigned short fps) {
    const unsigned short rate = FrameLengthFind(fps);
    // Written at once, not queued for a gap between frames. The caller gets the rate after
    // clamping, not the result of the bus.
    Send({registers_.frameLength(FrameLengthCode(totalV_))});
    return rate;
}

int CImageSensorFamily::TotalVSizeSet(unsigned int totalV) {
    return FrameLengthSend(FrameLengthCode(totalV), totalV);
}

int CImageSensorFamily::FrameLengthSend(unsigned int code, unsigned int totalV) {
    Queue({registers_.frameLength(code)});
    const int result = Trigger(I2C_UPDATE_FRAME_LENGTH);
    // ExposureRoom uses totalV_ by default, so after a dropped burst it must still hold the length
    // that the sensor really has.
    if (result == SMB_OK) totalV_ = totalV;
    return result;
}

int CImageSensorFamily::ExposureUpdate(unsigned int exposure) {
    // The exposure is fitted into the frame as it stands; this call doesn't lengthen the frame.
    const unsigned int lines = QueueExposure(ExposureRoom(), exposure);
    const int result = Trigger(I2C_UPDATE_EXPOSURE);
    PELLUM_MESSAGE(debugLevel_, "%s: Exposure time updated to %d (%d)", NameGet(), lines, exposure);
    return result;
}

int CImageSensorFamily::ExposureWithTotalVUpdate(unsigned int totalV, unsigned int exposure) {
    const imx::Write frameLength = registers_.frameLength(FrameLengthCode(totalV));
    // The chip record decides which of the two goes into the queue first. The exposure is fitted
    // to the new length, not to totalV_, and a single Trigger sends both, so they are taken or
    // dropped together.
    if (registers_.frameLengthFirst) Queue({frameLength});
    QueueExposure(totalV, exposure);
    if (!registers_.frameLengthFirst) Queue({frameLength});
    const int result = Trigger(I2C_UPDATE_EXPOSURE_AND_FRAME_LENGTH);
    if (result == SMB_OK) totalV_ = totalV;
    return result;
}

// --- gains ---------------------------------------------------------------------------------------

/// A code stands for the gain 256 / (256 - code).
unsigned int CImageSensorFamily::SensorAnalogGainQuery(unsigned short& gain) {
    PELLUM_CHECK(PRE, gain != 0);
    constexpr unsigned steps = 256, largest_code = 224;
    const auto gain_of = [](unsigned code) { return unity * steps / (steps - code); };
    // Gains below unity count as unity, and the limit caps the result at 8: a gain of 2 gives 256
    // - 128 = 128, while 16 would give 240 and is cut to 224.
    unsigned code = std::min(steps - unity * steps / std::max(gain, unity), largest_code);
    // The rounded quotient can make the code one step too high, and going back one brings the gain
    // below the request. Code 1 is left alone. The caller's gain is then replaced by the one that
    // the code really gives.
    if (code > 1 && gain_of(code) > gain) --code;
    gain = static_cast<unsigned short>(gain_of(code));
    return code;
}

void CImageSensorFamily::QueueAnalogGain(unsigned int code) {
    Queue({registers_.analogGain(code)});
}

void CImageSensorFamily::CheckGains() {
    const std::uint32_t errors = Bus()->CounterGet();
    // The exchange stores the new count at once, so each rise makes the driver forget its gains
    // only once.
    if (std::exchange(busErrors_, errors) != errors) ForgetGains();
}

int CImageSensorFamily::AnalogGainUpdate(uBTColorEntry16 gain) {
    // Has to precede the comparison below, which would otherwise skip a code that a bus error may
    // have kept from the sensor. noGainCode never matches, as real codes end at 224.
    CheckGains();
    const unsigned int code = SensorAnalogGainQuery(gain);
    if (code == analogGainCode_) return 0;
    QueueAnalogGain(code);
    const int result = Trigger(I2C_UPDATE_ANALOG_GAIN);
    // A code whose burst failed isn't remembered, so the same gain is sent again at the next call.
    if (result == SMB_OK) analogGainCode_ = code;
    return result;
}

int CImageSensorFamily::DigitalGainUpdate(uBTColorEntry16 gain) {
    // Unlike the analogue gain, this one isn't compared with the last, so every call sends a
    // burst.
    Queue({registers_.digitalGain(gain)});
    return Trigger(I2C_UPDATE_DIGITAL_GAIN);
}
