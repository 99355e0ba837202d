/*
 * Turns a module's calibration into the range of codes the focus coil may get, and converts
 * between codes and the 256 positions laid over that range. Limit takes the host's ends, Calibrate
 * derives the narrower infinity and macro from them, and Follow slides the limits that Hold
 * enforces between the two pairs. They have to run in that order, since Calibrate starts from min
 * and max and leaves the gravity limits as they were.
 */
#include "camera/drivers/FOCUS/position/code_window.h"

#include "arch/saturate.h"
#include "camera/drivers/FOCUS/position/curve.h"

#include <algorithm>

namespace focus {

namespace {

constexpr int positions = 256;
constexpr float zero_code = 1024;
constexpr float least_macro_room = 15, short_travel_cut = 85; // µm
constexpr float below_linear_range = 25;                      // µm
constexpr std::int32_t usual_linear_bottom = 20 << 8;

/// Where the factory's record ends the travel, if it does.
int end_of_travel(const sApsCalData& data, float codesAMicrometre, bool byStop) {
    // At 0.366 µm a code, the 10 µm kept below a stop are about 27 codes. A result of 0 tells
    // Calibrate that the record has no end, and the host's limit stays.
    constexpr int below_stop = 10, below_last_step = 60; // µm; codes
    if (byStop && data.topEndStopZDAC != 0)
        return data.topEndStopZDAC -
               arch::saturate<std::uint16_t>(codesAMicrometre * below_stop + 0.5f);
    if (byStop || data.vcmEndStepValid == 0) return 0;
    return data.vcmEndStepDAC - (data.vcmEndStepFlag != 0 ? 0 : below_last_step);
}

float middle(float from, float to, float gravity) {
    return (from + to) / 2 + gravity * (to - from) / 2;
}

} // namespace

void CodeWindow::Limit(std::uint16_t low, std::uint16_t high) {
    min = gravityInfinity = low;
    max = highest_ = gravityMacro = high;
}

void CodeWindow::Calibrate(const PositionChip& chip, const Module& module,
                           const sApsCalData& data) {
    const float codes = chip.CodesFor(data.CameraBuild), distance = data.macroLimitDistance;
    const float step = data.vcmSensitivity / codes; // µm a code
    infinity = min;
    macro = max;
    if (!calibrated || distance == 0) return;
    // An earlier record may have lowered max, so the host's own limit is taken again before this
    // one is applied.
    macro = max = highest_;
    if (chip.endsBelowStop)
        if (const int end = end_of_travel(data, step > 0 ? 1 / step : 0, macroLimiting); end > 0)
            macro = max = static_cast<std::uint16_t>(limit<int>(end, min, highest_));

    // Without the coil's sensitivity nobody knows where the macro peak is needed.
    if (step > 0) {
        const std::int32_t measured = chip.cutsBothEnds ? data.aps_EFL : data.EFL;
        const float focal =
            measured != 0 ? static_cast<float>(measured) / 65536 : module.macroFocalLength;
        // A lens of 4 mm that focuses at 100 mm moves 1000 * (400 / 96 - 4) = 167 µm away from its
        // place for infinity.
        const float travel =
            distance > focal ? 1000 * (distance * focal / (distance - focal) - focal) : 0;
        // Codes between the two peaks that this travel doesn't use: with peaks at 900 and 1900 and
        // 455 codes of travel, 545 are left. A negative rest can put macro above max, which Follow
        // catches.
        float cut = data.mcupPeak - travel / step - data.infdPeak;
        if (macroLimiting && module.shortTravel && step * (max - data.mcupPeak) < least_macro_room)
            cut = short_travel_cut / step;
        const float spare = std::trunc(cut / chip.codesAStep + 0.5f);
        macro = arch::saturate<std::uint16_t>(max - spare);
        if (chip.cutsBothEnds) infinity = arch::saturate<std::uint16_t>(min + spare);
    }
    if (chip.cutsBothEnds) return;
    const std::int32_t bottom =
        data.linear_zLaser_BottomLin != 0 ? data.linear_zLaser_BottomLin : usual_linear_bottom;
    const Cubic current = Cubic::of(data.aps_vcm_c_mAum);
    // With a bottom of 20 µm the curve is read at -5 µm. A coil that needs -34 + 0.4 * height mA
    // gets -36 mA there, about 246 codes below the middle at 6.82 codes a mA.
    float lowest = codes * current.at(static_cast<float>(bottom) / 256 - below_linear_range);
    if (data.linear_Bottom_Delta_DAC != 0)
        lowest = std::min(lowest, static_cast<float>(data.linear_Bottom_Delta_DAC - chip.zeroCode));
    infinity = std::max(min, arch::saturate<std::uint16_t>(lowest + 0.5f + zero_code));
}

void CodeWindow::Follow(float gravity) {
    gravity = std::clamp(gravity, -1.0f, 1.0f);
    gravityInfinity =
        infinity < min ? min : arch::saturate<std::uint16_t>(middle(min, infinity, gravity));
    gravityMacro = macro > max ? max : arch::saturate<std::uint16_t>(middle(macro, max, gravity));
}

std::uint16_t CodeWindow::Hold(int code) const {
    return static_cast<std::uint16_t>(code < gravityInfinity ? gravityInfinity
                                                             : std::min<int>(code, gravityMacro));
}

std::uint16_t CodeWindow::Hold(int code, float widening) const {
    // With a widening of 0.25 and a limit of 800, codes from 600 pass unchanged, but 599 goes back
    // to 800, not to 600.
    if (code < static_cast<int>((1 - widening) * gravityInfinity)) return gravityInfinity;
    if (code > static_cast<int>((1 + widening) * gravityMacro)) return gravityMacro;
    return static_cast<std::uint16_t>(code);
}

std::uint16_t CodeWindow::CodeOf(float position) const {
    return static_cast<std::uint16_t>(min +
                                      static_cast<int>(std::min(position, 255.99f) * Span() / 256));
}

std::uint16_t CodeWindow::PositionOf(int code) const {
    return static_cast<std::uint16_t>((limit<int>(code, min, max) - min) * positions / Span());
}

std::uint16_t CodeWindow::OpenLoopPosition(std::uint16_t position, float gravity) const {
    const auto share = [this](int code) {
        return static_cast<float>(std::max(code - min, 0) * positions / Span());
    };
    const float up = limit(gravity, -1.0f, 1.0f) + 1, lost = share(infinity);
    // At gravity 1 the positions below infinity are all taken off, at 0 half of them, at -1 none.
    // With 64 lost, macro at max and no gravity, position 100 becomes 68.
    const auto low = static_cast<int>(up * lost / 2);
    if (position <= low) return 0;
    const auto high = static_cast<int>(up * (255 - lost) / 2 + share(macro));
    return static_cast<std::uint16_t>(position >= high ? 255 : position - low);
}

} // namespace focus
