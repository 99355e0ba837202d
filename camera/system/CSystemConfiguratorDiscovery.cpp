// Which supply and which strobes a board has is found out by asking for them.

#include "camera/system/CSystemConfigurator.h"

#include "camera/common/SysUtil.h"
#include "camera/drivers/POWER/AltPower/CPowerSupplyAlt.h"
#include "camera/drivers/POWER/Pirol/CPowerSupplyPirol.h"
#include "camera/drivers/STROBE/CStrobeBosk.h"
#include "camera/drivers/STROBE/CStrobeDunmor.h"
#include "camera/drivers/STROBE/CStrobeFenwa.h"
#include "camera/drivers/STROBE/CStrobeLM3566.h"
#include "camera/system/boards.h"
#include "pellum/objects/CLogger.h"

namespace {

constexpr std::array powerSupplyArray = {CPowerSupplyPirol::IsAttached,
                                         CPowerSupplyAlt::IsAttached};

struct Strobe {
    CStrobeDriver* (*IsAttached)(CSMBusController*, const char*, CObject*, unsigned long) = nullptr;
    eFlashLEDType type = FLASH_LED_TYPE_NONE; ///< none: the driver knows best
};

Strobe front_strobe(unsigned short sensorId, int debugLevel) {
    using enum camera::Board::FrontStrobe;
    switch (camera::this_board().front_strobe) {
    case display:
        return {CStrobeDisplay::IsAttached, FLASH_LED_TYPE_DISPLAY};
    case bosk:
        return {CStrobeBosk::IsAttached, FLASH_LED_TYPE_DISPLAY};
    case unknown:
        PELLUM_ERROR(debugLevel, "Unknown Sensor: 0x%x\n", sensorId);
    }
    return {};
}

Strobe strobe_of(unsigned short sensorId, int debugLevel) {
    switch (sensorId) {
    case 0x229:
        return {};
    // clang-format off
    case 0x337: case 0x343: case 0x353: case 0x356: case 0x372: case 0x403: case 0x405: case 0x505:
        return {CStrobeLM3566::IsAttached, FLASH_LED_TYPE_DUAL_LED};
    case 0x190: case 0x314: case 0x354: case 0x414:
        return front_strobe(sensorId, debugLevel);
    // clang-format on
    case 0x590:
        return {CStrobeDunmor::IsAttached};
    case 0xD56:
        return {CStrobeFenwa::IsAttached, FLASH_LED_TYPE_PROJECTOR};
    default:
        CLogger::Print("Unknown Strobe combination, 0x%x\n", sensorId);
        return {};
    }
}

} // namespace

CStrobeDriver* CSystemConfigurator::StrobeConfiguratorGet(CSMBusController* bus, const char* name,
                                                          unsigned short sensorId,
                                                          unsigned long channel) {
    const Strobe strobe = strobe_of(sensorId, debugLevel_);
    if (strobe.IsAttached == nullptr) return nullptr;
    CStrobeDriver* const driver = strobe.IsAttached(bus, name, this, channel);
    if (driver != nullptr && strobe.type != FLASH_LED_TYPE_NONE) driver->SetLEDType(strobe.type, 0);
    return driver;
}

CPowerSupply* CSystemConfigurator::PowerDiscover(const char* name, CObject* parent) {
    const auto search = [&]() -> CPowerSupply* {
        for (unsigned long ch = 0; ch < ISP_SMB_CHANNEL_TOT; ++ch) {
            CSMBusController* const bus = SMBInstanceGet(ch);
            if (bus == nullptr || (camera::this_board().buses_not_probed >> ch & 1)) continue;
            for (const auto IsAttached : powerSupplyArray)
                if (CPowerSupply* const driver = IsAttached(bus, name, parent)) return driver;
        }
        return nullptr;
    };
    CPowerSupply* const driver = search();
    CLogger::Print("%s: %p, TS: %f \n", __func__, static_cast<void*>(driver),
                   ClockToSecondConvert(static_cast<std::uint32_t>(IspTimeCodeGet())));
    return driver;
}
