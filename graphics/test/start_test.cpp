// The firmware meets its host, takes over what that has prepared, and listens.

#include "arch/translation.h"
#include "graphics/test/host.h"

namespace graphics_test {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;
using Type = wire::HostMessage::Type;

// Starts the firmware against a model of its host and checks what it says, which memory it maps,
// which messages it obeys and what makes it stop. Most tests prepare the shared areas, call boot()
// and then send something; those about the start itself call machine.start() and greet the link by
// hand, so that they can act before the init message. Faults in the host's setup stop the
// firmware, while a wrong queue index is only logged.
struct Start : Graphics, testing::Test {};

TEST_F(Start, TellsOfItselfAndIsReady) {
    boot();
    EXPECT_THAT(log(), ElementsAre(StartsWith("GFX Wisp/Rassel FW cold booted! ("),
                                   "Q24 Firmware initializing"));
    EXPECT_EQ(wrapper.core()[0x140020], 0u);
}

TEST_F(Start, TakesTheMessageWithTheSendersBitAndIsNotReadyAtFirst) {
    // Looks at every tick.
    struct : chip::Alarm {
        void ring() override {
            if (seen.empty() || seen.back() != test->area->ready) seen.push_back(test->area->ready);
            test->machine.set_alarm(*this, test->machine.now() + 1);
        }
        Graphics* test;
        std::vector<std::uint32_t> seen;
    } watch;
    watch.test = this;
    // Neither 0 nor 1, so that the watcher can see the firmware clear it before it reports itself
    // ready.
    area->ready = 7;
    machine.start();
    ASSERT_TRUE(link.greet());
    watch.ring();
    link.send(wire::message_endpoint, 0xc1ull << 48 | host.prepare_init_message().address());
    run_for(1000);
    EXPECT_THAT(watch.seen, ElementsAre(7, 0, 1));
}

TEST_F(Start, HasNoBannerTwiceAndSetsTheCoresBit) {
    area->banner_printed = 1;
    config->wrapper_bit = 1;
    boot();
    EXPECT_THAT(log(), ElementsAre("Q24 Firmware initializing"));
    EXPECT_EQ(wrapper.core()[0x140020], 1u << 23);
}

TEST_F(Start, OnlyTheHostsFirstMessageWillDo) {
    machine.start();
    ASSERT_TRUE(link.greet());
    link.send(wire::message_endpoint, 0x80ull << 48 | physical_of(header));
    EXPECT_THAT(last_words(), HasSubstr("Unable to grab init data from host"));
}

TEST_F(Start, WhatDoesNotFitStopsIt) {
    send_init_message();
    // Changed after the message is sent but before the machine runs on, so the firmware already
    // finds the count that is one too high.
    header->descriptor_count = wire::most_descriptors + 1;
    EXPECT_THAT(last_words(), HasSubstr("Unable to register init mem desc at PA_"));
}

// --- memory on request --------------------------------------------------------------------------

struct MapRequests : Start {
    void request(std::uint64_t address, std::uint16_t flags, const void* page = nullptr,
                 std::uint16_t count = 1) {
        wire::MemoryDescriptor entry{};
        entry.address = address;
        // Physical addresses are handed over as numbers of 4096 bytes. Without a page the field is
        // 0, as in a request that takes a mapping away.
        entry.physical = page ? static_cast<std::uint32_t>(physical_of(page) >> 12) : 0;
        entry.page_count = count;
        entry.flags = flags;
        ASSERT_TRUE(host.request_mapping(entry));
    }
    static constexpr std::uint64_t place = board::host_space_end - 0x10000;
    static constexpr std::uint16_t map = wire::MemoryDescriptor::map;
};

TEST_F(MapRequests, AreAppliedAroundTheRingsEnd) {
    std::byte* const pages[] = {make_page(), make_page()};
    wire::RingControl& control = *view(map_requests->control);
    // The three requests go into places 254, 255 and 0, which leaves the read index at 1. The
    // first place is mapped and then given back, the second stays mapped.
    control.read = control.write = 254;
    boot();
    request(place, map, pages[0]);
    request(place + 0x4000, map | wire::MemoryDescriptor::cacheable, pages[1]);
    request(place, 0);
    ASSERT_TRUE(link.wait([&] { return control.read != 254; }));
    EXPECT_EQ(control.read, 1u);
    EXPECT_EQ(arch::translate(place), arch::not_mapped);
    EXPECT_EQ(arch::translate(place + 0x4000), physical_of(pages[1]));
}

TEST_F(MapRequests, StopTheFirmwareOutsideItsAddressSpace) {
    boot();
    // The second page would begin at 0x7fffc000 + 0x4000 = 0x80000000.
    request(0x7fffc000, map, make_page(), 2);
    EXPECT_THAT(last_words(), HasSubstr("Unable to map VA_7FFFC000"));
    EXPECT_THAT(last_words(), HasSubstr("num_pages:2 $:0, status:0x8000000B"));
}

TEST_F(MapRequests, AnImpossibleIndexIsNoReasonToStop) {
    boot();
    // Takes away the lines of the start, so that the check below sees only what follows.
    log();
    view(map_requests->control)->write = 256;
    send(Type::wake);
    run_for(100);
    EXPECT_THAT(log(), ElementsAre(StartsWith("ERROR: ")));
}

// --- messages -----------------------------------------------------------------------------------

TEST_F(Start, AnUnknownMessageStopsIt) {
    boot();
    link.send(wire::host_endpoint, 6ull << 48);
    EXPECT_THAT(last_words(), HasSubstr("Unknown msg type!"));
}

TEST_F(Start, AQueueWithAnImpossibleIndexIsLeftOut) {
    boot();
    log();
    // The last valid index is 255. The control request after it must still be carried out, which
    // shows that only the bad queue is passed over.
    view(record->work_queues[0].control)->write = 256;
    host.control(wire::Control::post_power_event_13);
    EXPECT_TRUE(link.wait([&] { return power->host_request == 1; }));
    EXPECT_THAT(log(), testing::Contains("ERROR: host queue at 0 of 256"));
}

TEST_F(Start, OnlyWhoKnowsTheTokenMayStopTheGpu) {
    map_requests->token = 0x1234567890a;
    boot();
    send(Type::stop, 1);
    // Sent after the wrong token, so state 0 also shows that the firmware was still handling
    // messages.
    send(Type::kick, 3);
    run_for(100);
    EXPECT_EQ(status->state, 0u);
    send(Type::stop, 0x1234567890a);
    ASSERT_TRUE(link.wait([&] { return map_requests->reset_request == 1; }));
    EXPECT_EQ(status->state, 2u);
}

TEST_F(Start, AStopThatComesTooEarlyIsNotForgotten) {
    map_requests->token = 5;
    machine.start();
    ASSERT_TRUE(link.greet());
    // Comes before the init message, so the firmware has to remember it until it has been set up.
    send(Type::stop, 5);
    link.send(wire::message_endpoint, host.prepare_init_message().value);
    EXPECT_TRUE(link.wait([&] { return status->state == 2; }));
}

// --- lines for the host -------------------------------------------------------------------------

TEST_F(Start, LinesThatFindNoRoomLeaveAGap) {
    boot();
    log();
    wire::ControlEntry wrong{};
    wrong.context = 64;
    const auto provoke = [&](int times) {
        while (times-- > 0)
            host.control(wire::Control::load_context, wrong);
        ASSERT_TRUE(link.wait([&] { return host.is_all_taken(); }));
    };
    provoke(200);
    provoke(60);
    // 260 lines were logged, but only 255 found room, so five are lost.
    EXPECT_EQ(log().size(), 255u);
    provoke(1);
    const auto lines = host.read_log();
    ASSERT_EQ(lines.size(), 1u);
    EXPECT_EQ(lines[0].text, "ERROR: no GPU context 64");
    // Serials start at 0 and count lost lines too: 2 at the start and 260 since have used 0 to
    // 261.
    EXPECT_EQ(lines[0].serial, 262u) << "two lines at the start, and five that were lost";
}

} // namespace
} // namespace graphics_test
