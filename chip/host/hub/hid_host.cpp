#include "chip/host/hub/hid_host.h"

#include "chip/devices/hub/light_sensor.h"

#include <algorithm>
#include <cstdio>

namespace chip::hub {

Response get_report(HubHost& hub, std::string_view service, std::uint8_t id) {
    Response response = hub.command(service, zeph::command::get_report, pack(id));
    if (!response.reply.empty()) response.reply.erase(response.reply.begin());
    return response;
}

std::string describe_input(const Report& report) {
    const std::string& name = report.service.name;
    const Bytes& payload = report.payload;
    const auto id = unpack<std::uint8_t>(payload);
    char line[100] = {};
    if (report.header.type != zeph::report::event) return {};
    if (const auto state = proximity_report<zeph::proximity::StateReport>(payload);
        state && name == "prox") {
        std::snprintf(line, sizeof line, "%s at %u mm, in mode %u", state->state ? "near" : "far",
                      state->distance, state->head.status & 0xff);
    } else if (name == "als" || name == "als2") {
        const auto light = unpack<zeph::light::Report>(payload);
        std::snprintf(line, sizeof line, "%.0f lux, colour %.0f, gain %u for %u us", light.lux,
                      light.colour_temperature, light.gain_factor, light.integration_time);
    } else if (name == "ttw" && payload.size() == sizeof(zeph::touch::GestureReport)) {
        const auto gesture = unpack<zeph::touch::GestureReport>(payload);
        std::snprintf(line, sizeof line, "%s at %u, %u %s",
                      id == zeph::touch::tap_report ? "tap" : "gesture", gesture.x, gesture.y,
                      gesture.state ? "begins" : "ends");
    } else if (name == "prox" || name == "ttw" || name == "wireless_chrg") {
        std::snprintf(line, sizeof line, "report %#x of %zu bytes", id, payload.size());
    }
    return line;
}

void balance(zeph::proximity::CalibrationBlock& block) {
    for (const std::byte each : pack(block))
        block.balance -= static_cast<std::uint8_t>(each);
}

zeph::proximity::CalibrationBlock proximity_calibration(const ProximityFrontEnd& part, int level) {
    using Block = zeph::proximity::CalibrationBlock;
    constexpr double grey = 0.18;
    constexpr std::uint8_t gain_mask = 18;
    const auto target = [&](double millimetres) {
        const auto found = part.reading({millimetres / 1000, grey}, 0);
        return Block::Target{float(found.signal), float(found.distance), float(millimetres)};
    };
    const auto exposure = [&, weight = level == 1 ? part.weight(gain_mask) : 1](double lux) {
        const auto found = part.reading({0.03, grey}, lux);
        return Block::Exposure{float((found.signal + found.ambient) * weight),
                               float(found.signal * weight)};
    };

    Block block{.version = Block::levels[level - 1],
                .near_target = target(40),
                .far_target = target(100),
                .single_target = target(50),
                .dark_signal = target(50).signal,
                .reference_distance = 50,
                .scale_signal = target(50).signal,
                .dim = exposure(0),
                .bright = exposure(500'000),
                .reference_step = part.usual_delay_step,
                .gain_mask = gain_mask,
                .medium = exposure(250'000),
                .window = 2};
    block.gain_references.fill(1000);
    block.distance_references.fill(block.reference_distance - float{part.distance_offset});
    balance(block);
    return block;
}

zeph::light::CalibrationBlock light_calibration() {
    using namespace zeph::light;
    const auto fixed = [](double value) {
        return static_cast<std::int32_t>(value * CalibrationBlock::coefficient_one);
    };
    CalibrationBlock block{};
    block.lux_scale = CalibrationBlock::scale_one;
    block.long_interval = 500;
    block.short_interval = 200;
    block.wake_hint_interval = 100;
    block.long_gain = block.medium_gain = block.short_gain = gains - 1;
    block.channel_count = channels;
    block.lux_coefficients[green] = fixed(1 / LightSensor::sensitivity[green]);
    block.colour_slope = fixed(3000);
    block.colour_offset = fixed(1500);
    for (std::size_t channel = 0; channel < channels; ++channel)
        for (std::size_t gain = 1; gain < gains; ++gain)
            block.records[channel].steps[gain - 1] = 2 * CalibrationBlock::scale_one;
    return block;
}

} // namespace chip::hub
