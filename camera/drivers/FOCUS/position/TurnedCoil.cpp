/*
 * Converts between a focus coil's height and its current by two calibrated curves, one for each
 * way of facing. Calibrate() fills both, Turn() mixes them into the curve in use, and HeightOf()
 * and CodeOf() read that mixture alone. So a Turn() has to follow each Calibrate() before new data
 * counts there, while Search() reads the two measured curves and needs no Turn().
 */
#include "camera/drivers/FOCUS/position/TurnedCoil.h"

#include "arch/saturate.h"

#include <algorithm>

namespace focus {

namespace {

Cubic blend(const Cubic& a, const Cubic& b, float share) {
    Cubic it;
    for (std::size_t i = 0; i < std::size(it.c); ++i)
        it.c[i] = (1 - share) * a.c[i] + share * b.c[i];
    return it;
}

Stops blend(const Stops& a, const Stops& b, float share) {
    return {(1 - share) * a.bottom + share * b.bottom, (1 - share) * a.top + share * b.top};
}

/// Nobody has measured both as 0.
bool are_known(const Stops& stops) { return stops.bottom < stops.top; }

} // namespace

void TurnedCoil::Calibrate(const sApsCalData& data) {
    const auto curve = [this](const Cubic& height, const Cubic& current, int bottom, int top,
                              Stops stops) {
        // The records count from zeroCode, the model from no current: with a zeroCode of 512, a
        // recorded 600 becomes 88.
        const Stops codes = {static_cast<float>(bottom - chip_.zeroCode),
                             static_cast<float>(top - chip_.zeroCode)};
        const float scale = chip_.codesPerMilliampere;
        return Curve{.height = height,
                     .current = current,
                     .codes = codes,
                     .heights = {height.at(codes.bottom / scale), height.at(codes.top / scale)},
                     .stops = stops};
    };
    up_ = curve(Cubic::of(data.aps_vcm_c_ummA), Cubic::of(data.aps_vcm_c_mAum),
                data.linear_Bottom_Delta_DAC, data.linear_Top_Delta_DAC,
                {data.aps_bottomEndStop_zPos, data.aps_topEndStop_zPos});
    down_ = curve(Cubic::of(data.aps_vcm_down_c_ummA), Cubic::of(data.aps_vcm_down_c_mAum),
                  data.ApsDownWord0, data.ApsDownWord1,
                  {data.aps_down_bottomEndStop_zPos, data.aps_down_topEndStop_zPos});
}

void TurnedCoil::Turn(float gravity) {
    // The share of the curve facing up: -1 g gives 0, 0 g gives 0.5, 1 g gives 1. Nothing clamps
    // it, so a reading past 1 g extrapolates beyond both curves.
    const float up = (gravity + 1) / 2;
    now_ = {.height = blend(down_.height, up_.height, up),
            .current = blend(down_.current, up_.current, up),
            .codes = blend(down_.codes, up_.codes, up),
            .heights = blend(down_.heights, up_.heights, up),
            .stops = blend(down_.stops, up_.stops, up)};
}

float TurnedCoil::HeightOf(int code) const {
    const float scale = chip_.codesPerMilliampere, wanted = static_cast<float>(code);
    // Within the codes, edge equals wanted and the straight part below adds 0. With a top code of
    // 500, a wanted 530 starts from the top's height and adds 30 codes, taken in mA, times the
    // slope at the top.
    const float edge = now_.codes.Hold(wanted);
    const float from = wanted < edge   ? now_.heights.bottom
                       : wanted > edge ? now_.heights.top
                                       : now_.height.at(edge / scale);
    const float height = from + (wanted - edge) / scale * now_.height.slope(edge / scale);
    return are_known(now_.stops) ? now_.stops.Hold(height) : height;
}

int TurnedCoil::CodeOf(float height) const {
    return arch::saturate<int>(chip_.codesPerMilliampere * now_.current.at(height));
}

Stops TurnedCoil::Search(int lowest, int highest) const {
    constexpr float below = 15, above = 10, clear_of_bottom = 15, clear_of_top = 10;
    const float scale = chip_.codesPerMilliampere;
    Stops it = {down_.height.at(static_cast<float>(lowest) / scale) - below,
                up_.height.at(static_cast<float>(highest) / scale) + above};
    if (!are_known(up_.stops)) return it;
    // The clearances keep the search inside the stops facing up: stops at 0 and 300 leave at most
    // 15 to 290.
    it.bottom = std::max(it.bottom, up_.stops.bottom + clear_of_bottom);
    it.top = std::min(it.top, up_.stops.top - clear_of_top);
    return it;
}

} // namespace focus
