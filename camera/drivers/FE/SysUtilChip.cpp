// What the ISP's own registers tell: the time, and which chip this is.

#include "camera/common/SysUtil.h"

#include "arch/mmio.h"
#include "arch/processor.h"
#include "camera/drivers/FE/CConfigDrv.h"
#include "camera/drivers/FE/config_registers.h"
#include "pellum/check.h"
#include "pellum/objects/CLogger.h"
#include "pellum/port/port.h"

#include <algorithm>

std::uint64_t IspTimeCodeGet() {
    std::uint32_t low, high;
    CConfigDrv::Instance(nullptr)->TimeCodeGet(&low, &high);
    return std::uint64_t{high} << 32 | low;
}

std::uint64_t IspCounterMicrosecondsGet() {
    constexpr std::uint64_t counts_per_microsecond = 24;
    return arch::counter() / counts_per_microsecond;
}

void ISP_delay(std::int64_t, std::int32_t ticks) {
    constexpr std::int64_t tolerance = ISP_TIME_CODES_PER_MS / 10;
    const std::int64_t wanted = std::int64_t{ticks} * ISP_TIME_CODES_PER_MS - tolerance;
    const std::uint64_t start = IspTimeCodeGet();
    pellum::port::sleep(std::max(ticks, 0));
    // One more tick is always enough, also while the time code stands still.
    if (static_cast<std::int64_t>(IspTimeCodeGet() - start) < wanted) pellum::port::sleep(1);
}

namespace {

constexpr std::uint32_t first_generation = 8, last_generation = 11;

struct Identification {
    std::uint32_t generation, revision;
};

Identification identify() {
    const std::uint32_t word = arch::read32(isp_config::base + isp_config::identification);
    const Identification chip = {word >> 16, word & 0xffff};
    if (chip.generation < first_generation || chip.generation > last_generation) {
        CLogger::Error("ERR: ", __FILE__, __LINE__, "Pre-Brune is not supported !!!");
        PELLUM_CHECK(ASSERT, 0);
    }
    return chip;
}

} // namespace

std::uint32_t ChipIDGet() { return identify().generation + 1; }

std::uint32_t ChipRevGet() {
    // Of the first generation the later silicon is known by its number, of the next the earlier.
    constexpr std::uint32_t later_of_the_first = 0x1C9, earlier_of_the_second = 0x1D4;
    const Identification chip = identify();
    if (chip.generation == first_generation) return chip.revision == later_of_the_first;
    PELLUM_CHECK_TEXT(ASSERT, "0", chip.generation == first_generation + 1);
    return chip.revision != earlier_of_the_second;
}
