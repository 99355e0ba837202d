// Fits a loaded controller to what the factory has measured of the module.

#include "camera/drivers/OIS/COisControllerLoad.h"
#include "camera/drivers/OIS/lens_resonance.h"
#include "pellum/objects/CLogger.h"

#include <cmath>
#include <optional>

namespace {

constexpr float swinging = 0.5f; ///< a lens of less quality doesn't, and can't be estimated

struct Range {
    float low, high;
    // A NaN is never inside, because each comparison with it is false.
    bool has(float x) const { return x >= low && x <= high; }
};

/// A parameter's new value, and what has to be within the band for it.
struct Proposal {
    float value, judged;
    static Proposal itself(float value) { return {value, value}; }
};

} // namespace

/// What the proposals are made of.
struct COisControllerLoad::Fit {
    const sNVMUpdateParams& module;
    /// The lens with the chip's own loop around it; 0: it can't be true.
    float loopedHertz = 0, loopedQuality = 0;
};

// Fits a loaded set and rebuilds the matrices from the values that were taken. In any other state
// it only records an error. Without module data it logs for the enabled feed-forward and observer
// and leaves the set as loaded; without a band it returns silently.
void COisControllerLoad::updateControlParamsWithNVM(const sNVMUpdateParams* module) {
    if (state_ != loaded) {
        errorFlags_ |= updateOutOfPlace;
        return;
    }
    if (module == nullptr) {
        if (set_->feedForward.enable)
            PELLUM_ERROR(debugLevel_, "%s: %s: Invalid NULL param", NameGet(), "initializeFFW");
        if (set_->observer.enable)
            PELLUM_ERROR(debugLevel_, "%s: %s: Invalid NULL param", NameGet(), "initializeDOB");
        return;
    }
    if (band_ == nullptr) return;

    if (set_->feedForward.enable) feedForward_.Design(*module, *set_, *band_);
    // Both branches give the poles of the lens with the inner loop closed; the observer's design
    // works them out anyway and returns them.
    sBicubePoles lens;
    if (set_->observer.enable)
        lens = observer_.Design(*module, *set_, *band_);
    else
        GetPlantRootsWithInnerLoop(module->resFreq, module->resQ, set_->innerLoop.highPass,
                                   set_->innerLoop.gain, ois::period, &lens);

    Fit fit = {*module};
    CComplex pole;
    GetAnalogFromDiscreteComplex(lens.pole2, ois::period, &pole);
    GetFandQFromContinuousPole(pole, &fit.loopedHertz, &fit.loopedQuality);
    const float f = module->resFreq;
    // The loop may shift the resonance a little but must damp it. For a module of 100 Hz and
    // quality 20 the looped lens has to lie between 90 and 130 Hz, with a quality between 0.3 and
    // 20. The test is negated so that a NaN fails as well.
    if (!(fit.loopedHertz > 0.9f * f && fit.loopedHertz < 1.3f * f &&
          fit.loopedQuality < module->resQ && fit.loopedQuality > 0.3f)) {
        Refuse(plantImplausible);
        // With zeros here, the looped modes of loopF0 and loopQ0 fall back to their curves in Map.
        fit.loopedHertz = fit.loopedQuality = 0;
    }

    const auto& modes = set_->mapping.modes;
    const bool isLooped = set_->innerLoop.used != 0;
    // A looped parameter replaces its usual one only if the inner loop is in use and the set has a
    // mode for it. Just one of the two is mapped, because both write the same element of modal_.
    const auto or_loop = [&](OisMapping::Parameter usual, OisMapping::Parameter looped) {
        return isLooped && modes[looped] != Follow::nothing ? looped : usual;
    };
    Map(or_loop(OisMapping::f0, OisMapping::loopF0), fit);
    Map(or_loop(OisMapping::Q0, OisMapping::loopQ0), fit);
    // f1 goes before Q1, whose power mode reads the modal_.hertz[1] that f1 may just have
    // replaced.
    Map(OisMapping::f1, fit);
    Map(OisMapping::Q1, fit);
    if (isFitted_) computeControllerMatrices();
}

void COisControllerLoad::Map(OisMapping::Parameter parameter, const Fit& fit) {
    using enum Follow;
    using M = OisMapping;
    const sNVMUpdateParams& it = fit.module;
    const M& by = set_->mapping;
    const Follow mode = by.modes[parameter];
    if (mode == nothing) return;

    // A mode that doesn't suit the parameter breaks out of the switch and yields nothing, which is
    // refused below with a bit of its own.
    const auto propose = [&]() -> std::optional<Proposal> {
        switch (parameter) {
        case M::f0:
            if (mode == measured) return Proposal::itself(it.resFreq);
            if (mode == frequency) return Proposal::itself(by.f0Line.at(it.resFreq));
            break;
        case M::Q0:
            if (mode == measured) return Proposal::itself(it.resQ);
            if (mode == quality) return Proposal::itself(by.Q0Line.at(it.resQ));
            break;
        case M::f1:
            if (mode == measured) return Proposal::itself(it.apsResFreqOwn);
            if (mode == frequency) return Proposal::itself(by.f1Own.at(it.apsResFreqOwn));
            if (mode == otherFrequency) return Proposal::itself(by.f1Other.at(it.apsResFreqOther));
            break;
        case M::Q1:
            if (mode == measured) return Proposal::itself(it.apsResQOwn);
            if (mode == quality) return Proposal::itself(by.Q1Own.at(it.apsResQOwn));
            if (mode == otherQuality) return Proposal::itself(by.Q1Other.at(it.apsResQOther));
            if (mode == power)
                return Proposal::itself(std::pow(10.0f, by.power[0]) *
                                        std::pow(modal_.hertz[1], by.power[1]));
            break;
        case M::loopF0:
            // The looped value is stored, but the bare lens is judged: with 100 Hz measured and
            // 115 Hz looped, 100 is held against the band and 115 goes into modal_.
            if (mode == looped && fit.loopedHertz > 0) return Proposal{fit.loopedHertz, it.resFreq};
            if (mode == measured || mode == looped)
                return Proposal{by.loopF0Curve.at(it.resFreq), it.resFreq};
            break;
        case M::loopQ0:
            if (mode == looped && fit.loopedQuality > 0)
                return Proposal{fit.loopedQuality, it.resQ};
            if (mode == measured || mode == looped)
                return Proposal{by.loopQ0Curve.at(it.resQ), it.resQ};
            break;
        default:
            break;
        }
        return std::nullopt;
    };
    const OisBandLimits& limits = band_->limits;
    const bool isSecond = parameter == M::f1 || parameter == M::Q1;
    const bool isQuality = parameter == M::Q0 || parameter == M::Q1 || parameter == M::loopQ0;
    const Range range = isSecond    ? isQuality ? Range{limits.apsQMin, limits.apsQMax}
                                                : Range{limits.apsFreqMin, limits.apsFreqMax}
                           : isQuality ? Range{limits.qMin, limits.qMax}
                                    : Range{limits.freqMin, limits.freqMax};
    // f0, Q0, f1 and Q1 take consecutive bits, and the looped parameters share those of f0 and Q0.
    // Q1 shifts f0Rejected by 3; a mode without a proposal shifts it by 4 more, so by 7.
    const std::uint32_t rejected = f0Rejected << ((isSecond ? 2 : 0) + (isQuality ? 1 : 0));

    const std::optional<Proposal> proposal = propose();
    if (!proposal) return Refuse(rejected << 4);
    // A quality of exactly 0.5 is refused, as is a frequency of 0 or a NaN.
    if (!range.has(proposal->judged) || !(proposal->value > (isQuality ? swinging : 0)))
        return Refuse(rejected);
    (isQuality ? modal_.quality : modal_.hertz)[isSecond] = proposal->value;
    isFitted_ = true;
}
