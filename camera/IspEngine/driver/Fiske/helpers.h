/*
 * Wraps the steps that block drivers repeat: writing lists, matrices, windows and tables into a
 * register image, reaching the shared calculators and the noise model, and a little arithmetic on
 * gains and levels. The register helpers keep no state of their own; what they write goes into the
 * image behind the ImageRegisters they are given. The calculators and the noise model are reached
 * through global instances, which must exist before a driver asks for them.
 */
#pragma once
// What the Fiske block drivers share.

#include "arch/saturate.h"
#include "camera/IspEngine/AlgoMisc/AlgoMisc.h"
#include "camera/IspEngine/driver/ImageRegisters.h"
#include "camera/IspEngine/registers/default_list.h"
#include "camera/IspEngine/registers/stage_access.h"
#include "camera/common/services/CNoiseModel.h"
#include "camera/common/services/CTuningParamService.h"
#include "pellum/objects/CLogger.h"

#include <cmath>
#include <cstring>

namespace blocks {

/// For a driver whose offsets count from the image's start. `offset` lies in its section.
inline ImageRegisters whole_image(CIspHWRegConfigFiske* pCfgIn, std::uint32_t offset) {
    return {pCfgIn, isp::map.section_at(offset)};
}

inline void load(const ImageRegisters& registers, std::span<const _sRegActionPair> list) {
    // The list's length goes in as bytes, not as a number of pairs.
    registers.Image().LoadRegisterSettings(list.data(), list.size_bytes());
}

template <typename Values>
int write_table(const ImageRegisters& registers, int table, const Values& values,
                unsigned int component = 0) {
    return registers.Image().WriteTable(table, std::data(values), std::size(values), component);
}

inline void set_matrix_offsets(const ImageRegisters& registers, const isp::MatrixStage& stage,
                               const std::int32_t* in, const std::int32_t* out) {
    // All six offsets are checked before the first is written. The range is that of 17 signed
    // bits.
    for (int i = 0; i < 3; ++i) {
        PELLUM_CHECK(PRE, (in[i] >= -65536) && (in[i] <= 65535));
        PELLUM_CHECK(PRE, (out[i] >= -65536) && (out[i] <= 65535));
    }
    set_offsets(registers, stage, in, out);
}

/// Serves a table with 257 points.
inline int access_curve(const ImageRegisters& registers, int table, std::uint16_t* addr,
                        std::uint16_t offset, std::uint16_t component, std::uint16_t size,
                        bool write) {
    PELLUM_CHECK(PRE, addr != 0);
    PELLUM_CHECK(PRE, offset < 257);
    PELLUM_CHECK(PRE, size < 258);
    return registers.Image().AccessTable(table, addr, size, offset, component, write);
}

// The weights and the options go into registers, the reciprocals into the window's table; the
// result tells only of the table.
inline int load_window(const ImageRegisters& registers, isp::BandWindow window) {
    set_row(registers, window.weights, window.usual_weights, std::size(window.usual_weights));
    set(registers, window.options(0));
    return write_table(registers, window.table, window.reciprocals);
}

inline void copy_radial_gains(const ImageRegisters& registers, int from, int to) {
    std::uint16_t gains[isp::curves::points];
    // The last argument makes this a read, so the gains come from the image as it stands: the
    // table `from` must be loaded before.
    registers.Image().AccessTable(from, gains, std::size(gains), 0, 0, false);
    write_table(registers, to, gains);
}

inline AlgoMisc& calculators() {
    AlgoMisc* const mpInstance = AlgoMisc::mpInstance;
    PELLUM_CHECK(ASSERT, mpInstance);
    return *mpInstance;
}

inline CNoiseModel& noise_model() {
    PELLUM_CHECK(ASSERT, CNoiseModel::instance != nullptr);
    return *CNoiseModel::instance;
}

inline CSensorTuningParam& needed(CSensorTuningParam* tuning) {
    PELLUM_CHECK(ASSERT, tuning != nullptr);
    return *tuning;
}

/// The part of a digital gain that lies before the filter.
inline std::uint16_t divided_gain(std::uint16_t gain, float divisor) {
    return static_cast<std::uint16_t>(
        arch::saturate<std::int32_t>(static_cast<float>(gain) / divisor));
}

/// At so many evenly spaced levels from 0 to 1024.
template <std::size_t count>
inline constexpr auto even_levels = [] {
    std::array<std::uint16_t, count> levels = {};
    // With 5 levels these are 0, 256, 512, 768 and 1024. A count of 1 would divide by zero, so
    // there must be at least 2.
    for (std::size_t i = 0; i < count; ++i)
        levels[i] = static_cast<std::uint16_t>(1024 * i / (count - 1));
    return levels;
}();

/// Filters and sharpening grow weaker with the gain. The line goes on beyond 1 and 512.
inline float strength_at(float gain) {
    // The segments start at 1, 8 and 64, and each loses 0.25 while the gain grows eightfold: 1
    // gives 1, 8 gives 0.75, 64 gives 0.5 and 512 gives 0.25. The last line reaches 0 at 960 and
    // is negative after that.
    const int segment = gain <= 8 ? 0 : gain <= 64 ? 1 : 2;
    const auto left = static_cast<float>(1 << 3 * segment);
    return 1 - 0.25f * static_cast<float>(segment) - 0.25f * (gain - left) / (7 * left);
}

/// Halves away from zero; what doesn't fit saturates.
template <typename Integer>
Integer rounded(double value) {
    return arch::saturate<Integer>(std::round(value));
}

} // namespace blocks
