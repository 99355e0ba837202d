#include "camera/test/histories/acts.h"

namespace camera::test {

namespace {

/// How the module is built, driven and linked, and the frequencies that leave the radio alone: the
/// host tells these once.
constexpr eCIspCmdID kept[] = {CISP_CMD_CH_CAMERA_MIPI_FREQ_SELECT,
                               CISP_CMD_CH_CAMERA_PIX_FREQ_SELECT,
                               CISP_CMD_CH_CAMERA_CHARGEPUMP_FREQ_SELECT,
                               CISP_CMD_CH_AF_SOFTLANDING_SET,
                               CISP_CMD_CH_FOCUS_STEP_SIZE_SET,
                               CISP_CMD_CH_CAMERA_APS_CLAMPING_MODE_SET,
                               CISP_CMD_CH_LPDP_EQUALIZTION};

/// Numbers that mean something in many records, in an order that `value` decides.
void send(Device& it, const wire::CommandRow& row, std::uint16_t channel, unsigned value) {
    constexpr std::uint32_t words[] = {1, 0, 2, 3, 0x100, 0x400, 640, 480};
    std::vector<std::uint32_t> record(row.size / 4 + 1);
    for (std::size_t i = 0; i < record.size(); ++i)
        record[i] = words[(value + (value / 8 % 8) * i) % std::size(words)];
    record[0] = 0, record[1] = row.id, record[2] = channel;
    it.camera.ask(std::as_writable_bytes(std::span(record)).first(row.size));
}

constexpr std::size_t prefix = sizeof("CISP_CMD_") - 1;

template <std::size_t i>
constexpr Act act_of = {wire::commands[i].name + prefix,
                        [](Device& it, std::uint16_t channel, unsigned value) {
                            send(it, wire::commands[i], channel, value);
                        }};

} // namespace

bool is_setting(const wire::CommandRow& row) {
    return !row.is(wire::query) && !row.is(wire::system) &&
           (row.id < CISP_CMD_CH_START || row.id > CISP_CMD_CH_BUFFER_POOL_CONFIG_SET) &&
           std::ranges::count(kept, row.id) == 0;
}

std::span<const Act> settings() {
    static const std::vector<Act> acts = [] {
        std::vector<Act> all;
        [&]<std::size_t... i>(std::index_sequence<i...>) {
            ((is_setting(wire::commands[i]) ? all.push_back(act_of<i>) : void()), ...);
        }
        (std::make_index_sequence<std::size(wire::commands)>());
        return all;
    }();
    return acts;
}

} // namespace camera::test
