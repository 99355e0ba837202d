/*
 * Sets up the selected pixel slot for a render that runs in parts, and lets a vertex slot find out
 * when the part it waits for is over. A nonzero `started` in the render command marks the coming
 * part as a partial one, and a nonzero `partial_renders` says that others ran before it.
 * set_up_partial_render handles both ends: one path programs the registers, the other clears
 * `started`, which is what is_partial_render_done looks for.
 */
#include "graphics/work/partial_render.h"

#include "graphics/work/execution.h"

#include <array>
#include <atomic>

namespace graphics {

namespace {

/// By vertex slot.
std::array<std::atomic<const wire::RenderCommand*>, slot_count(DataMaster::vertex)> awaited;

// Any nonzero value counts as one: bit_if(6, 19) is 1 << 19, not 6 << 19.
constexpr std::uint64_t bit_if(std::uint64_t value, unsigned number) {
    return std::uint64_t{value != 0} << number;
}

// A partial render that follows another gets false, whatever the command asks for.
bool processes_empty_tiles(const wire::RenderCommand& render, bool is_partial, bool follows_one) {
    if (!is_partial) return render.empty_tiles_last;
    return !follows_one &&
           (render.depth_store[0] || render.stencil_partial || render.empty_tiles_first);
}

void store_depth_and_stencil(const wire::RenderCommand& render) {
    constexpr std::uint32_t stores = 1 << 5;
    change(Register32{0x15358}, stores, stores);
    write(Register64{0x15330}, render.depth_store[0]);
    write(Register64{0x153c8}, render.depth_store[1]);
    write(Register64{0x15340}, render.stencil_store[0]);
    write(Register64{0x153d8}, render.stencil_store[1]);
}

std::uint64_t depth_control(const wire::RenderCommand& render, bool is_partial, bool follows_one) {
    constexpr std::uint64_t of_final_render = std::uint64_t{0xf} << 56;
    std::uint64_t control = render.depth_control;
    if (is_partial) {
        control |= bit_if(render.depth_store[0], 19) | bit_if(render.stencil_store[0], 18);
        // Bits 56 to 59 reach the register only with the last part, when `started` is zero.
        control &= ~of_final_render;
    }
    if (follows_one) control |= bit_if(render.depth_load, 15) | bit_if(render.stencil_load, 14);
    return control;
}

} // namespace

void kqoLoadPixelRenderRegisters(wire::RenderCommand& render) {
    // Taken before the increment below. Read after it, the count would make the first partial
    // render reload what no earlier part has stored.
    const std::uint32_t before = render.partial_renders;
    const bool is_partial = render.started, follows_one = before != 0;
    if (!is_partial && !follows_one) return;
    if (is_partial) {
        write(Register32{0x15378}, render.store_program[0]);
        write(Register32{0x15380}, render.store_program[1]);
        render.partial_renders = before + 1;
    }
    if (follows_one) {
        write(Register64{0x15368}, render.reload_program[0]);
        write(Register64{0x15370}, render.reload_program[1]);
    }
    constexpr unsigned empty_tiles = 16;
    change(gpu::pixel_control, 1 << empty_tiles,
           bit_if(processes_empty_tiles(render, is_partial, follows_one), empty_tiles));
    write(gpu::query_range, 0);
    if (is_partial) store_depth_and_stencil(render);
    constexpr std::uint32_t reloads = 0x200;
    if (follows_one) write(Register32{0x15308}, render.reload_control | reloads);
    write(Register64{0x15318}, depth_control(render, is_partial, follows_one));
}

void end_partial_render(wire::RenderCommand& render) {
    render.parameter_buffer->partial_renders += 1;
    render.started = 0;
}

void wait_for_partial_render(std::uint32_t vertex_slot, const wire::RenderCommand* render) {
    awaited[vertex_slot] = render;
}

bool is_partial_render_done(std::uint32_t vertex_slot) {
    // Loaded once, so that the pointer tested is also the one followed if another is stored in
    // between.
    const wire::RenderCommand* const render = awaited[vertex_slot];
    return render && !render->started;
}

Flow set_up_partial_render(Execution& run) {
    wire::RenderCommand& render = *run.pointer<wire::RenderCommand>();
    run.bit(31) ? kqoLoadPixelRenderRegisters(render) : end_partial_render(render);
    return run.skip(sizeof run.header + sizeof(wire::u64));
}

} // namespace graphics
