#pragma once
// An actuator's rows on the bus.

#include "camera/drivers/FOCUS/chip.h"

#include <optional>

class CSMBusController;

namespace focus {

/// What the bus's driver answers; the pause comes in any case.
int send(CSMBusController& bus, std::uint8_t address, const Write& write);
/// The first failure, if there is one.
int send(CSMBusController& bus, std::uint8_t address, Script script);
/// One byte or two.
std::optional<std::uint16_t> read(CSMBusController& bus, std::uint8_t address, int reg,
                                  unsigned bytes);

} // namespace focus
