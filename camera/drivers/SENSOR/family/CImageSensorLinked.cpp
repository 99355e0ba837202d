// Loading a mode; the second exposure, thumbnails, flash and keeping step with another sensor.

#include "camera/drivers/SENSOR/family/CImageSensorLinked.h"

#include "arch/saturate.h"
#include "camera/devices/CStrobeDriver.h"

#include <algorithm>

using namespace imx::linked;

CImageSensorLinked::CImageSensorLinked(const imx::Chip& chip, const Link& link, const char* name,
                                       CObject* parent, CSMBusController* bus,
                                       const sSensorModuleDeviceData* module, bool fake)
    : CImageSensorFamily(chip, name, parent, bus, module, fake), link_(link) {
    // ModeList keeps this many rows free at the end of a frame when it places the second exposure.
    integrationMargin_ = 14;
    syncDelay_ = 40;
    // There is no picture to offer until ImageStreamSet has taken its size from a mode. Streams 1
    // and 2 are the thumbnails, sized by ThumbnailSet.
    streamInfo_[DATA_IMAGE].available = false;
    streamInfo_[1].tag = 11;
    streamInfo_[2].tag = 15;
}

int CImageSensorLinked::DbgLevelSet(int level) {
    switch (level) {
    case 102:
    case 103:
        break;
    case 104:
        FocusCalibrationDump();
        break;
    case 190:
    case 191:
        // Only the role is stored here; MultiDeviceSyncConfig is what writes it to the sensor.
        syncRole_ = level == 190 ? 1 : 0;
        Outputter()("%s: SyncMode %d\n", "DbgLevelSet", syncRole_);
        break;
    default:
        return CImageSensor::DbgLevelSet(level);
    }
    return debugLevel_;
}

int CImageSensorLinked::Reset() {
    // The link is shut down while the sensor still has its settings, before the reset. The access
    // sequence has to follow the reset, which returns the registers to their defaults.
    Send(link_off);
    Send({imx::software_reset(1), imx::pause(2), imx::software_reset(0), imx::pause(2)});
    Send(imx::access_sequence);
    return 0;
}

// --- modes ---------------------------------------------------------------------------------------

void CImageSensorLinked::ConfigUpdate(unsigned long number) {
    CImageSensorFamily::ConfigUpdate(number);
    // The rows chosen for the former mode mean nothing in the new one.
    window_ = noRows;
}

unsigned int CImageSensorLinked::BinningTypes(const sSensorModeConfig& mode) const {
    return imx::is_binned(mode) ? SENSOR_BINNING_AVERAGE | SENSOR_BINNING_SUM : 0;
}

imx::RegisterList CImageSensorLinked::CommonList(const sSensorRegCfgPtrs& sets) {
    imx::RegisterList list(sets.commonCount);
    // The pixel clock of mode 0 is the common one. ModeList relies on this and adds a clock only
    // for modes that differ from it.
    list.add(imx::access_sequence).add_pixel_clock(sets.table->modes[0].pixClk);
    return list;
}

// Builds the registers of one mode from the tables, without touching the sensor. If the caller
// passes a start script, it takes the place of the initial exposure and frame length; the rest of
// the list stays the same.
imx::RegisterList CImageSensorLinked::ModeList(const sSensorRegCfgPtrs& sets, unsigned int set,
                                               imx::Script start) const {
    const sSensorModeConfig& mode = sets.table->modes[set];
    // Used for modes without a readout row. The ends are inclusive, so a width of 4096 reads
    // columns 0 to 4095.
    const imx::Readout whole = {0, static_cast<std::uint16_t>(mode.width - 1), 0,
                                static_cast<std::uint16_t>(mode.height - 1)};
    const imx::Readout& readout =
        set < sets.table->readout.size() ? sets.table->readout[set] : whole;
    const bool binned = imx::is_binned(mode);
    // Where IsSifrOnGet gives 1, half the rows are put out: 3072 become 1536. With a margin of 14,
    // a frame of 3200 then has a lag of min(1600, 1650) = 1600, and one of 2000 a lag of min(1000,
    // 450) = 450. The frame comes from totalV_, not from the mode's table entry, so totalV_ must
    // be up to date before the list is built for loading.
    const unsigned int height = mode.height >> IsSifrOnGet(set);
    // Two modes may share a list, but not the length of their frames.
    const unsigned int frame = FrameLengthCode(totalV_);
    // The second exposure is read half a frame later, or as late as it still fits.
    const unsigned int lag = std::min(frame / 2, frame - height - integrationMargin_);
    const imx::Write own[] = {chip_.registers.exposure(imx::initial_exposure),
                              chip_.registers.frameLength(frame)};
    imx::RegisterList list(sets.modeCounts[set]);
    list.add(start.empty() ? own : start)
        .add({line_length(LineLengthCode(mode.lineLength)),
              x_start(readout.xStart),
              x_end(readout.xEnd),
              y_start(readout.yStart),
              y_end(readout.yEnd),
              scope_y_start(readout.yStart),
              scope_y_end(readout.yEnd),
              crop_x(readout.digScopeXStart),
              crop_y(readout.digScopeYStart),
              output_width(mode.width),
              output_height(height),
              second_frame_length(HasSecondExposure(set) ? lag & ~1u : 0),
              {0x0900, binned},
              {0x0901, binned ? 0x22 : 0x11}});
    if (mode.pixClk != sets.table->modes[0].pixClk) list.add_pixel_clock(mode.pixClk);
    return list;
}

// Finds what each mode would write to these registers by searching the lists, not by asking the
// sensor. The caller provides room for configTot_ * valuesOfMode values, laid out mode after mode
// in the order of the fields.
void CImageSensorLinked::GetRegisterValues(unsigned short* values) {
    constexpr imx::Field fields[valuesOfMode] = {
        crop_x, crop_y,       x_start,       x_end,         y_start,
        y_end,  output_width, output_height, scope_y_start, scope_y_end};
    // Stand for registers that no list writes: columns 0 to 0xFFF and rows 0 to 0xBFF, which match
    // an output of 0x1000 by 0xC00.
    constexpr std::uint16_t defaults[valuesOfMode] = {0,     0,      0,     0xFFF, 0,
                                                      0xBFF, 0x1000, 0xC00, 0,     0xBFF};
    // The search works on single bytes, so each field has two entries, high byte first. Entry 7 is
    // the low byte of x_end, at its address + 1, with 0xFF as default. The order must fit be16
    // below, which joins the pairs again.
    sRegSearchEntry search[2 * valuesOfMode];
    for (std::uint8_t i = 0; i < std::size(search); ++i)
        search[i] = {static_cast<std::uint16_t>(fields[i / 2].address + i % 2), i,
                     imx::word(0, defaults[i / 2]).byte(i % 2)};

    const sSensorRegCfgPtrs& sets = RegisterSets();
    const imx::RegisterList common = CommonList(sets);
    unsigned char inCommon[std::size(search)], found[std::size(search)];
    // Searched once for all modes. Each mode starts from a fresh copy of this result, so nothing
    // carries over from the mode before, and a mode without a list of its own reports the common
    // values.
    RegisterListSearch(search, std::size(search), common.pairs(), common.count(), inCommon, true);
    for (unsigned int set = 0; set < configTot_; ++set) {
        std::ranges::copy(inCommon, found);
        if (sets.has(set)) {
            const imx::RegisterList list = ModeList(sets, set);
            RegisterListSearch(search, std::size(search), list.pairs(), list.count(), found, false);
        }
        for (std::size_t i = 0; i < valuesOfMode; ++i)
            *values++ = imx::Nvm(found).be16(2 * i);
    }
}

void CImageSensorLinked::ReadBackListFill() {
    // Mode n begins at n * valuesOfMode.
    registerSettingsList_ = {configTot_ * valuesOfMode, "registerSettingsList != nullptr"};
    GetRegisterValues(registerSettingsList_.get());
}

// Takes the scanned rows from the sensor itself, and from the readout table if that fails. The
// table must have at least one row; the index is held within it, so a currentConfig_ below 0 falls
// on the first row.
int CImageSensorLinked::ModeReadBack() {
    secondFrameLength_ = Read(second_frame_length);
    const auto last = TryRead(y_end), first = TryRead(y_start);
    const bool read = first && last;
    // A fake sensor, or one that is silent, is taken to scan what it was told to.
    const imx::Readout& told = Modes().readout[std::min<std::size_t>(
        std::max<int>(currentConfig_, 0), Modes().readout.size() - 1)];
    // Rows that were read but are out of order are replaced as well, yet the result is still
    // SMB_OK: it tells only whether both registers could be read.
    scanned_ = read && *last > *first ? Rows{*first, *last} : Rows{told.yStart, told.yEnd};
    yScanSize_ = scanned_.count();
    return read ? SMB_OK : SMB_FAILED;
}

void CImageSensorLinked::ImageStreamSet() {
    sSensorStreamInfo& image = streamInfo_[DATA_IMAGE];
    image.available = true;
    image.width = Mode().width;
    image.height = Mode().height;
}

// The mode is 2 for the sensor that leads, 3 for one that follows and 0 for one on its own. Only
// the leader gets the delay; for the others it is cleared, so that none is left from an earlier
// role.
void CImageSensorLinked::MultiDeviceSyncConfig() {
    const bool leads = syncRole_ == 1;
    const int mode = leads ? 2 : IsFollower() ? 3 : 0;
    Queue({{0x0108, mode},
           {0x0109, leads},
           imx::triple(0x0151, leads ? syncDelay_ : 0),
           {0x4125, leads}});
    // A follower keeps what this register holds.
    if (!IsFollower()) Queue({{0x4126, leads ? 14 : 15}});
    // The empty script adds nothing; it sends all that was queued above in one go.
    IMX_MUST_SUCCEED(ASSERT, Burst({}));
}

// --- gains ---------------------------------------------------------------------------------------

void CImageSensorLinked::QueueAnalogGain(unsigned int code) {
    CImageSensorFamily::QueueAnalogGain(code);
    // The second exposure gets the same code in the same batch, so both change together once the
    // caller triggers.
    if (sifrOn_) Queue({second_analog_gain(code)});
}

/// 32 is 1.
unsigned int CImageSensorLinked::DigitalGainCode(uBTColorEntry16 gain) {
    // A gain of 256 gives 32, and from 2040 on the code stays at 255. Gains below 8 give 0.
    return std::min(gain >> 3, 255);
}

int CImageSensorLinked::DigitalGainUpdate(uBTColorEntry16 gain) {
    const unsigned int code = DigitalGainCode(gain);
    Queue({registers_.digitalGain(code)});
    // A code of 0 is not passed on to the second exposure, which then keeps its former gain.
    if (sifrOn_ && code != 0) Queue({second_digital_gain(code)});
    return Trigger(I2C_UPDATE_DIGITAL_GAIN);
}

/// The levels at which red and blue clip once they are balanced; the gains have 12 fraction bits.
void CImageSensorLinked::UpdateHdrWB(unsigned short first, unsigned short second) {
    if (!sifrOn_) return;
    const auto pedestal = static_cast<float>(Mode().blackLevel);
    const auto clip = [pedestal](float gain) {
        // The pedestal is not amplified, so it is taken off before the division and added again
        // after it. With a pedestal of 64 and a gain of 8192, which is 2, the level is 959 / 2 +
        // 0.5 + 64 = 544. Small gains could go beyond 16 bits, hence the saturation.
        return arch::saturate<std::uint16_t>((1023 - pedestal) * 4096 / gain + 0.5f + pedestal);
    };
    if (Burst({imx::word(0x01E0, clip(first)), imx::word(0x01E6, clip(second))}) != SMB_OK)
        PELLUM_ERROR(debugLevel_, "%s: WBClip update failred", NameGet());
}

// --- thumbnails ----------------------------------------------------------------------------------

void CImageSensorLinked::ThumbnailSet(unsigned long downsampleX, unsigned long downsampleY) {
    // The limits keep each factor within one byte, as the members and the packed register value
    // below need.
    PELLUM_CHECK(PRE, downsampleX <= 64 && downsampleX >= 8);
    PELLUM_CHECK(PRE, downsampleY <= 64 && downsampleY >= 8);
    downsampleX_ = static_cast<std::uint8_t>(downsampleX);
    downsampleY_ = static_cast<std::uint8_t>(downsampleY);
    // Both thumbnails have the same size. A mode of 4096 by 3072 with factors of 16 gives 128 by
    // 96 cells, or 98304 bytes.
    for (sSensorStreamInfo& stream : std::span(streamInfo_).subspan(1, 2)) {
        // In Bayer cells, of four values of two bytes.
        stream.width = Mode().width / downsampleX_ / 2;
        stream.height = Mode().height / downsampleY_ / 2;
        stream.size = stream.width * stream.height * 8;
    }
    // Horizontal factor in the high byte: 16 and 8 make 0x1008. Each of the two thumbnails has its
    // own register for it.
    const unsigned long factors = downsampleX << 8 | downsampleY;
    Queue({imx::word(0x01D1, factors), imx::word(0x01DD, factors)});
    IMX_MUST_SUCCEED(POST, Trigger(I2C_UPDATE_UNTIMED));
}

// Sizes are in Bayer cells, as in ThumbnailSet, but for the mode asked about and not the current
// one. Each output may be left out on its own. The stored factors are divisors and must not be 0.
void CImageSensorLinked::ThumbnailGet(unsigned int config, unsigned int* downsampleX,
                                      unsigned int* downsampleY, unsigned long* width,
                                      unsigned long* height) {
    if (downsampleX != nullptr) *downsampleX = downsampleX_;
    if (downsampleY != nullptr) *downsampleY = downsampleY_;
    if (width != nullptr) *width = ConfigGet(config)->width / downsampleX_ / 2;
    if (height != nullptr) *height = ConfigGet(config)->height / downsampleY_ / 2;
}

// Counts pixels, so the division by 2 is missing here. The vertical factor comes from DownsampleY
// for the given mode, which need not be the stored one.
void CImageSensorLinked::ThumbnailInPixelsGet(unsigned int config, unsigned int* downsampleX,
                                              unsigned int* downsampleY, unsigned long* width,
                                              unsigned long* height) {
    const sSensorModeConfig& mode = *ConfigGet(config);
    if (downsampleX != nullptr) *downsampleX = downsampleX_;
    if (downsampleY != nullptr) *downsampleY = DownsampleY(mode);
    // Unlike in ThumbnailGet, width and height come only as a pair: if either is left out, neither
    // is written.
    if (width == nullptr || height == nullptr) return;
    *width = mode.width / downsampleX_;
    *height = mode.height / DownsampleY(mode);
}

void CImageSensorLinked::ThumbnailEnable(eImageSensorDataType type, bool on) {
    PELLUM_CHECK(PRE, type < DATA_TOT);
    streamInfo_[type].available = on;
    // Types 1 and 2 have an enable register, at index 0 and 1. For other types only the flag
    // changes, though the trigger still sends whatever is waiting.
    if (type == 1 || type == 2) Queue({thumbnail_enable[type - 1](on)});
    IMX_MUST_SUCCEED(POST, Trigger(I2C_UPDATE_UNTIMED));
}

// --- flash and temperature -----------------------------------------------------------------------

void CImageSensorLinked::FlashHiPeriod1Line() {
    // One line in ticks of the input clock, rounded up. With totalH_ 5001, an input clock of 24
    // and a main clock of 800, that is 120024 / 800, so 151. The product is formed in 64 bits, as
    // it can exceed 32. A main clock of 0 gives a period of 0.
    const std::uint64_t ticks = std::uint64_t{totalH_} * inputClock_;
    Send({flash_line_period(mainClock_ != 0 ? (ticks + mainClock_ - 1) / mainClock_ : 0)});
}

unsigned int CImageSensorLinked::FlashLines() const {
    // A fifth is added to the frames the strobe stays high: 3000 rows make 3600 lines for each of
    // them.
    return arch::saturate<unsigned int>(totalV_ * 1.2 * CStrobeDriver::strobe_hi_period_frames);
}

int CImageSensorLinked::FlashOutRequest(bool on) {
    // Switching off stops the flash before its output is taken away, the reverse of the order
    // below.
    if (!on) return Burst({flash_enable(0), flash_trigger(0), flash_output(0)});
    // Period and width must be set before the flash is enabled, and the trigger comes last because
    // it acts on all the others. The line period written here replaces one set by
    // FlashHiPeriod1Line.
    return Burst({flash_line_period(0),
                  flash_width(FlashLines()),
                  flash_enable(1),
                  {0x034F, 1},
                  {0x0360, 1},
                  flash_output(1),
                  flash_trigger(1)});
}

float CImageSensorLinked::Celsius(unsigned int reading, double offset) {
    // A reading of 127 is 52.5 degrees plus the offset, and 254 is 105 plus the offset.
    return static_cast<float>(reading * 105 / 254.0 + offset);
}

void CImageSensorLinked::ReadBlackLevel(int* levels, int* second, bool total, bool colors,
                                        bool readSecond) {
    // Revision 1 keeps its black levels at other addresses than later ones.
    constexpr imx::BlackLevelRegisters es1 = {{0x0418}, {0x041C}},
                                       es1_second = {{0x0471, 3}, {0x0479, 3}};
    ReadLevels(esRevision_ == 1 ? es1 : black_level, levels, total, colors);
    // The second exposure is read as a whole or not at all. Even if it is not wanted, ReadLevels
    // clears five values, so the array must be there.
    ReadLevels(esRevision_ == 1 ? es1_second : second_black_level, second, readSecond, readSecond);
}

// --- test patterns -------------------------------------------------------------------------------

namespace {

// The gap from 1 to 4 belongs to the solid colours. The order matters: everything from pn31 on is
// a pattern of the link, and TestPatternSet tells them apart by comparing with pn31.
enum : unsigned { color_bars = 0, noise = 5, pn31 = 6, prbs7 = 7, d10_2 = 8 };
constexpr unsigned settling = 100; // ticks, for each step of a pattern on the link

// One list serves both ways, so that switching off reaches the same registers as switching on.
// 0xB93F gets 1 in either case.
constexpr std::array<imx::Write, 6> pn31_writes(bool on) {
    return {{{0xB910, on ? 2 : 0},
             {0xB911, on},
             {0xB913, on},
             {0xB93B, on},
             {0xB93F, 1},
             {0xB903, on}}};
}

} // namespace

// The testPattern_ member remembers which pattern was chosen last, as those on the link need more
// than one register to be undone.
int CImageSensorLinked::TestPatternSet(unsigned int index, bool enable) {
    PELLUM_CHECK_TEXT(PRE, "index < numTestPatterns", index < numTestPatterns_);
    if (IsSimulated()) return 0; // there is no link that would have to settle
    if (!enable) {
        const int result = Send({imx::test_pattern(0)});
        // Patterns made by the sensor alone end with the write above; only those on the link go on
        // to LinkPatternStop.
        if (testPattern_ < pn31) return result;
        // One that was taken at rest would be sent in place of the next stream's pictures.
        if (isStreaming_ || (testPattern_ == pn31 && TakesLongPatternAtRest())) LinkPatternStop();
        // Must follow LinkPatternStop, which looks at the old value to know what to undo.
        testPattern_ = index;
        return result;
    }
    // A pattern on the link has to be taken down before another is set up, with a pause between.
    // Choosing the same one again skips this and just repeats its writes.
    if (testPattern_ >= pn31 && index != testPattern_) {
        TestPatternSet(0, false);
        Send({imx::pause(60)});
    }
    testPattern_ = index;
    switch (index) {
    case color_bars:
        return Send({imx::test_pattern(2)});
    case noise:
        return Send({imx::test_pattern(0x100)});
    case pn31:
        // If the pattern cannot be taken now, nothing is written and the result is still 0.
        return LongPatternPrepare() ? Send(pn31_writes(true)) : 0;
    case prbs7:
    case d10_2:
        LinkPatternStart(index == prbs7 ? "PRBS7" : "D10.2", index == prbs7);
        return 0;
    default:
        return SolidPatternSet(index);
    }
}

void CImageSensorLinked::LinkPatternStart(const char* name, bool pseudoRandom) {
    // The pattern replaces the data of a running stream, so without one the registers are left
    // alone.
    if (!isStreaming_) {
        CLogger::Print("%s Test Pattern not available unless streaming started.\n", name);
        return;
    }
    CLogger::Print("%s selected. Issue propertywrite (ch) 0x500 0\n", name);
    if (pseudoRandom) PseudoRandomPatternPrepare();
    Send({alpm_enable(0), link_update(1), imx::test_pattern(0x100), {0xA594, 1}, {0xA707, 0}});
    // This register is needed only for links with more than two lanes.
    if (link_.lanes > 2) Send({{0xA717, 0}});
    Send({{0xA71F, 0}, {0xA0E2, 7}, {0xA0E3, 0xE0}, {0xA509, pseudoRandom ? 0x0F : 0}});
    // The registers of the lanes are 0x10 apart, so lane 3 is at 0xA573. Every lane gets its
    // pattern first; the second loop, after 0xA703, then switches them on one by one, with time to
    // settle before each write.
    for (unsigned lane = 0; lane < link_.lanes; ++lane)
        Send({imx::pause(settling), {0xA543 + 0x10 * lane, pseudoRandom ? 6 : 1}});
    Send({imx::pause(settling), {0xA703, 0}});
    for (unsigned lane = 0; lane < link_.lanes; ++lane)
        Send({imx::pause(settling), {0xA544 + 0x10 * lane, 1}});
}

// Apart from pn31, this goes through the registers of LinkPatternStart in the same order and puts
// back their values for normal use. A write added there needs its counterpart here.
void CImageSensorLinked::LinkPatternStop() {
    if (testPattern_ == pn31) {
        CLogger::Print("PN31 deselected.\n");
        // The same wait as in LongPatternPrepare; at rest there is no stream to wait for.
        if (isStreaming_) Send({imx::pause(300)});
        Send(pn31_writes(false));
        return;
    }
    CLogger::Print("PRBS7/10.2 deselected.\n");
    Send({alpm_enable(1), link_update(1), imx::test_pattern(0), {0xA594, 0}, {0xA707, 0x0F}});
    if (link_.lanes > 2) Send({{0xA717, 0x0F}});
    Send({{0xA71F, 0x0F}, {0xA0E2, 0}, {0xA0E3, 0}, {0xA509, 0}});
    for (unsigned lane = 0; lane < link_.lanes; ++lane)
        Send({imx::pause(settling), {0xA543 + 0x10 * lane, 0}});
    Send({imx::pause(settling), {0xA703, 0x0F}});
    for (unsigned lane = 0; lane < link_.lanes; ++lane)
        Send({imx::pause(settling), {0xA544 + 0x10 * lane, 0}});
}

/// False: not now.
bool CImageSensorLinked::LongPatternPrepare() {
    // A sensor that takes the pattern at rest needs neither a stream nor the pause. Any other must
    // be streaming, and gets 300 ticks before the caller writes the registers.
    const bool atRest = TakesLongPatternAtRest();
    if (!isStreaming_ && !atRest) {
        CLogger::Print("PN31 Test Pattern not available unless streaming started.\n");
        return false;
    }
    CLogger::Print("PN31 selected.\n");
    if (!atRest) Send({imx::pause(300)});
    return true;
}
