// The engine on pictures that are known between their pixels, and on planes full of anything.

#include "camera/filters/Algorithm/PDAF/config/sensors.h"
#include "camera/filters/Algorithm/PDAF/pixelengine/test/Pairs.h"
#include "pellum/test/firmware.h"

namespace PDAF::test {
namespace {

using PixelEngine::TileResult;

/// The cells' part of a tile that its correlation has been mixed into.
double cells_defocus(const TileResult& it) {
    // Solves mixed = (1 - blend) * cells + blend * profiles for the cells. With a blend of 0.25, 8
    // from the profiles and 5 mixed, they said (5 - 2) / 0.75 = 4. The blend has to stay below 1,
    // or there is nothing to solve for.
    const auto& [mixed, profiles] = it.measures;
    return (mixed.defocus - mixed.blend * profiles.defocus) / (1 - mixed.blend);
}

/// A place on the focus grid, away from the sensor's edges.
Rect part_of(const SensorDescr& descr, Vector2 size) {
    return {{descr.focusGrid.startX + 1200, descr.focusGrid.startY + 800}, size};
}

// Exposes noise with a known shift between the halves and expects the median tile to give that
// shift back, once from the cells alone and once from the correlation.
TEST(PixelEngine, SeesHowFarTheHalvesOfALensAreApart) {
    const Noise noise(300, 40);
    for (const SensorDescr* const descr :
         {&SENSORDESCR_ModB_IMX343_1X1HVC, &SENSORDESCR_ModA_IMX353_2X1HHC,
          &SENSORDESCR_ModE_IMX403_1X1HVD}) {
        const auto& [offset, gain, scale, one] = descr->defocusConversion;
        const Rect part = part_of(*descr, {480, 320});
        for (const int shift : {-12, -8, -3, 0, 5, 12}) {
            const Slice slice = expose(*descr, part, part, shift, noise);
            // In C++ -3 % 2 is -1, hence the comparison with 0: the shifts -3 and 5 take the
            // vectors, the even ones do not.
            const Measurement tiles =
                measure(*descr, {&slice, 1}, part, {.vectors = shift % 2 != 0});
            // In pixels, so that the sensors compare.
            const double factor = gain * scale;
            // Inverts defocus = (pixels - offset) * gain * scale, so the offset is added only
            // after the division.
            const double cells = tiles.median(cells_defocus) / factor + offset;
            const double correlated = tiles.median([](const TileResult& it) {
                return it.measures[1].defocus;
            }) / factor + offset;
            EXPECT_NEAR(correlated, shift, 0.24) << descr->id;
            // The cells are held less tightly than the correlation: to 0.6 pixels up to a shift of
            // 8, and to 2 at 12 either way.
            EXPECT_NEAR(cells, shift, std::abs(shift) > 8 ? 2 : 0.6) << descr->id;
            // A median of the masked bit asks for a valid typical tile; a few others may fail.
            EXPECT_EQ(tiles.median([](const TileResult& it) {
                return it.measures[0].flags & PixelEngine::VALID;
            }),
                      PixelEngine::VALID);
        }
    }
}

// Runs one picture without earlier gain errors and then with 42 of them, and expects a flare
// intensity only in the second case.
TEST(PixelEngine, JudgesTheFlareByTilesThatWereMeasuredBefore) {
    const SensorDescr& descr = SENSORDESCR_ModA_IMX353_2X1HHC;
    const Rect part = part_of(descr, {320, 160});
    const Slice slice = expose(descr, part, part, 0, Noise(300, 40));
    for (const int known : {0, 42}) {
        const Measurement it = prepare(descr, {&slice, 1}, part);
        // These values are input to the run although they lie in the output, so they must be
        // filled in between prepare() and run().
        PixelEngine::Output::Flare& flare = it.update->context.output.flare;
        flare.count = static_cast<std::uint16_t>(known);
        std::fill_n(flare.values, known, 0.3f);
        run(it, {&slice, 1});
        EXPECT_EQ(flare.intensity != 0, known != 0) << known;
    }
}

// The length is explicit because zeros may occur among the bytes. Comparing these is stricter than
// comparing fields: 0.0 and -0.0 differ and padding counts, while NaNs with the same bits are
// equal.
std::string bytes_of(const Measurement& it) {
    const PixelEngine::Output& output = it.update->context.output;
    return {reinterpret_cast<const char*>(&output), sizeof(output)};
}

TEST(PixelEngine, FindsTheSameInOneSliceAndInTwoWithAndWithoutPixelsAndWithVectors) {
    const Noise noise(300, 40);
    for (const SensorDescr* const descr :
         {&SENSORDESCR_ModB_IMX343_1X1HVC, &SENSORDESCR_ModA_IMX353_2X1HHC,
          &SENSORDESCR_ModE_IMX403_1X1HVD}) {
        const Grid& grid = descr->focusGrid;
        const Rect region = part_of(*descr, {720, 320});
        // Runs from 8 to 672 of the region's 720 columns, and so across the seam between the
        // halves.
        const Rect part = {{region.start.x + 8, region.start.y + 5 * grid.spacingY}, {664, 240}};
        // The two raw scalers' windows overlap.
        const auto slice = [&](int left, int right, int from, int length) {
            return expose(*descr, {{left, 780}, {right - left, 360}},
                          {{region.start.x + from, region.start.y}, {length, region.size.y}}, 3,
                          noise);
        };
        const Slice whole[] = {slice(1200, 2000, 0, 720)};
        // The windows share columns 1520 to 1640, the regions 320 to 400 of their own. Neither
        // half covers the part alone, so the engine has to join them.
        const Slice halves[] = {slice(1200, 1640, 0, 400), slice(1520, 2000, 320, 400)};
        const std::string expected = bytes_of(measure(*descr, whole, part));
        for (const bool vectors : {false, true})
            for (const bool withFpc : {false, true})
                for (const auto& slices :
                     {std::span<const Slice>(whole), std::span<const Slice>(halves)})
                    EXPECT_TRUE(bytes_of(measure(*descr, slices, part,
                                                 {.withFpc = withFpc, .vectors = vectors})) ==
                                expected)
                        << descr->id << vectors << withFpc << slices.size();
    }
}

// Draws windows and regions at random, lets PDC lay out the planes, fills these with random bytes
// and expects plain and vector code to give the same output. What the tiles say does not matter
// here, only that both agree.
TEST(PixelEngine, TakesAnyWindowThatTheIspHasCollected) {
    static const SensorUnit unit = {};
    // The fixed seed replays the same rounds on each run. All draws share this generator, so
    // adding or moving one changes the rounds after it.
    std::mt19937 random(5);
    // The limit is a divisor and must be above 0. Results run from 0 to limit - 1.
    const auto below = [&](int limit) {
        return static_cast<int>(random() % static_cast<unsigned>(limit));
    };
    int collected = 0, refused = 0;
    for (int round = 0; round < 300; ++round) {
        const SensorDescr& descr = *std::array{
            &SENSORDESCR_ModB_IMX343_1X1HVC, &SENSORDESCR_ModA_IMX353_2X1HHC,
            &SENSORDESCR_ModE_IMX403_1X1HVD, &SENSORDESCR_ModC_IMX405_2X1HHC}[random() % 4];
        // Starts at up to (1596, 1398) and measures from 4 x 2 to 2240 x 1480, with columns in
        // steps of 4 and rows in steps of 2.
        const Rect window = {{4 * below(400), 2 * below(700)},
                             {4 + 4 * below(560), 2 + 2 * below(740)}};
        auto pdc = std::make_unique<ISP::PDC>();
        // The wanted region starts up to 199 columns into the window, but its first row is counted
        // from the sensor's top, so it can lie partly or wholly outside.
        pdc->Gen({&descr, &unit, {window, 1, 1}, VIDEO},
                 {{window.start.x, window.start.y, window.size.x, window.size.y, 1, 1},
                  0,
                  20,
                  0x40000,
                  0x20000,
                  0x2000,
                  0x100,
                  0x100,
                  0x100,
                  0,
                  0x1000,
                  0x1000,
                  0x1000,
                  0x1000,
                  true,
                  true,
                  true,
                  true,
                  true,
                  true,
                  {{window.start.x + below(200), below(900)}, {400 + below(900), 400 + below(900)}},
                  0});
        // Column in the low 13 bits, row in the 13 from bit 16, both relative to the window:
        // 0x00640028 in a window at (400, 200) is (440, 300).
        const auto corner = [&](std::uint32_t word) {
            return Vector2{window.start.x + int(word & 0x1FFF),
                           window.start.y + int(word >> 16 & 0x1FFF)};
        };
        // No bytes to write means that the window was refused. Only sensors whose arrangement is
        // not 2 count towards the refusals expected below.
        if (pdc->afe.dmaByteSize == 0) {
            refused += descr.arrangement != 2;
            continue;
        }
        ++collected;
        Slice slice = {
            window,
            Rect::between(corner(pdc->afe.AFERegionStart), corner(pdc->afe.AFERegionEnd)),
            {},
            {},
            {}};
        // std::ref advances the shared generator. A copy would start each call from the same state
        // and fill the planes alike.
        const auto filled = [&](std::size_t size) {
            std::vector<std::uint8_t> plane(size);
            std::ranges::generate(plane, std::ref(random));
            return plane;
        };
        slice.fpc = filled(pdc->fpc.dmaByteSize);
        slice.afe = filled(pdc->afe.dmaByteSize);
        slice.afeAlone = filled(pdc->afe.dmaByteSize / 6 * 8);
        // Any cells of the region.
        const Grid& grid = descr.focusGrid;
        Rect part = slice.afeRect;
        const Vector2 cells = {part.size.x / grid.spacingX, part.size.y / grid.spacingY};
        const Vector2 from = {below(cells.x), below(cells.y)};
        part.start = {part.start.x + from.x * grid.spacingX, part.start.y + from.y * grid.spacingY};
        // from is below cells, so at least one cell is left: of 50 cells with a start at 30, the
        // part takes 1 to 20 and stays within the region.
        part.size = {std::min(1 + below(cells.x - from.x), 160) * grid.spacingX,
                     std::min(1 + below(cells.y - from.y), 160) * grid.spacingY};
        // Such a round is not measured, but it has already been counted as collected.
        if (slice.afeRect.size.y / grid.spacingY < 4) continue;
        const bool withFpc = round % 2 != 0;
        const Measurement plain = measure(descr, {&slice, 1}, part, {.withFpc = withFpc});
        EXPECT_TRUE(bytes_of(plain) == bytes_of(measure(descr, {&slice, 1}, part,
                                                        {.withFpc = withFpc, .vectors = true})))
            << round;
    }
    // Keeps the test from passing for want of work, as refused windows compare nothing.
    EXPECT_GT(collected, 100);
    EXPECT_GT(refused, 10); // their edges cut the pairs unequally
}

// Places tiles, a shift map and a mini map independently, runs Process_x1() and checks each tile
// against values worked out from the maps. A tile may miss the shift map and count no cells.
TEST(PixelEngine, ReadsShiftMapsAndWeighsTiles) {
    std::mt19937 random(6);
    for (int round = 0; round < 200; ++round) {
        const auto below = [&](int limit) {
            return static_cast<int>(random() % static_cast<unsigned>(limit));
        };
        auto update = std::make_unique<Update>();
        FrameInfo& frame = update->frameInfo;
        frame.crop = {{0, 0}, {4224, 3024}};
        const int columns = 1 + below(60), rows = 1 + below(40), level = below(400) - 200;
        // The stride is in bytes: two for each column and 0 to 16 of padding.
        frame.shiftMap = {static_cast<std::uint16_t>(2 * columns + 2 * below(9)),
                          0,
                          {{below(500), below(500)}, {500 + below(3000), 500 + below(2000)}},
                          static_cast<std::uint32_t>(columns),
                          static_cast<std::uint32_t>(rows),
                          8192,
                          32768};
        update->tileSize = {160, 160};
        update->tileCount = {1 + below(12), 1 + below(10)};
        // Fits the crop whatever is drawn: at most 1499 + 12 * 160 = 3419 of 4224 columns and 999
        // + 10 * 160 = 2599 of 3024 rows.
        update->sensorRect = update->subsetSensorRect = {
            {below(1500), below(1000)}, {160 * update->tileCount.x, 160 * update->tileCount.y}};
        update->subsetTileRect = Rect::WithSize(update->tileCount);
        // Sixteen cells across 4224 columns are 264 wide each, so the step from 0 to 100 falls at
        // column 2112.
        MiniMap weights = {{}, 16, 12, 16, 0, 0, 4224, 3024, 50, 150, {}};
        for (int i = 0; i < 16 * 12; ++i)
            weights.data[i] = i % 16 < 8 ? 0 : 100;
        UpdateSetup({&SENSORDESCR_ModE_IMX403_1X1HVD, nullptr, {frame.crop, 1, 1}, VIDEO},
                    PixelEngine::SHIFTMAP, RoiType::DEFAULT, false, 0, weights, *update);

        // The last row has no padding, so the buffer ends with the last cell: 30 columns, 10 rows
        // and a stride of 70 make 70 * 9 + 60 = 690 bytes.
        const std::size_t size =
            std::size_t{frame.shiftMap.stride} * (static_cast<std::size_t>(rows) - 1) +
            2 * static_cast<std::size_t>(columns);
        const auto map = std::make_unique<std::uint8_t[]>(size);
        for (int y = 0; y < rows; ++y)
            for (int x = 0; x < columns; ++x) {
                // Every third column holds 0x3FFF, which must be left out of the mean: a single
                // one would move the defocus far beyond the tolerance below.
                const auto value = static_cast<std::uint16_t>(x % 3 == 0 ? 0x3FFF : 8192 + level);
                std::memcpy(&map[std::size_t{frame.shiftMap.stride} * static_cast<std::size_t>(y) +
                                 2 * static_cast<std::size_t>(x)],
                            &value, 2);
            }
        PixelEngine::Context& context = update->context;
        Process_x1(map.get(), &context);
        for (int t = 0; t < update->tileCount.x * update->tileCount.y; ++t) {
            const PixelEngine::Measure& tile = context.output.tiles[t].measures[0];
            const int weight = context.output.tiles[t].weight8;
            EXPECT_EQ(tile.flags, tile.count >= 24 ? 0xA0 : 0x88);
            if (tile.count != 0) {
                // The sign turns round: a level of 100 gives 9.25 * -100.15, about -926.4. All
                // cells that count hold the same level, so it does not matter which of them a tile
                // covers.
                EXPECT_NEAR(tile.defocus, 3.7 * 2.5 * (-level - 0.15), 0.01);
            }
            const int x = update->sensorRect.start.x + 160 * (t % update->tileCount.x);
            // A tile across column 2112 mixes both halves, and its weight is not checked. On the
            // left, 0 is raised to the low mark of 50 and weighs nothing; on the right, (100 - 50)
            // * 655 >> 8 = 127.
            if (x + 160 <= 2112) {
                EXPECT_EQ(weight, 0);
            } else if (x >= 2112 && x + 160 <= 4224) {
                EXPECT_EQ(weight, 127);
            }
        }
    }
}

} // namespace
} // namespace PDAF::test
