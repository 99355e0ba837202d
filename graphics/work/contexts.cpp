/*
 * Moves vertex and pixel state between GPU registers and records in memory. Tables of register
 * runs say which register belongs to which value, and load and store walk them in either
 * direction. Geometry goes into a WorkRecord, the remaining state of stopped work into a
 * kqoSavedContext. The stream commands save_context and restore_context move only the latter,
 * while kqoRestoreContextHandshake loads the geometry too. The slot concerned has to be selected
 * beforehand, as nothing here selects one.
 */
#include "graphics/work/contexts.h"

#include "graphics/core/reports.h"
#include "graphics/work/execution.h"
#include "graphics/work/handshake.h"

namespace graphics {

namespace {

using wire::kqoSavedContext, wire::WorkRecord;

/// A run of registers, eight bytes apart, and where the record has their values.
struct Run {
    // The offset counts bytes among the registers, while first is an index into the record's
    // values.
    std::uint32_t offset;
    std::uint8_t first, count = 1;
};

void load(const Run& run, const wire::u64* values) {
    // For {0x17200, 2, 4} values 2 to 5 go to 0x17200, 0x17208, 0x17210 and 0x17218.
    for (std::uint32_t i = 0; i < run.count; ++i)
        write(Register64{run.offset + 8 * i}, values[run.first + i]);
}
void store(const Run& run, wire::u64* values) {
    for (std::uint32_t i = 0; i < run.count; ++i)
        values[run.first + i] = read(Register64{run.offset + 8 * i});
}

// --- geometry -----------------------------------------------------------------------------------

constexpr std::size_t blocks = 0, single_pages = 1; // among a work record's values
constexpr std::uint64_t line = ~std::uint64_t{0xf}; ///< addresses are multiples of 16

/// The vertex and the pixel side have the same registers at different places.
struct GeometryRegisters {
    Register64 resume_address;
    Run positions[2];
    Register32 single_pages;
    Register64 blocks;
    Run tables[4];
    Register32 latches[2];
};
// The value indices must equal those of pixel_side, because a record stored from the vertex side
// is loaded into either. Together with blocks and single_pages they cover values 0 to 13, each
// once.
constexpr GeometryRegisters vertex_side = {
    {0x14560},
    {{0x172d0, 12}, {0x172a0, 13}},
    {0x14570},
    {0x14520},
    {{0x172c0, 11}, {0x17260, 6, 4}, {0x172b0, 10}, {0x17200, 2, 4}},
    {{0x14550}, {0x14510}}};
constexpr GeometryRegisters pixel_side = {
    {0x14568},
    {{0x172d8, 12}, {0x172a8, 13}},
    {0x14578},
    {0x14528},
    {{0x172c8, 11}, {0x17280, 6, 4}, {0x172b8, 10}, {0x17230, 2, 4}},
    {{0x14558}, {0x14518}}};
// What the vertex work has used is read here, at other places than those that load_geometry
// writes.
constexpr Register32 single_pages_used{0x14580};
constexpr Register64 blocks_used{0x14530}, state_address{0x145f8};

void load_geometry(const GeometryRegisters& side, const WorkRecord& work) {
    // The mask clears the low four bits: 0x1238 becomes 0x1230.
    write(side.resume_address, work.resume_address & line);
    for (const Run& run : side.positions)
        load(run, work.values.data());
    // The record holds 64 bits for each value, the register 32, so the upper half is dropped.
    write(side.single_pages, static_cast<std::uint32_t>(work.values[single_pages]));
    write(side.blocks, work.values[blocks]);
    for (const Run& run : side.tables)
        load(run, work.values.data());
    // The latches are written last, after all the values are in their registers.
    for (const Register32 latch : side.latches)
        write(latch, 1);
}

// --- stopped work -------------------------------------------------------------------------------

/// Everything that the vertex slot's context has both ways, to `move` in its order.
template <typename Context, typename Move>
void move_vertex_context(Context& saved, Move move) {
    // Context is const for a restore and not for a save, hence the template. One list for both
    // directions keeps a value from being saved at one place and restored to another.
    move(Run{0x173e0, 0}, &saved.bank_state);
    move(Run{0x17360, 0, 4}, saved.second_bank.data());
    move(Run{0x172e0, 0, 4}, saved.first_bank.data());
    // Value 0 has the higher address here, so the two can't be one ascending run.
    move(Run{0x14c38, 0}, saved.stream_state.data());
    move(Run{0x14c30, 1}, saved.stream_state.data());
}

void save_vertex(kqoSavedContext& saved) {
    // The GPU has to do its part of the save before the registers are read.
    ask_gpu(gpu::vertex_save);
    move_vertex_context(saved, store);
    // Set after the values, so the record isn't marked valid while it is half filled.
    saved.valid = 1;
}

void restore_vertex(const kqoSavedContext& saved) {
    constexpr Register64 restart_address{0x14c20};
    constexpr std::uint32_t starts_afresh = 3 << 12;
    move_vertex_context(saved, load);
    write(restart_address, saved.restart_address & ~std::uint64_t{3});
    // Clears bits 12 and 13, the last step once all the state is back.
    change(gpu::vertex_control, starts_afresh, 0);
}

void save_pixel(kqoSavedContext& saved) {
    store({0x16300, 0, 2}, saved.progress.data());
    store({0x14660, 0}, saved.buffer_state.data());
    store({0x14618, 1}, saved.buffer_state.data());
    saved.valid = 1;
}

void restore_pixel(const kqoSavedContext& saved) {
    constexpr std::uint64_t resumes = 1 << 4;
    // The values return to other registers than those save_pixel reads: progress comes from
    // 0x16300 and goes to 0x16100.
    load({0x16100, 0, 2}, saved.progress.data());
    load({0x14658, 0}, saved.buffer_state.data());
    load({0x14610, 1}, saved.buffer_state.data());
    change(gpu::pixel_control, resumes, resumes);
}

// In commands.
constexpr std::uint32_t of_vertex_work = 0, of_pixel_work = 1;

} // namespace

// The resume address and latches aren't stored; load_geometry takes the address from the record as
// it stands.
void store_vertex_geometry(WorkRecord& work) {
    work.values[single_pages] = read(single_pages_used);
    work.values[blocks] = read(blocks_used);
    for (const Run& run : vertex_side.positions)
        store(run, work.values.data());
    for (const Run& run : vertex_side.tables)
        store(run, work.values.data());
}

void load_vertex_geometry(const WorkRecord& work) { load_geometry(vertex_side, work); }
void load_pixel_geometry(const WorkRecord& work) { load_geometry(pixel_side, work); }

void start_geometry(WorkRecord& work) {
    constexpr std::uint32_t from_nothing = 7;
    write(state_address, work.state_address & line);
    write(vertex_side.resume_address, work.resume_address & line);
    write(gpu::geometry_set_up, from_nothing);
    // count_pages adds to this total, so new work has to start from zero.
    work.total_pages = 0;
}

std::uint32_t count_pages(WorkRecord& work) {
    // A block counts as four pages. With a total of 10, 5 single pages and 3 blocks, the answer is
    // 10 + 5 + 12 = 27. Since the total grows with each call, call it once for each stored
    // geometry.
    const auto total = static_cast<std::uint32_t>(work.total_pages + work.values[single_pages] +
                                                  4 * work.values[blocks]);
    work.total_pages = total;
    return total;
}

void kqoSaveContextDirect(kqoSavedContext& saved, TracedWork work) {
    save_pixel(saved);
    trace(TraceCode::pixel_collected, work.value, 0, 0, work.owner);
    trace(TraceCode::pixel_context, work.value, 0, 0, work.owner);
}

void kqoRestoreContextDirect(const kqoSavedContext& saved, TracedWork work) {
    restore_pixel(saved);
    trace(TraceCode::pixel_context, work.value, 1, 0, work.owner);
}

void kqoSaveContextHandshake(kqoSavedContext& saved, TracedWork work) {
    trace(TraceCode::vertex_context, work.value, 0, 0, work.owner);
    save_vertex(saved);
}

void kqoRestoreContextHandshake(const kqoSavedContext& saved, const WorkRecord& record,
                                TracedWork work) {
    // Geometry and state address must be in place before the GPU is asked to restore; the slot's
    // own registers follow after that.
    load_vertex_geometry(record);
    write(state_address, record.state_address & line);
    ask_gpu(gpu::vertex_restore);
    restore_vertex(saved);
    trace(TraceCode::vertex_context, work.value, 1, 0, work.owner);
}

void kqoMarkDone(wire::u32& word, TracedWork work) {
    trace(TraceCode::compute_context, work.value, 0, 0, work.owner);
    // kick_compute reads this word as its resume flag.
    word = 1;
}

Flow save_context(Execution& run) {
    // A kind other than vertex or pixel saves nothing, but the pointer behind the header is
    // skipped all the same, so the stream stays aligned.
    if (run.bits(28, 31) == of_vertex_work) save_vertex(*run.pointer<kqoSavedContext>());
    if (run.bits(28, 31) == of_pixel_work) save_pixel(*run.pointer<kqoSavedContext>());
    return run.skip(sizeof run.header + sizeof(wire::u64));
}

Flow restore_context(Execution& run) {
    // Unlike kqoRestoreContextHandshake this neither loads geometry nor asks the GPU for a
    // restore.
    if (run.bits(28, 31) == of_vertex_work) restore_vertex(*run.pointer<kqoSavedContext>());
    if (run.bits(28, 31) == of_pixel_work) restore_pixel(*run.pointer<kqoSavedContext>());
    return run.skip(sizeof run.header + sizeof(wire::u64));
}

} // namespace graphics
