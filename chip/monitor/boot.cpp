// tools/qemu boot IMAGE [ADDRESS]: runs an image by itself, without a model of its devices. Every
// register access is printed; registers read back what was written last. Ends when the firmware
// stops, or after ten seconds of its time.
#include "chip/monitor/core.h"

#include <cstdio>
#include <cstdlib>
#include <map>

namespace {

class Registers : public chip::Device {
  public:
    explicit Registers(std::uint64_t base) : base_(base) {}
    std::uint64_t read(std::uint64_t offset, unsigned bytes) override {
        const auto value = values_[offset];
        std::printf("read%-3u %#lx -> %#lx\n", 8 * bytes, base_ + offset, value);
        return value;
    }
    void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override {
        std::printf("write%-2u %#lx <- %#lx\n", 8 * bytes, base_ + offset, value);
        values_[offset] = value;
    }

  private:
    std::uint64_t base_;
    std::map<std::uint64_t, std::uint64_t> values_;
};

} // namespace

int main(int argc, char** argv) {
    if (argc < 2) {
        std::printf("boot IMAGE [ADDRESS]\n");
        return 2;
    }
    const auto address = argc > 2 ? std::strtoull(argv[2], nullptr, 0) : 0;
    chip::monitor::Core core({.name = argv[1], .memory = address});
    constexpr std::uint64_t device_space = 0x200000000;
    Registers registers(device_space);
    core.attach(device_space, 0x100000000, registers);
    if (!core.load(argv[1])) {
        std::printf("there is no %s, or it is too big\n", argv[1]);
        return 2;
    }

    core.start();
    const auto end = core.now() + 10 * std::uint64_t{24'000'000};
    while (!core.stopped() && core.now() < end)
        core.pause();
    core.show();
    return 0;
}
