/*
 * Drives the interfaces as firmware would, through register writes, with simulated sensors
 * streaming in simulated time. The fixture sets up a camera and an output channel, arm() orders
 * one frame, and wait_for() runs until an event and clears what it read. The tests then compare
 * the status bits and the buffer with what the scene should give. Since each wait clears the
 * events, the order of the waits decides which bits a later one sees.
 */
#include "chip/devices/camera/test/bare_cameras.h"
#include "chip/devices/scene/shot.h"

#include <cstring>

namespace {

constexpr std::uint32_t started = 4, ended = 8, dma_done = 0x10, missed = 0x400;
constexpr std::uint32_t raw10_packed = 1 << 8, raw16 = 4 << 8 | 1 << 16;

/// Camera 0 sends 128 x 64 pixels from the middle of its array to interface 0, in bank 0.
struct Interface : BareCameras {
    static constexpr std::uint64_t config = 0x22b800000, source_done = config + 0x88;
    std::uint64_t status = config + 0x354, go = config + 0x16c;
    std::uint64_t sif = config + 0x8000, fep = config + 0xc000, dma = config + 0x7862c;
    std::uint32_t order = 0x11;

    Interface() {
        // The fill marks memory that nothing has written: an untouched sample reads 0xa5a5.
        std::memset(buffer.data, 0xa5, buffer.size);
        board.scene().surfaces = chip::subjects::textured_card({}, 1);
    }
    void begin(std::uint32_t width = 128, std::uint32_t height = 64) {
        load_rear_mode(0, width, height);
        set(0, {{0x015c, (4224 - width) / 2, 2}, {0x0164, (3024 - height) / 2, 2}});
        bring_link_up(0, width, height);
        core.write(sif + 4, 1);
        configure(width, height);
        stream(0);
    }
    void configure(std::uint32_t width, std::uint32_t height) {
        core.write(sif + 0x30, 1 << 8);
        core.write(sif + 0x34, height << 16 | width);
        // This value lets starts and ends be reported without capturing. arm() adds the lowest
        // bit, with which a frame without an order counts as missed.
        core.write(sif, 0x10);
        core.write(dma + 0x10, raw16);
        core.write(dma + 0x14, static_cast<std::uint32_t>(buffer.address));
        core.write(dma + 0x18, 2 * width);
        core.write(dma, 1);
    }
    /// False when the interface hasn't taken the order.
    bool arm() {
        core.write(sif, 0x11);
        core.write(go, order);
        // The go bit stays set while the order waits for a running frame to end.
        return (core.read(go) & 1) == 0;
    }
    /// All that is reported up to then, which it clears.
    std::uint32_t wait_for(std::uint32_t event) {
        EXPECT_TRUE(core.run_until(100 * millisecond, [&] { return core.read(status) & event; }));
        // All bits are returned, not just the awaited one, so tests can also check that nothing
        // else happened.
        const std::uint32_t events = core.read(status);
        core.write(status, events);
        return events;
    }
    std::uint16_t sample(std::size_t index) {
        std::uint16_t value;
        std::memcpy(&value, buffer.data + 2 * index, 2);
        return value;
    }
    chip::Shot shot(unsigned camera = 0) { return {board.scene(), cameras[camera].frame()}; }

    chip::SensorInterface& interface = board.front_end().interface(0);
    chip::SharedMemory buffer = core.lend(1 << 20);
};

TEST_F(Interface, OnlyAnArmedFrameIsWrittenByItsCropAndStride) {
    begin();
    EXPECT_EQ(wait_for(ended), started | ended);
    EXPECT_EQ(sample(0), 0xa5a5);

    // The crop runs from column 8 to 40 and from row 3 to 13, which makes 32 x 10 pixels.
    core.write(fep + 0x08, 3 << 16 | 8);
    core.write(fep + 0x0c, 13 << 16 | 40);
    ASSERT_TRUE(arm());
    wait_for(started);
    EXPECT_EQ(core.read(config + 0x348), 1u) << "the source is busy";
    EXPECT_EQ(wait_for(dma_done), ended | dma_done);
    chip::Shot expected = shot();
    // One row more than the crop is checked, and the full stride of 128 samples, to catch writes
    // past its edges. The shift by 6 moves 10 bits to the top of 16.
    for (std::uint32_t y = 0; y < 11; ++y)
        for (std::uint32_t x = 0; x < 128; ++x)
            ASSERT_EQ(sample(128 * y + x),
                      x < 32 && y < 10 ? expected.raw(8 + x, 3 + y) << 6 : 0xa5a5);

    // The interface is still enabled but the order is used up, so the next frame is missed and the
    // count stays at 1.
    EXPECT_EQ(wait_for(ended), started | missed | ended);
    EXPECT_EQ(interface.counts().written, 1u);
}

TEST_F(Interface, TheTwoCompletionsComeInEitherOrder) {
    using enum chip::SensorInterface::Order;
    begin();
    for (const auto first : {dma_first, source_first}) {
        interface.order = first;
        ASSERT_TRUE(arm());
        wait_for(dma_done);
        // The wait ends with the channel's completion. The source's has come before it in one
        // order and is still due in the other.
        EXPECT_EQ(core.read(source_done), first == source_first);
        // More than the 48 ticks between the two completions.
        core.advance(100);
        EXPECT_EQ(core.read(source_done), 1u);
        EXPECT_EQ(core.read(config + 0x348), 0u);
        core.write(source_done, 1);
    }
}

TEST_F(Interface, ALateArmMissesTheFrameAndTakesTheNext) {
    begin();
    wait_for(started);
    EXPECT_FALSE(arm());
    wait_for(ended);
    EXPECT_EQ(core.read(go) & 1, 0u);
    // The waiting order took effect at the frame's end without another write, so this frame isn't
    // reported as missed.
    EXPECT_EQ(wait_for(dma_done), started | ended | dma_done);
    EXPECT_EQ(cameras[0].frame().number, 1u);
}

TEST_F(Interface, AStopOrABreakInMidFrameLeavesMemoryAlone) {
    begin();
    // The endings are a stop order, a channel switched off and a sensor output switched off. The
    // last one comes last because nothing switches the output on again.
    const std::pair<std::function<void()>, std::uint32_t> endings[] = {
        {[&] { core.write(sif, 0x10), core.write(go, 1); }, ended},
        {[&] { core.write(dma, 0); }, ended},
        {[&] { switch_output(0x304, false); }, chip::SensorInterface::cut_short},
    };
    for (const auto& [ending, events] : endings) {
        // The second ending leaves the channel off, so each round switches it on.
        core.write(dma, 1);
        ASSERT_TRUE(arm());
        wait_for(started);
        ending();
        core.advance(millisecond);
        // Exact equality shows that no completion of the channel was reported along with the
        // ending.
        EXPECT_EQ(wait_for(events), events);
        EXPECT_EQ(core.read(config + 0x348), 0u);
        EXPECT_EQ(sample(0), 0xa5a5);
    }
}

TEST_F(Interface, AFrameOfAnotherSizeIsAnError) {
    begin();
    // 96 columns are programmed but 128 arrive. The error is raised at the frame's start and is
    // still set when the completion comes, as nothing has cleared it.
    core.write(sif + 0x34, 64 << 16 | 96);
    ASSERT_TRUE(arm());
    EXPECT_TRUE(wait_for(dma_done) & chip::SensorInterface::wrong_frame);
    EXPECT_EQ(sample(0), 0xa5a5);
}

TEST_F(Interface, AWholeFrameHasCoarseCellsInTheBayerPattern) {
    // A packed row takes 4224 * 10 / 8 = 5280 bytes, and the stride leaves room after it.
    constexpr std::size_t stride = 5312;
    buffer = core.lend(stride * 3024);
    board.scene() = {};
    // The window covers the whole array, so these positions are also those in the picture.
    cameras[0].module.stuck = {{.x = 100, .y = 51, .level = 1}, {.x = 4001, .y = 3000, .level = 0}};
    begin(4224, 3024);
    core.write(dma + 0x10, raw10_packed);
    core.write(dma + 0x18, stride);
    ASSERT_TRUE(arm());
    wait_for(dma_done);

    const auto pixel = [&](std::size_t x, std::size_t y) {
        std::uint16_t bits;
        std::memcpy(&bits, buffer.data + y * stride + x * 10 / 8, 2);
        // Pixel 3 starts at bit 30, which is byte 3 and a shift of 6, so its 10 bits still fit
        // into the two bytes read.
        return bits >> x * 10 % 8 & 0x3ff;
    };
    chip::Shot expected = shot();
    for (unsigned patch = 0; patch < 24; ++patch) {
        const chip::Area area = chip::subjects::chart_patch(patch);
        const auto at = expected.locate((area.left + area.right) / 2, (area.top + area.bottom) / 2);
        for (const unsigned step : {0, 1}) {
            const auto x = std::uint32_t(at.x) + step, y = std::uint32_t(at.y) + step;
            // The picture has one quad for a whole cell, while the expected value is taken at the
            // pixel itself, hence the tolerance.
            EXPECT_NEAR(pixel(x, y), expected.raw(x, y), 2) << patch;
        }
    }
    EXPECT_GT(pixel(4223, 3023), 16);
    EXPECT_EQ(pixel(100, 51), 1023) << "a hot pixel";
    // The next pixel of the same colour keeps the scene's value, though it may share a cell with
    // the hot one.
    EXPECT_LT(pixel(102, 51), 1000);
    EXPECT_EQ(pixel(4001, 3000), 0) << "a dead one";
}

TEST_F(Interface, TheFrontCameraComesThroughItsReceiverInTheOtherBank) {
    const std::uint64_t bank = 0x22b900000;
    status = config + 0x410, go += 8, order = 0x43;
    sif = bank + 0x80f0, dma = bank + 0x787e4;
    core.write(bank + 0x14000, 0xc);
    // A binned size of 64 x 64 for a frame of 128 x 64 halves the columns only, which gives the
    // steps 2 and 1 below.
    core.write(bank + 0x140f8, 64 << 16 | 64);
    chip::Cutout binned;
    board.front_end().interface(2).listen([&](const auto& passage) { binned = passage.binned; });

    load_front_mode(128, 64);
    bring_csi_up(128, 64);
    configure(128, 64);
    stream(2);
    ASSERT_TRUE(arm());
    wait_for(dma_done);
    EXPECT_EQ(sample(128 * 64 - 1), shot(2).raw(127, 63) << 6);
    EXPECT_EQ((std::array{binned.step_x, binned.step_y}), (std::array{2u, 1u}));
}

TEST_F(Interface, ACompressedFrameReportsItsPayload) {
    begin();
    const auto payload = static_cast<std::uint32_t>(buffer.address + 0x400);
    core.write(dma + 0x10, raw10_packed);
    core.write(dma + 0x38, 128);
    core.write(dma + 0x3c, payload);
    core.write(dma + 0x40, payload + 0x4000);
    core.write(dma + 0x44, payload);
    core.write(dma + 0x34, 1);
    ASSERT_TRUE(arm());
    wait_for(dma_done);
    // The payload is as large as the packed picture, 10240 bytes.
    EXPECT_EQ(core.read(dma + 0x54), 128u * 64 * 10 / 8);
    // A packed row of 128 pixels has 160 bytes, so this is the first pixel of row 1, in the low 10
    // bits.
    EXPECT_EQ(sample((0x400 + 160) / 2) & 0x3ff, shot().raw(0, 1));
}

TEST_F(Interface, AThumbnailGoesToItsOwnChannel) {
    begin();
    core.write(dma, 0);
    const std::uint64_t thumbnail = config + 0x785f8;
    core.write(fep + 0x110, 0x601);
    core.write(fep + 0x118, 64 << 16 | 128);
    core.write(fep + 0x11c, 8 << 16 | 16);
    core.write(thumbnail + 0x10, raw16);
    core.write(thumbnail + 0x14, static_cast<std::uint32_t>(buffer.address));
    core.write(thumbnail + 0x18, 64);
    core.write(thumbnail, 1);
    ASSERT_TRUE(arm());
    EXPECT_EQ(wait_for(0x4000) & dma_done, 0u);
    // The last of 8 x 8 pixels covers 16 x 8 of the frame, with its middle at 15 * 16 / 2 = 120
    // and 15 * 8 / 2 = 60. Its column and row are both odd, which picks the quad's last colour.
    EXPECT_EQ(sample(32 * 7 + 7),
              chip::Shot(board.scene(), cameras[0].frame(), 16).quad(120, 60)[3] << 6);
    EXPECT_EQ(sample(32 * 7 + 8), 0xa5a5);
}

TEST_F(Interface, AFrameFromMemoryGoesThroughTheCrop) {
    const chip::SharedMemory recorded = core.lend(64 * 8);
    // Each byte holds the low 8 bits of its index, so a sample tells where it was read.
    for (std::size_t index = 0; index < recorded.size; ++index)
        recorded.data[index] = std::byte(index);
    const std::uint64_t input = config + 0x780e8;
    core.write(input + 0x0c, 0);
    core.write(input + 0x10, static_cast<std::uint32_t>(recorded.address));
    core.write(input + 0x14, 64);
    core.write(input + 0x1c, 8 << 16 | 64);
    core.write(input, 1);
    configure(64, 8);
    core.write(fep + 0x08, 1 << 16 | 2);
    core.write(fep + 0x0c, 8 << 16 | 64);
    core.write(config + 0x16c + 4 * 4, 0x11);
    wait_for(dma_done);
    EXPECT_EQ(core.read(source_done), 0x10u);
    // Output pixel 5 of row 1 is input pixel 7 of row 2, as the crop starts at column 2 and row 1.
    // Its 8 bits are stored at the top of 16.
    EXPECT_EQ(sample(64 + 5), (2 * 64 + 7) << 8);
}

} // namespace
