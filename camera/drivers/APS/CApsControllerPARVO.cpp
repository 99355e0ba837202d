/*
 * Computes an open-loop drive: the reference passes a 70 Hz low-pass, and the result goes through
 * the lens's inverse and two creep filters whose outputs add up. setPlantModel supplies the
 * inverse and the creep; the measurement plays no part.
 */
#include "camera/drivers/APS/CApsControllerPARVO.h"

#include "camera/numerics/plant.h"

namespace {

constexpr float parvo_period = 0.001f;

} // namespace

CApsControllerPARVO::CApsControllerPARVO() {
    sStateSpace2nd m;
    C2dReso2ndOrderModel(70, 0.9f, parvo_period, &m);
    static_cast<sBiquadCoeff&>(smooth_) = {0, m.b1, m.a12 * m.b2 - m.a22 * m.b1, m.a11 + m.a22,
                                           m.a12 * m.a21 - m.a11 * m.a22};
}

// Only coefficients change, not the filters' memory, so a model may be swapped between two samples
// of a run.
void CApsControllerPARVO::setPlantModel(const parvoModel_t& model) {
    // Without a resonance the lens is taken to follow its drive.
    sBiquadCoeff& inverse = inverse_;
    inverse = {1, 0, 0, 0, 0};
    if (model.IsResonance()) {
        // The lens answers a sample late, which the smoothing makes up for.
        sStateSpace2nd m;
        C2dReso2ndOrderModel(model.f0, model.zeta, parvo_period, &m);
        // The lens's poles become zeros over b1, which must not be 0, and its zero becomes the
        // pole.
        inverse = {1 / m.b1, -(m.a11 + m.a22) / m.b1, (m.a11 * m.a22 - m.a12 * m.a21) / m.b1,
                   m.a22 - m.a12 * m.b2 / m.b1, 0};
    }
    static_cast<sLeadCoeff&>(creep1_) = {model.creepGain1, model.creepPole1};
    static_cast<sLeadCoeff&>(creep2_) = {model.creepGain2, model.creepPole2};
}

float CApsControllerPARVO::run(float reference, float) {
    const float smooth = CalculateBiquadFilter(reference, &smooth_);
    return CalculateBiquadFilter(smooth, &inverse_) + CalculateLeadFilter(smooth, &creep1_) +
           CalculateLeadFilter(smooth, &creep2_);
}

void CApsControllerPARVO::init(float position) {
    SettleBiquadFilter(position, &smooth_);
    SettleBiquadFilter(smooth_.y1, &inverse_);
    // Needs smooth_ settled first. A last input at the place and a last output of 0 mean that no
    // creep is under way.
    creep1_.x1 = creep2_.x1 = smooth_.y1;
    creep1_.y1 = creep2_.y1 = 0;
}

void CApsControllerPARVO::reset() {
    ResetBiquadFilter(&smooth_);
    ResetBiquadFilter(&inverse_);
    ResetLeadFilter(&creep1_);
    ResetLeadFilter(&creep2_);
}
