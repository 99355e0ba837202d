// A projector's programme, its pulses frame by frame, and what keeps it dark.

#include "camera/filters/IC/test/capture_rig.h"
#include "camera/filters/IC/test/scripted_projector.h"

#include "camera/common/services/CMotionService.h"
#include "camera/filters/IC/projector/CProjectorControl.h"
#include "camera/records/host/section_of_pulse.h"
#include "camera/test/meanwhile.h"

#include <map>
#include <random>

namespace camera::test {
namespace {

using Numbers = std::vector<std::uint32_t>;
using Steps = std::vector<std::pair<std::uint16_t, std::uint16_t>>;
using ic::ProjectorTable;
using testing::ElementsAre;

// Fills the low group alone; the high and flood groups stay zero, so a mode made here lights dots
// and nothing else.
ProjectorMode dots(std::uint32_t index, std::uint32_t current, std::uint32_t width = 2000,
                   std::uint32_t attributes = 0) {
    return {0, attributes, index, {current, 0, width}, {}, {}, {}, {}};
}

// Unused slots get 64, one past the largest index, and zero repeats. The arrays hold 64 entries
// and nothing checks the length of steps, so a caller must pass no more than that; a full 64
// leaves no filler behind.
struct Sequence {
    explicit Sequence(const Steps& steps) {
        std::ranges::fill(order, 64);
        for (std::size_t i = 0; i < steps.size(); ++i)
            std::tie(order[i], repeats[i]) = steps[i];
    }
    std::uint16_t order[64], repeats[64] = {};
};

/// Modes 1 to 3 have these currents; 4 starts a loop and 5 ends it.
struct Programme : testing::Test, ProjectorTable::Widths {
    // The loop marks carry current 9 and width 0. No sequence here expects a 9, so a mark played
    // by mistake as a pulse shows up in the numbers.
    Programme() {
        for (const std::uint32_t i : {1, 2, 3})
            table.ModeSet(dots(i, i), i, 0, {});
        table.ModeSet(dots(4, 9, 0, ProjectorMode::loopStart), 4, 0, {});
        table.ModeSet(dots(5, 9, 0, ProjectorMode::loopEnd), 5, 0, {});
    }
    std::uint32_t Of(ProjectorMode& mode) override { return mode.low.pulseWidth; }
    // False may come from either call: when SequenceSet refuses the steps, Build is not reached
    // and the table keeps what it had.
    bool build(const Steps& steps, std::uint32_t exposed = 0) {
        const Sequence it(steps);
        return table.SequenceSet(it.order, it.repeats) && table.Build(exposed);
    }
    // Reads the current frame before it advances, and advances after the last one too, so the next
    // call goes on with the frame that follows.
    Numbers play(std::size_t frames) {
        Numbers currents;
        for (; currents.size() < frames; table.Advance())
            currents.push_back(table.Current().mode.low.current);
        return currents;
    }

    ProjectorTable table{*this};
};

TEST_F(Programme, SequencesAndScriptsPlayInOrder) {
    // Zero repeats skip a step. Idle frames come before each pulse, not once per pass: with 2 of
    // them, mode 3 twice gives 0, 0, 3, 0, 0, 3. The repeats of the end mark count the rounds, so
    // {4, 1}, {2, 1}, {5, 3} plays mode 2 three times. An empty loop and an end without a start
    // give no frame.
    const std::tuple<Steps, std::uint8_t, Numbers> sequences[] = {
        {{{1, 2}, {3, 0}, {2, 1}}, 0, {1, 1, 2, 1, 1, 2}},
        {{{3, 2}}, 2, {0, 0, 3, 0, 0, 3, 0}}, // nothing is left of the longer one
        {{{1, 1}, {4, 1}, {2, 1}, {5, 3}}, 0, {1, 2, 2, 2, 1, 2, 1}},
        {{{4, 1}, {5, 3}, {5, 2}, {1, 1}}, 0, {1, 1}},
    };
    for (const auto& [steps, idle, expected] : sequences) {
        table.Drop();
        // The idle count is set for each case, before the steps, because one table serves them all
        // and would otherwise carry the 2 into the next case.
        ASSERT_TRUE(table.IdleCountSet(idle) && build(steps));
        EXPECT_EQ(play(expected.size()), expected);
    }
    // 0xF0 and 0xF1, or 240 and 241, enclose a loop. In the first script 100 plays twice before
    // 31, but once when the script comes round again. A count of -1 loops without end, so 7 does
    // not return, and a current of 65535 plays as a dark frame. A lone 1 without a current, an
    // unmatched end and an empty loop add nothing.
    const std::pair<const char*, Numbers> scripts[] = {
        {"0xF0 0\n1 100 0 0 0 2000\r\n0xF1 2\n# 1 5\n 1\t0x1f", {100, 100, 31, 100, 31}},
        {"1 7\n240 0\n1 8\n1 65535\n241 -1", {7, 8, 0, 8, 0, 8}},
        {"0xF1 5\n1\n1 6\n0xF0 0\n0xF1 5", {6, 6}},
    };
    for (const auto& [text, expected] : scripts) {
        table.Drop();
        ASSERT_TRUE(table.ScriptLoad(text));
        table.ScriptEnable(0);
        EXPECT_EQ(play(expected.size()), expected) << text;
    }
}

TEST_F(Programme, AScriptMayChangeWhileItIsRead) {
    std::string text;
    // A line is 17 characters long with its newline, which is the stride used below to reach its
    // first character.
    for (int line = 0; line < 100; ++line)
        text += "# 100 0 0 0 2000\n";
    // Flips the first character of the lines between a comment and a pulse while ScriptLoad reads
    // them. The number of pulses may thus differ between two looks at the same text, from none to
    // 100, and a loader must not size its table by one look and fill it by another. The volatile
    // writes keep the compiler from dropping them.
    const Meanwhile host([&, lines = text.data()](unsigned round) {
        for (int line = 0; line < 100; ++line)
            static_cast<volatile char&>(lines[17 * line]) = round % 2 != 0 ? '1' : '#';
    });
    for (int n = 0; n < 3000; ++n)
        EXPECT_TRUE(table.ScriptLoad(text));
}

TEST_F(Programme, ANewTableFollowsABridgeAndWhatDoesNotFitChangesNothing) {
    // With 2001 given as exposed, one dark frame precedes the first pulse; the later builds pass 0
    // and get none.
    ASSERT_TRUE(build({{1, 1}, {2, 1}}, 2001));
    EXPECT_THAT(play(2), ElementsAre(0, 1));
    // The old table still owes its 2, which plays before the new one begins. 4000 frames fit.
    ASSERT_TRUE(build({{3, 4000}}));
    EXPECT_THAT(play(2), ElementsAre(2, 3));
    // 64 steps of 65535 are over four million frames. An idle frame before each of the 4000 pulses
    // would make 8000, which is also refused. The Build after them still gives mode 3, so neither
    // refusal left a trace.
    EXPECT_FALSE(build(Steps(64, {1, 65535})));
    EXPECT_FALSE(table.IdleCountSet(1));
    ASSERT_TRUE(table.Build(0));
    EXPECT_THAT(play(2), ElementsAre(3, 3));
    // Steps that add up to no frame at all are refused as well.
    EXPECT_FALSE(build({{1, 0}}));
}

TEST_F(Programme, AModeMayNameTheProjectorsOwnValues) {
    // The same word gives different values by its place: 0xCAFE becomes 700 as the low current and
    // 900 as the high one, while 0xCA1B becomes 600 as the flood current and 0 as the high one.
    const ProjectorSpec made = {0, 0, {900, 700}, {0, 0, 600}, {0, 0, 4001}, {}, 0};
    EXPECT_TRUE(table.ModeSet({0, 0, 0, {}, {0xCAFE, 0, 2000}, {}, {}, {}}, 2, 0, made));
    // False does not mean that the mode was dropped. It is stored with its values brought into
    // range, as the width of ~0u that reads back as 2000 shows.
    EXPECT_FALSE(table.ModeSet(
        {0, 0, 0, {0xCAFE, 7, ~0u}, {0xCA1B, 0, 0xCA1B}, {0xCA1B, 0, 0xCA1C}, {}, {}}, 1, 0, made));
    ASSERT_TRUE(build({{1, 1}, {2, 1}}));
    const ProjectorMode& it = table.Current().mode;
    EXPECT_THAT((Numbers{it.low.current, it.low.delay, it.low.pulseWidth, it.high.current,
                         it.high.pulseWidth, it.flood.current, it.flood.pulseWidth}),
                ElementsAre(700, 7, 2000, 0, 0, 600, 2000));
    table.Advance();
    EXPECT_EQ(table.Current().mode.high.current, 900u);
}

// Compares three accounts of one frame: what the driver was set to when the sensor took it, the
// exposure the sensor used, and what the host reads in the frame's records. The frame number joins
// them.
struct Pulses : Capture {
    struct Pulse {
        std::uint32_t current, width;
        // In microseconds, like the width, so that the two can be compared directly.
        double exposure;
    };

    // Runs body on a streaming camera whose projector plays steps. Mode 1 is 1300 for 2000 us,
    // mode 2 is 200 for 3000 us and mode 3 is a flood of 500 for 1000 us. The currents differ, so
    // a current alone tells which mode was lit. Whatever body did, the stream must stop cleanly
    // afterwards and leave the driver without power.
    void lit(const Steps& steps, const std::function<void()>& body) {
        fit = [&](CImageCaptureAbrin& filter) {
            filter.AttachDevice(DEVICE_STROBE, driver = new Projector(&filter));
        };
        with_camera([&](RawCamera& it) {
            camera = &it;
            cameras[0].listen([&](const chip::SensorFrame& frame) {
                pulses[frame.number] = {driver->current(), driver->mode.mode,
                                        frame.exposure.seconds * 1e6};
            });
            ProjectorMode flood = dots(3, 0, 0);
            flood.flood = {500, 0, 1000};
            for (const ProjectorMode& mode : {dots(1, 1300, 2000), dots(2, 200, 3000), flood})
                it.filter.ProjectorLUTSet(0, &mode, 0);
            EXPECT_EQ(sequence(steps), 0);
            it.filter.LEDTorchSet(0, 1);
            it.Start();
            body();
            EXPECT_EQ(it.Stop(), 0);
            EXPECT_FALSE(driver->powered);
            // The listener holds this fixture and its driver, so it is taken off before the camera
            // goes.
            cameras[0].listen({});
        });
    }
    int sequence(const Steps& steps) {
        Sequence it(steps);
        return camera->filter.ProjectorSequenceSet(0, it.order, it.repeats);
    }
    /// Their currents. Each pulse fills its exposure, and the host is told of it.
    Numbers next(std::size_t frames) {
        // flags starts at zero in each call and gathers the errors of its frames, whereas told
        // keeps the last frame alone. Dark frames and those numbered below 2 are returned but not
        // compared. A frame that the sensor did not report makes at() throw.
        Numbers currents;
        for (flags = 0; currents.size() < frames;) {
            const auto frame = camera->Next();
            const Pulse& it = pulses.at(frame->frameCount);
            currents.push_back(it.current);
            flags |= frame.block().section<sCIspMetaDataSharedInput>()->frameErrors;
            told = *frame.block().section<sCIspMetaDataSharedProjector>();
            if (it.current == 0 || frame->frameCount < 2) continue;
            EXPECT_NEAR(it.width, it.exposure, 30) << frame->frameCount;
            EXPECT_EQ(frame->ae.integrationTimeUs, it.width) << frame->frameCount;
            EXPECT_EQ(told.pulseWidth, it.width);
            // Each mode of this fixture lights either dots or flood, so one of the two terms is
            // zero and the sum is the current.
            EXPECT_EQ(told.currents[0] + told.currents[2], it.current);
        }
        return currents;
    }
    // The timestamp grows with each report, so that a later one is not taken for a repeat.
    void pocket(bool in) {
        sQuentiState state = {};
        state.timestamp = ++reports;
        state.proximity = in ? 0x10 : 0;
        CMotionService::instance->AddQuentiState(&state);
    }

    RawCamera* camera = nullptr;
    Projector* driver = nullptr;
    std::map<std::uint32_t, Pulse> pulses;
    std::uint32_t flags = 0, reports = 0;
    sCIspMetaDataSharedProjector told = {};
};

TEST_F(Pulses, ASequenceGivesItsPulsesInOrderUntilItIsSwitchedOff) {
    lit({{1, 2}, {2, 1}, {3, 1}}, [&] {
        // Waits for the flood that ends a pass, so that the eight frames below begin with mode 1.
        while (next(1)[0] != 500) {
        }
        EXPECT_THAT(next(8), ElementsAre(1300, 1300, 200, 500, 1300, 1300, 200, 500));
        EXPECT_EQ(told.frameType, 3);
        EXPECT_EQ(flags, 0u);
        sProjectorUsage usage;
        camera->filter.ProjectorUsageGet(0, &usage);
        // Three passes have been played, one in the loop above and two in the eight frames. Mode 2
        // shines once per pass for 3000 us, the flood for 1000 us.
        EXPECT_EQ(usage.counters[1], 3 * 3000u);
        EXPECT_EQ(usage.counters[4], 3 * 1000u);

        // Of frames that the projector skips nobody hears.
        for (const auto& [property, word, interval] :
             {std::array{0x509u, 3u, 3u}, std::array{0x5A4u, 1u, 2u}}) {
            camera->filter.PropertyWrite(0, property, word);
            // Lets the frames that were under way with the former interval pass before the
            // distance is measured.
            next(6);
            const std::uint32_t before = camera->Next()->frameCount;
            EXPECT_EQ(camera->Next()->frameCount, before + interval);
            EXPECT_THAT(next(4), testing::Each(testing::Ne(0u)));
            const sCICCaptureNowOptions still = {};
            // Three requests must come back as three marked frames; one that fell on a skipped
            // frame would be missing from the count.
            for (int request = 0; request < 3; ++request)
                camera->filter.CaptureNow(0, &still);
            int stills = 0;
            for (int frame = 0; frame < 8; ++frame)
                stills += camera->Next()->tm.bCaptureNow;
            EXPECT_EQ(stills, 3);
        }
        camera->filter.PropertyWrite(0, 0x0509, 1);
        next(4);

        // Two steps of 4000 make 8000 frames, too many for the table.
        EXPECT_EQ(sequence(Steps(2, {1, 4000})), -1);
        camera->filter.LEDTurnOff(0);
        // Pulses already on their way may still shine in these two frames.
        next(2);
        EXPECT_THAT(next(4), testing::Each(0));
    });
}

TEST_F(Pulses, ItSkipsNoFramesForTheLastSession) {
    lit({{1, 1}}, [&] {
        camera->filter.PropertyWrite(0, 0x0509, 3);
        EXPECT_EQ(camera->Stop(), 0);
        camera->Close(), camera->Open();
        // The sequence and the torch are given again after reopening; the interval of 3 is not,
        // and the frame numbers must now follow one another.
        EXPECT_EQ(sequence({{1, 1}}), 0);
        camera->filter.LEDTorchSet(0, 1);
        EXPECT_EQ(camera->Start(), 0);
        const std::uint32_t before = camera->Next()->frameCount;
        EXPECT_EQ(camera->Next()->frameCount, before + 1);
    });
}

TEST_F(Pulses, ItPlaysNothingOfASessionThatNeverStreamedAndIsGuardedAgain) {
    lit({{1, 1}}, [&] {
        constexpr std::uint32_t control = 0x05A2;
        EXPECT_EQ(camera->Stop(), 0);
        // Given between two streams and followed by Close, so these commands have no stream of
        // their own in which to play.
        EXPECT_EQ(sequence({{1, 1}}), 0);
        camera->filter.LEDTorchSet(0, 1);
        camera->filter.PropertyWrite(
            0, control, CProjectorControl::ignoresDepth | CProjectorControl::ignoresProximity);
        camera->Close(), camera->Open();
        std::uint32_t word = 0;
        camera->filter.PropertyRead(0, control, &word);
        // Both bits that ignore a sensor are gone and checksFlood stands alone, so the new session
        // starts with its guards on.
        EXPECT_EQ(word, CProjectorControl::checksFlood);
        EXPECT_EQ(camera->Start(), 0);
        EXPECT_THAT(next(4), testing::Each(0));
    });
}

/// What it tells of each frame: whether something was too close, and the light's pattern.
class DepthFilter {
  public:
    // Binds its own pipe as the camera's PDE input, so tell() reaches the filter as a depth
    // filter's message would. The camera must outlive this object.
    explicit DepthFilter(CICBase& camera) : camera_(camera) {
        camera_.BindInput(0, 0, CIC_INPUT_PDE, &pipe_);
    }
    // Unbinds in the body, which runs before the members are destroyed, so the camera does not
    // keep a pointer to a dead pipe.
    ~DepthFilter() { camera_.BindInput(0, 0, CIC_INPUT_PDE, nullptr); }
    // The status goes in the first of four words and the others stay zero. Post may wait without
    // limit for room in the pipe.
    void tell(std::uint32_t status) const {
        const std::uint32_t words[4] = {status};
        pellumMsg message = {};
        message.header = pellumMsgHeader(pellumMsgKind::data, 0, sizeof(words));
        std::memcpy(&message.data, words, sizeof(words));
        pipe_.Post(&message, PELLUM_FOR_EVER);
    }

  private:
    CICBase& camera_;
    mutable CPipe pipe_{"PDE", nullptr, 2};
};
constexpr std::uint32_t too_close = 0x10002, safe_flood = 0x1000;

TEST_F(Pulses, InAPocketOrTooCloseTheFifthStaysOff) {
    lit({{1, 1}}, [&] {
        const DepthFilter depth(camera->filter);
        const std::function<void(bool)> reasons[] = {
            [&](bool on) { pocket(on); }, [&](bool on) { depth.tell(on ? too_close : 0); }};
        // The count of episodes runs on across both reasons, since the driver's count of
        // switch-offs does too: 1 after the pocket, 2 after the depth.
        for (std::uint32_t episodes = 0; const auto& reason : reasons) {
            next(3);
            reason(true); // one pulse is on its way
            // Five lit frames are the one on its way and four that count; the next is kept off.
            EXPECT_THAT(next(8), ElementsAre(1300, 1300, 1300, 1300, 1300, 0, 0, 0));
            EXPECT_EQ(flags, CProjectorControl::pulseCounted | CProjectorControl::keptOff);
            std::uint32_t state, switchOffs, misc[9];
            // The reply needs nine words of room. With 8 the request fails instead of filling a
            // part.
            EXPECT_EQ(camera->filter.ProjectorRequest(0, 3, 4, &state, &switchOffs, misc, 8), -1);
            EXPECT_EQ(camera->filter.ProjectorRequest(0, 3, 4, &state, &switchOffs, misc, 9), 0);
            EXPECT_THAT((Numbers{state, switchOffs}), ElementsAre(3, ++episodes));
            reason(false);
            // The first frame was already prepared dark when the reason ended.
            EXPECT_THAT(next(3), ElementsAre(0, 1300, 1300));
        }
    });
}

/// The host would take it for the reason why a frame is dark.
TEST_F(Pulses, APocketInWhichAStreamHasEndedIsNotToldWithTheNext) {
    lit({{1, 1}}, [&] {
        next(3);
        EXPECT_EQ(camera->filter.StreamingModeSet(0, STREAMING_MODE_STANDBY, true), 0);
        pocket(true);
        // Gives the report time to arrive while the stream stands by, where no frame can carry it
        // to the host.
        pellum::port::sleep(200);
        EXPECT_EQ(camera->Stop(), 0);
        pocket(false);
        EXPECT_EQ(camera->filter.StreamingModeSet(0, STREAMING_MODE_DMA, true), 0);
        EXPECT_EQ(camera->Start(), 0);
        next(1);
        EXPECT_EQ(flags, 0u);
    });
}

TEST_F(Pulses, AnEyeBearsNoMoreBecauseTheStreamIsANewOne) {
    lit({{1, 1}}, [&] {
        const auto shone = [&] {
            const Numbers currents = next(10);
            return currents.size() - std::ranges::count(currents, 0u);
        };
        // The sequence and torch are given again each time, so a dark stream afterwards is due to
        // the count of pulses and not to a missing command.
        const auto restart = [&](int pause) {
            EXPECT_EQ(camera->Stop(), 0);
            pellum::port::sleep(pause);
            sequence({{1, 1}});
            camera->filter.LEDTorchSet(0, 1);
            EXPECT_EQ(camera->Start(), 0);
        };
        next(3);
        pocket(true);
        EXPECT_GE(shone(), Projector::allowed);
        for (int stream = 0; stream < 3; ++stream) {
            restart(100);
            // The allowance was used up before the restart, and a short pause does not renew it;
            // one pulse may slip through before the pocket is noticed.
            EXPECT_LE(shone(), 1u);
        }
        // A long pause does renew it. One pulse less is accepted here, as the first frames may be
        // dark.
        restart(11'000);
        EXPECT_GE(shone(), Projector::allowed - 1);

        pocket(false);
        const DepthFilter depth(camera->filter);
        depth.tell(too_close);
        shone();
        for (int stream = 0; stream < 2; ++stream) {
            restart(100);
            depth.tell(safe_flood);
            next(1);
            depth.tell(too_close);
            EXPECT_LE(shone(), 2u) << "no dots are no free view";
            depth.tell(safe_flood);
            next(2);
            depth.tell(too_close);
            EXPECT_LE(shone(), 2u) << "nor the second time";
        }
    });
}

TEST_F(Pulses, AFaultReachesTheHostAndRareOverCurrentsAreForgotten) {
    lit({{1, 1}}, [&] {
        next(2);
        camera->filter.PropertyWrite(0, 0x05A1, 1); // as after the driver's first interrupt
        driver->fault.faults = {1, 0x44, 3, 2, 5};
        driver->fault.throttle = {7, 2};
        // Three single faults with seven clean frames between them leave the driver running,
        // unlike the lasting fault in the next test.
        for (int i = 0; i < 3; ++i) {
            driver->fault_code = 0x7C01;
            next(1);
            EXPECT_EQ(flags, 0x160u);
            // The five bytes are packed from the top down: 1, 0x44, 3, 2 fill the first word and 5
            // begins the second.
            EXPECT_THAT(told.faults, ElementsAre(0x01440302u, 0x05000000u));
            EXPECT_EQ(told.throttle, 0x80000009u);
            driver->fault_code = 0;
            next(7);
            EXPECT_EQ(flags + told.faults[0] + told.throttle, 0u);
        }
        EXPECT_THAT(log, testing::HasSubstr("1 falses over 11 frames"));
        for (const std::uint32_t source : {6, 7}) { // all faults, and those that throttle it
            std::uint32_t count = 0;
            camera->filter.ErrorCountGet(0, eCICErrorSource{source}, &count);
            EXPECT_EQ(count, 3u) << source;
        }
    });
}

TEST_F(Pulses, ABrokenDriverStaysDarkAndItsCameraGoesOn) {
    lit({{1, 1}}, [&] {
        next(2);
        for (const std::uint32_t broken : {0u, 0xFFFEu}) {
            EXPECT_EQ(camera->Stop(), 0);
            // Changed while the camera is stopped, so the next Start meets the broken state.
            // Frames must keep arriving, or next() would not return.
            driver->state = broken;
            camera->filter.LEDTorchSet(0, 1);
            EXPECT_EQ(camera->Start(), 0);
            EXPECT_THAT(next(4), testing::Each(0u));
        }
        EXPECT_EQ(camera->Stop(), 0);
        driver->state = 3;
        sequence({{1, 1}});
        camera->filter.LEDTorchSet(0, 1);
        EXPECT_EQ(camera->Start(), 0);
        EXPECT_THAT(next(4), testing::Contains(1300u));

        camera->filter.PropertyWrite(0, 0x05A1, 1); // as after the driver's first interrupt
        // The code is not cleared this time, so the fault lasts through the frames until the
        // driver is no longer allowed on.
        driver->fault_code = 0x7C01;
        next(16);
        EXPECT_THAT(next(4), testing::Each(0u));
        EXPECT_FALSE(driver->IsAllowedOn());
    });
}

TEST_F(Pulses, TheProximitySensorHearsWhenItMayMeasureBetweenThem) {
    lit({{1, 1}}, [&] {
        constexpr std::uint32_t period = 33'336, width = 2000, margin = 1020;
        next(2);
        camera->filter.PropertyWrite(0, 0x05A2, CProjectorControl::tracesSignals);
        next(1);
        // Discards what was logged before, so that the text below covers two whole frames.
        said();
        next(2);
        const std::string text = said();
        int opened = 0, closed = 0;
        for (std::size_t at = 0; (at = text.find("QuentiSignal ", at)) != std::string::npos; ++at) {
            unsigned signal = 0, value = 0;
            std::sscanf(&text[at], "QuentiSignal 1 %u %u", &signal, &value);
            // The window should last for what the pulse and the margin leave of the period, 33336
            // - 2000 - 1020 = 30316 us, give or take 200. The casts to int keep a smaller value
            // from wrapping round.
            opened += signal == CProjectorControl::windowOpen &&
                      std::abs(int(value) - int(period - width - margin)) < 200;
            closed += signal == CProjectorControl::windowClosed;
        }
        EXPECT_EQ(opened, 2) << text;
        EXPECT_EQ(closed, 2);
    });
}

TEST_F(Pulses, AToolMayMeasureCapacitanceInTheProximityWindows) {
    lit({{1, 1}}, [&] {
        constexpr std::uint64_t take = 3, guard = 0xCA1B;
        auto& steps = driver->capacitance_steps;
        next(2);
        EXPECT_THAT(steps, testing::IsEmpty());
        camera->filter.SpecialFn(0, take, guard, 500);
        next(1);
        // Starts the list afresh once the command has taken effect; two frames then give the pair
        // 2, 1 twice.
        steps.clear();
        next(2);
        EXPECT_THAT(steps, ElementsAre(2, 1, 2, 1));
        EXPECT_EQ(camera->Stop(), 0);
        steps.clear();
        EXPECT_EQ(camera->Start(), 0);
        next(1);
        EXPECT_THAT(steps, ElementsAre(2, 1)) << "it has been told once";
        camera->filter.SpecialFn(0, take, 0, 0);
        next(1);
        steps.clear();
        next(2);
        EXPECT_THAT(steps, testing::IsEmpty());
    });
}

TEST_F(Pulses, RandomCommandsLeaveEveryPulseWithinItsLimits) {
    lit({{1, 1}}, [&] {
        // The seed is fixed, so the commands are the same in each run and a failing step can be
        // found again.
        std::mt19937 random(3);
        const auto below = [&](std::uint32_t n) {
            return static_cast<std::uint16_t>(random() % n);
        };
        bool hidden = false;
        std::uint32_t shone = 0, all = 0;
        for (int step = 0; step < 150; ++step) {
            Steps steps(below(4));
            // Indices 0 and 4 name modes that lit() did not load, and one step in twenty asks for
            // 9000 repeats, more than the table takes. Refused commands are part of the mix, so
            // the result of sequence() is not checked.
            for (auto& it : steps)
                it = {below(5), below(20) ? below(3) : 9000};
            switch (below(12)) {
            case 0:
            case 1:
                sequence(steps);
                break;
            case 2:
            case 3:
                camera->filter.LEDTorchSet(0, 1);
                break;
            case 4:
                if (below(3) == 0) camera->filter.LEDTurnOff(0);
                break;
            case 5:
                camera->filter.PropertyWrite(0, 0x0509, 1 + below(2));
                break;
            case 6:
                // A change starts a new count, and the extra frame is the one whose pulse was
                // already on its way.
                if (below(3) == 0) pocket(hidden = !hidden), shone = 0, camera->Next();
                break;
            }
            const auto frame = camera->Next();
            ASSERT_TRUE(frame);
            const Pulse& it = pulses.at(frame->frameCount);
            all += it.current != 0;
            shone += hidden && it.current != 0;
            ASSERT_LE(shone, Projector::allowed) << step;
            if (it.current != 0) {
                // The current tells the mode, and with it the width that may not be exceeded.
                ASSERT_LE(it.width, it.current == 200 ? 3000u : it.current == 500 ? 1000u : 2000u);
            }
        }
        // Without this the limits would also hold for a projector that stayed dark throughout.
        EXPECT_GT(all, 20u);
    });
}

} // namespace
} // namespace camera::test
