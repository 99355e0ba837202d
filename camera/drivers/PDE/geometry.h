#pragma once
// How the pictures of two cameras relate. A camera looks along its own z axis; its pose takes its
// axes to the common ones: X = R x + t. Pixels are those of the picture that is processed. Nothing
// here checks for views that can't be: their results aren't numbers.

#include <cmath>
#include <cstdint>

template <unsigned Rows, unsigned Columns, class Real = double>
struct MatrixMxN {
    Real data[Rows * Columns] = {}; ///< row after row

    constexpr Real& at(unsigned row, unsigned column) { return data[row * Columns + column]; }
    constexpr Real at(unsigned row, unsigned column) const { return data[row * Columns + column]; }
    constexpr MatrixMxN<Columns, Rows, Real> transposed() const {
        MatrixMxN<Columns, Rows, Real> result;
        for (unsigned i = 0; i < Rows * Columns; ++i)
            result.at(i % Columns, i / Columns) = data[i];
        return result;
    }
    constexpr MatrixMxN<Rows, 1, Real> column(unsigned which) const {
        MatrixMxN<Rows, 1, Real> result;
        for (unsigned i = 0; i < Rows; ++i)
            result.data[i] = at(i, which);
        return result;
    }
};

template <unsigned Rows, unsigned Inner, unsigned Columns, class Real>
constexpr MatrixMxN<Rows, Columns, Real> operator*(const MatrixMxN<Rows, Inner, Real>& a,
                                                   const MatrixMxN<Inner, Columns, Real>& b) {
    MatrixMxN<Rows, Columns, Real> result;
    for (unsigned i = 0; i < Rows; ++i)
        for (unsigned j = 0; j < Columns; ++j)
            for (unsigned k = 0; k < Inner; ++k)
                result.at(i, j) += a.at(i, k) * b.at(k, j);
    return result;
}
template <unsigned Rows, unsigned Columns, class Real>
constexpr MatrixMxN<Rows, Columns, Real> operator*(Real scale, MatrixMxN<Rows, Columns, Real> a) {
    for (Real& element : a.data)
        element *= scale;
    return a;
}
template <unsigned Rows, unsigned Columns, class Real>
constexpr MatrixMxN<Rows, Columns, Real> operator+(MatrixMxN<Rows, Columns, Real> a,
                                                   const MatrixMxN<Rows, Columns, Real>& b) {
    for (unsigned i = 0; i < Rows * Columns; ++i)
        a.data[i] += b.data[i];
    return a;
}
template <unsigned Rows, unsigned Columns, class Real>
constexpr MatrixMxN<Rows, Columns, Real> operator-(const MatrixMxN<Rows, Columns, Real>& a,
                                                   const MatrixMxN<Rows, Columns, Real>& b) {
    return a + Real{-1} * b;
}

using Vector3 = MatrixMxN<3, 1>;
using Normal3 = MatrixMxN<1, 3>;
using Matrix3 = MatrixMxN<3, 3>;
inline constexpr Matrix3 identity3 = {1, 0, 0, 0, 1, 0, 0, 0, 1};

constexpr double dot(const Vector3& a, const Vector3& b) { return (a.transposed() * b).data[0]; }
inline double length(const Vector3& a) { return std::sqrt(dot(a, a)); }
/// The product with it is the cross product with `a`.
constexpr Matrix3 cross(const Vector3& a) {
    const auto& [x, y, z] = a.data;
    return {0, -z, y, z, 0, -x, -y, x, 0};
}
/// A matrix without a determinant gives nothing but infinities and not-a-number.
Matrix3 inverse(const Matrix3& a);
/// The same map between pictures, with a last element of 1.
inline Matrix3 normalised(const Matrix3& homography) {
    Matrix3 result = homography;
    for (double& element : result.data)
        element /= homography.data[8];
    return result;
}

namespace MathLibs {

/// A camera's model. All lengths are in millimetres, the principal point and the radii as well.
template <class Real>
struct _CamParams {
    /// An ideal lens shows everything where it is.
    static constexpr Real undistorted[2] = {0, 1};

    Real efl = 0; ///< focal length
    Real ppx = 0, ppy = 0;
    /// Two ascending tables, which belong to whoever has given them: the radius at which an ideal
    /// lens shows a ring, and the one at which this lens does.
    std::uint32_t lutSize = 2;
    const Real* lutRadius = undistorted;
    const Real* lutScale = undistorted;
    Real pixelSize = 0;
    MatrixMxN<3, 1, Real> t;
    MatrixMxN<3, 3, Real> R = identity3;
    std::uint32_t width = 0, height = 0;             ///< of the picture that is processed
    std::uint32_t sensorWidth = 0, sensorHeight = 0; ///< of the one that the sensor gives

    Real cx() const { return ppx / pixelSize; } ///< the principal point in pixels
    Real cy() const { return ppy / pixelSize; }
    /// From a ray's x / z and y / z to a pixel, and back.
    MatrixMxN<3, 3, Real> pixels() const {
        return {efl / pixelSize, 0, cx(), 0, efl / pixelSize, cy(), 0, 0, 1};
    }
    MatrixMxN<3, 3, Real> rays() const {
        return {pixelSize / efl, 0, -ppx / efl, 0, pixelSize / efl, -ppy / efl, 0, 0, 1};
    }
    /// Counts pixels from the middle of a picture such as `picture` has.
    void centre(const _CamParams& picture) {
        ppx -= picture.pixelSize * picture.width / 2;
        ppy -= picture.pixelSize * picture.height / 2;
    }
};

} // namespace MathLibs
using CamParams = MathLibs::_CamParams<double>;

struct Pixel {
    double x, y;
};

/// The curve through n ascending points, two or more, straight between and beyond them.
double RegsUpdate_Interp(const double* xs, const double* ys, std::uint32_t n, double query);

/// By how much a point moves away from the principal point if its radius is looked up in one of
/// a lens's tables, and found in the other.
double RegsUpdate_ApplyRadialTable(const double* from, const double* to, std::uint32_t n,
                                   double radius);

/// Where a camera shows a point of the common axes, with its lens's distortion.
Pixel RegsUpdate_ProjectToCam(const CamParams& camera, const Vector3& point);

/// Where camera B shows what camera A shows at a pixel, if that lies on the plane normal X =
/// distance. Both lenses' distortions count.
Pixel RegsUpdate_ApplyHomographyBetweenCams(double distance, const Normal3& normal,
                                            const CamParams& a, const CamParams& b, Pixel pixel);

/// The same for ideal lenses, as a matrix.
Matrix3 RegsUpdate_calcHomographyCoefficients(const CamParams& a, const CamParams& b,
                                              const Normal3& normal, double distance);
/// The plane z = distance.
Matrix3 RegsUpdate_calcHomographyCoefficients(const CamParams& a, const CamParams& b,
                                              double distance);

/// F with b F a = 0 for all pixels a and b that show the same point.
Matrix3 RegsUpdate_CalcFundamentalMatrix(const CamParams& a, const CamParams& b);
