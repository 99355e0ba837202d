// The firmware meets its host, takes over what that has prepared, and listens.

#include "arch/translation.h"
#include "graphics/test/host.h"

namespace graphics_test {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;
using Type = wire::HostMessage::Type;

struct Start : Graphics, testing::Test {};

TEST_F(Start, TellsOfItselfAndIsReady) {
    boot();
    EXPECT_THAT(log(), ElementsAre(StartsWith("GFX Wisp/Rassel FW cold booted! ("),
                                   "Q24 Firmware initializing"));
    EXPECT_EQ(wrapper.core()[0x140020], 0u);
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
    ASSERT_TRUE(host.greet());
    host.send(wire::message_endpoint, 0x80ull << 48 | physical_of(header));
    EXPECT_THAT(last_words(), HasSubstr("Unable to grab init data from host"));
}

TEST_F(Start, WhatDoesNotFitStopsIt) {
    header->descriptor_count = wire::most_descriptors + 1;
    send_init_message();
    EXPECT_THAT(last_words(), HasSubstr("Unable to register init mem desc at PA_"));
}

// --- memory on request --------------------------------------------------------------------------

struct MapRequests : Start {
    void request(std::uint64_t address, std::uint16_t flags, const void* page = nullptr,
                 std::uint16_t count = 1) {
        wire::RingControl& control = *view(map_requests->control);
        wire::MemoryDescriptor& entry = view(map_requests->requests)[control.write];
        entry.address = address;
        entry.physical = page ? static_cast<std::uint32_t>(physical_of(page) >> 12) : 0;
        entry.page_count = count;
        entry.flags = flags;
        control.write = wire::next_index(control.write);
    }
    static constexpr std::uint64_t place = board::host_space_end - 0x10000;
    static constexpr std::uint16_t map = wire::MemoryDescriptor::map;
};

TEST_F(MapRequests, AreAppliedAroundTheRingsEnd) {
    std::byte* const pages[] = {make_page(), make_page()};
    wire::RingControl& control = *view(map_requests->control);
    control.read = control.write = 254;
    boot();
    request(place, map, pages[0]);
    request(place + 0x4000, map | wire::MemoryDescriptor::cacheable, pages[1]);
    request(place, 0);
    send(Type::wake);
    ASSERT_TRUE(host.wait([&] { return control.read == control.write; }));
    EXPECT_EQ(control.read, 1u);
    EXPECT_EQ(arch::translate(place), arch::not_mapped);
    EXPECT_EQ(arch::translate(place + 0x4000), physical_of(pages[1]));
}

TEST_F(MapRequests, StopTheFirmwareOutsideItsAddressSpace) {
    boot();
    request(0x7fffc000, map, make_page(), 2);
    send(Type::wake);
    EXPECT_THAT(last_words(), HasSubstr("Unable to map VA_7FFFC000"));
    EXPECT_THAT(last_words(), HasSubstr("num_pages:2 $:0, status:0x8000000B"));
}

TEST_F(MapRequests, AnImpossibleIndexIsNoReasonToStop) {
    boot();
    log();
    view(map_requests->control)->write = 256;
    send(Type::wake);
    run_for(100);
    EXPECT_THAT(log(), ElementsAre(StartsWith("ERROR: ")));
}

// --- messages -----------------------------------------------------------------------------------

TEST_F(Start, AnUnknownMessageStopsIt) {
    boot();
    host.send(wire::host_endpoint, 6ull << 48);
    EXPECT_THAT(last_words(), HasSubstr("Unknown msg type!"));
}

TEST_F(Start, OnlyWhoKnowsTheTokenMayStopTheGpu) {
    map_requests->token = 0x1234567890a;
    boot();
    send(Type::stop, 1);
    send(Type::kick, 3);
    run_for(100);
    EXPECT_EQ(status->state, 0u);
    send(Type::stop, 0x1234567890a);
    ASSERT_TRUE(host.wait([&] { return map_requests->reset_request == 1; }));
    EXPECT_EQ(status->state, 2u);
}

TEST_F(Start, AStopThatComesTooEarlyIsNotForgotten) {
    map_requests->token = 5;
    machine.start();
    ASSERT_TRUE(host.greet());
    send(Type::stop, 5);
    host.send(wire::message_endpoint, wire::InitMessage::make(physical_of(header)).value);
    EXPECT_TRUE(host.wait([&] { return status->state == 2; }));
}

// --- lines for the host -------------------------------------------------------------------------

TEST_F(Start, LinesThatFindNoRoomLeaveAGap) {
    boot();
    log();
    wire::ControlEntry wrong{};
    wrong.type = static_cast<std::uint32_t>(wire::Control::load_context);
    wrong.context = 64;
    const auto provoke = [&](int times) {
        while (times-- > 0)
            queue(record->control_queue, wrong);
        kick();
        wire::RingControl& control = *view(record->control_queue.control);
        ASSERT_TRUE(host.wait([&] { return control.read == control.write; }));
    };
    provoke(200);
    provoke(60);
    EXPECT_EQ(log().size(), 255u);
    provoke(1);
    const std::uint32_t background = 1, last = view(record->log.control)[background].write - 1;
    const std::uint32_t payload =
        view(record->log.records)[background * wire::ring_size + last % 256].sequence;
    // Two lines at the start, and five that were lost.
    EXPECT_EQ(view(record->log_payloads)[background * wire::ring_size + payload].serial, 262u);
    EXPECT_THAT(log(), ElementsAre("ERROR: no GPU context 64"));
}

} // namespace
} // namespace graphics_test
