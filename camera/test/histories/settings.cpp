#include "camera/test/histories/acts.h"
#include "camera/test/histories/records.h"

namespace camera::test {

namespace {

/// The host tells these once.
constexpr eCIspCmdID kept[] = {
    // Frequencies that leave the radio alone, and how the module is linked.
    CISP_CMD_CH_CAMERA_MIPI_FREQ_SELECT,
    CISP_CMD_CH_CAMERA_PIX_FREQ_SELECT,
    CISP_CMD_CH_CAMERA_CHARGEPUMP_FREQ_SELECT,
    CISP_CMD_CH_LPDP_EQUALIZTION,
    // How the lens moves.
    CISP_CMD_CH_AF_SOFTLANDING_SET,
    CISP_CMD_CH_FOCUS_STEP_SIZE_SET,
    CISP_CMD_CH_CAMERA_APS_CLAMPING_MODE_SET,
    // What the factory has measured, and the sensor's noise.
    CISP_CMD_CH_SYSCFG_KEY_SET,
    CISP_CMD_VEMRA_CH_SENSOR_NOISE_MODEL_SET,
    CISP_CMD_CH_ISO_PARAMS_SET,
    // The light's colour, and what tools force upon a sensor and a flash.
    CISP_CMD_CH_LED_TORCH_COLOR_MODE_SET,
    CISP_CMD_CH_SENSOR_CUSTOM_SETTING_CONFIG,
    CISP_CMD_CH_LED_TOTAL_STROBE_OVERRIDE_SET,
    // How much the LEDs may draw, and whether the lens's voltage follows its coils.
    CISP_CMD_CH_LED_PREFLASH_MAX_CURR_SET,
    CISP_CMD_CH_LED_MAINFLASH_MAX_CURR_SET,
    CISP_CMD_CH_LED_TORCH_MAX_CURR_SET,
    CISP_CMD_CH_LED_FLASHLIGHT_MAX_CURR_SET,
    CISP_CMD_CH_LC_DYNAMIC_VOLTAGE_ENABLE,
    CISP_CMD_CH_LC_DYNAMIC_VOLTAGE_MARGIN_SET,
    // Where focus and exposure measure, and by which table.
    CISP_CMD_VEMRA_CH_AE_WINDOW_PARAM_SET,
    CISP_CMD_VEMRA_CH_AF_WINDOW_PARAM_SET,
    CISP_CMD_VEMRA_CH_AF_WINDOW_WEIGHT_SET,
    CISP_CMD_CH_AE_INTEGRATION_TABLE_SET,
    // Whether both rear cameras focus.
    CISP_CMD_CH_MULTI_BIT_ENABLE_SET,
    // How frames are taken, which buffers come back, and how small odometry's pictures are.
    CISP_CMD_CH_DSC_STREAMING_MODE_SET,
    CISP_CMD_CH_SBS_ENABLE,
    CISP_CMD_CH_BUFFER_RECYCLE_MODE_SET,
    CISP_CMD_CH_VIO_DOWN_SCALE_FACTOR_SET,
    // Any of these.
    CISP_CMD_CH_PROPERTY_WRITE,
};

/// They hold for all cameras, whichever is named.
constexpr eCIspCmdID shared[] = {CISP_CMD_CH_TIMEMACHINE_SUSPEND_QUEUE};

/// Another number in one field of what it is now; else some in all of them.
void change(Device& it, const wire::CommandRow& row, std::uint16_t channel, unsigned value) {
    constexpr std::uint32_t words[] = {1, 0, 2, 3, 0x100, 0x400, 640, 480};
    Record record(row.size / 4 + 1);
    if (question_for(row) != nullptr) {
        const auto now = as_it_is(it, row, channel);
        if (!now) return;
        record = *now;
        std::uint32_t& word = record[head + value / 4 % (row.size / 4 - head)];
        const std::uint32_t others[] = {word + 1, word / 2, word * 2, word == 0};
        word = others[value % 4];
    } else {
        for (std::size_t i = head; i < record.size(); ++i)
            record[i] = words[(value + (value / 8 % 8) * i) % std::size(words)];
    }
    ask(it, row, channel, record);
}

template <std::size_t i>
Act act_of() {
    constexpr std::size_t prefix = sizeof("CISP_CMD_") - 1;
    constexpr const wire::CommandRow& row = wire::commands[i];
    if (const Send send = sender_of_table(row.id)) return {row.name + prefix, send};
    const auto undo = [](Device& it, std::uint16_t channel) { set_back(it, row, channel); };
    return {
        row.name + prefix,
        [](Device& it, std::uint16_t channel, unsigned value) { change(it, row, channel, value); },
        question_for(row) != nullptr ? +undo : nullptr};
}

} // namespace

bool is_setting(const wire::CommandRow& row) {
    return !row.is(wire::query) && !row.is(wire::system) &&
           (row.id < CISP_CMD_CH_START || row.id > CISP_CMD_CH_BUFFER_POOL_CONFIG_SET) &&
           std::ranges::count(kept, row.id) == 0;
}

std::span<const Act> settings() {
    static const std::vector<Act> acts = [] {
        std::vector<Act> all;
        const auto add = [&](const wire::CommandRow& row, const Act& act) {
            if (is_setting(row) && std::ranges::count(shared, row.id) == 0) all.push_back(act);
        };
        [&]<std::size_t... i>(std::index_sequence<i...>) {
            (add(wire::commands[i], act_of<i>()), ...);
        }
        (std::make_index_sequence<std::size(wire::commands)>());
        return all;
    }();
    return acts;
}

} // namespace camera::test
