// calibration-bench-host IMAGE: prints what the benchmark's firmware has counted.

#include "camera/bench/reader.h"

int main(int argc, char** argv) {
    chip::monitor::Core core({.name = "calibration-bench", .lent_memory = 0x10000000});
    chip::CameraWrapper wrapper(core);
    read_figures(core, wrapper, argc, argv);
}
