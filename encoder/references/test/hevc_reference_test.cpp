/*
 * Sends many kinds of frame sequences through HevcSession and checks the references chosen for
 * them. Code() compares each picture that isn't dropped with the session's own decoder model and
 * stops on a fatal failure; afterwards a separate decoder counts the pictures in the stream. Other
 * tests code the same frames in two sessions, one with an additional stage or a neighbour, and
 * want identical bytes. The last test draws plans and mishaps from a seed, so a failing seed can
 * be run again.
 */
#include "encoder/ratecontrol/frame_type.h"
#include "encoder/references/test/hevc_session.h"

#include <gtest/gtest.h>
#include <random>

namespace {

// GOP_M 4 gets 3 references, 5 gets 2 and the others 4. The value becomes both the size of the
// picture buffer and the limit that the session's model enforces.
std::uint32_t referencesOf(std::uint32_t GOP_M) { return GOP_M == 4 ? 3 : GOP_M == 5 ? 2 : 4; }

SessionPlan plainPlan(std::uint32_t GOP_M) {
    SessionPlan plan;
    plan.options.GOP_M = GOP_M;
    plan.options.extendedGop = GOP_M > 3;
    plan.references = referencesOf(GOP_M);
    return plan;
}

/// Codes the frames and has both the session's own model and a decoder judge them.
void judgeAll(HevcSession& session, const std::vector<CodedFrame>& frames) {
    for (const CodedFrame& frame : frames) {
        SCOPED_TRACE(frame.number);
        session.Code(frame);
        // A fatal failure inside Code() ends just that function, so it has to be asked for here;
        // later frames would fail merely as a consequence.
        if (testing::Test::HasFatalFailure()) return;
    }
    // The number of pictures is all that can be compared: the session writes filler instead of
    // real slice data, so the decoded samples mean nothing.
    EXPECT_EQ(judge::pictures(judge::Codec::H265, session.Bitstream()).size(), frames.size());
}

TEST(HevcReferences, PlannedPatterns) {
    for (std::uint32_t GOP_M = 1; GOP_M <= 5; ++GOP_M) {
        SCOPED_TRACE(testing::Message() << "GOP_M " << GOP_M);
        SessionPlan plan = plainPlan(GOP_M);
        HevcSession one(plan);
        judgeAll(one, PlainPattern(GOP_M, 301));
        // OwnSets() counts the non-IDR slices that carry a short-term set of their own. Zero means
        // that they all named one of the sets in the SPS by its index.
        EXPECT_EQ(one.OwnSets(), 0u) << "the host's plan serves";

        plan.furtherReferences = 3;
        plan.lowResolutionSearch = true;
        HevcSession several(plan);
        judgeAll(several, PlainPattern(GOP_M, 300, 97));
    }
}

TEST(HevcReferences, NothingPlanned) {
    for (const std::uint32_t ltPeriod : {0, 10}) {
        SessionPlan plan = plainPlan(1);
        // The sets in the stream record then keep their filler bytes, as no plan overwrites them.
        // The two periods run this with long-term pictures switched off and on.
        plan.plansSets = false;
        plan.options.ltPeriod = ltPeriod;
        HevcSession session(plan);
        judgeAll(session, PlainPattern(1, 60, 25));
    }
}

TEST(HevcReferences, Hierarchies) {
    const struct {
        HierarchicalMode mode;
        std::uint32_t layers;
    } cases[] = {{HIERARCHY_LAYERS_B, 1}, {HIERARCHY_LAYERS_B, 3}, {HIERARCHY_LAYERS_P, 1},
                 {HIERARCHY_LAYERS_P, 2}, {HIERARCHY_LAYERS_P, 3}, {HIERARCHY_B, 0}};
    for (const auto& [mode, layers] : cases) {
        SCOPED_TRACE(testing::Message() << "mode " << mode << ", layers " << layers);
        SessionPlan plan;
        plan.options.hierarchicalMode = mode;
        plan.temporalLayers = layers;
        // HIERARCHY_B comes with 0 temporal layers, so it is the one case here without QPs by
        // layer.
        plan.options.temporalLayerQp = layers != 0;
        HevcSession session(plan);
        judgeAll(session, HierarchicalPattern(mode, layers, 301));
    }
}

/// The frame-type decision chooses, with a camera that misses frames and a host that asks for key
/// frames.
TEST(HevcReferences, WhatTheFrameTypeDecisionChooses) {
    const struct {
        HierarchicalMode mode;
        std::uint32_t layers;
        std::uint32_t bFrames;
        bool allIntraAreIdr;
    } cases[] = {{HIERARCHY_NONE, 0, 0, true},     {HIERARCHY_NONE, 0, 2, false},
                 {HIERARCHY_LAYERS_B, 3, 3, true}, {HIERARCHY_LAYERS_P, 2, 0, false},
                 {HIERARCHY_B, 0, 3, true},        {HIERARCHY_B, 0, 3, false}};
    for (const auto& [mode, layers, bFrames, allIntraAreIdr] : cases) {
        SCOPED_TRACE(testing::Message() << "mode " << mode << ", B frames " << bFrames);
        sCFrameTypeInitParams init = {};
        init.idrPeriod = init.idrPeriodCopy = 90;
        init.bFrames = bFrames;
        init.allIntraAreIdr = allIntraAreIdr;
        init.temporalLayerCount = layers;
        init.temporalLayerMode = mode == HIERARCHY_LAYERS_B;
        init.frameRate = init.baseFrameRate = 30;
        init.hierMode = mode;
        init.maxPicOrderCntLsb = 256;
        CFrameType frameType;
        ASSERT_EQ(frameType.init(init), MIREL_STATUS_SUCCESS);

        std::vector<CodedFrame> shown;
        std::uint64_t time = 0;
        for (std::uint32_t number = 0; number < 300; ++number, ++time) {
            // The camera's gaps grow: frame 33 adds nothing, frame 83 skips one tick, frame 133
            // two and frame 283 five. A tick is 3000 units of 90000, a thirtieth of a second.
            if (number % 50 == 33) time += number / 50;
            RCFrameInfo info = {};
            info.frameNumber = number;
            info.pts = time * 3000;
            info.timescale = 90000;
            info.keyRequest = number == 120 ? 1 : number == 211 ? KEY_REQUEST_IDR : 0;
            std::uint32_t lowDelay = 0;
            const FrameTypeDecision decision = frameType.FrameType(&info, lowDelay);
            // The decisions are made in display order, and groupPosition is read after the call
            // that was handed the record. CodingOrder() rearranges the list only when it is
            // complete.
            shown.push_back({.number = number,
                             .type = decision.type,
                             .temporalId = decision.temporalId,
                             .hierarchyLevel = decision.virtualTemporalId,
                             .picOrderCnt = std::int32_t(info.groupPosition)});
        }
        // Without a hierarchy two B frames mean GOP_M 3; the hierarchies keep GOP_M 1 and describe
        // their structure by mode and layers.
        SessionPlan plan = plainPlan(mode == HIERARCHY_NONE ? bFrames + 1 : 1);
        plan.options.hierarchicalMode = mode;
        // This must equal the maxPicOrderCntLsb given to the decision above, since the order
        // counts made there are coded with this range.
        plan.options.MaxPicOrderCntLsb = 256;
        plan.temporalLayers = layers;
        plan.options.temporalLayerQp = layers != 0;
        HevcSession session(plan);
        judgeAll(session, CodingOrder(shown));
    }
}

/// A long-term reference stays for longer than the coded low bits can tell, and no IDR frame ever
/// starts the count anew.
TEST(HevcReferences, LongTermReferencesInAnEndlessStream) {
    SessionPlan plan = plainPlan(1);
    plan.options.MaxPicOrderCntLsb = 256;
    // The period of 300 exceeds the range of 256. A picture with order count 300 has the low bits
    // 44, just like picture 44, so the high part must be coded to tell such pictures apart.
    plan.options.ltPeriod = 300;
    HevcSession session(plan);
    judgeAll(session, PlainPattern(1, 70000));
    EXPECT_EQ(session.Sets().ltrps.num_long_term_pics, 1u);
}

/// The search asks first; the pipe's answer must be the same as without it.
TEST(HevcReferences, TheLowResolutionSearchChangesNothing) {
    for (const bool bFramesAreReferences : {false, true}) {
        SessionPlan plan = plainPlan(3);
        plan.bFramesAreReferences = bFramesAreReferences;
        HevcSession without(plan);
        plan.lowResolutionSearch = true;
        HevcSession with(plan);
        for (const CodedFrame& frame : PlainPattern(3, 60, 25)) {
            without.Code(frame);
            with.Code(frame);
        }
        EXPECT_TRUE(with.Bitstream() == without.Bitstream()) << bFramesAreReferences;
    }
}

TEST(HevcReferences, SessionsDontDisturbEachOther) {
    const std::vector<CodedFrame> frames = PlainPattern(3, 60, 25);
    HevcSession alone(plainPlan(3)), first(plainPlan(3)), second(plainPlan(2));
    for (const CodedFrame& frame : frames)
        alone.Code(frame);
    const std::vector<CodedFrame> others = PlainPattern(2, 60, 14);
    // Coding in turns would reveal state that the sessions share: the first must still produce the
    // bytes it produced alone. Both patterns have 60 frames, so one index serves both.
    for (std::size_t i = 0; i < frames.size(); ++i) {
        first.Code(frames[i]);
        second.Code(others[i]);
    }
    EXPECT_TRUE(first.Bitstream() == alone.Bitstream());
}

TEST(HevcReferences, TheLookAheadPassHasPicturesOfItsOwn) {
    constexpr std::size_t kAhead = 7;
    const std::vector<CodedFrame> frames = PlainPattern(3, 60, 25);
    SessionPlan plan = plainPlan(3);
    HevcSession without(plan);
    plan.lookAhead = true;
    HevcSession with(plan);
    // The look-ahead runs 7 frames in front. At i = 7 it takes frame 7 and frame 0 is coded; from
    // i = 60 on there is nothing left to look at, and i = 66 codes frame 59.
    for (std::size_t i = 0; i < frames.size() + kAhead; ++i) {
        if (i < frames.size()) with.LookAhead(frames[i]);
        if (i < kAhead) continue;
        with.Code(frames[i - kAhead]);
        without.Code(frames[i - kAhead]);
    }
    EXPECT_TRUE(with.Bitstream() == without.Bitstream());
}

/// When a P frame is dropped, the B frame before it takes its place: it is coded next, as a P
/// frame.
void replaceDropped(std::vector<CodedFrame>& frames, std::size_t dropped) {
    // The search starts behind the dropped frame, as what precedes it is coded already. In the
    // coding order 3, 1, 2 the loss of 3 finds 2.
    const auto begin = frames.begin() + std::ptrdiff_t(dropped) + 1;
    const auto found = std::find_if(begin, frames.end(), [&](const CodedFrame& frame) {
        return frame.number + 1 == frames[dropped].number && frame.type != FRAME_TYPE_P;
    });
    // Without B frames the preceding number has been coded before, nothing is found and the list
    // stays as it is.
    if (found == frames.end()) return;
    *found = {.number = found->number, .type = FRAME_TYPE_P, .refOverrideRequest = true};
    // Moves the new P frame right behind the dropped one and shifts those between by one place: 3,
    // 1, 2 becomes 3, 2, 1. The length is unchanged, so the caller's index stays valid.
    std::rotate(begin, found, found + 1);
}

TEST(HevcReferences, DroppedPicturesAreUndone) {
    for (std::uint32_t GOP_M = 1; GOP_M <= 3; ++GOP_M) {
        SCOPED_TRACE(testing::Message() << "GOP_M " << GOP_M);
        HevcSession session(plainPlan(GOP_M));
        std::vector<CodedFrame> frames = PlainPattern(GOP_M, 61);
        std::size_t shown = 0;
        for (std::size_t i = 0; i < frames.size(); ++i) {
            const bool dropped = frames[i].type == FRAME_TYPE_P && i % 7 == 0;
            session.Code(frames[i], dropped);
            if (HasFatalFailure()) return;
            if (dropped) replaceDropped(frames, i);
            shown += !dropped;
        }
        // Makes sure that at least one frame was in fact dropped; otherwise the count below would
        // prove nothing about undoing.
        EXPECT_LT(shown, frames.size());
        EXPECT_EQ(judge::pictures(judge::Codec::H265, session.Bitstream()).size(), shown);
    }
}

/// Any session that a host may ask for, and what may happen to its frames.
struct Mixture {
    // The order of the draws is part of what a seed means: a draw added or moved changes the plans
    // of the seeds after that point. The test goes on drawing from the same generator while it
    // codes.
    explicit Mixture(std::uint32_t seed) : random(seed) {
        const std::uint32_t GOP_M = 1 + random() % 5;
        plan = plainPlan(GOP_M);
        plan.furtherReferences = random() % 4;
        plan.bFramesAreReferences = Chance(20);
        plan.lowResolutionSearch = Chance(20);
        plan.options.ltPeriod = Chance(30) ? 1 + random() % 40 : 0;
        plan.options.bDpbDrivenRps = Chance(20);
        plan.options.bIntraAsTrailing = Chance(20);
        dropped = Chance(50) ? random() % 30 : 0;
        leftOut = GOP_M == 1 && Chance(30) ? random() % 30 : 0;
        intra = Chance(30) ? random() % 10 : 0;
        // A decoder can't follow when half the range was dropped.
        plan.options.MaxPicOrderCntLsb = (dropped ? 256u : 16u) << random() % 3;

        // A hierarchy replaces the plain frames and sets 4 references whatever GOP_M was drawn. It
        // returns early, so low delay is left at its default here.
        if (Chance(30)) {
            const auto mode = HierarchicalMode(1 + random() % 3);
            plan.options.hierarchicalMode = mode;
            plan.temporalLayers = mode == HIERARCHY_B ? 0 : 1 + random() % 3;
            plan.options.temporalLayerQp = plan.temporalLayers != 0;
            plan.references = 4;
            frames = HierarchicalPattern(mode, plan.temporalLayers, 200);
            return;
        }
        frames = PlainPattern(GOP_M, 200, Chance(50) ? 1 + random() % 90 : 0);
        plan.lowDelay = GOP_M == 1 && Chance(30);
        if (!plan.lowDelay) return;
        // With low delay the P frames become B frames, except those whose number is a multiple of
        // 10.
        for (CodedFrame& frame : frames)
            if (frame.type == FRAME_TYPE_P && frame.number % 10) frame.type = FRAME_TYPE_B;
    }

    // Takes one draw even for 0 percent, which never comes true, since the remainder runs from 0
    // to 99.
    bool Chance(std::uint32_t percent) { return random() % 100 < percent; }

    std::mt19937 random;
    SessionPlan plan;
    std::vector<CodedFrame> frames;
    std::uint32_t dropped, leftOut, intra; ///< percent
};

TEST(HevcReferences, AnyMixtureAgreesWithADecoder) {
    for (std::uint32_t seed = 0; seed < 400; ++seed) {
        SCOPED_TRACE(testing::Message() << "seed " << seed);
        Mixture mixture(seed);
        HevcSession session(mixture.plan);
        for (std::size_t i = 0; i < mixture.frames.size(); ++i) {
            CodedFrame& frame = mixture.frames[i];
            SCOPED_TRACE(frame.number);
            if (frame.type == FRAME_TYPE_P) {
                if (mixture.Chance(mixture.intra)) frame.type = FRAME_TYPE_I;
                frame.nonReferenceRequest = mixture.Chance(mixture.leftOut);
            }
            const bool isIntra = frame.type == FRAME_TYPE_I || frame.type == FRAME_TYPE_IDR;
            // Intra frames are never dropped. B frames may be, but only a lost P frame has a B
            // frame moved into its place below.
            const bool dropped = !isIntra && mixture.Chance(mixture.dropped);
            session.Code(frame, dropped);
            if (HasFatalFailure()) return;
            if (dropped && frame.type == FRAME_TYPE_P) replaceDropped(mixture.frames, i);
        }
        // The separate decoder judges 10 of the 400 seeds; the others rely on the model inside
        // Code(). Of 200 frames at most 29 percent are meant to be dropped, so more than 100
        // should remain.
        if (seed % 40 == 0) {
            EXPECT_GT(judge::pictures(judge::Codec::H265, session.Bitstream()).size(), 100u);
        }
    }
}

} // namespace
