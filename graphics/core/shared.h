#pragma once
// The records that the host has given, and what the firmware has copied out of them.

#include "graphics/wire/data_master.h"
#include "graphics/wire/firmware_area.h"
#include "graphics/wire/host_config.h"
#include "graphics/wire/init_record.h"
#include "graphics/wire/initialisation.h"
#include "graphics/wire/power_record.h"

namespace graphics {

extern wire::InitHeader kqoInitHeader; ///< a copy
extern wire::InitRecord* kqoInitRecord;
extern wire::FirmwareArea* kqoFirmwareArea;
extern wire::MapRequestRing* kqoMapRequestRing;
extern wire::FirmwareStatus* kqoFirmwareStatus;

/// As it was at the start. The host's own is kqoInitRecord->host_config.
extern wire::HostConfig kqoHostConfig;
/// As they were when the firmware last looked.
extern wire::FirmwareOptions kqoOptions;
void copy_options();
/// Whether an idle GPU may go off the host also says in its queue: its latest word counts.
void refresh_options();

inline wire::FirmwareStatus& firmware_status() { return *kqoFirmwareStatus; }
inline wire::PowerRecord& power_record() { return *kqoInitRecord->power; }
inline wire::VertexRecord& vertex_record() { return *kqoInitRecord->vertex; }
inline wire::PixelRecord& pixel_record() { return *kqoInitRecord->pixel; }
inline wire::ComputeRecord& compute_record() { return *kqoInitRecord->compute; }

inline bool has_failed() { return firmware_status().state == wire::FirmwareStatus::failed; }
bool is_power_managed();
/// Besides off: 1 to 15.
std::uint32_t performance_state_count();

/// As the host knows it: ticks of the timebase with the host's offset, 24 for each microsecond.
std::uint64_t firmware_time();
/// The same for a reading of the timebase that was taken earlier.
std::uint64_t host_time(std::uint64_t ticks);
/// The host may change the offset while the firmware sleeps.
void reload_time_offset();
inline constexpr std::uint64_t ticks_per_microsecond = 24;

/// How data masters are numbered almost everywhere.
enum class DataMaster : std::uint32_t { vertex, pixel, compute };
inline constexpr DataMaster all_data_masters[] = {DataMaster::vertex, DataMaster::pixel,
                                                  DataMaster::compute};
constexpr std::uint32_t index_of(DataMaster kind) { return static_cast<std::uint32_t>(kind); }
constexpr std::uint32_t slot_count(DataMaster kind) {
    constexpr std::uint32_t counts[] = {2, 3, 1};
    return counts[index_of(kind)];
}

/// The main thread's view of the GPU's power.
namespace power_state {
inline constexpr std::uint32_t on = 2;
inline constexpr std::uint32_t off = 4;
inline constexpr std::uint32_t draining = 8; ///< besides on
inline constexpr std::uint32_t going_off = 16;
} // namespace power_state
extern std::uint32_t kqoPowerState;
extern std::uint32_t kqoInterruptPowerState; ///< the interrupt thread's

/// Interrupts of the GPU that somebody still has to act on. The interrupt thread's.
extern std::uint32_t kqoGPUEvents;

} // namespace graphics
