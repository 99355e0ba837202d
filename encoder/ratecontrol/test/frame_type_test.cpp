/*
 * Feeds made-up streams to CFrameType and compares the types and temporal layers it decides on
 * with expected ones. Plain and Groups build the parameters, and Stream supplies running frame
 * numbers and time stamps. Types turns a run of decisions into a string with one letter per frame.
 * Between frames the tests write to the stream's pts, timescale or decision, which makes gaps,
 * clock changes and switches of pass.
 */
#include "encoder/ratecontrol/frame_type.h"

#include <gtest/gtest.h>
#include <string>

namespace {

// As an IDR period this is expected to give one IDR frame at the start and no periodic ones.
constexpr std::uint32_t never = 0xFFFFFFFF;

sCFrameTypeInitParams Plain(std::uint32_t idrPeriod, std::uint32_t bFrames) {
    sCFrameTypeInitParams params = {};
    params.idrPeriod = params.idrPeriodCopy = idrPeriod;
    params.bFrames = bFrames;
    params.allIntraAreIdr = 1;
    params.frameRate = params.baseFrameRate = 30;
    return params;
}

// bFrames stays 0 here: the B frames expected from these sessions come from the hierarchical mode.
sCFrameTypeInitParams Groups(HierarchicalMode mode, std::uint32_t layers, std::uint32_t layerMode) {
    sCFrameTypeInitParams params = Plain(16, 0);
    params.hierMode = mode;
    params.temporalLayerCount = layers;
    params.temporalLayerMode = layerMode;
    return params;
}

/// A stream of frames at 30 a second.
struct Stream {
    explicit Stream(const sCFrameTypeInitParams& params) { decision.init(params); }

    // The frame takes the stamp as it stands, and the step comes afterwards, so a test that sets
    // pts sets the time of the very next frame. The step is a whole number: 3000 ticks at 90000,
    // but 33 at 1000.
    FrameTypeDecision Next(std::uint32_t keyRequest = 0) {
        RCFrameInfo info = {};
        info.frameNumber = number++;
        info.pts = pts;
        info.timescale = timescale;
        info.keyRequest = keyRequest;
        pts += timescale / 30;
        std::uint32_t lowDelay;
        return decision.FrameType(&info, lowDelay);
    }

    /// D stands for an IDR frame, b for the B frames that others refer to.
    std::string Types(int count) {
        std::string types;
        for (int i = 0; i < count; ++i)
            types += Letter(Next().type);
        return types;
    }

    static char Letter(std::uint32_t type) {
        switch (type) {
        case FRAME_TYPE_IDR:
            return 'D';
        case FRAME_TYPE_I:
            return 'I';
        case FRAME_TYPE_P:
            return 'P';
        case FRAME_TYPE_B:
            return 'B';
        case FRAME_TYPE_B_NON_REFERENCE:
            return 'b';
        // A type without a letter shows up as a mismatch in the compared string.
        default:
            return '?';
        }
    }

    CFrameType decision;
    std::uint32_t number = 0;
    std::uint64_t pts = 0;
    std::int32_t timescale = 90000;
};

// With two B frames and a period of 9, frames 9 and 18 are due as IDR frames but have to be P
// frames to end a run of B frames, so the IDR frames come at 10 and 19. The delay doesn't move the
// grid. In the pyramid the P frame comes early instead, at 15, and the IDR frame keeps its place
// at 16.
TEST(FrameType, Patterns) {
    sCFrameTypeInitParams lowDelay = Plain(6, 0);
    lowDelay.lowDelay = 1;
    sCFrameTypeInitParams intraPyramid = Groups(HIERARCHY_B, 0, 0);
    intraPyramid.idrPeriod = 1;
    const struct {
        const char* name;
        sCFrameTypeInitParams params;
        std::string types;
    } cases[] = {
        {"P frames", Plain(5, 0), "DPPPPDPPPPDPPPP"},
        {"intra only", Plain(1, 0), "DDDD"},
        {"one key frame", Plain(never, 0), "DPPPPPPPPPPP"},
        {"no period", Plain(0, 0), "DPPPPPPPPPPP"},
        {"B frames", Plain(9, 2), "DBBPBBPBBPDBBPBBPBPDBBPBBP"},
        {"low delay", lowDelay, "DPBBBBDPBBBB"},
        {"pyramid", Groups(HIERARCHY_B, 0, 0), "DBbBPBbBPBbBPBbPDBbBPBbBP"},
        {"pyramid, but intra only", intraPyramid, "DDDD"},
        {"layers with B frames", Groups(HIERARCHY_LAYERS_B, 2, 1), "DBPBPBPBPBPBPBPPDBPBPBPBP"},
        {"layers of P frames", Groups(HIERARCHY_LAYERS_P, 2, 0), "DPPPPPPPPPPPPPPPDPPP"},
    };
    // The length of the expected string sets how many frames are run.
    for (const auto& c : cases)
        EXPECT_EQ(Stream(c.params).Types(static_cast<int>(c.types.size())), c.types) << c.name;
}

TEST(FrameType, LayersFollowThePlaceInTheGroup) {
    // A row for each layer count, a column for each place in the group. With a count of 3, odd
    // places get layer 3, places 2 and 6 get 2, place 4 gets 1 and place 0 gets 0.
    const std::uint16_t expected[4][8] = {{0, 0, 0, 0, 0, 0, 0, 0},
                                          {0, 1, 0, 1, 0, 1, 0, 1},
                                          {0, 2, 1, 2, 0, 2, 1, 2},
                                          {0, 3, 2, 3, 1, 3, 2, 3}};
    for (std::uint32_t count = 0; count < 4; ++count) {
        Stream stream(Groups(HIERARCHY_LAYERS_B, count, 1));
        for (std::uint16_t layer : expected[count])
            EXPECT_EQ(stream.Next().temporalId, layer) << count << " layers";
    }
    // Stream doesn't pass on the status of init, so the refusal of a count of 4 is checked on a
    // bare CFrameType.
    CFrameType decision;
    EXPECT_EQ(decision.init(Groups(HIERARCHY_LAYERS_P, 4, 0)), MIREL_STATUS_INVALID_PARAMETERS);
}

/// Key frames each two seconds: a late one doesn't delay the next, a gap brings one, not many.
TEST(FrameType, KeyFramesKeepTheirGridInTime) {
    sCFrameTypeInitParams params = Plain(never, 0);
    params.keyInterval = 20000;
    Stream stream(params);
    // These frames carry the stamps 0 to 177000, so the next key frame is due at 180000.
    stream.Types(60);
    // One frame late. The next key frame is still due at 360000, not at 363000, hence the P frame
    // at 357000 below.
    stream.pts = 183000;
    EXPECT_EQ(stream.Next().type, FRAME_TYPE_IDR);
    stream.pts = 360000 - 3000;
    EXPECT_EQ(stream.Types(3), "PDP");
    // A gap of a minute spans thirty intervals, yet just the first frame after it is a key frame.
    stream.pts += 60 * 90000;
    EXPECT_EQ(stream.Types(3), "DPP");
    stream.pts = 90000; // the clock was set back
    // The interval is counted from the stamp the clock was set back to: 60 P frames, then a key
    // frame at 90000 + 180000 = 270000.
    EXPECT_EQ(stream.Types(62), "P" + std::string(59, 'P') + "DP");
    stream.pts /= 90; // and now it counts milliseconds
    stream.timescale = 1000;
    // The last key frame was at 3000 ms, so the next is due at 5000. The stamps run from 3066 in
    // steps of 33 and reach 4980 here; the frame after that, at 5013, is past the limit.
    EXPECT_EQ(stream.Types(59).find('D'), std::string::npos);
    EXPECT_NE(stream.Types(5).find('D'), std::string::npos);
}

/// A P frame has to end the run of B frames first; the key frame follows all the same.
TEST(FrameType, RequestedKeyFramesAreNotLost) {
    for (const auto& [request, letter] : {std::pair{1u, 'I'}, {KEY_REQUEST_IDR, 'D'}}) {
        Stream stream(Plain(never, 2));
        EXPECT_EQ(stream.Types(5), "DBBPB");
        // This frame would have been the second B frame of its run.
        EXPECT_EQ(stream.Next(request).type, FRAME_TYPE_P);
        EXPECT_EQ(stream.Types(4), letter + std::string("BBP"));
        // The frame before is a P frame, so no run is open and the request is met at once.
        EXPECT_EQ(Stream::Letter(stream.Next(request).type), letter);
    }
}

/// Periods count on from a requested key frame. Only an IDR frame starts that of IDR frames anew.
TEST(FrameType, RequestedKeyFramesMoveTheGrid) {
    for (const auto& [request, types] :
         {std::pair{1u, "IPPPPDPPPPD"}, {KEY_REQUEST_IDR, "DPPPPDPPPPD"}}) {
        Stream stream(Plain(5, 0));
        stream.Types(3);
        // The request falls on frame 3. Without it the next IDR frame would be frame 5; with
        // either kind of request it is expected at frame 8, and the one after at 13.
        const char requested = Stream::Letter(stream.Next(request).type);
        EXPECT_EQ(requested + stream.Types(10), types);
    }
}

TEST(FrameType, GroupsSurviveMissingFrames) {
    Stream stream(Groups(HIERARCHY_B, 0, 0));
    stream.decision.UpdateFpsAndDuration(30, 3000);
    EXPECT_EQ(stream.Types(4), "DBbB");
    // The gap shows in the stamps alone, as the frame numbers run on. It is a whole group of four
    // long, so the next frame is a P frame with or without it.
    stream.pts += 4 * 3000;
    EXPECT_EQ(stream.Types(5), "PBbBP");
}

/// B frames wait for the P frame behind them, and a host has no more than five frames on their way.
TEST(FrameType, NoGapLeavesMoreThanThreeBFramesInARow) {
    // Gaps of 4 are left to the test above. These lengths are no multiple of a group and so break
    // its rhythm, from a different place for each value of before.
    for (const std::uint64_t missing : {1, 2, 3, 5})
        for (int before = 2; before < 10; ++before) {
            Stream stream(Groups(HIERARCHY_B, 0, 0));
            stream.decision.UpdateFpsAndDuration(30, 3000);
            std::string types = stream.Types(before);
            stream.pts += missing * 3000;
            types += stream.Types(5);
            // Looks at each four neighbouring frames. Both kinds of B frame count towards a run,
            // as just D or P ends it.
            for (std::size_t i = 0; i + 3 < types.size(); ++i)
                EXPECT_NE(types.substr(i, 4).find_first_of("DP"), types.npos)
                    << types << ", " << missing << " missing behind " << before;
        }
}

TEST(FrameType, BFramesEndWithTheNextKeyFrame) {
    Stream stream(Groups(HIERARCHY_B, 0, 0));
    stream.Types(3);
    // Set in the middle of a group. The pyramid is expected to go on up to the P frame at 15, and
    // P frames alone follow the IDR frame at 16.
    stream.decision.SetTransitionToPOnly(true);
    EXPECT_EQ(stream.Types(20), "BPBbBPBbBPBbPDPPPPPP");
}

/// Each stream has its own state, and so has each of its passes.
TEST(FrameType, InterleavedStreamsDecideAsAlone) {
    sCFrameTypeInitParams params = Plain(7, 0);
    params.lowDelay = 1;
    const std::string alone = Stream(params).Types(40);

    Stream first(params), second(params);
    // Number and time of the look-ahead pass while the final pass is selected. The swaps around
    // each pass 1 call put them into the stream and take them out again, so both passes share one
    // decision but count their own frames.
    std::uint32_t aheadNumber = 0;
    std::uint64_t aheadPts = 0;
    std::string types[3];
    for (int i = 0; i < 40; ++i) {
        first.decision.SelectPass(1);
        std::swap(first.number, aheadNumber);
        std::swap(first.pts, aheadPts);
        types[0] += first.Types(1);
        first.decision.SelectPass(0);
        std::swap(first.number, aheadNumber);
        std::swap(first.pts, aheadPts);
        // The final pass starts five frames behind the look-ahead pass, and the second stream
        // three behind, so the three are at different points of the pattern when they take turns.
        if (i >= 5) types[1] += first.Types(1);
        if (i >= 3) types[2] += second.Types(1);
    }
    // The later starters have coded fewer frames, 35 and 37 instead of 40, so each is compared
    // with as much of the lone run as it has.
    for (const std::string& interleaved : types)
        EXPECT_EQ(interleaved, alone.substr(0, interleaved.size()));
}

} // namespace
