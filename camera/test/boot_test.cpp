// The firmware's road from the reset to the host's commands, with everything that the host offers.

#include "arch/translation.h"
#include "camera/test/host.h"
#include "chip/native/machine.h"
#include "pellum/heap.h"
#include "pellum/link/CSharedMemory.h"
#include "platform/lindu/CPlatformEnvironment.h"
#include "platform/lindu/native/reset.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using camera::TestCommand;
using camera::TestOpcode;
using camera::test::Host;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

namespace {

/// Boots with this offer and returns why the firmware has stopped.
std::string stop_of(const camera::test::Offer& offer) {
    chip::Machine machine(lindu::reset);
    Host host(machine);
    machine.limit_time(std::chrono::seconds(5));
    EXPECT_THROW(host.boot(offer), std::runtime_error);
    return machine.stop_text();
}

} // namespace

TEST(CameraBoot, HostAndFirmwareAgreeOnChannels) {
    chip::Machine machine(lindu::reset);
    Host host(machine);
    host.boot();
    EXPECT_THAT(host.announced, ElementsAre(7, 61248, 256, 0x03b00000, 0));

    struct Row {
        const char* name;
        unsigned direction, group, slots, offset;
    };
    const Row rows[] = {{"TERMINAL", 2, 0, 768, 1792}, {"IO", 0, 1, 8, 50944},
                        {"DEBUG", 0, 1, 8, 51456},     {"BUF_H2T", 0, 2, 64, 51968},
                        {"BUF_T2H", 1, 3, 64, 56064},  {"SHAREDMALLOC", 1, 3, 8, 60160},
                        {"IO_T2H", 1, 3, 8, 60672}};
    for (unsigned i = 0; i < std::size(rows); ++i) {
        const pellumIOPChannelDescriptor it = host.descriptor(i);
        EXPECT_STREQ(it.name, rows[i].name);
        EXPECT_EQ(it.direction, rows[i].direction);
        EXPECT_EQ(it.group, rows[i].group);
        EXPECT_EQ(it.slots, rows[i].slots);
        EXPECT_EQ(it.ring, host.table + rows[i].offset);
    }
    const pellumIOPMessageEntry& first = host.requests.at(0);
    EXPECT_EQ(first.size, 98304u);
    EXPECT_EQ(first.argument, 0x4c4f47u);
    EXPECT_EQ(host.ask(TestOpcode::count).value, 1u);
    EXPECT_THAT(host.log, HasSubstr("Restart count : 1"));
}

TEST(CameraBoot, TakesAsManyWordsAsItHasRoomFor) {
    chip::Machine machine(lindu::reset);
    Host host(machine);
    camera::test::Offer offer;
    for (std::uint32_t i = 0; i < 25; ++i)
        offer.words.push_back(0x1000 + i);
    host.boot(offer);
    host.ask(TestOpcode::count);
    EXPECT_THAT(host.log, HasSubstr("Boot arguments entries : 19\n"
                                    "    0000: 0x001000 0x001001 0x001002 0x001003"));
    EXPECT_THAT(host.log, HasSubstr("    0018: 0x1012\n"));
}

TEST(CameraBoot, WantsItsExtraHeap) {
    EXPECT_EQ(stop_of({.extra_heap = 58 << 20}), "*extra_heap_size >= extra_heap_size_min");
}

TEST(CameraBoot, BlocksReachNoFurtherThanTheWindow) {
    chip::Machine machine(lindu::reset);
    Host host(machine);
    machine.limit_time(std::chrono::seconds(5));
    EXPECT_THROW(host.boot({.log_buffer = 1 << 14, .log_buffer_size = 0xf0000000}),
                 std::runtime_error);
    EXPECT_EQ(machine.stop_text(), "shAddr < VP(sys_shared_base+sys_shared_size)");
}

TEST(CameraBoot, CanKeepItsHandsOffMemoryThatItHasNotWired) {
    std::uint64_t with = 0, without = 0;
    chip::Machine machine([&](std::uint64_t) {
        BSP_heap_init(nullptr, 0);
        CPlatformEnvironment::Create(0, true, false, true);
        void* const block = CSharedMemory::Malloc(100, 0x54455354);
        with = arch::translate(reinterpret_cast<std::uintptr_t>(block));
        CSharedMemory::Free(block);
        without = arch::translate(reinterpret_cast<std::uintptr_t>(block));
        CPlatformEnvironment::instance->Idle();
    });
    Host host(machine);
    host.boot();
    host.wait([&] { return without != 0; });
    EXPECT_THAT(host.log, HasSubstr("page wiring: enabled\n"));
    EXPECT_NE(with, arch::not_mapped);
    EXPECT_EQ(without, arch::not_mapped);
}

TEST(CameraBoot, LogsIntoTheHostsBuffer) {
    chip::Machine machine(lindu::reset);
    Host host(machine);
    constexpr std::uint32_t entry = 64, entries = 4;
    host.boot({.log_buffer = entry * entries, .log_entry = entry});
    host.ask(TestOpcode::fill_log, 3);
    const auto buffer = machine.memory(host.log_buffer, entry * entries);
    sSharedLogHeader header;
    std::memcpy(&header, buffer.data(), sizeof(header));
    std::string lines;
    for (std::uint32_t at = header.read; at != header.write;
         at = at + entry == entry * entries ? entry : at + entry)
        lines += reinterpret_cast<const char*>(&buffer[at]);
    EXPECT_EQ(lines, "line 2 of 3\nline 3 of 3\n"); // the oldest has gone
    EXPECT_THAT(host.log, Not(HasSubstr("Restart count")));
}

TEST(CameraBoot, UselessLogBuffersLeaveTheTerminal) {
    chip::Machine machine(lindu::reset);
    Host host(machine);
    host.boot({.log_buffer = 100, .log_entry = 50});
    host.ask(TestOpcode::count);
    EXPECT_THAT(host.log, HasSubstr("a log buffer of 100 bytes in entries of 50 is of no use"));
    EXPECT_THAT(host.log, HasSubstr("Restart count"));
}
