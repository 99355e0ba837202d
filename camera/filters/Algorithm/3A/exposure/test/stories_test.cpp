// Whatever a host orders, and whenever: it is answered, a lock holds its exposure, without one that
// returns to its target, and bursts and flashes come.
//
// EXPOSURE_SEED and EXPOSURE_STORIES choose others than the usual stories, and EXPOSURE_STORY plays
// one again, as a failure has printed it.

#include "camera/filters/Algorithm/3A/exposure/test/Station.h"
#include "camera/test/rig.h"
#include "chip/native/events.h"

namespace aaa::test {
namespace {

using camera::FlashPhase, chip::Numbers, chip::Range;

/// A host, with what the controller and the capture filter see to.
struct Player : RearStation {
    // The thirty frames let exposure settle before it is read. perLux is then exposure times
    // light, from which OnTarget works out what another light calls for.
    explicit Player(chip::Sight& it) : RearStation(1000), sight(it) {
        Frames(30);
        perLux = Shown() * scene.lux;
    }
    bool Expect(bool isSo, const char* what) {
        if (!isSo) sight.note(what, "no");
        return isSo;
    }
    // Exposures are compared by their ratio, so too dark and too bright weigh the same: against
    // 1000, what lies from about 870 to 1150 passes.
    void ExpectNear(double value, double expected, const char* what) {
        constexpr double most = 1.15;
        if (value > expected * most || value * most < expected)
            sight.note(what, std::to_string(value / expected) + " of it");
    }

    // --- the sensor ---
    double Shown() const {
        const sAEMetaData& ae = scene.meta.ae;
        return double(ae.exposure) * ae.gainAnalog * ae.gainDigi;
    }
    bool HasArrived() const { return scene.meta.ae.counter == result.counter; }
    // Twice the light asks for half the exposure, and a bias of 512 for double: at 2000 lux with
    // that bias, the target is what it was at 1000 lux with 256.
    double OnTarget() const { return perLux / scene.lux * bias / 256; }
    void Set(u32 us, u16 gain) {
        for (std::size_t frame = 0; frame <= SmallScene::request_delay; ++frame)
            scene.Shoot(); // or what is on its way would replace it
        scene.meta.ae.exposure = us * (SmallScene::pixel_clock / 1'000'000);
        scene.meta.ae.gainAnalog = gain;
        scene.meta.ae.gainDigi = 256;
    }
    void Frames(int count = 1) {
        // The state is checked before each frame; at rest or stopped, the call plays none. Code
        // that waits for a flash must therefore see that the stream runs.
        for (; count > 0 && state == streams; --count) {
            RearStation::Frames();
            ++steadyFrames, handWaits -= handWaits != 0;
            if (flash != none) FlashGoesOn();
        }
    }

    // --- the flash ---
    void FlashGoesOn() {
        // One call a frame moves the flash on by at most one stage. measures and exposes wait for
        // the controller's flashUpdate of 1 and 2, settles and fires last four frames, and shows
        // lasts one. A stage still waiting in its 60th frame is noted as a failure and ends the
        // flash.
        constexpr float preflash = 300, ratio = 4;
        constexpr u32 longest = 60;
        const auto next = [&](Stage stage, FlashPhase phase, float lux) {
            flash = stage, framesOfStage = 0;
            Flash(phase, lux);
        };
        sFlashMetaData& record = scene.meta.flash;
        ++framesOfStage;
        // With a rest of 0 the preflash comes in the first frame, with 3 in the fourth. The
        // exposure is noted before that light is on; 0 marks it as unknown when the last result
        // hasn't reached a frame.
        if (flash == charges && framesOfStage > strobesRest) {
            beforeFlash = HasArrived() ? Shown() : 0;
            record.active = 1, record.flashRatioA = u32(ratio * 256), record.flashRatioB = 256;
            next(measures, FlashPhase::preflash1, preflash);
        } else if (flash == measures && result.flashUpdate == 1) {
            next(settles, FlashPhase::settle1, preflash);
        } else if (flash == settles && framesOfStage == 4) {
            next(exposes, FlashPhase::main, 0);
        } else if (flash == exposes && result.flashUpdate == 2) {
            next(fires, FlashPhase::main, 0);
        } else if (flash == fires && framesOfStage == 4) {
            next(shows, FlashPhase::off, preflash * ratio);
            record.flashState = 1;
        } else if (flash == shows || !Expect(framesOfStage < longest, "a flash is measured")) {
            FlashEnds();
        }
    }
    void FlashEnds() {
        flash = none;
        Flash(FlashPhase::off, 0);
        scene.meta.flash.active = scene.meta.flash.flashState = 0;
    }

    // --- orders ---
    void Ask(int (*request)(CAEVemra&, std::size_t), const char* what) {
        constexpr int frameMs = 200; // then the filter itself gives up before the asker does
        Expect(Asker(*this, request, frameMs).answer == 0, what);
    }
    void Lock() {
        if (std::exchange(locked, true)) return;
        const bool settled = steadyFrames > 25;
        if (state == rests) filter.BracketingDrop(ch);
        Ask(lock, "a lock succeeds");
        // Once the preflash has begun, a lock has to keep the exposure from before it, not the
        // flash's. Otherwise the target counts as known after more than 25 steady frames; before
        // that, 0 keeps Judge from comparing.
        held = flash > charges ? beforeFlash : settled ? OnTarget() : 0;
        // The bias is taken out so that Bias can put another in: 2000 held at a bias of 512 is
        // 1000 unbiased, and a later 128 makes it 500.
        unbiased = held * 256 / bias;
    }
    void Unlock() {
        filter.UpdateResume(ch, true);
        if (std::exchange(locked, false)) steadyFrames = 0;
    }
    void Bias(u16 value) {
        if (flash != none) return;
        filter.ExposureBiasSet(ch, bias = value, 0, true);
        if (handWaits != 0) unbiased = 0; // which of the two comes last depends on the frames
        held = unbiased * bias / 256;
        if (!locked) steadyFrames = 0;
    }
    void ByHand(u32 us, u16 gain) {
        if (!locked || state != streams ||
            filter.ManualExposureGainSet(ch, us, gain, 256, 256, 0, 0, true) != 0)
            return;
        // This is the same product as in Shown, with a digital gain of 256. unbiased is left
        // alone: once handWaits has run out, a bias is expected to bring back the locked exposure,
        // not a multiple of this one.
        held = double(us) * (SmallScene::pixel_clock / 1'000'000) * gain * 256;
        handWaits = 2; // a bias from before it goes first
    }
    void Prepare() {
        if (state == streams && flash == none) Ask(prepare, "a preparation succeeds");
    }
    bool Fire(u32 rest) {
        const sAEFlashManualExposure automatic = {};
        if (state != streams || flash != none ||
            filter.ManualFlashExposureSet(ch, &automatic, true) != 0)
            return false;
        // Prepare does nothing once a flash has begun, so it has to come before the stage changes.
        Prepare();
        flash = charges, framesOfStage = 0, strobesRest = rest;
        return true;
    }
    bool Burst() {
        sAEBracketingParams plan = {};
        plan.plan.mode = AE_BRACKET_MODE_HDR;
        plan.plan.count = 3;
        // A burst counts just if the filter has taken it, as Judge expects each counted one to
        // have come or been dropped.
        const bool taken = state == streams && filter.BracketingParamsSet(ch, &plan, true) == 0;
        bursts += taken;
        return taken;
    }
    void Rest() {
        if (state != streams) return;
        FlashEnds();
        filter.BracketingDrop(ch);
        Frames();
        state = rests;
    }
    void StreamStops() {
        if (state == stopped) return;
        FlashEnds();
        Stop();
        filter.StreamEnded(ch);
        Listen();
        Set(10'000, 256);
        state = stopped;
    }
    void StreamStarts() {
        const bool begins = state == stopped;
        state = streams;
        if (begins) Start(), steadyFrames = 0;
    }

    void Judge() {
        const auto finish = [&] {
            // StreamStarts has to come before this: outside a running stream Frames does nothing,
            // and the loop would not end.
            while (flash != none)
                Frames();
            Frames(20);
            Expect(bursts == bracketModes.size() + droppedBursts.size(), "a burst comes");
        };
        StreamStarts();
        finish();
        if (locked) {
            // The next stream is compared with this reading and not with held, so the lock is
            // tested across the restart even when held is unknown.
            const double now = Shown();
            if (held != 0) ExpectNear(now, held, "a locked exposure");
            StreamStops();
            StreamStarts();
            finish();
            ExpectNear(Shown(), now, "a locked exposure in the next stream");
            Unlock();
        }
        Frames(30);
        ExpectNear(Shown(), OnTarget(), "exposure");
        Expect(Burst(), "a burst is taken");
        finish();
        Expect(Fire(3), "a flash is taken");
        finish();
        ExpectNear(Shown(), OnTarget(), "exposure behind a flash");
    }

    chip::Sight& sight;
    enum { streams, rests, stopped } state = streams;
    enum Stage { none, charges, measures, settles, exposes, fires, shows } flash = none;
    u32 framesOfStage = 0, strobesRest = 0;
    std::size_t bursts = 0;
    bool locked = false;
    u32 handWaits = 0; ///< frames
    u16 bias = 256;
    double perLux = 0;
    double held = 0, unbiased = 0; ///< 0: nobody knows
    double beforeFlash = 0;
    u32 steadyFrames = 0; ///< since exposure has had to change
};

constexpr Range some = {0, 8, Range::whole}, time_us = {2000, 30'000, Range::whole};

// A story's bias of 0, 1 or 2 becomes 128, 256 or 512: half the target, the target or twice it.
// Orders may follow each other freely, since the Player's methods drop what doesn't suit its
// state, such as a flash at rest.
const chip::Event<Player> orders[] = {
    {"frames", 12, {some}, [](Player& it, Numbers n) { it.Frames(int(n[0])); }},
    {"wait", 3, {}, [](Player& it, Numbers) { it.Frames(30); }},
    {"lux",
     2,
     {{500, 3000}},
     [](Player& it, Numbers n) {
         it.scene.lux = float(n[0]);
         if (!it.locked) it.steadyFrames = 0;
     }},
    {"lock", 6, {}, [](Player& it, Numbers) { it.Lock(); }},
    {"unlock", 3, {}, [](Player& it, Numbers) { it.Unlock(); }},
    {"bias",
     4,
     {{0, 2, Range::whole}},
     [](Player& it, Numbers n) { it.Bias(u16(128 << int(n[0]))); }},
    {"hand",
     4,
     {time_us, {256, 1024, Range::whole}},
     [](Player& it, Numbers n) { it.ByHand(u32(n[0]), u16(n[1])); }},
    {"prepare", 3, {}, [](Player& it, Numbers) { it.Prepare(); }},
    {"flash", 3, {some}, [](Player& it, Numbers n) { it.Fire(u32(n[0])); }},
    {"burst", 3, {}, [](Player& it, Numbers) { it.Burst(); }},
    {"rest", 2, {}, [](Player& it, Numbers) { it.Rest(); }},
    {"stop", 2, {}, [](Player& it, Numbers) { it.StreamStops(); }},
    {"start", 4, {}, [](Player& it, Numbers) { it.StreamStarts(); }},
};

chip::Story invent(std::mt19937& random) {
    return chip::invent_story<Player>(orders, random, 4 + random() % 14);
}

struct Bench : camera::test::Rig {
    void TestBody() override {}
};

// Each story gets its own rig and player, and begins with the exposure that the constructor has
// let settle. Judge comes last, since it restarts the stream and lifts the lock.
void live(const chip::Story& story, chip::Sight& sight) {
    Bench().run([&] {
        const auto player = std::make_unique<Player>(sight);
        chip::tell<Player>(*player, orders, story);
        player->Judge();
    });
}

// In the second story the flash rests for 20 frames, so its preflash begins in the 21st, and the
// lock after 26 falls amid the flash: it has to hold beforeFlash.
TEST(ExposureStories, EndAsTheHostHasOrdered) {
    EXPECT_EQ((chip::Histories{"EXPOSURE", invent, live, true}.judge(
                  {"bias 2, prepare, lock", "bias 0, flash 20, frames 26, lock",
                   "flash 1, frames 8, stop, lock", "lock, bias 1, hand 2000 512, stop",
                   "lock, bias 0, hand 25000 600, flash 1, unlock, lock",
                   "lux 2000, wait, lock, bias 2, burst, frames 9, flash 2, frames 9, stop, start, "
                   "frames 3, unlock, prepare, rest, start, burst"})),
              0u);
}

} // namespace
} // namespace aaa::test
