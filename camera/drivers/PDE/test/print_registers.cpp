// Reads builds, a preset's number in 32 bits and a calibration each, and writes their registers.

#include "camera/drivers/PDE/RegsUpdate.h"

#include <cstdio>
#include <memory>

int main() {
    const auto builder = std::make_unique<RegsUpdate>();
    builder->SetPackMode(10, true, false, 2 * 1104);
    const auto calibration = std::make_unique<sCIspCmdChTarsaCalibration>();
    std::uint32_t preset;
    while (std::fread(&preset, sizeof(preset), 1, stdin) == 1 &&
           std::fread(calibration.get(), sizeof(*calibration), 1, stdin) == 1) {
        if (const int wrong = builder->CreateRegistersList(*calibration, depthPresets[preset])) {
            std::fprintf(stderr, "preset %u: %d\n", preset, wrong);
            return 1;
        }
        std::fwrite(&builder->registers(), sizeof(tarsaRegs_t), 1, stdout);
    }
}
