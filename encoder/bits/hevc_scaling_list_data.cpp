/*
 * Writes the scaling lists of all four block sizes, each either as a prediction or coefficient by
 * coefficient.
 */
#include "encoder/bits/hevc_scaling_list_data.h"

void write_scaling_list_data(WriteBits& writer, const HEVC_SCALING_LIST_PARAMS& lists) {
    for (std::uint32_t size = 0; size < 4; ++size)
        // 32x32 blocks have luma lists only.
        for (std::uint32_t matrix = 0; matrix < 6; matrix += size == 3 ? 3 : 1) {
            writer.write_flag(lists.scaling_list_pred_mode_flag[size][matrix]);
            if (!lists.scaling_list_pred_mode_flag[size][matrix]) {
                writer.write_ue(lists.scaling_list_pred_matrix_id_delta[size][matrix]);
                continue;
            }
            // Only the two larger sizes have a DC value, so the first index starts at 0 with size
            // 2.
            if (size >= 2) writer.write_se(lists.scaling_list_dc_coef_minus8[size - 2][matrix]);
            for (std::uint32_t i = 0; i < (size == 0 ? 16 : 64); ++i)
                writer.write_se(lists.scaling_list_delta_coef[size][matrix][i]);
        }
}
