// camera-raw-host IMAGE: board 194 with its cameras before a grey card. Prints what the
// firmware's script says, and saves what it points at.

#include "camera/filters/IC/demo/script.h"
#include "camera/filters/PDE/demo/factory_desk.h"
#include "camera/wire/projector_calibration.h"
#include "chip/devices/camera/cameras.h"
#include "chip/devices/projector/dot_projector.h"
#include "chip/devices/projector/light_meter.h"
#include "chip/devices/sensor/depth_sensor.h"
#include "chip/files.h"
#include "chip/host/camera/projector_solver.h"
#include "chip/host/pellum/pellum_host.h"
#include "chip/monitor/core.h"

#include <cstdio>

namespace {

// Asks the models of the chips and not the firmware, so it shows what really arrived over the bus.
void tell_of_lens_and_flash(chip::Cameras& cameras, std::uint64_t now) {
    const chip::Actuator& lens = cameras.actuator(0);
    const double dioptres = lens.dioptres(now, now);
    std::printf("    board: the coil has code %u", lens.code());
    // A lens at 4 dioptres is sharp at 25 cm. Below 0.05, which is beyond 20 m, nothing is said,
    // and a lens at rest can't cause a division by zero.
    if (dioptres > 0.05) std::printf(", and %.0f cm are sharp", 100 / dioptres);
    const auto tell = [](const char* what, chip::FlashChip::Currents currents) {
        if (currents.cool + currents.warm == 0) return;
        std::printf("; each flash chip %s %.0f mA cool and %.0f mA warm", what, currents.cool,
                    currents.warm);
    };
    tell("gives", cameras.flash(0).torch());
    tell("is armed with", cameras.flash(0).armed());
    std::printf("\n");
}

// The two cards meet at the middle of the picture, one ending where the other begins. A number
// that isn't known here gives the grey card.
chip::Surfaces subject(unsigned number) {
    using namespace chip::subjects;
    if (number == RAW_TWO_CARDS)
        return textured_card({.right = 0}, 0.2f) + textured_card({.left = 0}, 1);
    return number == RAW_CHART ? wall() + colour_chart() : grey_card();
}

} // namespace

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

    chip::DepthSensor depth(board.clock());
    // Uses the tele camera's own lanes and bus, because the firmware's script looks for the sensor
    // on that channel. It runs while the script sleeps after its request.
    const auto fit_depth = [&] {
        const chip::CameraWiring& tele = board.wiring().cameras[1];
        depth.set(true);
        depth.connect(&board.link_receiver().plug(tele.lanes, tele.auxiliary_lane));
        board.bus(static_cast<std::size_t>(tele.bus)).connect(depth.bus_address, &depth);
    };

    std::optional<chip::DotProjector> projector;
    // Both are empty until the script asks for them. The meter is built on the projector's lasers,
    // so it is declared later and thereby destroyed earlier.
    std::optional<chip::LightMeter> meter;
    const auto fit_projector = [&] {
        projector.emplace(board, board.bus(0));
        meter.emplace(projector->lasers).on_their_way = 5;
        cameras[0].listen([&](const auto&) { projector->follow(cameras[0]); });
        projector->light(board.scene());
        board.scene().surfaces = chip::subjects::wall(0.3f);
        // With the room dark, what the camera sees of the wall at 30 cm comes from the projector.
        board.scene().light.lux = 0;
    };

    FactoryDesk factory(core, board, cameras);
    chip::RpcServer server(host);
    server.serve(sGMCParams::procedure, chip::mend_projector);

    std::string log;
    // The wait below is asked after every register that the firmware writes, on the firmware's
    // time: it must not search the log.
    bool saved = true, ended = false, succeeded = false;
    // Every line passes through all the tests below, as a request is told from plain text just by
    // its form. The two flags for the end stay set once they are, so that later lines can't undo
    // them.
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
        if (line == raw_depth) fit_depth();
        if (line == raw_projector) fit_projector();
        // The desk must hear each line even after something failed to be saved, hence no short
        // circuit.
        saved &= factory.hear(line);
        if (line == raw_look) tell_of_lens_and_flash(cameras, board.clock().now());
        // Both numbers must be found for the line to be a request; otherwise the scene stays as it
        // is.
        if (unsigned millimetres, lux;
            std::sscanf(line.c_str(), raw_card_format, &millimetres, &lux) == 2) {
            board.scene().surfaces = chip::subjects::wall(millimetres / 1000.0f);
            board.scene().light.lux = lux;
        }
        if (unsigned number, lux, kelvin, hertz;
            std::sscanf(line.c_str(), raw_scene_format, &number, &lux, &kelvin, &hertz) == 4) {
            board.scene().surfaces = subject(number);
            board.scene().light = {double(lux), double(kelvin), double(hertz)};
        }
        // The name is a part of the line, so a line of at most 63 characters leaves room for it
        // and its terminator. Longer lines are never requests to save.
        if (line.size() >= sizeof(name) ||
            std::sscanf(line.c_str(), raw_save_format, name, &address, &size) != 3)
            return;
        const chip::HeldTime held(core);
        saved &= chip::write_file(name, core.memory(address, size));
    });
    chip::PellumHost::Offer offer;
    offer.platform = board_id;
    bool alive = host.start(offer);
    // Each wait ends with the next line in the log, and the following one remembers the new size.
    // A firmware that falls silent ends the loop through the wait's own failure.
    while (alive && !ended) // the host's patience is for one line
        alive = host.wait([&, heard = log.size()] { return ended || log.size() != heard; });
    // Silence needs no test of its own: without the line for success this is false.
    const bool good = saved && succeeded;
    if (!good) std::printf("%s", log.c_str());
    return good ? 0 : 1;
}
