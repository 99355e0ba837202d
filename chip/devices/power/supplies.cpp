/*
 * Works out who has power. Any change of the power chip or the pins leads to update(), which
 * checks every consumer again and sets its line only if the answer differs from the one
 * remembered.
 */
#include "chip/devices/power/supplies.h"

#include <algorithm>

namespace chip {

Supplies::Supplies(SensorPins& pins) : pins_(pins) {
    pins_.listen([this] { update(); });
    chip_.listen([this] { update(); });
}

bool Supplies::meet(const Needs& needs) {
    const auto has = [this](std::uint16_t output) { return output == 0 || chip_.is_on(output); };
    // A 0 counts as present, so `either` restricts nothing unless both of its entries name an
    // output.
    return std::ranges::all_of(needs.outputs, has) && std::ranges::any_of(needs.either, has) &&
           (needs.clock == 0 || pins_.clock_runs(needs.clock)) &&
           (needs.reset == 0 || pins_.is_high(needs.reset));
}

void Supplies::connect(const Needs& needs, Line& power) {
    consumers_.push_back({needs, &power, meet(needs)});
    power.set(consumers_.back().on);
}

void Supplies::disconnect(Line& power) {
    std::erase_if(consumers_, [&](const Consumer& it) { return it.power == &power; });
}

void Supplies::update() {
    for (Consumer& consumer : consumers_) {
        if (meet(consumer.needs) == consumer.on) continue;
        consumer.on = !consumer.on;
        consumer.power->set(consumer.on);
    }
}

} // namespace chip
