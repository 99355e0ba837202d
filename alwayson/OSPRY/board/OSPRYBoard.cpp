/*
 * Answers where a device sits on this product. A kind is looked up in one constant table for its
 * script bus and channels, while pins come from a second table with its own indices. The
 * controllers and the board are constant-initialized, so no lookup depends on the order of
 * constructors.
 */
#include "alwayson/OSPRY/board/OSPRYBoard.h"

namespace {

constinit std::array<I2CSCMController, OSPRYBoard::bus_count> script_buses{
    I2CSCMController(KOR_dev_scm[0]), I2CSCMController(KOR_dev_scm[1])};

struct BusMember {
    std::uint32_t kind;
    std::size_t bus;
    zeph::board::Channels channels;
};
// The row for proximity must stay: kind1Bus and kind1Address dereference channels(1) without a
// check.
constexpr BusMember bus_members[] = {
    {OSPRYBoard::light, 0, zeph::board::light_sensors[0].channels},
    {OSPRYBoard::proximity, 0, zeph::board::proximity_channels},
    {OSPRYBoard::register_access, 0, {.immediate = 6, .script = 255}},
    {OSPRYBoard::second_light, 0, zeph::board::light_sensors[1].channels},
    {OSPRYBoard::charger, 1, {.immediate = 0, .script = 4}},
};

const BusMember* member_of(std::uint32_t kind) {
    const auto member = std::ranges::find(bus_members, kind, &BusMember::kind);
    return member == std::end(bus_members) ? nullptr : member;
}

} // namespace

constinit SPISCMController OSPRY_spi_bus(KOR_dev_scm[zeph::board::spi_block]);

OSPRYBoard& OSPRYBoard::get() {
    static constinit OSPRYBoard product;
    return product;
}

void OSPRYBoard::startBuses(std::uint32_t flags) {
    for (I2CController* const controller : i2cControllers)
        if (controller) controller->start(flags);
}

std::optional<zeph::board::Channels> OSPRYBoard::channels(std::uint32_t kind) const {
    const BusMember* const member = member_of(kind);
    return member ? std::optional(member->channels) : std::nullopt;
}

OSPRYPin OSPRYBoard::pin(std::size_t index) const {
    namespace wiring = zeph::board;
    constexpr OSPRYPin none = OSPRY_no_pin, on_second_controller = 0x8000;
    // The order is that of PinIndex, so places 5 to 7 are filled to keep the second light at 8,
    // though its kind is 11.
    constexpr OSPRYPin pins[] = {wiring::light_sensors[0].pin,
                                 wiring::proximity_pin,
                                 wiring::charger_pin | on_second_controller,
                                 wiring::touch_pins[0],
                                 wiring::touch_pins[1],
                                 none,
                                 none,
                                 none,
                                 wiring::light_sensors[1].pin};
    return index < std::size(pins) ? pins[index] : none;
}

I2CController* OSPRYBoard::i2cControllerForKind(std::uint32_t kind) const {
    // Kinds on a script bus, and 3 and 5, get null. Another kind gets the second controller, which
    // is null too unless the board has named one.
    return hasKind(kind) || kind == 3 || kind == 5 ? nullptr : i2cControllers[1];
}

I2CSCMController* OSPRYBoard::scriptBus(std::size_t bus) const {
    return bus < bus_count ? &script_buses[bus] : nullptr;
}

SCMController* OSPRYBoard::scriptBusForKind(std::uint32_t kind) const {
    // This kind has no row in the table, so it must be caught before the lookup.
    if (kind == spi_sensors) return &OSPRY_spi_bus;
    const BusMember* const member = member_of(kind);
    return member ? scriptBus(member->bus) : nullptr;
}
