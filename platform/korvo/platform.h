#pragma once
// In what the coprocessors differ on which the framework starts with Korvo. An image defines the
// one record. Addresses of registers are physical.

#include <cstddef>
#include <cstdint>
#include <span>

class CObject;

namespace korvo {

/// What the host has given in the handshake.
struct Grant {
    std::uint64_t shared_base = 0;
    std::uint64_t shared_size = 0;
    std::uint64_t extra_heap_base = 0;
    std::uint64_t extra_heap_size = 0; ///< 0: none
    std::uint32_t platform_id = 0;
    std::size_t words = 0; ///< boot arguments, in the caller's array
};

struct Platform {
    const char* name; ///< of the environment

    // --- registers ---
    std::uint64_t scratch_registers; ///< eight words
    struct Doorbells {
        std::uint64_t set;   ///< rings the other side
        std::uint64_t clear; ///< reads as the status of the other side's rings
    };
    Doorbells doorbells, doorbells_without_host;
    bool tells_pending; ///< otherwise CIPIManager::Pending() is always 0
    std::uint64_t console_uart;

    // --- interrupts ---
    /// The kernel's identifier for a source of the framework's; 0: it has none.
    std::uint32_t (*kernel_line)(unsigned source);
    /// All doorbells raise this source. Each is then served as a source of its own, so many from
    /// the board's `first_doorbell` on.
    unsigned doorbell_source, doorbell_count;
    unsigned timer_source;       ///< one without a line, for the general-purpose timer
    bool unmasks_after_dispatch; ///< also a source that its handler has masked

    // --- the kernel ---
    std::uint32_t threads, semaphores; ///< for so many it takes its lists from the heap at once
    std::uint32_t longest_period;      ///< of the timers, in nanoseconds
    bool has_rtos_timer;

    // --- memory ---
    std::uint64_t ram_size; ///< from the image's start
    /// The heap gets the RAM behind the image and the extra heap, whose base is physical, through
    /// CMMU::WireHeap(). Otherwise only the extra heap, which the handshake has mapped.
    bool wires_heap;
    std::uint32_t extra_heap_size_min;

    // --- the host ---
    struct Priorities {
        int channels, debug_agent;
        int host_side, terminal; ///< without a host
    };
    Priorities priorities;
    bool passes_token;        ///< has a CIPSynchro
    bool debugs_without_host; ///< has a debug agent in host mode, too

    /// When scratch registers and pools work, before the handshake. Answers nothing when there is a
    /// host. Otherwise the memory, mapped or in the board's window, that the firmware lends to
    /// itself.
    std::span<std::byte> (*prepare)();
    /// Comes back when the channels have their managers. Scratch registers and doorbells work;
    /// interrupts of doorbells come only once a manager unmasks a source with their line.
    Grant (*meet_host)(CObject* parent, std::span<std::uint32_t> words, bool hostOption);
    /// With interrupts masked, before the host is told that the firmware has ended. May be null.
    void (*leave_host)();
};

extern const Platform platform;

} // namespace korvo
