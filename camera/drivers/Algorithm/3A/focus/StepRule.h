#pragma once
// The length of the next step, from the slope and curvature of the last three samples: long on the
// foot of the curve, short near its peak. Contrast and blur each have their own step. A search and
// peak tracking judge the curve in the same way, but trust that judgement from different steps on.

#include "camera/drivers/Algorithm/3A/focus/basics.h"

struct sMetaData;

namespace aaa::focus {

/// What a frame's metadata says of the lens and the camera, made safe to step with.
struct Optics {
    explicit Optics(const sMetaData& meta);

    /// A step of the speed table, in this lens's codes.
    s16 Scaled(u32 step) const { return limited_step(saturate<s64>(float(step) / scale)); }

    u16 lensPosition;
    u16 frameRate; ///< 8 fraction bits
    u16 lux;
    u8 channel;
    s16 fine, medium, coarse;
    s32 reference;
    float scale;
};

/// How a curve bends at its newest sample, relative to that sample. It is seen along the lens's
/// way: a curve that gets sharper rises, also on the way down.
struct Bend {
    double slope = 0, curvature = 0;

    /// Samples are oldest first; `before` and `last` are the distances between them.
    static Bend through(double y0, double y1, double y2, double before, double last);
};

class StepRule {
  public:
    /// A, B, and for blur the extent less the confidence. Blur has sharpness_L2 for A and
    /// sharpness_L1 for B.
    enum Series { A, B, EC, series_count };
    static constexpr u16 fallingSlopeLimit = 2;
    static constexpr s16 reference_step = 10;

    /// The limits, such that a sweep of the whole range fits a time budget; and the first step.
    void InitAdaptiveStepSizeParams(const Optics& optics, bool video, bool blur,
                                    bool referenceScan);
    /// The samples so far no longer lead up to the next.
    void Forget() { trail = {}; }

    // For a search; `index` counts its positions.
    void GetStepSizeFromFocusCurve(int index, u16 position, const Scores& scores);
    void GetStepSizeFromBlurMSharpnessCurve(int index, u16 position,
                                            const PerMeasure<double>& blur);

    // For a climb; `count` is the number of calls since it began.
    struct Climb {
        u32 count;
        u16 position;
        Direction direction;
        const Measurement &now, &previous, &peak;
    };
    void GetPeakTrackingStepSizeFromFocusCurve(const Climb& climb);
    void GetPeakTrackingStepSizeFromBlurMSharpnessCurve(const Climb& climb);

    s16 minStepSize = 20, resetStepSize = 40, maxStepSize = 60, stepSizeDelta = 5;
    s16 stepSize = 20, blurStepSize = 20;
    Direction scanDirection = up;
    u16 fallingSlopeCount = 0;
    bool stepShrinking = false, peakPassedTwice = false;
    u64 blurRefA = 25, blurRefB = 13; ///< only reported

    /// The last three samples, oldest first, and what follows from them.
    struct Trail {
        std::array<s16, 3> positions = {};
        s16 stepDist0 = 20, stepDist1 = 20;
        std::array<Bend, series_count> bend = {};

        std::array<std::array<u64, 3>, 2> contrast = {};
        u64 stepPrevB = 0, stepDiffB = 0, stepMaxB = 0;
        bool curvatureNotConcave = false, peakPassed = false;

        std::array<std::array<double, 3>, series_count> blur = {};
        PerMeasure<double> blurLast = {}, blurPrev = {};
        double blurMaxL1 = 0, blurDiffL1 = 0;
        /// The line that the extent less the confidence follows is zero where the scene is sharp.
        double blurECLineSlope = 0, blurECLineOffset = 0, blurECCrossPos = 0;
        bool blurCurvNotConcave = false, blurPeakPassed = false;
    } trail;

  private:
    struct Shape {
        bool bends = false;  ///< it no longer rises ever faster
        bool turned = false; ///< a slope has changed its sign, as at a peak
    };

    void AddPosition(u16 position);
    Shape AddContrast(u16 position, const Scores& scores);
    Shape AddBlur(u16 position, const PerMeasure<double>& blur);
    template <typename T, std::size_t count>
    Shape Fit(const std::array<std::array<T, 3>, count>& samples);
    void SetCrossing(double slope);
    void Adapt(s16& step, bool usable, Shape shape);
    void AdaptContrast(Shape shape);
    void AdaptBlur(Shape shape);
    void Steer(int distance, int longest);
};

} // namespace aaa::focus
