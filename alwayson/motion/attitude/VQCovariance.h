#pragma once
// The covariance of the attitude's error, as U D U' with a unit upper-triangular U. In this form it
// stays positive in single precision, though heading and tilt differ by many orders.

#include "alwayson/motion/core/geometry.h"
#include "alwayson/motion/core/log.h"

#include <optional>

struct VQCovariance {
    float d0, d1, d2, u01, u02, u12;

    /// Nothing unless the matrix is positive definite. Only its upper half is read.
    static std::optional<VQCovariance> factored(const vq::Matrix& p) {
        VQCovariance c{};
        c.d2 = p[2].z;
        c.u12 = p[1].z / c.d2;
        c.u02 = p[0].z / c.d2;
        c.d1 = p[1].y - c.u12 * p[1].z;
        c.u01 = (p[0].y - c.u02 * p[1].z) / c.d1;
        c.d0 = p[0].x - c.u02 * p[0].z - c.u01 * c.u01 * c.d1;
        return c.isPositive("D(%zu) <= 0 non-positive definite matrix!") ? std::optional(c)
                                                                         : std::nullopt;
    }

    float trace() const { return d0 + d1 * (1 + u01 * u01) + d2 * (1 + u02 * u02 + u12 * u12); }
    /// The variance about a unit vector.
    float along(VQVector axis) const {
        const VQVector f = transformed(axis);
        return dot(f * f, {d0, d1, d2});
    }

    /// The time update, after the device has turned by `step`, with `noise` on each axis. It is
    /// Thornton's weighted Gram-Schmidt on the rows of [transition * U, I].
    void propagate(VQQuaternion step, float noise) {
        using vq::mad;
        // The transition turns the other way: its rows are the columns of the step's matrix.
        const float x2 = step.x + step.x, y2 = step.y + step.y, z2 = step.z + step.z;
        const float base = mad(step.w + step.w, step.w, -1);
        const float xy = x2 * step.y, xz = x2 * step.z, yz = y2 * step.z;
        VQVector a0 =
            transformed({mad(x2, step.x, base), mad(z2, step.w, xy), mad(-y2, step.w, xz)});
        VQVector a1 =
            transformed({mad(-z2, step.w, xy), mad(y2, step.y, base), mad(x2, step.w, yz)});
        const VQVector a2 =
            transformed({mad(y2, step.w, xz), mad(-x2, step.w, yz), mad(z2, step.z, base)});

        const VQVector weights{d0, d1, d2}, w2 = a2 * weights;
        VQCovariance next;
        next.d2 = dot(a2, w2) + noise;
        next.u12 = dot(a1, w2) / next.d2;
        next.u02 = dot(a0, w2) / next.d2;
        a1 = mad(a2, -next.u12, a1);
        a0 = mad(a2, -next.u02, a0);

        const VQVector w1 = a1 * weights;
        const float noise_12 = noise * next.u12;
        next.d1 = mad(noise_12, next.u12, dot(a1, w1) + noise);
        next.u01 = mad(noise_12, next.u02, dot(a0, w1)) / next.d1;
        a0 = mad(a1, -next.u01, a0);

        const float corner = mad(next.u01, next.u12, -next.u02);
        next.d0 =
            mad(noise, mad(corner, corner, mad(next.u01, next.u01, 1)), dot(a0 * a0, weights));
        if (next.isPositive("D[%zu] <= 0, matrix ! positive definite")) *this = next;
    }

    /// Bierman's update with three measurements, the rows of `h`. Answers the correction.
    VQVector factoredUpdate(const vq::Matrix& h, float variance, VQVector residual) {
        VQVector correction{};
        for (std::size_t row = 0; row < 3; ++row) {
            const VQVector f = transformed(h[row]);
            if (!(vq::mad(f.x * f.x, d0, variance) > 0)) { // D isn't negative: the least alpha
                VQ_log("%zu: alpha <= 0, matrix ! positive definite", row);
                return {};
            }
            correction = update(f, variance, residual[row], correction);
        }
        return correction;
    }
    /// The same for the cross matrix of a direction, whose zeros save some work. The variance is
    /// positive.
    VQVector directionUpdate(VQVector p, float variance, VQVector residual) {
        using vq::mad;
        VQVector sum = update<false>({0, -p.z, mad(-u12, p.z, p.y)}, variance, residual.x, {});
        sum = update({p.z, u01 * p.z, mad(u02, p.z, -p.x)}, variance, residual.y, sum);
        return update({-p.y, mad(-u01, p.y, p.x), mad(u12, p.x, -(u02 * p.y))}, variance,
                      residual.z, sum);
    }

  private:
    /// U' times the vector.
    VQVector transformed(VQVector h) const {
        return {h.x, vq::mad(u01, h.x, h.y), vq::mad(u12, h.y, vq::mad(u02, h.x, h.z))};
    }

    bool isPositive(const char* complaint) const {
        if (std::fmin(std::fmin(d1, d2), d0) > 0) [[likely]]
            return true;
        VQ_log(complaint, std::size_t{!(d2 > 0) ? 2u : !(d1 > 0) ? 1u : 0u});
        return false;
    }

    /// One measurement, whose row has been transformed into `f`. Answers the correction so far.
    /// Without `has_x` it is the first one, and f.x is 0.
    template <bool has_x = true>
    VQVector update(VQVector f, float variance, float residual, VQVector correction) {
        using vq::mad;
        VQVector gain{has_x ? d0 * f.x : 0, d1 * f.y, d2 * f.z};
        const float alpha0 = has_x ? mad(f.x, gain.x, variance) : variance;
        const float alpha1 = mad(f.y, gain.y, alpha0), alpha2 = mad(f.z, gain.z, alpha1);
        const float old_u01 = u01, old_u02 = u02, old_u12 = u12, pull = f.z / alpha1;
        if constexpr (has_x) {
            d0 *= variance / alpha0;
            u01 = mad(-(f.y / alpha0), gain.x, u01);
            gain.x = mad(old_u01, gain.y, gain.x);
        } else {
            gain.x = old_u01 * gain.y;
        }
        d1 *= alpha0 / alpha1;
        d2 *= alpha1 / alpha2;
        u02 = mad(-pull, gain.x, u02);
        u12 = mad(-pull, gain.y, u12);
        gain = {mad(old_u02, gain.z, gain.x), mad(old_u12, gain.z, gain.y), gain.z};
        return has_x ? mad(gain, residual / alpha2, correction) : gain * (residual / alpha2);
    }
};
