/*
 * Sends single frames through the depth filter against a scripted engine and checks what reaches
 * the engine, the sink, the face recogniser's queue and the capture. Each test runs its steps
 * inside streaming(), where ready() commonly comes first, as a frame is measured only with a
 * calibration, a size and a reference. Reading a queue empties it, so a check sees what came since
 * the last one, while engine.passes grows until a test clears it. Two things can be held up on
 * purpose: the engine by engine.hangs, until finish(), and the host's answers by a stalled
 * RpcServer.
 */
#include "camera/common/SysUtil.h"
#include "camera/common/test/client.h"
#include "camera/filters/PDE/LastFace.h"
#include "camera/filters/PDE/test/depth_rig.h"
#include "chip/devices/calibration/depth_module.h"
#include "chip/host/camera/projector_solver.h"

namespace camera::test {
namespace {

using testing::Each, testing::ElementsAre, testing::IsEmpty, testing::SizeIs;

struct DepthFilter : DepthRig {
    // Counts since the last check, so a test that has made passes or maps in between must clear
    // them first. The passes are cleared here; the maps are gone once sent() has read them.
    void expect_map(bool made) {
        EXPECT_EQ(engine.passes.size(), made ? 1u : 0u);
        EXPECT_THAT(sent(*to_sink), SizeIs(made ? 1 : 0));
        engine.passes.clear();
    }
    // Empties the queue without waiting and keeps the order. Each word is a dot pattern, with
    // 0x10000 added when something is too close: 0x10000 | sparse says that sparse dots found the
    // camera covered, plain sparse that the view is free.
    std::vector<std::uint32_t> told_to_capture() {
        std::vector<std::uint32_t> words;
        for (pellumMsg message; to_capture->Pend(&message, 0) == 0;)
            words.push_back(load<std::uint32_t>(message.data.bytes));
        return words;
    }
    int write(std::uint32_t property, std::uint32_t value) {
        return filter->PropertyWrite(infrared, property, value);
    }
};

// The engine's addresses have 32 bits and a pointer here may have 64, so both sides are compared
// by their low half.
std::uint32_t low(const void* pointer) {
    return static_cast<std::uint32_t>(reinterpret_cast<std::uintptr_t>(pointer));
}

TEST_F(DepthFilter, AFrameWithDotsBecomesADepthMap) {
    streaming([&] {
        ready();
        frame(sparse);
        ASSERT_THAT(engine.passes, SizeIs(1));
        const auto maps = sent(*to_sink);
        ASSERT_THAT(maps, SizeIs(1));
        // The outputs begin at index 1, so output n of DepthOutputs is buffers[n + 1]; depth is
        // the last, at 5, and the disparities are at 1.
        ASSERT_THAT(maps[0].buffers, SizeIs(6));
        EXPECT_EQ(maps[0].frame, 1u);
        // Depth has the bit of the second channel, whatever its block.
        EXPECT_EQ(engine.passes[0].outputs[1].address, low(maps[0].buffers[5]->DataPointer()));
        EXPECT_EQ(engine.passes[0].outputs[8].address, low(maps[0].buffers[1]->DataPointer()));
        EXPECT_THAT(sent(*to_faces), SizeIs(1));

        EXPECT_EQ(report().complete, 1);
        EXPECT_EQ(report().format, 0x11007u);
        EXPECT_EQ(report().reference, 0);
        EXPECT_EQ(report().matches, 20000u);
        EXPECT_EQ(report().safe, 1);
        EXPECT_DOUBLE_EQ(double{report().ir.centre[0]}, width / 2);
    });
}

TEST_F(DepthFilter, OnlyFramesWithDotsThatNobodyRecognisesFacesByAreMeasured) {
    streaming([&] {
        // The two refusals before ready() differ: this frame has neither calibration nor size, the
        // next has both and lacks just the reference.
        frame(sparse);
        expect_map(false);
        calibrate();
        configure();
        frame(sparse);
        expect_map(false); // no reference
        ready();

        // The inner lambda copies its values, since the arguments are gone by the time that
        // frame() runs the edit.
        const auto face = [](std::int32_t flow, std::uint8_t request, bool isCaptured = true) {
            return [=](sMetaData& meta) {
                meta.ae.irMarker = flow;
                meta.ae.bracketMode = request;
                meta.ae.bracketingCapture = isCaptured;
            };
        };
        // Rows that differ in one value show what decides. An authentication's dots are left alone
        // when they are captured for it and measured when they aren't; coaching is refused only
        // together with its own request; and RAW12 refuses a sparse frame that the first row
        // accepts.
        const struct {
            std::uint32_t pattern;
            Edit edit;
            bool measured;
        } cases[] = {
            {sparse, nullptr, true},
            {dense, nullptr, true},
            {5, nullptr, false},
            {0, nullptr, false},
            {flood, nullptr, false},
            {sparse, face(KVZ_FLOW_AUTHENTICATION, 0), false},
            {sparse, face(KVZ_FLOW_AUTHENTICATION, 0, false), true}, // the host's own dots
            {sparse, face(KVZ_FLOW_ENROLLMENT, 0), true},
            {sparse, face(KVZ_FLOW_AUTHENTICATION_COACHING_3DOD, 0), true},
            {sparse, face(KVZ_FLOW_AUTHENTICATION_COACHING_3DOD, REQUEST_COACHING), false},
            {sparse, [](sMetaData& meta) { meta.format.pixelFormat = FE_PIXEL_FORMAT_RAW12; },
             false},
        };
        for (const auto& [pattern, edit, measured] : cases) {
            SCOPED_TRACE(&pattern - &cases[0].pattern);
            frame(pattern, 25, edit);
            expect_map(measured);
            // A frame that isn't measured gets a report too, with complete at 0.
            EXPECT_EQ(report().complete, measured);
        }

        // They still tell the reference that would have been taken.
        frame(flood, 61, [](sMetaData& meta) { meta.ae.probeMode = 4; });
        // The type is 0x100, plus 27 for each step of the dot mode, plus the index for the
        // temperature. Here 2 * 27 + 2 gives 0x138: the second block, and the warmest reference at
        // 61 degrees.
        EXPECT_EQ(report().referenceType, 0x100u + 2 * 27 + 2);
        EXPECT_EQ(report().format, 0x11007u);
        EXPECT_NE(double{report().projectorT[0]}, 0);
        // This property has even a flood frame measured, which the table above refuses. It is put
        // back to 0 so that the last case shows the effect of 0x4017 alone.
        write(0x400D, 1);
        engine.passes.clear();
        frame(flood);
        expect_map(true);
        write(0x400D, 0);
        // With this one set, an authentication's captured dots are measured as well, the very case
        // that the table has as refused.
        write(0x4017, 1);
        frame(sparse, 25, face(KVZ_FLOW_AUTHENTICATION, 0));
        expect_map(true);
    });
}

TEST_F(DepthFilter, TheReferenceFollowsTheProjectorsTemperature) {
    streaming([&] {
        ready();
        std::vector<std::uint32_t> types;
        // The values lie on both sides of each change: index 0 still holds at 29 degrees, 1 has
        // taken over at 31, and 2 by 55. At 90 the last one stays, as there is none beyond it.
        for (const float temperature : {20.0f, 29.0f, 31.0f, 55.0f, 90.0f}) {
            frame(sparse, temperature);
            // What is left is the index within the sparse block. The subtraction is unsigned, so a
            // type from a lower block would wrap to a huge number and fail the comparison.
            types.push_back(report().referenceType - 0x100 - 27);
        }
        EXPECT_THAT(types, ElementsAre(0, 0, 1, 2, 2));
        // The report could name a reference that the engine never got. Five passes with three
        // different addresses show that the choice reaches the engine.
        std::set<std::uint32_t> addresses;
        for (const auto& pass : engine.passes)
            addresses.insert(pass.reference.address);
        EXPECT_THAT(addresses, SizeIs(3));

        // The property overrules the temperature: a frame at 20 degrees would take index 0, and
        // now takes 2.
        write(0x400C, 1);
        frame(sparse, 20);
        EXPECT_EQ(report().referenceType, 0x100u + 27 + 2);
        EXPECT_EQ(report().reference, 1002);
    });
}

// Sizes are the host's.
TEST_F(DepthFilter, TheEngineGetsNoBufferThatIsTooSmall) {
    streaming([&] {
        ready();
        // Width and height have limits of their own, and 576 x 528 meets both exactly. 577 x 400
        // has fewer depths, 230800 against 304128, and is refused all the same. Rows of 552 are
        // padded to 576, so 552 x 529 needs one row more than there is.
        for (const auto& [columns, rows, depth] : {std::tuple(552, 512, true),
                                                   {576, 528, true},
                                                   {577, 400, false},
                                                   {552, 529, false},
                                                   {0, 0, false}}) {
            configure(std::uint16_t(columns), std::uint16_t(rows));
            frame(sparse);
            const auto maps = sent(*to_sink);
            ASSERT_THAT(maps, SizeIs(1));
            // A depth that doesn't fit leaves its place in the message empty instead of stopping
            // the map, so whoever reads the sink must check that buffer before use.
            EXPECT_EQ(maps[0].buffers.back().get() != nullptr, depth) << columns << "x" << rows;
            EXPECT_TRUE(maps[0].buffers[1]) << "the disparities have a size of their own";
        }
        // With no matches the view counts as covered. The sizes that follow are too large for any
        // map to go out, yet the capture must be told, since the lasers depend on it.
        engine.matches = 0;
        for (const auto& [columns, rows] : {std::pair(1025, 10), {65535, 65535}}) {
            configure(std::uint16_t(columns), std::uint16_t(rows));
            frame(sparse);
            EXPECT_THAT(sent(*to_sink), IsEmpty());
            EXPECT_THAT(told_to_capture(), testing::Contains(0x10000 | sparse));
        }
        engine.passes.clear();
        configure();
        // Given with 1 as its last argument, the reference replaces the good one and can't be
        // used. Loading it again without that argument is enough to have maps back.
        reference(sparse, 0, 20, 1);
        frame(sparse, 20);
        expect_map(false);
        reference(sparse, 0, 20);
        frame(sparse, 20);
        expect_map(true);

        // A calibration for frames that are 8 rows taller than the camera's doesn't apply to them,
        // so they aren't measured, though size and references are in place.
        sCIspCmdChTarsaCalibration larger = module(width, height + 8);
        calibrate(larger);
        frame(sparse);
        expect_map(false);
    });
}

TEST_F(DepthFilter, RoomForMorePointsThanTheEngineCountsIsFilledInPart) {
    // Set before streaming() as the room that the host lends for the points. The pass must still
    // write them, and the map must still carry their buffer.
    points_size = 3 * 64064;
    streaming([&] {
        ready();
        frame(sparse);
        const auto maps = sent(*to_sink);
        ASSERT_THAT(maps, SizeIs(1));
        EXPECT_TRUE(maps[0].buffers[1 + DepthOutputs::GMS]);
        EXPECT_TRUE(engine.passes.back().outputs.contains(PDE_WRITE_GMS));
    });
}

TEST_F(DepthFilter, FramesWaitForTheEngineAndAStopForNobody) {
    streaming([&] {
        ready();
        engine.hangs = true;
        // While the engine hangs, one pass has begun and the other frames queue up. Fifteen of the
        // sixteen come out in order after finish().
        for (int i = 0; i < 16; ++i)
            frame(sparse);
        EXPECT_THAT(engine.passes, SizeIs(1));
        // Cleared before finish(), or the next pass from the queue would hang in its turn.
        engine.hangs = false;
        engine.finish();
        pellum::port::sleep(20);
        std::vector<std::uint32_t> frames;
        for (const Sent& map : sent(*to_sink))
            frames.push_back(map.frame);
        sent(*to_faces);
        // The sixteenth found the queue full.
        EXPECT_THAT(frames, ElementsAre(1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15));

        engine.hangs = true;
        // One frame is in the hung engine and one waits behind it. The stop must succeed without
        // either being finished, switch the engine's power off and give back every buffer, or the
        // pools would run dry over later streams.
        frame(sparse), frame(dense);
        EXPECT_EQ(filter->ChannelStop(infrared, 1500), 0);
        EXPECT_FALSE(board.power_manager().on(PowerDomain_Id_Fiske_TARSA));
        for (const Pool* const pool : pools)
            EXPECT_EQ(pool->pool.BufferInPoolGet(), buffers);

        engine.hangs = false;
        filter->ChannelStart(infrared);
        // The size ends with the stream and must be given again; calibration and references are
        // still there, as the map below shows.
        configure();
        engine.passes.clear();
        frame(sparse);
        expect_map(true);
    });
}

TEST_F(DepthFilter, ACoveredCameraIsToldOnEachFrameAndAFreeOneOnce) {
    streaming([&] {
        ready();
        // The limit lies between 10000 and 10001 matches. 10001 tells that the view is free, 10002
        // adds nothing new, 10000 and 0 each tell that it is covered, and 10001 frees it once
        // more: four words for five frames.
        for (const std::uint32_t matches : {10001, 10002, 10000, 0, 10001}) {
            engine.matches = matches;
            frame(sparse);
        }
        EXPECT_THAT(told_to_capture(),
                    ElementsAre(sparse, 0x10000 | sparse, 0x10000 | sparse, sparse));

        // An identification's capture takes that back only when no other dots show it any more.
        const auto capture = [](sMetaData& meta) {
            meta.timestamp = 2;
            meta.ae.irMarker = KVZ_FLOW_AUTHENTICATION;
            meta.ae.bracketingCapture = true;
        };
        engine.matches = 0;
        frame(sparse, 25, [](sMetaData& meta) { meta.timestamp = 2; });
        // An older frame arrives after a newer one. Were its number taken for that of the latest
        // finding, the finding would look 40 frames old, past the 30 after which it lapses below,
        // and the capture that follows would free the view too soon.
        frame(sparse, 25, [](sMetaData& meta) {
            meta.timestamp = 1; // it has waited long
            meta.frameCount -= 40;
        });
        frame(sparse, 25, capture);
        EXPECT_THAT(told_to_capture(), ElementsAre(0x10000 | sparse, 0x10000 | sparse));
        // Thirty frames without dots let the finding lapse, so that the same capture, which
        // changed nothing before, now frees the view.
        for (int i = 0; i < 30; ++i)
            frame(flood);
        frame(sparse, 25, capture);
        EXPECT_THAT(told_to_capture(), ElementsAre(sparse));
        // With this value low-power dots are told as free both times, first though they have no
        // reference and then though the engine finds no matches.
        write(0x401B, 3);
        engine.matches = 0;
        frame(CISP_PROJECTOR_SUBMODE_SPARSE_LOWPOWER);
        reference(CISP_PROJECTOR_SUBMODE_SPARSE_LOWPOWER, 0, 20);
        frame(CISP_PROJECTOR_SUBMODE_SPARSE_LOWPOWER);
        EXPECT_THAT(told_to_capture(), ElementsAre(CISP_PROJECTOR_SUBMODE_SPARSE_LOWPOWER,
                                                   CISP_PROJECTOR_SUBMODE_SPARSE_LOWPOWER));

        // What an identification's last try may do ends with the stream, whoever else streams.
        filter->ChannelStart(RGB_CAM_CH);
        filter->ChannelStop(infrared, 1500);
        filter->ChannelStart(infrared);
        frame(CISP_PROJECTOR_SUBMODE_SPARSE_LOWPOWER);
        EXPECT_THAT(told_to_capture(),
                    ElementsAre(0x10000 | CISP_PROJECTOR_SUBMODE_SPARSE_LOWPOWER));
        filter->ChannelStop(RGB_CAM_CH, 1500);
    });
}

TEST_F(DepthFilter, ACoveredCameraIsToldThoughTheHostHasLentNothing) {
    streaming([&] {
        ready();
        engine.matches = 0;
        // Without the host's block there is nobody to send a map to. The warning must not depend
        // on it, because it protects whoever is close to the projector. post() leaves the pattern
        // to the edit, so it is set here.
        post(
            *in, [](sMetaData& meta) { meta.projector.evaluation = sparse; },
            [](std::vector<CBuffer*>& all) { all[DepthFrame::HOST_METADATA] = nullptr; });
        EXPECT_THAT(told_to_capture(), ElementsAre(0x10000 | sparse));
        EXPECT_THAT(sent(*to_sink), IsEmpty());
    });
}

TEST_F(DepthFilter, ACoveredCameraIsToldThoughNoMapFitsIntoWhatTheHostHasLent) {
    map_rows = 1;
    streaming([&] {
        ready();
        // With a single row of room and no pool for the points, nothing that the host has lent can
        // take a result. The frame must be looked at for closeness all the same.
        filter->BindBufferPool(infrared, 0, DepthOutputs::GMS, nullptr);
        filter->calibration.End(GMC_PASSED); // which has room of its own
        engine.matches = 0;
        frame(sparse);
        EXPECT_THAT(told_to_capture(), ElementsAre(0x10000 | sparse));
        EXPECT_THAT(sent(*to_sink), IsEmpty());
    });
}

/// Whoever has loaded no references at all may be recording them, and needs whole dots.
TEST_F(DepthFilter, DotsThatCantBeMeasuredCountAsTooCloseOnceThereAreReferences) {
    constexpr std::uint32_t weak = CISP_PROJECTOR_SUBMODE_SPARSE_LOWPOWER;
    const auto in_other_format = [](sMetaData& meta) {
        meta.format.pixelFormat = FE_PIXEL_FORMAT_RAW12;
    };
    const auto captured = [](sMetaData& meta) {
        meta.ae.irMarker = KVZ_FLOW_AUTHENTICATION;
        meta.ae.bracketingCapture = true;
    };
    streaming([&] {
        // Neither frame is told as too close, the first without a calibration and the second with
        // one, because no reference has been loaded at all.
        frame(sparse);
        calibrate(), configure();
        frame(sparse);
        EXPECT_THAT(told_to_capture(), IsEmpty());

        ready();
        // ready() has loaded references, though none for these weak dots. From then on dots that
        // can't be measured count as covered, since nothing shows that the view is free.
        frame(weak);
        EXPECT_THAT(told_to_capture(), ElementsAre(0x10000 | weak));
        frame(sparse);
        EXPECT_THAT(told_to_capture(), ElementsAre(sparse)) << "the view is free";
        frame(sparse, 25, in_other_format);
        EXPECT_THAT(told_to_capture(), ElementsAre(0x10000 | sparse));
        // A flood frame has no dots to judge by, and a frame captured for an authentication isn't
        // this filter's to measure, so neither may say anything about closeness.
        frame(flood), frame(weak, 25, captured);
        EXPECT_THAT(told_to_capture(), IsEmpty());
    });
}

TEST_F(DepthFilter, WhatIsSetUpForTheNextStreamOutlivesTheEndOfAnothers) {
    streaming([&] {
        ready();
        filter->ChannelStart(RGB_CAM_CH);
        frame(sparse);
        expect_map(true);
        filter->ChannelStop(infrared, 1500);
        // The next infrared stream gets its size while colour still runs. The end of colour, which
        // comes after, must not wipe it.
        configure();
        filter->ChannelStop(RGB_CAM_CH, 1500);
        // The first stream uses the size from above and makes a map. Its end uses that size up, so
        // the second stream, which gets none, makes no map and still warns.
        for (const bool set_up : {true, false}) {
            filter->ChannelStart(infrared);
            engine.matches = 0;
            frame(sparse);
            EXPECT_THAT(sent(*to_sink), SizeIs(set_up));
            // The lasers spare what is close all the same.
            EXPECT_EQ(told_to_capture().back(), 0x10000 | sparse);
            filter->ChannelStop(infrared, 1500);
        }
        // Left running, as the body found it.
        filter->ChannelStart(infrared);
    });
}

TEST_F(DepthFilter, APropertyWritesOnlyHarmlessRegistersOfAnEngineThatIsOn) {
    streaming([&] {
        ready();
        // A write takes two steps, first the place and then the value. The place serves for one
        // write only, so a second value without a new place is refused.
        const auto poke = [&](std::uint32_t offset) {
            write(0x400A, offset);
            return write(0x400B, 77);
        };
        // The same write is refused here and accepted after a frame, as the engine has no power
        // until the first one needs it.
        EXPECT_NE(poke(0x9000), 0);
        frame(sparse);
        EXPECT_EQ(poke(0x9000), 0);
        EXPECT_EQ(engine.registers.at(0x9000), 77u);
        EXPECT_NE(write(0x400B, 78), 0) << "each write needs a place";
        // Among these, 0x9001 isn't a multiple of four, and 0xFFFFFFF0 is so high that a sum with
        // it can wrap round 32 bits, so a range check must hold for it too.
        for (const std::uint32_t offset :
             {0x3Cu, 0x9001u, 0x1E050u, 0x1F058u, 0x40000u, 0xFFFFFFF0u})
            EXPECT_NE(poke(offset), 0) << offset;
        EXPECT_EQ(write(0x4009, 1), 0);
        EXPECT_EQ(write(0x401C, 1), 0);
    });
}

TEST_F(DepthFilter, TheCalibrationTravelsBothWays) {
    streaming([&] {
        auto answer = std::make_unique<sCIspCmdChPDECalDataGet>();
        auto given = std::make_unique<sCIspCmdChPDECalDataSet>();
        // Asking before there is a calibration isn't an error: the call succeeds and valid stays
        // 0. Setting one from an empty structure is.
        EXPECT_EQ(filter->CalDataGet(infrared, answer.get()), 0);
        EXPECT_EQ(answer->valid, 0);
        EXPECT_NE(filter->CalDataSet(infrared, given.get()), 0);

        ready();
        frame(sparse);
        EXPECT_EQ(filter->CalDataGet(infrared, answer.get()), 0);
        EXPECT_EQ(answer->valid, 1);
        EXPECT_EQ(answer->defaultShiftX, -212);
        EXPECT_EQ(answer->config.outputWidth, 552);
        EXPECT_EQ(answer->shift.shiftX, -212);
        EXPECT_NE(answer->shift.s2dScale, 0);
        // The calibration travels as plain bytes, so it is copied into its type, changed in one
        // value and copied back.
        auto module = load<sCIspCmdChTarsaCalibration>(answer->calibration);
        module.projectorT[0] = -30;
        std::memcpy(given->calibration, &module, sizeof(module));
        EXPECT_EQ(filter->CalDataSet(infrared, given.get()), 0);
        // Kept from the frame before, so that the comparison shows the new projector position in
        // the engine's registers and not just in the report.
        const tarsaRegs_t before = engine.registers;
        frame(sparse);
        EXPECT_EQ(double{report().projectorT[0]}, -30);
        EXPECT_NE(engine.registers.at(TARSA_S2D + 4), before.at(TARSA_S2D + 4));

        // A file too short for a calibration is refused, and the one before it doesn't stay in
        // force: the next frame isn't measured.
        const std::byte few[100] = {};
        EXPECT_NE(filter->TarsaSetCalib(infrared, file(255, few)), 0);
        engine.passes.clear(), sent(*to_sink);
        frame(sparse);
        expect_map(false);
    });
}

TEST_F(DepthFilter, TheHostGetsTheDepthOfAFrameThatItHasSentBack) {
    streaming([&] {
        ready();
        // One buffer of 100 rows, each of 256 half floats at 2 bytes, which makes 512 bytes a row.
        Pool mine("Mine", 1, 512 * 100, 512);
        HeldBuffer depth = HeldBuffer::From(&mine.pool);
        // Plays the host that returns a frame: the block names the size that he wants, and his
        // buffer for the depth comes last in the list. Of the two kinds tried below, 9 starts a
        // pass and 8 doesn't.
        const auto again = [&](std::uint16_t kind) {
            post(
                *in, [&](sMetaData& meta) { meta.projector.evaluation = sparse; },
                [&](std::vector<CBuffer*>& all) {
                    const HostBlock block(all[2]);
                    block.section<sCIspMetaDataSharedInput>()->origin = 1;
                    auto& wanted = *block.section<sCIspMetaDataSharedOutput>();
                    wanted.filled = kind;
                    wanted.size = {256, 100};
                    all.push_back(depth.get());
                });
        };
        configure(552, 512, DepthRequest::HALF_FLOAT);
        again(8);
        EXPECT_THAT(engine.passes, IsEmpty());
        again(9);
        ASSERT_THAT(engine.passes, SizeIs(1));
        EXPECT_EQ(engine.passes[0].outputs[1].address, low(depth->DataPointer()));
        EXPECT_EQ(engine.passes[0].outputs[1].size, 512u * 100);
        EXPECT_EQ(engine.registers.at(0x1A018) & 3, 3u) << "half floats, as the stream has them";
        EXPECT_THAT(sent(*to_faces), SizeIs(1));
        // The host has the buffer already, so no map goes to the sink. A count of 1 then shows
        // that the filter has let go of it and that only the test holds it.
        EXPECT_THAT(sent(*to_sink), IsEmpty());
        EXPECT_EQ(depth->GetRetain(), 1);
        depth.Release();

        frame(sparse);
        // A row of 552 depths is 1104 bytes, padded to 1152. The host's 256 x 100 held for his one
        // frame and hasn't replaced the stream's size.
        EXPECT_EQ(engine.passes[1].outputs[1].size, 1152u * 512) << "the stream's own size";
    });
}

TEST_F(DepthFilter, AFrameThatMendsTheCalibrationIsHeldUntilItsResult) {
    chip::RpcServer server{host};
    streaming([&] {
        const Client client;
        ready();
        server.stall(true);
        const auto calibration_frame = [&](std::uint32_t pattern) {
            frame(pattern, 25, [](sMetaData& meta) {
                meta.ae.irMarker = KVZ_FLOW_ENROLLMENT;
                meta.ae.bracketMode = REQUEST_CALIBRATION;
            });
        };
        calibration_frame(sparse);
        ASSERT_THAT(engine.passes, SizeIs(1));
        // Each count is 0 or 1, so a sum of 2 means that channels 3 and 10 are both written.
        EXPECT_EQ(engine.passes[0].outputs.count(3) + engine.passes[0].outputs.count(10), 2u);
        engine.passes.clear();
        EXPECT_THAT(sent(*to_sink), IsEmpty());
        // The camera's buffer stays out of the pool and the map is withheld for as long as the
        // host owes his answer; both checks would fail if the frame were let go after its pass.
        EXPECT_EQ(pools[0]->pool.BufferInPoolGet(), buffers - 1);
        server.stall(false);
        pellum::port::sleep(5);
        EXPECT_EQ(pools[0]->pool.BufferInPoolGet(), buffers);
        frame(sparse);
        expect_map(true);

        // The request alone holds nothing: without a pattern there is no pass, and so no result to
        // wait for.
        calibration_frame(CISP_PROJECTOR_SUBMODE_NONE);
        EXPECT_THAT(engine.passes, IsEmpty());
        sent(*to_faces);
        EXPECT_EQ(pools[0]->pool.BufferInPoolGet(), buffers)
            << "one that isn't measured isn't held";
    });
}

TEST_F(DepthFilter, WhatIsTooCloseIsSeenWhileTheHostHasTheCallThatAFrameWaitsFor) {
    chip::RpcServer server{host};
    // He finds where the projector has turned only when the frame is measured again.
    double status = -1;
    server.serve(sGMCParams::procedure, [&](chip::RpcServer::Buffers all) {
        std::memcpy(all[2].data() + offsetof(sGMCParams, results.status), &status, sizeof(status));
        status = 0;
        return EXE_STATUS_OK;
    });
    // Findings are weighed by their age, so these frames carry the present time; those that wait
    // out the stall are old by the time they are measured again.
    const auto now = [](sMetaData& meta) { meta.timestamp = IspTimeCodeGet(); };
    streaming([&] {
        const Client client;
        ready();
        write(0x4010, face_timeout_for_tests);
        server.stall(true);
        frame(sparse, 25, [&](sMetaData& meta) {
            now(meta);
            meta.ae.irMarker = KVZ_FLOW_ENROLLMENT;
            meta.ae.bracketMode = REQUEST_CALIBRATION;
        });
        told_to_capture();
        engine.matches = 0;
        const auto lose_block = [](std::vector<CBuffer*>& all) { all[2] = nullptr; };
        const auto with_dots = [&](sMetaData& meta) {
            now(meta);
            meta.projector.evaluation = sparse;
        };
        // This frame is looked at and warned about, then given back at once: the pool still lacks
        // only the frame that waits for the host.
        post(*in, with_dots, lose_block);
        EXPECT_THAT(told_to_capture(), ElementsAre(0x10000 | sparse));
        EXPECT_EQ(pools[0]->pool.BufferInPoolGet(), buffers - 1) << "nobody can be told its map";
        // As many frames as the pool has buffers. Each is judged for closeness on arrival, but
        // five at most are kept for their maps; with the one that waits for the host that makes
        // six, and the rest go back.
        for (std::size_t i = 0; i < buffers; ++i) {
            frame(sparse, 25, now);
            EXPECT_THAT(told_to_capture(), ElementsAre(0x10000 | sparse)) << i;
        }
        EXPECT_EQ(pools[0]->pool.BufferInPoolGet(), buffers - 6) << "the camera needs the others";
        EXPECT_THAT(sent(*to_sink), IsEmpty());
        // The five are measured again, now with a free view. That must not be told, since they
        // show what was there before the stall; the next fresh frame may tell it.
        engine.matches = 20000;
        server.stall(false);
        pellum::port::sleep(20);
        EXPECT_EQ(filter->calibration.gmcState, GMC_PASSED);
        EXPECT_THAT(sent(*to_sink), SizeIs(5)) << "their maps come later";
        EXPECT_THAT(told_to_capture(), IsEmpty()) << "it was long ago";
        frame(sparse, 25, now);
        EXPECT_THAT(told_to_capture(), ElementsAre(sparse));

        // A replayed film's times may run ahead of the clock.
        engine.matches = 0;
        // The largest possible time lies ahead of each frame to come. The finding counts, but it
        // mustn't make later frames look outdated, so the next one still frees the view.
        frame(sparse, 25, [](sMetaData& meta) { meta.timestamp = ~std::uint64_t{0}; });
        engine.matches = 20000;
        frame(sparse, 25, now);
        EXPECT_THAT(told_to_capture(), ElementsAre(0x10000 | sparse, sparse));
        sent(*to_sink), sent(*to_faces);
    });
}

/// As when he lends buffers again, and all that have waited for them come at once.
TEST_F(DepthFilter, FramesThatComeAmidAPassLeaveTheCameraBuffersWhileTheHostHasTheCall) {
    chip::RpcServer server{host};
    streaming([&] {
        const Client client;
        ready();
        server.stall(true);
        frame(sparse, 25, [](sMetaData& meta) {
            meta.ae.irMarker = KVZ_FLOW_ENROLLMENT;
            meta.ae.bracketMode = REQUEST_CALIBRATION;
        });
        // Two holds at once: the host owes an answer while the engine sits in a pass, so eight
        // frames and one without a block pile up. When the engine goes on they are all worked off
        // together, and the limit on kept frames must hold then too.
        engine.hangs = true;
        for (int i = 0; i < 8; ++i)
            frame(sparse);
        post(
            *in, [](sMetaData& meta) { meta.projector.evaluation = sparse; },
            [](std::vector<CBuffer*>& all) { all[2] = nullptr; });
        engine.hangs = false;
        engine.finish();
        pellum::port::sleep(2);
        EXPECT_GE(pools[0]->pool.BufferInPoolGet(), buffers - 5);
        engine.passes.clear();
        frame(sparse);
        EXPECT_THAT(engine.passes, SizeIs(1)) << "it is looked at";
        server.stall(false);
        pellum::port::sleep(20);
        sent(*to_sink), sent(*to_faces);
    });
}

/// Notes which frames meet.
struct Couples final : DepthFlow {
    explicit Couples(CPDEProc& it) : filter(it) {}
    // A frame meets the one kept as adjacent if that is busy, comes from the other channel and has
    // the same tag; its tag is then noted. Any other frame is kept in turn, to wait for its
    // partner.
    bool HandleFrame(eCPDEUseCase useCase) override {
        const DepthFrame& in = filter.useCaseIn[useCase];
        const auto& first = filter.adjacent;
        if (first.busy && first.channel != in.channel && *first.syncTag == in.syncTag()) {
            tags.push_back(in.syncTag());
            return false;
        }
        filter.StoreAdjacentInputBuffers(useCase);
        return true;
    }
    After HandlePassDone(eCPDEUseCase) override { return After::finished; }
    CPDEProc& filter;
    std::vector<std::uint32_t> tags;
};

TEST_F(DepthFilter, FramesOfTheRearPairMeetAlsoWhereTheirTagsBeginAnew) {
    streaming([&] {
        Couples couples(*filter);
        filter->FlowSet(CPDEPROC_UC_SDOF, &couples);
        for (const std::size_t rear : {WIDE_CAM_CH, TELE_CAM_CH})
            filter->ChannelStart(rear);
        // Tags have 24 bits, so the mask turns 0x1000000 into 0 and 0x1000001 into 1, as in the
        // expected list.
        const auto pass = [&](CPipe* camera, std::uint32_t tag) {
            post(*camera, [&](sMetaData& meta) { meta.syncTag.tag = tag & 0xFFFFFF; });
        };
        for (const std::uint32_t tag : {0xFFFFFE, 0xFFFFFF, 0x1000000, 0x1000001})
            pass(wide, tag), pass(tele, tag);
        EXPECT_THAT(couples.tags, ElementsAre(0xFFFFFE, 0xFFFFFF, 0, 1));

        couples.tags.clear();
        // Frames 2 and 3 of the first camera wait until the second delivers its own. Then 5
        // overtakes 4: the late 4 finds no partner, and it mustn't stop 5 from meeting.
        pass(wide, 2), pass(wide, 3), pass(wide, 4), pass(tele, 2), pass(tele, 3);
        pass(tele, 5); // 4 is lost
        pass(tele, 4); // and its partner late
        pass(wide, 5);
        EXPECT_THAT(couples.tags, ElementsAre(2, 3, 5));

        // This frame is left waiting, so the stop has something to give back even though the other
        // camera goes on. The tags then start again at 1, below the 6 that was kept.
        pass(wide, 6);
        filter->ChannelStop(WIDE_CAM_CH, 1500);
        EXPECT_EQ(pools[0]->pool.BufferInPoolGet(), buffers) << "while the others stream";
        filter->ChannelStart(WIDE_CAM_CH);
        pass(wide, 1), pass(tele, 1);
        EXPECT_EQ(couples.tags.back(), 1u) << "a new stream has new tags";
        for (const std::size_t rear : {WIDE_CAM_CH, TELE_CAM_CH})
            filter->ChannelStop(rear, 1500);
        // The flow lives on this body's stack, so the filter must forget it before the body ends.
        filter->FlowSet(CPDEPROC_UC_SDOF, nullptr);
    });
}

TEST_F(DepthFilter, AnInfraredFrameOfTheFrontPairKeepsItsResultsForTheColourFrame) {
    streaming([&] {
        ready();
        Couples couples(*filter);
        filter->FlowSet(CPDEPROC_UC_FRONT_STEREO, &couples);
        CPipe frames("Front", nullptr, 4);
        filter->BindInput(infrared, 0, CPDEPROC_INPUT_STEREO, &frames);
        filter->ChannelStart(RGB_CAM_CH);
        // Returns a copy, so each call shows the present state, and the copy's hold on the buffers
        // ends with the expression.
        const auto results = [&] { return filter->useCaseOut[CPDEPROC_UC_FRONT_STEREO].outBuf; };
        // After the pass, depth and frame are both kept for the colour frame. The stop must
        // release them though colour still streams, and the second round shows that a new stream
        // can keep its own.
        for (int stream = 0; stream < 2; ++stream) {
            post(frames, [&](sMetaData& meta) { meta.projector.evaluation = sparse; });
            EXPECT_TRUE(results()[DepthOutputs::DEPTH]);
            EXPECT_TRUE(filter->adjacent.frame);
            sent(*to_sink), sent(*to_faces);
            filter->ChannelStop(infrared, 1500);
            EXPECT_FALSE(results()[DepthOutputs::DEPTH]);
            EXPECT_EQ(pools[0]->pool.BufferInPoolGet(), buffers);
            filter->ChannelStart(infrared);
        }
        // The input pipe is local as well and has to be unbound before it goes.
        filter->BindInput(infrared, 0, CPDEPROC_INPUT_STEREO, nullptr);
        filter->ChannelStop(RGB_CAM_CH, 1500);
        filter->FlowSet(CPDEPROC_UC_FRONT_STEREO, nullptr);
    });
}

TEST_F(DepthFilter, WhateverTheHostDoesTheEngineStaysInItsBuffers) {
    // The fixed seed gives the same steps in each run, so a failing step number can be reached
    // again.
    std::mt19937 random(1);
    // Gives 0 to most - 1; most must not be 0.
    const auto any = [&](std::uint32_t most) {
        return static_cast<std::uint32_t>(random() % most);
    };
    chip::RpcServer server{host};
    server.serve(sGMCParams::procedure, [&](chip::RpcServer::Buffers buffers) {
        // Half of the answers are a status from the list, with up to two bytes spoilt in the
        // second buffer. The other half fill the inputs with noise and run the solver on them, so
        // that its results are odd but consistent. One answer in six reports an error on top.
        if (any(2) != 0) {
            const double statuses[] = {0, 0, 0, -3, -3, -7, -101, std::nan("")};
            std::memcpy(buffers[2].data() + offsetof(sGMCParams, results.status),
                        &statuses[any(std::size(statuses))], sizeof(double));
            for (std::uint32_t i = any(3); i > 0; --i)
                buffers[1][any(std::uint32_t(buffers[1].size()))] = std::byte(any(256));
        } else {
            for (const auto buffer : buffers)
                if (buffer.data() != buffers[1].data() && buffer.data() != buffers[2].data())
                    std::ranges::generate(buffer, [&] { return std::byte(random()); });
            chip::mend_projector(buffers);
        }
        return any(6) != 0 ? EXE_STATUS_OK : EXE_STATUS_RUN_ERROR_OTHERS;
    });
    streaming([&] {
        const Client client;
        ready();
        constexpr double temperatures[] = {20, 40, 60};
        auto spots = chip::calibration::spot_database(board.scene(), temperatures);
        const sCIspDataFile spot_file = file(19, spots);
        write(0x4010, face_timeout_for_tests);
        std::vector<sCIspDataFile> files;
        // Read as floating-point numbers these bytes are finite, negative for 0xC0 and positive
        // for 0x3F, so they aren't caught by a mere test for NaN.
        for (const std::byte filling : {std::byte{0xC0}, std::byte{0x3F}})
            files.push_back(file(255, std::vector(sizeof(sCIspCmdChTarsaCalibration), filling)));
        // For each pass this gathers the memory that the engine may use, which is the workspace
        // and the use case's present output buffers, and requires each output to lie within a
        // single one of them. The frame may be read from the camera's image or from the workspace.
        engine.check = [&](const ScriptedEngine::Pass& pass) {
            std::vector<std::pair<const void*, std::size_t>> there = {
                {filter->workspace[Workspace::dxBuffer].data(), Workspace::size}};
            for (const HeldBuffer& buffer : filter->useCaseOut[0].outBuf)
                if (buffer) there.emplace_back(buffer->DataPointer(), buffer->Size());
            const CBuffer& image = *filter->useCaseIn[0].image();
            const auto inside = [](const ScriptedEngine::Range& range, const void* data,
                                   std::size_t size) {
                // Unsigned, so a range that starts too low fails like one that ends too high. For
                // a buffer at 0x1000 of 0x100 bytes, 0x10F0 with size 0x10 gives 0x100 and passes;
                // 0xF00 gives 0xFFFFFF10 and fails.
                return range.address - low(data) + range.size <= size;
            };
            EXPECT_TRUE(inside(pass.frame, image.DataPointer(), image.Size()) ||
                        inside(pass.frame, there[0].first, there[0].second));
            for (const auto& [bit, range] : pass.outputs)
                EXPECT_TRUE(std::ranges::any_of(
                    there, [&](const auto& it) { return inside(range, it.first, it.second); }))
                    << "channel " << bit;
        };
        for (int step = 0; step < 6000; ++step) {
            SCOPED_TRACE(step);
            // Three of the thirteen numbers go to default, so about 1400 of the 6000 steps send a
            // frame; the others disturb the state between frames.
            switch (any(13)) {
            case 0:
                configure(std::uint16_t(any(700)), std::uint16_t(any(700)), any(8));
                break;
            case 1:
                // Covers the properties 0x4008 to 0x401D, half of the time with a value below 5,
                // which is likelier to mean something than a random word.
                write(0x4008 + any(22), any(2) != 0 ? any(5) : std::uint32_t(random()));
                break;
            case 2:
                engine.hangs = any(3) == 0;
                break;
            case 3:
                if (engine.hangs) engine.finish();
                break;
            case 4:
                if (any(4) == 0)
                    filter->TarsaSetCalib(infrared, files[any(2)]);
                else
                    calibrate(module(std::uint16_t(any(660)), std::uint16_t(any(500))));
                break;
            case 5:
                if (any(8) != 0) break;
                EXPECT_EQ(filter->ChannelStop(infrared, 1500), 0);
                EXPECT_EQ(filter->ChannelStart(infrared), 0);
                break;
            case 6:
                calibrate(), configure();
                break;
            case 7:
                server.stall(any(3) == 0);
                break;
            case 8:
                // Spoils the loaded file in place, half of the time within its first 20 bytes. The
                // damage adds up, as the file is never restored.
                static_cast<std::byte*>(pellum::board.pointer_to(
                    spot_file.address))[any(any(2) != 0 ? 20 : spot_file.size)] = std::byte(any(5));
                filter->TarsaSetSpotDB(infrared, spot_file);
                break;
            case 9:
                write(0x4011, 0); // looks for patterns
                break;
            default:
                frame(any(7), static_cast<float>(any(100)), [&](sMetaData& meta) {
                    meta.ae.irMarker = std::int32_t(any(8)) - 4;
                    meta.ae.bracketMode = std::uint8_t(any(20));
                    meta.ae.strobeSubMode = any(4);
                    meta.ae.probeMode = any(9);
                    meta.format.packType = any(8) != 0;
                });
            }
            // Emptied after each step, so that full queues and held buffers don't end the test's
            // reach early.
            sent(*to_sink), sent(*to_faces), told_to_capture();
        }
        // Without this the test would pass even if nearly every frame had been refused before the
        // engine.
        EXPECT_GT(engine.passes.size(), 300u);
        // The rest shows that the filter recovers. Hang and stall end, the properties that change
        // what is measured go back, and a good calibration and size are loaded; then a plain frame
        // has to make exactly one pass and one map.
        filter->ChannelStop(infrared, 1500);
        engine.hangs = false;
        server.stall(false);
        pellum::port::sleep(5);
        for (const std::uint32_t property : {0x400C, 0x400D, 0x400E, 0x400F, 0x4017})
            write(property, 0);
        write(0x4012, 0xFFFFFFFF);
        filter->ChannelStart(infrared);
        calibrate(), configure();
        engine.passes.clear();
        frame(sparse);
        expect_map(true);
        pellum::port::sleep(5);
    });
}

} // namespace
} // namespace camera::test
