#pragma once
// The OV7739's modes, its analogue gains, and the register lists that load a mode.

#include "camera/drivers/SENSOR/OV7739/clock_registers.h"
#include "camera/drivers/SENSOR/family/RegisterList.h"

namespace ov {

constexpr sSensorModeConfig mode(std::uint16_t id, std::uint16_t width, std::uint16_t height,
                                 imx::Timing timing, std::uint32_t list) {
    sSensorModeConfig it = {};
    it.sensorId = id;
    it.width = width;
    it.height = height;
    it.maxFps = timing.maxFps;
    it.minFps = timing.minFps;
    it.lineLength = timing.lineLength;
    it.frameLength = timing.frameLength;
    it.pixClk = timing.pixClk;
    it.index = list;
    it.rawFormat = FE_PIXEL_FORMAT_RAW10;
    return it;
}

// clang-format off
inline constexpr sSensorModeConfig OV7739_Configs[] = {
//                         fps             line  frame  clock        list
    mode(0x7739, 640, 480, {0x0200, 0x0100, 2046, 2969, 12'149'148}, 1),
    mode(0x7739, 656, 488, {0x1DF5, 0x0200,  788,  543, 12'825'000}, 0),
};
inline constexpr imx::Readout OV7739_Readout_Position[] = {{0, 639, 0, 479}, {0, 655, 0, 487}};

/// By code: 0 to 31, 48 to 63 and 112 to 127.
inline constexpr std::uint16_t gains[] = {
     256,  269,  292,  306,  324,  342,  361,  374,  393,  406,  425,  438,  457,  475,  493,  507,
     502,  538,  574,  610,  646,  682,  718,  745,  781,  808,  844,  871,  906,  942,  978, 1005,
    1041, 1097, 1190, 1246, 1339, 1395, 1469, 1525, 1599, 1674, 1748, 1804, 1878, 1953, 2027, 2064,
    2064, 2175, 2359, 2470, 2617, 2728, 2875, 3023, 3170, 3281, 3428, 3539, 3686, 3834, 3981, 4092,
};
// clang-format on
constexpr unsigned gain_code(std::size_t place) {
    return static_cast<unsigned>(place + (place < 32 ? 0 : place < 48 ? 16 : 64));
}

inline constexpr imx::Field model{0x300A, 2}, control{0x3008}, blocks{0x3000}, clocks{0x300E},
    lane{0x302E};
inline constexpr imx::Field virtual_channel{0x4805}, outputs_1{0x3017}, outputs_2{0x3018};
inline constexpr imx::Field line_length{0x380C, 2}, frame_length{0x380E, 2};
inline constexpr imx::Field longest_exposure{0x350C, 2};
inline constexpr unsigned reset = 0x82, sleep = 0x42, run = 0x02;

/// All that a mode's list says of its frames.
inline imx::RegisterList list_of(std::size_t count, imx::Script first, const sSensorModeConfig& it,
                                 imx::Script last) {
    imx::RegisterList list(count);
    list.add(first)
        .add({{ov_pixel_clock, it.pixClk, 4},
              line_length(it.lineLength),
              frame_length(it.frameLength),
              longest_exposure(it.frameLength)})
        .end_with(last);
    return list;
}

} // namespace ov
