#include "chip/devices/projector/dot_projector.h"

#include <algorithm>

namespace chip {

DotProjector::DotProjector(Clock& clock, SmbusWire& bus, SmbusWire& tuskin_bus)
    : lasers(clock), tuskin(clock), bus_(bus), tuskin_bus_(tuskin_bus) {
    tuskin.mode = 2; // somebody else has armed it
    tuskin.set(true);
    lasers.set(true);
    bus_.connect(lasers.bus_address, &lasers);
    tuskin_bus_.connect(tuskin.bus_address, &tuskin);
}

DotProjector::~DotProjector() {
    bus_.connect(lasers.bus_address, nullptr);
    tuskin_bus_.connect(tuskin.bus_address, nullptr);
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
    lasers.laser.strobe(end - std::min(exposure, end - now.start - 1), end);
}

} // namespace chip
