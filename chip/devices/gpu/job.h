#pragma once
// What this GPU runs in place of shaders. A job is little enough to be checked, and it goes wrong
// visibly: a step that is done twice or not at all, or a page of geometry that is lost, changes the
// sum that it leaves.

#include <cstdint>

namespace chip {

enum class GpuDataMaster : std::uint8_t { vertex, pixel, compute };

/// In the GPU's memory; a register of its data master has the address.
struct GpuJob {
    static constexpr std::uint32_t hangs = ~0u; ///< a step that never ends

    std::uint32_t name = 0; ///< for whoever watches
    /// Microseconds until it begins. So long a stop leaves nothing to be saved.
    std::uint32_t delay = 0;
    std::uint32_t steps = 1;      ///< it can be stopped between two of them
    std::uint32_t step_time = 10; ///< in microseconds
    /// With every step vertex work fills a page of its parameter buffer with this, and other work
    /// adds it to the sum. A render ends with adding what the pages hold.
    std::uint32_t value = 0;
    std::uint32_t saved_steps = 0; ///< the GPU's own: where stopped compute work goes on
    std::uint64_t sum = 0;         ///< GPU address of 64 bits; vertex work has none
};
static_assert(sizeof(GpuJob) == 32);

// The registers with that address, among those whose values the firmware only passes on.
inline constexpr std::uint32_t gpu_vertex_job = 0x10148;
inline constexpr std::uint32_t gpu_pixel_job = 0x15020;
inline constexpr std::uint32_t gpu_compute_job = 0x14000;

} // namespace chip
