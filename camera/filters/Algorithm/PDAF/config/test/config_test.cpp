// The sensors' records, the geometry in them, and what the factory writes into a module.

#include "camera/filters/Algorithm/PDAF/config/sensors.h"
#include "camera/filters/Algorithm/PDAF/config/vd56g0.h"
#include "pellum/test/firmware.h"

#include <random>

namespace PDAF {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// stop_of() gives the text of the check that stopped the call, or an empty string if none did. The
// first loop expects a stop for the infrared record alone. The second part breaks a copy of the
// IMX343 record in one place at a time; the expected text is the condition as the check spells it,
// so whoever rewords a condition has to change it here too.
TEST(FocusPixelSensors, EachRecordKeepsTheRulesAndBrokenCopiesStopAtTheirs) {
    for (unsigned id = 0; id < SENSOR_IDS; ++id) {
        const auto get = [id] { EXPECT_EQ(SensorDescr::Get(SensorID(id))->id, id); };
        EXPECT_EQ(pellum::test::stop_of(get),
                  id == ModD_VD56G0_1x1HV ? "this->focusGrid.spacingX == 8" : "")
            << id;
    }
    EXPECT_EQ(SensorDescr::Get(SensorID(7)), nullptr);

    // With sizeX = 4202 the last H1 column, 26 + 16 * 261, is no longer below the limit. The last
    // entry is the opposite case: 40 + 8 * 523 = 4224 equals sizeX, which focusGrid may reach
    // though a pattern may not.
    const struct {
        const char* rule;
        void (*change)(SensorDescr&);
    } broken[] = {
        {"pattern.grid.spacingX > 0",
         [](auto& it) { it.focusLayout.patterns[3].grid.spacingX = 0; }},
        {"pattern.grid.startX + pattern.grid.spacingX * (pattern.grid.countX - 1) < this->sizeX",
         [](auto& it) { it.sizeX = 26 + 16 * 261; }},
        {"this->focusGrid.countY > 1", [](auto& it) { it.focusGrid.countY = 1; }},
        {"this->focusGrid.startY + this->focusGrid.spacingY * (this->focusGrid.countY - 1) <= "
         "this->sizeY",
         [](auto& it) { it.focusGrid.countY = 500; }},
        {"(this->focusGrid.startX % 2) == 0", [](auto& it) { it.focusGrid.startX = 17; }},
        {"(this->focusTuning.tileSizeY % this->focusGrid.spacingY) == 0",
         [](auto& it) { it.focusTuning.tileSizeY = 164; }},
        {"this->focusGrid.spacingY == 4", [](auto& it) { it.arrangement = 3; }},
        {"false", [](auto& it) { it.arrangement = 4; }},
        {"afeTuning.sizeMaxX % this->focusGrid.spacingX == 0",
         [](auto& it) { it.focusTuning.afeTuning[1].sizeMaxX = 2556; }},
        {"", [](auto& it) { it.focusGrid.startX = 4224 - 8 * 523; }}, // on the edge
    };
    for (const auto& [rule, change] : broken) {
        auto copy = std::make_unique<SensorDescr>(SENSORDESCR_ModB_IMX343_1X1HVC);
        change(*copy);
        EXPECT_EQ(pellum::test::stop_of([&] { copy->validate(); }), rule);
    }
}

// Crop measures from the window's corner and leaves out its right edge: columns lie at 98 and 114,
// so none is inside 100 to 114, while rows 19 to 99 make 11. Bin by 2 halves the column step, and
// the start comes out as 8, not 9. SnapRect moves the sides inward to grid columns, 18 + 8 * 11 =
// 106 and 18 + 8 * 35 = 298.
TEST(FocusPixelSensors, GridsAreCroppedBinnedAndSnapped) {
    const Grid grid = {18, 19, 262, 374, 16, 8};
    EXPECT_EQ(Grid::Crop(grid, 100, 19, 114, 100), (Grid{14, 0, 0, 11, 16, 8})); // 114 is outside
    EXPECT_EQ(Grid::Crop(grid, 5000, 0, 6000, 3024).countX, 0);
    EXPECT_EQ(Grid::Bin({18, 18, 9, 9, 8, 8}, 2, 1), (Grid{8, 18, 9, 9, 4, 8}));
    int x0 = 100, y0 = 0, x1 = 300, y1 = 25;
    EXPECT_TRUE(Grid::SnapRect({18, 18, 524, 374, 8, 8}, x0, y0, x1, y1));
    EXPECT_THAT((std::array{x0, x1}), ElementsAre(106, 298));

    // H0 and H1 side by side give 2 * 528 columns, and their two sets of rows give 2 * 189.
    int columns = 0, rows = 0;
    FocusLayout::GetCombinedCount(SENSORDESCR_ModA_IMX353_2X1HHC.focusLayout, columns, rows);
    EXPECT_THAT((std::array{columns, rows}), ElementsAre(1056, 378));
    // H0 and H1 now have 262 + 261 = 523 columns together against the 524 of V0, and unequal sums
    // stop the count.
    FocusLayout uneven = SENSORDESCR_ModB_IMX343_1X1HVC.focusLayout;
    uneven.patterns[1].grid.countX = 261;
    EXPECT_EQ(pellum::test::stop_of([&] { FocusLayout::GetCombinedCount(uneven, columns, rows); }),
              "xSize == xLastSizeSum");

    // Row -5 is held at the first row. Column 1 is halfway between -3 and -4, where -7 / 2 becomes
    // -3; column 3 lies past the last point and repeats -4.
    const std::int16_t values[] = {-3, -4, 10, 10};
    std::int16_t between[3];
    Grid::Interp2D({0, 0, 2, 2, 2, 2}, {1, -5, 3, 1, 1, 1}, values, between);
    EXPECT_THAT(between, ElementsAre(-3, -4, -4)); // toward zero, then level
}

// At infinity, position 41 for angle 90, the divisor would be zero and the distance is 32767
// instead. An angle of 200 counts as 180, where position 9 is one short of infinity and gives a
// negative distance.
TEST(FocusPixelSensors, ALensPositionIsADistanceAndAWindowAPartOfTheSensor) {
    const FocusDistanceModel& model = SENSORDESCR_ModB_IMX343_1X1HVC.focusDistanceModel[0];
    EXPECT_EQ(model.PositionToDistance(90, 41), 32767);
    EXPECT_EQ(model.PositionToDistance(90, 141), (1 << 24) / (1258 * 100));
    EXPECT_EQ(model.PositionToDistance(200, 9), -((1 << 24) / 1339));
    EXPECT_EQ(SENSORDESCR_ModC_IMX405_2X1HHC.focusDistanceModel[1].PositionToDistance(0, 9), 0);

    const Sensor sensor = {nullptr, nullptr, {{{96, 0}, {4032, 3024}}, 1, 1}, VIDEO};
    // Parts are in thousandths of the sensor's rectangle: 500 becomes 96 + 2016 = 2112, and 1
    // becomes 3, cut from 3.024 rows. The size ends at the far edge, so a width of 1000 from the
    // middle leaves 2016.
    const auto part = [&](Rect of) { return sensor.normalizedConfigToAbsoluteSensor(of, 1000); };
    EXPECT_EQ(part({{0, 0}, {1000, 1000}}), sensor.config.rect);
    EXPECT_EQ(part({{500, 1}, {1000, 1000}}), (Rect{{2112, 3}, {2016, 3021}}));
    EXPECT_TRUE(part({{1001, 0}, {10, 10}}).isEmpty());
}

/// Writes values one after the other, the most significant bit first.
struct Packer {
    std::vector<std::uint8_t> bytes;
    std::size_t at = 0;
    // New bytes are zero, so setting bits with |= is enough. A first value of 13 bits takes two
    // bytes, and the next one starts at bit 13. Negative values go in as their low bits in two's
    // complement.
    void put(int value, int width) {
        bytes.resize((at + width + 7) / 8);
        for (int bit = width - 1; bit >= 0; --bit, ++at)
            bytes[at / 8] |= (value >> bit & 1) << (7 - at % 8);
    }
};

struct Point {
    int x, y;
};

/// A plane that differs for each type of pixel: interpolation gives it back.
int gain_at(int type, Point at) { return 1024 + 200 * type + at.x / 8 - at.y / 16; }

/// A level for each map.
int leak(int type, int direction) { return 4 * type + direction - 8; }

struct Module {
    SensorID id;
    Packer gains, xtalk;
    // How many types have data; the maps of the others must come out as zero.
    int types;
};

/// As the factories do it, written down apart from the decoders.
Module pack(SensorID id) {
    Module it = {id, {}, {}, 4};
    if (id == ModA_IMX353_2x1HHC || id == ModC_IMX405_2x1HHC) {
        it.types = 2;
        // H1 comes first at each point, which is why the horizontal layout reads H1 from bit 0 and
        // H0 from bit 13.
        for (int row = 0; row < 6; ++row)
            for (int column = 0; column < 16; ++column)
                for (const int type : {H1, H0})
                    it.gains.put(gain_at(type, {130 + 264 * column, 251 + 504 * row}), 13);
        // The inverse of xtalkMap: directions listed by place, where the layout has the place of
        // each direction. RIGHT comes first for H0, hence the 0 in {2, 1, 0, 3}.
        const int order[2][4] = {{RIGHT, LEFT, ABOVE, BELOW}, {LEFT, RIGHT, ABOVE, BELOW}};
        for (const int type : {H0, H1})
            for (const int direction : order[type])
                for (int i = 0; i < 48; ++i)
                    it.xtalk.put(leak(type, direction), 8);
        return it;
    }
    const bool b = id == ModB_IMX343_1x1HVC;
    for (int row = 0; row < 6; ++row)
        for (int column = 0; column < 16; ++column)
            for (const int type : {H0, H1})
                it.gains.put(gain_at(type, {(type == H0 ? 66 : 74) + 272 * column,
                                            b ? 271 + 496 * row : 279 + 524 * row}),
                             12);
    // The vertical points follow from byte 288 on. V0 lies eight rows above V1 in ModB, but four
    // rows below it in ModE.
    for (int row = 0; row < 16; ++row)
        for (int column = 0; column < 6; ++column)
            for (const int type : {V0, V1})
                it.gains.put(gain_at(type, {b ? 374 + 696 * column : 354 + 704 * column,
                                            b ? (type == V0 ? 79 : 87) + 192 * row
                                              : (type == V0 ? 89 : 85) + 200 * row}),
                             12);
    // The levels run from -8 to 7, which fits into 5 signed bits.
    for (const int type : {H1, H0, V1, V0}) {
        const bool h = type < 2;
        for (const int direction : {h ? RIGHT : LEFT, h ? LEFT : RIGHT, ABOVE, BELOW})
            for (int i = 0; i < 12; ++i)
                it.xtalk.put(leak(type, direction), 5);
    }
    return it;
}

TEST(FocusPixelModules, GiveBackWhatTheFactoryHasPacked) {
    for (const SensorID id :
         {ModB_IMX343_1x1HVC, ModA_IMX353_2x1HHC, ModE_IMX403_1x1HVD, ModC_IMX405_2x1HHC}) {
        const SensorDescr& descr = *SensorDescr::Get(id);
        const Module module = pack(id);
        const auto& [gains, xtalk] = std::tie(module.gains.bytes, module.xtalk.bytes);
        const auto unit = std::make_unique<SensorUnit>();
        const auto decode = [&](std::size_t gainSize, std::size_t xtalkSize) {
            return SensorUnit::Decode(descr, gains.data(), gainSize, xtalk.data(), xtalkSize,
                                      *unit);
        };
        ASSERT_TRUE(decode(gains.size(), xtalk.size()));
        for (int type = 0; type < 4; ++type) {
            // Inside all lattices; beyond them the maps are level.
            for (int j = 3; j <= 13; ++j)
                for (int i = 3; i <= 13; ++i) {
                    // These are the map's own points: (3024 + 8) / 16 = 189 and (3176 + 8) / 16 =
                    // 199 are the row steps in the layouts.
                    const Point at = {264 * i, (descr.sizeY + 8) / 16 * j};
                    // The divisions in gain_at() and in the interpolation cut off fractions, hence
                    // the tolerance of 2.
                    EXPECT_NEAR(unit->nvm.gain[type][j][i],
                                type < module.types ? gain_at(type, at) : 0, 2)
                        << id << ' ' << type << ' ' << i << ' ' << j;
                }
            for (int direction = 0; direction < 4; ++direction)
                EXPECT_THAT(std::span(unit->nvm.xtalk[type][direction][0], 81),
                            testing::Each(type < module.types ? leak(type, direction) : 0));
        }
        EXPECT_FALSE(decode(gains.size() - 1, xtalk.size()));
        EXPECT_FALSE(decode(gains.size(), xtalk.size() - 1));
        // The failed calls have emptied the unit that was filled before.
        EXPECT_EQ(unit->nvm.gain[H0][8][8], 0);
        EXPECT_FALSE(SensorUnit::Decode(descr, nullptr, 0, nullptr, 0, *unit));
    }
}

TEST(FocusPixelModules, TheInfraredCamerasAreOffsetsAndGiveSettingsOfTheirOwn) {
    Packer gains, xtalk;
    for (int type = 0; type < 4; ++type)
        for (int i = 0; i < 64; ++i)
            gains.put(-200 * type, 12);
    for (int map = 0; map < 8; ++map)
        for (int i = 0; i < 16; ++i)
            xtalk.put(map - 4, 4);
    for (int type = 0; type < 4; ++type)
        xtalk.put(16, 8);
    // With these the eight maps stand for the levels -4, -1, -2, 1, 0, 3, 2 and 5. No two are
    // alike, so a swapped map shows.
    for (int map = 0; map < 8; ++map)
        xtalk.put(map % 2, 4);
    const auto unit = std::make_unique<SensorUnit>();
    ASSERT_TRUE(SensorUnit::Decode(SENSORDESCR_ModD_VD56G0_1x1HV, gains.bytes.data(), 384,
                                   xtalk.bytes.data(), 72, *unit));
    // The packed values are offsets to 1600: H0 gives 2048 and then 256 after the rounded shift,
    // V1 gives 1280 and then 160.
    const auto gain = [](int type) { return ((1600 - 200 * type) * 8192 / 6400 + 4) >> 3; };
    EXPECT_THAT((std::array{unit->nvm.gain[H0][0][0], unit->nvm.gain[V1][16][16]}),
                ElementsAre(gain(H0), gain(V1)));
    const auto& leaks = unit->nvm.xtalk;
    // One level is 8192 / 400 = 20, which the rounded shift turns into 3; the two levels below are
    // 40 and give 5.
    EXPECT_EQ(leaks[H0][BELOW][4][4], ((-1 + 2) * 8192 / 400 + 4) >> 3);
    EXPECT_EQ(leaks[V1][ABOVE][4][4], leaks[H0][BELOW][4][4]);
    EXPECT_EQ(leaks[V0][RIGHT][0][8], ((6 - 4) * 8192 / 400 + 4) >> 3);
    EXPECT_THAT(std::span(leaks[H1][RIGHT][0], 81), testing::Each(0));

    ISP::PDP pdp = {};
    const auto preset = [&](int which, std::uint32_t size) {
        return GetPDPPreset_ModD_VD56G0_1x1HV(gains.bytes.data(), 384, xtalk.bytes.data(), size,
                                              which, &pdp);
    };
    ASSERT_TRUE(preset(0, 72));
    // Divides by 32 with rounding: a gain of 2048 becomes 64.
    const auto field = [](int value) { return (value + 16) >> 5; };
    const auto leaked = [&](int map) {
        return field(8192 + ((map - 4 + 2 * (map % 2)) * 8192 + 200) / 400);
    };
    const int mean = (leaked(0) + leaked(1)) / 2;
    // One word holds two values, the upper from bit 10: here the gain 64 is below and the
    // crosstalk 255 above. Preset 1 has them the other way round.
    EXPECT_EQ(pdp.gainTable[5], field(1600 * 8192 / 6400) | leaked(2) << 10);
    EXPECT_EQ(pdp.gainTable[1155], field(1000 * 8192 / 6400) | mean << 10);
    EXPECT_EQ(pdp.patternConfig[6], 1u | 3 << 1 | 8 << 4 | 8 << 16);
    EXPECT_EQ(pdp.patternCount[6], 137u | 163 << 16);
    EXPECT_EQ(pdp.patternConfig[14], 0u);
    ASSERT_TRUE(preset(1, 72));
    EXPECT_EQ(pdp.gainTable[5], leaked(1) | field(1400 * 8192 / 6400) << 10);
    EXPECT_EQ(pdp.patternStart[15], 3u | 9 << 16);
    // The crosstalk data takes 64 + 4 + 4 = 72 bytes, so 71 are refused.
    EXPECT_FALSE(preset(0, 71));
}

TEST(FocusPixelSensors, PrintTheirRecordAndAModulesMaps) {
    pellum::test::run([] {
        SENSORDESCR_ModC_IMX405_2X1HHC.log(0);
        // The second call of log() returns this text again with the new lines after it, so the
        // maps are cut out by its length.
        const std::string text = pellum::test::log();
        EXPECT_THAT(text, HasSubstr("CH0 SENSORDESCR id: ModC_IMX405_2x1HHC\n"));
        EXPECT_THAT(text,
                    HasSubstr("CH0 SENSORDESCR 00: [H0] @ (  18,   15),  524 x  394, [ 8,  8]\n"));
        static const SensorUnit unit = {};
        unit.log(1);
        const std::string maps = pellum::test::log().substr(text.size());
        // Each map prints a header and its rows: 4 gain maps with 17 rows and 16 crosstalk maps
        // with 9 make 232 lines.
        EXPECT_EQ(std::ranges::count(maps, '\n'), 4 * 18 + 16 * 10);
        EXPECT_THAT(maps, HasSubstr("CH1 SENSORUNIT  nvm.xtalk[V1][BELOW]:\nCH1 SENSORUNIT  00:"));
    });
}

} // namespace
} // namespace PDAF
