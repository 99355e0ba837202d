#pragma once
// What the two firmwares must be able to do together, as processes and as coprocessors alike.

#include "camera/neighbour/host/pair.h"

namespace neighbour {

struct Scene {
    const char* name;
    bool (*play)(Pair& pair); ///< both have started; it prints what has gone wrong
};
extern const std::span<const Scene> scenes;

/// With both logs when it fails.
bool perform(const Scene& scene, Pair& pair);

} // namespace neighbour
