#pragma once
// The pair's two coprocessors under the monitor.

#include "camera/neighbour/places.h"
#include "chip/monitor/core.h"

namespace neighbour {

/// With their host, which is a Pair or a NetworkPair.
template <typename Host>
struct Cores {
    ~Cores() {
        camera.switch_off();
        neural.switch_off();
    }
    /// The machine's words: the camera's image and the neural side's.
    bool load(int argc, char** argv) {
        return argc >= 3 && camera.load(argv[1]) && neural.load(argv[2]);
    }
    chip::monitor::Core camera{{.name = "camera", .lent_memory = shared_base}};
    chip::monitor::Core neural{{.name = "neural", .lent_memory = shared_base}};
    Host pair{camera, neural};
};

} // namespace neighbour
