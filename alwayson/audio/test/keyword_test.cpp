// The detector's life and its defence against blobs. judge.py checks its arithmetic.

#include "alwayson/audio/keyword/FrontEnd.h"
#include "alwayson/audio/test/data.h"
#include "alwayson/audio/trainer/Detector.h"

#include <gmock/gmock.h>

#include <random>

namespace {

using namespace trainer;
using enum nde::LayerKind;

/// Has a layer of each kind whose data can send it astray.
BlobDescription small_model() {
    // The sizes chain: two frames of 13 features make 26 inputs, the gather takes 2 from 0 and 2
    // from 24, and stacking makes 8 of those 4. Two groups then share 4 * 2 weights and 2 biases,
    // the 10 floats. A changed size here shifts the limits that the cases below test.
    return {.model = {.fillerModel = 1, .earlyState = 1, .threshold = -1, .normalises = true},
            .norm = {.window = 10},
            .network = {.inputs = 26, .stackedFrames = 2},
            .layers = {{gather, 4, bytes_of(0, 2, 24, 2, 0, 0)},
                       {stacking, 8, bytes_of(1, 1)},
                       {grouped_affine, 4, bytes_of(std::vector<float>(10, 0.01f), 2)},
                       {shift_and_scale, 4, bytes_of(std::vector<float>(8, 0.5f))},
                       {quantised_sigmoid, 2, bytes_of(Blob(32, std::byte{3}), 1, 2, 0.1f)},
                       {affine_log_softmax, 3, bytes_of(std::vector<float>(9, 1))}},
            .models = {{{0, 2}, {1, 2}}, {{2, 2}}}};
}

// The offset must be at most size - 4, as at() checks just the first of the four bytes.
Blob patched(Blob blob, std::size_t offset, std::uint32_t word) {
    std::memcpy(&blob.at(offset), &word, sizeof word);
    return blob;
}

TEST(Keyword, BlobsThatMakeNoSenseAreRefused) {
    using Change = void (*)(BlobDescription&);
// A change with a comma outside round brackets needs a pair of its own, since braces don't keep
// the preprocessor from splitting the argument.
#define CASE(change)                                                                               \
    {                                                                                              \
#change, [](BlobDescription & d) { change; }                                               \
    }
    // A gather of 2 from 25 ends at 27, one past the inputs, and one of 5 overfills the 4 outputs.
    // The 35 stacked frames agree with their 455 inputs, 35 * 13, so that only the depth of the
    // stack can refuse them.
    const std::pair<const char*, Change> cases[] = {
        CASE(d.model.sampleRate = 0),
        CASE(d.model.keywordModel = 2),
        CASE(d.model.fillerModel = 2),
        CASE(d.model.fillerSeconds = 0),
        CASE(d.model.earlyState = 4),
        CASE(d.frontEnd.frameShift = 0),
        CASE(d.frontEnd.frameShift = NAN),
        CASE(d.frontEnd.frameLength = 160000),
        CASE(d.frontEnd.frameLength = 321000),
        CASE(d.frontEnd.unsupportedOption = 1),
        CASE(d.frontEnd.contextFrames = 1),
        CASE(d.frontEnd.numFilters = 0),
        CASE(d.frontEnd.numFilters = ~0u),
        CASE(d.frontEnd.numCeps = ~0u),
        CASE(d.frontEnd.numCeps = 11),
        CASE((d.frontEnd.useLogMel = 1, d.frontEnd.numFilters = 12)),
        CASE(d.frontEnd.highFreq = 8002),
        CASE(d.frontEnd.lowFreq = 7999),
        CASE(d.frontEnd.warpFactor = 1e30),
        CASE(d.norm.window = 0),
        CASE(d.norm.window = 1000),
        CASE(d.network.elementsPerFrame = 14),
        CASE(d.network.stackedFrames = 0),
        CASE(d.network.stackedFrames = ~0u),
        CASE(d.network.commentLength = ~0u),
        CASE((d.network = {.inputs = 455, .stackedFrames = 35})), // beyond the stack
        CASE(d.layers[0].kind = nde::LayerKind{5}),
        CASE(d.layers[0].data = bytes_of(0, 2, 25, 2, 0, 0)),
        CASE(d.layers[0].data = bytes_of(0, 2, -1, 2, 0, 0)),
        CASE(d.layers[0].data = bytes_of(0, 5, 0, 0)),
        CASE(d.layers[0].data = bytes_of(0, 4)),
        CASE(d.layers[0].data.resize(26)), // misaligns the floats behind it
        CASE(d.layers[1].data = bytes_of(-1, -1)),
        CASE(d.layers[2].data = bytes_of(std::vector<float>(10), 0)),
        CASE(d.layers[2].data = bytes_of(std::vector<float>(9), 2)),
        CASE(d.layers[3].outputs = 3),
        CASE(d.layers[4].data.resize(40)),
        CASE(d.layers[5].data.resize(32)),
        CASE(d.models[0][1].output = 3),
        CASE(d.models[0][1].duration = 0),
        CASE(d.models[1].clear()),
    };
#undef CASE
    const Blob good = small_model().write();
    EXPECT_TRUE(Detector(good).accepted());
    for (const auto& [what, change] : cases) {
        BlobDescription description = small_model();
        change(description);
        EXPECT_FALSE(Detector(description.write()).accepted()) << what;
    }
    // The word is -128 if signed and huge if not. As a multiple of 128 it can pass a check of
    // alignment, so its range has to be tested.
    for (std::size_t offset = 0; offset < sizeof(nde::BlobHeader); offset += 4)
        EXPECT_FALSE(Detector(patched(good, offset, 0xffffff80)).accepted()) << offset;
    EXPECT_FALSE(Detector(patched(good, offsetof(nde::BlobHeader, sizeWork), 9000)).accepted());
    EXPECT_FALSE(Detector(std::span(good).first(good.size() - 1)).accepted());
}

/// KEYWORD_RANDOM_BLOBS makes the run longer.
TEST(Keyword, DamagedBlobsRunOrAreRefused) {
    const Blob good = small_model().write();
    const auto speech = audio_data::phrase();
    const char* const wanted = std::getenv("KEYWORD_RANDOM_BLOBS");
    const int count = wanted ? std::atoi(wanted) : 600;
    std::mt19937 random(3);
    int accepted = 0;
    for (int i = 0; i < count; ++i) {
        Blob blob = good;
        // Damages one to three aligned words. Shifting by 0 to 31 bits makes small values common:
        // a shift of 24 leaves at most 255, which may pass a range check and reach the code behind
        // it.
        for (int damage = random() % 3; damage >= 0; --damage)
            blob = patched(blob, random() % (blob.size() / 4) * 4, random() >> random() % 32);
        Detector detector(blob);
        accepted += detector.accepted();
        detector.hear(std::span(speech).first(2000));
    }
    // Of 600 blobs, 61 to 539 must be accepted, else the damage would exercise little but one
    // outcome.
    EXPECT_GT(accepted, count / 10);
    EXPECT_LT(accepted, count * 9 / 10);
}

TEST(Keyword, AudioCutAtRandomGivesTheSameFeatures) {
    const auto speech = audio_data::phrase();
    std::mt19937 random(4);
    // In units of 100 ns, these are 160 and 640 samples at 16 kHz. The second is longer than the
    // 401 samples that complete the first frame.
    for (const float shift : {100'000, 400'000}) {
        const auto features = [&](bool at_random) {
            Blob memory(20'000);
            nde::Arena arena(memory);
            nde::FrontEnd front_end;
            EXPECT_TRUE(front_end.setup({.frameShift = shift}, 16000, arena));
            std::vector<float> all;
            for (std::span rest(speech); !rest.empty();) {
                // A piece is at most one shift long, so a feed completes no more than one frame,
                // which is all that its yes or no can tell.
                const std::size_t most =
                    at_random ? random() % (front_end.shift() + 1) : front_end.shift();
                const auto piece = rest.first(std::min(most, rest.size()));
                if (front_end.feed(piece))
                    std::ranges::copy(front_end.features(), std::back_inserter(all));
                rest = rest.subspan(piece.size());
            }
            return all;
        };
        // The first frame needs 401 samples and each further one a shift: at 160, 561 samples give
        // 2 frames or 26 values.
        EXPECT_EQ(features(false).size(),
                  13 * ((speech.size() - 401) / std::size_t(shift * 0.0016) + 1));
        EXPECT_EQ(features(true), features(false));
    }
}

TEST(Keyword, APhraseInTheHoldOffProlongsItAndAResetEndsIt) {
    constexpr std::size_t hold_off =
        sizeof(nde::BlobHeader) + offsetof(nde::ModelParameters, holdOffSeconds);
    Detector detector(
        patched(audio_data::keyword_blob(), hold_off, std::bit_cast<std::uint32_t>(2.0f)));
    ASSERT_TRUE(detector.accepted());
    // The detector lives on between calls, and the half second at the end of each adds to the next
    // pause.
    const auto triggers_after = [&](double pause) {
        auto speech = audio_data::phrase();
        speech.insert(speech.begin(), pause * 16000, 0);
        speech.resize(speech.size() + 8000); // the detector is so late
        return detector.hear(speech).size();
    };
    // The 1.6 s and that half second exceed the hold-off of 2 s, while the two calls before came
    // sooner. The third stays silent because the second phrase prolonged the hold-off. After the
    // reset, 0.6 s is enough.
    EXPECT_EQ(triggers_after(0.3), 1u);
    EXPECT_EQ(triggers_after(0), 0u);
    EXPECT_EQ(triggers_after(0), 0u);
    EXPECT_EQ(triggers_after(1.6), 1u);
    detector.reset();
    EXPECT_EQ(triggers_after(0.1), 1u);
}

TEST(Keyword, ItGoesOnWhereTheCountOfSamplesWraps) {
    // With a frame for every 2^24 samples, three days pass quickly.
    BlobDescription description = small_model();
    // 16000 samples take 10^7 units, so 625 units make a sample.
    description.frontEnd.frameShift = 0x1p24 * 625;
    description.model.fillerSeconds = 1 << 20;
    description.model.threshold = -INFINITY; // so each frame ends a phrase
    Detector detector(description.write());
    const std::vector<std::int16_t> samples((1 << 24) + 1, 5);
    // Unsigned subtraction gives the right distance even when the count has wrapped and the end
    // hasn't.
    const auto delay = [&](int frames) {
        for (; frames > 0; --frames)
            detector.hear(samples, samples.size());
        return (detector.state.samples - detector.state.bestEnd) >> 24;
    };
    // 250 calls stay below 2^32 samples; the 256th wraps, so the top byte ends at 265 - 256 = 9.
    const std::uint32_t before = delay(250);
    EXPECT_EQ(delay(15), before);
    EXPECT_EQ(detector.state.samples, (9u << 24) + 266);
    EXPECT_TRUE(std::isfinite(detector.state.bestScore) && detector.state.bestScore > -1e6);
}

} // namespace
