// camera-neural-test TEST-IMAGE NEURAL-IMAGE CAMERA-IMAGE [WORD]: the networks' scenes, each on two
// fresh coprocessors, and the endpoint commands of the camera's own controller. With a word, only
// scenes whose name has it.

#include "camera/neighbour/host/cores.h"
#include "camera/neighbour/test/expect.h"
#include "camera/neighbour/test/network_scenes.h"
#include "chip/host/camera/camera_system.h"

#include <cstring>

using namespace neighbour;

namespace {

struct Products {
    Products(chip::Coprocessor& camera_core, chip::Coprocessor& neural_core)
        : system(camera_core, shared_window), neural(neural_core),
          wiring(camera_core, system.wrapper.core(), neural_core, neural.wrapper().core()) {}

    /// The program blocks that the camera lends show that the link works.
    bool bind_and_unbind() {
        const auto blocks = [this] { return neural.link().memory().blocks().size(); };
        const sCIspCmdIpcEndpoint endpoint{.rings = camera_rings(wiring)};
        EXPECT(system.boot() && neural.start());
        for (int round = 0; round < 2; ++round) {
            EXPECT(neural.ask(CQEL_CMD_IPC_ENDPOINT_SET, neural_endpoint(wiring)));
            const std::size_t before = blocks();
            EXPECT(system.camera.ask<CISP_CMD_IPC_ENDPOINT_SET>(endpoint));
            EXPECT(serve_both(system.host, neural.link(), [&] { return blocks() == before + 15; }));
            EXPECT(system.camera.ask<CISP_CMD_IPC_ENDPOINT_SET>(endpoint).status ==
                   CISP_STATUS_FAILED);
            EXPECT(system.camera.ask<CISP_CMD_IPC_ENDPOINT_UNSET>({.endpoint = 1}).status ==
                   CISP_STATUS_FAILED);
            EXPECT(system.camera.ask<CISP_CMD_IPC_ENDPOINT_UNSET>());
            EXPECT(neural.ask<sCQelCmdIpcEndpoint>(CQEL_CMD_IPC_ENDPOINT_UNSET) &&
                   blocks() == before);
        }
        return true;
    }

    chip::CameraSystem system;
    chip::NeuralHost neural;
    Wiring wiring;
};

} // namespace

int main(int argc, char** argv) {
    if (argc < 4) return 2;
    int wrong = 0;
    const auto judge = [&](const char* name, auto is_right) {
        if (argc > 4 && std::strstr(name, argv[4]) == nullptr) return;
        const bool right = is_right();
        std::printf("%s: %s\n", name, right ? "yes" : "NO");
        wrong += !right;
    };
    for (const NetworkScene& scene : network_scenes)
        judge(scene.name, [&] {
            Cores<NetworkPair> cores;
            cores.pair.renew = [&](chip::Coprocessor& core, const auto& strip) {
                const bool is_camera = &core == &cores.camera;
                chip::monitor::Core& it = is_camera ? cores.camera : cores.neural;
                it.switch_off();
                strip();
                renew(it, argv[is_camera ? 1 : 2]);
            };
            return cores.load(argc, argv) && perform(scene, cores.pair, false);
        });
    judge("TheCamerasControllerBindsAndUnbinds", [&] {
        Cores<Products> cores;
        return cores.camera.load(argv[3]) && cores.neural.load(argv[2]) &&
               cores.pair.bind_and_unbind();
    });
    return wrong;
}
