/*
 * Works out where one camera of a pair sees what the other has at a given pixel. The calibration
 * record yields a pose, the pose a matrix of three rows and four columns, and the matrix carries a
 * pixel of src over to dst for a plane at a given distance. The axes' signs chosen for the matrix
 * and the minus before its last column in the projection belong together. The remaining functions
 * fit sizes and round, and no state is kept.
 */
#include "camera/drivers/Distortion/pair_geometry.h"

#include "arch/saturate.h"

#include <cmath>

std::optional<PairPose> pair_pose_of(const sExtBaseCalData& it, unsigned pair) {
    // The layouts named here hold a single pose and ignore `pair`; it counts only for the default
    // case, where it is an index.
    switch (it.version) {
    case EXTRINSIC_Y37:
    case EXTRINSIC_V1:
    case EXTRINSIC_V2:
        return PairPose{it.single.transX, it.single.transY, it.single.transZ,
                        it.single.rotX,   it.single.rotY,   it.single.rotZ};
    case EXTRINSIC_SENSOR_C3:
        return PairPose{it.c3.pose[0], it.c3.pose[1], it.c3.pose[2],
                        it.c3.pose[3], it.c3.pose[4], it.c3.pose[5]};
    case EXTRINSIC_SENSOR_C4:
        return PairPose{it.c4.pose[0], it.c4.pose[1], it.c4.pose[2],
                        it.c4.pose[3], it.c4.pose[4], it.c4.pose[5]};
    default:
        // The index is checked before it is used on the arrays.
        if (pair > 1 || it.dual.pairValid[pair] == 0) return {};
        return PairPose{it.dual.transX[pair], it.dual.transY[pair], it.dual.transZ[pair],
                        it.dual.rotX[pair],   it.dual.rotY[pair],   it.dual.rotZ[pair]};
    }
}

bool calibrated_along_axis(const sExtBaseCalData& it) {
    return it.version == EXTRINSIC_SENSOR_C3 && it.c3.calibrationPosture == 1;
}

void extrinsic_matrix_make(const PairPose& pose, double (&matrix)[3][4]) {
    constexpr double pi = 3.1415926;
    const auto [tx, ty, tz, rx, ry, rz] = pose;
    const auto cosine = [](double degrees) { return std::cos(degrees * pi / 180); };
    const auto sine = [](double degrees) { return std::sin(degrees * pi / 180); };
    const double cx = cosine(rx), sx = sine(rx), cy = cosine(ry), sy = sine(ry), cz = cosine(rz),
                 sz = sine(rz);
    // About x, then y, then z.
    const double turn[3][3] = {{cz * cy, cz * sy * sx - sz * cx, cz * sy * cx + sz * sx},
                               {sz * cy, sz * sy * sx + cz * cx, sz * sy * cx - cz * sx},
                               {-sy, cy * sx, cy * cx}};
    // The factory's axes point the other way across and down.
    constexpr double sign[] = {-1, -1, 1, 1};
    for (int row = 0; row < 3; ++row) {
        const double* const r = turn[row];
        // The translation is turned along with the axes, so the fourth column is the rotation
        // applied to it. Without a rotation it is the translation itself, apart from the sign.
        const double all[] = {r[0], r[1], r[2], r[0] * tx + r[1] * ty + r[2] * tz};
        // Two flips cancel, so a zero pose still has ones on the diagonal. A tx of 10 becomes -10
        // in the last column, and seen_by_dst subtracts it again.
        for (int column = 0; column < 4; ++column)
            matrix[row][column] = sign[row] * sign[column] * all[column];
    }
}

PixelPoint seen_by_dst(const CameraView& src, const CameraView& dst, const double (&matrix)[3][4],
                       float distance, PixelPoint at) {
    const auto focal = static_cast<float>(src.focalLength);
    // The ray through the pixel, scaled to depth 1. Neither src's focal length nor the distance
    // may be 0.
    const float x = (at.x - src.centre.x) / focal, y = (at.y - src.centre.y) / focal;
    const auto along = [&](const double(&row)[4]) {
        // The point is distance * (x, y, 1), and dividing everything by the distance leaves only
        // the translation depending on it. At a distance of 1000 and 3,000 pixels of focal length,
        // a tx of 10 shifts the result by 30 pixels.
        return static_cast<float>(row[0] * x + row[1] * y + row[2] - row[3] / distance);
    };
    const float scale = static_cast<float>(dst.focalLength) / along(matrix[2]);
    return {dst.centre.x + scale * along(matrix[0]), dst.centre.y + scale * along(matrix[1])};
}

sRectSize cut_to_shape(sRectSize sensor, sRectSize output) {
    // These three are divisors below; the sensor's width isn't, so it goes unchecked.
    if (output.width == 0 || output.height == 0 || sensor.height == 0) return {};
    // Width to height with 8 fraction bits. For 1440 x 810 out of 4032 x 3024 that is 455 against
    // 341, so the width stays and the height becomes 810 * 4032 / 1440 = 2268.
    if ((output.width << 8) / output.height < (sensor.width << 8) / sensor.height)
        sensor.width = output.width * sensor.height / output.height;
    else
        sensor.height = output.height * sensor.width / output.width;
    return sensor;
}

int nearest(float value) { return arch::saturate<int>(std::round(value)); }
