/*
 * Checks which frames the time machine sends out, as what kind and with which buffers and
 * settings, and which ones stay in its history. Nearly all tests run inside streaming(): they post
 * frames or order snapshots, then look at the output through sent() or stills() and at the history
 * through range(). As sent() and stills() empty the pipe, what an earlier step has put there must
 * be drained before the step under test. The two HostBlocks tests need no filter and work on plain
 * byte vectors. Frame numbers start at 1 in each test, because GoogleTest builds a new fixture for
 * each.
 */
#include "camera/filters/TimeMachine/general_request.h"
#include "camera/filters/TimeMachine/host_blocks.h"
#include "camera/filters/TimeMachine/test/history_rig.h"
#include "camera/records/host/sections_3a.h"
#include "pellum/objects/CFSM.h"

#include <random>

namespace camera::test {
namespace {

// Without a depth the filter holds nothing, so once sent() has released a preview all 40 images
// are back. With a depth of 2 and old frames attached, the third frame must carry the first one's
// image in slot 5.
TEST_F(TimeMachine, PreviewsPassInAlternateBanksAndAreHeldOnlyByAHistory) {
    streaming([&] {
        tm->RegisterBankOpModeSet(0, BANK_OP_MODE_DUAL);
        for (const unsigned bank : {0, 1, 0}) {
            frame();
            const Sent preview = sent().at(0);
            EXPECT_EQ(preview.info.bank, bank);
            EXPECT_EQ(preview.raw_of, number);
            EXPECT_FALSE(preview.info.retained);
            EXPECT_TRUE(preview.meta.tm.bSyncDone);
            EXPECT_EQ(raws->BufferInPoolGet(), buffers);
        }
        tm->DepthSet(0, 2, FRAME_SELECTION_NEAREST);
        tm->PropertyWrite(0, ISP_PROPERTY_TM_ATTACH_OLD_FRAME, 1);
        // All three are posted before any is read. Their messages still hold their images then, so
        // an equal address means the same image and not a buffer used twice.
        frame(), frame(), frame();
        const std::vector<Sent> three = sent();
        EXPECT_TRUE(three[1].info.retained);
        EXPECT_EQ(three[1].buffers[5], nullptr);
        EXPECT_EQ(three[2].buffers[5], three[0].buffers[0]);
        EXPECT_NE(three[2].buffers[6], nullptr);
    });
}

TEST_F(TimeMachine, TheDetectorsGetInfraredFramesWithoutDots) {
    streaming([&] {
        CPipe images("Vision", nullptr, 2), detectors("Detectors", nullptr, 4);
        CObject reader("Reader", nullptr);
        detectors.AttachFilter(&reader);
        tm->BindInput(0, 0, CTIMEMACHINE_INPUT_VISION, &images);
        tm->BindOutput(0, 0, CTIMEMACHINE_OUTPUT_VISION_RESIZE, &detectors);
        // Of the three cases only kind 1 with bPDEFrame at 0 may reach the detectors, and then
        // with the same four buffers in the same slots. The other two must leave the pipe empty.
        const struct {
            std::uint32_t kind;
            std::uint8_t has_dots;
            bool goes_on;
        } cases[] = {{0, 0, false}, {1, 0, true}, {1, 1, false}};
        for (const auto& it : cases) {
            const auto raw = HeldBuffer::From(raws.get()), record = HeldBuffer::From(metas.get()),
                       block = HeldBuffer::From(blocks.get()), small = HeldBuffer::From(raws.get());
            sMetaData& meta = *record.as<sMetaData>() = {};
            meta.projector.kind = it.kind;
            meta.projector.bPDEFrame = it.has_dots;
            CBuffer* const all[] = {raw.get(), record.get(), block.get(), small.get()};
            post(images, all);
            pellumMsg message;
            ASSERT_EQ(detectors.Pend(&message, 0) == 0, it.goes_on) << it.kind;
            if (!it.goes_on) continue;
            EXPECT_THAT(message.buffers(), testing::ElementsAreArray(all));
            for (CBuffer* const buffer : message.buffers())
                buffer->Release();
        }
        // These pipes die with the body while the filter lives on until streaming() ends, so they
        // are unbound here.
        tm->BindInput(0, 0, CTIMEMACHINE_INPUT_VISION, nullptr);
        tm->BindOutput(0, 0, CTIMEMACHINE_OUTPUT_VISION_RESIZE, nullptr);
        detectors.AttachFilter(nullptr);
    });
}

// Covers how a time or a list of indices picks frames, and what a snapshot leaves behind.
// SnapShot() answers 0 when it takes the order, 1 when the history lacks what is asked for, as it
// does here while still empty, and -1 when the request itself is refused.
TEST_F(TimeMachine, SnapshotsKeepOrConsumeTheHistory) {
    streaming([&] {
        EXPECT_EQ(tm->SnapShot(0, at(0, true)), 1);
        tm->DepthSet(0, 3, FRAME_SELECTION_NEAREST);
        previews(10);
        EXPECT_THAT(range(), ElementsAre(8, 10));
        // Frames 8 to 10 have the times 8000 to 10000. 8499 is nearer to 8; 8500 lies halfway and
        // goes to the later frame, 9. Three frames around 9000 fit only if they begin at 8, and
        // four are more than are held, so that order sends nothing.
        EXPECT_EQ(tm->SnapShot(0, at(8499, true)), 0);
        EXPECT_EQ(tm->SnapShot(0, at(8500, true)), 0);
        EXPECT_EQ(tm->SnapShot(0, at(9000, true, 3)), 0);
        EXPECT_EQ(tm->SnapShot(0, at(9000, true, 4)), 1);
        EXPECT_THAT(stills(), ElementsAre(8, 9, 8, 9, 10));
        EXPECT_THAT(range(), ElementsAre(8, 10));
        // A snapshot that doesn't keep the history drops the frame it took and the older ones: 9
        // goes out, 8 goes with it, and only 10 is left.
        EXPECT_EQ(tm->SnapShot(0, at(9000, false)), 0);
        EXPECT_THAT(stills(), ElementsAre(9));
        EXPECT_THAT(range(), ElementsAre(10, 10));

        tm->DepthSet(0, 7, FRAME_SELECTION_NEAREST);
        previews(7); // 11 to 17
        sTimeMachineSnapShot entries = at(0, false, 4);
        // Now the frames are named by their place in the history, counted from the oldest. With 11
        // to 17 held, place 2 is frame 13, and may be asked for twice, and place 5 is frame 16.
        // Place 9 is past the end and yields the newest, 17, with 0 as the index that the host
        // reads.
        entries.multiBit = 1;
        std::ranges::copy(std::array<std::uint8_t, 4>{2, 2, 5, 9}, entries.frameIndex);
        EXPECT_EQ(tm->SnapShot(0, entries), 0);
        std::vector<std::pair<std::uint32_t, int>> asked; // the frames, by the host's index
        for (const Sent& it : sent()) {
            const auto input = HostBlock(it.buffers[2]).section<sCIspMetaDataSharedInput>();
            asked.emplace_back(it.raw_of, input->requestIndex[0] & 0xFF);
        }
        EXPECT_THAT(asked, ElementsAre(Pair(13, 2), Pair(13, 2), Pair(16, 5), Pair(17, 0)));
        // Nine entries are more than a request may have.
        entries.numOfReqFrames = 9;
        EXPECT_EQ(tm->SnapShot(0, entries), -1);

        // Seven previews fill the depth of 7 afresh, whatever the last snapshot has left. Places
        // 5, 1 and 3 are then frames 23, 19 and 21, and they go out in the order asked for, not by
        // age.
        previews(7); // 18 to 24
        entries.numOfReqFrames = 3;
        std::ranges::copy(std::array<std::uint8_t, 3>{5, 1, 3}, entries.frameIndex);
        EXPECT_EQ(tm->SnapShot(0, entries), 0);
        EXPECT_THAT(stills(), ElementsAre(23, 19, 21));
    });
}

// Mirrors the history in a vector, oldest first, and compares both after each of 400 steps. The
// fixed seed makes a failure come again.
TEST_F(TimeMachine, RandomFramesAndSnapshotsAgreeWithAPlainList) {
    streaming([&] {
        constexpr std::size_t depth = 5;
        ASSERT_EQ(tm->DepthSet(0, depth, FRAME_SELECTION_NEAREST), 0);
        std::mt19937 random(2);
        std::vector<std::uint32_t> list;
        for (int step = 0; step < 400; ++step) {
            // An empty list can't serve a snapshot, so then a frame is posted; otherwise about two
            // steps in three post one.
            if (list.empty() || random() % 3 != 0) {
                previews(1);
                list.push_back(number);
                if (list.size() > depth) list.erase(list.begin());
            } else {
                const std::size_t index = random() % list.size();
                const bool keep = random() % 2 != 0;
                // The time is off by 0 to 499, less than half a period, so the frame at index
                // stays the nearest. Frame 7, say, is asked for with 7000 to 7499.
                EXPECT_EQ(tm->SnapShot(0, at(list[index] * period + random() % (period / 2), keep)),
                          0);
                ASSERT_EQ(stills(), std::vector{list[index]});
                // Takes the chosen frame and all older ones out of the model, as a snapshot that
                // doesn't keep the history does: {4, 5, 6} with index 1 leaves {6}.
                if (!keep) list.erase(list.begin(), list.begin() + index + 1);
            }
            const std::uint64_t oldest = list.empty() ? 0 : list.front();
            ASSERT_EQ(range(),
                      (std::vector<std::uint64_t>{oldest, list.empty() ? 0 : list.back()}));
        }
    });
}

// One frame with a focus score of 2000 is followed by eight with 1000. At 20000 µs frame 1 stays
// held up to frame 8 and gives way to frame 9. At 5000 µs its score doesn't save it: frame 10 is
// held only until frame 11 comes.
TEST_F(TimeMachine, ASharpFrameOutlastsBlurredOnesUntilItIsStale) {
    streaming([&] {
        for (const auto& [exposure, survived] : {std::pair{20000u, 7u}, {5000u, 0u}}) {
            tm->DepthSet(0, 3, FRAME_SELECTION_OLDEST); // becomes 1
            // Each round's sharp frame must also displace the blurred one that the round before
            // has left in the history.
            const std::uint32_t sharp = number + 1;
            for (unsigned i = 0; i <= 8; ++i) {
                frame([i, us = exposure](sMetaData& meta) {
                    meta.ae.integrationTimeUs = us;
                    meta.af.windowScores[3] = i == 0 ? 2000 : 1000;
                });
                sent();
                const std::uint32_t held = i <= survived ? sharp : number;
                EXPECT_THAT(range(), ElementsAre(held, held)) << i;
            }
        }
    });
}

TEST_F(TimeMachine, TriggersBecomeStillsInPlaceOfPreviews) {
    streaming([&] {
        tm->DepthSet(0, 2, FRAME_SELECTION_NEAREST);
        previews(2);
        // The flag lastBracket on the third frame makes the count begin anew, so the four are
        // numbered 0, 1, 2, 0. Their bracketEV runs -2, 0, 2, 4. Only the first is marked as an
        // HDR capture; the fourth, though numbered 0 too, has 4 where the first has -2.
        for (int i = 0; i < 4; ++i) { // a bracket of three, and the start of the next
            frame([&](sMetaData& meta) {
                meta.ae.bracketingCapture = 1;
                meta.ae.bracketMode = 1;
                meta.ae.bracketEV = static_cast<std::int16_t>(2 * i - 2);
                meta.ae.lastBracket = i == 2;
            });
            const Sent still = sent().at(0);
            EXPECT_EQ(still.info.kind, FRAME_KIND_STILL);
            EXPECT_EQ(still.meta.tm.uBracketingCount, i % 3);
            EXPECT_EQ(sMultiPassProcessing::of(still.info.multiPass).multiPassMode,
                      i == 0 ? MULTI_PASS_MODE_HDR_CAPTURE : MULTI_PASS_MODE_NONE);
        }
        // Nothing is left: the two previews are gone, and frames that became stills haven't
        // entered the history.
        EXPECT_THAT(range(), ElementsAre(0, 0));

        frame([](sMetaData& meta) { // the lit one of a bracket
            meta.ae.bracketingCapture = meta.ae.lastBracket = 1;
            meta.ae.bracketMode = 3;
            meta.ae.bracketTag = 2;
        });
        EXPECT_EQ(sMultiPassProcessing::of(sent().at(0).info.multiPass).multiPassMode,
                  MULTI_PASS_MODE_FLASH_CAPTURE);

        // One flash frame with red-eye reduction gives two stills. The first must be retained, as
        // a second pass follows on the same frame, and only the second has rerPass set. Each needs
        // a host block of its own, because flashOutput is 1 in one and 2 in the other.
        frame([](sMetaData& meta) { meta.tm.bFlashCapture = 1, meta.flash.redEyeMode = 1; });
        const std::vector<Sent> flash = sent();
        ASSERT_EQ(flash.size(), 2);
        EXPECT_EQ(flash[0].info.multiPass, 0x02001);
        EXPECT_EQ(flash[1].info.multiPass, 0x20001);
        EXPECT_TRUE(flash[0].info.bRetain && !flash[1].info.bRetain && flash[1].meta.tm.rerPass);
        EXPECT_NE(flash[0].buffers[2], flash[1].buffers[2]);
        for (const unsigned i : {0, 1}) {
            const HostBlock block(flash[i].buffers[2]);
            EXPECT_EQ(block.section<sCIspMetaDataSharedAE>()->flashOutput, i + 1);
        }

        // Clearing bEnqueueFrame, which frame() sets by default, outweighs the trigger: the frame
        // goes out as a preview.
        frame([](sMetaData& meta) { meta.tm.bCaptureNow = 1, meta.tm.bEnqueueFrame = 0; });
        EXPECT_EQ(sent().at(0).info.kind, FRAME_KIND_PREVIEW);
    });
}

TEST_F(TimeMachine, ATriggerLiftsASuspensionThatNobodyHolds) {
    streaming([&] {
        tm->DepthSet(0, 2, FRAME_SELECTION_NEAREST);
        for (const bool held : {false, true}) {
            // The property suspends the queue in nobody's name, while SuspendQueue() counts as
            // somebody holding it. The flush empties the history, so that a range of 0 to 0 proves
            // the next preview wasn't kept. The held case comes second because its suspension
            // outlasts the trigger.
            held ? tm->SuspendQueue(0, 1) : tm->PropertyWrite(0, ISP_PROPERTY_TM_SUSPEND_QUEUE, 1);
            tm->FlushCapturedFrames(0);
            previews(1);
            EXPECT_THAT(range(), ElementsAre(0, 0));
            frame([](sMetaData& meta) { meta.tm.bCaptureNow = 1; });
            sent();
            previews(1);
            // In the first round the preview after the trigger, frame 3, is held again; in the
            // second the history stays empty.
            EXPECT_THAT(range(), Each(held ? 0 : number));
        }
    });
}

// Channels 1 and 2 both ask for a suspension, and it is channel 0's history that shows it.
// Stopping them doesn't withdraw the requests, and neither does resetting just one: frame 1 isn't
// kept. After the second Reset() frame 2 is.
TEST_F(TimeMachine, ASuspensionEndsWithTheLastSessionThatHasAskedForIt) {
    streaming([&] {
        tm->DepthSet(0, 2, FRAME_SELECTION_NEAREST);
        tm->ChannelStart(1), tm->ChannelStart(2);
        tm->SuspendQueue(1, 1), tm->SuspendQueue(2, 1);
        tm->ChannelStop(1), tm->ChannelStop(2);
        tm->Reset(1);
        previews(1);
        EXPECT_THAT(range(), ElementsAre(0, 0));
        tm->Reset(2);
        previews(1);
        EXPECT_THAT(range(), Each(number));
    });
}

TEST_F(TimeMachine, ABracketFromTheHistorySharesItsFirstFramesSettings) {
    streaming([&] {
        tm->DepthSet(0, 3, FRAME_SELECTION_NEAREST);
        const HeldBuffer map = HeldBuffer::From(raws.get()), later = HeldBuffer::From(raws.get());
        // The lock is set before any map has come. The first to arrive is still taken and stays;
        // the one after it must not replace it, as slot 8 of the last still shows.
        tm->LockLTM(0, true);
        post(*ltm, std::array{map.get()});
        post(*ltm, std::array{later.get()});
        for (int i = 0; i < 3; ++i)
            frame([&](sMetaData& meta) {
                meta.wbGains[0] = static_cast<std::uint16_t>(5000 + i);
                meta.awb.cct = 4000u + i;
                meta.lsNormGain = meta.lsGainForWBG = 8000u + i;
            });
        // Drops the three previews, so that the next sent() returns the bracket alone.
        sent();
        // Three frames nearest to 3000 are all three that are held, oldest first. The last of them
        // had 5002, 4002 and 8002 of its own but must go out with frame 1's 5000, 4000 and 8000,
        // so that the bracket's pictures match in colour and shading.
        sTimeMachineSnapShot request = at(3000, false, 3);
        request.bracketingMode = 2;
        request.captureFlags = CAPTURE_FLAG_BRACKET;
        tm->SnapShot(0, request);
        const std::vector<Sent> bracket = sent();
        ASSERT_EQ(bracket.size(), 3);
        EXPECT_EQ(bracket[2].meta.tm.uBracketingCount, 2);
        EXPECT_EQ(bracket[2].meta.wbGains[0], 5000);
        EXPECT_EQ(bracket[2].meta.awb.cct, 4000);
        EXPECT_EQ(bracket[2].meta.lsNormGain, 8000);
        EXPECT_EQ(bracket[2].meta.lsGainForWBG, 8000);
        EXPECT_EQ(bracket[2].buffers[8], map.get());
    });
}

TEST_F(TimeMachine, WhatCantBeDoneIsRefusedOrLimited) {
    streaming([&] {
        // A mark that the refused read must leave alone; it is checked below.
        std::uint32_t value = 77;
        sCIspBracketingTuningInfo tuning = {22, {}, 0};
        EXPECT_EQ(tm->PropertyRead(0, ISP_PROPERTY_TM_ENQUEUE_ALL, &value), -1);
        EXPECT_EQ(tm->PropertyWrite(0, 0x0D09, 1), -1);
        EXPECT_EQ(tm->CaptureConfig(0, TIMEMACHINE_CAPTURE_TOT), -1);
        EXPECT_EQ(tm->BracketingTuningSet(0, &tuning), -1);
        EXPECT_EQ(tm->DepthSet(4, 1, 1), -1);
        // The first mask is still outstanding when the second write comes, so that one is refused.
        EXPECT_EQ(tm->PropertyWrite(0, ISP_PROPERTY_TM_MULTICAM_SYNC_MASK, 3), 0);
        EXPECT_EQ(tm->PropertyWrite(0, ISP_PROPERTY_TM_MULTICAM_SYNC_MASK, 1), -1);
        EXPECT_EQ(value, 77);

        // Depths are limited, not refused. Channel 1 has asked for 10 first, and channel 0's 1000
        // comes down to 5: after 20 previews frames 16 to 20 are held.
        tm->DepthSet(1, 10, 1);
        tm->DepthSet(0, 1000, 1);
        previews(20);
        EXPECT_THAT(range(), ElementsAre(16, 20));

        // Ten sessions fit, with the ids 0 to 9. The eleventh fails and sets the id to 0xFFFF, and
        // 10 can't be stopped because no session has it. Stopping 3 leaves 9 open, and the next
        // start gets 3 again.
        std::uint16_t id = 0, open = 0;
        for (int i = 0; i < 11; ++i)
            EXPECT_EQ(tm->GeneralProcessSessionStart(GENERAL_PROCESSING_RAW, &id), i < 10 ? 0 : -1);
        EXPECT_EQ(id, 0xFFFF);
        EXPECT_EQ(tm->GeneralProcessSessionStop(10, &open), -1);
        EXPECT_EQ(tm->GeneralProcessSessionStop(3, &open), 0);
        EXPECT_EQ(open, 9);
        tm->GeneralProcessSessionStart(GENERAL_PROCESSING_RAW, &id);
        EXPECT_EQ(id, 3);
    });
}

TEST_F(TimeMachine, AHostsPictureIsStretchedFromItsBlackLevelToWhite) {
    // The request's block is a header followed by its sections, which are found through byte
    // offsets in the header; hence offsetof below.
    struct Parameters {
        sCIspGeneralProcessParamHeader header;
        sCIspGeneralProcessParamSensor sensor;
        sCIspGeneralProcessParamImage image;
    };
    streaming([&] {
        CPipe requests("Requests", nullptr, 2), strips("Strips", nullptr, 2);
        CObject agent("Agent", nullptr);
        strips.AttachFilter(&agent);
        tm->BindInput(0, 0, CTIMEMACHINE_INPUT_GENERAL_PROCESS, &requests);
        tm->BindOutput(0, 0, CTIMEMACHINE_OUTPUT_BES_STRIP_PROCESS, &strips);

        const auto image = HeldBuffer::From(raws.get()), block = HeldBuffer::From(blocks.get()),
                   order = HeldBuffer::From(blocks.get());
        auto& [header, sensor, settings] = *block.as<Parameters>() = {};
        header.offsets[CISP_GENERAL_PROCESS_PARAM_SENSOR] = offsetof(Parameters, sensor);
        header.offsets[CISP_GENERAL_PROCESS_PARAM_IMAGE] = offsetof(Parameters, image);
        // Black at 64 of 12 bits is 64 << 4 = 1024 of 16. Stretching what lies above it to full
        // scale takes 4096 / 4032, which turns 256 into about 260. A total gain of 2 * 260 is thus
        // that stretch and a gain of 2, and gainDigi must come out as 2 * 256, without the
        // stretch.
        sensor.bitDepth = 12;
        sensor.blackLevel = 64;
        settings.totalGain = 2 * 260;
        auto& io = *order.as<sGeneralProcessIODescr>() = {};
        // The order has to name an open session, so this comes before the post.
        tm->GeneralProcessSessionStart(GENERAL_PROCESSING_STRIP, &io.sessionId);
        post(requests,
             std::array{image.get(), block.get(), static_cast<CBuffer*>(nullptr), order.get()});
        pellumMsg message;
        ASSERT_EQ(strips.Pend(&message, 0), 0);
        // The strip message has its record in slot 3, not in slot 1 as the frames do.
        const sMetaData meta = load<sMetaData>(message.buffers()[3]->DataPointer());
        EXPECT_EQ(meta.blackLevel, 1024);
        EXPECT_EQ(meta.ae.gainDigi, 2 * 256);
        EXPECT_THAT(meta.wbGains, Each(2 * 4096));
        EXPECT_THAT(meta.awb.colorCalGain, Each(1 << 14));
        for (CBuffer* const buffer : message.buffers())
            if (buffer != nullptr) buffer->Release();

        tm->BindInput(0, 0, CTIMEMACHINE_INPUT_GENERAL_PROCESS, nullptr);
        tm->BindOutput(0, 0, CTIMEMACHINE_OUTPUT_BES_STRIP_PROCESS, nullptr);
        strips.AttachFilter(nullptr);
    });
}

// A frame with two exposures, asked for with CISP_CAPTURE_FRAME_BOTH, must give two stills with
// settings of their own. The first is image 1, the second image 65537 with the smaller size, 2000
// wide.
TEST_F(TimeMachine, ASecondExposureIsAStillOfItsOwn) {
    streaming([&] {
        tm->DepthSet(0, 1, FRAME_SELECTION_NEAREST);
        const Edit exposed_twice = [](sMetaData& meta) {
            meta.isSifrOn = 1;
            meta.rawImageSize = {4000, 3000};
            meta.tm.sifrImageSize = {2000, 1500};
            sAEMetaData& ae = meta.ae;
            ae.bracketingExpRatio = 512;
            ae.integrationTimeUs = 8000, ae.sifrTimeUs = 2000;
            // With all gains equal only the times tell the exposures apart: 8000 / 2000 = 4. The
            // second still's ratio is therefore 4 * 512 = 2048, and the host's block has half of
            // that, 1024.
            for (auto* const gain : {&ae.gainAnalog, &ae.gainSensor, &ae.gainDigi, &ae.sifrAG,
                                     &ae.sifrSensorDigitalGain, &ae.sifrDG})
                *gain = 256;
        };
        frame(exposed_twice);
        sent();
        sTimeMachineSnapShot request = at(0, false);
        request.multiBit = 1;
        request.frameType[0] = CISP_CAPTURE_FRAME_BOTH;
        EXPECT_EQ(tm->SnapShot(0, request), 0);
        const std::vector<Sent> both = sent();
        ASSERT_EQ(both.size(), 2);
        EXPECT_EQ(both[0].raw_of, 1);
        EXPECT_EQ(both[0].info.multiPass, 0x0001);
        EXPECT_EQ(both[1].raw_of, 1 + second_exposure);
        EXPECT_EQ(both[1].info.multiPass, 0x3001);
        EXPECT_EQ(both[1].info.width, 2000);
        EXPECT_EQ(both[0].meta.ae.bracketingExpRatio, 512);
        EXPECT_EQ(both[1].meta.ae.bracketingExpRatio, 4 * 512);
        EXPECT_EQ(both[1].meta.ae.integrationTimeUs, 2000);
        // 77 and 78 are what frame() wrote into the SIFR section, so the second still's block must
        // tell of its own exposure and time, not of the first image's.
        const HostBlock block(both[1].buffers[2]);
        EXPECT_EQ(block.section<sCIspMetaDataSharedAE>()->bracketingExpRatio, 1024);
        EXPECT_EQ(block.section<sCIspMetaDataSharedAE>()->exposureTime, 77);
        EXPECT_EQ(block.header()->timestamp.low, 78);
        EXPECT_EQ(block.section<sCIspMetaDataSharedInput>()->captureFrameType, 1);

        // The request above didn't keep the history, so a new frame is needed.
        frame(exposed_twice);
        sent();
        std::vector<HeldBuffer> held;
        // Each still needs a record from copies. With one left, only one of the two can go out,
        // and the order still counts as taken.
        while (copies->BufferInPoolGet() > 1)
            held.push_back(HeldBuffer::From(copies.get()));
        EXPECT_EQ(tm->SnapShot(0, request), 0) << "one of them is better than none";
        EXPECT_EQ(sent().size(), 1);
    });
}

/// What the filter keeps to itself.
struct Channels : CTimeMachine {
    static ChTimeMachineDescr& first(CTimeMachine& filter) {
        // Naming the member through the derived class satisfies the rule for protected access, yet
        // the pointer's type is that of the base's member. It therefore works on a filter that
        // isn't a Channels, and none is ever built.
        return (filter.*&Channels::chDescr)[0];
    }
};

// Plays the events of the multi-pass state machine by hand. With pacing on, a request sends the
// first pass only; the next comes with TM_MULTIPASS_RUN, or without it when the channel stops. The
// round that stops the channel has to be the last.
TEST_F(TimeMachine, PassesComeOneByOneAndTheRestWhenTheChannelStops) {
    streaming([&] {
        ChTimeMachineDescr& channel = Channels::first(*tm);
        const auto tell = [&](eTMMultiPassEvent event) {
            CFSM::PostCallback(channel.hMultiPassFSM, event, nullptr);
        };
        tm->CaptureConfig(0, TIMEMACHINE_CAPTURE_MULTI_PASS);
        tm->PropertyWrite(0, ISP_PROPERTY_TM_MULTIPASS_PACING, 1);
        for (const bool stops : {false, true}) {
            tm->DepthSet(0, 1, FRAME_SELECTION_NEAREST);
            previews(1);
            // With a depth of 1 the first entry of the queue is the preview just posted. It is
            // handed to the state machine here, before the event that makes it send the frame.
            channel.multiPassFrame = channel.msgQueue[0];
            tell(TM_MULTIPASS_REQ);
            EXPECT_EQ(sent().at(0).info.multiPass, 0x1102);
            // While a pass is still owed the history can't serve a snapshot.
            EXPECT_EQ(tm->SnapShot(0, at(0, true)), 1);
            stops ? void(tm->ChannelStop(0)) : tell(TM_MULTIPASS_RUN);
            EXPECT_EQ(sent().at(0).info.multiPass, 0x1012);
        }
        // streaming() stops channel 0 itself, so it is started again to be stopped there as usual.
        tm->ChannelStart(0);
    });
}

TEST(HostBlocks, OnlyOneThatIsUsedAgainKeepsWhatWasInIt) {
    HostLayout layout;
    for (const std::size_t section : {CISP_META_DATA_LOCAL_HIST, CISP_META_DATA_SYSTEM,
                                      CISP_META_DATA_THUMBNAIL, CISP_META_DATA_POWER})
        layout.enable(section, true);
    // Each input byte is 1 and each output byte 2, so afterwards a 1 has been copied, a 2 left
    // alone and a 0 cleared.
    std::vector<std::byte> from(layout.size(), std::byte{1}), to(layout.size(), std::byte{2});
    const HostBlock input(from.data(), from.size()), output(to.data(), to.size());
    layout.write_directory(*input.header());
    // Usable only after GenerateHostMetaData() has succeeded, since the test writes no directory
    // into the output.
    const auto bytes = [&](std::size_t section, std::initializer_list<std::size_t> places) {
        std::vector<int> found;
        for (const std::size_t place : places)
            found.push_back(int(output.bytes(section)[place]));
        return found;
    };
    // Clears the start of the histogram section, which marks it as having none.
    const auto unused = input.bytes(CISP_META_DATA_LOCAL_HIST).first(2);
    std::ranges::fill(unused, std::byte{0});
    const auto meta = std::make_unique<sMetaData>();
    // A block that isn't used again gets only chosen fields: byte 73 of the input section is
    // copied and 74 isn't. The flag turns true further down, and then bytes 74 and 751 are copied
    // as well.
    ASSERT_TRUE(GenerateHostMetaData(*meta, output, input, 1, false, 0));
    EXPECT_THAT(bytes(CISP_META_DATA_INPUT, {73, 74, 81, 82, 750, 751}),
                ElementsAre(1, 2, 2, 1, 1, 2));
    EXPECT_THAT(bytes(CISP_META_DATA_AF, {25, 26, 2584, 2588}), ElementsAre(1, 2, 1, 2));
    EXPECT_THAT(bytes(CISP_META_DATA_LOCAL_HIST, {0, 4000}), ElementsAre(2, 2));
    ASSERT_TRUE(GenerateHostMetaData(*meta, output, input, 1, true, 0));
    EXPECT_THAT(bytes(CISP_META_DATA_INPUT, {74, 751}), ElementsAre(1, 1));
    EXPECT_THAT(bytes(CISP_META_DATA_SYSTEM, {0, 63}), ElementsAre(1, 1));
    EXPECT_THAT(bytes(CISP_META_DATA_POWER, {0, 43}), ElementsAre(1, 1));
    // The input has 1 in these places too, so the 0 shows that they are cleared and not copied.
    EXPECT_THAT(bytes(CISP_META_DATA_THUMBNAIL, {4, 15}), ElementsAre(0, 0)) << "there are none";
    EXPECT_THAT(bytes(CISP_META_DATA_LOCAL_HIST, {8, 11}), ElementsAre(0, 0)) << "nor these";
    // An output block 1000 bytes too short is refused.
    EXPECT_FALSE(
        GenerateHostMetaData(*meta, HostBlock(to.data(), to.size() - 1000), input, 1, true, 0));
}

TEST(HostBlocks, TellOfAFramesExposureWhatItsResultAndItsOwnReadingsDo) {
    const HostLayout layout;
    std::vector<std::byte> bytes(layout.size());
    const HostBlock block(bytes.data(), bytes.size());
    layout.write_directory(*block.header());
    const auto meta = std::make_unique<sMetaData>();
    meta->ae.aeLockRatio = 128;
    // Where aeValid is 0 both flags, set afresh in each round, must be cleared; where it is 1 they
    // stay and add up to 2. The lock ratio doesn't depend on it: 128 in the record is 512 in the
    // block both times.
    for (const bool metered : {false, true}) {
        auto& ae = *block.section<sCIspMetaDataSharedAE>();
        ae.aeValid = metered;
        ae.exposureMode = ae.atMaxFrame = 1;
        FillHostMetaData(*meta, block);
        EXPECT_EQ(ae.exposureMode + ae.atMaxFrame, metered ? 2u : 0u);
        EXPECT_EQ(ae.aeLockEITRatio, 512) << "twice what is locked";
    }
}

// The mask says which camera owes a still. If the flash frame can't become one, as copies is
// empty, the debt must go too, or whoever reads the mask would wait for a still that never comes.
TEST_F(TimeMachine, AStillThatIsLostIsNoLongerOwed) {
    streaming([&] {
        tm->DepthSet(0, 1, FRAME_SELECTION_NEAREST);
        tm->PropertyWrite(0, ISP_PROPERTY_TM_MULTICAM_SYNC_MASK, 1);
        std::vector<HeldBuffer> hoarded;
        while (HeldBuffer buffer = HeldBuffer::From(copies.get()))
            hoarded.push_back(buffer);
        frame([](sMetaData& meta) { meta.tm.bFlashCapture = 1; });
        EXPECT_THAT(sent(), IsEmpty());
        // Starts at 1, so the 0 expected below must have been written by the read.
        std::uint32_t owed = 1;
        EXPECT_EQ(tm->PropertyRead(0, ISP_PROPERTY_TM_MULTICAM_SYNC_MASK, &owed), 0);
        EXPECT_EQ(owed, 0);
    });
}

TEST_F(TimeMachine, ABracketIsNumberedAnewAfterOneThatLostItsEnd) {
    streaming([&] {
        tm->DepthSet(0, 3, FRAME_SELECTION_NEAREST);
        std::vector<std::uint32_t> counts;
        // Only the round of three reaches i == 2, so the first bracket gets no last frame. The
        // preview after it comes between the two, and the second bracket must start at 0 again,
        // not at 2.
        for (const int frames : {2, 3}) {
            for (int i = 0; i < frames; ++i)
                frame([&](sMetaData& meta) {
                    meta.ae.bracketingCapture = 1;
                    meta.ae.lastBracket = i == 2;
                });
            for (const Sent& it : sent())
                counts.push_back(it.meta.tm.uBracketingCount);
            previews(1);
        }
        EXPECT_THAT(counts, ElementsAre(0, 1, 0, 1, 2));
    });
}

// Two bursts overlap. Each takes its first picture from the history and the rest from live frames;
// the second is ordered after the first one's second picture. Live frames have a gain of 7000 but
// must go out with 5000 or 6000, the gain of their own burst's first frame.
TEST_F(TimeMachine, ABurstKeepsItsNumbersAndColoursWhateverIsOrderedAmidIt) {
    streaming([&] {
        constexpr std::uint16_t gains[] = {5000, 6000};
        tm->DepthSet(0, 3, FRAME_SELECTION_NEAREST);
        for (const std::uint16_t gain : gains)
            frame([gain](sMetaData& meta) { meta.wbGains[0] = gain; }), sent();
        // The override gives tuned pictures the HDR mode, and that is how is_tuned() knows them.
        sCIspBracketingTuningInfo tuning = {4, {}, 0};
        for (auto& bracket : tuning.brackets)
            bracket.multiPassOverride = 1;
        const auto order = [&](unsigned burst) {
            EXPECT_EQ(tm->BracketingTuningSet(0, &tuning), 0);
            sTimeMachineSnapShot first = at((burst + 1) * period, true);
            first.bracketingMode = AE_BRACKET_MODE_UNIFIED;
            // CAPTURE_FLAG_MORE_REQUESTS leaves the burst open after this picture, so the live
            // frames that follow are counted from 1.
            first.captureFlags = CAPTURE_FLAG_BRACKET | CAPTURE_FLAG_MORE_REQUESTS;
            EXPECT_EQ(tm->SnapShot(0, first), 0);
            EXPECT_EQ(sent().at(0).meta.tm.uBracketingCount, 0);
        };
        const auto next = [&](bool last) {
            frame([last](sMetaData& meta) {
                meta.wbGains[0] = 7000;
                meta.ae.bracketMode = AE_BRACKET_MODE_UNIFIED;
                meta.ae.bracketingCapture = 1;
                meta.ae.lastBracket = last;
            });
            return sent().at(0);
        };
        const auto is_tuned = [](const Sent& still) {
            return sMultiPassProcessing::of(still.info.multiPass).multiPassMode ==
                   MULTI_PASS_MODE_HDR_CAPTURE;
        };
        order(0);
        for (const unsigned burst : {0, 1})
            for (int i = 1; i < 4; ++i) {
                const Sent still = next(i == 3);
                EXPECT_EQ(still.meta.tm.uBracketingCount, i);
                EXPECT_EQ(is_tuned(still), burst == 0);
                EXPECT_EQ(still.meta.wbGains[0], gains[burst]);
                if (i == 3) continue;
                if (burst == 0 && i == 1) order(1);
                // A plain snapshot amid the burst is numbered 0 and must not move the burst's
                // count: the next live frame still gets i + 1.
                EXPECT_EQ(tm->SnapShot(0, at(0, true)), 0);
                EXPECT_EQ(sent().at(0).meta.tm.uBracketingCount, 0);
            }
        EXPECT_FALSE(is_tuned(next(true))); // the first burst has used up the only table
    });
}

/// The history has given the burst's first picture, and keeps its frames. This one isn't kept.
TEST_F(TimeMachine, APhotographBeforeABurstsOwnFramesComesWithItsRawFrame) {
    streaming([&] {
        tm->DepthSet(0, 3, FRAME_SELECTION_NEAREST);
        previews(1);
        sTimeMachineSnapShot burst = at(period, true);
        burst.captureFlags = CAPTURE_FLAG_BRACKET | CAPTURE_FLAG_MORE_REQUESTS;
        EXPECT_EQ(tm->SnapShot(0, burst), 0);
        EXPECT_TRUE(sent().at(0).info.bRetain);
        // Both kinds of trigger come while the burst waits for its live frames. They must not be
        // taken for part of it: bRetain is off, unlike in the burst's first picture, and syncTag
        // arrives as it was posted.
        for (const bool flash : {false, true}) {
            frame([flash](sMetaData& meta) {
                (flash ? meta.tm.bFlashCapture : meta.tm.bCaptureNow) = 1;
                meta.syncTag.chInSync = 2;
            });
            const Sent photograph = sent().at(0);
            EXPECT_FALSE(photograph.info.bRetain) << flash;
            EXPECT_EQ(photograph.meta.syncTag.chInSync, 2) << flash;
        }
    });
}

/// That frame is none of its pictures, and is previewed.
TEST_F(TimeMachine, ABracketGoesOnBehindTheFrameInWhichTheLensGetsToItsPlace) {
    streaming([&] {
        tm->DepthSet(0, 3, FRAME_SELECTION_NEAREST);
        tm->PropertyWrite(0, ISP_PROPERTY_TM_MULTICAM_SYNC_MASK, 1);
        // Frame 1 has only preBracket and is still picture 0. Frame 2 has firstBracket without
        // bracketingCapture and is previewed. Frame 3 has both and goes on with 1 instead of
        // starting over, and frame 4 is 2.
        frame([](sMetaData& meta) { meta.ae.preBracket = 1; });
        frame([](sMetaData& meta) { meta.ae.firstBracket = 1; });
        frame([](sMetaData& meta) { meta.ae.bracketingCapture = meta.ae.firstBracket = 1; });
        frame([](sMetaData& meta) { meta.ae.bracketingCapture = meta.ae.lastBracket = 1; });
        std::vector<std::pair<int, int>> stills; // with the cameras that they come from
        for (const Sent& it : sent())
            if (it.info.kind == FRAME_KIND_STILL)
                stills.emplace_back(it.meta.tm.uBracketingCount, it.info.syncMask);
        EXPECT_THAT(stills, ElementsAre(Pair(0, 1), Pair(1, 1), Pair(2, 1)));
    });
}

/// The history has given its first frame. It hasn't the second, or the others were to come when the
/// camera went to rest, or exposure control has dropped them.
TEST_F(TimeMachine, ABurstThatIsDroppedLeavesTheNextItsColours) {
    streaming([&] {
        const auto coloured = [](std::uint16_t gain, bool burst) {
            return [=](sMetaData& meta) {
                meta.wbGains[0] = gain;
                meta.ae.bracketingCapture = meta.ae.lastBracket = burst;
            };
        };
        tm->DepthSet(0, 3, FRAME_SELECTION_NEAREST);
        enum End { too_short, rest, no_exposure };
        // In each round frame one has a gain of 5000 and starts a burst that never gets its other
        // pictures. The bracket frame after it has 7000 and must keep that.
        for (const End end : {rest, too_short, no_exposure}) {
            const bool given = end != too_short;
            frame(coloured(5000, false)), sent();
            sTimeMachineSnapShot request = at(number * period, given, 2 - given);
            // When the history is to be too short, two entries are asked for, places 0 and 1, and
            // one frame is held. The first still goes out all the same, but SnapShot() answers 1.
            // Otherwise one frame is asked for and the rest is left to come.
            request.bracketingMode = 2;
            request.captureFlags = CAPTURE_FLAG_BRACKET | CAPTURE_FLAG_MORE_REQUESTS;
            request.multiBit = !given;
            request.frameIndex[1] = 1;
            EXPECT_EQ(tm->SnapShot(0, request), !given);
            EXPECT_EQ(sent().size(), 1);
            if (end == no_exposure) tm->PropertyWrite(0, ISP_PROPERTY_TM_NEW_BURST, 1);
            if (end == rest) {
                EXPECT_EQ(tm->PropertyWrite(0, ISP_PROPERTY_TM_MULTICAM_SYNC_MASK, 0b11), 0);
                tm->FlushMasterSlaveSyncFrames(0), tm->Awake(0);
                // Accepted only because the rest has cleared the mask set two lines above;
                // otherwise it would be refused as outstanding.
                EXPECT_EQ(tm->PropertyWrite(0, ISP_PROPERTY_TM_MULTICAM_SYNC_MASK, 0b11), 0);
            }
            frame(coloured(7000, true));
            const std::vector<Sent> next = sent();
            ASSERT_EQ(next.size(), 1) << end;
            EXPECT_EQ(next[0].meta.wbGains[0], 7000) << end;
        }
    });
}

// Has no expectations of its own: it is the count in streaming(), after the body has returned,
// that must find 40 buffers in each pool.
TEST_F(TimeMachine, EveryBufferComesBackWhateverIsAskedAndWhateverRunsOut) {
    std::mt19937 random(40);
    const auto below = [&](unsigned limit) { return static_cast<std::uint8_t>(random() % limit); };
    streaming([&] {
        std::vector<HeldBuffer> hoarded;
        for (int step = 0; step < 1500; ++step) {
            // The + 1 keeps the divisor from being 0 before the first frame.
            sTimeMachineSnapShot request = at(random() % (number * period + 1), below(2), below(5));
            request.multiBit = below(2);
            // Gives 0, 1 or, where 0 - 1u wraps round, a value with all bits set.
            request.bracketingMode = below(3) - 1u;
            request.captureFlags = below(4) << 16;
            for (std::size_t i = 0; i < 4; ++i)
                request.frameIndex[i] = below(6), request.frameType[i] = below(4);
            switch (below(12)) {
            case 0:
                tm->DepthSet(0, below(6), below(3));
                break;
            case 1:
                tm->SnapShot(0, request);
                break;
            case 2:
                tm->SuspendQueue(0, below(4) == 0);
                break;
            // Every other time this takes all that is left in copies, and in between it gives them
            // back, so long stretches run without any record to copy into.
            case 3:
                if (!hoarded.empty())
                    hoarded.clear();
                else
                    while (HeldBuffer buffer = HeldBuffer::From(copies.get()))
                        hoarded.push_back(buffer);
                break;
            default:
                // frame() draws its block from the pool that the filter uses too, so the output
                // must be drained once none is left. Draining at random as well varies how much is
                // waiting.
                if (blocks->BufferInPoolGet() == 0 || below(8) == 0)
                    sent(); // or the pipe runs full
                frame([&](sMetaData& meta) {
                    meta.tm.bCaptureNow = below(12) == 0;
                    meta.tm.bFlashCapture = below(12) == 0;
                    meta.flash.redEyeMode = below(3);
                });
            }
        }
    });
}

} // namespace
} // namespace camera::test
