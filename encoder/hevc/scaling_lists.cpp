#include "encoder/hevc/scaling_lists.h"

#include "encoder/bits/zigzag.h"
#include "encoder/hevc/quantisation_matrices.h"

namespace {

/// Each coefficient as the difference to the one before, in 8 bits. H.265 codes lists in diagonal
/// order, always upwards; the matrices are symmetric, so the zig-zag reads the same values.
template <std::uint32_t Size>
void codeList(const std::uint8_t (&matrix)[Size][Size], std::int32_t start,
              std::int16_t (&deltas)[64]) {
    static constexpr auto kScan = zigzag<Size>();
    std::int32_t last = start;
    for (std::uint32_t i = 0; i < kScan.size(); ++i) {
        const std::int32_t coefficient = matrix[kScan[i].y][kScan[i].x];
        deltas[i] = std::int8_t(coefficient - last);
        last = coefficient;
    }
}

} // namespace

void GenerateScalingListDataPPS(HEVC_PICTURE_HEADER_PARAMS& pps) {
    constexpr std::int32_t kDc = 16;
    HEVC_SCALING_LIST_PARAMS& lists = pps.scaling_list;
    for (std::uint32_t size = 0; size < 4; ++size)
        for (std::uint32_t matrix = 0; matrix < 6; ++matrix) {
            lists.scaling_list_pred_matrix_id_delta[size][matrix] = 0;
            lists.scaling_list_pred_mode_flag[size][matrix] = 1;
            // 32x32 blocks have luma lists only.
            if (size == 3 && matrix % 3 != 0) continue;
            std::int16_t(&deltas)[64] = lists.scaling_list_delta_coef[size][matrix];
            const bool intra = matrix < 3;
            if (size == 0) {
                codeList(intra ? kIntraMatrix4x4 : kInterMatrix4x4, 8, deltas);
                continue;
            }
            // Larger blocks stretch the 8x8 matrix, with a DC value of their own to start from.
            codeList(intra ? kIntraMatrix8x8 : kInterMatrix8x8, size == 1 ? 8 : kDc, deltas);
            if (size >= 2) lists.scaling_list_dc_coef_minus8[size - 2][matrix] = kDc - 8;
        }
}
