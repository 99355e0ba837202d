#include "platform/lindu/page_tables.h"

#include "platform/lindu/memory.h"

#include <gtest/gtest.h>

namespace {

using lindu::page_size;
using lindu::PageTables;

constexpr std::uint64_t alias = 1ull << 32;

} // namespace

TEST(PageTables, DescribeTheCamerasMemory) {
    PageTables tables;
    ASSERT_TRUE(tables.build(lindu::memory_regions(false, alias)));
    EXPECT_EQ(tables.total(), 3u); // only two slots have memory of different kinds
    const struct {
        const char* what;
        std::uint64_t address, descriptor;
    } expected[] = {
        {"nothing at a null pointer", 0, 0x2},
        {"code", 0x4000, 0x4603},
        {"code, uncached", 0x4000 | alias, 0x006000000000444b},
        {"shared memory in the slot of the code", 0x01004000, 0x006000000100444b},
        {"shared memory", 0x02000000, 0x0060000002000449},
        {"shared memory, cached", 0x02000000 | alias, 0x0060000002000641},
        {"devices", 0x22a000000, 0x006000022a000455},
        {"the console", 0x235204000, 0x0060000234000455},
        {"the performance monitor", 0x210030000, 0x0060000210000455},
        {"between the windows", 0xa0000000, 0},
    };
    for (const auto& it : expected)
        EXPECT_EQ(tables.descriptor(it.address), it.descriptor) << it.what;
    for (const std::uint64_t address : {0x4321ull, 0x01234567ull, 0x03456789ull, 0x9fffffffull})
        EXPECT_EQ(tables.physical(address | alias), address);
}

TEST(PageTables, WiredMemoryChangesPageByPage) {
    PageTables tables;
    ASSERT_TRUE(tables.build(lindu::memory_regions(true, alias)));
    EXPECT_EQ(tables.total(), 161u);
    constexpr std::uint64_t page = 0x12340000;
    const auto give = [&](ARM_MEMORY_REGION_ATTRIBUTES attributes, std::uint64_t length) {
        return tables.reconfigure({page, page, length, false, true, attributes}).size();
    };
    EXPECT_EQ(tables.descriptor(page), page | 2);
    EXPECT_EQ(give(ARM_MEMORY_UNCACHED, 2 * page_size), 2u);
    EXPECT_EQ(give(ARM_MEMORY_UNCACHED, 2 * page_size), 0u); // nothing new
    EXPECT_EQ(tables.descriptor(page + page_size), (page + page_size) | 0x006000000000044b);
    EXPECT_EQ(tables.descriptor(page + 2 * page_size), (page + 2 * page_size) | 2);
    EXPECT_EQ(give(ARM_MEMORY_NO_ACCESS, 2 * page_size), 2u);
    EXPECT_EQ(tables.physical(page + 5), page + 5); // it still leads there
}

TEST(PageTables, RefuseWhatIsNoPage) {
    PageTables tables;
    const sMMURegion wrong[] = {
        {0x1000, 0x4000, 0x4000, false, true, ARM_MEMORY_CACHED},
        {0x4000, 0x4000, 0x1000, false, true, ARM_MEMORY_CACHED},
        {0, (1ull << 36) - 0x4000, 0x8000, false, true, ARM_MEMORY_CACHED},
        {0, 0x4000, ~0ull << 14, false, true, ARM_MEMORY_CACHED},
    };
    for (const sMMURegion& region : wrong)
        EXPECT_FALSE(tables.build({&region, 1}));
}
