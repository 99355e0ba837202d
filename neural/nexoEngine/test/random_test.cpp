// Long runs of whatever a host might do.

#include "arch/tag.h"
#include "neural/nexoEngine/test/subject.h"

// The compiler brings this function but not its header.
extern "C" std::size_t __sanitizer_get_current_allocated_bytes();

namespace {

// Turns one seed into every random choice of the tests below, so a run repeats when NEURAL_SEED is
// set to the printed value. The members must keep their order: seed_ is initialised first and
// random_ is built from it.
class Mutator {
  public:
    Mutator() { std::cout << "NEURAL_SEED=" << seed_ << std::endl; }

    // The limit must be above 0, since the remainder is taken by it. The answer runs from 0 to
    // limit - 1.
    std::uint32_t below(std::size_t limit) { return static_cast<std::uint32_t>(random_() % limit); }
    bool one_in(std::uint32_t cases) { return below(cases) == 0; }

    /// Prefers words that are in use, and values near the old one or at a boundary.
    void mutate(void* data, std::size_t size) {
        // Works on whole 32-bit words, so up to three bytes at the end stay untouched. The data
        // must be aligned for them and hold at least one.
        const std::span words(static_cast<std::uint32_t*>(data), size / 4);
        std::size_t at = below(words.size());
        // Eight more draws make a word in use likely, but a zero can still be hit: if half the
        // words are zero, all nine draws miss in one case of 512.
        for (int tries = 0; tries < 8 && words[at] == 0; ++tries)
            at = below(words.size());
        constexpr std::uint32_t edges[] = {0, 1, 2, 8, 128, 1024, 0xFFFF, 0x7FFFFFFF, 0xFFFFFFFC};
        // All the candidates are computed, from left to right, before one is picked. The second
        // one moves the word by -4 to +4 and may wrap: 2 with a draw of 0 becomes 0xFFFFFFFE.
        const std::uint32_t values[] = {
            words[at] ^ 1u << below(32),           words[at] + below(9) - 4,
            edges[below(std::size(edges))],        words[below(words.size())],
            static_cast<std::uint32_t>(random_()),
        };
        words[at] = values[below(std::size(values))];
    }

  private:
    const std::uint32_t seed_ = rounds("NEURAL_SEED", 1);
    std::mt19937 random_{seed_};
};

/// Memory that the host names but hasn't mapped is a bus error, which no firmware can foresee.
void keep_real(sCQelBufferDescriptor& it, const chip::SharedMemory& memory) {
    // The end is computed in 64 bits. An address of 0xFFFFFFF0 with size 0x20 ends at 0x100000010
    // and counts as outside, where 32 bits would wrap to 0x10.
    const bool is_inside = it.buffer >= memory.address &&
                           std::uint64_t{it.buffer} + it.size <= memory.address + memory.size;
    if (!is_inside && pellum::board.takes(it.buffer, it.size)) it.buffer = 0;
}

} // namespace

TEST_F(NeuralEngine, EveryAcceptedCallEndsOnceAmongRandomTerminations) {
    // A Subject can be neither copied nor moved; a deque builds each in place and leaves it there.
    std::deque<Subject> programs;
    for (const std::uint32_t layers : {1, 2, 3, 5, 8, 13})
        programs.emplace_back(host, layers);
    // Emptied lists keep their capacity, so both buffers are given up before the heap is read.
    // This also drops the events, so they must have been evaluated by then.
    const auto allocated = [&] {
        events() = {};
        events().shrink_to_fit();
        std::string().swap(log);
        return __sanitizer_get_current_allocated_bytes();
    };
    const Holdings before = holdings();
    const std::size_t heap = allocated();
    {
        // The block frees the map before the heap is read again; its 1500 nodes alone would exceed
        // the tolerance.
        Mutator dice;
        std::map<std::uint64_t, int> ends;
        for (std::uint32_t left = rounds("NEURAL_CALLS", 1500); left > 0; --left) {
            Subject& it = programs[dice.below(programs.size())];
            if (dice.one_in(50)) tasks().set_td_time(1u << dice.below(16));
            if (dice.one_in(200)) set(Manager::abort_mode, dice.below(2));
            // A busy host leaves what it is told unread, so that the firmware runs out of messages.
            // One that leaves more than 519 can't end a process.
            if (left % 200 == 0) {
                host.back_channel().stall(false);
                host.rest(20);
            }
            if (dice.one_in(20)) host.back_channel().stall(dice.one_in(2));
            // Calls may still be running when their process goes; those must end too, as aborted.
            // Stopping a program that isn't loaded succeeds and does nothing.
            if (dice.one_in(10)) {
                ASSERT_TRUE(it.stop()) << machine.stop_text();
            }
            if (!it.process) {
                ASSERT_TRUE(it.start());
            }
            // A third of the draws take priorities 2 to 7, the others 2 or 3, so seven calls in
            // nine compete at the two lowest numbers.
            const auto call = it.with_statistics(it.call(2 + dice.below(dice.one_in(3) ? 6 : 2)));
            ASSERT_TRUE(host.call(call));
            ends[call.uuid] = 0;
        }
        // The host must read again before the programs stop, and rest afterwards, or the last ends
        // would be missing from the count.
        host.back_channel().stall(false);
        for (Subject& it : programs)
            ASSERT_TRUE(it.stop());
        host.rest(20);
        // A uuid that was never accepted makes at() throw, and a call reported twice ends up as 2.
        for (const std::uint64_t uuid : ended())
            ++ends.at(uuid);
        EXPECT_THAT(ends, testing::Each(testing::Pair(testing::_, 1)));
    }
    EXPECT_GT(tasks().counts().aborted, 0u); // with most seeds dozens
    EXPECT_GT(tasks().counts().finished, 500u);
    // No program is spoilt in this test, whereas the next one demands such tasks.
    EXPECT_EQ(tasks().counts().senseless, 0u);
    EXPECT_EQ(holdings(), before);
    // Here the firmware shares its heap with the host, whose own lists grow by a few entries.
    EXPECT_NEAR(allocated(), heap, 2048);
}

TEST_F(NeuralEngine, MutatedProgramsAndCallsStopNothing) {
    Subject it(host, {counting_network(3), chip::random_network(5), counting_network(1)});
    // An access passes if it lies wholly in the subject's block, or in the newest lent block when
    // that one has the tag PROC.
    tasks().confine([&](std::uint64_t address, std::uint64_t size, chip::layer::Access) {
        const auto holds = [&](const chip::SharedMemory& memory) {
            return address >= memory.address && address + size <= memory.address + memory.size;
        };
        const auto& newest = host.link().memory().blocks().back();
        return holds(it.memory) || (newest.tag == arch::tag("PROC") && holds(newest.memory));
    });
    const Holdings before = holdings();
    Mutator dice;
    // Mutations find their target through this copy. The descriptors in it.load get spoilt
    // themselves, and at() follows an address without checking it.
    const sCQelCmdProgramLoad whole = it.load;
    const auto mutate_section = [&] {
        const sCQelBufferDescriptor sections[] = {whole.genericSection, whole.operationSection,
                                                  whole.procedureSection, whole.tdPropSection,
                                                  whole.tdSection};
        const sCQelBufferDescriptor& section = sections[dice.below(std::size(sections))];
        // The section must hold at least 3 * 512 + 32 = 1568 bytes for the last of the four
        // places.
        if (dice.one_in(4))
            dice.mutate(&it.at<char>(whole.tdSection, 512 * dice.below(4)), 32); // a header
        else
            dice.mutate(&it.at<char>(section), section.size);
    };

    // A round counts as one and each of its calls as one more, so a round that loads adds five.
    std::uint32_t sent = 0, loaded = 0;
    for (const std::uint32_t wanted = rounds("NEURAL_MUTATIONS", 4000); sent < wanted; ++sent) {
        if (dice.one_in(20)) {
            constexpr std::uint32_t switches[] = {Manager::verification, Manager::td_debug,
                                                  Manager::td_read_only, Manager::abort_mode};
            set(switches[dice.below(std::size(switches))], dice.below(2));
            set(Manager::debug_event_mode, dice.one_in(4) ? dice.below(8) : 0);
            set(Manager::info_print, dice.below(10));
        }
        // Each round starts from the program as written, so damage doesn't pile up beyond the
        // mutations of one round.
        it.restore();
        for (std::uint32_t left = 1 + dice.below(4); left > 0; --left)
            dice.one_in(4) ? dice.mutate(&it.load.genericSection, 9 * 40) : mutate_section();
        // Has to come after the last mutation and before the start, which hands these descriptors
        // to the firmware.
        for (auto& section : std::span(&it.load.genericSection, 9))
            keep_real(section, it.memory);

        host.link().memory().refuses = dice.one_in(4) ? 2 : 0;
        // A refused load or process is a valid outcome here and just means no calls.
        for (std::uint32_t calls = it.start() ? (++loaded, 4) : 0; calls > 0; --calls, ++sent) {
            sCQelCmdProcedureCall call = it.with_statistics(it.call(2, dice.below(3)));
            // Either a section changes under the loaded program, or the 240 bytes of the command
            // from programId on do.
            if (dice.one_in(2))
                mutate_section();
            else
                dice.mutate(&call.programId, 0x58 - 8 + 4 * 40);
            keep_real(call.statsBuffer, it.memory);
            // The answer is ignored, because a spoilt call may be refused or accepted.
            host.call(call);
        }
        // Whatever happened in the round, the firmware must still terminate and unload on request.
        ASSERT_TRUE(it.stop()) << sent << machine.stop_text() << log;
        log.clear();
        events().clear();
        host.back_channel().debug_events.clear();
    }
    host.link().memory().refuses = 0;
    // With 4000 sent this asks for more than 200 loads, about one round in sixteen. Otherwise
    // nearly everything would be refused at the door and little behind it tested.
    EXPECT_GT(loaded, sent / 20);
    EXPECT_GT(tasks().counts().senseless, sent / 200);
    EXPECT_EQ(holdings(), before);

    set(Manager::td_read_only, 0);
    Subject good(host, 5);
    // The new subject lies in a block of its own, which the predicate above would not let the
    // tasks reach.
    tasks().confine({});
    ASSERT_TRUE(good.start());
    EXPECT_EQ(good.run(good.call()), ProgramEvent::completed);
    EXPECT_EQ(good.result(), 5);
}
