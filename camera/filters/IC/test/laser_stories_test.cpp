// Whatever is ordered around it, a host's "off" keeps the lasers dark until somebody wants light
// anew.
//
// LASERS_SEED and LASERS_STORIES choose others than the usual stories, and LASERS_STORY plays one
// again, as a failure has printed it.

#include "camera/filters/IC/test/front_rig.h"
#include "chip/native/events.h"

#include <gtest/gtest-spi.h>

namespace camera::test {
namespace {

using chip::Range;

constexpr unsigned infrared = FrontPair::infrared;
// In 1/256 of a frame per second: 30 fps are 7680.
constexpr std::uint32_t usual_rate = 30 * 256;

/// Who may light them, and for how long they may go on.
struct Permission {
    // These three overrule the wishes below. Nothing in a story takes isLocked back, so after
    // lock() no wish counts any more.
    bool streams = false, rests = false, isLocked = false;
    // All three are needed. The host's constructor switches the programme on before modes were
    // sent, so isTable forbids its light until play().
    bool on = false, isTable = false, isBright = false; ///< the host's programme
    bool pattern = false;                               ///< by hand, or by exposure control
    int burst = 0;                                      ///< frames that it may still take
    int dark = 0;                                       ///< frames without any of it
    int patience = 0;                                   ///< of these may still be lit

    bool given() const {
        return streams && !rests && !isLocked &&
               ((on && isTable && isBright) || pattern || burst > 0);
    }
    // Runs at each start of an infrared frame. given() is asked before burst falls, so a burst of
    // 12 covers twelve starts and the thirteenth makes dark 1. Below zero it does no harm, as only
    // more than zero counts.
    void age() { dark = given() ? 0 : dark + 1, --burst; }
};

// Carries out a story's orders on the cameras' filters and keeps in `light` what they permit. The
// infrared camera's frames age that permission, and each pulse is held against it. Permission
// doesn't demand light: a pulse that stays away is a fault only at the end of judge().
struct Host {
    Host(FrontPair& pair, chip::Sight& it) : rig(pair), sight(it) {
        rig.on_frame = [this](unsigned i, const RawCamera::Frame& frame) { shown[i] = frame->ae; };
        rig.on_infrared = [this] { light.age(), --burstFrames; };
        rig.on_pulse = [this] {
            ++pulses;
            // Behind "off" dark is 0 and patience 1: a pulse after the next frame start (dark 1)
            // passes, one after the second (dark 2) is noted.
            if (light.given() || light.dark <= light.patience) return;
            sight.note_first("lit", std::to_string(light.dark) + " frames behind the last wish");
        };
        on(); // which also permits light by others
        start(infrared);
    }
    // The hooks hold `this`, and the rig outlives the host, so they must be gone before it is.
    ~Host() { rig.on_frame = {}, rig.on_pulse = rig.on_infrared = {}; }

    CICBase& filter(unsigned i = infrared) const { return rig.camera[i]->filter; }
    static std::size_t channel(unsigned i = infrared) { return 2 + i; }
    void pass(int milliseconds) { rig.collect(milliseconds); }
    // 33 ms are about one frame at usual_rate. After rate() has set 10 fps, the same time holds
    // only a third as many.
    void frames(int count) { pass(33 * count + 1); }

    void want(bool& wish) { wish = true, light.dark = 0; }
    /// Some of it may be on its way.
    void end(int patience) {
        // Has to run before the caller changes a flag, as it asks what was permitted until now. An
        // order that ends nothing leaves patience alone, so it can't raise it from at_once to
        // slowly.
        if (light.given()) light.patience = patience;
    }

    // --- the host ---
    void off() {
        filter().LEDTurnOff(channel());
        // Set whatever was permitted before, and already in force during the wait below. A lit
        // burst keeps its permission, which runs out by itself.
        light.dark = 0, light.patience = at_once;
        light.on = light.pattern = false;
        if (!std::exchange(repeats, false)) return;
        frames(1); // until exposure control has heard of it
        control[infrared].say({capture_message::darkness});
    }
    void on() {
        want(light.on);
        // stop() forgets isTable but not hasModes, so switching on anew permits the modes sent
        // earlier.
        light.isTable = hasModes;
        filter().LEDTorchSet(channel(), 1);
    }
    void play(std::size_t mode) {
        end(slowly);
        light.isTable = hasModes = true, light.isBright = mode != fenwa::dark, light.dark = 0;
        ::play(*rig.camera[infrared], {fenwa::modes[mode]});
    }
    void hand(std::size_t mode) {
        ProjectorMode it = fenwa::modes[mode];
        end(slowly);
        // The wish is kept even while the camera stands; given() then turns true with the next
        // start().
        light.pattern = mode != fenwa::dark, light.dark = 0;
        filter().ManualExposureGainProjectorSet(channel(), 900, 256, 256, 256, usual_rate, &it, 0,
                                                true);
    }
    void time(unsigned i, std::uint32_t us) {
        filter(i).ManualExposureTimeSet(channel(i), us, true);
    }
    void rate(unsigned i, std::uint32_t fps) {
        constexpr eCICManualFrameRateMode insists{1};
        filter(i).ManualFrameRateSet(channel(i), std::uint16_t(fps * 256), insists, true);
    }
    void expose(unsigned i, std::uint32_t us) { rig.expose(us, 256, i, usual_rate); }
    void lock() { end(at_once), light.isLocked = true, filter().ProjectorForceOff(channel()); }
    void start(unsigned i) {
        if (streams[i]) return;
        streams[i] = true;
        // The first frame still falls under the patience left from before. In a fresh host that is
        // 0, so even this frame must be dark.
        if (i == infrared) light.streams = true, light.rests = false, light.dark = 0;
        EXPECT_EQ(rig.camera[i]->Start(), 0);
    }
    void stop(unsigned i) {
        if (!std::exchange(streams[i], false)) return;
        EXPECT_EQ(rig.camera[i]->Stop(), 0);
        if (i != infrared) return;
        end(at_once);
        // burstFrames stays as it is, so a new burst() still waits for the rest of the twelve
        // infrared frames.
        light.streams = light.pattern = repeats = false, light.burst = 0;
        // A programme that had modes needs a new on() after a stop. An "on" without modes
        // survives, and a later play() completes it.
        if (std::exchange(light.isTable, false)) light.on = false;
    }
    void rest(bool rests) {
        if (!streams[infrared]) return;
        const auto mode = rests ? STREAMING_MODE_STANDBY : STREAMING_MODE_DMA;
        // Only the way into rest needs a grace. On waking, the wishes kept meanwhile count again
        // as soon as rests is false.
        if (rests) end(slowly);
        light.rests = rests;
        EXPECT_EQ(filter().StreamingModeSet(channel(), mode, true), 0);
    }
    void step(bool on) {
        rig.write(PairFilter::SYNC_CONTROL, on ? PairFilter::SYNC_START : PairFilter::SYNC_STOP);
    }
    /// So many frames between two of the programme's.
    void skip(std::uint32_t count) { rig.write(0x05A4, count, infrared); }
    void session() {
        stop(0), stop(1);
        for (const unsigned i : {0, 1})
            rig.camera[i]->Close();
        for (const unsigned i : {0, 1})
            rig.camera[i]->Open();
        // stop() returns early for a camera that stands, so an on() or play() given meanwhile
        // would stay booked without this.
        light.on = light.isTable = false;
    }

    // --- what befalls them ---
    void fault(unsigned i) { filter(i).SpecialFn(0, 2, 0, 0); }
    void loss(unsigned i, unsigned transfers) {
        chip::ImageSensor& sensor = rig.cameras[channel(i)];
        // The count runs from the sensor's beginning, so what has passed is added: after 40
        // transfers, "loss 1 3" names 43.
        sensor.miss(sensor.transfers() + transfers);
    }
    void silence(int milliseconds) {
        rig.cameras[channel()].mute(true);
        rig.collect(milliseconds);
        rig.cameras[channel()].mute(false);
    }

    // --- exposure control ---
    void say(std::uint32_t word) { control[infrared].say({word}), rig.collect(1); }
    void darken() {
        if (!streams[infrared]) return;
        frames(2); // light by hand has had its turn
        end(slowly);
        light.pattern = repeats = false;
        say(capture_message::darkness);
    }
    void sleep(bool on) { say(on ? capture_message::pause : capture_message::resume); }
    /// Begins the stream with light.
    void identify(std::size_t kind) {
        constexpr std::uint32_t patterns[] = {STROBE_TYPE_FLOOD, 5};
        if (streams[infrared]) return;
        // Has to be said before start(). The second word holds 900 in its lower half and the rate,
        // 7680, in its upper one.
        control[infrared].say({capture_message::first_exposure | patterns[kind] << 16 | 256,
                               900u | usual_rate << 16});
        rig.collect(1);
        want(light.pattern);
        start(infrared);
    }
    // A result based on the latest frame shown, or null if the camera stands. It is one static
    // object that the next call overwrites, for either camera, so post it before asking again.
    sAEMetaDataExt* result(unsigned i) {
        if (!streams[i]) return nullptr;
        static sAEMetaDataExt result;
        result = {};
        static_cast<sAEMetaData&>(result) = shown[i];
        result.updateFlags = AE_REQUEST_EXPOSURE | AE_REQUEST_FRAME_LENGTH |
                             AE_REQUEST_ANALOG_GAIN | AE_REQUEST_ISP_GAIN;
        result.vFrameSize = std::max(result.vFrameSize, 3947u); // at usual_rate
        result.exposure = clocks(i, 900);
        result.counter = ++number[i];
        return &result;
    }
    std::uint32_t clocks(unsigned i, std::uint32_t us) const {
        // In 64 bits, as the product outgrows 32: at 100 MHz, 900 µs give 90'000'000'000 before
        // the division and 90'000 clocks after it.
        return std::uint32_t(std::uint64_t{rig.camera[i]->sensor.pixelClock} * us / 1'000'000);
    }
    void post(unsigned i, const sAEMetaDataExt& result) { control[i].post(result), rig.collect(1); }
    void measure(unsigned i, std::uint32_t us) {
        // Comes before result(), since darken() lets frames pass and result() copies the latest
        // one.
        if (repeats) darken();
        sAEMetaDataExt* const it = result(i);
        if (it == nullptr) return;
        it->exposure = clocks(i, us);
        post(i, *it);
    }
    void automatic(std::size_t kind) {
        constexpr std::uint8_t patterns[] = {0, STROBE_TYPE_FLOOD, 5};
        if (repeats) darken();
        frames(2); // light by hand has had its turn
        sAEMetaDataExt* const it = result(infrared);
        if (it == nullptr) return;
        it->updateFlags |= AE_REQUEST_INFRARED;
        it->ir.pattern = patterns[kind];
        // Booked only behind the null check: nothing is posted for a standing camera, so nothing
        // gets permitted.
        end(slowly), light.pattern = kind != 0, light.dark = 0;
        post(infrared, *it);
    }
    void sequence() {
        if (!repeats) frames(8); // it waits for its latest result
        sAEMetaDataExt* const it = result(infrared);
        if (it == nullptr) return;
        it->aeMode = AE_UPDATE_IR_REPEAT;
        it->updateFlags = AE_REQUEST_INFRARED;
        it->bracketFrameCount = 2;
        for (EITUpdateParams& frame : std::span(it->pair.masterFrames, 2)) {
            frame.exposure = it->exposure, frame.analogGain = 256;
            frame.vFrameSize = it->vFrameSize;
        }
        // irStrobe[1] keeps its zero from result(), so only the first of the two repeated frames
        // asks for the flood. The permission is coarser and covers both.
        it->ir.irStrobe[0] = STROBE_TYPE_FLOOD;
        want(repeats), want(light.pattern);
        post(infrared, *it);
    }
    void burst(unsigned i, bool isLit) {
        // One burst at a time. The count falls only with infrared frames, so while that camera
        // stands a second burst is refused too.
        if (burstFrames > 0) return;
        sAEMetaDataExt* const it = result(i);
        if (it == nullptr) return;
        constexpr std::uint8_t count = 3;
        it->bracketingCapture = 1;
        it->bracketFrameCount = count;
        // The colour camera's takes its partner along.
        if (i != infrared && isLit) it->bracketMode = AE_BRACKET_MODE_DUAL_UNIFIED;
        for (std::uint8_t k = 0; k < count; ++k) {
            EITUpdateParams& frame = it->pair.masterFrames[k];
            frame.request = it->updateFlags;
            frame.exposure = it->exposure;
            frame.vFrameSize = it->vFrameSize;
            frame.analogGain = frame.digitalGain = 256;
            frame.bracketIndex = k, frame.firstBracket = k == 0, frame.lastBracket = k + 1 == count;
            // Copied before the request for infrared is added, so only the infrared camera's frame
            // carries it: the master's if the burst is its own, else the slave's. That one's
            // exposure is converted with its own pixel clock.
            EITUpdateParams& lit = it->pair.slaveFrames[k] = frame;
            lit.exposure = clocks(infrared, 900);
            (i == infrared ? frame : lit).request |= AE_REQUEST_INFRARED;
            if (isLit) it->ir.irStrobe[k] = STROBE_TYPE_FLOOD;
        }
        // result() has already counted one: if this result's counter is 6, the next one's is 10.
        number[i] += count;
        burstFrames = 12;
        if (isLit) light.burst = burstFrames, light.dark = 0;
        post(i, *it);
    }

    /// Nobody wants light any more, but all else goes on.
    void judge() {
        off();
        // Longer than any patience, and time for a lit burst to run out. Pulses are still judged
        // meanwhile.
        frames(12);
        if (light.isLocked) return;
        // Nor has the story put them out for good.
        stop(infrared), start(infrared);
        frames(4);
        hand(1);
        // A dead projector would pass every check for darkness, so hand(1) must bring a pulse
        // within these 30 frames, about a second.
        const unsigned before = pulses;
        frames(30);
        if (pulses == before) sight.note("light by hand", "doesn't come");
    }

    // Counted in infrared frame starts: with slowly, the seventh behind the order is the first
    // whose pulse is noted.
    static constexpr int at_once = 1, slowly = 6;
    FrontPair& rig;
    chip::Sight& sight;
    // Built from rig.camera, so rig has to stay declared above it.
    std::array<Results, 2> control = {Results(*rig.camera[0]), Results(*rig.camera[1])};
    std::array<sAEMetaData, 2> shown = {};
    std::array<std::uint16_t, 2> number = {};
    std::array<bool, 2> streams = {};
    Permission light;
    bool repeats = false, hasModes = false;
    int burstFrames = 0; ///< that the latest may still take
    unsigned pulses = 0;
};

// The upper ends are included and serve as indices: `kind` fits the three patterns of automatic(),
// `either` the two cameras and the two patterns of identify(). Widen one only together with its
// arrays.
constexpr Range either = {0, 1, Range::whole}, some = {0, 6, Range::whole},
                mode = {0, 5, Range::whole}, kind = {0, 2, Range::whole},
                fps = {10, 30, Range::whole}, us = {500, 9000, Range::whole},
                ms = {1, 250, Range::by_ratio};

template <auto Order>
constexpr auto does = chip::calls<Host, Order>;

// The ranges of a row stand in the order of its method's parameters. The rows from "on" to the end
// must stay last and match `wishes` in number, as invent() cuts them off by position.
const chip::Event<Host> orders[] = {
    {"pass", 12, {ms}, does<&Host::pass>},
    {"frames", 6, {some}, does<&Host::frames>},
    {"off", 8, {}, does<&Host::off>},
    {"play", 4, {mode}, does<&Host::play>},
    {"time", 4, {either, us}, does<&Host::time>},
    {"rate", 3, {either, fps}, does<&Host::rate>},
    {"expose", 4, {either, us}, does<&Host::expose>},
    {"start", 6, {either}, does<&Host::start>},
    {"stop", 3, {either}, does<&Host::stop>},
    {"rest", 4, {either}, does<&Host::rest>},
    {"step", 3, {either}, does<&Host::step>},
    {"skip", 2, {kind}, does<&Host::skip>},
    {"session", 1, {}, does<&Host::session>},
    {"fault", 3, {either}, does<&Host::fault>},
    {"loss", 2, {either, some}, does<&Host::loss>},
    {"silence", 1, {ms}, does<&Host::silence>},
    {"measure", 6, {either, us}, does<&Host::measure>},
    {"burst", 5, {either, either}, does<&Host::burst>},
    {"dark", 3, {}, does<&Host::darken>},
    {"sleep", 4, {either}, does<&Host::sleep>},
    {"lock", 1, {}, does<&Host::lock>},
    // They want light.
    {"on", 6, {}, does<&Host::on>},
    {"hand", 6, {mode}, does<&Host::hand>},
    {"automatic", 8, {kind}, does<&Host::automatic>},
    {"sequence", 4, {}, does<&Host::sequence>},
    {"identify", 5, {either}, does<&Host::identify>},
};
constexpr std::size_t wishes = 5;

/// Behind the last "off" nobody wants any.
chip::Story invent(std::mt19937& random) {
    // Asks for 3 to 12 orders before the "off" and 2 to 9 behind it. The latter come from the
    // first 21 of the 26 rows; "burst" is among them and may still bring light of its own, with
    // its own permission.
    const std::span all(orders);
    chip::Story story = chip::invent_story<Host>(all, random, 3 + random() % 10);
    story.push_back("off");
    const auto rest =
        chip::invent_story<Host>(all.first(all.size() - wishes), random, 2 + random() % 8);
    story.insert(story.end(), rest.begin(), rest.end());
    return story;
}

// Gives the fixture the body that googletest demands, so that live() can make a fresh one for each
// story.
struct World : FrontPair {
    void TestBody() override {}
};

void live(const chip::Story& story, chip::Sight& sight) {
    testing::TestPartResultArray failures;
    {
        // Declared before the world and so destroyed after it: checks that fail while the world is
        // taken down are caught too. The list is read only once this reporter is gone.
        const testing::ScopedFakeTestPartResultReporter keeps(
            testing::ScopedFakeTestPartResultReporter::INTERCEPT_ALL_THREADS, &failures);
        World world;
        world.with_lasers([&] {
            const auto host = std::make_unique<Host>(world, sight);
            chip::tell<Host>(*host, orders, story);
            host->judge();
        });
    }
    // Only the first failure is passed on.
    if (failures.size() != 0) sight.note("check", failures.GetTestPartResult(0).message());
}

TEST(LaserStories, StayDarkBehindOff) {
    // These stories are given word for word, a method's arguments behind its name. In the second,
    // "off" ends the light by hand, and "on" permits none since no play() has sent modes; in the
    // 250 ms that follow, a pulse is noted from the second frame start on.
    EXPECT_EQ((chip::Histories{"LASERS", invent, live, true}.judge(
                  {"sequence, pass 248", "hand 1, pass 200, off, on, pass 250",
                   "play 1, pass 100, burst 1 1, off, time 1 3000, fault 1, pass 60, stop 1, "
                   "identify 0, off, step 1, start 0, pass 150, automatic 2, rest 1, off, rest 0",
                   "automatic 1, pass 120, hand 1, pass 30, off, burst 1 0, sleep 1, pass 150, "
                   "sleep 0, hand 5, off, stop 1, start 1, loss 1 3, expose 1 2000"})),
              0u);
}

} // namespace
} // namespace camera::test
