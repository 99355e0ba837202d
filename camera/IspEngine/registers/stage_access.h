#pragma once
// What drivers do alike to all stages of a kind, on a register image or on a bank.

#include "camera/IspEngine/registers/stages.h"
#include "camera/records/geometry.h"

namespace isp {

/// 0 for a divisor of 0.
template <std::integral T>
constexpr T quotient(T dividend, std::type_identity_t<T> divisor) {
    return divisor == 0 ? 0 : dividend / divisor;
}
/// With 32 fraction bits, of which a register holds the lower ones.
constexpr std::uint32_t ratio(std::uint64_t dividend, std::uint64_t divisor) {
    return static_cast<std::uint32_t>(quotient(dividend << 32, divisor));
}

/// A scaler's input over its output with 16 fraction bits, rounded half up.
constexpr std::uint32_t scale_of(std::uint32_t input, std::uint32_t output) {
    return static_cast<std::uint32_t>((quotient(std::uint64_t{input} << 17, output) + 1) / 2);
}
inline constexpr std::uint32_t smallest_step = unit_step / 4, largest_step = 4 * unit_step;

/// The registers' other bits are kept.
constexpr void set_region(auto&& registers, Region region, std::uint32_t start_x, std::uint32_t start_y, std::uint32_t end_x, std::uint32_t end_y) {
    set(registers, region.start(start_x, start_y), region.end(end_x, end_y));
}
/// The registers' other bits are cleared.
constexpr void replace_region(auto&& registers, Region region, std::uint32_t start_x, std::uint32_t start_y, std::uint32_t end_x, std::uint32_t end_y) {
    set(registers, whole(region.start(start_x, start_y)), whole(region.end(end_x, end_y)));
}
constexpr sBTRect get_region(const auto& registers, Region region) {
    const std::uint32_t x = get(registers, region.start.x), y = get(registers, region.start.y);
    return {static_cast<std::int32_t>(x), static_cast<std::int32_t>(y), get(registers, region.end.x) - x,
            get(registers, region.end.y) - y};
}

// These take a value for each of the stage's colours.
constexpr void set_offsets(auto&& registers, const ClippingStage& stage, const std::int32_t* first, const std::int32_t* second) {
    set_row(registers, stage.first_offset, first, stage.colours);
    set_row(registers, stage.second_offset, second, stage.colours);
}
constexpr void get_offsets(const auto& registers, const ClippingStage& stage, std::int32_t* first, std::int32_t* second) {
    get_row(registers, stage.first_offset, first, stage.colours);
    get_row(registers, stage.second_offset, second, stage.colours);
}
constexpr void set_clips(auto&& registers, const ClippingStage& stage, const std::int32_t* min, const std::uint32_t* max) {
    set_row(registers, stage.clip_min, min, stage.colours);
    set_row(registers, stage.clip_max, max, stage.colours);
}
constexpr void get_clips(const auto& registers, const ClippingStage& stage, std::int32_t* min, std::uint32_t* max) {
    get_row(registers, stage.clip_min, min, stage.colours);
    get_row(registers, stage.clip_max, max, stage.colours);
}
constexpr void get_clip_counts(const auto& registers, const ClippingStage& stage, std::uint32_t* low, std::uint32_t* high) {
    get_row(registers, stage.low_count, low, stage.colours);
    get_row(registers, stage.high_count, high, stage.colours);
}

} // namespace isp
