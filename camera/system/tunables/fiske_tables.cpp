// The sizes and places of these tables are the chip's. Their values are a first setting, to be
// replaced by what is measured on it.

#include "camera/system/tunables/fiske_tables.h"

#include "camera/IspEngine/registers/sections.h"

#include <algorithm>
#include <cstdlib>

namespace fiske {

namespace {

// --- how tables are written down ----------------------------------------------------------------

/// The same tunable in a row of like units.
struct Run {
    // The further units repeat its mask and value; only the offset moves.
    TunableTriplet first;
    std::uint32_t count = 1;
    // In bytes, and ignored for runs in DMA engines. The default suits neighbouring 32-bit
    // registers.
    std::uint32_t stride = 4;
    bool in_dma_engines = false; ///< the offset counts from each tuned engine's first register
};

// Sizes the tables too: five runs over all engines and one single register make the 401 triplets
// of a mode.
constexpr std::uint32_t dma_engines = 80;

/// The first register of each tuned DMA engine. The real-time ones come first, by their identifier:
/// the sensor interfaces' pixels and side bands, and the statistics.
constexpr auto dma_offsets = []() consteval {
    // The order is a contract, as a position here is the engine's index in the real-time tables:
    // identifier 49 is at position 8, which is stats0_first, and 64 at position 12, which is
    // stats1_first.
    constexpr std::uint8_t real_time[] = {1,  6,  11, 16, 4,  9,  14, 19,
                                          49, 50, 51, 52, 64, 65, 66, 67};
    constexpr auto channels = isp::all_channels();
    isp::List<std::uint32_t, dma_engines> offsets;
    for (const std::uint8_t id : real_time)
        offsets.push_back(std::ranges::find(channels, id, &isp::Channel::id)->offset);
    // The others follow in the order of the channel list, without those placed above, until there
    // are 80. The first of them gets index 16, which is back_end0_first.
    for (const isp::Channel& channel : channels)
        if (offsets.size() < dma_engines && std::ranges::count(real_time, channel.id) == 0)
            offsets.push_back(channel.offset);
    return offsets;
}
();

/// Only an engine's first three words can be tuned: a request writes all others.
constexpr Run every_dma_engine(TunableTriplet triplet) { return {triplet, dma_engines, 0, true}; }

/// Runs that don't make up the size don't compile.
template <std::size_t size>
consteval std::array<TunableTriplet, size> table(std::initializer_list<Run> runs) {
    std::array<TunableTriplet, size> triplets = {};
    std::size_t filled = 0;
    for (const Run& run : runs)
        for (std::uint32_t unit = 0; unit < run.count; ++unit) {
            triplets.at(filled) = run.first;
            // The third unit of a run that starts at 0x110 with a stride of 0x40 lies at 0x110 + 2
            // * 0x40 = 0x190. In a DMA run, the engine's own offset is added instead.
            triplets.at(filled++).offset +=
                run.in_dma_engines ? dma_offsets[unit] : unit * run.stride;
        }
    // Too many triplets fail in at() above and too few end here. Neither is allowed in a constant
    // expression, so both stop the build.
    if (filled != size) std::abort();
    return triplets;
}

// --- by mode ------------------------------------------------------------------------------------

constexpr std::uint32_t stats0_first = 8, stats1_first = 12, stats_engines = 4;
// Indices into the same order: 16 to 28 belong to the first back end, 29 to 41 to the second, and
// the infrared engines start at 42.
constexpr std::uint32_t back_end0_first = 16, back_end1_first = 29, infrared_first = 42;

/// Which blocks work from memory, and so have all the time they need.
struct Use {
    bool stats0FromMemory = false;
    bool stats1FromMemory = false;
    bool infrared = false;

    constexpr bool IsRealTime(std::uint32_t engine) const {
        // One unsigned comparison tests both ends of the range: engine 9 gives 1 and matches,
        // while engine 5 wraps round to a huge number and doesn't. Engine 12 gives 4 and falls
        // through to the next test.
        if (engine - stats0_first < stats_engines) return !stats0FromMemory;
        if (engine - stats1_first < stats_engines) return !stats1FromMemory;
        // Engines from 42 on are real-time only when infrared is in use, and those from
        // FISKERTDMA_ID_TOT on in no mode.
        return engine < (infrared ? FISKERTDMA_ID_TOT : infrared_first);
    }
};

consteval auto mode_table(Use use) {
    constexpr std::uint32_t urgent = 0x0C0000E0, patient = 0x02000020; // priority, class of service
    auto triplets = table<401>({
        every_dma_engine({0x0, dma_config_mask, patient}),
        every_dma_engine({0x4, 0x000007FF, 0x00000040}), // low water
        every_dma_engine({0x4, 0x07FF0000, 0x00C00000}), // high water
        every_dma_engine({0x8, 0x000000FF, 0x00000004}), // burst length
        every_dma_engine({0x8, 0x01FF0000, 0x00100000}), // open requests
        {{0x3f00, 0x00000003, 0x00000001}},              // arbitration
    });
    // Relies on the configuration run being the first in the table, so that triplet n is the
    // configuration of engine n. Another run put before it would get these values instead.
    for (std::uint32_t engine = 0; engine < dma_engines; ++engine)
        if (use.IsRealTime(engine)) triplets[engine].value = urgent;
    return triplets;
}

// Lists what each real-time engine is expected to take, for InitRTDmaConfig() to copy. The
// bandwidth in a group is that of one engine, not of the group.
consteval RTDmaTable real_time_dma(Use use) {
    constexpr bool reads = true, writes = false;
    constexpr struct {
        std::uint32_t first;
        std::uint32_t channel;
        bool reads;
        std::uint32_t bwr;
    } groups[] = {
        // Pixels from the four sensor interfaces, then their side bands.
        {0, 0, writes, 900},
        {1, 1, writes, 900},
        {2, 2, writes, 450},
        {3, 3, writes, 120},
        {4, 0, writes, 20},
        {5, 1, writes, 20},
        {6, 2, writes, 10},
        {7, 3, writes, 10},
        {stats0_first, 0, writes, 40},
        {stats1_first, 1, writes, 40},
        {back_end0_first, 0, reads, 60},
        {back_end0_first + 5, 0, writes, 110},
        {back_end1_first, 1, reads, 60},
        {back_end1_first + 5, 1, writes, 110},
        {infrared_first, 3, reads, 30},
        {infrared_first + 2, 3, writes, 30},
    };
    RTDmaTable engines;
    // Every group fills the table to its end, and the next one overwrites its part. Engine 21 is
    // first a reader of 60, then becomes a writer of 110. So the groups must stay sorted by their
    // first engine.
    for (const auto& group : groups) // each reaches to where the next one begins
        for (std::uint32_t id = group.first; id < engines.size(); ++id)
            engines[id] = {group.channel, use.IsRealTime(id), group.reads, group.bwr};
    return engines;
}

// The two plain values are stats0FromMemory and stats1FromMemory, in the order of the fields.
constexpr Use on_the_fly = {}, from_memory = {true, true}, face_recognition = {.infrared = true};
constexpr Use stats0_from_memory = {true, false}, stats1_from_memory = {false, true};

constexpr auto mTunableTableDefault = mode_table(on_the_fly);
constexpr auto mTunableTableM2M = mode_table(from_memory);
constexpr auto mTunableTableKVZ = mode_table(face_recognition);
constexpr auto mTunableTableM2MStats0 = mode_table(stats0_from_memory);
constexpr auto mTunableTableM2MStats1 = mode_table(stats1_from_memory);
// The manager keeps a pointer to the current mode's table, so these must last as long as the
// program.
constexpr RTDmaTable mRTDmaConfigDefault = real_time_dma(on_the_fly);
constexpr RTDmaTable mRTDmaConfigM2M = real_time_dma(from_memory);
constexpr RTDmaTable mRTDmaConfigKVZ = real_time_dma(face_recognition);
constexpr RTDmaTable mRTDmaConfigM2MStats0 = real_time_dma(stats0_from_memory);
constexpr RTDmaTable mRTDmaConfigM2MStats1 = real_time_dma(stats1_from_memory);

// Several modes may share a table. A mode that is missing here makes tables_of() return null, and
// the manager then uses the default tables.
constexpr ModeTables modes[] = {
    {TUNABLE_MODE_DEFAULT, mTunableTableDefault, &mRTDmaConfigDefault},
    {TUNABLE_MODE_FRONT, mTunableTableDefault, &mRTDmaConfigDefault},
    {TUNABLE_MODE_M2M, mTunableTableM2M, &mRTDmaConfigM2M},
    {TUNABLE_MODE_FRONT_M2M, mTunableTableM2M, &mRTDmaConfigM2M},
    {TUNABLE_MODE_KVZ, mTunableTableKVZ, &mRTDmaConfigKVZ},
    {TUNABLE_MODE_M2M_STATS0, mTunableTableM2MStats0, &mRTDmaConfigM2MStats0},
    {TUNABLE_MODE_M2M_STATS1, mTunableTableM2MStats1, &mRTDmaConfigM2MStats1},
};
// The first load of a set records one original value per triplet in an array of this many entries.
static_assert(std::ranges::all_of(modes,
                                  [](const ModeTables& it) {
                                      return it.tunables.size() <= MAX_TUNABLES_COUNT_FISKE;
                                  }),
              "(tunable_entry_cnt / 3) <= MAX_TUNABLES_COUNT_FISKE");

// --- the same in all modes ----------------------------------------------------------------------

constexpr Run clock_gating = {{0x1000, 0x00000003, 0x00000001}, 107};
// This run and the next two set fields in the first word of the same engines. Their masks don't
// overlap, so none of them touches another's bits.
constexpr Run fifo_sizes = every_dma_engine({0x0, 0x0000FF00, 0x00001000});
constexpr Run time_outs = every_dma_engine({0x0, 0x00FF0000, 0x00400000});
constexpr Run cache_hints = every_dma_engine({0x0, 0xF0000000, 0x50000000});
// Covers 118 neighbouring registers, from 0x2000 to 0x21D4.
constexpr Run memory_margins = {{0x2000, 0x0000000F, 0x00000005}, 118}; // the later chip needs none

// 107 + 3 * 80 + 118 = 465; without the memory margins, 347 are left for the later chip.
constexpr auto mTunableTableStatic =
    table<465>({clock_gating, fifo_sizes, time_outs, cache_hints, memory_margins});
constexpr auto mTunableTableStaticB0 =
    table<347>({clock_gating, fifo_sizes, time_outs, cache_hints});
// Three settings for each of 15 units that lie 0x40 apart, so the last unit starts at 0x100 + 14 *
// 0x40 = 0x480.
constexpr auto mTunableTableTarsa = table<45>({
    {{0x100, dma_config_mask, 0x04000040}, 15, 0x40},
    {{0x110, 0x0000000F, 0x00000004}, 15, 0x40}, // burst length
    {{0x114, 0x000000FF, 0x00000008}, 15, 0x40}, // open requests
});
// The two runs interleave: reads take 0x100, 0x108 and so on up to 0x150, writes the word after
// each, up to 0x154.
constexpr auto mTunableTableIspAXI2AF = table<22>({
    {{0x100, 0x000003FF, 0x00000040}, 11, 8}, // credits for reads
    {{0x104, 0x000003FF, 0x00000080}, 11, 8}, // and for writes
});
// These registers are 64 bits wide, so one triplet can set fields in both halves: the first sets
// 0x20 in the lowest byte and 0x10 in the byte from bit 32 on.
constexpr TunableTriplet64 mTunableTableWispSorvin[] = {
    {0x140100, 0x0000'00FF'0000'00FF, 0x0000'0010'0000'0020},
    {0x140108, 0x0000'000F'0000'0000, 0x0000'0004'0000'0000},
    {0x140110, 0x0000'0000'0000'FFFF, 0x0000'0000'0000'0400},
    {0x140118, 0x8000'0000'0000'0003, 0x8000'0000'0000'0001},
};
constexpr auto mTunableTableWispWrap = table<3>({{{0x410, 0x000000FF, 0x00000020}, 3}});
constexpr auto mTunableTablePIODMA = table<6>({{{0x60, 0x000000FF, 0x00000010}, 6}});
constexpr auto mTunableTableSMB = table<1>({{{0x38, 0x000000FF, 0x00000004}}}); // spike filter
constexpr auto mTunableTableMIPICSI2ISP = table<1>({{{0xf0, 0x00000001, 0x00000001}}});

// Blocks of the same kind share a table, which is written once at each of these addresses.
constexpr std::uintptr_t depth_engines[] = {0x22BA00000, 0x22BA10000};
constexpr std::uintptr_t fabric_bridge[] = {0x22A000000};
constexpr std::uintptr_t core[] = {0x22B000000};
constexpr std::uintptr_t core_wrapper[] = {0x22B400000};
constexpr std::uintptr_t register_dma[] = {0x22BA84000, 0x22BA86000};
constexpr std::uintptr_t buses[] = {0x22BAB0000, 0x22BAB1000, 0x22BAB2000, 0x22BAB3000};
constexpr std::uintptr_t mipi_receivers[] = {0x22BAB8000, 0x22BABA000, 0x22BABC000};

constexpr StaticTable first_isp = {isp_banks, mTunableTableStatic};
constexpr StaticTable later_isp = {isp_banks, mTunableTableStaticB0};
// The first entry must stay first, as tarsa_table() picks it by position. The core has no 32-bit
// triplets, just wide ones, and that is how the manager's Load() tells which kind to write.
constexpr StaticTable surroundings[] = {
    {depth_engines, mTunableTableTarsa},        {fabric_bridge, mTunableTableIspAXI2AF},
    {core, {}, mTunableTableWispSorvin},        {core_wrapper, mTunableTableWispWrap},
    {register_dma, mTunableTablePIODMA},        {buses, mTunableTableSMB},
    {mipi_receivers, mTunableTableMIPICSI2ISP},
};

} // namespace

// Null for a mode that isn't listed; the caller has to deal with that.
const ModeTables* tables_of(std::uint32_t mode) {
    const auto found = std::ranges::find(modes, mode, &ModeTables::mode);
    return found != std::end(modes) ? found : nullptr;
}

// Revision 0 gets the table with the memory margins, and any other revision the one without.
const StaticTable& isp_table(std::uint32_t chipRevision) {
    return chipRevision == 0 ? first_isp : later_isp;
}
const StaticTable& tarsa_table() { return surroundings[0]; }
std::span<const StaticTable> surrounding_tables() { return surroundings; }

} // namespace fiske
