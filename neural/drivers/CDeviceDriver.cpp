/*
 * Prints a driver's ID once it has one, and applies settings tables through Write, one register
 * per entry.
 */
#include "neural/drivers/CDeviceDriver.h"

#include <span>

int CDeviceDriver::Info() const {
    const int result = CObject::Info();
    return id_ == noId ? result : Outputter()("  ID: %#08x\n", id_);
}

void CDeviceDriver::RegisterSettingsLoad(const Setting* table, std::size_t size) {
    for (const auto [offset, value] : std::span(table, size / sizeof(Setting)))
        Write(offset, value);
}
