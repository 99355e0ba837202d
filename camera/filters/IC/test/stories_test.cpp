// Whatever two cameras are ordered, whenever, and whatever befalls them: no laser shines that
// nobody wants to, records are true, what is ordered comes, and at the end all is as without it.
//
// CAPTURE_SEED and CAPTURE_STORIES choose others than the usual stories, and CAPTURE_STORY plays
// one again, as a failure has printed it.

#include "camera/filters/IC/test/flash_script.h"
#include "camera/filters/IC/test/front_rig.h"
#include "chip/native/events.h"

#include <gtest/gtest-spi.h>

namespace camera::test {
namespace {

using chip::Numbers, chip::Range;

constexpr unsigned infrared = FrontPair::infrared;
// Rates are in 1/256 of a frame per second, so this is 7680.
constexpr std::uint32_t usual_rate = 30 * 256; ///< faster floods would be too close to each other

/// Their hosts, and exposure control.
struct Player {
    // What the story expects of one camera, kept beside what it orders. Start() resets it, the
    // orders change it, Look() counts down what has come, and the end compares the rest with the
    // frames.
    struct Camera {
        bool streams = false, rests = false, automatic = false;
        std::uint16_t number = 0; ///< of exposure control's latest result
        sAEMetaData shown = {};
        int untrue = 0;               ///< records in a row
        int stills = 0, pictures = 0; ///< that are still to come, by themselves and of bursts
        std::uint32_t wanted = 0;     ///< exposure in µs; 0: nobody knows
    };
    /// Who wants the lasers to shine.
    struct Wanted {
        // The programme counts only while the projector is on; a pattern or a burst counts by
        // itself.
        bool on = false, programme = false, pattern = false;
        int burst = 0; ///< frames that it may still take
        int dark = 0;  ///< frames since nobody has

        // The burst is only counted down if neither of the others wants light, as || stops early.
        // With a burst of 12 the next 12 calls leave dark at 0, and the 13th makes it 1.
        void Age() { dark = (on && programme) || pattern || burst-- > 0 ? 0 : dark + 1; }
    };

    // The callback is set before the cameras start, so that their first frames are looked at, too.
    // From here on an order does two things: it tells the filter, and it notes in cameras or light
    // what should follow.
    Player(Pair& pair, chip::Sight& it) : rig(pair), sight(it) {
        rig.on_frame = [this](unsigned i, const RawCamera::Frame& frame) { Look(i, frame); };
        StartBoth();
        Projector(true);
    }
    // The callback holds this object's address, and the rig lives longer.
    ~Player() { rig.on_frame = nullptr; }

    // The index alone isn't enough: a pair whose channels begin at 0 has an ordinary camera there.
    bool IsInfrared(unsigned i) const { return i == infrared && rig.base != 0; }
    CICBase& Filter(unsigned i) const { return rig.camera[i]->filter; }
    std::size_t Channel(unsigned i) const { return rig.base + i; }
    // Needs 64 bits on the way: 100 MHz for 4000 µs is 400,000 clocks, but the product before the
    // division is 4 * 10^11.
    std::uint32_t Clocks(unsigned i, std::uint32_t us) const {
        return std::uint32_t(std::uint64_t{rig.camera[i]->sensor.pixelClock} * us / 1'000'000);
    }

    /// What camera i is to show now, if nothing else exposes it.
    void Want(unsigned i, std::uint32_t us) {
        // A wish is noted as 0, which ShowHeld() doesn't check, while something else decides: the
        // partner in step, a flash sequence, or the projector's programme.
        const bool isMatched = inStep && !IsInfrared(infrared); // to its partner's
        const bool isTaken = isMatched || (i == 0 && flashFrames > 0) || (IsInfrared(i) && plays);
        cameras[i].wanted = isTaken ? 0 : us;
    }
    /// The first of a kind.
    void Complain(unsigned i, const char* what, double is, double told) {
        sight.note_first("camera " + std::to_string(i) + ": " + what,
                         std::to_string(is) + ", not " + std::to_string(told));
    }
    void Look(unsigned i, const RawCamera::Frame& frame) {
        Camera& it = cameras[i];
        it.shown = frame->ae;
        // Counted down with every frame that is marked as one of a burst; the clamp keeps
        // unexpected ones from making it negative.
        it.pictures = std::max(it.pictures - frame->ae.bracketingCapture, 0);
        it.stills = std::max(it.stills - frame->tm.bCaptureNow, 0);
        // While a flash sequence runs, the script answers camera 0's frames and chooses the
        // numbers. The photograph ends the sequence early; otherwise Frames() lets it run out.
        if (i == 0 && flashFrames > 0) {
            flash.answer(frame);
            it.number = flash.number;
            if (frame->tm.bFlashCapture) flashFrames = 0, ++photographs;
        }
        // Finds the exposure sent closest in time to this frame. The keys count in quarters of the
        // timestamp's unit, and as doubles the difference may be negative without wrapping.
        const auto sent = std::ranges::min_element(rig.sent[i], {}, [&](const auto& entry) {
            return std::abs(double(entry.first) / 4 - double(frame->timestamp));
        });
        // Nothing is known to have been sent, so there is nothing to compare with.
        if (sent == rig.sent[i].end()) return;
        const double real = sent->second.exposure.seconds * 1e6;
        // Half a percent and 40 µs are allowed: at 4000 µs the record has to be less than 60 µs
        // off. One true record ends the row.
        it.untrue =
            std::abs(it.shown.integrationTimeUs - real) < 40 + real / 200 ? 0 : it.untrue + 1;
        // What is lost is written again, and a projector's programme takes some frames to begin.
        if (it.untrue > (IsInfrared(i) ? 8 : 4))
            Complain(i, "exposure", real, it.shown.integrationTimeUs);
    }
    // Called at each laser pulse of the front pair. Light without a wish is accepted for a while,
    // as orders take time to arrive.
    void Shines() {
        ++pulses;
        // Wanted::Age() counts steps of 33 ms, so this is about 660 ms, or six frames at that
        // rate.
        constexpr int on_their_way = 20; // at 10 frames a second
        if (light.dark > on_their_way)
            Complain(infrared, "frames without a wish for light", light.dark, 0);
    }
    // Time passes in steps of 33 ms, whatever rate the cameras have. The two countdowns go on
    // below 0, and Result() uses that to see how long ago a burst was. A count of 0 or less does
    // nothing.
    void Frames(int count) {
        for (; count > 0; --count, --burstFrames, --flashFrames) {
            rig.collect(33);
            light.Age();
        }
    }

    // --- the host ---
    void Start(unsigned i) {
        // A second start would wipe what is still expected of a running camera.
        if (cameras[i].streams) return;
        cameras[i] = {};
        EXPECT_TRUE(cameras[i].streams = rig.camera[i]->Start() == 0);
    }
    void StartBoth() {
        // Exposure is set before the start, so the stream begins with known values.
        for (const unsigned i : {1, 0}) {
            rig.expose(4000, 256, i, usual_rate);
            Start(i);
        }
    }
    void Stop(unsigned i) {
        // A camera that doesn't stream is left alone, so a story may stop it twice.
        if (!std::exchange(cameras[i].streams, false)) return;
        EXPECT_EQ(rig.camera[i]->Stop(), 0);
        if (i == infrared) light.pattern = false;
        // Its sequence can't go on without frames, and Judge() would otherwise wait for it.
        if (i == 0) flashFrames = 0;
        cameras[0].pictures = cameras[1].pictures = 0; // nobody takes frames while it waits
    }
    void Rest(unsigned i, bool rests) {
        if (!cameras[i].streams) return;
        cameras[i].rests = rests;
        // Cleared for both cameras, whichever of them rests or wakes.
        cameras[0].pictures = cameras[1].pictures = 0; // nobody takes frames while it waits
        const auto mode = rests ? STREAMING_MODE_STANDBY : STREAMING_MODE_DMA;
        EXPECT_EQ(Filter(i).StreamingModeSet(Channel(i), mode, true), 0);
    }
    void Projector(bool on) {
        // The rear pair has no projector, so the order does nothing there.
        if (!IsInfrared(infrared)) return;
        if (!on) Darken(infrared); // exposure control hears of it, too
        on ? Filter(infrared).LEDTorchSet(Channel(infrared), 1)
           : Filter(infrared).LEDTurnOff(Channel(infrared));
        light.on = on;
    }
    /// Whose exposure is no longer automatic.
    unsigned ByHand(unsigned i) {
        // A sleeping exposure control is woken first, and then told of darkness if it was in
        // charge. The index is returned so that callers can do this within the call that sets the
        // new values.
        if (i == infrared && sleeps) Sleep(false);
        if (std::exchange(cameras[i].automatic, false)) Darken(i);
        return i;
    }
    void Hand(unsigned i, std::uint32_t us, std::uint16_t gain) {
        rig.expose(us, gain, ByHand(i), usual_rate);
        Want(i, us);
    }
    void Time(unsigned i, std::uint32_t us) {
        if (IsInfrared(i)) return Hand(i, us, 256); // it would get faster
        Filter(ByHand(i)).ManualExposureTimeSet(Channel(i), us, true);
        Want(i, us);
    }
    void Rate(unsigned i, std::uint32_t fps) {
        // The rate is in 1/256 again: 10 to 30 frames a second become 2560 to 7680, which fits 16
        // bits.
        constexpr eCICManualFrameRateMode insists{1};
        Filter(ByHand(i)).ManualFrameRateSet(Channel(i), std::uint16_t(fps * 256), insists, true);
    }
    void Still(unsigned i) {
        // Only requests that are really made are counted, as Show() complains of stills that don't
        // come.
        if (!cameras[i].streams || cameras[i].rests) return;
        const sCICCaptureNowOptions one = {};
        Filter(i).CaptureNow(Channel(i), &one);
        ++cameras[i].stills;
    }
    void Flash() {
        // Called for its checks and its switch to automatic exposure. It has also taken a number
        // for a result that isn't posted, which the next line gives back before the script goes on
        // from there.
        if (Result(0) == nullptr) return;
        flash.number = --cameras[0].number;
        flash.answered = {};
        EXPECT_EQ(flash.fire(), 0);
        // About two seconds; after that Look() no longer lets the script answer.
        flashFrames = 60;
        cameras[0].wanted = cameras[0].pictures = 0;
    }
    void Step(bool on) {
        inStep = on;
        // The rear cameras now match each other or cease to, so earlier wishes and unfinished
        // bursts can't be held against them.
        if (!IsInfrared(infrared)) Disturbed(0), Disturbed(1);
        rig.write(PairFilter::SYNC_CONTROL, on ? PairFilter::SYNC_START : PairFilter::SYNC_STOP);
    }
    void Lead(unsigned i) {
        if (!IsInfrared(infrared)) Disturbed(0), Disturbed(1);
        rig.write(PairFilter::PREVIEW_MASTER, std::uint32_t(Channel(i)));
    }
    void Play(std::size_t mode) {
        // Lets the latest burst finish first; if there is none, the count is 0 or less and no time
        // passes.
        Frames(burstFrames);
        play(*rig.camera[infrared], {fenwa::modes[mode]});
        // Starting the count anew gives light of the previous programme time to end.
        light.programme = mode != fenwa::dark, light.dark = 0;
        cameras[infrared].wanted = 0;
        plays = true; // or may again, whenever the projector is switched on
    }
    void Light(std::size_t mode) {
        ByHand(infrared);
        if (!IsInfrared(infrared)) return;
        if (cameras[infrared].streams) Frames(4); // what came before has had its turn
        // A copy, since the call takes a pointer to a mode that it may change.
        ProjectorMode it = fenwa::modes[mode];
        Filter(infrared).ManualExposureGainProjectorSet(Channel(infrared), 900, 256, 256, 256,
                                                        usual_rate, &it, 0, true);
        light.pattern = mode != fenwa::dark, light.dark = 0;
        cameras[infrared].wanted = 0;
    }

    // --- what befalls them ---
    void Disturbed(unsigned i) { cameras[i].wanted = 0, cameras[i].pictures = 0; }
    void Loss(unsigned i, unsigned transfers) {
        chip::ImageSensor& sensor = rig.cameras[Channel(i)];
        // The story says how many transfers from now; the sensor wants the absolute number.
        sensor.miss(sensor.transfers() + transfers);
    }
    void Fault(unsigned i) { Filter(i).SpecialFn(0, 2, 0, 0); }
    void Silence(unsigned i, int milliseconds) {
        rig.cameras[Channel(i)].mute(true);
        // Whole steps only: 280 ms are 8 of them, and less than 33 ms are none, so the sensor is
        // muted and heard again at once.
        Frames(milliseconds / 33);
        rig.cameras[Channel(i)].mute(false);
    }

    // --- exposure control ---
    void Darken(unsigned i) {
        // Only the infrared camera's control is told. It ends a repeated sequence as well, and
        // from now on pulses have to cease.
        if (!IsInfrared(i)) return;
        Say(capture_message::darkness);
        repeats = light.pattern = false;
    }
    /// Null: it has no frame to answer, or waits for its latest result.
    sAEMetaDataExt* Result(unsigned i) {
        Camera& it = cameras[i];
        // After its 12 steps a burst may keep later results waiting for 40 more, about 1.3
        // seconds, if pictures are missing. Then they are given up, or a lost picture would block
        // exposure control for good.
        const bool waits =
            burstFrames > 0 || flashFrames > 0 || (it.pictures > 0 && burstFrames > -40);
        const bool hasFrames = it.streams && !it.rests && !(i == infrared && sleeps);
        // An exposure of 0 means that no frame has been seen since the start, so there is nothing
        // to answer.
        if (waits || !hasFrames || it.shown.exposure == 0) return nullptr;
        if (!std::exchange(it.automatic, true)) Frames(4); // it has to see one first
        // There is one for both cameras, and each call overwrites it: fill it and post it before
        // asking for the next.
        static sAEMetaDataExt result;
        result = {};
        // Starts from what the latest frame has shown, so fields that the caller doesn't set keep
        // their current values.
        static_cast<sAEMetaData&>(result) = it.shown;
        if (IsInfrared(i)) result.vFrameSize = std::max(result.vFrameSize, 3947u); // at usual_rate
        result.updateFlags = AE_REQUEST_EXPOSURE | AE_REQUEST_FRAME_LENGTH |
                             AE_REQUEST_ANALOG_GAIN | AE_REQUEST_ISP_GAIN;
        // Numbers rise by one with each result; at the end the frames have to show the latest one.
        result.counter = ++it.number;
        return &result;
    }
    void Say(std::uint32_t word) { control[infrared].say({word}); }
    void Sleep(bool on) {
        // Only an automatic camera can sleep; otherwise the order becomes a resume. Result() gives
        // nothing for it until then.
        sleeps = on && cameras[infrared].automatic;
        Say(sleeps ? capture_message::pause : capture_message::resume);
    }
    void Dark() {
        if (cameras[infrared].automatic) Darken(infrared);
    }
    void Expose(unsigned i, std::uint32_t us, std::uint16_t gain, std::size_t lit = 0) {
        // Indexed by lit, so the range named light below has to end at 2.
        constexpr std::uint32_t patterns[] = {0, STROBE_TYPE_FLOOD, 5};
        // A sequence would go on repeating beside the new single result.
        if (repeats && i == infrared) Darken(i);
        sAEMetaDataExt* const result = Result(i);
        if (result == nullptr) return;
        result->exposure = Clocks(i, us);
        result->gainAnalog = gain;
        result->gainDigi = 256;
        if (IsInfrared(i)) {
            result->updateFlags |= AE_REQUEST_INFRARED;
            // Replaces the time that was asked for, so the wish noted below has to be 900 as well.
            if (lit) result->exposure = Clocks(i, 900); // no longer than a flood may be
            result->ir.pattern = patterns[lit];
            light.pattern = lit != 0, light.dark = 0;
        }
        Want(i, lit && IsInfrared(i) ? 900 : us);
        control[i].post(*result);
    }
    void Burst(unsigned i, bool isLit) {
        // While a programme plays, the projector belongs to it, and an infrared burst is left out.
        sAEMetaDataExt* const result = IsInfrared(i) && plays ? nullptr : Result(i);
        if (result == nullptr) return;
        constexpr std::uint8_t count = 3;
        result->bracketingCapture = 1;
        result->bracketFrameCount = count;
        for (std::uint8_t k = 0; k < count; ++k) {
            EITUpdateParams& frame = result->pair.masterFrames[k];
            frame.request = result->updateFlags;
            // Halved each time: 4000, 2000 and 1000 µs.
            frame.exposure = Clocks(i, 4000 >> k);
            frame.vFrameSize = result->vFrameSize;
            frame.analogGain = frame.digitalGain = 256;
            frame.bracketIndex = k, frame.firstBracket = k == 0, frame.lastBracket = k + 1 == count;
            if (!IsInfrared(i)) continue;
            frame.request |= AE_REQUEST_INFRARED;
            if (isLit) result->ir.irStrobe[k] = STROBE_TYPE_FLOOD;
        }
        // More steps than the three frames need at 30 a second, as they take a while to arrive.
        burstFrames = 12;
        if (IsInfrared(i) && isLit) light.burst = burstFrames, light.dark = 0;
        // Its frames use up numbers, too: if the result was number 5, this stands at 8 and the
        // next result is 9.
        cameras[i].number += count;
        if (!IsInfrared(i)) cameras[i].pictures += count; // a fault ends that one's
        control[i].post(*result);
    }
    void Sequence() {
        Frames(8); // it waits for its latest result
        sAEMetaDataExt* const result = Result(infrared);
        if (result == nullptr) return;
        // Two frames that take turns until Darken() ends them; only the first asks for the flood.
        result->aeMode = AE_UPDATE_IR_REPEAT;
        result->updateFlags = AE_REQUEST_INFRARED;
        result->bracketFrameCount = 2;
        for (EITUpdateParams& frame : std::span(result->pair.masterFrames, 2)) {
            frame.exposure = Clocks(infrared, 1000), frame.analogGain = 256;
            frame.vFrameSize = result->vFrameSize;
        }
        result->ir.irStrobe[0] = STROBE_TYPE_FLOOD;
        // Set before it is posted, so that its first pulse finds a wish for light.
        repeats = light.pattern = true, light.dark = 0;
        cameras[infrared].wanted = 0;
        control[infrared].post(*result);
    }

    // --- the end ---
    void Show(const std::string& when) {
        // Five steps let the latest orders take effect; only the 12 after them are measured.
        Frames(5);
        rig.forget();
        const unsigned before = pulses;
        Frames(12);
        sight.measure(when + ", pulses", pulses - before, 2);
        for (const unsigned i : {0, 1}) {
            const std::string who = when + ", camera " + std::to_string(i);
            // A camera without frames gets a note of its own, as there is no last frame to read.
            if (rig.seen[i].empty()) {
                sight.note(who, "no frames");
                continue;
            }
            const Pair::Seen& last = rig.seen[i].back();
            sight.measure(who + ", time", last.microseconds, 30);
            sight.measure(who + ", gain", last.gain, 10);
            sight.measure(who + ", lines", last.lines, 3);
            // Hides the member of the same name: this one is what the frames' tags say, not what
            // was ordered.
            unsigned inStep = 0; // a follower that is only measured has fewer frames
            for (const Pair::Seen& it : rig.seen[i])
                inStep = std::max(inStep, unsigned(it.tag.chInSync));
            sight.note(who + ", in step", std::to_string(inStep));
            const Camera& it = cameras[i];
            // In step, camera 1 of the rear pair takes its exposure from its partner, so its own
            // latest result needn't show up.
            const bool follows = inStep == 2 && i == 1 && !IsInfrared(i);
            if (it.automatic && !follows && it.shown.counter != it.number)
                Complain(i, "result", it.shown.counter, it.number);
            if (it.stills != 0) Complain(i, "stills", -it.stills, 0);
        }
    }
    /// Each exposure in 100 µs.
    void ShowBurst(const std::string& when) {
        rig.forget();
        Burst(0, false);
        Frames(12);
        for (const unsigned i : {0, 1}) {
            // Rounded to the nearest 100 µs, so 1980 µs is noted as 20 and small differences don't
            // matter. Both cameras are listed although camera 0 gets the order, since a partner in
            // step may take part.
            std::string burst;
            for (const Pair::Seen& it : rig.seen[i])
                if (it.bracket) burst += std::to_string((it.microseconds + 50) / 100) + " ";
            sight.note(when + ", burst of camera " + std::to_string(i), burst);
        }
    }
    /// It has waited, and isn't held by anybody else.
    void ShowHeld() {
        // Has to come before the orders of Judge(), which replace the wishes that the story has
        // left.
        Sleep(false);
        // Time for a late burst to arrive; only then are resting cameras woken, since Rest()
        // forgets their pictures.
        Frames(20);
        for (const unsigned i : {0, 1})
            if (cameras[i].rests) Rest(i, false);
        Frames(10);
        for (const unsigned i : {0, 1}) {
            const Camera& it = cameras[i];
            const double shown = it.shown.integrationTimeUs;
            if (it.pictures != 0) Complain(i, "pictures", -it.pictures, 0);
            // Allows 40 µs and two percent: a record of 5000 µs may be 140 µs off.
            if (it.streams && it.wanted != 0 && std::abs(shown - it.wanted) > 40 + shown / 50)
                Complain(i, "wanted", shown, it.wanted);
        }
    }
    // First brings the cameras from wherever the story left them to one known state, then takes
    // them through the same orders whatever the story was. What is measured can therefore be
    // compared between stories.
    void Judge() {
        ShowHeld();
        Projector(false);
        Sleep(false);
        Step(false);
        Lead(0);
        // Rest() does nothing for a stopped camera and Start() nothing for a running one, so
        // together they cover both cases.
        for (const unsigned i : {1, 0})
            Rest(i, false), Start(i);
        // At least 12 steps, and more until a flash sequence of the story has ended, by its
        // photograph or by running out.
        do
            Frames(12);
        while (flashFrames > 0);
        for (const unsigned i : {0, 1})
            rig.expose(5000, 512, ByHand(i), 25 * 256);
        Show("by hand");
        for (const unsigned i : {0, 1})
            Expose(i, 3000, 300);
        Show("automatic");
        ShowBurst("alone");
        // Photographs of the story don't count; only the flash that follows does.
        photographs = 0;
        Flash();
        Frames(60);
        sight.note("photographs", std::to_string(photographs));
        // On the front pair the light makes this 900 µs; on the rear pair, 2940 µs are used and
        // the light is ignored.
        Expose(infrared, 2940, 300, 2);
        Show("lit");
        Step(true);
        Show("in step");
        ShowBurst("in step");
        Darken(infrared);
        Show("dark");
        // Both are closed before either is opened again, so the last measurement shows a session
        // that begins from nothing.
        for (const unsigned i : {0, 1})
            Stop(i), rig.camera[i]->Close();
        for (const unsigned i : {0, 1})
            rig.camera[i]->Open();
        StartBoth();
        Show("new session");
    }

    Pair& rig;
    chip::Sight& sight;
    // Made from the rig's cameras, so it stays below rig; flash takes control[0] and therefore
    // stays below this.
    std::array<Results, 2> control = {Results(*rig.camera[0]), Results(*rig.camera[1])};
    std::array<Camera, 2> cameras;
    Wanted light;
    // Only rises; Show() takes the difference over its 12 steps.
    unsigned pulses = 0;
    int burstFrames = 0; ///< that the latest may still take
    int flashFrames = 0, photographs = 0;
    FlashScript flash{*rig.camera[0], control[0]};
    bool inStep = false, plays = false, sleeps = false;
    bool repeats = false; ///< a sequence of the projector's
};

// Bounds of what stories may choose, both ends included. The first serves as camera and as switch,
// mode is an index into fenwa::modes and light one into the patterns of Expose(), so they have to
// change together with those.
constexpr Range either = {0, 1, Range::whole}, some = {0, 8, Range::whole},
                mode = {0, 5, Range::whole}, light = {0, 2, Range::whole},
                gain = {256, 1024, Range::whole}, us = {500, 20'000, Range::whole},
                ms = {0, 500, Range::whole}, fps = {10, 30, Range::whole};

// Turns a method into something that the table can call with a story's numbers.
template <auto Order>
constexpr auto does = chip::calls<Player, Order>;

// The name is how a written story calls an order, and the ranges follow the method's parameters:
// "rest 0 1" becomes Rest(0, true). Renaming an entry or reordering its ranges changes what the
// stories below mean.
const chip::Event<Player> orders[] = {
    {"frames", 12, {some}, does<&Player::Frames>},
    {"start", 4, {either}, does<&Player::Start>},
    {"stop", 2, {either}, does<&Player::Stop>},
    {"rest", 2, {either, either}, does<&Player::Rest>},
    {"hand", 4, {either, us, gain}, does<&Player::Hand>},
    {"time", 2, {either, us}, does<&Player::Time>},
    {"rate", 2, {either, fps}, does<&Player::Rate>},
    {"step", 4, {either}, does<&Player::Step>},
    {"lead", 2, {either}, does<&Player::Lead>},
    {"fault", 2, {either}, does<&Player::Fault>},
    {"silence", 1, {either, ms}, does<&Player::Silence>},
    {"automatic", 4, {either, us, gain, light}, does<&Player::Expose>},
    {"burst", 4, {either, either}, does<&Player::Burst>},
    {"still", 3, {either}, does<&Player::Still>},
    {"flash", 3, {}, does<&Player::Flash>},
    {"loss", 2, {either, some}, does<&Player::Loss>},
    // Of the infrared camera only.
    {"play", 3, {mode}, does<&Player::Play>},
    {"projector", 4, {either}, does<&Player::Projector>},
    {"light", 2, {mode}, does<&Player::Light>},
    {"sequence", 2, {}, does<&Player::Sequence>},
    {"dark", 3, {}, does<&Player::Dark>},
    {"sleep", 2, {either}, does<&Player::Sleep>},
};

chip::Story invent(std::mt19937& random) {
    // Between 4 and 17 orders.
    return chip::invent_story<Player>(orders, random, 4 + random() % 14);
}

// The empty TestBody() lets this fixture be made as a plain object, so that every story gets a new
// one.
struct Rear : Pair {
    void TestBody() override {}
    void live(const std::function<void(Player&)>& body, chip::Sight& sight) {
        // The player is a temporary and goes as soon as the body returns, while the cameras are
        // still there.
        with_pair([&] { body(*std::make_unique<Player>(*this, sight)); });
    }
};
struct Front : FrontPair {
    void TestBody() override {}
    void live(const std::function<void(Player&)>& body, chip::Sight& sight) {
        with_lasers([&] {
            const auto player = std::make_unique<Player>(*this, sight);
            // Set once the player exists and removed before it goes, since the callback refers to
            // it.
            on_pulse = [&] { player->Shines(); };
            body(*player);
            on_pulse = {};
        });
    }
};

template <class World>
void live(const chip::Story& story, chip::Sight& sight) {
    // Failed checks within a story are caught here instead of failing the test at once, and become
    // a note like the other findings.
    testing::TestPartResultArray failures;
    {
        // Catches those of other threads as well. Its scope has to end before the failures are
        // read, so that later checks are reported as usual.
        const testing::ScopedFakeTestPartResultReporter keeps(
            testing::ScopedFakeTestPartResultReporter::INTERCEPT_ALL_THREADS, &failures);
        const auto play = [&](Player& it) {
            chip::tell<Player>(it, orders, story);
            it.Judge();
        };
        World().live(play, sight);
    }
    // The first failure is enough; the later ones often follow from it.
    if (failures.size() != 0) sight.note("check", failures.GetTestPartResult(0).message());
}

// Plays the fixed stories below and expects none to be found at fault. Neighbouring literals join
// into one story, so the space at a line's end matters: "start " and "1" make "start 1".
TEST(CaptureStories, LeaveNoTraceOnTheFrontCameras) {
    EXPECT_EQ(
        (chip::Histories{"CAPTURE", invent, live<Front>}.judge(
            {"rest 0 1, fault 1, play 1, frames 2", "sequence, frames 8, silence 1 280, dark",
             "silence 0 91, automatic 1 10660 924 2, play 0",
             "step 1, automatic 1 3000 300 2, burst 1 1, frames 8, fault 0, sequence, sleep 1, "
             "frames 5, flash, projector 0, play 5, projector 1, frames 8, stop 1, still 0, start "
             "1"})),
        0u);
}
// The same for two ordinary cameras, with a story about stepping together, leading and lost
// transfers; "hand 0 9000 300" is Hand(0, 9000, 300).
TEST(CaptureStories, LeaveNoTraceOnTheRearCameras) {
    EXPECT_EQ(
        (chip::Histories{"CAPTURE", invent, live<Rear>}.judge(
            {"step 1, burst 0 0, frames 8, fault 1, lead 1, flash, frames 8, still 1, rest 0 1, "
             "silence 1 120, stop 1, start 1, hand 0 9000 300, step 0, loss 1 3, automatic 1 5000 "
             "400 0"})),
        0u);
}

} // namespace
} // namespace camera::test
