// Measures pictures. Each comes as a record with its inputs filled in, and behind that the planes
// of its levels; the record goes back.

#include "camera/filters/Algorithm/BlurM/BlurM.h"

#include <cstdio>
#include <memory>
#include <vector>

int main() {
    const auto context = std::make_unique<BlurM::Context>();
    while (std::fread(context.get(), BlurM::Context::size, 1, stdin) == 1) {
        std::vector<unsigned char> planes[BLURM_LEVELS];
        const unsigned char* inputs[BLURM_LEVELS];
        for (std::size_t i = 0; i < BLURM_LEVELS; ++i) {
            planes[i].resize(context->inputs[i].size);
            inputs[i] = planes[i].data();
            if (std::fread(planes[i].data(), 1, planes[i].size(), stdin) != planes[i].size())
                return 1;
        }
        BlurM::Prepare(context.get());
        BlurM::Process(context.get(), inputs);
        std::fwrite(context.get(), BlurM::Context::size, 1, stdout);
    }
}
