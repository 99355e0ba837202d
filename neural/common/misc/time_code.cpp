#include "neural/common/misc/time_code.h"

#include "neural/drivers/FE/CConfigDrv.h"

std::uint64_t IspTimeCodeGet() {
    std::uint32_t low, high;
    CConfigDrv::Instance()->TimeCodeGet(&low, &high);
    return std::uint64_t{high} << 32 | low;
}

std::uint32_t IspTimestampFrequency() { return CConfigDrv::Instance()->IspTimestampFrequency(); }

std::uint32_t ClockToMicroSecondConvert(std::uint32_t ticks) {
    return CConfigDrv::Instance()->ClockToMicroSecondConvert(ticks);
}
