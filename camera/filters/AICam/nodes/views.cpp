/*
 * Holds the work on buffers that the nodes share, together with small helpers for reporting models
 * and naming procedures. The conversions check shape and format first and then write floats row by
 * row. The resize enlarges only a chosen part of each plane, with cubic weights that Taps works
 * out for each axis. Mismatched shapes and formats are caught by assertions, not by return values,
 * so callers must pass buffers that fit.
 */
#include "camera/filters/AICam/nodes/views.h"

#include "pellum/objects/CLogger.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdio>
#include <cstring>

namespace {

void check_conversion(const BmBuffer& input, const BmBuffer& output, std::uint32_t format) {
    PELLUM_CHECK_TEXT(ASSERT, "Buffer heights mismatch!",
                      input.height == output.height && input.width == output.width);
    PELLUM_CHECK_TEXT(ASSERT, "Incorrect input buffer pixel format!", input.pixelFormat == format);
    PELLUM_CHECK_TEXT(ASSERT, "Incorrect output buffer pixel format!",
                      output.pixelFormat == kBmBufferPixelFormatType_Float);
}

// The rows are looked up one at a time and only width elements of each are touched. The integer
// conversions pass a function that takes a float, so values are widened before they are scaled.
template <class Element, class Convert>
void convert(const BmBuffer& input, const BmBuffer& output, Convert convert_element) {
    for (std::uint32_t y = 0; y < input.height; ++y) {
        const auto* const from = Row<const Element>(input, y);
        std::transform(from, from + input.width, Row<float>(output, y), convert_element);
    }
}

float from_half(std::uint16_t half) {
    // The parts of a half are 1 bit of sign, 5 of exponent and 10 of fraction. The sign is moved
    // to the top bit and joined at the end, so that negative zero keeps it.
    const std::uint32_t sign = (half & 0x8000u) << 16, exponent = half >> 10 & 31,
                        fraction = half & 1023;
    std::uint32_t bits = fraction << 13;
    // An exponent of 0 means a fraction without the leading one, counted in steps of 2^-24. The
    // product is an exact float, and 0 comes out as 0.
    if (exponent == 0)
        bits = std::bit_cast<std::uint32_t>(static_cast<float>(fraction) * 0x1p-24f);
    else if (exponent == 31)
        bits |= 0x7f800000 | (fraction != 0 ? 0x400000 : 0); // not a number is quiet
    else
        bits |= (exponent + 112) << 23;
    return std::bit_cast<float>(sign | bits);
}

/// Four neighbours along an axis of the source, and their weights.
struct Taps {
    std::uint32_t at[4];
    float weights[4];

    // The first and last places of both sizes fall on each other. Position 45 of 89 over a source
    // of 23 lies at 45 * 22 / 88 = 11.25, so the taps are 10, 11, 12 and 13 at distances 1.25,
    // 0.25, 0.75 and 1.75.
    Taps(std::uint32_t position, std::uint32_t from, std::uint32_t to) {
        const float scale =
            to > 1 ? static_cast<float>(from - 1) / static_cast<float>(to - 1) : 0.0f;
        const float exact = static_cast<float>(position) * scale, whole = std::floor(exact);
        const float rest = std::clamp(exact - whole, 0.0f, 1.0f);
        const float distances[] = {1 + rest, rest, 1 - rest, 2 - rest};
        for (int i = 0; i < 4; ++i) {
            // Beyond the ends the outermost element is repeated. The weights still add up to 1, so
            // a flat source stays flat up to its edge.
            at[i] = static_cast<std::uint32_t>(
                std::clamp(static_cast<int>(whole) + i - 1, 0, static_cast<int>(from) - 1));
            const float d = distances[i];
            // A cubic with one piece up to distance 1 and another from 1 to 2. For the distances
            // 1.25, 0.25, 0.75 and 1.75 it gives about -0.105, 0.879, 0.262 and -0.035. The
            // negative weights let a result rise above its neighbours, so a peak can lie between
            // two source places.
            weights[i] =
                d <= 1 ? (1.25f * d - 2.25f) * d * d + 1 : ((-0.75f * d + 3.75f) * d - 6) * d + 3;
        }
    }
};

} // namespace

void bmBufferConvertInt8ToFloat(const BmBuffer& input, const BmBuffer& output, float scale,
                                float offset) {
    check_conversion(input, output, kBmBufferPixelFormatType_Int8);
    convert<std::int8_t>(input, output, [=](float value) { return value * scale + offset; });
}

void bmBufferConvertUInt8ToFloat(const BmBuffer& input, const BmBuffer& output, float scale,
                                 float offset) {
    check_conversion(input, output, kBmBufferPixelFormatType_UInt8);
    convert<std::uint8_t>(input, output, [=](float value) { return value * scale + offset; });
}

void bmBufferConvertHalfToFloat(const BmBuffer& input, const BmBuffer& output) {
    check_conversion(input, output, kBmBufferPixelFormatType_Half);
    convert<std::uint16_t>(input, output, from_half);
}

void bmBufferPartialResizeCHW(const BmBuffer& source, std::uint32_t planes, BmRange rows,
                              BmRange columns, const BmBuffer& destination) {
    // Has to come before the checks, which divide by the number of planes.
    if (planes == 0) return;
    PELLUM_CHECK_TEXT(ASSERT, "Invalid source buffer height!",
                      source.height % planes == 0 && destination.height % planes == 0);
    // The planes are stacked one below the other, so each has an equal share of the buffer's
    // height.
    const std::uint32_t height = source.height / planes, resized = destination.height / planes;
    PELLUM_CHECK_TEXT(ASSERT, "Invalid source buffer size!", height > 0 && source.width > 0);
    PELLUM_CHECK_TEXT(ASSERT, "Invalid destination buffer width!",
                      destination.width >= source.width && columns.end <= destination.width);
    PELLUM_CHECK_TEXT(ASSERT, "Invalid destination buffer height!",
                      resized >= height && rows.end <= resized);
    PELLUM_CHECK_TEXT(ASSERT, "Unexpected pixel format!",
                      source.pixelFormat == kBmBufferPixelFormatType_Float &&
                          destination.pixelFormat == kBmBufferPixelFormatType_Float);

    // The whole destination is cleared, not only the ranges, so places outside them read as 0.
    // Source and destination must not overlap, as the source is read afterwards.
    for (std::uint32_t y = 0; y < destination.height; ++y)
        std::memset(Row<float>(destination, y), 0, destination.width * sizeof(float));
    for (std::uint32_t x = columns.first; x < columns.end; ++x) {
        const Taps across(x, source.width, destination.width);
        for (std::uint32_t y = rows.first; y < rows.end; ++y) {
            const Taps down(y, height, resized);
            for (std::uint32_t plane = 0; plane < planes; ++plane) {
                float sum = 0;
                for (int i = 0; i < 4; ++i) {
                    // The taps are clamped to the height of one plane before its start is added,
                    // so no plane reads from its neighbour.
                    const float* const from = Row<float>(source, plane * height + down.at[i]);
                    float line = 0;
                    for (int j = 0; j < 4; ++j)
                        line += across.weights[j] * from[across.at[j]];
                    sum += down.weights[i] * line;
                }
                Row<float>(destination, plane * resized + y)[x] = sum;
            }
        }
    }
}

// Adds one entry to the list of models in a result. A full list is left unchanged and gives false.
bool AppendModel(AcV1ModelInfo& info, const char* name, const char* version) {
    if (info.numModels >= std::size(info.names)) {
        PELLUM_ERROR(10, "AcV1Result modelInfo.numModels (%d) out of bounds!", info.numModels);
        return false;
    }
    const auto copy = [](auto& to, const char* from) {
        // Longer text is cut, and the zeros written before it always leave one at the end.
        std::memset(to, 0, sizeof(to));
        std::memcpy(to, from, strnlen(from, sizeof(to) - 1));
    };
    // There is one hash for the whole result, so each call writes it again.
    copy(info.commitHash, AcV1CommitHash());
    copy(info.names[info.numModels], name);
    copy(info.versions[info.numModels], version);
    ++info.numModels;
    return true;
}

void NameProcedures(char (&names)[CISP_AC_V1_MAX_RESULT_OBJECTS + 1][32], std::uint32_t objects) {
    // The index is the number of objects, so names[0] is not written, and objects may be at most
    // CISP_AC_V1_MAX_RESULT_OBJECTS.
    for (std::uint32_t count = 1; count <= objects; ++count)
        std::snprintf(names[count], sizeof(names[count]), "procedure_%u", unsigned{count});
}
