// Memory of the host's, for jobs and for dumps.

#include "camera/common/CMemoryDump.h"
#include "camera/filters/nexo/CAllocator.h"
#include "camera/filters/nexo/test/lonely_link.h"

#include <gmock/gmock.h>

namespace {

// Checks that host memory taken by the firmware is laid out, limited and given back as expected.
// blocks() counts what the host has handed out; the tests compare it before and after the life of
// an allocator or a dump, so a block that stays behind shows up as a difference. The contents of a
// dump are checked through the log.
struct HostMemory : camera::test::Rig {
    std::size_t blocks() { return host.memory().blocks().size(); }
};

TEST_F(HostMemory, AnAllocatorPutsItsBuffersOneBehindTheOther) {
    camera::test::LonelyLink link(machine);
    run([&] {
        CNexoClient nexo("NexoClient", nullptr, 64);
        ASSERT_EQ(link.bind(), 0);
        for (const auto type :
             {CAllocatorLinear::ALLOC_TYPE_SHARED, CAllocatorLinear::ALLOC_TYPE_NEXO}) {
            const std::size_t before = blocks();
            {
                CAllocatorLinear allocator(141, type);
                // Each size is rounded up to its alignment: 10 to 12 and 100 to 128. That puts c
                // at 140, and its one byte makes 141, just the limit.
                std::uint64_t a, b, c;
                allocator.request(&a, 10, 4);
                allocator.request(&b, 100, 64);
                allocator.request(&c, 1, 1);
                allocator.allocate();
                const chip::MemoryServer::Block block = host.memory().blocks().back();
                EXPECT_THAT((std::array{a, b - a, c - a}),
                            testing::ElementsAre(block.memory.address, 12, 140));
                EXPECT_EQ(allocator.index(),
                          type == 0 ? -1 : std::int32_t{nexo.maxNexoProgramItem});
            }
            // The end of the scope gave the block back.
            EXPECT_EQ(blocks(), before);
        }
    });
}

TEST_F(HostMemory, AnAllocatorKeepsToItsLimit) {
    EXPECT_EQ(stop_of([] {
                  CAllocatorLinear allocator(100, CAllocatorLinear::ALLOC_TYPE_SHARED);
                  std::uint64_t slot;
                  // 65 would fit into 100, but it counts as 128. A limit of 0 would mean none.
                  allocator.request(&slot, 65, 64);
                  allocator.allocate();
              }),
              "maxSize == 0 || totSize <= maxSize");
}

TEST_F(HostMemory, ADumpIsThereAsLongAsItsMemory) {
    run([&] {
        const std::size_t before = blocks();
        {
            CMemoryDump dump("DUMP", nullptr, 1);
            ASSERT_EQ(CMemoryDump::instance, &dump);
            // The size of 1 becomes 64 bytes, so word 15 is the last and the log ends with the
            // line at 0x30.
            dump.Words()[15] = 0xabc;
            dump.Info();
        }
        EXPECT_EQ(CMemoryDump::instance, nullptr);
        // The host can't give this much: the constructor returns, but leaves no instance and no
        // block.
        const CMemoryDump refused("HUGE", nullptr, 0xf0000000);
        EXPECT_EQ(CMemoryDump::instance, nullptr);
        EXPECT_EQ(blocks(), before);
    });
    EXPECT_THAT(log, testing::HasSubstr("  00000020 : 00000000 00000000 00000000 00000000\n"
                                        "  00000030 : 00000000 00000000 00000000 00000abc\n"));
    EXPECT_THAT(log, testing::Not(testing::HasSubstr("  00000040 :")));
}

} // namespace
