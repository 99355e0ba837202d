// Probe, streaming, modes and readout.

#include "camera/drivers/SENSOR/IMX343/CImageSensorIMX343.h"

#include "camera/records/focus_pixels/SensorDescr.h"

#include <algorithm>

using namespace imx::linked;

namespace {

constexpr Link imx343_link = {.aux = {0x05E0, 15},
                              .rates = imx343::IMX343_ALPDP_Freq,
                              .highestLevel = 450,
                              .lanes = 4,
                              .lockedBits = 0x07,
                              .lockedMask = 0x0F,
                              .lockPolls = 1001,
                              .passedCode = 0};

} // namespace

CImageSensor* CImageSensorIMX343::IsAttached(CSMBusController* bus, const char* name,
                                             CObject* parent, const sSensorModuleDeviceData* module,
                                             std::uint8_t, unsigned long channel) {
    if (!imx::may_be(module, chip.id)) return nullptr;
    imx::ProbePower power(channel);
    if (imx::chip_id(bus, chip.address) != chip.id || !NVMDataAccessible(chip.address, bus))
        return nullptr;
    return power.HandOver(imx::create<CImageSensorIMX343>(name, parent, bus, module, false));
}

CImageSensorIMX343::CImageSensorIMX343(const char* name, CObject* parent, CSMBusController* bus,
                                       const sSensorModuleDeviceData* module, bool fake)
    : CImageSensorIMX343(chip, PDAF::ModB_IMX343_1x1HVC, name, parent, bus, module, fake) {}

CImageSensorIMX343::CImageSensorIMX343(const imx::Chip& ownChip, PDAF::SensorID focusPixels,
                                       const char* name, CObject* parent, CSMBusController* bus,
                                       const sSensorModuleDeviceData* module, bool fake)
    : CImageSensorSifr(ownChip, imx343_link, name, parent, bus, module, fake) {
    currentConfig_ = 0;
    configTot_ = imx343::SENSORIMX343_MAX;
    pBaseCalData_ = {1, "pBaseCalData"};
    FocusPixelsDescribe(focusPixels);
}

void CImageSensorIMX343::InfoGet(sCImageSensorInfo* pInfo) const {
    CImageSensorSifr::InfoGet(pInfo);
    pInfo->maxFrameTime = 1'000'000 * unity / Mode().minFps;
}

// --- streaming -----------------------------------------------------------------------------------

int CImageSensorIMX343::Reset() {
    constexpr imx::Write tick = imx::pause(1);
    CLogger::Print("%s::%s STRT TS: %f\n", NameGet(), "Reset", Seconds());
    Send(link_off);
    Send({tick, imx::software_reset(1), tick, imx::software_reset(0), tick});
    Send(imx::access_sequence);
    Send({tick});
    CLogger::Print("%s::%s DONE TS: %f\n", NameGet(), "Reset", Seconds());
    return 0;
}

int CImageSensorIMX343::Standby(bool enable) {
    PELLUM_MESSAGE(debugLevel_, "%s: en: %x\n", "Standby", enable);
    if (!isStreaming_) return 1;
    Send({imx::mode_select(!enable)});
    return 0;
}

int CImageSensorIMX343::Start() {
    Send({IsES1() ? imx::Write(0x71C3, 1) : imx::mode_select(1)});
    isStreaming_ = true;
    return 0;
}

int CImageSensorIMX343::StreamingStart() {
    ForgetGains();
    return syncRole_ == 2 ? 0 : Start(); // this follower is started by its leader
}

int CImageSensorIMX343::StreamingStop() {
    Send({imx::mode_select(0), {0xD640, 1}});
    Send(link_off);
    isStreaming_ = false;
    return 0;
}

// --- modes ---------------------------------------------------------------------------------------

const imx::ModeTable& CImageSensorIMX343::ModesAt(unsigned long index) const {
    return IsES1() ? imx343::es1 : index == 1 ? imx343::es2 : imx343::es2_198;
}

const imx343::Tables& CImageSensorIMX343::TablesGet() const {
    using namespace imx343;
    if (IsES1()) return IsProjectGA() ? GA : GB;
    const bool isE = Nvm()[newLayout_ ? 35 : 2] == 14;
    return (!IsProjectGA() ? GB_ES2 : isE ? GAE : GAF)[pixFreqConfig_ == 1];
}

bool CImageSensorIMX343::WantsLatePatch() const {
    if (IsES1() || ConfigurationCode() >> 8 > 47) return false;
    const unsigned build = Nvm()[newLayout_ ? 51 : 7];
    if (!IsProjectGA()) return build >= 40;
    const bool isE = Nvm()[newLayout_ ? 35 : 2] == 14;
    return isE ? build > 41 || build == 36 || build == 37 : build >= 46;
}

void CImageSensorIMX343::ExposureLimitsSet(unsigned long number) {
    const bool binned = imx::is_binned(*ConfigGet(number));
    integrationMargin_ = binned ? 24 : 14;
    coarseStep_ = binned ? 4 : 2;
}

int CImageSensorIMX343::ConfigSet(unsigned long number) {
    const sSensorModeConfig& mode = *ConfigGet(number);
    if (!RegisterSets().has(mode.index)) {
        PELLUM_ERROR(debugLevel_, "%s: this silicon has no configuration %lu\n", NameGet(), number);
        return 1;
    }
    loadedPixFreq_ = pixFreqConfig_;
    ExposureLimitsSet(number);
    CImageSensorSifr::ConfigSet(number);
    ImageStreamSet();
    ModeLoaded();
    ThumbnailSet(downsampleX_, downsampleY_);
    Queue({thumbnail_enable[0](0), thumbnail_enable[1](0)});
    FlashHiPeriod1Line();
    MultiDeviceSyncConfig();
    return 0;
}

int CImageSensorIMX343::InitSettingsSet(unsigned int number) {
    using imx343::SENSORIMX343_MAX;
    Reset();
    PELLUM_CHECK(ASSERT, number < SENSORIMX343_MAX);
    const imx343::Tables& tables = TablesGet();
    const bool patched = WantsLatePatch();
    PrintConfigVersion(tables.title, ConfigurationCode(),
                       patched ? tables.patchedVersion : tables.version, number);
    Send(CommonList(tables.sets));
    if (&tables == &imx343::GA) CLogger::Print("Send GA ES1 cfg: 0x%x\n", number);
    Send(ModeList(tables.sets, number));
    if (patched) Send(imx343::late_patch(tables.patchCount));

    MipiFreqConfigSet(mipiFreqConfig_);
    Send({link_rate(link_.rates[mipiFreqConfig_])});
    ModeReadBack();
    SetHSOutputReg(hsOutputLevel_);
    return Send({{0x300F, 0x15}, {0x5204, 0x00}});
}

unsigned int CImageSensorIMX343::MaxIntegrationTimeGet(unsigned int configNum) {
    PELLUM_CHECK_TEXT(PRE, "configNum < configTot", configNum < configTot_);
    const sSensorModeConfig& mode = *ConfigGet(configNum);
    return static_cast<unsigned int>(std::uint64_t{maxCoarse_} * mode.lineLength * 1'000'000 /
                                     mode.pixClk);
}

/// A still of the whole array is bracketed at 50 frames a second at most.
unsigned int CImageSensorIMX343::GetMinVSizeForBracketing() {
    const sSensorModeConfig& mode = Mode();
    return currentConfig_ < 2 ? mode.pixClk / (50 * mode.lineLength) : mode.frameLength;
}

void CImageSensorIMX343::FrameSkipIntervalSet(unsigned int interval) {
    if (interval == 0)
        CLogger::Print("IMX343 Frame Skip %x\n", interval);
    else
        PELLUM_MESSAGE(debugLevel_, "IMX343 Frame Skip %x", interval);
    Queue({{0x0110, interval & 0xFF}});
    IMX_MUST_SUCCEED(POST, Trigger(I2C_UPDATE_UNTIMED));
}

// --- readout: the height of a mode with SIFR is that of both exposures ---------------------------

void CImageSensorIMX343::ReadOutSizeSet(bool overwrite, unsigned short xStart, unsigned short xEnd,
                                        unsigned short yStart, unsigned short yEnd, bool sifr) {
    PELLUM_CHECK(PRE, yEnd > yStart);
    if (OverwriteRefused(overwrite)) return;
    // The crop counts from where the mode's own window starts.
    const imx::Readout& whole = Modes().readout[currentConfig_];
    const unsigned int height = overwrite ? yEnd + 1 - yStart : ArrayRows() >> Mode().binH;
    const Rows rows = overwrite ? Aligned(yStart, height, 4) : Rows{whole.yStart, whole.yEnd};
    if (!overwrite) yScanSize_ = rows.count();
    if (rows == window_) return;
    QueueWindow(rows, height, overwrite);
    ComputeQuietTime(rows.count(), sifr);
    IMX_MUST_SUCCEED(POST, Trigger(I2C_UPDATE_UNTIMED));
    PrintWindow(overwrite, xStart, xEnd, rows, rows.first, height);
    window_ = rows;
}

unsigned int CImageSensorIMX343::ComputeQuietTime(unsigned int yReadOutSize, bool) {
    unsigned int quiet = 0;
    if (!Bus()->IsDummy()) {
        const unsigned int yScanSize = yScanSize_;
        PELLUM_CHECK(ASSERT, yScanSize >= yReadOutSize);
        quiet = yScanSize + 97 - (yScanSize - yReadOutSize) / 2;
    }
    Queue({quiet_time(quiet)});
    return quiet;
}
