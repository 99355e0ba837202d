// The nodes with the built-in networks, which the accelerator's model computes, on pictures of
// cards.

#include "camera/filters/AICam/nodes/association.h"
#include "camera/filters/AICam/nodes/detection_network.h"
#include "camera/filters/AICam/nodes/views.h"
#include "chip/host/neural/builtin/networks.h"
#include "chip/host/neural/builtin/pictures.h"

#include <gmock/gmock.h>

// The nodes' header only declares this, so the test program defines it, outside the unnamed
// namespace where the linker can find it.
const char* AcV1CommitHash() { return "0123abcd"; }

namespace {

using namespace chip;
using builtin::Bytes;

struct Card {
    float x, y, size; ///< its centre, in pixels
};

Surfaces scene_of(std::span<const Card> cards) {
    // The background reaches far beyond the picture, so that a crop over its edge still shows
    // background. Without cards it is the whole scene.
    Surfaces scene{{Area{-10'000, -10'000, 10'000, 10'000}}};
    for (const Card& it : cards)
        scene = scene + subjects::face_card(it.x, it.y, it.size);
    return scene;
}

Bytes run(eNexoNet slot, std::vector<Bytes> inputs, std::uint32_t objects = 1) {
    // Procedures are counted from 0, for one object; the tracker's networks run with 5.
    return compute(builtin::procedure_of(slot, objects - 1), std::move(inputs));
}

/// Cuts out what the image pipe is told to, and runs the networks.
class Nodes {
  public:
    // The tracker must exist before it can tell how large its batches are. pointers holds bare
    // addresses into batches_, so they are taken after the resizing, and the vectors must not grow
    // later. In order they hold instance crops, exemplar crops, templates and the correlation's
    // output.
    explicit Nodes(bool every_frame = false) {
        const std::uint8_t full = every_frame;
        EXPECT_EQ(AcDetV1Create(&detector_, &full, &detector_state_), 0);
        EXPECT_EQ(AcTrkV1Create(&tracker_, &full, &state), 0);
        EXPECT_EQ(AcAttrV1Create(&attributes_, &full, &attribute_state_), 0);
        EXPECT_EQ(AcTrkV1GetParams(tracker_, &state, &params), 0);
        batches_[0].resize(params.instanceCropBatchBytes);
        batches_[1].resize(params.exemplarCropBatchBytes);
        batches_[2].resize(params.templateBatchBytes);
        batches_[3].resize(params.netOutputBatchBytes);
        pointers = {batch(batches_[0]), batch(batches_[1]), batch(batches_[2]), batch(batches_[3])};
    }
    ~Nodes() {
        AcDetV1Destroy(detector_);
        AcTrkV1Destroy(tracker_);
        AcAttrV1Destroy(attributes_);
    }

    AcV1Result Detect(const Surfaces& scene) {
        namespace net = builtin::detection;
        return Decode(run(NEXO_NET_AICAM_SSD, {builtin::paint(scene, net::input)}));
    }
    AcV1Result Decode(const Bytes& output) {
        namespace net = builtin::detection;
        // The decoder finds its tensors by symbol, so the built-in network's layout is translated
        // here, scale by scale. A scale without negatives has no background tensor to point at.
        std::uint32_t offsets[kAICamV1NumSym];
        for (std::uint32_t s = 0; s < detection::scale_count; ++s) {
            const detection::Slots slots = detection::SlotsOf(s);
            const net::Scale& scale = net::scales[s];
            if (scale.has_negatives()) offsets[slots.background] = scale.negatives.offset;
            offsets[slots.faces] = scale.classes.offset;
            offsets[slots.offsets] = scale.offsets.offset;
            offsets[slots.roll] = scale.roll.offset;
            offsets[slots.yaw] = scale.yaw.offset;
        }
        AcV1Result result = {};
        // The same size as in the tracker's control, because the faces found here go to the
        // tracker in these pixels.
        const AcDetV1Control control{597, 448, 0};
        EXPECT_EQ(AcDetV1PostProcess(detector_, &control, output.data(),
                                     static_cast<std::uint32_t>(output.size()), offsets,
                                     kAICamV1NumSym, &detector_state_, &result),
                  0);
        return result;
    }

    // Asks about the coming frame. Tests may ask before Frame, which asks again for itself.
    bool Detects() {
        AcTrkV1DetScheduleInfo info;
        EXPECT_EQ(AcTrkV1GetDetScheduleInfo(tracker_, &state, &info), 0);
        return info.isDetRunningThisFrame != 0;
    }

    /// An empty scene's output, with few candidates or very many.
    AcV1Result DecodeNoise(std::mt19937& random) {
        // The network runs once for the whole program, and later calls spoil a copy of its output.
        static const Bytes empty =
            run(NEXO_NET_AICAM_SSD, {builtin::paint(scene_of({}), builtin::detection::input)});
        Bytes output = empty;
        // One byte in 1, 2, 4 and so on up to 2048 is replaced, on average. With 1 nothing of the
        // real output is left.
        const unsigned rare = 1u << random() % 12;
        for (std::byte& it : output)
            if (random() % rare == 0) it = static_cast<std::byte>(random());
        return Decode(output);
    }
    void AnswerNoise(std::mt19937& random) {
        // Drawn once for a call: either bytes of any value, or just 0 to 59, which stay small and
        // positive also when read as signed.
        const bool wild = random() % 2;
        for (std::byte& it : batches_[3])
            it = static_cast<std::byte>(wild ? random() : random() % 60);
    }

    /// One frame of detection, when it is due, and tracking.
    AcV1Result Frame(const Surfaces& scene) {
        // Keeps the order that the tracker needs: detection if due, PreProcess to plan the crops,
        // the cutting, the networks, then PostProcess to read their answers. When the detector
        // rests, the tracker gets an empty result.
        AcV1Result result = {};
        if (Detects()) result = Detect(scene);
        EXPECT_EQ(PreProcess(result), 0);
        const std::span tracks(state.trkObjects, state.numTrkObjects);
        for (const AcTrkV1Object& track : tracks) {
            // Crops and buffers go by trackInd, a track's lasting place in the batches, and not by
            // its position in the list, which can change.
            if (crops.exemplarCrops[track.trackInd].isValid)
                cut(scene, track.exemplarRoi, builtin::tracker::exemplar,
                    buffers.exemplarCrops[track.trackInd]);
            if (crops.instanceCrops[track.trackInd].isValid)
                cut(scene, track.instanceRoi, builtin::tracker::instance,
                    buffers.instanceCrops[track.trackInd]);
        }
        // Templates come first, as the correlation reads them from batches_[2]. They stay there
        // between frames, so a frame without new exemplars is compared with the earlier ones.
        if (crops.numExemplarCrops > 0)
            std::ranges::copy(run(NEXO_NET_KESTO_TRK_EXEMPLAR, {batches_[1]}, 5),
                              batches_[2].begin());
        if (crops.numInstanceCrops > 0)
            std::ranges::copy(run(NEXO_NET_KESTO_TRK_XCORR, {batches_[0], batches_[2]}, 5),
                              batches_[3].begin());
        EXPECT_EQ(PostProcess(result), 0);
        return result;
    }

    int PreProcess(const AcV1Result& result) {
        return AcTrkV1PreProcess(tracker_, &control, &result, &state, &pointers, &crops, &buffers);
    }
    int PostProcess(AcV1Result& result) {
        return AcTrkV1PostProcess(tracker_, &control, &pointers, &state, &result);
    }

    AcTrkV1NodeState state;
    AcTrkV1Params params;
    AcTrkV1NetBufferPointers pointers;
    AcTrkV1NetInputCropControls crops;
    AcTrkV1NetBuffers buffers;
    // The levels halve, rounding down from 189 to 94. No picture stands behind these sizes: cut
    // paints a crop straight from the scene.
    AcTrkV1Control control{
        .width = 597,
        .height = 448,
        .pyramid = {.format = 0,
                    .numLevels = 4,
                    .widths = {1056, 528, 264, 132},
                    .heights = {756, 378, 189, 94},
                    .strides = {{1088, 1088}, {576, 576}, {320, 320}, {192, 192}}},
        .orientation = 0,
        .restart = 0,
        .initWithDetResults = 0,
        .trackAll = 0};

  private:
    static AcV1Batch batch(Bytes& bytes) {
        return {reinterpret_cast<std::uintptr_t>(bytes.data()),
                static_cast<std::uint32_t>(bytes.size())};
    }
    static void cut(const Surfaces& scene, const AcV1Rect& roi, const builtin::Tensor& input,
                    const BmBuffer& to) {
        const Bytes crop =
            builtin::paint(scene, {roi.x, roi.y, roi.x + roi.width, roi.y + roi.height}, input);
        // A wrong size ends this function before the copy could run past the buffer. ASSERT_EQ
        // returns without a value, so the function has to be void.
        ASSERT_EQ(crop.size(), SizeOf(to));
        std::ranges::copy(crop, to.data);
    }

    AcDetV1Handle* detector_;
    AcDetV1NodeState detector_state_;
    AcTrkV1Handle* tracker_;
    AcAttrV1Handle* attributes_;
    AcAttrV1NodeState attribute_state_;
    Bytes batches_[4];
};

/// By a tenth of its size. The network knows sizes in steps of a fifth, so theirs can be a little
/// more.
bool shows(const AcV1Object& face, const Card& card) {
    // For a card of 80 the centre may be off by less than 8 pixels and the size by less than 10.
    const float most = card.size / 10, most_size = card.size / 8;
    return std::abs(face.x + face.width / 2 - card.x) < most &&
           std::abs(face.y + face.height / 2 - card.y) < most &&
           std::abs(face.width - card.size) < most_size &&
           std::abs(face.height - card.size) < most_size;
}

/// One more than can be followed.
std::vector<Card> six_cards() {
    std::vector<Card> cards;
    // Two rows of three, 195 apart across and 200 down. The last one, at 490, 320, is what
    // pop_back takes away.
    for (const float y : {120.0f, 320.0f})
        for (const float x : {100.0f, 295.0f, 490.0f})
            cards.push_back({x, y, 80});
    return cards;
}

TEST(FaceNodes, EachCardIsAFace) {
    Nodes nodes;
    std::vector<Card> cards = six_cards();
    const AcV1Result six = nodes.Detect(scene_of(cards));
    EXPECT_EQ(six.numObjects, 6);
    // Exactly one match for a card rules out both a missed face and a double.
    for (const Card& card : cards)
        EXPECT_EQ(
            std::ranges::count_if(six.Objects(), [&](auto& face) { return shows(face, card); }), 1)
            << card.x << ' ' << card.y;

    cards.clear();
    // Twelve cards, four in a row, are more than a result has room for: it must stop at
    // CISP_AC_V1_MAX_RESULT_OBJECTS.
    for (int i = 0; i < 12; ++i)
        cards.push_back(
            {80 + 145.0f * static_cast<float>(i % 4), 75 + 145.0f * static_cast<float>(i / 4), 60});
    EXPECT_EQ(nodes.Detect(scene_of(cards)).numObjects, 10);
}

TEST(FaceNodes, CardsOfAnySizeAreFoundAlsoInTheDark) {
    Nodes nodes;
    std::mt19937 random(1);
    const char* const wanted = std::getenv("CARDS");
    const int count = wanted != nullptr ? std::atoi(wanted) : 12;
    for (int i = 0; i < count; ++i) {
        // Sizes rise evenly from 60 to 140, in steps of about 7.3 for the usual twelve.
        const float size = 60 + 80 * static_cast<float>(i) / static_cast<float>(count - 1);
        // Keeps the centre 0.63 of a size away from the edges, so the whole card and a little
        // around it are in the picture: at 140, from 88.2 to 508.8 across.
        const auto within = [&](float length) {
            return std::uniform_real_distribution<float>(0.63f * size,
                                                         length - 0.63f * size)(random);
        };
        const Card card{within(597), within(448), size};
        Surfaces scene = scene_of({&card, 1});
        // Every second scene is dimmed to a twentieth, background included.
        if (i % 2 != 0)
            for (Surface& surface : scene)
                surface.lit = 0.05f;
        const AcV1Result result = nodes.Detect(scene);
        ASSERT_EQ(result.numObjects, 1) << size << " at " << card.x << ' ' << card.y;
        const AcV1Object& it = result.objects[0];
        EXPECT_TRUE(shows(it, card))
            << size << " at " << card.x << ' ' << card.y << ": " << it.width << " by " << it.height
            << " at " << it.x + it.width / 2 << ' ' << it.y + it.height / 2;
    }
}

TEST(FaceNodes, AMovingCardKeepsItsIdentifier) {
    // A slow card gives 45 frames, a fast one 20. Each speed starts with new nodes, so the
    // identifier is 1 again.
    for (const float step : {9.0f, 20.0f}) {
        Nodes nodes;
        int close = 0, frames = 0;
        for (Card card{100, 200, 80}; card.x < 500; card.x += step, ++frames) {
            const AcV1Result result = nodes.Frame(scene_of({&card, 1}));
            ASSERT_EQ(result.numObjects, 1) << step << ", frame " << frames;
            EXPECT_EQ(result.objects[0].id, 1) << step << ", frame " << frames;
            close += shows(result.objects[0], card);
        }
        // Nine frames in ten must fit closely, 41 of 45 or 18 of 20. The identifier has no such
        // allowance.
        EXPECT_GE(close * 10, frames * 9) << step;
    }
}

/// A grey band hides the eyes of the last card.
Surfaces hidden(std::span<const Card> cards) {
    const Card& card = cards.back();
    Surfaces scene = scene_of(cards);
    // Appended last, to lie over the card. For a card of 80 at y = 220 it covers 194.4 to 218.4 at
    // full width. The list must not be empty.
    scene.push_back({Area{card.x - card.size / 2, card.y - 0.32f * card.size,
                          card.x + card.size / 2, card.y - 0.02f * card.size},
                     grey(0.3f)});
    return scene;
}

TEST(FaceNodes, HiddenEyesAreForgivenForOneRunOfTheDetector) {
    const Card card{300, 220, 80};
    const Surfaces shown = scene_of({&card, 1}), band = hidden({&card, 1}), empty = scene_of({});
    const auto ids = [](const std::vector<const Surfaces*>& scenes) {
        Nodes nodes;
        std::vector<std::uint32_t> seen;
        for (const Surfaces* scene : scenes) {
            const AcV1Result result = nodes.Frame(*scene);
            // 0 stands for no face, or more than one; real identifiers begin at 1.
            seen.push_back(result.numObjects == 1 ? result.objects[0].id : 0);
        }
        return seen;
    };
    const Surfaces *const s = &shown, *const b = &band, *const e = &empty;
    using testing::ElementsAre;
    // The detector runs on frames 0, 5, 10 and 15.
    EXPECT_THAT(ids({s, s, s, s, b, b, b, s, s, s, s, s}),
                ElementsAre(1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1));
    // The band is there on frames 4 to 11. The run on frame 5 misses the face and is forgiven, the
    // one on frame 10 drops it. Though shown again from frame 12, it waits for the run on frame 15
    // and comes back as a new face.
    EXPECT_THAT(ids({s, s, s, s, b, b, b, b, b, b, b, b, s, s, s, s}),
                ElementsAre(1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 0, 0, 0, 0, 0, 2));
    // A card that is gone altogether is lost at once, between two runs, as the tracker finds
    // nothing like it. The run on frame 5 then makes a new face.
    EXPECT_THAT(ids({s, s, e, e, s, s}), ElementsAre(1, 1, 0, 0, 0, 2));
}

TEST(FaceNodes, MoreFacesThanCanBeFollowedStayWhereTheyAre) {
    Nodes nodes;
    std::vector<Card> cards = six_cards();
    for (int frame = 0; frame < 3; ++frame) {
        EXPECT_TRUE(nodes.Detects());
        EXPECT_EQ(nodes.Frame(scene_of(cards)).numObjects, 6);
        // With six faces the tracker asks for no crops at all, and leaves the work to a detector
        // that runs on every frame.
        EXPECT_EQ(nodes.crops.numInstanceCrops + nodes.crops.numExemplarCrops, 0);
    }
    // The missing sixth face is carried over for one frame, then dropped.
    cards.pop_back();
    for (int frame = 0; frame < 4; ++frame)
        EXPECT_EQ(nodes.Frame(scene_of(cards)).numObjects, frame < 1 ? 6 : 5) << frame;
}

TEST(FaceNodes, AFaceThatIsMissedAsTheCrowdThinsOutIsFollowedByItsOwnLooks) {
    Nodes nodes;
    std::vector<Card> cards = six_cards();
    EXPECT_EQ(nodes.Frame(scene_of(cards)).numObjects, 6);
    cards.pop_back();
    EXPECT_EQ(nodes.Frame(scene_of(cards)).numObjects, 6);
    cards.pop_back();
    // The sixth card is missed for the second time and goes. The fifth, just removed, and the
    // fourth, behind its band, are missed for the first time and stay: three seen and two carried
    // over make 5.
    EXPECT_EQ(nodes.Frame(hidden(cards)).numObjects, 5);
    AcV1Result result;
    for (int frame = 0; frame < 4; ++frame) {
        EXPECT_FALSE(nodes.Detects());
        // Four moves of 9 are 36 pixels, far more than shows allows, so a face that merely stayed
        // in place would fail. The total isn't checked, only that each card left has one face.
        for (Card& card : cards)
            card.x += 9;
        result = nodes.Frame(scene_of(cards));
    }
    for (const Card& card : cards)
        EXPECT_EQ(
            std::ranges::count_if(result.Objects(), [&](auto& face) { return shows(face, card); }),
            1)
            << card.x << ' ' << card.y;
}

TEST(FaceNodes, AFrameWithoutItsNetworksIsForgottenByARestart) {
    Nodes nodes;
    AcV1Result none = {};
    // PreProcess and PostProcess take turns: a second PreProcess is refused while the first awaits
    // its answers. A restart drops the open frame, after which one PostProcess is accepted and
    // another has nothing to finish.
    EXPECT_EQ(nodes.PreProcess(none), 0);
    EXPECT_EQ(nodes.PreProcess(none), kAcV1Return_InvalidState);
    nodes.control.restart = 1;
    EXPECT_EQ(nodes.PreProcess(none), 0);
    EXPECT_EQ(nodes.PostProcess(none), 0);
    EXPECT_EQ(nodes.PostProcess(none), kAcV1Return_InvalidArgument);
}

TEST(FaceNodes, NoAnswerOfANetworkIsTooStrange) {
    std::mt19937 random(3);
    std::size_t faces = 0;
    for (int round = 0; round < 40; ++round) {
        Nodes nodes;
        AcV1Result result = nodes.DecodeNoise(random);
        for (int frame = 0; frame < 5; ++frame) {
            ASSERT_LE(result.numObjects, 10);
            ASSERT_EQ(nodes.PreProcess(result), 0);
            nodes.AnswerNoise(random);
            ASSERT_EQ(nodes.PostProcess(result), 0);
            faces += result.numObjects;
            // The sum is finite only if both parts are, and a comparison with a NaN fails, so
            // sizes are covered, too.
            for (const AcV1Object& it : result.Objects())
                ASSERT_TRUE(std::isfinite(it.x + it.y) && it.width > 0 && it.height > 0);
            // PostProcess has left the tracker's faces in result. Without clearing, they would
            // enter the next frame as detections.
            result = {};
            if (nodes.Detects()) result = nodes.DecodeNoise(random);
        }
    }
    // Without faces the checks above would pass for nothing.
    EXPECT_GT(faces, 100);
}

} // namespace
