/*
 * Wires the lasers and their companion chip to the board's supplies and buses, offers them to a
 * scene, and times the laser's pulse by the sensor's frames.
 */
#include "chip/devices/projector/dot_projector.h"

#include <algorithm>

namespace chip {

namespace {
constexpr std::size_t tuskin_bus = 3;
}

DotProjector::DotProjector(CameraBoard& board, SmbusWire& bus)
    : lasers(board.clock()), tuskin(board.clock()), board_(board), bus_(bus) {
    tuskin.mode = 2; // somebody else has armed it
    tuskin.set(true);
    board_.supplies().connect(board_.wiring().projector, lasers);
    bus_.connect(lasers.bus_address, &lasers);
    board_.bus(tuskin_bus).connect(tuskin.bus_address, &tuskin);
}

DotProjector::~DotProjector() {
    // Supplies and buses hold pointers to the members, so they must let go before those are
    // destroyed.
    board_.supplies().disconnect(lasers);
    bus_.connect(lasers.bus_address, nullptr);
    board_.bus(tuskin_bus).connect(tuskin.bus_address, nullptr);
}

void DotProjector::light(Scene& scene) const {
    scene.lamps.push_back(&lasers);
    scene.dots.groups = {&lasers.dots(0), &lasers.dots(1)};
    scene.dots.celsius = [this] { return lasers.celsius(); };
}

void DotProjector::follow(const ImageSensor& sensor) {
    const auto programmed = sensor.programmed();
    if (!programmed) return;
    constexpr std::uint64_t margin = 24; // before the next frame starts
    const SensorFrame& now = sensor.frame();
    const auto exposure = static_cast<std::uint64_t>(programmed->exposure.seconds * 24e6);
    const std::uint64_t end = now.next - margin;
    // The pulse ends 24 ticks before the next frame and starts no earlier than one tick into this
    // one. For a frame from 0 to 800,000 and 10 ms of exposure, it runs from 559,976 to 799,976.
    lasers.laser.strobe(end - std::min(exposure, end - now.start - 1), end);
}

} // namespace chip
