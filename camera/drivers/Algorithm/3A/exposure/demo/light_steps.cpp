// Steps the light of the small scene, and prints how exposure follows.

#include "camera/drivers/Algorithm/3A/exposure/test/Rig.h"

#include <cstdio>

using namespace aaa::test;

// A step of the light ends after three quiet frames in a row, or after 35 frames at the latest.
int main() {
    static Rig rig(1000);
    rig.Frames(12);
    bool settled = true;
    for (const float lux : {4000.0f, 1000.0f, 60.0f, 10.0f, 25000.0f}) {
        std::printf("\nThe light goes from %.0f to %.0f lux.\n", rig.scene.lux, lux);
        std::printf("frame  brightness     lux    time/ms   gain    fps\n");
        rig.scene.lux = lux;
        int quiet = 0;
        for (int frame = 0; frame < 35 && quiet < 3; ++frame) {
            const unsigned brightness = rig.Frame();
            const sAEMetaData& got = rig.scene.meta.ae;
            // At the gain cap the loop may rest short of its target without being stable, so a
            // capped frame that already has the requested gain counts as quiet too.
            const bool atLimit = rig.host.gainCapped && got.gainAnalog == rig.result.gainAnalog;
            std::printf("%5u %11u %7u %10.3f %6.2f %6.1f  %s\n", rig.scene.meta.frameCount,
                        brightness, rig.result.luxLevel, milliseconds(got.exposure),
                        got.gainAnalog / 256.0, rig.scene.meta.frameRate / 256.0,
                        rig.result.isStable ? "stable"
                        : atLimit           ? "at the limit"
                                            : "");
            quiet = rig.result.isStable || atLimit ? quiet + 1 : 0;
        }
        // The count can't pass 3, so one step that runs out of frames before it gets there makes
        // the exit status 1.
        settled &= quiet == 3;
    }
    return settled ? 0 : 1;
}
