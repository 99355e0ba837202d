/*
 * Supplies the exposure and gain lists that stand in the code, picked by the kind of table and,
 * for previews and brackets, also by mode and sensor. Each list is ordered by its first number,
 * and the product of an entry's two numbers rises along it even where the second number falls. The
 * lists have static duration, so they outlive every caller, and picking one changes no state.
 */
#include "camera/drivers/Algorithm/3A/exposure/Tables.h"

namespace aaa::exposure {

namespace {

using Entry = sCAEExpGainEntry;

// clang-format off
constexpr Entry long_still[] = {
    {8'333'333, 0x200}, {16'666'666, 0x180}, {25'000'000, 0x155}, {30'000'000, 0x200},
    {60'000'000, 0x500}, {100'000'000, 0x4aa}, {120'000'000, 0x444}, {245'000'000, 0x6000},
    {256'666'666, 0x6000}};
constexpr Entry short_still[] = {
    {8'333'333, 0x800}, {16'666'666, 0x1400}, {25'000'000, 0x12aa}, {30'000'000, 0x2000},
    {60'000'000, 0x6000}, {71'666'666, 0x6000}};
// Differs from long_still in the first numbers of its last two entries alone, so a change to the
// other rows may be due in both.
constexpr Entry long_tele[] = {
    {8'333'333, 0x200}, {16'666'666, 0x180}, {25'000'000, 0x155}, {30'000'000, 0x200},
    {60'000'000, 0x500}, {100'000'000, 0x4aa}, {120'000'000, 0x444}, {125'000'000, 0x6000},
    {128'333'333, 0x6000}};
constexpr Entry long_tele_alt[] = {
    {8'333'333, 0x100}, {16'666'666, 0x800}, {30'000'000, 0xa00}, {38'333'333, 0xc00},
    {121'666'666, 0x110f}, {128'333'333, 0x110f}};
constexpr Entry short_tele[] = {
    {833'333, 0x200}, {8'333'333, 0x1000}, {16'666'666, 0x4000}, {20'833'333, 0x4000}};
constexpr Entry short_tele_alt[] = {
    {833'333, 0x200}, {6'666'666, 0x1000}, {13'333'333, 0x2800}, {21'666'666, 0x2557},
    {30'000'000, 0x4000}, {36'666'666, 0x4000}};

constexpr Entry preview[] = {
    {4'900'000, 0x100}, {8'233'333, 0x400}, {16'566'666, 0x1000}, {24'900'000, 0x12aa},
    {33'233'333, 0x2000}, {66'666'666, 0x6000}};
constexpr Entry preview_sifr[] = {
    {4'066'666, 0x180}, {6'150'000, 0x155}, {8'233'333, 0x1200}, {16'666'666, 0x6000}};
constexpr Entry preview_tele[] = {
    {4'900'000, 0x100}, {8'233'333, 0x800}, {16'566'666, 0x1e00}, {24'900'000, 0x2555},
    {33'333'333, 0x6000}};
constexpr Entry preview_tele_sifr[] = {{4'066'666, 0x800}, {8'333'333, 0x6000}};
constexpr Entry two_rates[] = {
    {16'566'666, 0x2800}, {24'900'000, 0x4000}, {33'233'333, 0x7e00}, {41'666'666, 0x7e00}};
constexpr Entry two_rates_sifr[] = {{4'066'666, 0x400}, {8'333'333, 0x7e00}};

constexpr Entry still[] = {
    {29'900'000, 0x100}, {33'233'333, 0x200}, {66'566'666, 0x400}, {99'900'000, 0x4aa},
    {124'900'000, 0x442}, {250'000'000, 0x6000}};
constexpr Entry still_tele[] = {
    {21'566'666, 0x100}, {24'900'000, 0x555}, {33'233'333, 0xa00}, {41'566'666, 0xc00},
    {125'000'000, 0x6000}};
constexpr Entry still_front[] = {{16'566'666, 0x100}, {33'233'333, 0x200}, {66'666'666, 0x6000}};
// Both entries have nearly the same product: 8,333,333 * 1,024 and 33,333,333 * 256 are each about
// 8,533,333,000.
constexpr Entry still_correction[] = {{8'333'333, 0x400}, {33'333'333, 0x100}};
constexpr Entry high_rate[] = {
    {833'333, 0x100}, {4'166'666, 0x400}, {8'333'333, 0x800}, {16'666'666, 0x6000},
    {18'333'333, 0x6000}};
// clang-format on

} // namespace

// `boardAltTables` counts only for the long and short tele types, `mode` and `sensorIndex` only
// for previews and brackets. Where a type has one list, the result's other member keeps its
// default.
BuiltInTables built_in_tables(s32 type, u8 mode, u64 sensorIndex, bool boardAltTables) {
    using Pair = BuiltInTables;
    switch (type) {
    case table_long:
        return {long_still};
    case table_short:
        return {short_still};
    case table_long_tele:
        // The operands name their type because a bare braced list can't stand in a conditional
        // expression.
        return boardAltTables ? Pair{long_tele_alt} : Pair{long_tele};
    case table_short_tele:
        return boardAltTables ? Pair{short_tele_alt} : Pair{short_tele};
    case table_preview:
    case table_bracket:
        // The mode goes before the sensor: with two rates, sensor 1 gets the same lists as the
        // others.
        if (mode == table_mode_two_rates) return {two_rates, two_rates_sifr};
        return sensorIndex == 1 ? Pair{preview_tele, preview_tele_sifr}
                                : Pair{preview, preview_sifr};
    case table_still:
        return {still};
    case table_still_tele:
        return {still_tele};
    case table_still_front:
        return {still_front};
    case table_correction:
    case table_correction_tele:
    case table_correction_front:
        return {still_correction};
    case table_high_rate:
        return {high_rate};
    default:
        // Any other number, which an s32 can well hold, gets a result with nothing but defaults.
        return {};
    }
}

} // namespace aaa::exposure
