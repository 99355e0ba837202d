// graph-bench-host IMAGE: lends a benchmark's firmware the buffers that it asks for, and prints
// what it has counted. Fails when a figure is above its limit.

#include "camera/bench/words.h"
#include "camera/imageflow/bench/words.h"
#include "chip/devices/camera/camera_board.h"
#include "chip/host/pellum/buffer_lender.h"
#include "chip/monitor/core.h"

#include <cstdio>
#include <utility>

int main(int argc, char** argv) {
    chip::monitor::Core core({.name = "graph-bench", .lent_memory = 0x10000000});
    chip::CameraWrapper wrapper(core);
    chip::CameraBoard board(core, wrapper);
    if (argc != 2 || !core.load(argv[1])) return 2;
    chip::PellumHost host(core, {wrapper.scratch(), wrapper.doorbells()},
                          *chip::read_version_record(core, 0));
    std::string log;
    host.log().listen([&](LogKind, std::string_view line) {
        log += line;
        if (line.starts_with(figure_mark))
            std::printf("%.*s", static_cast<int>(line.size()), line.data());
    });
    const auto said = [&](const char* words) { return log.ends_with(words); };
    const auto finished = [&] { return said(all_within_limits) || said(some_above_limits); };
    std::printf("%84s\n", "at most");
    if (!host.start()) return 1;

    std::vector<chip::BufferLender::Buffer> back;
    chip::BufferLender lender(host, [&](const chip::BufferLender::Return& message) {
        back.insert(back.end(), message.buffers.begin(), message.buffers.end());
    });
    bool alive = host.wait([&] { return said(pools_ready) || finished(); });
    for (std::uint32_t i = 0; alive && !finished() && i < 2 * lent_buffers; ++i)
        lender.lend(i % 2, core.lend(lent_buffer_size).address, i);
    while (alive && !finished()) {
        alive = host.wait([&] { return !back.empty() || finished(); });
        for (const auto& buffer : std::exchange(back, {}))
            lender.lend(buffer.pool, buffer.address[0], static_cast<std::uint32_t>(buffer.tag));
    }
    if (!alive) std::printf("%s", log.c_str());
    return said(all_within_limits) ? 0 : 1;
}
