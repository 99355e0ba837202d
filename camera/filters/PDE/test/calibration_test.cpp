// The projector has turned, and the host's own solver finds by how much.

#include "camera/common/SysUtil.h"
#include "camera/common/services/CProcWindowService.h"
#include "camera/common/services/CROIService.h"
#include "camera/common/test/client.h"
#include "camera/filters/PDE/test/depth_scene.h"
#include "chip/host/camera/projector_solver.h"

namespace camera::test {
namespace {

using testing::HasSubstr;

// Runs the depth filter against a served solver that counts its calls and can be told to refuse
// some. A test turns the simulated projector, asks for maps with right(), and compares the calls
// and the filter's calibration before and after.
struct ProjectorCalibration : DepthOfAScene {
    ProjectorCalibration() {
        scene.surfaces = chip::subjects::grey_card(1);
        server.serve(sGMCParams::procedure, [this](chip::RpcServer::Buffers buffers) {
            // Refused calls count too, but a call that the server holds back counts only once it
            // is served.
            ++calls;
            buffers_of_last = buffers.size();
            if (refusals == 0) return chip::mend_projector(buffers);
            --refusals;
            return EXE_STATUS_RUN_ERROR_OTHERS;
        });
    }
    void calibrating(const std::function<void()>& body) {
        streaming([&] {
            const Client client;
            load_all();
            body();
        });
    }
    void turn(double x, double z) {
        scene.dots.turn =
            chip::Rotation::about(chip::x_axis, x) * chip::Rotation::about(chip::z_axis, z);
        // A picture kept from before the turn would still show the dots at their old places.
        still_picture.clear();
    }
    /// The share of a wall at 1 m that reads within 1 %.
    double right() { return near(1000, DotMode::sparse, 10); }
    void show_face() {
        constexpr chip::calibration::DepthModule module;
        sProcWindowSize sizes[PROC_WINDOW_SIZE_TOT] = {{module.width, module.height}};
        const sProcWindowRect crops[PROC_WINDOW_CROP_TOT] = {};
        CProcWindowService::instance->ProcWindowSet(0, 0, crops, sizes, false, 3, 1, {}, {}, false,
                                                    false, false, false);
        _sROIInfoNode node = {};
        node.timeStamp = IspTimeCodeGet();
        node.numWindows = 1;
        node.windows[0].rect = {0.25f, 0.25f, 0.5f, 0.5f};
        EXPECT_EQ(CROIService::instance->AddROI(eROIIndex_KVZ, &node), 0);
    }
    // Copies the whole calibration byte for byte, so a comparison notices a change in any field.
    std::vector<std::byte> record() const {
        const auto bytes = std::as_bytes(std::span(&*filter->tarsaCalib, 1));
        return {bytes.begin(), bytes.end()};
    }
    // Ends whatever search or call the filter is in the middle of. The tests use it to see that
    // the calibration is put back and that a late answer is not taken.
    void restart() {
        filter->ChannelStop(infrared);
        filter->ChannelStart(infrared);
        configure(552, 656);
    }

    chip::RpcServer server{host};
    int calls = 0, refusals = 0;
    std::size_t buffers_of_last = 0;
};

TEST_F(ProjectorCalibration, OneCallSetsAKnockedProjectorRightAndWarmthAsksForTheNext) {
    calibrating([&] {
        turn(0.012, -0.010);
        // This map is still made with the old calibration; the call that it sets off mends the
        // next one.
        EXPECT_LT(right(), 0.3);
        EXPECT_EQ(calls, 1);
        EXPECT_EQ(buffers_of_last, 3u);
        EXPECT_GT(right(), 0.9);
        EXPECT_EQ(report().gmcStatus, 0);
        EXPECT_EQ(report().gmcState, GMC_PASSED);
        EXPECT_GT(double{report().scoreBefore}, 3);
        EXPECT_LT(double{report().scoreAfter}, 0.3);
        // The limit lies between the two temperatures: both maps at 33.0 leave the count at 1, and
        // the two at 33.1 add a single call.
        for (const double warmer : {33.0, 33.1}) {
            celsius = warmer;
            right(), right();
            EXPECT_EQ(calls, warmer == 33.0 ? 1 : 2);
        }
    });
}

TEST_F(ProjectorCalibration, AProjectorThatHasTurnedFarIsLookedForWhenThereIsAFace) {
    is_still = true;
    calibrating([&] {
        turn(0.035, 0);
        const auto before = record();
        for (int i = 0; i < 3; ++i)
            right();
        EXPECT_EQ(calls, 1) << "it waits for a face";
        EXPECT_EQ(buffers_of_last, 6u);
        filter->calibration.End(GMC_PASSED); // the host has a frame of his measured again
        for (int i = 0; i < 12; ++i) {
            show_face();
            right();
        }
        EXPECT_EQ(filter->calibration.gmcState, GMC_PASSED);
        EXPECT_GT(right(), 0.9);

        // Loads the measured calibration again, since the search has just changed the record that
        // `before` is compared with.
        calibrate(chip::calibration::measured_depth_module(scene));
        turn(0.06, 0);
        restart();
        const int former = calls;
        for (int i = 0; i < 18; ++i) {
            show_face();
            right();
        }
        // One ordinary call and one for each of the 15 steps make 16, so two of the 18 maps make
        // no call.
        EXPECT_EQ(calls - former, 16);
        EXPECT_EQ(filter->calibration.gmcState, GMC_FAILED);
        EXPECT_EQ(record(), before);
    });
    EXPECT_THAT(log, HasSubstr("GMC Scan Mode 3/15 (rotX=0.016000 rotZ=0.000000)!"));
    EXPECT_THAT(log, HasSubstr("GMC Scan Mode Failed!"));
}

TEST_F(ProjectorCalibration, ASearchThatEndsEarlyLeavesTheCalibrationAsItWas) {
    is_still = true;
    calibrating([&] {
        turn(0.035, 0);
        const auto before = record();
        // Brings the filter into the middle of a search, where the record holds a trial value
        // instead of the loaded one.
        const auto search = [&] {
            show_face();
            right(), right();
            EXPECT_EQ(filter->calibration.gmcState, GMC_SCANMODE);
            EXPECT_NE(record(), before);
        };
        search();
        EXPECT_TRUE(map(DotMode::dense)) << "their own picture is measured";
        restart();
        EXPECT_EQ(record(), before);

        search();
        // Without its face the search cannot go on, so the next map ends it as failed.
        filter->calibration.lastFace = {};
        right();
        EXPECT_EQ(filter->calibration.gmcState, GMC_FAILED);
        pellum::port::sleep(400); // the face is too old now
        sMetaData meta = {};
        meta.ae.irMarker = KVZ_FLOW_NONE;
        for (int frame = 0; frame < 30; ++frame)
            filter->calibration.WaitForFace(meta);
        EXPECT_EQ(record(), before);
    });
}

TEST_F(ProjectorCalibration, AFrameThatIsHeldForAFaceIsMeasuredInEachStep) {
    calibrating([&] {
        turn(0.035, 0);
        filter->PropertyWrite(infrared, 0x4010, face_timeout_for_tests);
        // Only this frame is posted, so all the calls counted below are made for it while the
        // filter holds it.
        frame(sparse, 25, [](sMetaData& meta) {
            meta.ae.irMarker = KVZ_FLOW_ENROLLMENT;
            meta.ae.bracketMode = REQUEST_CALIBRATION;
        });
        pellum::port::sleep(100);
        // The ordinary call comes first, then three steps of the search, the third of which
        // passes.
        EXPECT_EQ(calls, 4);
        EXPECT_EQ(filter->calibration.gmcState, GMC_PASSED);
        EXPECT_EQ(pools[0]->pool.BufferInPoolGet(), buffers);
        sent(*to_faces), sent(*to_sink);
        EXPECT_GT(right(), 0.9);
    });
}

TEST_F(ProjectorCalibration, FacesCountWhileTheyAreNewAndLargeEnough) {
    calibrating([&] {
        sMetaData meta = {};
        const auto find = [&](bool color, std::uint32_t timeout = 100'000) {
            return GetLastFace(meta, color, timeout, 0);
        };
        EXPECT_FALSE(find(false).valid);
        show_face();
        const sCPDEFace face = find(false);
        EXPECT_TRUE(face.valid);
        // A quarter of 1104 columns is 276, and half of 1312 rows is 656.
        EXPECT_EQ(face.x, 276u);
        EXPECT_EQ(face.height, 656u);
        // A wait of 5 is longer than a timeout of 4000 and shorter than 10'000: the timeouts count
        // in thousandths of the sleep's unit.
        pellum::port::sleep(5);
        EXPECT_FALSE(find(false, 4000).valid);
        EXPECT_TRUE(find(false, 10'000).valid);
        // Widths in pixels on both sides of the limit, 400. The division by 1104 turns them into
        // fractions of the picture.
        for (const float width : {399.5f, 400.5f}) {
            _sROIInfoNode node = {};
            node.ch = RGB_CAM_CH;
            node.timeStamp = IspTimeCodeGet();
            node.numWindows = 1;
            node.windows[0].rect = {0, 0, width / 1104, 0.5f};
            EXPECT_EQ(CROIService::instance->AddROI(eROIIndex_Face, &node), 0);
            EXPECT_EQ(find(true).valid, width > 400);
            pellum::port::sleep(1);
        }
    });
}

TEST_F(ProjectorCalibration, TheColourCamerasFocalLengthFollowsItsLens) {
    calibrating([&] {
        sCIspCmdChTarsaCalibration& module = *filter->tarsaCalib;
        const double at_rest = module.color.efl;
        // These are references, so the assignments below change the filter's own calibration.
        auto& [position, focalLength, slope] = module.colorCameraEFLCoeffs;
        position = 100, slope = -1;
        sMetaData meta = {};
        EXPECT_FALSE(filter->calibration.TarsaGMCColorRun(meta)) << "it is off";
        meta.projector.colorFocusPosition = 300;
        EXPECT_TRUE(filter->calibration.TarsaGMCColorRun(meta));
        // The lens stands 300 - 100 = 200 steps from its reference position, and with a slope of
        // -1 this adds 200 * 0.000154 = 0.0308 to the focal length.
        EXPECT_DOUBLE_EQ(module.color.efl, at_rest + 200 * 0.000154);
        EXPECT_FALSE(filter->calibration.TarsaGMCColorRun(meta));
        focalLength = 0;
        EXPECT_FALSE(filter->calibration.TarsaGMCColorRun(meta)) << "it was never measured";
    });
}

TEST_F(ProjectorCalibration, OutlivesAHostWhoRefusesOrAnswersLate) {
    is_still = true;
    calibrating([&] {
        turn(0.012, -0.010);
        const auto before = record();
        refusals = 5;
        for (int i = 0; i < 7; ++i)
            right();
        // After five refusals in a row the filter gives up, so the last two maps make no call.
        EXPECT_EQ(calls, 5);
        EXPECT_EQ(filter->calibration.gmcState, GMC_FAILED);
        EXPECT_EQ(record(), before);

        restart();
        // From here on calls wait unserved, which is why the count stays at 5 until the stall
        // ends.
        server.stall(true);
        right();
        EXPECT_TRUE(server.has_waiting());
        restart();
        right();
        EXPECT_EQ(calls, 5) << "the host still has the memory of the call before";
        server.stall(false);
        pellum::port::sleep(5);
        EXPECT_EQ(calls, 6);
        // The sixth call belonged to the channel before its restart, so its answer must not reach
        // the record.
        EXPECT_EQ(record(), before);
        right();
        EXPECT_EQ(calls, 7);
        EXPECT_GT(right(), 0.9);
    });
}

TEST_F(ProjectorCalibration, AUselessAnswerIsRefused) {
    is_still = true;
    // Replaces the fixture's solver with one that claims success: the status is 0 and the
    // procedure returns OK, but the first value of projectorR is not a number.
    server.serve(sGMCParams::procedure, [this](chip::RpcServer::Buffers buffers) {
        ++calls;
        const double results[] = {0, std::nan("")};
        std::memcpy(buffers[2].data() + offsetof(sGMCParams, results.status), results, 8);
        std::memcpy(buffers[1].data() + offsetof(sCIspCmdChTarsaCalibration, projectorR),
                    &results[1], 8);
        return EXE_STATUS_OK;
    });
    calibrating([&] {
        const auto before = record();
        for (int i = 0; i < 7; ++i)
            right();
        EXPECT_EQ(calls, 5);
        EXPECT_EQ(record(), before);
        // The filter judges by the contents and reports its own failure instead of the zero status
        // that came back.
        EXPECT_EQ(report().gmcStatus, sGMCParams::call_failed);
    });
}

TEST_F(ProjectorCalibration, ACardOverTheCameraIsNoDanger) {
    calibrating([&] {
        right();
        EXPECT_EQ(report().safe, 1);
        scene.surfaces = chip::subjects::grey_card(0.05f);
        right();
        EXPECT_EQ(report().safe, 0) << report().matches;
        scene.surfaces = chip::subjects::grey_card(0.5f);
        right();
        EXPECT_EQ(report().safe, 1);
    });
}

TEST_F(ProjectorCalibration, ACardIsSeenThoughTheHostHangsWithACallAndAllBuffers) {
    calibrating([&] {
        server.stall(true);
        right();
        EXPECT_TRUE(server.has_waiting());
        scene.surfaces = chip::subjects::grey_card(0.05f);
        // The frame comes without the host's block, so nothing can be reported there and the
        // verdict is read from the capture pipe instead.
        post(
            *in, [](sMetaData& meta) { meta.projector.evaluation = sparse; },
            [](std::vector<CBuffer*>& all) { all[DepthFrame::HOST_METADATA] = nullptr; });
        pellum::port::sleep(20);
        std::uint32_t told = 0;
        for (pellumMsg message; to_capture->Pend(&message, 0) == 0;)
            told = load<std::uint32_t>(message.data.bytes);
        EXPECT_EQ(told, 0x10000 | sparse);
        server.stall(false);
    });
}

TEST_F(ProjectorCalibration, AProbingProjectorIsKnownByItsCodeWord) {
    scene.surfaces = chip::subjects::grey_card(0.5f);
    calibrating([&] {
        const auto load = [&](std::span<const double> temperatures) {
            const auto spots = chip::calibration::spot_database(scene, temperatures);
            filter->TarsaSetSpotDB(infrared, file(19, spots));
        };
        filter->PropertyWrite(infrared, 0x4011, 0);
        constexpr double temperatures[] = {25, 55};
        load(temperatures);
        const auto probe = [&](std::uint32_t mode, int emitter) {
            // Clears all groups and lights just one, so a mode that expects the other emitter
            // finds the wrong pattern.
            scene.dots.groups = {};
            scene.dots.groups[emitter] = &light;
            frame(dense, static_cast<float>(celsius),
                  [&](sMetaData& meta) { meta.ae.strobeSubMode = mode; });
            pellum::port::sleep(20);
            sent(*to_faces), sent(*to_sink);
            EXPECT_EQ(report().checked, mode <= 2);
            return std::pair(int{report().answer}, int{report().found});
        };
        EXPECT_EQ(probe(1, 0), std::pair(0, 1));
        EXPECT_EQ(probe(2, 1), std::pair(0, 1));
        // Mode 1 belongs to emitter 0 and mode 2 to emitter 1, so crossing them yields 10 and
        // nothing found.
        EXPECT_EQ(probe(1, 1), std::pair(10, 0));
        EXPECT_EQ(probe(2, 0), std::pair(10, 0));
        celsius = 55;
        EXPECT_EQ(probe(1, 0), std::pair(0, 1));
        // Only the spots for 25 are left while the projector is at 55, so there is nothing to
        // compare with and the answer is -1.
        load(std::span(temperatures).first(1));
        EXPECT_EQ(probe(1, 0), std::pair(-1, 0));
        EXPECT_EQ(probe(3, 0), std::pair(0, 0));
    });
}

TEST(ProjectorSolver, FindsThreeAnglesAmongOutliers) {
    std::mt19937 random(7);
    std::uniform_real_distribution<double> across(-0.75, 0.75), down(-0.89, 0.89), metres(0.3, 3);
    // A tenth of a pixel, as the focal length is 736 pixels.
    std::normal_distribution<double> noise(0, 0.1 / 736);
    const chip::Vector3 between = {-25, 2, 0};
    const chip::Rotation turn = chip::Rotation::about({0.9, 0.3, -0.5}, 0.02);
    std::vector<chip::ProjectorSolver::Match> matches;
    for (int i = 0; i < 4000; ++i) {
        const chip::Vector3 seen = {across(random), down(random), 1};
        // Puts the point at 300 to 3000 mm, moves it into the projector's frame and scales it back
        // to a depth of 1.
        chip::Vector3 sent = turn.inverse()(seen * (1000 * metres(random)) - between);
        sent = sent * (1 / sent.z);
        // Every fifth match, 800 of the 4000, has a standard deviation of 30 pixels instead of
        // 0.1, and only in y.
        sent.y += i % 5 == 0 ? 300 * noise(random) : noise(random);
        matches.push_back({seen, sent});
    }
    const chip::ProjectorSolver solver(between, 1.0 / 736);
    const auto solution = solver(matches);
    ASSERT_TRUE(solution);
    EXPECT_LT((solution->turn.inverse() * turn).as_vector().length(), 1e-4);
    // With y drawn at random no turn explains the matches, and the solver must say so rather than
    // return its best guess.
    for (auto& match : matches)
        match.sent.y = down(random);
    EXPECT_FALSE(solver(matches)) << "by chance";
    EXPECT_FALSE(solver({}));
}

} // namespace
} // namespace camera::test
