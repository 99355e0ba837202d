#pragma once
// Memory that firmware and host share for an endpoint, and the messages in which they speak of it.

#include "kernel/memory/mc.h"

#include <cstddef>
#include <cstdint>

/// Bits 0 to 43 are the address. Above it stands the size, in one of two units.
struct kor_buffer_message {
    static constexpr std::uint64_t address_bits = (std::uint64_t{1} << 44) - 1;
    static constexpr unsigned count_shift = 44;
    static constexpr std::uint64_t small_unit = 4 << 10, in_small_units = std::uint64_t{1} << 52;
    static constexpr std::uint64_t large_unit = 1 << 20, in_large_units = std::uint64_t{1} << 53;
    static constexpr std::uint64_t most = 0xff; ///< units

    std::uint64_t value;

    /// Address 0 asks the host for such a buffer. The size is rounded up.
    static constexpr kor_buffer_message make(std::uint64_t address, std::uint64_t size) {
        const bool is_small = size <= most * small_unit;
        const std::uint64_t unit = is_small ? small_unit : large_unit;
        const std::uint64_t count = (size + unit - 1) / unit;
        return {(address & address_bits) | (count < most ? count : most) << count_shift |
                (is_small ? in_small_units : in_large_units)};
    }
    constexpr std::uint64_t address() const { return value & address_bits; }
    constexpr std::size_t size() const {
        const std::uint64_t count = value >> count_shift & most;
        return value & in_small_units   ? count * small_unit
               : value & in_large_units ? count * large_unit
                                        : 0;
    }
};

/// A buffer of the host's, as the firmware uses it.
struct kor_host_buffer {
    std::byte* data = nullptr; ///< null: there is none
    std::size_t size = 0;
    kor_mc_cookie cookie = KOR_MC_INVALID_COOKIE;

    /// The address may be that of any 64-bit word in a page. Replaces the buffer before.
    kor_status map(std::uint64_t physical, std::size_t bytes, std::uint32_t flags);
    void unmap();
};
