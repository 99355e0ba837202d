// The stabiliser measured on the finished device: how the focus's sensors see it, and its stops.

#include "camera/common/services/CLensService.h"
#include "camera/devices/COisDevice.h"
#include "camera/drivers/LensCtrlDrv/CLensCtrlDrv.h"
#include "camera/drivers/LensCtrlDrv/LensBench.h"
#include "camera/drivers/LensCtrlDrv/quadratic_surface.h"
#include "camera/records/lens/focus_calibration.h"
#include "camera/records/lens/stabiliser_calibration.h"
#include "pellum/make.h"
#include "pellum/port/port.h"

#include "arch/saturate.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <iterator>
#include <memory>
#include <new>

namespace {

constexpr eLCOpticalImageStabilizationBoostMode boosted{1};

/// The middle, and eight places around it.
constexpr sLCOISPosition grid[] = {{0, 0},           {21760, 0},      {15360, 15360},
                                   {0, 21760},       {-15360, 15360}, {-21760, 0},
                                   {-15360, -15360}, {0, -21760},     {15360, -15360}};
// With 8 fraction bits 21760 is 85 µm and 15360 is 60 µm; a diagonal of 60 by 60 is 84.9 µm long,
// so the eight places lie nearly on a circle. Their order matters: HasMoved takes 1 and 5 for the
// ends along x, and 3 and 7 for those along y.
constexpr std::size_t grid_size = std::size(grid);

/// With the focus at one height.
struct GridPass {
    // Indexed like the grid, in both passes, whichever way the pass goes through it.
    lens::SurfacePoint points[grid_size]; ///< µm, and what the focus's sensors say of that
    FrameTally heights;                   ///< µm, as far as the stabiliser is compensated

    /// Through the noise about a single place, a surface could pass anyhow.
    bool HasMoved() const {
        // The ends are commanded 170 µm apart; 20 µm of measured way is enough.
        constexpr double least = 20;
        return std::abs(points[1].x - points[5].x) > least &&
               std::abs(points[3].y - points[7].y) > least;
    }
};

/// Those of the surface without its constant.
constexpr std::size_t coefficients = 5;

} // namespace

// Visits the grid at two heights of the focus, lays a surface through each pass and carries the
// coefficients along a line to the two dual heights. Without a stabiliser it answers 0 and leaves
// the record empty; a shaken device or a stabiliser that hasn't moved gives up the measurement.
std::uint32_t CLensCtrlDrv::APSGAldrinCal(LensBench& bench, sLCApsGldIntrCalibration& it) {
    constexpr int ramp = 64, samples = 16, settling = 40, cross_limit = 10'001;
    constexpr float spread_limit = 10 * 256;
    if (pOis == nullptr) return 0;
    const auto factory = pellum::try_make<sApsCalData>();
    const std::unique_ptr<GridPass[]> passes(new (std::nothrow) GridPass[2]);
    if (factory == nullptr || passes == nullptr) return foundNothing;
    pAF->APSCalibrationDataGet(factory.get());

    bench.Start();
    pAF->ARCModeSet(3);
    OisBoostModeSet(boosted);
    bench.MoveStabiliser({0, 0});
    pellum::port::sleep(10);
    LensBench::Reading reading = bench.Read();
    // Taken with the stabiliser in the middle. Both calls of raise reckon their codes from this
    // height.
    const int start = bench.HeightOf(reading);

    const auto raise = [&](double height) {
        std::int16_t code = 0;
        pAF->APSPositionToDAC(arch::saturate<int>(height), start, &code);
        bench.DriveFocus(code);
        pellum::port::sleep(settling);
    };
    // Outlives each visit, so that a ramp begins where the one before ended, also from the first
    // pass to the second.
    sLCOISPosition at = {};
    const auto visit = [&](GridPass& pass, std::size_t place) {
        // From the middle to the first place it is 21760 / 64 = 340 for each millisecond. The ways
        // between neighbours in this grid divide by 64 without a remainder; with other places the
        // last command would fall a little short of the goal.
        const sLCOISPosition step = {(grid[place].x - at.x) / ramp, (grid[place].y - at.y) / ramp};
        for (int i = 0; i < ramp; ++i) {
            at = {at.x + step.x, at.y + step.y};
            bench.MoveStabiliser(at);
            pellum::port::sleep(1);
        }
        at = grid[place];
        lens::SurfacePoint sum = {};
        double height = 0;
        for (int i = 0; i < samples; ++i) {
            // Kept outside the lambda, because the check of the sensors at the end uses the last
            // reading.
            reading = bench.ReadAfterMillisecond();
            height += bench.HeightOf(reading);
            int seen = 0;
            // The answer is dropped: the call is there for the state that APSDeltaGetTempCorrZ
            // reads next, with the stabiliser taken as centred. The compensated height has to be
            // summed before it, and nothing may come between the two calls.
            bench.HeightOf(reading, {0, 0});
            pAF->APSDeltaGetTempCorrZ(&seen);
            sum.x += reading.withoutFudge.x;
            sum.y += reading.withoutFudge.y;
            sum.value += seen;
        }
        // Makes a mean of 16 sums and takes off the 8 fraction bits at once.
        constexpr double scale = samples * 256;
        pass.points[place] = {sum.x / scale, sum.y / scale, sum.value / scale};
        pass.heights.Add(static_cast<float>(height / scale));
        // Asked at places 0, 3 and 6 only; elsewhere the left side is false and WasShaken isn't
        // called.
        return place % 3 == 0 && bench.WasShaken();
    };
    // 5 % above the one dual height and, for the second pass, 5 % below the other, so the surfaces
    // are measured near the heights they are wanted for.
    raise(1.05 * pAF->apsControl.dualHeightN);
    for (std::size_t place = 0; place < grid_size; ++place)
        if (visit(passes[0], place)) return LC_CAL_MOTION;
    raise(0.95 * pAF->apsControl.dualHeightM);
    // Backwards, since the stabiliser still stands at the last place of the first pass.
    for (std::size_t place = grid_size; place-- > 0;)
        if (visit(passes[1], place)) return LC_CAL_MOTION;

    if (!passes[0].HasMoved() || !passes[1].HasMoved()) return foundNothing;

    // Between the two heights, and beyond them, the surface changes along a straight line.
    const double low = pAF->apsControl.dualHeightN / 256.0;
    const double high = pAF->apsControl.dualHeightM / 256.0;
    const auto height_of = [&](double counts) {
        const float(&c)[6] = factory->APS_Delta_C;
        return c[0] + c[1] * counts + c[2] * counts * counts;
    };
    const lens::Surface first = lens::surface_through(passes[0].points).value_or(lens::Surface{});
    const lens::Surface second = lens::surface_through(passes[1].points).value_or(lens::Surface{});
    // The surface's constant is what the sensors say at the middle. The factory's polynomial turns
    // it into the height the pass really had, which needn't be the one commanded.
    const double h1 = height_of(first[0]), h2 = height_of(second[0]);
    // Places on a scale on which low is 0 and high is 1.
    const double r1 = (h1 - low) / (high - low), r2 = (h2 - low) / (high - low);
    // Equal heights make r1 - r2 zero, and the quotients NaN or infinite; 0 is stored then.
    const auto finite = [](double value) {
        return std::isfinite(value) ? static_cast<float>(value) : 0.0f;
    };
    for (std::size_t i = 0; i < coefficients; ++i) {
        const double w1 = first[i + 1], w2 = second[i + 1];
        // The line through (r1, w1) and (r2, w2), taken at 0 and then at 1. With 0.1, 0.9 and the
        // coefficients 2 and 10 it gives (1 - 1.8) / -0.8 = 1 and (0.2 - 9) / -0.8 = 11.
        it.interCoefN[i] = finite((r1 * w2 - r2 * w1) / (r1 - r2));
        it.interCoefM[i] = finite(((1 - r2) * w1 - (1 - r1) * w2) / (r1 - r2));
    }
    it.heightPass1Q8 = finite(256 * h1);
    it.heightPass2Q8 = finite(256 * h2);
    it.spreadPass1Q8 = 256 * passes[0].heights.Deviation();
    it.spreadPass2Q8 = 256 * passes[1].heights.Deviation();
    // The compensated height should hardly change over the grid. More than 10 µm of deviation
    // flags the second pass with A and the first with B.
    if (it.spreadPass2Q8 > spread_limit) it.flags |= LC_CAL_SHIFT_A;
    if (it.spreadPass1Q8 > spread_limit) it.flags |= LC_CAL_SHIFT_B;
    if (std::abs(bench.CrossOf(reading)) > cross_limit) it.flags |= LC_CAL_SENSORS;
    return 0;
}

// --- stops ---------------------------------------------------------------------------------------

std::uint32_t CLensCtrlDrv::GaldrinEndStopCal(LensBench& bench, sLCGldEndStopCalibration& it) {
    constexpr int stride = 5 << 8, farthest = 400 << 8, hold = 150, strongest = 1020;
    constexpr int shift_limit = 100 << 8;
    if (pOis == nullptr) return 0;
    const auto factory = pellum::try_make<sOisCalData>();
    if (factory == nullptr) return foundNothing;

    bench.Start();
    pOis->OisCalibrationDataGet(factory.get());
    OisBoostModeSet(boosted);

    /// Steps on until the coils can't do more, and answers the last command.
    const auto walk = [&](bool alongY, int from, int step, int end) {
        // The end itself is never commanded: from 0 with strides of 5 µm the walk stops at 395 µm
        // at the latest. The first command is sent before any check.
        for (int at = from;; at += step) {
            bench.MoveStabiliser(alongY ? sLCOISPosition{0, at} : sLCOISPosition{at, 0});
            bench.ReadAfterMillisecond();
            std::int16_t x = 0, y = 0;
            pOis->OisGetRawActuatorValue(&x, &y);
            const bool isSaturated = std::abs(x) > strongest || std::abs(y) > strongest;
            if (isSaturated || (step > 0 ? at + step >= end : at + step <= end)) return at;
        }
    };
    // Both lists are indexed by the stop's number, so their order has to be that of the
    // enumerators and of the factory's hardStop.
    std::int32_t* const stops[] = {&it.endStopPX, &it.endStopNX, &it.endStopPY, &it.endStopNY};
    std::int32_t* const shifts[] = {&it.endStopShiftPX, &it.endStopShiftNX, &it.endStopShiftPY,
                                    &it.endStopShiftNY};
    int last = 0;
    for (unsigned stop = OIS_STOP_PX; stop < OIS_STOPS; ++stop) {
        const bool alongY = stop >= OIS_STOP_PY;
        const bool isUpper = stop == OIS_STOP_PX || stop == OIS_STOP_PY;
        // A lower stop is sought from two strides below where the walk to the upper one ended,
        // which needs each upper stop to come just before its lower one.
        last = isUpper ? walk(alongY, 0, stride, farthest)
                       : walk(alongY, last - 2 * stride, -stride, -farthest);
        sLCOISPosition place = {};
        // Presses on for 150 readings and keeps the last; there is no mean.
        for (int i = 0; i < hold; ++i)
            place = bench.ReadAfterMillisecond().place;
        *stops[stop] = alongY ? place.y : place.x;
        if (bench.WasShaken()) return LC_CAL_MOTION;
        // Factory less measured: the shift is positive when the stop now lies lower than it did.
        const std::int64_t shift = std::int64_t{factory->hardStop[stop]} - *stops[stop];
        *shifts[stop] = arch::saturate<std::int32_t>(static_cast<double>(shift));
        if (std::abs(shift) > shift_limit) it.flags |= LC_CAL_SHIFT_B;
    }
    // Goes back in strides instead of one jump. With the end at one stride the walk stops at 0,
    // unless the coils saturate before.
    if (last < 0) walk(true, last + stride, stride, stride);
    return 0;
}
