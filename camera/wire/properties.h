#pragma once
// Properties: words that the host's tools reach by number. Who keeps which is in
// camera/controller/Fiske/properties.cpp. He has a table:
//
//     constexpr camera::Property<Lamp> properties[] = {
//         {0x0711, dim, brightness_of},
//         camera::property_word<&Lamp::colour>(0x0712, "The colour is %d\n"),
//     };
//
// and decides what becomes of a number that isn't there. Mostly nothing: set files name those of
// other generations, too.

#include "pellum/objects/CLogger.h"

#include <algorithm>
#include <cstdint>
#include <iterator>
#include <type_traits>

namespace camera {

template <typename Keeper>
struct Property {
    std::uint32_t id;
    void (*write)(Keeper& keeper, std::uint32_t value);    ///< null: it can't be written
    std::uint32_t (*read)(const Keeper& keeper) = nullptr; ///< null: it can't be read
    const char* text = nullptr; ///< for the console, with the new value; needs `read`
};

/// A member as it is.
template <auto member>
constexpr auto property_word(std::uint32_t id, const char* text = nullptr) {
    return []<typename K, typename Value>(Value K::*, std::uint32_t its_id, const char* its_text) {
        return Property<K>{
            its_id,
            [](K& keeper, std::uint32_t value) { keeper.*member = static_cast<Value>(value); },
            [](const K& keeper) { return static_cast<std::uint32_t>(keeper.*member); }, its_text};
    }(member, id, text);
}

/// Null: there is none of that number.
template <typename Keeper, std::size_t count>
const Property<Keeper>* find_property(const Property<Keeper> (&rows)[count], std::uint32_t id) {
    const auto* const row = std::ranges::find(rows, id, &Property<Keeper>::id);
    return row != std::end(rows) ? row : nullptr;
}

/// False: there is none of that number that can be written.
template <typename Keeper, std::size_t count>
bool write_property(const Property<Keeper> (&rows)[count], std::type_identity_t<Keeper>& keeper,
                    std::uint32_t id, std::uint32_t value) {
    const Property<Keeper>* const row = find_property(rows, id);
    if (row == nullptr || row->write == nullptr) return false;
    row->write(keeper, value);
    if (row->text != nullptr) CLogger::Print(row->text, row->read(keeper));
    return true;
}

/// False: there is none that can be read, and `value` stays.
template <typename Keeper, std::size_t count>
bool read_property(const Property<Keeper> (&rows)[count],
                   const std::type_identity_t<Keeper>& keeper, std::uint32_t id,
                   std::uint32_t& value) {
    const Property<Keeper>* const row = find_property(rows, id);
    if (row == nullptr || row->read == nullptr) return false;
    value = row->read(keeper);
    return true;
}

// The numbers by which the firmware itself sets properties, or that stand in two places.
namespace property {

// The controller's own.
inline constexpr std::uint32_t streaming_mode = 0x0001;
inline constexpr std::uint32_t statistics_decimation = 0x0004;
inline constexpr std::uint32_t side_by_side = 0x1100;
inline constexpr std::uint32_t raw_compression = 0x1101;
inline constexpr std::uint32_t pyramid = 0x1419;
inline constexpr std::uint32_t test_conditions = 0x6400; ///< and the 255 that follow

// What a panorama holds: its tone mapping, and the pipeline.
inline constexpr std::uint32_t panorama_tones = 0x0203;
inline constexpr std::uint32_t panorama_pipeline = 0x140E;

// The capture filter's.
inline constexpr std::uint32_t metadata_section = 0x0502; ///< writing a section's number toggles it
inline constexpr std::uint32_t statistics_on = 0x0507;
inline constexpr std::uint32_t sensor_interface = 0x0508;
inline constexpr std::uint32_t frame_skipping = 0x0509;
inline constexpr std::uint32_t metadata_reset = 0x050E;
inline constexpr std::uint32_t full_resolution = 0x0532;
inline constexpr std::uint32_t sync = 0x0533;           ///< 2: alone; 3: in step with its partner
inline constexpr std::uint32_t exposure_ratio = 0x0534; ///< of the slave to its master, by 256
inline constexpr std::uint32_t clock_master = 0x0535;   ///< masters are named by their channels
inline constexpr std::uint32_t preview_master = 0x0536;
inline constexpr std::uint32_t exposure_time_ratio = 0x0538;
inline constexpr std::uint32_t follower_gain_cap = 0x053A;
inline constexpr std::uint32_t follower_longest_exposure = 0x053B; ///< in microseconds
inline constexpr std::uint32_t gain_priority = 0x053D; ///< a longer exposure rather than gain
inline constexpr std::uint32_t sensor_sync = 0x0540;
inline constexpr std::uint32_t wake_up = 0x0541;
inline constexpr std::uint32_t statistics_master = 0x0545; ///< whose frames are measured
inline constexpr std::uint32_t flash_unmeasured = 0x0546; ///< exposure or white balance has stopped
inline constexpr std::uint32_t flash_in_progress = 0x0547;
inline constexpr std::uint32_t sifr_mode = 0x0571;
inline constexpr std::uint32_t replay_rate = 0x0573;
inline constexpr std::uint32_t projector_control = 0x05A2;
inline constexpr std::uint32_t captured_cameras = 0x05A6; ///< whose photographs belong together

// The lens controller's.
inline constexpr std::uint32_t still_mode = 0x0522; ///< for the stabiliser
inline constexpr std::uint32_t stabiliser_settling = 0x0523;
inline constexpr std::uint32_t stabiliser_controller = 0x052B;
inline constexpr std::uint32_t focus_monitor_texts = 0x0556;
inline constexpr std::uint32_t focus_controller = 0x055B;
inline constexpr std::uint32_t focus_calibration_texts = 0x055F;
inline constexpr std::uint32_t focus_mode_switch = 0x0560;
inline constexpr std::uint32_t focus_mode_texts = 0x0562;
inline constexpr std::uint32_t log_counters = 0x0566; ///< and the three that follow
inline constexpr std::uint32_t lens_script = 0x0730;

// The focus filter's.
inline constexpr std::uint32_t focus_hold = 0x0712;    ///< all lenses rest for a burst; 0 ends that
inline constexpr std::uint32_t burst_hold = 0x074B;    ///< the same, of one camera's burst
inline constexpr std::uint32_t lit_by_torch = 0x074C;  ///< until the camera's stream has ended
inline constexpr std::uint32_t flash_hold = 0x0736;    ///< all lenses rest for a flash
inline constexpr std::uint32_t single_search = 0x0737; ///< one has been asked for
inline constexpr std::uint32_t reference_scan = 0x074A;

// Algorithm control's.
inline constexpr std::uint32_t stabilisation = 0x0802;
inline constexpr std::uint32_t reprocess_as_still = 0x1417;

// Depth's, and the detectors'.
inline constexpr std::uint32_t depth_retry = 0x401B;
inline constexpr std::uint32_t face_flow = 0x180C; ///< what the face identification does
inline constexpr std::uint32_t face_flow_end = 0x180D;
inline constexpr std::uint32_t attention = 0x1909;
inline constexpr std::uint32_t attention_retry = 0x190A;
inline constexpr std::uint32_t attention_flow = 0x190C;
inline constexpr std::uint32_t attention_flow_end = 0x190D;
inline constexpr std::uint32_t scene_attributes_test = 0x1B08; ///< takes them from the next one
inline constexpr std::uint32_t scene_attributes = 0x1B14;

} // namespace property
} // namespace camera
