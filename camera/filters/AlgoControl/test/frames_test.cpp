// The way of frames: queues, passes, stops, and what the flow and the algorithms hear.

#include "camera/IspEngine/registers/blocks/back_end_scaler.h"
#include "camera/IspEngine/registers/blocks/colour.h"
#include "camera/IspEngine/registers/blocks/hue_map.h"
#include "camera/IspEngine/registers/blocks/multi_scale.h"
#include "camera/IspEngine/registers/blocks/vision.h"
#include "camera/controller/Cresk/tables.h"
#include "camera/filters/AlgoControl/CAlgoControlFEStat.h"
#include "camera/filters/AlgoControl/Drivers.h"
#include "camera/filters/AlgoControl/test/algo_bench.h"
#include "camera/records/faces/flow.h"
#include "camera/records/host/sections_3a.h"

#include <numeric>

namespace camera::test {
namespace {

// Googletest builds a new fixture for each test, so this setting is made again before every test's
// body. The hooks that tests put on board.isp() hold references to locals of the test's body.
// Those locals are therefore declared outside with_channel or with_pipeline, where they outlive
// the channels whose jobs write to them.
struct AlgoFrames : AlgoBench {
    AlgoFrames() { board.isp().set_detail(chip::Detail::none); }
};

// The order of the outputs is kept, so a test can check who left first with ElementsAre, and no
// outputs give an empty list, which IsEmpty accepts. The numbers are copied, so a temporary list
// from Receive() may be passed.
std::vector<std::uint32_t> numbers_of(const std::vector<Output>& outputs) {
    std::vector<std::uint32_t> numbers;
    for (const Output& output : outputs)
        numbers.push_back(output.number());
    return numbers;
}

// It differs from the small levels, 1 to 7, that the tests give to previews. Reading toneCurve[0]
// is thus enough to tell whose curve a picture has.
constexpr std::uint16_t flash_curve = 4321; ///< level at both ends

/// Such a curve, and what the host is told of it.
auto level_curve(std::uint16_t level) {
    // The level is captured by value because the returned function is called after this one has
    // ended.
    return [level](void* data) {
        auto& made = *static_cast<sToneCurveMetaData*>(data);
        made.curve.fill(level);
        // The curve's level goes to the host as its frame information too. A test can then compare
        // toneFrameInfo with toneCurve[0] and see whether both came from the same curve.
        made.frameInfo = level;
    };
}

/// The second scaler can't make a large output and a pyramid at once.
void want_pyramid_and_large_output(AlgoChannel& channel) {
    CAlgoControlFiske& algo = channel.algo;
    CPipelineDecimationService::instance->TableSelect(0, 30);
    // The tests that set 1, 2 for a slot count it in half of their frames. With 1, 1 the pyramid
    // is not left out for its pace, so a missing pyramid step has another cause.
    CPipelineDecimationService::instance->AddOrModifyOneConfig(std::uint16_t(algo::Slot::pyramid),
                                                               1, 1);
    // The output is as large as the channel's whole frame. This size is what makes the pyramid
    // need a job of its own; once the tests turn the output off, pyramid and picture share one
    // job.
    algo.OutputSizeSet(channel.ch, channel.width, channel.height, 0, channel.height,
                       IMAGE_BE_OUTPUT_1);
    algo.OutputStreamEnable(channel.ch, IMAGE_BE_OUTPUT_1, true, 0);
    algo.AuxSclPyrConfig(channel.ch, true, true, 3);
}

/// Through all its passes, while previews go on. The algorithms have nothing special to say.
Output take_flash(AlgoChannel& channel, const AlgoChannel::Edit& edit = {}) {
    // Read before Send(), which counts on: frameCount is the number that the next frame will get.
    // The results given below must carry this number, or the flash would take them for another
    // frame's.
    const std::uint32_t frame = channel.frameCount;
    // The caller's edit runs last, so it may overrule the pass mode and the active flash that are
    // set here.
    channel.Send(
        [&](sMetaData& meta) {
            in_passes(MULTI_PASS_MODE_FLASH_CAPTURE)(meta);
            meta.flash.active = 1;
            if (edit) edit(meta);
        },
        FRAME_KIND_STILL);
    // The passes go on in a fixed order: white balance lets the tone statistics be measured, their
    // tables let the histogram be made, and the curve lets the picture be made. Each Sent()
    // between them also takes the messages away, so a later look doesn't find them again.
    channel.Give(CALGOCONTROL_INPUT_AWB,
                 [&](void* data) { static_cast<sAWBMetaData*>(data)->frameCount = frame; });
    channel.Sent(CALGOCONTROL_OUTPUT_LTM);
    channel.Give(CALGOCONTROL_INPUT_LTM, tables_for(frame));
    channel.Sent(CALGOCONTROL_OUTPUT_RGBHIST);
    // A preview passes while the still waits for its curve. This shows that the two don't block
    // each other, and gives the flash's state a chance to spill into previews, which the tests
    // below look for.
    channel.Process(edit);
    channel.Give(CALGOCONTROL_INPUT_TONE_CURVE, level_curve(flash_curve), frame);
    std::vector<Output> all = channel.Receive();
    // The check comes before all[0] is touched, since an empty list has no first element. More
    // than one output would mean that an intermediate pass had been delivered as a picture.
    PELLUM_CHECK_TEXT(ASSERT, "one picture for one flash", all.size() == 1);
    return std::move(all[0]);
}

// Commands that set up the flow are expected when something differs from the frame before. The
// test changes one thing at a time (pack type, reference picture, replay) and looks for the
// command that belongs to it.
TEST_F(AlgoFrames, TheFlowHearsOnlyOfDifferences) {
    with_pipeline([&](Pipeline& pipeline) {
        const auto channel = std::make_unique<AlgoChannel>(pipeline, 0);
        // The list is emptied first, so it holds the commands of one frame. It is returned as a
        // copy because the next call clears the original.
        const auto heard_for = [&](const AlgoChannel::Edit& edit) {
            pipeline.video.heard.clear();
            channel->Process(edit);
            return pipeline.video.heard;
        };
        // at() throws on an empty list, so a flow that hears nothing fails the test instead of
        // reading past the end.
        EXPECT_EQ(heard_for({}).at(0), flow_command::SetupFlow.opcode);
        const auto least =
            ElementsAre(flow_command::UpdateAlgData.opcode, flow_command::SetPyramidConfig.opcode);
        // ElementsAre is exact in number and order: the second preview may bring these two
        // commands and no third. A still between two previews must not add to them either, as the
        // next lines check.
        EXPECT_THAT(heard_for({}), least);
        channel->Process({}, FRAME_KIND_STILL);
        EXPECT_THAT(heard_for({}), least);
        EXPECT_THAT(heard_for([](sMetaData& meta) { meta.format.packType = FE_PIXEL_PACKED; }),
                    testing::Contains(flow_command::UpdateInputConfig.opcode));

        // After a still its reference picture is too old.
        channel->algo.TFEnable(0, true);
        // This frame may start the filter. The next one has a reference picture already, and so
        // must not start it again.
        channel->Process();
        EXPECT_THAT(heard_for({}), Not(testing::Contains(flow_command::StartCTF.opcode)));
        channel->Process({}, FRAME_KIND_STILL);
        EXPECT_THAT(heard_for({}), testing::IsSupersetOf({flow_command::StopCTF.opcode,
                                                          flow_command::StartCTF.opcode}));
        // Replay takes another way through the flow, so an update isn't enough: the flow has to be
        // stopped and set up anew.
        channel->algo.YUVReplayEnable(0, true);
        EXPECT_THAT(heard_for({}), testing::IsSupersetOf({flow_command::StopFlow.opcode,
                                                          flow_command::SetupFlow.opcode}));
    });
}

// Worked through: 23 frames are sent while no answer comes. Frames 0 to 5 go out, 6 to 21 fill the
// 16 places of the queue, and 22 finds no place. Once the answers come, 22 frames have gone out in
// order, 0 to 21, and the refused one leaves no trace among them.
TEST_F(AlgoFrames, SixFramesGoOutSixteenWaitAndTheNextIsRefused) {
    with_pipeline([&](Pipeline& pipeline) {
        const auto channel = std::make_unique<AlgoChannel>(pipeline, 0);
        channel->HoldAnswers(true);
        for (int frame = 0; frame < 23; ++frame)
            channel->Send();
        EXPECT_THAT(pipeline.video.frames, ElementsAre(0, 1, 2, 3, 4, 5));
        EXPECT_THAT(said(), HasSubstr("Input queue full,ch=0,frame=22"));
        channel->HoldAnswers(false);
        channel->Receive();
        // Six that went out and sixteen that waited make 22, and iota numbers them from 0 to 21.
        std::vector<std::uint32_t> all(22);
        std::iota(all.begin(), all.end(), 0);
        EXPECT_EQ(pipeline.video.frames, all);
    });
}

// A frame that can't be posted must give back what it took. Eight frames are lost here, more than
// the six that may be out at once, so the algorithms would come to a halt if each loss kept its
// share.
TEST_F(AlgoFrames, FramesThatTheFlowsPipeRefusesGiveTheirRequestsBack) {
    with_channel([&](AlgoChannel& channel) {
        channel.Process();
        CPipe full("Full", nullptr, 1);
        std::size_t sent = 0;
        // The pipe has room for one message and is filled before it is bound, so each frame posted
        // to it is refused.
        full.AttachFilter(&full);
        post_buffers(&full, sent, {}, sFrameExtraInfo{});
        channel.algo.BindOutput(0, 0, CALGOCONTROL_OUTPUT_FLOW, &full);
        for (int frame = 0; frame < 8; ++frame)
            channel.Send();
        EXPECT_THAT(said(), HasSubstr("pipe full"));
        // The usual pipe is bound again before the full one ends with this block, as nothing may
        // post to a pipe that is gone. Frame 0 was processed and 1 to 8 were lost, which makes the
        // next one 9.
        channel.algo.BindOutput(0, 0, CALGOCONTROL_OUTPUT_FLOW, &channel.toVideo);
        EXPECT_EQ(channel.Process().number(), 9u);
        // The pipe is its own filter, so it is detached before the message that it still holds is
        // dropped.
        full.AttachFilter(nullptr);
        full.Drop();
    });
}

// Frame 1 is a preview, 2 the flash still and 3 another preview. Frame 3 must leave while 2 still
// waits for its curve, and the requests made for 2 must carry the values of 2 although 3 has been
// sent meanwhile.
TEST_F(AlgoFrames, AFlashStillWaitsForResultsFromItsOwnPassesWhilePreviewsGoOn) {
    with_channel([&](AlgoChannel& channel) {
        channel.frameCount = 1;
        channel.Process(); // its histogram still waits when the flash's comes
        // Takes the first preview's statistics away. Otherwise the check for an empty list below
        // would find them and not speak of the flash.
        channel.Sent(CALGOCONTROL_OUTPUT_LTM);
        channel.Send(in_passes(MULTI_PASS_MODE_FLASH_CAPTURE), FRAME_KIND_STILL);
        EXPECT_THAT(channel.Sent(CALGOCONTROL_OUTPUT_LTM), IsEmpty());
        channel.Give(CALGOCONTROL_INPUT_AWB,
                     [](void* data) { static_cast<sAWBMetaData*>(data)->frameCount = 2; });
        EXPECT_EQ(channel.Sent(CALGOCONTROL_OUTPUT_LTM).at(0).frame.kind, FRAME_KIND_STILL);
        // With the answers held, the pass that makes the flash's histogram can't end before the
        // preview has been sent. The preview has eight times the gain, 2048 instead of 256, so a
        // request filled from the newest frame would show it.
        channel.HoldAnswers(true);
        channel.Give(CALGOCONTROL_INPUT_LTM, tables_for(2));
        channel.Send([](sMetaData& meta) { meta.ae.gainAnalog = 8 * 256; });
        channel.HoldAnswers(false);
        const std::vector<Message> histograms = channel.Sent(CALGOCONTROL_OUTPUT_RGBHIST);
        // The first histogram has to be the flash's, though one of preview 1 was waiting when it
        // came.
        EXPECT_EQ(histograms.at(0).buffers[2].as<sMetaData>()->frameCount, 2u);
        sToneCurveRequest request;
        // The request travels in the bytes of the message's frame header, so it is copied out and
        // not reached through a cast pointer.
        std::memcpy(static_cast<void*>(&request), &histograms[0].frame, sizeof(request));
        EXPECT_EQ(request.gain, 256) << "not the preview's";
        EXPECT_THAT(numbers_of(channel.Receive()), ElementsAre(3));
        // The curve's content doesn't matter here. What lets the still go is that the result
        // carries number 2.
        channel.Give(
            CALGOCONTROL_INPUT_TONE_CURVE, [](void*) {}, 2);
        EXPECT_THAT(numbers_of(channel.Receive()), ElementsAre(2));
    });
}

/// Those of a dark room would leave it dark.
TEST_F(AlgoFrames, APhotographLitByAFlashHasNoTonesButTheUsualOnes) {
    const auto lit = [](sMetaData& meta) {
        meta.strobeActive = meta.flash.flashState = meta.flash.mainFlashFired = 1;
    };
    std::uint32_t darkest = 0;
    // Each job overwrites the value, so after a picture has come it belongs to the last job, the
    // one that made the picture, and not to a measuring pass before it.
    board.isp().on_start = [&](const chip::isp::Job& job) {
        darkest = job.bank.table(algo::TABLE_GAMMA)[0];
    };
    with_channel([&](AlgoChannel& channel) {
        // Three signs of the usual tones: local tone mapping is off, the square root curve is
        // reported, and the first entry of the gamma table is 0. take_flash() gives a curve whose
        // entries are all 4321, and even so none of it may show.
        const auto tones_of = [&](const Output& output) {
            const auto& it = *output.host().section<sCIspMetaDataSharedRGBProc>();
            return std::array<int, 3>{it.ltcEnabled, it.sqrtToneCurve, int(darkest)};
        };
        EXPECT_THAT(tones_of(take_flash(channel, lit)), ElementsAre(0, 1, 0));
        // The same must hold for a lit still that makes no passes and so has had no curve of its
        // own.
        EXPECT_THAT(tones_of(channel.Process(lit, FRAME_KIND_STILL)), ElementsAre(0, 1, 0));
    });
}

// The curve made for a flash belongs to that still alone. Previews go back to the curve 5 that
// they had, whether or not the block is locked, and a curve that comes after the flash is taken as
// usual.
TEST_F(AlgoFrames, AFlashLeavesPreviewsTheirCurve) {
    with_channel([&](AlgoChannel& channel) {
        const auto curve_of = [](const Output& output) {
            return output.host().section<sCIspMetaDataSharedRGBProc>()->toneCurve[0];
        };
        const auto give = [&](std::uint16_t level) {
            channel.Give(CALGOCONTROL_INPUT_TONE_CURVE, level_curve(level));
        };
        give(5);
        for (const bool locked : {true, false}) {
            channel.Process();
            // The lock is set after a preview has taken curve 5, so there is something to keep. In
            // the second round it is taken off again, and the last part of the test therefore runs
            // unlocked.
            channel.algo.SubBlockLock(0, 28, locked);
            EXPECT_EQ(curve_of(take_flash(channel)), flash_curve);
            EXPECT_EQ(curve_of(channel.Process()), 5) << locked;
        }
        take_flash(channel);
        give(7);
        EXPECT_EQ(curve_of(channel.Process()), 7) << "it came behind the flash";
    });
}

// The setting for who makes the curve changes while the flash is under way. The still began when
// the curve came from a histogram, so it must still ask for one and wait for the answer, although
// the tables are now to bring the curve.
TEST_F(AlgoFrames, AFlashKeepsToWhoMakesItsCurve) {
    with_channel([&](AlgoChannel& channel) {
        channel.Send(in_passes(MULTI_PASS_MODE_FLASH_CAPTURE), FRAME_KIND_STILL);
        channel.Give(CALGOCONTROL_INPUT_AWB, [](void*) {});
        channel.Sent(CALGOCONTROL_OUTPUT_LTM);
        channel.algo.LTMRGBToneCurveEnable(0, true);
        channel.Give(CALGOCONTROL_INPUT_LTM, tables_for(0));
        EXPECT_EQ(channel.Sent(CALGOCONTROL_OUTPUT_RGBHIST).size(), 1u);
        channel.Give(CALGOCONTROL_INPUT_TONE_CURVE, [](void*) {});
        EXPECT_THAT(numbers_of(channel.Receive()), ElementsAre(0));
    });
}

// The tables bring a curve that is marked valid, so no histogram has to be made: two jobs, one
// that measures and one that makes the picture. The flash is frame 0, and the test also shows how
// long it waits for tables with its own number.
TEST_F(AlgoFrames, AFlashWaitsForItsOwnTablesWhoseCurveSavesItAPass) {
    int jobs = 0;
    board.isp().on_start = [&](const chip::isp::Job&) { ++jobs; };
    with_channel([&](AlgoChannel& channel) {
        // tables_for() runs first and the mark is set after it, so that filling the tables can't
        // undo it.
        const auto give_tables = [&](std::uint32_t frame) {
            channel.Give(CALGOCONTROL_INPUT_LTM, [&](void* data) {
                tables_for(frame)(data);
                static_cast<sLTMMetaDataBuffer*>(data)->meta.rgbToneCurveValid = 1;
            });
            return numbers_of(channel.Receive());
        };
        channel.algo.LTMRGBToneCurveEnable(0, true);
        channel.Send(in_passes(MULTI_PASS_MODE_FLASH_CAPTURE), FRAME_KIND_STILL);
        channel.Give(CALGOCONTROL_INPUT_AWB, [](void*) {});
        channel.Sent(CALGOCONTROL_OUTPUT_LTM);
        // Tables of frame 20 are 20 frames newer, and the still goes on waiting. With those of
        // frame 21 it gives up its own, says so, and is finished with what it has.
        EXPECT_THAT(give_tables(20), IsEmpty());
        EXPECT_THAT(give_tables(21), ElementsAre(0));
        EXPECT_THAT(said(), HasSubstr("expected LTM data for frame=0 (21) is missed!!"));
    });
    EXPECT_EQ(jobs, 2);
}

// The white balance comes before the still has had its first turn in the engine. It must be
// remembered, since nobody sends it a second time and the still would wait without end.
TEST_F(AlgoFrames, AFlashTakesAWhiteBalanceThatCameWhileTheEngineWasBusy) {
    with_channel([&](AlgoChannel& channel) {
        channel.HoldAnswers(true);
        // Six frames are as many as may be out at once, so the still, number 6, has to wait for
        // its turn.
        for (int frame = 0; frame < 6; ++frame)
            channel.Send();
        channel.Send(
            [](sMetaData& meta) {
                in_passes(MULTI_PASS_MODE_FLASH_CAPTURE)(meta);
                // The word is unpacked, changed and packed again, so that the pass mode set by
                // in_passes() stays in it beside the new flag.
                sMultiPassProcessing passes = sMultiPassProcessing::of(meta.tm.multiPass);
                passes.multiPassCapture = 1; // its raw pixels are kept first
                meta.tm.multiPass = passes.word();
            },
            FRAME_KIND_STILL);
        channel.Give(CALGOCONTROL_INPUT_AWB,
                     [](void* data) { static_cast<sAWBMetaData*>(data)->frameCount = 6; });
        EXPECT_THAT(channel.Sent(CALGOCONTROL_OUTPUT_LTM), IsEmpty());
        channel.HoldAnswers(false);
        // The last of the statistics is looked at, because those of the previews before the still
        // may come first.
        EXPECT_EQ(channel.Sent(CALGOCONTROL_OUTPUT_LTM).back().frame.kind, FRAME_KIND_STILL);
    });
}

// The still is frame 12 and the white balance is of frame 10. Lit for three frames, the flash
// began at 12 - 3 + 1 = 10, so that result was measured under it and the still goes on. Lit for
// one frame it began at 12, and the result is too old.
TEST_F(AlgoFrames, AFlashThatIsLitForSeveralFramesHasTheWhiteBalanceOfTheFirst) {
    with_pipeline([](Pipeline& pipeline) {
        for (const std::uint16_t lit : {1, 3}) {
            // A new channel for each round, so a still that waits in the first can't answer in the
            // second.
            AlgoChannel channel(pipeline, 0);
            channel.Give(CALGOCONTROL_INPUT_AWB,
                         [](void* data) { static_cast<sAWBMetaData*>(data)->frameCount = 10; });
            channel.frameCount = 12;
            channel.Send(
                [&](sMetaData& meta) {
                    in_passes(MULTI_PASS_MODE_FLASH_CAPTURE)(meta);
                    meta.flash.mainFlashFired = lit;
                },
                FRAME_KIND_STILL);
            // The comparison gives 0 or 1, which is the number of statistics expected: none for
            // one lit frame, one for three.
            EXPECT_EQ(channel.Sent(CALGOCONTROL_OUTPUT_LTM).size(), lit == 3) << lit;
        }
    });
}

/// What happens to a preview's tones, of which newer ones come meanwhile.
TEST_F(AlgoFrames, ALockKeepsTheFirstTonesUntilTheirEnd) {
    // The lock is tried in three ways: not at all, after a preview has shown the first tones, and
    // before any tones have come. The last shows that a lock set at rest still lets the first
    // tones in and then holds them.
    enum Lock { none, later, at_rest };
    using Tones = std::array<unsigned, 2>; // the numbers of the tables and of the curve
    const auto lock = [](AlgoChannel& it, bool on) { it.algo.SubBlockLock(0, 28, on); };
    // Tables and curve get the same number, so a result such as {1, 2} says at once that the
    // tables are the first ones and the curve is the newer one.
    const auto give = [](AlgoChannel& it, std::uint16_t number) {
        it.Give(CALGOCONTROL_INPUT_LTM, tables_for(number));
        it.Give(CALGOCONTROL_INPUT_TONE_CURVE, level_curve(number));
    };
    // The new tones come between two lit frames. Without a lock the preview behind them has the
    // old tables and the new curve, {1, 2}; with a lock it has the old ones of both.
    const auto flash = [&](AlgoChannel& it) {
        const auto lit = [](sMetaData& meta) { meta.flash.active = 1; };
        it.Process(lit);
        give(it, 2);
        it.Process(lit);
    };
    const struct {
        const char* name;
        std::function<void(AlgoChannel&)> event;
        // What is expected without a lock, and with either kind of lock. Both kinds must end
        // alike, so one column serves for them.
        Tones free, locked;
    } cases[] = {{"newer ones", [&](AlgoChannel& it) { give(it, 2); }, {2, 2}, {1, 1}},
                 {"a flash", flash, {1, 2}, {1, 1}},
                 {"a lock amid a flash",
                  [&](AlgoChannel& it) { flash(it), lock(it, true); },
                  {1, 2},
                  {1, 1}},
                 {"new tables",
                  [&](AlgoChannel& it) {
                      // Switching the tables off and on ends their hold but not that of the curve,
                      // hence {2, 1} under a lock. A new stream ends both.
                      for (const bool on : {false, true})
                          it.algo.LTMTablesEnable(0, on);
                      give(it, 2);
                  },
                  {2, 2},
                  {2, 1}},
                 {"a new stream",
                  [&](AlgoChannel& it) { it.Stop(), it.Start(), give(it, 2); },
                  {2, 2},
                  {2, 2}}};
    with_pipeline([&](Pipeline& pipeline) {
        for (const auto& it : cases)
            for (const Lock locked : {none, later, at_rest}) {
                // Each case starts with a channel of its own, so that tones and frame numbers of
                // the case before don't count.
                const auto channel = std::make_unique<AlgoChannel>(pipeline, 0);
                if (locked == at_rest) lock(*channel, true);
                give(*channel, 1);
                channel->Process();
                if (locked == later) lock(*channel, true);
                it.event(*channel);
                const Output shown = channel->Process();
                const auto* const tables =
                    channel->Descriptor().paramNoiClr.ltm.ltmBufCurr.as<sLTMMetaDataBuffer>();
                // Without a buffer of tables the number is 0, which no case expects. A missing
                // buffer thus fails the comparison instead of being read through a null pointer.
                EXPECT_EQ((Tones{tables != nullptr ? tables->meta.frameCount : 0,
                                 shown.host().section<sCIspMetaDataSharedRGBProc>()->toneCurve[0]}),
                          locked == none ? it.free : it.locked)
                    << it.name << " " << locked;
            }
    });
}

/// The host sees a pair as one camera.
TEST_F(AlgoFrames, BehindALockAndAChangeOfTheLeadTheCurveBeginsAfresh) {
    // The curves are level at 1 for the first camera and at 2 for the second, so the curve shown
    // tells whose it is. The second value shows whether the next curve is asked to begin afresh,
    // which is expected once after a change of the lead.
    with_pipeline([](Pipeline& pipeline) {
        const auto wide = std::make_unique<AlgoChannel>(pipeline, 0),
                   tele = std::make_unique<AlgoChannel>(pipeline, 1);
        pipeline.algo.MSControlEnable(0b11);
        std::uint32_t tag = 0;
        using Shown = std::array<int, 2>; // the curve, and whether the next one begins afresh
        const auto show = [&](AlgoChannel& it, bool leads, eFrameKind kind = FRAME_KIND_PREVIEW) {
            const auto edit = [&](sMetaData& meta) {
                // Two calls share a tag: calls 0 and 1 have tag 0, calls 2 and 3 have tag 1. The
                // division is done before the mask, which keeps the tag within 24 bits.
                meta.syncTag = {.tag = tag / 2 & 0xFFFFFF, .chInSync = 2, .msEnabled = 1};
                meta.masterCam = meta.masterCamPreview = leads;
            };
            const Output shown = it.Process(edit, kind);
            ++tag;
            // Zeroed first, since there may be no histogram to read; then no fresh beginning is
            // reported. If there are several, the last one counts.
            sToneCurveRequest request = {};
            for (const Message& histogram : it.Sent(CALGOCONTROL_OUTPUT_RGBHIST))
                std::memcpy(static_cast<void*>(&request), &histogram.frame, sizeof(request));
            return Shown{shown.host().section<sCIspMetaDataSharedRGBProc>()->toneCurve[0],
                         request.reinitialise};
        };
        const auto give_curve = [](AlgoChannel& it) {
            it.Give(CALGOCONTROL_INPUT_TONE_CURVE, level_curve(std::uint16_t(it.ch + 1)));
        };
        give_curve(*wide);
        give_curve(*tele);
        for (int frame = 0; frame < 2; ++frame) {
            // The camera that doesn't lead shows curve 1 as well, though it has been given curve
            // 2.
            EXPECT_EQ(show(*wide, true), (Shown{1, 0}));
            EXPECT_EQ(show(*tele, false), (Shown{1, 0}));
        }
        take_flash(*wide, [](sMetaData& meta) { meta.masterCam = meta.masterCamPreview = 1; });
        // The second camera leads now, still shows the curve of the first, and asks for a fresh
        // beginning. The next frame of the pair doesn't ask again.
        EXPECT_EQ(show(*tele, true), (Shown{1, 1}));
        EXPECT_EQ(show(*wide, false), (Shown{1, 0}));
        give_curve(*tele);
        // A photograph may be older than the change.
        show(*wide, true, FRAME_KIND_STILL);
        // These two stills name the first camera as the lead once more. They must not count as a
        // change back, or the preview behind them would ask for another fresh beginning.
        show(*tele, false, FRAME_KIND_STILL);
        EXPECT_EQ(show(*tele, true), (Shown{2, 0}));
        EXPECT_EQ(show(*wide, false), (Shown{2, 0}));
        for (const bool locked : {true, false}) {
            // Only the second camera's block is locked. Under the lock its curve isn't to begin
            // afresh, and once the lock is off the request comes, so the expected value is the
            // opposite of the lock.
            pipeline.algo.SubBlockLock(1, 28, locked);
            EXPECT_EQ(show(*tele, true), (Shown{2, !locked}));
            EXPECT_EQ(show(*wide, false), (Shown{2, 0}));
        }
    });
}

// Both stills have tag 0, so they belong together. The first part has a curve from a flash, which
// both photographs must show. In the second part the first camera applies no curve, and its
// partner still has to take the one given to it.
TEST_F(AlgoFrames, APairsPhotographsShareTheirCurve) {
    with_pipeline([&](Pipeline& pipeline) {
        const auto wide = std::make_unique<AlgoChannel>(pipeline, 0),
                   tele = std::make_unique<AlgoChannel>(pipeline, 1);
        pipeline.algo.MSControlEnable(0b11);
        const auto as = [](bool leads) {
            return [leads](sMetaData& meta) {
                meta.masterCam = meta.masterCamPreview = leads;
                meta.syncTag = {.tag = 0, .chInSync = 2, .msEnabled = 1};
            };
        };
        const auto curve_of = [](const Output& photograph) {
            const auto& shown = *photograph.host().section<sCIspMetaDataSharedRGBProc>();
            // level_curve() writes the same number to both places. If they differ, the host has
            // been told of one curve and shown another.
            EXPECT_EQ(shown.toneFrameInfo, shown.toneCurve[0]);
            return shown.toneCurve[0];
        };
        take_flash(*wide, as(true));
        // Read before Send() counts on, as the tables given later must name this still and no
        // other.
        const std::uint32_t second = tele->frameCount;
        tele->Send(
            [&](sMetaData& meta) {
                in_passes(MULTI_PASS_MODE_PRESERVE_PEDESTAL_CAPTURE)(meta);
                as(false)(meta);
            },
            FRAME_KIND_STILL);
        // This still needs no further pass itself, but its partner does. It is held back until the
        // partner's tables have come and the partner has left.
        wide->Send(as(true), FRAME_KIND_STILL);
        EXPECT_THAT(wide->Receive(), IsEmpty()) << "the second has a pass to go";
        tele->Give(CALGOCONTROL_INPUT_LTM, tables_for(second));
        EXPECT_EQ(curve_of(tele->Receive().at(0)), flash_curve);
        EXPECT_EQ(wide->Receive().size(), 1u);
        // The partner of the still that has just left, so that no half of a pair remains for the
        // next part.
        tele->Process(as(false), FRAME_KIND_STILL);

        constexpr int gamma = 34;
        // The component is switched off for the first camera alone. The curve 6 is given to that
        // camera, and the second must show it nevertheless.
        pipeline.algo.ComponentEnable(0, gamma, false);
        wide->Give(CALGOCONTROL_INPUT_TONE_CURVE, level_curve(6));
        wide->Process(as(true), FRAME_KIND_STILL);
        EXPECT_EQ(curve_of(tele->Process(as(false), FRAME_KIND_STILL)), 6)
            << "the first applies none itself";
    });
}

TEST_F(AlgoFrames, ThePhotographsOfABurstShareTheTonesOfItsReferenceFrame) {
    with_channel([&](AlgoChannel& channel) {
        // Reads the number of the tables that the newest frame was set up with; the number tells
        // whose they are. There must have been tables, as the pointer isn't checked.
        const auto last_tables = [&] {
            return channel.Descriptor()
                .paramNoiClr.ltm.ltmBufCurr.as<sLTMMetaDataBuffer>()
                ->meta.frameCount;
        };
        const auto tables_used = [&] {
            channel.Process({}, FRAME_KIND_STILL);
            return last_tables();
        };
        TestPool pool(1, 1, sizeof(sLTMMetaDataBuffer), 0);
        const HeldBuffer shared = pool.Take();
        // Cleared first, so that whatever tables_for() leaves out is zero and not what the memory
        // held before.
        std::memset(shared->DataPointer(), 0, shared->Size());
        tables_for(7)(shared->DataPointer());
        // The channel gets a bare pointer and doesn't own the buffer. Pool and buffer live to the
        // end of this block, and the pointer is set back to null before that.
        channel.tones = shared.get();
        take_flash(channel);
        // The flash is frame 0 and take_flash() gives it tables of its own number. Those have
        // precedence over the shared ones, number 7.
        EXPECT_EQ(last_tables(), 0u) << "made in a pass of its own";

        channel.Give(CALGOCONTROL_INPUT_LTM, tables_for(9));
        // The shared tables also win over newer ones that came the usual way. Without them the
        // next still takes number 9.
        EXPECT_EQ(tables_used(), 7u);
        channel.tones = nullptr;
        EXPECT_EQ(tables_used(), 9u);
    });
}

// The tables were made for twice the frame's exposure, 256 * 256 * 10000, so the weight is 2 * 436
// = 872. The first white balance gain is 2 as well, and the matrix for noise undoes it: 4096 / 2 =
// 2048.
TEST_F(AlgoFrames, TonesAreAppliedAndMeasuredAtTheExposureOfTheirTables) {
    std::uint32_t weight = 0, measured = 0, undone = 0;
    board.isp().on_start = [&](const chip::isp::Job& job) {
        weight = get(job.bank, isp::colour::tone::average_weights[0]);
        measured = get(job.bank, isp::colour::local_histograms::scale);
        undone = get(job.bank, isp::multi_scale::band_noise::second_matrix);
    };
    with_channel([&](AlgoChannel& channel) {
        // Without the noise bands their second matrix would not be set up, and there would be
        // nothing to read for the last check.
        channel.algo.MBNREnable(0, eCIspNoiseReductionUseCase{0}, CISP_MBNR_MODE_MULTI_SCALE, true);
        channel.Give(CALGOCONTROL_INPUT_LTM, [](void* data) {
            tables_for(0)(data);
            static_cast<sLTMMetaDataBuffer*>(data)->meta.exposureProduct = 2 * 256 * 256 * 10'000;
        });
        channel.Process([](sMetaData& meta) { meta.wbGains[0] = 2 * 4096; });
        EXPECT_EQ(weight, 872u);
        EXPECT_EQ(measured, 1024u);
        EXPECT_EQ(undone, 2048u) << "noise is as it was before white balance";
    });
}

// Tables are made for an exposure of 10000 microseconds. Previews have that and get the weight
// 436; stills have a quarter of it, 2500, and get 4 * 436 = 1744. The slave must use the factor of
// the master's frame of its own kind, not that of the master's newest frame.
TEST_F(AlgoFrames, ASlavesTonesGoByItsMastersFrameOfTheSameMoment) {
    std::uint32_t weight = 0;
    board.isp().on_start = [&](const chip::isp::Job& job) {
        weight = get(job.bank, isp::colour::tone::average_weights[0]);
    };
    with_pipeline([&](Pipeline& pipeline) {
        const auto master = std::make_unique<AlgoChannel>(pipeline, 0),
                   slave = std::make_unique<AlgoChannel>(pipeline, 1);
        pipeline.algo.MSControlEnable(0b11);
        master->Give(CALGOCONTROL_INPUT_LTM, [](void* data) {
            tables_for(0)(data);
            static_cast<sLTMMetaDataBuffer*>(data)->meta.exposureProduct = 256 * 256 * 10'000;
        });
        // The order matters. The slave's preview comes right behind a still of the master, and its
        // still right behind a preview. A slave that took the master's last frame would get both
        // weights wrong.
        for (const auto& [camera, kind] : {std::pair{master.get(), FRAME_KIND_PREVIEW},
                                           {master.get(), FRAME_KIND_STILL},
                                           {slave.get(), FRAME_KIND_PREVIEW},
                                           {master.get(), FRAME_KIND_PREVIEW},
                                           {slave.get(), FRAME_KIND_STILL}}) {
            const bool dark = kind == FRAME_KIND_STILL;
            // Set back for each frame, so that a frame which starts no job can't pass with the
            // weight of the one before.
            weight = 0;
            camera->Send(
                [&](sMetaData& meta) {
                    meta.masterCam = meta.masterCamPreview = camera == master.get();
                    meta.syncTag = {.tag = 1, .chInSync = 2, .msEnabled = 1};
                    meta.ae.integrationTimeUs = dark ? 2500 : 10'000;
                },
                kind);
            camera->Receive();
            EXPECT_EQ(weight, dark ? 4 * 436u : 436u) << camera->ch;
        }
    });
}

TEST_F(AlgoFrames, TheCurvesTakeOnlySoMuchOfTheIspsGainAsTheyWereMadeFor) {
    with_channel([&](AlgoChannel& channel) {
        // The tables are given before the frame is sent, so that the statistics read afterwards
        // belong to a frame that used them.
        const auto split_for = [&](float softGain) {
            channel.Give(CALGOCONTROL_INPUT_LTM, [softGain](void* data) {
                tables_for(0)(data);
                static_cast<sLTMMetaDataBuffer*>(data)->meta.softGain = softGain;
            });
            // 512 is a digital gain of 2, as 256 stands for 1. For tables with a soft gain of 1
            // the two parts multiply to it again: 1.25 * 1.6 = 2.
            channel.Process([](sMetaData& meta) { meta.ae.gainDigi = 512; });
            const Message measured = channel.Sent(CALGOCONTROL_OUTPUT_LTM).at(0);
            // A reference into the message's buffer, so the message has to live until the two
            // values have been copied into the array.
            const auto& split = measured.buffers[1].as<sMetaData>()->proc.ltmExpSplit;
            return std::array{split[0], split[1]};
        };
        EXPECT_THAT(split_for(1), ElementsAre(1.25f, 1.6f));
        EXPECT_THAT(split_for(4), ElementsAre(3, 1));
    });
}

// The tone block takes as much of the gain as it can and the stage behind it gets the rest. Tables
// made for 20 times the exposure need a gain of 20, which is shared as 5 * 4.
TEST_F(AlgoFrames, GainsBeyondTheToneBlocksOwnAreLeftToTheStageBehindIt) {
    // Both have 12 fraction bits.
    struct {
        std::uint32_t block, behind;
    } gains = {};
    // Each job overwrites both gains, so the checks see those of the last job, the one that makes
    // the picture.
    board.isp().on_start = [&](const chip::isp::Job& job) {
        gains = {std::uint32_t(get(job.bank, isp::colour::tone::linear_filter)),
                 get(job.bank, isp::colour::first_gain.gain)};
    };
    with_channel([&](AlgoChannel& channel) {
        channel.Process([](sMetaData& meta) { meta.ae.gainDigi = 512; });
        EXPECT_EQ(gains.block, 2u * 4096) << "no curves apply it";
        channel.Give(CALGOCONTROL_INPUT_LTM, [](void* data) {
            tables_for(0)(data);
            // The factor is unsigned long long because the product, about 13.1 thousand million,
            // doesn't fit into 32 bits. The smaller products in the tests above do fit.
            static_cast<sLTMMetaDataBuffer*>(data)->meta.exposureProduct =
                20ull * 256 * 256 * 10'000;
        });
        channel.Process();
        EXPECT_EQ(gains.block, 5u * 4096);
        EXPECT_EQ(gains.behind, 4u * 4096);
        channel.Process(
            [](sMetaData& meta) {
                with_hue_map(meta);
                meta.strobeActive = meta.flash.flashState = meta.flash.mainFlashFired = 1;
                // 8192 stands for 1 here and 4096 in the register, so twice the one must appear as
                // twice the other.
                meta.lsNormGain = 2 * 8192;
            },
            FRAME_KIND_STILL);
        EXPECT_EQ(gains.behind, 2u * 4096) << "a flash's still has no tone mapping to apply it";
    });
}

// Two statistics may wait. After frames 0, 1 and 2 the oldest has given way and 1 and 2 are left.
// Then the still, 3, and the preview 4 fill both places; 5 doesn't push the still's out and is
// itself missing from the list.
TEST_F(AlgoFrames, NewerToneStatisticsReplaceThoseThatWaitButNotAStills) {
    with_channel([&](AlgoChannel& channel) {
        // Looking takes the messages away as well, so the second look starts from an empty queue
        // and finds frames from 3 on.
        const auto waiting = [&] {
            std::vector<std::uint32_t> frames;
            for (const Message& measured : channel.Sent(CALGOCONTROL_OUTPUT_LTM))
                frames.push_back(measured.frame.frameCount);
            return frames;
        };
        for (int frame = 0; frame < 3; ++frame)
            channel.Process();
        EXPECT_THAT(waiting(), ElementsAre(1, 2));
        channel.Send(in_passes(MULTI_PASS_MODE_HDR_CAPTURE), FRAME_KIND_STILL);
        channel.Receive();
        for (int frame = 0; frame < 2; ++frame)
            channel.Process();
        EXPECT_THAT(waiting(), ElementsAre(3, 4));
    });
}

// These modes need no flash and no white balance of their own. Whatever number of passes one
// makes, a single picture with the still's number may come out.
TEST_F(AlgoFrames, OtherStillsOfSeveralPassesEndWithOnePicture) {
    with_channel([&](AlgoChannel& channel) {
        for (const eMultiPassMode mode : {MULTI_PASS_MODE_CAPTURE, MULTI_PASS_MODE_HDR_CAPTURE,
                                          MULTI_PASS_MODE_PRESERVE_PEDESTAL_CAPTURE}) {
            const std::uint32_t frame = channel.frameCount;
            channel.Send(in_passes(mode), FRAME_KIND_STILL);
            // The loop answers as many statistics as there are, so it also serves a mode that
            // measures nothing. The list is a temporary, but a range-based loop keeps it alive
            // until the end.
            for (const Message& measured : channel.Sent(CALGOCONTROL_OUTPUT_LTM))
                channel.Give(CALGOCONTROL_INPUT_LTM, tables_for(measured.frame.frameCount));
            EXPECT_THAT(numbers_of(channel.Receive()), ElementsAre(frame)) << mode;
        }
    });
}

/// The preview has the frame's number, too, but may show its other exposure.
TEST_F(AlgoFrames, APhotographAndThePreviewOfItsFrameHaveTheirOwnTones) {
    with_channel([&](AlgoChannel& channel) {
        // The frame number is 0 in both results. Only the kind tells them apart, and the ratio, 2
        // or 4, shows which of them a picture has used.
        const auto give = [&](float ratio, eFrameKind kind) {
            const auto fill = [ratio](void* data) {
                tables_for(0)(data);
                static_cast<sLTMMetaDataBuffer*>(data)->meta.exposureRatio = ratio;
            };
            channel.Give(CALGOCONTROL_INPUT_LTM, fill, 0, kind);
        };
        const auto ratio_of = [](const Output& output) {
            // The host gets the ratio in steps of 1/256, so a ratio of 4 is told as 1024.
            return output.host().section<sCIspMetaDataSharedLTMLuts>()->exposureRatio / 256;
        };
        // The host must ask for these tables first; without that their section isn't there to be
        // read.
        channel.algo.SetMetaDataRequired(0, eCIspMetaDataUseCase{0}, CISP_META_DATA_LTM_LUTS, true);
        channel.Process();
        // The count is set back, so the still gets number 0 like the preview before it.
        channel.frameCount = 0;
        channel.Send(in_passes(MULTI_PASS_MODE_HDR_CAPTURE), FRAME_KIND_STILL);
        channel.Sent(CALGOCONTROL_OUTPUT_LTM);
        // The preview's tables come first and the still's second. If the later ones simply
        // replaced the earlier, the preview below would show 4.
        give(2, FRAME_KIND_PREVIEW);
        give(4, FRAME_KIND_STILL);
        EXPECT_EQ(ratio_of(channel.Receive().at(0)), 4);
        EXPECT_EQ(ratio_of(channel.Process()), 2);
    });
}

// The first pass starts with a hue map, which the second pass uses again. The jobs are hue map,
// picture, and after the tables one more picture, with no second hue map.
TEST_F(AlgoFrames, AStillThatKeepsItsPedestalHasOneHueMapForAllItsPasses) {
    constexpr std::size_t hue_map = 37, colour = 25;
    std::vector<std::size_t> jobs;
    board.isp().on_start = [&](const chip::isp::Job& job) {
        // A job is named after the hue map if it has that section, else after the colour block. 0
        // stands for a job with neither, which the expected lists don't contain.
        jobs.push_back(job.sections[hue_map] ? hue_map : job.sections[colour] ? colour : 0);
    };
    with_channel([&](AlgoChannel& channel) {
        channel.Send(
            [](sMetaData& meta) {
                with_hue_map(meta);
                in_passes(MULTI_PASS_MODE_PRESERVE_PEDESTAL_CAPTURE)(meta);
            },
            FRAME_KIND_STILL);
        EXPECT_EQ(channel.Sent(CALGOCONTROL_OUTPUT_LTM).size(), 1u);
        EXPECT_THAT(jobs, ElementsAre(hue_map, colour));
        channel.Give(CALGOCONTROL_INPUT_LTM, tables_for(0));
        EXPECT_THAT(numbers_of(channel.Receive()), ElementsAre(0));
    });
    EXPECT_THAT(jobs, ElementsAre(hue_map, colour, colour));
}

// Counts the jobs for each frame: one for the picture, one more if a hue map is needed, one more
// if the pyramid can't be made along with the picture.
TEST_F(AlgoFrames, HighlightRecoveryTakesAStepForItsHueMap) {
    int jobs = 0;
    std::int32_t black = 0;
    board.isp().on_start = [&](const chip::isp::Job& job) {
        ++jobs;
        std::int32_t offset;
        get_row(job.bank, isp::hue_map::offset.in(isp::hue_map::base), &offset, 1);
        // Keeps the lowest offset of all jobs. It starts at 0, so -4096 shows that the black level
        // has been subtracted in some job.
        black = std::min(black, offset);
    };
    with_channel([&](AlgoChannel& channel) {
        for (const eFrameKind kind : {FRAME_KIND_PREVIEW, FRAME_KIND_STILL})
            channel.Process(
                [](sMetaData& meta) {
                    with_hue_map(meta);
                    meta.hr.blackLevel = 4096;
                },
                kind);
        EXPECT_EQ(black, -4096);
        channel.Process();
        // Two frames with a hue map take two jobs each and the plain one takes one: 2 + 2 + 1 = 5.
        // exchange() hands out the count and sets it to 0 for the next part.
        EXPECT_EQ(std::exchange(jobs, 0), 5);

        sCIspBracketingTuningInfo brackets = {};
        brackets.bracketCount = 1;
        for (const bool enable : {false, true}) {
            brackets.brackets[0].hrEnable = enable;
            channel.algo.BracketingTuningSet(0, &brackets);
            // The frame belongs to a bracket, so the bracket's own setting decides about highlight
            // recovery. Switched off there, no hue map is made although the frame asks for it, and
            // one job remains.
            channel.Process([](sMetaData& meta) { with_hue_map(meta), meta.ae.preBracket = 1; });
            EXPECT_EQ(std::exchange(jobs, 0), 1 + enable);
        }

        want_pyramid_and_large_output(channel);
        channel.Process();
        // Picture and pyramid make two jobs; with a hue map in front there are three.
        EXPECT_EQ(std::exchange(jobs, 0), 2);
        channel.Process(with_hue_map);
        EXPECT_EQ(jobs, 3);
    });
}

// The three steps are hue map, picture and pyramid. The first depends on nothing in this frame.
// Each of the others reads what the step before it has written, so it must be marked to wait, or
// the engine could read unfinished data.
TEST_F(AlgoFrames, APictureWaitsForItsHueMapAndAPyramidForItsPicture) {
    with_pipeline([](Pipeline& pipeline) {
        const auto channel = std::make_unique<AlgoChannel>(pipeline, 0);
        want_pyramid_and_large_output(*channel);
        channel->frameCount = 1;
        channel->Process(with_hue_map);
        EXPECT_THAT(pipeline.video.waits, ElementsAre(false, true, true));
    });
}

// The limit lies between the widths 1152 and 1024. The tables stay the same for both frames, so
// that the picture's size alone switches tone mapping off.
TEST_F(AlgoFrames, PicturesThatBecomeTooSmallForToneMappingHaveNone) {
    with_channel([](AlgoChannel& channel) {
        channel.algo.FSCLOutputSizeSet(0, channel.width, channel.height);
        channel.Give(CALGOCONTROL_INPUT_LTM, tables_for(0));
        for (const std::uint32_t width : {1152, 1024}) {
            const Output output = channel.Process([=](sMetaData& meta) {
                // Scaled size and output windows are changed together, so that each frame has
                // windows that fit its picture.
                meta.zoom.windows.fes.size.width = width;
                std::ranges::fill(meta.zoom.windows.outputCrop, sBTRect{0, 0, width, 864});
            });
            EXPECT_EQ(output.host().section<sCIspMetaDataSharedRGBProc>()->ltcEnabled,
                      width == 1152);
        }
    });
}

// The large output is switched off while a frame is held between its picture and its pyramid. That
// frame's pyramid must still be made from the output it has already written. The next frame no
// longer has the output and makes its pyramid in the picture's job.
TEST_F(AlgoFrames, APyramidIsMadeOfAnOutputThatIsThere) {
    int steps = 0;
    board.isp().on_start = [&](const chip::isp::Job& job) {
        constexpr std::uint32_t second_scaler_input = 160;
        // Jobs that don't read through the second scaler's input aren't pyramid steps and aren't
        // counted.
        if (job.input() != second_scaler_input) return;
        ++steps;
        const chip::isp::Plane read = chip::isp::plane_of(job.bank, second_scaler_input);
        const isp::Pair size = isp::back_end_scaler::scalers[1].source_size;
        // The scaler's source size must be that of the plane really read. If it came from newer
        // settings, the scaler would read a size that the memory doesn't have.
        EXPECT_EQ(get(job.bank, size.x), read.width);
        EXPECT_EQ(get(job.bank, size.y), read.height);
    };
    with_channel([&](AlgoChannel& channel) {
        want_pyramid_and_large_output(channel);
        // This holds the frame after its first step, and the write to 0x1416 below lets it go on.
        // In between, the settings can be changed at a known moment.
        channel.algo.PropertyWrite(0, 0x1415, 0);
        channel.frameCount = 1;
        for (int frame = 0; frame < 2; ++frame)
            channel.Send();
        EXPECT_THAT(channel.Receive(), IsEmpty()) << "the first one's step is held";
        channel.algo.OutputStreamEnable(0, IMAGE_BE_OUTPUT_1, false, 0);
        channel.algo.PropertyWrite(0, 0x1416, 0);
        EXPECT_THAT(numbers_of(channel.Receive()), ElementsAre(1, 2));
        EXPECT_TRUE(channel.Descriptor().paramBES.pyramid.bPyramidEn);
        // One pyramid step for two frames: frame 1 made it apart, frame 2 within its only job.
        EXPECT_EQ(steps, 1);

        // Two pixels wider than the frame, so the output is switched on and yet can't be made.
        channel.algo.OutputSizeSet(0, channel.width + 2, channel.height, 0, channel.height,
                                   IMAGE_BE_OUTPUT_1);
        channel.algo.OutputStreamEnable(0, IMAGE_BE_OUTPUT_1, true, 0);
        channel.Process();
        EXPECT_EQ(steps, 2) << "only the frame's own size tells that it can't have that output";
    });
}

// Mode and hue map are tried in all four pairings, so a frame of one step and a frame of two steps
// are both covered. Only the mode may decide.
TEST_F(AlgoFrames, OnlyColourFramesHaveTheirNoiseBandsFiltered) {
    with_channel([&](AlgoChannel& channel) {
        channel.algo.MBNREnable(0, eCIspNoiseReductionUseCase{0}, CISP_MBNR_MODE_MULTI_SCALE, true);
        for (const auto mode : {CISP_CAM_PROCESSING_MODE_COLOR, CISP_CAM_PROCESSING_MODE_INFRARED})
            for (const AlgoChannel::Edit& edit :
                 {AlgoChannel::Edit(), AlgoChannel::Edit(with_hue_map)}) {
                channel.algo.CameraProcessingConfig(0, mode);
                // Process() returns an output and so needs one. Send() and Receive() also do for
                // frames from which no picture comes.
                channel.Send(edit);
                channel.Receive();
                EXPECT_EQ(channel.Descriptor().bCurrFrameMsMBNREnabled,
                          mode == CISP_CAM_PROCESSING_MODE_COLOR);
            }
    });
}

// Both raw scalers must be among the destinations of each frame. The second round shows that this
// isn't only so while things are being set up.
TEST_F(AlgoFrames, HalvedLinesPassBothRawScalersAlsoWithoutAPicture) {
    with_channel([&](AlgoChannel& channel) {
        channel.algo.DualRsclEnable(0, true, true);
        channel.algo.CameraProcessingConfig(0, CISP_CAM_PROCESSING_MODE_INFRARED);
        for (int frame = 0; frame < 2; ++frame) {
            channel.Send();
            channel.Receive();
            // The mask leaves the other destinations out, so they may change without harm to this
            // test.
            EXPECT_EQ(channel.Descriptor().destMask[0] & (algo::DEST_RSCL0 | algo::DEST_RSCL1),
                      algo::DEST_RSCL0 | algo::DEST_RSCL1);
        }
    });
}

// With the large output off, the pyramid is made in the picture's job, so each frame has one job.
// The first has the second scaler's section, and the infrared one behind it, which makes no
// picture, must not have it.
TEST_F(AlgoFrames, AFrameWithoutAPictureHasNoPyramid) {
    std::vector<bool> has_pyramid;
    board.isp().on_start = [&](const chip::isp::Job& job) {
        constexpr std::size_t second_scaler = 27;
        has_pyramid.push_back(job.sections[second_scaler]);
    };
    with_channel([&](AlgoChannel& channel) {
        want_pyramid_and_large_output(channel);
        channel.algo.OutputStreamEnable(0, IMAGE_BE_OUTPUT_1, false, 0);
        channel.frameCount = 1;
        channel.Process();
        channel.algo.CameraProcessingConfig(0, CISP_CAM_PROCESSING_MODE_INFRARED);
        channel.Send();
        channel.Receive();
    });
    EXPECT_THAT(has_pyramid, ElementsAre(true, false));
}

// The slot's pace is 1 in 30, so its next regular turn is far off when the filter is switched on
// after two frames. The kernels must be written at once all the same, or the bands would be
// filtered with none.
TEST_F(AlgoFrames, NoiseBandsAreSetUpWithTheFirstFrameThatHasThem) {
    std::uint32_t kernels = 0;
    board.isp().on_start = [&](const chip::isp::Job& job) {
        // The values of all jobs are joined by OR, so a kernel written in any job remains visible
        // until the check.
        kernels |= std::uint32_t(get(job.bank, isp::multi_scale::band_noise::kernels.x));
    };
    with_channel([&](AlgoChannel& channel) {
        CPipelineDecimationService::instance->TableSelect(0, 30);
        CPipelineDecimationService::instance->AddOrModifyOneConfig(
            std::uint16_t(algo::Slot::band_noise), 1, 30);
        channel.Process();
        channel.Process();
        EXPECT_EQ(kernels, 0u);
        channel.algo.MBNREnable(0, eCIspNoiseReductionUseCase{0}, CISP_MBNR_MODE_MULTI_SCALE, true);
        channel.Process();
        EXPECT_NE(kernels, 0u);
    });
}

/// As far as so many results let it come.
void take_flash_still(AlgoChannel& channel, int results) {
    // With 0 results the still waits for white balance, with 1 for its tables, and with 2 for its
    // curve. The test of stops uses it to halt a still in each of these states.
    channel.Send(in_passes(MULTI_PASS_MODE_FLASH_CAPTURE), FRAME_KIND_STILL);
    // Send() has counted on already, so the still's own number is one less.
    const std::uint32_t frame = channel.frameCount - 1;
    if (results > 0)
        channel.Give(CALGOCONTROL_INPUT_AWB,
                     [frame](void* data) { static_cast<sAWBMetaData*>(data)->frameCount = frame; });
    // Without white balance no tone statistics may have been made; with it there is exactly one.
    // The boolean becomes the number 0 or 1.
    EXPECT_EQ(channel.Sent(CALGOCONTROL_OUTPUT_LTM).size(), std::size_t(results > 0));
    if (results < 2) return;
    channel.Give(CALGOCONTROL_INPUT_LTM, tables_for(frame));
    EXPECT_EQ(channel.Sent(CALGOCONTROL_OUTPUT_RGBHIST).size(), 1u);
}

/// The two count their frames by themselves.
TEST_F(AlgoFrames, AFlashGoesOnWithWhatEitherRearCameraHasMeasuredForTheLeader) {
    // Frame numbers of two cameras can't be compared, so the tag must decide. The flash has tag 9.
    // Lit for one frame it needs a measurement from tag 9 on, and tag 8 is refused; lit for three
    // it needs tag 7, and 6 is refused.
    with_pipeline([](Pipeline& pipeline) {
        for (const auto& [leads, lit] : {std::pair{0, 1}, {1, 1}, {0, 3}}) {
            const auto leader = std::make_unique<AlgoChannel>(pipeline, leads),
                       other = std::make_unique<AlgoChannel>(pipeline, 1 - leads);
            pipeline.algo.MSControlEnable(0b11);
            std::uint32_t tag = 8;
            const auto in_step = [&](sMetaData& meta) {
                meta.syncTag = {.tag = tag & 0xFFFFFF, .chInSync = 2, .msEnabled = 1};
                meta.masterCam = 0;
            };
            leader->Process(in_step);
            leader->Sent(CALGOCONTROL_OUTPUT_LTM);
            ++tag;
            // A number far from that of the other camera, whose results carry 50 and 7 below. The
            // first has the still's own number and the wrong moment, the second a foreign number
            // and the right moment.
            leader->frameCount = 50;
            leader->Send(
                [&](sMetaData& meta) {
                    in_passes(MULTI_PASS_MODE_FLASH_CAPTURE)(meta);
                    in_step(meta);
                    meta.flash.mainFlashFired = static_cast<std::uint16_t>(lit);
                },
                FRAME_KIND_STILL);
            const auto goes_on_with = [&](std::uint32_t frame, std::uint32_t moment) {
                other->Give(CALGOCONTROL_INPUT_AWB, [&](void* data) {
                    auto& awb = *static_cast<sAWBMetaData*>(data);
                    awb.bStatsSlave = awb.bGenerateReflowAWB = 1;
                    awb.frameCount = frame;
                    awb.syncTag = moment;
                });
                return leader->Sent(CALGOCONTROL_OUTPUT_LTM).size() == 1;
            };
            // One tag before the flash was first lit. The equal frame number must not make up for
            // that.
            EXPECT_FALSE(goes_on_with(50, tag - lit)) << leads;
            EXPECT_TRUE(goes_on_with(7, tag - lit + 1)) << leads;
        }
    });
}

// A still gives up waiting when results are more than 20 frames newer than itself. The picture
// processed for the host has a number about 1000 ahead, which says nothing about time and must not
// end the wait.
TEST_F(AlgoFrames, AFlashGoesOnWaitingWhateverNumberAHostsPictureHas) {
    with_channel([&](AlgoChannel& channel) {
        take_flash_still(channel, 0);
        channel.frameCount += 1000;
        channel.Process({}, FRAME_KIND_GENERAL_PROCESS);
        EXPECT_THAT(channel.Sent(CALGOCONTROL_OUTPUT_LTM), IsEmpty());
    });
}

// A still that waits for a result which has been switched off, before or while it is under way,
// would never leave. Each case switches off something else, and the still must come out with the
// results that are still made.
TEST_F(AlgoFrames, AFlashWaitsForNothingThatNobodyMakes) {
    const auto stop_tones = [](AlgoChannel& it) { it.algo.LTMTablesEnable(0, false); };
    const auto hold_tones = [](AlgoChannel& it) {
        it.algo.ManualControlEnable(0, CONTROL_TYPE_LTM, CONTROL_MODE_HOLD);
    };
    const auto own_curve = [](AlgoChannel& it) { it.algo.LTMRGBToneCurveEnable(0, true); };
    const auto stop_white_balance = [](AlgoChannel& it) { it.algo.SuspendAWB(0, true); };
    const auto measure_nothing = [](AlgoChannel& it) {
        for (std::uint16_t thumbnail = 0; thumbnail < HITH_MAX_THUMBNAIL_COUNT; ++thumbnail)
            it.algo.ThumbnailConfigSet(0, {thumbnail, false, 1, 2});
    };
    const auto nothing = [](AlgoChannel&) {};
    const struct {
        const char* name;
        // The first function runs before anything is sent, the second once the still is waiting in
        // the queue. The flag says whether tables are still to be given to it.
        std::function<void(AlgoChannel&)> before, during;
        bool tables = false;
    } cases[] = {{"no tones measured", measure_nothing, nothing},
                 {"tones held", hold_tones, nothing},
                 {"tones held meanwhile", nothing, hold_tones},
                 {"tones held until their curve is let go",
                  [&](AlgoChannel& it) {
                      hold_tones(it);
                      // Holding the tones holds their curve as well. Letting the curve go again
                      // makes new results necessary, so this case does get tables.
                      it.algo.ManualControlEnable(0, CONTROL_TYPE_LTM_GTC, CONTROL_MODE_AUTO);
                  },
                  nothing, true},
                 {"tones stopped, with their curve", own_curve, stop_tones},
                 {"tones stopped before, with their curve",
                  [&](AlgoChannel& it) { own_curve(it), stop_tones(it); }, nothing},
                 {"white balance stopped", nothing, stop_white_balance, true}};
    with_pipeline([&](Pipeline& pipeline) {
        for (const auto& it : cases) {
            const auto channel = std::make_unique<AlgoChannel>(pipeline, 0);
            it.before(*channel);
            // Its raw pixels are kept first, while the engine is busy.
            channel->HoldAnswers(true);
            // Frames 0 to 5 occupy the engine, which makes the still number 6. The results given
            // below carry that number.
            for (int frame = 0; frame < 6; ++frame)
                channel->Send();
            channel->Send(
                [](sMetaData& meta) {
                    sMultiPassProcessing passes = {};
                    passes.multiPassMode = MULTI_PASS_MODE_FLASH_CAPTURE;
                    passes.multiPassCapture = 1;
                    meta.tm.multiPass = passes.word();
                },
                FRAME_KIND_STILL);
            it.during(*channel);
            channel->HoldAnswers(false);
            channel->Give(CALGOCONTROL_INPUT_AWB,
                          [](void* data) { static_cast<sAWBMetaData*>(data)->frameCount = 6; });
            // Which result the still wants at a given moment differs between the cases. Tables and
            // curve are therefore offered twice, and an offer that nobody waits for does no harm.
            for (int pass = 0; pass < 2; ++pass) {
                channel->Sent(CALGOCONTROL_OUTPUT_RGBHIST);
                if (it.tables) channel->Give(CALGOCONTROL_INPUT_LTM, tables_for(6));
                channel->Give(
                    CALGOCONTROL_INPUT_TONE_CURVE, [](void*) {}, 6);
            }
            // The six previews come out as well, so the test looks for number 6 among them. The
            // name says which case failed.
            EXPECT_THAT(numbers_of(channel->Receive()), testing::Contains(6u)) << it.name;
        }
    });
}

// The still's noise bands need a buffer from a pool that the test has emptied. It has to wait
// without being dropped, and go on when the next preview brings the queue into motion.
TEST_F(AlgoFrames, AStillGoesOnOnceAPreviewHasGivenItsBuffersBack) {
    with_channel([&](AlgoChannel& channel) {
        channel.algo.MBNREnable(0, eCIspNoiseReductionUseCase{1}, CISP_MBNR_MODE_MULTI_SCALE, true);
        HeldBuffer bands = channel.Lent(VFLOWFISKE_BUFFER_POOL_SBS_HIGH).Take();
        channel.Send({}, FRAME_KIND_STILL);
        EXPECT_THAT(channel.Receive(), IsEmpty());
        bands.Release();
        channel.Send();
        // Preview and still take different ways, so their order isn't fixed and isn't checked.
        EXPECT_THAT(numbers_of(channel.Receive()), testing::UnorderedElementsAre(0, 1));
    });
}

// The noise filter is switched on for both uses, one for previews and one for stills. Each kind
// must then give its picture under its own number.
TEST_F(AlgoFrames, BothFlowsMayMakeFramesOfTwoJobs) {
    with_channel([&](AlgoChannel& channel) {
        for (const std::uint32_t use : {0, 1})
            channel.algo.MBNREnable(0, eCIspNoiseReductionUseCase{use}, CISP_MBNR_MODE_MULTI_SCALE,
                                    true);
        EXPECT_EQ(channel.Process().number(), 0u);
        EXPECT_EQ(channel.Process({}, FRAME_KIND_STILL).number(), 1u);
    });
}

// Each camera is the slave once. Its averaging runs first, and when the other one leads in a group
// of three, the flow must be told to stop it.
TEST_F(AlgoFrames, OfThreeCamerasOnlyTheMasterGoesOnAveragingFrames) {
    with_pipeline([&](Pipeline& pipeline) {
        const auto wide = std::make_unique<AlgoChannel>(pipeline, 0),
                   tele = std::make_unique<AlgoChannel>(pipeline, 1);
        const auto stops = [&](AlgoChannel& slave, AlgoChannel& master) {
            // The group is dissolved first, since the call before has left it on. Otherwise the
            // slave's own frame would already be judged as part of a group.
            pipeline.algo.MSControlEnable(0);
            pipeline.algo.TFEnable(slave.ch, true);
            slave.Process();
            pipeline.algo.MSControlEnable(0b111);
            pipeline.algo.SlaveCameraProcessingConfig(slave.ch, CISP_CAM_PROCESSING_MODE_INFRARED);
            // Emptied after the slave's frame, so that the commands counted below were caused by
            // the master's frame.
            pipeline.video.heard.clear();
            master.Process([](sMetaData& meta) {
                meta.masterCam = meta.masterCamPreview = 1;
                meta.syncTag = {.tag = 1, .chInSync = 2, .msEnabled = 1};
            });
            return std::ranges::count(pipeline.video.heard, flow_command::StopCTF.opcode) != 0;
        };
        EXPECT_TRUE(stops(*tele, *wide));
        EXPECT_TRUE(stops(*wide, *tele));
    });
}

// Each function brings the second camera into a state in which something is held: a still, a frame
// waiting for the host, passes waiting for results, steps held halfway, or a full engine. Then it
// is stopped, and the first camera must still get the frame it sent meanwhile.
TEST_F(AlgoFrames, AStopInAnyStateReturnsAllAndCostsTheOtherCameraNoFrame) {
    const std::function<void(AlgoChannel&)> states[] = {
        [](AlgoChannel&) {},
        [](AlgoChannel& it) { it.Send({}, FRAME_KIND_STILL); },
        [](AlgoChannel& it) {
            // Such a frame waits until the host calls ReProcessingGo(), which doesn't happen here.
            // The stop has to give it back.
            it.Send([](sMetaData& meta) { meta.format.path = STREAMING_MODE_REPROCESS; });
        },
        [](AlgoChannel& it) {
            it.Send(in_passes(MULTI_PASS_MODE_HDR_CAPTURE), FRAME_KIND_STILL);
            it.Send({}, FRAME_KIND_STILL);
        },
        [](AlgoChannel& it) { take_flash_still(it, 0); },
        [](AlgoChannel& it) { take_flash_still(it, 1); },
        [](AlgoChannel& it) { take_flash_still(it, 2); },
        [](AlgoChannel& it) { // between hue map and picture, and between picture and pyramid
            for (const std::uint32_t steps : {0, 1}) {
                want_pyramid_and_large_output(it);
                // The number given is the step after which the frame is held. With 0 it stops
                // before step 1, the picture, and with 1 before step 2, the pyramid, as the check
                // of stepId shows.
                it.algo.PropertyWrite(it.ch, 0x1415, steps);
                it.Send(with_hue_map);
                it.Receive();
                EXPECT_EQ(it.Descriptor().currMultiStepInfo.stepId, steps + 1);
                it.Stop();
                // The hold is taken off after the stop, so that the stop itself meets the frame
                // while it is held. The channel is started again because the caller stops it once
                // more.
                it.algo.PropertyWrite(it.ch, 0x1416, 0);
                it.Start();
            }
        },
        [](AlgoChannel& it) {
            it.HoldAnswers(true);
            // Of these eight frames six go out and two wait, so the stop meets both kinds, and a
            // still behind them.
            for (int frame = 0; frame < 8; ++frame)
                it.Send();
            it.Send({}, FRAME_KIND_STILL);
        }};
    with_pipeline([&](Pipeline& pipeline) {
        const auto steady = std::make_unique<AlgoChannel>(pipeline, 0),
                   other = std::make_unique<AlgoChannel>(pipeline, 1);
        // Later rounds enter each state with what earlier stops have left behind. The loop ends at
        // the first failure, as what follows would only repeat it.
        for (int round = algo_rounds(2); round > 0 && !HasFailure(); --round)
            for (const auto& enter : states) {
                enter(*other);
                steady->Send();
                other->Stop();
                // The answers are let go after the stop, so they come for frames of a stream that
                // has ended.
                other->HoldAnswers(false);
                other->Start();
                // One frame was sent in this round, and its number is one less than the count.
                EXPECT_THAT(numbers_of(steady->Receive()), ElementsAre(steady->frameCount - 1));
            }
        other->Process({}, FRAME_KIND_STILL);
        pipeline.algo.Info();
        EXPECT_THAT(said(), HasSubstr("stillInQ=0")) << "or the clock stays fast";
    });
}

// Seven frames make seven entries: the raw resize at 216, the depth engine at 640 for a preview
// and a still, then twice the main scaler at 640, an empty entry for the frame that is too small,
// and the main scaler again.
TEST_F(AlgoFrames, TheDepthEngineAndRawResizeGetSmallPicturesBesideTheOutputs) {
    constexpr int vision_output = 178, main_scaler_output = 158;
    using Written = std::array<std::uint32_t, 2>; // the channel, and its picture's width
    std::vector<Written> written;
    board.isp().on_start = [&](const chip::isp::Job& job) {
        // An entry is made for each job before the outputs are looked at, so a job that writes
        // neither picture stays visible as an empty one. The vision output is looked at last and
        // wins if both are written.
        written.push_back({});
        // An output counts if it is enabled and the section of its block is in the job. Enabled
        // alone could be left over from an earlier job.
        for (const std::uint32_t id : {main_scaler_output, vision_output})
            if (job.is_enabled(id) && job.sections[id == vision_output ? 29 : 26])
                written.back() = {id, chip::isp::plane_of(job.bank, id).right};
    };
    with_channel([&](AlgoChannel& channel) {
        channel.algo.PropertyWrite(0, 0x1410, 1);
        channel.Process();
        channel.algo.PropertyWrite(0, 0x1410, 0);
        channel.algo.PDEEnable(0, true, true);
        channel.Process();
        channel.Process({}, FRAME_KIND_STILL);
        channel.algo.OutputStreamEnable(0, IMAGE_BE_OUTPUT_0, false, 0);
        channel.algo.OutputStreamEnable(0, IMAGE_BE_OUTPUT_1, true, 0);
        channel.Process();
        // The colour block's picture alone.
        channel.algo.OutputStreamEnable(0, IMAGE_BE_OUTPUT_1, false, 0);
        channel.algo.ClrProcOutputEnable(0, true, 0);
        const auto whole = [](sMetaData& meta) { meta.zoom.windows.ycc[0] = AlgoChannel::whole; };
        channel.Process(whole);
        // Must be looked at before the small frame is sent, which is meant to cause a message.
        EXPECT_THAT(said(), Not(HasSubstr("ERR")));
        // A frame that is too small goes without it.
        channel.Process([](sMetaData& meta) {
            meta.zoom.rawDMASrcCropRect = meta.zoom.windows.ycc[0] = {0, 0, 640, 480};
        });
        EXPECT_THAT(said(), HasSubstr("is smaller than"));
        // The same frame as before the small one, to show that a frame without the picture doesn't
        // switch it off for those behind it.
        channel.Process(whole);
    });
    EXPECT_THAT(written, ElementsAre(Written{vision_output, 216}, Written{vision_output, 640},
                                     Written{vision_output, 640}, Written{main_scaler_output, 640},
                                     Written{main_scaler_output, 640}, Written{},
                                     Written{main_scaler_output, 640}));
}

// The frame's 1104 x 1312 pixels arrive as a quarter each way, 276 x 328, and become 216 x 256.
// Both directions use the ratio of the heights: 328 / 256 = 1.28125 is 0x14800 with 16 fraction
// bits, and its inverse is 0xC7CE. The widths' own ratio would be about 1.278.
TEST_F(AlgoFrames, TheInfraredCamerasRawFramesAreResizedInOneWay) {
    using namespace isp::vision;
    with_channel([&](AlgoChannel& channel) {
        channel.algo.PropertyWrite(0, 0x1410, 1);
        channel.algo.PropertyWrite(0, 0x1414, 1);
        channel.Send([](sMetaData& meta) {
            meta.zoom.rawDMASrcCropRect = meta.zoom.windows.outputCrop[0] = {0, 0, 1104, 1312};
        });
        channel.Receive(); // nothing: the test's raw buffers aren't as high
        // The values are read from the frame's own register data, as no picture comes out to be
        // judged. The field is a copy, so moving it to this pipe's resizer changes nothing for
        // others.
        const auto written = [&](isp::Field<> field) {
            field = field.in(pipe_bases[0] + resizer_stage);
            return field.of(channel.Descriptor().drivers->cfgDb.Word(field.offset));
        };
        EXPECT_THAT((std::array{written(resizer::source_size.x), written(resizer::source_size.y),
                                written(resizer::output_size.x), written(resizer::output_size.y),
                                written(resizer::step_x), written(resizer::inverse_step_y)}),
                    ElementsAre(276, 328, 216, 256, 0x14800, 0xC7CE));
    });
}

// The same channel and setting are used for both frames. The kind of projector alone chooses the
// source, 5 for an infrared frame and 4 for another.
TEST_F(AlgoFrames, ARawFrameIsResizedFromWhereItEnters) {
    with_pipeline([&](Pipeline& pipeline) {
        AlgoChannel channel(pipeline, 1);
        channel.algo.PropertyWrite(1, 0x1410, 1);
        for (const bool infrared : {false, true}) {
            channel.Process([&](sMetaData& meta) { meta.projector.kind = infrared; });
            const auto& select = channel.Descriptor().drivers->cfgDb.pipeSel;
            EXPECT_EQ(select[algo::SELECT_VISION], infrared ? 5 : 4);
        }
    });
}

// Four frames in each round. In the usual mode all have the second output, in the decimated mode
// every second one, and back in the usual mode again all: a skipped frame must not leave the
// output off.
TEST_F(AlgoFrames, ADecimatedSecondOutputSkipsFramesAndComesBack) {
    with_channel([&](AlgoChannel& channel) {
        CPipelineDecimationService::instance->TableSelect(0, 30);
        CPipelineDecimationService::instance->AddOrModifyOneConfig(
            std::uint16_t(algo::Slot::second_output), 1, 2);
        channel.algo.OutputStreamEnable(0, IMAGE_BE_OUTPUT_1, true, 0);
        const auto made_in = [&](std::uint32_t mode) {
            int made = 0;
            for (int frame = 0; frame < 4; ++frame) {
                const Output output = channel.Process([&](sMetaData& it) { it.out.mode = mode; });
                const bool has = bool(output.message.buffers[FLOW_FRAME_STREAM1]);
                // The host must be told what has really been made. A skipped output has the width
                // 0, not the size it would have had.
                EXPECT_EQ(output.host().section<sCIspMetaDataSharedInput>()->outputSize[1].width,
                          has ? 640 : 0);
                made += has;
            }
            return made;
        };
        EXPECT_EQ(made_in(OUTPUT_MODE_SCALERS), 4);
        // The count of this round isn't checked, because it depends on where in its period the
        // slot begins.
        made_in(OUTPUT_MODE_DECIMATED_AUX); // the slot finds its pace
        EXPECT_EQ(made_in(OUTPUT_MODE_DECIMATED_AUX), 2);
        EXPECT_EQ(made_in(OUTPUT_MODE_SCALERS), 4);
    });
}

// The table is for 30 frames a second, and the frames say 24, with 8 fraction bits. A pace
// adjusted to the rate would give another number; here 16 frames must give 8.
TEST_F(AlgoFrames, OdometryGetsEachSecondFrameWhateverTheirRate) {
    with_channel([&](AlgoChannel& channel) {
        CPipelineDecimationService::instance->TableSelect(0, 30);
        CPipelineDecimationService::instance->AddOrModifyOneConfig(
            std::uint16_t(algo::Slot::odometry), 1, 2);
        channel.algo.VIOEnable(0, true);
        int due = 0;
        for (int frame = 0; frame < 16; ++frame) {
            const sMetaData* meta = nullptr;
            channel.Process([&](sMetaData& it) {
                it.frameRate = 24 << 8;
                // The decision is written into the record after this function has run, so the
                // pointer is kept and the flag is read when the frame is done, before the next one
                // may use the record.
                meta = &it;
            });
            due += meta->out.vioEnable;
        }
        EXPECT_EQ(due, 8);
    });
}

// The slot's pace is every second frame. Four usual frames give two turns. The last two carry the
// word that focus may begin, and both must be measured: 2 + 2 = 4.
TEST_F(AlgoFrames, FocusHearsThatItMayBeginUnderAFlashThoughItIsNotItsTurn) {
    with_channel([&](AlgoChannel& channel) {
        CPipelineDecimationService::instance->TableSelect(0, 30);
        CPipelineDecimationService::instance->AddOrModifyOneConfig(std::uint16_t(algo::Slot::focus),
                                                                   1, 2);
        int due = 0;
        for (const bool mayBegin : {false, false, false, false, true, true}) {
            channel.Process([&](sMetaData& it) { it.af.flashFocusCanStart = mayBegin; });
            due += (channel.Descriptor().sideOutputs & algo::SIDE_AF) != 0;
        }
        EXPECT_EQ(due, 4);
    });
}

// The word that focus may begin is on one frame only. If that frame is dropped before it has been
// measured, the next one must repeat the word once, provided that the flash goes on. A frame from
// memory has already been measured and needs no repeat.
TEST_F(AlgoFrames, FocusHearsThatItMayBeginUnderAFlashThoughThatFrameIsDropped) {
    constexpr struct {
        eStreamingMode way;
        bool goesOn; ///< the flash
        int again;
    } losses[] = {
        {STREAMING_MODE_SIF_DMA, true, 1},
        {STREAMING_MODE_SIF_DMA, false, 0},
        {STREAMING_MODE_DMA, true, 0}, // its statistics have told focus
    };
    with_channel([&](AlgoChannel& channel) {
        const sMetaData* newest = nullptr;
        for (const auto& loss : losses) {
            const auto under_flash = [&](bool flash, bool mayBegin) {
                // The way is copied, as the function may outlive the reference to the table's row.
                // The pointer to the newest record is shared, so the test can read what was made
                // of the record.
                return [=, &newest, way = loss.way](sMetaData& it) {
                    it.format.path = way;
                    it.strobeActive = flash;
                    it.af.flashFocusCanStart = mayBegin;
                    newest = &it;
                };
            };
            channel.Process();
            std::vector<HeldBuffer> taken;
            // All buffers for pictures are taken, until Take() gives none. The next frame then
            // finds no place for its picture and is dropped.
            while (HeldBuffer buffer = channel.Lent(FLOWBASE_BUFFER_POOL_YUV0).Take())
                taken.push_back(std::move(buffer));
            channel.Send(under_flash(true, true));
            EXPECT_THAT(channel.Receive(), IsEmpty());
            taken.clear();
            std::vector<int> told;
            // The first of the three frames decides whether the flash goes on. The word may appear
            // in that frame alone: 1, 0, 0 or 0, 0, 0.
            for (const bool flash : {loss.goesOn, true, true}) {
                channel.Process(under_flash(flash, false));
                told.push_back(newest->af.flashFocusCanStart);
            }
            EXPECT_THAT(told, ElementsAre(loss.again, 0, 0)) << &loss - losses;
        }
    });
}

// The average takes three frames. Frame 1 belongs to a bracket, so counting begins with frame 2
// and is complete at 4. The still before frame 6 starts it anew: 6 and 7 are the first two, and
// the frame behind the loop is the third.
TEST_F(AlgoFrames, TheHostIsToldWhenEnoughFramesAreAveraged) {
    with_channel([&](AlgoChannel& channel) {
        channel.algo.TFEnable(0, true);
        channel.algo.TFTNRAverageFrameCountSet(0, 3);
        channel.algo.TFTNRAverageEnable(0, true, {});
        std::vector<int> marks;
        for (int frame = 0; frame < 8; ++frame) {
            // After a bracket's frame and after a still the average begins anew.
            if (frame == 6) channel.Process({}, FRAME_KIND_STILL);
            const Output output = channel.Process([&](sMetaData& meta) {
                meta.ae.bracketMode = meta.ae.bracketingCapture = frame == 1;
            });
            marks.push_back(output.host().section<sCIspMetaDataSharedRGBProc>()->tnrAverageDone);
        }
        EXPECT_THAT(marks, ElementsAre(0, 0, 0, 0, 1, 1, 0, 0));

        const auto mark = [&](const AlgoChannel::Edit& edit = {}) {
            const Output output = channel.Process(edit);
            return output.host().section<sCIspMetaDataSharedRGBProc>()->tnrAverageDone;
        };
        EXPECT_EQ(mark(), 1);
        std::vector<HeldBuffer> taken;
        while (HeldBuffer buffer = channel.Lent(FLOWBASE_BUFFER_POOL_YUV0).Take())
            taken.push_back(std::move(buffer));
        // This frame is dropped for want of a buffer. The average was complete just before, so the
        // 0 that follows shows that it has begun again.
        channel.Send();
        EXPECT_THAT(channel.Receive(), IsEmpty());
        taken.clear();
        EXPECT_EQ(mark(), 0) << "the filter has lost its reference with the dropped frame";

        const std::uint32_t still = channel.frameCount;
        channel.Send(in_passes(MULTI_PASS_MODE_HDR_CAPTURE), FRAME_KIND_STILL);
        // The first and second frame after the still's first pass. The next would be the third and
        // complete the average, if the last pass of the still didn't break it once more.
        for (int between = 0; between < 2; ++between)
            EXPECT_EQ(mark(), 0);
        channel.Give(CALGOCONTROL_INPUT_LTM, tables_for(still));
        EXPECT_THAT(numbers_of(channel.Receive()), ElementsAre(still));
        EXPECT_EQ(mark(), 0) << "and with a photograph's last pass";

        // The second frame after that last pass, and the one behind it the third. The hue map adds
        // a job to each but must not count as a break.
        EXPECT_EQ(mark(with_hue_map), 0);
        EXPECT_EQ(mark(with_hue_map), 1);
        const auto smaller = [](sMetaData& meta) {
            with_hue_map(meta);
            meta.zoom.rawDMASrcCropRect = meta.zoom.windows.outputCrop[0] = {0, 0, 576, 432};
        };
        // The reference has another size and can't be used, so the count starts again and the
        // filter is bypassed for this frame.
        EXPECT_EQ(mark(smaller), 0) << "and with another size, of which the hue map is made first";
        EXPECT_TRUE(channel.Descriptor().drivers->hNoiDrv.IsCTFBypass());
    });
}

// The difference of the tags decides: 30 - 20 = 10 still waits, 30 - 19 = 11 leaves. Tags have 24
// bits and wrap, so 0xFFFFF0 is 21 behind 5 and leaves, while 7 is ahead of 5 and stays.
TEST_F(AlgoFrames, AStillThatWaitsForItsPartnerLeavesOnceItIsMoreThanTenTagsBehind) {
    const struct {
        std::uint32_t waiting, newest;
        bool leaves;
    } cases[] = {
        {20, 30, false}, {19, 30, true}, {0, 5, false}, {7, 5, false}, {0xFFFFF0, 5, true}};
    with_pipeline([&](Pipeline& pipeline) {
        const auto wide = std::make_unique<AlgoChannel>(pipeline, 0),
                   tele = std::make_unique<AlgoChannel>(pipeline, 1);
        const auto tagged = [](std::uint32_t tag) {
            return [=](sMetaData& meta) {
                meta.syncTag = {.tag = tag & 0xFFFFFF, .chInSync = 2, .msEnabled = 0};
            };
        };
        for (const auto& it : cases) {
            wide->Process(tagged(it.newest), FRAME_KIND_STILL);
            // The stop clears away a still that the case before has left waiting. Without it that
            // one could leave now and be taken for this case's.
            tele->Stop();
            tele->algo.PDEEnable(1, true, false); // frames leave in the order of their tags
            tele->Start();
            // Cleared after the other camera's still has left, so that whatever appears from here
            // on comes from this camera.
            pipeline.still.frames.clear();
            tele->Send(tagged(it.waiting), FRAME_KIND_STILL);
            tele->Receive();
            EXPECT_THAT(pipeline.still.frames, IsEmpty());
            tele->Send(tagged(it.newest), FRAME_KIND_STILL);
            tele->Receive();
            EXPECT_EQ(!pipeline.still.frames.empty(), it.leaves) << it.waiting;
        }
    });
}

// The number of a still tells its tag and its camera: 31 is tag 3 of the second one. Tags 1 and 3
// have lost a partner. The single ones must leave in time, and the pairs behind them must still
// leave together.
TEST_F(AlgoFrames, PairedStillsGoOnInStepWhicheverIsLost) {
    with_pipeline([&](Pipeline& pipeline) {
        const auto wide = std::make_unique<AlgoChannel>(pipeline, 0),
                   tele = std::make_unique<AlgoChannel>(pipeline, 1),
                   front = std::make_unique<AlgoChannel>(pipeline, 2);
        pipeline.algo.MSControlEnable(0b11);
        const auto send = [&](AlgoChannel& camera, std::uint32_t tag, eFrameKind kind) {
            // The count is set for each frame, so the number is made of tag and camera and doesn't
            // depend on how many were sent before.
            camera.frameCount = 10 * tag + std::uint32_t(camera.ch);
            camera.Send(
                [&](sMetaData& meta) {
                    meta.masterCam = meta.masterCamPreview = camera.ch == 0;
                    meta.syncTag = {.tag = tag & 0xFFFFFF, .chInSync = 2, .msEnabled = 1};
                },
                kind);
            camera.Receive();
        };
        std::uint32_t preview = 100;
        // Previews keep the stream moving, with tags from 101 on. A still without a partner can be
        // given up when newer frames come.
        const auto previews = [&] {
            ++preview;
            for (AlgoChannel* const camera : {wide.get(), tele.get()})
                send(*camera, preview, FRAME_KIND_PREVIEW);
        };
        // 10 times the tag, and 1 for the slave's.
        for (const std::uint32_t still : {10, 20, 21, 31, 40, 41, 50, 51}) {
            send(still % 10 == 0 ? *wide : *tele, still / 10, FRAME_KIND_STILL);
            previews();
        }
        EXPECT_THAT(pipeline.still.frames, ElementsAre(10, 20, 21, 40, 31, 41, 50, 51));
        send(*wide, 6, FRAME_KIND_STILL);
        // A third camera stops while still 60 waits for its partner. The wait must survive that,
        // so that 61 can still follow.
        front->Stop();
        send(*tele, 6, FRAME_KIND_STILL);
        EXPECT_EQ(pipeline.still.frames.back(), 61u) << "another camera's stop is none of theirs";
        send(*wide, 7, FRAME_KIND_STILL);
        send(*wide, 8, FRAME_KIND_STILL);
        previews();
        // Neither 70 nor 80 gets a partner. The newer frames let 70 go, and 80 stays behind.
        EXPECT_EQ(pipeline.still.frames.back(), 70u);
        // Nothing is sent during this time, so a clock and not a frame must let the last still go,
        // in less than 1.2 seconds.
        pellum::port::sleep(1200);
        EXPECT_EQ(pipeline.still.frames.back(), 80u) << "though no frame has come since";
    });
}

// The second camera has metered 11 and isn't stable, yet the host must read the first one's
// values, 77 and stable. White balance is measured for the master alone, exposure for the slave
// too.
TEST_F(AlgoFrames, ASlavesBlockHasWhatItsMasterHasMeteredAndAbsentChannelsAreOff) {
    with_pipeline([&](Pipeline& pipeline) {
        const auto master = std::make_unique<AlgoChannel>(pipeline, 0),
                   slave = std::make_unique<AlgoChannel>(pipeline, 1);
        pipeline.algo.MSControlEnable(0b11);
        const auto metering = [](bool leads, std::uint32_t brightness) {
            return [=](sMetaData& meta) {
                meta.masterCam = meta.masterCamPreview = meta.ae.isStable = leads;
                meta.syncTag = {.tag = 1, .chInSync = 2, .msEnabled = 1};
                meta.ae.sceneBrightness = brightness;
            };
        };
        master->Send(metering(true, 77));
        const Output output = slave->Process(metering(false, 11));
        master->Give(CALGOCONTROL_INPUT_LTM, tables_for(0));
        master->Send(metering(true, 77));
        // The numbers of the two are set far apart. The tables are of the master's frame 0 and its
        // newest frame is 1, so the distance is 1. Counted by the slave's own number it would be
        // 40.
        slave->frameCount = 40;
        const Output later = slave->Process(metering(false, 11));
        EXPECT_EQ(later.host().section<sCIspMetaDataSharedRGBProc>()->ltmFrameDistance, 1u)
            << "its tones are its master's";
        EXPECT_TRUE(master->Descriptor().sideOutputs & algo::SIDE_AWB);
        EXPECT_EQ(slave->Descriptor().sideOutputs & (algo::SIDE_AE | algo::SIDE_AWB),
                  algo::SIDE_AE);
        const auto& told = *output.host().section<sCIspMetaDataSharedAE>();
        EXPECT_THAT((std::array{told.aeStable, told.sceneBrightness}), ElementsAre(1, 77));
    });
}

// The other camera isn't there, so the frames wait for a partner that won't come. Five wait; the
// sixth lets the oldest go, well before the 16 places of the queue are used up.
TEST_F(AlgoFrames, AFrameThatWaitsForAnotherGoesOnBeforeItsQueueFills) {
    constexpr std::size_t together = 6;
    const auto of_slave = [](sMetaData& meta) {
        meta.masterCam = meta.masterCamPreview = 0;
        meta.syncTag = {.tag = 9, .chInSync = 2, .msEnabled = 1};
    };
    with_pipeline([&](Pipeline& pipeline) {
        const auto slave = std::make_unique<AlgoChannel>(pipeline, 1);
        pipeline.algo.MSControlEnable(0b11);
        slave->Start();
        slave->Send(of_slave); // the group's last turn was this camera's
        slave->Receive();
        slave->Process();
        // Counting from 1 gives five frames, one less than the number at which the waiting ends.
        for (std::size_t frame = 1; frame < together; ++frame)
            slave->Send(of_slave);
        EXPECT_THAT(slave->Receive(), IsEmpty());
        slave->Send(of_slave);
        EXPECT_EQ(slave->Receive().size(), 1u);
    });
}

// The first camera sends before the second in each pair, with the same tag. The second one leads,
// and its frame, 100 and on, must leave before the one that has waited for it.
TEST_F(AlgoFrames, OfTwoFramesWithOneTagTheLaterLeavesFirst) {
    with_pipeline([&](Pipeline& pipeline) {
        const std::unique_ptr<AlgoChannel> cameras[] = {std::make_unique<AlgoChannel>(pipeline, 0),
                                                        std::make_unique<AlgoChannel>(pipeline, 1)};
        pipeline.algo.MSControlEnable(0b11);
        cameras[1]->frameCount = 100;
        for (const auto& camera : cameras)
            camera->algo.PDEEnable(camera->ch, true, false);
        for (std::uint32_t tag = 1; tag <= 3; ++tag)
            for (const auto& camera : cameras) {
                camera->Send([&](sMetaData& meta) {
                    meta.masterCam = meta.masterCamPreview = camera->ch == 1;
                    meta.syncTag = {.tag = tag & 0xFFFFFF, .chInSync = 2, .msEnabled = 1};
                });
                camera->Receive();
            }
        EXPECT_THAT(pipeline.video.frames, ElementsAre(100, 0, 101, 1, 102, 2));
    });
}

// The second camera's frame waits for a partner when the first camera stops. It must then leave,
// and the three single ones with it: 4 in each round. After two rounds that camera has counted
// from 100 to 108, where the pairs of the next stream begin.
TEST_F(AlgoFrames, APairsOrderEndsWithOneStreamAndBeginsAnewWithTheNext) {
    with_pipeline([&](Pipeline& pipeline) {
        const std::unique_ptr<AlgoChannel> cameras[] = {std::make_unique<AlgoChannel>(pipeline, 0),
                                                        std::make_unique<AlgoChannel>(pipeline, 1)};
        AlgoChannel &wide = *cameras[0], &tele = *cameras[1];
        pipeline.algo.MSControlEnable(0b11);
        tele.frameCount = 100;
        const auto send = [&](AlgoChannel& camera, std::uint32_t tag, bool paired = true) {
            camera.Send([&](sMetaData& meta) {
                meta.masterCam = meta.masterCamPreview = !paired || camera.ch == 1;
                // An unpaired frame says that one camera is in step, and its camera leads. Such
                // frames have nobody to wait for.
                meta.syncTag = {
                    .tag = tag & 0xFFFFFF, .chInSync = paired ? 2u : 1u, .msEnabled = 1};
            });
            camera.Receive();
        };
        std::uint32_t tag = 0;
        for (const bool wideHasDepth : {false, true}) {
            wide.algo.PDEEnable(0, wideHasDepth, false);
            tele.algo.PDEEnable(1, true, false);
            pipeline.video.frames.clear();
            send(tele, ++tag);
            EXPECT_THAT(pipeline.video.frames, IsEmpty());
            wide.Stop();
            for (int frame = 0; frame < 3; ++frame)
                send(tele, ++tag, false);
            EXPECT_EQ(pipeline.video.frames.size(), 4u) << wideHasDepth;

            // Depth is switched on again before the start, so that the next stream begins with an
            // order of two whatever the round has tried.
            wide.algo.PDEEnable(0, true, false);
            wide.Start();
        }
        pipeline.video.frames.clear();
        // Both get the same tag, as it is raised in the first call only. The first camera sends
        // first and has to wait.
        for (int pair = 0; pair < 2; ++pair)
            send(wide, ++tag), send(tele, tag);
        EXPECT_THAT(pipeline.video.frames, ElementsAre(108, 0, 109, 1));
    });
}

// Both flows, for previews and for stills, hand pairs on to depth. A stop must not leave this off,
// so the whole is done twice, and the state is read from what each flow says of itself.
TEST_F(AlgoFrames, TheFlowsGiveDepthItsPairsAgainAfterAStop) {
    with_pipeline([&](Pipeline& pipeline) {
        const std::unique_ptr<AlgoChannel> cameras[] = {std::make_unique<AlgoChannel>(pipeline, 0),
                                                        std::make_unique<AlgoChannel>(pipeline, 1)};
        for (const char* const stream : {"first stream", "second stream"}) {
            for (const auto& camera : cameras)
                camera->algo.PDEEnable(camera->ch, true, true);
            for (const eFrameKind kind : {FRAME_KIND_PREVIEW, FRAME_KIND_STILL})
                for (const auto& camera : cameras) {
                    camera->Send({}, kind);
                    camera->Receive();
                }
            for (CObject* const flow : {&pipeline.video, &pipeline.still})
                EXPECT_THAT(info_of(*flow), HasSubstr("SyncOutEnabled=1")) << stream;
            for (const auto& camera : cameras)
                camera->Stop();
            for (const auto& camera : cameras)
                camera->Start();
        }
    });
}

// Each bit says whether the camera of that number has depth. The settings change without a stop,
// so each must also cope with what the one before has left waiting.
TEST_F(AlgoFrames, APairGoesOnWhicheverOfItHasDepth) {
    with_pipeline([&](Pipeline& pipeline) {
        const std::unique_ptr<AlgoChannel> cameras[] = {std::make_unique<AlgoChannel>(pipeline, 0),
                                                        std::make_unique<AlgoChannel>(pipeline, 1)};
        pipeline.algo.MSControlEnable(0b11);
        std::uint32_t tag = 0;
        for (const int period : {1, 3}) // the wide camera may leave frames out
            for (const unsigned with_depth : {0b11, 0b10, 0b01, 0b11, 0b00}) {
                std::size_t sent = 0;
                pipeline.video.frames.clear();
                for (int frame = 0; frame < 3 * period; ++frame) {
                    ++tag;
                    const bool paired = frame % period == 0;
                    for (const std::size_t ch : {1, 0}) {
                        // Set right before the camera's first frame with this setting, so the two
                        // cameras don't change at the same moment.
                        if (frame == 0)
                            cameras[ch]->algo.PDEEnable(ch, with_depth >> ch & 1, false);
                        // With a period of 3 the first camera sends every third frame only. In
                        // between the second one is alone and says so in its tag.
                        if (ch == 0 && !paired) continue;
                        cameras[ch]->Send([&](sMetaData& meta) {
                            meta.masterCam = meta.masterCamPreview = ch == 1;
                            meta.syncTag = {.tag = tag & 0xFFFFFF,
                                            .chInSync = paired ? 2u : 1u,
                                            .msEnabled = 1};
                        });
                        cameras[ch]->Receive();
                        ++sent;
                    }
                }
                // The last of a camera that has depth alone may wait for the next pair.
                EXPECT_GE(pipeline.video.frames.size() + 1, sent) << period << " " << with_depth;
            }
    });
}

// The frame carries gains of 8000, and the projector marks it as infrared. The host must read
// neutral gains, 4096, and a matrix that changes nothing, whichever mode the camera is in. The
// mode decides only whether there is a picture.
TEST_F(AlgoFrames, AnInfraredFrameGetsNoWhiteBalance) {
    with_channel([&](AlgoChannel& channel) {
        for (const auto mode :
             {CISP_CAM_PROCESSING_MODE_INFRARED, CISP_CAM_PROCESSING_MODE_COLOR}) {
            channel.algo.CameraProcessingConfig(0, mode);
            const Output output = channel.Process([](sMetaData& meta) {
                meta.projector.kind = 1;
                meta.wbGains[0] = meta.awb.gains[0] = 8000;
            });
            EXPECT_EQ(bool(output.message.buffers[FLOW_FRAME_STREAM0]),
                      mode == CISP_CAM_PROCESSING_MODE_COLOR);
            const auto& told = *output.host().section<sCIspMetaDataSharedRawProc>();
            EXPECT_THAT(told.wbGains, ElementsAre(4096, 4096, 4096));
            EXPECT_THAT(told.ccm, ElementsAre(4096, 0, 0, 0, 4096, 0, 0, 0, 4096));
        }
    });
}

// The wish is switched on and off again, so the last round shows that the raw frames aren't
// written any longer than they are wanted.
TEST_F(AlgoFrames, ARecognitionsRawFramesAreWrittenWhenTheHostAsksForThem) {
    with_channel([&](AlgoChannel& channel) {
        for (const bool wanted : {false, true, false}) {
            channel.algo.RawPDPEnable(0, wanted);
            channel.Send([](sMetaData& meta) {
                meta.projector.kind = 1;
                meta.ae.irMarker = KVZ_FLOW_AUTHENTICATION;
            });
            channel.Receive();
            EXPECT_EQ((channel.Descriptor().destMask[0] & algo::DEST_RSCL1) != 0, wanted);
        }
    });
}

// Four frames come out but only three jobs are listed. The replayed preview's job has no colour
// block, and the still taken during replay runs no job here, though it asks for the passes of a
// flash.
TEST_F(AlgoFrames, FinishedPicturesAreReplayedThroughTheScalerAlone) {
    std::vector<bool> from_raw;
    board.isp().on_start = [&](const chip::isp::Job& job) {
        constexpr std::size_t colour_block = 25;
        from_raw.push_back(job.sections[colour_block]);
    };
    with_channel([&](AlgoChannel& channel) {
        for (const bool replay : {false, true, false}) {
            channel.algo.YUVReplayEnable(0, replay);
            EXPECT_TRUE(channel.Process().message.buffers[FLOW_FRAME_STREAM0]);
            if (!replay) continue;
            channel.Send(in_passes(MULTI_PASS_MODE_FLASH_CAPTURE), FRAME_KIND_STILL);
            EXPECT_EQ(channel.Receive().size(), 1u);
        }
    });
    EXPECT_THAT(from_raw, ElementsAre(true, false, true));
}

// The pyramid's first level must be half the picture each way. The size that the scaler makes must
// be the size of the memory it writes, and the second output's chroma, which goes through the same
// scaler, must not be enabled.
TEST_F(AlgoFrames, AReplayedPicturesPyramidShowsAllOfItWhicheverOutputsAreOn) {
    std::array<std::uint32_t, 2> made = {}, kept = {};
    bool overwritten = false;
    board.isp().on_start = [&](const chip::isp::Job& job) {
        constexpr int first_level = 166, second_outputs_chroma = 167;
        const chip::isp::Plane level = chip::isp::plane_of(job.bank, first_level);
        const isp::Pair size = isp::back_end_scaler::scalers[1].output_size;
        made = {get(job.bank, size.x), get(job.bank, size.y)};
        kept = {level.width, level.height};
        overwritten = chip::isp::is_enabled(job.bank, second_outputs_chroma);
    };
    with_channel([&](AlgoChannel& channel) {
        constexpr std::uint16_t width = AlgoChannel::previewWidth,
                                height = AlgoChannel::previewHeight;
        TestPool pool(1, 2, Output::stride * height, Output::stride);
        const HeldBuffer picture = pool.Take();
        channel.algo.OutputSizeSet(0, width, height, 0, height, IMAGE_BE_OUTPUT_1);
        channel.algo.OutputStreamEnable(0, IMAGE_BE_OUTPUT_1, true, 0);
        channel.algo.AuxSclPyrConfig(0, true, false, 3);
        channel.algo.YUVReplayEnable(0, true);
        // The channel keeps a bare pointer to the picture. It is set back to null before picture
        // and pool end with this block.
        channel.output = picture.get();
        // The first output on in colour, on in grey, and off. The grey one has no chroma, and with
        // the output off nothing but the second is asked for; the pyramid must come out the same
        // in all three.
        for (const auto& [first, format] : {std::pair{true, BES_PROC_OUTPUT_YCC420},
                                            {true, BES_PROC_OUTPUT_Y},
                                            {false, BES_PROC_OUTPUT_YCC420}}) {
            channel.algo.OutputFormatSet(0, format, BES_PROC_OUTPUT_UNPACKED, IMAGE_BE_OUTPUT_0,
                                         false);
            channel.algo.OutputStreamEnable(0, IMAGE_BE_OUTPUT_0, first, 0);
            channel.Send([](sMetaData& meta) { meta.format.path = STREAMING_MODE_REPROCESS; });
            channel.Receive();
            // The frame has waited for this call. Until then nothing of it has left.
            channel.algo.ReProcessingGo(0);
            EXPECT_THAT(channel.Receive(), testing::SizeIs(1));
            EXPECT_THAT(kept, ElementsAre(width / 2, height / 2)) << first;
            EXPECT_EQ(made, kept) << first;
            EXPECT_FALSE(overwritten) << first;
        }
        channel.output = nullptr;
    });
}

// The frame has been accepted before the output gets its new size. Both the scaler and the memory
// must follow the new size; if one kept the old, the picture would be cut off or written with the
// wrong shape.
TEST_F(AlgoFrames, AnOutputThatIsSetWhileTheHostsFrameWaitsIsWhole) {
    using Size = std::array<std::uint32_t, 2>;
    Size made[2], kept[2];
    board.isp().on_start = [&](const chip::isp::Job& job) {
        constexpr std::uint32_t first_planes[] = {158, 166};
        for (std::size_t i = 0; i < std::size(made); ++i) {
            // Scaler and first plane are looked up by the same index, so that made[i] and kept[i]
            // speak of the same output.
            const isp::Pair size = isp::back_end_scaler::scalers[i].output_size;
            const chip::isp::Plane plane = chip::isp::plane_of(job.bank, first_planes[i]);
            made[i] = {get(job.bank, size.x), get(job.bank, size.y)};
            kept[i] = {plane.width, plane.height};
        }
    };
    with_channel([&](AlgoChannel& channel) {
        constexpr std::uint16_t width = AlgoChannel::previewWidth / 2,
                                height = AlgoChannel::previewHeight / 2;
        for (const eBackEndOutput output : {IMAGE_BE_OUTPUT_0, IMAGE_BE_OUTPUT_1}) {
            channel.Send([](sMetaData& meta) { meta.format.path = STREAMING_MODE_REPROCESS; });
            channel.Receive();
            channel.algo.OutputSizeSet(0, width, height, 0, height, output);
            channel.algo.OutputStreamEnable(0, output, true, 0);
            channel.algo.ReProcessingGo(0);
            EXPECT_THAT(channel.Receive(), testing::SizeIs(1));
            EXPECT_THAT(made[output], ElementsAre(width, height)) << output;
            EXPECT_EQ(kept[output], made[output]) << output;
        }
    });
}

// The list of defects is of use only together with the frame it was found in. Number and gain are
// set to unusual values, 7 and 1024, so that defaults can't pass for them.
TEST_F(AlgoFrames, TheDefectFilterIsToldOfTheFrameThatItsListIsFrom) {
    with_channel([&](AlgoChannel& channel) {
        channel.frameCount = 7;
        channel.Process([](sMetaData& meta) { meta.ae.gainAnalog = 1024; });
        const Message message = channel.Sent(CALGOCONTROL_OUTPUT_DPC_STAT).at(0);
        const auto& found = *message.buffers[0].as<sRawProcDPCStats>();
        EXPECT_EQ(found.frameCount, 7);
        EXPECT_EQ(found.frame.gainAnalog, 1024);
    });
}

// While frame 1 waits for its answer, the tiles are set twice as wide. The record must still say 8
// x 4 tiles, as the frame was measured with a distance of 144; 288 would give half as many across.
TEST_F(AlgoFrames, StatisticsFromMemoryReachExposureWithTheHeaderOfTheirOwnFrame) {
    with_channel([&](AlgoChannel& channel) {
        CAlgoControlFEStat statistics("Stat", nullptr, 255, 1, 0);
        statistics.InitHandle(&channel.algo, nullptr, nullptr, 0, 1);
        statistics.InputSizeConfig(channel.width, channel.height);
        statistics.ComponentRegionSet(FESTAT_TILES, channel.whole, true);
        statistics.TileIntervalSet(144, 216, true);
        statistics.PixelFilterConfig(every_pixel);
        statistics.TilePixelFilterSel({}, true);
        statistics.ComponentEnable(FESTAT_BLC, true, true);
        statistics.ComponentEnable(FESTAT_IBLC, true, true);
        statistics.ComponentRegionSet(FESTAT_BLC, channel.whole, true);
        statistics.ComponentRegionSet(FESTAT_IBLC, channel.whole, true);
        // All four colours get the same black level and limits, so the tiles can be compared with
        // plain green values below.
        for (const eColorChannel c :
             {COLOR_CHANNEL_GR, COLOR_CHANNEL_R, COLOR_CHANNEL_B, COLOR_CHANNEL_GB})
            statistics.BLCConfig(c, 4096, channel.black, 0, 0, 65535, 1023, 10);
        sCFEStatConfig config = {};
        ASSERT_EQ(statistics.ConfigGet(&config), 0);
        channel.algo.StatEnable(0, 1, true);
        channel.Process();
        channel.HoldAnswers(true);
        channel.Process();
        // Changed between the start of the job and its answer. A header filled from the newest
        // settings would describe another grid than the data behind it have.
        statistics.TileIntervalSet(288, 216, true);
        channel.HoldAnswers(false);

        const Message message = channel.Sent(CALGOCONTROL_OUTPUT_AE).at(0);
        const auto& record = *message.buffers[0].as<_FE_3A_Stats_Fiske>();
        EXPECT_EQ(message.frame.frameCount, 1u);
        EXPECT_EQ(record.numTilesX, 8);
        EXPECT_EQ(record.numTilesY, 4);
        // The memory was planned from config.size, so the record must not be larger.
        EXPECT_LE(record.statBufferSizeTotal, config.size);
        const auto* const tiles = record.At<_TILE_Stat_Elem>(record.tiles.offset);
        // The green values are those above black, with 959 as the brightest, and are brought to
        // 255: 480 becomes 480 * 255 / 959, about 127.6. The index is raised when the tile is
        // read, so a failure shows one more than the tile's index.
        for (std::size_t i = 0; const double green : {0, 60, 180, 480, 959, 40, 400, 40}) {
            const _TILE_Stat_Elem& tile = tiles[i++];
            EXPECT_NEAR(double(tile.green[0]) / tile.count[0], green * 255 / 959, 1.5) << i;
        }
    });
}

/// Also if it has had no room for the first frame with it.
TEST_F(AlgoFrames, WhiteBalanceHearsOnceThatAnotherCameraLeads) {
    // Each change of the lead must be told once. In the fifth round the lead goes away and comes
    // back before the messages are read; the second of these frames finds no room, and its change
    // is told with the sixth round's frame instead.
    with_channel([&](AlgoChannel& channel) {
        CAlgoControlFEStat statistics("Stat", nullptr, 255, 1, 0);
        statistics.InitHandle(&channel.algo, nullptr, nullptr, 0, 1);
        channel.algo.StatEnable(0, 1, true);
        channel.algo.MSControlEnable(0b1);
        channel.frameCount = 1; // the first one's are left out
        const auto process = [&](bool leads) {
            channel.Process([leads](sMetaData& meta) { meta.masterCamPreview = leads; });
            // Exposure's messages are taken away each time, so that its queue has room and only
            // the one of white balance can run full.
            channel.Sent(CALGOCONTROL_OUTPUT_AE);
        };
        std::vector<int> changes;
        for (const bool leads : {true, false, true, true, false, true, true}) {
            process(leads);
            // Four rounds are done, so this is the fifth. Its message stays unread while another
            // frame follows.
            if (changes.size() == 4) process(true);
            const Message next = channel.Sent(CALGOCONTROL_OUTPUT_AWB).at(0);
            changes.push_back(next.buffers[1].as<sMetaData>()->proc.masterSwitched);
        }
        // The lead is true, false, true, true, false, true, true. The first round changes nothing,
        // the second and third do, the fourth doesn't. The sixth has the same lead as the extra
        // frame before it and still reports a change, because that frame could not.
        EXPECT_THAT(changes, ElementsAre(0, 1, 1, 0, 1, 1, 0));
    });
}

// The third buffer of the message is the host's block. It comes along when each frame is measured
// and must be absent, not merely empty, once that is switched off.
TEST_F(AlgoFrames, WhiteBalanceGetsTheHostsBlockWhereEveryFrameIsMeasured) {
    with_channel([&](AlgoChannel& channel) {
        CAlgoControlFEStat statistics("Stat", nullptr, 255, 1, 0);
        statistics.InitHandle(&channel.algo, nullptr, nullptr, 0, 1);
        channel.algo.StatEnable(0, 1, true);
        channel.frameCount = 1; // the first one's are left out
        for (const std::uint8_t everyFrame : {1, 0}) {
            statistics.OutputStatsConfig({{everyFrame}}, true);
            channel.Process();
            const Message message = channel.Sent(CALGOCONTROL_OUTPUT_AWB).at(0);
            EXPECT_EQ(bool(message.buffers[2]), everyFrame != 0);
        }
    });
}

} // namespace
} // namespace camera::test
