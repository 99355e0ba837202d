// Streaming, the readout window, and what these sensors' links, flashes and focus pixels share.

#include "camera/drivers/SENSOR/family/CImageSensorSifr.h"

#include "arch/saturate.h"
#include "camera/common/SysUtil.h"
#include "camera/devices/CBoardServices.h"
#include "camera/records/focus_pixels/SensorDescr.h"

#include <algorithm>
#include <cstdio>

using namespace imx::linked;

// Static, so a bus and an address are enough to ask before there is a driver object. If the script
// fails, the status isn't polled; both failures end in the same log line.
bool CImageSensorSifr::NVMDataAccessible(unsigned short busAddress, CSMBusController* bus) {
    if (imx::run_script(bus, busAddress, {imx::nvm_page(0), imx::nvm_start(1)}) == SMB_OK &&
        imx::poll(bus, busAddress, imx::nvm_status, 1))
        return true;
    CLogger::Error("ERR: ", __FILE__, __LINE__, "Sensor NVM Data not accessible\n");
    return false;
}

// --- streaming -----------------------------------------------------------------------------------

int CImageSensorSifr::StreamingStart(unsigned int totalV, unsigned int exposure,
                                     unsigned int gain) {
    return StreamingStart(totalV, exposure, gain, 0);
}

// Exposure and frame length go first, then the gain, and the stream starts last; the first failure
// is returned and the sensor is not started. Without SIFR in the current mode, `secondExposure` is
// ignored.
int CImageSensorSifr::StreamingStart(unsigned int totalV, unsigned int exposure, unsigned int gain,
                                     unsigned int secondExposure) {
    if (const int failure =
            IsSifrOnGet(currentConfig_)
                ? ExposureWithTotalVUpdate(totalV, secondFrameLength_, exposure, secondExposure)
                : ExposureWithTotalVUpdate(totalV, exposure))
        return failure;
    // Resets the remembered gain codes to noGainCode, so that none from an earlier run is taken
    // for what the sensor holds now.
    ForgetGains();
    if (const int failure = AnalogGainUpdate(static_cast<uBTColorEntry16>(gain))) return failure;
    return Start();
}

// --- readout: the height of a mode with SIFR is that of both exposures ---------------------------

int CImageSensorSifr::OutputSizeSet(unsigned short width, unsigned short height) {
    // The flag is the shift count: 3000 rows become 1500 with SIFR and stay 3000 without.
    return CImageSensorLinked::OutputSizeSet(width, height >> IsSifrOnGet(currentConfig_));
}

void CImageSensorSifr::ImageDataRegionGet(unsigned long config, sBTRect* rawCropRect) {
    CImageSensor::ImageDataRegionGet(config, rawCropRect);
    if (IsSifrOnGet(config)) rawCropRect->height /= 2;
}

std::size_t CImageSensorSifr::NonImageDataMaxSizeGet(unsigned int config) const {
    // With thumbnails reduced by 16 and 12, a mode of 4000 by 3000 has 250 by 250 thumbnail
    // pixels, hence 250000 bytes.
    return IsSifrOnGet(config) ? 4 * ThumbnailPixels(*ConfigGet(config)) : 0;
}

// `last` is inclusive. Rows from 10, 100 of them, aligned to 8, become 8 to 111; with a phase of 4
// the end is 116 and the last row 115. `first + count` must not be less than `phase`, as the
// arithmetic is unsigned.
CImageSensorLinked::Rows CImageSensorSifr::Aligned(unsigned int first, unsigned int count,
                                                   unsigned int alignment, unsigned int phase) {
    const unsigned int end = arch::round_up(first + count - phase, alignment) + phase;
    return {first / alignment * alignment, end - 1};
}

bool CImageSensorSifr::OverwriteRefused(bool overwrite) const {
    if (!overwrite || !imx::is_binned(Mode())) return false;
    PELLUM_MESSAGE(debugLevel_, "Can not overwrite binned config %u readout", currentConfig_);
    return true;
}

void CImageSensorSifr::QueueWindow(Rows rows, unsigned int height, bool overwrite) {
    // First and last row go out as one four-byte write, which covers the start field and the end
    // field right behind it. Rows 8 to 111 give 0x0008006F.
    const std::uint32_t both = rows.first << 16 | (rows.last & 0xFFFF);
    Queue({output_height(height)});
    if (!overwrite) Queue({{y_start.address, both, 4}});
    Queue({{scope_y_start.address, both, 4}});
    // Noted as soon as it is queued, whereas `window_` follows only after the trigger in
    // ReadOutSizeSet.
    sent_ = rows;
}

void CImageSensorSifr::PrintWindow(bool overwrite, unsigned xStart, unsigned xEnd, Rows rows,
                                   unsigned scopeStart, unsigned height) const {
    PELLUM_MESSAGE(
        debugLevel_,
        "Cfg %u %s: xSta %u, xEnd %u, ySta %u->%u, yEnd %u->%u, digScope: ySta %u, ySize %u",
        currentConfig_, overwrite ? "Overwrite" : "", xStart, xEnd, window_.first, rows.first,
        window_.last, rows.last, scopeStart, height);
}

// The window is worked out from the mode's offset and height; the readout table supplies the
// alignment and the phase, and is otherwise only compared with the result. Besides returning the
// rows, this queues the vertical crop and updates `yScanSize_`.
CImageSensorLinked::Rows CImageSensorSifr::TableWindowQueue() {
    const imx::ModeTable& table = Modes();
    const imx::Readout& expected = table.readout[currentConfig_];
    const Rows rows = Aligned(Mode().yOffset, ArrayRows(), expected.yAlignment, expected.yEndPhase);
    const unsigned int yAddSta = rows.first, yAddEnd = rows.last;
    // Rows lost to the alignment are counted after binning: an offset of 12 with a window from row
    // 8 leaves 4 rows, or 2 with `binH` at 1.
    const unsigned int digScopeYSta = (Mode().yOffset - yAddSta) >> Mode().binH;
    PELLUM_MESSAGE(debugLevel_, "%s: yAddSta: expected %u, actual %u", NameGet(), expected.yStart,
                   yAddSta);
    PELLUM_MESSAGE(debugLevel_, "%s: yAddEnd: expected %u, actual %u", NameGet(), expected.yEnd,
                   yAddEnd);
    PELLUM_MESSAGE(debugLevel_, "%s: digScopeYSta: expected %u, actual %u", NameGet(),
                   expected.digScopeYStart, digScopeYSta);
    PELLUM_CHECK_TEXT(ASSERT, table.windowChecks[0], yAddSta == expected.yStart);
    PELLUM_CHECK_TEXT(ASSERT, table.windowChecks[1], yAddEnd == expected.yEnd);
    PELLUM_CHECK_TEXT(ASSERT, table.windowChecks[2], digScopeYSta == expected.digScopeYStart);
    Queue({crop_y(digScopeYSta)});
    yScanSize_ = rows.count();
    return rows;
}

// `yStart` and `yEnd` count only for an overwrite; otherwise the mode's own window is restored.
// `xStart` and `xEnd` are merely logged.
void CImageSensorSifr::ReadOutSizeSet(bool overwrite, unsigned short xStart, unsigned short xEnd,
                                      unsigned short yStart, unsigned short yEnd, bool sifr) {
    if (OverwriteRefused(overwrite)) return;
    if (overwrite) PELLUM_CHECK(PRE, yEnd > yStart);
    const imx::Readout& readout = Modes().readout[currentConfig_];
    const unsigned int asked = yEnd + 1 - yStart;
    const Rows rows = overwrite ? Aligned(yStart, asked, readout.yAlignment, readout.yEndPhase)
                                : TableWindowQueue();
    // Three cases: the mode's own height after binning, the rows asked for with SIFR, or the
    // aligned window less its margin at both ends. In the last, 104 rows with a margin of 2 give
    // 100.
    const unsigned int height = !overwrite ? ArrayRows() >> Mode().binH
                                : sifr     ? asked
                                           : rows.count() - 2 * readout.digScopeYStart;
    // An unchanged window needs no new writes or trigger. `window_` starts out as noRows, so that
    // the first real window gets through.
    if (rows == window_) return;
    QueueWindow(rows, height, overwrite);
    // Before the trigger, because the driver may queue the quiet time, which then takes effect
    // along with the window.
    ComputeQuietTime(rows.count(), sifr);
    IMX_MUST_SUCCEED(POST, Trigger(I2C_UPDATE_UNTIMED));
    // Has to run before `window_` is replaced, since it prints the old rows beside the new.
    PrintWindow(overwrite, xStart, xEnd, rows, readout.digScopeYStart, height);
    window_ = rows;
}

// --- the link's output level ---------------------------------------------------------------------

unsigned short CImageSensorSifr::BoardHsOutputLevel(int channel) {
    // A channel without an entry gives 0, which HSOutputWrite would refuse as below 200 mV.
    const sConnectivities* const camera = CBoardServices::ConnectivitiesGet(channel);
    return camera != nullptr ? static_cast<unsigned short>(camera->outputLevel) : 0;
}

// Writes the same code to each of `registers` consecutive registers. A level out of range leaves
// them all untouched.
void CImageSensorSifr::HSOutputWrite(int millivolts, unsigned registers) {
    if (millivolts < 200 || millivolts > link_.highestLevel) {
        CLogger::Print("HsOutputVoltage Illegal voltage IMX%x:sensorHsOutputVoltage: %d mV\n",
                       chip_.id, millivolts);
        return;
    }
    // 200 mV gives 4 and 425 mV gives 13. A level between two steps is rounded down, for multiples
    // of 25 are not enforced here.
    const int code = (millivolts - 100) / 25;
    // Two digits per register and the closing zero: there is room for seven registers.
    char codes[16] = {};
    for (unsigned i = 0; i < registers; ++i) {
        Send({{0x0518 + i, code}});
        std::snprintf(codes + 2 * i, sizeof(codes) - 2 * i, "%02x", code);
    }
    CLogger::Print("HsOutputVoltage (indv) IMX%x: %d mV: reg: 0x%s\n", chip_.id, millivolts, codes);
}

// --- the flash output ----------------------------------------------------------------------------

void CImageSensorSifr::QueueFlashPulse(float delayUs, float widthUs, int delayMask) {
    // Times become lines, and a pulse lasts at least two: 5 µs at 10 µs per line is raised to 2.
    const int width = std::max(arch::saturate<int>(widthUs / microsecondPerHLine_), 2);
    const int delay = arch::saturate<int>(delayUs / microsecondPerHLine_);
    // The cast keeps the comparison signed; otherwise a negative delay would turn into a huge
    // number and be reported as too long. A delay that is too long is logged but still queued.
    if (delay >= static_cast<int>(totalV_))
        PELLUM_ERROR(debugLevel_, "%s: Delay time too long %d > %d", NameGet(), delay, totalV_);
    // The mask cuts a negative delay to the width of the register's value: -2 with 0x1FFFFF
    // becomes 0x1FFFFE.
    Queue({flash_line_period(0),
           flash_width(width),
           {0x5211, 1},
           flash_output(1),
           flash_enable(1),
           flash_delay(delay & delayMask)});
}

void CImageSensorSifr::FlashOutPulseConfig(float delayUs, float widthUs) {
    // The pulse is queued here, so the burst that follows brings no writes of its own.
    QueueFlashPulse(delayUs, widthUs, 0x1FFFFF);
    Burst({});
}

void CImageSensorSifr::FlashOutTrigger() { Burst({flash_trigger(1)}); }

// --- the module ----------------------------------------------------------------------------------

int CImageSensorSifr::SerialNumberOf(const CNVMParserBase& parser) {
    // The writes serve only as containers for bytes and are never sent, hence the address 0. Their
    // sizes, 4, 3 and 4, must add up to the 11 bytes of `code`.
    const imx::Write groups[] = {{0, parser.GetBuildInfoPPPYWW(), 4},
                                 {0, parser.GetBuildInfoDSSSS(), 3},
                                 {0, parser.GetBuildInfoEEEERX(), 4}};
    std::uint8_t code[11];
    for (std::uint8_t* next = code; const imx::Write& group : groups)
        for (unsigned i = 0; i < group.size; ++i)
            *next++ = group.byte(i);
    // Taken by reference so that sizeof yields the size of the whole array.
    auto& text = moduleInfo_->SerialNumberString;
    return Base34SNString(code, text, sizeof(text)) ? 0 : 1;
}

// --- focus pixels --------------------------------------------------------------------------------

void CImageSensorSifr::FocusPixelsDescribe(PDAF::SensorID kind) {
    // Must run before FocusPixelsDecode, which dereferences the description without a test.
    pPDAFDescr_ = PDAF::SensorDescr::Get(kind);
    PELLUM_CHECK_TEXT(ASSERT, "pPDAFDescr != nullptr", pPDAFDescr_ != nullptr);
}

void CImageSensorSifr::FocusPixelsDecode(std::span<const std::uint8_t> gains,
                                         std::span<const std::uint8_t> crosstalk) {
    // Decoded into a buffer of its own, so that a failure leaves an earlier calibration intact.
    // PDAFInfoGet hands out a pointer to the stored unit, which is why a later success is copied
    // into it.
    HeapArray<std::uint8_t> unit = {sizeof(PDAF::SensorUnit), "pPDAFUnit != nullptr"};
    if (!PDAF::SensorUnit::Decode(*pPDAFDescr_, gains.data(),
                                  static_cast<std::uint32_t>(gains.size()), crosstalk.data(),
                                  static_cast<std::uint32_t>(crosstalk.size()),
                                  *reinterpret_cast<PDAF::SensorUnit*>(unit.get())))
        return;
    // Once handed out, it stays where it is.
    if (pPDAFUnit_)
        std::copy_n(unit.get(), sizeof(PDAF::SensorUnit), pPDAFUnit_.get());
    else
        pPDAFUnit_ = std::move(unit);
}

// The caller's record is cleared first, so without a calibration it comes back empty and not with
// old contents.
void CImageSensorSifr::PDAFInfoGet(unsigned int configNum, PDAF::Sensor* pPDAFSensor) const {
    const imx::ModeTable& table = Modes();
    PELLUM_CHECK_TEXT(PRE, table.configNumCheck, configNum < table.modes.size());
    PELLUM_CHECK(PRE, pPDAFSensor != nullptr);
    *pPDAFSensor = {};
    if (!pPDAFUnit_) return; // without its calibration a focus pixel is of no use
    const sSensorModeConfig& mode = table.modes[configNum];
    const imx::Readout& readout = table.readout[configNum];
    const int stepX = mode.binW + 1, stepY = mode.binH + 1;
    // Position and size are in pixels of the array, so binned counts are multiplied back: a start
    // at row 8 and a margin of 2 with `stepY` at 2 give row 12.
    PDAF::Rect rect = {{readout.xStart + stepX * readout.digScopeXStart,
                        readout.yStart + stepY * readout.digScopeYStart},
                       {stepX * mode.width, stepY * mode.height}};
    // More rows than the sensor has can only mean that the mode's height counts both exposures;
    // 6000 rows on a sensor of 3000 become 3000.
    if (rect.size.y > pPDAFDescr_->sizeY) rect.size.y /= 2; // two exposures
    *pPDAFSensor = {pPDAFDescr_,
                    reinterpret_cast<const PDAF::SensorUnit*>(pPDAFUnit_.get()),
                    {rect, stepX, stepY},
                    IsPhotoConfiguration(configNum) ? PDAF::PHOTO : PDAF::VIDEO};
}

// An upper bound from the chosen tuning window, and 0 until a calibration has been decoded.
std::size_t CImageSensorSifr::FocusPixelMaxCountGet(bool alternate) const {
    if (!pPDAFUnit_) return 0;
    const PDAF::SensorDescr& sensor = *pPDAFDescr_;
    const auto& window = sensor.focusTuning.afeTuning[alternate];
    // Rounds up, so a partial cell counts in full: 100 pixels at a spacing of 16 make 7 cells. A
    // limit of 0 or less stands for the whole sensor.
    const auto cells = [](int limit, int whole, int spacing) {
        return static_cast<std::size_t>(((limit > 0 ? limit : whole) + spacing - 1) / spacing);
    };
    return cells(window.sizeMaxX, sensor.sizeX, sensor.focusGrid.spacingX) *
           cells(window.sizeMaxY, sensor.sizeY, sensor.focusGrid.spacingY) *
           sensor.focusPixelsPerCell;
}
