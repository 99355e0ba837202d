// The firmware sees what the GPU sees.

#include "graphics/core/gpu_memory.h"
#include "graphics/test/host.h"

namespace graphics_test {
namespace {

constexpr std::uint64_t page = wire::host_page;

/// Page tables of three levels, as this host builds them.
struct GpuMemory : Inside {
    static constexpr std::uint32_t context = 5;
    static constexpr std::uint64_t address = 0x1234560000 & ~(page - 1);

    GpuMemory() {
        set_up = [this](Graphics& host) {
            wire::InitHeader& header = *host.header;
            header.level1_index_shift = 36;
            header.level1_shift_b = 8;
            header.level1_address_mask = 0xffffffff;
            header.level2_entry_size = header.level3_entry_size = 8;
            header.level2_index_shift = 25;
            header.level2_index_mask = 0x7ffull << 25;
            header.level2_valid_mask = 1;
            header.level3_index_shift = 14;
            header.level3_index_mask = 0x7ffull << 14;
            header.level2_address_mask = header.level3_address_mask = 0xfffffffc000;

            first = host.make_page();
            second = host.make_page();
            third = host.make_page();
            (*host.view(host.area->page_tables))[context] = host.physical_of(first);
            reinterpret_cast<wire::u32*>(first)[address >> 36] =
                static_cast<std::uint32_t>(host.physical_of(second) >> 8);
            reinterpret_cast<wire::u64*>(second)[address >> 25 & 0x7ff] =
                host.physical_of(third) | 1;
            // Backwards, so that neighbours aren't.
            for (std::uint64_t i = 4; i-- > 0;) {
                pages[i] = host.make_page();
                std::fill_n(pages[i], page, std::byte(i + 1));
                reinterpret_cast<wire::u64*>(third)[(address + i * page) >> 14 & 0x7ff] =
                    host.physical_of(pages[i]) | 3;
            }
        };
    }
    std::byte *first, *second, *third, *pages[4];
};

TEST_F(GpuMemory, PagesStandNextToEachOther) {
    run([] {
        const std::byte* const data = kqoMapFirmwareRegion(address + 0x100, context, 2 * page);
        ASSERT_NE(data, nullptr);
        EXPECT_EQ(data[0], std::byte{1});
        EXPECT_EQ(data[page - 0x101], std::byte{1});
        EXPECT_EQ(data[page - 0x100], std::byte{2});
        EXPECT_EQ(data[2 * page - 1], std::byte{3}) << "the length counts from the offset";
        kqoUnmapFirmwareRegion(address + 0x100, context);
    });
}

TEST_F(GpuMemory, WhatIsWrittenArrives) {
    run([] {
        std::byte* const data = kqoMapFirmwareRegion(address + 3 * page, context, 4);
        ASSERT_NE(data, nullptr);
        data[3] = std::byte{0x55};
    });
    EXPECT_EQ(pages[3][3], std::byte{0x55});
}

TEST_F(GpuMemory, EveryContextHasTwoRanges) {
    run([] {
        EXPECT_TRUE(kqoMapFirmwareRegion(address, context, 4));
        EXPECT_TRUE(kqoMapFirmwareRegion(address + page, context, 4));
        EXPECT_FALSE(kqoMapFirmwareRegion(address + 2 * page, context, 4));
        kqoUnmapFirmwareRegion(address, context + 1);
        EXPECT_FALSE(kqoMapFirmwareRegion(address + 2 * page, context, 4)) << "that was another";
        kqoUnmapFirmwareRegion(address, context);
        EXPECT_FALSE(kqoMapFirmwareRegion(address + 0x10, context, 8 << 20)) << "too long";
        EXPECT_FALSE(kqoMapFirmwareRegion(address, 64, 4));
        EXPECT_TRUE(kqoMapFirmwareRegion(address + 2 * page, context, 4));
    });
}

} // namespace
} // namespace graphics_test
