// The rear pair in the whole camera, with the real filters for exposure, white balance and focus.

#include "arch/tag.h"
#include "camera/controller/test/whole_camera.h"
#include "camera/demo/Cinema.h"
#include "camera/demo/TwoCameras.h"
#include "camera/devices/CBoardServices.h"
#include "camera/records/capture/stills.h"
#include "camera/records/host/sections_for_depth.h"
#include "camera/wire/properties.h"
#include "chip/devices/calibration/measured.h"
#include "chip/devices/scene/scene.h"
#include "chip/host/camera/host_jobs.h"
#include "pellum/link/CSharedMemory.h"

namespace camera::test {
namespace {

using Shot = demo::TwoCameras::Shot;

// Both rear cameras under one driver, whose lists of previews and stills the tests clear and then
// judge. The channel numbers are used in arithmetic and as indices: wide is 0 and tele is 1, so
// "tele - ch" is the other camera and 0b11 is the mask of both.
struct WholePair : WholeCamera {
    static constexpr std::uint32_t binned = 8;

    // What a test sets in it.history or it.before_start has to be there before this call, which
    // starts the streams. The tests wrap it in ASSERT_NO_FATAL_FAILURE, since an ASSERT in a
    // helper leaves the helper but not the test.
    void begin(std::uint32_t period) {
        system.board.scene().surfaces = chip::subjects::grey_card();
        ASSERT_TRUE(it.start(binned, period) && it.pass(14));
    }
    /// In their hue, but for the 4 % by which the modules differ: the host's model leaves that out,
    /// and a photograph's curves stretch it.
    static void expect_alike(const Shot& one, const Shot& other) {
        // Red and blue are divided by green, which takes the brightness out and leaves the hue.
        // For example {105, 100, 98} and {50, 50, 50} differ by 0.05 and 0.02 and pass; {110, 100,
        // 100} against the same grey differs by 0.10 and fails. The factor 1.0 keeps the division
        // from being one of integers.
        for (const std::size_t i : {0u, 2u})
            EXPECT_NEAR(1.0 * one.colour[i] / one.colour[1],
                        1.0 * other.colour[i] / other.colour[1], 0.08)
                << one.frame << " " << other.frame;
    }
    // An order for both needs the mask 0b11 and the group flag; for one camera both are zero and
    // the channel alone decides. The result tells whether the command was accepted, not whether a
    // picture has come.
    bool photograph(std::uint16_t ch, bool both) {
        const sCIspControllerCmdHdrCh header = {
            .dest = {.chBitMask = std::uint16_t(both ? 0b11 : 0), .group = both}};
        return bool(
            camera.ask<CISP_CMD_CH_TIMEMACHINE_CAPTURE_NOW>(ch, {.header = header, .mode = 2}));
    }
    /// While the other one rests.
    void expect_photographs_of(std::uint16_t ch) {
        // The stream must be delivering before the list is cleared, so that a still left from
        // earlier isn't counted. Then the order for both has to be refused and the one for this
        // camera alone has to give a single still.
        ASSERT_TRUE(it.cameras[ch].stream.wait_for_pictures(5));
        stills(ch).clear();
        EXPECT_FALSE(photograph(ch, true));
        EXPECT_TRUE(photograph(ch, false) && it.cameras[ch].stream.wait_for_pictures(40));
        EXPECT_EQ(stills(ch).size(), 1u) << ch;
    }
    /// The previews that belong together by their tags.
    unsigned pairs() {
        // Compares each wide preview with each tele preview, so the two lists needn't begin at the
        // same frame or be equally long. A frame without a partner adds nothing.
        unsigned count = 0;
        for (const Shot& one : previews(wide))
            for (const Shot& other : previews(tele)) {
                // Equal tags alone don't make a pair: the wide frame must also say that two
                // channels were in step. Starts more than 2 apart fail the test, yet the pair is
                // still counted.
                if (one.tag.tag != other.tag.tag || one.tag.chInSync != 2) continue;
                EXPECT_NEAR(one.start, other.start, 2);
                ++count;
            }
        return count;
    }
    /// The tele camera sees less light.
    void expect_usual_ratio_in_burst() {
        // One frame for both cameras, with the exposures left to the automatic dual mode. The
        // lists are cleared first and the last still of each is compared, so earlier photographs
        // have no part in the ratio.
        sCIspCmdChAEBracketingDualParamsSet burst;
        burst.header = {.dest = {.chBitMask = 0b11, .group = 1}};
        burst.count = 1;
        stills(wide).clear();
        stills(tele).clear();
        ASSERT_TRUE(camera.ask<CISP_CMD_CH_AE_BRACKETING_MODE_SET>(
                        wide, {.mode = AE_BRACKET_MODE_DUAL_AUTO}) &&
                    camera.ask<CISP_CMD_CH_AE_BRACKETING_DUAL_PARAMS_SET>(wide, burst) &&
                    it.pass(20));
        ASSERT_TRUE(!stills(wide).empty() && !stills(tele).empty());
        // The tele still must have between 1.69 and 1.81 times the wide one's exposure. Both lists
        // were found filled just before, as back() of an empty vector is undefined.
        EXPECT_NEAR(stills(tele).back().exposure() / stills(wide).back().exposure(), 1.7535, 0.06);
    }
    /// For two frames or so.
    void break_link(std::uint16_t ch) {
        // The receiver takes a mask of lanes, not a number: lane 2 becomes 0b100. Writing 0
        // afterwards mends the link for whichever camera was cut off.
        const int lane = CBoardServices::ConnectivitiesGet(ch)->phys[0];
        system.board.link_receiver().cut_lanes = static_cast<std::uint8_t>(1 << lane);
        pass(30);
        system.board.link_receiver().cut_lanes = 0;
    }
    std::vector<Shot>& previews(std::uint16_t ch) { return it.cameras[ch].previews; }
    std::vector<Shot>& stills(std::uint16_t ch) { return it.cameras[ch].stills; }

    // Built from the camera that the base class owns, which exists by then, as bases are built
    // before members.
    demo::TwoCameras it{camera};
};

// The lead goes from wide to tele and back. Each change is judged over the frames that follow it,
// the first ones included, so a jump in exposure or brightness shows even if it settles later.
TEST_F(WholePair, ANewMasterTakesTheExposureOverAndFollowsTheLight) {
    ASSERT_NO_FATAL_FAILURE(begin(1));
    const Shot before = previews(wide).back();
    const Shot before_tele = previews(tele).back();
    expect_alike(before, before_tele);
    // Leaves just the frames since the change for the loops below; "before" and "before_tele" are
    // copies and so survive the clearing.
    previews(tele).clear();
    ASSERT_TRUE(it.lead_with(tele) && it.pass(16));
    for (const Shot& shot : previews(tele))
        EXPECT_NEAR(shot.exposure() / before_tele.exposure(), 1, 0.15) << shot.frame;
    // Its tones have adapted to the scene, though both have just started.
    for (const Shot& shot : previews(tele))
        EXPECT_NEAR(shot.colour[1], before.colour[1], 12) << shot.frame;
    // Its own white balance, from the engine's second pipe of statistics. It glides there from the
    // one that it had as a slave, and the host's table of whites leaves some tint to either camera.
    const chip::Rgb8 grey = previews(tele).back().colour;
    EXPECT_NEAR(grey[0], grey[1], 7);
    EXPECT_NEAR(grey[2], grey[1], 7);

    // Tele leads now, so the wide camera, which is the one measured, has to follow. A third of the
    // light asks for three times the exposure; 2.4 to 3.6 times passes.
    system.board.scene().light.lux /= 3;
    ASSERT_TRUE(it.pass(16));
    EXPECT_NEAR(previews(wide).back().exposure() / before.exposure(), 3, 0.6);
    expect_alike(previews(wide).back(), previews(tele).back());

    // The level is taken from the camera that gives up the lead, and the new leader's frames must
    // stay within 10 of it from the first one on.
    const int level = previews(tele).back().colour[1];
    previews(wide).clear();
    ASSERT_TRUE(it.lead_with(wide) && it.pass(6));
    for (const Shot& shot : previews(wide))
        EXPECT_NEAR(shot.colour[1], level, 10) << shot.frame;
    EXPECT_TRUE(it.stop());
}

TEST_F(WholePair, ThePreviewsWhiteFollowsTheLightAlsoWhileTheOtherCameraMeasures) {
    ASSERT_NO_FATAL_FAILURE(begin(1));
    // The wide camera is named for the statistics before tele gets the lead, so that the two roles
    // are asked for on different cameras.
    ASSERT_TRUE(camera.ask<CISP_CMD_STATS_MASTER_SET>({.channel = wide, .mode = 1}) &&
                it.lead_with(tele) && it.pass(8));
    // The change of colour comes when the roles are settled, and 60 passes give the white time to
    // glide to it.
    system.board.scene().light.kelvin = 3000;
    ASSERT_TRUE(it.pass(60));
    expect_alike(previews(wide).back(), previews(tele).back());
    EXPECT_TRUE(it.stop());
}

/// Frames are counted anew, so the old stream's numbers must not hold the new one's white back.
TEST_F(WholePair, ARestartBesideTheHostsJobsFollowsTheLight) {
    ASSERT_NO_FATAL_FAILURE(begin(1));
    // Together with the 14 passes of begin() this makes 100 before the restart, so the old
    // stream's frame numbers are well above those with which the new one begins.
    ASSERT_TRUE(it.pass(70) && it.lead_with(tele) && it.pass(8) && it.lead_with(wide) &&
                it.pass(8));
    chip::HostJobs jobs(camera, wide);
    // The jobs start before the streams stop and live to the end of the test, so the restart
    // happens beside them. The light changes while nothing streams, which leaves the new streams
    // to find it by themselves.
    ASSERT_TRUE(jobs.start(GENERAL_PROCESSING_STRIP) && it.stop());
    system.board.scene().light.kelvin = 3000;
    // The streams are set up by hand here because the cameras themselves stay started; begin()
    // would start the whole pair again.
    for (chip::PreviewStream* const stream : {&it.cameras[wide].stream, &it.cameras[tele].stream})
        ASSERT_TRUE(stream->configure(binned, 528, 378) && stream->start(8));
    ASSERT_TRUE(it.pass(60));
    expect_alike(previews(wide).back(), previews(tele).back());
    EXPECT_TRUE(it.stop());
}

TEST_F(WholePair, ACameraThatStartsLockedCanBeUnlocked) {
    ASSERT_NO_FATAL_FAILURE(begin(1));
    // The lock is set while tele streams and is meant to last over the restart that follows. It is
    // released only after eight passes of the new stream.
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_AE_UPDATE_SUSPEND>(tele));
    ASSERT_TRUE(it.cameras[tele].stream.stop() &&
                it.cameras[tele].stream.configure(binned, 528, 378) &&
                it.cameras[tele].stream.start(6));
    ASSERT_TRUE(it.pass(8) && camera.ask<CISP_CMD_CH_AE_UPDATE_RESUME>(tele));
    // Tele gets the lead so that the exposure judged below is its own. Had the lock stayed, the
    // ratio would be near 1 instead of 3.
    ASSERT_TRUE(it.lead_with(tele) && it.pass(16));
    const double before = previews(tele).back().exposure();
    system.board.scene().light.lux /= 3;
    ASSERT_TRUE(it.pass(16));
    EXPECT_NEAR(previews(tele).back().exposure() / before, 3, 0.6);
    EXPECT_TRUE(it.stop());
}

// The leader rests while the light falls to a third. If its roles stayed with it, nobody would
// adapt the exposure, and the other camera's ratio would stay at 1. Then the leader wakes, both
// must agree in hue again, and a photograph of both must work.
TEST_F(WholePair, WhoeverRestsLeavesItsRolesToTheOther) {
    it.history = 2;
    ASSERT_NO_FATAL_FAILURE(begin(3));
    for (const std::uint16_t master : {wide, tele}) {
        const std::uint16_t other = tele - master;
        ASSERT_TRUE(it.lead_with(master) && it.pass(20));
        // Measured anew in each round, since the light is divided by three twice: the second round
        // begins with a third of it and ends with a ninth.
        const double before = previews(other).back().exposure();
        ASSERT_TRUE(camera.ask<CISP_CMD_CH_STANDBY>(master, {.enter = 1}));
        system.board.scene().light.lux /= 3;
        // This also waits for more than 40 pictures of the remaining camera, in which its exposure
        // can settle before it is compared.
        expect_photographs_of(other);
        EXPECT_NEAR(previews(other).back().exposure() / before, 3, 0.6) << master;
        ASSERT_TRUE(camera.ask<CISP_CMD_CH_STANDBY>(master, {.enter = 0}) && it.pass(20));
        expect_alike(previews(wide).back(), previews(tele).back());
        EXPECT_TRUE(it.snapshot());
    }
    EXPECT_TRUE(it.stop());
}

TEST_F(WholePair, ACameraThatLeadsAsItWakesHasTheWhiteOfTheLightThatIsOnByThen) {
    ASSERT_NO_FATAL_FAILURE(begin(1));
    // Tele has to know the old light first, hence the 30 passes before its rest. The light then
    // changes while it can't see it.
    ASSERT_TRUE(it.pass(30) && camera.ask<CISP_CMD_CH_STANDBY>(tele, {.enter = 1}));
    system.board.scene().light.kelvin = 3000;
    ASSERT_TRUE(it.cameras[wide].stream.wait_for_pictures(80));
    // The reference is the wide camera's picture after 80 frames in the new light. Tele's old
    // previews are dropped, so the loop judges the frames since its waking.
    const Shot before = previews(wide).back();
    previews(tele).clear();
    // The lead is given while tele still rests, so its first frame is already a leader's. It must
    // have the new white at once and not glide there from the old one.
    ASSERT_TRUE(it.lead_with(tele) && camera.ask<CISP_CMD_CH_STANDBY>(tele, {.enter = 0}) &&
                it.pass(8));
    for (const Shot& shot : previews(tele))
        expect_alike(shot, before);
    EXPECT_TRUE(it.stop());
}

/// With statistics from memory, only the history matches its frames, and the first has no partner.
TEST_F(WholePair, AFollowerThatWakesHasTheWhiteOfTheLightThatIsOnByThen) {
    // The hook runs for each channel and replaces the usual setting up, which is why it configures
    // the preview and the still output itself. False from it stands for a command that was
    // refused.
    it.before_start = [this](std::uint16_t ch) {
        constexpr std::uint16_t from_memory = 3;
        chip::PreviewStream& stream = it.cameras[ch].stream;
        return camera.ask<CISP_CMD_CH_DSC_STREAMING_MODE_SET>(ch, {.value = from_memory}) &&
               stream.configure(binned, 528, 378) && stream.set_output(stream.still, 528, 378);
    };
    ASSERT_NO_FATAL_FAILURE(begin(1));
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_STANDBY>(tele, {.enter = 1}));
    system.board.scene().light.kelvin = 3000;
    ASSERT_TRUE(it.pass(80));
    previews(tele).clear();
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_STANDBY>(tele, {.enter = 0}) && it.pass(8));
    // Without this a camera that never woke would pass, as the loop below checks nothing when
    // there are no previews.
    EXPECT_FALSE(previews(tele).empty());
    for (const Shot& shot : previews(tele))
        expect_alike(shot, previews(wide).back());
    EXPECT_TRUE(it.stop());
}

// Three ways in which the partner fails a photograph of both: it goes to rest right behind the
// order, one pass later in the second round, and at last sends no frames at all. The wide camera's
// still has to come regardless.
TEST_F(WholePair, APhotographOfBothComesThoughOneRestsBehindItOrIsSilent) {
    it.history = 2;
    ASSERT_NO_FATAL_FAILURE(begin(3));
    for (unsigned later = 0; later < 2; ++later) {
        stills(wide).clear();
        // The rest is ordered directly after the photograph, with no pass between them, so the
        // order may still be under way when the partner leaves.
        ASSERT_TRUE(it.pass(1 + later) && photograph(wide, true) &&
                    camera.ask<CISP_CMD_CH_STANDBY>(tele, {.enter = 1}) && it.pass(20));
        EXPECT_EQ(stills(wide).size(), 1u) << later;
        ASSERT_TRUE(camera.ask<CISP_CMD_CH_STANDBY>(tele, {.enter = 0}) && it.pass(20));
    }
    system.cameras[tele].mute(true);
    stills(wide).clear();
    // Of these 70 passes the photograph may need some until the silent camera is given up. The
    // next order is for wide alone and must work too; the count of 2 covers both.
    ASSERT_TRUE(it.pass(8) && photograph(wide, true) && it.pass(70));
    EXPECT_TRUE(photograph(wide, false) && it.pass(20));
    EXPECT_EQ(stills(wide).size(), 2u);
    system.cameras[tele].mute(false);
    EXPECT_TRUE(it.stop());
}

TEST_F(WholePair, APhotographDoesntWaitForACameraThatCouldntWake) {
    ASSERT_NO_FATAL_FAILURE(begin(3));
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_STANDBY>(tele, {.enter = 1}));
    ASSERT_TRUE(it.cameras[wide].stream.wait_for_pictures(5));
    // Muted before the loop below, so that tele, which already rests, can't send frames either.
    system.cameras[tele].mute(true);
    // Harmless commands are sent until one is refused, which shows that the channel's queue is
    // full. The command to wake is then refused too, and the firmware is left with a camera that
    // should have come back but hasn't.
    while (camera.ask<CISP_CMD_CH_FACE_DETECTION_IMAGE_ORIENTATION_SET>(tele, {.value = 0})) {
    }
    ASSERT_FALSE(camera.ask<CISP_CMD_CH_STANDBY>(tele, {.enter = 0})) << "its queue is full";
    // As tele still rests, the order for both must be refused, and the one for wide alone must not
    // wait for tele.
    expect_photographs_of(wide);
    system.cameras[tele].mute(false);
    EXPECT_TRUE(it.stop());
}

TEST_F(WholePair, ASnapshotAndABracketGivePairs) {
    ASSERT_NO_FATAL_FAILURE(begin(3));
    // Tele leads in the first three rounds and wide in the last, with 1, 4, 7 and 10 passes before
    // the snapshot, so the order meets the streams at different moments after a change.
    for (unsigned later = 0; later < 4; ++later) {
        ASSERT_TRUE(it.lead_with(later < 3 ? tele : wide) && it.pass(1 + 3 * later) &&
                    it.snapshot())
            << later;
        EXPECT_EQ(stills(wide)[0].tag.tag, stills(tele)[0].tag.tag);
        expect_alike(stills(wide)[0], stills(tele)[0]);
    }
    // Shared by the automatic and the manual burst. Of the four stills the first isn't one of the
    // three steps and is left out. The others are measured against the middle one: 2 to the power
    // of i - 2 gives 0.5, 1 and 2 for i from 1 to 3.
    const auto expect_doubling = [this] {
        ASSERT_TRUE(stills(wide).size() == 4 && stills(tele).size() == 4);
        for (std::size_t i = 1; i < 4; ++i) {
            EXPECT_EQ(stills(wide)[i].tag.tag, stills(tele)[i].tag.tag);
            EXPECT_NEAR(stills(wide)[i].exposure() / stills(wide)[2].exposure(),
                        std::pow(2, i - 2.0), 0.05);
            // At each step tele must keep the same ratio to the wide still of the same index, so
            // its exposures double as well.
            EXPECT_NEAR(stills(tele)[i].exposure() / stills(wide)[i].exposure(), 2.8286, 0.06);
        }
    };
    ASSERT_TRUE(it.bracket());
    expect_doubling();
    // By hand the host exposes one of them, whatever mode the last burst had.
    stills(wide).clear(), stills(tele).clear();
    // The times 2000, 4000 and 8000 at equal gains have the same ratios to the middle one as the
    // automatic burst, 0.5, 1 and 2, so the same check serves. The mode is set to another one
    // first, which the manual burst must not depend on.
    ASSERT_TRUE(
        camera.ask<CISP_CMD_CH_AE_BRACKETING_MODE_SET>(wide, {.mode = AE_BRACKET_MODE_DUAL_HDR}) &&
        camera.ask<CISP_CMD_CH_AE_BRACKETING_MANUAL_SET>(
            wide, {.header = {.dest = {.chBitMask = 0b11, .group = 1}},
                   .count = 3,
                   .times = {2000, 4000, 8000},
                   .gains = {256, 256, 256}}) &&
        it.pass(20));
    expect_doubling();
    EXPECT_TRUE(it.pass(3) && it.stop());
}

TEST_F(WholePair, DepthHoldsNoPreviewWhenTheHostKeepsTheOtherCamerasPictures) {
    // Sets up depth for both cameras before they stream. A row of 640 pixels at two bytes each
    // gives the stride of 1280.
    it.before_start = [this](std::uint16_t ch) {
        return camera.ask<CISP_CMD_CH_PDE_OUTPUT_CONFIG>(
                   ch, {.output = 3, .width = 640, .height = 480, .stride = 1280}) &&
               camera.ask<CISP_CMD_CH_PDE_OUTPUT_ENABLE>(ch, {.first = 1});
    };
    ASSERT_NO_FATAL_FAILURE(begin(1));
    ASSERT_TRUE(it.lead_with(tele) && it.pass(10));
    // From here on nobody listens to tele's deliveries. Depth needs both cameras, yet 30 more wide
    // pictures must come.
    camera.listen(tele, nullptr);
    EXPECT_TRUE(it.cameras[wide].stream.wait_for_pictures(30));
}

TEST_F(WholePair, DepthComesWhileTheTeleCameraLeadsAndHoldsNothingBackWhoeverDoes) {
    // One depth picture takes 1280 × 480 = 614400 bytes; the hook below lends six such buffers to
    // each camera.
    constexpr std::uint32_t output = 3, pool = 15, stride = 1280, height = 480;
    it.history = 4;
    it.before_start = [this](std::uint16_t ch) {
        return camera.ask<CISP_CMD_CH_PDE_OUTPUT_CONFIG>(
                   ch, {.output = output, .width = 640, .height = height, .stride = stride}) &&
               camera.lend(ch, pool, 6, {stride * height});
    };
    ASSERT_NO_FATAL_FAILURE(begin(3));
    // Four rounds: each leader with depth for photographs alone, then for previews and
    // photographs. Each round sets both flags anew on both channels, so nothing is left over from
    // the one before.
    for (const std::uint16_t leader : {wide, tele})
        for (const auto& [previewed, photographed] : {std::pair{0, 1}, {1, 1}}) {
            SCOPED_TRACE(testing::Message() << leader << previewed << photographed);
            for (const std::uint16_t ch : {wide, tele})
                ASSERT_TRUE(camera.ask<CISP_CMD_CH_PDE_OUTPUT_ENABLE>(
                    ch, {.first = std::uint8_t(previewed), .second = std::uint8_t(photographed)}));
            // The engine's count only grows, so it is noted before the change of leader and
            // compared at the end of the round.
            const std::size_t measured = system.board.depth_engine().passes();
            ASSERT_TRUE(it.lead_with(leader) && it.pass(6));
            EXPECT_TRUE(it.snapshot());
            const std::uint16_t follower = tele - leader;
            // The follower is watched here, as its frames are the ones that could be kept waiting
            // for a depth that the leader's side never asks for.
            previews(follower).clear();
            EXPECT_TRUE(it.pass(8));
            EXPECT_GE(previews(follower).size(), 2u);
            // Compares two truths: with tele leading the engine must have worked, and with wide
            // leading it must not have run once.
            EXPECT_EQ(system.board.depth_engine().passes() > measured, leader == tele);
        }
    stills(wide).clear(), stills(tele).clear();
    // The burst goes to tele alone, without a group in its header. Three values give four stills,
    // as in the other bursts here, and the wide camera gives none.
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_AE_BRACKETING_PARAMS_SET>(
                    tele, {.count = 3, .values = {-256, 0, 256}}) &&
                it.pass(20));
    EXPECT_EQ(stills(tele).size(), 4u) << "a burst of one camera has no partner to wait for";
    EXPECT_EQ(stills(wide).size(), 0u);
    EXPECT_TRUE(it.stop());
}

TEST_F(WholePair, DepthOfOneCameraAloneHoldsNoPreviewBack) {
    // The output is configured on both channels but enabled on neither; the loop below enables one
    // at a time.
    it.before_start = [this](std::uint16_t ch) {
        return bool{camera.ask<CISP_CMD_CH_PDE_OUTPUT_CONFIG>(
            ch, {.output = 3, .width = 640, .height = 480, .stride = 1280})};
    };
    ASSERT_NO_FATAL_FAILURE(begin(3));
    ASSERT_TRUE(it.lead_with(tele) && it.pass(6));
    for (const std::uint16_t ch : {tele, wide}) {
        ASSERT_TRUE(camera.ask<CISP_CMD_CH_PDE_OUTPUT_ENABLE>(ch, {.first = 1}));
        // The previews from before the switch are dropped, so the delays judged are those with
        // depth on. It is tele's previews that are judged in both rounds, also when wide has the
        // output.
        previews(tele).clear();
        EXPECT_TRUE(it.pass(12)) << ch;
        for (const Shot& shot : previews(tele))
            EXPECT_LT(shot.delay, 40) << ch << " " << shot.frame;
        // Off again before the next round, or both would have it by then and it wouldn't be a test
        // of one alone.
        ASSERT_TRUE(camera.ask<CISP_CMD_CH_PDE_OUTPUT_ENABLE>(ch, {.first = 0}));
    }
    EXPECT_TRUE(it.stop());
}

TEST_F(WholePair, DepthComparesTheSameViewAlsoWhenTheZoomWasSetBeforeTheStart) {
    using Report = sCIspMetaDataSharedOpticalCenter;
    constexpr std::uint32_t of_depths_input = 0x140F;
    // The zoom is set here, ahead of the streams. 0x480 is 1152, or 1.125 in steps of 1/1024, and
    // the width expected below follows from it: 1.125 × 528 / 2 = 297, give or take 8.
    it.before_start = [this](std::uint16_t ch) {
        return camera.ask<CISP_CMD_CH_PDE_OUTPUT_CONFIG>(
                   ch, {.output = 3, .width = 640, .height = 480, .stride = 1280}) &&
               camera.ask<CISP_CMD_CH_PDE_OUTPUT_ENABLE>(ch, {.first = 1}) &&
               camera.ask<CISP_CMD_CH_META_DATA_ENABLE>(
                   ch, {.section = Report::section, .enable = 1}) &&
               camera.ask<CISP_CMD_CH_PROPERTY_WRITE>(ch,
                                                      {.property = of_depths_input, .value = 1}) &&
               camera.ask<CISP_CMD_CH_ZOOM_FACTOR_SET>(ch, {.value = 0x480});
    };
    // Declared before the listener that fills it. Each delivery with metadata overwrites it, so
    // the check sees the last one; without any the width stays 0 and the check fails.
    Report seen = {};
    it.cameras[wide].stream.on_delivery = [&](const chip::CameraHost::Delivery& delivery) {
        const auto words = delivery.of(CISP_POOL_META);
        if (!words.empty()) seen = *HostBlock(words.data(), words.size()).section<Report>();
    };
    ASSERT_NO_FATAL_FAILURE(begin(1));
    // The tele camera sees half as much.
    EXPECT_NEAR(seen.pdeCrop.width, 1.125 * 528 / 2, 8);
    EXPECT_TRUE(it.stop());
}

// Depth is on for previews and photographs alike, and the photograph is the oldest frame of the
// history, which was taken before the order. It must come with a depth picture of its own.
TEST_F(WholePair, APhotographFromTheHistoryHasDepthBesidePreviewsThatHaveIt) {
    constexpr std::uint32_t pool = 15, stride = 1280, height = 480;
    constexpr std::uint16_t oldest = 0;
    it.history = 4;
    it.before_start = [this](std::uint16_t ch) {
        return camera.ask<CISP_CMD_CH_PDE_OUTPUT_CONFIG>(
                   ch, {.output = 3, .width = 640, .height = height, .stride = stride}) &&
               camera.lend(ch, pool, 6, {stride * height}) &&
               camera.ask<CISP_CMD_CH_PDE_OUTPUT_ENABLE>(ch, {.first = 1, .second = 1});
    };
    ASSERT_NO_FATAL_FAILURE(begin(1));
    // Counters, of which "previews" hides the fixture's method of that name within this test.
    unsigned photographs = 0, previews = 0;
    it.cameras[tele].stream.on_delivery = [&](const chip::CameraHost::Delivery& delivery) {
        // Deliveries without a depth picture are passed over, so the counters tell how many
        // photographs and previews had one in the same delivery.
        if (delivery.of(pool).empty()) return;
        photographs += !delivery.of(CISP_POOL_CAPTURE_FULL_RES).empty();
        previews += !delivery.of(CISP_POOL_RENDERED).empty();
    };
    ASSERT_TRUE(it.lead_with(tele) && it.pass(6) && it.snapshot(oldest));
    EXPECT_EQ(photographs, 1u);
    EXPECT_GE(previews, 4u);
    EXPECT_TRUE(it.stop());
}

TEST_F(WholePair, AHistoryDoesntHoldThePreviewBack) {
    // Four frames are kept for later photographs. The preview must still show each frame at once
    // and not when it leaves the history.
    it.history = 4;
    ASSERT_NO_FATAL_FAILURE(begin(1));
    for (const Shot& shot : previews(wide))
        EXPECT_LT(shot.delay, 20) << shot.frame;
    EXPECT_TRUE(it.stop());
}

TEST_F(WholePair, ExposureFollowsTheLightWhenTheyHaveFallenInStepAgain) {
    ASSERT_NO_FATAL_FAILURE(begin(1));
    // Lets the exposure settle, as the value taken next is the measure for the light's later fall.
    ASSERT_TRUE(it.pass(60));
    const double before = previews(wide).back().exposure();
    // First out of step, then in step again, each time on both channels and with ten passes for it
    // to take effect.
    for (const bool inStep : {false, true}) {
        for (const std::uint16_t ch : {wide, tele})
            EXPECT_TRUE(camera.ask<CISP_CMD_CH_MS_SYNC_SET>(ch, {.value = inStep}));
        EXPECT_TRUE(it.pass(10));
    }
    ASSERT_TRUE(it.lead_with(wide));
    system.board.scene().light.lux /= 3;
    ASSERT_TRUE(it.pass(20));
    // Shows that the pair really is in step again. Otherwise the exposure could follow the light
    // simply because each camera went on by itself.
    EXPECT_GT(previews(wide).back().tag.chInSync, 1u);
    EXPECT_NEAR(previews(wide).back().exposure() / before, 3, 0.6);
    EXPECT_TRUE(it.stop());
}

TEST_F(WholePair, AnExposureIsLockedOnlyWhenTheOtherCameraHasStarted) {
    ASSERT_NO_FATAL_FAILURE(begin(1));
    // A long rest, after which tele needs some time until its first frame. The commands that
    // follow fall into this gap.
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_STANDBY>(tele, {.enter = 1}));
    pass(300);
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_STANDBY>(tele, {.enter = 0}));
    // Refused, since tele has been told to wake but hasn't delivered yet. Releasing a lock must be
    // accepted in the same state, though there is none.
    EXPECT_FALSE(camera.ask<CISP_CMD_CH_AE_UPDATE_SUSPEND>(wide));
    EXPECT_TRUE(camera.ask<CISP_CMD_CH_AE_UPDATE_RESUME>(wide)) << "nothing is locked";
    // The same order is repeated once the tag shows both in step, and is accepted then.
    ASSERT_TRUE(it.pass(20));
    EXPECT_GT(previews(wide).back().tag.chInSync, 1u);
    EXPECT_TRUE(camera.ask<CISP_CMD_CH_AE_UPDATE_SUSPEND>(wide));
    ASSERT_TRUE(it.pass(10));
    const double locked = previews(wide).back().exposure();
    // With the lock the exposure may move by 1 % at most, where the unlocked one would triple.
    system.board.scene().light.lux /= 3;
    ASSERT_TRUE(it.pass(20));
    EXPECT_NEAR(previews(wide).back().exposure() / locked, 1, 0.01);
    EXPECT_TRUE(it.stop());
}

TEST_F(WholePair, TheFollowersLimitsAreThoseThatTheHostHasSet) {
    ASSERT_NO_FATAL_FAILURE(begin(1));
    // Little light, so that the exposure becomes long. The time must exceed 8000 before any limit
    // is set, or the limit of 5000 below would cut nothing.
    system.board.scene().light.lux = 20;
    ASSERT_TRUE(it.pass(40));
    const unsigned before = previews(tele).back().microseconds;
    ASSERT_GT(before, 8000u);
    // The cap on the gain must leave the time as it is, within a tenth. Then the limit on the time
    // is set by itself, so the two effects can be told apart.
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_AE_GAIN_CAP_SET>(tele, {.value = 0x1000}) && it.pass(8));
    EXPECT_NEAR(previews(tele).back().microseconds, before, before / 10.0);
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_AE_INTEGRATION_TIME_MAX_SET>(tele, {.value = 5000}) &&
                it.pass(8));
    EXPECT_LE(previews(tele).back().microseconds, 5010u);

    // A configuration brings limits of its own.
    EXPECT_TRUE(it.stop() && it.cameras[tele].stream.configure(binned, 528, 378));
    // After the new configuration both limits must read 0, although the host set both of them
    // above. The answer is dereferenced at once, so the property must be readable on a configured
    // channel.
    for (const std::uint32_t limit :
         {property::follower_gain_cap, property::follower_longest_exposure})
        EXPECT_EQ(camera.ask<CISP_CMD_CH_PROPERTY_READ>(tele, {.property = limit})->value, 0u)
            << limit;
}

/// The wide camera's frames are larger and compressed, and both take their buffers from one pool.
/// Meanwhile it processes its host's frames.
TEST_F(WholePair, TheOneThatFollowsMayStartFirst) {
    constexpr std::uint32_t unbinned = 2;
    system.board.isp().set_detail(chip::Detail{24});
    ASSERT_TRUE(camera.start(1 << wide | 1 << tele));
    // The two cameras differ on purpose: wide runs unbinned and compressed, tele binned and
    // uncompressed. Whichever starts first must not fix the pool at a size that fails the other.
    for (const std::uint16_t ch : {wide, tele})
        ASSERT_TRUE(it.cameras[ch].stream.configure(ch == wide ? unbinned : binned, 528, 378) &&
                    camera.ask<CISP_CMD_CH_MS_SYNC_SET>(ch, {.value = 1}) &&
                    camera.ask<CISP_CMD_CH_SIF_PIXEL_FORMAT_SET>(
                        ch, {.format = FE_PIXEL_FORMAT_RAW10, .compress = ch == wide}));
    // Wide leads without streaming: it only processes frames from the host. Tele, which follows
    // it, must still deliver its three pictures.
    ASSERT_TRUE(it.lead_with(wide) && camera.ask<CISP_CMD_CH_RAW_FRAME_PROCESS_START>(wide) &&
                it.cameras[tele].stream.start());
    EXPECT_TRUE(it.cameras[tele].stream.wait_for_pictures(3)) << "alone";
    // The same stream that was configured above now becomes live, once the host's processing has
    // stopped, and then the two must form pairs.
    chip::PreviewStream& leader = it.cameras[wide].stream;
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_RAW_FRAME_PROCESS_STOP>(wide) &&
                leader.set_output(leader.preview, 528, 378) && leader.start() && it.pass(24));
    EXPECT_GT(pairs(), 1u);
    EXPECT_TRUE(it.stop());
}

/// A film gives no pulses, and needs none.
TEST_F(WholePair, AFilmAndTheOtherCamerasStreamGoOnWhoeverStartsAndStops) {
    // Only the wide camera is told to run in step, which makes it in turn the one that plays and
    // the one that streams beside the film.
    ASSERT_TRUE(camera.start(1 << wide | 1 << tele) &&
                camera.ask<CISP_CMD_CH_MS_SYNC_SET>(wide, {.value = 1}));
    for (const std::uint16_t ch : {tele, wide}) {
        SCOPED_TRACE(ch);
        demo::Cinema cinema(camera, ch, binned);
        chip::PreviewStream& other = it.cameras[tele - ch].stream;
        // The size is read at the moment of the call, so each call asks for three further frames
        // and not for a fixed total.
        const auto goes_on = [&] { return cinema.wait_for(cinema.shown.size() + 3); };
        ASSERT_TRUE(cinema.record("film", 2, [] {}) && cinema.play("film", 2, true) && goes_on());
        // The other camera starts and later stops while the film runs. The film is asked to go on
        // after each of these steps, so a halt can be put down to one of them.
        ASSERT_TRUE(other.configure(binned, 528, 378) && other.start());
        EXPECT_TRUE(other.wait_for_pictures(3) && goes_on());
        EXPECT_TRUE(other.stop() && goes_on() && cinema.stop());
    }
}

TEST_F(WholePair, TwoFilmsHaveTheirFramesInPairsWhoeverStartsFirst) {
    ASSERT_TRUE(camera.start(1 << wide | 1 << tele) && it.lead_with(wide));
    // Indexed by channel below, so wide has to stand before tele.
    demo::Cinema films[] = {{camera, wide, binned}, {camera, tele, binned}};
    for (const std::uint16_t ch : {wide, tele})
        ASSERT_TRUE(films[ch].record(std::to_string(ch), 2, [] {}) &&
                    camera.ask<CISP_CMD_CH_MS_SYNC_SET>(ch, {.value = 1}) &&
                    camera.ask<CISP_CMD_CH_FRAME_SKIPPING_RATIO>(ch, {.value = 1}));
    // Called with the film already ordered, so the stream's first frames come from it. In the
    // second use, for tele alone, no film is ordered and the stream is live.
    const auto starts = [&](std::uint16_t ch) {
        chip::PreviewStream& stream = it.cameras[ch].stream;
        return stream.configure(binned, 528, 378) && stream.start();
    };
    // Both orders of starting. The cast in the inner list is needed because "tele - first" is an
    // int, and a braced list takes one type.
    for (const std::uint16_t first : {tele, wide}) {
        for (const std::uint16_t ch : {first, std::uint16_t(tele - first)})
            ASSERT_TRUE(films[ch].order(std::to_string(ch), 2, true) && starts(ch));
        EXPECT_TRUE(it.cameras[tele].stream.wait_for_pictures(8));
        EXPECT_EQ(previews(tele).back().tag.chInSync, 2u) << first;
        // Tele stops and starts again without its film while wide's goes on. The stop at the end
        // of the round lets the next order begin from rest.
        ASSERT_TRUE(it.cameras[tele].stream.stop() && starts(tele));
        EXPECT_TRUE(it.cameras[tele].stream.wait_for_pictures(3)) << "live beside a film";
        EXPECT_TRUE(it.stop());
    }
}

// The cameras get other sensors but keep the modules that they had. This is done in the
// constructor, before a test starts any camera.
struct PairWithTwoExposures : WholePair {
    static constexpr std::uint32_t two_exposures = 4;
    PairWithTwoExposures() {
        system.cameras.fit(wide, chip::imx405, system.cameras[wide].module);
        system.cameras.fit(tele, chip::imx505, system.cameras[tele].module);
    }
    // The host's blocks carry encoded tags, so the name is encoded the same way before the
    // comparison. The sum is in bytes over the blocks that the host holds at the moment of the
    // call.
    std::size_t thumbnails() {
        std::uint32_t tag = 0;
        CSharedMemory::EncodeLegacy(arch::tag("HRTN"), &tag, CACHE_MODE_LEGACY);
        std::size_t bytes = 0;
        for (const auto& it : system.host.memory().blocks())
            if (it.tag == tag) bytes += it.memory.size;
        return bytes;
    }
};

/// The wide camera's are larger, and both take them from one pool.
TEST_F(PairWithTwoExposures, ThumbnailsHaveRoomWhicheverStartsFirst) {
    constexpr std::uint32_t halved = 7;
    ASSERT_TRUE(camera.start(1 << wide | 1 << tele));
    // Both cameras are configured and joined before either starts, so the first to start can know
    // what the other will need.
    for (const std::uint16_t ch : {wide, tele}) {
        it.cameras[ch].stream.raw_buffers = 2;
        ASSERT_TRUE(it.cameras[ch].stream.configure(two_exposures, 528, 378) &&
                    camera.ask<CISP_CMD_CH_MULTI_CAM_ENABLE>(ch, {.value = 1}) &&
                    camera.ask<CISP_CMD_CH_MS_SYNC_SET>(ch, {.value = 1}));
    }
    // Indexed by the channel that started first. Each starts alone and stops again, and the room
    // must be the same either way: enough for the larger, whoever asks.
    std::array<std::size_t, 2> room;
    for (const std::uint16_t first : {wide, tele}) {
        ASSERT_TRUE(it.cameras[first].stream.start());
        room[first] = thumbnails();
        EXPECT_TRUE(it.cameras[first].stream.stop());
    }
    // Two zeros would be equal too, so the first has to be more than nothing.
    EXPECT_GT(room[wide], 0u);
    EXPECT_EQ(room[tele], room[wide]);

    // One that begins while the other streams with smaller ones has its own.
    ASSERT_TRUE(it.cameras[wide].stream.configure(halved, 528, 378) &&
                it.cameras[tele].stream.start() &&
                it.cameras[wide].stream.configure(two_exposures, 528, 378) &&
                it.cameras[wide].stream.start());
    // Complaints from the setting up above don't matter; the search covers what is logged while
    // wide delivers its three pictures.
    log.clear();
    EXPECT_TRUE(it.cameras[wide].stream.wait_for_pictures(3));
    EXPECT_THAT(log, testing::Not(testing::HasSubstr("thumbnail buffer")));
}

struct PairWithTwoSmallExposures : WholePair {
    static constexpr std::uint32_t two_exposures = 4;
    PairWithTwoSmallExposures() {
        system.cameras.fit(wide, chip::imx414, system.cameras[wide].module);
        system.cameras.fit(tele, chip::imx514, system.cameras[tele].module);
    }
};

/// Few raw frames have room for both, and are kept for such stills.
TEST_F(PairWithTwoSmallExposures, ABurstHasBothOfEachCamera) {
    ASSERT_TRUE(camera.start(1 << wide | 1 << tele));
    // One list of frame types for each channel. The listeners below keep a reference to it, so it
    // is declared outside the loop; the channel is copied, as the loop's variable ends with its
    // round.
    std::array<std::vector<int>, 2> types;
    for (const std::uint16_t ch : {wide, tele}) {
        chip::PreviewStream& stream = it.cameras[ch].stream;
        constexpr std::uint32_t choice = 3, second_for_stills = 1;
        stream.still_blocks = 6;
        // Three raw buffers only, which is what the test is about: the long and the short exposure
        // of a still have to find room in them.
        stream.raw_buffers = 3;
        stream.on_picture = [&types, ch](const chip::PreviewStream::Picture& picture) {
            const HostBlock block(picture.metadata.data(), picture.metadata.size());
            // Previews are passed over, for their frame types would mix with the stills' and could
            // satisfy the check without a photograph.
            if (picture.output == chip::PreviewStream::still)
                types[ch].push_back(block.section<sCIspMetaDataSharedInput>()->captureFrameType);
        };
        ASSERT_TRUE(stream.configure(two_exposures, 528, 378) &&
                    stream.set_output(stream.still, 528, 378) &&
                    camera.ask<CISP_CMD_CH_CAMERA_CONTROL>(
                        ch, {.first = choice, .second = second_for_stills}) &&
                    camera.ask<CISP_CMD_CH_META_DATA_ENABLE>(
                        ch, {.section = CISP_META_DATA_SIFR, .enable = 1}) &&
                    camera.ask<CISP_CMD_CH_MULTI_CAM_ENABLE>(ch, {.value = 1}) &&
                    camera.ask<CISP_CMD_CH_MS_SYNC_SET>(ch, {.value = 1}));
    }
    ASSERT_TRUE(it.lead_with(wide) && it.cameras[wide].stream.start(8) &&
                it.cameras[tele].stream.start(8) && it.pass(14));
    // A burst of a single frame that asks for both exposures, for both cameras by the mask 0b11
    // and the group.
    sCIspCmdChUnifiedBracketingParamsSet burst;
    burst.header = {.dest = {.chBitMask = 0b11, .group = 1}};
    burst.count = 1;
    burst.frames[0].frameTag = CISP_CAPTURE_FRAME_BOTH;
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_UNIFIED_BRACKETING_PARAMS_SET>(wide, burst) && it.pass(20));
    // Each camera by itself must have given a short exposure; the two lists aren't added together.
    for (const auto& each : types)
        EXPECT_THAT(each, testing::Contains(CISP_CAPTURE_FRAME_SIFR));
    EXPECT_TRUE(it.stop());
}

/// In step, one camera may keep more frames than it has raw buffers by itself.
TEST_F(PairWithTwoSmallExposures, AHistoryOfTwelveHasTheShortExposureOfEach) {
    // The order takes the last four of the twelve places: depth - asked + i gives 8, 9, 10 and 11.
    constexpr std::uint16_t depth = 12, asked = 4;
    it.cameras[wide].stream.still_blocks = 16;
    ASSERT_TRUE(camera.start(1 << wide | 1 << tele));
    for (const std::uint16_t ch : {wide, tele})
        ASSERT_TRUE(it.cameras[ch].stream.configure(ch == wide ? 6 : 7, 424, 240) &&
                    it.cameras[ch].stream.set_output(chip::PreviewStream::still, 424, 240) &&
                    camera.ask<CISP_CMD_CH_MULTI_CAM_ENABLE>(ch, {.value = 1}) &&
                    camera.ask<CISP_CMD_CH_MS_SYNC_SET>(ch, {.value = 1}));
    // The depth is set on the wide channel alone, and after both have joined in step, since it is
    // the pair that may keep so many.
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_TIMEMACHINE_DEPTH_SET>(
        wide, {.depth = depth, .frameSelectionType = 2}));
    // 40 passes are enough to fill the twelve places before the order reaches into them.
    ASSERT_TRUE(it.lead_with(wide) && it.cameras[wide].stream.start(8) &&
                it.cameras[tele].stream.start(8) && it.pass(40));
    sCIspCmdChTimeMachineCaptureNow order = {.retain = 0, .frames = asked, .type = 1};
    for (std::uint8_t i = 0; i < asked; ++i)
        order.entries[i] = {static_cast<std::uint8_t>(depth - asked + i), CISP_CAPTURE_FRAME_SIFR};
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_TIMEMACHINE_CAPTURE_NOW>(wide, order) && it.pass(16));
    EXPECT_FALSE(it.cameras[wide].stills.empty());
    // An order for a short exposure could also be answered with the long one and a complaint, so
    // the log is searched as well.
    EXPECT_THAT(log, testing::Not(testing::HasSubstr("sifr is off")));
    EXPECT_TRUE(it.stop());
}

TEST_F(WholePair, AFocusForBothIsTheTeleCamerasTooWhenThatLeads) {
    constexpr std::uint32_t correct_and_collect = 0x7E, phase_logging = 0x783, requests = 0x40;
    constexpr std::uint32_t continuous_focus = 0x701;
    ASSERT_NO_FATAL_FAILURE(begin(1));
    for (const std::uint16_t ch : {wide, tele})
        ASSERT_TRUE(
            camera.ask<CISP_CMD_VEMRA_CH_FOCUSPIXEL_ENABLE>(ch, {.value = correct_and_collect}));
    // The one-shot focus gives tele a known state, in which the property reads 0. The change to 1
    // can then come only from the command sent to the wide camera.
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_PROPERTY_WRITE>(wide, {{}, phase_logging, requests}) &&
                it.lead_with(tele) && it.pass(8) && camera.ask<CISP_CMD_CH_AF_ONE_SHOT>(tele));
    const auto continues = [&] {
        return camera.ask<CISP_CMD_CH_PROPERTY_READ>(tele, {.property = continuous_focus})->value;
    };
    EXPECT_EQ(continues(), 0u);
    log.clear();
    // Sent on the wide channel while tele leads, with both in the mask. The id 7 is what the log
    // is searched for afterwards.
    ASSERT_TRUE(camera.ask<CISP_CMD_VEMRA_CH_AF_FOCUS_NOW>(
        wide, {.header = {.dest = {.chBitMask = 0b11, .group = 1}},
               .value = {.focusPixelsEnable = 1, .lock = 1, .time = 3000, .id = 7}}));
    EXPECT_EQ(continues(), 1u);
    // Two lines are needed, one for each camera. If there is none at all, first is npos, first + 1
    // wraps round to 0, and the second search fails as it should.
    const std::size_t first = log.find("commandTag = 7");
    EXPECT_NE(log.find("commandTag = 7", first + 1), std::string::npos);
    EXPECT_TRUE(it.stop());
}

/// Only the tele module tells of both lenses.
struct PairMeasuredInOneModule : WholePair {
    PairMeasuredInOneModule() {
        using namespace chip::calibration;
        // Both modules are written in the same way except for the extrinsic entry of the header: 2
        // for tele and 0 for wide.
        for (const std::uint16_t ch : {wide, tele}) {
            Module module = measured_module(ch == wide ? Position::wide : Position::tele,
                                            system.board.scene().optics[ch]);
            module.extrinsic.wideTempCorrectedEFL = 4;
            // Each chart gets one focus code for the whole of its array, 50 for the first, 100 for
            // the second and so on, so no two charts have the same.
            for (int code = 0; auto& chart : module.distortion.charts)
                std::ranges::fill(chart.focus_dac, code += 50);
            system.cameras[ch].module.nvm =
                image_with_header(module, {.build = 2,
                                           .group_build = 1,
                                           .colour = 3,
                                           .shading = 33,
                                           .distortion = 5,
                                           .extrinsic = ch == tele ? 2u : 0u});
        }
    }
};

TEST_F(PairMeasuredInOneModule, TheWideCameraKnowsItsLensThoughItStartsLast) {
    // Two separate starts with tele first: at the moment when wide starts, the module with the
    // data has already been read. The question is then put to wide, and a first word of 0 would
    // mean that it has no fit.
    ASSERT_TRUE(camera.start(1 << tele) && camera.start(1 << wide));
    const auto lens = camera.ask<CISP_CMD_CH_PFL_DAC_FIT_GET>(wide);
    ASSERT_TRUE(lens);
    EXPECT_NE(lens->value.words[0], 0u);
}

/// The wide camera has more of them, and both collect them into the same buffers.
struct PairWithUnlikeFocusPixels : WholePair {
    static constexpr std::uint32_t whole_sensor = 0;

    PairWithUnlikeFocusPixels() {
        system.cameras.fit(wide, chip::imx403, system.cameras[wide].module);
    }
    bool prepare(std::uint16_t ch, std::uint32_t configuration) {
        return camera.start(1 << ch) && it.cameras[ch].stream.configure(configuration, 1056, 756);
    }
    // Switches the collecting on, orders a focus that uses it and looks on for four pictures. The
    // log isn't cleared, so a complaint from any earlier moment of the test fails it too.
    void expect_phase_detection(std::uint16_t ch) {
        constexpr std::uint32_t correct_and_collect = 0x7E;
        ASSERT_TRUE(
            camera.ask<CISP_CMD_VEMRA_CH_FOCUSPIXEL_ENABLE>(ch, {.value = correct_and_collect}) &&
            camera.ask<CISP_CMD_VEMRA_CH_AF_FOCUS_NOW>(
                ch, {.value = {.focusPixelsEnable = 1, .id = 1}}));
        EXPECT_TRUE(it.cameras[ch].stream.wait_for_pictures(4));
        EXPECT_THAT(log, testing::Not(testing::HasSubstr("buffer not available")));
    }
};

TEST_F(PairWithUnlikeFocusPixels, TheyHaveRoomAlsoInACameraThatIsSetUpLater) {
    // Tele comes first with the smaller frames and streams on while wide is set up for its whole
    // sensor. The buffers made for tele are then too small, and room has to be found during its
    // stream.
    for (const std::uint16_t ch : {tele, wide}) {
        ASSERT_TRUE(prepare(ch, ch == wide ? whole_sensor : binned) &&
                    it.cameras[ch].stream.start());
        expect_phase_detection(ch);
    }
    EXPECT_TRUE(it.stop());
}

TEST_F(PairWithUnlikeFocusPixels, TheOldRoomStaysWhenTheHostHasNoneForMore) {
    constexpr std::uint32_t small = 4; // as there is no memory for whole frames of both
    ASSERT_TRUE(prepare(tele, whole_sensor) && it.cameras[tele].stream.start() &&
                prepare(wide, small));
    std::uint32_t tag = 0;
    CSharedMemory::EncodeLegacy(arch::tag("FPC"), &tag, CACHE_MODE_LEGACY);
    bool refused = false;
    // Refuses a single request: one for new memory, with address 0, under the tag of these
    // buffers. The exchange is reached only when both match; it gives false the first time and
    // true later, so later requests get their memory.
    system.host.serve("SHAREDMALLOC", [&](const chip::RingMessage& request) {
        if (request.address != 0 || request.argument != tag || std::exchange(refused, true))
            return system.host.memory().answer(request);
        // An address of 0 with a size of 0 is how the host says that it has none.
        return chip::RingMessage{0, 0, request.argument};
    });
    EXPECT_FALSE(it.cameras[wide].stream.start());
    // Makes sure that the start failed over this refusal and not for another reason. Tele must
    // then still collect with the room that it had.
    EXPECT_TRUE(refused);
    expect_phase_detection(tele);
    EXPECT_TRUE(it.cameras[tele].stream.stop());
}

TEST_F(WholePair, CamerasThatHavePartedHaveRoomForTheirHistories) {
    constexpr std::uint16_t newest = 2;
    ASSERT_NO_FATAL_FAILURE(begin(1));
    // Both leave the step before either asks for a history, hence two loops: in one loop the first
    // history would be set with the partner still in step.
    for (const std::uint16_t ch : {wide, tele})
        ASSERT_TRUE(camera.ask<CISP_CMD_CH_MS_SYNC_SET>(ch, {.value = 0}));
    for (const std::uint16_t ch : {wide, tele})
        ASSERT_TRUE(camera.ask<CISP_CMD_CH_TIMEMACHINE_DEPTH_SET>(
            ch, {.depth = 8, .frameSelectionType = newest}));
    // Eight frames are kept by each camera, so 20 further pictures show that enough buffers are
    // left to go round.
    for (const std::uint16_t ch : {wide, tele})
        EXPECT_TRUE(it.cameras[ch].stream.wait_for_pictures(20)) << ch;
    EXPECT_TRUE(it.stop());
}

TEST_F(WholePair, NoPictureFromBeforeARestComesAfterIt) {
    ASSERT_NO_FATAL_FAILURE(begin(1));
    for (const std::uint16_t leader : {wide, tele}) {
        ASSERT_TRUE(it.lead_with(leader) && it.pass(10));
        // Its last frame waits for the other's.
        for (const std::uint16_t ch : {std::uint16_t(tele - leader), leader})
            ASSERT_TRUE(camera.ask<CISP_CMD_CH_STANDBY>(ch, {.enter = 1}));
        // Long enough for both to have come to rest, so the number read next is that of the last
        // picture delivered.
        pass(500);
        const unsigned before = previews(leader).back().frame;
        previews(leader).clear();
        for (const std::uint16_t ch : {wide, tele})
            ASSERT_TRUE(camera.ask<CISP_CMD_CH_STANDBY>(ch, {.enter = 0}));
        ASSERT_TRUE(it.pass(3));
        // If the last one seen was 40, the first after the rest must be 47 or later only by this
        // rule of more than before + 5, so 46 at the least. A picture held back over the rest
        // would come as 41.
        EXPECT_GT(previews(leader)[0].frame, before + 5) << leader;
    }
    EXPECT_TRUE(it.stop());
}

// The session is created and its cameras are stopped without destroying it. The photographs
// afterwards, in a stay without a session of its own, must still come in pairs.
TEST_F(WholePair, PhotographsTogetherBehindASessionThatNobodyHasEnded) {
    constexpr std::uint32_t both = 1 << wide | 1 << tele;
    sCIspCmdMultiCamSessionCreate session = {.numCh = 2, .chMask = both, .numGrps = 1};
    session.groups[0] = {2, both, 1};
    // The pair alone; the pair with the front camera kept by another client, so that the firmware
    // doesn't become idle at the stop; and a stay in which only wide was started, so tele is in
    // the session's mask without having run.
    constexpr struct {
        std::uint32_t started, other; ///< another client's stay
    } cases[] = {{both, 0}, {both, 1 << front}, {1 << wide, 1 << front}};
    for (const auto [started, other] : cases) {
        // The stop names only the rear pair, so a front camera that was started stays on.
        ASSERT_TRUE(camera.start(started | other) &&
                    camera.ask<CISP_CMD_MULTICAM_SESSION_CREATE>(session) &&
                    camera.ask<CISP_CMD_STOP>({.mode = 1, .channelMask = both}));
        ASSERT_NO_FATAL_FAILURE(begin(3));
        ASSERT_TRUE(it.snapshot()) << started << " " << other;
        EXPECT_EQ(stills(wide)[0].tag.tag, stills(tele)[0].tag.tag);
        EXPECT_TRUE(it.stop() && camera.stop());
    }
}

TEST_F(WholePair, TheLightOfTheOneThatFollowsIsOfItsOwnSession) {
    // In gains where 256 is one, 1024 asks for four times the light. The front camera is started
    // with the pair and isn't in the stop's mask, so it stays when they go.
    constexpr std::uint32_t both = 1 << wide | 1 << tele, four_times = 1024;
    ASSERT_TRUE(camera.start(both | 1 << front) &&
                camera.ask<CISP_CMD_CH_AE_MS_RATIO_SET>(wide, {.value = four_times}) &&
                camera.ask<CISP_CMD_STOP>({.mode = 1, .channelMask = both}));
    ASSERT_NO_FATAL_FAILURE(begin(1));
    // After the restart the usual ratio must hold again; the four times that was set before the
    // stop would show here as a plain difference.
    EXPECT_NEAR(previews(tele).back().exposure() / previews(wide).back().exposure(), 2.8286, 0.06);

    expect_usual_ratio_in_burst();

    // A covered lens is only noticed when both get the light that is expected.
    system.board.scene().surfaces = chip::subjects::room();
    system.board.scene().optics[tele].covered = true;
    // The detection compares the two cameras' light, so it is switched on only after the ratio is
    // known to be right.
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_FOD_ENABLE>(wide, {.value = 1}) && it.pass(20));
    EXPECT_GT(previews(wide).back().covered, 200u);
    EXPECT_TRUE(it.stop());
}

TEST_F(WholePair, GoesOnWhenAFingerIsLookedForInStatisticsThatTheHostHas) {
    constexpr unsigned buffers = 3; // they are large
    ASSERT_TRUE(camera.start(1 << wide | 1 << tele));
    // The statistics go to the host with the metadata, so its buffers hold them while it has the
    // pictures. With three buffers for a stream there are few left for others.
    for (const std::uint16_t ch : {wide, tele})
        ASSERT_TRUE(it.cameras[ch].stream.configure(binned, 528, 378) &&
                    camera.ask<CISP_CMD_CH_MS_SYNC_SET>(ch, {.value = 1}) &&
                    camera.ask<CISP_CMD_CH_FRAME_SKIPPING_RATIO>(ch, {.value = 1}) &&
                    camera.ask<CISP_CMD_CH_META_DATA_ENABLE>(
                        ch, {.section = CISP_META_DATA_STATS, .enable = 1}));
    ASSERT_TRUE(it.lead_with(wide) && it.cameras[wide].stream.start(buffers) &&
                it.cameras[tele].stream.start(buffers) && it.pass(10));
    // They must be in step before the detection is switched on, since it then looks at both
    // cameras.
    EXPECT_EQ(previews(wide).back().tag.chInSync, 2u);
    EXPECT_TRUE(camera.ask<CISP_CMD_CH_FOD_ENABLE>(wide, {.value = 1}) && it.pass(5) && it.stop());
}

TEST_F(WholePair, PhotographsTogetherThoughOneHasEndedAndComeBackWithinTheirSession) {
    constexpr std::uint32_t both = 1 << wide | 1 << tele;
    sCIspCmdMultiCamSessionCreate session = {.numCh = 2, .chMask = both, .numGrps = 1};
    session.groups[0] = {2, both, 1};
    // Each of the two takes a turn at ending alone. The session stays, and begin() brings the
    // camera back into it.
    for (const std::uint16_t ch : {tele, wide}) {
        ASSERT_TRUE(camera.start(both) && camera.ask<CISP_CMD_MULTICAM_SESSION_CREATE>(session) &&
                    camera.ask<CISP_CMD_STOP>({.mode = 1, .channelMask = 1u << ch}));
        ASSERT_NO_FATAL_FAILURE(begin(3));
        ASSERT_TRUE(it.snapshot()) << ch;
        EXPECT_EQ(stills(wide)[0].tag.tag, stills(tele)[0].tag.tag);
        expect_usual_ratio_in_burst();
        // A second session is created without destroying the first. The burst's ratio is checked
        // once more, as the new session must not change it.
        ASSERT_TRUE(camera.ask<CISP_CMD_MULTICAM_SESSION_CREATE>(session)) << "another one";
        expect_usual_ratio_in_burst();
        EXPECT_TRUE(it.stop() && camera.stop());
    }
}

TEST_F(WholePair, PhotographsTogetherThoughOneIsStartedAfterTheOrderToRunInStep) {
    // Configures and starts one camera without a word about running in step, so whatever step
    // there is comes from the order given before.
    const auto stream = [&](std::uint16_t ch) {
        chip::PreviewStream& one = it.cameras[ch].stream;
        one.still_blocks = 6;
        return one.configure(binned, 528, 378) && one.set_output(one.still, 528, 378) &&
               one.start(8);
    };
    constexpr std::uint32_t both = 1 << wide | 1 << tele;
    sCIspCmdMultiCamSessionCreate session = {.numCh = 2, .chMask = both, .numGrps = 1};
    session.groups[0] = {2, both, 1};
    // Starts wide alone and gives it the order, so tele isn't there to hear it. With
    // "withinSession" the order is given inside a session that ends at once, and must outlast it;
    // otherwise the two session commands are skipped.
    const auto order = [&](bool withinSession = false) {
        return camera.start(1 << wide) &&
               (!withinSession || camera.ask<CISP_CMD_MULTICAM_SESSION_CREATE>(session)) &&
               camera.ask<CISP_CMD_CH_MS_SYNC_SET>(wide, {.value = 1}) &&
               (!withinSession || camera.ask<CISP_CMD_MULTICAM_SESSION_DESTROY>());
    };
    // In the second case wide already streams, for five passes, when tele is started; in the first
    // and third its stream begins after that.
    for (const auto& [streams, withinSession] :
         {std::pair(false, false), {true, false}, {false, true}}) {
        ASSERT_TRUE(order(withinSession) && (!streams || (stream(wide) && it.pass(5))) &&
                    camera.start(1 << tele) && (streams || stream(wide)) && stream(tele));
        for (const std::uint16_t ch : {wide, tele})
            ASSERT_TRUE(camera.ask<CISP_CMD_CH_MIN_FRAME_SKIPPING_RATIO>(ch, {.value = 1}));
        ASSERT_TRUE(it.lead_with(wide) && it.pass(10) && it.snapshot()) << streams << withinSession;
        EXPECT_EQ(stills(wide)[0].tag.tag, stills(tele)[0].tag.tag);
        // Tele goes first and wide has to run on for 20 passes. What its history still holds must
        // not wait for a partner that has ended.
        EXPECT_TRUE(it.cameras[tele].stream.stop() && it.pass(20)) << "its history holds it up";
        EXPECT_TRUE(it.cameras[wide].stream.stop() && camera.stop());
    }

    // The order ends with its client, and with a sleep.
    const auto leave_tele_to_another = [&] {
        // Tele is started before wide is stopped, so at no moment is there no camera on: the order
        // must end because its own client leaves, not because the firmware goes idle.
        return camera.start(1 << tele) &&
               camera.ask<CISP_CMD_STOP>({.mode = 1, .channelMask = 1 << wide});
    };
    for (const bool sleeps : {false, true}) {
        ASSERT_TRUE(order() && (sleeps ? system.sleep() : leave_tele_to_another()));
        ASSERT_TRUE(camera.start(1 << wide | 1 << tele) && stream(wide) && stream(tele) &&
                    it.pass(10));
        // Here the order must be forgotten. Both stream just as above, but fewer than two may be
        // in step.
        EXPECT_LT(previews(wide).back().tag.chInSync, 2u) << sleeps;
        EXPECT_TRUE(it.stop() && camera.stop());
    }
}

TEST_F(WholePair, PhotographsTogetherWhenItIsToldSoBehindTheFrontCameras) {
    sCIspCmdMultiCamSessionCreate session = {.numCh = 1, .chMask = 1 << front, .numGrps = 1};
    session.groups[0] = {1, 1 << front, 1};
    const auto step = [&](std::uint16_t ch, std::uint32_t mode) {
        return bool(camera.ask<CISP_CMD_CH_MS_SYNC_SET>(ch, {.value = mode}));
    };
    // Three things that a front camera may do before the pair is told to run in step: enter a step
    // of its own, leave it, or open and end a session.
    const std::function<bool()> orders[] = {
        [&] { return step(front, 2); },
        [&] { return step(front, 0); },
        [&] {
            return camera.ask<CISP_CMD_MULTICAM_SESSION_CREATE>(session) &&
                   camera.ask<CISP_CMD_MULTICAM_SESSION_DESTROY>();
        },
    };
    ASSERT_TRUE(camera.start(1 << front));
    ASSERT_NO_FATAL_FAILURE(begin(3));
    for (const auto& order : orders) {
        // The pair gets its order after the front camera's in each round. The number in the
        // message is the place of the order in the list, from 0 to 2.
        ASSERT_TRUE(order() && step(wide, 1) && step(tele, 1) && it.pass(5) && it.snapshot())
            << &order - orders;
        EXPECT_EQ(stills(wide)[0].tag.tag, stills(tele)[0].tag.tag);
    }
    // Whatever a front camera follows by itself, they go on in step.
    constexpr std::uint32_t sensor_leads = 4;
    // This time the pair isn't told again, so the snapshot shows that their step survives what the
    // front camera is told.
    ASSERT_TRUE(step(front, sensor_leads) && it.snapshot());
    EXPECT_EQ(stills(wide)[0].tag.tag, stills(tele)[0].tag.tag);
    // Also when it leaves a step of its own, whoever was told last.
    for (const auto& [last, stops] : {std::pair(tele, false), {front, false}, {front, true}}) {
        // All three are put in step, one of them is told a second time so that it is the last, and
        // then the front camera leaves, either by a mode of 0 or by stopping. The pair must go on
        // in each case.
        ASSERT_TRUE(step(front, 2) && step(wide, 1) && step(tele, 1) && step(last, 1) &&
                    (stops ? bool(camera.ask<CISP_CMD_STOP>({.mode = 1, .channelMask = 1 << front}))
                           : step(front, 0)));
        EXPECT_TRUE(it.pass(5) && it.snapshot()) << last << stops;
    }
    EXPECT_TRUE(it.stop());
}

struct AllCameras : WholePair {
    AllCameras() { system.cameras.fit(infrared, chip::vd56g0); }
};

TEST_F(AllCameras, PhotographTogetherWhenTheRearSessionEndsWhileTheFrontCamerasAreEnabled) {
    constexpr std::uint32_t both = 1 << wide | 1 << tele;
    sCIspCmdMultiCamSessionCreate session = {.numCh = 2, .chMask = both, .numGrps = 1};
    session.groups[0] = {2, both, 1};
    // The front cameras are on before the pair begins and stay on, so the session's end below
    // happens with other cameras present.
    ASSERT_TRUE(camera.start(1 << front | 1 << infrared));
    ASSERT_NO_FATAL_FAILURE(begin(3));
    // The front cameras are enabled while the rear session is open, and only then is it destroyed.
    // The order matters: the end of the session has to leave the pair able to photograph together.
    ASSERT_TRUE(camera.ask<CISP_CMD_MULTICAM_SESSION_CREATE>(session) &&
                camera.ask<CISP_CMD_CH_MULTI_CAM_ENABLE>(front, {.value = 1}) &&
                camera.ask<CISP_CMD_CH_MULTI_CAM_ENABLE>(infrared, {.value = 1}) &&
                camera.ask<CISP_CMD_MULTICAM_SESSION_DESTROY>());
    // First 0 for both, then 1 for both, so the step is entered anew after the session and isn't
    // one left from before.
    for (const std::uint32_t inStep : {0, 1})
        for (const std::uint16_t ch : {wide, tele})
            ASSERT_TRUE(camera.ask<CISP_CMD_CH_MS_SYNC_SET>(ch, {.value = inStep}));
    ASSERT_TRUE(it.pass(5) && it.snapshot());
    EXPECT_EQ(stills(wide)[0].tag.tag, stills(tele)[0].tag.tag);
    EXPECT_TRUE(it.stop());
}

TEST_F(WholePair, AFrontCameraInTheWideOnesGroupTakesItsOwnPhotographs) {
    constexpr std::uint32_t both = 1 << wide | 1 << front;
    sCIspCmdMultiCamSessionCreate session = {.numCh = 2, .chMask = both, .numGrps = 1};
    session.groups[0] = {2, both, 1};
    ASSERT_TRUE(camera.start(both) && camera.ask<CISP_CMD_MULTICAM_SESSION_CREATE>(session));
    chip::PreviewStream one(camera, wide), other(camera, front);
    // Indexed by channel: three places, as front is 2. The place of tele stays unused.
    std::array<unsigned, 3> photographs = {};
    for (const auto& [ch, stream] : {std::pair(wide, &one), std::pair(front, &other)}) {
        stream->still_blocks = 6;
        stream->on_picture = [&, ch, stream](const auto& picture) {
            photographs[ch] += picture.output == stream->still;
        };
        // The streams are built here and not taken from the pair's driver, since wide's partner is
        // the front camera. Each gets its own history of two frames.
        ASSERT_TRUE(stream->configure(ch == wide ? binned : 0, 528, 378) &&
                    stream->set_output(stream->still, 528, 378) &&
                    camera.ask<CISP_CMD_CH_MS_SYNC_SET>(ch, {.value = 1}) &&
                    camera.ask<CISP_CMD_CH_TIMEMACHINE_DEPTH_SET>(
                        ch, {.depth = 2, .frameSelectionType = 2}) &&
                    stream->start(8));
    }
    // Five rounds with one photograph of each camera. The orders name both cameras in their
    // header, yet each may give a picture only of the one on whose channel it is sent.
    for (unsigned taken = 1; taken < 6; ++taken) {
        ASSERT_TRUE(one.wait_for_pictures(3 + taken));
        for (const std::uint16_t ch : {wide, front}) {
            // Checked before both orders of a round. Before the second, wide has just taken its
            // picture, and the front camera's count must still be that of the round before.
            EXPECT_EQ(photographs[front], taken - 1);
            ASSERT_TRUE(camera.ask<CISP_CMD_CH_TIMEMACHINE_CAPTURE_NOW>(
                ch, {.header = {.dest = {.chBitMask = both, .group = 1}}, .retain = 1, .mode = 2}));
            ASSERT_TRUE(one.wait_for_pictures(4));
            EXPECT_EQ(photographs[ch], taken);
        }
    }
    EXPECT_TRUE(other.stop() && one.stop());
}

TEST_F(WholePair, ASleepWithinASessionLeavesTheTeleCameraItsNarrowerView) {
    int edge = 0; // in thousandths of what the wide camera sees
    it.cameras[wide].stream.on_delivery = [&](const chip::CameraHost::Delivery& delivery) {
        const auto words = delivery.of(CISP_POOL_META);
        if (words.empty()) return;
        const HostBlock block(words.data(), words.size());
        // The left edge of tele's view within the wide one, in thousandths. A view half as wide in
        // the middle leaves (1000 - 500) / 2 = 250 on either side, which is what the test expects.
        edge = block.section<sCIspMetaDataSharedPairView>()->relativeFOV[0][0];
    };
    // The first life ends with a sleep, and the second has to come to the same edge after it.
    for (int life = 0; life < 2; ++life) {
        ASSERT_NO_FATAL_FAILURE(begin(3));
        EXPECT_NEAR(edge, 250, 10) << life;
        ASSERT_TRUE(it.stop() && system.sleep());
    }
}

TEST_F(WholePair, EndsThoughItHasLeftItsStepWhileOneRested) {
    ASSERT_NO_FATAL_FAILURE(begin(1));
    // Tele rests first and the step is left after that, so it is told of the change while it
    // doesn't stream. The stop must not wait for a partner's frame then.
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_STANDBY>(tele, {.enter = 1}) && it.pass(4));
    for (const std::uint16_t ch : {wide, tele})
        EXPECT_TRUE(camera.ask<CISP_CMD_CH_MS_SYNC_SET>(ch, {.value = 0}));
    EXPECT_TRUE(it.stop() && camera.stop());
}

/// Without a second exposure the first one comes in its place.
TEST_F(WholePair, AllPicturesOfALongOrderCome) {
    constexpr std::uint8_t kept = 4, both_exposures = 2;
    it.history = kept;
    // Room for 16 stills, twice what comes at once, so that the count isn't limited by the host's
    // own buffers.
    it.before_start = [&](std::uint16_t ch) {
        it.cameras[ch].stream.still_blocks = 4 * kept;
        return true;
    };
    ASSERT_NO_FATAL_FAILURE(begin(1));
    sCIspCmdChTimeMachineCaptureNow order = {.header = {.dest = {.chBitMask = 0b11, .group = 1}},
                                             .retain = 1,
                                             .frames = kept,
                                             .type = 1};
    // The entries ask for places 0 to 3 of the history, each with both exposures. That makes two
    // pictures for each place, 4 × 2 = 8 for each camera.
    for (std::uint8_t i = 0; i < kept; ++i)
        order.entries[i] = {i, both_exposures};
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_TIMEMACHINE_CAPTURE_NOW>(wide, order) && it.pass(24));
    for (const std::uint16_t ch : {wide, tele})
        EXPECT_EQ(stills(ch).size(), 2 * kept) << ch;
    EXPECT_TRUE(it.stop());
}

TEST_F(WholePair, AFlashLightsBoth) {
    system.board.isp().set_detail(chip::Detail{24});
    // Almost dark, so that the flash makes a clear difference to the previews.
    system.board.scene().light.lux = 0.2;
    ASSERT_NO_FATAL_FAILURE(begin(3));
    for (const std::uint16_t leader : {wide, tele}) {
        ASSERT_TRUE(it.lead_with(leader) && it.pass(8) && it.flash()) << leader;
        EXPECT_EQ(stills(wide)[0].tag.tag, stills(tele)[0].tag.tag);
        const int level = stills(wide)[0].colour[1];
        // A still without the flash would be about as bright as the preview, so 20 more tells that
        // the flash lit it. Tele's must come within 20 of that level.
        EXPECT_GT(level, previews(wide).back().colour[1] + 20);
        EXPECT_NEAR(stills(tele)[0].colour[1], level, 20) << leader;
        expect_alike(stills(wide)[0], stills(tele)[0]);
    }
    EXPECT_TRUE(it.pass(8) && it.snapshot() && it.stop());
}

/// No frame has told of the burst, nor of the flash, which still waits for the strobe's rest.
TEST_F(WholePair, PhotographsOfBothFollowABurstOrFlashThatIsWithdrawn) {
    constexpr sCIspControllerCmdHdrCh both = {.dest = {.chBitMask = 0b11, .group = 1}};
    system.board.isp().set_detail(chip::Detail{24});
    ASSERT_NO_FATAL_FAILURE(begin(3));
    // The burst is ordered and the exposure control is stopped right behind it, which withdraws
    // the burst. After the new start a photograph of both must be accepted, so nothing of the
    // burst may still count as under way.
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_AE_BRACKETING_PARAMS_SET>(
        wide, {.header = both, .count = 3, .values = {-256, 0, 256}, .historyEnable = 1}));
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_AE_STOP>(wide) && camera.ask<CISP_CMD_CH_AE_START>(wide) &&
                it.pass(8));
    EXPECT_TRUE(photograph(wide, true));

    system.board.scene().light.lux = 0.2;
    // The first flash is completed, so that the strobe needs its rest when the next order comes.
    // That order is then withdrawn by stopping the white balance.
    ASSERT_TRUE(it.pass(20) && it.flash());
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_AE_STROBE_PARAM_SET>(
        wide, {.header = both, .delay = 40, .maxLoad = 0x10000}));
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_AWB_STOP>(wide) && camera.ask<CISP_CMD_CH_AWB_START>(wide) &&
                it.pass(8));
    // The photograph shows that the withdrawn flash blocks nothing, and the flash after it that
    // the strobe itself can be used again.
    EXPECT_TRUE(photograph(wide, true) && it.pass(8) && it.flash() && it.stop());
}

TEST_F(WholePair, PhotographsAreAsBrightWhoeverLeads) {
    constexpr sCIspControllerCmdHdrCh both = {.dest = {.chBitMask = 0b11, .group = 1}};
    system.board.isp().set_detail(chip::Detail{24});
    system.board.scene().light.lux = 700;
    ASSERT_NO_FATAL_FAILURE(begin(1));
    // 60 passes let exposure and white settle under each leader before the flash, so that a
    // difference between the two stills comes from the leader and not from the change.
    for (const std::uint16_t leader : {wide, tele}) {
        ASSERT_TRUE(it.lead_with(leader) && it.pass(60) && it.flash()) << leader;
        EXPECT_NEAR(stills(tele)[0].colour[1], stills(wide)[0].colour[1], 20) << leader;
    }
    system.board.scene().surfaces = chip::subjects::posters(1);
    // Asks both cameras for a single long frame in the mode for stabilised lenses. Tele's still is
    // then held against its own preview, as a longer time must be made up for elsewhere.
    ASSERT_TRUE(
        it.lead_with(wide) && it.pass(60) &&
        camera.ask<CISP_CMD_CH_AE_BRACKETING_MODE_SET>(wide, {.mode = AE_BRACKET_MODE_OIS}) &&
        camera.ask<CISP_CMD_CH_AE_BRACKETING_OISPARAMS_SET>(
            wide, {.header = both, .count = 1, .values = {AE_BRACKET_FRAME_LONG}}) &&
        it.pass(20));
    EXPECT_NEAR(stills(tele).back().colour[1], previews(tele).back().colour[1], 12);
    EXPECT_TRUE(it.stop());
}

TEST_F(WholePair, AFlashGivesItsCameraOnePhotographThoughALinkBreaks) {
    constexpr sCIspCmdChAEStrobeParamSet flash = {
        .header = {.dest = {.chBitMask = 0b11, .group = 1}}, .delay = 40, .maxLoad = 0x10000};
    system.board.isp().set_detail(chip::Detail{24});
    system.board.scene().light.lux = 0.2;
    ASSERT_NO_FATAL_FAILURE(begin(3));
    // Leader, the camera whose link breaks, and the time from the arming of the flash to the
    // break. The times 0, 20 and 60 put the break at different moments of the sequence.
    for (const auto& [leader, broken, later] : {std::tuple(wide, wide, 20u),
                                                {wide, tele, 0},
                                                {wide, tele, 60},
                                                {tele, wide, 0},
                                                {tele, wide, 60}}) {
        SCOPED_TRACE(testing::Message() << leader << " " << broken << " " << later);
        ASSERT_TRUE(it.lead_with(leader) && it.pass(8));
        stills(wide).clear(), stills(tele).clear();
        ASSERT_TRUE(camera.ask<CISP_CMD_CH_AE_STROBE_PARAM_SET>(leader, flash));
        // Waits, one millisecond at a time and five seconds at most, until the flash has been
        // armed. The delay of the table counts from there, as the firmware may take a varying time
        // before it.
        for (int ms = 0; ms < 5000 && system.cameras.flash(0).armed().cool == 0; ++ms)
            pass(1);
        pass(later);
        break_link(broken);
        ASSERT_TRUE(it.pass(50));
        // An ASSERT, since the loop below reads the leader's first still. The other camera may
        // have none if its link was cut; those that it has must belong to the same moment and be
        // lit.
        ASSERT_EQ(stills(leader).size(), 1u);
        for (const std::uint16_t ch : {wide, tele})
            for (const Shot& still : stills(ch)) {
                EXPECT_EQ(still.tag.tag, stills(leader)[0].tag.tag) << ch;
                EXPECT_GT(still.colour[1], previews(ch).back().colour[1] + 20) << ch;
            }
    }

    // It doesn't blink again for a camera that stops meanwhile.
    ASSERT_TRUE(it.lead_with(wide) && it.pass(8));
    // The log is cleared with the stills: a break in the rounds above may have logged the message
    // that must not appear from here on.
    stills(wide).clear(), log.clear();
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_AE_STROBE_PARAM_SET>(wide, flash));
    for (int ms = 0; ms < 5000 && system.cameras.flash(0).armed().cool == 0; ++ms)
        pass(1);
    pass(30);
    // The follower ends 30 after the arming while the leader goes on. Exactly one still must come,
    // as a second flash would give another one.
    EXPECT_TRUE(it.cameras[tele].stream.stop() && it.pass(50) && it.cameras[wide].stream.stop());
    EXPECT_EQ(stills(wide).size(), 1u);
    EXPECT_THAT(log, testing::Not(testing::HasSubstr("the flash's frame is lost")));
}

/// The break may come between two frames or within one, whose end is lost then.
TEST_F(WholePair, FramesOfTheSameMomentBelongTogetherAfterALinkBroke) {
    ASSERT_NO_FATAL_FAILURE(begin(1));
    for (const auto& [leader, broken, later] :
         {std::tuple(wide, wide, 0u), {wide, wide, 12}, {tele, wide, 0}, {wide, tele, 12}}) {
        SCOPED_TRACE(testing::Message() << leader << " " << broken << " " << later);
        ASSERT_TRUE(it.lead_with(leader) && it.pass(4));
        // pairs() goes through the whole lists, so they are emptied before the break. What it
        // counts comes from just before, during and after it.
        previews(wide).clear(), previews(tele).clear();
        pass(later);
        break_link(broken);
        ASSERT_TRUE(it.pass(16));
        // Over 16 passes more than six pairs must be found. If the cameras' counts had drifted
        // apart by a frame, tags would no longer meet, or the starts would be too far apart.
        EXPECT_GT(pairs(), 6u);
    }
    EXPECT_TRUE(it.stop());
}

/// Of the frames that it doesn't deliver the wide camera reads a few rows only. They end when the
/// tele camera's have hardly begun.
TEST_F(WholePair, FramesOfTheSameMomentBelongTogetherWhileOneLeavesSomeOut) {
    constexpr std::uint32_t unbinned = 2;
    ASSERT_TRUE(camera.start(1 << wide | 1 << tele));
    // The same configuration for both; the difference in what they read comes from wide leaving
    // frames out while tele leads.
    for (const std::uint16_t ch : {wide, tele})
        ASSERT_TRUE(it.cameras[ch].stream.configure(unbinned, 528, 378) &&
                    camera.ask<CISP_CMD_CH_MULTI_CAM_ENABLE>(ch, {.value = 1}) &&
                    camera.ask<CISP_CMD_CH_MS_SYNC_SET>(ch, {.value = 1}));
    ASSERT_TRUE(it.lead_with(tele) && it.cameras[wide].stream.start() &&
                it.cameras[tele].stream.start() && it.pass(24));
    EXPECT_GT(pairs(), 3u);
    EXPECT_TRUE(it.stop());
}

/// Nobody would measure its light, so it would burn on, and no still would come.
TEST_F(WholePair, AFlashOfTheOneThatFollowsIsRefused) {
    constexpr sCIspCmdChAEStrobeParamSet flash = {.delay = 40, .maxLoad = 0x10000};
    system.board.isp().set_detail(chip::Detail{24});
    system.board.scene().light.lux = 0.2;
    ASSERT_NO_FATAL_FAILURE(begin(3));
    for (const std::uint16_t leader : {tele, wide}) {
        const std::uint16_t other = tele - leader;
        // Clears both lists, flashes on one camera and wants one still from that one and none from
        // the other. The order has no group, so a picture from the partner would be a mistake.
        const auto lights = [&](std::uint16_t ch) {
            stills(wide).clear(), stills(tele).clear();
            return camera.ask<CISP_CMD_CH_AE_STROBE_PARAM_SET>(ch, flash) &&
                   it.cameras[ch].stream.wait_for_pictures(40) && stills(ch).size() == 1 &&
                   stills(tele - ch).empty();
        };
        ASSERT_TRUE(it.lead_with(leader));
        // The follower's order is refused while its leader is awake. Once the leader rests, the
        // same order on the same channel must light a photograph.
        EXPECT_FALSE(camera.ask<CISP_CMD_CH_AE_STROBE_PARAM_SET>(other, flash)) << leader;
        EXPECT_TRUE(lights(leader)) << leader;
        ASSERT_TRUE(camera.ask<CISP_CMD_CH_STANDBY>(leader, {.enter = 1}));
        EXPECT_TRUE(lights(other)) << leader;
        ASSERT_TRUE(camera.ask<CISP_CMD_CH_STANDBY>(leader, {.enter = 0}) && it.pass(20));
    }
    EXPECT_TRUE(it.stop());
}

/// Who has begun it measures it to its end.
TEST_F(WholePair, AFlashOutlivesAChangeOfTheLeader) {
    constexpr sCIspCmdChAEStrobeParamSet flash = {
        .header = {.dest = {.chBitMask = 0b11, .group = 1}}, .delay = 40, .maxLoad = 0x10000};
    system.board.isp().set_detail(chip::Detail{24});
    system.board.scene().light.lux = 0.2;
    ASSERT_NO_FATAL_FAILURE(begin(3));
    for (const std::uint16_t leader : {wide, tele}) {
        ASSERT_TRUE(it.lead_with(leader) && it.pass(8));
        stills(leader).clear();
        // The lead changes two passes after the order, while the flash is still going on. The
        // still must come from the camera that was asked.
        ASSERT_TRUE(camera.ask<CISP_CMD_CH_AE_STROBE_PARAM_SET>(leader, flash) && it.pass(2) &&
                    it.lead_with(tele - leader) && it.pass(40));
        ASSERT_EQ(stills(leader).size(), 1u) << leader;
        EXPECT_GT(stills(leader)[0].colour[1], previews(leader).back().colour[1] + 20) << leader;
        // After the flash the ratio of the two exposures must be the usual one, so nothing of the
        // flash is left in the new leader's control.
        EXPECT_NEAR(previews(tele).back().exposure() / previews(wide).back().exposure(), 2.83, 0.1);
    }
    EXPECT_TRUE(it.stop());
}

TEST_F(WholePair, ABurstOutlivesAChangeOfTheLeader) {
    ASSERT_NO_FATAL_FAILURE(begin(3));
    for (const std::uint16_t leader : {wide, tele})
        for (const unsigned later : {1, 3}) {
            // The change of leader comes one or three passes after the order, thus at different
            // places in the burst. The burst is for one camera, which gives four stills; the new
            // leader gives none.
            ASSERT_TRUE(it.lead_with(leader) && it.pass(8));
            stills(wide).clear(), stills(tele).clear();
            ASSERT_TRUE(camera.ask<CISP_CMD_CH_AE_BRACKETING_PARAMS_SET>(
                            leader, {.count = 3, .values = {-256, 0, 256}}) &&
                        it.pass(later) && it.lead_with(tele - leader) && it.pass(20));
            EXPECT_EQ(stills(leader).size(), 4u) << leader << " " << later;
            EXPECT_EQ(stills(tele - leader).size(), 0u) << leader << " " << later;
        }
    EXPECT_TRUE(it.stop());
}

/// The host zooms from one camera to the other.
TEST_F(WholePair, ALockedExposureOutlivesAChangeOfTheLeader) {
    constexpr std::uint32_t both = 1 << wide | 1 << tele;
    sCIspCmdMultiCamSessionCreate session = {.numCh = 2, .chMask = both, .numGrps = 1};
    session.groups[0] = {2, both, 1};
    constexpr sCIspCmdChAEStrobeParamSet flash = {
        .header = {.dest = {.chBitMask = both, .group = 1}}, .delay = 40, .maxLoad = 0x10000};
    // The bias is in steps where 256 leaves the exposure as it is and 512 doubles it.
    constexpr std::uint16_t none = 256, brighter = 512;
    system.board.isp().set_detail(chip::Detail{24});
    ASSERT_TRUE(camera.start(both) && camera.ask<CISP_CMD_MULTICAM_SESSION_CREATE>(session));
    ASSERT_NO_FATAL_FAILURE(begin(3));
    // With a flash, with a bias, and with both on top of an exposure set by hand, each for either
    // leader. The bias stays set on the cameras from one round to the next, which is why the round
    // without one comes first.
    for (const auto& [flashes, bias, byHand] :
         {std::tuple(true, none, false), {false, brighter, false}, {true, brighter, true}})
        for (const std::uint16_t leader : {wide, tele}) {
            SCOPED_TRACE(testing::Message() << flashes << bias << byHand << leader);
            ASSERT_TRUE(it.lead_with(leader) && it.pass(4));
            // Each round ends locked, so the locks are released first. The exposure then has 16
            // passes to settle with the round's bias before both are locked again.
            for (const std::uint16_t ch : {wide, tele})
                ASSERT_TRUE(camera.ask<CISP_CMD_CH_AE_UPDATE_RESUME>(ch) &&
                            (bias == none ||
                             camera.ask<CISP_CMD_CH_AE_BIAS_EXPOSURE_SET>(ch, {.bias = bias})));
            ASSERT_TRUE(it.pass(16) && camera.ask<CISP_CMD_CH_AE_UPDATE_SUSPEND>(wide) &&
                        camera.ask<CISP_CMD_CH_AE_UPDATE_SUSPEND>(tele));
            // Comes after the lock, so the automatic control can't replace the values given by
            // hand.
            ASSERT_TRUE(!byHand || camera.ask<CISP_CMD_CH_AE_INTEGRATION_GAIN_SET>(
                                       leader, {.time = 4000, .analogGain = 512}));
            ASSERT_TRUE(it.pass(12));
            const double before = previews(leader).back().exposure();
            // Flashing or not, the lead changes two passes later. The flash gets 30 passes instead
            // of 10, so that it is over before the exposure is compared.
            ASSERT_TRUE((!flashes || camera.ask<CISP_CMD_CH_AE_STROBE_PARAM_SET>(leader, flash)) &&
                        it.pass(2) && it.lead_with(tele - leader) && it.pass(flashes ? 30 : 10));
            EXPECT_NEAR(previews(leader).back().exposure() / before, 1, 0.05);
        }
    EXPECT_TRUE(it.stop());
}

TEST_F(WholePair, ACameraThatTakesTheLeadAmidTheOthersFlashKeepsTheRoomsWhite) {
    constexpr std::uint32_t flash_frames = 0x000C;
    constexpr sCIspCmdChAEStrobeParamSet flash = {.delay = 40, .maxLoad = 0x10000};
    system.board.scene().light = {.lux = 60, .kelvin = 2800};
    ASSERT_NO_FATAL_FAILURE(begin(3));
    // With the 14 of begin() these are 60 passes in warm light, so the white compared at the end
    // is a settled one.
    ASSERT_TRUE(it.pass(46) && camera.ask<CISP_CMD_CH_PROPERTY_WRITE>(
                                   wide, {.property = flash_frames, .value = 4}));
    const Shot before = previews(tele).back();
    // Tele takes the lead two passes after wide's flash was ordered and sees its light. Its white
    // must end where it was, at that of the room.
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_AE_STROBE_PARAM_SET>(wide, flash) && it.pass(2) &&
                it.lead_with(tele) && it.pass(30));
    expect_alike(previews(tele).back(), before);
    EXPECT_TRUE(it.stop());
}

TEST_F(WholePair, AFlashOutlivesItsPairsFallingInStep) {
    constexpr sCIspCmdChAEStrobeParamSet flash = {.delay = 40, .maxLoad = 0x10000};
    const auto step = [&](std::uint32_t inStep) {
        return camera.ask<CISP_CMD_CH_MS_SYNC_SET>(wide, {.value = inStep}) &&
               camera.ask<CISP_CMD_CH_MS_SYNC_SET>(tele, {.value = inStep});
    };
    system.board.isp().set_detail(chip::Detail{24});
    system.board.scene().light.lux = 0.2;
    ASSERT_NO_FATAL_FAILURE(begin(3));
    // The moments at which the pair falls in step, counted from the order of the flash. With 0 the
    // change follows at once, with the others it meets later stages.
    for (const unsigned later : {0, 90, 200, 300}) {
        // Out of step first, so that tele may flash although wide was the leader; then its flash
        // is ordered without a group.
        ASSERT_TRUE(step(0) && it.pass(8));
        stills(tele).clear();
        ASSERT_TRUE(camera.ask<CISP_CMD_CH_AE_STROBE_PARAM_SET>(tele, flash));
        pass(later);
        // Each camera runs for itself at this moment, yet they share the flash, so wide is refused
        // while tele's order is open.
        EXPECT_FALSE(camera.ask<CISP_CMD_CH_AE_STROBE_PARAM_SET>(wide, flash)) << "it's one lamp";
        ASSERT_TRUE(step(1) && it.pass(60));
        ASSERT_EQ(stills(tele).size(), 1u) << later;
        EXPECT_GT(stills(tele)[0].colour[1], previews(tele).back().colour[1] + 20) << later;
    }
    EXPECT_TRUE(it.stop());
}

/// It would wait until that camera leads, and refuse each other one meanwhile.
TEST_F(WholePair, ABurstOfTheOneThatFollowsIsRefused) {
    constexpr sCIspCmdChAEBracketingParamsSet burst = {.count = 3, .values = {-256, 0, 256}};
    ASSERT_NO_FATAL_FAILURE(begin(3));
    system.board.scene().light.lux /= 3;
    ASSERT_TRUE(it.pass(20));
    EXPECT_FALSE(camera.ask<CISP_CMD_CH_AE_BRACKETING_PARAMS_SET>(tele, burst));
    // Tele gets the lead after its order was refused, and in 20 passes no still may come. A
    // refused order that was kept would be carried out here.
    ASSERT_TRUE(it.lead_with(tele) && it.pass(20));
    EXPECT_EQ(stills(tele).size(), 0u);

    // The same order succeeds now that tele leads: four stills for three values. The bracket of
    // both at the end shows that the burst has left nothing open.
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_AE_BRACKETING_PARAMS_SET>(tele, burst) && it.pass(20));
    EXPECT_EQ(stills(tele).size(), 4u);
    EXPECT_EQ(stills(wide).size(), 0u) << "nobody has asked for its pictures";
    EXPECT_TRUE(it.bracket() && it.stop());
}

struct SteadiedPair : WholePair {
    // The actuators are fitted before the base's SetUp, so that whatever it starts already finds
    // them.
    void SetUp() override {
        for (const std::uint16_t ch : {wide, tele})
            system.cameras.fit(ch, chip::actuators::ad5844);
        WholePair::SetUp();
    }
};

/// Both stabilisers hold their lenses as for a photograph from its order on.
TEST_F(SteadiedPair, ABurstThatItsCameraDropsLeavesTheStabilisersModes) {
    constexpr sCIspCmdChAEBracketingParamsSet burst = {
        .header = {.dest = {.chBitMask = 0b11, .group = 1}}, .count = 3, .values = {-256, 0, 256}};
    const auto mode = [&](std::uint16_t ch) {
        const auto answer = camera.ask<CISP_CMD_CH_OIS_RUN_MODE_GET>(ch);
        // Without an answer the result is neither of the two modes that are compared below, so a
        // refused question fails the check.
        return answer ? answer->value : LC_OIS_MODE_TOT;
    };
    ASSERT_NO_FATAL_FAILURE(begin(1));
    for (const std::uint16_t ch : {wide, tele})
        ASSERT_TRUE(camera.ask<CISP_CMD_CH_OIS_RUN_MODE_SET>(ch, {.value = LC_OIS_MODE_VIDEO}));
    // One burst for both cameras, ordered on wide, which is then dropped in the given way. Tele's
    // stabiliser must be in the mode for stills right after the order, and both must be back in
    // the one for video afterwards.
    const auto expect_end = [&](const char* way, auto drop) {
        ASSERT_TRUE(camera.ask<CISP_CMD_CH_AE_BRACKETING_PARAMS_SET>(wide, burst)) << way;
        EXPECT_EQ(mode(tele), LC_OIS_MODE_STILL) << way;
        // Tele's pictures are waited for, as two of the three ways leave wide without a stream.
        ASSERT_TRUE(drop() && it.cameras[tele].stream.wait_for_pictures(20)) << way;
        EXPECT_EQ(mode(wide), LC_OIS_MODE_VIDEO) << way;
        EXPECT_EQ(mode(tele), LC_OIS_MODE_VIDEO) << way;
    };
    expect_end("exposure control stops", [&] { return camera.ask<CISP_CMD_CH_AE_STOP>(wide); });
    // Each way is undone and given 20 passes before the next, so the next burst is accepted. The
    // stop comes last because wide isn't started again.
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_AE_START>(wide) && it.pass(20));
    expect_end("rest", [&] { return camera.ask<CISP_CMD_CH_STANDBY>(wide, {.enter = 1}); });
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_STANDBY>(wide, {.enter = 0}) && it.pass(20));
    expect_end("stop", [&] { return it.cameras[wide].stream.stop(); });
    EXPECT_TRUE(it.cameras[tele].stream.stop());
}

TEST_F(WholePair, FlashesAndBurstsDontWaitForALensThatRests) {
    constexpr sCIspControllerCmdHdrCh both = {.dest = {.chBitMask = 0b11, .group = 1}};
    system.board.isp().set_detail(chip::Detail{24});
    ASSERT_NO_FATAL_FAILURE(begin(1));
    // Sets up a focus that keeps going and lets it run for 60 passes. Then tele is sent to rest,
    // so its lens can't report that it has arrived.
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_MULTI_BIT_ENABLE_SET>(wide, {.value = 1}) &&
                camera.ask<CISP_CMD_CH_AF_FOCUSNOWHINTFW_SET>(wide, {.value = {1}}) &&
                camera.ask<CISP_CMD_VEMRA_CH_AF_FOCUS_NOW>(
                    wide, {.value = {.secFocus = AF_CONTINUOUS_ONE_SHOT}}) &&
                it.pass(60) && camera.ask<CISP_CMD_CH_STANDBY>(tele, {.enter = 1}) && it.pass(4));

    // The count before the order. If the answer came only after a long wait for the lens, many
    // previews would pass meanwhile; fewer than 15 are allowed.
    const std::size_t asked = previews(wide).size();
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_AE_BRACKETING_PARAMS_SET>(
        wide, {.header = both, .count = 3, .values = {-256, 0, 256}}));
    EXPECT_LT(previews(wide).size() - asked, 15);
    EXPECT_TRUE(it.pass(20));

    system.board.scene().light.lux = 0.2;
    ASSERT_TRUE(it.pass(30));
    stills(wide).clear();
    // The flash has the longest time, 90 passes, and must give a single still although its header
    // names the resting camera as well.
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_AE_STROBE_PARAM_SET>(
                    wide, {.header = both, .delay = 40, .maxLoad = 0x10000}) &&
                it.pass(90));
    EXPECT_EQ(stills(wide).size(), 1);
    EXPECT_TRUE(it.stop());
}

TEST_F(WholePair, TheTeleCameraGoesOnWithoutItsClockAndFallsInStepAgain) {
    ASSERT_NO_FATAL_FAILURE(begin(1));
    // The leader's stream ends, and with it the pulses that tele follows. More than 40 previews
    // within 1000 show that it runs on at its own pace.
    ASSERT_TRUE(it.cameras[wide].stream.stop());
    previews(tele).clear();
    pass(1000);
    EXPECT_GT(previews(tele).size(), 40u);

    ASSERT_TRUE(it.cameras[wide].stream.configure(binned, 528, 378) &&
                it.cameras[wide].stream.start(6));
    pass(1000);
    const auto last = previews(wide).back().tag;
    EXPECT_TRUE(last.msEnabled);
    // Wide's last frame is looked for among all of tele's previews, not only the last, since tele
    // may be a frame ahead by now.
    EXPECT_TRUE(std::ranges::any_of(previews(tele),
                                    [&](const Shot& shot) { return shot.tag.tag == last.tag; }));
    EXPECT_TRUE(it.stop());
}

TEST_F(WholePair, ThePreviewGoesOnWithoutTheTeleCamera) {
    ASSERT_NO_FATAL_FAILURE(begin(3));
    ASSERT_TRUE(it.cameras[tele].stream.stop() && it.pass(2));
    ASSERT_TRUE(it.cameras[tele].stream.configure(binned, 528, 378) &&
                it.cameras[tele].stream.start(6));
    ASSERT_TRUE(it.cameras[tele].stream.wait_for_pictures(2));
    system.cameras[tele].mute(true);
    // Tele sends nothing during these eight passes, and afterwards it has to come back by itself.
    ASSERT_TRUE(it.pass(8));
    system.cameras[tele].mute(false);
    ASSERT_TRUE(it.cameras[tele].stream.wait_for_pictures(2));
    // Frames are numbered from 0, so a last number of 99 goes with 100 previews. The list is never
    // cleared in this test, so one missing preview at any stage makes the two differ.
    EXPECT_EQ(previews(wide).back().frame + 1, previews(wide).size());
    EXPECT_TRUE(it.stop());
}

} // namespace
} // namespace camera::test
