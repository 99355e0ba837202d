#include "camera/test/histories/acts.h"

namespace camera::test {

namespace {

template <eCIspCmdID id>
void set(Device& it, std::uint16_t channel, auto value) {
    wire::RecordOf<id> record;
    record.value = static_cast<decltype(record.value)>(value);
    it.camera.ask<id>(channel, record);
}

constexpr sCIspRectNormalized somewhere(unsigned value) {
    return {std::uint16_t(100 * (value % 8)), std::uint16_t(100 * (value / 8 % 8)), 200, 200};
}

constexpr Act all_acts[] = {
    {"start",
     [](Device& it, std::uint16_t channel, unsigned value) {
         constexpr std::uint32_t of_wide[] = {0, 6, 8, 3};
         it.start(channel, channel == wide ? of_wide[value % 4] : 0, value / 4 % 2);
     }},
    {"pass", [](Device& it, std::uint16_t, unsigned value) { it.pass(20 + 10 * (value % 32)); }},
    {"end", [](Device& it, std::uint16_t channel, unsigned) { it.end(channel); }},
    {"rest", [](Device& it, std::uint16_t channel,
                unsigned value) { tell<CISP_CMD_CH_STANDBY>(it, channel, {.enter = value % 2}); }},
    {"burst",
     [](Device& it, std::uint16_t channel, unsigned value) {
         tell<CISP_CMD_CH_AE_BRACKETING_MODE_SET>(
             it, channel, {.mode = std::int16_t(value % 3), .galdrinMode = value / 3 % 2});
         tell<CISP_CMD_CH_AE_BRACKETING_PARAMS_SET>(it, channel,
                                                    {.count = 3, .values = {-256, 0, 256}});
     }},
    {"flash",
     [](Device& it, std::uint16_t channel, unsigned value) {
         tell<CISP_CMD_CH_AE_STROBE_PARAM_SET>(
             it, channel, {.delay = 40, .galdrinMode = value % 2, .maxLoad = 0x10000});
     }},
    {"still",
     [](Device& it, std::uint16_t channel, unsigned) {
         tell<CISP_CMD_CH_TIMEMACHINE_CAPTURE_NOW>(it, channel, {.retain = 1, .mode = 2});
     }},
    {"focus",
     [](Device& it, std::uint16_t channel, unsigned value) {
         tell<CISP_CMD_VEMRA_CH_AF_FOCUS_NOW>(it, channel,
                                              {.value = {.focusPixelsEnable = value % 2 != 0,
                                                         .lock = value / 2 % 2 != 0,
                                                         .time = 500,
                                                         .secFocus = value / 4 % 3,
                                                         .direction = 1}});
     }},
    {"torch", [](Device& it, std::uint16_t channel,
                 unsigned value) { set<CISP_CMD_CH_LED_TORCH_ON>(it, channel, value % 100); }},
    {"light",
     [](Device& it, std::uint16_t, unsigned value) {
         constexpr double lux[] = {2, 100, 1000, 20'000};
         it.system.board.scene().light = {.lux = lux[value % 4],
                                          .kelvin = value / 4 % 2 ? 2800. : 6500.};
     }},
    {"subject",
     [](Device& it, std::uint16_t, unsigned value) {
         it.system.board.scene().surfaces = chip::subjects::wall(value % 2 ? 0.2f : 4);
     }},

    {"zoom",
     [](Device& it, std::uint16_t channel, unsigned value) {
         set<CISP_CMD_CH_ZOOM_FACTOR_SET>(it, channel, 0x400 + 0x100 * (value % 16));
     },
     true},
    {"meter",
     [](Device& it, std::uint16_t channel, unsigned value) {
         tell<CISP_CMD_VEMRA_CH_AE_WINDOW_PARAM_SET>(it, channel, {.window = somewhere(value)});
     },
     true},
    {"tap",
     [](Device& it, std::uint16_t channel, unsigned value) {
         tell<CISP_CMD_VEMRA_CH_AF_WINDOW_PARAM_SET>(it, channel, {.window = somewhere(value)});
     },
     true},
    {"hold",
     [](Device& it, std::uint16_t channel, unsigned) {
         tell<CISP_CMD_CH_AE_UPDATE_SUSPEND>(it, channel);
     },
     true},
    {"bias",
     [](Device& it, std::uint16_t channel, unsigned value) {
         tell<CISP_CMD_CH_AE_BIAS_EXPOSURE_SET>(it, channel,
                                                {.bias = std::uint16_t(128 << value % 3)});
     },
     true},
    {"rate",
     [](Device& it, std::uint16_t channel, unsigned value) {
         set<CISP_CMD_CH_AE_FRAME_RATE_MAX_SET>(it, channel, (10 + value % 20) << 8);
     },
     true},
    {"stabilise",
     [](Device& it, std::uint16_t channel, unsigned value) {
         set<CISP_CMD_CH_OIS_RUN_MODE_SET>(it, channel, value % LC_OIS_MODE_TOT);
     },
     true},
    {"faces",
     [](Device& it, std::uint16_t channel, unsigned) {
         set<CISP_CMD_CH_FACE_DETECTION_ENABLE>(it, channel, 1);
         tell<CISP_CMD_CH_FACE_DETECTION_START>(it, channel);
     },
     true},
};

} // namespace

std::span<const Act> acts() { return all_acts; }

Step step(std::string_view act, std::uint16_t camera, unsigned value) {
    const auto it = std::ranges::find(all_acts, act, &Act::name);
    if (it == std::end(all_acts)) throw std::invalid_argument("no act " + std::string(act));
    return {it, camera, value};
}

} // namespace camera::test
