/*
 * Puts the two firmwares through their paces by giving orders to either side of a Pair, then
 * judges them by their answers, their logs and the blocks each still has. A scene is entered
 * through perform(), which starts the pair; binding is left to the scene. Those written for a
 * lender and a borrower go through both_ways(), which plays them once in each direction on the
 * same pair, so they must leave both sides fit to be unbound and bound again.
 */
#include "camera/neighbour/test/scenes.h"

#include "camera/neighbour/test/expect.h"
#include "pellum/mediabus/ring_layout.h"

namespace neighbour {

namespace {

using Side = Pair::Side;
constexpr std::uint32_t idle = 0, closing = 2;
constexpr Load largest = {.buffers = 8, .sub_packet = 812};

// Searches the whole log, so a text that was there before the call counts too.
bool says(Pair& pair, Side& side, const char* text) {
    return pair.wait([&] { return side.log.find(text) != side.log.npos; });
}
// The count must match exactly. Resting first gives a surplus message time to show, as well as a
// late one.
bool arrives(Pair& pair, Side& side, std::uint32_t count) {
    pair.rest(2);
    return pair.ask(side, {Verb::report}).arrived == count;
}

// The scene is a template argument, so that each instance is a plain function that fits
// Scene::play.
template <bool (*play)(Pair&, Side&, Side&)>
bool both_ways(Pair& pair) {
    for (const bool forth : {true, false}) {
        EXPECT(pair.bind());
        EXPECT(forth ? play(pair, pair.camera, pair.neural) : play(pair, pair.neural, pair.camera));
        for (Side* const side : {&pair.camera, &pair.neural}) {
            // A scene may have unbound a side itself, as unbinding_waits does with both.
            if (pair.ask(*side, {Verb::report}).state != idle) pair.ask(*side, {Verb::unbind});
            EXPECT(side->blocks() == 0);
        }
    }
    return true;
}

bool pings(Pair& pair) {
    EXPECT(pair.bind());
    // Two pings one way and one the other, so that swapped counters would show.
    for (Side* const side : {&pair.camera, &pair.camera, &pair.neural})
        EXPECT(pair.ask(*side, {Verb::ping}).result == 0);
    // The counters are logged once, when asked for, so the acknowledgements must be in by then.
    pair.rest(2);
    pair.ask(pair.camera, {Verb::describe});
    pair.ask(pair.neural, {Verb::describe});
    EXPECT(says(pair, pair.camera, "acked = 2\n  total command processed = 1\n"));
    EXPECT(says(pair, pair.neural, "acked = 1\n  total command processed = 2\n"));
    return true;
}

bool largest_messages(Pair& pair, Side& lender, Side& borrower) {
    constexpr std::uint32_t trips = 150; // more than there are tickets, and round the rings
    const std::uint32_t block = pair.ask(lender, {Verb::lend}).block;
    for (unsigned i = 0; i < largest.buffers; ++i)
        lender.word(block, i) = 1000 * i;
    const Order back = pair.ask(lender, {Verb::exchange, largest, trips, 8});
    EXPECT(back.result == 0 && back.last.buffers == 8 && back.last.sub_packet == 812);
    // Each trip adds one to every buffer's word: the fourth goes from 3000 to 3150. With 150 trips
    // the steps of 1000 keep the buffers apart.
    for (unsigned i = 0; i < largest.buffers; ++i)
        EXPECT(lender.word(block, i) == 1000 * i + trips);
    EXPECT(borrower.blocks() == 1);
    EXPECT(pair.ask(lender, {Verb::take_back}).result == 0);
    EXPECT(pair.wait([&] { return borrower.blocks() == 0; }));
    return true;
}

/// The borrower writes to the buffer when it gives it back, and would fault without the block.
bool hold_a_buffer(Pair& pair, Side& lender, Side& borrower) {
    const std::uint32_t before = pair.ask(borrower, {Verb::hold}).arrived;
    EXPECT(pair.ask(lender, {Verb::lend}).result == 0);
    EXPECT(pair.ask(lender, {Verb::send, {.buffers = 1}}).result == 0);
    return arrives(pair, borrower, before + 1);
}

bool block_taken_back(Pair& pair, Side& lender, Side& borrower) {
    EXPECT(hold_a_buffer(pair, lender, borrower));
    const Order before = pair.ask(lender, {Verb::take_back});
    // Without this wait the borrower might have its block merely because the request hadn't
    // reached it yet.
    EXPECT(says(pair, borrower, "Master asking to release the remap"));
    EXPECT(lender.blocks() == 0 && borrower.blocks() == 1);
    EXPECT(pair.ask(borrower, {Verb::give_back}).result == 0);
    // The lender's count stays as it was: a buffer given back after the block was taken isn't
    // delivered.
    EXPECT(borrower.blocks() == 0 && arrives(pair, lender, before.arrived));
    return true;
}

bool unbinding_waits(Pair& pair, Side& lender, Side& borrower) {
    EXPECT(hold_a_buffer(pair, lender, borrower));
    EXPECT(pair.ask(lender, {Verb::unbind}).state == idle);
    // Sent without waiting, because the answer comes only after the buffer is given back. The
    // reference lets the later checks see it arrive.
    const Pair::Answer& unbound = pair.send(borrower, {Verb::unbind});
    pair.rest(10);
    EXPECT(!unbound && pair.ask(borrower, {Verb::report}).state == closing);
    EXPECT(pair.ask(borrower, {Verb::give_back}).result == 0);
    EXPECT(pair.wait([&] { return unbound.has_value(); }) && unbound->state == idle);
    return true;
}

/// The camera's host says which block it means, the accelerator's needn't.
bool handles_left_out(Pair& pair) {
    pair.neural.host.memory().repeats_handles = false;
    EXPECT(pair.bind());
    EXPECT(pair.ask(pair.camera, {Verb::lend}).result == 0);
    EXPECT(pair.ask(pair.camera, {Verb::exchange, {.buffers = 1}, 3, 1}).result == 0);
    return true;
}

bool full_ring(Pair& pair) {
    constexpr std::uint32_t fitting = 3, small_ring = 0x1000;
    constexpr Load load = {.sub_packet = 812};
    EXPECT(pair.bind(small_ring));
    pair.ask(pair.neural, {Verb::hold});
    // With the reader not listening, the ring fills: of 203 messages 3 fit and 200 are refused.
    pair.ask(pair.neural, {.verb = Verb::listen, .count = 0});
    EXPECT(pair.ask(pair.camera, {Verb::send, load, fitting + 200}).result == 200);
    pair.ask(pair.neural, {Verb::listen});
    EXPECT(arrives(pair, pair.neural, fitting));
    pair.ask(pair.neural, {Verb::give_back});
    EXPECT(arrives(pair, pair.camera, fitting));
    // The refused sends outnumber the tickets, so this exchange works only if they gave theirs
    // back.
    EXPECT(pair.ask(pair.camera, {Verb::exchange, {}, 100, 1}).result == 0);
    return true;
}

bool spoilt_ring(Pair& pair) {
    EXPECT(pair.bind());
    auto& header = *reinterpret_cast<sIOPRingBuffer_t*>(pair.ring_of(pair.neural));
    // The positions are equal and lie below the false size, so the header agrees with itself; only
    // comparing the size with what was granted exposes it.
    header._size = 0x7fffffc0;
    header._rdptr = header._wrptr = 0x40000000;
    EXPECT(pair.ask(pair.neural, {Verb::ping}).result == -1);
    EXPECT(says(pair, pair.neural, "_size <= granted"));
    pair.ring_bell_of_camera();
    EXPECT(says(pair, pair.camera, "_size <= granted"));
    EXPECT(pair.camera.log.find("ASSERT: ") != std::string::npos);
    return true;
}

constexpr Scene all[] = {
    {"PingsBothWays", pings},
    {"LargestMessagesGoAndComeBack", both_ways<largest_messages>},
    {"HeldBufferOutlivesItsUnmapping", both_ways<block_taken_back>},
    {"UnbindingWaitsForAHeldBuffer", both_ways<unbinding_waits>},
    {"HostNeedNotRepeatAHandle", handles_left_out},
    {"FullRingLosesNoTicket", full_ring},
    {"SpoiltRingIsRefusedOrStops", spoilt_ring},
};

} // namespace

// Initialised at compile time, so other files may read it during their own static initialisation.
const std::span<const Scene> scenes = all;

bool perform(const Scene& scene, Pair& pair) {
    // If the start fails the scene isn't played, but the logs are still printed.
    if (pair.start() && scene.play(pair)) return true;
    std::printf("camera:\n%s\nneural:\n%s\n", pair.camera.log.c_str(), pair.neural.log.c_str());
    return false;
}

} // namespace neighbour
