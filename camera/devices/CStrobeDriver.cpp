/*
 * Keeps what the drivers of a light have in common: current limits, the permission to shine and a
 * watchdog. Limits come in with 8 fraction bits and are kept with 16; whoever reads the main
 * flash's scale gets the lower of limit and load. The watchdog counts from SetWDTInterval or the
 * last ResetWDTimer, and WDTExpired only compares time codes, so its caller has to ask and act.
 */
#include "camera/devices/CStrobeDriver.h"

#include "camera/common/SysUtil.h"
#include "camera/drivers/I2C/CSMBusController.h"
#include "pellum/check.h"

#include <algorithm>

namespace {
constexpr std::uint32_t default_hi_period_frames = 2;
constexpr unsigned short least_main_flash_scale = 17; // of 256; dimmer is no flash any more
} // namespace

std::uint32_t CStrobeDriver::strobe_hi_period_frames = 0;

CStrobeDriver::CStrobeDriver(const char* name, CObject* parent, void*, CSMBusController* hIO,
                             unsigned short id)
    : CDeviceDriverPeripheral(name, parent, id, hIO) {
    PELLUM_CHECK(PRE, hIO != 0);
    strobe_hi_period_frames = default_hi_period_frames;
}

void CStrobeDriver::PowerRailUpdate(const sPowerRailInfo* powerRailMap) {
    PELLUM_CHECK(PRE, powerRailMap);
    powerRailMap_ = *powerRailMap;
}

void CStrobeDriver::GetWhitePointProjector(unsigned int, float* intensity, float* warmFraction,
                                           eFlashLEDType* type,
                                           sPerModuleLEDCalibData* calib) const {
    *intensity = *warmFraction = 0.0f;
    *type = FLASH_LED_TYPE_NONE;
    *calib = {};
}

bool CStrobeDriver::IsPDECompatible(ProjectorMode*, eStrobeType* type, unsigned short* pattern,
                                    unsigned short* sel) {
    if (type != nullptr) *type = STROBE_TYPE_NONE;
    if (pattern != nullptr) *pattern = 0;
    if (sel != nullptr) *sel = 0;
    return false;
}

// A new current puts the scale back to one but leaves the load alone. A scale below 17 is dropped,
// and the one in force holds.
int CStrobeDriver::LEDMainFlashCurrentLimitSet(unsigned short select, unsigned short value) {
    // From 8 to 16 fraction bits: 128, a half, becomes 0x8000.
    const std::uint32_t widened = std::uint32_t{value} << 8;
    if (select == 0) {
        mainFlashCurrentLimit_ = widened;
        mainFlashLimitScale_ = one;
    } else if (value >= least_main_flash_scale) {
        mainFlashLimitScale_ = widened;
    }
    return value & 0xFF;
}

void CStrobeDriver::MainFlashLoadSet(std::uint32_t load) {
    // A small load is raised to 17 / 256 instead of dropped, so load 1 is kept as 0x1100.
    if (load != 0) mainFlashLoad_ = std::max<std::uint32_t>(load, least_main_flash_scale << 8);
}

unsigned int CStrobeDriver::LEDMainFlashLimitScaleGet() const {
    // Until a load is named it is UINT32_MAX, and the limit alone decides.
    return std::min(mainFlashLimitScale_, mainFlashLoad_);
}

void CStrobeDriver::StrobeCurrentGet(unsigned short* first, unsigned short* second) const {
    // Cool in the upper half, warm in the lower: 0x01000080 is 1 A and 0.5 A, which gives 3000 and
    // 1500.
    const std::uint32_t amperes = totalStrobeOverride_.mainFlash;
    if (amperes == 0) {
        *first = strobeCurrent_[0];
        *second = strobeCurrent_[1];
        return;
    }
    // Both LEDs together, with 8 fraction bits. The first output is twice the second.
    const std::uint32_t milliamperes = ((amperes >> 16) + (amperes & 0xFFFF)) * 1000;
    *first = static_cast<unsigned short>(milliamperes >> 7);
    *second = static_cast<unsigned short>(milliamperes >> 8);
}

void CStrobeDriver::AllowOn() {
    // Only a denied light changes here, so a lock-down outlasts this call.
    if (onState_ == OnState::denied) onState_ = OnState::allowed;
}

void CStrobeDriver::DenyOn() {
    if (onState_ == OnState::allowed) onState_ = OnState::denied;
}

void CStrobeDriver::ResetWDTimer() { wdtStart_ = IspTimeCodeGet(); }

void CStrobeDriver::SetWDTInterval(unsigned int milliseconds) {
    // A product that wrapped could be 0, and leave a laser without its watchdog.
    const std::uint64_t ticks = std::uint64_t{IspTimestampFrequency() / 1000} * milliseconds;
    wdtInterval_ = static_cast<std::uint32_t>(std::min<std::uint64_t>(ticks, UINT32_MAX));
    ResetWDTimer();
}

bool CStrobeDriver::WDTExpired() {
    if (wdtInterval_ == 0) return false;
    // The time code begins anew with each wake-up. So does the interval, or a laser could shine on
    // for as long as the camera was awake before.
    if (IspTimeCodeGet() < wdtStart_) ResetWDTimer();
    // The sum has 64 bits and can't wrap at 32. Start 1000 and interval 500 expire at 1501, not
    // yet at 1500.
    return wdtStart_ + wdtInterval_ < IspTimeCodeGet();
}
