#pragma once
// What the image tells about itself before anybody runs it, at a fixed place in its first pages.

#include <cstddef>
#include <cstdint>

/// Texts end with a NUL. What follows in their last words may be anything.
struct sVersionRecord {
    static constexpr std::size_t offset = 0x4010; ///< in the image

    std::uint32_t ram_base;
    std::uint32_t ram_size;
    std::uint32_t shared_base; ///< the window in which memory can be shared with the host
    std::uint32_t shared_size;
    char disclaimer[48];
    char application[16];
    char compile_mode[16];
    char link_date[12]; ///< month, day, year
    char link_time[20];
    char device[16];
    char release[16];
    char repository_names[32]; ///< one behind the other, up to an empty one
    char repository_versions[16];
    char toolchain_name[16];
    char toolchain_version[16];
    char toolchain_type[16];
    std::uint32_t extra_heap_size_min; ///< the least that the host must grant
    std::uint32_t unused;
};
static_assert(sizeof(sVersionRecord) == 264);
static_assert(offsetof(sVersionRecord, application) == 0x4050 - 0x4010);
static_assert(offsetof(sVersionRecord, device) == 0x4090 - 0x4010);
static_assert(offsetof(sVersionRecord, toolchain_name) == 0x40e0 - 0x4010);
static_assert(offsetof(sVersionRecord, extra_heap_size_min) == 0x4110 - 0x4010);
