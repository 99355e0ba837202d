// Shading from the host's commands through all of the firmware to the next pictures. `./run
// camera-tone` does the rest on the image.

#include "camera/controller/test/whole_camera.h"
#include "camera/demo/Darkroom.h"
#include "camera/demo/tone/Viewer.h"
#include "camera/records/host/sections_3a.h"
#include "camera/records/host/sections_pipeline.h"
#include "chip/devices/calibration/measured.h"
#include "chip/host/camera/shading.h"

namespace camera::test {
namespace {

// Drives shading and tone mapping by host commands and judges the pictures that come back. `SetUp`
// lights an even grey wall, starts the wide camera, keeps its shading grids and sends them back,
// and stops tone mapping, so a test that wants it must start it. Tests then change `scene` while
// the `viewer` streams, and compare levels, corners or the metadata recorded with each picture. A
// `Darkroom` serves those that expose a frame and develop it again under other settings. Commands
// that a picture depends on have to come before the looks that let it settle.
struct ToneRoad : WholeCamera {
    void SetUp() override {
        WholeCamera::SetUp();
        scene.surfaces = {{.colour = chip::grey(0.8f)}};
        scene.light = {.lux = 2200, .kelvin = 4000};
        ASSERT_TRUE(camera.start(1 << wide));
        grids = chip::read_shading(camera, wide);
        ASSERT_TRUE(grids);
        ASSERT_EQ(chip::send_shading(camera, wide, *grids), done);
        ASSERT_TRUE(camera.ask<CISP_CMD_CH_LTM_STOP>(wide));
    }
    // Looks into the viewer's current metadata at each call, so a loop sees new values after every
    // `look`. There must have been a picture before.
    const sCIspMetaDataSharedAWB& recorded() {
        return *HostBlock(viewer.metadata().data(), viewer.metadata().size())
                    .section<sCIspMetaDataSharedAWB>();
    }

    /// What the scene's lens needs under these lamps, beyond its calibration.
    std::unique_ptr<sCIspCmdChAls2ProfileSet> profiles_of(std::span<const float> kelvins) {
        const chip::Optics& lens = scene.optics[wide];
        auto it = std::make_unique<sCIspCmdChAls2ProfileSet>();
        it->header.id = CISP_CMD_CH_ALS2_PROFILE_SET;
        it->brightLevel = it->brightLevelHold = ~0u;
        it->dimGain = 65535;
        it->profileCount = it->plainCount = std::uint16_t(kelvins.size());
        it->gridWidth = it->gridHeight = 17;
        // The extra gain for red at this place: the calibrated share of light over the share under
        // this lamp, less one. With 0.5 and 0.4 it is 0.25; with equal shares it is 0 and the
        // calibration does alone.
        const auto needed = [&](float radius_squared, float kelvin) {
            return lens.shading(radius_squared).r / lens.shading(radius_squared, kelvin).r - 1;
        };
        // Only red gets a shape and coefficients. The rest of the record stays zero from
        // `make_unique`, so the other colours follow no lamp.
        sALSDecomp& red = it->colours[0];
        red.scale = red.coefficientScale = 65535;
        // Nodes run row by row: node 20 is column 3 of row 1. Multiplying before dividing by 16
        // lets the seventeenth node land on the full width or height.
        for (int node = 0; node < 17 * 17; ++node) {
            const float x = (it->gridX[node % 17] = node % 17 * grids->lsCalibWidth / 16) -
                            grids->lsCalibWidth / 2.0f;
            const float y = (it->gridY[node / 17] = node / 17 * grids->lsCalibHeight / 16) -
                            grids->lsCalibHeight / 2.0f;
            // Scaled so that the middle is 0 and each corner is 1, which is the radius at which
            // the coefficients below are taken.
            const float radius =
                2 * std::hypot(x, y) / std::hypot(grids->lsCalibWidth, grids->lsCalibHeight);
            // One shape serves all lamps: the need at 2000 K as a share of that in the corner,
            // where it is 32768. The share must stay from 0 to below 2 to fit 16 bits.
            red.basis[0][node] =
                std::uint16_t(32768 * needed(radius * radius, 2000) / needed(1, 2000));
        }
        // A profile's index is its lamp's place in `kelvins`, and the tests look for that index in
        // `als2History`.
        for (std::size_t i = 0; i < kelvins.size(); ++i) {
            red.means[i] = it->colours[1].means[i] = 32768;
            // How much of the shape this lamp takes. A corner that needs 0.25 more gives 8192, and
            // a lamp that needs less than the calibration gives a negative number. The need must
            // stay below 1 to fit.
            red.coefficients[0][i] = std::int16_t(32768 * needed(1, kelvins[i]));
        }
        return it;
    }

    /// Each frame has a configuration, and is developed while another may be selected.
    void expect_own_shading(std::initializer_list<std::array<std::uint32_t, 2>> frames) {
        // An `ASSERT` in here leaves only this helper, not the test that called it, so whatever a
        // test does afterwards would still run.
        demo::Darkroom room{camera, wide};
        for (const auto& [own, selected] : frames) {
            // The other configuration is selected only after the exposure. The frame thus keeps
            // its own, and the development has to go by the frame rather than by what is selected
            // now.
            ASSERT_TRUE(
                room.expose(own, 14) &&
                camera.ask<CISP_CMD_CH_CAMERA_CONFIG_SELECT>(wide, {.configuration = selected}) &&
                viewer.stream.set_output(viewer.stream.still, room.width, room.height) &&
                room.open());
            // Both ways of processing a still have to give the picture that the frame gave at
            // first.
            for (const std::uint32_t still : {0, 1}) {
                ASSERT_TRUE(
                    camera.ask<CISP_CMD_CH_RAW_FRAME_PROCESS_STILL_FLOW>(wide, {.enable = still}) &&
                    room.develop());
                EXPECT_LT(room.difference(), 1) << own << " under " << selected << ", " << still;
            }
            EXPECT_TRUE(room.close());
        }
    }

    // A reference to the board's own scene, so a change reaches the running camera without a
    // restart.
    chip::Scene& scene = system.board.scene();
    demo::Viewer viewer{system, false};
    std::unique_ptr<sCIspCmdVemraChLSCConfigure> grids;
};

TEST_F(ToneRoad, GridsThatDoNotFitAreRefusedAndTheOldOnesStay) {
    auto broken = std::make_unique<sCIspCmdVemraChLSCConfigure>(*grids);
    // Equal gains correct nothing, so if either broken grid were taken, the corners at the end
    // would show it.
    std::ranges::fill(broken->gains, 1000);
    EXPECT_EQ(camera.ask(std::as_writable_bytes(std::span(broken.get(), 1)).first(2000)), failed)
        << "it ends too early";
    // Sent at full length this time, so the count of columns is what it is refused for.
    broken->channelB.gridCountX = 72;
    EXPECT_EQ(chip::send_shading(camera, wide, *broken), failed);
    ASSERT_TRUE(viewer.start(small_configuration) && viewer.look(3));
    EXPECT_LT(viewer.corners().uneven, 0.02);
    ASSERT_TRUE(viewer.stream.stop() && camera.stop());
}

TEST_F(ToneRoad, TheProfileFollowsTheLamp) {
    constexpr float kelvins[] = {3000, 4000, 6000};
    // The profiles are a temporary, which lives until `ask` has returned.
    ASSERT_EQ(camera.ask(std::as_writable_bytes(std::span(profiles_of(kelvins).get(), 1))), done);
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_ALS_ENABLE>(wide, {.value = CISP_ALS_METHOD_PROFILES}));
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_ALS_FASTMODE_ENABLE>(wide, {.value = 1}));
    ASSERT_TRUE(viewer.start());
    // The scene begins at 4000 K, which is index 1, so each step is a real change of lamp.
    // Beginning with index 2 also keeps a history that is still zero from passing for a choice.
    for (const int lamp : {2, 0, 1}) {
        scene.light.kelvin = kelvins[lamp];
        int pictures = 0;
        // Ends when the lamp's profile is recorded, when no picture comes, or after 21 looks. The
        // check that follows tells which it was.
        while (viewer.look(1) && recorded().als2History[0] != lamp && pictures < 20)
            ++pictures;
        EXPECT_EQ(recorded().als2History[0], lamp);
        ASSERT_TRUE(viewer.look(4));
        EXPECT_LT(viewer.corners().uneven, 0.025) << lamp;
    }
    ASSERT_TRUE(viewer.stream.stop());
}

TEST_F(ToneRoad, TheChosenProfileStaysWhileSuspendedAndOverAStop) {
    constexpr float kelvins[] = {2200, 4000, 6000};
    ASSERT_EQ(camera.ask(std::as_writable_bytes(std::span(profiles_of(kelvins).get(), 1))), done);
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_ALS_ENABLE>(wide, {.value = CISP_ALS_METHOD_PROFILES}));
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_ALS_FASTMODE_ENABLE>(wide, {.value = 1}));
    scene.light.kelvin = 2200;
    ASSERT_TRUE(viewer.start() && viewer.look(30));
    // The unevenness with the profile for 2200 K settled. While suspended, the pictures must stay
    // this even.
    const auto adapted = viewer.corners().uneven;
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_ALS_SUSPEND>(wide) && viewer.look(5));
    EXPECT_NEAR(viewer.corners().uneven, adapted, 0.005);
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_ALS_RESUME>(wide) && viewer.stream.stop());
    // The calibration is sent anew between the streams, and even that must not cost the chosen
    // profile. A single look leaves no time for choosing slowly again.
    ASSERT_EQ(chip::send_shading(camera, wide, *grids), done);
    ASSERT_TRUE(viewer.start() && viewer.look(1));
    EXPECT_EQ(recorded().als2History[0], 0) << "its first picture has it already";
    ASSERT_TRUE(viewer.stream.stop());
}

TEST_F(ToneRoad, TheHostsTemperatureHoldsThroughStartsAndReplays) {
    const auto adaptation = [&] {
        // The casts make this a pair of `bool` and `int`, like the one it is compared with.
        return std::pair(recorded().alsOn != 0, int(recorded().alsCct));
    };
    demo::Darkroom room{camera, wide};
    ASSERT_TRUE(room.expose(small_configuration, 8)); // without adaptation
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_ALS_ENABLE>(wide, {.value = CISP_ALS_METHOD_POLYNOMIALS}));
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_ALS_CCT_MANUAL>(wide, {{}, 1, 5000}));
    for (const bool replayed : {false, true}) {
        // The first round skips this. The second develops the frame that was exposed without
        // adaptation, whose record must not replace the host's setting for the next stream.
        ASSERT_TRUE(!replayed || (room.open() && room.develop() && room.close()));
        ASSERT_TRUE(viewer.start(small_configuration) && viewer.look(16));
        // The lamp has 4000 K, so 5000 can only come from the host.
        EXPECT_EQ(adaptation(), std::pair(true, 5000)) << replayed;
        ASSERT_TRUE(viewer.stream.stop());
    }
}

TEST_F(ToneRoad, StoppedToneMappingLeavesNothingOfTheLastScene) {
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_LTM_START>(wide));
    scene.surfaces = chip::subjects::room();
    scene.light = {.lux = 1000};
    ASSERT_TRUE(viewer.start(small_configuration) && viewer.look(16));
    // Stopped while pictures run, after the room's light and dark parts have had 16 looks to shape
    // the tones.
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_LTM_STOP>(wide));
    scene.surfaces = {{.colour = chip::grey(0.4f)}};
    ASSERT_TRUE(viewer.look(24));
    // The wall is even, so all places should be alike. What was left of the room would raise some
    // parts and lower others.
    for (const float x : {0.1f, 0.5f, 0.9f})
        EXPECT_NEAR(viewer.level(x, 0.3f).g, viewer.level(0.5f, 0.7f).g, 8) << x;
    ASSERT_TRUE(viewer.stream.stop());
}

TEST_F(ToneRoad, AHeldCurveGoesWithItsStreamAndTheNextAdaptsAgain) {
    const auto is_held = [&] {
        return HostBlock(viewer.metadata().data(), viewer.metadata().size())
                   .section<sCIspMetaDataSharedToneCurve>()
                   ->hostFlag != 0;
    };
    ASSERT_TRUE(camera.ask<CISP_CMD_VEMRA_CH_TONE_CURVE_ADAPTATION_START>(wide));
    ASSERT_TRUE(viewer.start(small_configuration) && viewer.look(8));
    EXPECT_FALSE(is_held());
    ASSERT_TRUE(camera.ask<CISP_CMD_VEMRA_CH_TONE_CURVE_UPDATE_SUSPEND>(wide) && viewer.look(6));
    EXPECT_TRUE(is_held());
    // No command ends the hold here; the stop of the stream alone has to.
    ASSERT_TRUE(viewer.stream.stop() && viewer.start(small_configuration) && viewer.look(8));
    EXPECT_FALSE(is_held());
    ASSERT_TRUE(viewer.stream.stop());
}

TEST_F(ToneRoad, ToneMappingThatTakesTheCurveOverMakesOneOnceItsHoldHasEnded) {
    scene.surfaces = chip::subjects::room();
    scene.light = {.lux = 1000};
    const auto starts = [&] {
        return bool(camera.ask<CISP_CMD_VEMRA_CH_TONE_CURVE_ADAPTATION_START>(wide));
    };
    const auto holds = [&] {
        return bool(camera.ask<CISP_CMD_VEMRA_CH_TONE_CURVE_UPDATE_SUSPEND>(wide));
    };
    const auto takes_over = [&](bool on) {
        return bool(camera.ask<CISP_CMD_CH_LTM_RGB_TONE_CURVE_ENABLE>(wide, {.value = on}));
    };
    // All is ordered before the first picture, so the first stream begins with the curve held and
    // tone mapping already in charge of it.
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_LTM_START>(wide) && starts() && holds() && takes_over(true));
    // This short stream is only there to end, and its hold with it. The next one has to make a
    // curve of its own, and its level is the measure for the rest.
    ASSERT_TRUE(viewer.start(small_configuration) && viewer.look(4) && viewer.stream.stop());
    ASSERT_TRUE(viewer.start(small_configuration) && viewer.look(36));
    const float level = viewer.level(0.1f, 0.5f).g;
    // Starting it again changes nothing.
    ASSERT_TRUE(starts() && viewer.look(12));
    EXPECT_NEAR(viewer.level(0.1f, 0.5f).g, level, 3);
    // It also ends a hold.
    ASSERT_TRUE(takes_over(false) && holds() && starts() && takes_over(true) && viewer.look(36));
    EXPECT_NEAR(viewer.level(0.1f, 0.5f).g, level, 3);
    ASSERT_TRUE(viewer.stream.stop());
}

TEST_F(ToneRoad, ARoomLooksAlikeAfterARefusedStartAndAfterReprocessing) {
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_LTM_START>(wide));
    scene.surfaces = chip::subjects::room();
    scene.light = {.lux = 1000};
    // Counts down with each request granted. At ~0u it is as good as unlimited.
    unsigned granted = ~0u; ///< requests for memory; the host refuses the others
    system.host.serve("SHAREDMALLOC", [&](const chip::RingMessage& request) {
        const bool asks = request.address == 0 && request.size != 0;
        // Only a message without an address but with a size asks for memory. Others are answered
        // as usual, so memory can still be given back while requests are refused.
        if (asks && granted == 0) return chip::RingMessage{0, 0, request.argument};
        granted -= asks;
        return system.host.memory().answer(request);
    });
    // Starts with whatever configuration is in force, so its caller has to have set one. The two
    // levels are of a bright and a dark place in the room.
    const auto expect_room = [&](const char* after) {
        ASSERT_TRUE(camera.ask<CISP_CMD_CH_LOCAL_RAW_BUFFER_ENABLE>(wide, {.enable = 1}) &&
                    viewer.stream.set_output(viewer.stream.preview, viewer.width, viewer.height));
        ASSERT_TRUE(viewer.stream.start() && viewer.look(24));
        EXPECT_NEAR(viewer.level(0.1f, 0.15f).g, 197, 6) << after;
        EXPECT_NEAR(viewer.level(0.1f, 0.5f).g, 42, 6) << after;
        ASSERT_TRUE(viewer.stream.stop());
    };
    demo::Darkroom room{camera, wide};
    ASSERT_TRUE(room.expose(small_configuration, 14));
    EXPECT_TRUE(room.open() && room.develop() && room.close());
    expect_room("reprocessing");

    ASSERT_TRUE(viewer.stream.configure(small_configuration, viewer.width, viewer.height));
    unsigned refusals = 0;
    // Each try is granted one request more than the last. If a start needs five, it fails with 0
    // to 4, and `refusals` ends as 5.
    for (granted = 0; refusals < 60; granted = ++refusals)
        if (camera.ask<CISP_CMD_CH_START>(wide).status == done) break;
    // Without a single refusal the start would have asked for no memory, and the test would show
    // nothing.
    EXPECT_GT(refusals, 0u);
    EXPECT_TRUE(camera.ask<CISP_CMD_CH_STOP>(wide));
    granted = ~0u;
    ASSERT_TRUE(viewer.stream.configure(small_configuration, viewer.width, viewer.height));
    // One request short, so the start fails as late as it can, with the most to undo.
    granted = refusals - 1;
    EXPECT_EQ(camera.ask<CISP_CMD_CH_START>(wide).status, failed);
    granted = ~0u;
    expect_room("a refused start");
}

TEST_F(ToneRoad, AFrameThatIsDevelopedAgainGetsTheShadingThatItHad) {
    constexpr std::uint32_t strength = 0x300, adaptive = 257;
    demo::Darkroom room{camera, wide};
    // Returns a reference into the frame's record, since the test also writes a strength there.
    const auto recorded = [&]() -> auto& {
        return room.recorded().section<sCIspMetaDataSharedAWB>()->lscStrength;
    };
    ASSERT_TRUE(viewer.property(strength, 64) && room.expose(small_configuration, 14));
    EXPECT_EQ(recorded(), 64u);

    // Also once it has been developed with another.
    ASSERT_TRUE(room.open());
    // A fixed strength of 256 overrides what the frame had, and the picture changes. With
    // `adaptive` the frame's own 64 counts again.
    for (const std::uint32_t now : {256u, adaptive}) {
        ASSERT_TRUE(viewer.property(strength, now) && room.develop());
        EXPECT_EQ(room.difference() < 1, now == adaptive) << room.difference();
        // The next development gets the block that this one returned, so that block must still
        // hold the frame's first strength.
        room.block = room.returned_block;
    }
    // The property stays adaptive and only the record changes, which proves that the picture
    // follows the record.
    recorded() = 256;
    ASSERT_TRUE(room.develop());
    EXPECT_GT(room.difference(), 5);
    EXPECT_TRUE(room.close());

    // One that had none gets all that its lens needs.
    const auto shaded = room.developed;
    // Shading is stopped for the exposure and started again before the development.
    room.arrange = [&] { return bool{camera.ask<CISP_CMD_CH_COLOR_LSC_STOP>(wide)}; };
    ASSERT_TRUE(room.expose(small_configuration, 14) &&
                camera.ask<CISP_CMD_CH_COLOR_LSC_START>(wide) && room.open() && room.develop());
    EXPECT_GT(room.difference(), 5);
    // Compared no longer with its own unshaded picture but with the earlier one developed at 256,
    // which it has to equal.
    room.original = shaded;
    EXPECT_LT(room.difference(), 1);
    EXPECT_TRUE(room.close());
    // Otherwise the next exposure would go without shading, too.
    room.arrange = nullptr;

    // One whose lines were halved for the preview gets its own, too.
    constexpr std::uint32_t widest = 4;
    ASSERT_TRUE(room.expose(widest, 10) &&
                camera.ask<CISP_CMD_CH_CAMERA_CONFIG_SELECT>(wide, {.configuration = widest}) &&
                room.open() && room.develop());
    EXPECT_LT(room.difference(), 1);
    EXPECT_TRUE(room.close());
}

TEST_F(ToneRoad, AFrameIsDevelopedWithTheShadingOfItsOwnPartOfTheSensor) {
    expect_own_shading({{binned, 0}, {2, 0}});
}

struct ToneRoadOfTwoExposures : ToneRoad {
    // Done in the constructor because `SetUp` already starts the camera and reads its shading. The
    // new sensor has to be in place by then, with a calibration measured from the same lens.
    ToneRoadOfTwoExposures() {
        using namespace chip::calibration;
        Module module = measured_module(Position::wide, scene.optics[wide]);
        system.cameras.fit(wide, chip::imx414, {.nvm = imx414_image(module)});
    }
};

TEST_F(ToneRoadOfTwoExposures, AFrameIsDevelopedWithTheShadingOfItsOwnPartOfTheSensor) {
    scene.light.lux = 300; // so that a second exposure has nothing to add
    // The first frame is developed under its own configuration, for comparison. The others change
    // between the two in both directions.
    expect_own_shading({{4, 4}, {4, 0}, {2, 4}});
}

TEST_F(ToneRoad, TonesAreCountedAgainAfterPicturesThatWereTooSmall) {
    constexpr std::uint32_t local_histograms = 140;
    unsigned counted = 0;
    system.board.isp().on_start = [&](const chip::isp::Job& job) {
        counted += job.is_enabled(local_histograms);
    };
    // The small size in the middle has to end the counting, and the second large one has to bring
    // it back. Only this size changes; the preview stays at 1056 by 756.
    for (const std::uint32_t size : {2, 1, 2}) {
        ASSERT_TRUE(viewer.stream.configure(small_configuration, 1056, 756));
        ASSERT_TRUE(
            camera.ask<CISP_CMD_CH_FES_OUTPUT_SIZE_SET>(wide, {{}, size * 1056, size * 756}));
        ASSERT_TRUE(viewer.stream.start() && viewer.stream.wait_for_pictures(4));
        ASSERT_TRUE(viewer.stream.stop());
        // Takes the count and sets it to zero for the next size.
        EXPECT_EQ(std::exchange(counted, 0) != 0, size == 2);
    }
}

} // namespace
} // namespace camera::test
