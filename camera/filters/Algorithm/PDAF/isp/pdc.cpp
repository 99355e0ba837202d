// The three stages of the front end for focus pixels, set up together.

#include "arch/saturate.h"
#include "camera/filters/Algorithm/PDAF/isp/border.h"
#include "camera/records/focus_pixels/SensorDescr.h"
#include "camera/records/focus_pixels/settings.h"

#include <cmath>

namespace PDAF::ISP {
namespace {

/// The deviation at each of 65 signal levels, with 6 fraction bits.
void noise_levels(const PDC::Input& input, std::uint32_t (&levels)[65]) {
    const auto fixed = [](std::uint32_t value, float unity) {
        return static_cast<float>(value) / unity;
    };
    const float s =
        fixed(input.noiseC, 65536) / static_cast<float>(input.binningX * input.binningY);
    const float a = fixed(input.noiseA, 65536) * s, b = fixed(input.noiseB, 65536) * 8 * s;
    const float c = fixed(input.gainB, 256) * fixed(input.gainA, 256);
    const float A = a * a, B = b * b * 0.015873017f;
    const float base = std::max(A * 1.0158731f - B + c * c * (B - A * 0.015873017f), 0.0f);
    const std::uint32_t step = std::min<std::uint32_t>(input.gain, 4096) * 1024;
    for (std::uint32_t i = 0; i < 65; ++i) {
        const float signal = static_cast<float>(i * step >> 12) / 64;
        const float level = std::sqrt(base + s * c * signal) * 64 + 0.5f;
        levels[i] = arch::saturate<std::uint32_t>(std::min(level, 65535.0f));
    }
}

/// All rows have equally many focus pixels between two columns of the sensor.
bool is_cut_equally(const FocusLayout& layout, int from, int to) {
    int before = -1;
    for (const FocusPattern* row = layout.begin(); row != layout.end();) {
        int length = 0;
        const int y = row->grid.startY;
        for (; row != layout.end() && row->grid.startY == y; ++row)
            length += Grid::Crop(row->grid, from, 0, to, y + 1).countX;
        if (before != -1 && length != before) return false;
        before = length;
    }
    return true;
}

/// The pixel engine finds a cell's pixels only where both kinds of rows have equally many in the
/// window and left of its first cell. Edges that aren't multiples of 8 can cut them unequally.
bool can_be_measured(const SensorDescr& descr, const Window& window) {
    const int end = window.startX + window.sizeX;
    int cellX = window.startX, cellY = window.startY, endX = end,
        endY = window.startY + window.sizeY;
    return !Grid::SnapRect(descr.focusGrid, cellX, cellY, endX, endY) &&
           is_cut_equally(descr.focusLayout, window.startX, end) &&
           is_cut_equally(descr.focusLayout, window.startX, cellX);
}

} // namespace

void PDC::Gen(const Sensor& sensor, const Input& input) {
    const bool collects = can_be_measured(*sensor.pDescr, input);
    noise_levels(input, noiseTable);
    fpx.Gen(sensor,
            {input.startX, input.startY, input.binningX, input.binningY, input.fpxEnable, true});
    fpc.Gen(sensor,
            {input, input.binPhase, input.strengthLevel, input.gainA, input.gainB, input.gainC,
             input.colorGain0, input.colorGain1, input.colorGain2, input.fpcEnable,
             collects && input.fpcDmaEnable, false},
            noiseTable);
    if (!input.afeOn) return afe.GenBypass();
    constexpr std::uint32_t record = 6, alignment = 4; // bytes
    afe.Gen(sensor,
            {input, input.strengthLevel, input.blackLevel, input.gain, input.afeEnable,
             collects && input.afeDmaEnable, input.roi, input.afeMode, 0, border, border, record,
             alignment},
            noiseTable);
}

} // namespace PDAF::ISP
