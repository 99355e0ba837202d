#include "camera/drivers/FOCUS/voice_coils.h"

namespace focus {

namespace {

using Coil = CAutoFocusVoiceCoil::Row;
using enum CAutoFocusVoiceCoil::Start;

constexpr std::uint16_t at_once = 1023; // as a ramp's step
constexpr std::uint32_t us = 1000, ms = 1000 * us;

constexpr Write ad5823_start[] = {byte(0x01, 0x01), word(0x02, 0x0274)};
constexpr Write dw9717a_start[] = {word(0x41C0)};
constexpr Write dw9718_start[] = {byte(0x00, 0x01),
                                  byte(0x00, 0x00).then_wait(1),
                                  byte(0x01, 0x31).then_wait(1),
                                  word(0x02, 0x0000),
                                  byte(0x04, 0x30),
                                  byte(0x05, 0x60)};
constexpr Write rohm64241_start[] = {word(0xCC3B).awaited(), word(0xD401).awaited(),
                                     word(0xDC02).awaited(), word(0xE421).awaited()};

using Gate = std::initializer_list<std::uint16_t>;
template <std::uint16_t... ids>
constexpr Gate admits = {ids...};

constexpr Calibration module_calibration = {5.44f, 100.0f / 1023, 2000, 100};

constexpr Chip an_ad5816(Gate gate, Calibration calibration = {}, bool limiting = false) {
    return {.driver = "CAutoFocusAD5816",
            .id = 0x5816,
            .address = 0x0E,
            .gate = gate,
            .question = {0x00, 1, 0x24},
            .max = 1023,
            .settlingTime = 30'000,
            .rampStepTime = 800 * us,
            .landing = {16'667, 170},
            .knowsOptics = true,
            .dacLimiting = limiting,
            .calibration = calibration};
}

constexpr Chip a_rohm64290(const char* driver, Gate gate, bool limiting) {
    return {.driver = driver,
            .id = 0x64290,
            .address = 0x0C,
            .gate = gate,
            .rampStep = 2,
            .rampTime = 33'333'000,
            .landing = {16'667, 170},
            .knowsOptics = true,
            .dacLimiting = limiting,
            .calibration = module_calibration};
}

} // namespace

// clang-format off
constinit const Coil ad5820 = {
    .chip = {.driver = "CAutoFocusAD5820", .id = 0x5820, .address = 0x0C, .gate = {3, any_chip}},
    .shift = 4, .undamped = 0x1, .strides = {{0, 0xF}},
    .park = word(0x8001), .parksAlways = true};

constinit const Coil ad5823 = {
    .chip = {.driver = "CAutoFocusAD5823", .id = 0x5823, .address = 0x0C, .gate = {4, any_chip},
             .question = {0x02, 1}, .settlingTime = 30'000, .rampStepTime = 800 * us},
    .reg = 0x04, .strides = {{0, 0x400}},
    .start = whenWoken, .startUp = ad5823_start, .resets = true,
    .park = word(0x04, 0), .down = {3, 0, 800 * us}, .up = {at_once, 0x400, 30 * ms}};

constinit const Coil dw9712 = {
    .chip = {.driver = "CAutoFocusDW9712", .id = 0x9712, .address = 0x0C, .gate = {1, any_chip},
             .rampStepTime = ms},
    .shift = 4, .strides = {{0, 5}, {128, 11}},
    .park = word(0x8000), .down = {2, 5, ms}, .up = {3, 5, ms}};

constinit const Coil dw9717a = {
    .chip = {.driver = "CAutoFocusDW9717A", .id = 0x9717A, .address = 0x0C, .gate = {5, any_chip}},
    .shift = 4, .strides = {{0, 0x4}},
    .startUp = dw9717a_start, .resets = true,
    .park = word(0x8000)};

constinit const Coil dw9718 = {
    .chip = {.driver = "CAutoFocusDW9718", .id = 0x9718, .address = 0x0C, .gate = {132, any_chip},
             .question = {no_register, 1}, .max = 1008, .settlingTime = 30'000,
             .rampStepTime = 800 * us},
    .reg = 0x02,
    .startUp = dw9718_start, .resets = true,
    .park = word(0x02, 0), .down = {3, 0, 800 * us}, .up = {at_once, 0, 30 * ms}};

constinit const Coil rohm64241 = {
    .chip = {.driver = "CAutoFocusROHM64241", .id = 0x64241, .address = 0x0C,
             .gate = {2, any_chip}, .rampStep = 2},
    .undamped = 0xC000, .strides = {{0, 0xC400}},
    .start = whenWoken, .startUp = rohm64241_start,
    .park = word(0x4000).awaited(), .parksForGood = true, .down = {2, 0xC000, ms}};

constinit const Coil rohm64742 = {
    .chip = {.driver = "CAutoFocusROHM64742", .id = 0x64742, .address = 0x0C,
             .gate = {6, any_chip}, .rampStep = 2, .rampStepTime = ms},
    .undamped = 0xC000, .strides = {{17, 0xC800, 0xCC1002}, {129, 0xC800, 0xCC0408}},
    .park = word(0x4000), .down = {2, 0xC000, ms}, .up = {3, 0xC000, ms}};

constinit const CAutoFocusGravity::Row
    ad5816 =           {an_ad5816(admits<0, 5, any_chip>)},
    ad5816_imx149 =    {an_ad5816(admits<0, 21, any_chip>, module_calibration, true)},
    ad5816_ov5690 =    {an_ad5816(admits<0, 37, any_chip>, module_calibration)},
    rohm64290_imx149 = {a_rohm64290("CAutoFocusROHM64290IMX149", admits<23>, true), true},
    rohm64290_ov5690 = {a_rohm64290("CAutoFocusROHM64290OV5690", admits<39>, false)};
// clang-format on

} // namespace focus
