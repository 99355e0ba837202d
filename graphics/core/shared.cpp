#include "graphics/core/shared.h"

#include "kernel/devices/timebase.h"

#include <algorithm>

namespace graphics {

wire::InitHeader kqoInitHeader;
wire::InitRecord* kqoInitRecord;
wire::FirmwareArea* kqoFirmwareArea;
wire::MapRequestRing* kqoMapRequestRing;
wire::FirmwareStatus* kqoFirmwareStatus;
wire::HostConfig kqoHostConfig;
wire::FirmwareOptions kqoOptions;

std::uint32_t kqoPowerState = power_state::off;
std::uint32_t kqoInterruptPowerState = power_state::off;
std::uint32_t kqoGPUEvents;

namespace {
std::uint64_t time_offset;
std::uint32_t shared_power_down; ///< as it was when the options were last copied
} // namespace

void copy_options() {
    kqoOptions = kqoFirmwareArea->options;
    shared_power_down = kqoOptions.power_down;
}
void refresh_options() {
    const std::uint32_t ordered = kqoOptions.power_down, before = shared_power_down;
    copy_options();
    if (shared_power_down == before) kqoOptions.power_down = ordered;
}

bool is_power_managed() {
    return kqoHostConfig.power_management_1 && kqoHostConfig.power_management_2;
}

std::uint32_t performance_state_count() {
    constexpr std::uint32_t least = 1, most = wire::performance_state_count - 1;
    return std::clamp<std::uint32_t>(kqoInitRecord->host_config->performance_states, least, most);
}

std::uint64_t firmware_time() {
    return KOR_DEV_CALL("graphics", kor_time::get_ticks, KOR_DEV_TIMEBASE) + time_offset;
}
std::uint64_t host_time(std::uint64_t ticks) { return ticks + time_offset; }
void reload_time_offset() { time_offset = kqoInitRecord->host_config->time_offset; }

} // namespace graphics
