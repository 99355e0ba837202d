/*
 * Checks how the geometry of frames is stored and how rectangles are mapped between the domains of
 * the image pipeline. The service tests store crops and sizes under frame numbers and then map
 * through the geometry that a number finds; the mapping tests build a geometry by hand and call
 * the mapping directly, up to the sensor and down again. Frames have to be stored in order, since
 * a later one inherits what it doesn't name.
 */
#include "camera/common/services/CProcWindowService.h"
#include "camera/common/services/test/services.h"
#include "camera/common/services/window_mapping.h"

namespace {

struct Geometry : WithServices {
    using Rect = std::array<std::int64_t, 4>;
    static Rect plain(const sBTRect& it) { return {it.x, it.y, it.width, it.height}; }
    static CProcWindowService& service() { return *CProcWindowService::instance; }

    // Turns the maps into the arrays and bit masks that the service takes: key 2 fills crop 2 and
    // sets bit 2. Keys aren't checked here and have to stay below 15 for crops and below 13 for
    // sizes.
    static void store(std::uint32_t frame, bool perFrame, const std::map<int, sBTRect>& crops,
                      const std::map<int, sRectSize>& sizes = {}) {
        sBTRect allCrops[15];
        sRectSize allSizes[13];
        std::uint32_t cropMask = 0, sizeMask = 0;
        for (const auto& [k, crop] : crops)
            allCrops[k] = crop, cropMask |= 1 << k;
        for (const auto& [j, size] : sizes)
            allSizes[j] = size, sizeMask |= 1 << j;
        service().ProcWindowSet(1, frame, allCrops, sizes.empty() ? nullptr : allSizes, perFrame,
                                cropMask, sizeMask, VISION_PIPE0_FROM_BES0, {}, false, false,
                                !perFrame, false);
    }
    // Crop 2 is halved from 4032 x 3024 to 2016 x 1512, crop 3 takes 1134 rows of that from row
    // 189, and the last scaler makes 1920 x 1080 of them. On the way up 1080 rows become 1134 and
    // then 2268, from row 2 x 189 = 378, and column 96 is added.
    static void set_up_video() {
        service().FsclEnableSet(1, true, false);
        store(0, false, {{2, {96, 0, 4032, 3024}}, {3, {0, 189, 2016, 1134}}},
              {{0, {4224, 3024}}, {1, {2016, 1512}}, {2, {1920, 1080}}});
    }
    static Rect mapped(std::uint32_t frame, eProcWindowDomain from, eProcWindowDomain to,
                       sBTRect rect) {
        service().MapAbsoluteRect(1, from, to, &rect, &rect, frame, false);
        return plain(rect);
    }
};

TEST_F(Geometry, AFrameKeepsItsGeometryAfterALaterZoom) {
    serve([] {
        set_up_video();
        store(11, true, {{9, {}}}); // the first inherits, though it isn't frame 0
        store(12, true, {{2, {1104, 756, 2016, 1512}}});
        store(0, false, {{2, {}}}); // ignored from now on
        EXPECT_EQ(mapped(11, DOMAIN_BES0, DOMAIN_SENSOR, {0, 0, 1920, 1080}),
                  (Rect{96, 378, 4032, 2268}));
        EXPECT_EQ(mapped(11, DOMAIN_SENSOR, DOMAIN_BES0, {96, 378, 4032, 2268}),
                  (Rect{0, 0, 1920, 1080}));
        // Frames 13 and ~0 were never stored and get the newest geometry. Crop 2 is now as large
        // as its output, so nothing is doubled: 756 + 189 = 945.
        for (const std::uint32_t frame : {12u, 13u, ~0u})
            EXPECT_EQ(mapped(frame, DOMAIN_BES0, DOMAIN_SENSOR, {0, 0, 1920, 1080}),
                      (Rect{1104, 945, 2016, 1134}));
        EXPECT_EQ(service().Geometry(1, 12).visionPipe0Config, VISION_PIPE0_FROM_BES0);
        // Frame 12 names crop 2 alone, so crop 3 keeps the normalised value it had from the
        // set-up.
        EXPECT_EQ(service().Geometry(1, 12).normCrops[3].y, 0.125f);

        float corners[4][2];
        // Relates crop 2 of frame 12 to that of frame 11: (1104 - 96) / 4032 = 0.25 and 2016 /
        // 4032 = 0.5, so it runs from 0.25 to 0.75. Corner 1 is the upper right one.
        service().GetRelativeFOV(1, 1, PROC_WINDOW_CROP_FES, 12, 11, 1, corners);
        EXPECT_NEAR(corners[1][0], 0.75, 1e-6);
        EXPECT_NEAR(corners[1][1], 0.25, 1e-6);
        EXPECT_NEAR(corners[2][0], 0.25, 1e-6);
    });
}

TEST_F(Geometry, TheRingAnswersWithTheNearestEndAndUpdatesInPlace) {
    serve([] {
        const auto found = [](std::uint32_t frame) { return service().Geometry(1, frame).frameNo; };
        store(100, true, {});
        store(101, true, {});
        EXPECT_EQ(found(5), 100u); // not an empty slot
        for (std::uint32_t frame = 102; frame < 140; ++frame)
            store(frame, true, {});
        // Of the 40 frames stored, 108 to 139 are still found. Storing 110 again must change its
        // entry and not add one, or 108 would be lost. With no size given, the output size comes
        // from crop 6.
        store(110, true, {{6, {0, 0, 64, 48}}});
        EXPECT_THAT((std::array{found(107), found(108), found(139), found(500)}),
                    ElementsAre(108, 108, 139, 139));
        EXPECT_EQ(service().ProcWindowOutputSizeGet(1, PROC_WINDOW_SIZE_YCC, 110)->width, 64u);

        service().ISPInputCropSet(1, {4, 6, 0, 0});
        // The input crop (4, 6) is added to crop 1, which gives (14, 26). The size that is given,
        // 5 x 5, is used as it stands.
        store(140, true, {{1, {10, 20, 8, 8}}, {6, {0, 0, 32, 24}}, {7, {0, 0, 32, 24}}},
              {{6, {5, 5}}});
        EXPECT_EQ(plain(*service().ProcWindowAbsoluteCropGet(1, PROC_WINDOW_CROP_BASE, 140)),
                  (Rect{14, 26, 8, 8}));
        EXPECT_EQ(service().ProcWindowOutputSizeGet(1, PROC_WINDOW_SIZE_YCC, 140)->width, 32u);
        EXPECT_EQ(service().ProcWindowOutputSizeGet(1, PROC_WINDOW_SIZE_UNSCALED, 140)->width, 5u);

        // Once per-frame entries exist, a store that isn't per frame is ignored; after a flush it
        // counts again.
        service().FlushData(1);
        store(7, false, {});
        EXPECT_EQ(found(140), 7u);
    });
}

TEST_F(Geometry, OneDomainIsNeitherSourceNorTarget) {
    EXPECT_EQ(
        stop_while_serving([] {
            // Equal domains return the rectangle untouched, even when they are invalid. The call
            // after this one has to come last, as it is expected to stop the program.
            EXPECT_EQ(mapped(0, DOMAIN_INVALID, DOMAIN_INVALID, {1, 2, 3, 4}), (Rect{1, 2, 3, 4}));
            mapped(0, DOMAIN_SENSOR, DOMAIN_INVALID, {});
        }),
        "0");
}

/// Crop k begins at (8 k, 8 k) and is 1024 wide and high; every scaler halves.
sProcWindowRectDatabase halving_chain() {
    sProcWindowRectDatabase it = {};
    for (int k = 0; k < 15; ++k)
        it.crops[k] = {8 * k, 8 * k, 1024, 1024};
    std::ranges::fill(it.sizes, sRectSize{512, 512});
    it.crops[0].x = it.crops[0].y = 100;
    it.ispInputCrop = {40, 40, 0, 0};
    it.fsclEnable[0] = true;
    return it;
}

TEST(WindowMapping, EachDomainHasItsWayUpAndDown) {
    using Change = void (*)(sProcWindowRectDatabase&);
    const Change none = [](auto&) {}, cascade = [](auto&it) { it.auxSclCascadeEnable = true; };
    const Change behind = [](auto& it) { it.visionPipe0Config = VISION_PIPE0_FROM_BES0; };
    const Change beside = [](auto& it) {
        it.visionPipe0Config = VISION_PIPE0_FROM_BES0, it.pdeConfig = PDE_BESIDE_VISION0;
    };
    const Change side = [](auto&it) { it.sbsEnable = true; },
                 sideScaled = [](auto&it) { it.sbsEnable = it.chipIdNot9 = true; };
    // Where 4 pixels at a domain's origin lie on the sensor.
    const std::tuple<unsigned, Change, int, unsigned> cases[] = {
        {1, none, 100, 4},     {2, none, 108, 4},        {3, none, 108, 4},
        {4, side, 124, 8},     {4, sideScaled, 124, 16}, {5, none, 124, 8},
        {5, side, 124, 4},     {6, none, 172, 16},       {7, none, 188, 16},
        {7, cascade, 300, 32}, {8, none, 204, 16},       {9, none, 220, 8},
        {10, none, 236, 8},    {11, none, 252, 16},      {12, none, 268, 16},
        {13, none, 284, 16},   {13, behind, 492, 32},    {13, beside, 284, 16},
        {14, none, 636, 32},   {14, behind, 1196, 64},   {14, beside, 524, 32},
        {16, beside, 556, 32}, {17, beside, 1388, 64},
    };
    // Domain 6, for example: 100 + 8 + 16 from crops 0 to 2 makes 124. Behind the first halving
    // crop 3 counts double, 124 + 2 x 24 = 172, and behind the second one 4 pixels cover 16. With
    // the cascade, domain 7 goes on from there: 172 + 4 x 32 = 300.
    for (const auto& [number, change, start, length] : cases) {
        sProcWindowRectDatabase geometry = halving_chain();
        // Doubling crop 2 and its output together keeps the factor at 2.
        geometry.crops[2].width = geometry.crops[2].height = 2048;
        geometry.sizes[1] = {1024, 1024};
        change(geometry);
        const eProcWindowDomain domain{number};
        const sBTRect onSensor = {start, start, length, length};
        EXPECT_EQ(Geometry::plain(
                      window_mapping::map(geometry, domain, DOMAIN_SENSOR, {0, 0, 4, 4}, false)),
                  Geometry::plain(onSensor))
            << number;
        EXPECT_EQ(
            Geometry::plain(window_mapping::map(geometry, DOMAIN_SENSOR, domain, onSensor, false)),
            (Geometry::Rect{0, 0, 4, 4}))
            << number;
    }
}

TEST(WindowMapping, ClippingHalvingRoundingAndTheStillPath) {
    using Rect = Geometry::Rect;
    sProcWindowRectDatabase geometry = halving_chain();
    const auto map = [&](unsigned from, unsigned to, sBTRect rect, bool still = true) {
        return Geometry::plain(window_mapping::map(geometry, eProcWindowDomain{from},
                                                   eProcWindowDomain{to}, rect, still));
    };
    // The still path leaves out crops 1 and 2: 100 from crop 0 and 40 from the input crop.
    EXPECT_EQ(map(5, 0, {0, 0, 4, 4}), (Rect{140, 140, 4, 4}));
    // 50 - 100 is negative and becomes 0, but the width isn't shortened for it.
    EXPECT_EQ(map(0, 1, {50, 110, 20, 20}), (Rect{0, 10, 20, 20}));
    // (1024 - 24) / 2 = 500 leaves 12 of the 512 columns, and (29 - 24) / 2 = 2.5 rounds up to 3.
    EXPECT_EQ(map(5, 6, {1024, 29, 100, 100}), (Rect{500, 3, 12, 50}));
    // A start of 988 is beyond the output: the position stays, and the width stops at 0 instead of
    // going negative.
    EXPECT_EQ(map(5, 6, {2000, 24, 100, 100}), (Rect{988, 0, 0, 50}));
    EXPECT_EQ(map(5, 16, {472, 472, 8, 8}),
              (Rect{50, 50, 2, 2})); // through VISION0, unlike its way up
    geometry.pdeConfig = PDE_BESIDE_VISION0;
    EXPECT_EQ(map(5, 14, {1088, 88, 100, 100}), (Rect{500, 0, 50, 50}));
    geometry.fhsEnable = true;
    // fhsEnable doubles columns only: 108 + 2 x 10 = 128, but 108 + 10 = 118 for the rows. The
    // still path has no such doubling: 140 + 10 = 150.
    EXPECT_EQ(map(3, 0, {10, 10, 100, 100}, false), (Rect{128, 118, 200, 100}));
    EXPECT_EQ(map(0, 3, {128, 118, 200, 100}, false), (Rect{10, 10, 100, 100}));
    EXPECT_EQ(map(3, 0, {10, 10, 100, 100}), (Rect{150, 150, 100, 100}));
    EXPECT_EQ(map(0, 3, {150, 150, 100, 100}), (Rect{10, 10, 100, 100}));

    window_mapping::normalise_crops(geometry, ~0u);
    // Times 512, x is a crop's place on the sensor. Crop 2 is at 108 + 2 x 16 = 140; crop 3 lies
    // behind a halving as well, at 140 + 4 x 24 = 236, and its height counts 2 x 1024.
    const auto on_sensor = [&](int crop) {
        return std::pair(512 * geometry.normCrops[crop].x, 512 * geometry.normCrops[crop].height);
    };
    EXPECT_THAT(
        (std::array{on_sensor(1), on_sensor(2), on_sensor(3), on_sensor(12), on_sensor(14)}),
        ElementsAre(std::pair(108, 1024), std::pair(140, 1024), std::pair(236, 2048),
                    std::pair(0, 0), std::pair(1036, 4096)));

    geometry.sbsEnable = true;
    for (const bool scales : {false, true}) {
        geometry.chipIdNot9 = scales;
        window_mapping::normalise_crops(geometry, ~0u);
        EXPECT_EQ(on_sensor(3).second, scales ? 2048 : 1024);
    }
}

TEST(WindowMapping, AZoomedViewShowsTheMiddle) {
    const auto view = [](float fraction, sCIspRectNormalized rect) {
        const sCIspRectNormalized it = window_mapping::into_view(fraction, rect);
        return std::array{it.x, it.y, it.width, it.height};
    };
    // At 0.5 the view spans 250 to 750 of 1000, and what lies in it is doubled. The next box ends
    // at 200, outside the view, and comes back as zeros.
    EXPECT_THAT(view(0.5f, {250, 250, 500, 500}), ElementsAre(0, 0, 1000, 1000));
    EXPECT_THAT(view(0.5f, {0, 0, 200, 200}), ElementsAre(0, 0, 0, 0));
    EXPECT_THAT(view(1, {500, 750, 1000, 125}), ElementsAre(500, 750, 500, 125));
}

} // namespace
