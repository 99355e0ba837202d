// The ISP's model without firmware.

#include "camera/IspEngine/registers/channel.h"
#include "camera/drivers/FE/config_registers.h"
#include "chip/devices/camera/test/bare_board.h"

#include <gmock/gmock.h>

namespace {

using namespace chip::isp;
using testing::ElementsAre;

// Runs the ISP on 1024 bytes of lent memory. Every channel that program sets up starts at the same
// address, so a reader finds what a writer left, and offsets or strides keep pictures apart.
struct IspModel : testing::Test {
    struct Picture {
        std::uint32_t format, width, height;
        bool unpacked = false;
        std::uint32_t offset_x = 0, offset_y = 0;
        std::uint32_t stride = 64;
    };

    // The plane is worked out from the registers, so any others that matter to it, such as a
    // writing window, have to be set before this call.
    Plane program(std::uint32_t id, const Picture& it) {
        const std::uint32_t base = map.channels[id].offset;
        const dma::Layout& layout = *dma::layout_of(map.channels[id]);
        const std::uint32_t format = base + layout.format;
        set(bank, dma::enable.in(base)(true), dma::pixel_format.in(format)(it.format),
            dma::unpacked.in(format)(it.unpacked), dma::stride.in(format)(it.stride),
            dma::address.in(format)(static_cast<std::uint32_t>(memory.address)),
            layout.width.in(base)(it.width), layout.height.in(base)(it.height),
            layout.offset_x.in(base)(it.offset_x), layout.offset_y.in(base)(it.offset_y));
        return plane_of(bank, id);
    }
    // As int, so that a failed comparison prints numbers instead of characters.
    std::vector<int> bytes(std::size_t first, std::size_t count) const {
        const auto* const start = reinterpret_cast<const std::uint8_t*>(memory.data) + first;
        return {start, start + count};
    }
    /// Destinations count from the first.
    void go(unsigned source, std::uint32_t destinations) {
        coprocessor.write(isp_config::base + isp_config::far_destinations(source),
                          destinations >> 14);
        coprocessor.write(isp_config::base + isp_config::source_control(source), isp_config::go);
    }
    static constexpr std::uint32_t raw_scaler = 1 << 16, colour = 1 << 23;

    // The wrapper, the board and the memory are all made from it, so it comes first.
    BareCoprocessor coprocessor;
    chip::CameraWrapper wrapper{coprocessor};
    chip::CameraBoard board{coprocessor, wrapper};
    Bank& bank = board.isp().bank(0);
    chip::SharedMemory memory = coprocessor.lend(1024);
};

TEST_F(IspModel, SamplesLieInMemoryAsTheirFormatSays) {
    const struct {
        Picture picture;
        std::vector<int> expected;
    } cases[] = {
        {{0, 2, 1}, {0x12, 0xAB, 0xFF, 0xFF}},
        {{1, 2, 1}, {0x48, 0xBC, 0xFA, 0xFF}},
        {{1, 2, 1, true}, {0x48, 0x00, 0xAF, 0x02}},
        {{1, 2, 1, false, 1}, {0xFF, 0x23, 0xF1, 0xEA}},
        {{2, 2, 1}, {0x23, 0xC1, 0xAB, 0xFF}},
        {{4, 2, 1}, {0x34, 0x12, 0xCD, 0xAB}},
        {{16, 1, 1}, {0x12, 0xAB, 0xFF, 0xFF}},
    };
    constexpr std::uint16_t row[] = {0x1234, 0xABCD};
    for (const auto& [picture, expected] : cases) {
        // Bits that a format doesn't use must keep these ones.
        std::fill_n(memory.data, memory.size, std::byte{0xFF});
        PixelWriter writer(coprocessor, program(33, picture));
        writer.put_row(0, row);
        EXPECT_EQ(bytes(0, 4), expected) << picture.format;
        const PixelReader reader(coprocessor, program(24, picture));
        // With ten bits 6 are lost, so 0x1234 comes back as 0x1200.
        const int dropped = 16 - reader.plane().bits;
        // Places outside the picture give the nearest sample at its edge: x -1 reads column 0, and
        // row 5 of a single row reads row 0.
        EXPECT_EQ(reader.get(-1, 0), row[0] >> dropped << dropped);
        EXPECT_EQ(reader.get(1, 5), row[1] >> dropped << dropped);
    }
}

TEST_F(IspModel, RowsAndSingleSamplesGiveTheSameBytesAtAnyOffset) {
    // Seven samples, so that packed rows also end within a byte.
    const std::vector<std::uint16_t> row = {1 << 15, 0xFFFF, 0, 0x5555, 0xAAAA, 0x1234, 0xF00F};
    for (const std::uint32_t format : {0, 1, 2, 3, 4})
        for (std::uint32_t offset = 0; offset < 4; ++offset) {
            PixelWriter writer(coprocessor, program(33, {format, 7, 3, false, offset}));
            std::fill_n(memory.data, memory.size, std::byte{0xA5});
            for (std::uint32_t x = 0; x < row.size(); ++x)
                writer.put(x, 0, row[x]);
            writer.put_row(1, row);
            writer.repeat_row(1, 2);
            // Compares the full stride, so a stray write beyond the samples shows as well.
            EXPECT_EQ(bytes(64, 64), bytes(0, 64)) << format << " at " << offset;
            EXPECT_EQ(bytes(128, 64), bytes(0, 64)) << format << " at " << offset;
        }
}

TEST_F(IspModel, ChromaCountsPairsAndAWindowCrops) {
    // In pairs and rows, with the ends left out: pairs 1 and 2 of row 1, which are samples 2 to 5.
    const std::uint32_t base = map.channels[159].offset;
    set(bank, dma::writing.start_x.in(base)(1), dma::writing.start_y.in(base)(1),
        dma::writing.end_x.in(base)(3), dma::writing.end_y.in(base)(2));
    const Plane plane = program(159, {20, 8, 6, false, 1, 2});
    EXPECT_THAT((std::array{plane.width, plane.height}), ElementsAre(8, 3));
    PixelWriter writer(coprocessor, plane);
    for (std::uint32_t y = 0; y < plane.height; ++y)
        for (std::uint32_t x = 0; x < plane.width; ++x)
            writer.put(x, y, static_cast<std::uint16_t>((10 * y + x) << 8));
    // Six rows of the picture are three of chroma, and the offset of 2 is one of them. Row 1
    // therefore lies two strides in, at 128, and its sample 2 is 10 + 2 = 12.
    EXPECT_THAT(bytes(128, 8), ElementsAre(0, 0, 12, 13, 14, 15, 0, 0));
    // The memory starts as zeros, and the four samples inside the window aren't 0, so all the
    // others were dropped.
    EXPECT_EQ(std::count(memory.data, memory.data + memory.size, std::byte{}), 1024 - 4);
}

TEST_F(IspModel, AReaderMaySkipRowsOfACompressedPictureButNeedsItsHeader) {
    Plane plane = program(154, {0, 10, 4});
    plane.compressed = true;
    plane.header_stride = 128;
    // Four rows of headers at 128 bytes each fill the first 512 bytes; the payload follows.
    plane.header_end = plane.payload = plane.address + 512;
    plane.payload_end = plane.payload + 128;
    PixelWriter(coprocessor, plane).put(3, 2, 0x4200);
    // Two rows of headers are skipped, so row 2 as written becomes row 0 for the reader.
    plane.address += 2 * plane.header_stride;
    plane.right = 5;
    plane.bottom = 2;
    EXPECT_EQ(PixelReader(coprocessor, plane).get(3, 0), 0x4200);
    // The first byte of the header that the reader now starts with.
    memory.data[256] ^= std::byte{1};
    EXPECT_DEATH(PixelReader(coprocessor, plane), "no header of a compressed picture");
}

TEST_F(IspModel, AJobTakesItsPixelsTimeAndOnlyThenLooksAtMemory) {
    // Far more than the lent memory holds, which would be fatal if the job looked at it now.
    program(20, {0, 4000, 3000, false, 0, 0, 0});
    go(18, raw_scaler);
    EXPECT_EQ(wrapper.isp_config().word(isp_config::source_control(18)) & isp_config::go, 0u);
    // Just short of the end, which the 20 ticks further down pass.
    coprocessor.advance(270'160); // 12 million pixels take 11.257 ms
    EXPECT_EQ(board.isp().jobs_done(), 0u);
    EXPECT_DEATH(go(19, raw_scaler), "ISP section\\+0xf: it is busy");

    // Replaces the picture while the job still runs; what counts are the registers at its end.
    program(20, {0, 4, 1});
    program(33, {0, 4, 1, false, 0, 1});
    memory.data[3] = std::byte{9};
    coprocessor.advance(20);
    EXPECT_EQ(wrapper.isp_config().word(0x88), 0x10u);
    // The output starts one row down, at byte 64, and the 9 is its fourth sample.
    EXPECT_THAT(bytes(64, 4), ElementsAre(0, 0, 0, 9));
}

TEST_F(IspModel, RefusesASectionWithoutPowerAndAChannelThatLeavesItsMemory) {
    board.isp().back_end_power().set(false);
    EXPECT_DEATH(go(18, colour), "it has no power");
    // With a stride of 64, row 16 begins at byte 1024, just past the end. The output has one row
    // less and fits, so it is the input that fails, and only once the job's time is up.
    program(20, {0, 4, 17});
    program(33, {0, 4, 16});
    go(18, raw_scaler);
    EXPECT_DEATH(coprocessor.advance(10), "leaves the memory that was lent");
}

TEST_F(IspModel, HolesIgnoreWritesAndPagedTablesSkipToTheirNextPage) {
    for (const std::uint32_t hole : {0x0, 0x14568, 0x52000}) {
        coprocessor.write(QISP_BASE_ADDR(1) + hole, 1);
        EXPECT_EQ(coprocessor.read(QISP_BASE_ADDR(1) + hole), 0u);
    }
    const std::uint32_t port = map.tables[1].port;
    // Pages start every 1024 addresses but hold 289 entries. This is the last entry of page 1,
    // number 289 + 288 = 577 in the table; the next write goes to address 2048, number 578, which
    // leaves the port at 2049.
    bank.store(port, 1024 + 288);
    bank.store(port + 4, 5);
    bank.store(port + 4, 6);
    EXPECT_THAT(bank.table(1).subspan(289 + 288, 2), ElementsAre(5, 6));
    EXPECT_EQ(bank.load(port), 2048u + 1);
}

} // namespace
