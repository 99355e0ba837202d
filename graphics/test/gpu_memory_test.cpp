// The firmware sees what the GPU sees.

#include "graphics/core/gpu_memory.h"
#include "graphics/test/host.h"

namespace graphics_test {
namespace {

constexpr std::uint64_t page = wire::host_page;

struct GpuMemory : Inside {
    // Rounded down to a host page, so that address + i * page is the start of a page too.
    static constexpr std::uint64_t address = 0x1234560000 & ~(page - 1);

    GpuMemory() {
        set_up = [this](Graphics& host) {
            chip::GpuAddressSpace& space = host.driver.open_address_space();
            context = space.context();
            // Backwards, so that neighbours aren't.
            for (std::uint64_t i = 4; i-- > 0;) {
                pages[i] = host.make_page();
                std::fill_n(pages[i], page, std::byte(i + 1));
                space.map_page(address + i * page, host.physical_of(pages[i]));
            }
        };
    }
    // Static, because the tests' lambdas capture nothing. set_up fills it before the firmware
    // starts.
    static inline std::uint32_t context;
    std::byte* pages[4];
};

TEST_F(GpuMemory, PagesStandNextToEachOther) {
    run([] {
        const std::byte* const data = kqoMapFirmwareRegion(address + 0x100, context, 2 * page);
        ASSERT_NE(data, nullptr);
        EXPECT_EQ(data[0], std::byte{1});
        // Index page - 0x101 is page - 1 from address, the last byte of the first page; the next
        // index begins the second.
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
    // Read through the host's own pointer, so the byte has gone through the GPU's page table to
    // the right physical page.
    EXPECT_EQ(pages[3][3], std::byte{0x55});
}

TEST_F(GpuMemory, EveryContextHasTwoRanges) {
    run([] {
        EXPECT_TRUE(kqoMapFirmwareRegion(address, context, 4));
        EXPECT_TRUE(kqoMapFirmwareRegion(address + page, context, 4));
        // Both ranges are taken, so a third address gets null until one of the two is unmapped.
        EXPECT_FALSE(kqoMapFirmwareRegion(address + 2 * page, context, 4));
        kqoUnmapFirmwareRegion(address, context + 1);
        EXPECT_FALSE(kqoMapFirmwareRegion(address + 2 * page, context, 4)) << "that was another";
        kqoUnmapFirmwareRegion(address, context);
        EXPECT_FALSE(kqoMapFirmwareRegion(address + 0x10, context, 8 << 20)) << "too long";
        EXPECT_FALSE(kqoMapFirmwareRegion(address, 64, 4));
        // Takes the one range that line by line has stayed free: the requests that were refused
        // for their length or their context haven't used it up.
        EXPECT_TRUE(kqoMapFirmwareRegion(address + 2 * page, context, 4));
    });
}

} // namespace
} // namespace graphics_test
