// Every scene with the two firmwares as processes, under the sanitizers.

#include "camera/neighbour/test/scenes.h"
#include "chip/native/process.h"

#include <filesystem>
#include <gtest/gtest.h>

namespace neighbour {

void PrintTo(const Scene& scene, std::ostream* stream) { *stream << scene.name; }

namespace {

std::string beside_this_program(const char* name) {
    return std::filesystem::read_symlink("/proc/self/exe").replace_filename(name);
}

using TwoProcesses = testing::TestWithParam<Scene>;

TEST_P(TwoProcesses, Play) {
    chip::Process camera(beside_this_program("camera_process").c_str());
    chip::Process neural(beside_this_program("neural_process").c_str());
    Pair pair(camera, neural);
    EXPECT_TRUE(perform(GetParam(), pair));
}

INSTANTIATE_TEST_SUITE_P(Neighbours, TwoProcesses, testing::ValuesIn(scenes.begin(), scenes.end()));

} // namespace

} // namespace neighbour
