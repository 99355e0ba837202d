/*
 * Repacks lens calibration and the live distortion state into the records of the host and of each
 * frame. The host's info record is filled by two functions, one for the lens terms and one for the
 * matrix, both in integer millionths. The other host record and the frame's get 32-bit words
 * picked by index and moved as bits, so these depend on the exact field order of the live state.
 * The two frame functions write different slots of the same record and can run in either order.
 */
#include "camera/filters/IC/algorithms/distortion_records.h"

#include "arch/saturate.h"

#include <bit>
#include <cstring>
#include <utility>

namespace ic {
namespace {

// 1.5 becomes 1500000; beyond about 2147 in either direction the value saturates.
std::int32_t millionths(double value) { return arch::saturate<std::int32_t>(value * 1e6); }

// Word i is the four bytes at 4 * i. A field added to or moved within the record shifts the
// indices used below.
auto words_of(const sDistortion& now) {
    return std::bit_cast<std::array<std::uint32_t, sizeof(now) / 4>>(now);
}

/// The doubles of a calibration aren't aligned.
double double_at(const sDistortionCalData& calibration, std::size_t offset) {
    double value;
    std::memcpy(&value, reinterpret_cast<const std::byte*>(&calibration) + offset, sizeof(value));
    return value;
}

} // namespace

bool distortion_info_fill(sCICCmdDistortionInfo& info, const sDistortionCalData& calibration) {
    constexpr std::size_t orders = 8;
    const bool fromOrder0 = calibration.version == DISTORTION_H2;
    // This comes before the first write, which is what leaves `info` untouched on failure.
    for (std::size_t i = 0; fromOrder0 && i < orders; ++i)
        if (calibration.h2.basePolynomialOrder[i] != 2 * i ||
            calibration.h2.dynPolynomialOrder[i] != 2 * i)
            return false;

    // In both layouts the numbers follow each other as they do in the answer.
    std::size_t offset =
        fromOrder0 ? offsetof(sDistortionCalData, h2.efl) : offsetof(sDistortionCalData, c3.efl);
    // Each call reads one double and moves on by 8 bytes, so the order of the calls below is the
    // order of the record.
    const auto next = [&] {
        return millionths(double_at(calibration, std::exchange(offset, offset + sizeof(double))));
    };
    info.efl = next(), info.radius = next();
    info.oc_X = next(), info.oc_Y = next();
    info.dis_oc_x = next(), info.dis_oc_y = next();
    // These modules have nothing but the approximations, each with a last term that isn't told.
    const bool approximated =
        calibration.version >= DISTORTION_V1 && calibration.version <= DISTORTION_V5;
    if (approximated) offset = offsetof(sDistortionCalData, c3.base_approx_inverse_coef);
    for (auto& polynomial : info.polynomials) {
        // Other layouts than H2 hold no term of order 0: the first coefficient keeps what the
        // caller had there, and seven are read instead of eight.
        for (std::size_t i = fromOrder0 ? 0 : 1; i < orders; ++i)
            polynomial[i] = next();
        // Skips the eighth double, so that the next polynomial starts at its own first term.
        if (approximated) next();
    }
    // Whole units here, not millionths.
    info.temperature = arch::saturate<std::int32_t>(double{calibration.calSensorTemp});
    return true;
}

void extrinsic_matrix_fill(sCICCmdDistortionInfo& info, const sDistStatic& lens) {
    for (std::size_t row = 0; row < 3; ++row)
        for (std::size_t column = 0; column < 4; ++column)
            info.extrinsicMatrix[row][column] = millionths(lens.extrinsicMatrix[row][column]);
}

void distortion_params_fill(sCIspDistortionParams& host, const sDistortion& now,
                            const sDistStatic& lens) {
    const auto p = words_of(now);
    // Fifteen words, 60 bytes, after which the matrix follows without a gap and in its own number
    // format.
    const std::uint32_t head[] = {p[0],  p[4],  p[5],  std::bit_cast<std::uint32_t>(lens.pixSizeMM),
                                  p[6],  p[9],  p[10], p[11],
                                  p[12], p[13], p[14], p[17],
                                  p[18], p[7],  p[33]};
    auto* const bytes = reinterpret_cast<std::byte*>(&host);
    std::memcpy(bytes, head, sizeof(head));
    std::memcpy(bytes + sizeof(head), lens.extrinsicMatrix, sizeof(lens.extrinsicMatrix));
}

// Doing this twice restores the old signs, so a record must pass here just once.
void extrinsic_signs_flip(sExtBaseCalData& extrinsics) {
    // Turns signs round in words of the record: upper halves of doubles, or floats.
    const auto flip = [&](std::initializer_list<std::size_t> words) {
        // Words count from 1, and the last byte of a little-endian word has the sign: word 2 ends
        // at byte 7, the top of the first double.
        for (const std::size_t word : words)
            extrinsics.bytes[4 * word - 1] ^= 0x80;
    };
    switch (extrinsics.version) {
    case EXTRINSIC_Y37:
    case EXTRINSIC_V1:
    case EXTRINSIC_V2:
    case EXTRINSIC_SENSOR_C3:
        return flip({2, 4, 8, 10});
    case EXTRINSIC_DUAL_PAIR:
        return flip({2, 4, 6, 8, 14, 16, 18, 20});
    default:
        return flip({1, 2, 4, 5});
    }
}

void frame_centres_fill(sDistortionMeta& frame, const sDistortion& now) {
    const auto p = words_of(now);
    // Fills slots 1 to 5; slots 0 and 8 are left to frame_crop_fill.
    for (std::size_t i = 1; const std::size_t word : {13, 14, 17, 18, 8})
        frame.first[i++] = p[word];
    frame.first[7] = p[6];
    frame.correction = now.cfgID;
    for (std::size_t i = 0; const std::size_t word : {19, 20, 15, 16, 21, 22, 23, 29, 30, 31})
        frame.second[i++] = p[word];
    frame.second[14] = p[35];
}

void frame_crop_fill(sDistortionMeta& frame, const sDistortion& now) {
    frame.crop = sRect16::of(now.crop);
    // The distance goes over as its bit pattern, whereas the focal length two lines on is
    // converted by value.
    frame.first[0] = std::bit_cast<std::uint32_t>(now.imageDistance);
    frame.first[8] = static_cast<std::uint32_t>(now.apsPFL);
}

} // namespace ic
