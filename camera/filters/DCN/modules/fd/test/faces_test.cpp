// Finding faces: the decoder by logits made by hand, and all of it with the built-in network on
// pictures of cards.

#include "camera/filters/DCN/modules/fd/images.h"
#include "camera/filters/DCN/modules/fd/models.h"
#include "chip/host/neural/builtin/networks.h"
#include "chip/host/neural/builtin/pictures.h"

#include <gmock/gmock.h>

#include <memory>

namespace {

using namespace chip;
using builtin::Bytes;

constexpr SysPlatformId device{2};
// 80 pixels in the network's picture are thus 410 in the frame.
constexpr float scale = 256.0f / 1312; ///< from the infrared frame to the network's picture

/// The post-processor with the built-in model, or a changed one.
class Faces {
  public:
    explicit Faces(const std::function<void(FwDetectorFdPostProcConfig&)>& change = {}) {
        // A copy for the test to change; the built-in model stays as it is for other tests.
        const auto model = std::make_unique<FwDetectorFdPostProcConfig>(fwDetectorFaceModel);
        if (change) change(*model);
        started = detector.start(*model, {}, *state_, false, {}, device);
    }
    // Members are destroyed from the last to the first, so `state_` goes before the detector,
    // which has to let go of it here.
    ~Faces() { detector.stop(); }

    // Each call overwrites `results`, which the returned reference names, so copy what has to
    // outlast the next call. Frames without a timestamp all have the time 1.
    const sCIspFwDetectorFDResults& In(Bytes output, std::uint64_t timestamp = 1) {
        results = {};
        // 1024 rows of 64 bytes, which is why the outputs made by hand have 65536 bytes.
        EXPECT_TRUE(detector.process({output.data(), 1024, 7, 64, 1}, timestamp,
                                     CISP_FW_DETECTOR_FD_SENSITIVITY_DEFAULT, results));
        return results;
    }

    FwDetectorFdPostProc detector;
    bool started;
    sCIspFwDetectorFDResults results;

  private:
    std::unique_ptr<FwDetectorFdPostProcState> state_ =
        std::make_unique<FwDetectorFdPostProcState>();
};

/// What the network says of a card, in its pixels.
Bytes see(float x, float y, float size, float brightness = 1) {
    Bytes picture = builtin::paint(builtin::card_on_wall(x, y, size), builtin::face::input);
    // Stops at white, as 200 * 1.5 = 300 doesn't fit into a byte.
    for (std::byte& it : picture)
        it = std::byte(std::min(255.0f, brightness * static_cast<float>(it)));
    return compute(builtin::procedure_of(NEXO_NET_Z415_FD2D, 0), {picture});
}

void expect_card(const sCIspFwDetectorFDResults& results, float x, float y, float size) {
    // Returns from here unless there is exactly one face, before faces[0] is read.
    ASSERT_EQ(results.numResults, 1u);
    EXPECT_EQ(results.numResultsInFov, 1u);
    const sCIspFwDetectorFace& face = results.faces[0];
    const sCIspFwDetectorBoundingBox& box = face.boundingBox;
    EXPECT_EQ(box.isFaceDetected, 1);
    // A tenth of the card in the frame's pixels, about 41 for a size of 80.
    const float tenth = size / scale / 10;
    EXPECT_NEAR(box.x + box.width / 2, x / scale, tenth);
    EXPECT_NEAR(box.y + box.height / 2, y / scale, tenth);
    EXPECT_NEAR(box.width, size / scale, 1.25f * tenth);
    // The distance follows from the width in the network's pixels: 80 of them give 900 - 4 * 80 =
    // 580.
    EXPECT_NEAR(face.distance, 900 - 4 * box.width * scale, 0.5);
    EXPECT_THAT(face.pose, testing::Each(testing::FloatNear(0, 0.01f)));
    EXPECT_EQ(face.orientation, CISP_FW_DETECTOR_FACE_ORIENTATION_UP);
}

TEST(FaceDetector, FindsACardInAnyLight) {
    Faces faces;
    ASSERT_TRUE(faces.started);
    // Otherwise the distance would be smoothed from one brightness to the next.
    faces.detector.setSingleFrameMode(true);
    for (const float brightness : {1.0f / 16, 0.25f, 1.0f, 1.5f}) {
        expect_card(faces.In(see(105, 112, 80, brightness)), 105, 112, 80);
        EXPECT_NEAR(faces.results.faces[0].distance, 580, 40) << brightness;
    }
    EXPECT_EQ(faces.In(Bytes(65536)).numResults, 0u);

    // CARDS in the environment asks for another number of cards than six. The seed is fixed, so a
    // card that fails has the same place and size in the next run.
    const char* const wanted = std::getenv("CARDS");
    const int cards = wanted != nullptr ? std::atoi(wanted) : 6;
    std::mt19937 random(1);
    const auto between = [&](float from, float to) {
        return from + (to - from) * static_cast<float>(random() % 1000) / 1000;
    };
    for (int card = 0; card < cards; ++card) {
        const float size = between(50, 150);
        // Leaves 0.63 sizes to each border, so the whole card is in the picture: a card of 150 has
        // its centre between 94.5 and 121.5 of 216.
        const float x = between(0.63f * size, 216 - 0.63f * size);
        const float y = between(0.63f * size, 256 - 0.63f * size);
        SCOPED_TRACE(testing::Message() << "card " << card << ": " << x << ' ' << y << ' ' << size);
        expect_card(faces.In(see(x, y, size)), x, y, size);
    }
}

/// The fields that follow a face from frame to frame.
auto track_of(const sCIspFwDetectorFDResults& results) {
    const sCIspFwDetectorFace& face = results.faces[0];
    return std::tuple{face.newTrack != 0, face.distance};
}

TEST(FaceDetector, SmoothsAFaceForAsLongAsItStays) {
    // The first two share a centre and count as one face at two distances; the third is elsewhere.
    const Bytes near = see(105, 112, 100), farther = see(105, 112, 80), aside = see(50, 200, 60);
    Faces faces;
    // A detector of its own has no earlier frames, so this is the distance before smoothing.
    const auto distance = [&](const Bytes& card) {
        Faces alone;
        return alone.In(card).faces[0].distance;
    };
    const float first = distance(near), second = distance(farther);
    EXPECT_EQ(track_of(faces.In(near, 1)), std::tuple(true, first));
    // Comes 600'000 after the first frame, just within the longest gap, so the face goes on and
    // its distance is the mean of both.
    const auto smoothed = track_of(faces.In(farther, 600'001));
    EXPECT_FALSE(std::get<0>(smoothed));
    EXPECT_NEAR(std::get<1>(smoothed), (first + second) / 2, 0.01);

    // The frame again, with what was known before it.
    const sCIspFwDetectorFdPostProcCheckpoint checkpoint = faces.results.checkpoint;
    // Leads the detector away to another face, so that an equal result afterwards can come only
    // from the checkpoint.
    faces.In(aside, 600'002);
    faces.detector.resumeFromCheckpoint(checkpoint);
    EXPECT_EQ(track_of(faces.In(farther, 600'001)), smoothed);

    // The resumed frame had the time 600'001, so this one is a single tick beyond the gap.
    EXPECT_EQ(track_of(faces.In(near, 1'200'002)), std::tuple(true, first)) << "too late";
    EXPECT_TRUE(std::get<0>(track_of(faces.In(aside, 1'200'003)))) << "another face";
    // The detector wasn't in single frame mode, and choosing the same mode again doesn't end the
    // track.
    faces.detector.setSingleFrameMode(false);
    EXPECT_FALSE(std::get<0>(track_of(faces.In(aside, 1'200'004))));
    faces.detector.setSingleFrameMode(true);
    // Both frames have the time 1, and still nothing passes from the first to the second.
    faces.In(near), faces.In(farther);
    EXPECT_EQ(track_of(faces.results), std::tuple(true, second));
}

TEST(FaceDetector, CorrectsDistancesAsTheHostSays) {
    const Bytes card = see(105, 112, 80);
    FwDetectorOcStorage storage{.reserved = 512, .irDistScale = 2, .irDistOffset = 10};
    for (const bool disabled : {false, true}) {
        Faces faces([&](auto& model) { model.disableOnlineCustomization = disabled; });
        faces.detector.setSingleFrameMode(true);
        const float plain = faces.In(card).faces[0].distance;
        faces.detector.setOnlineCustomization(storage);
        // A plain distance of 580 would become 10 + 2 * 580 = 1170, unless the model switches the
        // correction off.
        EXPECT_EQ(faces.In(card).faces[0].distance, disabled ? plain : 10 + 2 * plain);
        // With 513 the storage isn't accepted, and the correction set before doesn't stay in force
        // either.
        faces.detector.setOnlineCustomization({.reserved = 513, .irDistScale = 2});
        EXPECT_EQ(faces.In(card).faces[0].distance, plain);
    }
}

TEST(FaceDetector, RefusesWhatDoesNotFit) {
    // Changes the size of the last group alone: 72 fits and 73 is one too many.
    const auto with_bins = [](std::uint32_t last) {
        return Faces([=](auto& model) {
                   const std::uint32_t sizes[] = {4, 2, 72, 72, 72, last};
                   std::ranges::copy(sizes, model.groupSize);
               })
            .started;
    };
    EXPECT_TRUE(with_bins(72));
    EXPECT_FALSE(with_bins(73));
    Faces faces;
    // The shape is right, but there is no data.
    FwDetectorBuffer output = {nullptr, 1024, 7, 64, kFwDetectorBufferPixelFormatTypeFloat};
    EXPECT_FALSE(
        faces.detector.process(output, 0, CISP_FW_DETECTOR_FD_SENSITIVITY_DEFAULT, faces.results));
    const auto state = std::make_unique<FwDetectorFdPostProcState>();
    EXPECT_FALSE(FwDetectorFdPostProc().start(fwDetectorFaceModel, {}, *state, false, {},
                                              kSysPlatformIdUnknown));
}

TEST(FaceDetector, TakesAnyOutputAndAnyCheckpoint) {
    std::mt19937 random(1);
    // Fills an object byte by byte, which needs a type that is trivially copyable.
    const auto fill = [&](auto& it) {
        std::generate_n(reinterpret_cast<std::uint8_t*>(&it), sizeof(it), std::ref(random));
    };
    Faces faces;
    const Bytes card = see(105, 112, 80);
    for (int round = 0; round < 24; ++round) {
        Bytes output(65536);
        std::ranges::generate(output, [&] { return std::byte(random()); });
        EXPECT_LE(faces.In(output, random()).numResults, 16u);
        sCIspFwDetectorFdPostProcCheckpoint checkpoint;
        fill(checkpoint);
        // Random bytes seldom make a float that isn't a number, so every second round sets one.
        if (round % 2 == 0) checkpoint.distance.level = NAN;
        faces.detector.resumeFromCheckpoint(checkpoint);
        // Every fourth round goes on to a real card. These rounds are even, so each of them has
        // resumed from the level set above, which must not reach the distance.
        if (round % 4 != 0) continue;
        EXPECT_TRUE(std::isfinite(faces.In(card, random()).faces[0].distance));
    }
}

/// Anchors with a score and a box, in the network's pixels, which are the picture's, too.
struct Decoder {
    // Four values for the box, two for the classes and one bin for each of the four other groups.
    static constexpr std::uint32_t total = 4 + 2 + 4;
    struct Face {
        float x, y, width, height, score;
    };

    explicit Decoder(sCIspFwDetectorFdFov fov = {}) {
        // Views of members, which live as long as the decoder that gets them.
        const FwDetectorBuffer one_bin = FwDetectorBuffer::Floats(&bin, 1, 1);
        EXPECT_TRUE(decoder.start({216, 256, 216, 256, 0.58f, 0.35f, 0.58f, {4, 2, 1, 1, 1, 1}},
                                  {one_bin, one_bin, one_bin, one_bin},
                                  FwDetectorBuffer::Bytes(&scratch, sizeof(scratch)), true, fov));
    }

    /// The centres of those that are left, and which of them is selected.
    std::vector<float> Keep(const std::vector<Face>& faces, bool sensitive = false) {
        std::fill(std::begin(logits), std::end(logits), 0.0f);
        // 30 against 0 makes an anchor background with near certainty, until a face below
        // overwrites it.
        for (int i = 0; i < 56; ++i)
            logits[i * total + 4] = 30;
        for (int anchor = 0; const Face& it : faces) {
            // Anchors stand in the middle of cells of 30 by 32 pixels, seven to a row: number 8 is
            // at 30 + 15 = 45 and 32 + 16 = 48. Boxes are given relative to that point.
            const float column = 30.0f * static_cast<float>(anchor % 7) + 15;
            const float row = 32.0f * static_cast<float>(anchor / 7) + 16;
            // Class values of 0 and log(s / (1 - s)) yield the score s again: for 0.8 the second
            // is log 4, and 4 / (1 + 4) = 0.8.
            const float values[] = {it.x - column, it.y - row, it.width,
                                    it.height,     0,          std::log(it.score / (1 - it.score))};
            // Copies six values, which replaces the 30 and leaves the four bins at 0.
            std::ranges::copy(values, logits + anchor++ * total);
        }
        results = {};
        EXPECT_TRUE(decoder.process(FwDetectorBuffer::Floats(logits, 8, 7 * total), 0,
                                    eCIspFwDetectorFdSensitivity{sensitive}, results, threshold));
        std::vector<float> centres;
        selected = -1;
        for (std::uint32_t i = 0; i < results.numResults; ++i) {
            const sCIspFwDetectorBoundingBox& box = results.faces[i].boundingBox;
            centres.push_back(std::round(box.x + box.width / 2));
            if (box.isFaceDetected != 0) selected = static_cast<int>(i);
        }
        return centres;
    }

    float bin = 0, logits[56 * total] = {}, threshold = 0;
    FwDetectorFdDecoder::Scratch scratch;
    FwDetectorFdDecoder decoder;
    sCIspFwDetectorFDResults results;
    int selected = -1;
};

TEST(FaceDecoder, KeepsOneOfEachFaceAndSelectsTheSurest) {
    using testing::ElementsAre;
    Decoder decoder;
    // Faces that touch sideways are one face; those one above the other are two.
    EXPECT_THAT(decoder.Keep({{50, 90, 80, 80, 0.8f}, {150, 90, 80, 80, 0.9f}}), ElementsAre(150));
    // With rows 81 apart and a height of 80 there is one pixel between the boxes. Results are in
    // order of score, so 150 comes first.
    EXPECT_THAT(decoder.Keep({{50, 90, 80, 80, 0.8f}, {150, 171, 80, 80, 0.9f}}),
                ElementsAre(150, 50));
    // A score of 0.5 lies between the thresholds 0.58 and 0.35 that the constructor sets; the
    // sensitive mode uses the lower one.
    EXPECT_THAT(decoder.Keep({{50, 90, 20, 20, 0.5f}}), ElementsAre());
    EXPECT_THAT(decoder.Keep({{50, 90, 20, 20, 0.5f}}, true), ElementsAre(50));
    EXPECT_EQ(decoder.selected, 0);
    EXPECT_FLOAT_EQ(decoder.threshold, 0.35f);

    std::vector<Decoder::Face> many;
    // Boxes 2 wide and 10 apart don't touch, so none is merged. There is room for sixteen, and the
    // four least sure, 0.60 to 0.63, are dropped.
    for (int i = 0; i < 20; ++i)
        many.push_back(
            {10.0f * static_cast<float>(i + 1), 100, 2, 2, 0.6f + 0.01f * static_cast<float>(i)});
    EXPECT_THAT(decoder.Keep(many), testing::SizeIs(16));
    EXPECT_FLOAT_EQ(decoder.results.faces[15].boundingBox.score, 0.64f);

    // Outside the picture or mostly outside the field of view, the next one is selected.
    EXPECT_THAT(decoder.Keep({{-30, 90, 20, 20, 0.9f}, {100, 90, 20, 20, 0.8f}}),
                ElementsAre(-30, 100));
    // The surer box from -40 to -20 stays in the list, but it is neither selected nor counted as
    // in view.
    EXPECT_EQ(decoder.selected, 1);
    EXPECT_EQ(decoder.results.numResultsInFov, 1u);
    // A round view of radius 25 about (100, 90) reaches from 75 to 125. The surest box ends at 70
    // and the last begins at 170, so the one from 105 to 125 is left.
    Decoder narrow({100, 90, 25});
    narrow.Keep({{50, 90, 40, 40, 0.9f}, {115, 90, 20, 20, 0.8f}, {180, 90, 20, 20, 0.7f}});
    EXPECT_EQ(narrow.selected, 1);
    EXPECT_EQ(narrow.results.numResultsInFov, 1u);
}

TEST(DetectorArithmetic, ACircleCoversWhatAMillionPointsSay) {
    struct Rectangle {
        float x, y, w, h;
    };
    // The circle reaches from -2 to 8 and from -7 to 3. The first rectangle holds all of it, the
    // one of 1 by 1 lies within it, and the one at -9 misses it.
    constexpr float cx = 3, cy = -2, r = 5;
    for (const auto& [x, y, w, h] : {Rectangle{-3, -8, 12, 12},
                                     {0, 0, 20, 20},
                                     {-10, -3, 30, 2},
                                     {4, -10, 3, 30},
                                     {6, 1, 9, 9},
                                     {2, -3, 1, 1},
                                     {-9, -9, 5, 5},
                                     {7, -1, 4, 4}}) {
        int inside = 0;
        for (int i = 0; i < 1'000'000; ++i) {
            // Takes the middle of each of 1000 by 1000 cells: i % 1000 is the column, and i /
            // 1000, a division of whole numbers, is the row.
            const double dx = x + w * (i % 1000 + 0.5) / 1000 - cx,
                         dy = y + h * (i / 1000 + 0.5) / 1000 - cy;
            inside += dx * dx + dy * dy < r * r;
        }
        // The share of points inside times the rectangle's area. The tolerance grows with that
        // area, as the error of counting does.
        EXPECT_NEAR(fwDetectorRectCircleIntersectArea(x, y, w, h, cx, cy, r), inside * 1e-6 * w * h,
                    2e-4 * w * h + 1e-4)
            << x << ' ' << y;
    }
}

TEST(DetectorArithmetic, ExtremesReachTheBorders) {
    std::mt19937 random(1);
    float from[6][8], largest[6][8], smallest[6][8]; // of 7 columns
    for (auto& row : from)
        std::ranges::generate(row, [&] { return static_cast<float>(random() % 100); });
    const auto view = [](auto& it) {
        return FwDetectorBuffer{it, 6, 7, 32, kFwDetectorBufferPixelFormatTypeFloat};
    };
    fwDetectorDilateBox3x3(view(from), view(largest));
    fwDetectorErodeBox3x3(view(from), view(smallest));
    for (int y = 0; y < 6; ++y)
        for (int x = 0; x < 7; ++x) {
            // Windows stay inside the picture, so a border cell takes its neighbour's: row 0 sees
            // rows 0 to 2, and column 6 sees columns 4 to 6. The eighth value of a row is padding
            // and must not count.
            const int row = std::clamp(y, 1, 4) - 1, column = std::clamp(x, 1, 5) - 1;
            std::vector<float> around;
            for (int i = 0; i < 9; ++i)
                around.push_back(from[row + i / 3][column + i % 3]);
            EXPECT_EQ(largest[y][x], std::ranges::max(around));
            EXPECT_EQ(smallest[y][x], std::ranges::min(around));
        }

    const FwDetectorMap map{from[0], 4, 32, 6};
    EXPECT_EQ(map.Sample(0, 0), from[0][0]);
    // The far corner has no cell beyond it, so the last one counts alone.
    EXPECT_EQ(map.Sample(1, 1), from[5][5]);
    // Centres of cells lie at halves. 2.5 is the centre of column 2, while 3 is the border between
    // rows 2 and 3, which therefore count equally.
    EXPECT_EQ(map.Sample(2.5f / 6, 3 / 6.0f), (from[2][2] + from[3][2]) / 2);
}

TEST(DetectorArithmetic, OutputsLieInTheirArea) {
    std::byte area[1024];
    // The first output takes 4 * 2 = 8 rows of 30 floats, whose 120 bytes are rounded up to 128,
    // so it fills 1024 bytes.
    const FwDetectorNetBufferDesc desc[] = {{4, 30, 2, kFwDetectorBufferPixelFormatTypeFloat, 1, 0},
                                            {1, 1, 1, kFwDetectorBufferPixelFormatTypeInt8, 2, 3}};
    FwDetectorBuffer out[2];
    const auto fits = [&](std::uint32_t size, std::uint32_t second, std::uint32_t count = 2) {
        return fwDetectorBuffersFromMetaBuffer({area, size, {0, second}, count}, desc, count, out);
    };
    EXPECT_TRUE(fits(1024, 960, 2) && out[0].height == 8 && out[0].rowBytes == 128);
    EXPECT_EQ(out[1].data, area + 960);
    EXPECT_EQ(out[1].offset, 3);
    // The second output has one byte but needs a row of 64: 960 + 64 just fits, 961 + 64 doesn't.
    EXPECT_FALSE(fits(1024, 961));
    // In 32 bits this offset plus 64 would wrap around to 63 and seem to fit.
    EXPECT_FALSE(fits(1024, 0xFFFFFFFF));
    EXPECT_FALSE(fits(1023, 0, 1));
    // An empty area is enough for no outputs, and out[0], which pointed into the area before, has
    // to be null.
    EXPECT_TRUE(fits(0, 0, 0) && out[0].data == nullptr);
}

TEST(DetectorArithmetic, AnglesTakeTheShortWay) {
    FwDetectorDblExpTemporalDegreeAngleFilter filter;
    EXPECT_EQ(filter.filter(170), 170);
    // -170 is taken as 190, which is 20 beyond the level. Half of the way leads to 180, and this
    // is returned as -180, as the range ends just before 180.
    EXPECT_EQ(filter.filter(-170), -180);
    EXPECT_EQ(filter.Checkpoint().level, 180);
    // The level of 180 and the trend of 10 predict 190, which is also the sample after its shift.
    EXPECT_NEAR(filter.filter(-170), -170, 0.01); // 5 of level and 10 of trend
}

} // namespace
