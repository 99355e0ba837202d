#pragma once
// What the sensors' records have in common, and how they differ in it.
//
// The vendor's maps of gain changes and his tuning of power and control aren't at hand. What stands
// for them is marked; whoever has the real values replaces it here.

#include "camera/records/focus_pixels/SensorDescr.h"

#include <algorithm>

namespace PDAF::tuning {

// --- gain changes --------------------------------------------------------------------------------

using Profile = std::int16_t[17];

/// Stand-in: every map repeats one row, or one column for the vertical pairs.
constexpr void fill(std::int16_t (&map)[17][17], bool vertical, const Profile& profile,
                    bool mirrored = false) {
    for (int y = 0; y < 17; ++y)
        for (int x = 0; x < 17; ++x) {
            const int at = vertical ? y : x;
            map[y][x] = profile[mirrored ? 16 - at : at];
        }
}

/// Stand-in: an even ramp between the extremes.
constexpr void ramp(std::int16_t (&map)[17][17], bool vertical, int from, int to) {
    Profile profile = {};
    for (int i = 0; i < 17; ++i)
        profile[i] = static_cast<std::int16_t>(from + (to - from) * i / 16);
    fill(map, vertical, profile);
}

/// The two pixels of a pair look through opposite halves of the lens.
constexpr void focus_models(SensorDescr& it, int pairs, std::int16_t lensRef, bool shifts = true) {
    constexpr Profile focus = {-3290, -3021, -2805, -2862, -2615, -2325, -1588, -789, -210,
                               458,   1142,  1777,  2072,  1650,  1657,  2603,  3597};
    for (int type = 0; type < 2 * pairs; ++type) {
        FocusModel& model = it.focusModel[type];
        const bool second = type % 2 != 0, vertical = type >= int{V0};
        model.lensRef = lensRef;
        fill(model.lensGain, vertical, focus, second);
        if (!shifts) continue;
        auto& map = vertical ? model.oisY : model.oisX;
        second ? ramp(map, vertical, -15490, -2543) : ramp(map, vertical, 2358, 14927);
    }
}

// --- the pixel engine ----------------------------------------------------------------------------

constexpr FocusTuning::Engine engine(float fusionRequireLevel) {
    return {
        .levels = {1, 2},
        .fusion = {.enabled = 1,
                   .requireCorrelation = 0,
                   .confidenceCurve = {{0, 0},
                                       {850, 0},
                                       {875, 0},
                                       {900, 0},
                                       {925, 0.25f},
                                       {950, 0.5f},
                                       {975, 1},
                                       {1000, 1}},
                   .ratioCurveAfe = {{1, -8},
                                     {2, -3.25f},
                                     {4, -2.75f},
                                     {8, -2.25f},
                                     {16, -1.75f},
                                     {32, -1.25f},
                                     {64, -1},
                                     {128, -1}},
                   .ratioCurveCorr = {{1, -8},
                                      {2, -4},
                                      {4, -2},
                                      {8, -1},
                                      {16, -0.5f},
                                      {32, -0.25f},
                                      {64, -0.125f},
                                      {128, -0.125f}}},
        .fusionConfidenceGain = {{0, 1},
                                 {0.125f, 1},
                                 {0.25f, 1},
                                 {0.5f, 1},
                                 {1, 1.5f},
                                 {1.66f, 2},
                                 {2.25f, 3},
                                 {3.33f, 3}},
        .fusionRatioGain = {{0, 0.3f},
                            {0.125f, 0.3f},
                            {0.25f, 0.3f},
                            {0.5f, 0.3f},
                            {1, 0.25f},
                            {1.66f, 0.2f},
                            {2.25f, 0.1f},
                            {3.33f, 0.1f}},
        .fusionRequireLevel = fusionRequireLevel,
        .corrChecks = 1,
        .corrSupported = 1,
        .neighbourhood = 3,
    };
}

// --- objects -------------------------------------------------------------------------------------

using ObjectSize = FocusTuning::ObjectSize;
enum Category { FACE, HUMAN, PET, SALIENCY };

constexpr void objects(FocusTuning& it, int minFaceArea) {
    for (auto& category : it.objectSize)
        for (ObjectSize& size : category)
            size = {.minArea = ObjectSize::never};
    it.objectSize[FACE][VIDEO] = {.minArea = minFaceArea, .withDefault = 1};
    it.objectSize[FACE][PHOTO] = {.minArea = minFaceArea};
}

/// Objects must also be large enough for their place.
constexpr void checked_objects(FocusTuning& it, int minFaceArea, int minPetArea,
                               const ObjectSize (&face)[2], const ObjectSize (&pet)[2]) {
    objects(it, minFaceArea);
    const auto set = [](ObjectSize& size, int area, bool with_default, const ObjectSize& curve,
                        bool photo) {
        size = curve;
        size.minArea = area;
        size.withDefault = with_default;
        size.sizeCheck = 1;
        size.visibleScale = photo ? 128 : 102;
        size.minInside = 204;
        size.slack = 25;
    };
    for (const bool photo : {false, true}) {
        set(it.objectSize[FACE][photo], minFaceArea, !photo, face[photo], photo);
        set(it.objectSize[PET][photo], minPetArea, true, pet[photo], photo);
    }
}

// --- power and control ---------------------------------------------------------------------------

/// Stand-in: the lens goes a long way at once, but ever less of a short one. A measure is some
/// positions off, and the lens would hunt for the last of them. Work isn't limited.
constexpr void control(FocusTuning& it) {
    for (auto* const pair : {&it.control, &it.userControl})
        for (FocusTuning::Control& control : *pair)
            for (int i = 0; i < 8; ++i)
                control.outputCurve[i] = {static_cast<float>(i),
                                          std::clamp((i - 1) / 6.0f, 0.0f, 1.0f)};
}

} // namespace PDAF::tuning
