// Whatever a host orders: a flash is measured, a lock keeps the preview's colours, also when the
// other camera takes the lead, and without one they are soon those of the light, and stay so.
// Afterwards they follow a new light as for a host that has ordered nothing. The lead changes, and
// a camera stops, behind a flash and not amid it.
//
// WHITE_SEED and WHITE_STORIES choose others than the usual stories, and WHITE_STORY plays one
// again, as a failure has printed it.

#include "camera/controller/Cresk/tables.h"
#include "camera/filters/Algorithm/3A/common/flash_phase.h"
#include "camera/filters/Algorithm/3A/white_balance/test/bench.h"
#include "camera/records/white_balance/slave.h"
#include "camera/system/CSystemConfigurator.h"
#include "camera/test/stories.h"

namespace camera::test {
namespace {

using chip::Numbers, chip::Range;
using u32 = std::uint32_t;

/// Of red and blue, over that of green.
using Gains = std::array<double, 2>;

Gains gains_for(double kelvin) {
    const chip::Rgb white = chip::sensor_white(kelvin);
    return {white.g / white.r, white.g / white.b};
}

void expect_near(chip::Sight& sight, const Gains& is, const Gains& expected, const char* what) {
    // The band is the same by ratio on both sides, 1/1.06 to 1.06: a ratio of 0.95 passes, as 0.95
    // * 1.06 is 1.007, and 0.94 fails, as the product is 0.996.
    constexpr double most = 1.06;
    for (const std::size_t i : {0, 1})
        if (const double ratio = is[i] / expected[i]; ratio > most || ratio * most < 1)
            sight.note_first(what, (i ? "blue " : "red ") + std::to_string(ratio) + " of it");
}

/// A host, with what the controller and the capture filter see to. The wide camera is alone until
/// it has a partner, which sees colours as it does.
struct Player : WhiteBalanceBench {
    static constexpr int settled = 150; ///< frames

    struct Camera {
        bool streams = false;
        sMetaData setting = {};             ///< for its next frame
        std::optional<sAWBMetaData> result; ///< of its last one
        bool wasMaster = true, switched = false;
    };

    explicit Player(chip::Sight& it) : sight(it) {
        constexpr u32 one = 1 << 16;
        const sCIspCmdVemraChAWBSlaveCameraColorMatchingModelSetEntry same = {
            {0, one, 0}, {0, 0, one}, 1, {{0, one, one}}};
        filter.BindInput(1, 0, CAWB_INPUT_0, &second);
        filter.BindOutput(1, 0, CAWB_OUTPUT_0, &to_capture);
        filter.BindOutput(1, 0, CAWB_OUTPUT_1, &to_algorithms);
        filter.BindBufferPool(1, 0, CAWB_POOL_0, &results);
        for (const std::size_t ch : {0, 1}) {
            filter.SlaveCameraColorMatchingModelSet(ch, &same);
            filter.CSCConfigUpdate(ch, default_csc);
            filter.ColorHistConfigUpdate(ch, default_color_histogram);
            filter.PreflashRunCntSet(ch, 1, 1, true);
            filter.SchemeSet(ch, AWB_SCHEME_2D_HISTOGRAM);
        }
        scene.meta.flash.ledType = FLASH_LED_TYPE_DUAL_LED;
        scene.meta.flash.intensity = 1;
        scene.meta.ae.flashOffLux = 1000;
        // The 160 frames from here on are judged too. Looks begin to count at the fifth, so steady
        // passes 150 at the 155th, and the last six must already show white.
        Start(0);
        Frames(settled);
    }
    bool Expect(bool isSo, const char* what) {
        if (!isSo) sight.note(what, "no");
        return isSo;
    }

    // --- the sensors ---
    bool Paired() const { return cameras[0].streams && cameras[1].streams; }
    std::size_t Previewed() const { return Paired() ? preview : cameras[1].streams; }
    // During a flash the answer stays the camera that led when the flash was ordered, whatever
    // preview and wideMeasures say by then. A camera alone leads in any case.
    std::size_t Leader() const {
        return !Paired() ? Previewed() : flash != none ? flashes : wideMeasures ? 0 : preview;
    }
    Gains Shown() const {
        const auto& [red, green, _, blue] = cameras[Previewed()].setting.awb.wbGains;
        return {double(red) / green, double(blue) / green};
    }

    // Within a frame the order counts: the follower gets its colours from the leader first, so
    // that Look() judges what a previewed follower will be shot with, and only then does Shoot()
    // replace the settings.
    void Frames(int count = 1) {
        for (; count > 0; --count) {
            if (Paired()) ColoursMatch();
            Look();
            Shoot();
        }
    }
    void ColoursMatch() {
        sMetaData &leader = cameras[Leader()].setting, &follower = cameras[1 - Leader()].setting;
        if (flash == none)
            for (sSlaveCameraAWBParam& match : follower.awb.slaves)
                match.valid = 0;
        leader.awb.carriedWB.isMatchedSlave = 0;
        follower.channel = std::uint8_t(1 - Leader());
        match_to_master(follower, leader.awb);
    }
    void Look() {
        // Held at 0 amid a flash, so nothing is judged there. The last flash frame leaves 1 and
        // the next three 2, 3 and 4, so judging, and the refresh of usual, resume with the fourth
        // frame behind it.
        if (flash != none) quiet = 0;
        // The first result behind a flash is that from before a lock.
        if (++quiet < 5) return;
        usual = Shown();
        if (kept) expect_near(sight, usual, *kept, "the preview keeps its colours");
        // A wall of one colour gives no clue to the lamp, so white is expected only if it had
        // settled before the wall came: with steady at 80 by then, steady falls to 0 and stays
        // there until the wall goes.
        const bool known = !wall || (steady > settled && scheme == AWB_SCHEME_2D_HISTOGRAM);
        const bool follows = known && !locked && !isOff && scheme != AWB_SCHEME_MANUAL_WB;
        steady = follows ? steady + 1 : 0;
        if (steady > settled && quiet >= Patience())
            expect_near(sight, usual, gains_for(lamp), "the preview's white is white");
    }
    void Shoot() {
        using enum FlashPhase;
        constexpr double flashKelvin = 5000;
        // Indexed by Stage. What is measured lags what is exposed, so the pre-flash is already lit
        // for the four frames of exposes while the measurement is still off, and main is exposed
        // in lights before it is measured in fires.
        constexpr FlashPhase exposure[] = {off, preflash1, preflash1, preflash1, main, main},
                             measurement[] = {off, off, preflash1, settle1, settle1, main};
        sMetaData& meta = scene.meta;
        meta.flash.exposurePhase = u32(exposure[flash]);
        meta.flash.measurementPhase = u32(measurement[flash]);
        meta.ae.isStable = ++lampAge > 30;
        scene.kelvin = flash == none ? lamp : flashKelvin;
        scene.Shoot();
        // Asked once for both cameras, as FlashGoesOn() may end the flash within the loop and
        // Leader() could then name the other one.
        const std::size_t leader = Leader();
        for (const std::size_t ch : {leader, 1 - leader}) {
            Camera& it = cameras[ch];
            const bool leads = ch == leader, rests = sparse && !leads && ch != Previewed();
            if (!it.streams || isOff || (rests && meta.frameCount % 8 != 0)) continue;
            meta.channel = std::uint8_t(ch);
            meta.masterCam = leads;
            meta.masterCamPreview = ch == Previewed();
            meta.awb = it.setting.awb;
            it.switched |= std::exchange(it.wasMaster, leads) != leads;
            // The exchange is reached only when the camera leads, so a change noted while it
            // follows waits in switched until it leads again.
            meta.proc.masterSwitched = leads && std::exchange(it.switched, false);
            const Outcome outcome = send(ch == 0 ? first : second);
            // Puts the result of the frame before into setting and holds this one back, so what
            // the leader measures in frame 10 colours frame 12. With no result held, as on the
            // first frame after a start, setting stays as it is.
            if (const auto last = std::exchange(it.result, outcome.to_capture))
                it.setting.awb = *last;
            // Only the leader moves the flash on, so that a pair does not count each frame twice.
            if (leads) FlashGoesOn(outcome);
        }
    }
    void FlashGoesOn(const Outcome& outcome) {
        const bool answered = outcome.to_capture && outcome.to_capture->flashUpdate;
        ++framesOfStage;
        if (flash == measured) Expect(answered, "a pre-flash is measured");
        if (flash == fires && framesOfStage == 1)
            Expect(answered && outcome.to_algorithms, "a flash still gets its white balance");
        // Frames per Stage, 13 for a whole flash. The 0 for none never matches, as framesOfStage
        // is at least 1 here, so no flash begins unless ordered.
        constexpr int frames[] = {0, 4, 1, 3, 3, 2};
        if (framesOfStage == frames[flash])
            flash = flash == fires ? none : Stage(flash + 1), framesOfStage = 0;
    }

    // --- orders ---
    int Patience() const { return scheme == AWB_SCHEME_TAP_TO_WB ? 14 : 5; }
    void Each(auto order) {
        for (const std::size_t ch : {0, 1})
            if (cameras[ch].streams) order(ch);
    }
    void Start(std::size_t ch) {
        filter.ChannelStart(ch);
        cameras[ch].streams = true;
        cameras[ch].result.reset();
        system.SysConfigGet()->syncChannelMask = Paired() ? 0b11 : 0;
        steady = 0;
        cameras[ch].wasMaster = ch == Leader();
        Frames(10);
    }
    void Restart(std::size_t ch) {
        if (!cameras[ch].streams) return;
        Balance(true);
        Usual();
        Rest();
        filter.ChannelStop(ch);
        cameras[ch].streams = false;
        if (cameras[1 - ch].streams) Frames(3);
        Start(ch);
    }
    /// The host sends a picture back, which was taken in another light.
    void Replay(double kelvin) {
        if (Paired()) return;
        const std::size_t ch = Previewed();
        Restart(ch);
        const sAWBMetaData before = cameras[ch].setting.awb;
        const double room = std::exchange(lamp, kelvin);
        // Far enough below 5 that the two frames in the other light are neither judged nor taken
        // for usual.
        quiet = -10;
        scene.meta.format.path = STREAMING_MODE_REPROCESS;
        Frames(2);
        scene.meta.format.path = 0;
        lamp = room;
        filter.ChannelStop(ch);
        filter.ChannelStart(ch);
        cameras[ch].result.reset();
        cameras[ch].setting.awb = before;
        // High enough for a lock right behind, as in "replay 3500, lock", to run no frames first
        // and keep the colours from before the replay.
        quiet = 10;
        steady = 0;
    }
    void Wall(bool on) {
        if (scheme != AWB_SCHEME_2D_HISTOGRAM) return;
        wall = on;
        scene.Paint(0, 0, 16, 16, on ? chip::Rgb{0, 0.2f, 0} : scene.greyCard);
    }
    // Only lampAge starts again: quiet and steady run on, so white has to hold while the
    // brightness changes.
    void Lux(float lux) {
        scene.SetLux(lux);
        scene.meta.ae.flashOffLux = lux;
        lampAge = 0;
    }
    void Usual() {
        Unlock();
        Scheme(AWB_SCHEME_2D_HISTOGRAM);
    }
    /// Until a flash is over, and each camera has heard of the other's colours.
    void Rest() {
        while (flash != none)
            Frames();
        Frames(9);
    }
    void Balance(bool on) {
        Usual();
        if (on != isOff) return;
        // A flash moves on only with frames that are sent, and none are while the balance is off,
        // so it has to end before.
        if (!on) Rest();
        isOff = !on;
        Each([&](std::size_t ch) { on ? filter.ChannelStart(ch) : filter.ChannelStop(ch); });
    }
    void Lead(auto change) {
        Rest();
        change();
        Frames(9);
    }
    void Scheme(eAWBScheme it) {
        if (locked || isOff) return;
        // Has to come before scheme changes, as Wall() does nothing outside the histogram scheme.
        Wall(false); // or it would be white
        Each([&](std::size_t ch) { filter.SchemeSet(ch, it); });
        scheme = it;
        steady = 0;
    }
    void Bracket(u32 count) {
        const sAWBBracketingParams it = {count, {}};
        if (isOff || flash != none || filter.BracketingParamsSet(Leader(), &it, true) != 0) return;
        // The bracketed frames are not judged: with 4 of them quiet climbs from -4 to 0, and
        // judging resumes with the fifth frame behind.
        quiet = -int(count);
        Frames(int(count));
    }
    /// Exposure's.
    void Burst(int count) {
        if (flash != none) return;
        scene.meta.ae.bracketingCapture = scene.meta.tm.bGenerateReflowAWB = 1;
        Frames(1);
        scene.meta.tm.bGenerateReflowAWB = 0;
        Frames(count);
        scene.meta.ae.bracketingCapture = 0;
    }
    void Lock() {
        if (isOff) return;
        // Or nobody knows what the preview has.
        if (flash == none && (quiet < 5 || scheme != AWB_SCHEME_2D_HISTOGRAM)) Frames(Patience());
        // Only the first lock takes the colours; a second one keeps those of the first. Amid a
        // flash usual is still from before it, as Look() does not refresh it there.
        if (!std::exchange(locked, true)) kept = usual;
        Each([&](std::size_t ch) { filter.UpdateSuspend(ch, true); });
    }
    void Unlock() {
        Each([&](std::size_t ch) { filter.UpdateResume(ch, true); });
        if (std::exchange(locked, false)) scheme = AWB_SCHEME_2D_HISTOGRAM;
        kept.reset();
    }
    void Kelvin(u32 kelvin) {
        const sCAWBManualCCT it = {kelvin, 7};
        ByHand([&](std::size_t ch) { filter.ManualCCTSet(ch, &it, true); }, gains_for(kelvin));
    }
    void Hand(u32 red, u32 blue) {
        // Green is 4096, the unit of these gains: "hand 8200 6700" asks for 8200 / 4096, about
        // 2.00, of red and 1.64 of blue.
        const sCAWBManualWBGain it = {red, 4096, blue, 7};
        ByHand([&](std::size_t ch) { filter.ManualWBGainSet(ch, &it, true); },
               {red / 4096., blue / 4096.});
    }
    void ByHand(auto order, const Gains& it) {
        Each(order);
        if (!locked) return;
        kept = it;
        if (flash == none) usual = it;
        quiet = 0;
        Frames(1);
    }
    void Lamp(double kelvin) {
        lamp = kelvin;
        // With steady at 0, white has more than 150 frames to follow the new lamp, while a lock is
        // judged again from the fifth.
        lampAge = quiet = steady = 0;
    }
    void Flash() {
        if (flash != none || isOff) return;
        if (quiet < 5) Frames(5);
        // Read before flash is set, as Leader() answers with flashes from then on.
        flashes = Leader();
        flash = exposes, framesOfStage = 0;
    }

    void Judge() {
        Frames(30);
        Balance(true);
        Wall(false);
        // More than settled, so that the last frames are judged even if steady starts at 0 here.
        Frames(settled + 10);
    }
    /// Behind a common light: how white follows.
    std::vector<Gains> Resume() {
        wideMeasures = false;
        Lamp(4500);
        // In a pair both cameras lead in turn for 150 frames under the same lamp, so that earlier
        // orders should have no part in what is recorded next.
        for (const std::size_t ch : {1, 0})
            preview = ch, Frames(settled);
        std::vector<Gains> way;
        // Fifteen gains for each lamp, the first one frame behind the change and the others ten
        // frames apart, then one behind the flash: 31 in all. Camera 1 is on show for 6000 if
        // there is a pair.
        for (const double next : {3000, 6000}) {
            Lamp(next);
            Frames(1);
            preview = next == 6000;
            for (int part = 0; part < 15; ++part, Frames(10))
                way.push_back(Shown());
        }
        Flash();
        Frames(30);
        way.push_back(Shown());
        return way;
    }

    chip::Sight& sight;
    CSystemConfigurator system{"System", nullptr, false};
    Camera cameras[2];
    std::size_t preview = 0, flashes = 0;
    bool wideMeasures = false; ///< for both
    bool sparse = false;       ///< a camera that follows sends few frames
    double lamp = 6500;
    // In order of play: the numbers index the tables in Shoot() and FlashGoesOn(), and flash + 1
    // is the next stage.
    enum Stage { none, exposes, measured, settles, lights, fires } flash = none;
    int framesOfStage = 0;
    bool isOff = false, locked = false;
    std::optional<Gains> kept; ///< by a lock, or set by hand
    Gains usual = {};          ///< colours of the preview, without a flash
    int quiet = 0;             ///< frames since a flash, or colours by hand
    int steady = 0;            ///< frames since colours have had to change
    int lampAge = 0;
    eAWBScheme scheme = AWB_SCHEME_2D_HISTOGRAM;
    bool wall = false;
};

constexpr auto whole = Range::whole;
constexpr Range some = {1, 12, whole}, gain = {4096, 9000, whole}, kelvin = {2800, 6400, whole};

const chip::Event<Player> orders[] = {
    {"rests",
     0,
     {},
     [](Player& it, Numbers) {
         // Set on both and not through Each(), as invent() puts this order before "pair", when
         // camera 1 does not stream yet.
         for (const std::size_t ch : {0, 1})
             it.filter.SuspendUponAEStableSet(ch, 1);
     }},
    {"sparse", 0, {}, [](Player& it, Numbers) { it.sparse = true; }},
    {"pair", 0, {}, [](Player& it, Numbers) { it.Start(1); }},
    {"frames", 12, {some}, chip::calls<Player, &Player::Frames>},
    {"wait", 3, {}, [](Player& it, Numbers) { it.Frames(it.settled + 10); }},
    {"lamp", 5, {kelvin}, chip::calls<Player, &Player::Lamp>},
    {"lock", 5, {}, chip::calls<Player, &Player::Lock>},
    {"unlock", 4, {}, chip::calls<Player, &Player::Unlock>},
    {"kelvin", 3, {kelvin}, chip::calls<Player, &Player::Kelvin>},
    {"hand", 3, {gain, gain}, chip::calls<Player, &Player::Hand>},
    {"flash", 4, {}, chip::calls<Player, &Player::Flash>},
    {"zoom", 6, {}, [](Player& it, Numbers) { it.Lead([&] { it.preview = 1 - it.preview; }); }},
    {"measure",
     2,
     {},
     [](Player& it, Numbers) { it.Lead([&] { it.wideMeasures = !it.wideMeasures; }); }},
    {"balance", 3, {{0, 1, whole}}, chip::calls<Player, &Player::Balance>},
    {"scheme", 2, {{1, 4, whole}}, chip::calls<Player, &Player::Scheme>},
    {"replay", 2, {kelvin}, chip::calls<Player, &Player::Replay>},
    {"wall", 4, {{0, 1, whole}}, chip::calls<Player, &Player::Wall>},
    {"lux", 3, {{20, 5000, Range::by_ratio}}, chip::calls<Player, &Player::Lux>},
    {"bracket", 2, {some}, chip::calls<Player, &Player::Bracket>},
    {"burst", 2, {some}, chip::calls<Player, &Player::Burst>},
    {"restart", 2, {{0, 1, whole}}, chip::calls<Player, &Player::Restart>},
};

chip::Story invent(std::mt19937& random) {
    chip::Story story = chip::invent_story<Player>(orders, random, 3 + random() % 14);
    // Each of the three goes in at the front, so they play as rests, sparse, pair: the settings
    // stand before the second camera starts. A pair comes in about three stories of four.
    if (random() % 4 != 0) story.insert(story.begin(), "pair");
    if (random() % 2 != 0) story.insert(story.begin(), "sparse");
    if (random() % 4 == 0) story.insert(story.begin(), "rests");
    return story;
}

void live(const chip::Story& story, chip::Sight& sight) {
    const auto [way, fresh] = play<Player>(orders, story, sight);
    for (std::size_t i = 0; i < fresh.size(); ++i)
        expect_near(sight, way[i], fresh[i], "white follows as ever");
}

TEST(WhiteBalanceStories, EndAsTheHostHasOrdered) {
    // In "rests, lamp 2900, wait, lock, lamp 3200" the 160 frames of wait bring the white of 2900
    // K, the lock keeps it, and under 3200 it may be off by about 6 percent at most. Judge() then
    // unlocks, and within its last 160 frames white has to become that of 3200.
    EXPECT_EQ((chip::Histories{"WHITE", invent, live, true}.judge(
                  {"pair, lamp 3000, zoom, wait, measure, lock",
                   "rests, balance 0, lamp 3600, wait, balance 1, wait",
                   "rests, lamp 2900, wait, lock, lamp 3200", "replay 3500, lock",
                   "flash, frames 12, wall 1", "pair, lock, hand 8200 6700, zoom",
                   "sparse, pair, lamp 3000, burst 3, lock, flash, frames 9, zoom, kelvin 5000, "
                   "wait, unlock, hand 5000 6000, bracket 4, scheme 4, zoom, restart 1, lock"})),
              0u);
}

} // namespace
} // namespace camera::test
