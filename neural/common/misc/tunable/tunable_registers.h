/*
 * Holds constant rows of register offset, mask and value, grouped into four tables that each add a
 * base address. They are built at compile time, and the tunable managers walk their rows in order.
 * The core table is taken in pairs as 64-bit registers, the other three row by row as 32-bit ones.
 */
#pragma once
// The fixed register settings of this hardware generation.

#include "neural/drivers/registers.h"

#include <span>

/// Bits outside the mask keep their value, unless `value` sets them.
struct sTunable {
    std::uint32_t offset, mask, value;
};

struct sTunableTable {
    const char* name;
    std::uintptr_t base;
    std::span<const sTunable> regSettings;
};

namespace neural::tunables {

/// Registers of 64 bits: the low word's row, then the high word's.
inline constexpr sTunable core_rows[] = {
    {0x51C20, 0, 0},
    {0x51C24, 0x40000, 0x40000},
    {0x140040, 0, 0},
    {0x140044, 7, 4},
};

inline constexpr sTunable wrapper_rows[] = {
    {0x40, 0xFF01, 0x401},
    {0x80C, 0x60000001, 0x60000001},
    {0x4100, 0x11111001, 0x11111001},
};

// The first row masks bit 0 with a value of 0, so it clears that bit.
inline constexpr sTunable control_rows[] = {
    {0xC, 0x1, 0x0}, {0x10, 0xFF, 0x10}, {0x14, 0xFF, 0x10}, {0x18, 0xFF, 0x80}, {0x1C, 0xFF, 0x80},
};

inline constexpr auto engine_rows = [] {
    // Nine single rows and four runs of eight make 41. One row more would not compile; one fewer
    // would leave a zero row, which rewrites the register at the base.
    std::array<sTunable, 41> rows{};
    auto next = rows.begin();
    const auto one = [&](sTunable row) { *next++ = row; };
    // `row` is a copy whose offset advances with each core: 0x9014 with a stride of 0x300 ends at
    // 0xA514.
    const auto each_core = [&](std::uint32_t stride, sTunable row) {
        for (int core = 0; core < 8; ++core, row.offset += stride)
            one(row);
    };
    one({0x5068, 1, 1});
    each_core(0x300, {0x9014, 1, 1});
    one({0xD008, 0x2100, 0x2100});
    one({0xD00C, 0xFFFFFF00, 0x04101000});
    one({0x11008, 0x100, 0x100});
    one({0x1100C, 0xFFFFFF00, 0x04101000});
    each_core(0x80, {0x14008, 0xF010, 0x2000});
    each_core(0x80, {0x1400C, 0x100, 0x100});
    each_core(4, {0x19010, 0x100, 0x100});
    one({0x1D0F4, 1, 1});
    one({0x1F010, 0xFF00FFFF, 0xFF00FFFF});
    one({0x1F014, 0xFFC0, 0x2000});
    one({0x1F074, 0x11, 0x11});
    return rows;
}();

inline constexpr sTunableTable core{"WISP_RASSEL", 0x281000000, core_rows};
inline constexpr sTunableTable wrapper{"WISPWRAP", 0x281400000, wrapper_rows};
inline constexpr sTunableTable control{"qelCtrl", reg::control, control_rows};
inline constexpr sTunableTable engine{"NEXO", reg::engine, engine_rows};

} // namespace neural::tunables
