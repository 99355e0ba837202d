/*
 * Finds which Hall sensor of a stabiliser follows which coil, and works out the positions of the
 * lens's stops from the sensors' readings there. DetectHxBxAlignment settles the pairing and the
 * signs from the angles. ComputeHardStop relies on both to put the readings in the order of the
 * axes before it turns them into positions, so it must be called on an alignment that has been
 * detected.
 */
#include "camera/drivers/NVMParser/sectioned/hall_alignment.h"

#include "camera/drivers/NVMParser/blocks/angles.h"

namespace nvm::galdrin {

HallAlignment DetectHxBxAlignment(const AlignmentDetectParams& params) {
    constexpr float twenty_degrees = 0.34906584f;
    const auto between = [](float hall, float coil) {
        return static_cast<float>((hall - coil) * degree);
    };
    // The sine's size ignores direction, so H0 pairs with B1 within 20 degrees of either end of
    // its line: at 185 against 0 it is 0.087, below 0.342, and the cosine then makes the sign -1.
    const bool direct =
        std::fabs(sine(between(params.angleH0, params.angleB1))) < sine(twenty_degrees);
    const auto sign = [&](float hall, float coil) {
        return cosine(between(hall, coil)) > 0 ? 1 : -1;
    };
    return {.swapHx = !direct,
            .signHx = {sign(direct ? params.angleH0 : params.angleH1, params.angleB1),
                       sign(direct ? params.angleH1 : params.angleH0, params.angleB2)},
            .couplingHx = direct ? params.couplingDirect : params.couplingCrossed};
}

std::array<std::int32_t, OIS_STOPS>
HallAlignment::ComputeHardStop(const sOisCalData& cal, StopRule rule, Pair centre,
                               const QuadParams (&drive)[2], const QuadParams (&hall)[2]) const {
    std::array<std::int32_t, OIS_STOPS> stops;
    for (unsigned stop = 0; stop < OIS_STOPS; ++stop) {
        const bool along_x = stop < OIS_STOP_PY;
        const Pair readings = CheckHxSignFlip(hall[0][stop], hall[1][stop], true);
        Pair terms, gains;
        for (unsigned axis = 0; axis < 2; ++axis) {
            const double field = drive[axis][stop] * static_cast<float>(cal.emCoupling[axis]);
            terms[axis] = static_cast<float>(readings[axis] - (field / 65536 + centre[axis]));
            gains[axis] = (along_x ? cosine : sine)(cal.radiansFromXtoH[axis]) *
                          (static_cast<float>(cal.hToMicrons[axis]) / 256);
        }

        const float* const quads[] = {along_x ? cal.gld_H0_quad_x : cal.gld_H0_quad_y,
                                      along_x ? cal.gld_H1_quad_x : cal.gld_H1_quad_y};
        float position = gains[0] * terms[0] + gains[1] * terms[1];
        // Each pass takes the correction at the position found so far, starting from the linear
        // estimate.
        for (unsigned pass = 0; pass < rule.iterations; ++pass) {
            const float u = position / 256 / cal.calFudgeFactor;
            const auto part = [&](unsigned axis) {
                const float linear = u * quads[axis][0];
                const float correction = rule.limitCorrection ? limited(linear, gains[axis], stop)
                                                              : linear + u * (u * quads[axis][1]);
                return (gains[axis] + correction) * terms[axis];
            };
            position = outward(part(0) + part(1), stop, rule.minStop);
        }
        // Applied here too because with no iterations the loop hasn't done it.
        stops[stop] = whole(outward(position, stop, rule.minStop));
    }
    return stops;
}

} // namespace nvm::galdrin
