#pragma once
// What an image tells its host about itself, and in whose memory.

#include <cstddef>
#include <cstdint>
#include <span>

struct kor_diagnostics {
    /// For crash logs, whole pages of the image's own. Empty: the host lends some.
    std::span<std::byte> crashlog_buffer{};

    struct Syslog {
        std::uint32_t message_size = 80;   ///< a multiple of 4, with the zero at the end
        std::uint32_t local_entries = 8;   ///< for lines that the host can't take yet
        std::uint32_t remote_entries = 16; ///< in the host's memory, at least as many
        /// The host reads the local entries where they are, and lends nothing.
        bool shared = false;
        /// For the local entries; empty: from the heap.
        std::span<std::byte> buffer{};
    } syslog{};

    struct Trace {
        /// The host reads events and filter where they are; otherwise it lends memory for them.
        bool shared = true;
        /// Whole pages of the image's own; empty: from the heap.
        std::span<std::byte> events{}, filter{};
    } trace{};

    /// The firmware's own memory holds the I/O reports, not the host's.
    bool own_io_reports = false;

    static constexpr std::uint32_t thread_times = 1 << 1;
    static constexpr std::uint32_t interrupts_off_times = 1 << 2;
    static constexpr std::uint32_t interrupt_vectors = 3 << 4;
    std::uint32_t statistics = thread_times | interrupts_off_times;
    std::uint32_t thread_slots = 32; ///< 1 to 256: threads that have statistics, and three more
};
