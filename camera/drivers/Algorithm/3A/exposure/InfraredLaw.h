#pragma once
// How the infrared camera's exposure follows a face, and when its frames are lit. Times are in µs;
// a gained exposure is a time times its gain.

#include "camera/drivers/Algorithm/3A/exposure/basics.h"

namespace aaa::exposure {

inline constexpr u32 strobe_dark = STROBE_TYPE_NONE, strobe_flood = STROBE_TYPE_FLOOD,
                     strobe_doublet = 6;
constexpr bool is_metered(u32 strobe) { return strobe == strobe_dark || strobe == strobe_flood; }

/// The infrared core's values of aeMode. In all others the light comes on by need.
enum InfraredMode : u32 {
    ir_mode_unlit = 2,
    ir_mode_lit = 3,
    ir_mode_prepare = 4, ///< keeps the exposure, and finds that of the next bracket
    ir_mode_follow = 5,  ///< is lit as the frame was
    ir_mode_doublet = 6,
    ir_mode_tagged_doublet = 7,
    ir_mode_lit_gain_only = 8,
};
/// In each frame, whether the scene needs it or not.
constexpr bool is_lit_mode(u32 mode) {
    return mode == ir_mode_lit || (mode >= ir_mode_doublet && mode <= ir_mode_lit_gain_only);
}
constexpr bool is_lit_by_need(u32 mode) {
    return mode < ir_mode_unlit || mode > ir_mode_lit_gain_only;
}

struct InfraredExposure {
    u32 time;
    u16 gain = unity;
};

/// The state of the law.
struct irAEMetaData {
    static constexpr u16 full_light = 255;

    struct Limits {
        u32 shortest, longest;
        u32 longestLit; ///< by the projector
        u32 maxGain;
    };
    void calculateNextSettings(u32 mode, u32 pattern, const Limits& limits);

    // --- the last frame that was metered ---
    u32 irFrameRate = 0; ///< 8 fraction bits
    u32 irPrevExposureUs = 0;
    float irGainedExposure = 0;
    u32 irBrightness = 0;
    s32 irFaceBrightness = -1; ///< without a face
    u32 irMetered = 0;         ///< the face's, or else the frame's
    u32 irTarget = 48;
    s32 histP90Bin = -1; ///< without a histogram

    // --- what the law has chosen ---
    InfraredExposure next = {};
    u16 illumLevel = 0;
    bool litByNeed = false; ///< and not by the mode. A bracket's preparation leaves it
    std::optional<InfraredExposure> second; ///< for the next bracket
    bool irDoubletPending = false, irDoubletTagged = false;
    /// Under the light when it last went out, and 0 once a frame has been bright enough without.
    float wantedAtEnd = 0;
    static constexpr u32 longestKeptOn = 300;
    u32 keptOn = 0; ///< frames since then that looked bright enough under the light
};

/// The first bin at which nine tenths of the samples are reached; -1 without a histogram.
s32 ninetieth_percentile(std::span<const u32> histogram);

} // namespace aaa::exposure
