// The infrared camera's projector shines when its host has ordered that, and only then: tried with
// all hosts that give some more orders, each at once behind the one before, and a while later.
// `Expected` tells in a page what orders mean.
//
// LIGHT_ORDERS says how many more. A failure prints the host's story; LIGHT_STORY lets only those
// live whose story begins so.

#include "arch/native/control.h"
#include "camera/controller/test/whole_camera.h"
#include "camera/records/host/sections_3a.h"
#include "chip/devices/isp/job.h"
#include "chip/devices/projector/light_meter.h"
#include "chip/host/camera/depth_camera.h"
#include "chip/host/camera/preview_stream.h"

#include <sys/wait.h>
#include <unistd.h>

namespace camera::test {
namespace {

/// By all orders that were answered with success.
struct Expected {
    enum Light { none, either, light };

    // Who lights the projector, and what ends that besides PROJECTOR_OFF.
    Light sequence = none;       ///< its cancel, or the stream's end
    Light identification = none; ///< its end, or its capture
    Light need = none;           ///< in a dim room: the end of one of those two
    Light programme = none;      ///< the host's own: exposure control's light, or the stream's end
    Light paused = none;         ///< that, until PROJECTOR_ON

    bool streams = true, rests = false, exposes = true, isHeld = false, follows = false;
    bool hasBegun = false; ///< the sequence; until then AE_STOP drops it
    bool isAsleep = false; ///< behind too many floods in a row and PROJECTOR_OFF
    bool captures = false; ///< a photograph has been ordered, and its light may still come
    unsigned photographs = 0, fewest = 0;

    Light now() const {
        if (!streams || rests) return none;
        const bool plays = (exposes || hasBegun) && !isAsleep;
        // Nobody measures in a follower's light.
        const Light identified = follows ? std::min(identification, either) : identification;
        return std::max({plays ? sequence : std::min(sequence, either), programme,
                         exposes ? std::max(identified, need) : none});
    }
    void wait() { hasBegun = hasBegun || (streams && !rests && exposes), captures = false; }

    void repeat() { sequence = light, hasBegun = false, lead(); }
    void cancel() {
        if (std::exchange(sequence, none) != none) need = none;
    }
    void identify() { identification = light, lead(); }
    void give_up() {
        if (std::exchange(identification, none) != none) need = none, cut();
    }
    /// In a rest and between streams, only set files hear that none come.
    void photograph(unsigned count) {
        if (streams && !rests) photographs += count, fewest += follows ? 0 : count, captures = true;
        lead();
    }
    /// What is under way may not come any more.
    void cut() { fewest = 0; }
    void expose(bool on) {
        if (!on && !hasBegun) sequence = std::min(sequence, either);
        exposes = on, cut(), lead();
    }
    void hold(bool on) { isHeld = on, lead(); }
    void pause() { paused = std::max(paused, std::exchange(programme, none)); }
    void switch_off() { isAsleep = need != none, cancel(), give_up(), pause(); }
    void switch_on() { isAsleep = false, programme = std::max(programme, paused); }
    void play() { isAsleep = false, programme = (exposes && !isHeld) || captures ? either : light; }
    /// Exposure control may light the projector from now on.
    void lead() { programme = std::min(programme, either), paused = std::min(paused, either); }
    void end() { streams = rests = false, cancel(), cut(), pause(), lead(); }
    void follow(bool on) { follows = on, cut(), lead(); }
};

struct EveryHost : WholeCamera {
    struct Order {
        const char* name;
        bool (*give)(EveryHost& it);
        void (*mean)(Expected& it);
    };
    static std::span<const Order> orders();

    void SetUp() override {
        WholeCamera::SetUp();
        system.board.front_end().set_detail(chip::Detail{16});
        system.board.isp().set_detail(chip::Detail::none);
        for (const std::uint32_t scaler : {15, 16})
            system.board.isp().plug(scaler, nobody_looks);
        meter.on_their_way = 6; // a projector may be too hot
        ASSERT_TRUE(camera.start(1 << front | 1 << infrared) && depth.calibrate_flood() &&
                    depth.configure({CISP_META_DATA_AE}));
    }

    template <eCIspCmdID id>
    bool tell(wire::RecordOf<id> record = {}, std::uint16_t channel = infrared) {
        return bool(camera.ask<id>(channel, record));
    }
    bool begin() {
        return streams = depth.start([this](const auto& delivery) {
            const auto memory = delivery.of(CISP_POOL_META);
            const HostBlock block(memory.data(), memory.size());
            // A stop returns buffers as some earlier frame has left them.
            if (!block || block.header()->timestamp.value() <= newest) return;
            newest = block.header()->timestamp.value();
            photographs += block.template section<sCIspMetaDataSharedAE>()->bracketingCapture;
        });
    }
    /// The host's own programme: dark, and this mode of the projector's, in turn.
    bool play(unsigned mode) {
        sCIspCmdChProjectorPatternSet<64> programme;
        programme.pattern[0] = programme.pattern[mode] = 1;
        return tell<CISP_CMD_CH_PROJECTOR_PATTERN_SET>(programme) &&
               tell<CISP_CMD_CH_PROJECTOR_ON>({.value = 1});
    }
    /// With the front camera.
    bool step(std::uint32_t mode) {
        if (!leads) leads = leader.configure(0, 528, 378) && leader.start();
        bool done = leads;
        for (const std::uint16_t it : {front, infrared})
            done = done && tell<CISP_CMD_CH_MULTI_CAM_ENABLE>({.value = mode != 0}, it) &&
                   tell<CISP_CMD_CH_MS_SYNC_SET>({.value = mode}, it);
        return done;
    }

    /// So that the next one finds everything as it was.
    static bool in_a_copy(const std::string& story, const std::function<bool()>& live) {
        std::fflush(nullptr);
        const pid_t child = fork();
        if (child == 0) {
            arch::native::go_on_after_fork();
            const bool isGood = live();
            std::fflush(nullptr);
            _exit(!isGood);
        }
        int status = 0;
        waitpid(child, &status, 0);
        if (!WIFEXITED(status) || WEXITSTATUS(status) > 1)
            std::printf("%s: it doesn't live to the end\n", story.c_str());
        return status == 0;
    }

    /// Whoever meets a fault gives no further orders.
    bool live(const Expected& before, const std::string& story, unsigned count) {
        constexpr unsigned a_while = 300; // milliseconds
        bool isGood = true;
        for (const Order& order : orders()) {
            const std::string longer = story + order.name;
            if (!longer.starts_with(beginning) && !beginning.starts_with(longer)) continue;
            isGood &= in_a_copy(longer, [&] {
                Expected it = before;
                if (!order.give(*this)) return true;
                order.mean(it);
                if (count == 1) return judge(it, longer);
                if (!in_a_copy(longer, [&] { return judge(it, longer); })) return false;
                const bool atOnce = live(it, longer + ", ", count - 1);
                pass(a_while);
                it.wait();
                return live(it, longer + ", 300 ms, ", count - 1) && atOnce;
            });
        }
        return isGood;
    }

    void live(const char* usual, unsigned count) {
        constexpr unsigned settled = 300; // milliseconds
        const char* const story = std::getenv("LIGHT_STORY");
        beginning = story != nullptr ? story : usual;
        const bool isDim = beginning.starts_with("dim");
        if (isDim) system.board.scene().light.lux = 300;
        ASSERT_TRUE(begin());
        pass(settled);
        EXPECT_TRUE(live({.need = isDim ? Expected::either : Expected::none},
                         isDim ? "dim: " : "bright: ", count + count_from("LIGHT_ORDERS", 1) - 1));
        EXPECT_TRUE(depth.stop());
    }

    /// Also whether it goes out, and on again.
    bool judge(Expected it, const std::string& story) {
        bool isGood = true;
        const auto expect = [&](bool holds, const char* what) {
            if (!holds) std::printf("%s: %s\n", story.c_str(), what);
            isGood &= holds;
        };
        const auto look = [&](unsigned settled, const char* when) {
            constexpr unsigned longer = 100, patience = 1000, moment = 50; // milliseconds
            pass(settled);
            const unsigned before = depth.projector.lasers.laser.pulses;
            const auto shines = [&] { return depth.projector.lasers.laser.pulses != before; };
            if (it.now() == it.none) pass(longer);
            for (unsigned waited = 0; it.now() == it.light && !shines() && waited < patience;
                 waited += moment)
                pass(moment);
            if (it.now() != it.either && shines() != (it.now() == it.light))
                expect(false, (std::string(shines() ? "it shines" : "it is dark") + when).c_str());
        };
        look(400, "");
        expect(photographs >= it.fewest, "photographs are missing");
        expect(photographs <= it.photographs, "there are too many photographs");

        expect(tell<CISP_CMD_CH_PROJECTOR_OFF>(), "it can't be switched off");
        it.switch_off();
        look(200, " though it is off");
        if (std::exchange(it.rests, false)) {
            expect(tell<CISP_CMD_CH_STANDBY>({.enter = 0}), "it can't be woken");
            look(400, " though it was switched off in its rest");
        }
        if (!streams) expect(begin(), "it doesn't start");
        tell<CISP_CMD_CH_AE_START>();
        tell<CISP_CMD_CH_PROJECTOR_ON>({.value = 1});
        expect(depth.light({flood, dark}), "a new sequence is refused");
        it = {.sequence = it.light};
        look(300, " in a new sequence");
        return isGood;
    }

    static constexpr auto dark = chip::DepthCamera::dark, sparse = chip::DepthCamera::sparse,
                          flood = chip::DepthCamera::flood;
    struct : chip::isp::Stage {
        void finish(const chip::isp::Job&, std::uint32_t) override {}
    } nobody_looks; ///< at copies of raw frames
    chip::DepthCamera depth{system};
    chip::LightMeter meter{depth.projector.lasers};
    chip::PreviewStream leader{camera, front};
    std::string beginning; ///< of each story
    bool streams = false, leads = false;
    unsigned photographs = 0;
    std::uint64_t newest = 0;
};

std::span<const EveryHost::Order> EveryHost::orders() {
    using It = EveryHost;
    static constexpr Order all[] = {
        {"sequence",
         [](It& it) {
             return it.depth.light({flood, dark});
         },
         [](Expected& it) { it.repeat(); }},
        {"dots", [](It& it) { return it.depth.light({sparse}); },
         [](Expected& it) { it.repeat(); }},
        {"cancel",
         [](It& it) { return it.tell<CISP_CMD_CH_AE_PROJECTOR_REPEAT_SEQUENCE_CANCEL>(); },
         [](Expected& it) { it.cancel(); }},
        {"identify", [](It& it) { return it.tell<CISP_CMD_CH_KVZ_START>(); },
         [](Expected& it) { it.identify(); }},
        {"give up", [](It& it) { return it.tell<CISP_CMD_CH_KVZ_STOP>(); },
         [](Expected& it) { it.give_up(); }},
        {"doublets",
         [](It& it) { return it.tell<CISP_CMD_CH_KVZ_DOUBLET_BRACKETING_SET>({.pairCount = 1}); },
         [](Expected& it) {
             it.photograph(2);
             it.identification = std::min(it.identification, it.either);
         }},
        {"burst",
         [](It& it) { return it.tell<CISP_CMD_CH_AE_BRACKETING_PARAMS_SET>({.count = 3}); },
         [](Expected& it) { it.photograph(3); }},
        {"planned burst",
         [](It& it) {
             return it.tell<CISP_CMD_CH_KVZ_PROJECTOR_BRACKETING_MANUAL_SET>(
                 {.count = 2,
                  .times = {1000, 1000},
                  .gains = {256, 256},
                  .patterns = {CISP_STROBE_PATTERN_FLOOD, dark}});
         },
         [](Expected& it) { it.photograph(2); }},
        {"stop exposure", [](It& it) { return it.tell<CISP_CMD_CH_AE_STOP>(); },
         [](Expected& it) { it.expose(false); }},
        {"expose", [](It& it) { return it.tell<CISP_CMD_CH_AE_START>(); },
         [](Expected& it) { it.expose(true); }},
        {"lock", [](It& it) { return it.tell<CISP_CMD_CH_AE_UPDATE_SUSPEND>(); },
         [](Expected& it) { it.hold(true); }},
        {"release", [](It& it) { return it.tell<CISP_CMD_CH_AE_UPDATE_RESUME>(); },
         [](Expected& it) { it.hold(false); }},
        {"off", [](It& it) { return it.tell<CISP_CMD_CH_PROJECTOR_OFF>(); },
         [](Expected& it) { it.switch_off(); }},
        {"on", [](It& it) { return it.tell<CISP_CMD_CH_PROJECTOR_ON>({.value = 1}); },
         [](Expected& it) { it.switch_on(); }},
        {"play dots", [](It& it) { return it.play(1); }, [](Expected& it) { it.play(); }},
        {"play floods", [](It& it) { return it.play(5); }, [](Expected& it) { it.play(); }},
        {"rest", [](It& it) { return it.tell<CISP_CMD_CH_STANDBY>({.enter = 1}); },
         [](Expected& it) { it.rests = true, it.cut(); }},
        {"wake", // between streams it would begin one
         [](It& it) { return it.streams && it.tell<CISP_CMD_CH_STANDBY>({.enter = 0}); },
         [](Expected& it) { it.rests = false; }},
        {"end", [](It& it) { return std::exchange(it.streams, false) && it.depth.stop(); },
         [](Expected& it) { it.end(); }},
        {"begin", [](It& it) { return !it.streams && it.begin(); },
         [](Expected& it) { it.streams = true, it.isAsleep = false; }},
        {"follow", [](It& it) { return it.step(2); }, [](Expected& it) { it.follow(true); }},
        {"part", [](It& it) { return it.leads && it.step(0); },
         [](Expected& it) { it.follow(false); }}};
    return all;
}

TEST_F(EveryHost, InABrightRoom) { live("bright: ", 1); }
TEST_F(EveryHost, BehindASequence) { live("bright: sequence, 300 ms, ", 2); }
TEST_F(EveryHost, BehindAnIdentification) { live("bright: identify, 300 ms, ", 2); }
TEST_F(EveryHost, BehindLightByNeed) { live("dim: stop exposure, ", 2); }

} // namespace
} // namespace camera::test
