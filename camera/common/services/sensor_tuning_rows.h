#pragma once
// What differs between the sensors' tunings. A row starts as that of a sensor without a tuning.

#include "camera/system/traits/board_traits.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <initializer_list>

namespace sensor_tuning {

/// A set of small numbers: a sensor's modes, as a rule. All from 31 on count as 31.
class Modes {
  public:
    constexpr Modes(std::initializer_list<unsigned> modes = {}) {
        for (const unsigned mode : modes)
            bits_ |= 1u << mode;
    }
    constexpr Modes and_from(unsigned first) const { return of_bits(bits_ | ~0u << first); }
    constexpr Modes operator~() const { return of_bits(~bits_); }
    constexpr bool has(unsigned mode) const { return (bits_ >> std::min(mode, 31u) & 1) != 0; }

  private:
    static constexpr Modes of_bits(std::uint32_t bits) {
        Modes modes;
        modes.bits_ = bits;
        return modes;
    }
    std::uint32_t bits_ = 0;
};
inline constexpr Modes all = ~Modes{};

/// Null: on no board.
using OnBoards = bool camera::BoardTraits::*;

struct Row {
    std::uint32_t id = 0;
    Modes ownGainCap; ///< the other modes have the usual one
    std::uint16_t gainCap = 0;
    bool limitsExposure = false;
    Modes evMinus; ///< by eImageFlowConnectionType: half a stop less
    bool unscaledNoise = false;
    bool blackLevelCurve = false;
    Modes dynamicBlackLevel;

    Modes sideBySide, halved;
    Modes binned;    ///< by the sensor interface
    Modes streaming; ///< flow type 3, not 1
    Modes statisticsHalvedX, statisticsHalvedY;
    bool statisticsHalvedFromMemory = false;
    Modes algorithmDecimation, afFrameSkipping;
    bool cropOptions = false, cropLimits = false, cropUseCase = false;

    OnBoards staticClut = nullptr;
    bool ownAfStatistics = false;
    bool fixedSharpening = false;
    bool estimatesFocus = false; ///< as a slave, from its master's
    OnBoards lowerFocusOffset = nullptr;
};

/// A row that differs from another in a few things.
constexpr Row like(Row row, std::uint32_t id, void (*change)(Row&)) {
    row.id = id;
    change(row);
    return row;
}

/// The modes whose frames are neither binned nor measured at full size.
constexpr void set_small_modes(Row& it, Modes modes) {
    it.statisticsHalvedX = it.statisticsHalvedY = it.streaming = modes;
    it.binned = ~modes;
}

inline constexpr OnBoards clut_boards = &camera::BoardTraits::static_colour_table,
                          tele_clut_boards = &camera::BoardTraits::static_colour_table_of_tele;

// --- rear cameras ---

inline constexpr Row imx229 = like({}, 0x229, [](Row& it) {
    it.ownGainCap = it.sideBySide = all;
    it.gainCap = 8192;
    it.evMinus = {3};
    it.blackLevelCurve = it.ownAfStatistics = it.fixedSharpening = true;
});

inline constexpr Row imx303 = like({}, 0x303, [](Row& it) {
    it.ownGainCap = {0, 1, 7};
    it.gainCap = 20480;
    it.evMinus = {1, 3, 4};
    it.dynamicBlackLevel = {0, 1, 2, 4, 5, 6};
    it.sideBySide = it.streaming = {2, 3, 6};
    it.binned = {0, 1, 2, 7};
    it.statisticsHalvedX = it.statisticsHalvedY = Modes{3, 4, 5, 6}.and_from(8);
    it.algorithmDecimation = {3};
    it.afFrameSkipping = {1};
    it.staticClut = clut_boards;
    it.limitsExposure = it.unscaledNoise = it.statisticsHalvedFromMemory = true;
    it.cropOptions = it.cropLimits = it.estimatesFocus = true;
});

inline constexpr Row imx313 = like(imx303, 0x313, [](Row& it) {
    it.gainCap = 16384;
    it.staticClut = tele_clut_boards;
});

inline constexpr Row imx343 = like(imx303, 0x343, [](Row& it) {
    it.dynamicBlackLevel = {0, 1, 2, 6, 7, 8};
    it.sideBySide = all;
    it.halved = {4, 5};
    it.binned = {0, 1, 2, 4, 5};
    it.streaming = Modes{3, 6, 7}.and_from(9);
    it.statisticsHalvedX = it.statisticsHalvedY = Modes{3}.and_from(6);
    it.ownAfStatistics = true;
    it.lowerFocusOffset = &camera::BoardTraits::lower_focus_offset;
});

inline constexpr Row imx353 = like(imx343, 0x353, [](Row& it) {
    it.ownGainCap = {0, 1};
    it.gainCap = 16384;
    it.dynamicBlackLevel = {0, 1, 2, 6, 7, 8, 9};
    set_small_modes(it, {3, 8});
    it.staticClut = tele_clut_boards;
});

inline constexpr Row imx356 =
    like(imx353, 0x356, [](Row& it) { it.dynamicBlackLevel = {0, 1, 2, 5, 6, 7, 8, 9}; });

inline constexpr Row imx403 = like(imx343, 0x403, [](Row& it) {
    it.dynamicBlackLevel = {0, 1, 2, 5, 6, 7};
    it.halved = {5};
    set_small_modes(it, Modes{4, 6}.and_from(8));
    it.algorithmDecimation = {4};
    it.afFrameSkipping = {1, 7};
    it.lowerFocusOffset = &camera::BoardTraits::lower_focus_offset_of_imx403;
});

inline constexpr Row imx405 = like(imx343, 0x405, [](Row& it) {
    it.ownGainCap = {0, 1, 2, 3};
    it.dynamicBlackLevel = {0, 1, 2, 3, 4};
    it.halved = {};
    set_small_modes(it, {6, 7});
    it.algorithmDecimation = {6};
    it.estimatesFocus = false;
});

inline constexpr Row imx505 = like(imx405, 0x505, [](Row& it) {
    it.ownGainCap = {0, 1, 2, 4, 5, 7};
    it.dynamicBlackLevel = {0, 1, 2, 4, 5, 6, 7};
    set_small_modes(it, {3, 6});
    it.algorithmDecimation = {3};
});

// --- front cameras ---

inline constexpr Row imx314 = like({}, 0x314, [](Row& it) {
    it.ownGainCap = it.sideBySide = all;
    it.gainCap = 24576;
    it.evMinus = {1, 3, 4};
    it.unscaledNoise = true;
    it.binned = {0, 1, 2, 3};
    it.streaming = Modes{}.and_from(5);
    it.statisticsHalvedX = {4};
    it.staticClut = clut_boards;
});

inline constexpr Row imx354 = like(imx314, 0x354, [](Row& it) { it.sideBySide = ~Modes{4}; });

inline constexpr Row imx414 = like(imx314, 0x414, [](Row& it) {
    it.sideBySide = ~Modes{2};
    it.binned = ~Modes{2, 6, 7};
    it.streaming = it.statisticsHalvedX = {};
});

inline constexpr Row imx514 = like(imx414, 0x514, [](Row& it) {
    it.dynamicBlackLevel = all;
    it.sideBySide = it.binned = ~Modes{3, 7};
    it.cropOptions = it.cropUseCase = true;
    it.staticClut = nullptr;
});

// --- depth ---

inline constexpr Row imx590 = like({}, 0x590, [](Row& it) { it.streaming = all; });

inline constexpr Row vd56g0 = like({}, 0xD56, [](Row& it) {
    it.ownGainCap = all;
    it.gainCap = 256;
});

inline constexpr std::array rows = {imx229, imx303, imx313, imx314, imx343, imx353, imx354, imx356,
                                    imx403, imx405, imx414, imx505, imx514, imx590, vd56g0};

} // namespace sensor_tuning
