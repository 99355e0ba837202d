#include "encoder/references/test/h264_session.h"

#include <gtest/gtest.h>

namespace {

void expectSamePictures(const H264Session& session) {
    EXPECT_EQ(judge::pictures(judge::Codec::H264, session.Bitstream()), session.Expected());
}

TEST(H264References, ADecoderTakesTheEncodersReferences) {
    const struct {
        H264Plan plan;
        bool hasTwo, leavesOut;
    } cases[] = {
        {{.GOP_M = 1, .references = 1}, false, false},
        {{.GOP_M = 2, .references = 2}, false, true},
        {{.GOP_M = 4, .references = 4, .twoReferences = true}, true, true},
        {{.GOP_M = 1, .references = 2, .lowDelay = true}, false, false},
        {{.GOP_M = 1, .references = 2, .baseFrameRate = 15, .lowDelay = true}, false, true},
        // Every second frame, or two of three, may be dropped: nobody refers to them.
        {{.GOP_M = 1, .references = 2, .twoReferences = true, .baseFrameRate = 15}, true, true},
        {{.GOP_M = 1, .references = 4, .twoReferences = true, .baseFrameRate = 10}, true, true},
    };
    for (const auto& [plan, hasTwo, leavesOut] : cases) {
        SCOPED_TRACE(testing::Message()
                     << "GOP_M " << plan.GOP_M << ", base rate " << plan.baseFrameRate);
        H264Session session(plan);
        std::uint32_t two = 0;
        std::uint32_t leftOut = 0;
        for (CodedFrame frame : PlainPattern(plan.GOP_M, 100, 37)) {
            if (plan.lowDelay && frame.type == FRAME_TYPE_P && frame.number % 37 != 1)
                frame.type = FRAME_TYPE_B;
            session.Code(frame);
            two += session.References().l0[1].buffers.luma != 0;
            leftOut += session.References().nonReference;
        }
        EXPECT_EQ(two > 0, hasTwo);
        EXPECT_EQ(leftOut > 0, leavesOut);
        expectSamePictures(session);
    }
}

TEST(H264References, AnEndlessStreamCountsItsFramesModulo65536) {
    H264Session session({.references = 2, .twoReferences = true, .log2MaxFrameNum = 16});
    for (CodedFrame frame : PlainPattern(1, 70000)) {
        frame.nonReferenceRequest = frame.number % 100 == 50;
        session.Code(frame);
    }
    expectSamePictures(session);
}

/// The search asks first; the pipe's answer must be the same as without it.
TEST(H264References, TheLowResolutionSearchChangesNothing) {
    for (H264Plan plan : {H264Plan{.twoReferences = true, .baseFrameRate = 15},
                          H264Plan{.GOP_M = 3, .references = 4, .baseFrameRate = 30}}) {
        H264Session without(plan);
        plan.lowResolutionSearch = true;
        H264Session with(plan);
        for (const CodedFrame& frame : PlainPattern(plan.GOP_M, 60, 1 + 12 * plan.GOP_M)) {
            without.Code(frame);
            with.Code(frame);
        }
        EXPECT_TRUE(with.Bitstream() == without.Bitstream()) << "GOP_M " << plan.GOP_M;
        expectSamePictures(without);
    }
}

/// An I frame behind a frame that nobody refers to has that frame's number.
TEST(H264References, IntraFramesBetweenIdrFrames) {
    H264Session session({.references = 3, .twoReferences = true});
    for (CodedFrame frame : PlainPattern(1, 60, 45)) {
        if (frame.type == FRAME_TYPE_P && frame.number % 8 == 0) frame.type = FRAME_TYPE_I;
        frame.nonReferenceRequest = frame.number % 4 == 3;
        session.Code(frame);
    }
    expectSamePictures(session);
}

/// At the base frame rate B frames are references too. They may push out the P frame before them,
/// and an I frame between two runs upsets the places that rate control has counted.
TEST(H264References, BFramesThatOthersReferTo) {
    for (const H264Plan& plan :
         {H264Plan{.GOP_M = 2, .references = 2, .baseFrameRate = 30},
          {.GOP_M = 4, .references = 3, .baseFrameRate = 30},
          {.GOP_M = 3, .references = 4, .twoReferences = true, .baseFrameRate = 30}}) {
        SCOPED_TRACE(plan.GOP_M);
        H264Session session(plan);
        for (CodedFrame frame : PlainPattern(plan.GOP_M, 60, 17)) {
            if (frame.type == FRAME_TYPE_IDR && frame.number != 0) frame.type = FRAME_TYPE_I;
            session.Code(frame);
        }
        expectSamePictures(session);
    }
}

} // namespace
