#pragma once
// Which lens a controller is designed for.

#include "camera/drivers/OIS/axis_records.h"
#include "camera/drivers/OIS/parameter_sets.h"

namespace ois {

struct LensResonance {
    float hertz, quality;
};

inline bool uses_gel_resonance(const sNVMUpdateParams& module) {
    return (module.useViscoResFreq & 0xFF) != 0 && module.viscoResFreqHz > 0 &&
           module.viscoResFreqQ > 0;
}

/// The module's, where it can be true; else what its kind of module usually has.
inline LensResonance resonance(const sNVMUpdateParams& module, const OisBand& band) {
    const auto [low, high, qLow, qHigh, _1, _2, _3, _4] = band.limits;
    const bool frequencyFits = module.resFreq >= low && module.resFreq <= high;
    const bool qualityFits = module.resQ > 0 && module.resQ >= qLow && module.resQ <= qHigh;
    return {frequencyFits ? module.resFreq : band.observer.hertz[0],
            qualityFits ? module.resQ : band.observer.quality[0]};
}

/// How many of the gel's terms a filter takes: those that it knows, as far as they were measured.
inline unsigned gel_terms(const bool (&known)[2], const sNVMUpdateParams& module) {
    if (!known[0] || module.viscoOrder == 0) return 0;
    return known[1] && module.viscoOrder > 1 ? 2 : 1;
}

} // namespace ois
