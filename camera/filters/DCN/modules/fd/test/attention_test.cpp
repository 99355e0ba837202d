// Judging a face, with the built-in networks on pictures of cards. The test cuts the crops in the
// image pipe's place.

#include "camera/filters/DCN/modules/fd/models.h"
#include "chip/host/neural/builtin/networks.h"
#include "chip/host/neural/builtin/pictures.h"

#include <gmock/gmock.h>

namespace {

using namespace chip;
using builtin::Bytes;
using testing::ElementsAre;

/// A card in the infrared frame.
struct Card {
    float x = 538, y = 574, size = 410;
    bool eyes_open = true;

    // Turns centre and size into a box given by its corner: 538 - 410 / 2 = 333 and 574 - 205 =
    // 369. The distance is 580 whatever the size, so tests of other distances set it themselves.
    sCIspFwDetectorFace Face() const {
        sCIspFwDetectorFace face = {};
        face.boundingBox = {1, x - size / 2, y - size / 2, size, size, 0.9f};
        face.orientation = CISP_FW_DETECTOR_FACE_ORIENTATION_UP;
        face.distance = 580;
        return face;
    }
};

/// Where the image pipe cuts, in the infrared frame's pixels.
Area area_of(const FwDetectorCropResizeCfg& crop, bool useOriginal) {
    const FwDetectorMtPreProcConfig& model = fwDetectorAttentionInputModel;
    // The crop may refer to the small copy of the frame, whose pixels are larger. Dividing by the
    // share leads back to the frame that the card is given in.
    const float share = useOriginal ? 1 : float(model.downImgWidth) / float(model.origImgWidth);
    // Starts count in eighths of a pixel, steps in 65536ths for each pixel written: 3868 is pixel
    // 483.5, and 128 steps of 68096 cover 133 pixels.
    const float left = float(crop.srcInitX) / 8 / share, top = float(crop.srcInitY) / 8 / share;
    return {left, top, left + float(crop.dstWidth * crop.srcStepX) / 65536 / share,
            top + float(crop.dstHeight * crop.srcStepY) / 65536 / share};
}

// Runs the two halves around the networks: `before` says where to cut, Look() makes the crop and
// the networks' outputs, and Judge() hands these to `after`. The outputs stay until the next
// Look(), so a test can judge them again with another face, and `after` remembers earlier frames
// of the same test.
struct Attention : testing::Test {
    explicit Attention(SysPlatformId device = SysPlatformIdFromBoard(194)) {
        EXPECT_TRUE(before.start(fwDetectorAttentionInputModel, device));
        // `after` takes its parameters from `before`, so the order of the two starts matters.
        FwDetectorAdPreProcParams params;
        before.getParams(params);
        EXPECT_TRUE(after.start(fwDetectorAttentionModel, params, state, device));
    }

    /// The networks' outputs for the crop of a card.
    void Look(const Card& card) {
        bool useOriginal;
        FwDetectorCropResizeCfg cut;
        FwDetectorAdPreProcMmsCfg mms;
        // A failed assertion leaves just Look(), not the test that called it, and the outputs of
        // the last card remain.
        ASSERT_TRUE(
            before.generateCropResizeMmsCfgs(card.Face().boundingBox, useOriginal, cut, mms));
        const Bytes crop = builtin::normalise(
            builtin::paint(builtin::card_on_wall(card.x, card.y, card.size, card.eyes_open),
                           area_of(cut, useOriginal), builtin::face_crop));
        eyes = compute(builtin::procedure_of(NEXO_NET_Z415_AD, 0), {crop});
        marks = compute(builtin::procedure_of(NEXO_NET_Z415_LO, 0), {crop});
    }
    bool Judge(sCIspFwDetectorFace face, std::uint32_t flags = 0) {
        // `process` writes into the face it gets. The copy keeps the caller's face as it was and
        // lets a test look at the changes.
        judged = face;
        // Each area holds a single output, at offset 0.
        return after.process({eyes.data(), 128, {0}, 1}, {marks.data(), 8192, {0}, 1}, flags, 0,
                             judged, results);
    }
    std::uint32_t StatusOf(const Card& card) {
        Look(card);
        EXPECT_TRUE(Judge(card.Face()));
        return results.engagementStatus;
    }

    FwDetectorMtPreProcAdSimple before;
    FwDetectorMtPostProcAdEyes after;
    FwDetectorMtPostProcState state;
    Bytes eyes, marks;
    sCIspFwDetectorFace judged;
    sCIspFwDetectorADResults results = {};
};

TEST_F(Attention, EndsWithClosedEyesAndReturnsSmoothly) {
    EXPECT_EQ(StatusOf({}), 0u);
    EXPECT_TRUE(results.isUserEngaged);
    const Card asleep{.eyes_open = false};
    // One frame with closed eyes ends attention at once. After ten of them the way back takes two
    // frames with open eyes.
    EXPECT_EQ(StatusOf(asleep), CISP_FW_DETECTOR_NO_ATTENTION);
    EXPECT_FALSE(results.isUserEngaged);
    for (int frame = 1; frame < 10; ++frame)
        ASSERT_TRUE(Judge(asleep.Face()));
    EXPECT_EQ(StatusOf({}), CISP_FW_DETECTOR_NO_ATTENTION);
    // A checkpoint holds what was known before its frame. Judging the same frame again from there
    // must therefore give the same score, though another frame came in between.
    const sCIspFwDetectorAdPostProcCheckpoint checkpoint = results.checkpoint;
    const float score = results.results[0].attnScore;
    EXPECT_EQ(StatusOf({}), 0u);

    after.resumeAttentionFromCheckpoint(checkpoint);
    ASSERT_TRUE(Judge(Card{}.Face()));
    EXPECT_EQ(results.results[0].attnScore, score);

    // Ten closed frames are remembered, then comes a frame without outputs. If it shows the same
    // face, the memory survives and one open frame isn't enough. If it starts a new track, the
    // memory is gone, although the face that StatusOf() passes afterwards has no such mark.
    for (const bool isAnother : {false, true}) {
        Look(asleep);
        for (int frame = 0; frame < 10; ++frame)
            ASSERT_TRUE(Judge(asleep.Face()));
        sCIspFwDetectorFace next = Card{}.Face();
        next.newTrack = isAnother;
        ASSERT_TRUE(
            after.process({nullptr, 128, {0}, 1}, {nullptr, 8192, {0}, 1}, 0, 0, next, results));
        EXPECT_EQ(StatusOf({}), isAnother ? 0u : CISP_FW_DETECTOR_NO_ATTENTION)
            << "after a frame that has passed the network by";
    }
}

TEST_F(Attention, LandmarksLieOnTheFaceHoweverItIsHeld) {
    const Card card;
    Look(card);
    // The networks' outputs stay the same and only the stated orientation changes, so the points
    // have to turn about the card's centre.
    for (std::uint32_t orientation = 1; orientation <= 4; ++orientation) {
        sCIspFwDetectorFace face = card.Face();
        face.orientation = eCIspFwDetectorFaceOrientation{orientation};
        ASSERT_TRUE(Judge(face));
        for (int n = 0; const builtin::landmarks::Point& point : builtin::landmarks::points) {
            // Offsets from the centre in card sizes, one for each orientation from 1 on. A point
            // at (0.2, 0.1) lies at +82 and +41 pixels for the first, and at +41 and -82 for the
            // second.
            const float places[4][2] = {
                {point.x, point.y}, {point.y, -point.x}, {-point.y, point.x}, {-point.x, -point.y}};
            const auto& found = results.results[0].landmarks.points[n++];
            const auto& [x, y] = places[orientation - 1];
            // A thirtieth of the card is allowed, about 13.7 pixels.
            EXPECT_NEAR(found.x, card.x + x * card.size, card.size / 30) << orientation << n;
            EXPECT_NEAR(found.y, card.y + y * card.size, card.size / 30) << orientation << n;
        }
        EXPECT_EQ(results.results[0].hasOcclusion, 0);
        EXPECT_EQ(judged.detectedBox.boundingBox.x, face.boundingBox.x);
    }
    // None of these is one of the four orientations. They are refused, not taken for upright.
    for (const std::uint32_t none : {0, 5, 15}) {
        sCIspFwDetectorFace face = card.Face();
        face.orientation = eCIspFwDetectorFaceOrientation{none};
        EXPECT_FALSE(Judge(face));
    }
}

/// Without the landmarks' box the map of what covers a face is the network's own.
TEST_F(Attention, WhatCoversAnEyeShowsInTheTurnedGrid) {
    const Card card;
    Look(card);
    FwDetectorMtPostProcConfig model = fwDetectorAttentionModel;
    model.loRegressBox = 0;
    model.occlusionThreshold = 0.3f;
    ASSERT_TRUE(after.start(model, fwDetectorAttentionInputModel.params, state, SysPlatformId{2}));
    // Overwrites three by three cells in one plane of the output; the rest remains as the network
    // gave it.
    for (std::uint32_t y = 5; y < 8; ++y) // the picture's left eye
        for (std::uint32_t x = 4; x < 7; ++x)
            marks[builtin::offset_of(builtin::landmarks::output, x, y, 7)] = std::byte{127};
    // Where the eye's cell goes with each turn. On an axis that flips, 3 becomes 11 - 3 = 8, as
    // the grid has twelve cells to a side.
    constexpr std::uint32_t corners[4][2] = {{3, 3}, {3, 8}, {8, 3}, {8, 8}};
    for (std::uint32_t orientation = 1; orientation <= 4; ++orientation) {
        sCIspFwDetectorFace face = card.Face();
        face.orientation = eCIspFwDetectorFaceOrientation{orientation};
        ASSERT_TRUE(Judge(face));
        const sCIspFwDetectorADResult& result = results.results[0];
        // Of the two lowest flags the first is set in each round: unlike the grid, the flags don't
        // turn.
        EXPECT_EQ(result.occlusionFlags & 3, 1u);
        const auto& [x, y] = corners[orientation - 1];
        EXPECT_GT(result.occlusion[y][x], 0.99f) << orientation;
        EXPECT_LT(std::count_if(result.occlusion[0], result.occlusion[0] + 144,
                                [](float it) { return it > 0.5f; }),
                  9); // what lies beside the landmarks doesn't count
    }
    EXPECT_TRUE((results.engagementStatus & CISP_FW_DETECTOR_FACE_OCCLUDED) != 0);
}

TEST_F(Attention, DependsOnDistanceAndPose) {
    struct Row {
        std::uint32_t platform, flags;
        float distance, pitch, yaw;
        std::uint32_t status;
    };
    constexpr std::uint32_t strict = FwDetectorMtPostProc::kStrict;
    constexpr std::uint32_t turned = CISP_FW_DETECTOR_POSE_OUT_OF_RANGE;
    // Neighbouring rows mostly differ in one condition. A distance of 610 passes on platform 2 and
    // is too far on 5, and the strict flag already refuses 510. The limits of pitch aren't
    // symmetric, as -50 passes where 6 doesn't.
    constexpr Row rows[] = {
        {2, 0, 610, 0, 0, 0},
        {5, 0, 610, 0, 0, CISP_FW_DETECTOR_TOO_FAR},
        {2, 0, 690, 0, 0, CISP_FW_DETECTOR_TOO_FAR},
        {2, strict, 510, 0, 0, CISP_FW_DETECTOR_TOO_FAR},
        {2, 0, 210, 0, 0, 0},
        {2, strict, 210, 0, 0, CISP_FW_DETECTOR_TOO_CLOSE},
        {2, 0, 400, -50, 0, 0},
        {2, strict, 400, -50, 0, turned},
        {5, 0, 400, -50, 0, turned},
        {2, 0, 400, 6, 0, turned},
        {2, 0, 400, 0, -26, turned},
    };
    Look({});
    for (const Row& row : rows) {
        // The platform is given at the start, so each row needs a start of its own.
        ASSERT_TRUE(after.start(fwDetectorAttentionModel, fwDetectorAttentionInputModel.params,
                                state, SysPlatformId{row.platform}));
        sCIspFwDetectorFace face = Card{}.Face();
        face.distance = row.distance, face.pose[0] = row.pitch, face.pose[1] = row.yaw;
        ASSERT_TRUE(Judge(face, row.flags));
        EXPECT_EQ(results.engagementStatus, row.status) << &row - rows;
        EXPECT_EQ(results.isUserEngaged, row.status == 0);
        // For a turned face platform 5 has no attention result at all. In the other rows the
        // result is there and the status alone tells what is wrong.
        const bool isForgotten = row.platform == 5 && row.status == turned;
        EXPECT_EQ(results.results[0].hasAttn, !isForgotten);
    }
}

TEST_F(Attention, CropsAreCutWhereTheFaceIs) {
    const auto cut = [this](float x, float y, float size) {
        // Set beforehand, so that a refused box still leaves defined values to return.
        bool useOriginal = false;
        FwDetectorCropResizeCfg crop = {};
        FwDetectorAdPreProcMmsCfg mms;
        const sCIspFwDetectorBoundingBox box{1, x, y, size, size, 1};
        const bool can = before.generateCropResizeMmsCfgs(box, useOriginal, crop, mms);
        return std::tuple{can, useOriginal, crop.srcInitX, crop.srcStepX, crop.srcStepY};
    };
    // 133 pixels around a face of 100.
    EXPECT_EQ(cut(500, 500, 100), std::tuple(true, true, 3868, 68096u, 68096u));
    // Beyond 512 pixels the small copy will do.
    EXPECT_EQ(cut(300, 300, 400), std::tuple(true, false, 366, 53293u, 53293u));
    // At the left border only the rest is there, and is stretched.
    EXPECT_EQ(cut(-50, 500, 100), std::tuple(true, true, 0, 34048u, 68096u));
    // Too small, negative and not finite: no crop can be made from these.
    for (const float size : {20.0f, -1.0f, NAN, INFINITY})
        EXPECT_FALSE(std::get<0>(cut(500, 500, size))) << size;
    // This face ends at -100. Its crop of 133 pixels around -150 ends at -83.5, so no part of it
    // is in the frame.
    EXPECT_FALSE(std::get<0>(cut(-200, 500, 100)));

    FwDetectorMtPreProcConfig model = fwDetectorAttentionInputModel;
    // Without stretching the crop keeps its 133 pixels both ways and is moved inwards to begin at
    // the border.
    model.allowAspectRatioChange = 0;
    ASSERT_TRUE(before.start(model, SysPlatformId{2}));
    EXPECT_EQ(cut(-50, 500, 100), std::tuple(true, true, 0, 68096u, 68096u));
    for (const float size : {20.0f, NAN})
        EXPECT_FALSE(std::get<0>(cut(500, 500, size))) << size;
}

TEST_F(Attention, CropsGetTheMeanAndContrastOfTheNetworks) {
    std::uint64_t sum = 0, squares = 0;
    std::uint32_t count = 0;
    // Five values, a thousand times each: the mean is 300, and the deviation is the root of 110000
    // - 300 * 300, or 141.4. Both are expected four times as large.
    for (const std::uint64_t value : {100, 200, 300, 400, 500})
        sum += value * 1000, squares += value * value * 1000, count += 1000;
    float mean, deviation;
    FwDetectorMtPreProc::computeMeanStddev(count, sum, squares, mean, deviation);
    EXPECT_NEAR(mean, 1200, 0.01);
    EXPECT_NEAR(deviation, 4 * 141.4, 0.5);
    FwDetectorAdPreProcGocCfg goc;
    before.generateGocParam(mean, deviation, kFwDetectorBufferPixelFormatTypeUInt8, goc);
    // Applies the parameters in whole numbers. The gain has twelve fractional bits, and 2048
    // rounds to the nearest. As a deviation of 566 becomes 34 levels, the gain is near 34 / 566 *
    // 4096 = 246.
    const auto level = [&](int value) {
        return goc.offsetOut + (((goc.offsetIn + value) * goc.gain + 2048) >> 12);
    };
    EXPECT_EQ(level(1200), 85);
    EXPECT_EQ(level(1200 + 566), 85 + 34);
    // A picture without contrast has no deviation to divide by; the gain then ends at the largest
    // 16-bit value.
    before.generateGocParam(mean, 0, kFwDetectorBufferPixelFormatTypeUInt8, goc);
    EXPECT_EQ(goc.gain, 65535);
}

TEST_F(Attention, CropsAreTurnedUpright) {
    std::uint16_t taken[3][8], upright[4][4]; // rows are longer than the picture
    // Tens name the row and ones the column, so an expected value tells where it came from.
    for (std::uint16_t y = 0; y < 3; ++y)
        for (std::uint16_t x = 0; x < 8; ++x)
            taken[y][x] = static_cast<std::uint16_t>(10 * y + x);
    const auto row = [&](std::uint32_t orientation, std::uint32_t width, std::uint32_t height) {
        // 99 doesn't occur in the picture and marks what wasn't written, such as the fourth column
        // of a result that is three wide.
        std::fill(upright[0], upright[0] + 16, std::uint16_t{99});
        before.rotateUpright({taken, 3, 4, 16, kFwDetectorBufferPixelFormatTypeUInt14},
                             eCIspFwDetectorFaceOrientation{orientation},
                             {upright, height, width, 8, kFwDetectorBufferPixelFormatTypeUInt14});
        return std::vector<int>(upright[0], upright[0] + 4);
    };
    EXPECT_THAT(row(1, 4, 3), ElementsAre(0, 1, 2, 3));
    // Quarter turns swap width and height. 20, 10, 0 is the left column read upwards, which makes
    // a clockwise turn; 3, 13, 23 below is the right one read downwards, for the other direction.
    EXPECT_THAT(row(2, 3, 4), ElementsAre(20, 10, 0, 99));
    EXPECT_THAT(row(3, 3, 4), ElementsAre(3, 13, 23, 99));
    EXPECT_THAT(row(4, 4, 3), ElementsAre(23, 22, 21, 20));
    // The target stays untouched if the orientation isn't one of the four.
    for (const std::uint32_t none : {0, 5, 15})
        EXPECT_THAT(row(none, 4, 3), ElementsAre(99, 99, 99, 99));
}

TEST_F(Attention, AnyFaceAndAnyOutputIsTaken) {
    std::mt19937 random(1);
    // No card is looked at here, so the outputs need their sizes set by hand.
    eyes.resize(128), marks.resize(8192);
    FwDetectorUxFeedbackProc feedback;
    feedback.start(fwDetectorUserFeedbackModel, false, SysPlatformId{2});
    std::uint16_t depths[16][16] = {};
    for (int round = 0; round < 2000; ++round) {
        std::ranges::generate(eyes, [&] { return std::byte(random()); });
        std::ranges::generate(marks, [&] { return std::byte(random()); });
        sCIspFwDetectorFace face = {};
        // Even rounds fill the whole face with random bytes, so floats may be infinite or not
        // numbers. Odd rounds take ordinary numbers for a box, which may have a negative size or
        // lie outside the frame.
        if (round % 2 == 0) {
            std::generate_n(reinterpret_cast<std::uint8_t*>(&face), sizeof(face), std::ref(random));
        } else {
            const auto any = [&] { return static_cast<float>(random() % 3000) - 1000; };
            face.boundingBox = {1, any(), any(), any(), any(), 0.6f};
        }
        // Set after the random fill, which would overwrite it, and runs through 0 to 5.
        face.orientation = eCIspFwDetectorFaceOrientation{static_cast<std::uint32_t>(round) % 6};
        bool useOriginal;
        FwDetectorCropResizeCfg crop;
        FwDetectorAdPreProcMmsCfg mms;
        // Whether there is a crop isn't checked, as both answers can be right for such a box.
        before.generateCropResizeMmsCfgs(face.boundingBox, useOriginal, crop, mms);
        // round % 6 % 5 is 0 for the orientations 0 and 5, which are refused. Those from 1 to 4
        // have to be taken whatever else the face holds.
        EXPECT_EQ(Judge(face, random() % 4), round % 6 % 5 != 0);
        feedback.process({depths, 16, 16, 32, kFwDetectorBufferPixelFormatTypeUInt16}, 1, 1,
                         kFwDetectorFpdStatusPassed, judged, {}, results);
    }
}

// --- obstruction and feedback --------------------------------------------------------------------

TEST(Obstruction, IsAQuarterOfThePicture) {
    FwDetectorOdPostProc detector;
    const auto look = [&](float covered, std::uint64_t time, bool singleFrameMode) {
        // A start before each frame makes the frames independent. Without it the detector carries
        // its level from one look to the next.
        if (singleFrameMode) detector.start(fwDetectorObstructionModel, true, SysPlatformId{2});
        // Nothing is painted left of 128 * covered: 0.3 leaves the first 38.4 of 128 columns bare.
        const Surfaces rest{{Area{128 * covered, 0, 128, 128}}};
        Bytes output = compute(builtin::procedure_of(NEXO_NET_Z415_OD, 0),
                               {builtin::paint(rest, builtin::obstruction::input)});
        sCIspFwDetectorOdResults results;
        detector.process({output.data(), 32, 32, 64}, time, results);
        return std::pair{results.isCameraObstructed != 0, results.score};
    };
    EXPECT_FALSE(look(0.2f, 0, true).first);
    EXPECT_TRUE(look(0.3f, 0, true).first);

    ASSERT_TRUE(detector.start(fwDetectorObstructionModel, false, SysPlatformId{2}));
    // The two looks run in this order. The 600'000 between them is still within the longest gap,
    // so 0 and 1 are smoothed to 0.5.
    const float clear = look(0, 1, false).second, covered = look(1, 600'001, false).second;
    EXPECT_EQ(clear, 0);
    EXPECT_EQ(covered, 0.5f);
    EXPECT_EQ(look(1, 1'200'002, false).second, 1) << "too late to be smoothed";

    sCIspFwDetectorOdResults results;
    // Without an output the score is -1, while the level of the frame before is kept.
    detector.process({}, 1'200'003, results);
    EXPECT_EQ(results.score, -1);
    EXPECT_EQ(results.checkpoint.filter.level, 1);

    FwDetectorOdPreProc input;
    FwDetectorCropResizeCfg crop;
    ASSERT_TRUE(input.start(fwDetectorObstructionInputModel, SysPlatformId{2}));
    ASSERT_TRUE(input.process(crop));
    // Steps of 110592 / 65536 = 1.6875 and of 2 bring 216 by 256 pixels to 128 by 128. The scales
    // are the inverses, as in 65536 / 1.6875 = 38836.
    EXPECT_THAT((std::vector{crop.srcStepX, crop.srcStepY, crop.scaleX, crop.scaleY}),
                ElementsAre(110592, 131072, 38836, 32768));
}

struct UserFeedback : testing::Test {
    UserFeedback() { Start(false); }
    void Start(bool singleFrameMode) {
        EXPECT_TRUE(feedback.start(fwDetectorUserFeedbackModel, singleFrameMode, SysPlatformId{2}));
    }

    /// So many pixels in a hundred have this depth, the others none.
    void Fill(std::uint16_t depth, int share) {
        std::mt19937 random(1);
        // Raw depths count in eighths, so 400 is stored as 3200, and 0 means that there is no
        // depth.
        for (std::uint16_t& it : depths)
            it = static_cast<int>(random() % 100) < share ? static_cast<std::uint16_t>(depth << 3)
                                                          : std::uint16_t{0};
    }
    /// The feedback, for a face that was engaged.
    std::uint32_t Process(std::uint64_t time, sCIspFwDetectorFace face, bool withDepth = true,
                          FwDetectorFpdStatus status = kFwDetectorFpdStatusPassed,
                          bool isObstructed = false) {
        results = {};
        // Takes the place of the attention stage: one engaged face if the box has one, otherwise
        // none. If the engagement is gone afterwards, `feedback` has removed it.
        results.numResults = results.isUserEngaged = face.boundingBox.isFaceDetected;
        sCIspFwDetectorOdResults od = {};
        od.isCameraObstructed = isObstructed;
        // 216 of the 224 values in a row belong to the picture; the 448 bytes include the rest.
        const FwDetectorBuffer depth = {withDepth ? depths : nullptr, 256, 216, 448,
                                        kFwDetectorBufferPixelFormatTypeUInt16};
        feedback.process(depth, time, time, status, face, od, results);
        return results.uxFeedback;
    }

    std::uint16_t depths[256 * 224];
    FwDetectorUxFeedbackProc feedback;
    sCIspFwDetectorADResults results;
};

TEST_F(UserFeedback, MeasuresTheMedianUnlessMostIsMissing) {
    const sCIspFwDetectorFace face = Card{}.Face();
    // Forty in a hundred are enough, and the empty sixty don't draw the median to 0.
    Fill(400, 40);
    EXPECT_EQ(Process(1, face), 0u);
    EXPECT_EQ(results.ux.depthDist, 400);
    EXPECT_TRUE(results.isUserEngaged);
    Fill(600, 100);
    Process(600'001, face);
    EXPECT_EQ(results.ux.depthDist, 500) << "smoothed";
    Process(1'200'002, face);
    EXPECT_EQ(results.ux.depthDist, 600) << "after a gap";

    // Thirty in a hundred are too few. The verdict then replaces an engagement that was there
    // before.
    Fill(400, 30);
    EXPECT_EQ(Process(1'200'003, face), kFwDetectorUxFeedbackObstructed);
    EXPECT_EQ(results.engagementStatus, CISP_FW_DETECTOR_DEPTH_OBSTRUCTED);
    EXPECT_FALSE(results.isUserEngaged);
    // Without another frame of depths that holds for a while.
    EXPECT_EQ(Process(4'200'003, face, false), kFwDetectorUxFeedbackObstructed);
    // The last depths came at 1'200'003. Their verdict holds up to 3'000'000 later and ends with
    // the next tick.
    EXPECT_EQ(Process(4'200'004, face, false), 0u);

    // Boxes of any kind.
    for (const float value : {NAN, INFINITY, -INFINITY, 1e30f, -1e30f}) {
        sCIspFwDetectorFace odd = face;
        odd.boundingBox.x = odd.boundingBox.height = value;
        // Nothing is compared here; the call just has to come back.
        Process(4'200'005, odd);
    }
}

TEST_F(UserFeedback, SaysWhatTheUserCouldDo) {
    // Single frames are judged each by itself, so the time can stand still at 1.
    Start(true);
    const sCIspFwDetectorFace face = Card{}.Face(), nobody = {};
    EXPECT_EQ(Process(1, nobody, false), 0u);
    // A covered camera is reported even if there is no face.
    EXPECT_EQ(Process(1, nobody, false, kFwDetectorFpdStatusUnknown, true),
              kFwDetectorUxFeedbackObstructed);
    EXPECT_EQ(results.engagementStatus, CISP_FW_DETECTOR_CAMERA_OBSTRUCTED);
    sCIspFwDetectorFace far = face;
    far.distance = 601;
    EXPECT_EQ(Process(1, far, false), kFwDetectorUxFeedbackTooFar);
    // The face still states a distance of 580, so it is the measured 150 that decides.
    Fill(150, 100);
    EXPECT_EQ(Process(1, far), kFwDetectorUxFeedbackTooClose);

    Start(false);
    EXPECT_EQ(Process(1, face, false, kFwDetectorFpdStatusFailed), kFwDetectorUxFeedbackObstructed);
    EXPECT_EQ(results.engagementStatus, CISP_FW_DETECTOR_FPD_FAILED);
    // The unknown status brings nothing new, so the failure holds for 3'000'000, as missing depths
    // do, and is gone one tick later.
    EXPECT_EQ(Process(3'000'001, face, false, kFwDetectorFpdStatusUnknown),
              kFwDetectorUxFeedbackObstructed);
    EXPECT_EQ(Process(3'000'002, face, false, kFwDetectorFpdStatusUnknown), 0u);
}

} // namespace
