// kernel-test IMAGE...: runs the scenarios of an image one after the other, by cold restarts
// without loading it again, and prints what the firmware says and how it stops. The basic ones run
// at several addresses and with every image.

#include "chip/devices/core/wrapper.h"
#include "chip/host/korvo/korvo_image.h"
#include "chip/monitor/core.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

namespace {

class Console : public chip::Device {
  public:
    std::uint64_t read(std::uint64_t, unsigned) override { return 0; }
    void write(std::uint64_t, unsigned, std::uint64_t value) override {
        std::printf("%c", static_cast<char>(value));
    }
};

/// What the kernel remembers of its first crash.
struct Crash {
    std::uint32_t type;
    std::uint64_t program_counter;
    char message[256];
};

/// What the firmware has left at the address that a patch names.
template <typename T>
T left_at(const chip::KorvoImage& image, chip::PatchTag tag) {
    // The address is the firmware's own. No image is larger than this.
    const auto offset = image.patch<std::uint64_t>(tag).value_or(0) & 0xffffff;
    T value;
    std::memcpy(&value, image.memory(offset, sizeof value).data(), sizeof value);
    return value;
}

struct Place {
    std::uint64_t address = 0;
    std::uint64_t data = 0;   ///< 0: after the text
    std::uint64_t tables = 0; ///< 0: the image's own pages
    std::uint32_t identification = 0x610f2400;
};

/// Runs the scenarios up to `limit`.
bool run(const char* file, const Place& place, std::uint32_t limit) {
    chip::monitor::Core core(
        {.name = file, .memory = place.address, .identification = place.identification});
    chip::Wrapper wrapper(core);
    Console console;
    core.attach(0x2f0000000, 0x1000, console);
    if (!core.load(file)) return false;
    auto image = chip::KorvoImage::find(core, place.address);
    if (!image) return false;
    std::printf("%s at %#lx: %s, %s\n", file, place.address, image->kernel_version().data(),
                image->client_version().data());
    constexpr std::uint64_t all_data = 0x100000, tables_size = 0x10000, tables_address = 0x30000000;
    if (place.data != 0 && !image->place_data(place.data, all_data)) return false;
    if (place.tables != 0 &&
        !(image->set_patch("PTPB", place.tables) && image->set_patch("PTPS", tables_size) &&
          image->set_patch("PTVB", tables_address)))
        return false;

    const auto scenarios = std::min(limit, image->patch<std::uint32_t>("Scns").value_or(0));
    for (std::uint32_t scenario = 0; scenario < scenarios; ++scenario) {
        image->set_patch("Scn_", scenario);
        do {
            core.start();
            while (!core.stopped())
                core.pause();
        } while (image->patch<std::uint32_t>("Slps").value_or(0) !=
                 0); // the next start goes on with it
        const auto code = left_at<std::uint32_t>(*image, "Code");
        const auto crash = left_at<Crash>(*image, "Crsh");
        std::printf("  stopped: code %u, crash type %u %s\n", code, crash.type, crash.message);
    }
    return true;
}

} // namespace

int main(int argc, char** argv) {
    constexpr std::uint32_t all = ~0u, basic = 4;
    if (argc < 2 || !run(argv[1], {}, all) || !run(argv[1], {.address = 0x40003000}, basic) ||
        !run(argv[1], {.address = 0x5000, .data = 0x812000, .tables = 0x600000}, basic) ||
        !run(argv[1], {.identification = 0x610f9990}, 1))
        return 1;
    for (int i = 2; i < argc; ++i)
        if (!run(argv[i], {.address = 0x8000}, basic)) return 1;
    return 0;
}
