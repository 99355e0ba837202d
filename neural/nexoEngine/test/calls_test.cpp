// Calls: their events and statistics, their refusal, their repetition.

#include "neural/common/Debug/CTraceBuffer.h"
#include "neural/nexoEngine/callManager/CNexoCallManagerFiske.h"
#include "neural/nexoEngine/test/subject.h"
#include "platform/korvo/port.h"

using testing::ElementsAre;
using testing::HasSubstr;

namespace {

using Call = sCQelCmdProcedureCall;

std::vector<std::pair<std::uint32_t, std::uint32_t>> tasks_and_types(const Subject& it) {
    std::vector<std::pair<std::uint32_t, std::uint32_t>> all;
    for (const auto event : it.debug_events())
        all.emplace_back(+event.tid, +event.type);
    return all;
}

} // namespace

TEST_F(NeuralEngine, ACallReportsItsStartItsEndAndItsStatistics) {
    Subject it(host, {counting_network(1), counting_network(3)});
    ASSERT_TRUE(host.create_process(*host.load(it.load)) && it.start());
    const Holdings before = holdings();
    EXPECT_EQ(before.domains_on, 0u);
    tasks().set_td_time(24'000);
    it.statistics().untouched = 0x1234;
    const Call call = it.with_statistics(it.call(4, 1), 348);
    ASSERT_EQ(it.run(call), ProgramEvent::completed);

    EXPECT_THAT(kinds(call.uuid), ElementsAre(0, 1));
    EXPECT_THAT(events().back(), testing::FieldsAre(testing::_, call.uuid, 1, 1, 1, 1));
    EXPECT_THAT(it.statistics(), testing::FieldsAre(0x100, 0x1234, 1, 1, 1, call.uuid & 0xffffffff,
                                                    7, 1, 36, 312, testing::FieldsAre(15, 5, 5)));
    using P = std::pair<std::uint32_t, std::uint32_t>;
    EXPECT_THAT(tasks_and_types(it), ElementsAre(P{0, 6}, P{0, 3}, P{0, 5}, P{2, 3}, P{2, 5}));
    EXPECT_NEAR(it.debug_events()[4].tick - it.debug_events()[1].tick, 3 * 6000, 30);

    // A small buffer keeps the first ones, and the smallest none.
    for (const std::uint32_t capacity : {2, 0}) {
        std::memset(&it.statistics(), 0xEE, it.statistics_size);
        ASSERT_EQ(it.run(it.with_statistics(it.call(4, 1), 48 + 20 * capacity + 19)), 1u);
        EXPECT_THAT(it.statistics().dbgEvent,
                    testing::FieldsAre(capacity, capacity, capacity != 0 ? 5 : 0));
        EXPECT_EQ(reinterpret_cast<std::uint8_t*>(&it.statistics())[48 + 20 * capacity], 0xEE);
    }
    EXPECT_EQ(holdings(), before);
}

TEST_F(NeuralEngine, ACallThatCannotRunEndsAsAbortedAndTakesNothing) {
    Subject it(host, std::vector(4, counting_network(2)));
    it.operation(1).type = 1;
    it.procedure(2)[0] = 2;
    it.procedure(3)[0] = 7;
    ASSERT_TRUE(it.start());
    const Holdings before = holdings();
    const auto heap = static_cast<std::uint32_t>(korvo::extra_heap.base);

#define WRONG(also_unverified, ...)                                                                \
    {                                                                                              \
#__VA_ARGS__, also_unverified, [&](Call & call) { __VA_ARGS__; }                           \
    }
    const struct {
        const char* what;
        bool also_unverified;
        std::function<void(Call&)> spoil;
    } cases[] = {
        WRONG(true, ++call.programId),
        WRONG(true, call.processId = 512),
        WRONG(true, call.procedureId = 4),
        WRONG(true, call = it.with_statistics(it.call(4, 1))), // no operation of the engine's
        WRONG(true, call.procedureId = 2),                     // a graph
        WRONG(true, call = it.call(4, 3)),
        WRONG(true, call.nbfOfbuffers = 2), // a base-address register stays without its buffer
        WRONG(true, call.buffers[1].buffer = heap),
        WRONG(true, call.buffers[1].buffer = 0x1000),
        WRONG(true, call.statsBuffer.size = 47),
        WRONG(false, --call.buffers[1].size),
        WRONG(false, call.buffers[0].flags = 0),
        WRONG(false, call.buffers[call.nbfOfbuffers++] =
                         sCQelBufferDescriptor::of(99, {}, call.buffers[0].buffer, 1)),
    };
    for (const bool verified : {true, false}) {
        set(Manager::verification, verified);
        for (const auto& [what, also_unverified, spoil] : cases) {
            const bool refused = verified || also_unverified;
            for (int often = 0; often < (refused ? 33 : 1); ++often) { // more than it has slots
                Call call = it.with_statistics(it.call());
                spoil(call);
                ASSERT_EQ(it.run(call), refused ? 2u : 1u) << what << machine.stop_text();
                ASSERT_EQ(kinds(call.uuid).size(), refused ? 1u : 2u) << what;
                events().clear();
            }
        }
    }
    Call call = it.with_statistics(it.call());
    call.statsBuffer.buffer = heap;
    EXPECT_EQ(it.run(call), ProgramEvent::completed) << "it does without statistics";

    set(Manager::bypass, 0);
    EXPECT_EQ(it.run(it.call()), ProgramEvent::aborted);
    set(Manager::bypass, 1);
    EXPECT_EQ(it.run(it.call()), ProgramEvent::completed);
    EXPECT_EQ(holdings(), before);
}

TEST_F(NeuralEngine, OfTwoBuffersWithOneIndexTheLaterCounts) {
    Subject it(host, 2);
    ASSERT_TRUE(it.start());
    Call call = it.call();
    call.buffers[call.nbfOfbuffers++] = call.buffers[1];
    call.buffers[3].buffer += 16;
    ASSERT_EQ(it.run(call), ProgramEvent::completed);
    EXPECT_EQ(it.result(), 0);
    EXPECT_EQ(it.output().data()[16], std::byte{2});
}

/// Its compiler may leave anything in the descriptor of the weights.
TEST_F(NeuralEngine, AProgramWithoutWeightsFindsItsTasks) {
    const chip::NetworkLayer largest{.operation = chip::layer::Operation::max_pooling};
    Subject it(host, {{{4, 4, 1}, {largest, largest}}});
    it.load.kernelSection.flags = 0;
    it.load.kernelSection.bufIndex = it.operation(0).nexo.bar[1].bufIndex =
        it.load.tdSection.bufIndex;
    ASSERT_TRUE(it.start());
    EXPECT_EQ(it.run(it.call()), ProgramEvent::completed);
}

TEST_F(NeuralEngine, ASenselessTdEndsItsListWithADebugEvent) {
    Subject it(host, 4);
    ASSERT_TRUE(it.start());
    const auto layer = [&]() -> auto& {
        return it.at<chip::layer::Registers>(it.load.tdSection, it.td_place(2).offset + 40);
    };
    const std::function<void()> spoils[] = {
        [&] { layer().operation = {}; },
        [&] { layer().output.place.bar = 7; },
        [&] { layer().weights.offset = 0x7000000; },
        [&] { layer().output.width = 5; },
        [&] { it.td(1).Hdr5 = 0xF0000000; },
        [&] { neural::td::Last.put(it.td(2).Hdr0, 1); },
    };
    const std::vector loaded(it.memory.data, it.memory.data + it.memory.size);
    auto& debug_events = host.back_channel().debug_events;
    for (const auto& spoil : spoils) {
        std::ranges::copy(loaded, it.memory.data);
        spoil();
        const Call call = it.call();
        ASSERT_EQ(it.run(call), ProgramEvent::completed);
        ASSERT_EQ(debug_events.size(), 1u);
        EXPECT_EQ(debug_events[0].uuid, call.uuid);
        EXPECT_EQ(debug_events[0].word, 2u);
        EXPECT_EQ(it.result(), 0);
        debug_events.clear();
    }
}

TEST_F(NeuralEngine, EventsArePrintedInTheModeThatTheHostHasChosen) {
    tasks().set_td_time(24'000);
    const char* const wanted[] = {
        "^$",
        "Net ID : [0-9]+\n TID +Event +Tick\n-+\n( +0 +[A-Za-z]+ +[0-9]+\n){3} +1 +Start.* 2 +End",
        "2 +End +[0-9]+\n\n\\*+ Total time: 180.. ticks, 300. us",
        "for 3 TDs\n.*TD\\[    0\\], +[0-9]+, 100.\nTD\\[    1\\], +[0-9]+, 100.\n.* 300. us",
        "^TaskSwitchStat: 0 times for Net",
        "Ticks\n-+\n +0 +Start +[0-9]+\n +2 +End +[0-9]+\n\\*+ Total time: 180.. ticks, 300. us",
        "^$",
    };
    for (std::uint32_t mode = 0; mode < std::size(wanted); ++mode) {
        set(Manager::debug_event_mode, mode);
        Subject it(host, 3);
        ASSERT_TRUE(it.start());
        log.clear();
        ASSERT_EQ(it.run(it.call()), ProgramEvent::completed);
        host.rest(5);
        EXPECT_THAT(log, testing::ContainsRegex(wanted[mode])) << mode;

        // A task id beyond the tables is dropped.
        neural::td::TaskID.put(it.td(2).Hdr0, 3);
        ASSERT_EQ(it.run(it.call()), ProgramEvent::completed);
        ASSERT_TRUE(it.stop());
    }
}

TEST_F(NeuralEngine, ARepeatedCallReportsItsFirstStartAndItsLastEnd) {
    Subject it(host, 2);
    ASSERT_TRUE(it.start());
    const Holdings before = holdings();
    set(CNexoCallManagerFiske::repeat_count, 20);
    for (const std::uint64_t td_time : {48, 48, 24'000, 24'000}) {
        tasks().set_td_time(td_time);
        const std::uint64_t runs = tasks().counts().finished;
        const Call call = it.with_statistics(it.call());
        ASSERT_EQ(it.run(call), ProgramEvent::completed);
        EXPECT_EQ(tasks().counts().finished - runs, 22u);
        EXPECT_EQ(holdings(), before);
        EXPECT_THAT(kinds(call.uuid), ElementsAre(0, 1));
    }
    EXPECT_THAT(log, HasSubstr("Waited out one batch done 16\n"));
}

TEST_F(NeuralEngine, ARepeatThatFindsNoRoomEndsAsAborted) {
    Subject it(host, 1), other(host, 1);
    ASSERT_TRUE(it.start() && other.start());
    // First the process runs out of slots, then the priority's queue is full.
    for (Subject* const filler : {&it, &other}) {
        tasks().hold(true);
        set(CNexoCallManagerFiske::repeat_count, 1);
        for (int n = 0; n < 28; ++n)
            filler->send();
        host.rest(50);
        set(CNexoCallManagerFiske::repeat_count, 20);
        const Call call = it.call();
        ASSERT_TRUE(host.call(call));
        host.rest(50);
        EXPECT_THAT(kinds(call.uuid), ElementsAre()) << "some runs still wait";
        tasks().hold(false);
        ASSERT_EQ(host.tell(CQEL_CMD_STOP), CQEL_STATUS_SUCCESS);
        host.rest(5);
        EXPECT_THAT(kinds(call.uuid), ElementsAre(0, 2));
        EXPECT_EQ(it.run(it.call()), ProgramEvent::completed);
    }
}

TEST_F(NeuralEngine, AFunctionHearsOfEveryEndOfItsCall) {
    Subject it(host, 2);
    ASSERT_TRUE(it.start());
    std::vector<std::pair<std::uintptr_t, int>> heard;
    const auto hear = [](std::uint32_t, std::uint32_t, std::uint32_t, std::uint64_t,
                         eEngineRequestCallBackEvent event, void* list, std::uintptr_t value) {
        static_cast<decltype(heard)*>(list)->emplace_back(value, event);
    };
    const auto send = [&](std::uintptr_t value, std::uint32_t priority) {
        on_firmware([&] {
            CNexoCallManagerFiske::instance->SendCall(it.call(priority), {hear, &heard, value});
        });
        host.rest(1);
    };
    send(10, 0);
    send(11, 8);
    tasks().hold(true);
    send(12, 1);
    ASSERT_TRUE(it.stop());
    using P = std::pair<std::uintptr_t, int>;
    EXPECT_THAT(heard, ElementsAre(P{10, 0}, P{10, 1}, P{11, 2}, P{12, 0}, P{12, 2}));
    EXPECT_TRUE(events().empty());
}

TEST_F(NeuralEngine, TheTraceBufferKeepsTheLatestLines) {
    Subject it(host, 2);
    set(Manager::debug_level, CTraceBuffer::traceBit);
    ASSERT_TRUE(it.start());
    ASSERT_EQ(it.run(it.call()), ProgramEvent::completed);
    on_firmware([] {
        CTraceBuffer& trace = *CTraceBuffer::instance;
        std::string all;
        for (const sTraceEntry& entry : std::span(trace.Entries(), 1024))
            all += entry.text;
        EXPECT_THAT(all, HasSubstr("NetStat numTSR 0 nTd 2"));
        EXPECT_THAT(all, HasSubstr("BarIndex 1 is for Kernel"));

        trace.resetTraceBuffer();
        for (int line = 3; line <= 1025; ++line)
            trace.addItem(7, "%-200d", line);
        EXPECT_EQ(trace.Entries()[0].flags, sTraceEntry::in_use | 1025);
        EXPECT_EQ(trace.Entries()[0].text, "1025" + std::string(123, ' '));
    });
}
