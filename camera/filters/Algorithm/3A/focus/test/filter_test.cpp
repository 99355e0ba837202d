/*
 * Drives the focus filter frame by frame over simulated scenes and checks where the lenses end, by
 * which path, and what is reported. A test builds an AFStation inside run, places subjects, gives
 * commands and lets frames go by with pass, frames_to_start, frames_until or finish. Helpers bring
 * a station to a common start, such as a sharp wide camera or a master with its slave. State stays
 * in a station between calls, so their order matters. Towards the end, tables of events, views and
 * ways to focus are crossed with each other, and the last test sends random commands and frames.
 */
#include "camera/filters/Algorithm/3A/focus/test/AFStation.h"
#include "camera/test/rig.h"

#include <gmock/gmock.h>

namespace af::test {
namespace {

using PDAF::Status;
using testing::ElementsAre;

struct FocusFilter : camera::test::Rig {
    void with_station(const std::function<void(AFStation&)>& body) {
        // The temporary owner lives to the end of the full expression, so the station exists for
        // the whole body and is destroyed while run is still active.
        run([&] { body(*std::make_unique<AFStation>()); });
    }
};

/// Continuous focus by the firmware's hint, which has found the subject and laid its bands.
void keep_sharp(AFStation& it, float subject) {
    // The subject has to be in place before continuous focus and the request come, because the
    // search that they cause is the one checked here.
    it.wide.scene.Place({subject});
    it.write(AF_PROPERTY_FIRMWARE_HINT, 1);
    it.filter->ContinuousFocusEnable(0, true, AF_CONTINUOUS_ONE_SHOT);
    it.filter->FocusNow(0, {.id = 1});
    // The search comes 47 frames behind the request and not at once, because phase detection is
    // given 1.5 s first, which is 45 frames. Here it never answers.
    EXPECT_EQ(it.frames_to_start(), 47u);
    EXPECT_NEAR(it.finish(), subject, 2);
    // Twelve quiet frames show that the search isn't repeated; frames_to_start gives 0 if none
    // starts within its limit. The path is emptied so that callers see only the moves they cause
    // themselves.
    EXPECT_EQ(it.frames_to_start(12), 0u);
    it.wide.path.clear();
}

/// The tele camera is a slave whose lens knows where it is, and whose phase detection rests.
void make_pair(AFStation& it, std::array<int, 3> positions) {
    // From here on, a pass brings a frame to both cameras. The phase result with the status NONE
    // stays in place, so tests can change its status later through `tele.phase`.
    it.both = true;
    it.tele.meta.masterCam = it.tele.meta.masterCamPreview = 0;
    it.tele.expect_phase(Status::NONE);
    it.lenses.SetApsRunMode(1, LC_APS_MODE_CLOSED_LOOP);
    // Positions are given as 1000 + 2 * code, so the codes 0 to 255 fill the limits from 1000 to
    // 1510. With {10, 70, 0} they are 1020, 1140 and 1000: the slave is sent to 10 and then
    // searches from 0 to about 70. The 77 is the distance that FocusSlaveDistGet reads back.
    it.tele.meta.focusSync = {
        77,
        0,
        {1000 + 2 * positions[0], 1000 + 2 * positions[1], 1000 + 2 * positions[2]},
        1510,
        1000};
    it.write(AF_PROPERTY_MULTI_CAMERA, 1);
    // With this behavior the slave first follows its master's lens and searches near that place
    // afterwards, instead of starting a search together with it.
    it.filter->FocusMultiCamBehaviorSet(0, CAF_FOCUS_MULTICAM_MASTER_ONLY);
}

/// Each of its cameras searches for itself.
void keep_pair_sharp(AFStation& it) {
    keep_sharp(it, 100);
    make_pair(it, {});
    // This must come behind make_pair, which has just set the behavior to the master alone.
    it.filter->FocusMultiCamBehaviorSet(0, CAF_FOCUS_MULTICAM_ALL);
    it.filter->ContinuousFocusEnable(1, true, AF_CONTINUOUS_ONE_SHOT);
}

TEST_F(FocusFilter, AStepWaitsForItsMoveAndForBothPortsAndGoesOnWithoutTheOtherCamera) {
    with_station([](AFStation& it) {
        // The other camera is gone entirely, its stream stopped and its pool unbound, so that the
        // tele camera's search can't lean on frames or results of channel 0.
        it.filter->ChannelStop(0);
        it.filter->BindBufferPool(0, 0, CAF_POOL_0, nullptr);
        AFCamera& camera = it.tele;
        it.filter->OneShot(1, true);
        camera.frame(), camera.frame();
        ASSERT_EQ(camera.lens(), 32);
        // Each round takes away one sign that the last move is done: round 0 sets the counter one
        // back, round 1 sets the status, round 2 leaves an update pending. The frame is still
        // answered, but with request 0, so no step is made. The data is restored each time, so the
        // rounds don't add up.
        for (const int late : {0, 1, 2}) {
            const sAFMetaData applied = camera.meta.af;
            camera.meta.af.counter -= late == 0;
            camera.meta.af.status = late == 1;
            camera.meta.af.updatePending = late == 2;
            EXPECT_TRUE(camera.frame() && camera.result.request == 0) << late;
            camera.meta.af = applied;
        }
        u8 positions[] = {1, 2};
        const sAFSearchPos list = {positions, 2};
        // While a search is under way its list of positions can't be replaced; the call gives -1.
        EXPECT_EQ(it.filter->SearchPositionSet(1, &list, true), -1);

        it.filter->BindInput(1, 0, CAF_INPUT_SECONDARY, &camera.in[CAF_INPUT_SECONDARY]);
        // With a second port bound, a frame on the first alone brings no result, however often it
        // comes. As soon as something arrives on the second port, even an empty buffer, the result
        // is there and the lens takes its next step, from 32 to 64.
        EXPECT_FALSE(camera.frame() || camera.frame());
        camera.send(CAF_INPUT_SECONDARY, {nullptr});
        EXPECT_TRUE(camera.take_result());
        EXPECT_EQ(camera.lens(), 64);
    });
}

TEST_F(FocusFilter, StatisticsThatCannotBeRightAreReportedWithoutAMove) {
    with_station([](AFStation& it) {
        using Header = aaa::StatsView::Header;
        it.filter->OneShot(0, true);
        // The plus turns each lambda into a plain function pointer; the list needs elements of one
        // type, and lambdas have each their own.
        for (const auto spoil : {+[](Header& head) { head.misc.offset = 1 << 30; },
                                 +[](Header& head) { head.afFilterSet[2] = 8; },
                                 +[](Header& head) { head.faceAFWindow = 16; },
                                 +[](Header& head) { head.floatingAFWindow = 99; }}) {
            // Every round prepares a fresh frame and spoils one field of its header alone, so that
            // each check in the filter is met by itself. The result still comes, with request 0.
            const auto [stats, meta] = it.wide.prepare();
            spoil(*stats.as<Header>());
            it.wide.send(CAF_INPUT_0, {stats.get(), meta.get()});
            EXPECT_TRUE(it.wide.take_result() && it.wide.result.request == 0);
        }
        // The search has outlived the four spoiled frames and ends at 128, where the subject of a
        // scene is found if nothing else is placed.
        EXPECT_NEAR(it.finish(), 128, 1);
    });
}

TEST_F(FocusFilter, AManualMoveTellsItsTagAndASuspendedSearchMovesNothing) {
    with_station([](AFStation& it) {
        it.filter->ContinuousFocusEnable(0, true, 0);
        // The tag comes back as focusTargetIndex once the lens has arrived. A lens position from
        // the host also ends continuous focus, which is why 0x701 reads 0 right behind it.
        it.filter->ManualPositionSet(0, 0x1234, 77, true);
        EXPECT_EQ(it.finish(), 77);
        EXPECT_EQ(it.wide.result.focusTargetIndex, 0x1234u);
        EXPECT_EQ(it.read(0x701), 0u);

        it.pass();
        it.filter->UpdateSuspend(0, true);
        it.filter->OneShot(0, true);
        // The counter is compared in addition to the lens, because an order to go to 77 again
        // would leave the lens where it is and yet count as a move.
        const u16 counter = it.wide.result.counter;
        EXPECT_EQ(it.finish(), 77);
        EXPECT_EQ(it.wide.result.counter, counter);

        it.filter->ContinuousFocusEnable(0, true, 0);
        it.filter->UpdateResume(0, true);
        it.wide.expect_phase(Status::TRACKING, 77).rateFactor = 10;
        it.pass(5);
        // The path was never emptied, so its one entry is the manual move. A phase target equal to
        // the lens's place adds none.
        EXPECT_THAT(it.wide.path, ElementsAre(77)) << "the lens is sharp where it is";
    });
}

TEST_F(FocusFilter, PhaseDetectionGoesOnFromWhereTheHostHasSentTheLensWithoutFocus) {
    with_station([](AFStation& it) {
        it.filter->ManualPositionSet(0, 0, 60, true);
        EXPECT_EQ(it.finish(), 60);
        it.pass(2);
        // The lens is moved behind the filter's back: the frame's data says 200 while the filter's
        // own last order was 60. If it went on from 60, the phase target of 200 would cause a
        // move, and the path would not stay empty.
        it.wide.meta.af.lensPosition = it.wide.meta.af.targetPosition = 200;
        it.pass(2);
        EXPECT_EQ(it.wide.host().reportedPosition, 200);
        it.wide.path.clear();
        it.filter->ContinuousFocusEnable(0, true, AF_CONTINUOUS_ONE_SHOT);
        it.wide.expect_phase(Status::TRACKING, 200).rateFactor = 10;
        it.pass(5);
        EXPECT_THAT(it.wide.path, ElementsAre()) << "it is sharp there";
    });
}

TEST_F(FocusFilter, PeakTrackingThatFindsNothingGoesBackToWhereTheLensWasHeld) {
    with_station([](AFStation& it) {
        // The two rounds differ in what tries to move the held lens, a search for a subject at 128
        // or a phase target of 200. In either case the place to return to is 77, where the lens
        // was held, and neither of those.
        for (const bool byPhase : {false, true}) {
            it.filter->ManualPositionSet(0, 0, 77, true);
            EXPECT_EQ(it.finish(), 77);
            it.filter->UpdateSuspend(0, true);
            it.wide.scene.Place({128});
            if (byPhase) {
                it.filter->ContinuousFocusEnable(0, true, AF_CONTINUOUS_ONE_SHOT);
                it.wide.expect_phase(Status::TRACKING, 200);
            } else {
                it.filter->OneShot(0, true);
            }
            it.pass(20);
            // The phase result must go before the lens is released; otherwise its target of 200
            // would be current when tracking starts.
            it.wide.phase.reset();
            it.filter->UpdateResume(0, true);
            // The second number is the subject's contrast. With 0 there is no peak anywhere, so
            // tracking has to fall back on where it came from.
            it.wide.scene.Place({0, 0});
            it.filter->PeakTrackingStart(0, 1, 3, true);
            EXPECT_EQ(it.finish(300), 77) << byPhase;
        }
    });
}

TEST_F(FocusFilter, BlurIsMeasuredInTheWindowThatFollowsTheFace) {
    with_station([](AFStation& it) {
        constexpr u16 last = 15;
        aaa::test::FocusScene& scene = it.wide.scene;
        // UseWindows takes a count and UseFaceWindow an index, hence 16 and 15 for the same last
        // window.
        scene.UseWindows(last + 1);
        scene.UseFaceWindow(last);
        // Only the face's window gets a new left edge. That the blur window's left edge then has
        // the expected value shows that it was taken from window 15 and not from the first one.
        scene.Header().afWindowStartX[last] = 1008;
        it.write(0x748, 1);
        it.pass(2);
        EXPECT_EQ(it.wide.result.faceWindow, 1u);
        EXPECT_EQ(it.wide.result.windowLeft[0], 500u);
    });
}

TEST_F(FocusFilter, PropertiesAndSwitchesReadBack) {
    with_station([](AFStation& it) {
        // Switches hold a truth value: 3 goes in and 1 comes out. The numbers in the list below
        // are kept as they are, so 300 stays 300.
        for (const u32 flag : {0x701, 0x718, 0x719, 0x727, 0x72b, 0x734, 0x738, 0x739, 0x740, 0x741,
                               0x743, 0x744, 0x745, 0x746, 0x747, 0x748, 0x749, 0x74a, 0x760}) {
            EXPECT_EQ(it.read(flag), 0u) << flag;
            it.write(flag, 3);
            EXPECT_EQ(it.read(flag), 1u) << flag;
        }
        for (const u32 number : {0x702, 0x70d, 0x70e, 0x732, 0x733, 0x742}) {
            it.write(number, 300);
            EXPECT_EQ(it.read(number), 300u) << number;
        }
        it.write(0x701, 5);
        // Writing 5 to 0x701 reads back as 1 and also changes 0x702, from the 300 of the loop
        // above to 3. The other three ids have no value to read and give 0xAAAA, among them 0x736,
        // which other tests write.
        EXPECT_THAT((std::array{it.read(0x701), it.read(0x702), it.read(0x736), it.read(6),
                                it.read(0x799)}),
                    ElementsAre(1, 3, 0xAAAA, 0xAAAA, 0xAAAA));

        it.filter->Reset(0, true);
        const sAFNewCBAFStatsParams on = {1};
        it.filter->NewCBAFStatsParamsSet(0, &on, true);
        const sAFNewCBAFSearchParams some = {{0, 2, 3, 4, 5}};
        it.filter->NewCBAFSearchParamsSet(0, &some, true);
        const auto steps = [&] {
            it.pass();
            const sAFMetaData& result = it.wide.result;
            return std::array{result.afStepSizeFine, result.afStepSizeMedium,
                              result.afStepSizeCoarse};
        };
        // These steps come from the search parameters set above. When the lens's sensitivity is 0,
        // each is halved, 10 to 5, 16 to 8 and 24 to 12.
        EXPECT_THAT(steps(), ElementsAre(10, 16, 24));
        EXPECT_THAT(it.wide.result.newStats, ElementsAre(1, 0, 1, 3, 1, 5, 0, 0));
        it.wide.meta.af.apsSensitivity = 0;
        EXPECT_THAT(steps(), ElementsAre(5, 8, 12)) << "a lens without calibration takes no longer";
        // The Reset above has cleared this channel's switches, but the firmware's hint is common
        // to the cameras and stays on.
        EXPECT_EQ(it.read(0x701), 0u);
        EXPECT_EQ(it.read(AF_PROPERTY_FIRMWARE_HINT), 1u) << "the other camera may rely on it";
        EXPECT_EQ(it.filter->FocusNow(0, {.intent = 3}), -1);
    });
}

TEST_F(FocusFilter, TheWindowsWeightsOutliveTheirStreamButNotTheirSession) {
    with_station([](AFStation& it) {
        constexpr std::array<u8, CAF_WINDOWS> own = {1, 255};
        it.filter->WindowWeightSet(0, own.data(), true);
        // The weights are set once, before the loop, so the round without a Reset must be first:
        // the one with it discards them for good.
        for (const bool sessionEnds : {false, true}) {
            it.filter->ChannelStop(0);
            if (sessionEnds) it.filter->Reset(0, true);
            it.filter->ChannelStart(0);
            std::array<u8, CAF_WINDOWS> now;
            it.filter->WindowWeightGet(0, now.data());
            EXPECT_EQ(now == own, !sessionEnds);
        }
    });
}

TEST_F(FocusFilter, ALockEndsWithItsStream) {
    with_station([](AFStation& it) {
        keep_sharp(it, 100);
        it.filter->FocusNow(0, {.lock = 1, .id = 2});
        it.finish();
        it.filter->ChannelStop(0);
        it.filter->ChannelStart(0);
        // A new stream counts its lens moves from the start again.
        it.wide.meta.af.counter = 0;
        // Sixty frames pass before the subject moves, so that what the stream's beginning causes
        // is over. Under a lock the hint would start no search, so a search for the new subject
        // shows that the lock is gone.
        it.pass(60);
        it.wide.scene.Place({200});
        EXPECT_NE(it.frames_to_start(), 0u);
    });
}

/// Where it begins, the lens is parked, and what is in front of it never changes.
TEST_F(FocusFilter, ContinuousFocusFindsItsSubjectInEachStream) {
    run([] {
        enum Switched { earlier, soon, later, asked }; // on; only the last order names a search
        for (const Switched switched : {earlier, soon, later, asked})
            for (const Status phase : {Status::NONE, Status::NO_DATA, Status::TRACKING})
                for (const bool video : {false, true}) {
                    // Four moments to switch on, three phase states and two intents make 24
                    // stations, and a failure names its own by these numbers.
                    SCOPED_TRACE(testing::Message()
                                 << switched << ", " << int(phase) << ", " << video);
                    const auto station = std::make_unique<AFStation>();
                    AFStation& it = *station;
                    const sAFFocusNow now = {.intent = video ? AF_INTENT_VIDEO : AF_INTENT_PHOTO,
                                             .id = 2};
                    // Here continuous focus is left on from a stream before. The cleared lens data
                    // parks the lens at 0, and the sensitivity is set again because 0 stands for a
                    // lens without calibration.
                    if (switched == earlier) {
                        keep_sharp(it, 100);
                        it.filter->FocusNow(0, now);
                        it.pass(100);
                        it.filter->ChannelStop(0);
                        it.filter->ChannelStart(0);
                        it.wide.meta.af = {};
                        it.wide.meta.af.apsSensitivity = 0.5f;
                        it.wide.path.clear();
                    } else {
                        it.wide.scene.Place({100});
                        it.write(AF_PROPERTY_FIRMWARE_HINT, 1);
                        // One frame or sixty go by before continuous focus is switched on, so both
                        // a stream that has just begun and one long under way are covered.
                        it.pass(switched == soon ? 1 : 60);
                        it.filter->ContinuousFocusEnable(0, true, AF_CONTINUOUS_ONE_SHOT);
                        if (switched == asked) it.filter->FocusNow(0, now);
                    }
                    // Phase detection starts to answer only behind three silent frames. A tracking
                    // result must then prevent the sweep altogether, while NONE and NO_DATA leave
                    // it to contrast.
                    it.pass(3);
                    if (phase != Status::NONE) it.wide.expect_phase(phase, 100);
                    const bool sweeps =
                        it.frames_until([&] { return it.wide.result.anyChannelBusy; }) != 0;
                    EXPECT_EQ(sweeps, phase != Status::TRACKING);
                    it.pass(40);
                    EXPECT_NEAR(it.wide.lens(), 100, 2);
                    it.wide.path.clear();
                    // The picture is sharp and nothing changes, so a hundred more frames must not
                    // move the lens, however the search was caused.
                    it.pass(100);
                    EXPECT_TRUE(it.wide.path.empty());
                }
    });
}

TEST_F(FocusFilter, AnOrderInAStreamsFirstSecondNeitherEndsNorRepeatsItsSearch) {
    run([] {
        enum Order { burst, search, search_between }; // the last one keeps continuous focus
        for (const Order order : {burst, search, search_between}) {
            SCOPED_TRACE(order);
            const auto station = std::make_unique<AFStation>();
            AFStation& it = *station;
            it.wide.scene.Place({100});
            it.write(AF_PROPERTY_FIRMWARE_HINT, 1);
            // The property is 1 for search_between alone, so the plain search ends continuous
            // focus and this one doesn't.
            it.write(AF_PROPERTY_KEEP_CONTINUOUS, order == search_between);
            it.filter->ContinuousFocusEnable(0, true, AF_CONTINUOUS_ONE_SHOT);
            it.pass(10);
            // The burst begins at frame 10 and lasts 5 frames, within the time in which the
            // stream's own first search is still due. That search has to come afterwards all the
            // same.
            if (order == burst) {
                it.wide.meta.ae.bracketingCapture = 1;
                it.pass(5);
                it.wide.meta.ae.bracketingCapture = 0;
                it.pass(40);
            } else {
                it.filter->OneShot(0, true);
                it.finish();
            }
            EXPECT_NEAR(it.wide.lens(), 100, 2);
            it.wide.path.clear();
            it.pass(60);
            // Switching continuous focus on again may not search for a subject that has been found
            // already; the path, emptied above, has to stay empty.
            it.filter->ContinuousFocusEnable(0, true, AF_CONTINUOUS_ONE_SHOT);
            it.pass(100);
            EXPECT_TRUE(it.wide.path.empty());
        }
    });
}

/// A host that places the lens may have the focus pixels off until continuous focus is back.
TEST_F(FocusFilter, PhaseDetectionGetsItsTimeAgainBehindAStreamsFirstLensPosition) {
    with_station([](AFStation& it) {
        it.wide.scene.Place({100});
        it.write(AF_PROPERTY_FIRMWARE_HINT, 1);
        it.filter->ContinuousFocusEnable(0, true, AF_CONTINUOUS_ONE_SHOT);
        it.pass(10);
        // The host's position comes 10 frames into the stream and ends continuous focus before the
        // first search was due. The lens then stands at 200 while the subject is at 100.
        it.filter->ManualPositionSet(0, 0, 200, true);
        it.pass(60);
        it.filter->ContinuousFocusEnable(0, true, AF_CONTINUOUS_ONE_SHOT);
        const auto searches = [&] { return it.wide.result.anyChannelBusy != 0; };
        // If the time for phase detection were counted from the stream's beginning, it would be
        // over by now and a search would start at once. Three silent frames have to be let go by,
        // and the phase result that then comes leads the lens to 100 without a search.
        EXPECT_EQ(it.frames_until(searches, 3), 0u);
        it.wide.expect_phase(Status::TRACKING, 100);
        EXPECT_EQ(it.frames_until(searches), 0u);
        EXPECT_NEAR(it.wide.lens(), 100, 2);
    });
}

TEST_F(FocusFilter, ABracketAsksOnlyTheCameraThatTakesIt) {
    with_station([](AFStation& it) {
        keep_sharp(it, 100);
        it.both = true; // side by side, not in step
        it.wide.scene.Place({220});
        ASSERT_NE(it.frames_to_start(), 0u);
        // BracketCaller's second argument says whether both cameras are asked. Its answer is empty
        // as long as the call waits, so comparing it with 0 tells both that it is over and that it
        // went well.
        BracketCaller alone(it, false);
        EXPECT_EQ(it.frames_until([&] { return alone.answer == 0; }), 8u);
        it.pass(1);
        // Although one camera was asked, both are held while the bracket is taken.
        EXPECT_TRUE(it.wide.result.suspended && it.tele.result.suspended);
    });
}

TEST_F(FocusFilter, ABracketWaitsForASearchButNotForLongAndKeepsOthersAway) {
    with_station([](AFStation& it) {
        keep_sharp(it, 100);
        it.wide.scene.Place({220});
        ASSERT_NE(it.frames_to_start(), 0u);
        BracketCaller during(it, false);
        // The answer comes after 8 frames although the search is still running, so a bracket waits
        // for a search, but only so long. The search itself goes on and ends at 220.
        EXPECT_EQ(it.frames_until([&] { return during.answer == 0; }), 8u);
        EXPECT_NEAR(it.finish(), 220, 2);
        // A request that comes during the bracket is kept: nothing starts for 20 frames, and the
        // first frame that counts another bracket as taken releases it.
        it.filter->FocusNow(0, {.lock = 1, .id = 2});
        EXPECT_EQ(it.frames_to_start(20), 0u);
        ++it.wide.meta.ae.bracketsTaken;
        EXPECT_EQ(it.frames_to_start(), 1u);
        it.finish();

        // Without `both`, a pass gives frames to the wide camera alone. A call for both cameras
        // therefore waits through 20 frames and is answered by the first tele frame.
        BracketCaller ofBoth(it, true);
        it.pass(20);
        EXPECT_FALSE(ofBoth.answer);
        it.tele.frame();
        EXPECT_EQ(ofBoth.answer, 0);
        // Nobody reports the bracket as taken this time. The hold ends by itself at frame 301, so
        // a host that goes away can't keep the lens for ever.
        EXPECT_EQ(it.frames_until([&] { return !it.wide.result.suspended; }, 400), 301u);

        EXPECT_EQ(it.filter->FocusAndSuspendForBracket(0, false), -1) << "without frames";
        EXPECT_EQ(it.read(0x711), 0u);
    });
}

TEST_F(FocusFilter, ASearchRestsDuringABurstAndGoesOnBehindIt) {
    run([] {
        enum { scans, tracks, follows };
        for (const int search : {scans, tracks, follows}) {
            const auto station = std::make_unique<AFStation>();
            AFStation& it = *station;
            // In the third case the camera under test is the slave, whose search is caused by its
            // master's. The other two search with the wide camera itself.
            AFCamera& camera = search == follows ? it.tele : it.wide;
            const auto show = [&](bool burst, float subject) {
                camera.meta.ae.bracketingCapture = burst;
                camera.scene.Place({subject});
            };
            show(false, 40);
            if (search == follows) make_pair(it, {10, 70, 0});
            if (search == tracks)
                it.filter->PeakTrackingStart(0, 0, 3, true);
            else
                it.filter->OneShot(0, true);
            // Three moves are enough to be amid a search and not at its end.
            ASSERT_NE(it.frames_until([&] { return camera.path.size() == 3; }), 0u);
            const u16 lens = camera.lens();
            // The burst shows a subject at 200 and the frames behind it the one at 40 again. The
            // lens must not move on these pictures, and the end at 40 shows that their scores
            // weren't mixed into the search either.
            show(true, 200); // its windows are others
            it.pass(10);
            EXPECT_EQ(camera.lens(), lens) << search;
            show(false, 40);
            it.pass(40);
            EXPECT_NEAR(camera.lens(), 40, 2) << search;
        }
    });
}

TEST_F(FocusFilter, ASubjectThatChangesJustBeforeABurstIsSharpBehindIt) {
    with_station([](AFStation& it) {
        keep_sharp(it, 100);
        it.wide.expect_phase(Status::NO_DATA).muteFocusHint = 1;
        // In the first round the subject goes from 100 to 200, in the second back from 200 to 100,
        // so each has a real change. Phase detection mutes the hint, and therefore no search has
        // started when the burst comes, neither after 5 frames nor after 16.
        for (const unsigned frames : {5, 16}) { // then the search is due, but put off
            const float subject = frames == 5 ? 200 : 100;
            it.wide.scene.Place({subject});
            EXPECT_EQ(it.frames_to_start(frames), 0u);
            // The burst is only 3 frames long, but the change was seen before it. If what was
            // noticed then were dropped, the lens would stay at the old subject, as nothing
            // changes any more.
            it.wide.meta.ae.bracketingCapture = 1;
            it.pass(3);
            it.wide.meta.ae.bracketingCapture = 0;
            EXPECT_NE(it.frames_to_start(), 0u) << frames;
            EXPECT_NEAR(it.finish(), subject, 2);
            it.pass(12);
        }
    });
}

TEST_F(FocusFilter, ALongBurstLeavesASharpPictureAlone) {
    with_station([](AFStation& it) {
        keep_sharp(it, 100);
        // Phase detection answers for five frames without data and then falls silent. Neither this
        // nor 40 frames of burst is a change of the subject, so no search may follow.
        it.wide.expect_phase(Status::NO_DATA);
        it.pass(5);
        it.wide.phase.reset();
        it.wide.meta.ae.bracketingCapture = 1;
        it.pass(40);
        it.wide.meta.ae.bracketingCapture = 0;
        EXPECT_EQ(it.frames_to_start(20), 0u);
    });
}

TEST_F(FocusFilter, ABracketAndAHeldLensEndForOthersWithTheCameraThatHadThem) {
    with_station([](AFStation& it) {
        it.both = true;
        BracketCaller caller(it, true);
        it.pass(3);
        ASSERT_EQ(caller.answer, 0);
        EXPECT_TRUE(it.tele.result.suspended);
        // Channel 0 now keeps two things from the others, the bracket and a held lens. Stopping it
        // has to end both, first the bracket, as the next tele frame shows.
        it.filter->UpdateSuspend(0, true);
        it.filter->AllocateAFHistoryBuffers(1, 0, true); // the other lens doesn't move
        it.filter->ChannelStop(0);
        it.tele.frame();
        EXPECT_FALSE(it.tele.result.suspended);

        // With a new session the hold from before the stop is gone as well: the search moves the
        // lens to 128.
        it.filter->Reset(0, true);
        it.filter->ChannelStart(0);
        it.filter->OneShot(0, true);
        EXPECT_NEAR(it.finish(), 128, 1);
    });
}

TEST_F(FocusFilter, NoSearchStartsWhileAFlashWaitsForItsExposure) {
    with_station([](AFStation& it) {
        keep_sharp(it, 100);
        // This property announces a flash. Until the flash has come or the wait has run out, no
        // search starts, not even for a lock.
        it.write(0x736, 1);
        it.pass(1);
        it.filter->FocusNow(0, {.lock = 1, .id = 2});
        EXPECT_EQ(it.frames_to_start(5), 0u);
        // While the flash is active the lock still waits, as flashFocusCanStart isn't set. The
        // first frame without the flash starts its search.
        it.wide.meta.flash.active = 1;
        EXPECT_EQ(it.frames_to_start(20), 0u);
        it.wide.meta.flash.active = 0;
        EXPECT_EQ(it.frames_to_start(), 1u);
        it.finish();

        // A lock would keep the hint away, so a request without one has to replace it before the
        // changed subject can start a search.
        it.filter->FocusNow(0, {.id = 3});
        it.frames_to_start();
        it.finish();
        it.pass(12);
        it.wide.scene.Place({200});
        it.pass(8);
        it.write(0x736, 1);
        // The flash never comes this time. Nine frames are waited for it, then the search that the
        // new subject calls for begins.
        EXPECT_EQ(it.frames_to_start(9), 0u);
        EXPECT_NE(it.frames_to_start(), 0u) << "no flash has come";
    });
}

TEST_F(FocusFilter, OnlyFramesOfTheCameraThatIsToFlashCountForItsWait) {
    run([] {
        // Objects are destroyed in reverse order of declaration. `front` is declared before the
        // station, so it is still there while the filter shuts down.
        std::optional<AFCamera> front; // the filter uses its pipes to the end
        const auto station = std::make_unique<AFStation>(3);
        AFStation& it = *station;
        front.emplace(*it.filter, 2);
        keep_sharp(it, 100);
        it.both = true; // side by side, not in step
        it.write(0x736, 1);
        it.filter->FocusNow(0, {.lock = 1, .id = 2});
        // The comma runs a front frame in each step, but the value is whether the wide camera
        // searches. If front frames counted as well, the wait for the flash would be over before
        // frame 11.
        const auto searches = [&] { return front->frame(), it.wide.busy(); };
        EXPECT_EQ(it.frames_until(searches), 11u);

        it.write(0x736, 1);
        it.pass();
        it.filter->ContinuousFocusEnable(2, true, AF_CONTINUOUS_ONE_SHOT);
        it.filter->FocusNow(2, {.lock = 1, .id = 3});
        // The time is advanced by hand, because no pass is made: the wide camera, for which the
        // flash was announced, gives no more frames. The front camera's request may not wait for
        // it endlessly.
        for (int frame = 0; frame < 80; ++frame)
            it.now += it.frame_time, front->frame();
        EXPECT_FALSE(front->path.empty()) << "no flash comes from a camera that rests";
    });
}

TEST_F(FocusFilter, AFlashsSearchAnswersAHintThatHasWaitedForIt) {
    with_station([](AFStation& it) {
        it.filter->ContinuousFocusEnable(0, true, AF_CONTINUOUS_ONE_SHOT);
        it.pass(2);
        it.write(0x736, 1);
        // The hint arrives while a flash is awaited and is put off. The flash's own search then
        // answers it, so none may start in the 40 frames behind the flash.
        it.filter->FocusHint(0);
        it.pass(3);
        it.wide.meta.flash.active = it.wide.meta.af.flashFocusCanStart = 1;
        ASSERT_NE(it.frames_until([&] { return it.wide.result.flashFocusDone != 0; }), 0u);
        it.wide.meta.flash.active = 0;
        EXPECT_EQ(it.frames_to_start(40), 0u);
    });
}

// Each request is given once a flash has been announced, so it has to wait, and the subject moves
// to 200 before the light comes. The flash's search is to count as the answer.
TEST_F(FocusFilter, AFlashsSearchAnswersAFocusNowThatHasWaitedForIt) {
    struct {
        const char* name;
        sAFFocusNow order;
        bool pixels; ///< phase detection still looks, and rests amid the flash
    } const requests[] = {
        {"no lock", {.id = 2}, false},
        {"a lock", {.lock = 1, .id = 2}, false},
        {"a lock by focus pixels",
         {.focusPixelsEnable = 1, .lock = 1, .time = 5000, .id = 2},
         true},
    };
    run([&] {
        for (const auto& request : requests) {
            SCOPED_TRACE(request.name);
            const auto station = std::make_unique<AFStation>();
            AFStation& it = *station;
            keep_sharp(it, 100);
            it.write(0x736, 1);
            it.filter->FocusNow(0, request.order);
            // In the case with focus pixels, phase detection passes through three states: it is
            // pending before the flash, silent amid it and without data behind it.
            if (request.pixels) it.wide.expect_phase(Status::PENDING);
            it.pass(3);
            it.wide.scene.Place({200});
            it.wide.meta.flash.active = it.wide.meta.af.flashFocusCanStart = 1;
            if (request.pixels) it.wide.expect_phase(Status::NONE);
            ASSERT_NE(it.frames_until([&] { return it.wide.result.flashFocusDone != 0; }), 0u);
            it.wide.meta.flash.active = 0;
            // With contrast 0 behind the flash, a second search could find nothing. A lens that
            // still stands at 200 shows that the flash's result was kept, and the reported id 2
            // that the request counts as answered.
            it.wide.scene.Place({200, 0}); // it is dark again
            if (request.pixels) it.wide.expect_phase(Status::NO_DATA);
            it.pass(60);
            EXPECT_NEAR(it.wide.lens(), 200, 2);
            EXPECT_EQ(it.wide.host().focusNowRequest, 2u);
        }
    });
}

TEST_F(FocusFilter, AFlashPhotographIsSharpHoweverSoonItFollowsATap) {
    run([] {
        constexpr unsigned amid = 4, done = 60;
        // The time limit of the tap is tried at 0 and at 5000. The flash comes at once, amid the
        // tap's search or when that is over.
        for (const u32 limit : {0, 5000})
            for (const unsigned frames : {0u, amid, done}) {
                SCOPED_TRACE(testing::Message() << frames << " frames behind it, " << limit);
                const auto station = std::make_unique<AFStation>();
                AFStation& it = *station;
                sAFFocusNowHintPreFlashFWParams asked = {};
                keep_sharp(it, 100);
                it.wide.scene.Place({200});
                it.filter->FocusNow(0, {.lock = 1, .time = limit, .id = 2});
                it.pass(frames);
                // Amid the search, the clock jumps by 20 frame times without any frames, so that
                // the tap is older than the few frames seen since would tell.
                if (frames == amid) it.now += 20 * it.frame_time, it.pass(); // a lens takes time
                it.filter->FocusNowHintPreFlashFWGet(0, &asked);
                // The hint asks for a search under the flash. It is 0 only for the tap that has
                // had 60 frames to finish, as its lock is complete.
                EXPECT_EQ(asked.hint, frames != done) << "a lens that is locked stays";
                it.write(0x736, 1);
                it.wide.meta.flash.active = 1;
                it.wide.meta.af.flashFocusCanStart = asked.hint;
                // If no search was asked for, the predicate holds at once and the lens has to be
                // at 200 already. Otherwise frames go by until the flash's search is reported.
                it.frames_until([&] { return !asked.hint || it.wide.result.flashFocusDone; });
                EXPECT_NEAR(it.wide.lens(), 200, 2);
                it.wide.meta.flash.active = 0;
                it.pass(done);
                EXPECT_NEAR(it.wide.lens(), 200, 2);
                EXPECT_EQ(it.wide.host().focusNowRequest, 2u);

                it.filter->FocusNow(0, {.lock = 1, .time = 5000, .id = 3});
                // The host's position replaces the lock asked for one line before, so the flash
                // has nothing to search for any more.
                it.filter->ManualPositionSet(0, 5, 77, true);
                it.finish();
                it.filter->FocusNowHintPreFlashFWGet(0, &asked);
                EXPECT_EQ(asked.hint, 0) << "it is where the host wants it";
            }
    });
}

TEST_F(FocusFilter, AFlashSearchesReportsOnceForBothCamerasAndGivesContinuousFocusBack) {
    with_station([](AFStation& it) {
        keep_sharp(it, 100);
        it.both = true;
        it.tele.meta.masterCam = it.tele.meta.masterCamPreview = 0;
        it.write(AF_PROPERTY_MULTI_CAMERA, 1);
        it.pass();
        // The question is put for both cameras, which the search under the flash then has to
        // cover.
        sAFFocusNowHintPreFlashFWParams asked = {.hint = 0, .dualCamera = 1};
        it.filter->FocusNowHintPreFlashFWGet(0, &asked);
        EXPECT_EQ(asked.hint, 1);

        // The subjects lie at different places, 60 and 200, so that a lens merely copying the
        // other's result would be noticed.
        it.wide.scene.Place({60});
        it.tele.scene.Place({200});
        it.wide.meta.flash.active = it.tele.meta.flash.active = it.wide.meta.af.flashFocusCanStart =
            1;
        const auto reported = [&] {
            return it.wide.result.flashFocusDone || it.tele.result.flashFocusDone;
        };
        // Either camera may bring the report, but only one does, and once: it comes when both
        // lenses have arrived, and no other follows within 20 frames.
        ASSERT_NE(it.frames_until(reported), 0u);
        EXPECT_NEAR(it.wide.lens(), 60, 2);
        EXPECT_NEAR(it.tele.lens(), 200, 2);
        EXPECT_EQ(it.frames_until(reported, 20), 0u);
        // The flash itself is still active here. What is over is the focus filter's part in it,
        // and continuous focus is back already.
        EXPECT_TRUE(it.wide.result.continuousFocus && !it.wide.result.inFlash);
    });
}

TEST_F(FocusFilter, AFlashOfThePreviewedTeleCameraWaitsForThatLens) {
    with_station([](AFStation& it) {
        it.both = true;
        it.wide.meta.masterCam = it.wide.meta.masterCamPreview = 0;
        it.write(AF_PROPERTY_MULTI_CAMERA, 1);
        // With three positions the wide camera is done long before the tele camera. If the report
        // came with the first lens to finish, the tele lens wouldn't be at 200 yet.
        u8 few[] = {50, 60, 70};
        const sAFSearchPos list = {few, 3};
        it.filter->SearchPositionSet(0, &list, true);
        it.tele.scene.Place({200});
        it.pass();
        it.tele.meta.af.flashFocusCanStart = 1;
        const auto reported = [&] {
            return it.wide.result.flashFocusDone || it.tele.result.flashFocusDone;
        };
        ASSERT_NE(it.frames_until(reported), 0u);
        EXPECT_NEAR(it.tele.lens(), 200, 2);

        // Now the wide camera leads and only the master searches. The report may not wait for a
        // tele search that will never start.
        it.filter->FocusMultiCamBehaviorSet(0, CAF_FOCUS_MULTICAM_MASTER_ONLY);
        it.wide.meta.masterCam = 1;
        it.tele.meta.masterCam = 0;
        it.wide.meta.af.flashFocusCanStart = 1;
        EXPECT_NE(it.frames_until(reported), 0u) << "only the wide camera's searches";
    });
}

TEST_F(FocusFilter, AFlashNeitherMovesNorAwaitsTheLensOfACameraThatRests) {
    with_station([](AFStation& it) {
        keep_sharp(it, 100);
        it.both = true;
        it.tele.meta.masterCam = it.tele.meta.masterCamPreview = 0;
        it.write(AF_PROPERTY_MULTI_CAMERA, 1);
        // Asks, lights the flash and gives so many frames to both cameras; from then on the tele
        // camera is silent. The report still has to come from the wide camera's frames alone.
        const auto focus_under_flash = [&](unsigned framesOfBoth) {
            sAFFocusNowHintPreFlashFWParams asked = {.hint = 0, .dualCamera = 1};
            it.filter->FocusNowHintPreFlashFWGet(0, &asked);
            it.wide.meta.flash.active = it.wide.meta.af.flashFocusCanStart = 1;
            it.pass(framesOfBoth);
            it.both = false;
            EXPECT_NE(it.frames_until([&] { return it.wide.result.flashFocusDone != 0; }), 0u);
            it.wide.meta.flash.active = 0;
        };
        // Two frames make the tele camera known, then 70 without it let it count as resting. When
        // it wakes behind the flash, its lens must not have been moved nor move then.
        it.pass(2);
        it.both = false;
        it.pass(70);
        focus_under_flash(0);
        it.both = true;
        it.tele.path.clear();
        it.pass(10);
        EXPECT_THAT(it.tele.path, testing::IsEmpty());

        it.filter->ContinuousFocusEnable(1, true, AF_CONTINUOUS_ONE_SHOT);
        focus_under_flash(3);
        // The tele camera fell silent amid the flash's search, three frames in, so its continuous
        // focus is still off. It can be given back only with frames of its own, when the search is
        // brought to its end.
        EXPECT_EQ(it.read(0x701, 1), 0u);
        it.both = true;
        EXPECT_NE(it.frames_until([&] { return it.read(0x701, 1) == 1; }), 0u)
            << "its search gives continuous focus back when it wakes";
    });
}

TEST_F(FocusFilter, ASearchBehindAFlashIsNoPartOfItForTheCameraThatFollows) {
    with_station([](AFStation& it) {
        keep_sharp(it, 100);
        it.both = true;
        it.tele.meta.masterCam = it.tele.meta.masterCamPreview = 0;
        it.write(AF_PROPERTY_MULTI_CAMERA, 1);
        // The slave has continuous focus of its own, which the flash must return to it: 30 frames
        // behind the report 0x701 reads 1.
        it.filter->ContinuousFocusEnable(1, true, AF_CONTINUOUS_ONE_SHOT);
        it.pass(2);
        it.wide.meta.flash.active = it.tele.meta.flash.active = 1;
        it.wide.meta.af.flashFocusCanStart = 1;
        ASSERT_NE(it.frames_until([&] { return it.wide.result.flashFocusDone != 0; }), 0u);
        it.pass(30);
        EXPECT_EQ(it.read(0x701, 1), 1u);
        it.wide.meta.flash.active = it.tele.meta.flash.active = 0;
        // This search is a plain order of the host's and ends continuous focus. If it still
        // counted as part of the flash, continuous focus would be given back at its end and 0x701
        // would read 1.
        it.filter->OneShot(1, true);
        it.pass(40);
        EXPECT_EQ(it.read(0x701, 1), 0u);
    });
}

TEST_F(FocusFilter, ContinuousFocusThatIsEndedDuringItsSearchStaysOff) {
    // Three orders that each end continuous focus: switching it off, a single search and a lens
    // position.
    const std::function<void(AFStation&)> ends[] = {
        [](AFStation& it) { it.filter->ContinuousFocusEnable(0, false, 0); },
        [](AFStation& it) { it.filter->OneShot(0, true); },
        [](AFStation& it) { it.filter->ManualPositionSet(0, 5, 77, true); }};
    with_station([&](AFStation& it) {
        for (const auto& end : ends) {
            it.filter->ContinuousFocusEnable(0, true, AF_CONTINUOUS_ONE_SHOT);
            // The firmware's hint is off here, so the host's hint has to start the search.
            it.filter->FocusHint(0);
            ASSERT_NE(it.frames_to_start(), 0u);
            it.pass(2);
            end(it);
            it.finish();
            it.pass(3);
            // The difference of the addresses is the order's index in the table, which names the
            // failing one. Even when the search ends by itself, it may not switch continuous focus
            // on again.
            EXPECT_EQ(it.read(0x701), 0u) << &end - ends;
            EXPECT_EQ(it.read(0x737), 0u) << "its search is said to run, " << &end - ends;
        }
    });
}

/// Holds a camera that knows how it is turned.
struct Hand {
    // Gives the filter what it needs to judge motion: the module's data, a lens calibration and a
    // direction of gravity. It belongs before the frames whose motion matters.
    explicit Hand(AFStation& station) : it(station) {
        sCIspCmdChSensorLensCalibrationDataSet lens = {};
        lens.data.lensCoefficients[3] = 3000 << 16;
        it.lenses.SetSensorModuleInfo(0, 1, 1, 1, 1);
        it.lenses.SetLensCalibrationInfo(0, &lens);
        it.down = {0, 0, -1};
    }
    /// Until a search starts, as AFStation's.
    unsigned frames_to_start(bool pans, unsigned most) {
        // The predicate runs once a frame and feeds one motion sample first. A pan turns the
        // camera by 0.001 rad each time, written as a quaternion about the second axis, hence the
        // half angles. The angle is kept between calls, so the attitude never jumps when a pan
        // stops or resumes.
        const auto searches = [&] {
            sMotionDataMeta sample = {};
            sample.ispTimeStamp = it.now;
            sample.kind = MOTION_DATA_PROCESSED;
            angle += pans ? 0.001 : 0;
            sample.attitude = {std::cos(angle / 2), 0, std::sin(angle / 2), 0};
            it.motion.AddMotionData(&sample);
            return it.wide.busy();
        };
        return it.frames_until(searches, most);
    }

    AFStation& it;
    double angle = 0;
};

TEST_F(FocusFilter, PanningHoldsTheHintsSearchBackAndGravityChoosesItsPositions) {
    with_station([](AFStation& it) {
        Hand hand(it);
        keep_sharp(it, 100);
        // Twelve frames of steady turning are enough for the pan to be recognized, which the next
        // line makes sure of. Otherwise the 40 quiet frames below would prove nothing.
        hand.frames_to_start(true, 12);
        ASSERT_TRUE(it.wide.result.panning);
        it.wide.scene.Place({200});
        EXPECT_EQ(hand.frames_to_start(true, 40), 0u);
        EXPECT_NE(hand.frames_to_start(false, 20), 0u);
        EXPECT_NEAR(it.finish(), 200, 2);
        // keep_sharp has emptied the path, so its front is the first position of this search, here
        // 0.
        EXPECT_EQ(it.wide.path.front(), 0);
    });
}

TEST_F(FocusFilter, ASearchThatPhaseDetectionHasPutOffWaitsForAPansEnd) {
    with_station([](AFStation& it) {
        Hand hand(it);
        keep_sharp(it, 100);
        // Both rounds have a changed subject, as the lens stands at 100 first and at 200
        // afterwards. In the first round phase detection keeps the hint muted to the end, in the
        // second it lets go amid the pan.
        for (const bool unmutes : {false, true}) {
            CPDAFResult& phase = it.wide.expect_phase(Status::NO_DATA);
            phase.muteFocusHint = 1;
            it.wide.scene.Place({unmutes ? 100.f : 200.f});
            EXPECT_EQ(hand.frames_to_start(false, 14), 0u);
            // The search has been put off for 14 frames at rest and comes due while the camera
            // pans, so from here on the pan is what holds it.
            EXPECT_EQ(hand.frames_to_start(true, 11), 0u);
            ASSERT_TRUE(it.wide.result.panning);
            phase.muteFocusHint = !unmutes;
            EXPECT_EQ(hand.frames_to_start(true, 9), 0u);
            // As soon as the camera is still, the waiting search starts, whether the mute has been
            // lifted or has only grown old.
            EXPECT_NE(hand.frames_to_start(false, 12), 0u) << unmutes;
            it.finish();
            it.pass(12);
        }
    });
}

/// What a host can ask for, and which has to wait while no search can start.
const std::function<void(AFStation&)> requests[] = {
    [](AFStation& it) { it.filter->FocusNow(0, {.lock = 1, .time = 5000, .id = 2}); },
    [](AFStation& it) { it.filter->FocusNow(0, {.intent = AF_INTENT_VIDEO, .id = 3}); },
    [](AFStation& it) {
        // The two switches are never set back, so they still hold for the request behind this one.
        it.write(AF_PROPERTY_DEFER_ONE_SHOT, 1);
        it.write(AF_PROPERTY_KEEP_CONTINUOUS, 1);
        it.filter->OneShot(0, true);
    },
    [](AFStation& it) {
        // With the firmware's own hint off, the host's is the only thing that can start a search.
        it.write(AF_PROPERTY_FIRMWARE_HINT, 0);
        it.filter->FocusHint(0);
    }};

TEST_F(FocusFilter, WhatTheHostAsksForWhileTheCameraPansIsDoneAfterwards) {
    with_station([&](AFStation& it) {
        Hand hand(it);
        keep_sharp(it, 100);
        for (const auto& request : requests) {
            // The pan has to be known before the request comes, otherwise the search could start
            // in the frames until it is recognized.
            EXPECT_EQ(hand.frames_to_start(true, 12), 0u);
            request(it);
            // Eighty frames are far longer than a search usually waits, so the request is held by
            // the pan and not by a delay. Nor may a lock be reported as done meanwhile.
            EXPECT_EQ(hand.frames_to_start(true, 80), 0u) << &request - requests;
            EXPECT_NE(it.wide.host().focusNowRequest, 2u);
            EXPECT_NE(hand.frames_to_start(false, 12), 0u) << &request - requests;
            it.finish();
            it.pass();
        }
    });
}

TEST_F(FocusFilter, WhatTheHostAsksForDuringASearchHasOneOfItsOwn) {
    // A copy, since one more request is added here that makes sense only amid a search: a tap left
    // to focus pixels, which then hand it over.
    std::vector<std::function<void(AFStation&)>> all(std::begin(requests), std::end(requests));
    all.push_back([](AFStation& it) {
        const sAFFocusNow tap = {.focusPixelsEnable = 1, .lock = 1, .time = 5000, .id = 2};
        it.filter->FocusNow(0, tap);
        CPDAFResult& phase = it.wide.expect_phase(Status::NO_DATA);
        // The result repeats the request it belongs to, so the filter can tell that the forced
        // search is for this tap.
        phase.focusNow = tap;
        phase.forcedTrigger = 1; // it hands over, and takes the search under way for the answer
        it.pass();
        phase.forcedTrigger = 0;
    });
    with_station([&](AFStation& it) {
        keep_sharp(it, 100);
        for (const auto& request : all) {
            // The first search is for 220. Eight frames in, the subject jumps to 40 and the
            // request comes. What the running search finds belongs to the old picture, so it can't
            // be the answer.
            it.wide.scene.Place({220});
            ASSERT_NE(it.frames_to_start(), 0u);
            it.pass(8);
            it.wide.scene.Place({40});
            request(it);
            // Collects over all frames whether id 2 was reported while the lens was still more
            // than 2 codes from 40.
            bool saidTooSoon = false;
            const auto is_sharp = [&] {
                const bool sharp = std::abs(it.wide.lens() - 40) <= 2;
                saidTooSoon |= !sharp && it.wide.host().focusNowRequest == 2;
                return sharp && !it.wide.busy();
            };
            EXPECT_NE(it.frames_until(is_sharp), 0u) << &request - &all[0];
            EXPECT_FALSE(saidTooSoon) << &request - &all[0];
            EXPECT_EQ(it.frames_to_start(12), 0u) << &request - &all[0];
            // Undoes what the requests leave behind, the hint that one switches off and the lock
            // of another, and lets the search that follows end, so that the next round starts from
            // a sharp picture again.
            it.write(AF_PROPERTY_FIRMWARE_HINT, 1);
            it.filter->FocusNow(0, {.id = 1}); // without a lock, which would keep the hint away
            ASSERT_NE(it.frames_to_start(), 0u);
            it.finish();
            it.pass(12);
        }
    });
}

TEST_F(FocusFilter, PeakTrackingSeesThePictureWherePhaseDetectionHasNoAnswer) {
    with_station([](AFStation& it) {
        // NO_DATA means that phase detection runs but has no answer. Tracking then has to go by
        // contrast, and the lens ends at 60.
        it.wide.expect_phase(Status::NO_DATA);
        it.filter->ContinuousFocusEnable(0, true, AF_CONTINUOUS_PEAK_TRACKING);
        it.wide.scene.Place({60});
        it.filter->FocusHint(0);
        ASSERT_NE(it.frames_to_start(), 0u);
        EXPECT_NEAR(it.finish(), 60, 2);
    });
}

/// While the lens moves, only a large face is measured.
TEST_F(FocusFilter, AFaceThatKeepsItsSizeIsTrackedOnce) {
    run([] {
        for (const u32 version : {0, 1}) {
            const auto station = std::make_unique<AFStation>();
            AFStation& it = *station;
            it.wide.scene.UseFaceWindow(0);
            sStatSize& face = it.wide.scene.Header().faceAFSize;
            // The capture `size` is a copy of the face's size at rest. Each frame sets the size to
            // zero while the lens moves and restores it afterwards, which must not look like a
            // face that has come anew.
            const auto rests = [&, size = face] {
                face = it.wide.busy() ? sStatSize{} : size;
                return !it.wide.busy();
            };
            it.write(0x746, version);
            it.write(AF_PROPERTY_FIRMWARE_HINT, 1);
            it.wide.scene.Place({100});
            it.filter->ContinuousFocusEnable(0, true, AF_CONTINUOUS_PEAK_TRACKING);
            it.filter->FocusNow(0, {.secFocus = AF_CONTINUOUS_PEAK_TRACKING, .id = 1});
            ASSERT_NE(it.frames_to_start(), 0u);
            ASSERT_NE(it.frames_until(rests), 0u);
            EXPECT_EQ(it.frames_to_start(30), 0u) << version;
            // Moving the subject 30 codes away from the lens changes the score, but too little to
            // call for another search.
            it.wide.scene.Place({float(it.wide.lens() + 30)}); // its score falls by a quarter
            EXPECT_EQ(it.frames_to_start(60), 0u) << version;
        }
    });
}

TEST_F(FocusFilter, ContrastTakesOverWhenPhaseDetectionFallsSilent) {
    with_station([](AFStation& it) {
        it.wide.expect_phase(Status::TRACKING, 100);
        it.filter->ContinuousFocusEnable(0, true, AF_CONTINUOUS_ONE_SHOT);
        it.pass(20);
        EXPECT_EQ(it.wide.lens(), 100);
        // With the result removed, no phase data comes at all, unlike NO_DATA, which is an answer
        // too. The scene changes at the same time, and the single search has to find it by
        // contrast.
        it.wide.phase.reset();
        it.wide.scene.Place({200});
        it.pass(40);
        it.filter->OneShot(0, true);
        EXPECT_NEAR(it.finish(), 200, 2);
    });
}

/// The lock's last result may still come when the lock is over already.
TEST_F(FocusFilter, ContrastTakesOverWhenPhaseDetectionFindsNothingBehindALock) {
    with_station([](AFStation& it) {
        keep_sharp(it, 100);
        // The reference goes on pointing to the result that the camera shows, so the lines below
        // change what the filter sees from frame to frame.
        CPDAFResult& phase = it.wide.expect_phase(Status::LOCKED, 100);
        phase.focusStable = 1;
        it.filter->FocusNow(0, {.focusPixelsEnable = 1, .lock = 1, .time = 1000, .id = 2});
        it.pass(30);
        it.wide.scene.Place({200});
        it.filter->FocusNow(0, {.focusPixelsEnable = 1, .id = 3});
        // The result with LOCKED still stands for one frame after the request without a lock, and
        // then PENDING takes its place. If the old lock were taken for an answer to the new
        // request, no search would follow.
        it.pass();
        phase.status = Status::PENDING;
        phase.focusStable = 0;
        phase.rateFactor = -1; // nothing is measured yet
        it.pass();
        it.wide.expect_phase(Status::NO_DATA);
        EXPECT_NE(it.frames_to_start(), 0u);
        EXPECT_NEAR(it.finish(), 200, 2);
    });
}

TEST_F(FocusFilter, ContrastTakesOverWhenTheHostSwitchesFocusPixelsOff) {
    with_station([](AFStation& it) {
        keep_sharp(it, 100);
        // Phase detection says 110 and the scene is sharp at 100, so the place of the lens tells
        // which of the two has led it.
        it.wide.expect_phase(Status::TRACKING, 110).validPercent = 100;
        for (const u8 lock : {1, 0}) {
            it.filter->PDAFEnable(0, true);
            it.pass(20);
            ASSERT_EQ(it.wide.lens(), 110);
            // Only the switch is off; the results keep coming with every frame. They have to be
            // ignored, or the lens would be pulled back to 110.
            it.filter->PDAFEnable(0, false); // its results go on
            it.pass();
            EXPECT_FALSE(it.wide.busy());
            it.filter->FocusNow(0, {.focusPixelsEnable = 1, .lock = lock, .time = 3000, .id = 2});
            EXPECT_NE(it.frames_to_start(), 0u) << lock;
            EXPECT_NEAR(it.finish(), 100, 2) << lock;
        }
        it.pass(20);
        sAFFocusNowHintPreFlashFWParams flash = {};
        // The last round asked without a lock, so a flash may search again, and the hint below is
        // free to act as well.
        it.filter->FocusNowHintPreFlashFWGet(0, &flash);
        EXPECT_TRUE(flash.hint);
        it.wide.scene.Place({200});
        EXPECT_NE(it.frames_to_start(), 0u);
        EXPECT_NEAR(it.finish(), 200, 2);

        it.write(AF_PROPERTY_FIRMWARE_HINT, 0);
        // The result asks for the hint to be muted, but focus pixels are off and phase detection
        // will not focus in its place. The host's hint has to be obeyed.
        it.wide.expect_phase(Status::NO_DATA).muteFocusHint = 1;
        it.pass();
        it.filter->FocusHint(0);
        EXPECT_NE(it.frames_to_start(), 0u) << "nobody else would focus";
    });
}

TEST_F(FocusFilter, ContrastTakesOverWhenBlurIsNoLongerMeasured) {
    with_station([](AFStation& it) {
        it.wide.scene.UseBlurObject(BLURM_DEFAULT);
        it.wide.measuresBlur = true;
        // The blur measurement and two more switches are on while the picture is made sharp, so
        // the filter has got used to blur before it goes away.
        for (const u32 property : {0x739, 0x746, 0x748})
            it.write(property, 1);
        keep_sharp(it, 100);
        // From now on the frames hold no blur data, although the switches are still on. The change
        // of the subject has to be noticed by contrast instead.
        it.wide.measuresBlur = false;
        it.pass(40);
        it.wide.scene.Place({220});
        EXPECT_NE(it.frames_to_start(), 0u);
        // That a search is said to start isn't enough: the lens has to move within 5 frames, so
        // the search doesn't wait for blur data.
        EXPECT_NE(it.frames_until([&] { return !it.wide.path.empty(); }, 5), 0u);
        EXPECT_NEAR(it.finish(), 220, 2);
    });
}

/// The frames under way still have the windows of before.
TEST_F(FocusFilter, ATapWithItsOwnWindowsIsSearchedForOnce) {
    with_station([](AFStation& it) {
        keep_sharp(it, 100);
        it.filter->PDAFEnable(0, true);
        it.write(AF_PROPERTY_KEEP_CONTINUOUS, 1);
        // The side of the window is also the subject's place in the rounds that begin amid another
        // search. The first tap comes at rest, the second interrupts a search and the third is put
        // off until that one's end.
        for (const u16 side : {128, 64, 32}) {
            if (side != 128) { // amid another search
                it.wide.scene.Place({float(side)});
                ASSERT_NE(it.frames_to_start(), 0u);
                it.pass(5);
            }
            it.write(AF_PROPERTY_DEFER_ONE_SHOT, side == 32); // it waits for that one's end
            it.filter->OneShot(0, true);
            // The new window size reaches the filter one frame behind the tap, as in a real
            // stream, where earlier frames are still under way. This jump in the scores may not
            // count as a change of the scene afterwards.
            it.pass();
            it.wide.scene.Header().afWindowSize[0] = {side, side};
            EXPECT_NE(it.finish(), -1);
            EXPECT_EQ(it.frames_to_start(40), 0u) << side;
        }
    });
}

TEST_F(FocusFilter, PhaseResultsAbortASearchDriveTheLensAndCompleteALock) {
    with_station([](AFStation& it) {
        it.wide.expect_phase(Status::NO_DATA);
        it.filter->ContinuousFocusEnable(0, true, AF_CONTINUOUS_AUTOMATIC);
        it.filter->FocusHint(0);
        // The search is stopped at a known place, so that the path from 96 can be foretold.
        ASSERT_NE(it.frames_until([&] { return it.wide.lens() == 96; }), 0u);
        it.wide.path.clear();
        const sAFFocusNow lock = {.focusPixelsEnable = 1, .lock = 1, .time = 5000, .id = 7};
        it.filter->FocusNow(0, lock);
        CPDAFResult& phase = it.wide.expect_phase(Status::TRACKING, 200);
        // The 32 in the region is reported to the host as a face, and the four numbers of its
        // rectangle come back unchanged.
        phase.inFocusRoi = {32, 0, {100, 200, 300, 400}, {}, {}};
        phase.validPercent = 100;
        it.pass(8);
        // From 96 to 200 there are 104 codes. The first three moves each take half of what is
        // left: 52 to 148, 26 to 174 and 13 to 187. The fourth goes 10 of the remaining 13, and
        // the last one arrives.
        EXPECT_THAT(it.wide.path, ElementsAre(148, 174, 187, 197, 200));
        EXPECT_THAT(it.wide.result.focusRect, ElementsAre(100, 200, 300, 400));
        EXPECT_EQ(it.wide.host().regionType, AF_ROI_FACE);
        // The lens has arrived, but phase detection is still tracking. The lock is reported only
        // when the status is LOCKED, the focus is stable and the result names the same request.
        EXPECT_NE(it.wide.host().focusNowRequest, 7u);

        phase.status = Status::LOCKED;
        phase.focusStable = 1;
        phase.focusNow = lock;
        phase.focusPos = 201;
        phase.debug[0] = 9;
        it.pass();
        EXPECT_EQ(it.wide.host().focusNowRequest, 7u);
        EXPECT_EQ(it.wide.host().pdafDefocus, -4);
        EXPECT_EQ(it.wide.block().bytes(CISP_META_DATA_FOCUS_PIXELS)[72], std::byte{9});
    });
}

TEST_F(FocusFilter, PhaseResultsThatEndASearchLeaveASharpLensWhereItIs) {
    with_station([](AFStation& it) {
        // Contrast 0 leaves the search nothing to find, so it is certain to be under way still
        // when the phase result ends it.
        it.wide.scene.Place({0, 0});
        for (const u8 mode : {AF_CONTINUOUS_ONE_SHOT, AF_CONTINUOUS_PEAK_TRACKING}) {
            it.wide.expect_phase(Status::NO_DATA);
            it.filter->ContinuousFocusEnable(0, true, mode);
            it.filter->FocusHint(0);
            it.wide.path.clear();
            sAFMetaData before;
            // Besides watching for the second move, this keeps the lens data of the frame before
            // it, which is needed below.
            const auto arrives = [&] {
                const bool there = it.wide.path.size() == 2;
                if (!there) before = it.wide.meta.af;
                return there;
            };
            ASSERT_NE(it.frames_until(arrives), 0u);
            const u16 lens = it.wide.lens();
            CPDAFResult& phase = it.wide.expect_phase(Status::TRACKING, lens);
            // Phase detection says that the lens is right where it is. It is judged by the place
            // where the lens has been sent, not by the older one that the frame still describes,
            // so no third move may come.
            phase.focusPosGoal = lens;
            phase.rateFactor = 10;
            it.wide.meta.af = before; // the next frame was described before the lens was sent
            it.pass();
            it.wide.meta.af.lensPosition = it.wide.meta.af.targetPosition = lens;
            it.pass(5);
            EXPECT_THAT(it.wide.path, testing::SizeIs(2)) << +mode;
        }
    });
}

TEST_F(FocusFilter, TargetsMeasuredWhileTheLensMovesDontCount) {
    with_station([](AFStation& it) {
        it.filter->ContinuousFocusEnable(0, true, AF_CONTINUOUS_AUTOMATIC);
        it.filter->FocusNow(0, {.focusPixelsEnable = 1, .id = 7});
        CPDAFResult& phase = it.wide.expect_phase(Status::TRACKING, 20);
        // A curve that is 1 throughout goes the whole way at once, so each target that counts
        // shows up in the path as it is.
        std::ranges::fill(phase.outputCurve, PDAF::CurvePoint{0, 1});
        it.pass();
        phase.target = 75;
        // The target 75 comes while a lens update is pending. It was measured on the way and is
        // dropped, so the path holds 20 alone.
        it.wide.meta.af.updatePending = 1;
        it.pass();
        phase.target = 20;
        phase.rateFactor = 10;
        it.wide.meta.af.updatePending = 0;
        it.pass(5);
        EXPECT_THAT(it.wide.path, ElementsAre(20));

        // That the smoothing is to begin anew counts also while the lens moves.
        std::ranges::fill(phase.outputCurve, PDAF::CurvePoint{0, 0.5f});
        // Now the curve is 0.5, which would go half of the way at a time. The rate factor 0 keeps
        // the lens still, while the target 100 may already have entered the smoothing.
        phase.target = 100;
        phase.rateFactor = 0;
        it.pass();
        // A negative rate factor starts the smoothing anew, even in a frame whose target doesn't
        // count. That 60 is then reached in one move shows that neither 20 nor 100 was mixed into
        // it.
        phase.rateFactor = -1;
        it.wide.meta.af.updatePending = 1;
        it.pass();
        phase.target = 60;
        phase.rateFactor = 1;
        it.wide.meta.af.updatePending = 0;
        it.pass(5);
        EXPECT_THAT(it.wide.path, ElementsAre(20, 60));
    });
}

TEST_F(FocusFilter, PhaseDetectionWithoutAnAnswerPutsTheHintOffOrNamesThePositions) {
    with_station([](AFStation& it) {
        it.write(0x739, 1);
        keep_sharp(it, 100);
        CPDAFResult& phase = it.wide.expect_phase(Status::NO_DATA);
        phase.muteFocusHint = 1;
        it.wide.scene.Place({200});
        // The mute puts the search off but doesn't forbid it: with a changed scene it starts
        // behind 27 frames.
        EXPECT_EQ(it.frames_to_start(), 1u + 12 + 14);
        it.finish();

        it.wide.path.clear();
        it.wide.scene.Place({150});
        // Phase detection names the positions 180 and 120, on either side of the subject at 150.
        // The search enters at 190, beyond the first one, and goes on through 180.
        phase.searchPositions[0] = 180;
        phase.searchPositions[1] = 120;
        phase.searchPosCount = 2;
        it.pass();
        EXPECT_EQ(it.wide.host().activity, AF_ACTIVITY_GUIDED_BY_PDAF);
        // The positions were valid for that one frame. Taking them back doesn't disturb the search
        // that they have started.
        phase.searchPosCount = 0;
        EXPECT_NEAR(it.finish(), 150, 1);
        EXPECT_THAT(std::vector(it.wide.path.begin(), it.wide.path.begin() + 2),
                    ElementsAre(190, 180));

        it.wide.scene.Place({40});
        // The positions named before are used up. If they still held, the lens could not come near
        // 40.
        it.filter->OneShot(0, true);
        EXPECT_NEAR(it.finish(), 40, 2) << "the host's search has the whole range";
    });
}

TEST_F(FocusFilter, ASingleSearchKeepsToTheRangeThatTheHostHasSetLast) {
    with_station([](AFStation& it) {
        it.write(0x0742, 1);
        keep_sharp(it, 150);
        it.wide.scene.Place({30});
        // The property is written once more before each search. At 0 the search reaches the
        // subject at 30, at 1 it gets no nearer than 86, although the subject is the same.
        for (const auto& [range, found] : {std::pair{0u, 30}, {1u, 86}}) {
            it.write(0x0742, range);
            it.filter->OneShot(0, true);
            EXPECT_NEAR(it.finish(), found, 2) << range;
        }
    });
}

/// Between two streams its lens is parked.
void restart_tele(AFStation& it) {
    it.filter->ChannelStop(1);
    it.filter->ChannelStart(1);
    // Prediction is asked for again behind the restart. The empty lens data puts the lens at 0,
    // and the sensitivity has to be set again, since 0 stands for a lens without calibration.
    it.filter->PeakPredictEnable(1, true, true);
    it.tele.meta.af = {};
    it.tele.meta.af.apsSensitivity = 0.5f;
    it.tele.path.clear();
}

TEST_F(FocusFilter, ASlaveFollowsItsMasterAndThenSearchesNearIt) {
    with_station([](AFStation& it) {
        // The slave is expected at 10 and may search between 0 and 70, and its subject at 40 lies
        // within that.
        make_pair(it, {10, 70, 0});
        it.tele.scene.Place({40});
        it.filter->OneShot(0, true);
        it.finish();
        // When the master is done, the slave has only followed to 10. Its own search starts
        // afterwards.
        EXPECT_THAT(it.tele.path, ElementsAre(10));
        const auto runs = [&] { return it.tele.result.focusRunning != 0; };
        ASSERT_NE(it.frames_until(runs), 0u);
        EXPECT_NE(it.frames_until(std::not_fn(runs)), 0u) << "it would never skip a frame";
        // The path shows both parts: the move to 10 behind its master, then a search in steps of
        // 16 from 0 up to 80, the first step beyond the upper end of 70, and last the jump to the
        // peak at 40.
        EXPECT_THAT(it.tele.path, ElementsAre(10, 0, 16, 32, 48, 64, 80, 40));
        it.pass(1);
        EXPECT_EQ(it.tele.host().reportedPosition, 40);
        u32 distance = 0;
        it.filter->FocusSlaveDistGet(1, &distance);
        EXPECT_EQ(distance, 77u);
        u8 own[256];
        sAFSearchPos list = {own, 0};
        it.filter->SearchPositionGet(1, &list);
        // The short list was lent for the one search. Behind it the host reads the slave's own 9
        // positions again.
        EXPECT_EQ(list.count, 9);

        // With both limits equal there is no range to place the slave in. It neither follows nor
        // searches, so its path keeps the 8 entries from before, and the master isn't held up by
        // it.
        it.tele.meta.focusSync.upperLimit = it.tele.meta.focusSync.lowerLimit;
        it.filter->OneShot(0, true);
        it.pass(30);
        EXPECT_THAT(it.tele.path, testing::SizeIs(8));
        EXPECT_FALSE(it.wide.result.anyChannelBusy);

        // Now the slave is told to search by itself with nothing to find. It may not go back to
        // 10, the place learned from its master earlier.
        it.filter->FocusModeSet(1, 1, true);
        it.tele.scene.Place({0, 0});
        it.filter->OneShot(1, true);
        it.pass(20);
        EXPECT_EQ(it.tele.lens(), 42) << "not at what its master had found";
    });
}

TEST_F(FocusFilter, ASlaveSearchesBehindABracketNotWithinIt) {
    with_station([](AFStation& it) {
        make_pair(it, {10, 70, 0});
        it.filter->OneShot(0, true);
        ASSERT_NE(it.frames_until([&] { return it.tele.lens() == 10; }), 0u);
        // The bracket is asked for when the slave has followed but not yet searched. The call is
        // answered without that search, which then waits.
        BracketCaller both(it, true);
        it.finish();
        ASSERT_EQ(both.answer, 0);
        it.pass(20);
        EXPECT_THAT(it.tele.path, ElementsAre(10));
        // Counting the bracket as taken releases the slave. Its subject stands at 128, beyond the
        // range of 0 to 70, so the search ends near the upper end, which is at most 64 away from
        // the subject.
        ++it.wide.meta.ae.bracketsTaken;
        it.pass(20);
        EXPECT_NEAR(it.tele.lens(), 128, 64);
        EXPECT_THAT(it.tele.path, testing::SizeIs(testing::Gt(5)));
    });
}

TEST_F(FocusFilter, ASlaveSearchesWhenPhaseDetectionHasSettledItsMaster) {
    with_station([](AFStation& it) {
        make_pair(it, {10, 70, 0});
        it.tele.scene.Place({40});
        it.filter->ContinuousFocusEnable(0, true, AF_CONTINUOUS_ONE_SHOT);
        CPDAFResult& phase = it.wide.expect_phase(Status::TRACKING, 100);
        phase.focusPosGoal = 100;
        // While the master isn't stable, its slave has no reason to search. The first stable
        // result stands for the end of a master's search and starts the slave's.
        it.pass(10);
        phase.focusStable = 1;
        it.pass(20);
        EXPECT_EQ(it.tele.lens(), 40);
        // Three codes are too little for the slave to begin again. A target of 200, further down,
        // sends it back to its expected place at 10.
        phase.target = 103;
        it.pass(10);
        EXPECT_EQ(it.tele.lens(), 40) << "its master hardly moves";
        // The restart parks the slave's lens while the master stays where it is. The slave has to
        // get back to 40 without any news from its master.
        restart_tele(it);
        it.pass(20);
        EXPECT_EQ(it.tele.lens(), 40) << "its master hasn't moved since it was parked";
        phase.target = 200;
        it.pass(10);
        EXPECT_EQ(it.tele.lens(), 10);
    });
}

TEST_F(FocusFilter, ASlaveStaysSharpBesideAFrontCameraThatStreams) {
    run([] {
        std::optional<AFCamera> front; // the filter uses its pipes to the end
        const auto station = std::make_unique<AFStation>(3);
        AFStation& it = *station;
        front.emplace(*it.filter, 2);
        make_pair(it, {10, 70, 0});
        it.tele.scene.Place({40});
        it.filter->ContinuousFocusEnable(0, true, AF_CONTINUOUS_ONE_SHOT);
        CPDAFResult& phase = it.wide.expect_phase(Status::TRACKING, 100);
        phase.focusPosGoal = 100;
        it.pass(10);
        // The focus becomes unstable and stable again in each round with the same target. The
        // first time the slave searches and moves; the second time the path has to stay empty,
        // although a front camera has given a frame in between.
        for (const bool first : {true, false}) {
            phase.focusStable = 0;
            it.pass();
            phase.focusStable = 1;
            it.tele.path.clear();
            it.pass(20);
            EXPECT_EQ(it.tele.path.empty(), !first);
            EXPECT_EQ(it.tele.lens(), 40);
            front->frame();
        }
    });
}

TEST_F(FocusFilter, ASharpPreviewStaysWhateverAFrontCameraIsToDo) {
    run([] {
        std::optional<AFCamera> front; // the filter uses its pipes to the end
        const auto station = std::make_unique<AFStation>(3);
        AFStation& it = *station;
        front.emplace(*it.filter, 2);
        // Gives each camera a frame per step, the rear one by the station and the front one by
        // itself.
        const auto pass = [&](int frames) {
            for (; frames != 0; --frames)
                it.pass(), front->frame();
        };
        keep_sharp(it, 100);
        it.write(AF_PROPERTY_MULTI_CAMERA, 1);
        pass(60);
        // Neither a change before the front camera nor a request to it concerns the rear one: its
        // path stays empty and its last request is still number 1.
        front->scene.Place({200});
        pass(60);
        it.filter->FocusNow(2, {.id = 9});
        pass(60);
        EXPECT_THAT(it.wide.path, testing::IsEmpty());
        EXPECT_EQ(it.wide.host().focusNowRequest, 1u);

        it.filter->FocusHint(2);
        EXPECT_NE(it.frames_to_start(), 0u) << "only a hint is for the rear, too";
        it.finish();
        it.wide.path.clear();

        // In the last part the tele camera leads, and only the master is to search. An order to
        // the front camera is therefore carried out neither by that camera nor by the wide one.
        it.both = true; // and the tele camera leads
        it.wide.meta.masterCam = 0;
        it.filter->FocusMultiCamBehaviorSet(0, CAF_FOCUS_MULTICAM_MASTER_ONLY);
        it.filter->OneShot(2, true);
        pass(60);
        EXPECT_FALSE(front->busy());
        EXPECT_THAT(it.wide.path, testing::IsEmpty());
    });
}

TEST_F(FocusFilter, ASlaveGetsItsOwnPositionsBackHoweverItsSearchEnds) {
    // Two ways to cut the slave's search off: phase detection takes over, or the slave becomes the
    // master.
    const std::function<void(AFStation&)> ends[] = {
        [](AFStation& it) { it.tele.phase->status = Status::TRACKING; },
        [](AFStation& it) { it.tele.meta.masterCam = it.tele.meta.masterCamPreview = 1; }};
    with_station([&](AFStation& it) {
        make_pair(it, {10, 70, 0});
        it.filter->ContinuousFocusEnable(1, true, AF_CONTINUOUS_ONE_SHOT);
        for (const auto& end : ends) {
            it.tele.phase->status = Status::NO_DATA;
            it.pass(2);
            EXPECT_FALSE(it.tele.busy());
            it.filter->OneShot(0, true);
            it.finish();
            // At 32 the slave is amid its narrowed search, with the short list in use. Whatever
            // ends that search must put the 9 positions back.
            ASSERT_NE(it.frames_until([&] { return it.tele.lens() == 32; }), 0u);
            end(it);
            it.pass(2);
            u8 own[256];
            sAFSearchPos list = {own, 0};
            it.filter->SearchPositionGet(1, &list);
            EXPECT_EQ(list.count, 9) << &end - ends;
        }
        // The second ending has made the tele camera the master, so its region is reported to the
        // host now.
        it.tele.expect_phase(Status::TRACKING).inFocusRoi.roiType = 32;
        it.pass();
        EXPECT_EQ(it.tele.host().regionType, AF_ROI_FACE) << "now it leads";
    });
}

TEST_F(FocusFilter, PositionsThatTheHostSetsAsASlavesSearchBeginsAreKept) {
    with_station([](AFStation& it) {
        make_pair(it, {10, 70, 0});
        it.filter->OneShot(0, true);
        it.finish(); // with the frame in which its partner's begins
        u8 table[256] = {50, 60, 70};
        sAFSearchPos list = {table, 3};
        // The master is done and the slave's search hasn't begun, so the host's list is accepted.
        // The slave must lend its short list and return this one, with 3 positions and not the 9
        // of before.
        ASSERT_EQ(it.filter->SearchPositionSet(1, &list, true), 0);
        it.pass(30);
        EXPECT_FALSE(it.tele.busy());
        it.filter->SearchPositionGet(1, &list);
        EXPECT_EQ(list.count, 3);
    });
}

TEST_F(FocusFilter, ASlaveWhoseSearchAStopCutsOffFollowsAgain) {
    with_station([](AFStation& it) {
        make_pair(it, {10, 70, 0});
        it.filter->OneShot(0, true);
        it.finish();
        ASSERT_NE(it.frames_until([&] { return it.tele.lens() == 32; }), 0u);
        // The stream ends while the slave is at 32. If the state of its search survived, the next
        // order to the master would make it go on searching; instead it follows to 10 as at the
        // first time.
        restart_tele(it);
        it.filter->OneShot(0, true);
        it.finish();
        EXPECT_THAT(it.tele.path, ElementsAre(10));
    });
}

/// Its master searches for it, but not if that is sharp already.
TEST_F(FocusFilter, APreviewedSlaveThatBeginsHasItsMasterSearchOnlyIfThatBeginsToo) {
    run([] {
        for (const bool together : {false, true}) {
            SCOPED_TRACE(together);
            const auto station = std::make_unique<AFStation>();
            AFStation& it = *station;
            keep_sharp(it, 100);
            it.tele.scene.Place({100});
            make_pair(it, {100, 120, 80});
            it.filter->ContinuousFocusEnable(1, true, AF_CONTINUOUS_ONE_SHOT);
            // Only the preview changes sides. The wide camera stays the master, so the previewed
            // tele camera is a slave whose focus depends on the other.
            std::swap(it.tele.meta.masterCamPreview, it.wide.meta.masterCamPreview);
            it.pass(100);
            // If both streams begin anew, the master has lost its place and has to search. If only
            // the slave does, the master is still sharp, and the slave goes by its position
            // instead.
            if (together) {
                it.filter->ChannelStop(0);
                it.filter->ChannelStart(0);
                it.wide.meta.af = {};
                it.wide.meta.af.apsSensitivity = 0.5f;
            }
            restart_tele(it);
            it.wide.path.clear();
            it.pass(100);
            EXPECT_EQ(it.wide.path.empty(), !together);
            EXPECT_NEAR(it.wide.lens(), 100, 2);
            EXPECT_NEAR(it.tele.lens(), 100, 2);
        }
    });
}

TEST_F(FocusFilter, ASlaveIsWhereTheHostHasSentItsMaster) {
    with_station([](AFStation& it) {
        make_pair(it, {10, 70, 0});
        it.filter->ManualPositionSet(0, 5, 200, true);
        it.pass(1);
        // 1000 + 2 * 150 is 1300, which stands for code 150. The slave goes there and doesn't
        // search, because the host has placed its master and not asked for focus.
        it.tele.meta.focusSync.position[0] = 1000 + 2 * 150; // its master has arrived
        it.pass(10);
        EXPECT_EQ(it.tele.lens(), 150);
        restart_tele(it);
        it.pass(10);
        EXPECT_EQ(it.tele.lens(), 150);

        // Both lenses get an order of their own. The slave's counts more than following its
        // master, so it ends at 33.
        it.filter->ManualPositionSet(0, 5, 180, true);
        it.filter->ManualPositionSet(1, 5, 33, true);
        it.pass(10);
        EXPECT_EQ(it.tele.lens(), 33) << "the host has sent it elsewhere";

        // Now the wide camera could follow as well, having a closed loop and the same sync data.
        // When the roles change, it stays at the 100 that the host gave it and doesn't go to the
        // synced 150.
        it.lenses.SetApsRunMode(0, LC_APS_MODE_CLOSED_LOOP);
        it.wide.meta.focusSync = it.tele.meta.focusSync;
        it.filter->ManualPositionSet(0, 5, 100, true);
        it.pass(2);
        std::swap(it.tele.meta.masterCam, it.wide.meta.masterCam);
        it.pass(10);
        EXPECT_EQ(it.wide.lens(), 100) << "it has asked for itself";
    });
}

TEST_F(FocusFilter, ASlaveThatIsToLeadWhileItFollowsKeepsItselfSharp) {
    with_station([](AFStation& it) {
        make_pair(it, {10, 70, 0});
        it.write(AF_PROPERTY_FIRMWARE_HINT, 1);
        it.filter->ContinuousFocusEnable(1, true, AF_CONTINUOUS_ONE_SHOT);
        it.tele.scene.Place({40});
        it.pass(60);
        it.filter->OneShot(0, true);
        // The roles change right when the slave has followed to 10, before the search that would
        // take it to 40. As nobody leads it now, it has to come back to its subject by itself.
        ASSERT_NE(it.frames_until([&] { return it.tele.lens() == 10; }), 0u);
        std::swap(it.tele.meta.masterCam, it.wide.meta.masterCam);
        std::swap(it.tele.meta.masterCamPreview, it.wide.meta.masterCamPreview);
        it.pass(100);
        EXPECT_FALSE(it.tele.busy());
        EXPECT_NEAR(it.tele.lens(), 40, 2);
        // Another change of the scene makes sure that the new master isn't stuck in its former
        // role.
        it.tele.scene.Place({200});
        EXPECT_NE(it.frames_until([&] { return it.tele.lens() == 200; }), 0u);
    });
}

TEST_F(FocusFilter, ASlaveThatIsToLeadLeavesItsFocusToPhaseDetection) {
    // The subject at 14 is close to the place at 10 where the slave follows, so that phase
    // detection could finish the way with a small move. `rest` says how many frames pass between
    // arrival and the change of roles.
    const auto take_lead = [](AFStation& it, bool finds, unsigned rest) {
        make_pair(it, {10, 70, 0});
        it.write(AF_PROPERTY_FIRMWARE_HINT, 1);
        it.filter->ContinuousFocusEnable(1, true, AF_CONTINUOUS_ONE_SHOT);
        it.tele.scene.Place({14});
        it.pass(60);
        it.filter->OneShot(0, true);
        ASSERT_NE(it.frames_until([&] { return it.tele.lens() == 10; }), 0u);
        it.pass(rest);
        std::swap(it.tele.meta.masterCam, it.wide.meta.masterCam);
        std::swap(it.tele.meta.masterCamPreview, it.wide.meta.masterCamPreview);
        it.tele.path.clear();
        it.pass(); // it has rested until now
        // This result is from before the rest: it still says 200, with a rate factor of -1 and
        // marked as marginal. It may neither move the lens nor count as an answer.
        CPDAFResult& old = it.tele.expect_phase(Status::TRACKING, 200);
        old.rateFactor = -1;
        old.marginal = 1;
        it.pass();
        it.tele.expect_phase(finds ? Status::TRACKING : Status::NO_DATA, 14).focusStable = finds;
        it.pass(100);
        if (finds) {
            // If phase detection finds the subject, the lens goes from 10 to 14 directly. Any
            // position outside of this range would mean that a sweep had begun.
            EXPECT_THAT(it.tele.path,
                        testing::Each(testing::AllOf(testing::Ge(10), testing::Le(14))));
        }
        EXPECT_NEAR(it.tele.lens(), 14, finds ? 0 : 2);
        EXPECT_NE(it.tele.result.lensMode, AF_ACTIVITY_FOLLOW) << "which it takes for a search";
    };
    run([&] {
        for (const bool finds : {true, false})
            for (const unsigned rest : {0, 3}) // behind its arrival
                take_lead(*std::make_unique<AFStation>(), finds, rest);
    });
}

TEST_F(FocusFilter, WhatPhaseDetectionFoundBeforeItRestedAnswersNoHint) {
    with_station([](AFStation& it) {
        for (const u8 mode : {AF_CONTINUOUS_ONE_SHOT, AF_CONTINUOUS_PEAK_TRACKING})
            for (const int searched : {0, 3}) {
                SCOPED_TRACE(testing::Message() << "mode " << +mode << " after " << searched);
                const float subject = searched != 0 ? 200 : 60;
                it.filter->ContinuousFocusEnable(0, true, mode);
                it.wide.scene.Place({subject});
                it.filter->FocusHint(0);
                it.pass(searched);
                // A tracking result with a rate factor of -1 tells where the lens was once led to,
                // not what is seen now. Behind a frame of it there is NO_DATA, so contrast has to
                // answer the hint, and the lens may not stay at 100.
                CPDAFResult& old = it.wide.expect_phase(Status::TRACKING, 100);
                old.focusPosGoal = 100;
                old.rateFactor = -1;
                it.pass();
                it.wide.expect_phase(Status::NO_DATA);
                it.pass(60);
                EXPECT_NEAR(it.wide.lens(), subject, 2);
            }
    });
}

TEST_F(FocusFilter, ASearchThatWaitsWhileTheLeadChangesIsTheNewLeads) {
    with_station([](AFStation& it) {
        make_pair(it, {190, 220, 170});
        for (const std::size_t ch : {0, 1})
            it.filter->ContinuousFocusEnable(ch, true, AF_CONTINUOUS_ONE_SHOT);
        const auto swap_roles = [&] {
            std::swap(it.tele.meta.masterCam, it.wide.meta.masterCam);
            std::swap(it.tele.meta.masterCamPreview, it.wide.meta.masterCamPreview);
        };
        it.tele.scene.Place({60});
        // The first hint starts a search and the second has to wait for its end. The roles change
        // in between, so the search that waits belongs to the tele camera now and finds 60.
        it.filter->FocusHint(0);
        it.pass(3);
        it.filter->FocusHint(0);
        it.pass();
        swap_roles();
        it.pass(100);
        EXPECT_NEAR(it.tele.lens(), 60, 2);
        // When the wide camera leads again, the waiting search is done with. It may not be run
        // once more there.
        swap_roles();
        it.wide.path.clear();
        it.pass(100);
        EXPECT_THAT(it.wide.path, testing::IsEmpty());
    });
}

TEST_F(FocusFilter, ACameraThatHasTakenTheLeadAloneObeysTheFirstTapForBoth) {
    with_station([](AFStation& it) {
        make_pair(it, {10, 70, 0});
        // While the cameras aren't treated as a pair, the lead goes from one to the other. When
        // they are a pair again, the tap on camera 1 has to find it as the master and not as a
        // slave with a range of 0 to 70, where 200 is out of reach.
        it.write(AF_PROPERTY_MULTI_CAMERA, 0);
        it.pass(2);
        std::swap(it.tele.meta.masterCam, it.wide.meta.masterCam);
        it.pass(2);
        it.write(AF_PROPERTY_MULTI_CAMERA, 1);
        it.tele.scene.Place({200});
        it.filter->OneShot(1, true);
        it.pass(20);
        EXPECT_NEAR(it.tele.lens(), 200, 2);
    });
}

TEST_F(FocusFilter, ALensPositionThatMeetsAHeldLensIsReachedBehindThat) {
    run([] {
        // With 0 frames in between, the hold comes before the order was sent: the camera counts as
        // busy and hasn't reported the tag. With 1 or 2 the lens has its order already, and the
        // hold comes too late to stop it.
        for (const unsigned before : {0, 1, 2}) { // then it has been sent
            SCOPED_TRACE(before);
            const auto station = std::make_unique<AFStation>();
            AFStation& it = *station;
            it.pass();
            it.filter->ManualPositionSet(0, 0x1234, 77, true);
            it.pass(before);
            it.filter->UpdateSuspend(0, true);
            it.pass(5);
            EXPECT_EQ(it.wide.result.focusTargetIndex == 0x1234, before != 0);
            EXPECT_EQ(it.wide.busy(), before == 0);
            it.filter->UpdateResume(0, true);
            // In each case the lens is at 77 once it is released, and the tag is reported.
            EXPECT_EQ(it.finish(), 77);
            EXPECT_EQ(it.wide.result.focusTargetIndex, 0x1234u);
        }
    });
}

TEST_F(FocusFilter, AFlashUnderAHeldLensDoesntMoveItAfterwards) {
    with_station([](AFStation& it) {
        it.filter->ManualPositionSet(0, 5, 200, true);
        it.finish();
        it.filter->UpdateSuspend(0, true);
        // The flash's search can't move a held lens, but the flash must not wait for it for ever,
        // so the end is reported nevertheless.
        it.wide.meta.flash.active = it.wide.meta.af.flashFocusCanStart = 1;
        EXPECT_NE(it.frames_until([&] { return it.wide.result.flashFocusDone != 0; }), 0u);
        it.wide.meta.flash.active = 0;
        it.pass(2);
        // Releasing the lens doesn't catch up on the flash's search; it would move the lens away
        // from the host's 200 to the scene's subject.
        it.filter->UpdateResume(0, true);
        it.pass(20);
        EXPECT_EQ(it.wide.lens(), 200);
    });
}

TEST_F(FocusFilter, WhatChangesWithoutContinuousFocusIsSharpOnceThatIsOnAgain) {
    run([] {
        enum Previewed { leader, follower, obedient }; // who never had continuous focus of its own
        for (const Previewed previewed : {leader, follower, obedient})
            for (const bool moved : {false, true})
                for (const float subject : {100, 200}) {
                    SCOPED_TRACE(testing::Message()
                                 << previewed << ", " << moved << ", " << subject);
                    const auto station = std::make_unique<AFStation>();
                    AFStation& it = *station;
                    const auto place = [&](float there) {
                        it.wide.scene.Place({there}), it.tele.scene.Place({there});
                    };
                    keep_sharp(it, 100);
                    if (previewed != leader) {
                        // The slave's expected place is the subject itself with 20 codes to either
                        // side, so following and searching agree. With subjects of 100 and 200,
                        // the range never falls beyond the ends.
                        make_pair(it, {int(subject), int(subject) + 20, int(subject) - 20});
                        it.filter->ContinuousFocusEnable(1, previewed == follower,
                                                         AF_CONTINUOUS_ONE_SHOT);
                        std::swap(it.tele.meta.masterCamPreview, it.wide.meta.masterCamPreview);
                        place(100);
                        it.pass(60);
                    }
                    // Both orders end continuous focus and leave the picture sharp: 102 is within
                    // the 2 codes that count as sharp around 100.
                    moved ? it.filter->ManualPositionSet(0, 5, 102, true)
                          : it.filter->OneShot(0, true);
                    it.finish();
                    it.pass(previewed == leader ? 20 : 60);
                    // The subject changes while nobody watches for changes. The filter must still
                    // know, when continuous focus is switched on, whether the picture is the one
                    // it was sharp for.
                    place(subject);
                    it.pass(60);
                    it.wide.path.clear();
                    it.filter->ContinuousFocusEnable(0, true, AF_CONTINUOUS_ONE_SHOT);
                    it.pass(60);
                    EXPECT_NEAR(it.wide.lens(), subject, 2);
                    // The path was emptied just before switching on, so it stays empty exactly if
                    // the subject is still at 100. A search for a picture that is sharp already
                    // would be seen here.
                    EXPECT_EQ(it.wide.path.empty(), subject == 100);
                }
    });
}

TEST_F(FocusFilter, ASlaveObeysTheHostBeforeItsMaster) {
    with_station([](AFStation& it) {
        make_pair(it, {10, 70, 0});
        it.tele.scene.Place({200});
        it.pass();
        // The slave has no frames while its master searches, so an order to follow is waiting for
        // it. When its frames return, the host's own position for it comes first: it ends at 77
        // and not at 10.
        it.both = false;
        it.filter->OneShot(0, true);
        it.finish();
        it.both = true;
        it.filter->ManualPositionSet(1, 5, 77, true);
        it.pass(12);
        EXPECT_EQ(it.tele.lens(), 77);
        // The subjects at 200 and 150 lie outside of the slave's range of 0 to 70. It can reach
        // them only by a search of its own over the full range.
        it.filter->OneShot(1, true);
        it.pass(20);
        EXPECT_NEAR(it.tele.lens(), 200, 2);
        it.tele.scene.Place({150});
        it.filter->PeakTrackingStart(1, 0, 3, true);
        it.pass(60);
        EXPECT_NEAR(it.tele.lens(), 150, 2);

        // Continuous focus is on for a single frame. A later search on behalf of the master must
        // not bring it back.
        it.filter->ContinuousFocusEnable(1, true, AF_CONTINUOUS_ONE_SHOT);
        it.pass();
        it.filter->ContinuousFocusEnable(1, false, 0);
        it.filter->OneShot(0, true);
        it.pass(40);
        EXPECT_EQ(it.read(0x701, 1), 0u);

        // Also amid a search for its master.
        it.tele.scene.Place({200});
        it.filter->OneShot(0, true);
        it.finish();
        ASSERT_NE(it.frames_until([&] { return it.tele.lens() == 32; }), 0u);
        it.filter->OneShot(1, true);
        it.pass(20);
        EXPECT_NEAR(it.tele.lens(), 200, 2);
        it.tele.scene.Place({150});

        // And of a lens that doesn't know where it is.
        it.lenses.SetApsRunMode(1, LC_APS_MODE_OFF);
        it.filter->OneShot(0, true);
        it.finish();
        ASSERT_NE(it.frames_until([&] { return it.tele.busy(); }), 0u);
        it.filter->PeakTrackingStart(1, 0, 3, true);
        it.pass(60);
        EXPECT_NEAR(it.tele.lens(), 150, 2);
        EXPECT_FALSE(it.tele.busy());
    });
}

TEST_F(FocusFilter, ATapOnASlaveDoesntWaitForItsContinuousFocus) {
    with_station([](AFStation& it) {
        make_pair(it, {10, 70, 0});
        // The third argument is the channel: the two switches hold for the slave alone. They would
        // put a tap off until the end of a search, but the slave waits for its master here, and
        // such a wait need not end.
        for (const u32 property : {AF_PROPERTY_DEFER_ONE_SHOT, AF_PROPERTY_KEEP_CONTINUOUS})
            it.write(property, 1, 1);
        it.filter->ContinuousFocusEnable(1, true, AF_CONTINUOUS_ONE_SHOT);
        it.tele.scene.Place({200});
        it.pass(2);
        it.filter->OneShot(1, true);
        it.pass(20);
        EXPECT_NEAR(it.tele.lens(), 200, 2);
    });
}

TEST_F(FocusFilter, APreviewedSlaveHasItsMasterSearchWhenTheSceneChanges) {
    with_station([](AFStation& it) {
        keep_sharp(it, 100);
        make_pair(it, {200, 220, 180});
        it.filter->ContinuousFocusEnable(1, true, AF_CONTINUOUS_ONE_SHOT);
        // The wide camera stays the master and the tele camera gets the preview, so a change in
        // the picture has to be acted on by a camera that isn't previewed.
        std::swap(it.tele.meta.masterCamPreview, it.wide.meta.masterCamPreview);
        it.tele.scene.Place({100});
        it.pass(100);
        EXPECT_FALSE(it.wide.busy() || it.tele.busy());
        it.wide.scene.Place({200});
        it.tele.scene.Place({200});
        // frames_to_start looks at the wide camera. The slave has seen the change, and its master
        // searches for both, exactly once.
        ASSERT_NE(it.frames_to_start(), 0u);
        EXPECT_NEAR(it.finish(), 200, 2);
        it.pass(20);
        EXPECT_NEAR(it.tele.lens(), 200, 2);
        EXPECT_EQ(it.frames_to_start(), 0u) << "once is enough";

        // The request goes to the slave's channel, and again it is the master that searches, once.
        it.filter->FocusNow(1, {.id = 2});
        ASSERT_NE(it.frames_to_start(), 0u);
        it.finish();
        it.pass(20);
        EXPECT_EQ(it.frames_to_start(), 0u) << "and for a request of the host's";

        CPDAFResult& phase = it.wide.expect_phase(Status::TRACKING, 200);
        phase.focusPosGoal = 200;
        it.tele.scene.Place({100});
        // For these 100 frames phase detection leads the wide camera, while the tele picture
        // changes. When it then has no data any more, what was noticed meanwhile may not cause a
        // search.
        it.pass(100);
        phase.status = Status::NO_DATA;
        it.wide.path.clear();
        it.pass(10);
        EXPECT_THAT(it.wide.path, testing::IsEmpty()) << "phase detection has led it";
    });
}

TEST_F(FocusFilter, AFlashWaitsForNoSlaveThatWaitsItselfAndGivesContinuousFocusBackIfCutOff) {
    with_station([](AFStation& it) {
        keep_sharp(it, 100);
        make_pair(it, {145, 170, 130});
        it.tele.scene.Place({150});
        it.filter->ContinuousFocusEnable(1, true, AF_CONTINUOUS_ONE_SHOT);
        sAFFocusNowHintPreFlashFWParams asked = {.hint = 0, .dualCamera = 1};
        it.filter->FocusNowHintPreFlashFWGet(0, &asked);
        it.wide.meta.flash.active = it.tele.meta.flash.active = 1;
        it.wide.meta.af.flashFocusCanStart = 1;
        EXPECT_NE(it.frames_until([&] { return it.wide.result.flashFocusDone; }), 0u);
        it.pass(4);
        // The slave has followed its master to 145 but not started the search near it. For the
        // rest of the flash it stays there, and the 5 codes to its subject at 150 are made up
        // afterwards.
        EXPECT_EQ(it.tele.lens(), 145);
        it.pass(20);
        EXPECT_THAT(it.tele.path, testing::ElementsAre(145)) << "the photograph is being taken";
        it.wide.meta.flash.active = it.tele.meta.flash.active = 0;
        it.pass(40);
        EXPECT_NEAR(it.tele.lens(), 150, 2);

        // The next one finds it in place.
        it.tele.path.clear();
        it.wide.meta.flash.active = it.tele.meta.flash.active = 1;
        it.wide.meta.af.flashFocusCanStart = 1;
        EXPECT_NE(it.frames_until([&] { return it.wide.result.flashFocusDone; }), 0u);
        it.pass(20);
        EXPECT_THAT(it.tele.path, testing::IsEmpty());
        it.wide.meta.flash.active = it.tele.meta.flash.active = 0;
        it.pass(40);

        it.filter->FocusMultiCamBehaviorSet(0, CAF_FOCUS_MULTICAM_ALL);
        // The slave's stream ends first, then the flash's search starts, and three frames later
        // the master's stream ends too. The search never finishes, but continuous focus was only
        // set aside for it and has to be on in both new streams.
        it.filter->ChannelStop(1);
        it.wide.meta.af.flashFocusCanStart = 1;
        it.pass(3);
        it.filter->ChannelStop(0);
        for (const std::size_t channel : {0, 1}) {
            it.filter->ChannelStart(channel);
            EXPECT_EQ(it.read(0x701, channel), 1u) << channel;
        }
    });
}

TEST_F(FocusFilter, ThePreviewMastersHintStartsItsPartnersSearchToo) {
    run([] {
        for (const unsigned zoom : {0, 1, 2, 5, 10, 15, 20, 60}) { // frames behind the start
            SCOPED_TRACE(zoom);
            const auto station = std::make_unique<AFStation>();
            AFStation& it = *station;
            keep_pair_sharp(it);
            it.filter->PeakPredictEnable(1, true, true);
            it.wide.scene.Place({200});
            it.tele.scene.Place({170});
            ASSERT_NE(it.frames_to_start(), 0u);
            unsigned searches = 0;
            for (unsigned frame = 0; frame < 120; ++frame) {
                // The two cameras change roles at a chosen frame of the search, from its first one
                // to long after its end. Whatever the moment, the tele camera has searched exactly
                // once when all 120 frames are over.
                if (frame == zoom) {
                    std::swap(it.tele.meta.masterCam, it.wide.meta.masterCam);
                    std::swap(it.tele.meta.masterCamPreview, it.wide.meta.masterCamPreview);
                }
                it.pass();
                searches += it.tele.result.done != 0;
                if (frame == 0 && zoom != 0) {
                    // Both are searching, but only the leading camera says so to the outside. With
                    // a change at frame 0 the roles are swapped already, so this can't be checked.
                    EXPECT_TRUE(it.tele.busy() && it.wide.result.channelBusy &&
                                !it.tele.result.channelBusy);
                }
            }
            EXPECT_EQ(searches, 1u);
            EXPECT_NEAR(it.tele.lens(), 170, 2);
        }
    });
}

/// Phase detection leads the wide camera, which passes no search on.
TEST_F(FocusFilter, WhatChangesBeforeACameraIsPreviewedIsSharpInItsPreview) {
    run([] {
        struct {
            Status before, unseen, previewed; ///< of the tele camera's own phase detection
            bool sweeps;
        } const cases[] = {{Status::NONE, Status::NONE, Status::NONE, true},
                           {Status::NONE, Status::NONE, Status::TRACKING, false},
                           {Status::TRACKING, Status::NO_DATA, Status::NO_DATA, true},
                           {Status::TRACKING, Status::NO_DATA, Status::TRACKING, false}};
        for (const auto& tele : cases) {
            SCOPED_TRACE(&tele - cases);
            const auto station = std::make_unique<AFStation>();
            AFStation& it = *station;
            keep_pair_sharp(it);
            it.wide.expect_phase(Status::TRACKING, 100);
            it.tele.expect_phase(tele.before, 100);
            it.tele.scene.Place({100});
            // The hint on the tele camera's own channel makes it sharp at 100 first, so there is
            // something to lose.
            it.filter->FocusHint(1);
            it.pass(60);
            ASSERT_NEAR(it.tele.lens(), 100, 2);

            // The subject goes to 170 while the wide camera is previewed. Nothing needs to happen
            // yet, but the change has to be remembered until the roles are swapped.
            it.tele.scene.Place({170});
            it.tele.expect_phase(tele.unseen);
            it.pass(100);
            it.tele.path.clear();
            std::swap(it.tele.meta.masterCam, it.wide.meta.masterCam);
            std::swap(it.tele.meta.masterCamPreview, it.wide.meta.masterCamPreview);
            it.pass(3);
            it.tele.expect_phase(tele.previewed, 170);
            it.pass(100);
            // The lens goes from 100 to 170. Phase detection leads it straight up, so a position
            // below 100 can only come from a sweep over the range.
            EXPECT_EQ(std::ranges::min(it.tele.path) < 100, tele.sweeps);
            EXPECT_NEAR(it.tele.lens(), 170, 2);
        }
    });
}

TEST_F(FocusFilter, APreviewedCameraThatCannotSearchLeavesItsPartnerInPeace) {
    const auto lock = [](AFStation& it) {
        it.filter->FocusNow(0, {.lock = 1, .time = 2000, .id = 2});
    };
    const auto move = [](AFStation& it) { it.filter->ManualPositionSet(0, 5, 100, true); };
    struct Reason {
        const char* name;
        std::function<void(AFStation&)> begin;
        bool pans = false;
    };
    // Each entry puts the wide camera in a state in which it wants to focus but can't, or has no
    // need to. Were that state passed to the partner in every frame, the tele camera would search
    // again and again.
    const Reason reasons[] = {
        {"a pan amid a lock", lock, true},
        {"a lens position amid a lock", [&](AFStation& it) { lock(it), move(it); }},
        {"a lens position that phase detection doubts",
         [&](AFStation& it) {
             move(it);
             CPDAFResult& phase = it.wide.expect_phase(Status::NO_DATA);
             phase.muteFocusHint = phase.forcedTrigger = 1;
             phase.searchPositions[1] = 120;
             phase.searchPosCount = 2;
         }},
        {"a face that comes behind a lens position",
         [&](AFStation& it) {
             move(it);
             it.pass(20);
             it.wide.scene.UseWindows(16);
             it.wide.scene.UseFaceWindow(15);
         }},
        {"a turn amid the last search, before phase detection leads",
         [](AFStation& it) {
             it.write(0x746, 1);
             it.wide.scene.Place({200});
             EXPECT_NE(it.frames_to_start(), 0u);
             // The direction of gravity turns by 0.015 rad a frame for as long as the search
             // lasts, so its result belongs to another view than the one now seen.
             for (float angle = 0; it.wide.busy(); angle += 0.015f) {
                 it.down = {std::sin(angle), 0, -std::cos(angle)};
                 it.pass();
             }
             CPDAFResult& phase = it.wide.expect_phase(Status::TRACKING, it.wide.lens());
             phase.focusStable = 1;
         }},
    };
    run([&] {
        for (const Reason& reason : reasons) {
            const auto station = std::make_unique<AFStation>();
            AFStation& it = *station;
            Hand hand(it);
            keep_pair_sharp(it);
            hand.frames_to_start(reason.pans, 12);
            reason.begin(it);
            unsigned searches = 0;
            // With a limit of one frame, the hand's function serves as a pass that also feeds
            // motion. `done` is up in the frame in which a search ends, so the sum counts the tele
            // camera's searches over 200 frames.
            for (unsigned frame = 0; frame < 200; ++frame) {
                hand.frames_to_start(reason.pans, 1);
                searches += it.tele.result.done != 0;
            }
            EXPECT_LE(searches, 1u) << reason.name;
        }
    });
}

/// The search may have found a place for what the camera no longer sees.
TEST_F(FocusFilter, ContinuousFocusRepeatsASearchAmidWhichTheCameraHasTurned) {
    with_station([](AFStation& it) {
        keep_sharp(it, 100);
        make_pair(it, {});
        it.filter->FocusMultiCamBehaviorSet(0, CAF_FOCUS_MULTICAM_ALL);
        it.write(0x746, 1);
        it.filter->OneShot(0, true);
        it.pass();
        // The camera turns from the search's beginning to its end, as gravity shows. The single
        // search has switched continuous focus off, so nothing reacts to this during the 60 frames
        // below.
        for (float angle = 0; it.wide.busy(); angle += 0.015f) {
            it.down = {std::sin(angle), 0, -std::cos(angle)};
            it.pass();
        }
        it.pass(60);
        it.filter->ContinuousFocusEnable(0, true, AF_CONTINUOUS_ONE_SHOT);
        EXPECT_NE(it.frames_to_start(), 0u);
        it.finish();
        // The repeated search ran with the camera at rest, so its result holds and no other one
        // follows.
        EXPECT_EQ(it.frames_to_start(), 0u);
    });
}

TEST_F(FocusFilter, APartnersSearchIsNoReasonForOneWherePhaseDetectionLeads) {
    with_station([](AFStation& it) {
        keep_pair_sharp(it);
        CPDAFResult& phase = it.tele.expect_phase(Status::TRACKING, 170);
        // The wide camera's search gives its partner one as well, but phase detection leads the
        // tele lens to 170 without it.
        it.wide.scene.Place({200});
        it.tele.scene.Place({170});
        ASSERT_NE(it.frames_to_start(), 0u);
        it.pass(50);
        EXPECT_EQ(it.tele.lens(), 170);
        it.tele.path.clear();
        // For one frame phase detection has no data. The partner's search from before may not be
        // taken up in this gap, so the tele lens stays where it is.
        phase.status = Status::NO_DATA;
        it.pass();
        phase.status = Status::TRACKING;
        it.pass(20);
        EXPECT_THAT(it.tele.path, testing::IsEmpty());
    });
}

TEST_F(FocusFilter, AHintForBothIsOneSearchOfTheMasterThatTheOtherFollows) {
    with_station([](AFStation& it) {
        make_pair(it, {190, 220, 170});
        it.filter->FocusMultiCamBehaviorSet(0, CAF_FOCUS_MULTICAM_ALL);
        it.write(0x738, 1);
        for (const std::size_t ch : {0, 1})
            it.filter->ContinuousFocusEnable(ch, true, AF_CONTINUOUS_ONE_SHOT);
        it.pass(2);
        // The hint concerns both cameras, but only one search may come of it: the tele camera does
        // as its master does, and no second search follows when it catches up.
        it.filter->FocusHint(0);
        unsigned searches = 0;
        for (int frame = 0; frame < 60; ++frame) {
            it.pass();
            searches += it.wide.result.done != 0;
        }
        EXPECT_EQ(searches, 1u);

        it.write(AF_PROPERTY_FIRMWARE_HINT, 1);
        it.pass(20);
        it.filter->FocusNow(0, {.id = 2});
        // Over 45 frames go by before the search, the same wait as in keep_sharp. The pair gets it
        // just like a camera by itself.
        EXPECT_GT(it.frames_to_start(), 45u) << "phase detection has 1.5 s";
    });
}

template <typename T>
T at(std::span<const std::byte> section, std::size_t offset) {
    return camera::load<T>(&section[offset]);
}

TEST_F(FocusFilter, TheHostFindsTheHintInItsDebugSections) {
    with_station([](AFStation& it) {
        const std::span contrast = it.wide.block().bytes(CISP_META_DATA_CBAF_DEBUG);
        const std::span blur = it.wide.block().bytes(CISP_META_DATA_BLUR_AF_DEBUG);
        using Words = std::initializer_list<std::pair<std::size_t, u32>>;
        using Floats = std::initializer_list<std::pair<std::size_t, float>>;
        // The value's own type decides how the bytes are read: a row in Words compares a u32, one
        // in Floats a float, at the same kind of byte offset.
        const auto expect = [&](auto rows) {
            for (const auto& [offset, value] : rows)
                EXPECT_EQ(at<std::decay_t<decltype(value)>>(contrast, offset), value) << offset;
        };
        it.pass();
        expect(Words{{424, 325},
                     {432, 325},
                     {25672, 85},
                     {852, 3},
                     {860, 5},
                     {884, 13},
                     {892, 255},
                     {908, 13},
                     {914, 75 | 2 << 16},
                     {960, 85},
                     {968, ~0u},
                     {1000, 15},
                     {27940, 7}});
        expect(Floats{{416, 0.044f},
                      {856, 1},
                      {864, 0.666f},
                      {944, 70},
                      {948, 1.2f},
                      {25684, 325},
                      {26844, 7},
                      {27424, 7},
                      {27984, 0.02f},
                      {27992, 1}});
        EXPECT_EQ(at<u32>(blur, 0), 0u);

        it.down = {0, 0.5f, -0.8f};
        it.wide.scene.UseWindows(2);
        it.wide.scene.UseBlurObject(BLURM_DEFAULT);
        // From here on both debug sections have something to tell. A first frame without blur has
        // left the blur section's first word at 0.
        it.wide.measuresBlur = true;
        for (const u32 property : {0x739, 0x746, 0x748})
            it.write(property, 1);
        keep_sharp(it, 100);
        // The score of the second window has to turn up unchanged at several places of the
        // section, so it is taken from the result and not written as a number.
        const auto score = u32(it.wide.result.windowScores[1]);
        expect(Words{{36, 2},
                     {212, 1},
                     {696, 2},
                     {704, 8},
                     {824, 1},
                     {832, 7},
                     {868, 10},
                     {884, 27},
                     {924, 0x1e140a00},
                     {25692 + 56 + 48, score},
                     {26588 + 8, score},
                     {26716 + 8, score},
                     {27428 + 8, score},
                     {576, score},
                     {27952, 3021},
                     {27956, 10},
                     {27976, 1},
                     {28060, 30 << 8},
                     {30144, 80},
                     {30156, 2}});
        expect(Floats{{48, 0.5f},
                      {64, -0.8f},
                      {216, 0.9f},
                      {284, 0.5f},
                      {416, 0.088f},
                      {856, 1},
                      {27972, 1000},
                      {27296 + 4, it.wide.result.windowMeans[4][1]}});
        // Two time-like 64-bit values bound a span; a sixth of it has to equal the 32-bit word
        // behind them.
        EXPECT_EQ((at<u64>(contrast, 28012) - at<u64>(contrast, 28004)) / 6,
                  at<u32>(contrast, 28020));

        const double sharpness = it.wide.scene.blur.tiles[1].sharpnessL1[BLURM_DEFAULT];
        for (const auto& [offset, value] : {std::pair{8, 2.0},
                                            {24, 9},
                                            {40, 0.7f},
                                            {1200 + 56, sharpness},
                                            {2096 + 8, sharpness},
                                            {3760 + 8, sharpness},
                                            {4656 + 8, sharpness}})
            EXPECT_NEAR(at<double>(blur, offset), value, 1e-9) << offset;
        EXPECT_THAT((std::array{at<u32>(blur, 0), at<u32>(blur, 4), at<u32>(blur, 5084)}),
                    ElementsAre(1, 1, 10));

        it.wide.scene.Place({200});
        // With blur measured, five frames are enough from the change of the subject to the search.
        EXPECT_EQ(it.frames_to_start(), 5u);
    });
}

// --- each event amid each activity ---------------------------------------------------------------

/// Something that happens to a pair whose wide camera leads.
struct Happening {
    const char* name;
    // A plain function pointer and no std::function, so the tables can be constexpr and an entry
    // can be compared with a function such as flash_pair.
    void (*begin)(AFStation&);
    bool endsContinuousFocus = false;
    bool photographs = false; ///< both cameras, as soon as it may
};

void flash_pair(AFStation& it) {
    it.wide.meta.flash.active = it.tele.meta.flash.active = 1;
    it.wide.meta.af.flashFocusCanStart = 1;
}

// Each entry starts from a pair that is sharp and leaves the cameras amid its activity. Those that
// depend on a certain moment wait for it, such as the follower's lens at 32.
constexpr Happening activities[] = {
    {"rest", [](AFStation&) {}},
    {"its own search",
     [](AFStation& it) {
         it.filter->FocusHint(0);
         EXPECT_NE(it.frames_to_start(), 0u);
         it.pass(2);
     }},
    {"a flash's search",
     [](AFStation& it) {
         it.write(AF_PROPERTY_FIRMWARE_HINT, 0); // now the host says when to search
         flash_pair(it);
         it.pass(4);
     }},
    {"the follower's search",
     [](AFStation& it) {
         it.filter->FocusHint(0);
         EXPECT_NE(it.frames_until([&] { return it.tele.lens() == 32; }), 0u);
     }},
    {"phase detection",
     [](AFStation& it) {
         it.wide.expect_phase(Status::TRACKING, 110);
         it.pass(8);
     }},
    {"a held lens",
     [](AFStation& it) {
         it.filter->UpdateSuspend(0, true);
         it.pass(2);
     }},
};

// These come without any waiting, right where the activity has got to. Entries marked with true at
// the end switch continuous focus off on the wide camera, as an order of the host's does.
constexpr Happening events[] = {
    {"a tap", [](AFStation& it) { it.filter->OneShot(0, true); }, true},
    {"a tap on the follower", [](AFStation& it) { it.filter->OneShot(1, true); }},
    {"focus now",
     [](AFStation& it) {
         it.filter->ContinuousFocusEnable(0, true, AF_CONTINUOUS_ONE_SHOT);
         it.filter->FocusNow(0, {.id = 2});
         it.wide.expect_phase(Status::TRACKING, 110);
     }},
    {"another subject", [](AFStation& it) { it.wide.scene.Place({160}); }},
    {"a hold of the lens",
     [](AFStation& it) {
         it.wide.scene.Place({160});
         it.filter->UpdateSuspend(0, true);
     }},
    {"phase detection", [](AFStation& it) { it.wide.expect_phase(Status::TRACKING, 110); }},
    {"a flash", flash_pair},
    {"a lens position", [](AFStation& it) { it.filter->ManualPositionSet(0, 5, 77, true); }, true},
    {"tracking", [](AFStation& it) { it.filter->PeakTrackingStart(0, 0, 3, true); }, true},
    {"a new lead",
     [](AFStation& it) {
         std::swap(it.wide.meta.masterCam, it.tele.meta.masterCam);
         std::swap(it.wide.meta.masterCamPreview, it.tele.meta.masterCamPreview);
     }},
    {"a burst", [](AFStation& it) { it.write(0x711, 1); }},
};

TEST_F(FocusFilter, WhateverHappensAmidAnythingTheNextSubjectIsSharpAfterwards) {
    run([] {
        // Six activities by eleven events make 66 pairs, each on a station of its own, because an
        // event may leave locks, holds or swapped roles behind.
        for (const Happening& activity : activities) {
            for (const Happening& event : events) {
                SCOPED_TRACE(std::string(event.name) + " amid " + activity.name);
                const auto station = std::make_unique<AFStation>();
                AFStation& it = *station;
                keep_sharp(it, 100);
                make_pair(it, {10, 70, 0});
                it.filter->ContinuousFocusEnable(1, true, AF_CONTINUOUS_ONE_SHOT);
                it.tele.scene.Place({40});
                it.pass(2);
                activity.begin(it);
                // Taken before the event begins, and it doesn't matter which of the two brings the
                // flash. If both do, it is still one flash and must be answered once.
                const bool flashes = it.wide.meta.flash.active != 0 || event.begin == flash_pair;
                event.begin(it);
                unsigned answers = 0;
                for (int frame = 0; frame < 60; ++frame) {
                    it.pass();
                    answers += it.wide.result.flashFocusDone + it.tele.result.flashFocusDone;
                }
                EXPECT_EQ(answers, flashes);
                // Only an event that ends continuous focus allows the host to switch it on again
                // here. For the others the check below fails if it was lost on the way.
                if (event.endsContinuousFocus)
                    it.filter->ContinuousFocusEnable(0, true, AF_CONTINUOUS_ONE_SHOT);
                EXPECT_EQ(it.read(0x701), 1u);

                // Everything that could rightly keep a lens still is undone: the hold, the
                // bracket, the flash and a leading phase detection. What still hinders the next
                // search would be left over in the filter's state.
                it.filter->UpdateResume(0, true);
                ++it.wide.meta.ae.bracketsTaken;
                it.wide.meta.flash.active = it.tele.meta.flash.active = 0;
                if (it.wide.phase) it.wide.phase->status = Status::NO_DATA;
                it.pass(60);
                it.wide.scene.Place({160});
                it.tele.scene.Place({200});
                // The event may have swapped the roles, so the subject to expect depends on who
                // leads now: 160 for the wide camera and 200 for the tele.
                const AFCamera& lead = it.wide.meta.masterCam ? it.wide : it.tele;
                // The flash's search has turned the firmware's hint off, and then the host has to
                // tell of the change itself.
                if (it.read(AF_PROPERTY_FIRMWARE_HINT) == 0) it.filter->FocusHint(lead.channel);
                const int subject = lead.channel == 0 ? 160 : 200;
                const auto is_sharp = [&] { return std::abs(lead.lens() - subject) <= 2; };
                EXPECT_NE(it.frames_until(is_sharp, 150), 0u) << lead.lens();
                // As a single camera the tele isn't bound to the range of 0 to 70 any more, so its
                // own search has to reach 200.
                it.write(AF_PROPERTY_MULTI_CAMERA, 0);
                it.filter->OneShot(1, true);
                it.pass(40);
                EXPECT_NEAR(it.tele.lens(), 200, 2);
            }
        }
    });
}

/// What can come between a slave and its search, which its master's end has asked for.
constexpr Happening pauses[] = {
    {"a held lens", [](AFStation& it) { it.filter->UpdateSuspend(0, true); }},
    {"an awaited flash", [](AFStation& it) { it.write(0x736, 1); }, false, true},
    {"a flash",
     [](AFStation& it) {
         it.write(0x736, 1);
         it.pass(3);
         it.wide.meta.flash.active = it.tele.meta.flash.active = 1;
     },
     false, true},
    {"a flash's search",
     [](AFStation& it) {
         it.write(0x736, 1);
         // The expected place moves to code 100 first, and the path is emptied once the lens has
         // had time to get there, so that only the moves under the flash are counted.
         it.tele.meta.focusSync.position[0] = 1000 + 2 * 100;
         it.pass(6);
         it.tele.path.clear();
         flash_pair(it); // its light shows the subject elsewhere
         for (int frame = 0; frame < 20; ++frame) {
             // The slave's expected place is kept equal to the wide lens in each frame, as it
             // would be if the sync data followed the master's search.
             it.tele.meta.focusSync.position[0] = 1000 + 2 * it.wide.lens();
             it.pass();
         }
     },
     false, true},
    {"a burst",
     [](AFStation& it) {
         it.wide.meta.ae.bracketingCapture = it.tele.meta.ae.bracketingCapture = 1;
     }},
};

TEST_F(FocusFilter, ASlaveSearchesBehindWhateverComesBetween) {
    run([] {
        for (const Happening& pause : pauses) {
            for (const bool amid : {false, true}) {
                SCOPED_TRACE(std::string(pause.name) + (amid ? " amid it" : " before it"));
                const auto station = std::make_unique<AFStation>();
                AFStation& it = *station;
                make_pair(it, {10, 70, 0});
                it.tele.scene.Place({40});
                it.filter->OneShot(0, true);
                // The pause begins either amid the slave's search, with its lens at 32, or in the
                // frame in which the master's search is done and the slave's hasn't begun.
                it.frames_until([&] { return amid ? it.tele.lens() == 32 : it.wide.result.done; });
                it.tele.path.clear();
                pause.begin(it);
                it.pass(9);
                // One move is allowed for going to the expected place. More of them would mean
                // that the search went on in spite of the pause.
                EXPECT_THAT(it.tele.path, testing::SizeIs(testing::Le(1)));
                if (amid && pause.photographs) { // with the lens where its subject is expected
                    // The inverse of 1000 + 2 * code. For a photograph the lens must not stay at
                    // some step of a broken search.
                    EXPECT_EQ(it.tele.lens(), (it.tele.meta.focusSync.position[0] - 1000) / 2);
                }
                // All pauses are lifted at once, whichever it was. The slave then has to remember
                // that it still owes a search, and finds 40.
                it.filter->UpdateResume(0, true);
                it.wide.meta.flash.active = it.tele.meta.flash.active = 0;
                it.wide.meta.ae.bracketingCapture = it.tele.meta.ae.bracketingCapture = 0;
                it.pass(40);
                EXPECT_EQ(it.tele.lens(), 40);
            }
        }
    });
}

TEST_F(FocusFilter, WhicheverOfAPairIsAskedItsMasterSearchesOnce) {
    enum { hint, focusNow, lock };
    run([] {
        // One number holds a whole case: cell / 8 is the kind of request, bit 0 the camera asked,
        // bit 1 who is previewed and bit 2 whether a search is running. Cell 13 is focusNow to
        // camera 1, with the wide camera previewed, amid a search.
        for (int cell = 0; cell < 3 * 8; ++cell) {
            const int request = cell / 8;
            const std::size_t asked = cell & 1;
            const bool slaveIsPreviewed = cell & 2, amid = cell & 4;
            SCOPED_TRACE("request " + std::to_string(request) + " to " + std::to_string(asked) +
                         (slaveIsPreviewed ? ", 1 is previewed" : "") +
                         (amid ? ", amid a search" : ""));
            const auto station = std::make_unique<AFStation>();
            AFStation& it = *station;
            keep_sharp(it, 100);
            // The slave's range of 170 to 220 holds the new subject at 200, so it can become sharp
            // by following its master's search.
            make_pair(it, {190, 220, 170});
            it.filter->ContinuousFocusEnable(1, true, AF_CONTINUOUS_ONE_SHOT);
            it.wide.meta.masterCamPreview = !slaveIsPreviewed;
            it.tele.meta.masterCamPreview = slaveIsPreviewed;
            it.pass(20);
            it.wide.scene.Place({200});
            it.tele.scene.Place({200});
            if (amid) {
                it.filter->FocusHint(0);
                it.pass(3);
                EXPECT_TRUE(it.wide.busy());
            }
            // For a hint of the host's the firmware's own is switched off, or it could cause the
            // search that is checked here.
            it.write(AF_PROPERTY_FIRMWARE_HINT, request != hint);
            if (request == hint)
                it.filter->FocusHint(asked);
            else
                it.filter->FocusNow(asked, {.lock = request == lock, .time = 5000, .id = 2});
            // Swapping the preview two frames later must not make the request be lost or done
            // twice.
            if (request != hint && !amid) { // the preview changes meanwhile
                it.pass(2);
                std::swap(it.wide.meta.masterCamPreview, it.tele.meta.masterCamPreview);
            }
            unsigned searches = 0;
            bool answered = false;
            for (int frame = 0; frame < 100; ++frame) {
                it.pass();
                searches += it.wide.result.done != 0;
                if (request != lock || answered) continue;
                answered = it.tele.host().focusNowRequest == 2;
                // This runs in each frame until the lock is answered, so the tele lens is checked
                // in the very frame that first reports id 2.
                EXPECT_TRUE(!answered || std::abs(it.tele.lens() - 200) <= 2) << "not sharp yet";
            }
            // The search already running when the request came counts too, as its picture may be
            // an old one. The request adds exactly one.
            EXPECT_EQ(searches, 1u + amid);
            EXPECT_EQ(answered, request == lock);
            EXPECT_NEAR(it.tele.lens(), 200, 2);
        }
    });
}

/// What a camera by itself measures during a search of its own.
constexpr Happening changes[] = {
    {"no blur any more", [](AFStation& it) { it.wide.measuresBlur = false; }},
    {"a zoom", // to a part with more contrast
     [](AFStation& it) {
         it.wide.scene.Header().afWindowSize[0] = {128, 128};
     }},
    {"a burst", // which has windows of its own
     [](AFStation& it) {
         it.wide.meta.ae.bracketingCapture = 1;
         it.wide.scene.Place({200});
         it.pass(6);
         it.wide.meta.ae.bracketingCapture = 0;
         it.wide.scene.Place({60});
     }},
};

TEST_F(FocusFilter, WhateverChangesAmidASearchThePictureIsSharpAfterwards) {
    run([] {
        constexpr u32 switches[] = {0x739, 0x743, 0x744, 0x745, 0x746, 0x748}; // the last is blur
        // The number used takes the switches from the front: none, the first, all but blur, and
        // all six. Together with two modes, three moments and three changes this makes 72
        // stations.
        for (const std::size_t used : {0, 1, 5, 6})
            for (const u8 mode : {AF_CONTINUOUS_ONE_SHOT, AF_CONTINUOUS_PEAK_TRACKING})
                for (const unsigned steps : {1, 4, 8})
                    for (const Happening& change : changes) {
                        SCOPED_TRACE(testing::Message() << change.name << " after " << steps << ", "
                                                        << used << ' ' << int(mode));
                        const auto station = std::make_unique<AFStation>();
                        AFStation& it = *station;
                        it.wide.scene.UseBlurObject(BLURM_DEFAULT);
                        it.wide.measuresBlur = true;
                        for (const u32 property : std::span(switches).first(used))
                            it.write(property, 1);
                        keep_sharp(it, 100);
                        it.filter->ContinuousFocusEnable(0, true, mode);
                        it.wide.scene.Place({60});
                        ASSERT_NE(it.frames_to_start(), 0u);
                        it.pass(steps);
                        change.begin(it);
                        it.pass(150);
                        // Five codes are allowed instead of the usual two, as part of the search
                        // was measured under other conditions.
                        EXPECT_NEAR(it.wide.lens(), 60, 5);
                    }
    });
}

/// What keeps blur from being measured as soon as the picture is sharp.
constexpr Happening gaps[] = {
    {"phase detection", [](AFStation& it) { it.wide.phase->focusStable = 1; }},
    {"a burst", [](AFStation& it) { it.wide.meta.ae.bracketingCapture = 1; }},
    {"no preview", [](AFStation& it) { it.wide.meta.masterCamPreview = 0; }},
};

TEST_F(FocusFilter, ASharpPictureStaysAloneWhenBlurIsMeasuredAgain) {
    run([] {
        for (const Happening& gap : gaps)
            for (const unsigned frames : {4, 8, 16, 60}) {
                SCOPED_TRACE(testing::Message() << gap.name << " for " << frames);
                const auto station = std::make_unique<AFStation>();
                AFStation& it = *station;
                const sMetaData& meta = it.wide.meta;
                it.wide.scene.UseBlurObject(BLURM_DEFAULT);
                it.wide.measuresBlur = true;
                for (const u32 property : {0x739, 0x746, 0x748})
                    it.write(property, 1);
                keep_sharp(it, 100);

                u32 asked = ~0u; // bit k: k frames ago
                // Simulates the delay of the blur measurement and has to run exactly once a frame,
                // because each call shifts the history by one.
                const auto busy = [&] {
                    constexpr int way = 6; // in frames, to the measurement and back
                    // The filter's wish for blur in this frame goes in at bit 0, unless the camera
                    // isn't previewed or a burst is on. Six frames later it is at bit 6 and
                    // decides whether blur is measured. At the start all bits are set, as if it
                    // had always been wanted.
                    asked = asked << 1 | (it.wide.result.newStats[6] && meta.masterCamPreview &&
                                          !meta.ae.bracketingCapture);
                    it.wide.measuresBlur = asked >> way & 1;
                    return it.wide.busy();
                };
                it.wide.scene.Place({140});
                // The first entry of the table is the one with phase detection, whose lambda needs
                // a phase result to be there already.
                if (&gap == gaps) it.wide.expect_phase(Status::TRACKING, 140);
                ASSERT_NE(it.frames_until(busy), 0u);
                const auto is_sharp = [&] {
                    // With phase detection the camera may still count as busy, so the lens at 140
                    // is enough.
                    return !busy() || (it.wide.phase && it.wide.lens() == 140);
                };
                ASSERT_NE(it.frames_until(is_sharp), 0u);
                gap.begin(it);
                // The predicate never holds; it only keeps the history going while the gap lasts.
                it.frames_until([&] { return busy(), false; }, frames);

                // Three codes beside the lens is a slight change in the scores, as a real picture
                // would have. It may not lead to a search in the 28 frames in which blur comes
                // back.
                it.wide.scene.Place({143});
                if (it.wide.phase) it.wide.expect_phase(Status::NO_DATA);
                it.wide.meta.ae.bracketingCapture = 0;
                it.wide.meta.masterCamPreview = 1;
                EXPECT_EQ(it.frames_until(busy, 28), 0u);
            }
    });
}

// --- each view by each way to focus --------------------------------------------------------------

/// Of 15 windows, some show a subject, and the others what is behind it. A lens's range reaches
/// beyond infinity: a level camera's is sharp there at 45 or so.
struct View {
    const char* name;
    // How many windows, counted from the first, show the subject; the rest show what is behind it.
    // A face has 0 here, because its window is a separate one.
    std::size_t windows;
    aaa::test::Subject subject, behind = {};
    enum { nothing, face, zoom } special = nothing;
    u16 lux = 3000;
};
constexpr View views[] = {
    {"near", 15, {235}},
    {"far", 15, {45}},
    {"faint", 15, {120, 0.3f}},
    {"a landscape under a white sky", 11, {45}, {0, 0}},
    {"a landscape behind a flower", 14, {45}, {130}},
    {"a person before a plain wall", 4, {110}, {0, 0}},
    {"a face before a view", 0, {90}, {45}, View::face},
    {"a face by candlelight", 0, {120, 0.5f}, {45}, View::face, 2},
    {"a zoom to the other camera", 15, {60}, {}, View::zoom},
};

struct Way {
    const char* name;
    // `adapts` turns on the newer statistics, `films` chooses peak tracking and the intent of a
    // video, and `byPhase` has phase results lead both cameras.
    bool adapts, films, byPhase;
};
constexpr Way ways[] = {{"a search", false, false, false},
                        {"an adaptive search", true, false, false},
                        {"peak tracking", false, true, false},
                        {"adaptive tracking", true, true, false},
                        {"phase detection", true, false, true}};

void show(aaa::test::FocusScene& scene, const View& view) {
    scene.Place(view.behind);
    // Everything was placed as background in the line above, and the first windows are now
    // overwritten. For the person before a plain wall, 4 of 15 windows show the subject at 110 and
    // the other 11 have no contrast.
    std::fill_n(scene.window.begin(), view.windows, view.subject);
    scene.noise = 0.003;
    scene.meta.ae.luxLevel = view.lux;
    if (view.special != View::face) return;
    scene.UseWindows(16);
    scene.UseFaceWindow(15);
    // The sixteenth window is the face. It is written behind the background, as Place would have
    // covered it.
    scene.window[15] = view.subject;
}

/// How many codes its lens ends beside what it looks at, from this one on.
int miss(AFStation& it, const View& view, const Way& way, u16 start) {
    const bool zooms = view.special == View::zoom;
    const sAFNewCBAFStatsParams bank = {way.adapts};
    it.filter->NewCBAFStatsParamsSet(0, &bank, true);
    it.write(AF_PROPERTY_FIRMWARE_HINT, 1);
    if (zooms) {
        make_pair(it, {});
        it.filter->FocusMultiCamBehaviorSet(0, CAF_FOCUS_MULTICAM_ALL);
    }
    // Both lenses are sent to the starting place before the view appears and continuous focus
    // begins, so the search has to cross from there.
    for (AFCamera* const camera : {&it.wide, &it.tele}) {
        camera->scene.UseWindows(15);
        it.filter->ManualPositionSet(camera->channel, 0, start, true);
    }
    it.pass(4);
    for (AFCamera* const camera : {&it.wide, &it.tele}) {
        show(camera->scene, view);
        it.filter->ContinuousFocusEnable(camera->channel, true,
                                         way.films ? AF_CONTINUOUS_PEAK_TRACKING
                                                   : AF_CONTINUOUS_ONE_SHOT);
        if (way.byPhase) camera->expect_phase(Status::TRACKING, view.subject.position);
    }
    it.filter->FocusNow(0, {.lock = 1,
                            .time = 5000,
                            .intent = way.films ? AF_INTENT_VIDEO : AF_INTENT_PHOTO,
                            .id = 2});
    AFCamera& camera = zooms ? it.tele : it.wide;
    // Ends when the camera has been at rest for 10 frames in a row, but these count only from
    // frame 20 on, so that the wait before a search isn't taken for its end. After 100 frames the
    // lens is judged wherever it is.
    for (int frame = 0, rest = 0; rest < 10 && frame < 100; ++frame) {
        // The zoom hands the lead to the tele camera five frames behind the request, probably amid
        // the first search, and from then on the tele lens is the one that is judged.
        if (zooms && frame == 5) {
            std::swap(it.tele.meta.masterCam, it.wide.meta.masterCam);
            std::swap(it.tele.meta.masterCamPreview, it.wide.meta.masterCamPreview);
        }
        it.pass();
        rest = frame < 20 || camera.busy() ? 0 : rest + 1;
    }
    // The fraction is cut off, so a lens 12.9 codes away counts as 12.
    const auto codes_to = [&](float place) { return int(std::abs(float(camera.lens()) - place)); };
    // Peak tracking goes by the whole picture, whoever is in it.
    const bool all = view.special == View::face && way.films;
    return codes_to((all ? view.behind : view.subject).position);
}

TEST_F(FocusFilter, WhateverComesIntoViewIsSharpByEachWayToFocus) {
    run([] {
        // Nine views, five ways and two starting places near the ends of the range make 90
        // stations, each with a fresh filter.
        for (const View& view : views)
            for (const Way& way : ways)
                for (const u16 start : {5, 240}) {
                    const auto station = std::make_unique<AFStation>();
                    EXPECT_LE(miss(*station, view, way, start), 12)
                        << view.name << " by " << way.name << " from " << start;
                }
    });
}

// --- at random -----------------------------------------------------------------------------------

void random_command(AFStation& it, aaa::Random& random) {
    CAFVemra& filter = *it.filter;
    const std::size_t ch = random.below(2);
    // Seven times out of eight a value below the limit, which is likely to mean something, and
    // otherwise whatever the generator gives, to reach the checks on what can't be.
    const auto small = [&](u32 limit = 3) {
        return random.below(8) != 0 ? random.below(limit) : random.next();
    };
    u8 bytes[256];
    std::ranges::generate(bytes, [&] { return u8(small(256)); });
    const sAFSearchPos list = {bytes,
                               u16(random.below(4) != 0 ? random.below(20) : random.below(300))};
    sAFFocusNowHintPreFlashFWParams flash = {0, u8(small())};
    const sAFNewCBAFStatsParams on = {u8(small(2))};
    // The numbers 17 to 23 have no case of their own, so 7 commands out of 24 write an arbitrary
    // property.
    switch (random.below(24)) {
    case 0:
        filter.OneShot(ch, true);
        break;
    case 1:
        filter.PeakTrackingStart(ch, small(), small(12), true);
        break;
    case 2:
        filter.ManualPositionSet(ch, random.next(), u16(small(256)), true);
        break;
    case 3:
        filter.ContinuousFocusEnable(ch, small(), u8(small()));
        break;
    case 4:
        filter.FocusHint(ch);
        break;
    case 5:
        filter.FocusNow(ch, {u8(small(2)), u8(small(2)), small(), 2, 1, 0, small(), 9, small()});
        break;
    case 6:
        filter.SearchPositionSet(ch, &list, true);
        break;
    case 7:
        filter.WindowWeightSet(ch, bytes, true);
        break;
    case 8:
        filter.FocusModeSet(ch, u16(small(2)), true);
        break;
    case 9:
        filter.MatrixModeConfigSet(ch, camera::load<sAFMatrixModeConfig>(bytes), true);
        break;
    case 10:
        filter.NewCBAFStatsParamsSet(ch, &on, true);
        break;
    case 11:
        filter.FocusNowHintPreFlashFWGet(ch, &flash);
        break;
    case 12:
        // Zero is the rarer outcome, so a lens is released more often than held. Otherwise it
        // would stand still for much of the test.
        small(4) != 0 ? filter.UpdateResume(ch, true) : filter.UpdateSuspend(ch, true);
        break;
    case 13:
        filter.ChannelStop(ch), filter.ChannelStart(ch);
        break;
    case 14:
        it.lenses.SetApsRunMode(ch, eLCAbsolutePositionSystemMode(random.below(10)));
        break;
    case 15:
        it.write(0x741 + random.below(10), small(), ch);
        break;
    case 16:
        it.write(random.below(2) != 0 ? 0x72b : 0x732, small(2), ch);
        break;
    default:
        // The ids run from 0x701 to 0x760, as below(0x60) gives 0 to 0x5f; two of them are left
        // out.
        if (const u32 id = 0x701 + random.below(0x60); id != 0x714 && id != 0x760)
            it.write(id, small(), ch);
    }
}

void random_frame(AFCamera& camera, aaa::Random& random) {
    // True once in so many calls on average.
    const auto rarely = [&](u32 times = 16) { return random.below(times) == 0; };
    // Overwrites up to 7 bytes at random places within the given part of a buffer, so that most of
    // the frame stays plausible.
    const auto scribble = [&](const HeldBuffer& buffer, std::size_t from, std::size_t size) {
        for (u32 count = random.below(8); count != 0; --count)
            static_cast<u8*>(buffer->DataPointer())[from + random.below(u32(size))] =
                u8(random.next());
    };
    if (rarely()) camera.scene.Place({float(random.below(256))});
    if (rarely()) camera.scene.UseWindows(random.below(17));
    if (rarely()) camera.measuresBlur = rarely(2);
    if (rarely(64)) camera.meta.masterCam = camera.meta.masterCamPreview = rarely(2);
    if (rarely()) {
        // The target may lie between -20 and 300, beyond both ends of the lens's codes, and the
        // number of positions below runs from -20 to 59, so negative counts come up too.
        CPDAFResult& it = camera.expect_phase(Status(random.below(5)), random.between(-20, 300));
        it.focusStable = it.status == Status::LOCKED || (it.status > Status::NO_DATA && rarely(2));
        it.muteFocusHint = rarely(4), it.forcedTrigger = rarely(), it.marginal = rarely(4);
        it.searchPosCount = std::int16_t(rarely(2) ? 0 : int(random.below(80)) - 20);
        it.inFocusRoi.window = random.next();
        it.focusPosGoal = u16(random.next());
    }
    camera.meta.af.flashFocusCanStart = rarely(100);
    camera.meta.flash.active = rarely(), camera.meta.ae.bracketsTaken += rarely();
    camera.meta.focusSync = {
        0, 0, {int(random.next()), int(random.next())}, int(random.next()), int(random.next())};
    // The scene has to be told where the lens is before the frame is prepared, because its scores
    // depend on that.
    camera.scene.LookAt(camera.lens());
    const auto [stats, meta] = camera.prepare();
    if (rarely(4)) {
        scribble(stats, 0, 800), scribble(stats, 16100, 290),
            scribble(stats, 0, camera.statisticsSize);
        scribble(meta, 0, 320), scribble(meta, sAFMetaData::start, sizeof(sAFMetaData));
    }
    // A frame in 64 comes without statistics, and three in four without a buffer for the host.
    camera.send(CAF_INPUT_0, {rarely(64) ? nullptr : stats.get(), meta.get(),
                              rarely(4) ? camera.hostBuffer.get() : nullptr});
    // Whatever the frame was like, it has to be answered, and a requested move must stay within
    // the codes up to 255.
    EXPECT_TRUE(camera.take_result());
    EXPECT_TRUE(camera.result.request == 0 || camera.result.lensPosition <= 255);
    // The pending update is cleared behind each frame, because a step waits for its move, and a
    // search would otherwise get nowhere.
    camera.meta.af.apsSensitivity = rarely(64) ? 0 : 0.5f;
    camera.meta.af.updatePending = 0;
}

TEST_F(FocusFilter, AfterAnythingItHasGivenAllBuffersBackAndFindsTheSubject) {
    // The number of rounds can be raised from outside for a longer run; without the variable there
    // are 40.
    const char* const wanted = std::getenv("FOCUS_ROUNDS");
    const int rounds = wanted != nullptr ? std::atoi(wanted) : 40;
    std::array<u8, CAF_WINDOWS> even;
    even.fill(1);
    with_station([&](AFStation& it) {
        // A constant seed, so that a round that fails can be met again.
        aaa::Random random(1);
        it.wide.scene.UseBlurObject(BLURM_DEFAULT);
        it.tele.scene.UseGrid(0, 0, 0, 4);
        for (int round = 0; round < rounds && !HasFailure(); ++round) {
            for (int frame = 0; frame < 150; ++frame) {
                // Between 0 and 7 frame times pass from one frame to the next, so the clock
                // sometimes stands still and sometimes jumps.
                it.now += it.frame_time * random.below(8);
                it.down = {random.between(-0.02f, 0.02f), -1, 0};
                if (random.below(2) == 0) random_command(it, random);
                random_frame(random.below(2) != 0 ? it.wide : it.tele, random);
            }
            for (AFCamera* const camera : {&it.wide, &it.tele}) {
                camera->prepare();
                it.filter->ChannelStop(camera->channel);
                // With the stream stopped, the filter may not hold a buffer any longer. Each input
                // pool has to be back at 3 and the result pool at 2; a lower number would be a
                // buffer kept for good.
                for (const AFPool* const pool :
                     {&camera->statistics, &camera->metas, &camera->phases, &camera->blurs})
                    EXPECT_EQ(pool->BufferInPoolGet(), 3u);
                EXPECT_EQ(camera->results.BufferInPoolGet(), 2u);
                it.filter->ChannelStart(camera->channel);
            }
            // Whatever the switches are: only what would keep the lens away is undone.
            it.wide.phase.reset();
            it.wide.meta.flash.active = it.wide.measuresBlur = false;
            it.wide.scene.UseWindows(1);
            it.wide.scene.Place({150});
            // A deferred search would wait for another one, and a limited range could end before
            // 150, so both settings are taken back. The other switches stay as chance has left
            // them.
            it.write(AF_PROPERTY_DEFER_ONE_SHOT, 0), it.write(0x742, 0);
            // Random weights may hide the one window that is used now, so all windows get the same
            // weight again.
            it.filter->WindowWeightSet(0, even.data(), true);
            it.filter->UpdateResume(0, true);
            it.filter->OneShot(0, true);
            // Sixteen codes are allowed, since the remaining switches may make the search coarser.
            // A failure names its round, and the loop ends there.
            EXPECT_NEAR(it.finish(), 150, 16) << round;
        }
    });
}

} // namespace
} // namespace af::test
