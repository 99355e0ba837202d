// camera-configurations IMAGE: every configuration of the three cameras of the board.

#include "camera/demo/run.h"
#include "camera/test/configurations.h"

int main(int argc, char** argv) {
    return camera::demo::run(argc, argv, [](chip::CameraSystem& system) {
        for (const std::uint16_t channel : {0, 1, 2})
            if (camera::test::stream_each_configuration(system, channel) <= 0) return false;
        return true;
    });
}
