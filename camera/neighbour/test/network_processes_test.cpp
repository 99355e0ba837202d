// The networks' scenes with the two firmwares as processes, under the sanitizers.
// NEURAL_LINK_IN_FULL=1 makes the long ones last minutes.

#include "camera/neighbour/test/network_scenes.h"
#include "camera/neighbour/test/processes.h"

#include <gtest/gtest.h>

namespace neighbour {

// GoogleTest finds this through the parameter's namespace, so it has to stay outside the unnamed
// one. It then shows the scene's name when a test fails.
void PrintTo(const NetworkScene& scene, std::ostream* stream) { *stream << scene.name; }

namespace {

using ClientAndServer = testing::TestWithParam<NetworkScene>;

TEST_P(ClientAndServer, Play) {
    constexpr const char* camera_program = "camera_test_process";
    constexpr const char* neural_program = "neural_fw_process";
    // Declared before the pair, which refers to both, so they outlive it.
    chip::Process camera = process_of(camera_program), neural = process_of(neural_program);
    NetworkPair pair(camera, neural);
    // Strips the old process of its devices, then starts the same program again in the same
    // object, so the pair's references stay good.
    pair.renew = [&](chip::Coprocessor& core, const auto& strip) {
        const bool is_camera = &core == &camera;
        strip();
        renew(is_camera ? camera : neural, is_camera ? camera_program : neural_program);
    };
    // Only the variable's presence counts; even a value of 0 chooses the long scenes.
    EXPECT_TRUE(perform(GetParam(), pair, std::getenv("NEURAL_LINK_IN_FULL") != nullptr));
}

INSTANTIATE_TEST_SUITE_P(Neighbours, ClientAndServer,
                         testing::ValuesIn(network_scenes.begin(), network_scenes.end()));

} // namespace

} // namespace neighbour
