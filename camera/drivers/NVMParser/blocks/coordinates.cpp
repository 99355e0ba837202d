/*
 * Brings the pose of one camera against another into coordinate model 3. The translation changes
 * the sign of one component, x from model 1 or z from model 2. The rotation goes from degrees
 * through the matrix of Euler2Rot and back to angles by arc tangents. Both are changed in place.
 */
#include "camera/drivers/NVMParser/blocks/coordinates.h"

#include "camera/drivers/NVMParser/blocks/angles.h"
#include "camera/numerics/matrix.h"
#include "pellum/objects/CLogger.h"

namespace nvm {

void Euler2Rot(const Coordinate3D& angles, double (&matrix)[3][3]) {
    const auto x = static_cast<float>(angles.x), y = static_cast<float>(angles.y),
               z = static_cast<float>(angles.z);
    double about_x[] = {1, 0, 0, 0, cosine(x), -sine(x), 0, sine(x), cosine(x)};
    double about_y[] = {cosine(y), 0, sine(y), 0, 1, 0, -sine(y), 0, cosine(y)};
    double about_z[] = {cosine(z), -sine(z), 0, sine(z), cosine(z), 0, 0, 0, 1};
    double both[9], all[9];
    dMatrix rx{3, 3, about_x}, ry{3, 3, about_y}, rz{3, 3, about_z}, rzy{3, 3, both}, r{3, 3, all};
    dMatrixMult(&rz, &ry, &rzy);
    dMatrixMult(&rzy, &rx, &r);
    for (unsigned i = 0; i < 9; ++i)
        matrix[i / 3][i % 3] = all[i];
}

std::uint8_t CoordinateConvertByModel(const CObject& owner, std::uint8_t model,
                                      Coordinate3D& translation, Coordinate3D& rotation) {
    constexpr std::uint8_t target = 3;
    const int level = owner.DbgLevelGet();
    if (model == target) {
        PELLUM_MESSAGE(level, "%s: %s: preserving model 3", owner.NameGet(), __func__);
        return target;
    }
    if (model != 1 && model != 2) {
        PELLUM_ERROR(level, "%s: %s: unsupported model number %u", owner.NameGet(), __func__,
                     model);
        return target;
    }
    PELLUM_MESSAGE(level, "%s: %s: switching from model %u to model 3", owner.NameGet(), __func__,
                   model);
    (model == 1 ? translation.x : translation.z) *= -1;
    double r[3][3];
    const double y = model == 1 ? -rotation.y : rotation.y;
    // The new angles are read from the transpose of this matrix, thus from the inverse rotation,
    // with y and z negated. A turn of 10 degrees about one axis alone becomes 10 about x, -10
    // about z, and about y -10 from model 1 or 10 from model 2.
    Euler2Rot({-rotation.x * degree, y * degree, -rotation.z * degree}, r);
    // Never negative, so the new y stays within 90 degrees of zero.
    const double across = std::sqrt(static_cast<float>(r[1][2] * r[1][2] + r[2][2] * r[2][2]));
    rotation = {std::atan2(r[1][2], r[2][2]) / degree, std::atan2(-r[0][2], across) / -degree,
                std::atan2(r[0][1], r[0][0]) / -degree};
    return target;
}

} // namespace nvm
