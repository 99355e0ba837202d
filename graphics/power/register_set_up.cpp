// The values are the hardware's; what can be said of them is which of them the host decides.

#include "graphics/power/register_set_up.h"

#include "graphics/core/gpu.h"
#include "graphics/core/register_steps.h"
#include "graphics/core/shared.h"
#include "graphics/core/threads.h"
#include "graphics/core/translation_cache.h"

namespace graphics {

namespace {

// A reference and not a copy, so each power-up works with the values that the host's configuration
// holds at that moment.
const wire::HostConfig& config = kqoHostConfig;

// The selection stays until the next write. Code that touches registers kept per slot must
// therefore choose its slot, or all of them, beforehand.
void select_vertex_slot(std::uint32_t slot) { write(gpu::vertex_slot, slot); }
void select_pixel_slot(std::uint32_t slot) { write(gpu::pixel_slot, slot); }

/// Every data master reports its faults.
void set_up_faults() {
    // Both bits lie above bit 31, which is why the constants are 64 bits wide before the shift.
    constexpr std::uint64_t fault = 1ull << 33, second_fault = 1ull << 32;
    select_vertex_slot(gpu::all_slots);
    run(set64(0x11100, fault));
    select_pixel_slot(gpu::all_slots);
    run(set64(0x11120, fault));
    run(set64(0x11140, fault));
    // The same option decides in capture_faults() whether the second fault interrupt is looked at.
    // The loop relies on all vertex and pixel slots still being selected from above.
    if (!config.second_fault_bit) return;
    for (const std::uint32_t offset : {0x11100, 0x11120, 0x11140})
        run(set64(offset, second_fault));
}

void set_up_shares() {
    constexpr std::uint32_t fixed_by_host = 3;
    // In this mode the host's argument is the whole register value, and returning here keeps the
    // defaults from overwriting it.
    if (kqoOptions.share_mode == fixed_by_host)
        return write(gpu::shares, kqoOptions.share_argument);
    run(replace32(0x11200, 7, 2));
    write(gpu::shares, 0x7f1f94c5);
    // Only the low 15 bits are exchanged, bit 15 stays: 0x7f1f94c5 becomes 0x7f1f9123.
    change(gpu::shares, 0x7fff, 0x1123);
}

// The same limits for every data master.
constexpr std::uint64_t low_limit = 0x1200000000, high_limit = 0x1900000000;

void set_up_vertex() {
    select_vertex_slot(gpu::all_slots);
    run(write64(0x14d28, config.short_set_up ? 0x860 : 0x879));
    // Zero means that the host has nothing to say here, and the register keeps what it has.
    if (config.value_100f8) run(write32(0x100f8, config.value_100f8));
    run(write64(0x11870, low_limit));
    run(write64(0x11878, high_limit));
}

// The selector must be written first, as it decides where the value goes. Nothing else may use
// this pair of registers between the two writes.
void write_indirectly(std::uint32_t offset, std::uint64_t value) {
    write(gpu::write_selector, gpu::selector::banked | offset);
    write(gpu::write_value, value);
}

void set_up_banked_registers() {
    constexpr std::uint32_t first = 0x12100, second = 0x13100, option = 0x13028;
    for (std::uint32_t group = 0; group < config.indirect_values_a.size(); ++group)
        for (std::uint32_t i = 0; i < 3; ++i) {
            // Each group takes three registers of eight bytes. Group 1 with i = 2 gives (3 + 2) *
            // 8 = 0x28, hence 0x12128 for the first set and 0x13128 for the second. The group
            // count comes from indirect_values_a, so indirect_values_b needs at least as many
            // groups.
            const std::uint32_t place = (3 * group + i) * 8;
            write_indirectly(first + place, config.indirect_values_a[group].values[i]);
            write_indirectly(second + place, config.indirect_values_b[group].values[i]);
        }
    run(write32(0x14c58, 0));
    run(replace64(0x12008, 0xf, 1));
    // The present value is read directly but goes back through the selector, with bit 1 added and
    // the other bits as they were.
    if (config.hang_detection) write_indirectly(option, read(Register64{option}) | 2);
}

void set_up_units() {
    constexpr std::uint64_t field = 0xf << 9;
    for (std::uint32_t unit = 1; unit <= 8; ++unit) {
        // Selects 0x12 for unit 1, 0x22 for unit 2 and so on up to 0x82, clearing bits 9 to 12 in
        // each. The selection 0xe after the loop gets the same four bits set instead.
        write(gpu::unstick_select, 16 * unit + 2);
        change(gpu::unstick, field, 0);
    }
    write(gpu::unstick_select, 0xe);
    change(gpu::unstick, field, field);
}

void set_up_window_10() {
    constexpr auto block = wire::Window::initialisation;
    // Without this register window there is nothing to write to, so the whole step is left out.
    if (!window(block)) return;
    run(set32(0x70, 5), block);
    run(write32(0x60, config.window_10_value), block);
    // The mask 0x3fff3fff covers the low 14 bits of each half and leaves the top two alone. The
    // lower half gets 0x134 and the upper 0xd2.
    run(replace32(0x80, ~0xc000c000u, 0xd20134), block);
    run(replace32(0x84, ~0xc000c000u, 0x100068), block);
    // Here the mask is 0x3f3f3f3f, six bits in each byte, so the four fields become 0x01, 0x0a,
    // 0x14 and 0x1d from the top.
    run(replace32(0x78, ~0xc0c0c0c0u, 0x10a141d), block);
}

/// The nibbles that the host doesn't name.
std::uint64_t nibbles_to_clear(std::uint32_t kept) {
    std::uint64_t mask = 0;
    for (unsigned i = 0; i < 4; ++i)
        if (!(kept >> i & 1)) mask |= 0xfull << 4 * i;
    return mask;
}

void set_up_pixel() {
    select_pixel_slot(gpu::all_slots);
    run(write32(0x10010, 0x88));
    run(write32(0x14640, 0));
    run(write64(0x16070, config.short_set_up ? 0x2860 : 0x2879));
    run(replace64(0x16028, 0x3f, 3));
    // Zero would make a mask of 0xffff and clear all four nibbles, so it is taken as "leave the
    // register alone" instead.
    if (config.nibbles_16050) run(replace64(0x16050, nibbles_to_clear(config.nibbles_16050), 0));
    run(write64(0x118b0, low_limit));
    run(write64(0x118b8, high_limit));
}

// No slot is selected here, unlike for vertex and pixel.
void set_up_compute() {
    run(write64(0x14050, config.short_set_up ? 0x860 : 0x879));
    if (config.value_14010) run(replace64(0x14010, 3, config.value_14010));
    if (config.value_14008) run(write32(0x14008, config.value_14008));
    run(write64(0x118f0, low_limit));
    run(write64(0x118f8, high_limit));
}

/// Which address spaces the slots have for themselves.
void set_up_slot_contexts() {
    select_vertex_slot(0);
    // Three numbers are packed at bits 8, 24 and 40, here 1, 2 and 3; slot 1 below gets 4, 5 and
    // 6. The pixel slots go on with 7 to 15, so no number is given out twice.
    run(write64(0x10218, 0x30002000100));
    select_vertex_slot(1);
    run(write64(0x10218, 0x60005000400));
    kqoSlotContexts = {{{7, 8, 9}, {10, 11, 12}, {13, 14, 15}}};
    for (std::uint32_t slot = 0; slot < kqoSlotContexts.size(); ++slot) {
        const auto& [first, second, third] = kqoSlotContexts[slot];
        select_pixel_slot(slot);
        // The numbers are widened before the shift, as 40 places would be too many for 32 bits.
        // Pixel slot 0 gets 0x90008000700.
        run(write64(0x10220, std::uint64_t{first} << 8 | std::uint64_t{second} << 24 |
                                 std::uint64_t{third} << 40));
    }
}

/// Priorities of the GPU's units at its memory, some of which the host changes by a bit.
void set_up_memory_priorities() {
    const std::uint32_t bits = config.set_up_bits;
    const std::uint64_t value = config.set_up_value;
    // Moves one of the host's bits to its place in a register. With bit 4 set, bit_at(4, 25) is
    // 0x2000000, which turns the 0x01000307 in the lower half of the first value into 0x03000307.
    const auto bit_at = [&](unsigned bit, unsigned place) {
        return std::uint64_t{bits >> bit & 1} << place;
    };
    run(write64(0x17150, bit_at(4, 25) | bit_at(6, 41) | bit_at(7, 57) | 0x100010001000307));
    // The host's value goes into three of the four 16-bit lanes; the one at bit 16 stays without.
    // A value of 2 with no extra bits gives 0x102010201000102.
    run(write64(0x17158, value << 48 | value << 32 | value | bit_at(1, 25) | bit_at(0, 57) |
                             bit_at(2, 41) | 0x100010001000100));
    run(write64(0x17160, bit_at(5, 41) | 0x307010003070307));
    run(write64(0x17168, bit_at(8, 57) | 0x100030703070307));
    // The mask drops bits 49 to 57 of the shifted value, so a large value can't disturb the
    // constant there.
    run(write64(0x17170, (value << 32 & 0xfc01ffffffffffff) | bit_at(3, 41) | 0x309010003070307));
    run(write64(0x17178, 0x308030803080308));
    run(write64(0x17180, 0x100));
}

constexpr std::uint64_t no_marks = 0x3fff0000;
constexpr RegisterStep marks[] = {
    write64(0x10278, no_marks),
    write64(0x15600, no_marks),
    write64(0x14048, no_marks),
    replace64(0x11300, 0x18, 8),
};

constexpr std::uint64_t every_unit = 0x100, no_counter = 0x10000;
constexpr RegisterStep counters[] = {
    write64(0x11000, every_unit), write64(0x11a08, no_counter), write64(0x11a18, no_counter),
    write64(0x11a28, no_counter), write64(0x11a38, no_counter), write64(0x11a48, no_counter),
    write64(0x11a58, no_counter), write64(0x12000, every_unit), write64(0x12500, no_counter),
    write64(0x12510, no_counter), write64(0x12520, no_counter), write64(0x12530, no_counter),
    write64(0x12540, no_counter), write64(0x13000, every_unit), write64(0x13060, no_counter),
    write64(0x13800, every_unit), write64(0x13848, no_counter), write64(0x13c00, every_unit),
    write64(0x13c38, no_counter), write64(0x14800, every_unit), write64(0x14868, no_counter),
    write64(0x14d38, no_counter), write64(0x15000, every_unit), write64(0x15080, no_counter),
    write64(0x160a0, no_counter), write64(0x171c0, no_counter), write64(0x18800, every_unit),
    write64(0x18820, no_counter), write64(0x18c00, every_unit), write64(0x18c78, no_counter),
};

void set_up_counters() {
    // The slot contexts were set one slot at a time and left single slots selected, so all slots
    // are chosen again before the tables run.
    select_vertex_slot(gpu::all_slots);
    select_pixel_slot(gpu::all_slots);
    run(marks);
    // Held until the function returns, so the whole counter table is written under the command
    // lock; the marks before it are not.
    const kor_lock_guard guard(kqoCommandLock);
    run(counters);
}

} // namespace

void set_up_registers() {
    constexpr std::uint64_t in_page = wire::host_page - 1;
    // Clears the offset within a page, which needs a page size that is a power of two. With pages
    // of 0x1000 bytes, 0x12345678 becomes 0x12345000.
    run(write64(0x10000, config.page_table_base & ~in_page));
    set_up_faults();
    set_up_shares();
    set_up_vertex();
    set_up_banked_registers();
    set_up_units();
    set_up_window_10();
    set_up_pixel();
    set_up_compute();
    set_up_slot_contexts();
    write(gpu::descriptor_table, kqoInitRecord->parameter_descriptors_gpu);
    set_up_memory_priorities();
    set_up_counters();
    if (!config.keep_bit_25) run(replace64(0x11020, 1 << 25, 0));
}

} // namespace graphics
