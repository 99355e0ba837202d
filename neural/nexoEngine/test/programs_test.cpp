// Loading: what is refused, what is patched, how much fits.

#include "neural/nexoEngine/test/subject.h"
#include "platform/korvo/port.h"

#include <deque>

namespace td = neural::td;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

// A table starts with the number of its entries, so the section's first word can be read or
// changed as the count.
std::uint32_t& count_of(Subject& it, const sCQelBufferDescriptor& section) {
    return it.at<std::uint32_t>(section);
}
std::uint32_t firmwares_heap() { return static_cast<std::uint32_t>(korvo::extra_heap.base); }
std::uint32_t window_end() {
    return static_cast<std::uint32_t>(pellum::board.shared_base + pellum::board.shared_size);
}

// The verdicts tell apart checks that can be switched off from those that can't. A program marked
// refused_when_verified loads once verification is off.
enum Verdict { loads, refused_when_verified, always_refused };
struct Spoiled {
    const char* what;
    Verdict verdict;
    void (*spoil)(Subject&);
};

// Keeps the text of the change for the failure message and wraps the change itself in a lambda
// without captures, which converts to the plain function pointer in Spoiled. The arguments are
// variadic because some changes contain commas.
#define SPOIL(verdict, ...)                                                                        \
    {                                                                                              \
#__VA_ARGS__, verdict, [](Subject & it) { __VA_ARGS__; }                                   \
    }

// What is spoilt in a program with two operations of three TDs each.
const Spoiled spoiled_programs[] = {
    SPOIL(loads, it.load.kernelSection.buffer = window_end() - it.load.kernelSection.size),
    SPOIL(always_refused,
          it.load.kernelSection.buffer = window_end() - it.load.kernelSection.size + 1),
    SPOIL(always_refused, it.load.tdSection.size = 0xFFFFFFFF),
    SPOIL(always_refused, it.load.tdSection.buffer = 0x1000),
    SPOIL(always_refused, it.load.tdSection.buffer = firmwares_heap()),
    SPOIL(always_refused, it.load.kernelSection.buffer = firmwares_heap()),
    SPOIL(always_refused, it.load.genericSection.size = 0),
    SPOIL(always_refused, it.load.tdPropSection.buffer = 0),
    SPOIL(always_refused, it.load.operationSection.flags = 0),
    SPOIL(always_refused, it.load.procedureSection.size = 3),
    SPOIL(refused_when_verified, it.load.tdSection.flags = 0),
    SPOIL(refused_when_verified, it.load.kernelSection.flags = 0),
    SPOIL(refused_when_verified, it.load.kernelSection.bufIndex = 0),
    SPOIL(refused_when_verified, it.load.kernelPropSection.flags = 1),
    SPOIL(refused_when_verified, it.load.kernelPropSection = it.load.operationSection),

    SPOIL(refused_when_verified, count_of(it, it.load.genericSection) = 2),
    SPOIL(refused_when_verified, --it.load.genericSection.size),
    SPOIL(refused_when_verified, it.declared(1).flags = 0),
    SPOIL(loads, it.declared(1).type = 5),
    SPOIL(refused_when_verified, it.declared(1).type = 6),
    SPOIL(refused_when_verified, it.declared(4).bufIndex = it.declared(1).bufIndex),

    SPOIL(always_refused, count_of(it, it.load.operationSection) = 3),
    SPOIL(
        loads,
        it.operation(1) =
            {3, {.firstTd = 9, .carried = 0, .lastTd = 2, .engines = 99, .barNbr = 99, .bar = {}}}),
    SPOIL(refused_when_verified, it.operation(1).type = 4),
    SPOIL(loads, it.operation(1).nexo.barNbr = 8),
    SPOIL(refused_when_verified, it.operation(1).nexo.barNbr = 9),
    SPOIL(refused_when_verified, it.operation(1).nexo.bar[4].barIndex = 8),
    SPOIL(refused_when_verified, it.operation(1).nexo.bar[4].bufIndex = 77),
    SPOIL(always_refused, it.operation(1).nexo.lastTd = 6),
    SPOIL(always_refused, it.operation(1).nexo.lastTd = 2),

    SPOIL(always_refused, count_of(it, it.load.procedureSection) = 129),
    SPOIL(always_refused, it.procedure(1)[1] = 2),
    SPOIL(always_refused, it.procedure(1)[6] = 2),
    SPOIL(loads, it.procedure(1)[3] = 240),
    SPOIL(always_refused, it.procedure(1)[3] = 244), // in the record, behind the section
    SPOIL(always_refused, it.procedure(0)[3] = 0xFFFFFFF8),
    SPOIL(always_refused, it.procedure_place(1).offset = 0xFFFFFFFC),
    SPOIL(refused_when_verified, ++it.procedure_place(0).size),

    SPOIL(always_refused, count_of(it, it.load.tdPropSection) = 7),
    SPOIL(always_refused, it.td_place(5).offset = 0xFFFFFF00),
    SPOIL(always_refused, it.td_place(5).size += 4),
    SPOIL(always_refused, it.td_place(5).size = 24),
    SPOIL(always_refused, it.td_place(5).size -= 4), // its last group has lost its word
    SPOIL(always_refused, it.td_place(5).taskId = 1),
    SPOIL(always_refused, it.td(5).Hdr0 = it.td_place(5).taskId = 1),
    SPOIL(always_refused, it.td(5).Hdr6 = 0x0F0000),
    SPOIL(always_refused, td::FirstRegister.put(it.td(5).Hdr7, td::register_words)),
    SPOIL(refused_when_verified, it.td_place(5) = it.td_place(2)),
};

} // namespace

TEST_F(NeuralEngine, SpoiledProgramsAreRefusedAndLeaveNothingBehind) {
    Subject it(host, {counting_network(3), counting_network(3)}, {.wrong_links = true});
    const Holdings before = holdings();
    for (const bool verified : {true, false}) {
        set(Manager::verification, verified);
        for (const auto& [what, verdict, spoil] : spoiled_programs) {
            // Brings back the good program before each change. Both the last change and the
            // patches of a successful load are still in the memory.
            it.restore();
            spoil(it);
            // Taken after the change but before the load, so it covers just what the firmware
            // does. A program that is always refused must be turned down before the first patch is
            // written.
            const std::uint32_t untouched = chip::digest({it.memory.data, it.memory.size});
            it.id = host.load(it.load);
            // The right side is true for `loads` in both rounds, for refused_when_verified in the
            // second round alone, and for always_refused in neither.
            EXPECT_EQ(it.id.has_value(),
                      verdict == loads || (verdict != always_refused && !verified))
                << what << ", verified: " << verified;
            if (verdict == always_refused) {
                EXPECT_EQ(chip::digest({it.memory.data, it.memory.size}), untouched) << what;
            }
            ASSERT_TRUE(it.stop()) << what << machine.stop_text();
        }
    }
    // Compared once, after all changes and both rounds, so that even a small leak from one refusal
    // shows.
    EXPECT_EQ(holdings(), before);
}

TEST_F(NeuralEngine, AFirstTdOf1024BytesIsRefused) {
    for (const bool read_only : {false, true}) {
        set(Manager::td_read_only, read_only);
        // The limit holds whether or not the TDs may be written to, since a program with a first
        // TD this large must not load either way.
        EXPECT_EQ(host.load(Subject(host, 2, {.td_size = 1024}).load), std::nullopt);
    }
}

TEST_F(NeuralEngine, LoadingLinksTheTdsAndEnablesTheirEvents) {
    Subject it(host, 3, {.wrong_links = true});
    // The mark 0xABCD in the upper half and ones in the lower show which bits loading keeps. Hdr3
    // ends as 0xABCD1C68: its upper half is kept and its lower half written anew.
    for (std::size_t n = 0; n < 3; ++n)
        it.td(n).Hdr2 = it.td(n).Hdr3 = 0xABCDFFFF;
    it.operation(0).nexo.firstTd = 5; // the only operation has all TDs, whatever it says
    // A count of 0 is taken as a single operation, and loading writes the 1 back into the table,
    // as checked below.
    count_of(it, it.load.operationSection) = 0;
    ASSERT_TRUE(it.start());

    const auto words = [&](std::size_t n) {
        const nexo_TD_HEADER_t& header = it.td(n);
        return std::vector{header.Hdr0, header.Hdr1, header.Hdr2, header.Hdr3, header.Hdr5};
    };
    // The last column is the link to the next TD. The TDs lie 512 bytes apart, so the first links
    // to 512, the second to 1024 and the last to nothing.
    EXPECT_THAT(words(0), ElementsAre(0x0010000, 108 << 16, 0x2000, 0xABCD1C68, 512));
    EXPECT_THAT(words(1), ElementsAre(0x1010001, 108 << 16, 0x2000, 0xABCD1C00, 1024));
    EXPECT_THAT(words(2), ElementsAre(0x3010002, 0, 0xABCD2022, 0xABCD1C68, 0));
    EXPECT_EQ(count_of(it, it.load.operationSection), 1u);
    // The wrong links were reported as well as replaced: 0x400 is the 1024 that the second TD
    // should link to.
    EXPECT_THAT(log, HasSubstr("TD Next Pointer is not consistent with TD Prop 0x4 0x400"));
    EXPECT_EQ(host.link().memory().blocks().back().tag, 0x50524F43u);
    EXPECT_EQ(it.run(it.call()), ProgramEvent::completed);
    EXPECT_EQ(it.result(), 3);
}

TEST_F(NeuralEngine, TheStatisticsSizeCountsTheEnabledEvents) {
    // A size is 48 bytes plus 20 for each event: 348 = 48 + 20 * 15 and 168 = 48 + 20 * 6.
    const struct {
        std::uint32_t tds, td_debug, event_mode, read_only, size;
    } cases[] = {
        {3, 1, 0, 0, 348}, {3, 0, 0, 0, 168}, {3, 0, 3, 0, 228},
        {3, 0, 5, 0, 168}, {1, 1, 0, 0, 168}, {76, 1, 0, 1, 48 + 20 * 1064},
    };
    for (const auto& row : cases) {
        set(Manager::td_debug, row.td_debug);
        set(Manager::debug_event_mode, row.event_mode);
        set(Manager::td_read_only, row.read_only);
        Subject it(host, row.tds);
        ASSERT_TRUE(it.start());
        EXPECT_EQ(host.statistics_size(*it.id), row.size);
        // With read-only TDs loading must not write the event word into the program's memory, so
        // Hdr3 is still 0. In the other rows it has been filled in.
        EXPECT_EQ(it.td(0).Hdr3 == 0, row.read_only);
        // Given a number of events, the size follows from it alone: 48 + 20 * 5 = 148.
        EXPECT_EQ(host.statistics_size(*it.id, 5), 148u);
        // 0x10000000 events of 20 bytes need 0x140000000 bytes, which doesn't fit into 32 bits.
        // That has to be refused, not cut down to a small size.
        EXPECT_EQ(host.statistics_size(*it.id, 0x10000000), std::nullopt);
        EXPECT_EQ(host.statistics_size(*it.id + 1), std::nullopt);
        ASSERT_TRUE(it.stop());
    }
}

TEST_F(NeuralEngine, IdsGoOutInTheOrderInWhichTheyCameBackAndNameOnlyWhatExists) {
    Subject it(host, 1);
    for (const std::uint32_t id : {0, 1, 2})
        EXPECT_EQ(host.load(it.load), id);
    EXPECT_TRUE(host.unload(1));
    // Id 1 has just come back but goes to the end of the line, so the next program gets 3, which
    // was never used.
    EXPECT_EQ(host.load(it.load), 3u);

    EXPECT_EQ(host.create_process(2), 0u);
    EXPECT_EQ(host.create_process(1), std::nullopt);
    // A program with a living process can't be unloaded, nor can one that is already gone, and 256
    // lies behind the last id.
    EXPECT_FALSE(host.unload(2) || host.unload(1) || host.unload(256));
    // Process 0 exists but belongs to program 2, so naming program 0 with it must fail. Process 1
    // was never made, and 512 is out of range.
    EXPECT_FALSE(host.terminate(0, 0) || host.terminate(2, 1) || host.terminate(2, 512));
    EXPECT_TRUE(host.terminate(2, 0) && host.unload(2));
}

TEST_F(NeuralEngine, AllProgramsAndProcessesThatTheHostIsPromisedFit) {
    const Holdings before = holdings();
    std::deque<Subject> programs;
    std::vector<std::pair<Subject*, std::uint32_t>> processes;
    for (std::uint32_t n = 0; n < 240; ++n) {
        Subject& it = programs.emplace_back(host, 1 + n % 5);
        ASSERT_TRUE(it.id = host.load(it.load)) << n;
    }
    // 496 processes share 240 programs: two for each program, and a third for the first 16.
    for (std::uint32_t n = 0; n < 496; ++n) {
        Subject& it = programs[n % 240];
        ASSERT_EQ(host.create_process(*it.id), n);
        processes.emplace_back(&it, n);
    }
    for (const auto& [it, process] : processes) {
        sCQelCmdProcedureCall call = it->with_statistics(it->call());
        call.processId = process;
        // Processes of one program write to the same output. Without clearing it, the result of an
        // earlier process could pass for this one's.
        it->output()[0] = {};
        ASSERT_EQ(it->run(call), ProgramEvent::completed);
        // The result is the program's number of TDs. Process 243 belongs to program 243 % 240 = 3,
        // which has 1 + 3 = 4 of them.
        ASSERT_EQ(it->result(), 1 + process % 240 % 5);
    }

    // Beyond the camera's share, there is a refusal.
    Subject& last = programs.back();
    // Sixteen more of each use up the ids: processes go up to 511 and programs to 255. The next of
    // either kind is refused.
    for (std::uint32_t n = 496; n < 512; ++n) {
        ASSERT_EQ(host.create_process(*last.id), n);
        processes.emplace_back(&last, n);
        ASSERT_EQ(host.load(last.load), n - 256);
    }
    EXPECT_EQ(host.create_process(*last.id), std::nullopt);
    EXPECT_EQ(host.load(last.load), std::nullopt);

    // Processes have to go first, because a program that still has one can't be unloaded.
    for (const auto& [it, process] : processes)
        ASSERT_TRUE(host.terminate(*it->id, process));
    for (std::uint32_t id = 0; id < 256; ++id)
        ASSERT_TRUE(host.unload(id));
    EXPECT_EQ(holdings(), before);
}

TEST_F(NeuralEngine, TablesThatChangeAfterLoadingAreOnlyReported) {
    Subject it(host, {counting_network(2), counting_network(3)});
    set(Manager::info_print, 4);
    ASSERT_TRUE(it.id = host.load(it.load));
    // Overwrites the four tables in the host's memory once the firmware has read them. The process
    // and the call that follow have to work from what was taken in at loading.
    for (const auto& section : {it.load.genericSection, it.load.operationSection,
                                it.load.procedureSection, it.load.tdPropSection})
        std::memset(&it.at<char>(section), 0xFF, section.size);
    ASSERT_TRUE(it.process = host.create_process(*it.id));
    EXPECT_EQ(it.run(it.call(4, 1)), ProgramEvent::completed);
    // Procedure 1 has three TDs, so 3 shows that the right operation was still found.
    EXPECT_EQ(it.result(), 3);
    ASSERT_TRUE(it.stop());
    for (const std::string name : {"Generic", "Operation", "Procedure", "TdProp"})
        EXPECT_THAT(log, HasSubstr("[Fail] " + name + " section sanity check"));
}

TEST_F(NeuralEngine, DumpsBringAProgramAndItsCallToTheHostsFiles) {
    Subject it(host, 2);
    // The debug section points into the firmware's own heap. The program has to load and run all
    // the same, but these bytes must not be written to a file, as the last check shows.
    it.load.opDbgSection =
        sCQelBufferDescriptor::of(9, neural::section_buffer, firmwares_heap(), 8);
    set(Manager::dump, 1);
    ASSERT_TRUE(it.start());
    ASSERT_EQ(it.run(it.call()), ProgramEvent::completed);
    auto& files = host.back_channel().files;
    EXPECT_EQ(files["./program/td.bin"], it.program.tds);
    EXPECT_EQ(files["./program/program.bin"].size(), 376u);
    // This is the output of the call: a network that counts its two TDs leaves a 2 in each of the
    // 16 bytes.
    EXPECT_EQ(files["./program/iobuf1-4.bin"], std::vector(16, std::byte{2}));
    EXPECT_FALSE(files.contains("./program/opDbg.bin"));
}

/// Each program, process and statistics buffer is tracked, and so is each command's own buffer.
TEST_F(NeuralEngine, CommandsHaveRoomBesideAllThatIsPromised) {
    // Each program gets a table of its own here and each call a statistics buffer of its own.
    // Shared ones could be tracked together, and the test would then need less room than the host
    // may ask for.
    const chip::SharedMemory tables = machine.lend(240 * 16);
    const chip::SharedMemory statistics = machine.lend(192 * 64);
    std::deque<Subject> programs;
    std::vector<std::pair<const Subject*, std::uint32_t>> processes;
    for (std::uint32_t n = 0; n < 240; ++n) {
        Subject& it = programs.emplace_back(host, 1);
        it.load.kernelPropSection = sCQelBufferDescriptor::of(
            1006, neural::section_buffer, static_cast<std::uint32_t>(tables.address) + 16 * n, 4);
        ASSERT_TRUE(it.id = host.load(it.load)) << n;
    }
    for (std::uint32_t n = 0; n < 496; ++n) {
        const Subject& it = programs[n % 240];
        const std::optional process = host.create_process(*it.id);
        ASSERT_TRUE(process) << n;
        processes.emplace_back(&it, *process);
    }
    tasks().hold(true);
    // 192 calls over six priorities make 32 for each, as many as may wait for one. They come from
    // 192 different processes, so no process runs out of slots.
    for (std::uint32_t n = 0; n < 192; ++n) {
        const auto& [program, process] = processes[n];
        sCQelCmdProcedureCall call = program->call(2 + n % 6);
        call.processId = process;
        call.statsBuffer = sCQelBufferDescriptor::of(
            0, neural::output_buffer, static_cast<std::uint32_t>(statistics.address) + 64 * n, 48);
        ASSERT_TRUE(host.call(call)) << n;
    }
    // With the engine held, everything above is still tracked, and a further command must find
    // room for its own buffer.
    EXPECT_EQ(host.tell(CQEL_CMD_PING), CQEL_STATUS_SUCCESS);
    tasks().hold(false);
    host.rest(50);
    EXPECT_EQ(ended().size(), 192u);
    EXPECT_TRUE(std::ranges::none_of(events(), [](const auto& it) { return it.kind == 2; }));
}
