// Whatever a host orders, and whenever: it is answered, a lock holds the lens, and bursts and
// flashes get theirs. Afterwards, in ordinary use, the picture gets sharp, and the lenses go where
// they go for a host that has ordered nothing.
//
// FOCUS_SEED and FOCUS_STORIES choose others than the usual stories, and FOCUS_STORY plays one
// again, as a failure has printed it.

#include "camera/filters/Algorithm/3A/focus/test/PhaseEye.h"
#include "camera/test/stories.h"

namespace af::test {
namespace {

using chip::Numbers, chip::Range;

/// A host, with what the controller and the capture filter see to. The wide camera is alone until
/// it has a partner.
struct Player : AFStation {
    static constexpr int tolerance = 6;
    static constexpr u64 slow = 8; ///< frames for one of a camera that follows and rests

    explicit Player(chip::Sight& it) : sight(it) {
        for (const int ch : {0, 1})
            lenses.SetApsRunMode(ch, LC_APS_MODE_CLOSED_LOOP),
                eyes[ch].Hear({.focusPixelsEnable = 1}, 0);
        write(AF_PROPERTY_FIRMWARE_HINT, 1);
        filter->ChannelStop(1);
        FocusNow(false, 0);
        Frames(30);
    }
    bool Expect(bool isSo, const char* what) {
        if (!isSo) sight.note(what, "no");
        return isSo;
    }

    // --- the world ---
    AFCamera& Camera(std::size_t ch) { return ch == 0 ? wide : tele; }
    AFCamera& Lead() { return Camera(lead); }
    /// Where a lens shows the subject sharp.
    float Sharp(std::size_t ch) const { return ch == 0 ? subject : 30 + 0.7f * subject; }
    /// What the other lens's place says about that, with the calibration's error.
    int Predicted(std::size_t ch) const {
        constexpr float error = 8;
        return std::clamp(int(ch == 1 ? 30 + 0.7f * float(wide.lens()) + error
                                      : (float(tele.lens()) - 30) / 0.7f - error),
                          0, 255);
    }
    bool IsSharp(std::size_t ch) {
        return std::abs(float(Camera(ch).lens()) - Sharp(ch)) <= tolerance;
    }

    void Frame() {
        now += frame_time;
        for (const std::size_t ch : {0, 1}) {
            if (!streams[ch]) continue;
            AFCamera& it = Camera(ch);
            const bool rests = ch != lead && ch != preview && !it.result.focusRunning;
            if (sparse && rests && now / frame_time % slow != 0) continue;
            const bool alone = !streams[1 - ch];
            it.meta.masterCam = alone || ch == lead;
            it.meta.masterCamPreview = alone || ch == preview;
            it.meta.flash.active = flash > lit;
            if (flash == measured && ch == lead) it.meta.af.flashFocusCanStart = 1;
            it.meta.ae.bracketingCapture = burst;
            const int place = 1000 + 2 * Predicted(ch);
            it.meta.focusSync = {77, 0, {place, place + 48, place - 48}, 1510, 1000};
            it.scene.Place({Sharp(ch)});
            eyes[ch].See(it, it.meta.masterCam, sees ? std::optional(Sharp(ch)) : std::nullopt,
                         Ms());
            Expect(it.frame(), "a result comes");
            flashAnswers += it.result.flashFocusDone;
        }
    }
    void Frames(int count = 1) {
        for (; count > 0; --count)
            Frame();
    }
    bool Comes(auto condition, int most) {
        for (; most > 0 && !condition(); --most)
            Frame();
        return condition();
    }
    bool Rests() { return !wide.busy() && !(streams[1] && tele.busy()); }
    u64 Ms() const { return now * 33 / frame_time + 1000; }
    void Settle() {
        // Then each camera knows its sharp picture, also one that sends few frames.
        const int enough = sparse ? 12 * int(slow) : 50;
        int quiet = 0;
        const auto rests = [&] { return (quiet = Rests() ? quiet + 1 : 0) > enough; };
        Expect(Comes(rests, 400), "the lenses come to rest");
    }

    // --- orders ---
    void UseBank() {
        const sAFNewCBAFStatsParams on = {1};
        filter->NewCBAFStatsParamsSet(0, &on, true);
        Frames(30);
    }
    void Pair() {
        if (streams[1]) return;
        filter->ChannelStart(1);
        filter->PeakPredictEnable(1, true, true);
        write(AF_PROPERTY_MULTI_CAMERA, 1);
        filter->FocusMultiCamBehaviorSet(0, CAF_FOCUS_MULTICAM_MASTER_ONLY);
        streams[1] = true;
        FocusNow(false, 0);
        Frames(30);
    }
    void FocusNow(bool lock, u32 ms) {
        const sAFFocusNow it = {.focusPixelsEnable = 1, .lock = lock, .time = ms, .id = ++id};
        for (const std::size_t ch : {0, 1}) {
            if (ch == 1 && !streams[1]) continue;
            filter->ContinuousFocusEnable(ch, true, AF_CONTINUOUS_ONE_SHOT);
            eyes[ch].Hear(it, Ms());
        }
        filter->FocusNow(0, it);
        locked = lock;
        waits = true;
        ordered = none;
        if (hostHints) filter->FocusHint(0);
    }
    /// The camera that measures leads.
    void Preview(std::size_t ch, bool byWide) {
        if (!streams[1]) return;
        preview = ch;
        wideMeasures = byWide;
        lead = byWide ? 0 : ch;
        if (ordered != none) ordered = search;
        Hint();
    }
    /// Of the previewed lens alone, and without continuous focus afterwards.
    void Tap() {
        filter->OneShot(lead, true);
        ordered = search;
    }
    void Move(u16 to) {
        filter->ManualPositionSet(lead, 5, to, true);
        ordered = lensPosition;
        place = to;
    }
    void Restart(std::size_t ch) {
        if (!streams[1] || hostHints) return; // it would have to set its positions again
        filter->ChannelStop(ch);
        streams[ch] = false;
        Frames(3);
        AFCamera& it = Camera(ch);
        filter->ChannelStart(ch);
        filter->PeakPredictEnable(ch, true, true);
        it.meta.af = {};
        it.meta.af.apsSensitivity = 0.5f;
        eyes[ch].Hear({.focusPixelsEnable = 1}, Ms());
        streams[ch] = true;
        locked = false;
        waits &= ch != 0;
        if (ordered != none) ordered = search;
    }
    void Subject(float place) {
        subject = place;
        Hint();
    }
    /// The host may be the one who sees that the picture has changed.
    void Hint() {
        if (!hostHints) return;
        Frames(6);
        filter->FocusHint(0);
        for (PhaseEye& eye : eyes)
            eye.Hint();
    }
    void Hold(bool on) { on ? filter->UpdateSuspend(0, true) : filter->UpdateResume(0, true); }
    void Flash() {
        if (flash != off) return;
        write(0x736, 1);
        if (ordered != none) ordered = search;
        flashAnswers = 0;
        flash = awaited, Frames(4);
        flash = lit, Frames(4);
        flash = measured, Frames(1);
        flash = focuses;
        Expect(Comes([&] { return flashAnswers != 0; }, 150), "a flash gets its focus");
        Frames(12);
        Expect(flashAnswers == 1, "a flash is answered once");
        flash = off;
    }
    void Burst() {
        BracketCaller caller(*this, streams[1]);
        if (!Expect(Comes([&] { return caller.answer.has_value(); }, 30), "a burst gets its lens"))
            return;
        burst = true, Frames(4);
        burst = false;
        for (const std::size_t ch : {0, 1})
            ++Camera(ch).meta.ae.bracketsTaken;
    }

    bool IsAnswered() { return wide.host().focusNowRequest == id; }
    void Judge() {
        Hold(false);
        Settle();
        if (waits) Expect(Comes([&] { return IsAnswered(); }, 120), "a focus-now is answered");
        if (ordered == lensPosition)
            Expect(Lead().lens() == place, "the lens is where it was sent");
        if (locked && ordered == none) {
            const u16 before = Lead().lens();
            sees = true;
            subject = subject > 128 ? subject - 100 : subject + 100;
            Frames(60);
            Expect(Lead().lens() == before, "a lock holds the lens");
        }
    }
    /// From a common place on. Answers where the lenses go.
    std::string Resume() {
        Hold(false);
        Preview(0, false);
        sees = true;
        subject = 140;
        FocusNow(false, 0);
        Settle();
        for (const std::size_t ch : {0, 1})
            if (streams[ch]) filter->ManualPositionSet(ch, 5, 100, true);
        Frames(40);
        Comes([&] { return now / frame_time % slow == 0; }, slow);
        wide.path.clear(), tele.path.clear();
        for (const bool light : {true, false}) {
            FocusNow(false, 0);
            Settle();
            sees = light;
            subject = light ? 190 : 40;
            Hint();
            Expect(Comes([&] { return IsSharp(0) && (!streams[1] || IsSharp(1)); }, 200),
                   light ? "a new subject gets sharp by phase"
                         : "a new subject gets sharp by contrast");
            Settle();
        }
        subject = 90;
        Tap();
        Settle();
        Expect(IsSharp(0), "what is tapped gets sharp");
        subject = 140;
        Flash();
        Expect(IsSharp(0), "a flash photograph is sharp");
        FocusNow(false, 0);
        Settle();
        for (const std::size_t ch : {1, 0}) {
            Preview(ch, false);
            Settle();
            Expect(IsSharp(lead), "a zoom leaves a picture at rest sharp");
        }
        FocusNow(true, 2000);
        Expect(Comes([&] { return IsAnswered(); }, 90), "a lock is answered");
        Expect(IsSharp(0), "a lock is sharp");
        std::ostringstream way;
        for (const AFCamera* const it : {&wide, &tele})
            for (const int place : it->path)
                way << place << ' ';
        return way.str();
    }

    chip::Sight& sight;
    PhaseEye eyes[2];
    float subject = 90; ///< in steps that contrast is sure to notice
    std::size_t lead = 0, preview = 0;
    bool streams[2] = {true, false}, sees = true, burst = false;
    enum { off, awaited, lit, measured, focuses } flash = off;
    unsigned flashAnswers = 0;
    u32 id = 0;
    bool locked = false, waits = false;                 ///< for an answer to the last focus-now
    enum { none, lensPosition, search } ordered = none; ///< of one lens
    u16 place = 0;
    bool wideMeasures = false; ///< for both
    bool sparse = false;       ///< a camera that follows sends few frames
    bool hostHints = false;
};

constexpr Range some = {0, 12, Range::whole}, depth = {0, 3, Range::whole};

const chip::Event<Player> orders[] = {
    {"bank", 0, {}, [](Player& it, Numbers) { it.UseBank(); }},
    {"sparse", 0, {}, [](Player& it, Numbers) { it.sparse = true; }},
    {"hinted",
     0,
     {},
     [](Player& it, Numbers) {
         it.hostHints = true;
         it.write(AF_PROPERTY_FIRMWARE_HINT, 0);
     }},
    {"pair", 0, {}, [](Player& it, Numbers) { it.Pair(); }},
    {"frames", 12, {some}, [](Player& it, Numbers n) { it.Frames(int(n[0])); }},
    {"wait", 3, {}, [](Player& it, Numbers) { it.Frames(60); }},
    {"subject", 5, {depth}, [](Player& it, Numbers n) { it.Subject(40 + 50 * float(n[0])); }},
    {"dark", 4, {}, [](Player& it, Numbers) { it.sees = false; }},
    {"light", 2, {}, [](Player& it, Numbers) { it.sees = true; }},
    {"focus", 3, {}, [](Player& it, Numbers) { it.FocusNow(false, 0); }},
    {"lock",
     5,
     {{100, 3000, Range::by_ratio}},
     [](Player& it, Numbers n) { it.FocusNow(true, u32(n[0])); }},
    {"zoom", 8, {}, [](Player& it, Numbers) { it.Preview(1 - it.preview, it.wideMeasures); }},
    {"measure", 1, {}, [](Player& it, Numbers) { it.Preview(it.preview, !it.wideMeasures); }},
    {"tap", 2, {}, [](Player& it, Numbers) { it.Tap(); }},
    {"move", 2, {{0, 255, Range::whole}}, [](Player& it, Numbers n) { it.Move(u16(n[0])); }},
    {"restart",
     2,
     {{0, 1, Range::whole}},
     [](Player& it, Numbers n) { it.Restart(std::size_t(n[0])); }},
    {"hold", 2, {}, [](Player& it, Numbers) { it.Hold(true); }},
    {"release", 3, {}, [](Player& it, Numbers) { it.Hold(false); }},
    {"flash", 2, {}, [](Player& it, Numbers) { it.Flash(); }},
    {"burst", 2, {}, [](Player& it, Numbers) { it.Burst(); }},
};

chip::Story invent(std::mt19937& random) {
    chip::Story story = chip::invent_story<Player>(orders, random, 3 + random() % 14);
    if (random() % 4 != 0) {
        if (random() % 2 == 0) story.insert(story.begin(), "sparse");
        story.insert(story.begin(), "pair");
    }
    if (random() % 3 == 0) story.insert(story.begin(), "hinted");
    if (random() % 2 != 0) story.insert(story.begin(), "bank");
    return story;
}

void live(const chip::Story& story, chip::Sight& sight) {
    const auto [way, fresh] = camera::test::play<Player>(orders, story, sight);
    if (way != fresh) sight.note("the lenses go", way + "instead of " + fresh);
}

TEST(FocusStories, EndAsTheHostHasOrdered) {
    EXPECT_EQ(
        (chip::Histories{"FOCUS", invent, live, true}.judge(
            {"dark, hold, subject 2", "subject 0, lock 123, burst",
             "pair, dark, zoom, frames 2, lock 500, measure",
             "pair, dark, lock 100, frames 6, zoom", "pair, dark, subject 3, frames 13, zoom",
             "pair, subject 3, lock 300, flash, flash, zoom",
             "pair, lock 800, dark, wait, zoom, frames 8, flash, zoom",
             "pair, zoom, move 222, zoom, lock 500", "pair, dark, subject 2, restart 0, restart 1",
             "hinted, pair, measure, subject 0, zoom",
             "hinted, pair, sparse, move 249, burst, zoom, zoom, lock 800, zoom",
             "bank, pair, subject 3, frames 4, lock 300, flash, zoom, frames 5, burst, focus, "
             "measure, dark, subject 1, zoom, restart 1, tap, frames 3, move 200, hold, release, "
             "light"})),
        0u);
}

} // namespace
} // namespace af::test
