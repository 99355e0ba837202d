/*
 * Checks how the defective pixels listed in a module's memory reach the host. The tests pack
 * positions bit by bit into a memory image, attach a simulated chip with it and ask
 * StaticDefectTableGet for the result, either as packed words or as records of row and column.
 * Between the two the driver takes off the margins of the stored positions, expands pairs and
 * blocks, and maps every pixel into the picture of the chosen mode. The result has to be sorted by
 * row and column and free of duplicates, and pixels outside the picture have to be gone.
 */
#include "camera/drivers/SENSOR/test/rig.h"

#include <set>

namespace camera::test {

struct SensorDefects : SensorRig {
    using Pixel = std::pair<int, int>; ///< row, column
    using Pixels = std::vector<Pixel>;
    // A word holds the row in the bits from 13 up and the column below. Rows are given modulo
    // 2048, and this word says that the following ones lie 2048 lower. As a pixel it would mean
    // column 8191, which none of these sensors has.
    static constexpr std::uint32_t separator = 0x00FFFFFF;

    /// Single pixels in the IMX343's section with the long count.
    static NvmImage imx343_with(const Pixels& pixels) {
        // Stored positions count from 12 rows above and 8 columns left of the picture. Row 100,
        // column 7 becomes 15 << 12 | 112, with 13 bits of column over 12 bits of row. The entries
        // follow each other without padding, so most begin inside a byte.
        NvmImage nvm = NvmImage{1, 26}.put(0x0B05, pixels.size(), 2);
        for (std::size_t at = 8 * 0x0B0B; const auto& [row, column] : pixels)
            nvm.put_bits(std::exchange(at, at + 25), (column + 8) << 12 | (row + 12), 25);
        return nvm;
    }

    std::vector<std::uint32_t> table(unsigned mode) {
        sCImageSensorStaticDefecTableInfo info;
        unsigned count;
        sensor->StaticDefectTableGet(mode, &info, &count, nullptr);
        // Without a buffer for records the count is that of the words, separators included. The
        // table itself must start on a 64-byte boundary.
        EXPECT_EQ(count, info.count);
        EXPECT_EQ(info.size, 4 * count);
        EXPECT_EQ(reinterpret_cast<std::uintptr_t>(info.table) % 64, 0u);
        const auto* const words = static_cast<const std::uint32_t*>(info.table);
        return {words, words + count};
    }

    /// Asked for together with the table.
    Pixels records(unsigned mode) {
        // The driver isn't told how long this buffer is, so it must have room for the longest
        // list, the 390 pixels of the random test. With it the count is that of the pixels,
        // without separators.
        std::vector<sCIspStaticDPCData> found(500);
        sCImageSensorStaticDefecTableInfo info;
        unsigned count;
        sensor->StaticDefectTableGet(mode, &info, &count, found.data());
        Pixels pixels;
        for (const sCIspStaticDPCData& record : std::span(found).first(count))
            pixels.emplace_back(record.row, record.column);
        return pixels;
    }
};

TEST_F(SensorDefects, ASeparatorStandsBeforeRow2048) {
    with_bus([&] {
        // The pixels are given out of order and must come back sorted. Row 2100 follows the
        // separator as 2100 - 2048 = 52.
        attach(chip::imx343, {imx343_with({{2100, 7}, {100, 7}, {327, 10}})});
        EXPECT_THAT(table(0),
                    testing::ElementsAre(100 << 13 | 7, 327 << 13 | 10, separator, 52 << 13 | 7));
        EXPECT_EQ(records(0), (Pixels{{100, 7}, {327, 10}, {2100, 7}}));
        // Row 100 lies above the picture of mode 3, so row 327 comes first. Binning joins columns
        // 8 and 10 into column 4.
        EXPECT_EQ(records(3)[0], Pixel(1, 4));
        attach(chip::imx343);
        EXPECT_THAT(table(0), testing::IsEmpty());
    });
}

TEST_F(SensorDefects, ADefectOfTheIMX405LiesWhereEachModeShowsIt) {
    with_bus([&] {
        NvmImage nvm;
        nvm.resize(6144);
        // This module's margin is 44 rows instead of 12: 144 - 44 = 100 and 108 - 8 = 100. Mode 7
        // halves both, and the picture of mode 6 leaves the pixel out.
        nvm.put(3589, 1, 2).put_bits(8 * 3595, 108 << 12 | 144, 25);
        attach(chip::imx405, {nvm});
        EXPECT_EQ(records(0), (Pixels{{100, 100}}));
        EXPECT_EQ(records(7), (Pixels{{50, 50}}));
        EXPECT_EQ(records(6), Pixels{});
    });
}

TEST_F(SensorDefects, EachModuleHasItsOwnSectionsAndClusters) {
    // Builds an entry with the margins still in it; some sections append flag bits below the row.
    const auto entry = [](int row, int column, int flagBits = 0, int flag = 0) {
        return (std::uint64_t(column) << 12 | row) << flagBits | flag;
    };
    // What a single entry of a block section stands for: four rows by two columns from its
    // position on.
    const Pixels block = {{0, 0}, {0, 1}, {1, 0}, {1, 1}, {2, 0}, {2, 1}, {3, 0}, {3, 1}};
    // Entries in pair sections yield a second pixel: two rows down and two columns left on the
    // IMX303, six columns right on the IMX314. A partner that falls off the picture is dropped, as
    // for the pixel at 0, 0. Some sections count only with a switch elsewhere, such as byte 768 on
    // the IMX303, and byte 2150 makes the IMX314 and IMX354 read other sections. Those two have a
    // margin of 56 rows: 66 - 56 = 10.
    const struct {
        const chip::SensorChip& chip;
        NvmImage nvm;
        // In the coordinates of the mode's picture, not of the full sensor.
        Pixels pixels;
        unsigned mode = 0;
        std::uint8_t revision = 2;
    } cases[] = {
        {chip::imx343, NvmImage{}.put(0xB00, 1).put_bits(8 * 0xB0B, entry(12, 8), 25), block},
        // Each kind starts at a byte; the leading bits of an entry aren't its position.
        {chip::imx343,
         NvmImage{}
             .put(0xB01, 1)
             .put(0xB0A, 1)
             .put_bits(8 * 0xB0B, 3 << 25 | entry(22, 28), 27)
             .put_bits(8 * 0xB0F, entry(42, 48), 25),
         {{10, 20}, {30, 40}}},
        {chip::imx356,
         NvmImage{}.put(0xA9C + 36, 1).put_bits(8 * (0xA9D + 36) + 2, entry(22, 28), 25),
         {{10, 20}}},
        {chip::imx353, imx343_with({{5, 5}}).put(1, 23), {}},
        {chip::imx303,
         NvmImage{}.put(2688, 1).put_bits(8 * 2689, entry(212, 108, 2, 3), 27),
         {{200, 100}, {202, 98}}},
        {chip::imx303,
         NvmImage{}.put(2724, 1).put_bits(8 * 2725, entry(12, 8, 2, 3), 27),
         {{0, 0}}},
        {chip::imx303, NvmImage{}.put(771, 1).put_bits(8 * 772 + 2, entry(22, 28), 25), {}},
        {chip::imx303,
         NvmImage{}.put(768, 1).put(771, 1).put_bits(8 * 772 + 2, entry(22, 28), 25),
         {{10, 20}}},
        {chip::imx313, NvmImage{}.put(2779, 1).put_bits(8 * 2780, entry(412, 15), 25), {{8, 3}}, 3},
        {chip::imx313, NvmImage{}.put(2779, 1).put_bits(8 * 2780, entry(412, 415), 25), {}, 7, 1},
        {chip::imx314, NvmImage{3}.put(1602, 1).put(1603, entry(56, 8), 3), block},
        {chip::imx314,
         NvmImage{3}.put(2150, 1).put(1394, 1).put_bits(8 * 1395, entry(66, 28, 1, 1), 25),
         {{10, 20}, {10, 26}}},
        {chip::imx354, NvmImage{3}.put(1504, 1).put(1505, entry(66, 28), 3), {{4, 20}}, 4},
        {chip::imx354, NvmImage{3}.put(2150, 1).put(1504, 1).put(1505, entry(66, 28), 3), {}},
        {chip::imx229,
         NvmImage{}.put(544, 1).put(545, entry(2507 - 900, 3307 - 1000), 3),
         {{32, 8}},
         4},
        {chip::imx229, NvmImage{}.put(544, 1).put(545, entry(2507 - 900, 3307 - 1000), 3), {}, 3},
    };
    with_bus([&] {
        for (const auto& it : cases) {
            attach(it.chip, {it.nvm, it.revision});
            // The index is needed because several cases share a chip.
            EXPECT_EQ(records(it.mode), it.pixels) << it.chip.name << ", case " << &it - cases;
        }
    });
}

TEST_F(SensorDefects, RandomListsAgreeWithAMapOfThePixels) {
    with_bus([&] {
        std::mt19937 random(1);
        for (unsigned round = 0; round < sensor_test_rounds(2); ++round) {
            Pixels pixels(390); // as many as the memory holds; close together, so that some are
                                // binned into one
            for (auto& pixel : pixels)
                pixel = {random() % 3030, random() % 2 != 0 ? random() % 4230 : 90 + random() % 12};
            // The set sorts by row, then column, and drops duplicates, which is just what the
            // driver has to do.
            const std::set<Pixel> defective(pixels.begin(), pixels.end());
            attach(chip::imx343, {imx343_with(pixels)});
            for (unsigned number = 0; number < 9; ++number) {
                // Where the chip itself says that the picture lies.
                sensor->ConfigSet(number);
                const chip::SensorFrame frame = *model->programmed();
                // Finds the picture's line or column that shows a sensor position, or -1. When
                // binning, neighbours of the same colour are joined, two apart: from first = 0,
                // output 5 covers 2 * 4 + 1 = 9 and 11.
                const auto shown_at = [&](int position, int first, int count) {
                    for (int i = 0; i < count; ++i)
                        if (frame.bin_x == 1 ? first + i == position
                                             : first + i / 2 * 4 + i % 2 == position ||
                                                   first + i / 2 * 4 + i % 2 + 2 == position)
                            return i;
                    return -1;
                };
                std::set<Pixel> expected;
                for (const auto& [row, column] : defective) {
                    const Pixel shown = {shown_at(row, frame.y, frame.height),
                                         shown_at(column, frame.x, frame.width)};
                    if (shown.first >= 0 && shown.second >= 0) expected.insert(shown);
                }
                EXPECT_EQ(records(number), Pixels(expected.begin(), expected.end())) << number;

                Pixels unpacked;
                // Undoes the packing: each separator raises the base by 2048 for all words after
                // it.
                for (int base = 0; const std::uint32_t word : table(number))
                    if (word == separator)
                        base += 2048;
                    else
                        unpacked.emplace_back(base + (word >> 13), word & 0x1FFF);
                EXPECT_EQ(unpacked, Pixels(expected.begin(), expected.end())) << number;
            }
        }
    });
}

TEST_F(SensorDefects, ThoseThatTheListHasNoRoomForAreDropped) {
    with_bus([&] {
        NvmImage nvm{3};
        // Every section full, with a count that says even more: 251 pixels.
        constexpr struct {
            std::size_t at, entries, flagBits;
        } sections[] = {{1504, 10, 0}, {1536, 20, 2}, {1602, 5, 0}, {1618, 40, 0},
                        {1739, 59, 0}, {1917, 16, 2}, {1970, 15, 1}};
        // Rows go up by 10 from entry to entry, more than a block or pair spans, so no two pixels
        // coincide and none is lost as a duplicate.
        for (unsigned row = 100; const auto& [at, entries, flagBits] : sections) {
            // The count of 255 must be cut to the section's size. Some sections touch: 1618 + 1 +
            // 40 * 3 = 1739, so reading on would take the next section's count for a pixel.
            nvm.put(at, 255);
            for (std::size_t i = 0; i < entries; ++i, row += 10)
                nvm.put_bits(8 * (at + 1) + i * (24 + flagBits), (100 << 12 | row) << flagBits,
                             24 + flagBits);
        }
        attach(chip::imx314, {nvm});
        // There are 109 single entries, 51 pairs and 5 blocks of 8, so 109 + 102 + 40 = 251
        // pixels, of which the last 31 find no room.
        EXPECT_EQ(records(0).size(), 220u);
    });
}

} // namespace camera::test
