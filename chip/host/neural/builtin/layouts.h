#pragma once
// Where the built-in networks read and write, as the camera's filters and decoders expect it.
// Outputs are stacks of planes, whose rows take a multiple of 64 bytes. A scale is what one step of
// an 8-bit value stands for.

#include "arch/round_up.h"
#include "chip/host/neural/procedure.h"

namespace chip::builtin {

using layer::Element, layer::Tensor;

constexpr std::uint32_t row_bytes(std::uint32_t bytes) { return arch::round_up(bytes, 64); }

/// An input of one byte a pixel, or of four: alpha, red, green and blue.
constexpr Tensor picture(std::uint32_t width, std::uint32_t height, std::uint32_t channels) {
    const std::uint32_t row = row_bytes(width * channels);
    return {{input_bar, 0}, Element::uint8, 0,   width, height,
            channels,       channels,       row, 1,     row * height};
}

constexpr Tensor planes(std::uint32_t offset, Element element, std::uint32_t width,
                        std::uint32_t height, std::uint32_t channels) {
    const std::uint32_t size = element == Element::half ? 2 : 1, row = row_bytes(size * width);
    return {{output_bar, offset},   element, 0, width, height, channels, size, row, row * height,
            row * height * channels};
}

constexpr std::uint32_t offset_of(const Tensor& it, std::uint32_t x, std::uint32_t y,
                                  std::uint32_t channel = 0, std::uint32_t object = 0) {
    return it.place.offset + x * it.column_stride + y * it.row_stride +
           channel * it.channel_stride + object * it.object_stride;
}

/// The centres of a detector's cells, along one axis, in pixels of its input.
struct Anchors {
    float first, stride;
    std::uint32_t count;
    constexpr float at(std::uint32_t n) const { return first + stride * static_cast<float>(n); }
};

/// Slot 0. The camera's recurrent stage gets weights that pass these four planes on; the others
/// are 0.
namespace face {
inline constexpr Tensor input = picture(216, 256, 1);
inline constexpr Anchors columns{15, 30, 7}, rows{16, 32, 8};
inline constexpr Tensor output = planes(0, Element::uint8, columns.count, rows.count, 128);
enum Plane : std::uint32_t {
    match, ///< 0 without a card
    dx,    ///< from the anchor to the card's centre
    dy,
    size, ///< in pixels
};
inline constexpr float offset_zero = 128, offset_scale = 0.25f; ///< of dx and dy, in pixels
} // namespace face

/// Slots 2 and 3 see a face in the middle of a crop that is 1.33 times as wide.
inline constexpr Tensor face_crop = picture(128, 128, 1);
inline constexpr float face_in_crop = 128 / 1.33f;

namespace attention {
inline constexpr Tensor output = planes(0, Element::int8, 1, 1, 2); ///< logits: open, closed
inline constexpr float scale = 0.249118f;
} // namespace attention

namespace landmarks {
inline constexpr Tensor output = planes(0, Element::int8, 16, 16, 8); ///< the last: occlusion
inline constexpr float scale = 0.103867f;
struct Point {
    float x, y; ///< from the card's centre, in its size
};
/// The eyes' inner corners, their outer ones, the nose, and the corners of the mouth.
inline constexpr Point points[] = {{-0.14f, -0.17f}, {0.14f, -0.17f}, {-0.3f, -0.17f},
                                   {0.3f, -0.17f},   {0, 0.05f},      {-0.22f, 0.25f},
                                   {0.22f, 0.25f}};
} // namespace landmarks

/// Slot 8. Its picture is of depths, which are 0 where there are none.
namespace obstruction {
inline constexpr Tensor input = picture(128, 128, 1);
inline constexpr Tensor output = planes(0, Element::int8, 32, 32, 1);
inline constexpr float scale = 0.083266f;
} // namespace obstruction

/// Slot 4.
namespace detection {
inline constexpr Tensor input = picture(597, 448, 4);
inline constexpr std::uint32_t output_size = 807'296;
struct Output {
    std::uint32_t offset;
    float scale;
};
/// Each cell has default boxes, which are squares. A box has a logit of background and one of
/// face; at the first scales those of background are an output of their own, four for each.
struct Scale {
    Anchors columns, rows;
    std::uint32_t boxes;
    float box_size[2];
    Output classes, negatives, offsets, roll, yaw;

    constexpr bool has_negatives() const { return negatives.scale != 0; }
    constexpr Tensor of(const Output& it, std::uint32_t channels_a_box) const {
        return planes(it.offset, Element::int8, columns.count, rows.count, channels_a_box * boxes);
    }
};
inline constexpr std::uint32_t negative_logits = 4, roll_bins = 12, yaw_bins = 5;
inline constexpr std::uint32_t upright_bin = 6, frontal_bin = 2;
// clang-format off
inline constexpr Scale scales[] = {
    {{7.5f, 8, 73}, {7.5f, 8, 55}, 2, {17.92f, 26.88f},
     {0x30000, 0.057962f}, {0x20000, 0.057799f}, {0x34000, 0.005789f}, {0x44000, 0.122552f}, {0x70000, 0.073238f}},
    {{27.5f, 16, 35}, {27.5f, 16, 26}, 2, {40.32f, 60.1055f},
     {0x88000, 0.086189f}, {0x84000, 0.090554f}, {0x8C000, 0.003719f}, {0x90000, 0.137043f}, {0x9C000, 0.100538f}},
    {{27.5f, 32, 18}, {43.5f, 32, 13}, 2, {89.6f, 126.714f},
     {0xA4000, 0.034199f}, {}, {0xA8000, 0.003645f}, {0xAC000, 0.12233f}, {0xB4000, 0.091969f}},
    {{59.5f, 64, 9}, {43.5f, 64, 7}, 2, {179.2f, 219.474f},
     {0xB8000, 0.031379f}, {}, {0xBC000, 0.002894f}, {0xC0000, 0.064938f}, {0xC4000, 0.068555f}},
    {{123.5f, 64, 7}, {107.5f, 64, 5}, 2, {268.8f, 329.211f},
     {0, 0.029454f}, {}, {0x4000, 0.002649f}, {0x8000, 0.071819f}, {0xC000, 0.060022f}},
    {{187.5f, 64, 5}, {171.5f, 64, 3}, 1, {403.2f, 0},
     {0x10000, 0.029641f}, {}, {0x14000, 0.002832f}, {0x18000, 0.052736f}, {0x1C000, 0.045074f}},
};
// clang-format on
} // namespace detection

/// Slots 5 and 6, for each object. A face is half as wide as its exemplar.
namespace tracker {
inline constexpr Tensor exemplar = picture(64, 64, 4), instance = picture(128, 128, 4);
/// 128 rows of 49, each of which is a window of 7 by 7.
inline constexpr Tensor template_ = {
    {output_bar, 0}, Element::half, 0, 7, 7, 128, 2, 14, 128, 16384};
/// A face that hasn't moved peaks in the middle.
inline constexpr Tensor scores = planes(0, Element::half, 23, 23, 1);
inline constexpr std::uint32_t stride = 4; ///< pixels from one score to the next
} // namespace tracker

/// Slot 7, for each object. Left and right are the face's own.
namespace attributes {
inline constexpr Tensor input = picture(128, 128, 4);
inline constexpr float face_in_crop = 128 / 1.1f;
inline constexpr std::uint32_t output_size = 104'704;
struct Output {
    Tensor tensor;
    float scale;
};
inline constexpr Output smile{planes(81920, Element::int8, 1, 1, 2), 0.063269f};
/// Logits: open, closed, occluded.
inline constexpr Output blink_left{planes(16384, Element::int8, 1, 1, 3), 0.047911f};
inline constexpr Output blink_right{planes(49152, Element::int8, 1, 1, 3), 0.061097f};
inline constexpr Output pitch{planes(32768, Element::int8, 1, 1, 4), 0.141597f};
inline constexpr Output yaw{planes(98304, Element::int8, 1, 1, 10), 0.253249f};
inline constexpr Output roll{planes(65536, Element::int8, 1, 1, 10), 0.135982f};
/// x and y of the right eye and of the left, as shares of the crop.
inline constexpr Output eyes{planes(0, Element::uint8, 1, 1, 4), 0.003369f};
} // namespace attributes

} // namespace chip::builtin
