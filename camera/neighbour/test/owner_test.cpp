// Somebody holds the device in any light, looks at it or away, and lays a palm over its infrared
// camera. The host's apps want to know who that is, or how far away things are. Soon afterwards the
// device knows its owner, and its projector does what is wanted: it shines at full strength, or
// not at all. Whatever is close gets no more of its light than an eye bears.

#include "camera/filters/PDE/demo/cards.h"
#include "camera/neighbour/test/Accelerator.h"
#include "camera/records/host/section_of_depth.h"
#include "camera/records/host/sections_3a.h"
#include "camera/records/host/sections_faces.h"
#include "camera/test/histories/Device.h"
#include "chip/native/events.h"

namespace camera::test {
namespace {

using enum chip::DepthCamera::Pattern;
using FD = sCIspMetaDataSharedFD;
using Attention = sCIspMetaDataSharedAttention;

// Plays both the world and the host for one device. The fields describe the world, and show()
// carries them into the scene whenever pass() lets time run. Pulses come back through shine() and
// finished frames through take(). Both callbacks hold this object's address, so it must stay in
// place while the device runs.
class Owner {
  public:
    explicit Owner(Device& held) : device(held) {
        device.depth.projector.lasers.laser.on_light = [this](const auto& it) { shine(it); };
        // The count of matches is told rather than worked out: 30000 when no palm is there and a
        // recent dot pulse fits the frame, otherwise 0.
        device.system.board.depth_engine().told_matches = [this] {
            constexpr std::uint32_t nearly_all = 30000;
            return is_free && has_dots() ? nearly_all : 0;
        };
        show();
    }

    // --- the world ---
    bool is_free = true, is_covered = false, is_there = true, looks = true;
    float metres = 0.45f, x = 0, y = 0;
    // The scene is brought up to date before time runs, so a changed field takes effect with the
    // next pass. Fractions of a millisecond are cut off.
    void pass(double milliseconds) {
        show();
        device.pass(unsigned(milliseconds));
    }
    /// What the projector has given.
    struct Light {
        unsigned dots = 0, whole_dots = 0, floods = 0; ///< pulses
    };
    // The totals in light_ only grow, so the difference of two readings is what was given in
    // between.
    Light light_in(unsigned milliseconds) {
        const Light before = light_;
        pass(milliseconds);
        return {light_.dots - before.dots, light_.whole_dots - before.whole_dots,
                light_.floods - before.floods};
    }
    /// Whole ones, for whatever is close now or was last.
    unsigned dots_for_an_eye = 0, most_for_an_eye = 0;

    // --- the host ---
    template <eCIspCmdID id>
    bool order(wire::RecordOf<id> record = {}) {
        return bool(device.camera.ask<id>(infrared, record));
    }
    // The steps stop at the first refusal, so the stream starts only once the sections, the maps
    // and face detection have been accepted.
    bool begin(chip::DepthCamera::Maps maps = {map_width, map_height, map_stride}) {
        constexpr std::uint8_t for_attention = 2;
        return device.depth.configure({FD::section, Attention::section, CISP_META_DATA_AE,
                                       sCIspMetaDataSharedDepth::section},
                                      maps) &&
               order<CISP_CMD_CH_FACE_DETECTION_ENABLE>({.value = for_attention}) &&
               device.depth.start([this](const auto& it) { take(it); });
    }
    // identifies is left as it was, so after "anew" look() still expects the owner to be seen if
    // an identification was wanted.
    void end() {
        device.depth.stop();
        measures = false;
    }
    bool measure(std::initializer_list<chip::DepthCamera::Pattern> patterns) {
        // The request comes first in the expression, so it is sent even while a sequence runs. A
        // refusal then leaves measures true; only after measure_no_more() does the result speak
        // for this request alone.
        measures = device.depth.light(patterns) || measures;
        return measures;
    }
    void measure_no_more() {
        measures = false;
        order<CISP_CMD_CH_AE_PROJECTOR_REPEAT_SEQUENCE_CANCEL>();
    }
    bool identify(std::uint8_t mode = 0) {
        // As in measure(), the order must stand before the ||, or it would not be sent once
        // identifies is true.
        identifies = order<CISP_CMD_CH_KVZ_START>({.mode = mode}) || identifies;
        return identifies;
    }
    void give_up() {
        identifies = false;
        order<CISP_CMD_CH_KVZ_STOP>();
    }
    bool measures = false, identifies = false;

    /// Frames in which faces were looked for, in which the owner was seen to look, and that an
    /// identification has captured.
    struct Seen {
        // judged counts frames with a valid attention section, and looking is a part of those.
        // captured also counts frames without a valid one.
        unsigned judged = 0, looking = 0, captured = 0;
        float distance = 0; ///< mm, by the dots
    } seen;
    /// From the first look to the last capture.
    bool unlock() {
        // The three waits share one budget, as waited is never set back: if the first look takes
        // 300 ms, 1200 ms remain for all the captures.
        constexpr unsigned patience = 1500, step = 10; // milliseconds
        seen = {};
        unsigned waited = 0;
        const auto wait = [&](auto condition) {
            for (; !condition() && waited < patience; waited += step)
                pass(step);
            // Asked once more after the loop, so that what came true in the very last step still
            // counts.
            return condition();
        };
        // Three pairs make the six captures awaited before validation. The count runs on from
        // there, so the last wait needs at most two more. A failure skips the later orders, but
        // give_up() below still ends the identification.
        const bool known = identify() && wait([&] { return seen.looking != 0; }) &&
                           order<CISP_CMD_CH_KVZ_DOUBLET_BRACKETING_SET>({.pairCount = 3}) &&
                           wait([&] { return seen.captured >= 6; }) &&
                           order<CISP_CMD_CH_KVZ_SECRET_VALIDATION>({.useDoublet = 1}) &&
                           wait([&] { return seen.captured >= 8; });
        give_up();
        return known;
    }

    Device& device;

  private:
    void show() {
        constexpr float wall = 0.65f, palm = 0.05f, card = 0.278f; // metres
        chip::Scene& scene = device.system.board.scene();
        // is_covered matters only while a palm is there; "free" needn't clear it.
        scene.optics[infrared].covered = !is_free && is_covered;
        // A palm takes the place of the wall and hides the face too. The face card's width is
        // divided by its distance: at 0.45 m it is 0.278 / 0.45, about 0.62 of the view's unit.
        scene.surfaces = chip::subjects::grey_card(is_free ? wall : palm);
        if (is_free && is_there)
            scene.surfaces =
                scene.surfaces + chip::subjects::face_card(x, y, card / metres, metres, looks);
    }
    void shine(const chip::PulsedLaser::Light& it) {
        constexpr double whole = 4; // mA s
        // A pulse is a flood when more than half of its charge went through B1. Floods return here
        // and so never count for an eye or as dots for a frame.
        if (it.charges[chip::Fenwa::B1] > it.charge / 2) {
            ++light_.floods;
            return;
        }
        ++light_.dots;
        light_.whole_dots += it.charge > whole;
        // The newest comes first and the oldest drops out. Three are kept because the latest pulse
        // may be too young for the frame in hand while an earlier one fits.
        dots_at_ = {it.until, dots_at_[0], dots_at_[1]};
        // The count starts anew only with a dot pulse while nothing is close. The greatest count
        // stays in most_for_an_eye, so look() can judge it after the palm has gone.
        if (is_free) dots_for_an_eye = 0;
        dots_for_an_eye += !is_free && it.charge > whole;
        most_for_an_eye = std::max(most_for_an_eye, dots_for_an_eye);
    }
    /// The frame that the depth engine gets now: it was exposed so long ago.
    bool has_dots() const {
        // Times are in machine ticks, 24,000 to the millisecond. A pulse that ended 12 ms ago
        // fits, one of 5 ms ago is too young. If its end still lies ahead, the unsigned difference
        // wraps to a huge number and fails the upper bound.
        constexpr std::uint64_t millisecond = 24'000, least = 8, most = 28;
        const std::uint64_t now = device.machine.now();
        return std::ranges::any_of(dots_at_, [&](std::uint64_t at) {
            return now - at > least * millisecond && now - at < most * millisecond;
        });
    }
    void take(const chip::CameraHost::Delivery& delivery) {
        const std::span<std::byte> memory = delivery.of(CISP_POOL_META);
        const HostBlock block(memory.data(), memory.size());
        // A stop returns buffers as some earlier frame has left them.
        if (!block || block.header()->timestamp.value() <= newest_) return;
        newest_ = block.header()->timestamp.value();
        // Added before the attention section is checked, since unlock() needs captures from frames
        // without a valid one as well.
        seen.captured += block.section<sCIspMetaDataSharedAE>()->bracketingCapture;
        const auto& it = *block.section<Attention>();
        if (!(it.header & Attention::valid)) return;
        ++seen.judged;
        seen.looking += it.engagementStatus == 0 && block.section<FD>()->numResults != 0;
        seen.distance = it.ux.depthDist;
    }

    Light light_;
    std::array<std::uint64_t, 3> dots_at_ = {};
    std::uint64_t newest_ = 0;
};

using chip::Numbers;
using enum chip::Range::Spread;
const chip::Range for_a_while = {20, 2500, by_ratio};

// The numbers reach each action in the order of its ranges. Actions that set only fields of Owner
// show nothing until a later pass: in "palm 1, wait 2500" it is the wait that brings the palm into
// the scene.
const chip::Event<Owner> owner_events[] = {
    {"wait", 8, {for_a_while}, [](Owner& it, Numbers n) { it.pass(n[0]); }},
    {"light",
     2,
     {{0.5, 30000, by_ratio}, {2800, 6500}},
     [](Owner& it, Numbers n) {
         // Written straight into the scene, because show() sets only the cover and the surfaces.
         it.device.system.board.scene().light = {.lux = n[0], .kelvin = n[1]};
     }},
    {"face",
     2,
     {{0.2, 0.7, by_ratio}, {-0.4, 0.4}, {-0.4, 0.4}},
     [](Owner& it, Numbers n) {
         // This brings a person back after "nobody", but leaves a palm where it is: the face then
         // appears only after "free".
         it.is_there = true, it.metres = float(n[0]), it.x = float(n[1]), it.y = float(n[2]);
     }},
    {"nobody", 1, {}, [](Owner& it, Numbers) { it.is_there = false; }},
    {"looks", 2, {{0, 1, whole}}, [](Owner& it, Numbers n) { it.looks = n[0] != 0; }},
    {"palm", // just before the lens, or upon it
     4,
     {{0, 1, whole}},
     [](Owner& it, Numbers n) { it.is_free = false, it.is_covered = n[0] != 0; }},
    {"free", 3, {}, [](Owner& it, Numbers) { it.is_free = true; }},

    {"measure",
     2,
     {},
     [](Owner& it, Numbers) {
         it.measure({flood, sparse, dark});
     }},
    {"measure_also",
     2,
     {},
     [](Owner& it, Numbers) {
         it.measure({sparse, flood});
     }},
    {"measure_only", 1, {}, [](Owner& it, Numbers) { it.measure({sparse}); }},
    {"measure_no_more", 2, {}, [](Owner& it, Numbers) { it.measure_no_more(); }},
    {"identify", 3, {{0, 3, whole}}, [](Owner& it, Numbers n) { it.identify(std::uint8_t(n[0])); }},
    {"give_up", 2, {}, [](Owner& it, Numbers) { it.give_up(); }},
    {"anew", 1, {}, [](Owner& it, Numbers) { it.end(), it.begin(); }},
    {"selfie", // the front camera streams, too, or no more
     1,
     {},
     [](Owner& it, Numbers) {
         if (it.device.runs(front))
             it.device.end(front);
         else
             it.device.start(front, it.device.usual_configurations[front]);
     }},
};

struct AnyOwner : testing::Test {
    static constexpr unsigned moment = 200, a_while = 500; // milliseconds

    void judge(std::initializer_list<const char*> usual) {
        const chip::Detail faces_show{132};
        Device device;
        device.machine.limit_time(std::chrono::hours(1));
        device.system.board.front_end().set_detail(faces_show);
        device.system.board.isp().set_detail(faces_show);
        device.system.board.scene().light.lux = 20;
        Owner owner(device);
        using namespace chip::calibration;
        ASSERT_TRUE(device.depth.load_references({sparse_references, weak_references}) &&
                    owner.begin());
        owner.pass(a_while);
        const auto invent = [](std::mt19937& random) {
            return chip::invent_story<Owner>(owner_events, random, 2 + random() % 10);
        };
        // Each story is told to the same device and owner. Afterwards the world is put back to a
        // face at 0.45 m in 20 lux, while the host's wishes stay as the story left them, for
        // look() to judge first.
        const auto live = [&](const chip::Story& story, chip::Sight& complaints) {
            neighbour::Accelerator accelerator(device);
            chip::tell<Owner>(owner, owner_events, story);
            owner.is_free = owner.is_there = owner.looks = true;
            owner.metres = 0.45f, owner.x = owner.y = 0;
            device.system.board.scene().light = {.lux = 20};
            owner.pass(a_while);
            look(owner, complaints);
        };
        EXPECT_EQ((chip::Histories{"WORLD", invent, live, true}.judge(usual)), 0u);
    }

    static void look(Owner& it, chip::Sight& complaints) {
        constexpr unsigned a_second = 1000; // milliseconds
        constexpr unsigned bearable = 70;   // pulses
        const auto complain = [&](const std::string& what, unsigned how) {
            complaints.note(what, std::to_string(how));
        };
        const auto expect_dots = [&](const std::string& when) {
            constexpr unsigned least = 5;
            if (const Owner::Light got = it.light_in(a_while); got.whole_dots < least)
                complain("few whole dots " + when, got.whole_dots);
        };
        // The first 200 ms are let go for pulses already under way. In the next 200 ms a single
        // pulse of either kind, however weak, is a complaint.
        const auto expect_dark = [&](const std::string& when) {
            it.pass(moment);
            const Owner::Light got = it.light_in(moment);
            if (got.dots + got.floods != 0) complain("it shines " + when, got.dots + got.floods);
        };
        if (it.most_for_an_eye > bearable) complain("dots in an eye", it.most_for_an_eye);

        // What the host has wanted for a while.
        if (it.measures && !it.identifies) expect_dots("in its sequence");
        // With both a sequence and an identification running, neither expectation is applied. Here
        // at least half of the judged frames must show the owner looking: of 30, 15 are enough and
        // 14 are not.
        if (it.identifies && !it.measures) {
            it.seen = {};
            it.pass(a_second);
            if (it.seen.looking == 0 || 2 * it.seen.looking < it.seen.judged)
                complain("the owner isn't seen", it.seen.looking);
        }
        // Both wishes are withdrawn, so that what follows starts from rest and measure() below
        // reports its own acceptance.
        it.give_up();
        it.measure_no_more();
        it.pass(moment);

        // What it wants next.
        for (const char* const time : {"at first", "again"})
            if (!it.unlock()) complain(std::string("the owner isn't known ") + time, 0);
        expect_dark("behind an identification");
        if (!it.measure({flood, sparse, dark})) complain("a sequence is refused", 0);
        it.pass(a_while);
        expect_dots("in a new sequence");
        it.measure_no_more();
        expect_dark("behind a sequence");
    }
};

/// The usual ones leave a palm there until the projector spares it.
TEST_F(AnyOwner, IsKnownAndSpared) {
    // The first story ends with only a sequence wanted, so look() counts whole dots. The second
    // ends with only an identification, so it counts looks instead.
    judge({"measure, palm 1, wait 2500",
           "measure_also, palm 0, wait 2000, measure_no_more, identify 2"});
}

TEST_F(AnyOwner, LooksFromWhereTheDotsShowHim) {
    Device device;
    device.system.board.front_end().set_detail(chip::Detail::exact);
    device.system.board.scene().light.lux = 0;
    Owner owner(device);
    // Takes back what the constructor installed, so that no told count can decide here. With no
    // light in the scene, the distance must come from the projector: 0.45 m is expected as 450 mm,
    // give or take 10.
    device.system.board.depth_engine().told_matches = nullptr;
    ASSERT_TRUE(device.depth.load_references({chip::calibration::sparse_references}) &&
                device.depth.calibrate_flood() && owner.begin({216, 256, 448}));
    neighbour::Accelerator accelerator(device);
    ASSERT_TRUE(owner.measure({sparse, flood}) && owner.identify());
    owner.pass(a_while);
    EXPECT_GT(owner.seen.looking, 0u);
    EXPECT_NEAR(owner.seen.distance, 450, 10);
}

} // namespace
} // namespace camera::test
