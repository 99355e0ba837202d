/*
 * Joins the pins of several drivers into one GPIO numbering, each driver starting where the one
 * before it ended.
 */
#include "camera/system/gpio_config.h"

#include "pellum/check.h"
#include "pellum/objects/CLogger.h"

#include <algorithm>

// Places fill from the front, so the first null ends the count; a full array gives 8.
std::size_t sGPIOConfig::Drivers() const {
    return static_cast<std::size_t>(std::ranges::find(expDrv, nullptr) - expDrv.begin());
}

std::size_t sGPIOConfig::FreePlace() const {
    const std::size_t place = Drivers();
    PELLUM_CHECK_TEXT(ASSERT, "idx < NUM_ELEMENTS(gpioCfg.expDrv)", place < expDrv.size());
    return place;
}

void sGPIOConfig::Append(CGPIODriver* driver, bool owned) {
    const std::size_t place = FreePlace();
    expDrv[place] = driver;
    isOwned[place] = owned;
    // Read before pinTot grows: after a first driver of 10 pins, the second starts at 10.
    firstGpio[place] = pinTot;
    pinTot = static_cast<std::uint16_t>(pinTot + driver->PinCountGet());
    CLogger::Print("%s %d\n", driver->NameGet(), driver->PinCountGet());
}

bool sGPIOConfig::IsShared(unsigned int gpio) const {
    return std::ranges::find(shared, gpio) != shared.end();
}
