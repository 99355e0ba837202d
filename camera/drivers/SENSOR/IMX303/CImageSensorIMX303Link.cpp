// The link: training, its rate and its output level.

#include "camera/drivers/SENSOR/IMX303/CImageSensorIMX303.h"

#include "camera/records/channels.h"

#include <algorithm>
#include <cmath>

using namespace imx::linked;

int CImageSensorIMX303::LPDPAuxWrite(unsigned int address, unsigned char length,
                                     const unsigned char* data) {
    const imx::AuxResult result = AuxWrite(link_.aux, address, {data, length});
    if (result.outcome == imx::AuxResult::refused)
        CLogger::Print("CImageSensorIMX303::LPDPAuxWrite: AUX read starting at dpcd address 0x%05x "
                       "failed,  status (0x6184-0x6186) --- 0x%02x, 0x%02x, 0x%02x.\n",
                       address, result.status[0], result.status[1], result.status[2]);
    return AuxReport(result, "write");
}

/// The receiver is told which of the link's time slots carry the picture and which the thumbnails.
void CImageSensorIMX303::ThumbnailStreamsAllocate() {
    constexpr unsigned multi_stream = 0x111, payload = 0x1C0, payload_update = 0x2C0,
                       payload_table = 0x2C1;
    constexpr unsigned char streams[][3] = {{1, 1, 58}, {2, 59, 5}}; // number, first slot, slots
    constexpr unsigned char on = 1;
    Send({{0xB000, 1}});
    if (!Poll({0xB188})) AuxReport({imx::AuxResult::stuck}, "write");
    for (const auto& stream : streams) {
        LPDPAuxWrite(payload, sizeof(stream), stream);
        LPDPAuxWrite(payload_update, 1, &on);
        unsigned char slots[4] = {};
        LPDPAuxRead(payload_table, sizeof(slots), slots);
        PELLUM_MESSAGE(debugLevel_, "DPCD 0x%x: 0x%02x 0x%02x 0x%02x\n\n ", payload_table, slots[0],
                       slots[1], slots[2]);
    }
    LPDPAuxWrite(multi_stream, 1, &on);
    Send({{0x0111, 1}, {0x0540, 1}, {0x0580, 2}, {0x0598, 3}});
    if (IsES1()) Send({{0x05AF, 11}});
}

int CImageSensorIMX303::FullLinkTraining() {
    const bool twoStreams = currentConfig_ == 4;
    if (twoStreams) ThumbnailStreamsAllocate();
    Send({lane_setting(twoStreams ? 0x02 : 0x82), {0xD540, 0}});
    LinkTrain(0x11);
    return 0;
}

/// The output level is set by a patch to the transmitter's own firmware.
void CImageSensorIMX303::UpdateLpdpOutPatch() {
    Send(imx::access_sequence);
    Send(imx::second_access_sequence);
    bool ready = false;
    for (int reads = 0; reads < 100 && !ready; ++reads) {
        ready = Read({0xAA33}) != 0;
        Send({imx::pause(10)});
    }
    if (!ready) CLogger::Print("TIMEOUT in FW Update ready!\n");

    const bool valid = hsOutputLevel_ >= 200 && hsOutputLevel_ <= link_.highestLevel;
    if (!valid)
        CLogger::Print("LPDP output swing voltage override voltage not valid: %d mV\n",
                       hsOutputLevel_);
    Send({{0xC000, 0x00},
          {0xC243, 0x05},
          {0xC243, 0x0C},
          {0xC201, 0x00},
          {0xC202, 0x1C},
          {0xC203, 0x1D},
          {0xC204, 0x1C},
          {0xC205, 0x10},
          {0xC206, 0x50},
          {0xC207, valid ? (hsOutputLevel_ - 200) / 25 << 4 : 0},
          {0xC243, 0x05},
          {0xC243, 0x09},
          {0xC000, 0x01}});
}

int CImageSensorIMX303::GetLPDPChannelAssignment(int channel) {
    const imx::Nvm nvm = Nvm();
    const unsigned version = nvm[2], build = nvm[4], config = nvm[5];
    const bool onlyChannel1 =
        version == 12 || (build == 80 && (config == 2 || config == 4 || config == 6 ||
                                          config == 8 || config == 144));
    const bool notChannel0 = version == 10 || (config == 0 && build == 0 && esRevision_ < 2);
    return channel != TELE_CAM_CH && (onlyChannel1 || (channel == WIDE_CAM_CH && notChannel0)) ? -1
                                                                                               : 2;
}

// --- the rate ------------------------------------------------------------------------------------

/// ES1 has one index only, and takes a rate in two steps.
int CImageSensorIMX303::LinkRateSet(unsigned long value) {
    if (value < mipiFreqConfigTot_) {
        if (value == mipiFreqConfig_ && linkRateOverride_ == 0) return 0;
        mipiFreqConfig_ = static_cast<std::uint16_t>(value);
        linkRateOverride_ = 0;
        if (!IsES1())
            return isStreaming_ ? Burst({link_rate(link_.rates[value]), link_update(1)}) : 0;
    } else {
        if (value < firstRateCode) return 1;
        PrintOverride(value);
        if (!IsES1()) return !isStreaming_ ? 0 : RateOverride(value) ? Burst({}) : 1;
        linkRateOverride_ = static_cast<std::uint16_t>(value);
    }
    linkTiming_ = !isStreaming_ ? 0x0200 : linkRateOverride_ != 0 ? 0x0202 : 0x0212;
    numAgileUpdates_ = isStreaming_ ? 2 : 0;
    return 0;
}

void CImageSensorIMX303::SensorAgileMipiTrigger() {
    if (numAgileUpdates_ == 0) return;
    const unsigned int code = LinkRateCode(mipiFreqConfig_);
    if (numAgileUpdates_-- == 2)
        Queue({link_rate(code)});
    else
        linkTiming_ = 0x0210;
    // The time that the link takes to wake, as an even number of lines.
    const double gigabits = 2 * std::max(code, 1u) / 10000.0;
    const auto microseconds = static_cast<float>(std::trunc(std::min(320 / gigabits + 62, 100.0)));
    const int lines = 2 * static_cast<int>(std::ceil(microseconds / microsecondPerHLine_ / 2));
    IMX_MUST_SUCCEED(ASSERT, Burst({{0x0551, linkTiming_ & 0xFF},
                                    {0x0567, linkTiming_ >> 8},
                                    {0x0564, 0x3E},
                                    imx::word(0x0554, 1000),
                                    imx::word(0x0556, 1000),
                                    {0x055C, lines},
                                    alpm_enable(alpm_),
                                    link_update(1)}));
}
