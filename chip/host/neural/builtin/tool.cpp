// tool FOLDER: compiles the built-in networks during the build.
//
//   networks.bin   for neural-fw's image: a descriptor for each slot, then the sections, whose
//                  addresses count from the file's start
//   NAME.input     for the camera's self-tests: the inputs of procedure 0, one behind the other,
//   NAME.output    and what it makes of them

#include "arch/round_up.h"
#include "chip/host/neural/builtin/networks.h"
#include "chip/host/neural/builtin/samples.h"

#include <cstdio>
#include <cstring>
#include <fstream>

namespace {

using chip::builtin::Bytes;

bool save(const std::string& path, const std::vector<Bytes>& parts) {
    std::ofstream file(path, std::ios::binary);
    for (const Bytes& part : parts)
        file.write(reinterpret_cast<const char*>(part.data()),
                   static_cast<std::streamsize>(part.size()));
    file.close();
    return file.good();
}

bool add_program(Bytes& image, std::uint32_t slot) {
    constexpr std::uint16_t load_size = sizeof(sCQelCmdProgramLoad);
    const std::optional program = chip::builtin::program_of(slot);
    if (!program) return false;
    const std::size_t start = arch::round_up(image.size(), std::size_t{256});
    image.resize(start + program->size());
    const sCQelCmdProgramLoad load = program->place({&image[start], start, program->size()});
    std::memcpy(&image[slot * load_size], &load, load_size);
    return true;
}

bool save_sample(const std::string& path, std::uint32_t slot) {
    const std::vector inputs = chip::builtin::sample_inputs(slot, 0);
    const Bytes output = compute(chip::builtin::procedure_of(slot, 0), inputs);
    return !output.empty() && save(path + ".input", inputs) && save(path + ".output", {output});
}

} // namespace

int main(int argc, char** argv) {
    if (argc != 2) return 2;
    const std::string folder = std::string(argv[1]) + '/';
    Bytes image(maxProgramServerSupported * sizeof(sCQelCmdProgramLoad));
    for (std::uint32_t slot = 0; slot < maxProgramServerSupported; ++slot) {
        const char* const name = neural::link::slots[slot].name;
        if (name == nullptr || (add_program(image, slot) && save_sample(folder + name, slot)))
            continue;
        std::fprintf(stderr, "%s is too large, makes no sense, or can't be written\n", name);
        return 1;
    }
    return save(folder + "networks.bin", {image}) ? 0 : 1;
}
