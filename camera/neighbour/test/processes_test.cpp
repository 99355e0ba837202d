// Every scene with the two firmwares as processes, under the sanitizers.

#include "camera/neighbour/test/processes.h"
#include "camera/neighbour/test/scenes.h"

#include <gtest/gtest.h>

namespace neighbour {

void PrintTo(const Scene& scene, std::ostream* stream) { *stream << scene.name; }

namespace {

using TwoProcesses = testing::TestWithParam<Scene>;

TEST_P(TwoProcesses, Play) {
    chip::Process camera = process_of("camera_process");
    chip::Process neural = process_of("neural_process");
    Pair pair(camera, neural);
    EXPECT_TRUE(perform(GetParam(), pair));
}

INSTANTIATE_TEST_SUITE_P(Neighbours, TwoProcesses, testing::ValuesIn(scenes.begin(), scenes.end()));

} // namespace

} // namespace neighbour
