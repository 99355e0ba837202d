/*
 * Works out from a module's record which height a coil code gives and how far gravity shifts it.
 * Calibrate sets every field that the queries read, so it must run first. HeightOf then brings a
 * code to its value with the lens facing up, reads the height curve within the measured ends and
 * holds the result between the stops.
 */
#include "camera/drivers/FOCUS/position/CoilModel.h"

#include <algorithm>

namespace focus {

namespace {

constexpr float usual_bottom = 20, usual_top = 220; // µm
constexpr float facing_down = -0.25f;               // g

} // namespace

std::optional<Stops> stops_of(const sApsCalData& data) {
    // Only a top stop of exactly 0 counts as unmeasured; the bottom stop isn't tested.
    if (data.aps_topEndStop_zPos == 0) return std::nullopt;
    return Stops{data.aps_bottomEndStop_zPos, data.aps_topEndStop_zPos};
}

void CoilModel::Calibrate(const PositionChip& chip, const sApsCalData& data, float neutral,
                          float sag) {
    codesPerMilliampere_ = chip.CodesFor(data.CameraBuild);
    nominalSlope_ = data.vcmSensitivityInverse;
    neutral_ = neutral;
    halfSag_ = sag;
    sagLifts_ = chip.sagLifts;
    current_ = Cubic::of(data.aps_vcm_c_mAum);
    height_ = Cubic::of(data.aps_vcm_c_ummA);
    // Without a height curve a straight line through the neutral height stands in. The current
    // curve stays as recorded.
    if (height_.c[0] == 0 && height_.c[1] == 0) {
        height_.c[0] = neutral;
        height_.c[1] = data.vcmSensitivity;
    }
    // Both curves become one line and its inverse. With neutral 85 and 2 µm a mA the slope is 0.5,
    // so 85 µm needs -42.5 + 42.5 = 0 mA.
    if (chip.straightCoil) {
        nominalSlope_ = data.vcmSensitivity != 0 ? 1 / data.vcmSensitivity : 0;
        height_ = {{neutral, data.vcmSensitivity}};
        current_ = {{-neutral * nominalSlope_, nominalSlope_}};
    }
    aroundNeutral_ = current_.around(neutral);
    // With this, code 0 and gravity -1 lead to the height neutral + 2 * sag, the same that Rest
    // gives.
    sagCodes_ = -codesPerMilliampere_ * current_.at(neutral + 2 * sag);
    stops_ = stops_of(data);
    // 512 is 2 for the mean times 256 for the 8 fraction bits.
    middle_ = (static_cast<float>(data.linear_zLaser_BottomLin) +
               static_cast<float>(data.linear_zLaser_TopLin)) /
              512;
    bottomCode_ = static_cast<float>(data.linear_Bottom_Delta_DAC - chip.zeroCode);
    topCode_ = static_cast<float>(data.linear_Top_Delta_DAC - chip.zeroCode);
    // If either end is missing, both come from the current curve, so that they belong together.
    if (data.linear_Bottom_Delta_DAC == 0 || data.linear_Top_Delta_DAC == 0) {
        bottomCode_ = std::trunc(codesPerMilliampere_ * current_.at(usual_bottom));
        topCode_ = std::trunc(codesPerMilliampere_ * current_.at(usual_top));
    }
}

CoilModel::OpenLoop CoilModel::HeightOf(int code, float gravity) const {
    const float facingUp = static_cast<float>(code) - Sag(gravity);
    const float on = sagLifts_ ? static_cast<float>(code) : facingUp;
    // The cubic is read only up to the edge. Codes beyond it add the slope found there, as the
    // polynomial may turn outside its measured range.
    const float edge = limit(on, bottomCode_, topCode_), current = edge / codesPerMilliampere_;
    OpenLoop it = {
        height_.at(current) + (on - edge) / codesPerMilliampere_ * height_.slope(current), 0};
    if (sagLifts_) it.height += (1 - gravity) * halfSag_;
    if (stops_) {
        it.height = stops_->Hold(it.height);
        // Comparing floats for equality works here, since Hold returns the bound itself. The test
        // below may still replace this status.
        it.status = !sagLifts_ && it.height == stops_->bottom;
    }
    if (facingUp >= bottomCode_ && facingUp <= topCode_ && it.height <= middle_)
        it.status = gravity >= facing_down ? 1 : 2;
    return it;
}

float CoilModel::Bounded(float slope, float low, float high) const {
    // A nominal slope of 0 would make both bounds 0 and flatten every slope, so the slope passes
    // unchanged.
    return nominalSlope_ == 0 ? slope : limit(slope, low * nominalSlope_, high * nominalSlope_);
}

} // namespace focus
