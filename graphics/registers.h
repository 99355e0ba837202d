#pragma once
// The GPU's registers that have a meaning for the firmware, by their place in the GPU's register
// block. Values that the firmware only carries from the host to a register have no names: they
// stand as tables next to the code that copies them.

#include <cstdint>

namespace graphics {

/// T is the width of its accesses.
template <typename T>
struct Register {
    std::uint32_t offset;
};
using Register32 = Register<std::uint32_t>;
using Register64 = Register<std::uint64_t>;

namespace gpu {

// --- interrupts ---------------------------------------------------------------------------------
inline constexpr Register32 interrupt_mask{0x10a00};
inline constexpr Register32 interrupt_status{0x10a08};
inline constexpr Register32 interrupt_acknowledge{0x10a10};
namespace interrupt {
inline constexpr std::uint32_t fault = 1u << 30;        ///< of a page
inline constexpr std::uint32_t second_fault = 1u << 31; ///< any other; some GPUs lack it
inline constexpr std::uint32_t mark = 1u << 29;
inline constexpr unsigned vertex_out_of_memory = 16; ///< this and the next are the bits of slot 0
inline constexpr unsigned vertex_stopped = 20;
inline constexpr unsigned pixel_saved = 24;
inline constexpr unsigned pixel_done = 4;
inline constexpr unsigned vertex_done = 12;
inline constexpr std::uint32_t vertex_slots = 0x00330000; ///< need a look at the vertex slots
inline constexpr std::uint32_t commands = 0x07003071;     ///< command streams may wait for them
} // namespace interrupt

// --- faults -------------------------------------------------------------------------------------
/// Bit 0 valid, bits 2 to 4 the code.
inline constexpr Register64 fault{0x11108};
/// Bit 0 valid, bits 8 to 15 who asked, bits 16 to 21 for which address space.
inline constexpr Register64 page_fault{0x17040};

// --- data masters -------------------------------------------------------------------------------
// The slot that per-slot registers belong to; 0x100: all of them.
inline constexpr Register32 pixel_slot{0x100e0};
inline constexpr Register32 vertex_slot{0x100e8};
inline constexpr std::uint32_t all_slots = 0x100;
// Write 1 to start, 2 to stop. Bit 16 stays set until the stop is decided, bits 17 and 18 while
// work is left.
inline constexpr Register32 pixel_start{0x10040};
inline constexpr Register32 vertex_start{0x10100};
inline constexpr Register32 compute_start{0x10180};
inline constexpr Register32 compute_resume{0x10188}; ///< bit 0 stays set until it has resumed
// The address space of the work, in bits 8 to 13.
inline constexpr Register32 compute_context{0x10200};
inline constexpr Register32 vertex_context{0x10208};
inline constexpr Register32 pixel_context{0x10210};
/// How the data masters share the GPU, in sixteenths: compute, pixel and vertex from bit 0 on, five
/// bits each.
inline constexpr Register32 shares{0x10918};
// Write 1: the selected slot saves its work and stops.
inline constexpr Register32 vertex_stop{0x14c50};
inline constexpr Register32 pixel_stop{0x16020};
inline constexpr Register32 compute_stop{0x14038};
// How the work has ended.
inline constexpr Register32 vertex_result{0x14c60};  ///< bit 1: stopped
inline constexpr Register32 pixel_result{0x16058};   ///< bit 0: complete
inline constexpr Register32 compute_result{0x14040}; ///< bit 1: stopped
inline constexpr Register32 compute_control{0x11f00};
inline constexpr std::uint32_t discard_compute_work = 1 << 5;
inline constexpr Register32 query_range{0x15058};
inline constexpr Register64 pixel_control{0x10038};
inline constexpr Register32 vertex_control{0x10168};
// Bit 0 stays set until the vertex slot has done it.
inline constexpr Register32 vertex_restore{0x145e8};
inline constexpr Register32 vertex_save{0x145f0};
/// Bit 0: a render gives its pages back; without that, when 1 is written to the next.
inline constexpr Register32 pixel_frees_pages{0x14648};
inline constexpr Register32 pixel_free_pages{0x14688};

// --- vertex slots that have stopped or run out of memory ----------------------------------------
inline constexpr Register32 stop_acknowledge{0x146b8};
inline constexpr Register32 out_of_memory_acknowledge{0x14ce0}; ///< bit 0 stays set until taken
inline constexpr Register32 allocation_resume{0x146a8};
inline constexpr Register32 vertex_resume{0x14ce8};  ///< where it was
inline constexpr Register32 vertex_restart{0x14cd8}; ///< after a partial render
inline constexpr Register32 geometry_set_up{0x14500};
inline constexpr Register32 geometry_reset{0x14638}; ///< bit 0 stays set until it is done

// --- registers behind a selector ----------------------------------------------------------------
inline constexpr Register64 read_selector{0x1ec00};
inline constexpr Register64 read_value{0x1ec08};
inline constexpr Register64 write_selector{0x1ec10};
inline constexpr Register64 write_value{0x1ec18};
namespace selector {
inline constexpr std::uint64_t banked = 1ull << 44;
inline constexpr unsigned bank = 40;
inline constexpr unsigned slot = 48;
} // namespace selector

// --- address spaces -----------------------------------------------------------------------------
/// The bits written stay set until it is done: what to drop, and the context from bit 3 on.
inline constexpr Register32 translation_invalidate{0x17020};
namespace translation {
inline constexpr std::uint32_t level_3 = 1 << 0;
inline constexpr std::uint32_t level_2 = 1 << 1;
inline constexpr std::uint32_t context = 1 << 2;
inline constexpr std::uint32_t everything = 0x804;
inline constexpr unsigned context_shift = 3;
} // namespace translation
inline constexpr Register32 context_number{0x17030};
inline constexpr Register32 context_tables{0x17038}; ///< the physical address in units of 4 KiB
inline constexpr Register32 flush_request{0x18030};
inline constexpr Register32 flush_done{0x18038}; ///< bit 0
namespace flush {
inline constexpr std::uint32_t everything = 0x1f73f;
inline constexpr std::uint32_t context = 0xf000; ///< with the context's number
inline constexpr unsigned context_shift = 24;
inline constexpr std::uint32_t stamps = 0x7000; ///< what work has written, before its stamp
inline constexpr unsigned stamp_option_shift = 17;
} // namespace flush

// --- parameter buffers --------------------------------------------------------------------------
inline constexpr Register32 vertex_parameter_buffer{0x14438};
inline constexpr Register32 pixel_parameter_buffer{0x14440};
inline constexpr Register32 descriptor_request{0x14448};
inline constexpr Register32 descriptor_granted{0x14450};    ///< bit 0
inline constexpr Register32 descriptor_write_back{0x14458}; ///< bit 0 stays set until it is done
inline constexpr Register32 descriptor_reload{0x14460};     ///< likewise
inline constexpr Register64 descriptor_table{0x14430};

// --- time and energy ----------------------------------------------------------------------------
inline constexpr Register64 cycles{0x10908};
inline constexpr Register32 cycles_low{0x10908};
inline constexpr Register32 cycles_high{0x1090c};
// Busy time since the last read; those of vertex and pixel slots are behind the selector.
inline constexpr Register32 compute_busy{0x10928};
inline constexpr Register64 pixel_busy{0x10930};
inline constexpr Register64 vertex_busy{0x10938};
/// When pixel work has started and ended; the pairs of vertex and compute work follow.
inline constexpr Register64 work_times{0x10850};
inline constexpr Register64 energy{0x10db0};
inline constexpr Register64 more_energy{0x10db8};

// --- a way out when a handshake hangs -----------------------------------------------------------
inline constexpr Register32 unstick_select{0x19000};
inline constexpr Register64 unstick{0x19028};

// --- performance counters -----------------------------------------------------------------------
/// Bit 0 running, bit 2 cleared.
inline constexpr Register64 counter_control{0x11300};
inline constexpr Register64 counter_interval{0x10ad8};
inline constexpr Register64 timeline_running{0x1fa00};
inline constexpr Register64 timeline_position{0x1fa38};
inline constexpr Register64 timeline_second_position{0x1fa58};
inline constexpr Register64 marker{0x108a8};
// The first part of a data master's work that is sampled, and from bit 16 on the last.
inline constexpr Register64 vertex_sample_range{0x10278};
inline constexpr Register64 pixel_sample_range{0x15600};
inline constexpr Register64 compute_sample_range{0x14048};

} // namespace gpu

/// The power manager, window 0.
namespace power_manager {
/// Bits 0 to 3 the performance state, bit 4 set while it changes.
inline constexpr Register32 performance_state{0x1000};
inline constexpr std::uint32_t changing = 1 << 4;
inline constexpr Register32 control_50{0x50};
inline constexpr Register32 control_54{0x54};
inline constexpr Register32 minimum_power{0x58}; ///< bit 0: the coprocessor may go off
inline constexpr Register32 control_4500{0x4500};
} // namespace power_manager

/// Its lines at the coprocessor's interrupt controller.
namespace interrupt_line {
inline constexpr std::uint32_t gpu = 0x10000;
inline constexpr std::uint32_t unused[] = {0x10001, 0x10002, 0x10003};
inline constexpr std::uint32_t alarm = 0x10004;
} // namespace interrupt_line

} // namespace graphics
