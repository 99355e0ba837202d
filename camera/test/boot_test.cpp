// The firmware's road from the reset to the host's commands, with everything that the host offers.

#include "arch/tag.h"
#include "arch/translation.h"
#include "camera/test/machine.h"
#include "pellum/link/CIPSynchro.h"
#include "pellum/link/CSharedMemory.h"
#include "pellum/memory/heap.h"
#include "platform/lindu/CPlatformEnvironment.h"

#include <gmock/gmock.h>

using camera::TestOpcode;
using testing::HasSubstr;
using testing::Not;

struct CameraBoot : camera::test::CameraMachine {};

// A text is closed by zeros up to the next whole word, and the words left in its slot hold no-ops.
// "all" takes three letters and one zero, then three no-ops, 16 bytes. "05:04:28" already fills
// two words, so its terminator takes a whole word of zeros before two no-ops, 20 bytes.
TEST(VersionRecord, WholeWordsBehindATextAreNoOps) {
    const auto slot = [](const auto& text) { return std::string(text, sizeof text); };
    const std::string no_op = "\x1f\x20\x03\xd5", end(1, '\0'), empty(4, '\0');
    EXPECT_EQ(slot(version_record.compile_mode), "all" + end + no_op + no_op + no_op);
    EXPECT_EQ(slot(version_record.link_time), "05:04:28" + empty + no_op + no_op);
    EXPECT_EQ(slot(version_record.repository_versions), empty + no_op + no_op + no_op);
    EXPECT_EQ(slot(version_record.disclaimer).substr(44), empty);
}

TEST_F(CameraBoot, HostAndFirmwareAgreeOnChannels) {
    ASSERT_TRUE(host.start());
    const auto& wishes = host.wishes();
    EXPECT_EQ(wishes.channels, 7u);
    EXPECT_EQ(wishes.table_size, 61248u);
    EXPECT_EQ(wishes.descriptor_size, 256u);
    EXPECT_EQ(wishes.extra_heap, 0x03b00000u);
    EXPECT_EQ(wishes.published, 0u);

    // The rings lie back to back behind the descriptors, at 64 bytes a slot. Seven descriptors of
    // 256 bytes give the first offset, 1792; TERMINAL's 768 slots take 49152 bytes, so IO starts
    // at 50944. The last ring ends at 61184, 64 bytes short of the table's size. A changed number
    // of slots moves the offsets behind it.
    const struct {
        const char* name;
        unsigned direction, group, slots, offset;
    } rows[] = {{"TERMINAL", 2, 0, 768, 1792}, {"IO", 0, 1, 8, 50944},
                {"DEBUG", 0, 1, 8, 51456},     {"BUF_H2T", 0, 2, 64, 51968},
                {"BUF_T2H", 1, 3, 64, 56064},  {"SHAREDMALLOC", 1, 3, 8, 60160},
                {"IO_T2H", 1, 3, 8, 60672}};
    ASSERT_EQ(host.table().size(), std::size(rows));
    const std::uint32_t table = host.table()[0].ring - rows[0].offset;
    for (std::size_t i = 0; i < std::size(rows); ++i) {
        const chip::ChannelDescription& it = host.table()[i];
        EXPECT_EQ(it.name, rows[i].name);
        EXPECT_EQ(it.direction, rows[i].direction);
        EXPECT_EQ(it.group, rows[i].group);
        EXPECT_EQ(it.slots.size(), rows[i].slots);
        EXPECT_EQ(it.ring, table + rows[i].offset);
    }
    const auto& pool = host.memory().blocks()[0];
    EXPECT_EQ(pool.memory.size, 98304u);
    EXPECT_EQ(pool.tag, 0x4c4f47u);
    EXPECT_EQ(ask(TestOpcode::count), 1u);
    EXPECT_THAT(log, HasSubstr("Restart count : 1"));
}

// 25 words are offered, 0x1000 to 0x1018, and the first 19 are kept: the last one printed is
// number 18, 0x1000 + 18 = 0x1012. Full rows hold four words; this last one stands in a line of
// its own.
TEST_F(CameraBoot, TakesAsManyWordsAsItHasRoomFor) {
    chip::PellumHost::Offer offer;
    for (std::uint32_t i = 0; i < 25; ++i)
        offer.words.push_back(0x1000 + i);
    ASSERT_TRUE(host.start(offer));
    ask(TestOpcode::count);
    EXPECT_THAT(log, HasSubstr("Boot arguments entries : 19\n"
                               "    0000: 0x001000 0x001001 0x001002 0x001003"));
    EXPECT_THAT(log, HasSubstr("    0018: 0x1012\n"));
}

TEST_F(CameraBoot, StopsWhenTheHostGivesTooLittle) {
    const struct {
        // Each change spoils one field of an otherwise good block, so the stop text is that of the
        // check for this field. The first offers 58 MiB of heap where the firmware wishes for
        // 0x03b00000, 59 MiB.
        void (*change)(sBootArgs& block);
        const char* text;
    } cases[] = {
        {[](sBootArgs& block) { block.extra_heap_size = 58 << 20; },
         "*extra_heap_size >= extra_heap_size_min"},
        {[](sBootArgs& block) { block.channel_memory = 0; }, "channel_mem != 0"},
        {[](sBootArgs& block) { block.shared_base = 0; }, "*sm_base != 0"},
        {[](sBootArgs& block) { block.shared_size = 0; }, "*sm_size != 0"},
        {[](sBootArgs& block) { block.channel_memory_size = 0xf0000000; },
         "shAddr < VP(sys_shared_base+sys_shared_size)"},
        {[](sBootArgs& block) { block.extra_heap_base = 0x4000; }, "shAddr >= VP(sys_shared_base)"},
    };
    for (const auto& it : cases) {
        pid_t child = fork(); // the firmware's data are good for one start
        if (child == 0) {
            const bool greeted = host.greet();
            sBootArgs block = host.prepare({});
            it.change(block);
            EXPECT_TRUE(greeted && !host.lend(block));
            EXPECT_EQ(machine.stop_text(), it.text);
            // `_exit` leaves without running the clean-up that belongs to the parent, and its code
            // carries the child's failures, which the parent cannot see in its own copy of the
            // test. A child that crashes gives a non-zero status as well.
            _exit(HasFailure());
        }
        int status = -1;
        waitpid(child, &status, 0);
        EXPECT_EQ(status, 0) << it.text;
    }
}

TEST_F(CameraBoot, SaysWhenAnEarlierStartHasUsedUpItsProcess) {
    ASSERT_TRUE(host.start());
    EXPECT_FALSE(host.start());
    EXPECT_THAT(machine.stop_text(), HasSubstr("a process of its own"));
}

TEST_F(CameraBoot, CanKeepItsHandsOffMemoryThatItHasNotWired) {
    std::uint64_t with = 0, without = 0;
    firmware = [&](std::uint64_t) {
        BSP_heap_init(nullptr, 0);
        CPlatformEnvironment::Create(0, true, false, true);
        void* const block = CSharedMemory::Malloc(100, arch::tag("TEST"));
        with = arch::translate(reinterpret_cast<std::uintptr_t>(block));
        CSharedMemory::Free(block);
        without = arch::translate(reinterpret_cast<std::uintptr_t>(block));
        CPlatformEnvironment::instance->Idle();
    };
    ASSERT_TRUE(host.start());
    // `without` doubles as the sign that the firmware is done, which works because `not_mapped`
    // differs from the 0 it starts with.
    EXPECT_TRUE(host.wait([&] { return without != 0; }));
    EXPECT_THAT(log, HasSubstr("page wiring: enabled\n"));
    EXPECT_NE(with, arch::not_mapped);
    EXPECT_EQ(without, arch::not_mapped);
}

TEST_F(CameraBoot, TakesATokenFromTheHostAndGivesItBack) {
    bool has_it = false;
    firmware = [&](std::uint64_t) {
        BSP_heap_init(nullptr, 0);
        CPlatformEnvironment::Create(0, false, false, false);
        CIPSynchro::Instance()->TokenGet();
        has_it = true;
        CIPSynchro::Instance()->TokenGive();
        CEnvironment::instance->Idle();
    };
    ASSERT_TRUE(host.start());
    // One millisecond at 24 MHz passes without a token. The end is worked out once, when the
    // lambda is made; the result is dropped because only the time matters.
    host.wait([&, end = machine.now() + 24'000] { return machine.now() > end; });
    EXPECT_FALSE(has_it);
    std::uint64_t& token = wrapper.scratch()[0];
    token = 0x02030100;
    // Both halves are needed: the word holds this value as soon as the host writes it, and
    // `has_it` is set before the token is given back.
    EXPECT_TRUE(host.wait([&] { return has_it && token == 0x02030100; }));
}

TEST_F(CameraBoot, LogsIntoTheHostsBuffer) {
    ASSERT_TRUE(host.start({.log_entries = 4, .log_entry_size = 64}));
    // The terminal's lines from the start must be in before the size is taken, or they would count
    // as lines of the buffer.
    host.wait([&] { return log.find("mmu logger") != log.npos; });
    const auto terminal = log.size();
    ask(TestOpcode::fill_log, 3);
    EXPECT_EQ(log.substr(terminal), "line 2 of 3\nline 3 of 3\n"); // the oldest has gone
}

TEST_F(CameraBoot, UselessLogBuffersLeaveTheTerminal) {
    ASSERT_TRUE(host.start({.log_entries = 2, .log_entry_size = 50}));
    ask(TestOpcode::count);
    EXPECT_THAT(log, HasSubstr("a log buffer of 100 bytes in entries of 50 is of no use"));
    EXPECT_THAT(log, HasSubstr("Restart count"));
}
