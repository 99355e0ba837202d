/*
 * Hands frames of the wide and tele cameras to the depth filter and checks when two of them become
 * a pair, what the engine is told, and what reaches the host. Tests on RearPair work with a
 * scripted engine whose matches are made up here, while those on RearPairOfCards draw pictures and
 * read the resulting maps. Inside streaming(), pass() feeds a frame, and sent() and corrected()
 * collect what came of it. Frames are matched by tag, so a test that wants a new pair raises the
 * tag. Results are collected between rounds because they hold buffers and would otherwise be
 * counted in the next round.
 */
#include "camera/drivers/PDE/GMS/PairCorrection.h"
#include "camera/filters/PDE/demo/paired_cards.h"
#include "camera/filters/PDE/test/depth_pairs.h"
#include "camera/records/focus/states.h"
#include "camera/test/meanwhile.h"

namespace camera::test {
namespace {

using testing::ElementsAre, testing::IsEmpty, testing::SizeIs;

struct RearPair : RearPairOf<DepthRig> {
    /// The engine finds matches all over the picture, so many rows further down.
    void find_matches(double dy) {
        // Stays in force until it is assigned again, so a test changes the drift in mid-stream by
        // another call. It copies dy but looks the buffer up at each pass, as the filter may have
        // another one by then.
        engine.check = [this, dy](const ScriptedEngine::Pass&) {
            const HeldBuffer& buffer = filter->useCaseOut[CPDEPROC_UC_SDOF].gmsPointsBuf;
            // A pass without a list leaves the count register alone, too.
            if (!buffer) return;
            auto* const points = reinterpret_cast<std::uint64_t*>(
                static_cast<std::byte*>(buffer->DataPointer()) + gms_header_size);
            // Ten points in each of 240 rows: i / 10 runs from 0 to 239.
            constexpr std::uint64_t count = 2400;
            // Column in the low bits, row from bit 16, and from bit 42 the row shift in 32nds with
            // half a row added. A dy of 0 becomes 16 and 1.5 becomes 64. As 37 and 320 have no
            // common factor, the ten columns of a row all differ: row 0 has 0, 37, 74 and so on.
            for (std::uint64_t i = 0; i < count; ++i)
                points[i] = i * 37 % 320 | i / 10 << 16 | 1900ull << 28 |
                            (static_cast<std::uint64_t>((dy + 0.5) * 32) & 0x1FFF) << 42;
            // The number of points is told by a register and not by the list, so both have to be
            // set for the filter to see the matches.
            engine.registers.at(0x1A0D0 + 8 * PDE_WRITE_GMS) = count;
        };
    }
};

// Whichever camera comes first, the tele image is the frame and the wide image the reference. The
// first frame alone must not start a pass.
TEST_F(RearPair, FramesWithTheSameTagAreComparedWhicheverComesFirst) {
    streaming([&] {
        find_matches(0);
        for (const bool tele_first : {false, true}) {
            pass(tele_first ? tele : wide, 1 + tele_first);
            // The fixture's image is overwritten by the next pass(), so the first frame's address
            // is kept here.
            const std::uint32_t first = image;
            EXPECT_THAT(engine.passes, IsEmpty());
            pass(tele_first ? wide : tele, 1 + tele_first);
            ASSERT_THAT(engine.passes, SizeIs(1));
            const auto& pass = engine.passes[0];
            EXPECT_EQ(pass.frame.address, tele_first ? first : image);
            EXPECT_EQ(pass.reference.address, tele_first ? image : first);
            EXPECT_THAT(pass.outputs, SizeIs(4));
            const auto maps = sent(*to_sink);
            ASSERT_THAT(maps, SizeIs(1));
            ASSERT_THAT(maps[0].buffers, SizeIs(7));
            // The engine knows addresses of 32 bits, so the pointer is cut to its low half before
            // the two are compared.
            EXPECT_EQ(
                std::uint32_t(reinterpret_cast<std::uintptr_t>(maps[0].buffers[1]->DataPointer())),
                pass.outputs.at(8).address);
            // Frames are counted over both cameras: the first round has wide 1 and tele 2, the
            // second tele 3 and wide 4.
            EXPECT_EQ(maps[0].frame, tele_first ? 3u : 2u) << "the tele camera's";
            const auto* const points = maps[0].buffers[3].as<std::uint16_t>();
            EXPECT_EQ(points[0], 2400);
            // In steps of 16 bits, the first point begins at gms_header_size / 2, and the second
            // lies four steps, or 8 bytes, further on. Its i is 1, hence column 37.
            EXPECT_EQ(points[gms_header_size / 2 + 4], 37) << "the second one's column";
            const HostBlock block(maps[0].buffers[0].get());
            EXPECT_EQ(block.section<sCIspMetaDataSharedDepth>()->pair.shiftX, -56);
            engine.passes.clear();
        }
    });
}

TEST_F(RearPair, TheHostsListTellsAsManyMatchesAsItHas) {
    // Room for 100 points while the engine reports 2400: the count in front of the list has to be
    // cut to what fits, or a reader would run past its end.
    points_size = gms_header_size + 100 * sizeof(sCIspGMSPoint);
    streaming([&] {
        find_matches(0);
        pass(wide, 1), pass(tele, 1);
        EXPECT_EQ(*sent(*to_sink).at(0).buffers[3].as<std::uint16_t>(), 100);
    });
}

/// Tags and corrections begin anew.
TEST_F(RearPair, ASecondStartKnowsNothingOfTheStreamBefore) {
    // A drift of one row calls for a correction in each round. Frames still taken with correction
    // 0 get no second one within a stream, so the one expected in the second round shows that the
    // restart has cleared this state.
    streaming([&] {
        find_matches(1);
        for (const std::uint32_t first_tag : {100, 0}) {
            engine.passes.clear();
            // Both cameras stop before either starts again, so there is a moment in which no rear
            // camera streams.
            for (const std::size_t rear : {WIDE_CAM_CH, TELE_CAM_CH})
                filter->ChannelStop(rear);
            for (const std::size_t rear : {WIDE_CAM_CH, TELE_CAM_CH})
                filter->ChannelStart(rear);
            pass(wide, first_tag), pass(tele, first_tag);
            EXPECT_THAT(engine.passes, SizeIs(1));
            EXPECT_THAT(corrected(), SizeIs(1));
            sent(*to_sink);
        }
    });
}

TEST_F(RearPair, ALateFrameIsDroppedButNotTheFirstOfANewCount) {
    streaming([&] {
        // After 100, tag 98 is slightly behind and counts as late. Tag 1 is so far behind that it
        // is taken for a count that has begun again.
        for (const auto& [tag, measured] : {std::pair{100, true}, {98, false}, {1, true}}) {
            engine.passes.clear();
            pass(wide, tag), pass(tele, tag);
            EXPECT_EQ(engine.passes.size(), measured) << tag;
        }
    });
}

/// In the order in which the filter reads them: the wide and the tele camera's previews, and in
/// capitals their photographs.
TEST_F(RearPair, APhotographIsMeasuredAmongPreviewsHoweverOldItIs) {
    streaming([&] {
        for (const std::uint32_t age : {0, 1, 5, 16, 17}) {
            // Each age begins with cleared tags. Otherwise 100 would follow the higher tags of the
            // age before.
            for (const std::size_t rear : {WIDE_CAM_CH, TELE_CAM_CH}) {
                filter->ChannelStop(rear);
                filter->ChannelStart(rear);
            }
            std::uint32_t tag = 100;
            for (const std::string_view order : {"WT", "TW", "wtWT", "twTW", "tTwW", "wWtT", "TtWw",
                                                 "WwTt", "tTW", "tWT", "wWT"}) {
                SCOPED_TRACE(testing::Message() << order << " " << age);
                const auto read = [&](std::string_view frames) {
                    engine.passes.clear();
                    for (const char frame : frames) {
                        // Capital letters come before 'a' in ASCII, and setting bit 0x20 turns
                        // them into small ones. So 'W' is a still of the wide camera and 'w' its
                        // preview.
                        const bool still = frame < 'a';
                        kind = still ? FRAME_KIND_STILL : FRAME_KIND_PREVIEW;
                        // Only stills are aged: at tag 100 and age 17, a still carries 83 while
                        // the previews around it carry 100.
                        pass((frame | 0x20) == 'w' ? wide : tele, still ? tag - age : tag);
                    }
                    // The next read needs a higher tag, so that its previews can't match one left
                    // over from this read.
                    ++tag;
                    sent(*to_sink);
                    return engine.passes.size();
                };
                // Two letters make a pair, and the division drops an odd one: "wtWT" gives 2
                // passes, "tTW" gives 1 and leaves a preview without a partner.
                EXPECT_EQ(read(order), order.size() / 2);
                // A preview left alone must neither be paired with these nor keep them from being
                // measured.
                EXPECT_EQ(read("tw"), 1u);
            }
        }
    });
}

// Covers both cameras stopping, each with the engine idle and with it busy. The frame that waits
// for the stopped camera has to go back to its pool in all four cases.
TEST_F(RearPair, NoFrameWaitsForACameraThatHasStopped) {
    streaming([&] {
        ready();
        std::uint32_t tag = 0;
        for (const bool tele_stops : {false, true})
            for (const bool engine_works : {false, true}) { // on a frame of the infrared camera's
                SCOPED_TRACE(testing::Message() << tele_stops << engine_works);
                CPipe* const other = tele_stops ? wide : tele;
                const std::size_t stops = tele_stops ? TELE_CAM_CH : WIDE_CAM_CH;
                // This frame waits for a partner from the camera that is about to stop.
                pass(other, ++tag);
                engine.hangs = engine_works;
                // Keeps the engine busy with another client's frame while the camera stops, so the
                // waiting frame has to be released without the end of a pass.
                if (engine_works) frame(sparse);
                filter->ChannelStop(stops);
                // With the engine at work, one buffer is still out for the infrared frame. One
                // more missing would be the frame that waited.
                EXPECT_EQ(pools[0]->pool.BufferInPoolGet(), buffers - engine_works);
                engine.hangs = false;
                if (engine_works) engine.finish();
                pass(other, ++tag); // it has been on its way
                sent(*to_sink), sent(*to_faces);
                EXPECT_EQ(pools[0]->pool.BufferInPoolGet(), buffers);
                // The outputs set aside for the next pair must not be held either.
                EXPECT_FALSE(filter->useCaseOut[CPDEPROC_UC_SDOF].outBuf[DepthOutputs::DX]);
                filter->ChannelStart(stops);
            }
    });
}

TEST_F(RearPair, OnlyWhatCanBeMeasuredStartsTheEngine) {
    // Applied to the wide frame, this prevents a pass. Later tests set the same field in the tele
    // frame and still get a map.
    const Edit leads = [](sMetaData& meta) { meta.masterCamPreview = 1; };
    streaming([&] {
        std::uint32_t tag = 1;
        const auto measured = [&](const Edit& edit = nullptr) {
            engine.passes.clear();
            // The edit goes to the wide frame alone, so when that one is refused, an ordinary tele
            // frame stays behind without a partner.
            pass(wide, tag, edit), pass(tele, tag);
            ++tag;
            sent(*to_sink);
            return engine.passes.size() == 1;
        };
        EXPECT_TRUE(measured());
        EXPECT_FALSE(measured(leads));
        EXPECT_TRUE(measured()) << "the tele frame that was left over makes room";
        for (const auto& [columns, rows, can] :
             {std::tuple(0, 0, false), {2000, 1000, false}, {640, 360, true}, {640, 480, true}}) {
            request(std::uint16_t(columns), std::uint16_t(rows));
            EXPECT_EQ(measured(), can) << columns << "x" << rows;
        }
        // The last size asked for was 640 x 480, and the register holds half of it less one: 0xEF
        // is 239 rows, 0x13F is 319 columns.
        EXPECT_EQ(engine.registers.at(TARSA_RG_SIZE), 0x00EF013Fu) << "registers follow the size";
        // With no depth wanted, the size comes from OutputConfig: 180 rows become 0xB3, or 179, in
        // the register.
        filter->requests[CPDEPROC_UC_SDOF] = {};
        for (const auto& [rows, size] :
             {std::pair(std::uint16_t{240}, 0x00EF013Fu), {180, 0x00B3013F}}) {
            EXPECT_EQ(filter->OutputConfig(TELE_CAM_CH, {0, 320, rows, 0}), 0);
            EXPECT_TRUE(measured()) << "the host only wants disparities";
            EXPECT_EQ(engine.registers.at(TARSA_RG_SIZE), size) << "their shape may change";
        }
    });
}

TEST_F(RearPair, DriftIsCorrectedOnceForEachCorrectionThatFramesWereTakenWith) {
    streaming([&] {
        find_matches(1.5);
        std::uint32_t tag = 1;
        // Feeds one pair that claims to be taken with the given correction and returns the
        // identifiers of the corrections sent for it. Both frames get the same metadata.
        const auto ids = [&](std::uint16_t taken_with, std::uint32_t focusing = 0) {
            const Edit edit = [=](sMetaData& meta) {
                meta.distortion.correction = taken_with;
                meta.af.focusStatus = focusing;
                meta.af.lensMode = focusing ? AF_ACTIVITY_NONE : AF_ACTIVITY_FOLLOW;
            };
            pass(wide, tag, edit), pass(tele, tag, edit);
            ++tag;
            sent(*to_sink);
            std::vector<int> all;
            for (const sPDE_GMSCorrections& it : corrected())
                all.push_back(it.corrId);
            return all;
        };
        EXPECT_THAT(ids(0, AF_STATUS_BUSY), IsEmpty()) << "the lens goes where the host wants it";
        EXPECT_THAT(ids(0), ElementsAre(1)) << "it rests where it has followed the other";
        EXPECT_THAT(ids(0), IsEmpty()) << "it hasn't reached the frames";
        EXPECT_THAT(ids(1), ElementsAre(2));
        // The frames now carry correction 2, which would allow another one, but without drift
        // there is nothing to correct.
        find_matches(0);
        EXPECT_THAT(ids(2), IsEmpty());

        // The capture filter begins anew, too, while the infrared camera streams on.
        EXPECT_EQ(filter->ChannelStop(WIDE_CAM_CH, 1500), 0);
        EXPECT_EQ(filter->ChannelStart(WIDE_CAM_CH), 0);
        // Drift has to be there again, as it was set to 0 above. The identifier then starts from
        // 1, although 2 had been reached.
        find_matches(1.5);
        EXPECT_THAT(ids(0), ElementsAre(1));
    });
}

TEST_F(RearPair, TheHostCanHaveDepthsPartOfItsBlockInABufferOfItsOwn) {
    streaming([&] {
        filter->EnableOutOfBoundDepth(TELE_CAM_CH, true);
        const Edit leads = [](sMetaData& meta) { meta.masterCamPreview = 1; };
        // The numbers are those of the tele frames: wide 1 and tele 2 in the first round, tele 3
        // and wide 4 in the second.
        for (const std::uint32_t tele_frame : {2, 3}) {
            if (tele_frame == 2)
                pass(wide, 1), pass(tele, 1, leads);
            else
                pass(tele, 2, leads), pass(wide, 2);
            const auto maps = sent(*to_sink);
            ASSERT_THAT(maps, SizeIs(1));
            // The block isn't copied: the first buffer of the map and the separate one are the
            // same.
            EXPECT_EQ(maps[0].buffers[0].get(), maps[0].buffers[6].get());
            const HostBlock block(maps[0].buffers[0].get());
            EXPECT_EQ(block.header()->frameCount, tele_frame);
            EXPECT_EQ(block.header()->offsets[0], 268u);
            EXPECT_EQ(block.header()->offsets[44], 1028u);
            EXPECT_EQ(block.header()->offsets[2], 0u);
            EXPECT_EQ(block.section<sCIspMetaDataSharedDepth>()->pair.shiftX, -56);
        }
    });
}

TEST_F(RearPair, TheHostMayWriteIntoThatBufferMeanwhile) {
    streaming([&] {
        filter->EnableOutOfBoundDepth(TELE_CAM_CH, true);
        std::vector<sCIspMetaDataShared*> blocks;
        {
            std::vector<HeldBuffer> all;
            // Takes buffers until the pool has none left, so that the block of each is known.
            // Holding them keeps the pool from handing out the same one twice. At the end of the
            // scope they go back, while the pointers to their memory are kept.
            while (auto block = filter->BufferFrom(TELE_CAM_CH, CPDEPROC_POOL_META))
                blocks.push_back(all.emplace_back(std::move(block)).as<sCIspMetaDataShared>());
        }
        const Meanwhile host([&](unsigned) {
            // Volatile makes the compiler carry out each store. A filter that read the count back
            // while filling in the block might find 0 at any moment.
            for (sCIspMetaDataShared* const block : blocks)
                static_cast<volatile std::uint32_t&>(block->count) = 0;
        });
        for (std::uint32_t tag = 1; tag < 1000; ++tag) {
            pass(wide, tag), pass(tele, tag, [](sMetaData& meta) { meta.masterCamPreview = 1; });
            EXPECT_THAT(sent(*to_sink), SizeIs(1));
        }
    });
}

// Drives the filter with random frames, requests, restarts and engine results, and with a host
// that withholds buffers.
TEST_F(RearPair, EveryBufferComesBackWhateverComes) {
    std::mt19937 random(1);
    // Draws from 0 up to but not including most, so any(8) == 0 is true about once in eight times.
    const auto any = [&](std::uint32_t most) { return std::uint32_t(random() % most); };
    streaming([&] {
        // Fills the list with noise and reports a random count, which may be far more than the
        // list can hold.
        engine.check = [&](const ScriptedEngine::Pass&) {
            const HeldBuffer& points = filter->useCaseOut[CPDEPROC_UC_SDOF].gmsPointsBuf;
            if (points)
                for (std::uint32_t& word : std::span(
                         static_cast<std::uint32_t*>(points->DataPointer()), points->Size() / 4))
                    word = std::uint32_t(random());
            engine.registers.at(0x1A0D0 + 8 * PDE_WRITE_GMS) = std::uint32_t(random());
        };
        // After 256 steps the tag passes 0x1000000, so the run also covers counts that need more
        // than 24 bits.
        std::uint32_t tag = 0xFFFF00;
        std::size_t measured = 0;
        std::vector<HeldBuffer> taken;
        for (int step = 0; step < 2000; ++step) {
            SCOPED_TRACE(step);
            if (any(3) == 0) tag += any(8) != 0 ? 1 : any(4);
            if (any(200) == 0) filter->EnableOutOfBoundDepth(TELE_CAM_CH, any(2) != 0);
            if (any(200) == 0) request(std::uint16_t(any(800)), std::uint16_t(any(600)), any(8));
            // Comes more often than the random sizes above, so that a size that can be measured
            // soon returns.
            if (any(50) == 0) request(640, 480);
            engine.hangs = any(8) == 0;
            // Ends a pass left hanging by an earlier step. As long as hangs stays set, frames pile
            // up behind it.
            if (!engine.hangs) engine.finish();
            if (any(300) == 0) {
                const std::size_t rear = any(2);
                EXPECT_EQ(filter->ChannelStop(rear, 1500), 0);
                EXPECT_EQ(filter->ChannelStart(rear), 0);
            }
            // Gives back what was held before, then takes buffers from random pools with a chance
            // of 3 in 4 to go on, three on average. A drained pool is part of the test.
            if (any(20) == 0) // the host keeps some of its buffers
                for (taken.clear(); any(4) != 0;)
                    taken.push_back(filter->BufferFrom(TELE_CAM_CH, any(4)));
            kind = any(8) == 0 ? FRAME_KIND_STILL : FRAME_KIND_PREVIEW;
            pass(any(2) != 0 ? wide : tele, tag - any(2), [&](sMetaData& meta) {
                meta.masterCamPreview = any(4) == 0;
                meta.distortion.correction = std::uint16_t(any(3));
            });
            measured += sent(*to_sink).size();
            corrected();
        }
        // Without this, the test would also pass if hardly a pair had ever been measured.
        EXPECT_GT(measured, 100u);
        // The pass in progress ends and the host's buffers go back before streaming() returns, so
        // that nothing is still held from here.
        engine.hangs = false;
        engine.finish();
        taken.clear();
    });
}

/// Two cards before aligned cameras, drawn as both see them; and the engine's model.
struct RearPairOfCards : RearPairOf<DepthStream> {
    RearPairOfCards() {
        width = PairedCards::wide_columns;
        buffers = 8;
    }
    PairedCards cards;

    // Draws the cards as each camera sees them and feeds both pictures as a pair, the wide one
    // first.
    void pair(std::uint32_t tag, std::uint16_t correction = 0) {
        for (CPipe* const camera : {wide, tele}) {
            // Refers to the loop's camera, so it is set anew for each frame and isn't meant to be
            // used after this call.
            expose = [&](CBuffer& image) {
                cards.draw(camera == wide, image.DataPointer(), image.Stride());
            };
            pass(camera, tag, [=](sMetaData& meta) { meta.distortion.correction = correction; });
        }
        // Callers collect the results at once, so the engine's model gets time to finish here.
        pellum::port::sleep(20);
    }
};

TEST_F(RearPairOfCards, ReadsTheirDistances) {
    streaming([&] {
        pair(1);
        const auto maps = sent(*to_sink);
        ASSERT_THAT(maps, SizeIs(1));
        const CBuffer& map = *maps[0].buffers[4].get();
        // Returns the share of pixels between two columns whose distance, in millimetres, is
        // within the tolerance. The outer 40 rows and columns, and 40 columns on either side of
        // the middle, are left out.
        const auto share = [&](int from, int to, int distance, double tolerance) {
            int near = 0;
            for (int y = 40; y < 440; ++y) {
                const auto* const row = reinterpret_cast<const std::uint16_t*>(
                    static_cast<const std::byte*>(map.DataPointer()) + y * map.Stride());
                // The map holds disparities in 32nds of a pixel. A value of 2304 is 72 pixels, and
                // 72 * 0.0766423 - 4.5182482 is 1, so the distance is 1 metre. A 0 gives a
                // negative distance and isn't counted.
                for (int x = from; x < to; ++x) {
                    const double metres =
                        1 / (0.07664233576642335 * row[x] / 32 - 4.518248175182481);
                    near += std::abs(1000 * metres - distance) <= tolerance * distance;
                }
            }
            return near / (400.0 * (to - from));
        };
        EXPECT_GT(share(40, 280, cards.left, 0.02), 0.9);
        // The right card is farther away, where the same error in disparity is a larger part of
        // the distance, hence the wider tolerance.
        EXPECT_GT(share(360, 600, cards.right, 0.05), 0.9);
    });
}

TEST_F(RearPairOfCards, BecomeDisparitiesForToneMapsInTwoPasses) {
    streaming([&] {
        request(320, 240, DepthRequest::CTM);
        pair(1);
        const auto maps = sent(*to_sink);
        ASSERT_THAT(maps, SizeIs(1));
        EXPECT_EQ(filter->currRegsType, PDE_REGS_REAR_REFINE);
        // Reads one pixel in units of a whole pixel; the maps have five fractional bits.
        const auto at = [&](int map, int x, int y) {
            const CBuffer& it = *maps[0].buffers[map].get();
            return load<std::uint16_t>(static_cast<const std::byte*>(it.DataPointer()) +
                                       y * it.Stride() + 2 * x) /
                   32.0;
        };
        // Columns 80 and 240 are the middles of the two halves of a map 320 wide. Map 1 is offset
        // by 56.5, and the left card has four times the right one's disparity.
        EXPECT_NEAR(at(1, 80, 120) - 56.5, 2 * PairedCards::pixels_at_one_metre, 0.3);
        EXPECT_NEAR(at(1, 240, 120) - 56.5, PairedCards::pixels_at_one_metre / 2, 0.3);
        // Map 2 has an offset of 0.5 only, and 0 remains because the cameras are aligned.
        EXPECT_NEAR(at(2, 240, 120) - 0.5, 0, 0.3);

        // Whatever the next pair is for, its registers are its own.
        request(640, 480);
        pair(2);
        EXPECT_THAT(sent(*to_sink), SizeIs(1));
        EXPECT_EQ(filter->currRegsType, PDE_REGS_REAR);
    });
}

TEST_F(RearPairOfCards, AreInTheSameRowsAfterThreeCorrections) {
    streaming([&] {
        constexpr double begin_low = 1.5, begin_large = 0.004;
        // Changes nothing yet: efl is a factor and starts from 1, so the first pair is drawn with
        // the full errors of 1.5 and 0.004.
        sPDE_GMSCorrections last = {0, 0, 1, 0, {}};
        for (std::uint32_t tag = 1; tag <= 4; ++tag) {
            // The capture filter cuts the next frames out accordingly.
            cards.low = begin_low + last.y;
            cards.large = begin_large + (last.efl - 1);
            pair(tag, last.corrId);
            sent(*to_sink);
            // Each correction is the whole of it and not a step: the errors are worked out from
            // their first values every time. Without a new one, the last stays in force.
            for (const sPDE_GMSCorrections& it : corrected())
                last = it;
        }
        // The fourth pair is drawn with what the first three have led to, and its low and large
        // are the ones judged here.
        EXPECT_GE(last.corrId, 2);
        EXPECT_LT(std::abs(cards.low), 0.3);
        EXPECT_LT(std::abs(cards.large), 0.0005);
    });
}

} // namespace
} // namespace camera::test
