/*
 * Turns the network's raw 8-bit outputs into a list of candidate face rectangles. For each scale
 * and default box, Logits and Planes locate that box's rows in the outputs. A coarse integer test
 * skips groups of 16 cells that can't hold a candidate; the remaining cells are decoded one by
 * one, where the exact margin decides. Candidates are appended to the caller's array by scale,
 * box, row and column, and their number is returned.
 */
#include "camera/filters/AICam/nodes/detection_decoder.h"

#include "arch/saturate.h"
#include "camera/filters/AICam/nodes/detection_network.h"
#include "camera/filters/AICam/nodes/views.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace {

using namespace detection;

/// One box's planes of an output.
struct Planes {
    const std::int8_t* first;
    // Bytes from row to row and from channel to channel. stride has to stay declared first, since
    // plane is initialized from it.
    std::uint32_t stride, plane;
    float step;

    Planes(const BmBuffer* views, std::uint32_t slot, const Scale& scale, std::uint32_t box)
        : stride(views[slot].stride), plane(stride * scale.height), step(outputs[slot].step) {
        const BmBuffer& view = views[slot];
        const std::uint32_t channels = outputs[slot].channels_a_box;
        PELLUM_CHECK_TEXT(ASSERT, "Invalid pixel format!",
                          view.pixelFormat == kBmBufferPixelFormatType_Int8);
        // Channels lie below each other, those of one box together. At the first scale, roll has
        // 12 * 2 * 55 = 1320 rows, and its second box begins at row 660.
        PELLUM_CHECK_TEXT(ASSERT, "Invalid logitsUniPosBuf.height!",
                          view.width == scale.width &&
                              view.height == channels * scale.boxes * scale.height);
        first = reinterpret_cast<const std::int8_t*>(view.data) + box * channels * plane;
    }
    const std::int8_t* Row(std::uint32_t channel, std::uint32_t y) const {
        return first + channel * plane + y * stride;
    }
    float At(std::uint32_t channel, std::uint32_t x, std::uint32_t y) const {
        return static_cast<float>(Row(channel, y)[x]) * step;
    }
    /// The first channel with the largest value.
    std::uint32_t Largest(std::uint32_t channels, std::uint32_t x, std::uint32_t y) const {
        std::uint32_t best = 0;
        for (std::uint32_t channel = 1; channel < channels; ++channel)
            if (Row(channel, y)[x] > Row(best, y)[x]) best = channel;
        return best;
    }
};

using Cells [[gnu::vector_size(16)]] = std::int8_t;
constexpr std::uint32_t cells_at_once = sizeof(Cells);

Cells load(const std::int8_t* from) {
    Cells cells;
    std::memcpy(&cells, from, sizeof(cells));
    return cells;
}

/// The logits of one box, in all cells of a scale.
struct Logits {
    Planes faces, background;
    std::uint32_t face_channel, backgrounds;
    float margin; ///< what a face's has to be above the background's
    std::int8_t least_half_steps;

    Logits(const BmBuffer* views, const Scale& scale, const Slots& slots, std::uint32_t box)
        : faces(views, slots.faces, scale, box), background(views, slots.background, scale, box) {
        const bool apart = slots.background != slots.faces;
        face_channel = apart ? 0 : 1;
        backgrounds = apart ? outputs[slots.background].channels_a_box : 1;
        // score > t means the same as face - background > ln(t / (1 - t)), so cells can be
        // rejected without exp. For 0.1 this is ln(1/9), about -2.197.
        margin = std::log(score_threshold / (1 - score_threshold));
        // The steps of both are nearly equal: half their difference fits into a byte, and sorts
        // most cells out.
        const float slack = 129 * std::abs(faces.step - background.step);
        // The slack covers taking the face's step for the background's bytes too, which reach 128
        // in size; the -1 covers the rounding when both are halved. At the first scale this is
        // (-2.197 - 0.021) / 0.057962 / 2 - 1 = -20.1, so -21. A higher limit could lose
        // candidates, a lower one only costs time.
        least_half_steps =
            arch::saturate<std::int8_t>(std::floor((margin - slack) / faces.step / 2 - 1));
    }

    int Background(std::uint32_t x, std::uint32_t y) const {
        int largest = background.Row(0, y)[x];
        for (std::uint32_t channel = 1; channel < backgrounds; ++channel)
            largest = std::max<int>(largest, background.Row(channel, y)[x]);
        return largest;
    }
    /// False when none of the cells from x on can be a candidate.
    bool MayHave(std::uint32_t x, std::uint32_t y) const {
        // Reads 16 cells, so x + 16 must not exceed the width of the row.
        Cells largest = load(background.Row(0, y) + x);
        for (std::uint32_t channel = 1; channel < backgrounds; ++channel) {
            const Cells other = load(background.Row(channel, y) + x);
            largest = other > largest ? other : largest;
        }
        // Lanes stay 8 bits wide, where 127 - -128 would wrap. The halves lie in -64..63, so their
        // difference fits.
        const Cells half_steps = (load(faces.Row(face_channel, y) + x) >> 1) - (largest >> 1);
        const Cells enough = half_steps >= least_half_steps;
        std::uint64_t any[2];
        std::memcpy(any, &enough, sizeof(any));
        return (any[0] | any[1]) != 0;
    }
};

/// Degrees, from 0 on.
float positive(float angle) { return angle < 0 ? angle + 360 : angle; }

} // namespace

std::uint32_t acDetV1BboxCoderDecodeAll(const BmBuffer* views, AcDetV1Rect* rects) {
    AcDetV1Rect* next = rects;
    for (std::uint32_t s = 0; s < scale_count; ++s) {
        const Scale& scale = scales[s];
        const Slots slots = SlotsOf(s);
        for (std::uint32_t box = 0; box < scale.boxes; ++box) {
            const Logits logits(views, scale, slots, box);
            const Planes offsets(views, slots.offsets, scale, box);
            const Planes rolls(views, slots.roll, scale, box), yaws(views, slots.yaw, scale, box);
            const float width = scale.box_sizes[box] / input_width;
            const float height = scale.box_sizes[box] / input_height;

            const auto decode = [&](std::uint32_t x, std::uint32_t y) {
                const float face = logits.faces.At(logits.face_channel, x, y);
                const float background =
                    static_cast<float>(logits.Background(x, y)) * logits.background.step;
                // Still needed after the coarse test, which passes a whole group for one cell and
                // rounds in favour of candidates.
                if (!(face - background > logits.margin)) return;
                const float strength = std::exp(face);
                const float score = strength / (std::exp(background) + strength);
                const float dx = offsets.At(0, x, y), dy = offsets.At(1, x, y);
                const float w = width * std::exp(offsets.At(2, x, y));
                const float h = height * std::exp(offsets.At(3, x, y));
                // Offsets move the centre by shares of the default box. If they are 0, x = 1 at
                // the first scale has its centre at 7.5 + 8 = 15.5 pixels and its left edge at
                // 15.5 - 17.92 / 2 = 6.54.
                const float left =
                    (scale.first_x + scale.stride * static_cast<float>(x)) / input_width +
                    width * dx - w / 2;
                const float top =
                    (scale.first_y + scale.stride * static_cast<float>(y)) / input_height +
                    height * dy - h / 2;
                // Roll bin 0 becomes 180 degrees, 6 becomes 0, and 7 becomes -30 and thus 330. Yaw
                // bins 0 to 4 become 270, 315, 0, 45 and 90.
                const auto roll = static_cast<float>(rolls.Largest(roll_bins, x, y));
                const auto yaw = static_cast<float>(yaws.Largest(yaw_bins, x, y));
                *next++ = {.x1 = left,
                           .y1 = top,
                           .x2 = left + w,
                           .y2 = top + h,
                           .category = 1,
                           .rank = (1 - score) + std::sqrt(dx * dx + dy * dy),
                           .score = score,
                           .roll = positive(180 - 360.0f / roll_bins * roll),
                           .yaw = positive(225.0f / yaw_bins * yaw - 90)};
            };
            for (std::uint32_t y = 0; y < scale.height; ++y) {
                std::uint32_t x = 0;
                while (x < scale.width) {
                    // Of 73 cells, the last group is 64 to 72: the test looks at 57 to 72, but
                    // decoding starts at 64, so no cell is decoded twice. Rows of fewer than 16
                    // cells are decoded without the test.
                    const std::uint32_t end = std::min(x + cells_at_once, scale.width);
                    // The last group begins among the cells before it.
                    if (scale.width < cells_at_once || logits.MayHave(end - cells_at_once, y))
                        for (; x < end; ++x)
                            decode(x, y);
                    x = end;
                }
            }
        }
    }
    return static_cast<std::uint32_t>(next - rects);
}
