// What the host and exposure are told of faces before the infrared camera.

#include "camera/filters/DCN/test/detectors_rig.h"
#include "chip/host/neural/builtin/samples.h"

#include <random>

namespace camera::test {
namespace {

using testing::FloatNear, testing::HasSubstr;

// The same face has to be found, judged and told of at normal, very low and raised brightness.
// After that the test follows how the status changes over several frames.
TEST_F(Detectors, TheHostReadsWhereAFaceIsAndWhetherItLooks) {
    with_detectors([&] {
        bind();
        for (const float brightness : {1.0f, 1.0f / 16, 1.5f}) {
            const Frame it = see({.brightness = brightness});
            const FD& fd = it.faces();
            EXPECT_EQ(fd.header, 16u | FD::withValidData);
            EXPECT_EQ(fd.numResults, 1u);
            EXPECT_EQ(fd.numDetectedFaces, 1u);
            const FD::Face& face = fd.fdInfo[0];
            EXPECT_TRUE((face.flags & FD::Face::chosenForKVZ) != 0);
            // The results are in pixels of the whole picture, 5.125 to one of the small picture:
            // the card's centre 105, 112 becomes 538, 574 and its size 80 becomes 410. The
            // tolerance of 41 is eight small pixels.
            EXPECT_NEAR(face.x + face.width / 2, 538, 41) << brightness;
            EXPECT_NEAR(face.y + face.height / 2, 574, 41);
            EXPECT_NEAR(face.width, 410, 51);
            EXPECT_NEAR(face.distance, 580, 40);
            const Attention& section = it.attention();
            EXPECT_EQ(section.engagementStatus, 0u) << brightness;
            EXPECT_TRUE((section.header & Attention::isUserEngaged) != 0);
            EXPECT_EQ(section.status, 9u);
            EXPECT_EQ(fd.status, 5u);
            // Each call to Told gives what came since the last one, so every pass of the loop has
            // to find exactly one.
            EXPECT_EQ(parts->Told(), 1u);
        }
        _sROIInfoNode node;
        ASSERT_EQ(CROIService::instance->GetLatest(eROIIndex_KVZ, &node, 3), 0);
        EXPECT_EQ(node.numWindows, 1u);

        const auto status_of = [&](const Card& card) {
            return see(card).attention().engagementStatus + 0;
        };
        // Closed eyes count from the first frame on, but one frame with open eyes isn't enough to
        // take the status back: the second one after them does.
        for (int frame = 0; frame < 10; ++frame)
            EXPECT_EQ(status_of({.eyes_open = false}), CISP_FW_DETECTOR_NO_ATTENTION);
        EXPECT_EQ(status_of({}), CISP_FW_DETECTOR_NO_ATTENTION);
        EXPECT_EQ(status_of({}), 0u);
        // The distance needs some frames to settle, so the first three results are not looked at
        // and the fourth has to say that the face is too far.
        for (int frame = 0; frame < 3; ++frame)
            status_of({.size = 50});
        EXPECT_EQ(status_of({.size = 50}), CISP_FW_DETECTOR_TOO_FAR);
    });
}

TEST_F(Detectors, ASmallFaceIsCutOutWhereTheSensorsModeHasItsPicture) {
    with_detectors([&] {
        bind();
        // At size 70, below the rig's limit of 75, the whole picture is painted too. The pool is
        // declared before the frame, so it outlives the buffer that the frame takes from it.
        constexpr std::size_t stride = DetectorPair::raw_stride, size = stride * 1312;
        DetectorPair::Pool plain("Plain", size, stride); // without rows in front
        Frame it = draw({.size = 70, .eyes_open = false});
        // The exchange keeps the old buffer alive in led, because its picture is still to be
        // copied.
        const HeldBuffer led = std::exchange(it.raw, HeldBuffer::From(&plain.pool));
        // Leaves out the two rows in front: the copy begins at row 2 and takes 1312 rows. The
        // region's y is set to 0 to match, as otherwise the face would be cut out two rows off.
        std::memcpy(it.raw->DataPointer(), led.as<std::byte>() + 2 * stride, size);
        it.record().imageDataRegion.y = 0;
        post(parts->infrared, it);
        work();
        EXPECT_EQ(it.attention().engagementStatus, CISP_FW_DETECTOR_NO_ATTENTION);
    });
}

TEST_F(Detectors, WhileAFaceIsEnrolledItHasToBeInView) {
    with_detectors([&] {
        parts->faces.PropertyWrite(3, 0x180C, KVZ_FLOW_ENROLLMENT); // before the network is there
        bind();
        const auto faces_in_view = [&](const Card& card) {
            const Frame it = see(card);
            // A face out of view is still detected. It is missing only from the results, which is
            // what the lambda returns.
            EXPECT_EQ(it.faces().numDetectedFaces, 1u);
            return it.faces().numResults;
        };
        EXPECT_EQ(faces_in_view({}), 1u);
        // In the whole picture this centre lies at about 307, 1025, away from the default's 538,
        // 574. Enrollment leaves such a face out and authentication takes it.
        const Card aside = {.x = 60, .y = 200};
        EXPECT_EQ(faces_in_view(aside), 0u);
        parts->faces.PropertyWrite(3, 0x180C, KVZ_FLOW_AUTHENTICATION);
        EXPECT_EQ(faces_in_view(aside), 1u);
    });
}

TEST_F(Detectors, TheLogOfALongStreamEndsWithTheNewestFrame) {
    with_detectors([&] {
        FrameLog frames;
        // With no frame opened yet there is nothing to show, and that is reported as a failure.
        EXPECT_EQ(frames.Show(false), -1);
        const auto meta = std::make_unique<sMetaData>();
        for (std::uint32_t number = 0; number < 700; ++number)
            frames.Open(number, *meta, 0);
        EXPECT_EQ(frames.Show(true), 0);
    });
    // The log is read after the engine has ended, so that its last lines have arrived. The oldest
    // frame, one from between and the newest all have to be there after 700.
    for (const char* const line : {"Fr 0 ", "Fr 498 ", "Fr 699 "})
        EXPECT_THAT(log, HasSubstr(line));
}

// The status goes from 9 to 11 once a frame has shown somebody looking. Writing the flow starts
// the search over, even when the value is the one already set.
TEST_F(Detectors, OnceSomebodyHasLookedOnlyLandmarksAreLookedFor) {
    flow = KVZ_FLOW_AUTHENTICATION;
    with_detectors([&] {
        bind();
        const auto status_of = [&] { return std::uint64_t{see({}).attention().status}; };
        EXPECT_EQ(status_of(), 9u);
        EXPECT_EQ(status_of(), 11u);
        parts->attention.PropertyWrite(3, 0x190C, flow);
        EXPECT_EQ(status_of(), 9u);

        // Somebody looks only if that was asked.
        parts->attention.PropertyWrite(3, 0x190C, flow);
        // The eyes are closed in both passes, so the status may say so only in the pass where
        // attention is asked for.
        for (const bool asks : {false, true}) {
            parts->attention.PropertyWrite(3, 0x1909, asks);
            const Frame it = see({.eyes_open = false});
            EXPECT_EQ(it.attention().engagementStatus == CISP_FW_DETECTOR_NO_ATTENTION, asks);
        }
    });
}

TEST_F(Detectors, WithoutTheAcceleratorNobodyWaits) {
    with_detectors([&] {
        // Without a link the frame still comes back, with a header that lacks the mark for valid
        // data, and exposure hears nothing.
        const Frame alone = see({});
        EXPECT_EQ(alone.faces().header, 16u);
        EXPECT_EQ(parts->Told(), 0u);
        bind();
        EXPECT_EQ(see({}).faces().numResults, 1u);

        // The link goes while each filter has frames in networks: exposure hears of those that have
        // a face.
        for (int frame = 0; frame < 3; ++frame)
            post(parts->infrared, draw({}));
        // Takes the two oldest frames through the face network and on to the second detector. The
        // third stays in the first one, where no face is known yet.
        answer(0), answer(0);
        // This one is the frame seen before the three were posted. The two with a known face are
        // told only when the link goes, and the third never is.
        EXPECT_EQ(parts->Told(), 1u);
        accelerator.unbind();
        EXPECT_EQ(parts->Told(), 2u);
        see({});
        // The setting is written while no link is there and has to hold once one is bound.
        parts->attention.PropertyWrite(3, 0x18B0, 1);
        bind();
        const Frame next = see({});
        EXPECT_EQ(next.attention().status, 9u);
        EXPECT_EQ(next.attention().ux.singleFrameMode, 1);
    });
}

TEST_F(Detectors, ADeviceThatTheNetworkIsNotMadeForHasNoInfraredFaces) {
    // Has to come before with_detectors, which starts the engine with this platform.
    offer.platform = 162;
    with_detectors([&] {
        bind();
        parts->faces.PropertyWrite(0, 0x1808, 1); // for the wide camera's faces, too
        EXPECT_EQ(see({}).faces().header, 16u);
    });
}

// Ten streams a round each leave a frame with an accelerator that stays silent. Stopping has to
// give every frame back all the same, which the rig checks with its pools at the end.
TEST_F(Detectors, AnAcceleratorThatNeverAnswersCostsEachFilterOneBlock) {
    with_detectors([&] {
        for (int round = 0; round < 2; ++round) {
            bind();
            for (int stream = 0; stream < 10; ++stream) {
                post(parts->infrared, draw({}));
                for (CDcnProcFiske* const filter : parts->Filters())
                    filter->ChannelStop(3), filter->ChannelStart(3);
                parts->Told();
            }
            // Ten frames were posted but at most three calls got out, so a filter whose calls are
            // unanswered doesn't go on sending.
            EXPECT_LE(accelerator.calls.size(), 3u);
            accelerator.calls.clear();
            accelerator.unbind();
        }
        // After a new binding the filters have to work as if nothing had happened.
        bind();
        EXPECT_EQ(see({}).faces().numResults, 1u);
    });
}

// Sends frames while answers come in random order, the link goes and comes back, and the first
// filter is stopped and started. Counting what was told and what returned to the pool shows that
// no frame is lost or doubled.
TEST_F(Detectors, EachFrameLeavesOnceHoweverTheNetworksAnswer) {
    with_detectors([&] {
        bind();
        see({});
        for (const std::uint32_t slot : Accelerator::networks) // all frames show the same
            accelerator.outputs[slot] = compute(chip::builtin::procedure_of(slot, 0),
                                                chip::builtin::sample_inputs(slot, 0));
        // The fixed seed makes the random choices the same in each run.
        std::mt19937 random(1);
        std::size_t sent = 0, told = parts->Told();
        for (int n = 0; n < 1000; ++n) {
            // Draws only while a block is free, as draw expects to get a frame. Frames held up in
            // the networks thus slow the sending down.
            if (parts->blocks.pool.BufferInPoolGet() != 0) {
                post(parts->infrared, draw({}));
                ++sent;
            }
            // Goes on with a chance of two in three, so about two calls are answered in a pass if
            // enough are waiting.
            while (!accelerator.calls.empty() && random() % 3 != 0)
                answer(random() % accelerator.calls.size());
            if (n % 97 == 0) {
                accelerator.unbind();
                bind();
            }
            // Clearing the queue means that these answers never come, for the second filter
            // either. The last time is at n = 917, and the link still goes once more at 970, which
            // gives back what was waiting.
            if (n % 131 == 0) {
                parts->faces.ChannelStop(3);
                parts->faces.ChannelStart(3);
                accelerator.calls.clear();
            }
            told += parts->Told();
        }
        work();
        pellum::port::sleep(5);
        told += parts->Told();
        // Frames lost before their face was known are not told, hence the lower limit of three
        // quarters. The one more at the top is the frame seen before the loop, which told contains
        // and sent doesn't.
        EXPECT_GT(told, sent * 3 / 4);
        EXPECT_LE(told, sent + 1);
        EXPECT_EQ(parts->blocks.pool.BufferInPoolGet(), DetectorPair::buffers);
    });
}

// A frame of depths goes down its own pipe, and later infrared frames carry what was measured from
// it.
TEST_F(Detectors, DepthsTellHowFarAwayAFaceIs) {
    flow = KVZ_FLOW_AUTHENTICATION;
    with_detectors([&] {
        bind();
        const auto sent = [&](int share, std::int16_t safe) {
            Frame depth = parts->NextDepths();
            auto& section = *depth.host().section<sCIspMetaDataSharedDepth>();
            section.complete = 1;
            section.safe = safe;
            auto* const samples = static_cast<std::uint16_t*>(depth.small->DataPointer());
            // As 37 and 100 have no common factor, each hundred samples in a row holds exactly
            // share filled ones, well spread. A sample counts eighths, so 400 * 8 = 3200 stands
            // for a distance of 400.
            for (std::size_t i = 0; i < small_size / 2; ++i)
                samples[i] = static_cast<int>(i * 37 % 100) < share ? 400 * 8 : 0;
            post(parts->depths, depth);
            // A frame of depths isn't searched for faces: its section is valid but marked as
            // skipped.
            EXPECT_EQ(depth.faces().header, 16u | FD::withValidData | FD::skipped);
            const Attention& told = depth.attention();
            EXPECT_EQ(told.uxFeedback, safe == 0 ? 256u : 0u);
            return depth.record().frameCount;
        };
        const auto measured = [&](int share, std::int16_t safe = 1) {
            const std::uint32_t number = sent(share, safe);
            see({}); // it starts anew
            const Frame it = see({});
            // The number ties the distance to the very frame that was sent, so an older
            // measurement can't pass for it.
            EXPECT_EQ(it.attention().depthFrame, number);
            return it.attention().ux.depthDist;
        };
        EXPECT_NEAR(measured(100), 400, 1);
        // Empty samples don't pull the distance down: with 40 in a hundred filled it is still 400.
        // With 30 there are too few and no distance is given.
        EXPECT_NEAR(measured(40), 400, 1);
        EXPECT_LE(measured(30), 0);
        // Here only the effect counts: depths that are not safe keep the user from being engaged,
        // though the face is there and looks.
        measured(100, 0);
        const auto is_engaged = [&] {
            return (see({}).attention().header & Attention::isUserEngaged) != 0;
        };
        EXPECT_FALSE(is_engaged());
        pellum::port::sleep(600);
        EXPECT_TRUE(is_engaged()) << "nobody measures depths any more";
        // The same verdict again, but with no frame in between. It has to run out after the wait
        // just as the first one did.
        sent(100, 0); // the last frame of its flow
        pellum::port::sleep(600);
        EXPECT_TRUE(is_engaged()) << "what covered the projector then may be gone";
    });
}

TEST_F(Detectors, SomethingThatCoversTheCameraIsTold) {
    with_detectors([&] {
        bind();
        // Obstruction is looked for only after this is written.
        parts->attention.PropertyWrite(3, 0x1912, 1);
        const auto is_obstructed = [&](std::size_t share) {
            pellum::port::sleep(150); // older results don't count
            Frame it = draw({});
            // The frame has its own copy of the picture, so painting over it leaves the rig's
            // stored one as it is.
            auto* const samples = static_cast<std::uint16_t*>(it.small->DataPointer());
            // The first share percent of the samples become 0, and the rest vary between 4000 and
            // 7999 so that they don't look like one even surface. The limit lies between 20 and 30
            // percent.
            for (std::size_t i = 0; i < small_size / 2; ++i)
                samples[i] = i * 100 < share * small_size / 2 ? 0 : 4000 + i * 7919 % 4000;
            post(parts->infrared, it);
            work();
            const Attention& section = it.attention();
            // Shows that the search has run on this frame. Without it, a clear header could also
            // mean that nobody looked.
            EXPECT_EQ(section.status & Attention::obstructionDone, Attention::obstructionDone);
            return (section.header & Attention::isCameraObstructed) != 0;
        };
        EXPECT_FALSE(is_obstructed(20));
        EXPECT_TRUE(is_obstructed(30));
    });
}

TEST_F(Detectors, AReplayedFrameGivesTheSameFaces) {
    constexpr std::size_t overrides = 38, has_time = 5, time = 8;
    // The section with an engineer's overrides has to be in the layout before the pair is built.
    layout.enable(overrides, true);
    with_detectors([&] {
        bind();
        // Larger faces before and after the frame change what the filters remember. A replay that
        // used this memory would give another distance or time.
        see({.size = 100});
        const Frame first = see({});
        // A copy, because the replay writes its results into the same section that faces() refers
        // to.
        const FD before = first.faces();
        see({.size = 100});
        const auto replay = [&](const Frame& it) {
            // Marks the frame as a replayed one; the picture is then put back and the frame goes
            // down the pipe again.
            it.host().section<sCIspMetaDataSharedInput>()->origin = 2;
            std::memcpy(it.small->DataPointer(), picture_of({}).small.data(), small_size);
            post(parts->infrared, it);
            work();
        };
        replay(first);
        const FD& after = first.faces();
        EXPECT_EQ(after.fdInfo[0].distance, before.fdInfo[0].distance);
        EXPECT_EQ(after.timestamp, before.timestamp);
        EXPECT_EQ(after.fdInfo[0].x, before.fdInfo[0].x);

        // An engineer may have given it another time.
        constexpr std::uint64_t other = 12'345'678'901;
        // Byte 5 says that a time is given, and bytes 8 to 15 hold it. It is copied as bytes, so
        // the section's alignment doesn't matter.
        const std::span section = first.host().bytes(overrides);
        section[has_time] = std::byte{1};
        std::memcpy(&section[time], &other, sizeof(other));
        replay(first);
        EXPECT_EQ(first.faces().timestamp, other);

        // Its eyes are still open, whoever has closed them since.
        see({});
        const Frame open = see({});
        // Kept as a number before the replay overwrites it. Five frames with closed eyes follow
        // and must not show in the replayed score.
        const float score = open.attention().eyesScore;
        for (int frame = 0; frame < 5; ++frame)
            see({.eyes_open = false});
        replay(open);
        EXPECT_EQ(open.attention().eyesScore, score);
    });
}

// With two sections missing, faces still have to be found and told. Then come frames that can't be
// worked on, and the last good frame shows that none of them stopped the filters.
TEST_F(Detectors, AHostMayLeaveSectionsOut) {
    layout.enable(Attention::section, false);
    layout.enable(44, false);
    with_detectors([&] {
        bind();
        EXPECT_EQ(see({}).faces().numResults, 1u);
        EXPECT_EQ(parts->Told(), 1u);
        const Frame depth = parts->NextDepths();
        post(parts->depths, depth);
        post(parts->infrared, depth); // it isn't of that kind
        // First the frame lacks its small picture, then the start of its block is wiped as well.
        Frame broken = draw({});
        broken.small.Release();
        post(parts->infrared, broken);
        std::memset(broken.block->DataPointer(), 0, 1000);
        post(parts->infrared, broken);
        EXPECT_EQ(see({}).faces().numResults, 1u);
    });
    EXPECT_THAT(log, HasSubstr("pde meta  section (44) not enabled"));
}

TEST_F(Detectors, EngineersCanPutAFaceThereAndTestTheNetworks) {
    with_detectors([&] {
        bind();
        CFDDcnProcFiske& faces = parts->faces;
        faces.PropertyWrite(3, 0x1807, 0x80808080);
        faces.PropertyWrite(1, 0x1807, 0); // not for that channel
        const Frame fake = see({});
        // The result has to be exactly the face that was put there, not the one on the card, which
        // the network would place near 538, 574 as a centre.
        const FD::Face& face = fake.faces().fdInfo[0];
        EXPECT_EQ(std::tuple(face.x, face.y, face.width, face.height, face.score),
                  std::tuple(552, 656, 552, 656, 0.995f));
        faces.PropertyWrite(0, 0x1807, 0);
        // Values out of range are refused with -1 instead of being cut to fit.
        EXPECT_EQ(faces.PropertyWrite(3, 0x1800, 3), -1);
        EXPECT_EQ(faces.PropertyWrite(3, 0x1811, 1'000'000'000), -1);
        EXPECT_EQ(parts->attention.PropertyWrite(3, 0x1900, 3), -1);

        // Only the lines of the networks' tests may be in the log at the end, as it is searched
        // for failures too.
        log.clear();
        faces.PropertyWrite(3, 0x1810, 1);
        faces.PropertyWrite(3, 0x1813, 2); // one frame of three
        parts->attention.PropertyWrite(3, 0x1910, 1);
        std::size_t judged = 0;
        for (int frame = 0; frame < 6; ++frame)
            judged += see({}).faces().numResults;
        // Of six frames only every third is judged, which makes two.
        EXPECT_EQ(judged, 2u);
        parts->attention.PropertyWrite(3, 0x1912, 1); // looks for obstruction now
        for (int frame = 0; frame < 3; ++frame)
            see({});
        pellum::port::sleep(5);
    });
    // Pass and the name of the check are searched for as one text, with the codes that colour the
    // word green. A pass of another check therefore can't stand in for it.
    for (const char* const what : {"FD Net output verification", "FD final result verification",
                                   "AD GOC Output (Net Input) Verification",
                                   "AD Net output Verification", "AD final result verification",
                                   "OD Net output Verification", "OD final result verification"})
        EXPECT_THAT(log, HasSubstr(std::string("\033[32mPass\033[39m ") + what));
    EXPECT_THAT(log, testing::Not(HasSubstr("Fail")));
}

// Feeds random settings, network outputs and records into both filters. It expects no particular
// result: the frames have to keep coming and, at the end, all buffers have to be back.
TEST_F(Detectors, AnythingIsTaken) {
    with_detectors([&] {
        bind();
        std::mt19937 random(2);
        const auto fill = [&](void* to, std::size_t size) {
            std::generate_n(static_cast<std::uint8_t*>(to), size,
                            [&] { return static_cast<std::uint8_t>(random()); });
        };
        for (int n = 0; n < 250; ++n) {
            // Half of the values are from 0 to 3, since numbers from the full range would hardly
            // ever hit a switch or a small choice.
            const std::uint32_t value = random() % 2 ? random() : random() % 4;
            if (const std::uint32_t id = 0x1800 + random() % 0xC0; id != 0x1814 && id != 0x18A3)
                parts->faces.PropertyWrite(random() % 4, id, value);
            // Goes from 0x18B0 to 0x1914 and leaves out the last. For the face filter the range is
            // 0x1800 to 0x18BF without two.
            if (const std::uint32_t id = 6320 + random() % 101; id != 6420)
                parts->attention.PropertyWrite(random() % 4, id, value);
            // The random settings may have turned single frame mode on, so every eighth pass turns
            // it off in both filters.
            if (n % 8 == 0) {
                parts->faces.PropertyWrite(3, 0x18B0, 0);
                parts->attention.PropertyWrite(3, 0x18B0, 0);
            }
            for (const std::uint32_t slot : Accelerator::networks) {
                accelerator.outputs[slot].resize(slot == 0 ? 65536 : slot == 2 ? 128 : 8192);
                fill(accelerator.outputs[slot].data(), accelerator.outputs[slot].size());
            }
            Frame it = draw({});
            it.host().section<sCIspMetaDataSharedInput>()->origin = random() % 3;
            fill(&it.faces(), sizeof(FD));
            // Gives -1 to 4. The cast comes before the subtraction, as an unsigned 0 would wrap
            // around.
            it.record().ae.irMarker = static_cast<int>(random() % 6) - 1;
            post(parts->infrared, it);
            if (!accelerator.calls.empty()) answer(0);
            // Writes over the faces once more after the first answer, while the frame can still be
            // on its way through the second detector.
            fill(it.faces().fdInfo, 88);
            work();
            parts->Told();
        }
    });
}

} // namespace
} // namespace camera::test
