/*
 * Holds the constant table of what an axis's controller can be loaded with, and finds a set by its
 * slot. Three builders cover the kinds of set: open ones without a loop in the chip, looped ones
 * with it, and gelled ones that add observer and feed-forward. They differ in bands, notch and
 * loop gain, and the rest is shared by kind.
 */
#include "camera/drivers/OIS/parameter_sets.h"

#include "camera/drivers/OIS/controller_tables.h"

namespace {

using Bands = std::span<const OisBand>;

constexpr sGaldrinNotchModalParams usual_notch = {230, 150, 0.7f};

// The notch's values are stored either way; hasNotch alone tells whether they count.
constexpr OisParameterSet open(const char* label, Bands bands, bool hasNotch) {
    // Zeroed modes are Follow::nothing, so a parameter follows a measurement only where it is
    // named below.
    OisMapping mapping = {};
    mapping.modes[OisMapping::f0] = mapping.modes[OisMapping::Q0] = Follow::measured;
    mapping.modes[OisMapping::Q1] = Follow::quality;
    return {label, bands, hasNotch, usual_notch, mapping, {}, {}, {}};
}

constexpr sInnerLoopParams loop(float gain) {
    return {1, gain, -0.5095f, {{0, {1, 0, 0, 0}}, {0, {1, 0, 0, 0}}}};
}

constexpr OisParameterSet looped(const char* label, Bands bands, float gain) {
    OisMapping mapping = {};
    mapping.modes[OisMapping::f0] = Follow::frequency;
    // Offset 0 and gain 1.05: a lens of 100 Hz gives 105 Hz.
    mapping.f0Line = {0, 1.05f};
    return {label, bands, false, {}, mapping, loop(gain), {}, {}};
}

/// For modules with gel, whose lens also follows its target by feed-forward.
constexpr OisParameterSet gelled(const char* label, Bands bands, float gain) {
    OisMapping mapping = {};
    mapping.modes[OisMapping::loopF0] = Follow::measured;
    // As a parabola, 60 gives 5.3331 + 48.522 + 11.16 = 65.015.
    mapping.loopF0Curve = {{5.3331f, 0.8087f, 0.0031f}};
    // gels = {true} leaves the second term unknown, so gel_terms answers 1 at most, even for a
    // module with two. Both smoothings pass a constant target unchanged: the first has 0.228593 as
    // the sum of its numerator and of its denominator. The temperature polynomials begin with 0
    // because Rebase puts the module's own offset there.
    return {.label = label,
            .bands = bands,
            .hasNotch = false,
            .notch = {},
            .mapping = mapping,
            .innerLoop = loop(gain),
            .observer = {.enable = true, .gain = 1, .cutOff = 35, .delay = 1, .gels = {true}},
            .feedForward = {
                .enable = true,
                .limitsSlew = true,
                .innerLoop = true,
                .followsTemperature = true,
                .gels = {true},
                .gain = 0.95f,
                .slew = 15,
                .delay = 2,
                .smoothing = {{{0.057148f, 0.114297f, 0.057148f}, {1, -1.043771f, 0.272364f}},
                              {{0.102593f, 0.205185f, 0.102593f}, {1, -0.718797f, 0.129167f}}},
                .temperature = {.omega = {0, -1.008382f, 0.008783f},
                                .zeta = {0, -0.001467f, 8e-6f},
                                .gelGain = {{0, -0.001156f, 1e-6f}},
                                .gelPole = {{0, 0.000115f}},
                                .omegaAt = 411.227203f,
                                .zetaAt = 0.151073f,
                                .gelGainAt = {0.066987f},
                                .gelPoleAt = {0.973676f},
                                .reference = 30},
                .threshold = 1}};
}

// A null label and an empty span of bands mark a slot without a controller.
constexpr OisParameterSet none = {};

// The position is the slot, so empty ones must stay: removing a row would shift all later sets and
// still compile, with an empty one at the end.
constexpr OisParameterSet sets[oisParameterSets] = {
    open("GLD_BROVANE_ALPS_C4_X", ois::slot0, false),
    open("GLD_BROVANE_ALPS_C4_Y", ois::slot1, false),
    open("GLD_BROVANE_MTM_C4_X", ois::slot2, true),
    open("GLD_BROVANE_MTM_C4_Y", ois::slot3, true),
    none,
    none,
    none,
    none,
    none,
    none,
    open("GLD_FOSTREL_MTM_C4p2_X", ois::slot10, false),
    open("GLD_FOSTREL_MTM_C4p2_Y", ois::slot11, false),
    none,
    none,
    open("GLD_CHELISS_ALPS_C3_X", ois::slot14, true),
    open("GLD_CHELISS_ALPS_C3_Y", ois::slot15, true),
    none,
    none,
    open("GLD_CHELISS_MTM_C4p2_X", ois::slot18, true),
    open("GLD_CHELISS_MTM_C4p2_Y", ois::slot19, true),
    open("GLD_FOSTREL_ALPS_C3p1_X", ois::slot20, true),
    open("GLD_FOSTREL_ALPS_C3p1_Y", ois::slot21, true),
    looped("GLD_GUNDAR_MTM_C5p1_XY_INNERLOOP", ois::slot22, 3.77f),
    looped("GLD_CHELISS_MTM_C4p1_XY_INNERLOOP", ois::slot23, 4.5f),
    gelled("GLD_HESKET_C4_XY_INNERLOOP", ois::slot24, 3.774f),
    gelled("GLD_LINMOR_C4_XY_INNERLOOP", ois::slot25, 4.5f),
    gelled("GLD_HESKET_C3p1_XY_INNERLOOP", ois::slot26, 3.774f),
    gelled("GLD_LINMOR_C3p1_XY_INNERLOOP", ois::slot27, 4.5f),
};

} // namespace

// slot must be below oisParameterSets. The table lives as long as the program, so callers may keep
// the address, as TargetFeedForward does.
const OisParameterSet& ois_parameter_set(unsigned slot) { return sets[slot]; }
