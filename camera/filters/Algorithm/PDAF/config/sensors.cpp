// One record for each sensor with focus pixels.

#include "camera/filters/Algorithm/PDAF/config/sensors.h"

#include "camera/filters/Algorithm/PDAF/config/tuning.h"

namespace PDAF {
namespace {

/// A lens that doesn't mind how the device is held: its actuator knows where it is.
constexpr FocusDistanceModel held(std::int16_t scale, std::int16_t infinity) {
    // The number of points comes first, then angle, scale and infinity for each. The same pair at
    // all five angles takes the angle out of the result.
    return {5,
            {{0, scale, infinity},
             {45, scale, infinity},
             {90, scale, infinity},
             {135, scale, infinity},
             {180, scale, infinity}}};
}

// A position becomes 2^24 / (scale * (position - infinity)): at angle 90, position 141 gives 2^24
// / (1258 * 100) = 133.
constexpr FocusDistanceModel hanging_wide = {
    5, {{0, 1243, 81}, {45, 1268, 70}, {90, 1258, 41}, {135, 1276, 17}, {180, 1339, 10}}};
constexpr FocusDistanceModel hanging_tele = {
    5, {{0, 487, 122}, {45, 487, 110}, {90, 570, 84}, {135, 519, 54}, {180, 523, 42}}};

// The patterns interleave to the steps of focusGrid. H0 starts at column 18 and H1 at 26, both
// with a step of 16, so together they have 2 * 262 = 524 columns at a step of 8; V0 and V1 do the
// same with 2 * 187 = 374 rows. The grid must start on an even column and end within the sensor,
// as 18 + 8 * 523 = 4202 does, and its spacing must divide the tile size.
constexpr SensorDescr imx343() {
    SensorDescr it = {
        .id = ModB_IMX343_1x1HVC,
        .sizeX = 4224,
        .sizeY = 3024,
        .focusLayout = {4,
                        {{H0, {18, 19, 262, 374, 16, 8}},
                         {H1, {26, 19, 262, 374, 16, 8}},
                         {V0, {22, 23, 524, 187, 8, 16}},
                         {V1, {22, 31, 524, 187, 8, 16}}}},
        .focusGrid = {18, 18, 524, 374, 8, 8},
        .focusPixelsPerCell = 2,
        .arrangement = 1,
        .focusDistanceModel = {hanging_wide, held(1074, 78), held(1099, 85)},
        .defocusConversion = {0.3f, 2.5f, 3.4f, 1},
        .focusTuning = {.tileSizeX = 160,
                        .tileSizeY = 160,
                        .roiSize = {{500, 300}, {0, 0}, {1280, 800}},
                        .afeTuning = {{2560, 1920, 256}},
                        .engine = tuning::engine(0)},
        .focusMapChunks = -1,
    };
    // The helpers change the record in place, so they can run only after the initializer.
    tuning::focus_models(it, 2, 227);
    tuning::objects(it.focusTuning, 36864);
    tuning::control(it.focusTuning);
    return it;
}

// H0 and H1 are neighbours in columns 2 and 3. Each is listed twice, with rows from 3 and from 11
// at a step of 16; together these make 2 * 189 = 378 rows at a step of 8.
constexpr SensorDescr imx353() {
    SensorDescr it = {
        .id = ModA_IMX353_2x1HHC,
        .sizeX = 4224,
        .sizeY = 3024,
        .focusLayout = {4,
                        {{H0, {2, 3, 528, 189, 8, 16}},
                         {H1, {3, 3, 528, 189, 8, 16}},
                         {H0, {2, 11, 528, 189, 8, 16}},
                         {H1, {3, 11, 528, 189, 8, 16}}}},
        .focusGrid = {2, 2, 528, 378, 8, 8},
        .focusPixelsPerCell = 2,
        .arrangement = 2,
        .focusDistanceModel = {hanging_tele, held(423, 71), held(312, 110)},
        .defocusConversion = {0.55f, 3.1f, 6.3f, 1},
        .focusTuning = {.tileSizeX = 160,
                        .tileSizeY = 160,
                        .roiSize = {{1280, 960}, {2560, 1920}, {1280, 960}},
                        .afeTuning = {{2560, 1920, 256}},
                        .engine = tuning::engine(2)},
        .focusMapChunks = -1,
    };
    tuning::focus_models(it, 1, 193);
    tuning::checked_objects(it.focusTuning, 65536, 640000,
                            {{.minSizeCurve = {{0, 150}, {333, 150}, {500, 150}, {1000, 250}}},
                             {.minSizeCurve = {{0, 108}, {333, 108}, {500, 108}, {1000, 200}}}},
                            {{.minSizeCurve = {{0, 300}, {333, 300}, {500, 350}, {1000, 450}}},
                             {.minSizeCurve = {{0, 350}, {333, 350}, {500, 350}, {1000, 450}}}});
    tuning::control(it.focusTuning);
    return it;
}

// Starts from the finished record of imx353(), so a change there carries over here, apart from the
// id, defocusConversion[2] and what objects() sets anew.
constexpr SensorDescr imx353_esko() {
    SensorDescr it = imx353();
    it.id = ModA_IMX353_2x1HHC_Esko;
    it.defocusConversion[2] = 5.5f;
    tuning::objects(it.focusTuning, 65536);
    return it;
}

/// Its driver only uses the settings in `vd56g0.cpp`: the pixel engine doesn't know its cells.
constexpr SensorDescr infrared() {
    // The step of 16 in focusGrid doesn't meet the step of 8 that arrangement 1 asks for, so
    // SensorDescr::Get() stops at that check for this id. H0 and H1 are twice as dense in each
    // direction; their grid still ends inside the sensor, H0 at column 10 + 8 * 136 = 1098 of
    // 1104.
    SensorDescr it = {
        .id = ModD_VD56G0_1x1HV,
        .sizeX = 1104,
        .sizeY = 1315,
        .focusLayout = {4,
                        {{V0, {6, 4, 69, 82, 16, 16}},
                         {H0, {10, 6, 137, 164, 8, 8}},
                         {H1, {9, 9, 137, 164, 8, 8}},
                         {V1, {5, 11, 69, 82, 16, 16}}}},
        .focusGrid = {8, 18, 68, 80, 16, 16},
        .focusPixelsPerCell = 10,
        .arrangement = 1,
        .defocusConversion = {0, 0, 0, 1},
        .focusTuning = {.tileSizeX = 160,
                        .tileSizeY = 160,
                        .roiSize = {{500, 300}, {0, 0}, {640, 480}},
                        .engine = {.levels = {1, 2}, .neighbourhood = 5}},
        .focusMapChunks = -1,
    };
    tuning::objects(it.focusTuning, 36864);
    tuning::control(it.focusTuning);
    return it;
}

// Arrangement 3 needs a row step of 4 in focusGrid. H0 and H1 have 788 rows each at that step and
// share the 524 columns; V1 from row 13 and V0 from row 17, each with a step of 8, alternate to
// make the same 2 * 394 = 788 rows.
constexpr SensorDescr imx403() {
    SensorDescr it = {
        .id = ModE_IMX403_1x1HVD,
        .sizeX = 4224,
        .sizeY = 3176,
        .focusLayout = {4,
                        {{V1, {22, 13, 524, 394, 8, 8}},
                         {H0, {18, 15, 262, 788, 16, 4}},
                         {H1, {26, 15, 262, 788, 16, 4}},
                         {V0, {22, 17, 524, 394, 8, 8}}}},
        .focusGrid = {18, 13, 524, 788, 8, 4},
        .focusPixelsPerCell = 2,
        .arrangement = 3,
        .focusDistanceModel = {hanging_wide, held(1074, 78), held(1099, 85)},
        .defocusConversion = {0.3f, 2.5f, 4.9f, 1},
        .focusTuning = {.tileSizeX = 160,
                        .tileSizeY = 160,
                        .roiSize = {{640, 480}, {2560, 1920}, {1280, 960}},
                        .afeTuning = {{2560, 1920, 256}},
                        .engine = tuning::engine(0)},
        .focusMapSizeX = 4032,
        .focusMapSizeY = 3024,
        .focusMapType = 1,
        .focusMapChunks = -1,
    };
    // Serves for both entries of the second list below.
    constexpr tuning::ObjectSize pet = {
        .minSizeCurve = {{0, 300}, {333, 300}, {500, 350}, {1000, 450}}};
    tuning::focus_models(it, 2, 435);
    tuning::checked_objects(it.focusTuning, 36864, 160000,
                            {{.minSizeCurve = {{0, 105}, {333, 105}, {500, 150}, {1000, 250}}},
                             {.minSizeCurve = {{0, 54}, {333, 54}, {500, 100}, {1000, 200}}}},
                            {pet, pet});
    tuning::control(it.focusTuning);
    return it;
}

// Differs from imx403() in the id alone, and the two modules also share module_403 as their
// layout. A setting for this sensor only has to be changed here, after the copy.
constexpr SensorDescr imx503() {
    SensorDescr it = imx403();
    it.id = ModF_IMX503_1x1HVD;
    return it;
}

// Horizontal pairs alone: two patterns, one column apart, matching a module layout without
// vertical gains. Only the first focusDistanceModel is filled in; the test expects a distance of 0
// from the second.
constexpr SensorDescr imx405() {
    SensorDescr it = {
        .id = ModC_IMX405_2x1HHC,
        .sizeX = 4224,
        .sizeY = 3176,
        .focusLayout = {2, {{H0, {18, 15, 524, 394, 8, 8}}, {H1, {19, 15, 524, 394, 8, 8}}}},
        .focusGrid = {18, 14, 524, 394, 8, 8},
        .focusPixelsPerCell = 2,
        .arrangement = 2,
        .focusDistanceModel = {hanging_wide},
        .defocusConversion = {0.428f, 2.5f, 5, 1},
        .focusTuning = {.tileSizeX = 160,
                        .tileSizeY = 160,
                        .roiSize = {{640, 480}, {2560, 1920}, {1280, 960}},
                        .afeTuning = {{2560, 1920, 256}},
                        .engine = tuning::engine(1.1f)},
        .focusMapSizeX = 4032,
        .focusMapSizeY = 3024,
        .focusMapType = 1,
        .focusMapChunks = -1,
    };
    tuning::focus_models(it, 1, 122, false);
    tuning::objects(it.focusTuning, 36864);
    tuning::control(it.focusTuning);
    return it;
}

} // namespace

// The records are built at compile time, so an index out of range in a helper stops the build. A
// constexpr variable is local to its file unless an extern declaration comes first, so the include
// of sensors.h has to stay for other files to use these names.
constexpr SensorDescr SENSORDESCR_ModB_IMX343_1X1HVC = imx343();
constexpr SensorDescr SENSORDESCR_ModA_IMX353_2X1HHC = imx353();
constexpr SensorDescr SENSORDESCR_ModD_VD56G0_1x1HV = infrared();
constexpr SensorDescr SENSORDESCR_ModE_IMX403_1X1HVD = imx403();
constexpr SensorDescr SENSORDESCR_ModC_IMX405_2X1HHC = imx405();
constexpr SensorDescr SENSORDESCR_ModA_IMX353_2X1HHC_Esko = imx353_esko();
constexpr SensorDescr SENSORDESCR_ModF_IMX503_1X1HVD = imx503();

} // namespace PDAF
