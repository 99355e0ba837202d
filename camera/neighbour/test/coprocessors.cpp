// neighbours-test CAMERA-IMAGE NEURAL-IMAGE: every scene, each on two fresh coprocessors.

#include "camera/neighbour/host/cores.h"
#include "camera/neighbour/test/scenes.h"

#include <cstdio>

int main(int argc, char** argv) {
    int wrong = 0;
    for (const neighbour::Scene& scene : neighbour::scenes) {
        neighbour::Cores<neighbour::Pair> cores;
        const bool right = cores.load(argc, argv) && perform(scene, cores.pair);
        std::printf("%s: %s\n", scene.name, right ? "yes" : "NO");
        wrong += !right;
    }
    return wrong;
}
