#pragma once
// What the camera's client and the program server must be able to do together, as processes and as
// coprocessors alike.

#include "camera/neighbour/host/network_pair.h"

namespace neighbour {

struct NetworkScene {
    const char* name;
    /// Both have started, and are bound. It prints what has gone wrong.
    bool (*play)(NetworkPair& pair, unsigned count);
    unsigned usual_count = 0, full_count = 0;
};
extern const std::span<const NetworkScene> network_scenes;

/// With both logs when it fails.
bool perform(const NetworkScene& scene, NetworkPair& pair, bool in_full);

} // namespace neighbour
