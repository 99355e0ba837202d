// The inverses of colour conversions.

#include "arch/saturate.h"
#include "camera/IspEngine/AlgoMisc/AlgoMisc.h"
#include "camera/IspEngine/AlgoMisc/IspMath.h"
#include "camera/records/pixel_formats.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr float matrix_unit = 4096;

IspMath::Matrix3x3 real_matrix(const std::int16_t* fixed) {
    IspMath::Matrix3x3 matrix;
    std::transform(fixed, fixed + matrix.size(), matrix.begin(),
                   [](float it) { return it / matrix_unit; });
    return matrix;
}

void write_inverse(const IspMath::Matrix3x3& matrix, std::int16_t* out) {
    std::ranges::transform(IspMath::Get3x3MatrixInverse(matrix), out, [](float it) {
        return arch::saturate<std::int16_t>(it * matrix_unit + std::copysign(0.5f, it));
    });
}

} // namespace

void AlgoMisc::CalcSBMwMixCSCOffset(const std::int32_t* clrProcCSCOffsetIn,
                                    const std::int32_t* clrProcCSCOffsetOut,
                                    std::int32_t* SBMWMixCSCOffsetIn,
                                    std::int32_t* SBMWMixCSCOffsetOut) const {
    const auto negated = [](std::int32_t it) { return static_cast<std::int32_t>(0u - it); };
    std::transform(clrProcCSCOffsetOut, clrProcCSCOffsetOut + 3, SBMWMixCSCOffsetIn, negated);
    std::transform(clrProcCSCOffsetIn, clrProcCSCOffsetIn + 3, SBMWMixCSCOffsetOut, negated);
}

void AlgoMisc::CalcSBMwMixCSCCoeffs(const std::int16_t* csc, std::int16_t* out) const {
    write_inverse(real_matrix(csc), out);
}

void AlgoMisc::CalcMBNRCSC2Coeffs(const std::int16_t* CFFCoeff, const std::uint16_t* wbgG,
                                  std::int16_t* out) const {
    const auto green = static_cast<float>((wbgG[COLOR_CHANNEL_GR] + wbgG[COLOR_CHANNEL_GB]) >> 1);
    const IspMath::Matrix3x3 gains =
        IspMath::MatrixDiag(wbgG[COLOR_CHANNEL_R] / matrix_unit, green / matrix_unit,
                            wbgG[COLOR_CHANNEL_B] / matrix_unit);
    write_inverse(IspMath::MatrixMultiply(real_matrix(CFFCoeff), gains), out);
}
