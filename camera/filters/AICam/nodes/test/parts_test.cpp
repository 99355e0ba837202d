// What the nodes are made of, on values worked out by hand.

#include "camera/filters/AICam/nodes/association.h"
#include "camera/filters/AICam/nodes/munkres.h"
#include "camera/filters/AICam/nodes/nodes.h"
#include "camera/filters/AICam/nodes/views.h"

#include <gmock/gmock.h>

namespace {

using testing::ElementsAre;
using testing::FloatEq;

// The view borrows the vector's memory, which must neither grow nor go while it is in use. Rows
// follow without padding, and width has to divide the number of elements.
template <class Element>
BmBuffer view_of(std::vector<Element>& data, std::uint32_t width, std::uint32_t format) {
    return {reinterpret_cast<std::byte*>(data.data()),
            static_cast<std::uint32_t>(data.size()) / width, width,
            static_cast<std::uint32_t>(width * sizeof(Element)), format};
}

TEST(FaceNodeParts, HalfNumbersBecomeFloats) {
    // One of each kind: ordinary numbers, the smallest subnormal, a negative zero, the largest
    // finite number, both infinities and a NaN. 0xc500, for one, has the exponent 17 - 15 = 2 and
    // the fraction 1.25, so it is -5.
    std::vector<std::uint16_t> halves{0x3c00, 0xc500, 0x0001, 0x8000,
                                      0x7bff, 0x7c00, 0xfc00, 0x7e00};
    std::vector<float> floats(halves.size());
    bmBufferConvertHalfToFloat(view_of(halves, 4, kBmBufferPixelFormatType_Half),
                               view_of(floats, 4, kBmBufferPixelFormatType_Float));
    constexpr float infinity = std::numeric_limits<float>::infinity();
    EXPECT_THAT(floats, ElementsAre(1, -5, 0x1p-24f, 0, 65504, infinity, -infinity,
                                    testing::Truly([](float it) { return std::isnan(it); })));
    // Negative zero equals zero, so the comparison above can't see a lost sign.
    EXPECT_TRUE(std::signbit(floats[3]));
}

TEST(FaceNodeParts, ResizingKeepsCornersAndSlopes) {
    std::vector<float> small(23 * 23), large(89 * 89, 7.0f);
    // From 23 to 89 samples with the corners fixed, one step becomes 88 / 22 = 4. A slope of 4
    // down and 2 across thus becomes 1 and 0.5, and column 42 should hold y + 21. The 7 that fills
    // the target would show up wherever nothing was written.
    for (std::uint32_t i = 0; i < small.size(); ++i)
        small[i] = static_cast<float>(i / 23 * 4) + 2 * static_cast<float>(i % 23);
    const BmBuffer from = view_of(small, 23, kBmBufferPixelFormatType_Float);
    const BmBuffer to = view_of(large, 89, kBmBufferPixelFormatType_Float);
    bmBufferPartialResizeCHW(from, 1, {0, 89}, {0, 89}, to);
    EXPECT_EQ(large[0], small[0]);
    EXPECT_EQ(large.back(), small.back());
    for (std::uint32_t y = 8; y < 80; y += 2) // between its samples the kernel bends a slope
        EXPECT_NEAR(large[y * 89 + 42], static_cast<float>(y) + 21, 1e-3f);
    const float kept = large[20 * 89 + 30];
    // The ranges, rows before columns, leave out their ends, so this asks for a single sample. It
    // must come out as in the full resize, with zeros everywhere else.
    bmBufferPartialResizeCHW(from, 1, {20, 21}, {30, 31}, to);
    EXPECT_EQ(large[20 * 89 + 30], kept);
    EXPECT_EQ(std::ranges::count(large, 0.0f), 89 * 89 - 1);
}

TEST(FaceNodeParts, CropsComeFromTheLevelThatFits) {
    const AcV1InputPyramidInfo pyramid{
        0, 3, {1920, 960, 480}, {1440, 720, 360}, {{1920, 1920}, {960, 960}, {512, 512}}};
    // Steps have 14 fraction bits, so 16384 is one source pixel for one of the crop, and 256
    // pixels for 128 make 32768, still taken from level 0. With 262 that would be exceeded, so
    // level 1 serves: 131 / 128 * 16384 = 16768. Offsets go back to a multiple of 64 bytes and an
    // even row, and the start holds the rest in eighths: x = 101 is 64 and 37 * 8. Chroma has half
    // the rows.
    struct {
        AcV1Rect rect;
        int level; ///< -1: none
        std::uint32_t luma, chroma, width, height, x, y, step;
    } const rows[] = {
        {{100, 100, 20, 20}, -1, 0, 0, 0, 0, 0, 0, 0}, // more than four times as large
        {{-1, 100, 200, 200}, -1, 0, 0, 0, 0, 0, 0, 0},
        {{1950, 100, 200, 200}, -1, 0, 0, 0, 0, 0, 0, 0},
        {{0, 0, 128, 128}, 0, 0, 0, 191, 129, 0, 0, 16384},
        {{101, 51.5f, 256, 256}, 0, 64 + 50 * 1920, 64 + 25 * 1920, 319, 257, 8 * 37, 12, 32768},
        {{101, 51, 262, 262}, 1, 24 * 960, 12 * 960, 194, 132, 404, 12, 16768},
        {{1800, 1400, 500, 500}, 1, 896 + 700 * 960, 896 + 350 * 960, 64, 20, 32, 0, 32000},
        {{0, 0, 1200, 1200}, -1, 0, 0, 0, 0, 0, 0, 0}, // too large for the smallest level
    };
    // A refusal must still write isValid. The other fields are compared only for crops that exist.
    for (const auto& row : rows) {
        AcV1CropResizeCfg it;
        const bool exists =
            acCropResizeGenerateConfig(1920, 1440, pyramid, 128, 128, row.rect, &it);
        EXPECT_EQ(exists, row.level >= 0) << row.rect.x << ' ' << row.rect.width;
        EXPECT_EQ(it.isValid, exists);
        if (!exists) continue;
        EXPECT_THAT((std::array{std::uint32_t{it.pyrIndex}, it.lumaOffset, it.chromaOffset,
                                it.srcWidth, it.srcHeight, std::uint32_t{it.xStartY},
                                std::uint32_t{it.yStartY}, std::uint32_t{it.xStepY}}),
                    ElementsAre(row.level, row.luma, row.chroma, row.width, row.height, row.x,
                                row.y, row.step))
            << row.rect.x << ' ' << row.rect.width;
    }
}

// x and y are the upper left corner, so the middle is half a size further. What isn't set stays 0.
AcV1Object face(float x, float y, float size) {
    AcV1Object it = {};
    it.x = x;
    it.y = y;
    it.width = it.height = size;
    return it;
}

TEST(FaceNodeParts, ExemplarsStayInsideTheImage) {
    const AcTrkV1ObjectAssocParams params;
    AcV1Rect roi;
    float context;
    ASSERT_TRUE(acTrkV1CropComputeExemplarRoi(face(100, 100, 40), params, 1000, &roi, &context));
    // The context is what surrounds the face on each side, as a share of its size: 40 + 2 * 0.5 *
    // 40 = 80 around the middle at 120.
    EXPECT_THAT((std::array{roi.x, roi.y, roi.width, context}), ElementsAre(80, 80, 80, 0.5f));
    // A square around a face whose middle is 30 pixels from the edge has 60.
    ASSERT_TRUE(acTrkV1CropComputeExemplarRoi(face(10, 100, 40), params, 1000, &roi, &context));
    // 60 leaves 10 on each side of 40, so the context shrinks to 0.25, while the middle stays
    // where it was.
    EXPECT_THAT((std::array{roi.x, roi.y, roi.width, context}), ElementsAre(0, 90, 60, 0.25f));
    // The middle is only 10 pixels inside, so a square around it would have 20, less than the face
    // itself. A face without a size is refused as well.
    EXPECT_FALSE(acTrkV1CropComputeExemplarRoi(face(-40, 100, 100), params, 1000, &roi, &context));
    EXPECT_FALSE(acTrkV1CropComputeExemplarRoi(face(100, 100, 0), params, 1000, &roi, &context));
}

class Tracks {
  public:
    void Run(std::vector<AcV1Object> detected, bool runs = true) {
        // data() of an empty vector may be null, which the association takes for a frame on which
        // the detector didn't run. Reserving a place gives it an address.
        detected.reserve(1); // none is something else than no run
        acTrkV1ObjectAssocTrkDet(&it, runs ? detected.data() : nullptr,
                                 static_cast<std::uint32_t>(detected.size()), {}, 1000, &next_id_,
                                 reordered_);
    }
    // In the order of the list, which the tests compare, too: new tracks, then matched ones, then
    // those without a detection.
    std::vector<std::uint32_t> Ids() const {
        std::vector<std::uint32_t> ids;
        for (const AcTrkV1Object& track : std::span(it.objects, it.count))
            ids.push_back(track.object.id);
        return ids;
    }
    AcTrkV1Object objects[10] = {};
    // Points into objects beside it. Together with next_id_ it lasts from run to run, as in a
    // video.
    AcTrkV1Tracks it{objects, 0, 0, 0};

  private:
    std::uint32_t next_id_ = 1;
    AcTrkV1Object reordered_[10];
};

TEST(FaceNodeParts, TracksMeetTheirDetections) {
    Tracks tracks;
    const AcV1Object a = face(100, 100, 40), b = face(200, 100, 40), c = face(300, 100, 40);
    tracks.Run({a, b});
    EXPECT_THAT(tracks.Ids(), ElementsAre(1, 2));
    // A frame without the detector is not a miss: nothing changes, and a still has its one miss to
    // spare.
    tracks.Run({}, false);
    EXPECT_THAT(tracks.Ids(), ElementsAre(1, 2));
    // b has moved, a is missing, and c is new.
    tracks.Run({c, face(210, 100, 40)});
    EXPECT_THAT(tracks.Ids(), ElementsAre(3, 2, 1));
    EXPECT_EQ(tracks.it.numNew, 1);
    EXPECT_EQ(tracks.it.numMatched, 1);
    EXPECT_EQ(tracks.objects[1].object.x, 210);
    // The list was reordered, but tracks keep their places in the batches: a has 0, b has 1, and c
    // gets the next free one.
    EXPECT_THAT((std::array{tracks.objects[0].trackInd, tracks.objects[1].trackInd,
                            tracks.objects[2].trackInd}),
                ElementsAre(2, 1, 0));
    // Missing for the second time, a goes.
    tracks.Run({c, b});
    EXPECT_THAT(tracks.Ids(), ElementsAre(3, 2));
    // One miss for both tracks. c is then seen and b missed again, so b goes.
    tracks.Run({});
    tracks.Run({c});
    EXPECT_THAT(tracks.Ids(), ElementsAre(3));
}

TEST(FaceNodeParts, TheOldestUnseenMakeRoom) {
    Tracks tracks;
    std::vector<AcV1Object> left, right;
    for (int i = 0; i < 10; ++i) {
        // Faces of 40, 50 apart, in rows 200 apart: none overlaps another, so a detection can only
        // match a track at its own place.
        left.push_back(face(100 + 50 * static_cast<float>(i), 100, 40));
        right.push_back(face(100 + 50 * static_cast<float>(i), 300, 40));
    }
    const auto first = [](std::vector<AcV1Object> from, std::ptrdiff_t count) {
        from.resize(static_cast<std::size_t>(count));
        return from;
    };
    // Tracks 1 to 4 start, then 5 to 8 beside them. Five new faces with eight unseen tracks would
    // make 13, so three must go, and they have to come from 1 to 4. Which of these four stays is
    // left open.
    tracks.Run(first(left, 4));
    tracks.Run(first(left, 8));
    EXPECT_THAT(tracks.Ids(), ElementsAre(5, 6, 7, 8, 1, 2, 3, 4));
    tracks.Run(first(right, 5));
    EXPECT_EQ(tracks.it.count, 10);
    for (std::uint32_t young = 5; young <= 13; ++young)
        EXPECT_THAT(tracks.Ids(), testing::Contains(young));
}

TEST(FaceNodeParts, EqualCostsGoToEarlyRows) {
    std::mt19937 random(5);
    for (int round = 0; round < 2000; ++round) {
        const std::uint32_t size = 2 + random() % 4;
        std::vector<float> costs(size * size);
        // Few different costs make many ties, and quarters add up exactly, so equal sums really
        // are equal.
        for (float& cost : costs)
            cost = static_cast<float>(random() % 3) / 4;
        std::vector<std::uint32_t> rows(size), best, found(size);
        std::iota(rows.begin(), rows.end(), 0);
        // rows[column] is the row that a column gets. Permutations come in rising order from the
        // sorted start, and only a strictly smaller sum replaces the best, so among equals the one
        // with the earliest rows remains. With at most 5 columns there are 120 to try.
        for (float least = 1000; true;) {
            float sum = 0;
            for (std::uint32_t column = 0; column < size; ++column)
                sum += costs[rows[column] * size + column];
            if (sum < least) least = sum, best = rows;
            if (!std::next_permutation(rows.begin(), rows.end())) break;
        }
        bmMunkres(costs.data(), size, found.data());
        ASSERT_EQ(found, best);
    }
}

/// Attributes of one face from logits.
class Attributes {
  public:
    Attributes() : crops_(10 * 128 * 512), outputs_(23040) {
        const std::uint8_t any = 0;
        EXPECT_EQ(AcAttrV1Create(&handle_, &any, &state_), 0);
        pointers_ = {5,
                     {reinterpret_cast<std::uintptr_t>(crops_.data()), 10 * 128 * 512},
                     {reinterpret_cast<std::uintptr_t>(outputs_.data()), 23040},
                     {}};
        AcAttrV1Params params;
        EXPECT_EQ(AcAttrV1GetParams(handle_, &state_, &params), 0);
        EXPECT_EQ(params.netOutputBatchBytes, 23040);
        // A slot takes 64 bytes for each of its channels and each of ten faces, and the slots
        // follow one another.
        for (std::uint32_t slot = 0, at = 0; slot < kAICamV1AttrNumSym; ++slot) {
            pointers_.netOutputOffsets[slot] = at;
            at += 10 * 64 * params.outputChannels[slot];
        }
        // A start with equal weight on the middle steps of both slots, which holds until a test
        // sets them otherwise.
        Set(3, {-128, 0, 0, -128});
        Set(4, {-128, -128, -128, -128, 0, 0, -128, -128, -128, -128});
    }
    ~Attributes() { AcAttrV1Destroy(handle_); }

    void Set(std::uint32_t slot, std::vector<int> steps) {
        // Channels are 64 bytes apart, and only the first face's byte is written. The cast keeps
        // the low eight bits, so steps may be given as signed or as unsigned. Values stay for
        // later calls of Describe.
        for (std::size_t i = 0; i < steps.size(); ++i)
            outputs_[pointers_.netOutputOffsets[slot] + 64 * i] = static_cast<std::byte>(steps[i]);
    }
    AcV1Object Describe(const AcV1Object& face) {
        AcV1Result result = {};
        result.numObjects = 1;
        result.objects[0] = face;
        // The only pyramid level has the detection's own size, so face and crop coordinates agree
        // without scaling.
        const AcAttrV1Control control{597, 448, {0, 1, {597}, {448}, {{640, 640}}}, 0};
        AcAttrV1NetInputCropControls crops;
        AcAttrV1NetBuffers buffers;
        // No network runs between the two calls: PostProcess reads what Set has left in outputs_.
        EXPECT_EQ(
            AcAttrV1PreProcess(handle_, &control, &result, &state_, &pointers_, &crops, &buffers),
            0);
        EXPECT_EQ(AcAttrV1PostProcess(handle_, &control, &pointers_, &state_, &result), 0);
        EXPECT_STREQ(result.modelInfo.names[0], "attr");
        return result.objects[0];
    }

  private:
    AcAttrV1Handle* handle_;
    AcAttrV1NodeState state_ = {};
    std::vector<std::byte> crops_, outputs_;
    AcAttrV1NetBufferPointers pointers_;
};

TEST(FaceNodeParts, AttributesOfAFaceThatLooksHere) {
    Attributes network;
    const AcV1Object card = face(200, 100, 100);
    network.Set(0, {-100, 100}); // smiles
    network.Set(1, {100, -100, -100});
    network.Set(2, {-100, 100, -100});
    network.Set(6, {74, 89, 223, 89}); // 0.25, 0.3 and 0.75, 0.3
    AcV1Object it = network.Describe(card);
    EXPECT_EQ(it.smile, 100);
    // The first of the three steps is highest for this eye, which gives -1 in an unsigned field.
    // For the other eye the second is, which gives 100.
    EXPECT_EQ(it.blinkLeft, 0xFFFFFFFF);
    EXPECT_EQ(it.blinkRight, 100);
    // The crop is a tenth larger than the face, so it begins at 195 and has 110. An eye's
    // rectangle is 0.2 of that, 22, around its point: 0.25 - 0.1 = 0.15. The left eye is the one
    // further right in the picture.
    EXPECT_NEAR(it.eyeRectRight.x, 195 + 110 * 0.15f, 0.2);
    EXPECT_NEAR(it.eyeRectLeft.x, 195 + 110 * 0.65f, 0.2);
    EXPECT_NEAR(it.eyeRectLeft.y, 95 + 110 * 0.2f, 0.2);
    EXPECT_NEAR(it.eyeRectLeft.width, 22, 0.1);

    network.Set(1, {0, 0, 100}); // the left eye is hidden
    it = network.Describe(card);
    // One hidden eye takes back the blinks of both and empties the other's rectangle, too,
    // although slot 2 hasn't changed. The smile remains, and so does hasEyeData.
    EXPECT_THAT((std::array{it.smile, it.blinkLeft, it.blinkRight}), ElementsAre(100, 0, 0));
    EXPECT_EQ(it.eyeRectRight.width, 0);
    EXPECT_EQ(it.hasEyeData, 1);

    // Ten steps, 18 degrees apart, are averaged by weight: the seventh alone is 27, and halfway to
    // the eighth is 36. Between these two angles the smile stops being reported.
    network.Set(4, {-128, -128, -128, -128, -128, -128, 127, -128, -128, -128}); // 27 degrees
    EXPECT_EQ(network.Describe(card).smile, 100);
    network.Set(4, {-128, -128, -128, -128, -128, -128, 0, 0, -128, -128}); // 36
    EXPECT_EQ(network.Describe(card).smile, 0);

    // A twentieth of 100 to the left of 3 is -2.
    EXPECT_EQ(network.Describe(face(3, 100, 100)).hasSmileData, 0); // its crop would begin outside
}

} // namespace
