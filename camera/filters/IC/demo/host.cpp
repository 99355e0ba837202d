// camera-raw-host IMAGE: board 194 with its cameras before a grey card. Prints what the
// firmware's script says, and saves what it points at.

#include "camera/filters/IC/demo/script.h"
#include "chip/devices/camera/cameras.h"
#include "chip/files.h"
#include "chip/host/pellum/pellum_host.h"
#include "chip/monitor/core.h"

#include <cstdio>

int main(int argc, char** argv) {
    constexpr std::uint32_t board_id = 194;
    chip::monitor::Core core({.name = "camera-raw", .lent_memory = 0x10000000});
    chip::CameraWrapper wrapper(core);
    chip::CameraBoard board(core, wrapper);
    chip::Cameras cameras(board, board_id);
    board.scene().surfaces = chip::subjects::grey_card();
    board.scene().light.lux *= 8; // so that rounding hardly shows
    if (argc != 2 || !core.load(argv[1])) return 2;
    chip::PellumHost host(core, {wrapper.scratch(), wrapper.doorbells()},
                          *chip::read_version_record(core, 0));

    std::string log;
    // The wait below is asked after every register that the firmware writes, on the firmware's
    // time: it must not search the log.
    bool saved = true, ended = false, succeeded = false;
    host.log().listen([&](LogKind, std::string_view text) {
        const std::string line(text);
        char name[64];
        std::size_t address, size;
        log += line;
        succeeded = succeeded || line == raw_good;
        ended = succeeded || ended || line == raw_bad;
        if (line.starts_with(raw_text_mark))
            std::printf("%s", line.c_str() + std::size(raw_text_mark) - 1);
        if (line == raw_mute || line == raw_unmute) cameras[0].mute(line == raw_mute);
        if (line.size() >= sizeof(name) ||
            std::sscanf(line.c_str(), raw_save_format, name, &address, &size) != 3)
            return;
        const chip::HeldTime held(core);
        saved &= chip::write_file(name, core.memory(address, size));
    });
    chip::PellumHost::Offer offer;
    offer.platform = board_id;
    const bool good = host.start(offer) && host.wait([&] { return ended; }) && saved && succeeded;
    if (!good) std::printf("%s", log.c_str());
    return good ? 0 : 1;
}
