#pragma once
// Tells the class of a motion: a Gaussian for each class over a projection of the features, and a
// filter that carries the classes' probabilities from pass to pass.

#include "alwayson/motion/activity/VQSpectralFeatures.h"
#include "alwayson/motion/core/records.h"

struct VQClassifierModel {
    static constexpr std::size_t classes = 9, dimensions = 8;
    using Point = std::array<float, dimensions>;
    struct Gaussian {
        Point mean;
        std::array<Point, dimensions> precision;
    };

    std::array<VQFeatures, dimensions> projection;
    std::array<Gaussian, classes> gaussians;
};
/// Made by trainer/.
extern const VQClassifierModel VQ_classifier_model;

class VQMotionClassifierUmbel2 {
  public:
    // The classes' codes that aren't activity words.
    static constexpr std::uint32_t kTypeCyclingMounted = 0x20080, kTypeOtherMoving = 0x30000,
                                   kTypeCyclingCarried = 0x50080, kTypeDrivingArm = 0x71000,
                                   kTypeDrivingStowed = 0x81000,
                                   kTypeSemiStationary = vq::word::semi_stationary;
    struct Class {
        std::uint32_t code;
        float constant; ///< the likelihood at the mean
        float threshold;
    };
    static constexpr std::array<Class, VQClassifierModel::classes> classes{{
        {kTypeCyclingMounted, 0.00095308f, 0.25f},
        {kTypeOtherMoving, 0.0024227f, 0.5f},
        {kTypeCyclingCarried, 0.0043257f, 0.5f},
        {kTypeDrivingArm, 0.012878f, 0.5f},
        {kTypeDrivingStowed, 0.02045f, 0.5f},
        {vq::word::running, 0.00016413f, 0.5f},
        {vq::word::walking, 0.023495f, 0.5f},
        {vq::word::walking_slowly, 2.6462f, 0.5f},
        {kTypeSemiStationary, 0.019782f, 0.5f},
    }};
    /// A code that is no class's doesn't compile.
    static consteval std::size_t indexOfClass(std::uint32_t code) {
        std::size_t index = 0;
        while (classes.at(index).code != code)
            ++index;
        return index;
    }
    using PerClass = std::array<float, classes.size()>;

    static PerClass likelihoods(const VQClassifierModel& model, const VQFeatures& features);

    VQMotionClassifierUmbel2() { reset(); }
    void reset() { fPriors.fill(model_prior); }
    /// The class's code, or 0 when it isn't clear.
    std::uint32_t classify(const PerClass& likelihoods, std::uint64_t now);

  private:
    static constexpr float model_prior = 0.11f; ///< all nine are as likely
    static std::uint32_t decide(const PerClass& posteriors);

    PerClass fPriors;
    std::uint64_t fUpdatedAt = 0;
};
