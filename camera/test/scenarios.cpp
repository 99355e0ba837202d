/*
 * Checks the running firmware through what its host can ask and see, in functions that return
 * true, or print the first condition that failed and return false. The lending scenarios share
 * Lending, which turns orders to the firmware and buffers lent by the host into the interface that
 * RandomWalk drives; the others talk through DebugClient or TestCommand. The table at the end
 * hands them out, along with the rounds that the random ones are to run.
 */
#include "camera/test/scenarios.h"

#include "camera/test_controller/TestDump.h"
#include "camera/test_controller/lending_commands.h"
#include "chip/host/pellum/buffer_lender.h"
#include "chip/host/pellum/bundle_reader.h"
#include "chip/host/pellum/debug_client.h"
#include "pellum/debug/test/random_requests.h"
#include "pellum/lending/test/random_walk.h"

#include <cstdio>

// Leaves the enclosing function, so it belongs in functions that return bool; inside a lambda it
// would leave just the lambda. It is variadic because conditions with braces hold commas, and the
// text goes through %s so that a percent sign in it is printed as it stands.
#define REQUIRE(...)                                                                               \
    if (!(__VA_ARGS__)) return std::printf("line %d: not so: %s\n", __LINE__, #__VA_ARGS__), false

namespace camera::test {

namespace {

using Action = LendingCommand::Action;
using Command = chip::DebugClient::Command;
using pellum::test::RandomRequests;
using pellum::test::RandomWalk;

// A report that didn't come counts as one without the text.
bool has(const std::optional<std::string>& text, std::string_view part) {
    return text && text->find(part) != std::string::npos;
}

// --- lending ---

/// The host's buffers, and the firmware's hands on them.
struct Lending final : RandomWalk::Rig {
    // Tags can be larger than the array: a buffer's place is kept under tag % most, so 0x1234
    // (4660) lands at 40. Two buffers held at once mustn't share a remainder.
    static constexpr std::uint32_t size = 256, most = 70;

    explicit Lending(const Started& started) : it(started) {}
    // The lent memory goes back even when a REQUIRE leaves the scenario early.
    ~Lending() override { it.host.coprocessor().take_back(memory); }

    LendingCommand order(const LendingCommand& command) {
        // No answer is read as a refusal, so callers have one kind of failure to look for.
        return it.io.ask(command).value_or(LendingCommand{.value = LendingCommand::refused});
    }
    bool configure(std::uint32_t pool, std::uint32_t buffers) {
        return order({.action = Action::configure, .pool = pool, .value = size, .count = buffers})
                   .value == 0;
    }
    std::uint32_t address(std::uint32_t number) const {
        return static_cast<std::uint32_t>(memory.address) + number * size;
    }
    bool finish() { return order({.action = Action::finish}).value == 0; }

    void lend(const RandomWalk::Tags& tags) override {
        std::vector<chip::BufferLender::Buffer> list;
        for (const std::uint32_t tag : tags)
            list.push_back({{address(tag)}, {}, 1, RandomWalk::pool_of(tag), tag});
        // A single buffer takes the other overload, so both ways of lending are used.
        if (list.size() == 1)
            lender.lend(list[0].pool, address(tags[0]), tags[0]);
        else
            lender.lend(list);
        lender.settle();
    }
    // The answer brings the buffer's tag and its place. show and release name a buffer by place,
    // so it is kept here for them. count is the number of bytes the firmware paints, as
    // speaks_slot_by_slot checks.
    std::optional<std::uint32_t> take(std::uint32_t pool) override {
        const LendingCommand answer = order({.action = Action::take, .pool = pool, .count = 16});
        if (answer.value == answer.refused) return std::nullopt;
        places[answer.tag % most] = answer.value;
        return answer.tag;
    }
    void show(std::uint32_t pin, const RandomWalk::Tags& tags) override {
        LendingCommand command = {.action = Action::show, .value = pin};
        for (const std::uint32_t tag : tags)
            command.place[command.count++] = places[tag % most];
        order(command);
    }
    void release(std::uint32_t tag) override {
        order({.action = Action::release, .value = places[tag % most]});
    }
    std::size_t in_flight(std::uint32_t pool) override {
        return order({.action = Action::in_flight, .pool = pool}).value;
    }
    // A buffer released without having been shown comes back with an empty pin, as
    // waits_for_a_slow_host expects.
    void hear(const chip::BufferLender::Return& back) {
        returns.push_back({back.pin, {}});
        for (const auto& buffer : back.buffers)
            returns.back().tags.push_back(static_cast<std::uint32_t>(buffer.tag));
    }

    const Started& it;
    // The initialiser uses the reference above, so the order of these members matters. 70 buffers
    // of 256 bytes make 17'920.
    const chip::SharedMemory memory = it.host.coprocessor().lend(most * size);
    chip::BufferLender lender{it.host, [this](const auto& back) { hear(back); }};
    std::uint32_t places[most] = {};
};

// Sends and reads the slots of both channels itself, and follows one buffer from lending to
// return. Requests for memory are noted and then answered by the host's own memory, so the
// firmware still gets what it asks for.
bool speaks_slot_by_slot(const Started& it) {
    Lending lending(it);
    std::vector<chip::RingMessage> asked, acknowledged, returned;
    it.host.serve("SHAREDMALLOC", [&](const chip::RingMessage& request) {
        asked.push_back(request);
        return it.host.memory().answer(request);
    });
    chip::Channel &h2t = it.host.channel("BUF_H2T"), &t2h = it.host.channel("BUF_T2H");
    h2t.receive([&](const chip::RingMessage& slot) { acknowledged.push_back(slot); });
    t2h.receive([&](const chip::RingMessage& slot) { returned.push_back(slot); });

    REQUIRE(lending.configure(5, 4) && asked.back() == chip::RingMessage{0, 32768, 0x4d495343});
    // The slot holds the buffer's address, its tag in the size field, and pool 5 in the low bits
    // of the argument. take(5) then has to bring the same tag.
    REQUIRE(h2t.send({lending.address(0), 0x1234, 0x20000005}));
    REQUIRE(it.host.wait([&] { return !acknowledged.empty(); }));
    REQUIRE(acknowledged == std::vector<chip::RingMessage>{{0, 0, 0x80000000}});
    REQUIRE(lending.take(5) == 0x1234u && lending.in_flight(5) == 1);
    // take asked for 16 bytes of paint, so byte 15 has it and byte 16 is still zero.
    REQUIRE(lending.memory.data[15] == LendingCommand::paint &&
            lending.memory.data[16] == std::byte{});
    lending.release(0x1234);
    REQUIRE(returned.size() == 1 && returned[0].size == 448 && returned[0].argument == 0x30000000);
    // The return names a list in shared memory, not the buffer itself. 14 words are the first 56
    // of its 448 bytes, enough to reach the tag in word 12.
    std::uint32_t words[14];
    std::memcpy(words, it.host.coprocessor().memory(returned[0].address, 448).data(),
                sizeof(words));
    REQUIRE(words[0] == 1 && words[1] == 1 && words[2] == lending.address(0) &&
            words[12] == 0x1234);
    // The acknowledgement has the form of the firmware's own above, size 0 and argument
    // 0x80000000, but carries the address of the list.
    REQUIRE(t2h.send({returned[0].address, 0, 0x80000000}));
    // finish must end with a request for memory that names the address where the list lay.
    REQUIRE(lending.finish() && asked.back().address == returned[0].address);
    return true;
}

// Buffers shown under one pin come back in one return, and not before the last of them is
// released. Tag 2 is released first, yet the return keeps the order of show: {7, {1, 2}}.
bool returns_shown_buffers_together(const Started& it) {
    Lending lending(it);
    for (int life = 0; life < 2; ++life) { // a manager can follow another
        REQUIRE(lending.configure(0, 2));
        lending.lend({1, 2});
        REQUIRE(lending.take(0) == 1u && lending.take(0) == 2u);
        lending.show(7, {1, 2});
        lending.release(2);
        REQUIRE(lending.returns.empty());
        lending.release(1);
        REQUIRE(lending.returns == std::vector<RandomWalk::Return>{{7, {1, 2}}} &&
                lending.finish());
        // Emptied so that the second life is compared with its own return alone.
        lending.returns.clear();
    }
    return true;
}

// While the host withholds its acknowledgements, 64 of 70 releases are answered; the other 6
// follow once it acknowledges again. No return may be lost or change its place in the order.
bool waits_for_a_slow_host(const Started& it) {
    Lending lending(it);
    std::vector<RandomWalk::Return> expected;
    REQUIRE(lending.configure(5, lending.most));
    // Each buffer is taken before the next is lent, so the place of tag n stands at places[n] and
    // the releases below go in the order of the tags.
    for (std::uint32_t tag = 0; tag < lending.most; ++tag) {
        REQUIRE(lending.lender.lend(5, lending.address(tag), tag) && lending.lender.settle());
        REQUIRE(lending.take(5) == tag);
        expected.push_back({std::nullopt, {tag}});
    }
    lending.lender.withhold_acknowledgements(true);
    std::size_t released = 0;
    for (const std::uint32_t place : lending.places) {
        const LendingCommand command = {.action = Action::release, .value = place};
        // send and not ask, because ask would wait for an answer, and the last ones don't come
        // until acknowledgements do. The wait tries again until the sender accepts the command.
        REQUIRE(it.host.wait([&] {
            return it.io.send(std::as_bytes(std::span(&command, 1)), sizeof(command),
                              [&](chip::CommandSender::Answer) { ++released; });
        }));
    }
    chip::Coprocessor& clock = it.host.coprocessor();
    // 24'000 ticks are a millisecond, so a 65th answer has 20 ms in which to show itself. Time
    // alone ends this wait.
    it.host.wait([&, end = clock.now() + 20 * 24'000] { return clock.now() > end; });
    REQUIRE(released == 64 && lending.returns.size() == 64);
    lending.lender.withhold_acknowledgements(false);
    REQUIRE(it.host.wait([&] { return released == lending.most; }));
    REQUIRE(lending.returns == expected && lending.in_flight(5) == 0 && lending.finish());
    return true;
}

bool gives_every_buffer_back(const Started& it) {
    Lending lending(it);
    // The walk can't configure pools through the functions that Lending overrides, so they must
    // all be ready before it runs.
    for (std::uint32_t pool = 0; pool < RandomWalk::pools; ++pool)
        REQUIRE(lending.configure(pool, RandomWalk::buffers_a_pool));
    REQUIRE(RandomWalk(lending, it.seed).run(it.rounds) && lending.finish());
    return true;
}

// --- the debug agent ---

bool can_be_inspected(const Started& it) {
    chip::DebugClient debug(it.host);
    const auto root = debug.root(), agent = debug.find("DEBUG AGENT");
    REQUIRE(root && root->name == "ROOT" && agent);
    REQUIRE(std::ranges::count(debug.children(root->handle), "ISP",
                               &chip::DebugClient::Object::name) == 1);
    REQUIRE(std::ranges::count(debug.children(debug.environment()->handle), agent->handle,
                               &chip::DebugClient::Object::handle) == 1);
    // set_level answers with the level before: 20 at first, then 255, to which the 1000 was cut.
    REQUIRE(debug.set_level(agent->handle, 1000) == 20u &&
            debug.set_level(agent->handle, 1000) == 255u);
    REQUIRE(debug.set_levels(0, 30) == 20u && debug.level(debug.find("ISP")->handle) == 30u);
    // With room for 16, the report is cut to 15 characters.
    REQUIRE(debug.report_on(Command::object_list, 0, 16) == "\n- LINDU ------");
    // The status belongs to the request just made, so the failing request has to stand first in
    // the condition: 1 follows an unknown handle, 2 an unknown command.
    REQUIRE(!debug.level(0xdeadbee0) && debug.status() == chip::DebugClient::Status{1});
    REQUIRE(!debug.report(Command{29}) && debug.status() == chip::DebugClient::Status{2});
    REQUIRE(debug.special_function(agent->handle, {}) && debug.unit_tests()->complete == 0);
    REQUIRE(debug.machines().empty() && !debug.find_machine("NOBODY"));

    REQUIRE(has(debug.report(Command::configuration), "Restart count : 1"));
    REQUIRE(has(debug.report(Command::task_times_verbose), "RTOS: ["));
    REQUIRE(has(debug.report(Command::heap), "allocated blocks"));
    REQUIRE(has(debug.report(Command::interrupts), "[00][05] count"));
    REQUIRE(has(debug.report(Command::kernel_objects), "Queues: Total: 1151"));
    REQUIRE(has(debug.report_on(Command::info_recursive, debug.environment()->handle),
                "OBJECT: TaskPool"));
    return true;
}

bool counts_cycles(const Started& it) {
    chip::DebugClient debug(it.host);
    chip::Coprocessor& clock = it.host.coprocessor();
    constexpr std::uint32_t cycle = 0x11, bus_cycle = 0x1d;
    // The second run finds the events of the first in its counters, and these still at work.
    REQUIRE(debug.start_counters(std::array{bus_cycle, cycle}));
    // cycle moves from counter 1 to 0 and bus_cycle from 0 to 7, with event 0 in between. A count
    // left over in counter 1 would show below as a value other than 0.
    REQUIRE(debug.start_counters(std::array{cycle, 0u, 0u, 0u, 0u, 0u, 0u, bus_cycle}));
    it.host.wait([&, end = clock.now() + 10 * 24'000] { return clock.now() > end; });
    debug.print(true);
    const auto counted = debug.stop_counters();
    // Integer division gives whole milliseconds: at 533 MHz, counts from 5'330'000 to 5'862'999
    // give 10. The run may thus last almost a millisecond too long, but not fall short.
    const auto is_ten_milliseconds = [](std::uint32_t count, std::uint32_t megahertz) {
        return count / (1000 * megahertz) == 10;
    };
    REQUIRE(counted && counted->counters == 8 && counted->overflows == 0);
    // cycles advances once in 64 cycles, unlike the counters, so it is scaled first.
    REQUIRE(is_ten_milliseconds(counted->cycles * 64, 533) &&
            is_ten_milliseconds(counted->values[0], 533));
    REQUIRE(counted->values[1] == 0 && is_ten_milliseconds(counted->values[7], 24));
    // The printed text reaches the log later than the answer reaches the client, so it is waited
    // for.
    REQUIRE(it.host.wait([&] { return has(it.log, " [Bus cycle] \n"); }));
    return true;
}

// Only answers that RandomRequests accepts are counted, so a bad or missing one keeps answered
// below sent and its batch can't pass. Afterwards the debug agent and the test commands must still
// answer.
bool survives_random_requests(const Started& it) {
    chip::DebugClient debug(it.host);
    std::vector<std::uint32_t> handles = {debug.root()->handle, debug.environment()->handle};
    for (const auto& object : debug.children(handles[1]))
        handles.push_back(object.handle);
    RandomRequests requests(handles, it.seed);
    // What the random requests make the firmware print is dropped, not gathered.
    it.host.log().listen([](LogKind, std::string_view) {});

    // Eight requests are open together, so each has 256 bytes of its own for request and answer.
    constexpr std::size_t at_once = 8, room = 256;
    const chip::SharedMemory memory = it.host.coprocessor().lend(at_once * room);
    // Batches are sent whole, so the rounds are rounded up to a multiple of eight: 10 become 16.
    for (std::size_t answered = 0, sent = 0; sent < it.rounds;) {
        for (std::size_t offset = 0; offset < memory.size; offset += room, ++sent) {
            const std::span<std::byte> place(memory.data + offset, room);
            const std::uint32_t size = requests.next(place);
            // place and size are gone when the answer arrives, so the callback holds copies;
            // answered outlives the batch.
            debug.sender().post({static_cast<std::uint32_t>(memory.address + offset), size, 0},
                                [&, place, size](const chip::RingMessage&) {
                                    answered += requests.is_answered(place, size);
                                });
        }
        REQUIRE(it.host.wait([&] { return answered == sent; }));
    }
    it.host.coprocessor().take_back(memory);
    REQUIRE(debug.find("DEBUG AGENT") && it.io.ask(TestCommand{TestOpcode::count, 0}));
    return true;
}

// --- bundles ---

bool writes_files_for_the_host(const Started& it) {
    // The text of the third file quotes this size, so the two have to change together.
    constexpr std::uint32_t size = 100'001;
    REQUIRE(it.io.ask(TestCommand{TestOpcode::dump, size}));
    const std::vector<chip::Bundle> bundles = chip::read_bundles(it.host.memory());
    REQUIRE(bundles.size() == 1 && bundles[0].name == "TestDump" && bundles[0].files.size() == 3);
    std::string bytes;
    for (std::uint32_t offset = 0; offset < size; ++offset)
        bytes += static_cast<char>(TestDump::byte_at(offset));
    const auto is = [&](std::size_t index, std::string_view path, std::string_view data) {
        const chip::Bundle::File& file = bundles[0].files[index];
        return file.directory + "/" + file.name == path &&
               std::ranges::equal(file.data, std::as_bytes(std::span(data)));
    };
    REQUIRE(is(0, "Counting/Bytes", bytes) && bundles[0].files[0].tags[0] == size);
    REQUIRE(is(1, "Counting/Empty", "") &&
            is(2, "Texts/Note", "written by camera-fw\n100001 bytes\n"));
    // A dump of 0 bytes leaves no bundle, not even the one read above.
    REQUIRE(it.io.ask(TestCommand{TestOpcode::dump, 0}) &&
            chip::read_bundles(it.host.memory()).empty());
    return true;
}

// The number is the full length of a random run, of which the image's runner takes a percentage:
// 25 makes 25'000 of 100'000. Entries without one get 0.
constexpr Scenario all[] = {
    {"SpeaksSlotBySlot", speaks_slot_by_slot},
    {"ReturnsShownBuffersTogether", returns_shown_buffers_together},
    {"WaitsForASlowHost", waits_for_a_slow_host},
    {"GivesEveryBufferBack", gives_every_buffer_back, 100'000},
    {"CanBeInspected", can_be_inspected},
    {"CountsCycles", counts_cycles},
    {"SurvivesRandomRequests", survives_random_requests, 1'000'000},
    {"WritesFilesForTheHost", writes_files_for_the_host},
};

} // namespace

// Constant initialisation makes the table ready before dynamic initialisers in other files can
// read it.
constinit const std::span<const Scenario> scenarios = all;

} // namespace camera::test
