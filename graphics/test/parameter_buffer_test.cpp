// Pages from the host's ring into the GPU's array, and the descriptor that tells of them.

#include "graphics/test/work.h"
#include "graphics/work/parameter_buffers.h"

namespace graphics_test {
namespace {

// Runs the firmware's parameter buffer code on a ring of page runs that the fixture fills itself.
// The constructor prepares the ring and the buffer record, the set_up hook makes the GPU's array,
// and run() joins the two before the body of a test. A test then moves the ring's write position,
// calls set-up, growth or cleanup, and compares the array, the descriptor and the buffer record.
struct ParameterBuffers : Work {
    static constexpr std::uint32_t index = 5, capacity = 128, ring_size = 8;

    ParameterBuffers() {
        set_up = [this](Graphics& host) {
            chip::GpuAddressSpace& space = host.driver.open_address_space();
            context = space.context();
            // The firmware is told of one word less than there is. The last one shows whether
            // something was written past the end.
            array = space.make<std::uint32_t>(capacity + 1);
        };
        // Run r of entry e starts with page 1000 * e + 100 * r, so a number in the array tells
        // where it came from.
        auto& ring = make<std::array<wire::PageRingEntry, ring_size>>();
        for (std::uint32_t entry = 0; entry < ring_size; ++entry)
            for (std::uint32_t run = 0; run < 8; ++run)
                ring[entry].runs[run] = 1000 * entry + 100 * run;
        buffer.ring.address = address(&ring);
        buffer.ring_size = ring_size;
        // A run of 0x10000 bytes is 16 pages of 4 KiB. Two runs of an entry make a block of 32
        // pages, and its other six runs stay unused.
        buffer.run_size = 0x10000;
        buffer.descriptor = wire::no_buffer;
        buffer.index = index;
        make_for(buffer.ring_state);
    }
    void run(std::function<void()> body) {
        // The array has no address before the set_up hook has run, so the record can't be
        // completed in the constructor.
        Work::run([&] {
            buffer.array = array.address;
            buffer.array_size = capacity * 4;
            body();
        });
    }
    // Takes the entries from start up to, but not including, end, and wraps round at ring_size.
    // The index in the message can be made to differ from the one in the buffer's record.
    void set_up_from(std::uint32_t start, std::uint32_t end, std::uint32_t as = index) {
        wire::ParameterBufferUpdate update{};
        update.context = context;
        update.index = as;
        update.ring_position = start;
        update.set_up.address = address(&buffer);
        buffer.ring_state->write_position = end;
        kqoSetUpParameterBuffer(update);
    }
    static wire::BufferDescriptor& descriptor() {
        return kqoInitRecord->parameter_descriptors[index];
    }

    std::uint32_t context = 0;
    chip::GpuObject<std::uint32_t> array{};
    wire::ParameterBuffer& buffer = make<wire::ParameterBuffer>();
};

TEST_F(ParameterBuffers, AreSetUpFromRunsOfPages) {
    run([&] {
        descriptor().pages = 1 << 25;
        // These are entries 7 and 0, together 64 pages. Place 63 is the last page of run 1 in
        // entry 0, so 100 + 15.
        set_up_from(7, 1);
        for (const auto& [place, page] :
             {std::pair(0, 7000u), {15, 7015u}, {16, 7100u}, {32, 0u}, {63, 115u}})
            EXPECT_EQ(array.data[place], page);
        EXPECT_EQ(descriptor().array, static_cast<std::uint32_t>(array.address >> 4));
        // The field array has bits 4 to 35 of the address. The bits from 36 on are kept here from
        // bit 28 up, above the page count, and bit 25, which was set before, has to survive.
        EXPECT_EQ(descriptor().pages, array.address >> 36 << 28 | 1 << 25 | 64);

        buffer.run_size = 0x20000;
        // A start equal to ring_size means to go on at the current position, which is 1 by now.
        // One run of 0x20000 bytes is a whole block, so place 31 has page 1000 + 31.
        set_up_from(ring_size, 2); // where it was
        EXPECT_EQ(buffer.page_count, 32u);
        EXPECT_EQ(array.data[31], 1031u);
    });
}

TEST_F(ParameterBuffers, GrowWhereTheirFreePagesEnd) {
    run([&] {
        struct Case {
            std::uint32_t allocation, release, wrapped, appended_at, release_after;
        };
        // Free pages go from allocation to release, round the end if need be. In the first two
        // cases they reach the end of the array, so new pages go to 32. In the third they end at
        // 20: the block goes in there and the used pages behind it move up, hence 20 + 32 = 52.
        // Equal positions mean an empty buffer, or a full one if the top bit of release is set.
        for (const Case& each : {Case{20, 10, 0, 32, 10},
                                 {10, 10, 0, 32, 10},
                                 {10, 20, 0, 20, 52},
                                 {10, 10, 1, 10, 42}}) {
            set_up_from(0, 1);
            descriptor().allocation = each.allocation;
            descriptor().release = each.release | each.wrapped << 31;
            // This publishes entry 1, which starts with page 1000.
            buffer.ring_state->write_position = 2;
            EXPECT_EQ(kqoGrowParameterBuffer(buffer, context), 32u);
            EXPECT_EQ(array.data[each.appended_at], 1000u);
            EXPECT_EQ(descriptor().release, each.release_after);
            EXPECT_EQ(descriptor().pages & 0xfff, 64u);
        }
    });
}

TEST_F(ParameterBuffers, NumbersThatMakeNoSenseAreLogged) {
    run([&] {
        // Five entries are 160 pages, but the array takes 128. The rest is dropped, and the word
        // behind the array stays zero.
        set_up_from(0, 5);
        EXPECT_EQ(buffer.page_count, capacity);
        EXPECT_EQ(array.data[capacity], 0u);
        // The next calls have a wrong index, a write position outside the ring and a start beyond
        // ring_size. With the call above and the two run sizes below that makes six errors.
        set_up_from(0, 1, 127);
        set_up_from(0, ring_size);
        set_up_from(ring_size + 1, 1);
        for (const std::uint32_t size : {0, 0x1000}) {
            buffer.run_size = size;
            set_up_from(0, 1);
        }
        EXPECT_EQ(buffer.page_count, 0u);
        EXPECT_EQ(errors(), 6u);
    });
}

TEST_F(ParameterBuffers, AreTakenBackEvenIfTheGpuHasToBeForcedAndBoundAgainByTheNextKick) {
    run([&] {
        set_up_from(0, 1);
        kqoBindParameterBuffer(buffer, index);
        use_parameter_buffer(DataMaster::pixel, 2, index);
        // Of 32 pages, those from 30 round the end to 3 are in use: 30, 31, 0, 1 and 2.
        descriptor().allocation = 3;
        descriptor().release = 30;
        graphics->gpu.jam(gpu::descriptor_write_back.offset);
        KQOParameterBufferCleanup(nullptr);
        EXPECT_EQ(buffer.descriptor, wire::no_buffer);
        EXPECT_EQ(buffer.pages_in_use, 5u);
        EXPECT_THAT(graphics->writes,
                    testing::IsSupersetOf<Graphics::Write>({{0x19028, 1}, {0x19028, 0}}));
        // After the cleanup the buffer is no longer bound, so the next use has to write its index
        // to the GPU again.
        use_parameter_buffer(DataMaster::pixel, 0, index);
        EXPECT_EQ(graphics->writes.back(), Graphics::Write(0x14440, index));
    });
}

TEST_F(ParameterBuffers, LeakedPagesStopTheFirmwareIfTheHostWantsThat) {
    EXPECT_ANY_THROW(run([&] {
        buffer.allocation = 1;
        kqoHostConfig.check_page_leaks = 0;
        KQOParameterBufferCleanup(&buffer);
        buffer.release = 2;
        kqoHostConfig.check_page_leaks = 1;
        KQOParameterBufferCleanup(&buffer);
    }));
    // The value was set between the two cleanups, so the first one got past its leak and it was
    // the second that stopped the firmware.
    EXPECT_EQ(buffer.release, 2u);
    EXPECT_THAT(graphics->machine.stop_text(),
                testing::HasSubstr(
                    "KQOParameterBufferCleanup: !!! Fatal Error: Parameter buffer pages leaked!"));
}

} // namespace
} // namespace graphics_test
