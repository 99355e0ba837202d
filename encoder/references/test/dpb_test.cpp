/*
 * Checks how the H.264 and H.265 picture buffers accept, place and refer to pictures. The fixture
 * owns the records that a request points to. A typical test makes a buffer object, lends it host
 * buffers with `ProvideReferenceFrames`, then passes one `Request` per frame and reads the outcome
 * from `picture`, `result`, `frame`, `update` or the printed text. These records live as long as
 * the fixture, so what one frame leaves in them can still be there for the next.
 */
#include "encoder/ratecontrol/rate_control.h"
#include "encoder/references/h264_dpb.h"
#include "encoder/references/hevc_dpb.h"
#include "encoder/references/test/coded_frame.h"
#include "encoder/test/printed.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using testing::HasSubstr;

namespace {

class Dpb : public testing::Test {
  protected:
    void SetUp() override {
        sCRCInitParams init = {};
        init.codec = 1;
        init.width = init.height = 64;
        init.bitrate = 1000000;
        init.frameRate = 30;
        init.baseFrameRate = NOT_GIVEN;
        init.rcMode = MIREL_RC_ON;
        ASSERT_EQ(rateControl.Init(init), MIREL_STATUS_SUCCESS);
        buffers = HostBuffers();
    }

    // Clears only `frame`; `update`, `result` and the rest of `picture` carry over from the frame
    // before. The request points to the members, so a test can still change `frame` or `update`
    // after this call, and a second call changes what an earlier request sees.
    H265ManageDPBBufferParams Request(std::uint32_t number, std::uint32_t type) {
        frame = {};
        frame.frameNumber = picture.sFrameInfo.frameNumber = number;
        frame.frameType = picture.sFrameInfo.frameType = type;
        frame.PicOrderCntVal = std::int32_t(number);
        H265ManageDPBBufferParams request = {};
        request.rateControl = &rateControl;
        request.frame = &frame;
        request.update = &update;
        request.result = &result;
        request.picture = &picture;
        request.nonReferenceDetail = &detail;
        request.firstReference = &firstReference;
        return request;
    }

    Printed printed;
    CRateControl rateControl;
    MIREL_VIDEO_PARAMS buffers;
    _sMIRELFrameInfo frame;
    MIREL_PICMGMT_RC_UPDATE_DATA update = {};
    ReferenceFrameInfoData result = {};
    MIREL_PICMGMT_PARAMS picture = {};
    int detail = 0;
    std::int32_t firstReference = 0;
};

// At level 4.0 H.264 allows 32768 macroblocks. 1920 x 1080 takes 120 x 68 = 8160, so four pictures
// fit and a fifth doesn't. 176 x 144 takes 99 and would allow far more, but the standard stops at
// 16. An 8 x 8 picture is refused even without references.
TEST_F(Dpb, AcceptsAsManyReferencesAsTheLevelAllows) {
    constexpr std::uint32_t kRefused = CMIRELCommonDPB::kRefused;
    const struct {
        std::uint32_t width, height, level, references, answer;
    } cases[] = {
        {1920, 1080, 40, 4, 0},       {1920, 1080, 40, 5, kRefused}, {1920, 1080, 9, 2, 0},
        {1920, 1080, 9, 3, kRefused}, {176, 144, 51, 16, 0},         {176, 144, 51, 17, kRefused},
        {4096, 2304, 10, 0, 0},       {4096, 2304, 10, 1, kRefused}, {8, 8, 40, 0, kRefused},
    };
    for (const auto& [width, height, level, references, answer] : cases) {
        H264VideoEncoderDPB dpb(width, height, 100, level, 1, 7, false, false, 8);
        EXPECT_EQ(dpb.ProvideReferenceFrames(references, &buffers, 0), answer)
            << width << " x " << height << ", level " << level << ", " << references;
    }
    H265VideoEncoderDPB tiny(64, 8, 1, 7, false, false, 8, false);
    EXPECT_EQ(tiny.ProvideForSession(1, &buffers, 0), MIREL_STATUS_INVALID_PARAMETERS);
    H265VideoEncoderDPB dpb(64, 64, 1, 7, false, false, 8, false);
    EXPECT_EQ(dpb.ProvideReferenceFrames(4, &buffers, 2), kRefused);
    EXPECT_EQ(dpb.ProvideReferenceFrames(4, nullptr, 0), kRefused);
    EXPECT_EQ(dpb.ProvideForSession(4, &buffers, 20), MIREL_STATUS_SUCCESS);
    EXPECT_EQ(dpb.ProvideForSession(5, &buffers, 20), MIREL_STATUS_INVALID_PARAMETERS);
}

// Each row gives a choice, what the check must leave of it, and part of the warning. With four
// references provided, 4 is the first index out of bounds, as the last row expects.
TEST_F(Dpb, CorrectsWhatAFrameAsksFor) {
    H264VideoEncoderDPB dpb(64, 64, 100, 40, 1, 7, false, false, 8);
    ASSERT_EQ(dpb.ProvideReferenceFrames(4, &buffers, 0), 0u);
    const struct {
        std::uint32_t type;
        ReferenceChoice asked, corrected;
        const char* warning;
    } cases[] = {
        {3, {true, false, 0, NO_REFERENCE}, {false, false, 0, NO_REFERENCE}, "will not honor it"},
        {1, {true, true, 0, 1}, {true, false, 0, NO_REFERENCE}, "(was 1) to invalid"},
        {1, {false, false, 4, NO_REFERENCE}, {false, false, 0, NO_REFERENCE}, "default to 0."},
        {1, {false, false, 3, 2}, {false, false, 3, NO_REFERENCE}, "is not long term"},
        {1, {false, true, 0, 2}, {false, true, 0, NO_REFERENCE}, "selected (2) is not long term"},
        {1, {false, true, 0, 4}, {false, true, 0, NO_REFERENCE}, "(4 >= 4) -> out of bound"},
    };
    for (const auto& [type, asked, corrected, warning] : cases) {
        // Without this a warning from an earlier row could satisfy the current one.
        printed.text().clear();
        frame = {};
        frame.frameNumber = 12;
        frame.frameType = type;
        ReferenceChoice choice = asked;
        dpb.DPBSanityCheck(choice, frame);
        EXPECT_EQ(choice, corrected) << warning;
        EXPECT_THAT(printed.text(),
                    HasSubstr("DPBBuffer (7) ####### WARNING (frame 12) #######: "));
        EXPECT_THAT(printed.text(), HasSubstr(warning));
    }
}

// The offsets follow from padded sizes: 1920 x 1088 = 2088960 for luma and half of that for
// chroma. With `packed` at 8 bits luma takes eight rows more, 1920 x 1096 = 2104320; for the
// upright picture that is 1088 x 1928 = 2097664.
TEST_F(Dpb, TellsThePipeWhereAPicturesPartsLie) {
    const struct {
        std::uint32_t width, height;
        bool packed;
        std::uint32_t bitDepth, luma, chroma;
    } cases[] = {{1920, 1080, false, 8, 2088960, 1044480},
                 {1920, 1080, true, 10, 2630656, 1044480},
                 {1920, 1080, true, 8, 2104320, 1044480},
                 {1080, 1920, true, 8, 2097664, 1044480}};
    for (const auto& [width, height, packed, bitDepth, luma, chroma] : cases) {
        H265VideoEncoderDPB dpb(width, height, 1, 7, false, packed, bitDepth, false);
        ASSERT_EQ(dpb.ProvideReferenceFrames(1, &buffers, 0), 0u);
        dpb.ManageDPBBuffer(Request(0, FRAME_TYPE_IDR), false);
        EXPECT_EQ(picture.reconstructedLumaMsb, buffers.p_apsReconPictures[0][0][0]);
        EXPECT_EQ(picture.reconstructedLumaLsb - picture.reconstructedLumaMsb, luma);
        EXPECT_EQ(picture.reconstructedChromaLsb - picture.reconstructedChromaMsb, chroma);
        EXPECT_EQ(picture.coLocatedBuffer, buffers.coLocatedBuffers[0][0]);
        EXPECT_EQ(picture.l0.lumaLsb[0], 0u);
    }

    // In H.264 a landscape picture's header follows the last row that has blocks.
    for (const auto& [width, height, luma] :
         {std::array{1920u, 1080u, 2088960u}, {1080u, 1920u, 2097664u}, {1170u, 2532u, 3012096u}}) {
        // The upright pictures give 1088 x 1928 and 1184 x 2544 = 3012096, while the landscape one
        // stays at 1920 x 1088.
        H264VideoEncoderDPB dpb(width, height, 100, 51, 1, 7, false, true, 8);
        ASSERT_EQ(dpb.ProvideReferenceFrames(1, &buffers, 0), 0u);
        dpb.ManageDPBBuffer(Request(0, FRAME_TYPE_IDR));
        EXPECT_EQ(picture.reconstructedLumaLsb - picture.reconstructedLumaMsb, luma) << width;
    }
}

TEST_F(Dpb, APicturesPartsSpareWhatTheHostHasLentBehindTheirBuffer) {
    constexpr std::uint32_t base = 0x1000, luma = 2699776, chroma = 1044480;
    // The buffers touch: each chroma buffer starts where its luma ends, and the second picture's
    // luma follows the first one's chroma. An offset that is too large would land in a neighbour's
    // memory.
    for (std::uint32_t i = 0; i < 2; ++i) {
        auto& [itsLuma, itsChroma] = buffers.p_apsReconPictures[0][i];
        itsLuma = base + i * (luma + chroma);
        itsChroma = itsLuma + luma;
    }
    H265VideoEncoderDPB dpb(1920, 1080, 1, 7, false, true, 10, false);
    ASSERT_EQ(dpb.ProvideReferenceFrames(1, &buffers, 0), 0u);
    dpb.ManageDPBBuffer(Request(0, FRAME_TYPE_IDR), false);
    EXPECT_EQ(picture.reconstructedLumaLsb - picture.reconstructedLumaMsb, 2630656u);
    // With buffers far apart the test above expects 1044480 for this format. Here that would be
    // the start of the next luma buffer, so the part has to move down to 783360.
    EXPECT_EQ(picture.reconstructedChromaLsb - picture.reconstructedChromaMsb, chroma * 3 / 4);
}

TEST_F(Dpb, ReferencesThatAFrameDoesNotAskForKeepTheirAddresses) {
    H265VideoEncoderDPB dpb(64, 64, 1, 7, false, false, 8, false);
    ASSERT_EQ(dpb.ProvideReferenceFrames(2, &buffers, 0), 0u);
    // `HostBuffers` hands out no such address, so the mark shows whether a call has written the
    // entry.
    result.l0[0].buffers.luma = result.l1[3].buffers.luma = 0x1000;
    dpb.ManageDPBBuffer(Request(0, FRAME_TYPE_IDR), false);
    EXPECT_EQ(result.l0[0].buffers.luma, 0x1000u);
    EXPECT_EQ(result.l1[3].buffers.luma, 0u) << "a reset clears all but the first";
    // The IDR frame has cleared this entry, so it is marked again; a P frame is no reset and has
    // to leave unused entries alone.
    result.l1[3].buffers.luma = 0x2000;
    dpb.ManageDPBBuffer(Request(1, FRAME_TYPE_P), false);
    EXPECT_EQ(result.l1[3].buffers.luma, 0x2000u);
}

TEST_F(Dpb, ADataRateLimitHoldsTheBitrateDown) {
    H265VideoEncoderDPB dpb(64, 64, 1, 7, false, false, 8, false);
    ASSERT_EQ(dpb.ProvideReferenceFrames(1, &buffers, 0), 0u);
    update.requestedBitrate = 1000000;
    update.limitBytes[0] = 1000000;
    update.limitDuration[0] = 100000;
    dpb.ManageDPBBuffer(Request(0, FRAME_TYPE_IDR), false);
    // 6400000 bits in 8 seconds are 800000 a second. That is below the 1000000 asked for, so the
    // request is lowered in `update` itself.
    EXPECT_EQ(frame.limitSeconds[0], 8);
    EXPECT_EQ(frame.limitBits[0], 6400000);
    EXPECT_EQ(update.requestedBitrate, 800000u);
}

TEST_F(Dpb, IntraFramesAloneHaveAFrameRateToo) {
    H265VideoEncoderDPB dpb(64, 64, 1, 7, false, false, 8, false);
    ASSERT_EQ(dpb.ProvideReferenceFrames(1, &buffers, 0), 0u);
    for (std::uint32_t number = 0; number < 3; ++number) {
        H265ManageDPBBufferParams request = Request(number, FRAME_TYPE_IDR);
        request.idrPeriod = 1;
        // The time fields have to be set after `Request`, which clears `frame`, and before
        // `updatePTS`, which gets them through `describeFrame`.
        frame.timeStamp = number;
        frame.timeScale = 120;
        rateControl.updatePTS(describeFrame(frame, update));
        dpb.ManageDPBBuffer(request, false);
    }
    // Stamps one unit apart at 120 units a second give 120, not the 30 that `SetUp` has set.
    EXPECT_EQ(rateControl.Pass(0).clock.Rate(), 120);
}

TEST_F(Dpb, TheLowResolutionSearchTakesTheNearestPictures) {
    H265VideoEncoderDPB dpb(64, 64, 1, 7, false, false, 8, false);
    ASSERT_EQ(dpb.ProvideReferenceFrames(4, &buffers, 0), 0u);
    const auto lowResolution = [&](std::uint32_t buffer) {
        return buffers.lowResolutionPictures[0][buffer];
    };
    bool found[2] = {};
    // Codes one frame and returns its low-resolution buffer, so that later checks can tell which
    // frame is referred to or whose buffer is taken over.
    const auto code = [&](std::uint32_t number, std::uint32_t type) {
        dpb.ManageLrmeDPBBuffer(Request(number, type), found);
        return picture.reconstructedLowResolution;
    };
    code(0, FRAME_TYPE_IDR);
    EXPECT_FALSE(found[0] || found[1]);
    const std::uint32_t frame40 = code(40, FRAME_TYPE_P);
    EXPECT_EQ(picture.l0.lowResolution[0], lowResolution(0));
    update.nonReferenceRequest = 1;
    const std::uint32_t frame45 = code(45, FRAME_TYPE_P);
    update.nonReferenceRequest = 0;
    // Frame 45 was coded as a non-reference, so its buffer is free again, and frame 40 is the
    // nearest that frame 150 can refer to.
    EXPECT_EQ(code(150, FRAME_TYPE_P), frame45) << "nobody refers to it";
    EXPECT_EQ(picture.l0.lowResolution[0], frame40);
    code(50, FRAME_TYPE_B);
    EXPECT_TRUE(found[0]);
    EXPECT_FALSE(found[1]) << "100 frames ahead is too far";
    EXPECT_EQ(picture.l0.lowResolution[0], frame40);
    // Frame 150 is now 99 ahead, which is near enough.
    code(51, FRAME_TYPE_B);
    EXPECT_TRUE(found[0] && found[1]);
}

TEST_F(Dpb, ASetThatNamesAMissingPictureChangesNothing) {
    H265VideoEncoderDPB dpb(64, 64, 1, 7, false, false, 8, true);
    ASSERT_EQ(dpb.ProvideReferenceFrames(2, &buffers, 0), 0u);
    dpb.ManageDPBBuffer(Request(0, FRAME_TYPE_IDR), false);

    H265ManageDPBBufferParams request = Request(1, FRAME_TYPE_P);
    // POC 0 is there and POC 5 isn't: one missing picture, even if it is only to be kept for
    // later, rejects the whole set, and POC 0 must survive that.
    request.l0Pocs[0] = 0;
    request.keptPocs[0] = 5;
    EXPECT_EQ(dpb.ManageDPBBuffer(request, false), NO_REFERENCE);
    EXPECT_EQ(printed.text(),
              "DPBFindEntryFromPOC ERROR: finding entry for poc = 5 temp == NULL\n");
    EXPECT_NE(dpb.FindReference(0), nullptr);

    // A B frame needs something in both lists.
    request = Request(1, FRAME_TYPE_B);
    // Only list 0 is filled. This is reported but, unlike the missing picture, still answers 0 and
    // not `NO_REFERENCE`.
    request.l0Pocs[0] = 0;
    EXPECT_EQ(dpb.ManageDPBBuffer(request, false), 0u);
    EXPECT_THAT(printed.text(), HasSubstr("DPBBuffer ERROR: ref == NULL 3\n"));
}

TEST_F(Dpb, AFirstFrameWithoutIntraIsAnError) {
    H265VideoEncoderDPB hevc(64, 64, 1, 7, false, false, 8, false);
    H264VideoEncoderDPB avc(64, 64, 100, 40, 1, 7, false, false, 8);
    for (CMIRELCommonDPB* dpb :
         {static_cast<CMIRELCommonDPB*>(&hevc), static_cast<CMIRELCommonDPB*>(&avc)})
        ASSERT_EQ(dpb->ProvideReferenceFrames(2, &buffers, 0), 0u);
    const H265ManageDPBBufferParams request = Request(0, FRAME_TYPE_P);
    EXPECT_EQ(hevc.ManageDPBBuffer(request, false), NO_REFERENCE);
    EXPECT_EQ(avc.ManageDPBBuffer(request), NO_REFERENCE);
    // The exact match shows that each codec reports the error once and prints nothing else.
    EXPECT_EQ(printed.text(), "DPBBuffer ERROR: ref == NULL 2\nDPBBuffer ERROR: ref == NULL 2\n");
}

} // namespace
