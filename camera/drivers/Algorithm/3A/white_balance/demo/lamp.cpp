// A colour chart on a grey wall, in daylight. Then somebody switches an incandescent lamp on.

#include "camera/drivers/Algorithm/3A/white_balance/test/rig.h"

#include <cstdio>

namespace {

// Shared by both lamps, so the second run starts from the state in which the first one ended.
awb::test::Rig<> rig;

void show_frame() {
    rig.Run();
    const sAWBMetaData& it = rig.result;
    const awb::Point white = rig.core.GetWhitePoint();
    std::printf("%5u  %5.2f %5.2f  %4u  %5u %5u ", unsigned(rig.scene.meta.frameCount), white.x,
                white.y, unsigned(it.cct), it.wbGains[0], it.wbGains[3]);
    for (std::size_t i = 0; i < std::size(it.ccm); ++i)
        std::printf(i % 3 == 0 ? " |%5d" : " %5d", it.ccm[i]);
    std::printf(it.stable ? "  stable\n" : "\n");
}

/// Whether the wall has come out grey within a bin.
bool follow_lamp(unsigned kelvin) {
    // The assignment inside the call also switches the lamp in the scene, so the expected white
    // and the rendered frames use the same temperature.
    const chip::Rgb white = chip::sensor_white(rig.scene.kelvin = kelvin);
    const float red = awb::unityGain / white.r, blue = awb::unityGain / white.b;
    std::printf("\nA lamp of %u K, which needs the gains %.0f and %.0f\n", kelvin, red, blue);
    std::printf("frame  white point     K    red  blue   matrix, row by row\n");
    int frames = 0;
    // A frame has to run before `stable` is read, since the result may still describe the previous
    // lamp. The loop gives up after 200 frames.
    do
        show_frame();
    while (!rig.result.stable && ++frames < 200);
    return std::abs(rig.result.wbGains[0] / red - 1) < 0.08f &&
           std::abs(rig.result.wbGains[3] / blue - 1) < 0.08f;
}

} // namespace

int main() {
    rig.scene.HangChart();
    awb::test::configure_front_end(rig.core);
    rig.core.SetScheme(AWB_SCHEME_2D_HISTOGRAM);
    rig.scene.meta.skipStartupFrames = 1;
    // The warm lamp is tried only if daylight came out right; the exit code is 0 when both did.
    return follow_lamp(6500) && follow_lamp(2856) ? 0 : 1;
}
