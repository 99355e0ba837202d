/*
 * Works out from one frame's conditions how far a measure may stray, and for how many frames,
 * before it counts as changed. Both entry points lay down the common values first, then the zoom
 * and gain factors, and last overwrite what the intent, light and phase detection call for, so
 * that order must stay. Video looks its numbers up by muting and case; photos have one fixed row
 * for blur and none for contrast.
 */
#include "camera/filters/Algorithm/3A/focus/hint/HintTuning.h"

namespace af {

namespace {

constexpr u16 bright_lux = 16;
constexpr u32 least_frames = 5, usual_mute = 15;

// Indexes the rows of both video tables, so the order here and there must agree; `cases` is only
// their number.
enum Case : std::size_t { unaided, dim, bright, cases };

/// Without phase detection, contrast alone has to notice a change.
Case case_of(const HintConditions& it) {
    if (it.frameRate >= 240 * 256 || !it.focusPixels) return unaided;
    return it.lux < bright_lux ? dim : bright;
}

/// `dark` up to 4 lux, `light` from 16 on, and a line between them.
float by_lux(u16 lux, float dark, float light) {
    if (lux <= 4) return dark;
    // The line meets `dark` at 5 lux and `light` at 15. From 325 to 450, 10 lux gives 450 - 12.5 *
    // 5 = 387.5.
    return lux >= bright_lux ? light : light + (light - dark) / 10 * float(lux - 15);
}

/// Takes a time in 240ths of a second.
u32 frames_in(u32 time, const HintConditions& it) { return it.frameRate * time / (240 * 256); }

struct ContrastRow {
    float width; ///< 0: by the light
    float floor;
    float fraction, darkFraction; ///< the second below 6 lux
    float tolerance;
    u32 time, mutedFrameLimit;
};
// clang-format off
constexpr ContrastRow video_by_contrast[2][cases] = {
    {{240, 85, 0.5f,   0.5f,   10,   0,   0},
     {0,   95, 0.55f,  0.45f,  1.5f, 56,  0},
     {450, 85, 0.666f, 0.666f, 7,    120, usual_mute}},
    // Muted.
    {{300, 85, 0.666f, 0.666f, 7,    30,  usual_mute},
     {0,   90, 0.4f,   0.35f,  2.5f, 72,  usual_mute},
     {450, 85, 0.666f, 0.666f, 7,    120, usual_mute}},
};

struct BlurRow {
    struct Widths {
        float extent, sharpness, floor; ///< in dim light the first two are factors
    } tele, others;
    float tolerance;
    u32 time;
};
// The dim factors times 3, the scale at 15 lux, give the bright widths (3.33 * 3 = 9.99, 4.5 * 3 =
// 13.5), so these don't jump between the cases.
constexpr BlurRow video_by_blur[2][cases] = {
    {{{3, 10,    0.5f},  {2, 9,     0.7f},  11,   0},
     {{1, 3.33f, 0.6f},  {1, 4.5f,  0.8f},  2.5f, 56},
     {{3, 9.99f, 0.5f},  {3, 13.5f, 0.7f},  11,   120}},
    // Muted.
    {{{3, 10,    0.5f},  {2, 9,     0.7f},  11,   0},
     {{1, 3.33f, 0.55f}, {1, 4.5f,  0.75f}, 4,    72},
     {{3, 9.99f, 0.5f},  {3, 13.5f, 0.7f},  11,   120}},
};
constexpr BlurRow photo_by_blur = {{3, 10, 0.5f}, {2, 9, 0.7f}, 20, 0};
// clang-format on

} // namespace

// The tuning is reused from frame to frame; without this, values that just one case overrides
// would linger in the next.
void HintTuning::SetCommon() {
    aeStableFrames = 1;
    settleFrames = 7;
    outOfBandFrames = least_frames;
    sizeSimilarity = 80;
    targetBandFactor = 2;
    targetFramesMultiplier = 2;
    limits = {300, 300, 85};
    weightFraction = 0.666f;
    tolerance = 7;
    motionThreshold = 0.02f;
    scanAngleLimit = 0.088f;
}

/// Zoom magnifies shake, and gain noise.
void HintTuning::SetBandFactors(const HintConditions& it) {
    const bool tele = it.tele && it.paired;
    const float zoom = it.zoom >= 0 && it.zoom < 11 ? it.zoom : 1;
    // Either line runs from 1 at `from` to 1.1 at twice that, so the factor has no jump: 0.9 +
    // 0.02 * 5 = 1.
    const float slope = tele ? 0.04000001f : 0.020000005f, from = tele ? 2.5f : 5;
    scoreFactor = zoom > 2 * from ? 1.1f : zoom >= from ? 0.9f + slope * zoom : 1;
    // Must come before gain enters `scoreFactor`, or brightness would be widened by both gain
    // terms.
    lumaFactor = scoreFactor * (it.video ? 7 : 5);
    const auto gain = float(u16(it.gain / 256));
    if (!it.video || gain < 64) return;
    // Both gain lines start at 1 for a gain of 64 and meet their caps, 1.2 and 1.6, at 120.
    lumaFactor *= gain > 120 ? 1.2f : 0.0035714295f * gain + 0.77142847f;
    scoreFactor *= gain > 120 ? 1.6f : 0.010714286f * gain + 0.31428576f;
}

void HintTuning::UpdateFocusHintTuningV1(const HintConditions& it) {
    SetCommon();
    SetBandFactors(it);
    if (!it.video) {
        mutedFrameLimit = it.muted ? usual_mute : 1;
        if (!it.takesOver) return;
        sizeSimilarity = 98;
        targetBandFactor = 0.95f;
        targetFramesMultiplier = 1;
        return;
    }
    sizeSimilarity = 98;
    targetBandFactor = it.lowLightProfile || it.lux < 3 ? 1 : 1.75;

    const Case which = case_of(it);
    const ContrastRow& row = video_by_contrast[it.muted][which];
    const float dark = it.lowLightProfile ? 650 : it.lux <= 2 ? 250 : 325;
    const float width = which == dim ? by_lux(it.lux, dark, 450) : row.width;
    limits = {width, width, row.floor};
    weightFraction = which == dim && it.lowLightProfile ? 0.66f
                     : it.lux < 6                       ? row.darkFraction
                                                        : row.fraction;
    tolerance = row.tolerance;
    // Rounds down: at 30 frames a second a time of 56 gives 7 frames. The unaided case waits five
    // at least, even where its time is 0.
    outOfBandFrames = std::max(frames_in(row.time, it), which == unaided ? least_frames : 0);
    mutedFrameLimit = row.mutedFrameLimit;
    if (which != unaided || it.muted) return;
    aeStableFrames = 0;
    settleFrames = 5;
    motionThreshold = 0.007f;
    scanAngleLimit = 0.066f;
}

void HintTuning::UpdateFocusHintTuningV3(const HintConditions& it) {
    SetCommon();
    SetBandFactors(it); // where blur isn't known, the scores decide
    // Photos count as unaided, which keeps their scale at 1 and the common five frames.
    const Case which = it.video ? case_of(it) : unaided;
    const BlurRow& row = it.video ? video_by_blur[it.muted][which] : photo_by_blur;
    const BlurRow::Widths& widths = it.tele ? row.tele : row.others;
    const float scale = which == dim ? by_lux(it.lux, it.lowLightProfile ? 3.25f : 4, 3) : 1;
    extentLimit = widths.extent * scale;
    metricLimits = {widths.sharpness * scale, widths.sharpness * scale, widths.floor};
    metricTolerance = row.tolerance;
    if (which != unaided) outOfBandFrames = frames_in(row.time, it);
    mutedFrameLimit = it.muted ? usual_mute : 0;
}

} // namespace af
