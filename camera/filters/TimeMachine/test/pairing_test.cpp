// The frames of two cameras in step.

#include "camera/filters/TimeMachine/test/history_rig.h"
#include "camera/wire/command_header.h"

#include <set>

namespace camera::test {
namespace {

// Checks how a TimeMachine joins the frames of a master and a slave camera by their tags, and what
// becomes of previews, stills, bursts and colours when a partner is late, lost or at rest. The
// tests use a short notation: arrive() turns words such as "W1 t1" into frames and left() turns
// what was sent back into such words, so one string comparison covers order, pairing and kind.
// paired() runs a test's body with two joined cameras. What sent() returns is used up, so left(),
// counts() and sent() compete for the same frames, and a bare left() discards those of the set-up.
struct Pairing : TimeMachine {
    /// Each is a letter for the camera, a capital for the master, and the tag. After "!" it is
    /// alone.
    void arrive(std::string_view frames, const Edit& edit = nullptr) {
        for (std::size_t i = 0; i < frames.size(); ++i) {
            // Only letters start a frame; the digits, "!" and spaces are read from the letter
            // before them or skipped. "T8!" becomes channel 1, master, tag 8, with one camera in
            // step; "w9" becomes channel 0, no master, tag 9, with two.
            if (!std::isalpha(frames[i])) continue;
            frame([&](sMetaData& meta) {
                meta.channel = std::tolower(frames[i]) == 't';
                meta.masterCam = meta.masterCamPreview = meta.tm.bEnqueueFrame =
                    std::isupper(frames[i]) != 0;
                // A tag is one digit, and no letter may stand last in the string: the substr()
                // below would throw for a start beyond its end. Directly after the digit it may
                // start at the end, where it yields an empty view and so no "!".
                meta.syncTag.tag = frames[i + 1] - '0';
                meta.syncTag.chInSync = frames.substr(i + 2).starts_with('!') ? 1 : 2;
                meta.syncTag.msEnabled = 1;
                meta.format.path = STREAMING_MODE_DMA;
                // The edit comes last so that it can overrule what the letters have set, as the
                // tests do that erase the tag or name another camera as masterCam.
                if (edit) edit(meta);
            });
        }
    }
    /// In the same words, with "*" for a still.
    std::string left() {
        std::string all;
        std::set<const CBuffer*> blocks_sent;
        for (const Sent& it : sent()) {
            // The set lives for one call, so a block is only caught twice among the frames that
            // this call collects.
            EXPECT_TRUE(blocks_sent.insert(it.buffers[2]).second) << "the host would get it twice";
            EXPECT_LT(it.buffers[2]->GetRetain(), 1) << "the host would wait for it";
            // The letter is picked by 2 * channel + master: a slave on channel 1 gives index 2,
            // "t", and a master there gives 3, "T". The "!" reflects the count in the metadata on
            // leaving, not the one given to arrive(), so a frame that came as "W5" may leave as
            // "W5!". An erased tag reads as "0!".
            all += std::string(all.empty() ? "" : " ") +
                   "wWtT"[2 * it.meta.channel + it.meta.masterCamPreview] +
                   std::to_string(it.meta.syncTag.tag) + (it.meta.syncTag.chInSync < 2 ? "!" : "") +
                   (it.info.kind == FRAME_KIND_STILL ? "*" : "");
        }
        return all;
    }
    /// How many cameras the host's blocks count in step, in the order in which the frames have
    /// left.
    std::vector<std::uint32_t> counts() {
        std::vector<std::uint32_t> all;
        for (const Sent& it : sent()) {
            // This reads the host's own block, where left() reads the metadata sent beside it; the
            // two are separate copies of the count and are checked separately.
            const auto* const input = HostBlock(it.buffers[2]).section<sCIspMetaDataSharedInput>();
            all.push_back(std::bit_cast<sSyncTag>(input->syncTag).chInSync);
        }
        return all;
    }
    // Both channels get a history of three frames, from which snapshots of the past are served. A
    // test that wants none sets the depth to 0 in its body.
    void paired(const std::function<void()>& body) {
        streaming([&] {
            tm->ChannelStart(1);
            tm->MSControlEnable(0b11);
            tm->PropertyWrite(0, ISP_PROPERTY_TM_MS_SYNC_ENABLE, 1);
            for (const std::size_t ch : {0, 1})
                tm->DepthSet(ch, 3, FRAME_SELECTION_NEAREST);
            tm->EnqueueFrameEnable(0, true, true);
            body();
            // Channel 1 is stopped here after every body, so a body that stops it on the way
            // starts it again.
            tm->ChannelStop(1);
        });
    }
    // The frame is given as a multiple of the period, so snapshot(number) asks for the present
    // moment and snapshot(1) for an early one. The order goes to channels 0 and 1 together. The
    // result is 0 if it is accepted, even if it has to wait for a pair, and 1 if it is refused.
    int snapshot(std::uint64_t frame, std::uint16_t count = 1) {
        const sCIspControllerCmdHdrCh both = {.dest = {.chBitMask = 0b11, .group = 1}};
        return tm->SnapShot(both.dest.word(), at(frame * period, true, count));
    }
};

TEST_F(Pairing, FramesWithOneTagGoOnTogetherAndNoMasterIsLost) {
    // The steps share one stream and build on each other: "W1" is held and leaves nothing, and
    // only "t1" in the next step releases both. A master leaves before its slave even if it came
    // second. A master whose partner is missing goes on alone once a later one arrives, whereas an
    // unmatched slave such as t7 is dropped.
    const std::pair<const char*, const char*> steps[] = {
        {"W1", ""},
        {"t1", "W1 t1"},
        {"t2 W2", "W2 t2"},
        {"W3! W4!", "W3! W4!"},
        {"W5 W6 t6", "W5! W6 t6"}, // the slave has lost a frame
        {"t7 t8 W8", "W8 t8"},     // the master has
        {"W3 t4 W4", "W3! W4 t4"}, // both wait, with different tags
        {"w9 T9", "T9 w9"},
        {"w1 t1", "w1! t1!"}, // nobody leads
    };
    paired([&] {
        for (const auto& [given, expected] : steps) {
            arrive(given);
            EXPECT_EQ(left(), expected) << given;
        }
        // W2 is held for a partner when the slave's channel stops. The stop itself has to release
        // it, as no later frame is there to push it out.
        arrive("W2");
        tm->ChannelStop(1);
        EXPECT_EQ(left(), "W2!");
        tm->ChannelStart(1);
    });
}

TEST_F(Pairing, TheHostHearsThatAFrameGoesOnAlone) {
    paired([&] {
        tm->DepthSet(0, 0, FRAME_SELECTION_NEAREST);
        arrive("W5 W6 t6");
        // W5 came with a count of two and was held until W6 showed that its partner was lost. The
        // block must carry the corrected count of one, still with tag 5.
        const HostBlock block(sent().at(0).buffers[2]);
        const sSyncTag tag =
            std::bit_cast<sSyncTag>(block.section<sCIspMetaDataSharedInput>()->syncTag);
        EXPECT_EQ(std::pair(tag.tag, tag.chInSync), std::pair(5u, 1u));
    });
}

TEST_F(Pairing, BothPreviewsTellTheHostTheSameCountThoughTheyAreKept) {
    paired([&] {
        arrive("W1 t1");
        EXPECT_THAT(counts(), ElementsAre(2, 2));
        tm->PDEEnable(0, true, false);
        arrive("W2 t2");
        EXPECT_THAT(counts(), ElementsAre(1, 1)); // taken apart for depth
        tm->PDEEnable(1, true, false);
        arrive("w3 T3");
        EXPECT_THAT(counts(), ElementsAre(2, 2)); // depth needs both
        // Depth is switched off for both, so that the counts below depend on the pairing alone.
        tm->PDEEnable(0, false, false), tm->PDEEnable(1, false, false);
        // Pairing can end in two ways, by disbanding the cameras or by switching the property off.
        // In both, the count of two from W4 and t4 must not linger in the block of the next frame,
        // which has no tag. Both settings are restored after each round, whichever was changed.
        for (const bool disbanded : {true, false}) {
            arrive("W4 t4"), left();
            if (disbanded)
                tm->MSControlEnable(0);
            else
                tm->PropertyWrite(0, ISP_PROPERTY_TM_MS_SYNC_ENABLE, 0);
            arrive("W0", [](sMetaData& meta) { meta.syncTag = {}; });
            EXPECT_THAT(counts(), Each(testing::Lt(2u))) << disbanded;
            tm->MSControlEnable(0b11);
            tm->PropertyWrite(0, ISP_PROPERTY_TM_MS_SYNC_ENABLE, 1);
        }
    });
}

TEST_F(Pairing, ASnapshotOfBothTakesOneTagOrWaitsForTheNextPair) {
    paired([&] {
        // The mask starts as 1 so that the read has to overwrite it. A refused order must leave no
        // camera owing a photograph.
        std::uint32_t mask = 1;
        EXPECT_EQ(snapshot(0), 1); // there is no master yet
        tm->PropertyRead(0, ISP_PROPERTY_TM_MULTICAM_SYNC_MASK, &mask);
        EXPECT_EQ(mask, 0u);

        arrive("W1 t1 W2 t2 W3!"), left();
        EXPECT_EQ(snapshot(1), 0);
        EXPECT_EQ(left(), "W1* t1*");
        // W3 has no partner, so this order is accepted and waits. While it waits, the next one is
        // refused, although the pair it asks for was served just before. W5 and t5 then fulfil the
        // waiting order, and their stills leave ahead of their previews.
        EXPECT_EQ(snapshot(5), 0);
        EXPECT_EQ(snapshot(1), 1);
        arrive("W4! t5 W5");
        EXPECT_EQ(left(), "W4! W5* t5* W5 t5");

        // Tele leads now, so the frames gathered under the wide camera are gone. The early moment
        // asked for is answered with the oldest pair left, T8 and w8.
        arrive("w8 T8"), left(); // the histories begin anew with their master
        EXPECT_EQ(snapshot(1), 0);
        EXPECT_EQ(left(), "T8* w8*");

        tm->PDEEnable(0, true, false);
        arrive("W9 t9"), left(); // taken apart for depth, but of one moment
        EXPECT_EQ(snapshot(number), 0);
        EXPECT_EQ(left(), "W9* t9*");
    });
}

TEST_F(Pairing, BothOfABurstAreSentWithTheirSecondExposuresThoughOnlyTheMasterIsAsked) {
    paired([&] {
        arrive("W1 t1"), left();
        // Only the master's frame asks for both exposures, yet each camera must send two stills.
        // They leave pair by pair, not two of one camera in a row, and no previews of these frames
        // are sent.
        arrive("W2 t2", [](sMetaData& meta) {
            meta.isSifrOn = meta.ae.bracketingCapture = meta.ae.lastBracket = 1;
            meta.ae.bracketFlag = 1;
            if (meta.channel == 0) meta.tm.reqCaptureFrameType = CISP_CAPTURE_FRAME_BOTH;
        });
        EXPECT_EQ(left(), "W2* t2* W2* t2*");

        for (const bool twice : {true, false}) { // another camera leads before the burst's end
            arrive("w3 T3", [&](sMetaData& meta) {
                // Channel 0 is the slave here but still owns the burst. Its own request decides
                // the number of stills: BOTH gives two and MAIN gives one, while the new master T3
                // has the opposite request and goes on as a mere preview.
                const bool ordered = meta.channel == 0;
                meta.isSifrOn = meta.ae.bracketingCapture = meta.ae.lastBracket = 1;
                meta.ae.bracketFlag = ordered;
                meta.tm.reqCaptureFrameType =
                    ordered == twice ? CISP_CAPTURE_FRAME_BOTH : CISP_CAPTURE_FRAME_MAIN;
            });
            EXPECT_EQ(left(), twice ? "T3! w3!* w3!*" : "T3! w3!*");
        }
    });
}

/// The sensors of both do what either is asked for. Depth needs pairs, but a lone still is none.
TEST_F(Pairing, TheOtherCamerasBurstAndFlashArePhotographedOnlyIfTheHostWantsBoth) {
    const sCIspControllerCmdHdrCh group = {.dest = {.chBitMask = 0b11, .group = 1}};
    paired([&] {
        // Each mix of depth and both is tried, since depth joins previews but must not turn a
        // burst of one camera into one of two.
        for (const auto& [depth, both] :
             {std::pair(false, false), {false, true}, {true, false}, {true, true}}) {
            tm->PDEEnable(1, depth, depth);
            arrive("w1 T1", [&](sMetaData& meta) {
                meta.ae.bracketingCapture = 1;
                meta.ae.bracketFlag = both;
            });
            // This order arrives while a burst is running and belongs to the next one. If it were
            // applied at once, w2 would be photographed too in the rounds where the host wants
            // only tele.
            EXPECT_EQ(tm->SnapShot(group.dest.word(), at(0, false, 0)), 0); // the next is of both
            arrive("w2 T2", [&](sMetaData& meta) {
                meta.ae.bracketingCapture = meta.ae.lastBracket = 1;
                meta.ae.bracketFlag = both || meta.channel == 1;
            });
            arrive("w3 T3", [&](sMetaData& meta) {
                meta.tm.bFlashCapture = 1, meta.flash.kind = both || meta.channel == 1;
            });
            EXPECT_EQ(left(), both ? "T1* w1* T2* w2* T3* w3*" : "T1!* w1! T2!* w2! T3!* w3!")
                << depth;
        }
    });
}

TEST_F(Pairing, ASnapshotOfSeveralPairsIsWholeThoughOneLacksItsPartner) {
    paired([&] {
        arrive("W1 t1 W2! W3 t3"), left();
        // Three moments are wanted, ending with the newest. W2 has no partner and is sent alone
        // instead of being skipped or replaced, and the stills leave oldest first.
        EXPECT_EQ(snapshot(number, 3), 0);
        EXPECT_EQ(left(), "W1* t1* W2!* W3* t3*");
    });
}

TEST_F(Pairing, APhotographOfBothNeitherWaitsForOneThatRestsNorHoldsUpOthers) {
    paired([&] {
        tm->ChannelStart(2); // a camera on its own is no partner
        arrive("W1 t1 W2!"), left();
        EXPECT_EQ(snapshot(number), 0);
        // The order waits for a pair when the slave goes to rest, so no pair can come. It is then
        // settled with W2, the frame it was meant for. A new order of both is refused during the
        // rest, but one of the master alone is served.
        tm->FlushMasterSlaveSyncFrames(1);
        arrive("W3!");
        EXPECT_EQ(left(), "W2!* W3!");
        EXPECT_EQ(snapshot(number), 1);
        EXPECT_EQ(tm->SnapShot(0, at(number * period, true)), 0);
        EXPECT_EQ(left(), "W3!*");

        tm->Awake(1);
        arrive("W4 t4"), left();
        EXPECT_EQ(snapshot(number), 0);
        EXPECT_EQ(left(), "W4* t4*");
        tm->ChannelStop(2);
    });
}

TEST_F(Pairing, APhotographOfBothWithoutABufferIsRefused) {
    paired([&] {
        arrive("W1 t1"), left();
        {
            std::vector<HeldBuffer> held;
            // Taking buffers until none is left empties the pool. They go back at the end of this
            // scope, and the same order then succeeds. The single pair in left() shows that the
            // refused one left nothing behind.
            while (HeldBuffer buffer = HeldBuffer::From(copies.get()))
                held.push_back(buffer);
            EXPECT_EQ(snapshot(1), 1);
        }
        EXPECT_EQ(snapshot(1), 0);
        EXPECT_EQ(left(), "W1* t1*");
    });
}

TEST_F(Pairing, APhotographThatWaitsForAPairComesWhateverHappens) {
    const auto out_of_step = [](sMetaData& meta) { meta.syncTag = {}; };
    // Each event strikes while an order for W2's moment waits for a pair. If a pair comes in time,
    // it is photographed; if the wait ends otherwise, W2 is sent alone. Only when the master
    // itself rests does nothing come. The pair W5 and t5 afterwards proves that no event leaves
    // the order pending, as a second one would be refused.
    const std::pair<std::function<void()>, const char*> events[] = {
        {[&] { arrive("W3! W4 t4"); }, "W3! W4* t4* W4 t4"},
        {[&] { number += 6000, arrive("W3! W4 t4"); }, "W3! W4* t4* W4 t4"}, // it was an old one
        {[&] { arrive("w3 T3"); }, "T3* w3* T3 w3"},
        {[&] { arrive("W3!"), number += 6000, arrive("W4!"); }, "W3! W2!* W4!"}, // a second later
        {[&] { tm->FlushMasterSlaveSyncFrames(1), tm->Awake(1); }, "W2!*"},
        {[&] {
             tm->ChannelStop(1), tm->ChannelStart(1);
             // Stopping the channel has dropped its history, so the depth must be set again for
             // the snapshot that follows the event.
             tm->DepthSet(1, 3, FRAME_SELECTION_NEAREST);
         },
         "W2!*"},
        {[&] { arrive("t3 W3", out_of_step); }, "t0! W2!* W0!"}, // a session keeps them joined
        {[&] { tm->MSControlEnable(0), tm->MSControlEnable(0b11); }, "W2!*"},
        {[&] { tm->FlushMasterSlaveSyncFrames(0), tm->Awake(0); }, ""}, // its own camera rests
    };
    paired([&] {
        for (const auto& [happens, expected] : events) {
            SCOPED_TRACE(expected);
            arrive("W1 t1 W2!"), left();
            EXPECT_EQ(snapshot(number), 0);
            happens();
            EXPECT_EQ(left(), expected);
            arrive("W5 t5"), left();
            EXPECT_EQ(snapshot(number), 0);
            EXPECT_EQ(left(), "W5* t5*");
        }
    });
}

/// A burst may begin before the next pair comes. Its own frames are pairs, but of a later moment.
TEST_F(Pairing, ThePhotographFromBeforeABurstComesBeforeIt) {
    const sCIspControllerCmdHdrCh both = {.dest = {.chBitMask = 0b11, .group = 1}};
    paired([&] {
        for (const auto& [ofBurst, inTime] :
             {std::pair(true, true), {true, false}, {false, true}, {false, false}}) {
            arrive("W1 t1 W2!"), left();
            sTimeMachineSnapShot request = at(number * period, true);
            // With these flags the waiting photograph is itself the first of the burst; without
            // them it is an independent one, with two burst orders queued behind it. The outcome
            // must be the same.
            if (ofBurst) request.captureFlags = CAPTURE_FLAG_BRACKET | CAPTURE_FLAG_MORE_REQUESTS;
            EXPECT_EQ(tm->SnapShot(both.dest.word(), request), 0);
            // The burst comes in any case, and so may one behind it.
            for (int armed = 0; !ofBurst && armed < 2; ++armed)
                EXPECT_EQ(tm->SnapShot(both.dest.word(), at(0, false, 0)), 0);
            // If W3 and t3 come before the burst, they fulfil the order. If not, W4 and t4 would
            // be a pair, but one of the burst, so the photograph falls back to W2 alone and still
            // leaves before them.
            if (inTime) arrive("W3 t3");
            arrive("W4 t4", [](sMetaData& meta) { meta.ae.preBracket = meta.ae.bracketFlag = 1; });
            arrive("W5 t5", [](sMetaData& meta) {
                meta.ae.bracketingCapture = meta.ae.lastBracket = meta.ae.bracketFlag = 1;
            });
            arrive("W6 t6");
            EXPECT_EQ(left(), inTime ? "W3* t3* W3 t3 W4* t4* W5* t5* W6 t6"
                                     : "W2!* W4* t4* W5* t5* W6 t6");
        }
    });
}

/// The slave's are those that were matched to its master's in its first picture.
TEST_F(Pairing, ABurstOfBothKeepsEachCamerasColoursAlsoIfALaterPairStandsIn) {
    const sCIspControllerCmdHdrCh both = {.dest = {.chBitMask = 0b11, .group = 1}};
    const auto red = [](std::uint16_t gain) {
        // The slave's matched gain is one higher than the master's, so 5001 can only come from the
        // match and 5000 only from the master. A gain of 9000 also marks the burst's frame, and
        // since no expected value is built on 9000, a still that took its own frame's colours
        // would fail.
        return [gain](sMetaData& meta) {
            meta.wbGains[0] = gain;
            meta.awb.slaves[1].valid = 1;
            meta.awb.slaves[1].colors.combo[0] = gain + 1u;
            meta.ae.bracketingCapture = meta.ae.lastBracket = meta.ae.bracketFlag = gain == 9000;
        };
    };
    paired([&] {
        const HeldBuffer tones = HeldBuffer::From(raws.get()), later = HeldBuffer::From(raws.get());
        for (const bool standsIn : {false, true}) {
            post(*ltm, std::array{tones.get()});
            arrive(standsIn ? "W1 t1 W2!" : "W1 t1", red(5000)), left();
            // These tones are posted after the first frames but before the order. The stills must
            // show the tones that were in force when their moment was taken, not the latest.
            post(*ltm, std::array{later.get()});
            sTimeMachineSnapShot request = at(number * period, true);
            request.bracketingMode = AE_BRACKET_MODE_UNIFIED;
            request.captureFlags = CAPTURE_FLAG_BRACKET | CAPTURE_FLAG_MORE_REQUESTS;
            EXPECT_EQ(tm->SnapShot(both.dest.word(), request), 0);
            arrive("W3 t3", red(7000));
            arrive("W4 t4", red(9000));
            const std::vector<Sent> all = sent();
            // Either way six frames leave: the first picture of both, the previews W3 and t3, and
            // the burst's pair W4 and t4.
            EXPECT_EQ(all.size(), 6u);
            for (const Sent& it : all) {
                const bool still = it.info.kind == FRAME_KIND_STILL, slave = it.meta.channel == 1;
                const int first = slave && standsIn ? 7000 : 5000;
                EXPECT_EQ(it.meta.wbGains[0], (still ? first : 7000) + slave) << standsIn;
                if (still) {
                    EXPECT_EQ(it.buffers[8], tones.get());
                }
                if (!it.meta.ae.bracketingCapture) {
                    EXPECT_EQ(it.meta.ae.bracketMode,
                              still ? AE_BRACKET_MODE_UNIFIED : AE_BRACKET_MODE_NONE);
                }
            }
        }
        tm->CmdReleaseInternalBuffers(0);
    });
}

/// Before its first frame, or amid them.
TEST_F(Pairing, ABurstOfOneKeepsItsNumbersAndColoursWhateverElseIsOrdered) {
    const std::function<void()> orders[] = {
        [&] { EXPECT_EQ(snapshot(1), 0); }, [&] { EXPECT_EQ(snapshot(1, 9), 1); },
        [&] { EXPECT_EQ(tm->SnapShot(0, at(0, true, 9)), 1); },
        [&] { EXPECT_EQ(snapshot(number), 0); }, // it waits for a pair
    };
    const auto burst = [&](int index, int ordered, const std::function<void()>& order) {
        // With 1 the other order comes before the burst's first frame, with 2 between the first
        // and the second.
        if (index == ordered) order();
        arrive("W4 t4", [&](sMetaData& meta) {
            meta.wbGains[0] = 7000;
            meta.ae.bracketingCapture = 1;
            meta.ae.bracketFlag = meta.channel == 0;
            meta.ae.lastBracket = index == 3;
        });
        int stills = 0;
        for (const Sent& it : sent()) {
            if (it.info.kind != FRAME_KIND_STILL) continue;
            // The other order may add stills of its own, told apart by the missing bracketing
            // mark. Those have number 0, and the burst's count must go on as 1, 2, 3 as if they
            // weren't there.
            const bool own = it.meta.ae.bracketingCapture;
            EXPECT_EQ(it.meta.tm.uBracketingCount, own ? index : 0);
            EXPECT_EQ(it.meta.wbGains[0], 5000);
            stills += own;
        }
        EXPECT_EQ(stills, 1);
    };
    paired([&] {
        for (const auto& order : orders)
            for (const int ordered : {1, 2}) {
                SCOPED_TRACE(testing::Message() << &order - orders << " at " << ordered);
                tm->FlushCapturedFrames(0), tm->FlushCapturedFrames(1);
                // The clock starts again with each round, so that snapshot(1) means the start of
                // this round's history.
                number = 0;
                arrive("W1 t1 W2!", [](sMetaData& meta) { meta.wbGains[0] = 5000; }), left();
                sTimeMachineSnapShot request = at(number * period, true);
                request.bracketingMode = AE_BRACKET_MODE_UNIFIED;
                request.captureFlags = CAPTURE_FLAG_BRACKET | CAPTURE_FLAG_MORE_REQUESTS;
                EXPECT_EQ(tm->SnapShot(0, request), 0);
                arrive("W3 t3", [](sMetaData& meta) { meta.tm.bCaptureNow = 1; }), left();
                for (const int index : {1, 2, 3})
                    burst(index, ordered, order);
            }
    });
}

TEST_F(Pairing, ACaptureEndsForBothThoughALastFrameIsLost) {
    const auto bracket = [](bool last) {
        return [last](sMetaData& meta) {
            meta.ae.bracketingCapture = 1;
            meta.ae.lastBracket = last;
        };
    };
    // Reads which cameras still owe the end of a capture, one bit for each channel.
    const auto owed = [&] {
        std::uint32_t mask = 0;
        tm->PropertyRead(0, ISP_PROPERTY_TM_MULTICAM_SYNC_MASK, &mask);
        return mask;
    };
    paired([&] {
        arrive("W1 t1");
        // Each end starts from a capture that both cameras owe and have begun. In the first, the
        // slave's last frame never comes, and its next ordinary frame has to settle the debt; in
        // the second, no last mark comes from either.
        const std::function<void()> ends[] = {
            [&] { arrive("W3", bracket(true)), arrive("W4 t4"); },      // the slave's is lost
            [&] { arrive("W3 t3"); },                                   // the master's
            [&] { tm->MSControlEnable(0), tm->MSControlEnable(0b11); }, // they leave step
            [&] { EXPECT_EQ(tm->PropertyWrite(0, ISP_PROPERTY_TM_MULTICAM_SYNC_MASK, 0), 0); }};
        for (const auto& end : ends) {
            EXPECT_EQ(tm->PropertyWrite(0, ISP_PROPERTY_TM_MULTICAM_SYNC_MASK, 0b11), 0);
            arrive("W2 t2", bracket(false));
            EXPECT_EQ(owed(), 0b11u);
            end();
            EXPECT_EQ(owed(), 0u) << &end - ends;
            left();
        }

        for (const bool begun : {false, true}) { // when its master is sent to rest
            arrive("W6 t6"), left();
            EXPECT_EQ(tm->PropertyWrite(0, ISP_PROPERTY_TM_MULTICAM_SYNC_MASK, 0b11), 0);
            if (begun) arrive("W7 t7", bracket(false));
            tm->FlushMasterSlaveSyncFrames(0);
            EXPECT_EQ(owed(), 0u) << begun;
            EXPECT_EQ(tm->PropertyWrite(0, ISP_PROPERTY_TM_MULTICAM_SYNC_MASK, 0b11), 0);
            // The mask names both cameras again although channel 0 rests. The last frame of tele
            // alone has to clear both bits, as the resting camera will send none.
            arrive("T8!", bracket(true)); // the other one leads meanwhile
            EXPECT_EQ(owed(), 0u) << begun;
            tm->Awake(0);
        }
    });
}

TEST_F(Pairing, WithoutAHistoryAnOrderOfBothIsServedAndEndsThoughOneCameraHasNoFrames) {
    const auto burst = [](sMetaData& meta) {
        meta.ae.bracketingCapture = meta.ae.bracketFlag = 1;
        // Odd tags end a burst: W2 is its beginning, W3 and t3 its end, and likewise W6 and W7
        // below.
        meta.ae.lastBracket = meta.syncTag.tag % 2;
    };
    paired([&] {
        tm->DepthSet(0, 0, FRAME_SELECTION_NEAREST);
        tm->DepthSet(1, 0, FRAME_SELECTION_NEAREST);
        arrive("W1 t1"), left();
        arrive("W2 W3 t3", burst); // the slave's first is lost
        // The flash frame's partner is lost as well. W4 is held until W5 arrives and then leaves
        // as a still of one camera.
        arrive("W4", [](sMetaData& meta) { meta.tm.bFlashCapture = meta.flash.kind = 1; });
        arrive("W5 t5");
        EXPECT_EQ(left(), "W2!* W3* t3* W4!* W5 t5");

        tm->FlushMasterSlaveSyncFrames(1); // it rests
        EXPECT_EQ(snapshot(0, 0), 0);
        arrive("W6! W7!", burst);
        // It starts as 1 so that a read that wrote nothing would fail the check.
        std::uint32_t owed = 1;
        tm->PropertyRead(0, ISP_PROPERTY_TM_MULTICAM_SYNC_MASK, &owed);
        EXPECT_EQ(owed, 0u) << "later orders of both would be refused";
    });
}

TEST_F(Pairing, ACameraWhoseChannelStaysStartedOverItsStopIsPairedAgain) {
    paired([&] {
        arrive("W1 t1"), left();
        const sCIspControllerCmdHdrCh both = {.dest = {.chBitMask = 0b11, .group = 1}};
        EXPECT_EQ(tm->SnapShot(both.dest.word(), at(0, false, 0)), 0); // a burst is to follow
        tm->FlushMasterSlaveSyncFrames(1);
        // The slave returns without Awake(), by its frames alone. W2 doesn't wait for a camera at
        // rest and has left before t2 comes, so t2 finds no master. The two are in step from W3
        // on.
        arrive("W2 t2 W3 t3");
        EXPECT_EQ(left(), "W2! W3 t3");
        EXPECT_EQ(snapshot(number), 0);
    });
}

TEST_F(Pairing, AStreamLeavesTheNextNothingEvenIfItsChannelStaysStarted) {
    // A stream may end by stopping and starting its channel, or by flushing and releasing its
    // buffers while the channel stays started. Both must drop the depth setting and the history.
    const std::function<void(std::size_t)> ends[] = {
        [&](std::size_t ch) { tm->ChannelStop(ch), tm->ChannelStart(ch); },
        [&](std::size_t ch) {
            tm->FlushMasterSlaveSyncFrames(ch), tm->CmdReleaseInternalBuffers(ch);
        }};
    paired([&] {
        for (const auto& end : ends) {
            SCOPED_TRACE(&end - ends);
            // Both settings are made in each round, as the end of the round before has wiped them.
            // If the depth preview outlived the end, W3 and t3 would leave with "!".
            tm->PDEEnable(0, true, false);
            tm->DepthSet(0, 3, FRAME_SELECTION_NEAREST);
            arrive("W1 t1");
            EXPECT_EQ(left(), "W1! t1!"); // taken apart for depth
            end(0), end(1);
            EXPECT_EQ(tm->DepthGet(0) + tm->DepthGet(1), 0u) << "others could keep fewer frames";
            arrive("W2 t2"), left(); // they find each other
            arrive("W3 t3");
            EXPECT_EQ(left(), "W3 t3");
        }
    });
}

TEST_F(Pairing, AFormerMasterKeepsItsColoursUntilItIsMatched) {
    const auto wide_is_matched = [&] {
        for (const Sent& it : sent())
            if (it.meta.channel == 0) return int{it.meta.awb.carriedWB.isMatchedSlave};
        // Without a frame of the wide camera the result is -1, which fails either expectation
        // instead of passing for "not matched".
        return -1;
    };
    paired([&] {
        arrive("W1 t1"), left();
        arrive("w2 T2");
        EXPECT_EQ(wide_is_matched(), 0);
        const auto match = [](sMetaData& meta) { meta.awb.slaves[0].valid = 1; };
        arrive("w3 T3", match);
        EXPECT_EQ(wide_is_matched(), 0) << "that is from when the tele camera led before";
        for (const std::uint8_t flash : {0, 1}) {
            arrive(flash ? "w5 T5" : "w4 T4", [&](sMetaData& meta) {
                match(meta);
                // A match counts only if it was measured for the present frame. In the step
                // before, it was marked valid but had no such number and was ignored. A flash
                // update also blocks it, so only w4 is matched.
                meta.awb.frameCount = meta.frameCount;
                meta.awb.flashUpdate = flash;
            });
            EXPECT_EQ(wide_is_matched(), !flash) << "white balance may hold these colours";
        }
    });
}

TEST_F(Pairing, APreviewGetsTheColoursOfTheCameraThatMeasuresForBoth) {
    paired([&] {
        std::uint32_t red = 400;
        for (const char* const frames : {"w1 T1", "W2 t2", "w3 T3", "w4 T4"}) {
            arrive(frames, [&, red = red += 100](sMetaData& meta) {
                // This parts the two roles: the letter still decides which camera leads the
                // preview, but channel 0 measures for both throughout. The red gain grows by 100
                // with each pair, from 500 to 800, so colours left from the pair before would
                // show.
                meta.masterCam = meta.channel == 0;
                if (!meta.masterCam) return;
                meta.awb.frameCount = meta.frameCount;
                meta.awb.slaves[1].valid = 1;
                std::ranges::copy(std::array{red, 256u, 256u}, meta.awb.slaves[1].colors.combo);
            });
            for (const Sent& it : sent()) {
                EXPECT_EQ(it.meta.awb.carriedWB.isMatchedSlave, it.meta.channel) << frames;
                // Tele gets the gain measured for it, 500 in the first round. The wide camera
                // isn't matched and keeps its own gain, which is 0 here as no edit sets it.
                EXPECT_EQ(it.meta.wbGains[0], it.meta.channel * red) << frames;
            }
        }
    });
}

TEST_F(Pairing, ACameraThatComesBackHasTheColoursOfThePresentLight) {
    const auto matched = [](std::uint32_t red) {
        return [=](sMetaData& meta) {
            meta.awb.frameCount = meta.frameCount;
            meta.awb.slaves[1].valid = 1;
            meta.awb.slaves[1].colors.combo[0] = red;
        };
    };
    paired([&] {
        arrive("W1 t1", matched(500));
        EXPECT_EQ(sent().back().meta.wbGains[0], 500);
        tm->FlushMasterSlaveSyncFrames(1);
        arrive("W2!", matched(600)), left();
        tm->Awake(1);
        arrive("t3!");
        // W2 was matched with 600 while tele was at rest. Its first frame on return takes that
        // value, not the 500 it had before.
        EXPECT_EQ(sent().back().meta.wbGains[0], 600) << "its master has gone on matching it";

        tm->MSControlEnable(0), tm->MSControlEnable(0b11);
        // Its own white balance sees none before this one, whose colours are fresh.
        arrive("w4 T4", [](sMetaData& meta) { meta.wbGains[0] = 700; });
        // The master leaves first, so the front frame is T4. It must keep its own 700 instead of
        // the 600 that was matched for it as a slave.
        EXPECT_EQ(sent().front().meta.wbGains[0], 700);
    });
}

} // namespace
} // namespace camera::test
