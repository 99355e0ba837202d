#include "camera/drivers/Algorithm/3A/exposure/InfraredLaw.h"

namespace aaa::exposure {

void irAEMetaData::calculateNextSettings(u32 mode, u32 pattern, const Limits& limits) {
    // Both have 8 fraction bits.
    const float held = irGainedExposure * unity;
    const float wanted = held * float(irTarget) / float(std::max(irMetered, 1u));
    // Gain carries what the longest time can't.
    const auto split = [&](float gained, u32 longest) -> InfraredExposure {
        const u64 exposure = saturate<u64>(gained);
        if (exposure >> 8 < longest) return {std::max(u32(exposure >> 8), limits.shortest)};
        return {longest, limit16(std::min<u64>(quotient(exposure, longest), limits.maxGain))};
    };
    const auto choose = [&](float gained, u32 longest, bool light) {
        next = split(gained, longest);
        illumLevel = light ? full_light : 0;
    };
    const bool lit = pattern == strobe_flood;

    switch (mode) {
    case ir_mode_unlit:
        lit ? choose(held, limits.longestLit, false) : choose(wanted, limits.longest, false);
        break;
    case ir_mode_lit:
    case ir_mode_doublet:
    case ir_mode_tagged_doublet:
    case ir_mode_lit_gain_only:
        choose(lit ? wanted : held, limits.longestLit, true);
        if (lit) break;
        irDoubletTagged = mode == ir_mode_tagged_doublet;
        irDoubletPending = mode == ir_mode_doublet || irDoubletTagged;
        break;
    case ir_mode_prepare:
        if (lit) second = split(wanted, limits.longestLit);
        choose(held, limits.longestLit, false);
        break;
    case ir_mode_follow:
        choose(wanted, limits.longestLit, lit);
        break;
    default: {
        const float least = float(u64{limits.shortest} << 8);
        // By its light alone a near subject looks bright enough without. Where it has gone out in
        // vain, it goes again when there is twice as much, or after a while: daylight that has come
        // since may be no brighter.
        const bool inVain = litByNeed && wantedAtEnd != 0 && keptOn < longestKeptOn;
        if (lit && wanted < (inVain ? wantedAtEnd / 2 : least)) {
            wantedAtEnd = wanted;
            keptOn = 0;
            choose(held, limits.longest, false);
        } else if (!lit && wanted >= float(u64{limits.maxGain} * limits.longest)) {
            next = {limits.longestLit, u16(std::min(unity, limits.maxGain))};
            illumLevel = full_light;
        } else {
            if (!lit && wanted <= 2 * held) wantedAtEnd = 0;
            // The subject has gone away.
            if (lit && wanted >= least) wantedAtEnd = wantedAtEnd != 0 ? least : 0;
            keptOn += lit && wanted < least;
            choose(wanted, lit ? limits.longestLit : limits.longest, lit);
        }
    }
    }
    if (mode == ir_mode_prepare) return;
    litByNeed = is_lit_by_need(mode) && illumLevel != 0;
    second.reset();
}

s32 ninetieth_percentile(std::span<const u32> histogram) {
    u64 total = 0, sum = 0;
    for (const u32 count : histogram)
        total += count;
    for (std::size_t bin = 0; bin < histogram.size(); ++bin)
        if ((sum += histogram[bin]) >= total * 9 / 10) return s32(bin);
    return -1;
}

} // namespace aaa::exposure
