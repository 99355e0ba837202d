// camera-neural-test TEST-IMAGE NEURAL-IMAGE CAMERA-IMAGE [WORD]: the networks' scenes, each on two
// fresh coprocessors, and the endpoint commands of the camera's own controller. With a word, only
// scenes whose name has it.

#include "camera/neighbour/host/Products.h"
#include "camera/neighbour/host/cores.h"
#include "camera/neighbour/test/expect.h"
#include "camera/neighbour/test/network_scenes.h"

#include <cstring>

using namespace neighbour;

namespace {

/// The program blocks that the camera lends show that the link works.
bool bind_and_unbind(Products& it) {
    // Counts what the neural side's host can reach, which grows when the camera lends blocks.
    const auto blocks = [&] { return it.neural.link().memory().blocks().size(); };
    const sCIspCmdIpcEndpoint endpoint{.rings = camera_rings(it.wiring)};
    chip::CameraHost& camera = it.camera.camera;
    EXPECT(it.boot(1));
    // The second round shows that unbinding leaves both sides ready to be bound again.
    for (int round = 0; round < 2; ++round) {
        EXPECT(bind_neural(it.neural, it.wiring));
        const std::size_t before = blocks();
        EXPECT(camera.ask<CISP_CMD_IPC_ENDPOINT_SET>(endpoint));
        EXPECT(
            serve_both(it.camera.host, it.neural.link(), [&] { return blocks() == before + 15; }));
        // While bound, a second set is refused, and so is an unset that names endpoint 1.
        EXPECT(camera.ask<CISP_CMD_IPC_ENDPOINT_SET>(endpoint).status == CISP_STATUS_FAILED);
        EXPECT(camera.ask<CISP_CMD_IPC_ENDPOINT_UNSET>({.endpoint = 1}).status ==
               CISP_STATUS_FAILED);
        EXPECT(it.unbind() && blocks() == before);
    }
    return true;
}

} // namespace

// Returns 2 when an image is missing from the arguments, otherwise the number of scenes that went
// wrong.
int main(int argc, char** argv) {
    if (argc < 4) return 2;
    int wrong = 0;
    const auto judge = [&](const char* name, auto is_right) {
        // A scene that is passed over counts neither as right nor as wrong.
        if (argc > 4 && std::strstr(name, argv[4]) == nullptr) return;
        const bool right = is_right();
        std::printf("%s: %s\n", name, right ? "yes" : "NO");
        wrong += !right;
    };
    for (const NetworkScene& scene : network_scenes)
        judge(scene.name, [&] {
            // Made inside the lambda, so that only chosen scenes get coprocessors, and no scene
            // inherits the state of another.
            Cores<NetworkPair> cores;
            cores.pair.renew = [&](chip::Coprocessor& core, const auto& strip) {
                const bool is_camera = &core == &cores.camera;
                chip::monitor::Core& it = is_camera ? cores.camera : cores.neural;
                // The core is switched off before its devices are stripped, so its firmware
                // doesn't run on while they go. Then it gets the image it had at first: argv[1]
                // for the camera, argv[2] for the neural side.
                it.switch_off();
                strip();
                renew(it, argv[is_camera ? 1 : 2]);
            };
            return cores.load(argc, argv) && perform(scene, cores.pair, false);
        });
    // Takes the camera's own image, argv[3], in place of the test image that the scenes above use.
    judge("TheCamerasControllerBindsAndUnbinds", [&] {
        Cores<Products> cores;
        return cores.camera.load(argv[3]) && cores.neural.load(argv[2]) &&
               bind_and_unbind(cores.pair);
    });
    return wrong;
}
