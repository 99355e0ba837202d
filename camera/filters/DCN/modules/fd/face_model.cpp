// face_model FILE: writes the set-up of the face detector's last stages during the build.
//
// THE WEIGHTS ARE A PLACEHOLDER'S, made by hand. They belong to the placeholder network of
// chip/host/neural/builtin/, which knows the scene's face card: its first four planes say whether
// there is a card, where and how large. They pass through the recurrent stage unchanged, and become
// a box and a distance. A card has no pose.

#include "camera/filters/DCN/modules/fd/face_post_processor.h"
#include "camera/numerics/packing.h"

#include <cstring>
#include <fstream>

namespace {

constexpr float network_min = 0, network_max = 16.824228f;
constexpr float step = (network_max - network_min) / 255; ///< of a plane's 8-bit values

enum Plane { match, dx, dy, size, planes };

// The candidate takes a thousandth of a plane, where its function is straight, and the update gate
// is shut, so that nothing else counts.
constexpr float passed = 0.001f, shut = -30;

/// A logit from the planes' values.
struct Logit {
    float bias = 0, weights[planes] = {};
};

constexpr Logit offset_of(Plane plane) {
    constexpr float zero = 128, pixels = 0.25f;
    Logit it{-zero * pixels};
    it.weights[plane] = pixels;
    return it;
}
constexpr Logit side = {0, {0, 0, 0, 1}};
/// One full match, which is 16, is a face.
constexpr Logit face = {-0.65f, {1.0f / 16}};

struct Bins {
    float first, step;
    std::uint32_t count;
    float at(std::uint32_t n) const { return first + step * static_cast<float>(n); }
    /// Bins with these logits have the mean that the planes tell.
    Logit towards(std::uint32_t n, const Logit& mean) const {
        const float bin = at(n), square = step * step;
        Logit it{(bin * mean.bias - bin * bin / 2) / square};
        for (int i = 0; i < planes; ++i)
            it.weights[i] = bin * mean.weights[i] / square;
        return it;
    }
};
constexpr Bins pose{-127.5f, 5, 52}, angle{-177.5f, 5, 72}, distance{-10, 20, 52};
constexpr Logit straight_ahead = {};
constexpr Logit by_size = {900, {0, 0, 0, -4}};

FwDetectorFdPostProcConfig model = {.version = "14.0",
                                    .imgHeight = 1312,
                                    .imgWidth = 1104,
                                    .disableOnlineCustomization = 0,
                                    .unused = 1,
                                    .netOutputPixelFormat = kFwDetectorBufferPixelFormatTypeUInt8,
                                    .selectScore = 0.58191f,
                                    .highSensitivityScore = 0.35f,
                                    .detectScore = 0.58191f,
                                    .inputName = "div/q:0",
                                    .outputName = "inception8/concat/q:0",
                                    .netOutputMin = network_min,
                                    .netOutputMax = network_max,
                                    .weights = {},
                                    .groupSize = {},
                                    .bins = {}};

float plain[kFwDetectorFdMaxTotal * kFwDetectorFdHidden]; ///< a matrix, row after row

void pass_planes_on() {
    for (int plane = 0; plane < planes; ++plane) {
        plain[plane * kFwDetectorFdInputs + plane] = passed;
        model.weights.b[FwDetectorGru::update][plane] = shut;
    }
    pack_rows(plain, kFwDetectorFdHidden, kFwDetectorFdInputs,
              model.weights.W[FwDetectorGru::candidate]);
    std::memset(plain, 0, sizeof(plain));
}

std::uint32_t total = 0;

void add(eFwDetectorFdGroup group, const Logit& it) {
    for (int plane = 0; plane < planes; ++plane)
        plain[total * kFwDetectorFdHidden + plane] = it.weights[plane] / (passed * step);
    model.weights.outBias[total++] = it.bias;
    ++model.groupSize[group];
}

void add(eFwDetectorFdGroup group, const Bins& bins, const Logit& mean) {
    for (std::uint32_t n = 0; n < bins.count; ++n) {
        model.bins[group - FD_GROUP_POSE0][n] = bins.at(n);
        add(group, bins.towards(n, mean));
    }
}

} // namespace

int main(int argc, char** argv) {
    if (argc != 2) return 2;
    pass_planes_on();
    for (const Logit& it : {offset_of(dx), offset_of(dy), side, side})
        add(FD_GROUP_BOX, it);
    add(FD_GROUP_CLASS, {});
    add(FD_GROUP_CLASS, face);
    add(FD_GROUP_POSE0, pose, straight_ahead);
    add(FD_GROUP_POSE1, pose, straight_ahead);
    add(FD_GROUP_ANGLE, angle, straight_ahead);
    add(FD_GROUP_DISTANCE, distance, by_size);
    pack_outputs(plain, static_cast<int>(total), kFwDetectorFdHidden, model.weights.outWeights);

    std::ofstream file(argv[1], std::ios::binary);
    file.write(reinterpret_cast<const char*>(&model), sizeof(model));
    file.close();
    return file.good() ? 0 : 1;
}
