// The lengths of the lists are fixed. Which tables fill them is a placeholder.

#include "camera/IspEngine/driver/Fiske/default_lists.h"

#include "camera/IspEngine/registers/default_list.h"
#include "camera/IspEngine/registers/sections.h"

namespace blocks::defaults {

namespace {

constexpr auto raw_scaler_pairs = isp::default_list<2319>([](auto& list) {
    const isp::Section &first = isp::all_sections[15], &second = isp::all_sections[16];
    list.registers(first, {0x30004, 0x30AC8});
    for (int curve = 0; curve < 7; ++curve)
        list.table(first, isp::raw_scaler::defects::curve_table(0, curve));
    list.table_until(first, 39, 1635);
    list.registers(second, {0x34004, 0x34AC8});
    list.table_until(second, 55, 2319);
});

constexpr auto bayer_pairs = isp::default_list<842>([](auto& list) {
    using isp::bayer::section;
    list.registers(section, {0x38004, 0x386C0});
    for (const int table : {56, 57, 58})
        list.table(section, table);
    list.table_until(section, 67, 842);
});

constexpr auto demosaic_pairs = isp::default_list<2047>([](auto& list) {
    using isp::demosaic::section;
    list.registers(section, {0x3C004, 0x3CD68});
    for (const int table : {68, 69, 70, 73})
        list.table(section, table);
    list.table_until(section, 74, 2047);
});

constexpr auto multi_scale_pairs = isp::default_list<589>([](auto& list) {
    using isp::multi_scale::merge, isp::multi_scale::split;
    list.registers(split, {0x4402C, 0x441B8}); // the last bands' kernels are set for each frame
    list.registers(split, {0x44214, 0x44480});
    list.table(split, 94);
    list.table(split, 95);
    list.registers(merge, {0x48018, 0x48028});
    list.table(merge, 96);
});

constexpr auto noise_pairs = isp::default_list<1890>([](auto& list) {
    using isp::noise::section;
    list.registers(section, {0x40000, 0x40710});
    for (const int table : {77, 79, 86, 88, 89, 91, 92})
        list.table_until(section, table, list.count + 2);
    list.table_until(section, 80, list.count + 1);
    for (const int table : {77, 86, 88, 89, 91})
        list.table(section, table);
});

constexpr auto colour_pairs = isp::default_list<1848>([](auto& list) {
    using isp::colour::section;
    list.registers(section, {0x50000, 0x505D4});
    list.registers(section, {0x54000, 0x54270});
    for (const int table : {97, 98, 105})
        list.table(section, table);
    list.table_until(section, 99, 1848);
});

/// Without the scalers' sizes, and without the main one's configuration.
constexpr auto back_end_scaler_pairs = isp::default_list<966>([](auto& list) {
    using isp::back_end_scaler::auxiliary, isp::back_end_scaler::main;
    constexpr std::uint32_t vga = 480 << 16 | 640;
    list.add(0xF000, 0x7E1);
    list.add(0xF004, vga);
    list.add(0xF008, vga);
    for (std::uint32_t offset = 0xF024; offset <= 0xF55C; offset += 4)
        list.add(offset, 0);
    list.registers(main, {0x4C00C, 0x4C490});
    list.registers(main, {0x4C4D0, 0x4C4F0});
    list.registers(auxiliary, {0x58000, 0x58000});
    list.registers(auxiliary, {0x5800C, 0x58498});
    list.registers(auxiliary, {0x584AC, 0x58538});
});

} // namespace

constinit const List raw_scalers = raw_scaler_pairs, bayer = bayer_pairs, demosaic = demosaic_pairs;
constinit const List multi_scale = multi_scale_pairs, noise = noise_pairs, colour = colour_pairs;
constinit const List back_end_scalers = back_end_scaler_pairs;

} // namespace blocks::defaults
