#pragma once
// Nodes that find what a test tells them to. The tracker keeps its faces for five frames, as the
// real one does, and says when it is used in the wrong order. Those that it follows move by a
// pixel.

#include "camera/filters/AICam/nodes/nodes.h"

#include <functional>
#include <vector>

struct FakeNodes {
    std::vector<AcV1Object> faces; ///< in the next pictures
    int detections = 0, tracked = 0;
    std::function<void()> onDetection;
    bool detectsAlways = false; ///< the newest tracker was made so
    static inline FakeNodes* now = nullptr;
};
