/*
 * Maps pixels of one camera to another, in two ways. Point by point, a pixel loses its lens's
 * distortion, becomes a ray, meets a plane and is projected into the other camera with that lens's
 * distortion. As a matrix, the same path is multiplied out for ideal lenses, where no tables are
 * needed.
 */
#include "camera/drivers/PDE/geometry.h"

#include <algorithm>

Matrix3 inverse(const Matrix3& a) {
    const auto& m = a.data;
    const Matrix3 adjugate = {
        m[4] * m[8] - m[5] * m[7], m[2] * m[7] - m[1] * m[8], m[1] * m[5] - m[2] * m[4],
        m[5] * m[6] - m[3] * m[8], m[0] * m[8] - m[2] * m[6], m[2] * m[3] - m[0] * m[5],
        m[3] * m[7] - m[4] * m[6], m[1] * m[6] - m[0] * m[7], m[0] * m[4] - m[1] * m[3]};
    // The first row times the adjugate's first column is the determinant, so it needn't be
    // computed on its own.
    return 1 / (Normal3{m[0], m[1], m[2]} * adjugate.column(0)).data[0] * adjugate;
}

double RegsUpdate_Interp(const double* xs, const double* ys, std::uint32_t n, double query) {
    const std::uint32_t after =
        static_cast<std::uint32_t>(std::upper_bound(xs, xs + n, query) - xs);
    // Keeps i between 0 and n - 2, so that i + 1 exists. With four points, a query past the last
    // gives i = 2, and the last segment is carried on. Fewer than two points would leave clamp
    // without a valid range.
    const std::uint32_t i = std::clamp(after, 1u, n - 1) - 1;
    return ys[i] + (ys[i + 1] - ys[i]) * ((query - xs[i]) / (xs[i + 1] - xs[i]));
}

double RegsUpdate_ApplyRadialTable(const double* from, const double* to, std::uint32_t n,
                                   double radius) {
    // At the centre the quotient would be 0 / 0; a factor of 1 leaves the point where it is.
    return radius == 0 ? 1 : RegsUpdate_Interp(from, to, n, radius) / radius;
}

Pixel RegsUpdate_ProjectToCam(const CamParams& camera, const Vector3& point) {
    const Vector3 seen = camera.R.transposed() * (point - camera.t);
    const double x = camera.efl * seen.data[0] / seen.data[2];
    const double y = camera.efl * seen.data[1] / seen.data[2];
    const double scale = RegsUpdate_ApplyRadialTable(camera.lutRadius, camera.lutScale,
                                                     camera.lutSize, std::hypot(x, y));
    return {(camera.ppx + x * scale) / camera.pixelSize,
            (camera.ppy + y * scale) / camera.pixelSize};
}

Pixel RegsUpdate_ApplyHomographyBetweenCams(double distance, const Normal3& normal,
                                            const CamParams& a, const CamParams& b, Pixel pixel) {
    const double x = a.pixelSize * pixel.x - a.ppx, y = a.pixelSize * pixel.y - a.ppy;
    // The tables go in the other way round than in RegsUpdate_ProjectToCam, which undoes the
    // distortion instead of adding it.
    const double scale =
        RegsUpdate_ApplyRadialTable(a.lutScale, a.lutRadius, a.lutSize, std::hypot(x, y));
    const Vector3 ray = a.R * Vector3{x * scale / a.efl, y * scale / a.efl, 1};
    // Solves normal (reach * ray + t) = distance for reach. A ray parallel to the plane divides by
    // 0.
    const double reach = (distance - (normal * a.t).data[0]) / (normal * ray).data[0];
    return RegsUpdate_ProjectToCam(b, reach * ray + a.t);
}

Matrix3 RegsUpdate_calcHomographyCoefficients(const CamParams& a, const CamParams& b,
                                              const Normal3& normal, double distance) {
    // Applied to a ray r and divided by normal r, this gives reach * r + a.t - b.t, the point as
    // seen from camera B. A homography's scale is free, so the division can be left out.
    const Matrix3 through = (distance - (normal * a.t).data[0]) * identity3 + (a.t - b.t) * normal;
    return normalised(b.pixels() * b.R.transposed() * through * a.R * a.rays());
}

Matrix3 RegsUpdate_calcHomographyCoefficients(const CamParams& a, const CamParams& b,
                                              double distance) {
    return RegsUpdate_calcHomographyCoefficients(a, b, {0, 0, 1}, distance);
}

Matrix3 RegsUpdate_CalcFundamentalMatrix(const CamParams& a, const CamParams& b) {
    const Matrix3 essential = cross(b.R.transposed() * (a.t - b.t)) * (b.R.transposed() * a.R);
    return b.rays().transposed() * essential * a.rays();
}
