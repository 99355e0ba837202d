/*
 * Drives the sensor from probe to streaming: it reads the module's memory, picks register tables
 * by silicon revision and fab, and loads modes. A mode change first picks the array of link rates,
 * then lets the IMX353 code do the rest. Quiet times take two steps: ComputeQuietTime and
 * UpdateSifrQuietTime work them out and mark them pending, and UpdateQuietTime sends them and
 * tries again after a failure. ModuleInfoGet has to come before the shading and FPDC getters,
 * which depend on the parsers and layout it sets up.
 */
#include "camera/drivers/SENSOR/IMX403/CImageSensorIMX403.h"

#include "camera/common/SysUtil.h"
#include "camera/devices/CBoardServices.h"
#include "camera/drivers/LPDP/link_registers.h"
#include "camera/drivers/POWER/CPowerSupply.h"
#include "camera/drivers/SENSOR/IMX403/IMX403RegSetting.h"
#include "camera/records/focus_pixels/SensorDescr.h"

#include <algorithm>

using namespace imx::linked;

CImageSensor* CImageSensorIMX403::IsAttached(CSMBusController* bus, const char* name,
                                             CObject* parent, const sSensorModuleDeviceData* module,
                                             std::uint8_t, unsigned long channel) {
    // Has to live through both reads of the sensor. Only a chip that matches reaches HandOver; the
    // early return leaves the supplies with this guard, whose scope ends there.
    imx::ProbePower power(channel);
    if (imx::chip_id(bus, chip.address) != chip.id || !NVMDataAccessible(chip.address, bus))
        return nullptr;
    return power.HandOver(imx::create<CImageSensorIMX403>(name, parent, bus, module));
}

CImageSensorIMX403::CImageSensorIMX403(const char* name, CObject* parent, CSMBusController* bus,
                                       const sSensorModuleDeviceData* module)
    : CImageSensorIMX353(name, parent, bus, module, &chip) {
    FocusPixelsDescribe(PDAF::ModE_IMX403_1x1HVD);
    configTot_ = imx403::SENSORIMX403_MAX;
    // One for each list that LinkRates can return.
    agileFreqArrayTot_ = 2;
    maxCoarse_ = 0x7FFFE;
}

// --- streaming -----------------------------------------------------------------------------------

int CImageSensorIMX403::StreamingStart() {
    CLogger::Print("%s: ALPM 0x22bc20458: 0x%x\n", "StreamingStart",
                   lpdp::front_end(0).read(lpdp::fe::alpm));
    return CImageSensorIMX353::StreamingStart();
}

int CImageSensorIMX403::StreamingStart(unsigned int totalV, unsigned int exposure,
                                       unsigned int gain) {
    CLogger::Print("IMX403: %s: exp: 0x%x\n", "StreamingStart", exposure);
    return CImageSensorIMX353::StreamingStart(totalV, exposure, gain);
}

int CImageSensorIMX403::StreamingStop() {
    // The sensor stops before its link is taken down, so no frame is cut off by a missing link.
    Send({imx::mode_select(0)});
    Send(link_off);
    isStreaming_ = false;
    return 0;
}

void CImageSensorIMX403::MultiDeviceSyncConfig() {
    // A leader gets mode 2, 0x0109 at 1, its delay, and 0x6F26 at 0. A follower gets 3, 0, no
    // delay, and 1. A camera on its own gets 0, 0, no delay, and 1.
    const bool leads = syncRole_ == 1;
    const int mode = leads ? 2 : IsFollower() ? 3 : 0;
    Queue({{0x0108, mode},
           {0x0109, leads},
           imx::triple(0x0151, leads ? syncDelay_ : 0),
           {0x6F26, !leads}});
    if (!IsFollower()) Queue({{0x6F25, 7}});
    IMX_MUST_SUCCEED(ASSERT, Burst({}));
}

// --- modes ---------------------------------------------------------------------------------------

const imx::ModeTable& CImageSensorIMX403::ModesAt(unsigned long) const { return imx403::modes; }

const imx343::Tables& CImageSensorIMX403::TablesGet() const {
    // ES1 is asked first, so its fab doesn't matter. Later silicon takes the Mv3 tables for fab 3
    // and the Mv2 ones for every other fab.
    return IsES1() ? imx403::ES1 : FabId() == 3 ? imx403::ES2_Mv3 : imx403::ES2_Mv2;
}

void CImageSensorIMX403::ExposureLimitsSet(unsigned long number) {
    integrationMargin_ = 64;
    coarseStep_ = imx::is_binned(*ConfigGet(number)) ? 4 : 2;
}

void CImageSensorIMX403::ConfigUpdate(unsigned long number) {
    // Only mode 4 uses the second array. It is chosen before the base class updates the mode, so
    // that the base finds the rates that belong to the new one.
    CurrAgileFreqArraySet(number == 4);
    CImageSensorIMX353::ConfigUpdate(number);
    // Copied after the base call, so that it follows the sifrOn_ of the new mode: 1 with it, 0
    // without.
    sifrSkipRatio_ = sifrOn_;
    CLogger::Print("%s Sensor Clock: %lld  LINE: %d\n", "ConfigUpdate",
                   static_cast<long long>(inputClock_), 598);
}

void CImageSensorIMX403::ModeLoaded() {
    ReadOutSizeSet(false, 0, 0, 0, 0, false);
    CImageSensorIMX353::ModeLoaded();
}

int CImageSensorIMX403::InitSettingsSet(unsigned int number) {
    using imx403::SENSORIMX403_MAX;
    // Each mode's table begins with 6,716 lines a frame, whatever the mode has.
    static constexpr imx::Write first[] = {{0x014F, 0x04}, {0x0156, 0x1A}, {0x0157, 0x3C}};
    static constexpr imx::Write last[] = {{0x0124, 0x18}, {0x0304, 0x02}};
    static constexpr imx::Write common_last[] = {{0x0110, 1}, {0x0524, 1}, {0x0525, 1}};
    Reset();
    PELLUM_CHECK(ASSERT, number < SENSORIMX403_MAX);
    const imx343::Tables& tables = TablesGet();
    // ES1 needs its own pairs and the access sequence ahead of the common list.
    if (IsES1()) Send(imx::RegisterList(imx403::es1_first_count).add(imx::access_sequence));
    PrintConfigVersion(tables.title, ConfigurationCode(), tables.version, number);
    Send(CommonList(tables.sets).end_with(common_last));
    // The frame length has to follow the mode's list. That list opens with 0x1A3C, which is 6,716
    // lines, and without the later write every mode would keep it, even mode 4 with 1,716 in its
    // table.
    Send(
        ModeList(tables.sets, number, first).add({registers_.frameLength(totalV_)}).end_with(last));
    LinkTimingSend(0x02);
    // The output is requested on for modes 4 and 6, the binned ones, and off for the others. Where
    // there is no supply object the step is skipped.
    if (CPowerSupply* const supply = CPowerSupply::Instance())
        supply->MiscOutputSet(ePowerOutputSrc{3}, 0.0f, number == 4 || number == 6, 0);
    return InitSettingsFinish();
}

unsigned int CImageSensorIMX403::GetMinVSizeForBracketing() {
    // Mode 0 leaves the answer to the IMX353; any other mode gives the frame length of its own
    // table entry.
    return currentConfig_ == 0 ? CImageSensorIMX353::GetMinVSizeForBracketing()
                               : Mode().frameLength;
}

void CImageSensorIMX403::FrameSkipIntervalSet(unsigned int interval) {
    if (interval == 0)
        CLogger::Print("IMX403: Frame Skip %d", interval);
    else
        PELLUM_MESSAGE(debugLevel_, "IMX403: Frame Skip %d", interval);
    // Only the low byte is sent, so an interval has to lie between 0 and 255.
    Queue({{0x0110, interval & 0xFF}});
    IMX_MUST_SUCCEED(POST, Trigger(I2C_UPDATE_UNTIMED));
}

// --- exposure ------------------------------------------------------------------------------------

unsigned int CImageSensorIMX403::FineIntegrationGet(unsigned int config) const {
    // The table has seven entries, for modes 0 to 6; a higher number gets 0 instead of a read past
    // its end.
    return config < std::size(imx403::fine_integration) ? imx403::fine_integration[config] : 0;
}

unsigned short CImageSensorIMX403::FrameRateSet(unsigned short fps) {
    const unsigned short rate = FrameLengthFind(fps);
    // The mask drops the lowest bit, so 3,359 lines go out as 3,358. totalV_ itself keeps the odd
    // value.
    Send({registers_.frameLength(totalV_ & 0x7FFFFE)});
    return rate;
}

// --- quiet times ---------------------------------------------------------------------------------

/// Around the rows that aren't sent, and behind the last that is.
CImageSensorIMX403::QuietTimes CImageSensorIMX403::QuietTimesFrom(std::uint32_t base) const {
    // With 3,176 rows scanned and 2,376 sent, 800 are unsent, 400 of them above, and the last sent
    // row ends at 2,776. From base 0, a mode without binning gives 8, 164, 408 and 2,984; a binned
    // one gives 8, 184, 212 and 1,596, as its lines hold two rows.
    const bool binned = imx::is_binned(Mode());
    // The maximum keeps the unsigned difference from wrapping when the window is larger than the
    // scan; unsent is then 0.
    const std::uint32_t unsent = std::max(yScanSize_, windowRows_) - windowRows_;
    const std::uint32_t above = unsent / 2, last = above + windowRows_;
    const std::uint32_t begin = unsent < (binned ? 330 : 290) ? 4
                                : binned                      ? (above + 28) / 2 & ~3u
                                                              : (above & ~3u) + 8;
    // The last two are rounded down to multiples of four before base is added, so they stay
    // multiples only if base is one.
    return {base + 8, base + (binned ? 184 : 164), base + begin,
            base + (((binned ? last / 2 : last) + 211) & ~3u)};
}

unsigned int CImageSensorIMX403::ComputeQuietTime(unsigned int yReadOutSize, bool) {
    if (Bus()->IsDummy()) return 0;
    // Kept as a member because UpdateSifrQuietTime works out the second exposure's times from the
    // same window. It must be set before either calculation.
    windowRows_ = yReadOutSize;
    quietTimes_ = QuietTimesFrom(0);
    UpdateSifrQuietTime();
    // The line behind the last sent row. Nothing has reached the sensor yet; UpdateQuietTime does
    // that.
    return quietTimes_[3];
}

void CImageSensorIMX403::UpdateSifrQuietTime() {
    const bool second = IsSifrOnGet(currentConfig_) && sifrOn_;
    // The second exposure has the same pattern moved down by secondFrameLength_. Without one, its
    // registers get the resting values that the fields start with.
    secondQuietTimes_ = second ? QuietTimesFrom(secondFrameLength_) : QuietTimes{8, 8, 4, 4};
    quietTimesPending_ = true;
}

/// What a full bus refuses comes with the next frame.
void CImageSensorIMX403::UpdateQuietTime() {
    if (!quietTimesPending_) return;
    // Each place takes a three-byte value. The second exposure's stand 8 higher, so 0x03B1 pairs
    // with 0x03B9 and 0x03C5 with 0x03CD.
    constexpr std::uint16_t places[] = {0x03B1, 0x03B5, 0x03C1, 0x03C5};
    for (std::size_t i = 0; i < std::size(places); ++i)
        Queue({imx::triple(places[i], quietTimes_[i])});
    for (std::size_t i = 0; i < std::size(places); ++i)
        Queue({imx::triple(places[i] + 8, secondQuietTimes_[i])});
    // Anything but SMB_OK leaves the flag up, and the next call queues all eight values again.
    quietTimesPending_ = Trigger(I2C_UPDATE_UNTIMED) != SMB_OK;
}

// --- the link ------------------------------------------------------------------------------------

std::span<const std::uint16_t> CImageSensorIMX403::LinkRates() const {
    if (agileFreqArray_ == 1) return imx403::IMX403_ALPDP_Freq2;
    return imx403::IMX403_ALPDP_Freq;
}

/// With another array the link begins at its first rate.
int CImageSensorIMX403::CurrAgileFreqArraySet(unsigned long index) {
    const std::uint16_t before = agileFreqArray_;
    int result = CImageSensor::CurrAgileFreqArraySet(index);
    // Runs while agileFreqArray_ already has its new value, so rate 0 is taken from the new array.
    // If the array stays the same, the link isn't touched.
    if (agileFreqArray_ != before) result = LinkChange([this] { return LinkRateApply(0); });
    // On failure the old array comes back first, so that the count below, six rates or seven, fits
    // the array really in use.
    if (result != 0) agileFreqArray_ = before;
    mipiFreqConfigTot_ = static_cast<std::uint16_t>(LinkRates().size());
    return result;
}

int CImageSensorIMX403::FullLinkTraining() {
    PELLUM_CHECK_TEXT(ASSERT, "0", Mode().lanes < link_.lanes);
    const sConnectivities* const camera = CBoardServices::ConnectivitiesGet(0);
    // Without a board description, or with polarity 0, register 0x05D4 is left as it is. A swap
    // has to be in place before the lanes are trained.
    if (camera != nullptr && camera->lanePolarity != 0) {
        CLogger::Print("%s: Swap Pol: 0x%x,  Line: %d\n", "FullLinkTraining", camera->lanePolarity,
                       2189);
        Send({{0x05D4, camera->lanePolarity & 0xFF}});
    }
    // Mode().lanes has to be below link_.lanes, as checked above; a value of 2 gives 0x83.
    Send({lane_setting(0x81 + Mode().lanes)});
    SetHSOutputReg(hsOutputLevel_);
    LinkTrain(0x21);
    return 0;
}

void CImageSensorIMX403::SetHSOutputReg(int millivolts) {
    HSOutputWrite(millivolts, 2);
    Send({{0x051A, 2}, {0x051B, 2}});
}

/// The thermometer needs the link's clock. A camera that waits for its master has its link up
/// already.
float CImageSensorIMX403::SensorTemperatureReadGet() {
    const bool wakes = !isStreaming_ || temperatureForced_;
    // Asked before the lanes are woken, so that they are put to rest only if they were resting.
    // While streaming, the register isn't even read.
    const bool rests = !isStreaming_ && Read(lanes_enable) == 0;
    if (wakes) Send({lanes_enable(1), {0x0129, 1}, imx::pause(2)});
    // A reading of 0 is -10 degrees and 2047 is 105 - 10 = 95. A failed read keeps the last
    // temperature.
    if (const auto reading = TryRead({0x012A, 2}))
        temperature_ = static_cast<float>(static_cast<int>(*reading) * 105 / 2047.0 - 10);
    if (rests) Send({lanes_enable(0)});
    // Starts the measurement for the next call. A streaming camera that isn't forced has no other
    // start.
    Send({{0x0129, 1}});
    return temperature_;
}

// --- the module ----------------------------------------------------------------------------------

void CImageSensorIMX403::ModuleInfoGet() {
    // Comes first, since the layout byte and the filter type below are taken from the memory it
    // loads.
    ModuleLoad();
    mipiFreqConfigTot_ = static_cast<std::uint16_t>(LinkRates().size());
    pixFreqConfigTot_ = 1;
    constexpr std::uint8_t latest_sections = 2; // older layouts have the project's version there
    ParsersCreate(true, true, Nvm()[2] <= latest_sections);
    if (newLayout_)
        ModuleInfoGet_New();
    else
        ModuleInfoGet_Old(0);
    LoadDefectTable(0x0500, 0, 8, 28);
    hsOutputLevel_ = DefaultHsOutputLevel();
    FocusPixelsDecode(Parser());

    // Bits 3 to 5 hold the type: 0x10 gives 2 and process 4, while 0x18 gives 3 and process 5.
    const int colorFilterType = Nvm()[6114] >> 3 & 7;
    moduleInfo_->Process = colorFilterType < 3 ? 4 : 5;
    CLogger::Print("IMX403:colorFilterType = %d process = %d\n", colorFilterType,
                   moduleInfo_->Process);
    // Without the dual parser, lscVersion_ keeps what the steps before have left in it.
    if (pNVMParserDual_ != nullptr) lscVersion_ = SectionedShadingRevision();
    moduleInfo_->lscVersion = lscVersion_;
    CLogger::Print("IMX403:lscVersion = 0x%x\n", lscVersion_);
}

std::uint8_t CImageSensorIMX403::SectionedShadingRevision() const {
    // Callers must know that pNVMParserDual_ exists; it isn't checked here. Only the low five bits
    // count, so 0xE1 is revision 1.
    std::uint8_t revision = 0;
    pNVMParserDual_->GetLSCRevision(&revision);
    return revision & 0x1F;
}

const imx::ShadingGrid& CImageSensorIMX403::Shading() const {
    // The small grid belongs to older layouts and to dual-parser revisions 0 and 1. A new layout
    // without that parser gets the large one.
    const bool isSmall =
        !newLayout_ || (pNVMParserDual_ != nullptr && SectionedShadingRevision() <= 1);
    return isSmall ? imx::shading_15x11 : imx::shading_17x13;
}

/// Modules of the older layout have none.
bool CImageSensorIMX403::ShadingRead(std::span<std::uint8_t> grid) {
    return newLayout_ && Parser() != nullptr && Parser()->GetLSC(grid) != 0;
}

int CImageSensorIMX403::FPDCGet(sCIspCmdChSensorFPDCGet* command) {
    // Returns 1 with the command untouched. Modules without the dual parser end here.
    if (command == nullptr || pNVMParserDual_ == nullptr) return 1;
    uCIspFPDCCoeff coefficients = {};
    pNVMParserDual_->GetFPDCCoeffs(&command->revision, &coefficients, &command->valid);
    // The copy gets only the start of its target, so command->coefficients must be at least as
    // large as coefficients.words. Words that the parser doesn't fill arrive as zeros.
    std::ranges::copy(std::as_bytes(std::span(coefficients.words)),
                      std::as_writable_bytes(std::span(command->coefficients)).begin());
    return 0;
}
