// Focus pixels on their way from the scene through memory into the records that phase detection
// reads. A record's numbers are taken apart here as its reader does it.

#include "camera/IspEngine/registers/blocks/raw_scaler.h"
#include "camera/IspEngine/registers/channel.h"
#include "chip/devices/camera/test/bare_board.h"
#include "chip/devices/front_end/picture.h"
#include "chip/devices/isp/stages/defects.h"
#include "chip/devices/sensor/sensor_chip.h"

#include <gmock/gmock.h>

namespace {

using namespace chip::isp;
using chip::FocusPixels, chip::HalfPixel, chip::SensorFrame;
using testing::ElementsAre;

// Whatever two numbers it is asked with, the answer is place, so the focus stays where a test last
// put it.
struct Lens final : chip::Lens {
    double dioptres(std::uint64_t, std::uint64_t) const override { return place; }
    double place = 0;
};

// Holds a scene, a sensor's frame and the ISP's registers together. A test calls read_out first,
// since the picture's plane and the patterns come from what it sets, then collect_from, then show
// or its own writer, and last collect or reader.
struct FocusPixelModel : testing::Test {
    static constexpr std::uint32_t base = raw_scaler::bases[0], input = 20, records = 31,
                                   values = 32;
    // All twelve bits set, 4095.
    static constexpr std::uint16_t full_weight = 255 << 4 | 15;
    static constexpr std::int32_t black = 1024;

    explicit FocusPixelModel(const chip::SensorChip& chip = chip::imx343) {
        frame.array_width = chip.array_width;
        frame.array_height = chip.array_height;
        frame.start = 24'000'000;
        frame.line_seconds = 125 / 24e6;
        frame.pedestal = chip.pedestal;
        frame.exposure.seconds = 0.010;
        frame.focus_pixels = chip.focus_pixels;
        scene.light.lux = 3000;
        scene.surfaces = {{.metres = 0.3f, .coarse = 0.4f}};
        // The scene keeps a pointer to the fixture's own lens, so a later change of lens.place
        // counts from the next show.
        scene.optics[0].lens = &lens;
    }

    // Must come before whatever calls plane_of for the input, which takes the picture's size,
    // format and address from the registers set here.
    void read_out(std::uint32_t x, std::uint32_t y, std::uint32_t width, std::uint32_t height) {
        frame.x = x;
        frame.y = y;
        frame.width = width;
        frame.height = height;
        const auto picture_at = [&](std::uint32_t id, const dma::Layout& layout) {
            const std::uint32_t channel = map.channels[id].offset, format = channel + layout.format;
            set(bank, dma::enable.in(channel)(true), dma::pixel_format.in(format)(1),
                dma::stride.in(format)(5376),
                dma::address.in(format)(static_cast<std::uint32_t>(picture.address)),
                layout.width.in(channel)(width), layout.height.in(channel)(height));
        };
        picture_at(input, *dma::layout_of(map.channels[input]));
        set(bank, raw_scaler::defects::bypass.in(base)(false),
            raw_scaler::focus_pixels::collection.in(base)(3));
        // Has to follow the frame's new x, y, width and height, because the patterns are cut to
        // that window.
        tell_patterns();
    }
    /// As the window shows them, with twice the light, and a threshold that any other gain exceeds.
    void tell_patterns() {
        namespace stage = phase_pixels;
        const std::uint32_t gains = base + raw_scaler::phase_pixel_stage;
        std::uint32_t i = 0;
        for (const FocusPixels::Pattern& it : frame.focus_pixels->patterns) {
            // Drops a pattern's places before the window and counts those within it. With first
            // 18, step 8, count 500, start 1600 and size 640, first reaches 1602 after 198 steps
            // and becomes 2; 302 are left, of which (640 - 2 + 7) / 8 = 80 fit, the last at 634.
            // The pattern must reach into the window, as these unsigned numbers would wrap
            // otherwise.
            const auto inside = [](std::uint32_t& first, std::uint32_t step, std::uint32_t count,
                                   std::uint32_t start, std::uint32_t size) {
                while (first < start)
                    first += step, --count;
                first -= start;
                return std::min(count, (size - first + step - 1) / step);
            };
            std::uint32_t x = it.x, y = it.y;
            const std::uint32_t columns = inside(x, it.step_x, it.columns, frame.x, frame.width);
            const std::uint32_t rows = inside(y, it.step_y, it.rows, frame.y, frame.height);
            // Goes in above the lowest bit, which turns the pattern on, and below step_x at bit 4,
            // so it has three bits.
            const auto kind = static_cast<std::uint32_t>(it.kind);
            set(bank,
                stage::pattern_config[i].in(gains)(1 | kind << 1 | it.step_x << 4 |
                                                   it.step_y << 16),
                stage::pattern_start[i].in(gains)(x, y),
                stage::pattern_size[i].in(gains)(columns | rows << 16));
            ++i;
        }
        set(bank, stage::bypass.in(gains)(false), stage::black_level_in.in(gains)(-black));
        std::ranges::fill(bank.table(raw_scaler::phase_pixel_table(0)), 512 << 10 | 512);
        std::ranges::fill(bank.table(raw_scaler::focus_pixels::threshold_table(0)), 200);
    }
    // Start and end bound the pairs across, the other two points the pairs down. Those get 17 more
    // rows above and below, for the rows around a pixel that are compared.
    void collect_from(Point start, Point end, Point first_down, Point last_down) {
        // Puts x in the low half and y in the high one. A y may be negative: an empty first_down
        // gives -17, or 0xffef0000. A negative x would spill over y.
        const auto word = [](std::int32_t x, std::int32_t y) {
            return static_cast<std::uint32_t>(x | y << 16);
        };
        // The order is that of the registers, which set_row fills one after another. With black at
        // 1024, black >> 4 is 64, so the last two words carry 4028 and 4024.
        const std::uint32_t settings[] = {word(start.x, start.y),
                                          word(end.x, end.y),
                                          word(first_down.x, first_down.y - 17),
                                          word(last_down.x, last_down.y + 17),
                                          8,
                                          (4092 - (black >> 4)) << 16 | 1,
                                          4088 - (black >> 4)};
        set_row(bank, raw_scaler::focus_pixels::collection_settings.in(base), settings,
                std::size(settings));
    }
    // Turns one output channel on for a single run and copies out what it wrote. Records and
    // values share the output memory, so the channel is turned off again and the result must be
    // copied before the next call.
    template <typename Record>
    std::vector<Record> collect(std::uint32_t id, std::size_t count) {
        const std::uint32_t channel = map.channels[id].offset;
        // Rounded up to whole words of four bytes: three records of 6 bytes take 20, not 18.
        const std::size_t bytes = (count * sizeof(Record) + 3) / 4 * 4;
        set(bank, dma::enable.in(channel)(true),
            dma::linear_address.in(channel)(static_cast<std::uint32_t>(output.address)),
            dma::linear_size.in(
                channel)(static_cast<std::uint32_t>(bytes >> map.channels[id].unit_shift)));
        reader().collect_focus_pixels(job);
        set(bank, dma::enable.in(channel)(false));
        std::vector<Record> all(count);
        std::memcpy(all.data(), output.data, count * sizeof(Record));
        return all;
    }
    // Draws the whole picture anew, then the focus pixels over it. In the other order the picture
    // would cover them.
    void show(bool focus_pixels = true) {
        const chip::Cutout all{0, 0, frame.width, frame.height};
        PixelWriter writer(core, plane_of(bank, input));
        write_picture(writer, scene, frame, all, chip::Detail::coarse);
        if (focus_pixels) write_focus_pixels(writer, scene, frame, all);
    }
    // Made afresh for each use, after the registers and the picture are as the test wants them.
    MendedReader reader(bool has_focus_pixels = true) {
        return {job, 0, input, 0, has_focus_pixels};
    }

    using Record = std::array<std::uint16_t, 3>;
    /// By how many pixels the two of a pair see the same apart: the slope of all differences over
    /// all slopes.
    static double shift(const std::vector<Record>& all) {
        // The low three bits of a record's second number choose the unit of the slope above them.
        // For 0x83 the slope is 16 and the unit number 3, which makes 16 / 8 = 2.
        constexpr double units[] = {4, 4, 4, 8, 16, 32, 64, 64};
        double products = 0, squares = 0;
        for (const Record& it : all) {
            const double difference = static_cast<std::int16_t>(it[0]) >> 3;
            const double slope = (static_cast<std::int16_t>(it[1]) >> 3) / units[it[1] & 7];
            // A least-squares fit through zero: differences 2 and 4 at slopes 1 and 2 give (2 + 8)
            // / (1 + 4) = 2. Records from flat places weigh little. If none had a slope, 0 / 0
            // would fail the comparison in the test.
            products += difference * slope;
            squares += slope * slope;
        }
        return products / squares;
    }

    Lens lens;
    chip::Scene scene;
    SensorFrame frame;
    BareCoprocessor core;
    Bank bank{0, nullptr};
    // Needs core and bank to be declared before it. Registers set in the bank later on still reach
    // the job.
    Job job{core, DATA_SOURCE_VELMO_SENS0_DMA, bank, {}};
    chip::SharedMemory picture = core.lend(16 << 20), output = core.lend(4 << 20);
};
// The same fixture with another sensor; the patterns follow by themselves, since tell_patterns
// takes them from the frame.
struct SideBySide : FocusPixelModel {
    SideBySide() : FocusPixelModel(chip::imx353) {}
};

/// The pairs of a tile in the middle, by how many dioptres the lens is short.
void expect_shift(FocusPixelModel& it, std::size_t records, double sharp, double by_blur) {
    // The card is 0.3 m away, so the lens is sharp at 3.33 dioptres.
    const double near = 1 / 0.3, pitch = 2 * 0.696 / 4224;
    // Both signs occur, so a result with its direction swapped fails too.
    for (const double off : {-3.0, -1.0, 0.0, 1.5, 3.0}) {
        it.lens.place = near - off;
        it.show();
        // With off at 3, 0.0024 * 3 / pitch is 21.85 pixels; at 0.4244 of that plus 0.3, 9.57 are
        // expected. What is left at 0 is the part named sharp.
        const double expected = sharp + by_blur * 0.0024 * off / pitch;
        // Here it.records is the channel and plain records the count. The tolerance grows with the
        // shift, from 0.08 at an expected 0.3 to 1.01 at 9.57.
        EXPECT_NEAR(it.shift(it.collect<FocusPixelModel::Record>(it.records, records)), expected,
                    0.05 + 0.1 * std::abs(expected))
            << off;
    }
}

TEST_F(FocusPixelModel, PairsBothWaysTellHowFarTheLensIsOff) {
    read_out(1600, 1200, 640, 480);
    // From 162 to 482 and from 162 to 402 there are 40 by 30 cells of 8 pixels, each with one pair
    // across and one down, hence 2400 records.
    collect_from({18 + 8 * 18, 18 + 8 * 18}, {18 + 8 * 58, 18 + 8 * 48}, {166, 167}, {478, 399});
    expect_shift(*this, 2 * 40 * 30, 0.3, 0.4244);
}

TEST_F(SideBySide, ThePairsTellTheSame) {
    read_out(1600, 1200, 640, 480);
    // The same 40 by 30 cells, but without pairs down, so those corners stay empty.
    collect_from({162, 162}, {482, 402}, {}, {});
    expect_shift(*this, 2 * 40 * 30, 0.55, 0.22);
}

/// The pairs down are compared across many rows, so their records wait until those have come.
TEST_F(FocusPixelModel, RecordsComeRowByRowAndTheValuesByPlace) {
    constexpr int rows = 8, columns = 4, first_down = 20;
    read_out(0, 0, 128, 128);
    collect_from({18, 18}, {18 + 8 * columns, 18 + 8 * rows}, {22, 23}, {46, 79});
    PixelWriter writer(core, plane_of(bank, input));
    for (std::uint32_t y = 0; y < 128; ++y)
        writer.put_row(y, std::vector<std::uint16_t>(128, black));
    // Gives a whole row's focus pixels one number, while all around them stays black. The steps of
    // 64 survive the ten-bit samples.
    const auto number = [&](std::uint32_t y, int it) {
        for (std::uint32_t x = 18; x < 128; x += 4)
            writer.put(x, y, static_cast<std::uint16_t>(black + 64 * it));
    };
    for (int row = 0; row < rows; ++row) {
        number(19 + 8 * row, row + 1);
        number(23 + 8 * row, row + first_down);
    }

    // Eight times the row's number; the second kind of a pair counts the other way.
    std::vector<int> found;
    // Row 1 is 64 above black, twice that after the gain, and 128 >> 4 = 8 in the record.
    for (const Record& it : collect<Record>(records, 2 * rows * columns)) {
        EXPECT_EQ(it[2], full_weight);
        found.push_back((static_cast<std::int16_t>(it[0]) >> 3) / 8);
    }
    std::vector<int> expected;
    // Numbers from 20 are pairs down. Number 20 lies in row 23 and needs the rows up to 40, so it
    // follows number 3 in row 35 and precedes number 4 in row 43.
    for (const int row : {1, 2, 3, 20, 4, 21, 5, 22, 6, 23, 7, 24, 8, 25, 26, 27})
        for (int column = 0; column < columns; ++column)
            expected.push_back((row < first_down ? column : row) % 2 != 0 ? row : -row);
    EXPECT_EQ(found, expected);

    // Of all the window, a pixel and what is around it.
    constexpr std::size_t row_pairs = 14;
    // Nothing waits here: the second row of values already holds number 20 and the third number 2.
    // The other half of each pair is 0 because its surroundings are black.
    const auto pairs = collect<std::array<std::uint16_t, 2>>(values, 2 * 14 * row_pairs);
    EXPECT_THAT(pairs[0], ElementsAre(2 * 64, 0));
    EXPECT_THAT(pairs[row_pairs], ElementsAre(2 * 64 * first_down, 0));
    EXPECT_THAT(pairs[3 * row_pairs - 1], ElementsAre(2 * 64 * 2, 0));
}

TEST_F(FocusPixelModel, CorrectedOnesLookLikeTheOthersAndAreNoDefects) {
    read_out(1600, 1200, 640, 480);
    scene.surfaces = chip::subjects::grey_card();
    show();
    const PixelReader raw = job.reader(input);
    // A focus pixel gets half the light of its neighbour of the same colour. The tolerance of 128
    // is two steps of a ten-bit sample.
    EXPECT_NEAR(2 * (raw.get(26, 27) - black), raw.get(28, 27) - black, 128);
    EXPECT_NEAR(reader().get(26, 27), raw.get(28, 27), 128);

    scene.surfaces = chip::subjects::textured_card({}, 0.3f);
    // The card is sharp at 3.33 dioptres, so at 2 the focus pixels see the texture shifted against
    // their neighbours.
    lens.place = 2;
    show();
    set(bank, raw_scaler::defects::correction_on.in(base)(true));
    for (const std::uint32_t colour : {0, 1, 2, 3})
        std::ranges::fill(bank.table(raw_scaler::defects::curve_table(0, 2), colour), 4000);
    const auto defects = [&](bool knows_focus_pixels) {
        reader(knows_focus_pixels).report(job);
        return get(bank, raw_scaler::defects::counts[2].in(base));
    };
    // Proves that the picture and the thresholds do yield defects; without this, the 0 below could
    // come from a stage that finds nothing.
    EXPECT_GT(defects(false), 1000u);
    EXPECT_EQ(defects(true), 0u);
}

/// In coarse cells only the focus pixels themselves have the card's fine texture; what their
/// neighbours hold for the records would double the difference.
TEST_F(FocusPixelModel, APictureOfASharpCardHardlyShowsThem) {
    read_out(1600, 1200, 640, 480);
    scene.surfaces = chip::subjects::textured_card({}, 0.3f);
    lens.place = 1 / 0.3;
    const auto picture = [&](bool has_focus_pixels) {
        show(has_focus_pixels);
        const MendedReader mended = reader(has_focus_pixels);
        std::vector<double> all;
        // Leaves out a border of 32 pixels on every side.
        for (std::int32_t y = 32; y < 448; ++y)
            for (std::int32_t x = 32; x < 608; ++x)
                all.push_back(mended.get(x, y) - black);
        return all;
    };
    const auto without = picture(false), with = picture(true);
    double squares = 0, sum = 0;
    for (std::size_t i = 0; i < with.size(); ++i) {
        squares += std::pow(with[i] - without[i], 2);
        sum += without[i];
    }
    const auto count = static_cast<double>(with.size());
    // The root mean square of the differences has to stay below a tenth of the mean brightness.
    EXPECT_LT(std::sqrt(squares / count), 0.1 * sum / count);
}

} // namespace
