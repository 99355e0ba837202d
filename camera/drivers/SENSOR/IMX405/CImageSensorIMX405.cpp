// Probe, streaming, modes and readout.

#include "camera/drivers/SENSOR/IMX405/CImageSensorIMX405.h"

#include "camera/records/focus_pixels/SensorDescr.h"
#include "camera/system/traits/board_traits.h"
#include "pellum/link/CEnvironment.h"

#include <algorithm>

using namespace imx::linked;

namespace {

// Given to the base class for every kind built on this one, so a change here reaches them all.
constexpr Link imx405_link = {.aux = {0x05E0, 15},
                              .rates = imx405::ALPDP_Freq,
                              .highestLevel = 450,
                              .lanes = 2,
                              .lockedBits = 0x77,
                              .lockedMask = 0xFF,
                              .lockPolls = 12,
                              .passedCode = 0,
                              .settling = 20,
                              .levelRegisters = 1};

constexpr imx::PowerSequence::Step wide_up[] = {{3}, {2}, {0}, {1}, {8}, {9}};
// The same rails in the opposite order. A rail added to one list belongs in the other, at the
// mirrored place.
constexpr imx::PowerSequence::Step wide_down[] = {{9}, {8, 0, 1}, {1}, {0}, {2}, {3}};

constexpr unsigned int shortest_sifr_frame = 6384; // lines, for both exposures

/// Some boards feed twice the usual 12 MHz, which is halved again.
constexpr imx::Write fast_input[] = {imx::word(0x0124, 24 << 8), {0x0304, 2}};

bool boot_argument_says_fast() {
    // Starts at 0, so an argument that isn't filled in means the usual clock. Only bit 30 counts:
    // 0x40000000 says fast.
    std::uint32_t argument = 0;
    CEnvironment::instance->BootArg(0, &argument);
    return (argument >> 30 & 1) != 0;
}

} // namespace

// The constructor takes the chip, the mode count and the exposure table from here, so a related
// sensor can reuse this class with a kind of its own. constinit has it filled before any code
// runs.
constinit const CImageSensorIMX405::Kind CImageSensorIMX405::kind = {
    .chip = chip,
    .modes = imx405::modes_405,
    .fineIntegration = imx405::fine_405,
    .photoModes = 0b00010011,
    .cutsRows = true,
    .powerOn = {wide_up, true, 5},
    .powerOff = {wide_down, false, 1}};

CImageSensor* CImageSensorIMX405::IsAttached(CSMBusController* bus, const char* name,
                                             CObject* parent, const sSensorModuleDeviceData* module,
                                             std::uint8_t, unsigned long channel) {
    return Probe<CImageSensorIMX405>(bus, name, parent, module, channel);
}

bool CImageSensorIMX405::Answers(CSMBusController* bus, const imx::Chip& chip,
                                 unsigned long channel) {
    // This chip is the parameter, which hides the class's own, so related sensors are tested for
    // their own number. An id of 0 counts as no answer and leaves no line in the log.
    const std::uint16_t id = imx::chip_id(bus, chip.address);
    if (id == 0) return false;
    CLogger::Print("IMX%x:%s ID: 0x%02X%02X ch %zu\n", chip.id, "IsAttached", id >> 8, id & 0xFF,
                   channel);
    return id == chip.id && NVMDataAccessible(chip.address, bus);
}

CImageSensorIMX405::CImageSensorIMX405(const char* name, CObject* parent, CSMBusController* bus,
                                       const sSensorModuleDeviceData* module, const Kind& ownKind)
    : CImageSensorSifr(ownKind.chip, imx405_link, name, parent, bus, module, false),
      kind_(ownKind) {
    currentConfig_ = 0;
    configTot_ = kind_.modes.modes.size();
    integrationMargin_ = 32;
    maxCoarse_ = 0x7FFFE;
    secondLengthMask_ = 0x3FFFF;
    downsampleX_ = downsampleY_ = 8;
    pBaseCalData_ = {1, "pBaseCalData"};
    // Related sensors share this constructor but not these focus pixels.
    if (chip_.id == chip.id) FocusPixelsDescribe(PDAF::ModC_IMX405_2x1HHC);
}

// --- streaming -----------------------------------------------------------------------------------

int CImageSensorIMX405::Standby(bool) {
    // FullLinkTraining sets this register back to 0.
    Send({{0xD640, 1}});
    Send(link_off);
    return 0;
}

void CImageSensorIMX405::SyncRoleSet() {
    // The word covers 0x0108 and 0x0109: a follower gets 3 and 0, a leader 2 and 1, and a camera
    // on its own 0 and 0.
    const int role = IsFollower() ? 0x0300 : syncRole_ == 1 ? 0x0201 : 0;
    IMX_MUST_SUCCEED(ASSERT, Burst({imx::word(0x0108, role)}));
}

int CImageSensorIMX405::StreamingStart() {
    ForgetGains();
    SyncRoleSet();
    return syncRole_ == 2 ? 0 : Start(); // this follower is started by its leader
}

int CImageSensorIMX405::StreamingStop() {
    // The sensor stops first, as Standby then takes the link down.
    Send({imx::mode_select(0)});
    Standby(true);
    isStreaming_ = false;
    return 0;
}

// --- modes ---------------------------------------------------------------------------------------

const imx405::Tables& CImageSensorIMX405::TablesGet() const {
    // Early silicon has a single set of tables, whatever the boot argument says.
    if (esRevision_ < 2) return imx405::first_405;
    return boot_argument_says_fast() ? imx405::fast_405 : imx405::later_405;
}

void CImageSensorIMX405::ConfigUpdate(unsigned long number) {
    CImageSensorSifr::ConfigUpdate(number);
    // Set after the base call, and both become 1 or 0. A ratio given through SifrSkipRatioSet
    // therefore lasts only until the next mode update.
    sifrSkipRatio_ = sifrOn_ = IsSifrOnGet(number);
}

int CImageSensorIMX405::ConfigSet(unsigned long number) {
    CImageSensorSifr::ConfigSet(number);
    ReadOutSizeSet(false, 0, 0, 0, 0, false);
    ImageStreamSet();
    ThumbnailSet(downsampleX_, downsampleY_);
    // The sizes are prepared just above, but both thumbnails stay off after a mode change.
    Send({thumbnail_enable[0](0), thumbnail_enable[1](0)});
    FlashHiPeriod1Line();
    SyncRoleSet(); // a follower's start doesn't say it again
    return 0;
}

int CImageSensorIMX405::InitSettingsSet(unsigned int set) {
    // Kept as a reference, because its address tells further down whether the fast tables were
    // chosen.
    const imx405::Tables& tables = TablesGet();
    Reset();
    PELLUM_CHECK_TEXT(ASSERT, "0", tables.sets.has(set));
    // Tables with pairs of their own send them first, followed by the access sequence; a count of
    // 0 skips both.
    if (tables.before != 0) Send(imx::RegisterList(tables.before).add(imx::access_sequence));
    PrintConfigVersion(tables.title, ConfigurationCode(), tables.version, set);
    Send(CommonList(tables.sets));
    Send(ModeList(tables.sets, set));

    SetHSOutputReg(hsOutputLevel_);
    // A link that stays awake gets no rate here.
    if (alpm_) Send({link_rate(LinkRateCode(mipiFreqConfig_))});
    Send({alpm_enable(alpm_)});
    ModeReadBack();
    const int result = Send({{0x5204, 0}});
    // Related sensors end here; the choice of input clock below is the IMX405's alone.
    if (chip_.id != chip.id) return result;
    if (camera::board_traits().sensor_clock_is_fast)
        CLogger::Print("IMX405 running on 24.000MHz\n");
    // Either the board or the fast tables ask for the 24 MHz input. It is written last, after all
    // the lists.
    if (camera::board_traits().sensor_clock_is_fast || &tables == &imx405::fast_405)
        return Send(fast_input);
    return result;
}

void CImageSensorIMX405::SifrSkipRatioSet(unsigned int ratio) {
    sifrSkipRatio_ = ratio;
    // Ratio 0 turns the second exposure off. In a mode without one it stays off, whatever the
    // ratio.
    sifrOn_ = IsSifrOnGet(currentConfig_) && ratio != 0;
}

// --- exposure and readout ------------------------------------------------------------------------

unsigned int CImageSensorIMX405::FineIntegrationGet(unsigned int config) const {
    return config < kind_.fineIntegration.size() ? kind_.fineIntegration[config] : 0;
}

/// With two exposures the frame only gets longer.
unsigned short CImageSensorIMX405::FrameRateSet(unsigned short fps) {
    // Saved first, because FrameLengthFind replaces totalV_.
    const unsigned int before = totalV_;
    const unsigned short rate = FrameLengthFind(fps);
    // In these modes the length just found is dropped: 7,000 lines before stay 7,000, and 5,000
    // become 6,384.
    if (IsSifrOnGet(currentConfig_)) totalV_ = std::max(before, shortest_sifr_frame);
    Send({registers_.frameLength(FrameLengthCode(totalV_))});
    return rate;
}

void CImageSensorIMX405::ReadOutSizeSet(bool overwrite, unsigned short xStart, unsigned short xEnd,
                                        unsigned short yStart, unsigned short yEnd, bool sifr) {
    // Kinds that don't cut rows ignore the window given.
    if (kind_.cutsRows)
        CImageSensorSifr::ReadOutSizeSet(overwrite, xStart, xEnd, yStart, yEnd, sifr);
    else
        OverwriteRefused(overwrite);
}

unsigned int CImageSensorIMX405::ComputeQuietTime(unsigned int yReadOutSize, bool sifr) {
    // Modes with two exposures queue nothing and answer 0.
    if (IsSifrOnGet(currentConfig_)) return 0;
    const bool isFast = currentConfig_ == 6; // it reads two rows at a time
    const unsigned int yScanSize = std::max(yScanSize_, yReadOutSize);
    // With 3,024 rows scanned and 2,268 sent, 378 are left below, so the last sent row ends at
    // 2,646. The answer is 97 + 2,646 = 2,743, or 120 + 1,323 = 1,443 in mode 6. The maximum keeps
    // the unsigned differences from wrapping. With sifr set, the line is a fixed 4 or 2.
    const unsigned int lastSent = yScanSize - (yScanSize - yReadOutSize) / 2;
    const unsigned int quiet = sifr ? (isFast ? 4 : 2) : (isFast ? 120 : 97) + (lastSent >> isFast);
    Queue({imx::triple(0x03C1, quiet)});
    return quiet;
}

// --- the link ------------------------------------------------------------------------------------

int CImageSensorIMX405::FullLinkTraining() {
    // Undoes what Standby wrote to 0xD640, before the lanes are trained.
    Send({lane_setting(0x82), {0xD640, 0}});
    LinkTrain(0x11);
    return 0;
}

int CImageSensorIMX405::LinkRateSet(unsigned long value) {
    constexpr std::uint16_t stay_awake = 0xFFFF;
    const auto wanted = static_cast<std::uint16_t>(value);
    // Queues only while streaming. Otherwise the choice rests in the members until InitSettingsSet
    // writes it with the next mode.
    const auto change = [this](std::uint16_t index) {
        if (isStreaming_) Queue({link_rate(link_.rates[index]), link_update(1)});
    };
    // A small value is an index into the rates, 0xFFFF keeps the link awake, and anything from
    // firstRateCode up is a rate code that overrides the table.
    if (value < mipiFreqConfigTot_) {
        alpm_ = true;
        if (wanted != mipiFreqConfig_) {
            change(wanted);
            mipiFreqConfig_ = wanted;
            linkRateOverride_ = 0;
        }
    } else if (wanted == stay_awake) {
        alpm_ = false;
        // An override has to give way to the table's rate before it is forgotten on the next line.
        if (linkRateOverride_ != 0) change(mipiFreqConfig_);
        linkRateOverride_ = 0;
    } else {
        // Values between the last index and the first code are refused before any state has
        // changed.
        if (value < firstRateCode) return 1;
        PrintOverride(value);
        alpm_ = true;
        // Without a stream the code is only remembered, and nothing is sent.
        if (!isStreaming_) {
            linkRateOverride_ = wanted;
            return 0;
        }
        if (!LinkRateOverride(value)) return 1;
    }
    // While streaming, the link's sleep setting follows the queued rate. An idle sensor gets it
    // from InitSettingsSet.
    return isStreaming_ ? Burst({alpm_enable(alpm_)}) : 0;
}

// --- what it measures ----------------------------------------------------------------------------

unsigned int CImageSensorIMX405::GetFrameCount() { return Read(imx::Field{0x0018}); }

float CImageSensorIMX405::SensorTemperatureReadGet() {
    // An idle camera isn't woken for this unless forced; the last temperature is returned.
    if (!isStreaming_ && !temperatureForced_) return temperature_;
    // A reading of 0 is -9 degrees and 2032 is 105 - 9 = 96. If the read fails, the old value
    // stays.
    if (const auto reading = TryRead({0x012A, 2}))
        temperature_ = static_cast<float>(static_cast<int>(*reading * 105) / 2032.0) - 9;
    // Starts the next measurement, so each call returns one that was begun earlier.
    Send({{0x0129, 1}});
    return temperature_;
}
