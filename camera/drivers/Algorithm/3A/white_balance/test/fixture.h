/*
 * Joins a core and its simulated scene, as a Rig, to GoogleTest, once for each of the two core
 * classes. The constructor sets up the front end, so a test can run frames at once and then
 * compare points with IsAt and gains with gain_error. Expected gains are in 4096ths.
 */
#pragma once

#include "camera/drivers/Algorithm/3A/white_balance/test/rig.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace awb::test {

using testing::ElementsAre;
using testing::ElementsAreArray;

/// The gains that the default locus has.
struct Lamp {
    u32 kelvin;
    float red, blue;
};
inline constexpr Lamp lamps[] = {{2856, 5256, 11924}, {4000, 6885, 8780}, {6500, 8953, 6346}};

MATCHER_P3(IsAt, x, y, tolerance, "") {
    *result_listener << "at " << arg.x << ", " << arg.y;
    // A NaN fails both comparisons, so a broken point never matches.
    return std::abs(arg.x - x) <= tolerance && std::abs(arg.y - y) <= tolerance;
}

/// How far a result's red and blue are off, as a share.
inline float gain_error(const sAWBMetaData& result, const Lamp& lamp) {
    // Red is the first gain and blue the fourth; the worse of the two counts.
    return std::max(std::abs(result.wbGains[0] / lamp.red - 1),
                    std::abs(result.wbGains[3] / lamp.blue - 1));
}

template <typename Core>
struct CoreTest : testing::Test, Rig<Core> {
    using Rig<Core>::Run;

    CoreTest() { configure_front_end(this->core); }

    void SetTemperature(u32 kelvin) {
        this->core.Suspend(true);
        this->core.SetManualCCT(kelvin, 0);
        Run();
    }
    Point White() const { return this->core.GetWhitePoint(); }

    aaa::test::Log log;
};
using WhiteBalance = CoreTest<CAWBAFEFISKE>;
using WhiteBalanceBase = CoreTest<CAWBAFE>;

} // namespace awb::test
