/*
 * Settles for each frame how strongly the lens shading is corrected, in 256ths. Step is the entry:
 * it decides whether light steers the strength, whether the state is held, or whether Follow moves
 * it on. Follow smooths the brightness from frame to frame and looks the strength up in a table,
 * then lowers it by lux and, for the built-in table, by gain. What carries over between frames
 * lives in the caller's sLSCState, apart from the countdown after a bracket and the tables that
 * SetTables has taken.
 */
#include "camera/filters/Algorithm/LensShading/Modulation.h"

#include "arch/saturate.h"
#include "camera/numerics/curves.h"
#include "pellum/objects/CLogger.h"

namespace lsc {

namespace {

constexpr std::size_t LSC_MAX_MODULATION_TABLE_ENTRIES = 3;
constexpr sLSCModulationTable built_in_table = {3, 128, {110, 40, 10}, {256, 64, 16}};

float total_gain(const sLsConfigMeta& frame) {
    // Each gain has 8 fraction bits, so three of 256 give 1. Starting in float keeps the product
    // of three 16-bit values from overflowing an int.
    return float(frame.gains[0]) * frame.gains[1] * frame.gains[2] / (1 << 24);
}

std::uint32_t ComputeModulationWeight(sLSCModulationTable table, std::uint32_t brightness) {
    // Tables list brightness from bright to dark, while the lookup is given rising values. The
    // table comes by value, so turning it round leaves the stored one alone.
    std::reverse(table.brightness, table.brightness + table.count);
    std::reverse(table.strength, table.strength + table.count);
    return camera::look_up(table.brightness, table.strength, table.count, brightness);
}

std::uint32_t strength_for_gain(float gain) {
    static constexpr float gains[] = {1, 8, 64, 120}, strengths[] = {1, 1, 0.8f, 0.5f};
    return arch::saturate<std::uint32_t>(
        camera::look_up(gains, strengths, std::size(gains), gain) * 256 + 0.5f);
}

} // namespace

bool Modulation::SetTables(const sLSCModulationTable& table,
                           const sLSCLuxModulationTable* luxTable) {
    // Checked before anything is assigned, so a refusal keeps the old tables. A rate above 256
    // would make 256 - rate wrap in Follow.
    if (table.count < 2 || table.count > LSC_MAX_MODULATION_TABLE_ENTRIES || table.rate > 256 ||
        (luxTable != nullptr && luxTable->count > LSC_MAX_MODULATION_TABLE_ENTRIES))
        return false;
    table_ = table;
    for (std::uint32_t& strength : table_.strength)
        strength = std::min(strength, LSC_FULL_STRENGTH);
    luxTable_ = luxTable != nullptr ? *luxTable : sLSCLuxModulationTable{};
    return true;
}

/// Answers the smoothed brightness before it snaps to its target.
std::uint32_t Modulation::Follow(const sLsConfigMeta& frame, std::uint32_t before,
                                 sLSCState& state) const {
    constexpr float noisy_gain = 16;  // below it even the corners bear their full gain
    constexpr std::uint32_t near = 4; // the smoothing itself would never quite arrive
    const bool builtIn = state.modulationMode == LS_MODULATION_BUILT_IN;
    const sLSCModulationTable& table = builtIn ? built_in_table : table_;
    // Below a gain of 16 the target is 110 whatever the frame's brightness.
    const std::uint32_t target =
        total_gain(frame) >= noisy_gain ? std::min(frame.brightness, bright) : bright;
    // At rate 128, going from 110 to 40 gives 75. With the rounding, 41 would stay 41 for good,
    // hence the snap below.
    const std::uint32_t smoothed = (before * (256 - table.rate) + table.rate * target + 128) >> 8;
    state.brightness = smoothed > target + near || smoothed + near < target ? smoothed : target;
    state.strength = ComputeModulationWeight(table, state.brightness);

    if (luxTable_.count != 0) {
        const float wanted =
            camera::look_up(luxTable_.lux, luxTable_.strength, luxTable_.count, float(frame.lux));
        // Six tenths new, four tenths old: a wanted 0.5 after 256 gives 179.
        state.luxStrength = arch::saturate<std::uint32_t>(wanted * 256 * 0.6f +
                                                          float(state.luxStrength) * 0.4f + 0.5f);
        state.strength = std::min(state.strength, state.luxStrength);
    }
    if (builtIn) state.strength = std::min(state.strength, strength_for_gain(total_gain(frame)));
    return smoothed;
}

bool Modulation::Step(const sLsConfigMeta& frame, bool replay, eLSModulationMode mode, bool print,
                      sLSCState& state) {
    if (frame.bracketingCapture)
        bracketHold_ = 4;
    else if (bracketHold_ != 0)
        --bracketHold_;

    // Switching it off, and resuming it, take a frame.
    const bool modulates = !state.split && (enabled || state.modulationEnable);
    const bool holds = replay || suspended || bracketHold_ != 0 || state.modulationSuspend;
    const std::uint32_t now = std::min(frame.brightness, bright);
    const std::uint32_t before = frame.first ? now : std::min(state.brightness, bright);
    std::uint32_t smoothed = before;
    const bool by_light = modulates && !manual;
    if (!by_light) {
        state.strength = manual ? manualStrength : LSC_FULL_STRENGTH;
        // Kept up to date so that modulation later starts from the present light.
        state.brightness = now;
    } else if (holds) {
        state.brightness = before;
    } else {
        smoothed = Follow(frame, before, state);
    }
    // Stored last: this frame was still judged by the settings of the one before, and Follow by
    // its mode.
    state.modulationEnable = enabled;
    state.modulationSuspend = suspended;
    state.modulationMode = mode;

    if (!print) return by_light;
    const auto gain = arch::saturate<int>(total_gain(frame) * 256);
    const auto light = arch::saturate<int>(float(frame.brightness) / 16 / total_gain(frame));
    CLogger::Print("brightness: %8d - %8d(%08x) tg %8d(%08x) p = %8d  c = %8d  i = %8d  m = %8d\n",
                   frame.brightness, light, light, gain, gain, before, state.brightness, smoothed,
                   state.strength);
    return by_light;
}

} // namespace lsc
