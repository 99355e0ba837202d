/*
 * Drives the GPU block that writes samples by itself, from the first timeline block of the
 * sampling record. kqoStartCounterBlock() loads buffer, positions and selections into the
 * registers, run_timeline() arms the triggers and sets it going, kqoStopCounterSampling() brings
 * it to a halt, and pause_timeline() saves the positions and marks the block as not started.
 * Running and stopping look at the running register first, so a repeated call returns at once. The
 * saved positions let the next start go on where the pause left off.
 */
#include "graphics/sampling/timeline.h"

#include "graphics/core/gpu.h"
#include "graphics/core/reports.h"
#include "graphics/core/shared.h"
#include "graphics/core/translation_cache.h"
#include "graphics/sampling/sampler.h"

#include <algorithm>

namespace graphics {

namespace {

wire::SamplingRecord& sampling() { return kqoInitRecord->sampling; }
wire::TimelineBlock& first_block() { return sampling().blocks[0]; }

constexpr std::uint64_t line = 0xfffffffff0; ///< addresses are multiples of 16
constexpr Register64 context_and_option{0x1fa20}, first_descriptor{0x1fa28},
    second_descriptor{0x1fa30}, buffer_start{0x1fa40}, buffer_end{0x1fa48}, second_start{0x1fa50},
    state{0x1fa08};

std::uint64_t descriptor_address(std::uint64_t address) {
    constexpr std::uint64_t mask = 0x7ffffffffffffff0, valid = 1ull << 63;
    return (address & mask) | valid;
}

/// The parts of the interval that the host leaves as they are.
std::uint64_t interval_value() {
    const std::uint8_t flags = sampling().flags;
    const std::uint64_t old = read(gpu::counter_interval);
    // Bits 45 and up keep what they had. The 12 bits below them are set with the write pointer
    // flag and cleared without it.
    const std::uint64_t upper =
        flags & wire::sampling_flag::write_pointer ? old >> 33 | 0xfff : old >> 45 << 12;
    constexpr std::uint64_t on = 1ull << 32, longest = on - 1;
    // Back from ticks, in whole microseconds: 5 of them give 5000, and together with the bit for
    // on that is 0x100001388.
    const std::uint64_t nanoseconds = sampling().interval / ticks_per_microsecond * 1000;
    const std::uint64_t lower =
        flags & wire::sampling_flag::interval ? on | std::min(nanoseconds, longest) : 0;
    return upper << 33 | lower;
}

/// The power block counts, too, and has to let go.
void stop_power_block_counter() {
    constexpr Register32 request{0x10d00}, control{0x4328}, other_control{0x4324};
    const std::uint32_t base = kqoFirmwareArea->counter_stop_limit;
    constexpr std::uint32_t largest = 0xfffe;
    // In microseconds, 65 for each unit but at least 1000: a base of 10 gives 1000, one of 100
    // gives 6500. The upper limit is 65 * 65535.
    const std::uint64_t limit = base == 0        ? 8125
                                : base > largest ? 4259775
                                                 : std::max<std::uint64_t>(65ull * base, 1000);
    write(request, 1);
    write(control, 0, wire::Window::power_manager);
    const std::uint64_t end = firmware_time() + limit * ticks_per_microsecond;
    while (read(request) & 1) {
        // Gives up the waiting but not the rest: the controls below are written either way.
        if (firmware_time() > end) {
            kqoLogPrintf("ERROR: VRLS poll timeout.");
            break;
        }
        arch::relax();
    }
    write(control, 0, wire::Window::power_manager);
    write(other_control, 0, wire::Window::power_manager);
}

/// Eight registers say what makes the block write a sample.
constexpr Register64 trigger(std::uint32_t number) { return {0x10a80 + 8 * number}; }

void clear_triggers() {
    for (std::uint32_t number = 0; number < 8; ++number)
        write(trigger(number), 0);
    wait_until_clear(Register64{0x10ac0}, 0xff00ff0001ffff);
}

void set_triggers(std::uint8_t flags) {
    // Starts and ends of the data masters' work.
    constexpr std::uint32_t boundaries[] = {0x28, 0x14, 0xa80, 0x540, 0x2000, 0x1000};
    // Triggers that the flags don't ask for keep their content, so clear_triggers() has to come
    // before.
    if (flags & wire::sampling_flag::at_boundaries)
        for (std::uint32_t i = 0; i < std::size(boundaries); ++i)
            write(trigger(1 + i), boundaries[i]);
    if (flags & wire::sampling_flag::interval) write(trigger(7), 2);
    if (flags & wire::sampling_flag::power_block) write(trigger(0), 0x8000);
}

} // namespace

void kqoStartCounterBlock() {
    wire::TimelineBlock& block = first_block();
    refresh_context(block.context);
    const std::uint64_t buffer = block.buffer;
    write(context_and_option, std::uint64_t{block.context} << 8 | block.option);
    write(buffer_start, buffer & line);
    // Adding the mask and masking again takes 16 away, which gives the buffer's last 16 bytes: a
    // start of 0x1000 and a size of 0x100 end at 0x10f0.
    write(buffer_end, ((buffer & line) + block.buffer_size + line) & line);
    write(gpu::timeline_position, block.positions[0] & line);
    write(second_start, block.positions[1] & line);
    write(gpu::timeline_second_position, block.positions[1] & line);
    write(first_descriptor, descriptor_address(block.descriptors[0]));
    write(second_descriptor, descriptor_address(block.descriptors[1]));
    write(gpu::marker, 0xfeedull << 48);

    constexpr std::uint32_t selects = 0x1f000;
    const std::uint32_t count = std::min(std::uint32_t{block.select_count}, wire::most_selects);
    for (std::uint32_t i = 0; i < count; ++i)
        write(Register32{selects + 4 * i}, block.selects[i]);
    if (sampling().mode == wire::SamplingMode::blocks) change(gpu::counter_control, 4, 1);
    if (count) write(gpu::counter_interval, interval_value());
    block.started = 1;
}

void run_timeline() {
    if (read(gpu::timeline_running) != 0) return;
    const std::uint8_t flags = sampling().flags;
    if (const std::uint32_t count =
            std::min(std::uint32_t{first_block().select_count}, wire::most_selects)) {
        clear_triggers();
        // For every trigger the counters from the first to the last.
        const std::uint64_t ranges = (count - 1) * std::uint64_t{0x0100010001000100};
        write(Register64{0x1fa10}, ranges);
        write(Register64{0x1fa18}, ranges);
        set_triggers(flags);
    }
    write(gpu::timeline_running, 1);
    if (flags & wire::sampling_flag::power_block) kqoSampler.deferred_start = true;
}

void kqoStopCounterSampling() {
    if (read(gpu::timeline_running) == 0) return;
    if (sampling().flags & wire::sampling_flag::power_block) stop_power_block_counter();
    // The triggers go first, so that they start no new sample while the block finishes what it has
    // begun.
    clear_triggers();
    wait_until_clear(state, 0x7f);
    write(gpu::timeline_running, 0);
    first_block().positions[1] = read(gpu::timeline_second_position);
}

void pause_timeline() {
    wire::TimelineBlock& block = first_block();
    // Without a start the registers hold nothing of this block, and going on would overwrite the
    // record's positions with them.
    if (!block.started) return;
    // Mode and flags must still be those of the start, so callers change the settings after this.
    if (sampling().mode == wire::SamplingMode::blocks) change(gpu::counter_control, 1, 0);
    write(gpu::counter_interval, 0);
    kqoStopCounterSampling();
    // Read after the stop, as the block may move its positions until then.
    block.positions[0] = read(gpu::timeline_position);
    block.positions[1] = read(gpu::timeline_second_position);
    block.started = 0; // without power the registers lose what is saved now
}

} // namespace graphics
