// Probe, streaming, modes and exposure.

#include "camera/drivers/SENSOR/IMX303/CImageSensorIMX303.h"

#include <algorithm>

using namespace imx::linked;

namespace {

// lockedBits sets the same three bits in both nibbles. DisplayPort reports two lanes in one status
// byte, a nibble each, so 0x77 under the mask 0xFF asks for both lanes to be locked; a different
// lane count needs different bits.
constexpr Link imx303_link = {.aux = {0xB180, 15},
                              .rates = imx303::IMX303_ALPDP_Freq,
                              .highestLevel = 400,
                              .lanes = 2,
                              .lockedBits = 0x77,
                              .lockedMask = 0xFF,
                              .lockPolls = 102,
                              .passedCode = 2};

constexpr unsigned int shortest_sifr_s_frame = 6384; // lines, for both exposures

} // namespace

CImageSensor* CImageSensorIMX303::IsAttached(CSMBusController* bus, const char* name,
                                             CObject* parent, const sSensorModuleDeviceData* module,
                                             std::uint8_t, unsigned long) {
    // Unlike a masked comparison, this needs the full identity to match. The bus is read only if
    // the module data allows this chip.
    if (!imx::may_be(module, chip.id) || imx::chip_id(bus, chip.address) != chip.id) return nullptr;
    return imx::create<CImageSensorIMX303>(name, parent, bus, module, false);
}

CImageSensor* CImageSensorIMX303::IsFakeAttached(CSMBusController*, const char* name,
                                                 CObject* parent,
                                                 const sSensorModuleDeviceData* module,
                                                 std::uint8_t, unsigned long id) {
    // The caller's id must name this chip and the module must ask for a fake; otherwise nothing is
    // created. A fake gets the shared bus of fakes instead of the caller's, and its module
    // information is loaded before it is handed out.
    if (id != chip.id || !imx::fake_is_wanted(module, chip.id)) return nullptr;
    auto* const sensor =
        imx::create<CImageSensorIMX303>(name, parent, imx::bus_of_fakes(), module, true);
    sensor->ModuleInfoGet();
    return sensor;
}

CImageSensorIMX303::CImageSensorIMX303(const char* name, CObject* parent, CSMBusController* bus,
                                       const sSensorModuleDeviceData* module, bool fake,
                                       const imx::Chip* ownChip)
    : CImageSensorLinked(*ownChip, imx303_link, name, parent, bus, module, fake) {}

// --- streaming -----------------------------------------------------------------------------------

int CImageSensorIMX303::Standby(bool) {
    Send({{0xD540, 1}});
    Send(link_off);
    return 0;
}

int CImageSensorIMX303::StreamingStart() {
    // The remembered gains are dropped even for a follower, before the role is looked at.
    ForgetGains();
    return IsFollower()
               ? 0
               : CImageSensorFamily::StreamingStart(); // a follower is started by its leader
}

int CImageSensorIMX303::StreamingStart(unsigned int totalV, unsigned int exposure,
                                       unsigned int gain) {
    // Exposure comes first, then gain, then the stream. The first failure is returned as it is,
    // and the stream is not started.
    if (const int failure = ExposureWithTotalVUpdate(totalV, exposure)) return failure;
    if (const int failure = AnalogGainUpdate(static_cast<uBTColorEntry16>(gain))) return failure;
    return CImageSensorFamily::StreamingStart();
}

int CImageSensorIMX303::StreamingStop() {
    Standby(true);
    isStreaming_ = false;
    return 0;
}

// --- modes ---------------------------------------------------------------------------------------

int CImageSensorIMX303::ConfigSet(unsigned long number) {
    // The base class goes first, so that the mode is chosen before the steps below set up its
    // streams. Streams 1 and 2 are available only with a second exposure: configuration 4, or 7 on
    // anything but ES1.
    CImageSensorLinked::ConfigSet(number);
    ImageStreamSet();
    sifrOn_ = streamInfo_[1].available = streamInfo_[2].available = HasSecondExposure(number);
    ThumbnailSet(downsampleX_, downsampleY_);
    FlashHiPeriod1Line();
    MultiDeviceSyncConfig();
    return 0;
}

int CImageSensorIMX303::InitSettingsSet(unsigned int set) {
    const sSensorRegCfgPtrs& sets = RegisterSets();
    Reset();
    if (!IsES1()) UpdateLpdpOutPatch();
    Send(CommonList(sets));
    // The set number is checked against the table before it is used to look up a mode.
    PELLUM_CHECK_TEXT(ASSERT, "0", set < sets.table->modes.size());
    linkTiming_ = 0x0210;
    alpm_ = AllowsAlpm(set);
    // A set this revision lacks is replaced by set 1 instead of failing. Everything after this
    // point, the mode list and the thumbnail switch included, uses the replaced number.
    if (!sets.has(set)) {
        CLogger::Print("IMX%x SIFR-S mode not supported with ES1 Revision sensors\n", chip_.id);
        set = 1;
    }
    imx::RegisterList list = ModeList(sets, set);
    const bool thumbnails = HasSecondExposure(set);
    // The thumbnail switches are added after the mode's own registers, and are written as off too,
    // so an earlier mode cannot leave them on.
    Send(list.add({thumbnail_enable[0](thumbnails), thumbnail_enable[1](thumbnails)}));
    if (IsES1())
        Send(imx::RegisterList(imx303::es1_trailer_count)
                 .add(imx::access_sequence)
                 .add(imx::second_access_sequence));
    Send({link_rate(LinkRateCode(mipiFreqConfig_))});
    return ModeReadBack();
}

void CImageSensorIMX303::ReadOutSizeSet(bool custom, unsigned short, unsigned short,
                                        unsigned short yStart, unsigned short yEnd,
                                        bool shortPosition) {
    PELLUM_CHECK(PRE, yEnd > yStart);
    const sSensorModeConfig& mode = Mode();
    const Rows asked = {yStart, yEnd};
    // Asking for the window already in force costs no bus traffic, and binned modes ignore the
    // request altogether.
    if (asked == window_ || imx::is_binned(mode)) return;
    // Rows are inclusive at both ends, hence the 1 taken off: offset 0 and height 3072 give rows 0
    // to 3071.
    const Rows rows = custom ? asked : Rows{mode.yOffset, mode.yOffset + mode.height - 1u};
    const unsigned int yScanSize = yScanSize_, yReadOutSize = rows.count();
    PELLUM_CHECK(ASSERT, yScanSize >= yReadOutSize);
    // Treats the window as centred in the scan and finds where it ends. With 3072 rows scanned and
    // 2160 read, half of the 912 spare rows is 456, so lastSent is 2616 and the usual position is
    // 2713. The check above keeps the unsigned subtraction from wrapping.
    const unsigned int lastSent = yScanSize - (yScanSize - yReadOutSize) / 2;
    const unsigned int position = shortPosition     ? 2
                                  : mode.index == 7 ? lastSent + 113 + secondFrameLength_
                                                    : lastSent + 97;
    Queue({scope_y_start(rows.first), scope_y_end(rows.last), output_height(yReadOutSize),
           quiet_time(position)});
    IMX_MUST_SUCCEED(POST, Trigger(I2C_UPDATE_UNTIMED));
    // Remembered only after the trigger has succeeded, because the early return above trusts it.
    window_ = asked;
}

std::size_t CImageSensorIMX303::NonImageDataMaxSizeGet(unsigned int config) const {
    // The condition is the same as in HasSecondExposure, and the two must be kept in step. Other
    // configurations need no room.
    return config == 4 || (config == 7 && !IsES1()) ? 4 * ThumbnailPixels(*ConfigGet(config)) : 0;
}

// --- exposure ------------------------------------------------------------------------------------

unsigned int CImageSensorIMX303::FrameLengthCode(unsigned int totalV) const {
    // The floor applies to the length of both exposures together: 6000 becomes 6384, while 7000
    // stays.
    return IsSifrS() ? std::max(totalV, shortest_sifr_s_frame) : totalV;
}

unsigned short CImageSensorIMX303::FrameRateSet(unsigned short fps) {
    if (!IsSifrS()) return CImageSensorLinked::FrameRateSet(fps);
    PELLUM_CHECK(PRE, fps > 0);
    totalV_ = FrameLengthCode(totalV_);
    Send({registers_.frameLength(totalV_)});
    return std::clamp(fps, Mode().minFps, Mode().maxFps);
}

unsigned int CImageSensorIMX303::QueueExposure(unsigned int totalV, unsigned int exposure) {
    constexpr unsigned int longest_second = 408;
    const unsigned int lines = LinesOf(exposure, 2, static_cast<int>(totalV - integrationMargin_));
    // The register gets an even number of lines, but the method returns the count before that
    // rounding: 1001 is written as 1000 and returned as 1001.
    Queue({registers_.exposure(lines & ~1u)});
    if (!sifrOn_) return lines;
    const unsigned int ratio = hdrRatioRequested_;
    // The ratio is in units of unity, and the division rounds up. At a ratio of four, 1000 lines
    // give a second exposure of 250; 2000 lines would give 500, which is cut to 408.
    const unsigned int second = std::min((lines * unity + ratio - 1) / ratio, longest_second);
    // Worked out again from the lines actually used, since the cut changes it: 2000 over 408 is
    // about 4.9, not the 4 requested.
    hdrRatio_ = static_cast<std::uint16_t>(lines * unity / second);
    Queue({imx::word(0x0196, second)});
    return lines;
}

int CImageSensorIMX303::ExposureWithTotalVUpdate(unsigned int totalV, unsigned int exposure) {
    if (!IsSifrS()) return CImageSensorLinked::ExposureWithTotalVUpdate(totalV, exposure);
    // totalV is the length for one exposure, so it is doubled before the floor applies. A totalV
    // of 3000 gives 6000, raised to 6384, and each exposure is then limited by its half, 3192.
    const unsigned int both = FrameLengthCode(2 * totalV);
    QueueExposure(both / 2, exposure);
    Queue({registers_.frameLength(both)});
    const int result = Trigger(I2C_UPDATE_EXPOSURE_AND_FRAME_LENGTH);
    if (result == SMB_OK) totalV_ = totalV;
    return result;
}

unsigned int CImageSensorIMX303::SensorShutterValueQuery(unsigned int exposure) {
    const unsigned int step = currentConfig_ == 3 ? 4 : 2;
    // Rounds down to whole steps before converting lines to pixel clocks by the line length. With
    // 1003 lines, configuration 3 counts 1000 and the others 1002.
    return LinesOf(exposure, step, INT32_MAX) / step * step * totalH_;
}

// --- temperature ---------------------------------------------------------------------------------

float CImageSensorIMX303::SensorTemperatureReadGet() {
    if (!isStreaming_ && !temperatureForced_) return temperature_;
    // The reading belongs to a measurement started earlier; the write below starts the next one.
    // If the read fails, the last known temperature is returned.
    if (const auto reading = TryRead(temperature)) temperature_ = Celsius(*reading, -9);
    Send({temperature_start(1)});
    return temperature_;
}
