// What a host asks of focus, under circumstances in which one of its helpers can't do it. The scene
// has a card on each side; the lens ends at the right one, and the host hears the truth.

#include "camera/controller/test/whole_camera.h"
#include "camera/filters/Algorithm/PDAF/demo/PhaseFinder.h"

namespace camera::test {
namespace {

using chip::Area, demo::PhaseFinder, demo::Viewfinder;

// Plays a host that sends focus commands to a whole simulated camera and watches where the lens
// ends up. A test places cards, sets the cameras up, begins a stream led by phase detection and
// often waits until the lens is at the first card. Then it changes the scene, the light or the
// request, and checks sharpness and the section's report. Setting up has to come before the
// stream, and each stream is stopped at the end.
constexpr float near = 0.3f, far = 1;
// One window touches the left edge, 0 to 120, and the other the right, 880 to 1000, so each sees
// only the card on its side.
constexpr sCIspRectNormalized at_the_near_card = {0, 450, 120, 120},
                              at_the_far_card = {880, 450, 120, 120};

struct FocusRequests : WholeCamera {
    // Only the first window gets a weight; the others stay at zero. The window itself is sent only
    // if the weights were accepted.
    static bool tap(PhaseFinder& it, const sCIspRectNormalized& window) {
        sCIspCmdVemraChAFWindowWeightSet weights = {};
        weights.value[0] = 1;
        return it.tell<CISP_CMD_VEMRA_CH_AF_WINDOW_WEIGHT_SET>(weights) &&
               it.tell<CISP_CMD_VEMRA_CH_AF_WINDOW_PARAM_SET>({.window = window});
    }
    /// The near one on the left; the far one in the middle, too, if the scene has a middle.
    void show_cards(bool middle) {
        using namespace chip::subjects;
        // Without a middle the cards reach from -0.69 to -0.01 and from 0.01 to 0.69, which leaves
        // a gap at the centre. With one, the right card spans -0.3 to 0.7 and so covers the
        // centre.
        const Area left =
                       middle ? Area::around(-0.5f, 0, 0.3f, 1) : Area::around(-0.35f, 0, 0.68f, 1),
                   right =
                       middle ? Area::around(0.2f, 0, 1.0f, 1) : Area::around(0.35f, 0, 0.68f, 1);
        system.board.scene().surfaces =
            wall(10) + textured_card(left, near) + textured_card(right, far);
    }
    // Takes a mask with one bit for each camera; by default only the wide one is set up.
    bool set_up(unsigned cameras = 1 << Viewfinder::wide) { return system.camera.start(cameras); }
    // Phase detection gets the lead only after the stream has started.
    static bool begin(PhaseFinder& it) { return it.start() && it.lead_by_phase(true); }
};

TEST_F(FocusRequests, ALockOnWhatPhaseDetectionCannotSeeIsDoneOnceTheLensIsThere) {
    PhaseFinder it(system);
    it.show_card(3);
    ASSERT_TRUE(set_up() && begin(it) && it.comes_to(3, 60));
    // Replaced only after the lens has settled at 3, so the request begins far from where it has
    // to end.
    it.show_card(0.15f);
    ASSERT_TRUE(it.focus({.focusPixelsEnable = 1, .lock = 1, .time = 500, .id = 7}) && it.pass(90));
    EXPECT_TRUE(it.is_sharp(0.15f));
    // The section reports the id of the request that has been dealt with, here the 7 from above.
    EXPECT_EQ(it.section.focusNowRequest, 7u);
    EXPECT_TRUE(it.stop());
}

TEST_F(FocusRequests, ALockInTheDarkEndsToo) {
    PhaseFinder it(system);
    it.show_card(1);
    ASSERT_TRUE(set_up() && begin(it) && it.comes_to(1, 60));
    // The light goes after the lens has settled, so the lock itself finds nothing to measure.
    system.board.scene().light.lux = 0.01f;
    ASSERT_TRUE(it.focus({.focusPixelsEnable = 1, .lock = 1, .time = 500, .id = 9}) && it.pass(75));
    EXPECT_EQ(it.section.focusNowRequest, 9u);
    // An answered request isn't enough: no search may still be going on.
    EXPECT_NE(eAFActivity{it.section.activity}, AF_ACTIVITY_ONE_SHOT);
    EXPECT_TRUE(it.stop());
}

TEST_F(FocusRequests, AFlashsSearchAnswersALockInTheDark) {
    PhaseFinder it(system);
    it.show_card(far);
    ASSERT_TRUE(set_up() && begin(it) && it.comes_to(far, 60));
    system.board.scene().light.lux = 0.01f;
    ASSERT_TRUE(it.pass(15));
    // Changed only when it is already dark, so the lens can't have followed the card before the
    // flash.
    it.show_card(near);
    // The time is ten times that of the other locks, so that this one is still waiting when the
    // search for the flash answers it.
    ASSERT_TRUE(it.focus({.focusPixelsEnable = 1, .lock = 1, .time = 5000, .id = 9}) &&
                it.tell<CISP_CMD_CH_AE_STROBE_PARAM_SET>({.delay = 40, .maxLoad = 0x10000}));
    EXPECT_TRUE(it.comes_to(near, 60) && it.pass(30));
    EXPECT_FALSE(it.busy()) << "it searches once more, in the dark";
    EXPECT_TRUE(it.stop());
}

TEST_F(FocusRequests, ALockWithoutFocusPixelsHoldsUntilTheNextRequest) {
    PhaseFinder it(system);
    it.show_card(far);
    ASSERT_TRUE(set_up() && begin(it) && it.comes_to(far, 60));
    // focusPixelsEnable stays 0, so this lock is asked for without focus pixels.
    ASSERT_TRUE(it.focus({.lock = 1, .time = 500, .id = 7}) && it.pass(60));
    it.show_card(near);
    EXPECT_TRUE(it.pass(30) && it.is_sharp(far));
    // A request without a lock releases the lens, which then follows the card that it has ignored
    // so far.
    ASSERT_TRUE(it.focus({.id = 8}));
    EXPECT_TRUE(it.comes_to(near, 60));
    EXPECT_TRUE(it.stop());
}

TEST_F(FocusRequests, AWindowThatIsSetAtRestHoldsInTheStream) {
    show_cards(false);
    PhaseFinder it(system);
    ASSERT_TRUE(set_up());
    // The far card comes first, so the second round also shows that a new window replaces the old
    // one.
    for (const auto& [window, metres] :
         {std::pair{at_the_far_card, far}, std::pair{at_the_near_card, near}}) {
        // The window is sent before the stream begins, and the stop at the end of each round
        // brings the camera back to rest.
        ASSERT_TRUE(tap(it, window) && begin(it));
        EXPECT_TRUE(it.comes_to(metres, 60)) << metres;
        ASSERT_TRUE(it.stop());
    }
}

TEST_F(FocusRequests, ContrastLeadsOnceTheFocusPixelsAreOff) {
    PhaseFinder it(system);
    it.show_card(2);
    ASSERT_TRUE(set_up() && begin(it) && it.comes_to(2, 60));
    ASSERT_TRUE(it.tell<CISP_CMD_VEMRA_CH_FOCUSPIXEL_ENABLE>({.value = 0}) && it.pass(10));
    it.show_card(near);
    // Gets 150, not the 60 that phase detection is given elsewhere, since a search by contrast has
    // to try positions.
    EXPECT_TRUE(it.comes_to(near, 150));
    EXPECT_TRUE(it.stop());
}

// The other camera stays set up, and phase detection with it.
TEST_F(FocusRequests, ANewSessionHasNoTap) {
    constexpr unsigned both = 1 << Viewfinder::wide | 1 << Viewfinder::tele;
    show_cards(false);
    ASSERT_TRUE(set_up(both));
    {
        PhaseFinder it(system);
        // The tap on the near card is what must not outlive this session.
        ASSERT_TRUE(begin(it) && tap(it, at_the_near_card));
        EXPECT_TRUE(it.comes_to(near, 60) && it.stop());
    }
    sCIspCmdStop leave = {};
    leave.mode = 1;
    // Only the wide camera is left; the bit of the other isn't in the mask.
    leave.channelMask = 1 << Viewfinder::wide;
    ASSERT_TRUE(bool{system.camera.ask<CISP_CMD_STOP>(leave)} && set_up());
    // Now the far card covers the middle. A tap left over from before would still pull the lens to
    // the near one on the left.
    show_cards(true);
    PhaseFinder it(system);
    ASSERT_TRUE(begin(it));
    EXPECT_TRUE(it.comes_to(far, 60));
    EXPECT_TRUE(it.stop());
}

} // namespace
} // namespace camera::test
