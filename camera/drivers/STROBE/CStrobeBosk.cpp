#include "camera/drivers/STROBE/CStrobeBosk.h"

#include "camera/drivers/GPIO/CGPIODriverISP.h"
#include "camera/system/traits/board_traits.h"
#include "pellum/check.h"

#include <algorithm>
#include <new>

namespace {

constexpr unsigned light_pin = 12;
constexpr float warmest_light = 2500, coolest_light = 7000; // K

} // namespace

CStrobeDriver* CStrobeBosk::IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                       unsigned long) {
    if (camera::board_traits().bosk_gain == 0 || bus == nullptr) return nullptr;
    CStrobeDriver* const hDriver = new (std::nothrow) CStrobeBosk(name, parent, bus, true);
    PELLUM_CHECK(ASSERT, hDriver != 0);
    return hDriver;
}

CStrobeDriver* CStrobeDisplay::IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                          unsigned long) {
    if (bus == nullptr) return nullptr;
    CStrobeDriver* const hDriver = new (std::nothrow)
        CStrobeDisplay(name, parent, bus, camera::board_traits().display_has_pin);
    PELLUM_CHECK(ASSERT, hDriver != 0);
    return hDriver;
}

CStrobeBosk::CStrobeBosk(const char* name, CObject* parent, CSMBusController* bus, bool hasPin)
    : CStrobeDriver(name, parent, nullptr, bus, 0x1A),
      gpioDrv(hasPin ? CGPIODriverISP::Instance() : nullptr) {
    if (hasPin) PELLUM_CHECK(ASSERT, gpioDrv != 0);
    strobeCurrent_[0] = 80;
    ledType_ = FLASH_LED_TYPE_GPIO;
}

int CStrobeBosk::Switch(bool on) {
    if (gpioDrv != nullptr) gpioDrv->GpioSet(light_pin, on);
    return 0;
}

unsigned int CStrobeBosk::gStrLookup(unsigned int, unsigned int) {
    return camera::board_traits().bosk_gain;
}

void CStrobeBosk::GetWhitePointProjector(unsigned int, float* intensity, float* warmFraction,
                                         eFlashLEDType* type, sPerModuleLEDCalibData* calib) const {
    const float cct = std::clamp<float>(cctNow_, warmest_light, coolest_light);
    *intensity = 1;
    *warmFraction = 1 - (cct - warmest_light) / (coolest_light - warmest_light);
    *type = ledType_;
    *calib = {};
}
