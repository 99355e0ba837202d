// Numbered settings that the host and the controller itself reach by one pair of commands. So far:
// the controller's own, and the capture filter's.

#include "camera/common/controller/properties.h"
#include "camera/bases/CICBase.h"
#include "camera/common/controller/base/CDSControllerBase.h"
#include "camera/filters/AlgoControl/CAlgoControl.h"

#include <algorithm>

namespace property = camera::property;

namespace {

struct PropertyRange {
    std::uint32_t first, last = first;
};

bool is_among(std::span<const PropertyRange> ranges, std::uint32_t id) {
    return std::ranges::any_of(ranges, [id](auto& it) { return id >= it.first && id <= it.last; });
}

// clang-format off
constexpr PropertyRange capture_writes[] = {
    {0x0500, 0x0504}, {0x0507}, {0x0509, 0x050A}, {0x050C, 0x050E}, {0x0510, 0x0516}, {0x0521},
    {0x0528}, {0x0530}, {0x0532, 0x0544}, {0x0551, 0x0553}, {0x0558, 0x0559}, {0x0570, 0x0573},
    {0x0580}, {0x0599}, {0x05A0, 0x05A4}, {0x05B0}, {0x05C0}, {0x05D0, 0x05D7}, {0x070F},
    {0x071A, 0x071D}, {0x0731}, {0x0735}, {0x0E00}, {0x3000}, {0x3101, 0x3108},
};
constexpr PropertyRange capture_reads[] = {
    {0x0500}, {0x0502, 0x0504}, {0x0507, 0x0509}, {0x050E}, {0x0510, 0x0516}, {0x0521}, {0x0530},
    {0x0535, 0x0537}, {0x0539, 0x053D}, {0x0540}, {0x0551, 0x0552}, {0x0570, 0x0573}, {0x0599},
    {0x05A0, 0x05A4}, {0x05B0}, {0x05C0}, {0x05D0, 0x05D7}, {0x0731},
};
// clang-format on

bool is_streaming_mode(std::uint32_t value) {
    const std::uint32_t mode = value & 0xF;
    return value == camera::no_override || mode == camera::on_the_fly ||
           mode == camera::through_memory || mode == camera::memory_to_memory;
}

} // namespace

int CDSControllerBase::PropertyWrite(std::size_t ch, std::uint32_t id, std::uint32_t value) {
    Channel& chDescr = channelInfo[ch];
    switch (id) {
    case property::streaming_mode:
        if (!is_streaming_mode(value)) return Refuse(chDescr, "no such streaming mode");
        chDescr.forcedStreamingMode = value;
        return 0;
    case property::statistics_decimation:
        chDescr.statDecimation = value;
        return 0;
    case property::side_by_side:
        chDescr.sbsEnable = static_cast<std::uint8_t>(value);
        return 0;
    case property::raw_compression:
        chDescr.sifDmaCompressOverride = static_cast<std::uint8_t>(value);
        return 0;
    case property::pyramid:
        PELLUM_MESSAGE(debugLevel_, "Auxscl_Pyr_Enable %d", value);
        chDescr.bAuxSclPyrEn = value != 0;
        chDescr.auxSclPyrParam0 = value != 0;
        chDescr.auxSclPyrParam1 = value != 0 ? 4 : 0;
        hAlgoControl->AuxSclPyrConfig(ch, value != 0, value != 0, chDescr.auxSclPyrParam1);
        return 0;
    case property::wait_for_devices:
        chDescr.hIC->WaitDeviceReady(ch, CIC_DEVICE_SENSOR);
        return 0;
    }
    if (is_among(capture_writes, id)) return chDescr.hIC->PropertyWrite(ch, id, value);
    Print("[%s] CH = 0x%x Unsupported property [0x%x]\n", NameGet(), static_cast<unsigned>(ch), id);
    return 0;
}

int CDSControllerBase::PropertyRead(std::size_t ch, std::uint32_t id, std::uint32_t* value) {
    const Channel& chDescr = channelInfo[ch];
    if (id == property::streaming_mode)
        *value = chDescr.streamingMode;
    else if (id == property::statistics_decimation)
        *value = (chDescr.statDecimationH & 1u) | (chDescr.statDecimationV & 1u) << 1;
    else if (is_among(capture_reads, id))
        return chDescr.hIC->PropertyRead(ch, id, value);
    else
        Print("[%s] CH = 0x%x Unsupported property [0x%x]\n", NameGet(), static_cast<unsigned>(ch),
              id);
    return 0;
}
