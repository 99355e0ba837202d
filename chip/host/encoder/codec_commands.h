#pragma once
// What only one codec's commands have: parameter sets, and slice records. The commands come zeroed.

#include "chip/host/encoder/frame_order.h"

namespace chip {

/// Bits of the picture order count in slice headers.
inline constexpr unsigned order_count_bits = 10;

void describe_session(const SessionSettings& settings, sCMirelCmdAvcInit& init);
void describe_session(const SessionSettings& settings, sCMirelCmdHevcInit& init);

void describe_frame(const SessionSettings& settings, const PlannedFrame& frame,
                    sCMirelCmdAvcEncode& encode);
void describe_frame(const SessionSettings& settings, const PlannedFrame& frame,
                    sCMirelCmdHevcEncode& encode);

inline SliceType slice_type_of(FrameType type) {
    return type == FRAME_TYPE_P ? SLICE_TYPE_P : type == FRAME_TYPE_B ? SLICE_TYPE_B : SLICE_TYPE_I;
}

/// Rows beyond the picture stay in its last slice.
inline void fill_slice_map(std::uint8_t (&map)[256], unsigned rows, unsigned slices) {
    for (unsigned row = 0; row < std::size(map); ++row)
        map[row] =
            static_cast<std::uint8_t>(std::min(row, rows - 1) * std::min(slices, rows) / rows);
}

} // namespace chip
