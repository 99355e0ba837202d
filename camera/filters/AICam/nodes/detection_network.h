#pragma once
// The network that finds faces, and what its node makes of them.

#include "camera/filters/AICam/nodes/nodes.h"

#include <iterator>

namespace detection {

inline constexpr char version[] = "7.0.2";
inline constexpr std::uint32_t input_width = 597, input_height = 448;

/// Cells of a grid on the input, in its pixels, with one or two default boxes each.
struct Scale {
    std::uint32_t width, height;
    float first_x, first_y, stride;
    std::uint32_t boxes;
    float box_sizes[2]; ///< they are squares

    constexpr std::uint32_t Candidates() const { return width * height * boxes; }
};
inline constexpr Scale scales[] = {
    {73, 55, 7.5f, 7.5f, 8, 2, {17.92f, 26.88f}},
    {35, 26, 27.5f, 27.5f, 16, 2, {40.32f, 60.1055f}},
    {18, 13, 27.5f, 43.5f, 32, 2, {89.6f, 126.714f}},
    {9, 7, 59.5f, 43.5f, 64, 2, {179.2f, 219.474f}},
    {7, 5, 123.5f, 107.5f, 64, 2, {268.8f, 329.211f}},
    {5, 3, 187.5f, 171.5f, 64, 1, {403.2f}},
};
inline constexpr std::uint32_t scale_count = std::size(scales);
inline constexpr std::uint32_t candidate_count = [] {
    std::uint32_t sum = 0;
    for (const Scale& scale : scales)
        sum += scale.Candidates();
    return sum;
}();
static_assert(candidate_count == 10529);

inline constexpr std::uint32_t roll_bins = 12, yaw_bins = 5;

struct Output {
    const char* name;
    std::uint32_t scale, channels_a_box;
    float step; ///< what one step of its 8-bit values stands for
};
/// Each cell has a logit of background and one of face for each box. At the first scales the faces'
/// stand apart from the background's, which are four.
inline constexpr Output outputs[] = {
    {"block4_box/conv_cls_pos", 0, 1, 0.057962f},
    {"block4_box/conv_cls_neg", 0, 4, 0.057799f},
    {"block7_box/conv_cls_pos", 1, 1, 0.086189f},
    {"block7_box/conv_cls_neg", 1, 4, 0.090554f},
    {"block8_box/conv_cls/Conv2D/q", 2, 2, 0.034199f},
    {"block9_box/conv_cls/Conv2D/q", 3, 2, 0.031379f},
    {"block10_box/conv_cls/Conv2D/q", 4, 2, 0.029454f},
    {"block11_box/conv_cls/Conv2D/q", 5, 2, 0.029641f},
    {"block4_box/conv_loc/Conv2D/q", 0, 4, 0.005789f},
    {"block7_box/conv_loc/Conv2D/q", 1, 4, 0.003719f},
    {"block8_box/conv_loc/Conv2D/q", 2, 4, 0.003645f},
    {"block9_box/conv_loc/Conv2D/q", 3, 4, 0.002894f},
    {"block10_box/conv_loc/Conv2D/q", 4, 4, 0.002649f},
    {"block11_box/conv_loc/Conv2D/q", 5, 4, 0.002832f},
    {"block4_box/conv_roll/Conv2D/q", 0, roll_bins, 0.122552f},
    {"block7_box/conv_roll/Conv2D/q", 1, roll_bins, 0.137043f},
    {"block8_box/conv_roll/Conv2D/q", 2, roll_bins, 0.12233f},
    {"block9_box/conv_roll/Conv2D/q", 3, roll_bins, 0.064938f},
    {"block10_box/conv_roll/Conv2D/q", 4, roll_bins, 0.071819f},
    {"block11_box/conv_roll/Conv2D/q", 5, roll_bins, 0.052736f},
    {"block4_box/conv_yaw/Conv2D/q", 0, yaw_bins, 0.073238f},
    {"block7_box/conv_yaw/Conv2D/q", 1, yaw_bins, 0.100538f},
    {"block8_box/conv_yaw/Conv2D/q", 2, yaw_bins, 0.091969f},
    {"block9_box/conv_yaw/Conv2D/q", 3, yaw_bins, 0.068555f},
    {"block10_box/conv_yaw/Conv2D/q", 4, yaw_bins, 0.060022f},
    {"block11_box/conv_yaw/Conv2D/q", 5, yaw_bins, 0.045074f},
};
static_assert(std::size(outputs) == kAICamV1NumSym);

/// Where a scale's outputs are.
struct Slots {
    std::uint32_t faces, background, offsets, roll, yaw;
};
constexpr Slots SlotsOf(std::uint32_t scale) {
    constexpr std::uint32_t apart = 2;
    const std::uint32_t faces = scale < apart ? 2 * scale : apart + scale;
    return {faces, scale < apart ? faces + 1 : faces, 8 + scale, 14 + scale, 20 + scale};
}

inline constexpr std::uint32_t max_results = CISP_AC_V1_MAX_RESULT_OBJECTS;
inline constexpr float score_threshold = 0.1f;      ///< of candidates
inline constexpr float detection_threshold = 0.55f; ///< of faces
inline constexpr float merge_threshold = 0.6f, merge_distance_weight = 1;
inline constexpr float nms_threshold = 0.45f;
inline constexpr float small_rect_overlap = 0.55f, small_rect_area_ratio = 0.8f;
inline constexpr float low_merge_iou = 0.3f;
inline constexpr std::uint32_t low_merge_gap = 5, low_merge_min = 10;
/// So many good candidates come of a senseless picture.
inline constexpr std::uint32_t overload_candidates = 500;
inline constexpr float overload_score = 0.4f;

} // namespace detection
